// The title of another program's window, without the folders of its file. When it is too long then the program's name
// goes first, and after that the middle of the file's, as such names differ at their ends.
export function WindowTitle({ title }: { title: string }) {
    const [, file = title, program] = /^(.*\S)(\s+[-–—|]\s.*)$/su.exec(title) ?? [];
    const characters = [...file.replace(/^\*?~?\/(?:.*\/)?(?=.)/su, "")];
    return (
        <span className="as-fits" dir="auto">
            <span className="loses-middle">
                <span>{characters.slice(0, -14).join("")}</span>
                <span>{characters.slice(-14).join("")}</span>
            </span>
            {program && <span>{program}</span>}
        </span>
    );
}
