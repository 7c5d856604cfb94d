#include "overlay/copied_text.h"

#include "base/regular_expression.h"
#include "base/text.h"

#include <algorithm>
#include <vector>

namespace zizo {

namespace {

constexpr std::string_view object = "\uFFFC"; // Unicode's character for what is no letter in a text

// What a page's HTML has in its lines.
struct Lines {
    std::size_t count = 0;   // that have letters
    bool have_parts = false; // with data of their own: whom a mention means, what a comment is about
};

Lines lines_in(const std::string& html) {
    static const RegularExpression no_text(
        R"((?is)<!--.*?-->|<[!?][^>]*>|<(style|title|script)[ >].*?</\1>)"),
        tag(R"re(<(/?)([A-Za-z][^\s/>]*)((?:[^>"']++|"[^"]*+"|'[^']*+')*+)>)re"),
        line_end(R"((?i)html|head|meta|title|style|body|div|p|br|hr|li|ul|ol|d[ltd]|h[1-6]|pre|blockquote|)"
                 R"(section|article|table|tr)"),
        value(R"re("[^"]*"|'[^']*')re"),
        own_data(R"((?i)\s(?:data-(?!pm-slice|slate-fragment)|item|contenteditable)[^\s=/]*)"),
        letter(R"([^\s\p{Z}\p{C}])");
    const std::string text = replace_all(no_text.replace_all(html, ""), "&nbsp;", " ") + "<br>";
    struct Element {
        std::string name, data;
    };
    Lines lines;
    std::vector<Element> open; // in this line
    std::optional<std::string> beside;
    std::size_t read = 0;
    for (const RegularExpression::Match& each : tag.find_all(text)) {
        const std::string_view before(text.data() + read, each.begin - read);
        read = each.end;
        if (letter.found_in(before)) {
            // Some editors give each letter such data, so it tells something only where the others have none.
            std::string data;
            for (const Element& element : open)
                data += element.data;
            lines.count += beside ? 0 : 1;
            lines.have_parts |= beside.value_or(data) != data;
            beside = data;
        }
        const std::string name = lower_case_ascii(*each.groups[2]);
        if (line_end.matches_all(name)) {
            open.clear();
            beside.reset();
        } else if (each.groups[1] == "/") {
            const auto begun = std::ranges::find(open.rbegin(), open.rend(), name, &Element::name);
            if (begun != open.rend()) open.erase(std::prev(begun.base()), open.end());
        } else {
            std::string data;
            const std::string attributes = value.replace_all(*each.groups[3], "");
            for (const auto& found : own_data.find_all(attributes))
                data += *found.groups[0];
            open.push_back({name, data});
        }
    }
    return lines;
}

// A form of the program's own may hold the same text with something between its letters.
bool has_objects(const ClipboardContent& copy) {
    const std::string& text = *copy.text;
    if (text.contains(object)) return true;
    std::string little, big;
    for (const char16_t unit : to_utf16(text)) {
        const char low = char(unit & 0xff), high = char(unit >> 8);
        little += {low, high};
        big += {high, low};
    }
    const std::pair<std::string_view, std::string_view> encodings[] = {
        {text, object}, {little, "\xFC\xFF"}, {big, "\xFF\xFC"}};
    return std::ranges::any_of(copy.other_forms, [&](const auto& form) {
        return std::ranges::any_of(encodings, [&](const auto& encoding) {
            const auto& [letters, sign] = encoding;
            return form.second.contains(sign) && replace_all(form.second, sign, "").contains(letters);
        });
    });
}

} // namespace

CopiedText described(const ClipboardContent& copy) {
    if (copy.text.value_or("").empty()) return {};
    const auto found = copy.other_forms.find("text/html");
    if (found == copy.other_forms.end()) {
        const bool has_things = has_objects(copy);
        return {.has_things = has_things, .is_formatted = has_things};
    }
    static const RegularExpression things(
        "(?i)<(a|img|table|svg|video|audio|iframe|object|canvas|input|button)[ >]"),
        formatting("(?i)<(?!html|head|meta|title|style|body|div|p|br|span|font|pre)[a-z][a-z0-9]*[ />]"),
        paragraph("(?i)<(?:p|div|li|br)[ />]"), line_end_in_line(R"([^\s>]\n[^\s<])");
    const std::string& html = found->second;
    const Lines lines = lines_in(html);
    const auto rich = copy.other_forms.find("text/rtf");
    const std::string document = rich != copy.other_forms.end() ? rich->second : "";
    const bool has_comments = document.contains(R"({\*\annotation)"),
               has_list = !document.empty() && lines.count > 1 && html.contains("<li"); // its signs are text
    CopiedText described{.has_html = true};
    described.has_things = has_comments || has_list || lines.have_parts || things.found_in(html);
    described.is_formatted = described.has_things || formatting.found_in(html);
    // Browsers tell what blanks mean in what they copy by themselves, where a line end is one.
    const bool is_from_browser =
        html.contains("white-space") || copy.other_forms.contains("text/_moz_htmlinfo");
    described.has_lost_paragraphs =
        !copy.text->contains('\n') && (lines.count > 1 || (!is_from_browser && !paragraph.found_in(html) &&
                                                           line_end_in_line.found_in(html)));
    return described;
}

} // namespace zizo
