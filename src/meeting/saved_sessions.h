#pragma once

#include "base/json.h"

#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace zizo {

// The folder of saved calls: one JSON file each, the newest 300 of each user. Who asks says for whom, by the
// user's id: the calls of others are not there for him. One without a `user` is everybody's. From any thread
// but the window's.
class SavedSessions {
public:
    explicit SavedSessions(std::optional<std::filesystem::path> data_folder)
        : data_folder_(std::move(data_folder)) {}

    Result<> write_session_file(const std::string& id, const Json& session);
    Result<Json> read_session_file(std::string_view user, const std::string& id) const;
    Result<> session_delete_file(std::string_view user, const std::string& id);
    Result<Json> session_list(std::string_view user) const; // a summary of each, the newest first

private:
    Result<std::filesystem::path> sessions_dir() const;
    Result<std::filesystem::path> session_file_path(const std::string& id) const;
    void prune(const std::filesystem::path& folder, const std::string& user);

    const std::optional<std::filesystem::path> data_folder_;
    std::mutex writing_;
    std::map<std::filesystem::path, std::string> owners_; // as far as they had to be known
};

} // namespace zizo
