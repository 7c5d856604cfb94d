import { showPage } from "../../ui/page";
import { Pilot } from "./pilot";

showPage(<Pilot />);
