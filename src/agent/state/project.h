#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// The main window writes the project that a task belongs to before it: "[Project folder: /home/ann/shop -
// work inside this folder ...]".
std::optional<std::string> project_folder_from_task(std::string_view task);
std::string_view strip_project_folder_tag(std::string_view task);
// Likewise without all that others tell the model in brackets before it: whose it is, where to work, and what
// with.
std::string_view own_words_of(std::string_view task);

// The form in which folders are compared and stored.
std::string path_compare_key(std::string_view path);

// What others have to know of the files of a running run.
class RunFiles {
public:
    void begin(std::string_view run_id, std::optional<std::string> project_folder);
    std::vector<std::string> end(std::string_view run_id); // the file lines

    std::optional<std::string> project_folder(std::string_view run_id) const;
    // For each file that the browser sent back during the run; they come to the end of its answer.
    void add_file_line(std::string_view run_id, std::string line);

private:
    struct Files {
        std::optional<std::string> project_folder;
        std::vector<std::string> lines;
    };
    mutable std::mutex lock_;
    std::map<std::string, Files, std::less<>> runs_;
};

} // namespace zizo
