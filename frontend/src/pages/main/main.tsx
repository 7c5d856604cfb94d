import { showPage } from "../../ui/page";
import { Frame } from "./frame";
import { newChat } from "./open";

newChat();
showPage(<Frame />);
