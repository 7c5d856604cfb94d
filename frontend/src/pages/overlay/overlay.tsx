import { Zizo } from "../../ui/character";
import { showPage } from "../../ui/page";

showPage(<Zizo state="listens" />);
