// WordprocessingML (.docx) of Office Open XML.
#include "reader/office/word.h"

#include "base/encoding.h"
#include "base/text.h"
#include "reader/office/numbers.h"
#include "reader/office/xml_reader.h"
#include "workspace/documents/plain_text.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>

namespace zizo {

namespace {

constexpr std::uint32_t deepest_list = 8;
constexpr std::uint32_t widest_cell = 64;
constexpr std::size_t deepest_tables = 64; // in each other; what follows joins the cell at this depth

// ---- Numbering

struct NumberingInfo {
    std::unordered_map<std::string, std::string> num_abstract; // from the number that a paragraph names
    std::map<std::pair<std::string, std::uint32_t>, bool> level_ordered;

    // Goes in two steps: the paragraph's number leads to an abstract definition, and that with the
    // level leads to the flag. If number "5" stands for abstract "2", and level 0 of "2" is
    // decimal, then ("5", 0) is ordered. What isn't known counts as a bullet.
    bool is_ordered(const std::string& number, std::uint32_t level) const {
        const auto abstract = num_abstract.find(number);
        if (abstract == num_abstract.end()) return false;
        const auto ordered = level_ordered.find({abstract->second, level});
        return ordered != level_ordered.end() && ordered->second;
    }
};

NumberingInfo read_numbering(std::string_view xml) {
    NumberingInfo numbering;
    // These hold the elements that are open at the moment, so that a value deep inside is filed
    // under the right owner.
    std::optional<std::string> abstract, number;
    std::optional<std::uint32_t> level;
    XmlReader reader(xml);
    while (true) {
        const XmlEvent event = reader.next();
        if (event.is_last()) return numbering;
        if (event.opens("w:abstractNum")) {
            abstract = xml_attr_value(event, "w:abstractNumId");
        } else if (event.opens("w:num")) {
            number = xml_attr_value(event, "w:numId");
        } else if (event.opens("w:abstractNumId")) {
            const auto value = xml_attr_value(event, "w:val");
            if (number && value) numbering.num_abstract[*number] = *value;
        } else if (event.opens("w:lvl")) {
            level = attr_u32(xml_attr_value(event, "w:ilvl"));
        } else if (event.opens("w:numFmt")) {
            const auto format = xml_attr_value(event, "w:val");
            // A w:num can hold levels of its own; abstract is unset there, so they are passed
            // over. Without the resets below they would change the last abstract definition read.
            // A format without a value counts as ordered.
            if (abstract && level)
                numbering.level_ordered[{*abstract, *level}] = format != "bullet" && format != "none";
        } else if (event.ends("w:abstractNum")) {
            abstract.reset();
        } else if (event.ends("w:num")) {
            number.reset();
        } else if (event.ends("w:lvl")) {
            level.reset();
        }
    }
}

// ---- Pictures

struct ImageContext {
    const OfficePackage& package;
    bool embed_images;
    Relationships relationships;
    std::uint64_t bytes_left = 15 * 1024 * 1024; // for all pictures of the document
};

// Gives none when pictures aren't wanted, the id is unknown, the file lies outside the package,
// the type isn't known or too few bytes are left; add_picture then writes a placeholder.
std::optional<std::string> docx_image_data_url(ImageContext& images, const std::string& id) {
    if (!images.embed_images) return std::nullopt;
    const auto found = images.relationships.find(id);
    if (found == images.relationships.end() || found->second.external) return std::nullopt;
    const std::string part = package_resolve_target("word", found->second.target);
    const std::string type = picture_type(part);
    if (type.empty()) return std::nullopt;
    // What is left is the limit for the next picture. Of pictures of 10, 8 and 4 MiB, the first
    // leaves 5 of the 15, the second doesn't fit, and the third does and leaves 1. This counts the
    // bytes before Base64, which makes them a third longer.
    const auto picture = zip_read_entry_capped(images.package, part, images.bytes_left);
    if (!picture) return std::nullopt;
    images.bytes_left -= picture->size();
    return fmt::format("data:{};base64,{}", type, base64_encode(*picture));
}

// ---- The body

bool docx_on_off(const XmlEvent& element) {
    // A switch that is named without a value is on, since an absent attribute equals none of these
    // words. "none" is here for w:u, whose value is a kind of line.
    const auto value = xml_attr_value(element, "w:val");
    return value != "0" && value != "off" && value != "none" && value != "false";
}

struct RunFormat {
    bool bold = false, italic = false, underline = false, strike = false;
    bool superscript = false, subscript = false;
};

struct Run {
    std::string html, text;
    RunFormat format;
};

// An empty run gives nothing, so no empty tags appear. The wraps go from the inside out: a bold
// and italic word gets em next to the text and strong around it.
std::string formatted(Run run) {
    if (run.html.empty()) return {};
    const auto wrap = [&](bool wanted, std::string_view tag) {
        if (wanted) run.html = fmt::format("<{}>{}</{}>", tag, run.html, tag);
    };
    wrap(run.format.superscript, "sup");
    wrap(run.format.subscript && !run.format.superscript, "sub");
    wrap(run.format.strike, "s");
    wrap(run.format.underline, "u");
    wrap(run.format.italic, "em");
    wrap(run.format.bold, "strong");
    return std::move(run.html);
}

// Turns the body XML into blocks in one pass. walk sends text to add_text and hands each known
// element to follow, which picks the step from its rule. Text gathers in run_, moves to paragraph_
// when the run ends, and goes to the list of the innermost open cell, or of the document, when the
// paragraph ends. Good for one walk, since the reader is used up and the result moved out.
class BodyWalker {
public:
    BodyWalker(std::string_view xml, const NumberingInfo& numbering, ImageContext& images)
        : reader_(xml), numbering_(numbering), images_(images) {}

    std::vector<DocxBlock> walk() {
        while (true) {
            const XmlEvent event = reader_.next();
            if (event.is_last()) break;
            if (event.kind == XmlEvent::Kind::text || event.kind == XmlEvent::Kind::reference)
                add_text(event);
            else if (const auto rule = rules().find(event.name); rule != rules().end())
                follow(rule->second, event);
        }
        // Cells that are still open here come from damaged or cut XML. Their blocks are added to
        // the document's, outermost cell first, which keeps them in reading order.
        for (std::size_t open = 1; open < lists_.size(); ++open)
            std::ranges::move(lists_[open], std::back_inserter(lists_.front()));
        return std::move(lists_.front());
    }

private:
    using Step = void (BodyWalker::*)(const XmlEvent&);
    struct Rule {
        Step start = nullptr, end = nullptr;
        bool also_empty = false; // <x/> is a start as well
    };

    // Any other element is as good as absent: what it holds counts as standing in its place.
    static const std::unordered_map<std::string_view, Rule>& rules() {
        using Walker = BodyWalker;
        // Built once, on first use. Among the skipped elements are deleted text, field codes,
        // earlier formatting that would overwrite the current, and mc:Fallback, a second form of
        // content that is also given in another way. Elements with an end step aren't marked
        // also_empty, since no end event would follow.
        static const std::unordered_map<std::string_view, Rule> all = {
            {"w:p", {&Walker::begin_paragraph, &Walker::end_paragraph}},
            {"w:r", {&Walker::begin_run, &Walker::end_run}},
            {"w:t", {&Walker::begin_text, &Walker::end_text}},
            {"w:b", {&Walker::set_format<&RunFormat::bold>, nullptr, true}},
            {"w:i", {&Walker::set_format<&RunFormat::italic>, nullptr, true}},
            {"w:u", {&Walker::set_format<&RunFormat::underline>, nullptr, true}},
            {"w:strike", {&Walker::set_format<&RunFormat::strike>, nullptr, true}},
            {"w:dstrike", {&Walker::set_format<&RunFormat::strike>, nullptr, true}},
            {"w:vertAlign", {&Walker::set_height, nullptr, true}},
            {"w:br", {&Walker::add_line_break, nullptr, true}},
            {"w:cr", {&Walker::add_line_break, nullptr, true}},
            {"w:tab", {&Walker::add_tab, nullptr, true}},
            {"w:ptab", {&Walker::add_tab, nullptr, true}},
            {"w:noBreakHyphen", {&Walker::add_hyphen, nullptr, true}},
            {"w:pPr", {&Walker::begin_properties, &Walker::end_properties}},
            {"w:pStyle", {&Walker::set_style, nullptr, true}},
            {"w:jc", {&Walker::set_alignment, nullptr, true}},
            {"w:ilvl", {&Walker::set_level, nullptr, true}},
            {"w:numId", {&Walker::set_number, nullptr, true}},
            {"w:hyperlink", {&Walker::begin_link, &Walker::end_link}},
            {"w:drawing", {&Walker::add_picture}},
            {"w:tbl", {&Walker::begin_table, &Walker::end_table}},
            {"w:tr", {&Walker::begin_row}},
            {"w:tc", {&Walker::begin_cell, &Walker::end_cell}},
            {"w:gridSpan", {&Walker::set_span, nullptr, true}},
            {"w:del", {&Walker::skip}},
            {"w:delText", {&Walker::skip}},
            {"w:moveFrom", {&Walker::skip}}, // what was there is also where it is now
            {"w:instrText", {&Walker::skip}},
            {"w:pict", {&Walker::skip}},
            {"w:sectPr", {&Walker::skip}},
            {"w:pPrChange", {&Walker::skip}},
            {"w:rPrChange", {&Walker::skip}},
            {"mc:Fallback", {&Walker::skip}},
        };
        return all;
    }

    void follow(const Rule& rule, const XmlEvent& event) {
        // An empty element counts only where the rule allows it: w:b written as one sets bold,
        // while w:p written as one is ignored, since it would open a paragraph that nothing
        // closes. An empty w:del has no content to skip.
        const bool starts =
            event.kind == XmlEvent::Kind::start || (event.kind == XmlEvent::Kind::empty && rule.also_empty);
        const Step step = starts ? rule.start : event.kind == XmlEvent::Kind::end ? rule.end : nullptr;
        if (step) (this->*step)(event);
    }

    void skip(const XmlEvent&) { reader_.skip_element(); }

    void begin_text(const XmlEvent&) { in_text_ = true; }
    void end_text(const XmlEvent&) { in_text_ = false; }
    void add_text(const XmlEvent& event) {
        if (!in_text_ || !run_) return;
        const auto text = xml_event_text(event);
        if (!text) return;
        run_->text += *text;
        run_->html += html_escape(*text);
    }

    // Runs

    void begin_run(const XmlEvent&) { run_.emplace(); }
    void end_run(const XmlEvent&) {
        if (run_ && paragraph_) {
            // The plain text goes first, since the next line moves the whole run away.
            paragraph_->text += run_->text;
            paragraph_->html += formatted(std::move(*run_));
        }
        run_.reset();
    }
    template<bool RunFormat::* Flag>
    void set_format(const XmlEvent& event) {
        // Without an open run nothing is set. That leaves out the format of the paragraph mark,
        // which stands in the paragraph's properties and not in a run.
        if (run_) run_->format.*Flag = docx_on_off(event);
    }
    void set_height(const XmlEvent& event) {
        if (!run_) return;
        const auto height = xml_attr_value(event, "w:val");
        run_->format.superscript = height == "superscript";
        run_->format.subscript = height == "subscript";
    }
    void add_line_break(const XmlEvent& event) {
        // A page break adds nothing; a column break counts as a line break.
        if (!run_ || xml_attr_value(event, "w:type") == "page") return;
        run_->html += "<br>";
        run_->text += '\n';
    }
    void add_tab(const XmlEvent&) {
        // Tab stops in paragraph properties are called w:tab as well; they stand outside a run and
        // so add nothing.
        if (!run_) return;
        run_->html += "&emsp;";
        run_->text += '\t';
    }

    void add_hyphen(const XmlEvent&) {
        if (!run_) return;
        run_->html += '-';
        run_->text += '-';
    }

    // Paragraphs

    void begin_paragraph(const XmlEvent&) {
        paragraph_.emplace();
        // A paragraph that gives a number but no level is at level 0, not at that of the one
        // before.
        level_ = 0;
        number_.reset();
    }
    void end_paragraph(const XmlEvent&) {
        if (!paragraph_) return;
        // Decided at the end, when number and level are both known, in whatever order they came.
        // Number "0" means that the paragraph is in no list.
        if (number_ && *number_ != "0")
            paragraph_->list = ListMark{numbering_.is_ordered(*number_, level_), level_};
        lists_.back().push_back({std::move(*paragraph_)});
        paragraph_.reset();
        number_.reset();
    }
    void begin_properties(const XmlEvent&) { in_properties_ = true; }
    void end_properties(const XmlEvent&) { in_properties_ = false; }
    void set_style(const XmlEvent& event) {
        const auto style = xml_attr_value(event, "w:val");
        if (in_properties_ && paragraph_ && style) paragraph_->tag = docx_paragraph_tag(*style);
    }
    void set_alignment(const XmlEvent& event) {
        if (!in_properties_ || !paragraph_) return;
        const auto value = xml_attr_value(event, "w:val");
        // "left", "start" and an absent value all give the empty string, as does any value not
        // named here.
        paragraph_->align = value == "center"                          ? "center"
                            : value == "right" || value == "end"       ? "right"
                            : value == "both" || value == "distribute" ? "justify"
                                                                       : "";
    }
    void set_level(const XmlEvent& event) {
        if (in_properties_)
            level_ = std::min(attr_u32(xml_attr_value(event, "w:val")).value_or(0), deepest_list);
    }
    void set_number(const XmlEvent& event) {
        if (in_properties_) number_ = xml_attr_value(event, "w:val");
    }
    void begin_link(const XmlEvent&) {
        if (paragraph_) paragraph_->html += "<span class=\"docx-link\">";
    }
    void end_link(const XmlEvent&) {
        if (paragraph_) paragraph_->html += "</span>";
    }

    // It belongs to the paragraph at once, and so stands before the text of its run.
    void add_picture(const XmlEvent&) {
        // Read before the check for a paragraph, because the drawing must be consumed in any case;
        // otherwise walk would go through its content.
        const std::optional<std::string> id = find_picture();
        if (!paragraph_) return;
        const auto url =
            id ? docx_image_data_url(images_, *id) : std::nullopt; // nothing in it needs escaping
        paragraph_->html += url ? fmt::format("<img src=\"{}\" alt=\"\">", *url)
                                : "<span class=\"docx-missing\">image</span>";
    }
    // Reads to the end of the drawing.
    std::optional<std::string> find_picture() {
        std::optional<std::string> id;
        // depth counts open elements, with the drawing itself as the first, so the loop ends right
        // after its end event. Empty elements change nothing.
        for (std::size_t depth = 1; depth > 0;) {
            const XmlEvent event = reader_.next();
            if (event.is_last()) break;
            if (event.kind == XmlEvent::Kind::start) ++depth;
            if (event.kind == XmlEvent::Kind::end) --depth;
            if (!id && event.opens() && xml_local_name(event.name) == "blip")
                id = xml_attr_value(event, "r:embed");
        }
        return id;
    }

    // Tables

    // Cells are counted, not tables: damage can make a table end around a cell that began before it.
    bool is_too_deep() const { return lists_.size() > deepest_tables; }

    void begin_table(const XmlEvent&) {
        // With 64 open cells, lists_ has 65 entries, the document's included, and the limit is
        // reached. From there on too_deep_ counts what is opened, so that an end met there lowers
        // the count and leaves the real tables and cells open.
        if (is_too_deep())
            ++too_deep_;
        else
            tables_.emplace_back();
    }
    void end_table(const XmlEvent&) {
        if (too_deep_ > 0) {
            --too_deep_;
        } else if (!tables_.empty()) {
            DocxTable table = std::move(tables_.back());
            tables_.pop_back();
            lists_.back().push_back({std::move(table)});
        }
    }
    void begin_row(const XmlEvent&) {
        // Inside the deepest cell, a row would otherwise be added to the table around it.
        if (too_deep_ == 0 && !tables_.empty()) tables_.back().rows.emplace_back();
    }
    void begin_cell(const XmlEvent&) {
        if (is_too_deep()) {
            ++too_deep_;
        } else {
            // lists_ and spans_ grow and shrink together, so that lists_ is always one longer than
            // spans_.
            lists_.emplace_back();
            spans_.push_back(1);
        }
    }
    void set_span(const XmlEvent& event) {
        const auto span = attr_u32(xml_attr_value(event, "w:val"));
        // In a table that is too deep, the span would otherwise change the cell that holds it.
        if (too_deep_ == 0 && !spans_.empty() && span) spans_.back() = *span;
    }
    void end_cell(const XmlEvent&) {
        if (too_deep_ > 0) {
            --too_deep_;
            return;
        }
        // The first list is the document's and must stay, so an end without an open cell is
        // ignored.
        if (lists_.size() < 2) return;
        // The span is kept between 1 and 64, so 0 becomes 1 and 1000 becomes 64.
        DocxCell cell{std::move(lists_.back()), std::clamp(spans_.back(), 1u, widest_cell)};
        lists_.pop_back();
        spans_.pop_back();
        if (!tables_.empty() && !tables_.back().rows.empty())
            tables_.back().rows.back().push_back(std::move(cell));
    }

    XmlReader reader_;
    const NumberingInfo& numbering_;
    ImageContext& images_;

    std::vector<std::vector<DocxBlock>> lists_{1}; // the document's, then one for each open cell
    std::vector<std::uint32_t> spans_;             // one for each open cell
    std::vector<DocxTable> tables_;                // the open ones
    std::size_t too_deep_ = 0;                     // open tables and cells in the deepest cell

    std::optional<DocxParagraph> paragraph_;
    std::optional<Run> run_;
    bool in_properties_ = false, in_text_ = false;
    // List number and level of the open paragraph, until end_paragraph turns them into a ListMark.
    std::optional<std::string> number_;
    std::uint32_t level_ = 0;
};

std::vector<DocxBlock> docx_body_to_blocks(std::string_view xml, const NumberingInfo& numbering,
                                           ImageContext& images) {
    return BodyWalker(xml, numbering, images).walk();
}

} // namespace

Result<std::vector<DocxBlock>> docx_parse(const OfficePackage& package, Pictures pictures) {
    const std::string part = main_part(package, "word/document.xml");
    const auto document = zip_read_text_entry(package, part);
    if (!document) return fail("This doesn't look like a Word document (word/document.xml is missing).");
    // Without a numbering part the reader gets an empty text, and each list then counts as
    // bulleted.
    const NumberingInfo numbering =
        read_numbering(zip_read_text_entry(package, "word/numbering.xml").value_or(""));
    ImageContext images{package, pictures == Pictures::embedded, read_relationships(package, part)};
    return docx_body_to_blocks(*document, numbering, images);
}

// Goes through the kinds in a fixed order, headers first and comments last. A part that can't be
// read still gets an entry, but one without blocks.
std::vector<DocxPart> docx_parse_other_parts(const OfficePackage& package) {
    const std::string document = main_part(package, "word/document.xml");
    const NumberingInfo numbering =
        read_numbering(zip_read_text_entry(package, "word/numbering.xml").value_or(""));
    const Relationships relationships = read_relationships(package, document);
    std::vector<DocxPart> parts;
    for (const auto& [type, name] : {std::pair("/header", "Header"), std::pair("/footer", "Footer"),
                                     std::pair("/footnotes", "Footnotes"), std::pair("/endnotes", "Endnotes"),
                                     std::pair("/comments", "Comments")}) {
        // The set also gives an order by name, which the unordered relationships don't have;
        // "header10.xml" thus comes before "header2.xml".
        std::set<std::string> targets; // a section has up to three headers
        for (const auto& [id, relationship] : relationships)
            if (relationship.type.ends_with(type) && !relationship.external)
                targets.insert(package_resolve_target(folder_of_part(document), relationship.target));
        for (const std::string& target : targets) {
            // Pictures are off, so the relationships can stay empty: docx_image_data_url returns
            // before it looks at them.
            ImageContext no_images{package, false, {}};
            const std::string xml = zip_read_text_entry(package, target).value_or("");
            parts.push_back({name, docx_body_to_blocks(xml, numbering, no_images)});
        }
    }
    return parts;
}

std::string_view docx_paragraph_tag(std::string_view style) {
    static constexpr std::string_view headings[] = {"h1", "h1", "h2", "h3", "h4", "h5", "h6"};
    const std::string name = lower_case_ascii(style);
    const auto holds = [&](std::string_view word) { return name.find(word) != std::string::npos; };
    if (name == "title") return "h1";
    if (name == "subtitle") return "h3";
    if (holds("quote")) return "blockquote";
    // The German word is searched for without its first letter, which isn't ASCII and so may come
    // in either case.
    if (!holds("heading") && !holds("berschrift") && !holds("titre") && !holds("titulo") && !holds("kop"))
        return "p";

    std::string digits;
    std::ranges::copy_if(name, std::back_inserter(digits), [](char c) { return c >= '0' && c <= '9'; });
    // "Heading2" gives "2" and so h2. Without a digit the number is 1, 0 is h1 as well through the
    // doubled first entry, and 9 is brought down to h6.
    return headings[std::min(attr_u32(digits).value_or(1), 6u)];
}

// Quotes are escaped too, so the result also fits inside an attribute value. Each sign of the
// input is looked at once, so an ampersand that was just written isn't escaped again.
std::string html_escape(std::string_view text) {
    using Sign = std::pair<char, std::string_view>;
    constexpr Sign signs[] = {{'&', "&amp;"}, {'<', "&lt;"}, {'>', "&gt;"}, {'"', "&quot;"}, {'\'', "&#39;"}};
    std::string escaped;
    escaped.reserve(text.size());
    for (const char c : text) {
        const auto* sign = std::ranges::find(signs, c, &Sign::first);
        // The view of c is copied before c goes away. Single bytes are enough, since the signs are
        // ASCII and no byte of a longer UTF-8 character equals one.
        escaped += sign == std::end(signs) ? std::string_view(&c, 1) : sign->second;
    }
    return escaped;
}

} // namespace zizo
