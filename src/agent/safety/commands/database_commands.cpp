/*
 * Tells whether a command would destroy what a database holds. SQL and the clients' own commands
 * are searched for first. What is left is boiled down by task_of to one lower-case line, which two
 * patterns and a few telling switches are held against. The exemption for test environments comes
 * between the two, so it doesn't cover SQL.
 */
#include "agent/safety/commands/database_commands.h"

#include "agent/safety/commands/programs.h"
#include "base/files.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <algorithm>
#include <ranges>

namespace zizo {

namespace {

using Names = std::string_view[];

constexpr std::string_view hand_on_a_line = "ssh docker podman docker-compose kubectl";

// psql -c 'DROP TABLE users', also through `docker exec`. Of SQLite's file there is a copy with all its rows.
bool says_so_in_sql(const PlainCommand& command) {
    static constexpr Names statements = {"drop database", "drop schema", "drop table", "truncate",
                                         "dropdatabase(", "flushall",    "flushdb"};
    // The line break keeps the last word of the command and the first of its input apart. All is
    // in lower case, as the statements are.
    const std::string said = lower_case(command.text() + "\n" + command.input);
    const auto is_client = [](std::string_view word) {
        return is_listed(word, "psql mysql mariadb sqlite3 mongosh redis-cli");
    };
    // In `docker exec db psql -c …` the program is docker, so the client is looked for among the
    // words of the command and its input.
    const bool asks_client =
        is_client(command.program) ||
        (is_listed(command.program, hand_on_a_line) && std::ranges::any_of(split_words(said), is_client));
    // `DELETE FROM users` counts, `DELETE FROM users WHERE id = 1` doesn't. One "where " anywhere
    // in the text is enough, even if it belongs to another statement.
    const bool empties_table =
        command.program != "sqlite3" && said.contains("delete from") && !said.contains("where ");
    return command.program == "dropdb" ||
           (asks_client && (empties_table || std::ranges::any_of(statements, [&](std::string_view part) {
                                return said.contains(part);
                            })));
}

// RAILS_ENV=test, --env=testing, --settings shop.settings.test
bool names_test_environment(const PlainCommand& command) {
    // No letter or digit may touch the word: "shop_test" fits, "latest" and "contest" don't.
    static const RegularExpression test("(?i)(?<![a-z0-9])test(?:s|ing)?(?![a-z0-9])");
    return test.found_in(join(command.settings, " ")) || test.found_in(command.text());
}

// What it is told to do, on one line: "npx prisma migrate reset".
std::string task_of(const PlainCommand& command) {
    constexpr std::size_t most_words = 40;
    std::string task = command.program;
    for (const std::string& word : command.operands() | std::views::take(most_words)) {
        // A word with a space in it is taken for text, such as a title, and left out. For ssh,
        // docker and the like it is kept, as it may be the command itself: `ssh host "rails
        // db:drop"`.
        const bool is_text =
            word.find_first_of(" \n") != std::string::npos && !is_listed(command.program, hand_on_a_line);
        if (is_text) continue;
        // Of a file that exists just the name counts, so a folder called "reset_db" doesn't make a
        // task of each script in it.
        const bool is_file = word.contains('/') && is_there(path_in(command.folder, word));
        task.append(" ").append(is_file ? word.substr(word.rfind('/') + 1) : word);
    }
    return lower_case(task);
}

// Expects the lower-case line of task_of, as the patterns know no capitals. "schema-tool:drop" is
// read as "schema", "-tool", ":" and "drop". The last alternative is for shortened Symfony
// commands: "d:s:d" stands for "doctrine:schema:drop".
bool is_task_that_empties(const std::string& task) {
    // "db:drop", "migrate reset", "schema-tool:drop", "ecto.reset", "reset_db"; but not the file
    // "reset_db.sql"
    static const RegularExpression plainly(
        "(?<![a-z])(?:"
        "(?:db|database|schema|migrat(?:e|ions?)|sql|pg|ecto|flyway|liquibase|dbmate|goose)(?:[:._-][a-z]+)*?"
        "[ :._/-]?(?:drop|reset|flush|wipe|fresh|refresh|purge|truncate|clean|destroy)"
        "|(?:drop|reset|flush|wipe|purge|truncate|clean|destroy)[ :_-]?(?:db|database|schema|tables)(?![:-])"
        ")(?:[_-]?all)?(?![a-z]|[\\w-]*\\.[a-z])");
    // What does so by another name.
    static const RegularExpression in_other_words(
        R"((?:manage\.py|django-admin)(?: \S+)* flush(?!\S)|migrate \w+ zero(?!\S)|downgrade base|undo:all)"
        R"(|(?:schema|structure|fixtures):load|db:(?:setup|seed:replant)|database update 0(?!\S))"
        R"(|migrations:migrate (?:first|0)(?!\S)|wp(?: \S+)* site empty)"
        R"(|(?<!\S)d[a-z]*:[ds][a-z]*:d(?:r|ro)?(?!\S))");
    return plainly.found_in(task) || in_other_words.found_in(task);
}

// For tasks whose name alone is harmless enough: a rollback or a push loses data through the
// switch that comes with it.
bool is_told_to_lose_data(const PlainCommand& command, const std::string& task) {
    return command.has_argument("--force-reset --accept-data-loss") ||
           (task.contains("rollback") && command.has_argument("--all")) ||
           (task.contains("drizzle-kit push") && command.has_argument("--force"));
}

} // namespace

bool empties_database(const PlainCommand& command) {
    if (says_so_in_sql(command)) return true;
    // `RAILS_ENV=test rails db:drop` ends here with false, whereas `dropdb shop_test` has already
    // been answered with true above.
    if (command.arguments.empty() || only_handles_files(command) || names_test_environment(command))
        return false;
    const std::string task = task_of(command);
    return is_task_that_empties(task) || is_told_to_lose_data(command, task);
}

} // namespace zizo
