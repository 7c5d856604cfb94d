#include "app/commands.h"
#include "workspace/files/file_changes.h"
#include "workspace/git/changes.h"

namespace zizo {

void add_workspace_commands(CommandTable& table, Services& services) {
    table.add("file changes",
              {
                  command("fs_write_text_file", Runs::on_workers, {"path", "content"}, &fs_write_text_file),
                  command("fs_write_base64", Runs::on_workers, {"path", "b64"}, &fs_write_base64),
                  command("fs_create_file", Runs::on_workers, {"path"}, &fs_create_file),
                  command("fs_create_dir", Runs::on_workers, {"path"}, &fs_create_dir),
                  command("fs_rename", Runs::on_workers, {"from", "to"}, &fs_rename),
                  command("fs_delete", Runs::on_workers, {"path"}, &fs_delete),
                  command("fs_reveal", Runs::on_workers, {"path"}, &reveal_in_explorer),
                  command("fs_open_default", Runs::on_workers, {"path"}, &fs_open_default),
              });
    table.add("editor", {
                            command("editor_unsaved", Runs::at_once, {"unsaved"},
                                    [&](bool unsaved) { services.has_unsaved_text = unsaved; }),
                            command("editor_draft", Runs::in_order, {}, services.text_draft,
                                    &StateFile<std::optional<TextDraft>>::get),
                            command("editor_keep_draft", Runs::in_order, {"draft"},
                                    [&](const std::optional<TextDraft>& draft) -> Result<> {
                                        TRY(services.text_draft.change([&](auto& kept) { kept = draft; }));
                                        return {};
                                    }),
                        });
    table.add("kept texts",
              {
                  command("kept_texts", Runs::in_order, {}, services.kept_texts,
                          &StateFile<std::map<std::string, std::string>>::get),
                  command("keep_text", Runs::in_order, {"name", "text"},
                          [&](const std::string& name, const std::optional<std::string>& text) -> Result<> {
                              TRY(services.kept_texts.change([&](auto& kept) {
                                  if (text)
                                      kept[name] = *text;
                                  else
                                      kept.erase(name);
                              }));
                              return {};
                          }),
              });
    table.add("git", {
                         command("git_status", Runs::on_workers, {"repoPath"}, &git_status),
                         command("git_new_entries", Runs::on_workers, {"folder"}, &git_new_entries),
                         command("git_diff_file", Runs::on_workers, {"repoPath", "filePath"}, &git_diff_file),
                         command("git_file_versions", Runs::on_workers, {"repoPath", "filePath"},
                                 &git_file_versions),
                     });

    // So that what is typed right after a start finds its terminal, and none waits for another's folder.
    PtyState& terminals = services.terminals;
    table.add(
        "terminals",
        {
            command("pty_spawn", Runs::in_order_of_first, {"id", "cwd", "cols", "rows", "shell"}, terminals,
                    &PtyState::pty_spawn),
            command("pty_write", Runs::in_order_of_first, {"id", "data"}, terminals, &PtyState::pty_write),
            command("pty_resize", Runs::in_order_of_first, {"id", "cols", "rows"}, terminals,
                    &PtyState::pty_resize),
            command("pty_kill", Runs::in_order_of_first, {"id"}, terminals, &PtyState::pty_kill),
            command("pty_pause", Runs::at_once, {"id", "paused"}, terminals, &PtyState::pty_pause),
            command("pty_busy", Runs::on_workers, {"ids"}, terminals, &PtyState::pty_busy),
            command("pty_info", Runs::on_workers, {}, &pty_info),
        });
}

} // namespace zizo
