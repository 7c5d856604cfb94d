#pragma once

#include "base/json.h"

#include <filesystem>
#include <functional>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <string_view>

struct sqlite3;

namespace zizo {

// The file in which everything lies. May be used from any thread.
class Database {
public:
    // Creates what the schema (CREATE … IF NOT EXISTS) names and is missing.
    static Result<Database> open(const std::filesystem::path& file, std::string_view schema,
                                 bool others_may_read = true);

    // Whether the file is why it doesn't open, and no lock or missing right, or a part of it couldn't be
    // read.
    static bool is_damaged(const std::filesystem::path& file);
    static Result<> put_aside(const std::filesystem::path& file, const std::filesystem::path& place);
    // What can still be read of another file. False: nothing.
    bool take_over(const std::filesystem::path& damaged);

    // One statement, its "?" filled with texts, numbers, booleans and nulls in their order. Answers the rows,
    // each an object by column name.
    Result<Json> run(std::string_view statement, std::initializer_list<Json> values = {});

    // What the work runs happens as a whole, or not at all when it fails. Others wait.
    Result<Json> as_a_whole(const std::function<Result<Json>()>& work);

    // Else it stays readable in the journal beside the file for a long time.
    void wipe_what_was_deleted();

private:
    struct Close {
        void operator()(sqlite3* connection) const;
    };
    explicit Database(sqlite3* connection) : connection_(connection) {}

    std::unique_ptr<sqlite3, Close> connection_;
    std::unique_ptr<std::recursive_mutex> lock_ = std::make_unique<std::recursive_mutex>();
};

} // namespace zizo
