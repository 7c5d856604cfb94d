import { Store } from "../../../ui/store";

// Where one is in the settings. A search shows what it finds of all sections.
export const section = new Store("window");
export const search = new Store("");
