#include "app/commands.h"

namespace zizo {

void add_quill_commands(CommandTable& table, Services& services) {
    Quill& quill = services.quill;
    table.add("quill",
              {
                  command("quill_pending", Runs::at_once, {}, quill, &Quill::quill_pending),
                  command("quill_hide", Runs::at_once, {}, quill, &Quill::quill_hide),
                  command("quill_apply", Runs::on_workers, {"text", "own"}, quill, &Quill::quill_apply),
                  command("terminal_focused", Runs::at_once, {"focused"}, quill, &Quill::terminal_focused),
              });
}

} // namespace zizo
