/*
 * Tells the model how to change words in a document. The first bytes decide: .docx, .xlsx and
 * .pptx are zip archives and begin with "PK", and for these the embedded Python script is written
 * to the scratch folder before the command that runs it is returned. Other files, or a script that
 * cannot be written, get advice in its place.
 */
#include "agent/tools/files/document_words.h"

#include "agent/state/paths.h"
#include "base/embedded_file.h"
#include "base/files.h"

#include <fmt/format.h>

EMBED_FILE(change_words, "agent/tools/files/document_words.py")

namespace zizo {

std::string how_to_change_words(const std::filesystem::path& document) {
    const auto begin = read_file(document, 4);
    if (!begin || !begin->starts_with("PK"))
        return "Change it in the program that it belongs to, or make a copy of a newer kind (.docx, .xlsx or "
               ".pptx; a .csv keeps one sheet and no formats) with `soffice --headless "
               "-env:UserInstallation=file:///tmp/zizo-soffice-$$ --convert-to` and "
               "change that.";
    const fs::path script = agent_scratch_dir() / words_script;
    if (!replace_file(script, change_words(), Access::only_the_owner, SafeFrom::crashes))
        return "Change it in the program that it belongs to.";
    return fmt::format("This changes words in it and keeps all else: run_command python3 \"{}\" \"{}\" \"OLD "
                       "WORDS\" \"NEW WORDS\"",
                       script.string(), document.string());
}

} // namespace zizo
