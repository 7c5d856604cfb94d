/*
 * Carries tools from a server's listing to the model and the model's arguments back. On import
 * each tool gets a free name and a simplified schema; what the simpler form cannot express becomes
 * a text parameter with a mark in its description. Later the arguments are read against that same
 * simplified schema, where the mark tells which texts to parse into values again. The two
 * directions therefore depend on each other and have to change together. Ranking stands apart and
 * scores imported tools against a search query.
 */
#include "agent/mcp/tool_import.h"

#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <ranges>

namespace zizo {

namespace {

// ---- Names

std::string mcp_sanitize_name(std::string_view name) {
    // One underscore for each character that is not an ASCII letter, digit or hyphen: "créer.note"
    // becomes "cr_er_note".
    std::string plain;
    for (const char32_t letter : to_characters(name))
        plain += letter < 0x80 && (is_letter_or_digit(letter) || letter == '-') ? char(letter) : '_';
    return plain;
}

// 32-bit FNV-1a. The multiplication is meant to wrap, and the same name gives the same hash in
// every run, which std::hash does not promise.
std::uint32_t fnv1a(std::string_view bytes) {
    std::uint32_t hash = 2166136261;
    for (const unsigned char byte : bytes)
        hash = (hash ^ byte) * 16777619;
    return hash;
}

// A name that is too long or taken is cut to 57 characters; with an underscore and six hex digits
// it comes to 64 at most. The hash covers the uncut name, so long names that differ only in their
// tails still get different endings, barring a collision.
std::string offered_name(std::string_view server, std::string_view tool, std::span<const McpTool> known) {
    const std::string full = fmt::format("mcp__{}__{}", mcp_sanitize_name(server), mcp_sanitize_name(tool));
    if (full.size() <= 64 && std::ranges::find(known, full, &McpTool::name) == known.end()) return full;
    return fmt::format("{}_{:06x}", full.substr(0, 57), fnv1a(full) & 0xFFFFFF);
}

// ---- Schemas

// A server's own descriptions have the word "(JSON)" too, for texts that have to stay texts.
constexpr std::string_view json_object_mark = "(JSON) a JSON object", json_value_mark = "(JSON) nested value";

const Json text_for_a_value = {{"type", "string"}, {"description", json_value_mark}};

// The SDK's servers write a part that several parameters share once, and point to it: {"$ref":
// "#/$defs/Place"}.
std::optional<Json> referred_to(const Json& schema, const Json& root) {
    // "#/$defs/Place" is split into "#", "$defs" and "Place"; the first step is dropped and the
    // others are followed down from the root. A bare "#" means the root itself.
    const std::string place = text_member(schema, "$ref").value_or("");
    const Json* found = place.starts_with('#') ? &root : nullptr;
    for (const std::string_view step : split(place, "/") | std::views::drop(1)) {
        // "~1" has to be replaced before "~0": the other way round, "~01" would end as "/" and not
        // as "~1".
        if (found) found = member(*found, replace_all(replace_all(std::string(step), "~1", "/"), "~0", "~"));
    }
    if (!found || !found->is_object()) return std::nullopt;
    Json meant = *found;
    // What is said where the reference stands is closer to this parameter than the shared text,
    // and replaces it.
    if (const Json* description = member(schema, "description")) meant["description"] = *description;
    return meant;
}

// Takes the first choice that is not null, so a text or null becomes a plain text. The outer
// description is added only if the choice has none, unlike with a reference, where it wins.
std::optional<Json> first_alternative(const Json& schema) {
    for (const char* key : {"anyOf", "oneOf", "allOf"})
        for (const Json& given : list_member(schema, key)) {
            if (text_member(given, "type") == "null") continue;
            Json chosen = given.is_object() ? given : Json::object();
            if (const Json* description = member(schema, "description"))
                chosen.emplace("description", *description);
            return chosen;
        }
    return std::nullopt;
}

// Without a type, the keywords decide: "properties" means an object, "items" an array. From
// ["null", "integer"] comes "integer", and an unknown type falls back to "string".
std::string type_of(const Json& schema) {
    static constexpr std::string_view known[] = {"string", "number", "integer", "boolean", "array", "object"};
    std::string type = member(schema, "properties") ? "object" : member(schema, "items") ? "array" : "string";
    if (const Json* given = member(schema, "type"); given && given->is_string()) {
        type = *given;
    } else if (given && given->is_array()) {
        const auto first =
            std::ranges::find_if(*given, [](const Json& one) { return one.is_string() && one != "null"; });
        type = first == given->end() ? "string" : first->get<std::string>();
    }
    return is_one_of(type, known) ? type : "string";
}

// A schema as it is written anew. What has no key of its own in the subset is told in its description.
struct Simplified {
    // References, not copies: both schemas must outlive this object, which serves within a single
    // call of sanitize_input_schema.
    const Json &given, &root;
    int depth;
    Json schema;
    std::string description;

    void remark(std::string_view text) {
        description = std::string(trim(fmt::format("{} {}", description, text)));
    }

    // An array without "items" gets text items, since the empty value passed on is not an object.
    // Negative or missing limits are left out.
    void fill_array() {
        const Json* items = member(given, "items");
        schema["items"] = sanitize_input_schema(items ? *items : Json(), root, depth + 1);
        for (const char* key : {"minItems", "maxItems"})
            if (integer_member(given, key).value_or(-1) >= 0) schema[key] = given[key];
    }

    // An object without named properties becomes a marked text, except at the top, where the
    // parameters have to remain an object and get an empty property list.
    void fill_object() {
        const Json* properties = member(given, "properties");
        const bool is_free = !properties || !properties->is_object() || properties->empty();
        if (is_free && depth > 0) {
            schema["type"] = "string";
            return remark(json_object_mark);
        }
        schema["properties"] = Json::object();
        if (is_free) return;
        for (const auto& [name, property] : properties->items())
            schema["properties"][name] = sanitize_input_schema(property, root, depth + 1);
        // A required name that has no property is dropped. The key appears only once there is a
        // name to put in it.
        for (const Json& name : list_member(given, "required"))
            if (name.is_string() && properties->contains(name.get<std::string>()))
                schema["required"].push_back(name);
    }

    void fill_string() {
        // Choices are kept only if all of them are texts.
        const Json& choices = list_member(given, "enum");
        if (!choices.empty() && std::ranges::all_of(choices, &Json::is_string)) schema["enum"] = choices;
        const std::string format = text_member(given, "format").value_or("");
        if (format == "enum" || format == "date-time")
            schema["format"] = format;
        else if (!format.empty())
            remark(fmt::format("(format: {})", format));
    }

    void fill_bounds() {
        for (const char* key : {"minimum", "maximum"})
            if (number_member(given, key)) schema[key] = given[key];
    }
};

// The schema is its own root, so its references resolve within it. If it is missing or does not
// come out as an object, the tool is offered without parameters.
Json parameters_of(const Json& listed) {
    const Json* given = member(listed, "inputSchema");
    const Json schema = given ? *given : Json();
    Json parameters = sanitize_input_schema(schema, schema);
    return parameters["type"] == "object" ? parameters
                                          : Json{{"type", "object"}, {"properties", Json::object()}};
}

bool is_json_text(const Json& parameter) {
    const std::string description = text_member(parameter, "description").value_or("");
    return description.contains(json_object_mark) || description.contains(json_value_mark);
}

// Models write other values as texts too: "[1, 2]" where a list is declared.
std::optional<Json> value_in(const std::string& text, const Json& parameter) {
    // A plain text parameter is never parsed, so "123" stays a text there.
    const std::string type = text_member(parameter, "type").value_or("");
    if (type == "string" && !is_json_text(parameter)) return std::nullopt;
    auto value = parse_json(text);
    // The JSON library calls integers "number" too, hence the separate test: "5" fits an integer,
    // "5.0" does not and is left as text.
    const bool fits = value && (type == "string" || value->type_name() == type ||
                                (type == "integer" && value->is_number_integer()));
    return fits ? std::optional(std::move(*value)) : std::nullopt;
}

// ---- Ranking

std::vector<std::string> words_of(std::string_view query) {
    std::vector<std::string> words(1);
    for (const char32_t letter : to_characters(lower_case(query))) {
        if (is_letter_or_digit(letter))
            append_character(words.back(), letter);
        else
            words.emplace_back();
    }
    // Neighbouring separators leave empty words, which go here with those of a single byte.
    std::erase_if(words, [](const std::string& word) { return word.size() < 2; });
    for (std::string& word : words)
        if (word.size() > 3 && word.ends_with('s')) word.pop_back(); // "cards" means "close_card" too
    return words;
}

} // namespace

Json sanitize_input_schema(const Json& schema, const Json& root, int depth) {
    constexpr int too_deep = 7;
    if (!schema.is_object()) return {{"type", "string"}};
    // Checked before references are followed, each of which costs a level: a schema that points to
    // itself ends here as a text instead of recursing for ever.
    if (depth >= too_deep) return text_for_a_value;
    if (member(schema, "$ref")) { // which may lead to itself
        const auto meant = referred_to(schema, root);
        return meant ? sanitize_input_schema(*meant, root, depth + 1) : text_for_a_value;
    }
    // The depth stays the same, so a choice at the top may still be a free object.
    if (const auto alternative = first_alternative(schema))
        return sanitize_input_schema(*alternative, root, depth);

    const std::string type = type_of(schema);
    Simplified simple{schema, root, depth, {{"type", type}}, text_member(schema, "description").value_or("")};
    if (type == "array")
        simple.fill_array();
    else if (type == "object")
        simple.fill_object();
    else if (type == "string")
        simple.fill_string();
    else
        simple.fill_bounds();

    if (const Json* usual = member(schema, "default"); usual && !usual->is_null())
        simple.remark(fmt::format("(default: {})", truncate_ellipsis_n(write_json(*usual), 60)));
    if (!simple.description.empty())
        simple.schema["description"] = truncate_ellipsis_n(simple.description, 900);
    // type_of passes over "null" in a list of types; this keeps the fact that null is allowed.
    if (std::ranges::count(list_member(schema, "type"), Json("null")) > 0) simple.schema["nullable"] = true;
    // A member is not moved on return by itself; without std::move it would be copied.
    return std::move(simple.schema);
}

// Parses first and then descends, so texts within a parsed text are converted too: for a list of
// integers, the text ["1", 2] becomes a list and then [1, 2]. Whatever does not fit its type, or
// has no declared parameter, goes to the server as written.
Json arguments_for_server(Json written, const Json& parameters) {
    if (const auto* text = written.get_ptr<const std::string*>())
        if (auto value = value_in(*text, parameters)) written = std::move(*value);
    const Json *properties = member(parameters, "properties"), *items = member(parameters, "items");
    if (written.is_object() && properties)
        for (auto& [name, value] : written.get_ref<Json::object_t&>())
            if (const Json* parameter = member(*properties, name))
                value = arguments_for_server(std::move(value), *parameter);
    if (written.is_array() && items)
        for (Json& value : written)
            value = arguments_for_server(std::move(value), *items);
    return written;
}

std::size_t import_mcp_tools(const std::string& server, std::span<const Json> listed,
                             std::vector<McpTool>& tools) {
    const std::size_t before = tools.size();
    for (const Json& one : listed) {
        const auto name = text_member(one, "name");
        if (!name) continue;
        // Each name is checked against all tools so far, including those just added from this
        // listing.
        tools.push_back({offered_name(server, *name, tools), server, *name,
                         text_member(one, "description").value_or(""), parameters_of(one)});
    }
    return tools.size() - before;
}

std::vector<McpTool> rank_mcp_tools(std::string_view query, const std::optional<std::string>& server,
                                    std::span<const McpTool> tools) {
    const auto words = words_of(query);
    std::multimap<int, const McpTool*, std::greater<>> by_score; // equals keep their order
    for (const McpTool& tool : tools) {
        if (server && !equal_ignoring_ascii_case(*server, tool.server)) continue;
        const std::string name = lower_case(tool.tool),
                          description = lower_case(tool.server + " " + tool.description);
        int score = 0;
        // A word counts 3 in the tool's name and 1 in its server or description. "close cards"
        // gives "close" and "card", so "close_card", described as "Closes a card", scores 8.
        for (const std::string& word : words)
            score += 3 * name.contains(word) + description.contains(word);
        // A query whose words were all too short counts as empty too, and gives every tool of the
        // chosen server in its old order.
        if (score > 0 || words.empty()) by_score.emplace(score, &tool);
    }
    std::vector<McpTool> ranked;
    for (const auto& [score, tool] : by_score)
        ranked.push_back(*tool);
    return ranked;
}

} // namespace zizo
