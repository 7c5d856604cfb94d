#include "models/call_forms.h"

#include "base/json.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <algorithm>
#include <cctype>

namespace zizo {

namespace {

using Expression = RegularExpression;

// Behind the bracket that closes the first one. npos: it stays open.
std::size_t end_of_brackets(std::string_view text) {
    int depth = 0;
    char quote = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const char sign = text[at];
        if (quote) {
            if (sign == '\\')
                ++at;
            else if (sign == quote)
                quote = 0;
        } else if (sign == '"' || sign == '\'') {
            quote = sign;
        } else if (std::string_view("([{").contains(sign)) {
            ++depth;
        } else if (std::string_view(")]}").contains(sign) && --depth <= 0) {
            return at + 1;
        }
    }
    return text.npos;
}

std::string_view mark_at(std::string_view text) {
    constexpr std::string_view of_mistral = "[TOOL_CALLS]";
    constexpr std::size_t longest = 100;
    if (text.starts_with(of_mistral)) return of_mistral;
    if (!text.starts_with('<')) return "";
    const std::size_t end = text.substr(0, longest).find_first_of(">\n{", 1);
    return end != text.npos && text[end] == '>' ? text.substr(0, end + 1) : "";
}

bool is_special_token(std::string_view mark) {
    return mark.starts_with("<|") || mark.starts_with("<｜") || mark == "</s>";
}

// ---- Arguments

// f(path="a.txt", deep=True) as {"path": "a.txt", "deep": true}; what stands between the brackets.
std::optional<Json> named_arguments(std::string_view python) {
    std::string json = "{";
    for (std::size_t at = 0; at < python.size();) {
        const char sign = python[at];
        std::size_t end = at + 1;
        if (sign == '"' || sign == '\'') {
            std::string text;
            for (; end < python.size() && python[end] != sign; ++end) {
                const bool is_escape = python[end] == '\\' && end + 1 < python.size();
                if (!is_escape)
                    text += python[end];
                else if (const char meant = python[++end]; meant == 'n' || meant == 't')
                    text += meant == 'n' ? '\n' : '\t';
                else
                    text += meant;
            }
            json += write_json(text);
            ++end;
        } else if (std::isalpha(static_cast<unsigned char>(sign)) || sign == '_') {
            while (end < python.size() &&
                   (std::isalnum(static_cast<unsigned char>(python[end])) || python[end] == '_'))
                ++end;
            const std::string word(python.substr(at, end - at));
            const bool is_name = trim_start(python.substr(end)).starts_with('=');
            json += is_name ? write_json(word) : word == "None" ? "null" : lower_case_ascii(word);
        } else {
            json += sign == '=' ? ':' : sign == '(' ? '[' : sign == ')' ? ']' : sign;
        }
        at = end;
    }
    const auto arguments = parse_json(json + "}");
    return arguments ? std::optional(*arguments) : std::nullopt;
}

void find_calls(const Json& value, std::string_view written, std::vector<WrittenCall>& calls) {
    if (value.is_array())
        for (const Json& each : value)
            find_calls(each, written, calls);
    for (const char* around : {"function", "function_call", "tool_calls"})
        if (const Json* inner = member(value, around); inner && inner->is_structured())
            return find_calls(*inner, written, calls);
    std::optional<std::string> name;
    for (const char* key : {"name", "tool_name", "function"})
        if (!name) name = text_member(value, key);
    if (!name || is_blank(*name)) return;
    const Json* arguments = nullptr;
    for (const char* key : {"arguments", "parameters", "args"})
        if (!arguments) arguments = member(value, key);
    calls.push_back({{*name, !arguments               ? "{}"
                             : arguments->is_string() ? arguments->get<std::string>()
                                                      : write_json(*arguments)},
                     written});
}

// ---- Calls

class CallReader {
public:
    explicit CallReader(std::string_view text) : text_(text) {}

    ReadCalls read() && {
        bool follows_a_mark = false;
        while (true) {
            const std::size_t before = at_;
            at_ = std::min(text_.find_first_not_of(" \t\r\n,;", at_), text_.size());
            const std::string_view mark = mark_at(rest());
            if (take_tagged(mark)) {
                follows_a_mark = false;
            } else if (!call_mark_at(mark).empty() || is_special_token(mark)) {
                at_ += mark.size();
                follows_a_mark = true;
            } else if (take_json() || (follows_a_mark && (take_named() || take_python()))) {
                follows_a_mark = false;
            } else {
                if (at_ < text_.size()) at_ = before;
                found_.size = at_;
                return std::move(found_);
            }
        }
    }

private:
    std::string_view rest() const { return text_.substr(at_); }

    bool take(std::size_t size, std::string name, std::string arguments) {
        found_.calls.push_back({{std::move(name), std::move(arguments)}, rest().substr(0, size)});
        at_ += size;
        return true;
    }
    // Its arguments stand there.
    bool take_with_object(std::size_t at, std::string name) {
        const std::size_t size = end_of_brackets(rest().substr(at));
        if (size == text_.npos) return give_up();
        return take(at + size, std::move(name), std::string(rest().substr(at, size)));
    }
    // Up to the next mark: there may be another.
    bool give_up() {
        found_.all_readable = false;
        do
            at_ = std::min(text_.find('<', at_ + 1), text_.size());
        while (at_ < text_.size() && call_mark_at(rest()).empty());
        return true;
    }

    bool take_json() {
        if (!rest().starts_with('{') && !rest().starts_with('[')) return false;
        const std::size_t size = end_of_brackets(rest());
        if (size == text_.npos) return give_up();
        const std::string_view written = rest().substr(0, size);
        const std::size_t before = found_.calls.size();
        if (const auto value = parse_json(written))
            find_calls(*value, written, found_.calls);
        else if (written.starts_with('['))
            take_python_list(written.substr(1, size - 2));
        if (found_.calls.size() == before) return give_up();
        at_ += size;
        return true;
    }

    void take_python_list(std::string_view list) {
        CallReader inner(list);
        while (inner.take_python())
            inner.at_ = std::min(list.find_first_not_of(", \n", inner.at_), list.size());
        if (inner.at_ == list.size()) std::ranges::move(inner.found_.calls, std::back_inserter(found_.calls));
    }

    bool take_python() {
        static const Expression beginning(R"(^([\w.]+?)(?:\.call)?\()");
        const auto name = beginning.find(first_characters(rest(), 100));
        if (!name) return false;
        const std::size_t open = name->end - 1, size = end_of_brackets(rest().substr(open));
        if (size == text_.npos) return give_up();
        const auto arguments = named_arguments(rest().substr(open + 1, size - 2));
        return arguments && take(open + size, std::string(*name->groups[1]), write_json(*arguments));
    }

    // A name, marks between it and its arguments, and these as JSON or each with marks of its own.
    bool take_named() {
        static const Expression with_json(
            R"(^(?:commentary to=|function<｜tool▁sep｜>)?([\w./-]+)(?::\d+)?)"
            R"((?:\s|json|```|\[CALL_ID\]\w+|\[ARGS\]|<[|｜][^<>{}]*(?:sep|argument|message|constrain)[^<>{}]*>)*(?=\{))"),
            with_keys(R"(^([\w./-]+)\s*(?=<arg_key>|</tool_call>))");
        const std::string_view head = first_characters(rest(), 200);
        if (const auto name = with_json.find(head)) {
            take_with_object(name->end, std::string(*name->groups[1]));
            constexpr std::string_view fence = "```"; // one that it hasn't opened ends an example
            if (const auto after = trim_start(rest());
                head.substr(0, name->end).contains(fence) && after.starts_with(fence))
                at_ = text_.size() - after.size() + fence.size();
            return true;
        }
        const auto name = with_keys.find(head);
        return name && take_marked(name->end, std::string(*name->groups[1]));
    }

    bool take_tagged(std::string_view mark) {
        static const Expression names(R"re(^<(?:｜DSML｜)?(?:function|invoke)(?:=| name=)"?([^">]+)"?>$)re");
        const auto name = names.find(mark);
        if (!name) return false;
        const std::string called(*name->groups[1]);
        const std::size_t inside = text_.size() - trim_start(rest().substr(mark.size())).size() - at_;
        return rest().substr(inside).starts_with('{') ? take_with_object(inside, called)
                                                      : take_marked(mark.size(), called);
    }

    // <parameter=key>value</parameter> or <arg_key>key</arg_key><arg_value>value</arg_value>, again and
    // again.
    bool take_marked(std::size_t size, std::string name) {
        static const Expression opening(
            R"re(^\s*<(?:(?:｜DSML｜)?parameter(?:=| name=)"?([^">]+)"?[^>]*|arg_key>([^<]+)</arg_key>\s*<arg_value)>)re"),
            // A text that it writes to a file may hold such a mark too.
            closing(R"(\n?</(?:(?:｜DSML｜)?parameter|arg_value)>(?=\s*(?:$|<arg_key>|</tool_call>|)"
                    R"(<(?:｜DSML｜)?parameter(?:=| name=)|</(?:｜DSML｜)?(?:function|invoke)>)))");
        Json arguments = Json::object();
        while (const auto key = opening.find(first_characters(rest().substr(size), 300))) {
            std::string_view value = rest().substr(size + key->end);
            const auto end = closing.find(value);
            if (!end) return give_up();
            size += key->end + end->end;
            value = value.substr(0, end->begin);
            if (value.starts_with('\n')) value.remove_prefix(1);
            arguments[std::string(trim(key->groups[1] ? *key->groups[1] : *key->groups[2]))] = value;
        }
        return take(size, std::move(name), write_json(arguments));
    }

    std::string_view text_;
    std::size_t at_ = 0;
    ReadCalls found_;
};

} // namespace

std::string_view call_mark_at(std::string_view text) {
    const std::string_view mark = mark_at(text);
    if (mark.empty()) return "";
    const std::string words = lower_case_ascii(mark);
    constexpr std::string_view speaking[] = {"tool", "function", "invoke", "python", "action", "channel"};
    const bool speaks = std::ranges::any_of(speaking, [&](auto word) { return words.contains(word); });
    return speaks ? mark : "";
}

ReadCalls read_calls(std::string_view text) { return CallReader(text).read(); }

} // namespace zizo
