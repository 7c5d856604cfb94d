// xterm.js, connected to one of the program's pseudo-terminals.
import "@xterm/xterm/css/xterm.css";

import { FitAddon } from "@xterm/addon-fit";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebLinksAddon } from "@xterm/addon-web-links";
import { type ITheme, Terminal } from "@xterm/xterm";

import type { ShellInfo } from "../../../../native/records";
import { invoke } from "../../../../native/shell";
import { tellFailure } from "../../../../ui/notices";
import { shortcutKey } from "../../../../ui/shortcut";
import { followTheme } from "../../../../ui/theme";
import { leaveTerminal } from "../../chat/keyboard";

// Back-pressure, in characters that wait to be drawn. With two full batches the next one is under way while one is
// drawn. More would only delay a Ctrl+C, after which they are still drawn.
const mostWaiting = 400 * 1024;
const fontSize = 12;

const token = (name: string) => getComputedStyle(document.documentElement).getPropertyValue(name).trim();

function colours(dark: boolean): ITheme {
    const names = ["Black", "Red", "Green", "Yellow", "Blue", "Magenta", "Cyan", "White"];
    const [plain, bright] = dark
        ? [
              "#22282c #f07a72 #6cc794 #dfbb62 #74aeea #c99be6 #62c2cc #c6ced3",
              "#77838b #ff9b92 #8fe0b1 #f2d385 #9ac6f5 #ddb8f2 #8bd9e1 #ffffff",
          ]
        : [
              "#12181c #b02d28 #14713f #826000 #1c5cab #84399f #0c6c78 #c6ced3",
              "#59656d #cf3a33 #1a8a4e #9a7300 #2a72cf #9d4bbb #10838f #ffffff",
          ];
    return {
        ...Object.fromEntries(names.map((name, at) => [name.toLowerCase(), plain.split(" ")[at]])),
        ...Object.fromEntries(names.map((name, at) => [`bright${name}`, bright.split(" ")[at]])),
        background: token("--well"),
        foreground: token("--ink"),
        cursor: token("--signal"),
        cursorAccent: token("--well"),
        selectionBackground: token("--signal-soft"),
        scrollbarSliderBackground: token("--line-strong"),
    };
}

function openLink(event: MouseEvent, address: string) {
    if (event.ctrlKey) window.open(address); // a plain click selects
}

// So that Quill presses no Ctrl+C here. A terminal stays the active element while another window has the keyboard.
function tellFocus() {
    const focused = Boolean(document.activeElement?.closest(".xterm"));
    invoke("terminal_focused", { focused }).catch(tellFailure);
}

// It would come and go with each line, and have the page drawn three times for it. While the mouse is over the terminal
// it stays, so that is never told to end.
function keepScrollbar(place: HTMLElement) {
    const scrolled = place.querySelector(".xterm-scrollable-element")!;
    scrolled.dispatchEvent(new MouseEvent("mouseover"));
    place.addEventListener(
        "mouseleave",
        (event) => event.target === scrolled && event.stopPropagation(),
        true,
    );
}

export class Emulator {
    private readonly terminal = new Terminal({
        allowProposedApi: true, // for the widths of Unicode 11
        fontFamily: token("--mono"),
        fontSize,
        lineHeight: 1.1,
        scrollback: 5000,
        minimumContrastRatio: 3,
        linkHandler: { activate: openLink },
    });
    private readonly fit = new FitAddon();
    private readonly sizes = new ResizeObserver(() => this.fitPlace());
    private readonly stopFollowingTheme = followTheme(
        (dark) => (this.terminal.options.theme = colours(dark)),
    );
    private waiting = 0;
    private paused = false;

    // Its cells are measured once, so the font has to be there first.
    static fontLoaded = () => document.fonts.load(`${fontSize}px ${token("--mono")}`);

    constructor(
        private readonly id: string,
        private readonly place: HTMLElement,
    ) {
        const { terminal } = this;
        for (const addon of [this.fit, new Unicode11Addon(), new WebLinksAddon(openLink)])
            terminal.loadAddon(addon);
        terminal.unicode.activeVersion = "11";
        terminal.attachCustomKeyEventHandler((event) => this.isForTheShell(event));
        terminal.open(place);
        terminal.textarea!.setAttribute("aria-description", "Ctrl Shift Tab leaves");
        keepScrollbar(place);
        place.addEventListener("paste", (event) => this.paste(event), true);
        for (const change of ["focus", "blur"]) terminal.textarea!.addEventListener(change, tellFocus);
        this.fitPlace();
        this.sizes.observe(place);
        const write = (data: string) => void invoke("pty_write", { id, data }).catch(tellFailure);
        terminal.onData(write);
        // The mouse in the X10 encoding. Beyond column 95 that is no longer text, which is all that we can send.
        terminal.onBinary((report) => /[\x80-\xff]/.test(report) || write(report));
        terminal.onResize(
            ({ cols, rows }) => void invoke("pty_resize", { id, cols, rows }).catch(tellFailure),
        );
    }

    start(folder: string, shell: string | null): Promise<ShellInfo> {
        this.terminal.reset();
        const { cols, rows } = this.terminal;
        return invoke("pty_spawn", { id: this.id, cwd: folder, cols, rows, shell });
    }

    show(output: string) {
        this.noteWaiting(output.length);
        this.terminal.write(output, () => this.noteWaiting(-output.length));
    }

    focus() {
        this.terminal.focus();
    }

    // What was typed there for the shell, and the keyboard unless the user has gone elsewhere.
    takeOver(field: HTMLTextAreaElement) {
        if (field === document.activeElement) this.focus();
        field.hidden = true;
        if (field.value) this.terminal.input(field.value.replaceAll("\n", "\r"));
    }

    close() {
        this.sizes.disconnect();
        this.stopFollowingTheme();
        this.terminal.dispose();
        tellFocus();
        invoke("pty_kill", { id: this.id }).catch(tellFailure);
    }

    // A control character would act as a key: end the bracketed paste, and run what follows.
    private paste(event: ClipboardEvent) {
        event.preventDefault();
        event.stopPropagation();
        const text = event.clipboardData?.getData("text/plain") ?? "";
        this.terminal.paste(text.replace(/(?![\t\r\n])\p{Cc}/gu, ""));
    }

    private fitPlace() {
        if (this.place.clientHeight > 0) this.fit.fit(); // a hidden one keeps its size
    }

    private noteWaiting(more: number) {
        this.waiting += more;
        const paused = this.waiting > mostWaiting;
        if (paused !== this.paused) invoke("pty_pause", { id: this.id, paused }).catch(tellFailure);
        this.paused = paused;
    }

    // Every key is, but the one that leads out, and those that copy and paste in all terminals. The browser pastes by itself.
    private isForTheShell(event: KeyboardEvent): boolean {
        event.stopPropagation();
        const { ctrlKey, altKey, shiftKey } = event;
        const key = shortcutKey(event);
        if (ctrlKey && shiftKey && key === "Tab") {
            event.preventDefault();
            if (event.type === "keydown") leaveTerminal(this.place);
            return false;
        }
        if (ctrlKey && !altKey && key === "/") {
            // Undo for a shell and for Emacs. xterm.js has no code for it.
            event.preventDefault();
            if (event.type === "keydown") this.terminal.input("\x1f");
            return false;
        }
        const copies = ctrlKey && (shiftKey ? key === "c" : key === "Insert");
        if (copies && event.type === "keydown") {
            event.preventDefault();
            document.execCommand("copy");
        }
        return !copies && !(ctrlKey && shiftKey && key === "v");
    }
}
