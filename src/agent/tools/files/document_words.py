"""Changes words in a document or a workbook, and leaves all else of it as it is, pictures and styles too.

change-words.py FILE OLD NEW [CELL]

In a workbook OLD may also be the number, the date or the time that a cell shows, such as 1234.5, 2026-12-31 or 07:30.
CELL is such as Sheet1!B2, or "all", and has to be told where several show it.
"""

import datetime
import html
import math
import os
import re
import shutil
import subprocess
import sys
import tempfile
import zipfile

path, old, new = sys.argv[1:4]
path = os.path.realpath(path)
wanted = sys.argv[4] if len(sys.argv) > 4 else ""


# ---- Words

PARTS = re.compile(
    r"word/(document|header\d*|footer\d*|footnotes|endnotes)\.xml|ppt/slides/slide\d+\.xml|(content|styles)\.xml"
)
# From the begin or end of one to the next: a frame holds others, and stands within one.
MARK = r"/?(?:w:p|a:p|text:p|text:h)[ />]"
PARAGRAPHS = re.compile(rf"<(?={MARK})[^<]*(?:<(?!{MARK})[^<]*)*")
TEXTS = re.compile(r"(<(?:w:t|a:t|t|/?text:[\w-]+|/draw:[\w-]+)(?: [^>]*)?/?>)([^<]+)")
# Any other element that holds text is a field, which soon shows again what stands elsewhere, or a placeholder, which
# is never printed. What is filled in there becomes plain text.
FIELD = re.compile(r"<text:(?!(?:p|h|span|a|meta|ruby-\w+|note-citation|text-input)[ >])(?:label|[^>]*[^/]>)")
FILLED = re.compile(r"(?:<text:drop-down[^>]*>(?:<text:label[^>]*>)*)?<filled>([^<]*)</text:[\w-]+>")
# So are the controls in a Word form that show a property of the document. They keep what is filled in without it.
BOUND = re.compile(r"<w:dataBinding [^>]*>(?=(.*?)</w:sdtContent>)", re.S)

# A number is not looked for within a longer one.
BEFORE, BEHIND = r"(?<!\d)" if old[:1].isdigit() else "", r"(?!\d)" if old[-1:].isdigit() else ""
WANTED = re.compile(BEFORE + re.escape(old) + BEHIND)

places = 0


def change(paragraph):
    """Word parts a sentence into pieces wherever somebody has once corrected a letter."""
    global places
    pieces = [html.unescape(found[2]) for found in TEXTS.finditer(paragraph)]
    begins = [sum(map(len, pieces[:i])) for i in range(len(pieces))]
    ends = [begin + len(piece) for begin, piece in zip(begins, pieces)]
    found = [match.start() for match in WANTED.finditer("".join(pieces))]
    if not found:
        return paragraph
    places += len(found)
    for at in reversed(found):
        for i in range(len(pieces)):
            begin, end = max(at, begins[i]), min(at + len(old), ends[i])
            if begin < end:
                inserted = new if begin == at else ""
                pieces[i] = pieces[i][: begin - begins[i]] + inserted + pieces[i][end - begins[i] :]
    left = iter(pieces)

    def fill(text):
        piece = next(left)
        tag = "<filled>" if FIELD.match(text[1]) and piece != html.unescape(text[2]) else text[1]
        if piece != piece.strip() and re.match(r"<(w:)?t[ >]", tag) and "xml:space" not in tag:
            tag = tag[:-1] + ' xml:space="preserve">'
        return tag + escape(piece)

    return FILLED.sub(r"\1", TEXTS.sub(fill, paragraph))


def words_in(text):
    return "".join(html.unescape(found[2]) for found in TEXTS.finditer(text))


def escape(text):
    return html.escape(text, quote=False)


def change_paragraphs(text):
    text = BOUND.sub(lambda bound: "" if old in words_in(bound[1]) else bound[0], text)
    # What was deleted while changes are recorded is kept before all that is shown.
    shown = text.rfind("</text:tracked-changes>") + 1
    return text[:shown] + PARAGRAPHS.sub(lambda paragraph: change(paragraph[0]), text[shown:])


# ---- The cells of a workbook


def attribute(name, tag):
    found = re.search(rf'\s{name}="([^"]*)"', tag)
    return html.unescape(found[1]) if found else ""


NUMBER = re.compile(r"-?\d+(\.\d+)?([eE][+-]?\d+)?")
# As it is shown, and as OpenDocument has it.
TIME = re.compile(r"(-?)(?:PT)?(\d+)[:H](\d\d?)(?:[:M](\d\d?(?:\.\d+)?)S?)?")


def number(text):
    """Also of a date or a time: the days, as Excel counts them."""
    if NUMBER.fullmatch(text):
        return float(text)
    if time := TIME.fullmatch(text):
        days = int(time[2]) / 24 + int(time[3]) / 1440 + float(time[4] or 0) / 86400
        return -days if time[1] else days
    try:
        return (datetime.datetime.fromisoformat(text) - datetime.datetime(1899, 12, 30)) / datetime.timedelta(days=1)
    except ValueError:
        return None


def is_time(text):
    return bool(TIME.fullmatch(text))


old_number = number(old)


def is_old(book, cell):
    """A time is shown to the second. Half a day is no half of anything else."""
    held = number(book.value(cell))
    if None in (old_number, held) or book.shows_day(cell) == bool(NUMBER.fullmatch(old)):
        return False
    exactness = 0.5 / 86400 if is_time(old) else 0
    return math.isclose(old_number, held, rel_tol=1e-9, abs_tol=exactness)


def styles_of_days(styles):
    """The numbers of the cell styles that show a date or a time."""
    formats = {str(known): "d" for known in (*range(14, 23), *range(27, 37), *range(45, 48), *range(50, 59))}
    no_letters = re.compile(r'"[^"]*"|\\.|[_*].|\[(?![hms]+\])[^]]*\]|General|;.*', re.I)
    for tag in re.findall(r"<numFmt [^>]*>", styles.split("<dxfs")[0]):
        formats[attribute("numFmtId", tag)] = no_letters.sub("", attribute("formatCode", tag))
    cells = re.findall(r"<xf [^>]*>", "".join(re.findall(r"<cellXfs.*?</cellXfs>", styles, re.S)))
    used = [formats.get(attribute("numFmtId", tag), "") for tag in cells]
    return {str(i) for i, letters in enumerate(used) if re.search("[dmyhs]", letters, re.I)}


class Excel:
    format = "xlsx"
    cell = re.compile(r"<(c)( [^>]*?)(?:/>|>(.*?)</c>)", re.S)
    formula = re.compile(r"<f[ >/]")

    def __init__(self, contents):
        # A text is kept once, however many cells show it.
        texts = contents.get("xl/sharedStrings.xml", b"").decode()
        texts = re.sub(r"<rPh .*?</rPh>|<phoneticPr[^>]*>", "", texts, flags=re.S)
        self.shared = [found[1] or "" for found in re.finditer(r"<si>(.*?)</si>|<si/>", texts, re.S)]
        links = re.findall(r"<Relationship [^>]*>", contents.get("xl/_rels/workbook.xml.rels", b"").decode())
        files = {attribute("Id", link): attribute("Target", link).split("/")[-1] for link in links}
        sheets = re.findall(r"<sheet [^>]*>", contents.get("xl/workbook.xml", b"").decode())
        self.names = {files.get(attribute("r:id", sheet)): attribute("name", sheet) for sheet in sheets}
        self.parts = [part for part in contents if re.fullmatch(r"xl/worksheets/\w+\.xml", part)]
        self.styles_of_days = styles_of_days(contents.get("xl/styles.xml", b"").decode())

    def each_cell(self, part, text, visit):
        file = part.split("/")[-1]
        sheet = self.names.get(file, file[: -len(".xml")])
        return self.cell.sub(lambda cell: visit(sheet, attribute("r", cell[2]), cell), text)

    def words(self, cell):
        kind, inner = attribute("t", cell[2]), cell[3] or ""
        if kind == "s":
            return self.shared[int(re.search(r"<v>(\d+)</v>", inner)[1])]
        return re.sub(r"</?is>", "", inner) if kind == "inlineStr" else ""

    def with_words(self, cell, words):
        return f'<c{self.plain(cell)} t="inlineStr"><is>{words}</is></c>'

    def value(self, cell):
        held = re.search(r"<v>([^<]*)</v>", cell[3] or "")
        return held[1] if held and attribute("t", cell[2]) in ("", "n") else ""

    def shows_day(self, cell):
        return (attribute("s", cell[2]) or "0") in self.styles_of_days

    def with_value(self, cell):
        if number(new) is None:
            return self.with_words(cell, f"<t>{escape(new)}</t>")
        return f"<c{self.plain(cell)}><v>{number(new):.15g}</v></c>"

    def with_result(self, cell, result):
        held = re.search(r"<v>.*?</v>", result[3] or "", re.S) if result else None
        kind = f' t="{attribute("t", result[2]) or "n"}"' if held else ""
        formula = re.sub(r"<v>.*?</v>|<v/>", "", cell[3], flags=re.S)
        return f"<c{self.plain(cell)}{kind}>{formula}{held[0] if held else ''}</c>"

    def plain(self, cell):
        return re.sub(r' t="\w+"', "", cell[2])


class OpenDocument:
    format = "ods"
    parts = ["content.xml"]
    cell = re.compile(
        r"<(table:(?:covered-)?table-cell)((?: [^>]*?)?)(?:/>|>(.*?)</table:(?:covered-)?table-cell>)", re.S
    )
    row = re.compile(r"<table:table-row(?: [^>]*)?(?<!/)>.*?</table:table-row>", re.S)
    place = re.compile(rf"{cell.pattern}|<table:table(?:-row)?(?: [^>]*)?>", re.S)
    formula = re.compile(r"table:formula=")
    values = re.compile(r' (?:office:(?:\w+-)?value|(?:office|calcext):value-type)="[^"]*"')
    shown = re.compile(r"(?:<text:p>[^<]*</text:p>)*")

    def __init__(self, contents):
        text = contents["content.xml"].decode()
        contents["content.xml"] = self.cell.sub(self.apart, self.row.sub(self.apart, text)).encode()

    def apart(self, alike):
        """Cells that are alike stand there as one, and rows too."""
        times = re.match(r'(<[^>]*) table:number-\w+-repeated="(\d+)"', alike[0])
        if not times or not any(changed_cell(self, cell) for cell in self.cell.finditer(alike[0])):
            return alike[0]
        return (times[1] + alike[0][times.end() :]) * int(times[2])

    def each_cell(self, part, text, visit):
        sheet, row, column = "", 0, 0

        def walk(found):
            nonlocal sheet, row, column
            times = int(attribute(r"table:number-\w+-repeated", found[0][: found[0].index(">")]) or 1)
            if found[1]:
                column += times
                return visit(sheet, column_name(column - times) + str(row), found)
            if found[0].startswith("<table:table-row"):
                row, column = row + times, 0
            else:
                sheet, row = attribute("table:name", found[0]), 0
            return found[0]

        return self.place.sub(walk, text)

    def words(self, cell):
        return self.parted(cell)[1] if attribute("office:value-type", cell[2]) in ("", "string") else ""

    def with_words(self, cell, words):
        return self.filled(cell, ' office:value-type="string"', words)

    def value(self, cell):
        return attribute("office:(?:date-|time-)?value", cell[2])

    def shows_day(self, cell):
        return attribute("office:value-type", cell[2]) in ("date", "time")

    def with_value(self, cell):
        kind = attribute("office:value-type", cell[2])
        if number(new) is None:
            value = ' office:value-type="string"'
        elif time := TIME.fullmatch(new):
            value = f'{time[1]}PT{time[2]}H{time[3]}M{time[4] or "00"}S'
            value = f' office:value-type="time" office:time-value="{value}"'
        elif re.match(r"\d+-", new):
            value = f' office:value-type="date" office:date-value="{new.replace(" ", "T")}"'
        else:
            value = f' office:value-type="{"float" if kind in ("date", "time") else kind}" office:value="{new}"'
        return self.showing(cell, value, f"<text:p>{escape(new)}</text:p>")

    def with_result(self, cell, result):
        value = "".join(found[0] for found in self.values.finditer(result[2])) if result else ""
        return self.showing(cell, value, self.shown.match(self.parted(result)[1])[0] if result else "")

    def showing(self, cell, value, paragraph):
        return self.filled(cell, value, self.shown.sub(lambda _: paragraph, self.parted(cell)[1], 1))

    def filled(self, cell, value, words):
        return f"<{cell[1]}{self.values.sub('', cell[2])}{value}>{self.parted(cell)[0]}{words}</{cell[1]}>"

    def parted(self, cell):
        """A comment has paragraphs of its own, and comes before those of the cell."""
        return re.match(r"((?:<office:annotation.*?</office:annotation>)?)(.*)", cell[3] or "", re.S).groups()


def column_name(column):
    return (column_name(column // 26 - 1) if column > 25 else "") + chr(ord("A") + column % 26)


def changed_cell(book, cell):
    """None where it does not hold what is to be changed."""
    if book.formula.search(cell[0]):
        return None
    if words := book.words(cell):
        changed = change_paragraphs(words) if "text:p" in words else change(words)
        return None if changed == words else book.with_words(cell, changed)
    if not is_old(book, cell):
        return None
    if re.search(r"\d", new) and (number(new) is None or is_time(new) != is_time(old)):
        sys.exit("0 changed: write a number as 1234.5, a date as 2026-12-31, and a time as 07:30.")
    return book.with_value(cell)


def in_each_cell(book, contents, visit):
    return {part: book.each_cell(part, contents[part].decode(), visit).encode() for part in book.parts}


def change_cells(book, contents):
    found, calculated, rows = {}, [], {}

    def look(sheet, place, cell):
        row = sheet, re.sub("[A-Z]", "", place)
        if changed_cell(book, cell):
            found[f"{sheet}!{place}"] = f" ({rows[row]})" if row in rows else ""
        elif book.formula.search(cell[0]):
            calculated.append((f"{sheet}!{place}", is_old(book, cell)))
        elif words := words_in(book.words(cell)).strip():
            rows.setdefault(row, words[:40])
        return cell[0]

    def fill(sheet, place, cell):
        return changed_cell(book, cell) if f"{sheet}!{place}" in chosen else cell[0]

    in_each_cell(book, contents, look)
    chosen = {place for place in found if wanted in ("all", place) or (not wanted and len(found) == 1)}
    if found and not chosen:
        several = ", ".join(place + row for place, row in [*found.items()][:50])
        sys.exit(f'0 changed: say which cell you mean, or "all", behind the new words: {several}')
    if not found and any(is_that for _, is_that in calculated):
        sys.exit("0 changed: a formula says that in " + ", ".join(place for place, is_that in calculated if is_that))
    contents.update(in_each_cell(book, contents, fill))
    if chosen and calculated:
        calculate(book, contents)
    return len(chosen)


def calculate(book, contents):
    """A file keeps what its formulas have said last, and some programs show just that."""
    results = {}

    def forget(sheet, place, cell):
        return book.with_result(cell, None) if book.formula.search(cell[0]) else cell[0]

    def remember(sheet, place, cell):
        results[sheet, place] = cell
        return cell[0]

    def fill(sheet, place, cell):
        result = results.get((sheet, place))
        # LibreOffice does not know each function of other programs.
        is_unknown = result and "#NAME?" in result[0]
        return cell[0] if is_unknown or not book.formula.search(cell[0]) else book.with_result(cell, result)

    with tempfile.TemporaryDirectory() as folder:
        before, calculated = f"{folder}/book.{book.format}", f"{folder}/calculated"
        write(before, contents | in_each_cell(book, contents, forget))
        office = ["soffice", f"-env:UserInstallation=file://{folder}/settings", "--headless"]
        conversion = ["--convert-to", book.format, "--outdir", calculated, before]
        try:
            subprocess.run(office + conversion, capture_output=True, timeout=100)
            other = read(f"{calculated}/book.{book.format}")
            in_each_cell(type(book)(other), other, remember)
        except (OSError, subprocess.TimeoutExpired):
            print("What its formulas say is calculated when it is opened.")
    contents.update(in_each_cell(book, contents, fill))
    if workbook := contents.get("xl/workbook.xml"):
        excel_too = b'<calcPr fullCalcOnLoad="1" '
        contents["xl/workbook.xml"] = re.sub(b"<calcPr (?![^>]*fullCalcOnLoad)", excel_too, workbook)


# ---- The file


def read(file):
    with zipfile.ZipFile(file) as archive:
        return {part.filename: archive.read(part) for part in archive.infolist()}


def write(file, contents):
    with zipfile.ZipFile(path) as before, zipfile.ZipFile(file, "w", zipfile.ZIP_DEFLATED) as after:
        for part in before.infolist():
            after.writestr(part, contents[part.filename])


saved = os.stat(path).st_mtime_ns
contents = read(path)
if any(part.startswith("xl/") for part in contents):
    places = change_cells(Excel(contents), contents)
elif b"spreadsheet" in contents.get("mimetype", b""):
    places = change_cells(OpenDocument(contents), contents)
else:
    for part in filter(PARTS.fullmatch, contents):
        contents[part] = change_paragraphs(contents[part].decode()).encode()
if not places:
    sys.exit("0 changed: the words are not there as they are written here")
changed = path + ".new"
try:
    write(changed, contents)
    # In a folder of a server they can't be set.
    if os.stat(changed).st_mode != os.stat(path).st_mode:
        shutil.copymode(path, changed)
    if os.stat(path).st_mtime_ns != saved:
        sys.exit("0 changed: the file was saved meanwhile. Run this again.")
    os.replace(changed, path)
finally:
    if os.path.exists(changed):
        os.remove(changed)
print(places, "changed")
