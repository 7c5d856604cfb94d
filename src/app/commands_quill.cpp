#include "app/commands.h"

namespace zizo {

void add_quill_commands(CommandTable& table, Services& services) {
    Quill& quill = services.quill;
    table.add("quill",
              {
                  command("quill_pending", Runs::at_once, {}, quill, &Quill::quill_pending),
                  command("quill_hide", Runs::at_once, {}, quill, &Quill::quill_hide),
                  command("quill_apply", Runs::on_workers, {"text", "own"},
                          [&](std::string text, std::optional<bool> own, std::stop_token stop) {
                              const auto writing = services.users_desktop.write_for_user();
                              return quill.quill_apply(std::move(text), own, std::move(stop));
                          }),
                  command("terminal_focused", Runs::at_once, {"focused"}, quill, &Quill::terminal_focused),
              });
}

} // namespace zizo
