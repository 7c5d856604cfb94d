// How comments begin, by language. What is not here has none that we know.
const marks: Record<string, string> = {
    "#": "bash sh shell zsh fish console python py ruby rb perl r yaml yml toml ini make makefile dockerfile powershell ps1 cmake nix elixir julia",
    "//": "c h cpp c++ cc csharp cs java javascript js jsx typescript ts tsx go rust rs swift kotlin kt scala dart php json jsonc scss less zig proto",
    "--": "sql lua haskell hs ada elm",
    "%": "tex latex matlab erlang",
    ";": "lisp scheme clojure asm",
};
const beginnings = new Map(
    Object.entries(marks).flatMap(([mark, languages]) => languages.split(" ").map((name) => [name, mark])),
);

const texts = String.raw`"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|` + "`(?:\\\\.|[^`\\\\])*`";

export interface Part {
    text: string;
    comment: boolean;
}

// The code with its comments apart. A mark inside a quoted text, or within a word, begins none.
export function partedByComments(code: string, language: string): Part[] {
    const mark = beginnings.get(language.toLowerCase());
    if (!mark) return [{ text: code, comment: false }];
    const block = mark === "//" ? String.raw`|\/\*[\s\S]*?\*\/` : "";
    const token = new RegExp(`${texts}|((?<![^\\s;{}()])${mark}.*${block})`, "g");
    const parts: Part[] = [];
    let end = 0;
    for (const match of code.matchAll(token)) {
        if (match[1] === undefined) continue;
        parts.push({ text: code.slice(end, match.index), comment: false }, { text: match[1], comment: true });
        end = match.index + match[1].length;
    }
    parts.push({ text: code.slice(end), comment: false });
    return parts.filter(({ text }) => text);
}
