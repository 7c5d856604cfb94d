#include "app/commands.h"
#include "workspace/documents/documents.h"
#include "workspace/files/file_browser.h"
#include "workspace/files/mentioned_files.h"

namespace zizo {

void add_file_commands(CommandTable& table, Services&) {
    table.add(
        "files",
        {
            command("fs_home_dir", Runs::on_workers, {}, &fs_home_dir),
            command("fs_parent_dir", Runs::at_once, {"path"}, &fs_parent_dir),
            command("fs_list_dir", Runs::on_workers, {"path"}, &fs_list_dir),
            command("fs_search_files", Runs::on_workers, {"root", "query", "limit"}, &fs_search_files),
            command("fs_file_info", Runs::on_workers, {"path"}, &fs_file_info),
            command("fs_mentioned_files", Runs::on_workers, {"paths"}, &fs_mentioned_files),
            command("fs_read_text_file", Runs::on_workers, {"path"}, &fs_read_text_file),
            command("fs_read_newer_text", Runs::on_workers, {"path", "length", "sum"}, &fs_read_newer_text),
            command("fs_read_data_url", Runs::on_workers, {"path"}, &fs_read_data_url),
            command("fs_extract_text", Runs::on_workers, {"path"}, &extract_document_text),
            command("doc_read_docx", Runs::on_workers, {"path"}, &doc_read_docx),
            command("doc_read_pptx", Runs::on_workers, {"path"}, &doc_read_pptx),
            command("doc_read_sheet", Runs::on_workers, {"path", "sheet"}, &doc_read_sheet),
        });
}

} // namespace zizo
