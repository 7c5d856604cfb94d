// SQLite behind a small interface.
#include "local-backend/database.h"

#include "base/files.h"
#include "base/text.h"

#include <fmt/format.h>

#include <limits>
#include <sqlite3.h>

namespace zizo {

namespace {

// A damaged page is met only when something is looked up in it, and the next start shall know.
std::string mark_of_damage(const std::string& file) { return file + ".damaged"; }

// Must run straight after the failing call, as SQLite keeps just the latest error of a connection.
// The empty file it leaves beside a damaged database is what is_damaged() looks for at the next
// start.
std::unexpected<Failure> broken(sqlite3* connection) {
    if (sqlite3_errcode(connection) == SQLITE_CORRUPT) {
        (void)replace_file(mark_of_damage(sqlite3_db_filename(connection, "main")), "");
        return fail("The file with your chats is damaged. Quit Zuze Vuvurar and start it again: what can "
                    "still be read will be there.");
    }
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
        // The bytes are asked for before their length, since asking can convert the value and so
        // change the length. For an empty value SQLite gives a null pointer.
        const auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement, number));
        return std::string(bytes ? bytes : "", std::size_t(sqlite3_column_bytes(statement, number)));
    }
}

} // namespace

void Database::Close::operator()(sqlite3* connection) const { sqlite3_close(connection); }

Result<Database> Database::open(const std::filesystem::path& file, std::string_view schema,
                                bool others_may_read) {
    sqlite3* connection = nullptr;
    const int opened = sqlite3_open(file.c_str(), &connection);
    // SQLite hands out a connection even when opening fails. Owned from here, it is closed on
    // every way out, after broken() has read its message.
    Database database(connection);
    if (opened != SQLITE_OK) return broken(connection);
    sqlite3_busy_timeout(connection, 5000);
    // The locking mode comes first: with EXCLUSIVE set before the journal is first used, SQLite
    // keeps the journal's index in its own memory and makes no "-shm" file. foreign_keys holds for
    // this connection alone.
    const std::string start =
        fmt::format("PRAGMA locking_mode = {};", others_may_read ? "NORMAL" : "EXCLUSIVE") +
        "PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; PRAGMA foreign_keys = ON;"
        "PRAGMA secure_delete = ON;" + // what is deleted is gone
        std::string(schema);
    const int begun = sqlite3_exec(connection, start.c_str(), nullptr, nullptr, nullptr);
    // What is shared with others needs a file of its own, for which a full disk has no room.
    if (begun == SQLITE_IOERR && others_may_read) {
        database.connection_.reset();
        return open(file, schema, false);
    }
    if (begun != SQLITE_OK) return broken(connection);
    return database;
}

bool Database::is_damaged(const std::filesystem::path& file) {
    if (is_there(file) && is_there(mark_of_damage(file))) return true;
    // Without SQLITE_OPEN_CREATE a missing file isn't made and counts as undamaged. Opening reads
    // nothing yet; the SELECT makes SQLite read the header and the schema. A locked file gives
    // SQLITE_BUSY, so false.
    sqlite3* connection = nullptr;
    sqlite3_open_v2(file.c_str(), &connection, SQLITE_OPEN_READWRITE, nullptr);
    const Database opened(connection);
    const int found =
        sqlite3_exec(connection, "SELECT count(*) FROM sqlite_schema", nullptr, nullptr, nullptr);
    return found == SQLITE_NOTADB || found == SQLITE_CORRUPT;
}

Result<> Database::put_aside(const std::filesystem::path& file, const std::filesystem::path& place) {
    std::error_code ignored;
    // The mark goes by the file's old name. If it stayed, the new database there would be taken
    // for damaged at the next start.
    fs::remove(mark_of_damage(file), ignored);
    TRY(rename_without_replacing(file, place));
    // With its journal, without which nobody could mend it.
    for (const char* part : {"-wal", "-shm"})
        if (is_there(file.native() + part))
            TRY(rename_without_replacing(file.native() + part, place.native() + part));
    return {};
}

// What a damaged page holds can't be read, nor what is found by it. All around it can.
bool Database::take_over(const std::filesystem::path& damaged) {
    const std::lock_guard held(*lock_);
    sqlite3* const connection = connection_.get();
    const auto can = [&](const std::string& statement) {
        return sqlite3_exec(connection, statement.c_str(), nullptr, nullptr, nullptr) == SQLITE_OK;
    };
    if (!can(fmt::format("ATTACH '{}' AS damaged", replace_all(damaged.string(), "'", "''")))) return false;
    int tries_left = 0;
    // Copies a range of rows with one statement and, when that fails, halves it and tries both
    // parts. A failed INSERT leaves none of its rows. If just rowid 6 of 1 to 8 is unreadable, 1-4
    // is copied, 5-8 and 5-6 fail, 5 is copied, 6 is given up and 7-8 is copied.
    const auto take = [&](const auto& again, const std::string& table, std::int64_t first,
                          std::int64_t last) {
        if (--tries_left < 0 || can(fmt::format("INSERT OR IGNORE INTO main.{0} SELECT * FROM damaged.{0} "
                                                "WHERE rowid BETWEEN {1} AND {2}",
                                                table, first, last)))
            return;
        if (first == last) return;
        // (first + last) / 2 could overflow, as last begins at the largest 64-bit number.
        const std::int64_t middle = first + (last - first) / 2;
        again(again, table, first, middle);
        again(again, table, middle + 1, last);
    };
    // In the order of creation, so that accounts are there before the rows that refer to them:
    // foreign keys are checked here too. run() locks again, which the recursive mutex allows.
    const auto tables = run("SELECT name FROM main.sqlite_schema WHERE type = 'table' ORDER BY rowid");
    for (const Json& table : tables.value_or(Json::array())) {
        // Bounds the time for a badly damaged table. Cutting one bad row out of the whole range
        // takes about 127 statements: one, then two for each of some 63 halvings.
        tries_left = 20'000;
        take(take, table["name"], 1, std::numeric_limits<std::int64_t>::max());
    }
    (void)can("DETACH damaged");
    // Counts from the opening of the connection, so this holds just when nothing was written
    // before.
    return sqlite3_total_changes(connection) > 0;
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
    // IMMEDIATE takes the write lock now, so a wait for another program comes before the work and
    // not in its middle. Inside another as_a_whole() it fails, as SQLite doesn't nest BEGIN.
    TRY(run("BEGIN IMMEDIATE"));
    auto result = work();
    if (result) {
        // A failed COMMIT can leave the transaction open, so it becomes the result and is rolled
        // back below.
        if (const auto committed = run("COMMIT"); !committed) result = committed;
    }
    if (!result) (void)run("ROLLBACK");
    return result;
}

void Database::wipe_what_was_deleted() { (void)run("PRAGMA wal_checkpoint(TRUNCATE)"); }

} // namespace zizo
