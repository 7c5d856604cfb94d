import { invoke, listen } from "../../../native/shell";
import { keepText, keptText } from "../../../ui/kept-text";
import { Store } from "../../../ui/store";
import { leave } from "../run/quit";

export interface Update {
    phase:
        | "idle"
        | "checking"
        | "available"
        | "uptodate"
        | "downloading"
        | "installing"
        | "restart"
        | "error";
    version?: string; // that is offered
    notes?: string;
    manualOnly: boolean; // only the release feed knows of it: the user installs it by hand
    downloaded: number;
    total?: number;
    error?: string;
    errorFrom?: "check" | "install";
    installKind: string;
    dismissed: string | null; // the version that the user has put off
    autoCheck: boolean;
}

const dismissedKey = "vedid-av-update-dismissed";
const autoCheckKey = "vedid-av-update-auto";
const minutes = 60_000;

// For the banner and the settings alike.
export const update = new Store<Update>({
    phase: "idle",
    manualOnly: false,
    downloaded: 0,
    installKind: "",
    dismissed: keptText(dismissedKey),
    autoCheck: keptText(autoCheckKey) !== "off",
});
let held = false; // the updater has an offer that it can install
let lastCheck = 0;

function change(changed: Partial<Update>) {
    update.set({ ...update.get(), ...changed });
}

function reason(failure: unknown): string {
    return (
        (failure instanceof Error ? failure.message : typeof failure === "string" && failure) ||
        "Unknown error"
    );
}

export function isUnderWay({ phase }: Update): boolean {
    return phase === "downloading" || phase === "installing" || phase === "restart";
}

export function hasFailed({ phase, errorFrom }: Update, step: Update["errorFrom"]): boolean {
    return phase === "error" && errorFrom === step;
}

export function isNewer(version: string, than: string): boolean {
    const numbers = (text: string) =>
        text
            .replace(/^v/, "")
            .split(/[.+-]/)
            .map((piece) => parseInt(piece, 10) || 0);
    const [left, right] = [numbers(version), numbers(than)];
    for (let at = 0; at < Math.max(left.length, right.length); ++at) {
        const difference = (left[at] ?? 0) - (right[at] ?? 0);
        if (difference !== 0) return difference > 0;
    }
    return false;
}

async function newerInTheFeed(): Promise<string | undefined> {
    try {
        const [newest, running] = await Promise.all([
            invoke("update_feed_version"),
            invoke("plugin:app|version"),
        ]);
        return isNewer(newest, running) ? newest : undefined;
    } catch {
        return undefined;
    }
}

export async function check(how: "manual" | "automatic") {
    if (update.get().phase === "checking" || isUnderWay(update.get())) return;
    // An offer stays where it is: the focus that leads to a check may have come with a click on it.
    const isOffered = how === "automatic" && update.get().phase === "available";
    if (!isOffered) change({ phase: "checking", error: undefined, errorFrom: undefined });
    lastCheck = Date.now();
    if (!update.get().installKind) change({ installKind: await invoke("install_kind").catch(() => "") });
    try {
        const offer = await invoke("plugin:updater|check");
        if (isUnderWay(update.get())) return; // he has taken it meanwhile
        held = offer !== null;
        const notes = offer?.notes.trim() || undefined;
        change({
            phase: offer ? "available" : "uptodate",
            version: offer?.version,
            notes,
            manualOnly: false,
        });
    } catch (failure) {
        const version = await newerInTheFeed();
        if (isUnderWay(update.get())) return;
        if (version) change({ phase: "available", version, notes: undefined, manualOnly: true });
        else if (how === "manual") change({ phase: "error", errorFrom: "check", error: reason(failure) });
        else change({ phase: held ? "available" : "idle" });
    }
}

export async function install() {
    const { manualOnly, installKind, version } = update.get();
    if (manualOnly) return openDownloadPage();
    if (!held || installKind === "package" || isUnderWay(update.get())) return;
    change({ phase: "downloading", downloaded: 0, total: undefined, error: undefined, errorFrom: undefined });
    invoke("analytics_track", { name: "update_install", params: { to_version: version } }).catch(() => {});

    const stopListening = await listen("update-progress", ({ event, contentLength, chunkLength = 0 }) => {
        if (event === "Started") change({ total: contentLength });
        if (event === "Progress") change({ downloaded: update.get().downloaded + chunkLength });
        if (event === "Finished") change({ phase: "installing" });
    });
    try {
        await invoke("plugin:updater|download_and_install");
    } catch (failure) {
        return change({ phase: "error", errorFrom: "install", error: reason(failure) });
    } finally {
        stopListening();
    }
    await restart();
}

export async function restart() {
    change({ phase: "restart", error: undefined });
    const fail = (failure: unknown) =>
        change({ error: `Restart failed: ${reason(failure)}. Quit and reopen Zuze Vuvurar to finish.` });
    await leave("restart", () => void invoke("plugin:process|restart").catch(fail));
}

export function openDownloadPage() {
    invoke("update_download_page")
        .then((url) => invoke("plugin:opener|open_url", { url }))
        .catch(() => {});
}

export function dismiss() {
    const { version, phase } = update.get();
    if (!version) return;
    keepText(dismissedKey, version);
    // A failure would keep the banner up.
    change({ dismissed: version, phase: phase === "error" ? "available" : phase });
}

export function setAutoCheck(on: boolean) {
    keepText(autoCheckKey, on ? "on" : "off");
    change({ autoCheck: on });
    if (on) void check("automatic");
}

// Until the function that it returns is called.
export function checkOnSchedule(): () => void {
    const checkIfWanted = () => void (update.get().autoCheck && check("automatic"));
    // The first focus comes with the start, which has better things to do.
    const started = Date.now();
    const focused = () => Date.now() - Math.max(lastCheck, started) > 10 * minutes && checkIfWanted();
    const first = setTimeout(checkIfWanted, 4000);
    const hourly = setInterval(checkIfWanted, 60 * minutes);
    addEventListener("focus", focused);
    return () => {
        clearTimeout(first);
        clearInterval(hourly);
        removeEventListener("focus", focused);
    };
}
