#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// A message from the program, in which what came along (files, what lies on the screen, the project) stands
// before the user's own words.
struct Written {
    struct File {
        std::string_view name, path; // no path: it is no file, such as another chat
        std::string_view text;       // that came along, which may be none or only its beginning
    };
    std::string_view words; // may be empty
    std::vector<File> files;

    static Written in(std::string_view message);
};

// In earlier chats an answer carries the files that came with it. No model has a use for their Base64.
std::string without_file_contents(std::string_view answer);

// A task begins with the project in which it is to be done: "[Project folder: ...]".
std::string_view without_project_tag(std::string_view task);

} // namespace zizo
