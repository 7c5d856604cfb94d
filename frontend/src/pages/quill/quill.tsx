import { showPage } from "../../ui/page";
import { keepSettingsInSync } from "../../writing/sync";
import { Draft } from "./draft";
import { QuillWindow } from "./quill-window";

showPage(<QuillWindow draft={new Draft()} />);
keepSettingsInSync();
