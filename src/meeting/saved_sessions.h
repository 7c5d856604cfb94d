#pragma once

#include "base/json.h"

#include <filesystem>
#include <mutex>
#include <optional>
#include <string>

namespace zizo {

// The folder of saved calls: one JSON file each, the newest 300. From any thread but the window's.
class SavedSessions {
public:
    explicit SavedSessions(std::optional<std::filesystem::path> data_folder)
        : data_folder_(std::move(data_folder)) {}

    Result<> write_session_file(const std::string& id, const Json& session);
    Result<Json> read_session_file(const std::string& id) const;
    Result<> session_delete_file(const std::string& id);
    Result<Json> session_list() const; // a summary of each, the newest first

private:
    Result<std::filesystem::path> sessions_dir() const;
    Result<std::filesystem::path> session_file_path(const std::string& id) const;

    const std::optional<std::filesystem::path> data_folder_;
    std::mutex writing_;
};

} // namespace zizo
