import { showPage } from "../../ui/page";
import { Banner } from "./banner";

showPage(<Banner />);
