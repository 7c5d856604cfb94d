/*
 * Brings the arguments of a model's call into the shape that the tool declares, and refuses a call
 * whose texts are absent or of another kind. check_tool_args() first moves values to their
 * declared names, because the type of a value is looked up by its name, and then converts it by
 * that type. The readers for the single types give nothing when they can't make sense of a text,
 * and then the value stays as it came. refuse_missing_texts() changes nothing and judges by
 * declared names alone, so it has to see the arguments after that repair.
 */
#include "agent/run/calls/tool_arguments.h"

#include "agent/run/prompt/notes.h"
#include "agent/safety/commands/shell_line.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <vector>

namespace zizo {

namespace {

bool is_given(const Json& args, std::string_view name) {
    const Json* value = member(args, name);
    return value && !value->is_null();
}

// Which argument is called so. "filePath" is "file_path": models write both.
std::optional<std::string> given_as(const Json& args, std::string_view name) {
    // Both spellings come down to the same letters: "filePath" and "file_path" are "filepath"
    // here.
    const auto letters_of = [](std::string_view text) {
        std::string letters = lower_case_ascii(text);
        std::erase(letters, '_');
        return letters;
    };
    for (const auto& [given, value] : args.items())
        if (!value.is_null() && letters_of(given) == letters_of(name)) return given;
    return std::nullopt;
}

// A value under the declared name wins, and an alias beside it is then left alone. Otherwise
// another spelling of the declared name is tried first, then the aliases in their order. A null
// counts as not given, so it doesn't keep an alias from taking its place.
void rename_aliases(const ToolRecord& tool, Json& args) {
    for (const auto& [declared, others] : tool.aliases) {
        if (is_given(args, declared)) continue;
        auto name = given_as(args, declared);
        for (auto other = others.begin(); !name && other != others.end(); ++other)
            name = given_as(args, *other);
        if (!name) continue;
        // Taken out before the erasing, which destroys the entry that held it.
        Json value = std::move(args[*name]);
        args.erase(*name);
        args[declared] = std::move(value);
    }
}

// Like "integer"; empty when the tool has no such argument.
std::string declared_type(const ToolRecord& tool, std::string_view argument) {
    const Json* properties = member(tool.declaration.parameters, "properties");
    const Json* declared = properties ? member(*properties, argument) : nullptr;
    return declared ? text_member(*declared, "type").value_or("") : "";
}

// The comparison serves as an offset of 0 or 1, so one leading plus is skipped: "+5" is read as
// "5".
std::optional<double> read_number(std::string_view text) {
    return number_in(text.substr(text.starts_with('+')));
}

// Read as an integer first, since a double would round large values beyond 2^53. Only what fails
// there, by its form or its size, goes through a double, and a fraction such as 2.5 is then no
// integer.
std::optional<Json> read_integer(std::string_view text) {
    const std::string_view digits = text.starts_with('+') ? text.substr(1) : text;
    std::int64_t integer = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), integer);
    if (error == std::errc() && end == digits.data() + digits.size()) return integer;

    const auto number = read_number(text);
    if (!number || std::trunc(*number) != *number) return std::nullopt;
    // 2^63 is exact as a double, while the largest integer, one less, is not. So 2^63 itself is
    // already too large, but -2^63 still fits. Without these bounds the cast below would be
    // undefined.
    constexpr double limit = 9223372036854775808.0; // of the type
    if (*number >= limit) return std::numeric_limits<std::int64_t>::max();
    if (*number < -limit) return std::numeric_limits<std::int64_t>::min();
    return static_cast<std::int64_t>(*number);
}

std::optional<Json> read_boolean(std::string_view text) {
    constexpr std::array<std::string_view, 4> yes = {"true", "1", "yes", "on"},
                                              no = {"false", "0", "no", "off"};
    const std::string word = lower_case(text);
    if (is_one_of(word, yes)) return true;
    if (is_one_of(word, no)) return false;
    return std::nullopt;
}

// The first sign has to fit the declared type, so that an object isn't put where a list is
// declared, nor the other way round.
std::optional<Json> read_structure(std::string_view text, char start) {
    if (!text.starts_with(start)) return std::nullopt;
    auto value = parse_json(text);
    return value ? std::optional(std::move(*value)) : std::nullopt;
}

// With "string", an unknown type or none declared, nothing is returned and the text stays a text.
std::optional<Json> convert(std::string_view text, std::string_view type) {
    if (type == "integer") return read_integer(text);
    if (type == "boolean") return read_boolean(text);
    if (type == "array") return read_structure(text, '[');
    if (type == "object") return read_structure(text, '{');
    if (type == "number")
        if (const auto number = read_number(text)) return *number;
    return std::nullopt;
}

bool is_command_line(const ToolRecord& tool, const std::string& argument) {
    return (tool.effect == Effect::command || tool.effect == Effect::process) &&
           std::ranges::count(tool.subject, argument) > 0;
}

// ["ls", "-l", "a b"], or ["bash", "-lc", "ls | wc"]
std::optional<Json> line_of_words(const Json& list) {
    if (list.empty() || !std::ranges::all_of(list, &Json::is_string)) return std::nullopt;
    std::vector<std::string> words = list;
    // The last word is a whole line already. Quoting it like the others would make `ls | wc` a
    // single word.
    const bool is_for_shell = words.size() == 3 && is_listed(words[0], "bash sh zsh /bin/bash /bin/sh") &&
                              is_listed(words[1], "-c -lc");
    // A single word is taken as a line too: ["ls -l"] becomes `ls -l`, not the name of one
    // program.
    if (words.size() == 1 || is_for_shell) return words.back();
    std::ranges::transform(words, words.begin(), as_one_word);
    return join(words, " ");
}

} // namespace

Json check_tool_args(const ToolRecord& tool, Json args) {
    if (!args.is_object()) return args;
    rename_aliases(tool, args);
    for (auto& [name, value] : args.items()) {
        const std::string type = declared_type(tool, name);
        // A 30 becomes "30". Numbers and lists are turned into texts before the check below, which
        // passes over all that isn't one.
        if (value.is_number() && type == "string") value = write_json(value);
        if (value.is_array() && is_command_line(tool, name))
            if (auto line = line_of_words(value)) value = std::move(*line);
        if (!value.is_string()) continue;
        const std::string& text = value.get_ref<const std::string&>();
        // The value of an alias lies under the declared name by now, so mode="append" arrives as
        // append="append". An empty text is kept out because every name starts with it.
        const bool may_be_mode = type == "boolean" && tool.aliases.contains(name);
        if (may_be_mode && !text.empty() && name.starts_with(text)) // mode="append", mode="a"
            value = true;
        else if (auto converted = convert(trim(text), type))
            value = std::move(*converted);
    }
    return args;
}

// Goes through the declared arguments, so one that the tool doesn't declare is not looked at.
Result<> refuse_missing_texts(const ToolRecord& tool, const Json& args) {
    const Json* properties = member(tool.declaration.parameters, "properties");
    if (tool.effect == Effect::unknown || !properties) return {};
    const Json& required = list_member(tool.declaration.parameters, "required");
    for (const auto& [name, declared] : properties->items()) {
        if (text_member(declared, "type") != "string") continue;
        if (is_given(args, name)) {
            // This holds for optional ones too: a list in place of a text is refused, while a null
            // counts as missing and matters only where the text is required.
            if (!args.at(name).is_string())
                return fail(fmt::format(notes::no_text, name), "Send it as text, in quotes.");
        } else if (std::ranges::find(required, Json(name)) != required.end()) {
            return fail(fmt::format(notes::missing_text, name), "Send the call again with it.");
        }
    }
    return {};
}

} // namespace zizo
