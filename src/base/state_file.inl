#pragma once

#include "base/json.h"
#include "base/log.h"

#include <chrono>

namespace zizo {

template<class Record>
StateFile<Record>::StateFile(fs::path path, SafeFrom safe_from)
    : path_(std::move(path)), safe_from_(safe_from) {}

template<class Record>
Record StateFile<Record>::get() const {
    const std::lock_guard held(lock_);
    return loaded();
}

template<class Record>
Result<Record> StateFile<Record>::change(const std::function<void(Record&)>& edit) {
    const std::lock_guard held(lock_);
    Record changed = loaded();
    edit(changed);
    TRY(save(changed));
    record_ = changed;
    return changed;
}

template<class Record>
bool StateFile<Record>::was_unreadable() const {
    const std::lock_guard held(lock_);
    return found_unreadable_;
}

template<class Record>
const Record& StateFile<Record>::loaded() const {
    if (record_) return *record_;
    record_.emplace();

    std::error_code ignored;
    if (path_.empty() || fs::symlink_status(path_, ignored).type() == fs::file_type::not_found)
        return *record_;
    auto found = read();
    if (found) {
        record_ = std::move(*found);
    } else {
        found_unreadable_ = true;
        log("state", path_.string() + " cannot be read: " + found.error().sentence);
    }
    return *record_;
}

template<class Record>
Result<Record> StateFile<Record>::read() const {
    return read_json<Record>(TRY(read_file(path_)));
}

template<class Record>
Result<> StateFile<Record>::save(const Record& record) {
    if (path_.empty()) return fail("No config directory available");
    if (found_unreadable_) {
        const auto now = std::chrono::system_clock::now().time_since_epoch();
        const auto time = std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
        TRY(rename_without_replacing(path_, path_.string() + ".unreadable-" + std::to_string(time)));
        found_unreadable_ = false;
    }
    return replace_file(path_, write_record_pretty(record), Access::only_the_owner, safe_from_);
}

} // namespace zizo
