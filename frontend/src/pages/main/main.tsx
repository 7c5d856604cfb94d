import { showPage } from "../../ui/page";
import { Frame } from "./frame";
import { newChat } from "./open";
import { openTabs } from "./tabs";

if (openTabs().length === 0) newChat();
showPage(<Frame />);
