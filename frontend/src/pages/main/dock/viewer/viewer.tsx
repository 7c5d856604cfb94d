import { ExternalLink, X } from "lucide-react";

import { invoke } from "../../../../native/shell";
import { Boundary } from "../../../../ui/boundary";
import { Button, IconButton } from "../../../../ui/button";
import { late } from "../../../../ui/late";
import { plainName } from "../../../../ui/plain-name";
import { openOutside } from "../files/actions";
import { useFresh } from "../fresh";
import { nameOf } from "../paths";
import { Instead, Section, useUnfolded } from "../section";
import { Preview } from "./previews";
import { unsaved } from "./unsaved";
import { closeViewer, draft, type Viewed, viewed } from "./viewed";

const Editor = late(() => import("./editor"));

function Content({ file, shown }: { file: Viewed; shown: boolean }) {
    const { path } = file;
    const { value: info, failure } = useFresh(path, () => invoke("fs_file_info", { path }), shown);
    // Whatever becomes of the file, what was typed stays in sight.
    const [changed, left] = [unsaved.use(), draft.use()];
    if (changed || left?.path === path || file.head !== undefined || info?.kind === "text")
        return <Editor {...{ file, shown }} />;
    if (failure) return <Instead failed text={failure} />;
    return info && <Preview key={info.kind} {...{ path, info, shown }} />;
}

export function Viewer({ shown }: { shown: boolean }) {
    const [file, changed] = [viewed.use(), unsaved.use()];
    const inSight = useUnfolded("viewer") && shown;
    if (!file) return null;
    const tools = (
        <>
            {changed && (
                <Button small kind="line" data-tip="Ctrl+S" onClick={() => void changed.save()}>
                    Save
                </Button>
            )}
            <IconButton label="Open in its program" onClick={() => openOutside(file.path)}>
                <ExternalLink className="small" />
            </IconButton>
            <IconButton label="Close the file" onClick={closeViewer}>
                <X className="small" />
            </IconButton>
        </>
    );
    return (
        <Section id="viewer" title={plainName(nameOf(file.path))} tip={file.path} tools={tools} grows>
            <Boundary key={file.path}>
                <Content file={file} shown={inSight} />
            </Boundary>
        </Section>
    );
}
