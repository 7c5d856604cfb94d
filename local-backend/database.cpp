// SQLite behind a small interface.
#include "local-backend/database.h"

#include <sqlite3.h>

namespace zizo {

namespace {

std::unexpected<Failure> broken(sqlite3* connection) {
    return fail(std::string("The backend's data cannot be used: ") + sqlite3_errmsg(connection));
}

int bind(sqlite3_stmt* statement, int place, const Json& value) {
    if (value.is_null()) return sqlite3_bind_null(statement, place);
    if (const auto* text = value.get_ptr<const std::string*>())
        return sqlite3_bind_text64(statement, place, text->data(), text->size(), SQLITE_TRANSIENT,
                                   SQLITE_UTF8);
    const bool is_true = value.is_boolean() && value.get<bool>();
    return sqlite3_bind_int64(statement, place, value.is_boolean() ? is_true : value.get<std::int64_t>());
}

Json column(sqlite3_stmt* statement, int number) {
    switch (sqlite3_column_type(statement, number)) {
    case SQLITE_NULL:
        return nullptr;
    case SQLITE_INTEGER:
        return sqlite3_column_int64(statement, number);
    default:
        const auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement, number));
        return std::string(bytes ? bytes : "", std::size_t(sqlite3_column_bytes(statement, number)));
    }
}

} // namespace

void Database::Close::operator()(sqlite3* connection) const { sqlite3_close(connection); }

Result<Database> Database::open(const std::filesystem::path& file, std::string_view schema) {
    sqlite3* connection = nullptr;
    const int opened = sqlite3_open(file.c_str(), &connection);
    Database database(connection);
    if (opened != SQLITE_OK) return broken(connection);
    sqlite3_busy_timeout(connection, 5000);
    const std::string start =
        "PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON;"
        "PRAGMA secure_delete = ON;" + // what is deleted is gone
        std::string(schema);
    if (sqlite3_exec(connection, start.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK)
        return broken(connection);
    return database;
}

bool Database::is_damaged(const std::filesystem::path& file) {
    sqlite3* connection = nullptr;
    sqlite3_open_v2(file.c_str(), &connection, SQLITE_OPEN_READWRITE, nullptr);
    const Database opened(connection);
    const int found =
        sqlite3_exec(connection, "SELECT count(*) FROM sqlite_schema", nullptr, nullptr, nullptr);
    return found == SQLITE_NOTADB || found == SQLITE_CORRUPT;
}

Result<Json> Database::run(std::string_view statement, std::initializer_list<Json> values) {
    const std::lock_guard held(*lock_);
    sqlite3_stmt* prepared = nullptr;
    if (sqlite3_prepare_v2(connection_.get(), statement.data(), int(statement.size()), &prepared, nullptr) !=
        SQLITE_OK)
        return broken(connection_.get());
    const std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)> finalized(prepared, sqlite3_finalize);

    int place = 0;
    for (const Json& value : values) {
        if (bind(prepared, ++place, value) != SQLITE_OK) return broken(connection_.get());
    }
    Json rows = Json::array();
    int state;
    while ((state = sqlite3_step(prepared)) == SQLITE_ROW) {
        Json row = Json::object();
        for (int number = 0; number < sqlite3_column_count(prepared); ++number)
            row[sqlite3_column_name(prepared, number)] = column(prepared, number);
        rows.push_back(std::move(row));
    }
    if (state != SQLITE_DONE) return broken(connection_.get());
    return rows;
}

Result<Json> Database::as_a_whole(const std::function<Result<Json>()>& work) {
    const std::lock_guard held(*lock_);
    TRY(run("BEGIN IMMEDIATE"));
    auto result = work();
    if (result) {
        if (const auto committed = run("COMMIT"); !committed) result = committed;
    }
    if (!result) (void)run("ROLLBACK");
    return result;
}

void Database::wipe_what_was_deleted() { (void)run("PRAGMA wal_checkpoint(TRUNCATE)"); }

} // namespace zizo
