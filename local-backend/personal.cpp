/*
 * Answers the requests about what a user has stored: profile, memories, dictionary and writing
 * preferences. The handlers put the account of the call into their SQL, which keeps the accounts
 * apart. Profile, memory switch and preferences share one table as JSON text, through setting()
 * and set(); memories and words have tables of their own. learn_from() and what_is_known() are for
 * callers elsewhere: the one stores a wish from a message through add(), the other joins the
 * profile with the memories that memory_for() picks. Both heed the switch that remembers() reads.
 */
#include "local-backend/personal.h"

#include "base/encoding.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

// What belongs to the user:
//   GET, PUT    /api/profile               {"profile": any value}
//   GET, PUT    /api/memory-settings       {"enabled": whether anything is remembered}
//   GET         /api/memory                {"memories": [{"id", "text", "created_at"}, …]}, the newest first
//   POST        /api/memory                {"text"}; answers {"memory": {…}}
//   PUT, DELETE /api/memory/{id}           {"text"}
//   DELETE      /api/memory                forgets all
//   GET         /api/memory/context?q=     {"context": what fits the text}
//   GET, POST   /api/writing/dictionary    {"words": …}: objects with a "word" come, plain words are sent
//   DELETE      /api/writing/dictionary/{word}
//   GET, PUT    /api/writing/prefs         {"prefs": {"picky", "disabledRules"}}; sent without "prefs"
namespace zizo {

namespace {

const Json done = {{"success", true}};

// Gives "otherwise" when the account has no row of that name. A stored value that cannot be read
// as JSON is a failure, not a missing setting.
Result<Json> setting(const Call& call, std::string_view name, const Json& otherwise) {
    const Json rows = TRY(call.database().run("SELECT value FROM setting WHERE account = ? AND name = ?",
                                              {call.account, name}));
    return rows.empty() ? otherwise : TRY(read_json<Json>(rows[0]["value"].get_ref<const std::string&>()));
}

// OR REPLACE overwrites only where a uniqueness rule of the table is hit, so a single row for each
// setting rests on account and name being unique together.
Result<> set(const Call& call, std::string_view name, const Json& value) {
    TRY(call.database().run("INSERT OR REPLACE INTO setting (account, name, value) VALUES (?, ?, ?)",
                            {call.account, name, write_json(value)}));
    return {};
}

// ---- Profile

Result<Json> profile(const Call& call) {
    // Without a stored profile the answer is {"profile": null}, not an error.
    const auto kept = TRY(setting(call, "profile", nullptr));
    return Json{{"profile", kept}};
}

Result<Json> set_profile(const Call& call) {
    const Json* profile = member(call.body, "profile");
    if (!profile) return refuse(400, "The profile is missing.");
    TRY(set(call, "profile", *profile));
    return Json{{"profile", *profile}};
}

// ---- Memory

Result<bool> remembers(const Call& call) { return TRY(setting(call, "remembers", true)) == true; }

Result<Json> memory_settings(const Call& call) {
    // An account that has never chosen counts as enabled, since remembers() falls back to true.
    const auto enabled = TRY(remembers(call));
    return Json{{"enabled", enabled}};
}

Result<Json> set_memory_settings(const Call& call) {
    const auto enabled = bool_member(call.body, "enabled");
    if (!enabled) return refuse(400, "\"enabled\" is missing.");
    TRY(set(call, "remembers", *enabled));
    return Json{{"enabled", *enabled}};
}

// The order matters beyond the list itself: memory_for() relies on the newest coming first when it
// breaks ties.
Result<Json> all_memories(const Call& call) {
    return call.database().run(
        "SELECT id, text, created_at FROM memory WHERE account = ? ORDER BY rowid DESC", {call.account});
}

Result<Json> memories(const Call& call) {
    const auto all = TRY(all_memories(call));
    return Json{{"memories", all}};
}

// RETURNING hands back the new row, so the caller gets the id and the time made here without a
// second query. An insert that succeeds yields exactly one row, hence [0].
Result<Json> add(const Call& call, std::string_view text) {
    return TRY(
        call.database().run("INSERT INTO memory (id, account, text, created_at) VALUES (?, ?, ?, ?) "
                            "RETURNING id, text, created_at",
                            {random_uuid(), call.account, text, utc_time_text(system_clock().now())}))[0];
}

// Blanks around the text are dropped before the check, so a text of blanks alone is refused like a
// missing one.
Result<std::string> text_of(const Call& call) {
    const std::string text(trim(text_member(call.body, "text").value_or("")));
    if (text.empty()) return refuse(400, "The text is missing.");
    return text;
}

Result<Json> add_memory(const Call& call) {
    // The switch is not asked here: it governs what learn_from() picks up and what memory_for()
    // gives out, not what the user enters directly.
    const auto added = TRY(add(call, TRY(text_of(call))));
    return Json{{"memory", added}};
}

Result<Json> change_memory(const Call& call) {
    // The account stands in the condition, so the id of another user's memory changes nothing and
    // gets the same 404 as an unknown one.
    const Json rows = TRY(call.database().run(
        "UPDATE memory SET text = ? WHERE id = ? AND account = ? RETURNING id, text, created_at",
        {TRY(text_of(call)), call.argument, call.account}));
    if (rows.empty()) return refuse(404, "Nothing of that kind is remembered.");
    return Json{{"memory", rows[0]}};
}

Result<Json> forget(const Call& call) {
    // An id that matches nothing deletes nothing and is still answered with success, so a repeated
    // request does no harm.
    TRY(call.database().run("DELETE FROM memory WHERE id = ? AND account = ?",
                            {call.argument, call.account}));
    call.database().wipe_what_was_deleted();
    return done;
}

Result<Json> forget_all(const Call& call) {
    TRY(call.database().run("DELETE FROM memory WHERE account = ?", {call.account}));
    call.database().wipe_what_was_deleted();
    return done;
}

// Gives the distinct words in lower case, so a word that is repeated counts once: "Pack the tent,
// my tent" gives "pack" and "tent".
std::set<std::string> telling_words(std::string_view text) {
    std::set<std::string> words;
    std::string word;
    // The blank added at the end closes the last word, which would otherwise never be inserted.
    for (const char32_t character : to_characters(lower_case(text) + " ")) {
        if (is_letter_or_digit(character)) {
            append_character(word, character);
        } else {
            if (count_characters(word) > 3) words.insert(word); // the short ones stand in every sentence
            word.clear();
        }
    }
    return words;
}

// The few that share most words with the text; without any, the newest.
Result<std::string> memory_for(const Call& call, std::string_view text) {
    constexpr std::size_t most = 12;
    if (!TRY(remembers(call))) return "";
    const auto wanted = telling_words(text);
    std::vector<std::pair<std::ptrdiff_t, std::string>> found;
    for (const Json& memory : TRY(all_memories(call))) {
        const auto& remembered = memory["text"].get_ref<const std::string&>();
        // Both sides went through telling_words(), so case and punctuation make no difference and
        // only whole words match: "tents" does not meet "tent".
        const auto shared = std::ranges::count_if(
            telling_words(remembered), [&](const std::string& word) { return wanted.contains(word); });
        found.emplace_back(shared, remembered);
    }
    // The sort must be stable to keep the newest first among equals: shared counts of 0, 2, 1, 2
    // put the second memory first, then the fourth, the third and the first.
    std::ranges::stable_sort(found, std::greater(), &std::pair<std::ptrdiff_t, std::string>::first);
    // The shorter size wins, as resize() would otherwise fill up with empty memories. Those that
    // share nothing still take the places left over.
    found.resize(std::min(found.size(), most));
    std::string context;
    for (const auto& [shared, remembered] : found)
        context += "- " + remembered + "\n";
    return context;
}

Result<Json> memory_context(const Call& call) {
    // Without "q" no word is wanted, all counts are 0 and the newest memories come back.
    const auto context = TRY(memory_for(call, call.request.query("q").value_or("")));
    return Json{{"context", context}};
}

// ---- Writing

Result<Json> dictionary(const Call& call) {
    const auto rows =
        TRY(call.database().run("SELECT word FROM word WHERE account = ? ORDER BY word", {call.account}));
    return Json{{"words", rows}};
}

Result<Json> add_words(const Call& call) {
    const Json* words = member(call.body, "words");
    if (!words || !words->is_array()) return refuse(400, "The words are missing.");
    TRY(call.database().as_a_whole([&] -> Result<Json> {
        for (const Json& word : *words) {
            // Entries that are not strings are passed over without an error. Lower case and OR
            // IGNORE make "Tent" and "tent" one word, provided the table holds account and word
            // unique.
            if (word.is_string())
                TRY(call.database().run("INSERT OR IGNORE INTO word (account, word) VALUES (?, ?)",
                                        {call.account, lower_case(word.get_ref<const std::string&>())}));
        }
        return done;
    }));
    // Read anew, so the answer holds the whole dictionary in the form that a GET gives, not just
    // the words sent.
    return dictionary(call);
}

Result<Json> remove_word(const Call& call) {
    // The word is put in lower case as in add_words(); otherwise "Tent" from the address would not
    // find its row.
    TRY(call.database().run("DELETE FROM word WHERE account = ? AND word = ?",
                            {call.account, lower_case(call.argument)}));
    return done;
}

Result<Json> writing_preferences(const Call& call) {
    const Json none = {{"picky", false}, {"disabledRules", Json::array()}};
    const auto kept = TRY(setting(call, "writing", none));
    return Json{{"prefs", kept}};
}

Result<Json> set_writing_preferences(const Call& call) {
    const Json* rules = member(call.body, "disabledRules");
    const auto picky = bool_member(call.body, "picky");
    if (!picky || !rules || !rules->is_array()) return refuse(400, "These are no preferences.");
    // Built from the two checked members, so anything else in the body is not stored. What stands
    // inside the list of rules is not checked.
    const Json preferences = {{"picky", *picky}, {"disabledRules", *rules}};
    TRY(set(call, "writing", preferences));
    return Json{{"prefs", preferences}};
}

} // namespace

Result<> learn_from(const Call& call, std::string_view message) {
    // "Remember when we met?" tells nothing.
    static const RegularExpression wish(R"((?s)(?:please )?remember(?: that|:|,)?\s+(.*[^?]))",
                                        RegularExpression::Case::ignored);
    const std::string_view text = trim(message);
    // The pattern is tried first, so an ordinary message costs no query.
    if (!wish.matches_all(text) || !TRY(remembers(call))) return {};
    TRY(add(call, *wish.find(text)->groups[1]));
    return {};
}

Result<std::string> what_is_known(const Call& call, std::string_view text) {
    std::string known;
    const Json profile = TRY(setting(call, "profile", nullptr));
    // Null, {} and [] count as empty and add no line. A profile that is a string goes in as it is,
    // without the quotes that JSON would put around it.
    if (!profile.empty())
        known += fmt::format("The user's profile: {}\n",
                             profile.is_string() ? profile.get<std::string>() : write_json(profile));
    // The heading is left out when there is nothing under it, which is also the case when
    // remembering is switched off.
    if (const std::string memory = TRY(memory_for(call, text)); !memory.empty())
        known += "What the user asked to remember:\n" + memory;
    return known;
}

std::vector<Endpoint> personal_endpoints() {
    // The part of the path at {} reaches the handlers as call.argument. "/api/memory/context" and
    // "/api/memory/{}" do not compete, as they are listed with different methods.
    return {
        {"GET", "/api/profile", For::signed_in, profile},
        {"PUT", "/api/profile", For::signed_in, set_profile},
        {"GET", "/api/memory-settings", For::signed_in, memory_settings},
        {"PUT", "/api/memory-settings", For::signed_in, set_memory_settings},
        {"GET", "/api/memory", For::signed_in, memories},
        {"POST", "/api/memory", For::signed_in, add_memory},
        {"DELETE", "/api/memory", For::signed_in, forget_all},
        {"GET", "/api/memory/context", For::signed_in, memory_context},
        {"PUT", "/api/memory/{}", For::signed_in, change_memory},
        {"DELETE", "/api/memory/{}", For::signed_in, forget},
        {"GET", "/api/writing/dictionary", For::signed_in, dictionary},
        {"POST", "/api/writing/dictionary", For::signed_in, add_words},
        {"DELETE", "/api/writing/dictionary/{}", For::signed_in, remove_word},
        {"GET", "/api/writing/prefs", For::signed_in, writing_preferences},
        {"PUT", "/api/writing/prefs", For::signed_in, set_writing_preferences},
    };
}

} // namespace zizo
