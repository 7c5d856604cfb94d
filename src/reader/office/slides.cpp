// PresentationML (.pptx) of Office Open XML.
#include "reader/office/slides.h"

#include "base/text.h"
#include "reader/office/numbers.h"
#include "reader/office/xml_reader.h"

#include <algorithm>

namespace zizo {

namespace {

// Caps the work for one presentation; slides after the 500th are left out.
constexpr std::size_t most_slides = 500;
constexpr std::uint32_t deepest_level = 8;

// ---- One slide, or the notes of one

struct SlideText {
    std::vector<SlideLine> lines;
    std::optional<std::string> title;
    std::uint32_t pictures = 0;
};

struct Shape {
    std::optional<std::string> placeholder;
    std::vector<SlideLine> lines;
};

// Makes one line of a title: "Results " and "by", a line break and "region" become "Results by
// region".
std::string title_from(const std::vector<SlideLine>& lines) {
    std::vector<std::string> texts;
    for (const SlideLine& line : lines)
        texts.emplace_back(trim(line.text));
    return replace_all(join(texts, " "), "\n", " ");
}

void close_shape(Shape shape, SlideText& slide) {
    // Date, footer, header, slide number and slide image placeholders, whose text isn't part of
    // what the slide says.
    static constexpr std::string_view not_content[] = {"dt", "ftr", "hdr", "sldNum", "sldImg"};
    const std::string type = shape.placeholder.value_or("");
    if (is_one_of(type, not_content)) return;
    // Only the first title is taken as such; the lines of a second one join the content, so that
    // they aren't lost.
    if ((type == "title" || type == "ctrTitle") && !slide.title)
        slide.title = title_from(shape.lines);
    else
        std::ranges::move(shape.lines, std::back_inserter(slide.lines));
}

// Damage ends the reading: what was complete before it stays.
SlideText pptx_slide_parse(std::string_view xml) {
    SlideText slide;
    std::optional<Shape> shape;
    std::optional<SlideLine> paragraph;
    bool in_text = false;
    XmlReader reader(xml);
    while (true) {
        const XmlEvent event = reader.next();
        if (event.is_last()) return slide;
        // Only a real start opens a shape or a paragraph. One written as an empty element has no
        // end event that would close it.
        const bool starts = event.kind == XmlEvent::Kind::start;
        if (event.name == "p:sp" && starts) {
            shape.emplace();
        } else if (event.opens("p:ph")) {
            // A placeholder without a type is a body, while a shape without a placeholder keeps
            // none; both count as content.
            if (shape) shape->placeholder = xml_attr_value(event, "type").value_or("body");
        } else if (event.name == "a:p" && starts) {
            paragraph.emplace();
        } else if (event.opens("a:pPr")) {
            const auto level = attr_u32(xml_attr_value(event, "lvl"));
            // A missing or unreadable level counts as 0, and one above 8 as 8.
            if (paragraph) paragraph->level = std::min(level.value_or(0), deepest_level);
        } else if (event.name == "a:t" && (starts || event.kind == XmlEvent::Kind::end)) {
            in_text = starts;
        } else if (event.opens("a:br")) {
            if (paragraph) paragraph->text += '\n';
        } else if (event.opens("p:pic")) {
            ++slide.pictures;
        } else if (event.ends("a:p") && paragraph) {
            // Text outside a shape, such as that of a table, goes straight to the slide.
            std::vector<SlideLine>& lines = shape ? shape->lines : slide.lines;
            if (!is_blank(paragraph->text)) lines.push_back(std::move(*paragraph));
            paragraph.reset();
        } else if (event.ends("p:sp") && shape) {
            close_shape(std::move(*shape), slide);
            shape.reset();
        } else if (in_text && paragraph) {
            paragraph->text += xml_event_text(event).value_or("");
        }
    }
}

// ---- The presentation

std::vector<std::string> listed_slides(const OfficePackage& package) {
    const Relationships relationships = read_relationships(package, "ppt/presentation.xml");
    const std::string xml = zip_read_text_entry(package, "ppt/presentation.xml").value_or("");
    std::vector<std::string> parts;
    XmlReader reader(xml);
    while (true) {
        const XmlEvent event = reader.next();
        if (event.is_last()) return parts;
        // The order of these elements is the order of the slides. The relationships only turn each
        // id into a part name, and an id without one is passed over.
        if (!event.opens("p:sldId")) continue;
        const auto id = xml_attr_value(event, "r:id");
        const auto found = id ? relationships.find(*id) : relationships.end();
        if (found != relationships.end())
            parts.push_back(package_resolve_target("ppt", found->second.target));
    }
}

// For a presentation that does not say which slides it has.
std::vector<std::string> slides_by_name(const OfficePackage& package) {
    constexpr std::string_view begin = "ppt/slides/slide", end = ".xml";
    std::vector<std::pair<std::uint32_t, std::string>> numbered;
    for (const std::string& name : package.names()) {
        // The length check keeps the subtraction below from wrapping around. For
        // "ppt/slides/slide12.xml" the middle is "12.xml", and without its last four characters
        // the number is 12.
        if (!name.starts_with(begin) || !name.ends_with(end) || name.size() < begin.size() + end.size())
            continue;
        const auto middle = std::string_view(name).substr(begin.size());
        if (const auto number = attr_u32(middle.substr(0, middle.size() - end.size())))
            numbered.emplace_back(*number, name);
    }
    // By number, so that slide 2 comes before slide 10, which the names alone would reverse.
    std::ranges::sort(numbered);
    std::vector<std::string> parts;
    for (auto& [number, name] : numbered)
        parts.push_back(std::move(name));
    return parts;
}

// Takes the text of the notes page that the slide's relationships point to. A title there is not
// included, and notes of white space alone count as none.
std::optional<std::string> read_notes(const OfficePackage& package, const std::string& slide) {
    const Relationships relationships = read_relationships(package, slide);
    const auto found = std::ranges::find_if(
        relationships, [](const auto& entry) { return entry.second.type.ends_with("/notesSlide"); });
    if (found == relationships.end()) return std::nullopt;
    const auto xml =
        zip_read_text_entry(package, package_resolve_target(folder_of_part(slide), found->second.target));
    if (!xml) return std::nullopt;

    std::vector<std::string> texts;
    for (SlideLine& line : pptx_slide_parse(*xml).lines)
        texts.push_back(std::move(line.text));
    std::string notes = join(texts, "\n");
    return is_blank(notes) ? std::nullopt : std::optional(std::move(notes));
}

} // namespace

Result<std::vector<SlideInfo>> pptx_parse(const OfficePackage& package) {
    std::vector<std::string> parts = listed_slides(package);
    if (parts.empty()) parts = slides_by_name(package);
    if (parts.empty()) return fail("This doesn't look like a PowerPoint presentation (no slides found).");
    // Only ever shortens the list, as the new size is at most the old one.
    parts.resize(std::min(parts.size(), most_slides));

    std::vector<SlideInfo> slides;
    for (std::uint64_t number = 1; number <= parts.size(); ++number) {
        const std::string& part = parts[number - 1];
        const auto xml = zip_read_text_entry(package, part);
        if (!xml) continue;
        SlideText text = pptx_slide_parse(*xml);
        slides.push_back(
            {number, std::move(text.title), std::move(text.lines), read_notes(package, part), text.pictures});
    }
    return slides;
}

Result<std::vector<SlideInfo>> doc_read_pptx_worker(const std::string& path) {
    return pptx_parse(TRY(open_office_zip(path)));
}

} // namespace zizo
