// For libFuzzer: every input is a document in the format that FUZZ_FORMAT names. fuzz/run starts it.

#include "base/files.h"
#include "base/json.h"
#include "base/text.h"
#include "reader/answer.h"
#include "reader/document_text.h"
#include "reader/office/office_package.h"
#include "reader/pdf/pdf_text.h"
#include "require.h"
#include "support/test_folder.h"

#include <fmt/format.h>

#include <algorithm>
#include <random>

// libFuzzer's own mutation: changes the bytes in place, may grow them up to most, and returns the
// new size.
extern "C" std::size_t LLVMFuzzerMutate(std::uint8_t* bytes, std::size_t size, std::size_t most);

namespace zizo {
namespace {

// Built from top to bottom, as path needs the other two. Each input overwrites the same file.
const TestFolder folder;
const std::string format = std::getenv("FUZZ_FORMAT") ? std::getenv("FUZZ_FORMAT") : "";
const std::string path = folder / ("document." + format);

void save(std::string_view document) {
    require(replace_file(path, document, Access::as_it_was, SafeFrom::crashes).has_value(),
            "files can be written");
}

// Reads one document as text and, unless it is a PDF, as a preview too. A document may be refused,
// but the error's sentence has to be UTF-8 just like a text. A text may be 16 bytes over the
// limit, and a preview has to parse as JSON.
void read(std::string_view document) {
    save(document);
    const auto text = format == "pdf" ? pdf_text(path) : answer("text", path);
    require(is_valid_utf8(text ? *text : text.error().sentence), "an answer is UTF-8");
    require(!text || text->size() <= longest_document_text + 16, "a text is short enough");
    if (format == "pdf") return;
    const auto preview = answer(document_kind(path) == DocumentKind::spreadsheet ? "sheet" : format, path);
    require(!preview || Json::accept(*preview), "a preview is JSON");
}

// ---- Changing a zip file from outside only ever breaks its checksums. So its parts are changed.

std::vector<ZipContent> parts_of(std::string_view document) {
    // A part that can't be read within this size is left out, and so is missing from the zip that
    // is written again. A document that doesn't open as a zip gives no parts.
    constexpr std::size_t largest_part = 256 * 1024;
    save(document);
    std::vector<ZipContent> parts;
    if (const auto package = open_office_zip(path))
        for (const std::string& name : package->names())
            if (auto content = package->read(name, largest_part))
                parts.push_back({name, std::move(*content)});
    return parts;
}

// Most changes of bytes end the reading of XML. Whole tags that are moved, repeated or dropped lead further.
void change_tags(std::string& xml, std::mt19937& random) {
    // The next '<' from at on, or the end if there is none. In <a><b/></a>, begin 3 and an end
    // looked for from 4 give 7, so tags is <b/>. At the very end, tags is empty.
    const auto tag_from = [&](std::size_t at) { return std::min(xml.find('<', at), xml.size()); };
    const std::size_t begin = tag_from(random() % (xml.size() + 1));
    const std::string tags = xml.substr(begin, tag_from(begin + 1 + random() % 200) - begin);
    if (random() % 2) xml.erase(begin, tags.size());
    // Chosen after the erasing, so that it fits the text as it is now. Erased and put in once
    // elsewhere is a move, erased with no copies a drop, and kept with a copy a repeat. One time
    // in 16 there are 100 copies.
    const std::size_t place = random() % 2 ? begin : tag_from(random() % (xml.size() + 1));
    for (int copies = random() % 16 == 0 ? 100 : random() % 3; copies > 0; --copies)
        xml.insert(place, tags);
}

void change_bytes(std::string& bytes) {
    const std::size_t size = bytes.size();
    // Room for the mutation to grow into; the second resize cuts the text to the size it returns.
    bytes.resize(size + 256);
    bytes.resize(LLVMFuzzerMutate(reinterpret_cast<std::uint8_t*>(bytes.data()), size, bytes.size()));
}

// Gives nothing if the document has no readable parts or the zip can't be written, and the caller
// then changes the bytes as they are.
std::optional<std::string> with_a_changed_part(std::string_view document, std::mt19937& random) {
    std::vector<ZipContent> parts = parts_of(document);
    if (parts.empty()) return std::nullopt;
    const auto part = parts.begin() + random() % parts.size();
    if (random() % 16 == 0)
        parts.erase(part); // so that the parts that nobody reads go in time
    else if (part->content.starts_with('<') && random() % 3 == 0)
        change_tags(part->content, random);
    else
        change_bytes(part->content);
    auto changed = write_zip(parts);
    return changed ? std::optional(std::move(*changed)) : std::nullopt;
}

} // namespace
} // namespace zizo

extern "C" int LLVMFuzzerTestOneInput(const char* bytes, std::size_t size) {
    zizo::read({bytes, size});
    return 0;
}

extern "C" std::size_t LLVMFuzzerCustomMutator(char* bytes, std::size_t size, std::size_t most,
                                               unsigned seed) {
    // The choices here follow from the seed alone.
    std::mt19937 random(seed);
    const std::string_view document(bytes, size);
    // Zip files begin with PK. One in 16 is still changed from outside, so that damaged zips are
    // tried too.
    const bool from_inside = document.starts_with("PK") && random() % 16 != 0;
    const auto changed = from_inside ? zizo::with_a_changed_part(document, random) : std::nullopt;
    // bytes is untouched up to here, so a result that is missing or larger than most can still
    // give way to the plain mutation.
    if (changed && changed->size() <= most) return changed->copy(bytes, most);
    return LLVMFuzzerMutate(reinterpret_cast<std::uint8_t*>(bytes), size, most);
}
