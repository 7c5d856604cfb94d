// @vitest-environment jsdom
import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";

import { readDiff } from "../src/pages/main/dock/changes/diff";
import { readChange } from "../src/pages/main/dock/changes/repository";
import { columnName } from "../src/pages/main/dock/viewer/sheet";
import { checksum } from "../src/content/checksum";
import type { FileInfo, NewerText, TextDraft } from "../src/native/records";
import { prepareWindow, Program } from "./program";

prepareWindow();

// One file on a disk, and the editor's text of it.
async function editing(disk: { content: string | null; full?: boolean; draft?: TextDraft | null }) {
    const program = new Program();
    program.answers = {
        editor_draft: () => disk.draft ?? null,
        editor_keep_draft: ({ draft }) => void (disk.draft = draft),
        fs_read_newer_text: ({ length, sum }) => {
            const grown = checksum(disk.content?.slice(0, length) ?? "") === sum;
            return { grown, text: disk.content?.slice(grown ? length : 0) ?? "", missing: !disk.content };
        },
        fs_write_text_file: ({ content }) => {
            if (disk.full) throw "Could not write /a.txt: No space left on device";
            disk.content = content;
        },
    };
    const { Text } = await import("@codemirror/state");
    const { EditedText } = await import("../src/pages/main/dock/viewer/edited-text");
    const { unsaved } = await import("../src/pages/main/dock/viewer/unsaved");
    const edited = await EditedText.open("/a.txt");
    const leave = edited.attend();
    const addLine = (line: string) => edited.text.set(edited.text.get().append(Text.of([line, ""])));
    return { edited, unsaved, addLine, leave, program };
}

test.each([
    ["a\nb\n", "a\nb\nc\n"],
    ["a\r\nb\r\n", "a\r\nb\r\nc\r\n"],
    ["a\r\nb\nx\ry\n", "a\r\nb\nx\ry\nc\n"],
    ["a\nb\r\n", "a\nb\r\nc\r\n"],
])("saving keeps the line ends of %j", async (before, after) => {
    const disk = { content: before };
    const { edited, unsaved, addLine } = await editing(disk);
    addLine("c");
    expect(await edited.save()).toBe(true);
    expect([disk.content, unsaved.get()]).toEqual([after, null]);
});

test("each line of a text with mixed ends keeps its own, whatever is typed", async () => {
    const disk = { content: "Einkauf\r\nBrot\r\nMilch\nEier\r\nButter\nSalz" };
    const { edited } = await editing(disk);
    const { Text } = await import("@codemirror/state");
    const save = async (...lines: string[]) => {
        edited.text.set(Text.of(lines));
        await edited.save();
        return disk.content;
    };
    expect(edited.text.get().toJSON()).toEqual(["Einkauf", "Brot", "Milch", "Eier", "Butter", "Salz"]);
    expect(await save("Liste", "Einkauf", "Brot (2)", "Käse", "Milch", "Butter!", "Salz", "Mehl")).toBe(
        "Liste\r\nEinkauf\r\nBrot (2)\r\nKäse\r\nMilch\nButter!\r\nSalz\nMehl",
    );
    expect(await save("Brot", "Milch", "")).toBe("Brot\r\nMilch\n");
});

test("somebody else's changes are taken over, but never mixed up with the user's", async () => {
    const disk = { content: "one\n" };
    const { edited, addLine } = await editing(disk);
    disk.content = "two\n";
    await edited.followFile();
    addLine("mine");
    disk.content = "three\n";
    await edited.followFile();
    expect(edited.text.get().toString()).toBe("two\nmine\n");

    expect(await edited.save()).toBe(false);
    expect([disk.content, edited.overtaken.get()]).toEqual(["three\n", {}]);
    expect(await edited.save(true)).toBe(true);
    expect(disk.content).toBe("two\nmine\n");
});

test.each([
    ["a\n", "b\n"],
    ["a\r\nb\r", "\nc\r\n"],
    ["a\r\n", "b\n"],
])("a file %j that grows by %j is shown and saved as it is", async (before, more) => {
    const disk = { content: before };
    const { edited, addLine } = await editing(disk);
    disk.content += more;
    await edited.followFile();
    addLine("mine");
    await edited.save();
    expect(disk.content.replaceAll("\r", "")).toBe(`${before}${more}mine\n`.replaceAll("\r", ""));
    expect(disk.content.startsWith(before + more)).toBe(true);
});

test("a text with letters that its file's old encoding lacks is saved as UTF-8, if its user likes", async () => {
    const disk: Parameters<typeof editing>[0] = { content: "café\n" };
    const { edited, unsaved, addLine, program } = await editing(disk);
    const why = "Could not write /a.txt: it is stored as windows-1252, which lacks some of these letters.";
    program.answers.fs_write_text_file = () =>
        Promise.reject(Object.assign(new Error(why), { kind: "refused" }));
    program.answers.fs_write_base64 = ({ b64 }) =>
        void (disk.content = new TextDecoder().decode(
            Uint8Array.from(atob(b64), (byte) => byte.charCodeAt(0)),
        ));
    addLine("😀");
    expect(await edited.save()).toBe(false);
    expect([edited.lacking.get(), unsaved.get()]).toEqual([why, edited]);
    disk.content = "theirs\n";
    expect(await edited.saveAsUtf8()).toBe(false);
    expect(disk.content).toBe("theirs\n");
    expect(await edited.save(true)).toBe(true);
    expect([disk.content, unsaved.get()]).toEqual(["café\n😀\n", null]);
});

test("a text that could not be saved stays unsaved, and is there after a crash", async () => {
    const disk: Parameters<typeof editing>[0] = { content: "one\r\n", full: true };
    const before = await editing(disk);
    before.addLine("mine");
    expect(await before.edited.save()).toBe(false);
    await vi.waitFor(() => expect(disk.draft?.text).toContain("mine"), 20_000);

    vi.resetModules();
    disk.full = false;
    const after = await editing(disk);
    expect(after.unsaved.get()).toBe(after.edited);
    await after.edited.save();
    expect([disk.content, disk.draft]).toEqual(["one\r\nmine\r\n", null]);
});

test("a text that was restored is never left behind unasked, however soon another file is opened", async () => {
    const disk = { content: "one\n", draft: { path: "/a.txt", text: "mine\n", line_end: "\n", began: 1 } };
    const program = new Program();
    program.answers.editor_draft = () => disk.draft;
    const { view, viewed } = await import("../src/pages/main/dock/viewer/viewed");
    const { UnsavedDialog } = await import("../src/pages/main/dock/viewer/unsaved");
    const { unmount } = render(<UnsavedDialog />);
    act(() => view({ path: "/b.txt" }));
    expect(screen.getByText("Save the changes to a.txt?")).toBeTruthy();
    expect(viewed.get()).toEqual({ path: "/a.txt" });
    fireEvent.click(screen.getByText("Save"));
    const { edited } = await editing(disk); // its editor comes
    await vi.waitFor(() => expect(edited.overtaken.get()).toEqual({}));
    expect(viewed.get()).toEqual({ path: "/a.txt" });
    unmount();
});

test("only a file that is certainly gone is written without a look at what it holds", async () => {
    const disk: Parameters<typeof editing>[0] = { content: "one\n" };
    const { edited, addLine, program } = await editing(disk);
    const { fs_read_newer_text } = program.answers;
    addLine("mine");
    program.answers.fs_read_newer_text = () => Promise.reject("Could not read /a.txt: it is too large.");
    expect(await edited.save()).toBe(false);
    expect(disk.content).toBe("one\n");
    expect(edited.overtaken.get()).toEqual({ unreadable: "Could not read /a.txt: it is too large." });

    program.answers.fs_read_newer_text = fs_read_newer_text;
    disk.content = null;
    expect(await edited.save()).toBe(true);
    expect(disk.content).toBe("one\nmine\n");
});

test.each(["fs_read_newer_text", "fs_write_text_file"] as const)(
    "a save that is held up at %s leaves the user's next text alone",
    async (command) => {
        const disk = { content: "one\n" };
        const { edited, unsaved, addLine, leave, program } = await editing(disk);
        const { afterSaving, UnsavedDialog } = await import("../src/pages/main/dock/viewer/unsaved");
        const { EditedText } = await import("../src/pages/main/dock/viewer/edited-text");
        const next = await EditedText.open("/b.txt");
        let answer = (_: NewerText) => {};
        const late = new Promise<NewerText>((resolve) => (answer = resolve));
        program.answers[command] = () => late as Promise<never>;
        const { unmount } = render(<UnsavedDialog />);
        const [first, second] = [vi.fn(), vi.fn(leave)];

        addLine("given up");
        act(() => afterSaving(first));
        fireEvent.click(screen.getByText("Save"));
        await vi.waitFor(() => expect(program.called(command).at(-1)).toMatchObject({ path: "/a.txt" }));
        act(() => afterSaving(second));
        fireEvent.click(screen.getByText("Discard changes"));
        next.attend();
        act(() => next.text.set(edited.text.get().append(edited.text.get())));

        answer({ grown: false, text: "one\n", missing: false });
        await act(() => edited.save());
        expect([first.mock.calls.length, second.mock.calls.length]).toEqual([0, 1]);
        expect([disk.content, unsaved.get()]).toEqual(["one\n", next]);
        unmount();
    },
);

test("what is typed as the program ends comes back, long or with mixed line ends", async () => {
    const disk: Parameters<typeof editing>[0] = { content: `${"x".repeat(1_200_000)}\na\r\n` };
    const { edited, addLine, program } = await editing(disk);
    const { Text } = await import("@codemirror/state");
    edited.text.set(Text.of(["a", ""]));
    addLine("b".repeat(1_200_000));
    program.emit("closing", null);

    vi.resetModules();
    const after = await editing(disk);
    await after.edited.save();
    expect(disk.content === `a\r\n${"b".repeat(1_200_000)}\r\n`).toBe(true);
});

test.each([
    ["M", "a.txt", "a.txt", "changed"],
    ["??", '"\\303\\251 \\"b\\"\\t/"', 'é "b"\t/', "new"],
    ["RM", '"a -> b" -> c', "c", "renamed"],
    ["D", '"a -> b"', "a -> b", "deleted"],
    ["AA", "a", "a", "conflict"],
])("git's %s %s is read", (status, path, name, word) => {
    expect(readChange({ status, path, additions: 0, deletions: 0 })).toMatchObject({ name, word });
});

test("a diff's lines get their numbers, also those that look like its head", () => {
    const diff =
        "diff --git a/x b/x\n--- a/x\n+++ b/x\n@@ -4,2 +7,2 @@\n a\n--- b\n+++ c\n\\ No newline\n@@ -20 +23 @@ f()\n+d\r\n";
    expect(readDiff(diff).map(({ number, sign, text }) => `${number ?? ""}${sign}${text}`)).toEqual([
        "7 a",
        "5--- b",
        "8+++ c",
        "@f()",
        "23+d",
    ]);
});

test("columns are named as in a spreadsheet", () => {
    expect([1, 26, 27, 702, 16384].map(columnName)).toEqual(["A", "Z", "AA", "ZZ", "XFD"]);
});

test("a folder is opened in a terminal of its own, and nothing is typed anywhere", async () => {
    const program = new Program();
    program.answers.pty_busy = () => ({});
    const { addSession, changeSession, inFront, openInTerminal, sessions } = await import(
        "../src/pages/main/dock/terminals/sessions"
    );
    const shell = { id: "bash", label: "bash", kind: "bash", program: "/bin/bash" } as const;
    changeSession(addSession("/a"), { shell }); // it seems to wait, maybe for the end of a text
    await openInTerminal("/b");
    expect(sessions.get().map(({ folder }) => folder)).toEqual(["/a", "/b"]);
    expect(inFront.get()).toBe(sessions.get()[1]!.id);
    expect(program.called("pty_write")).toEqual([]);
});

// After a stream it would rest for 40 s before it looks again.
async function showSlowRepository(program: Program) {
    localStorage.setItem("vedid-av-active-project", "/shop");
    program.answers.pty_info = () => ({ shells: [], os: "linux", windowsBuild: 0 });
    program.answers.fs_list_dir = () => [];
    program.answers.git_file_versions = () => ({ head: null, working: null, path: "/shop", binary: false });
    program.answers.git_status = () => new Promise((resolve) => setTimeout(resolve, 200, []));
    const { default: Dock } = await import("../src/pages/main/dock/dock");
    const { unmount } = render(<Dock shown />);
    await screen.findByText("Nothing has changed since the last commit.");
    const change = (path: string) =>
        (program.answers.git_status = () => [{ path, status: "M", additions: 1, deletions: 0 }]);
    const see = (path: string) => screen.findByText(path, {}, { timeout: 15_000 });
    return { change, see, unmount };
}

test.each([
    { kind: "tool-result", wrote: true },
    { kind: "done", end: "done" },
] as const)("what a run has written shows after %o, however long a repository takes", async (event) => {
    const program = new Program();
    const { change, see, unmount } = await showSlowRepository(program);
    change("a.txt");
    program.emit("agent-progress", { source: "main:1", message: "", ...event });
    await see("a.txt");
    unmount();
});

test("what a typed command changes shows at its end, and what a program does when it has answered", async () => {
    const program = new Program();
    const { change, see, unmount } = await showSlowRepository(program);
    const { TypedCommands } = await import("../src/pages/main/dock/terminals/typed-commands");
    const commands = new TypedCommands("terminal-1");
    const print = async (runs: boolean) => {
        program.calls.length = 0;
        program.answers.pty_busy = () => ({ "terminal-1": runs });
        commands.noteOutput();
        await vi.waitFor(() => expect(program.called("pty_busy")).toHaveLength(1));
    };
    commands.enter();
    await print(true);
    change("ended.txt");
    await print(false);
    await see("ended.txt");

    commands.enter();
    await print(true);
    change("answered.txt");
    commands.enter();
    await print(true);
    await see("answered.txt");
    unmount();
});

test("a terminal's lamp stays lit between the programs of a loop", async () => {
    const program = new Program();
    const { lookForPrograms } = await import("../src/pages/main/dock/terminals/sessions");
    const lit: unknown[] = [];
    for (const runs of [false, true, false, true, false, false]) {
        program.answers.pty_busy = () => ({ "terminal-1": runs });
        lit.push((await lookForPrograms(["terminal-1"]))["terminal-1"]);
    }
    expect(lit).toEqual([false, true, true, true, true, false]);
});

test("who looks at a sheet stays there when the workbook is saved", async () => {
    const program = new Program();
    const sheets = ["January", "February"];
    let state = 1;
    program.answers = {
        fs_file_info: () => ({ kind: "sheet", size: 9, modified: state }) as FileInfo,
        doc_read_sheet: ({ sheet = "January" }) => ({
            ...{ sheet, sheets, rows: [[`${sheet} ${state}`]], first_row: 1, first_col: 1 },
            ...{ total_rows: 1, total_cols: 1, truncated: false },
        }),
    };
    const { viewed } = await import("../src/pages/main/dock/viewer/viewed");
    const { Viewer } = await import("../src/pages/main/dock/viewer/viewer");
    const { lookAgain } = await import("../src/pages/main/dock/fresh");
    viewed.set({ path: "/sums.ods" });
    const { unmount } = render(<Viewer shown />);
    fireEvent.click(await screen.findByText("February"));
    const table = (await screen.findByText("February 1")).closest("[role=table]");
    state = 2;
    act(lookAgain);
    expect((await screen.findByText("February 2")).closest("[role=table]")).toBe(table);
    unmount();
});
