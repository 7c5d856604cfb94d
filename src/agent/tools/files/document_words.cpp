#include "agent/tools/files/document_words.h"

#include "agent/state/paths.h"
#include "base/files.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

// Word parts a sentence into pieces wherever somebody has once corrected a letter, so the words are looked
// for in the text of a whole paragraph.
constexpr std::string_view change_words = R"PYTHON(import html, itertools, os, re, shutil, sys, zipfile

path, old, new = sys.argv[1:4]
wanted = sys.argv[4] if len(sys.argv) > 4 else ''  # of a table's cells, where several hold the words
parts = re.compile(r'word/(document|header\d*|footer\d*|footnotes|endnotes)\.xml|ppt/slides/slide\d+\.xml|'
                   r'xl/sharedStrings\.xml|content\.xml')
# From the begin or end of one to the next: a frame holds others, and stands within one.
mark = r'/?(?:w:p|a:p|si|text:p|text:h)[ />]'
paragraphs = re.compile(rf'<(?={mark})[^<]*(?:<(?!{mark})[^<]*)*')
texts = re.compile(r'(<(?:w:t|a:t|t|/?text:[\w-]+|/draw:[\w-]+)(?: [^>]*)?/?>)([^<]+)')
places = 0
# A workbook keeps a text once, however many cells show it.
cells = re.compile(r'<c (?=[^>]*\bt="s")([^>]*\br="(\w+)"[^>]*)><v>(\d+)</v></c>')
sheets = re.compile(r'xl/worksheets/(\w+)\.xml')
shown, texts_after, unclear, numbers = {}, {}, [], itertools.count()

def change_shared(text):
    if not text[0].startswith('<si'):
        return text[0]
    global places
    number, before = next(numbers), places
    changed, all_of_it = change(text), shown.get(number, [])
    if places == before or len(all_of_it) < 2:
        return changed
    texts_after[number] = ''.join(html.unescape(found[2]) for found in texts.finditer(changed))
    if wanted == 'all':
        places = before + (places - before) * len(all_of_it)
        return changed
    places = before + (wanted in all_of_it)
    if wanted not in all_of_it:
        unclear.extend(all_of_it)
    return text[0]

def change_cell(sheet):
    def fill(cell):
        if sheet + '!' + cell[2] != wanted or int(cell[3]) not in texts_after:
            return cell[0]
        text = html.escape(texts_after[int(cell[3])], quote=False)
        attributes = cell[1].replace('t="s"', 't="inlineStr"')
        return f'<c {attributes}><is><t xml:space="preserve">{text}</t></is></c>'
    return fill

def change(paragraph):
    global places
    pieces = [html.unescape(found[2]) for found in texts.finditer(paragraph[0])]
    begins = [sum(map(len, pieces[:i])) for i in range(len(pieces))]
    ends = [begin + len(piece) for begin, piece in zip(begins, pieces)]
    found = [match.start() for match in re.finditer(re.escape(old), ''.join(pieces))]
    if not found:
        return paragraph[0]
    places += len(found)
    for at in reversed(found):
        for i in range(len(pieces)):
            begin, end = max(at, begins[i]), min(at + len(old), ends[i])
            if begin < end:
                inserted = new if begin == at else ''
                pieces[i] = pieces[i][:begin - begins[i]] + inserted + pieces[i][end - begins[i]:]
    left = iter(pieces)
    def fill(text):
        piece = next(left)
        # What still stands in a placeholder is never printed.
        is_filled = text[1].startswith('<text:placeholder') and piece != html.unescape(text[2])
        tag = '<filled>' if is_filled else text[1]
        if piece != piece.strip() and re.match(r'<(w:)?t[ >]', tag) and 'xml:space' not in tag:
            tag = tag[:-1] + ' xml:space="preserve">'
        return tag + html.escape(piece, quote=False)
    return re.sub('<filled>([^<]*)</text:placeholder>', r'\1', texts.sub(fill, paragraph[0]))

with zipfile.ZipFile(path) as before, zipfile.ZipFile(path + '.new', 'w', zipfile.ZIP_DEFLATED) as after:
    contents = {part.filename: before.read(part) for part in before.infolist()}
    for name, content in contents.items():
        if sheet := sheets.fullmatch(name):
            for cell in cells.finditer(content.decode()):
                shown.setdefault(int(cell[3]), []).append(sheet[1] + '!' + cell[2])
    for name, content in contents.items():
        if parts.fullmatch(name):
            each = change_shared if name.startswith('xl/') else change
            contents[name] = paragraphs.sub(each, content.decode()).encode()
    for part in before.infolist():
        content = contents[part.filename]
        if texts_after and (sheet := sheets.fullmatch(part.filename)):
            content = cells.sub(change_cell(sheet[1]), content.decode()).encode()
        after.writestr(part, content)
if unclear:
    os.remove(path + '.new')
    sys.exit('0 changed: several cells hold these words. Say which one you mean, or "all", behind the new words: '
             + ', '.join(unclear[:50]))
if places:
    shutil.copymode(path, path + '.new')
    os.replace(path + '.new', path)
else:
    os.remove(path + '.new')
print(places, 'changed' if places else 'changed: the words are not there as they are written here')
sys.exit(not places)
)PYTHON";

} // namespace

std::string how_to_change_words(const std::filesystem::path& document) {
    static constexpr std::string_view packed[] = {".docx", ".docm", ".pptx", ".xlsx", ".odt", ".ott", ".odp"};
    if (!is_one_of(lower_case_ascii(document.extension().string()), packed))
        return "Change it in the program that it belongs to, or make a copy of another kind with `soffice "
               "--headless --convert-to`.";
    const fs::path script = agent_scratch_dir() / "change-words.py";
    if (!replace_file(script, change_words, Access::only_the_owner, SafeFrom::crashes))
        return "Change it in the program that it belongs to.";
    return fmt::format("This changes words in it and keeps all else: run_command python3 \"{}\" \"{}\" \"OLD "
                       "WORDS\" \"NEW WORDS\"",
                       script.string(), document.string());
}

} // namespace zizo
