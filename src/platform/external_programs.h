#pragma once

#include "base/result.h"

#include <filesystem>
#include <stop_token>
#include <string>

namespace zizo {

// Opens an address or a file with the program that the user has chosen for it, which lives on without us.
// Takes a moment: not for the window thread.
Result<> open_externally(const std::string& address_or_path, std::stop_token stop = {});

// What "Open" does with a file, a folder or an address, whoever asks for it: like open_externally, but
// nothing that would run is started. A script or a desktop entry is shown as text, and a program is refused.
// Only the entries of the desktop's own menu start what they name.
enum class Opened { as_meant, as_text };
Result<Opened> open_without_running(const std::string& address_or_path, std::stop_token stop = {});

// Whether the file is a program, or what desktops hand to one that runs it: a script, an entry for their
// menu.
bool would_run(const std::filesystem::path& file);

// Whether it is a document, a picture, a table and the like: no program takes it for something to carry out.
bool is_only_data(const std::filesystem::path& file);

// What the desktop's menu calls the program of a window: "LibreOffice Writer" for "soffice.bin". Empty: it
// has no entry there. Takes a moment.
std::string application_name(const std::string& program, const std::string& window_class);

// Starts an installed application, which lives on without us, by the name that its menu entry, its package or
// its program has: "Text Editor", "firefox". Only what the desktop has in its menu, so never a command.
// With a file or an address it opens that, if it is one that opens such things; a shell is not.
Result<> start_application(const std::string& name, const std::string& address_or_path = "");

} // namespace zizo
