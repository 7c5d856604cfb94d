import { showPage } from "../../ui/page";
import { Lens } from "./lens";

showPage(<Lens />);
