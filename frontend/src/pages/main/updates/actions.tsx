import "./updates.css";

import { type CSSProperties, type ReactNode, useState } from "react";

import { Markdown } from "../../../content/markdown";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";
import { Lamp } from "../../../ui/marks";
import { hasFailed, install, openDownloadPage, restart, type Update } from "./update";

export function WebsiteLink() {
    return (
        <Button small onClick={openDownloadPage}>
            Download from the website
        </Button>
    );
}

export function Trouble({ children }: { children: ReactNode }) {
    return (
        <p className="update-line" role="alert">
            <Lamp state="failed" label="" />
            {children}
        </p>
    );
}

function Progress({ phase, downloaded, total }: Update) {
    if (phase === "installing")
        return <p className="update-line">Installing… Zuze Vuvurar restarts when it's done.</p>;
    if (!total) return <p className="update-line">Downloading… {(downloaded / 1_048_576).toFixed(1)} MB</p>;
    const percent = Math.min(100, Math.round((100 * downloaded) / total));
    return (
        <p className="update-line">
            <i className="scale" style={{ "--done": Math.floor(percent / 5), "--of": 20 } as CSSProperties} />
            Downloading… {percent}%
        </p>
    );
}

function WhatsNew({ version, notes }: Update) {
    const [open, setOpen] = useState(false);
    return (
        <>
            {notes && (
                <Button small onClick={() => setOpen(true)}>
                    What's new
                </Button>
            )}
            {open && (
                <Dialog title={`What's new in v${version}`} keep="Close" onClose={() => setOpen(false)}>
                    <div className="update-notes">
                        {notes ? <Markdown text={notes} /> : <p>No release notes for this version.</p>}
                    </div>
                </Dialog>
            )}
        </>
    );
}

// What there is to say about the offer, and the way on from there.
function nextStep(update: Update): { line?: ReactNode; keys?: ReactNode } {
    const key = (words: string, press: () => void) => (
        <Button kind="line" small onClick={press}>
            {words}
        </Button>
    );
    const note = (words: string) => <p className="update-line">{words}</p>;

    if (update.phase === "downloading" || update.phase === "installing")
        return { line: <Progress {...update} /> };
    if (update.phase === "restart")
        return {
            line: update.error && <Trouble>{update.error}</Trouble>,
            keys: key("Restart to finish", restart),
        };
    if (hasFailed(update, "install"))
        return {
            line: <Trouble>The update couldn't be installed: {update.error}</Trouble>,
            keys: (
                <>
                    {key("Try again", install)}
                    <WebsiteLink />
                </>
            ),
        };
    if (update.installKind === "package")
        return {
            line: note(
                "This copy was installed from a .deb/.rpm package. Update it with your package manager.",
            ),
            keys: key("Download from the website", openDownloadPage),
        };
    if (update.manualOnly)
        return {
            line: note("Install it once from the website; after that, updates install from here."),
            keys: key("Download update", install),
        };
    return { keys: key("Update & restart", install) };
}

// The same in the banner and in the settings. The children are further buttons.
export function UpdateActions({ update, children }: { update: Update; children?: ReactNode }) {
    const { line, keys } = nextStep(update);
    return (
        <div className="update-actions">
            {line}
            {keys}
            <WhatsNew {...update} />
            {children}
        </div>
    );
}
