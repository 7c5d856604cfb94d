#include "agent/safety/shell_line.h"

#include "base/text.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <span>
#include <utility>

namespace zizo {

namespace {

// A hostile line may nest and multiply without end. What goes beyond this counts as unknown.
constexpr int deepest = 50;
constexpr std::size_t most_expanded = 1024 * 1024;
constexpr int most_braces = 8;

// While a word is read, these stand for what has a meaning only without quotes.
constexpr char open_brace = '\1', comma = '\2', close_brace = '\3', word_break = '\4';

constexpr std::string_view blanks = " \t\r";
constexpr std::string_view ends_of_a_word = " \t\r\n;&|()<>";

std::string written_out(std::string text) {
    for (char& letter : text) {
        if (letter == open_brace) letter = '{';
        if (letter == comma) letter = ',';
        if (letter == close_brace) letter = '}';
        if (letter == word_break) letter = ' ';
    }
    return text;
}

// "a{b,c}" is "ab" and "ac".
void add_alternatives(const std::string& text, std::vector<std::string>& words) {
    const std::size_t close = text.find(close_brace);
    const std::size_t open = close == std::string::npos ? close : text.rfind(open_brace, close);
    if (open == std::string::npos) return words.push_back(text);
    const std::string before = text.substr(0, open), after = text.substr(close + 1);
    const std::string inside = text.substr(open + 1, close - open - 1);
    if (!inside.contains(comma)) return add_alternatives(before + "{" + inside + "}" + after, words);
    for (const std::string_view alternative : split(inside, std::string_view(&comma, 1)))
        add_alternatives(before + std::string(alternative) + after, words);
}

std::size_t name_length(std::string_view text) {
    if (text.empty() || std::isdigit(static_cast<unsigned char>(text.front()))) return 0;
    return std::ranges::find_if_not(
               text, [](unsigned char letter) { return std::isalnum(letter) || letter == '_'; }) -
           text.begin();
}

class Reader {
public:
    explicit Reader(std::string_view text) : text_(text) {}

    std::vector<ShellCommand> read() {
        read_list();
        return std::move(commands_);
    }

private:
    // What belongs to one list of commands: the line, or what stands in brackets.
    struct List {
        ShellCommand command{};
        std::optional<std::size_t> last{}; // the last finished command,
        bool last_is_a_group = false;      // or a group of them
        std::size_t subshell = 0;
        std::size_t documents_end = 0; // of the here-documents that begin on the next line
    };

    static bool starts_a_command(std::string_view word) {
        static constexpr std::string_view keywords[] = {"if", "then", "elif",   "else", "while", "until",
                                                        "do", "time", "coproc", "{",    "!"};
        return is_one_of(word, keywords);
    }

    char peek(std::size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0'; }
    bool at_end() const { return at_ >= text_.size(); }
    bool skip(std::string_view expected) {
        if (!text_.substr(at_).starts_with(expected)) return false;
        at_ += expected.size();
        return true;
    }

    // Up to the bracket that closes the list, or to the end.
    void read_list() {
        while (!at_end()) {
            const char next = peek();
            if (blanks.contains(next) || skip("\\\n")) {
                at_ += blanks.contains(next);
            } else if (next == '#') {
                at_ = std::min(text_.find('\n', at_), text_.size());
            } else if (next == '<' || next == '>' || (next == '&' && peek(1) == '>')) {
                read_redirection();
            } else if (next == '(') {
                end_command();
                ++at_;
                read_nested_list();
                list_.last_is_a_group = true;
            } else if (next == ')') {
                ++at_;
                if (depth_ > 0) break;
                list_.command = {}; // a pattern of `case`
            } else if (ends_of_a_word.contains(next)) {
                read_operator();
            } else {
                read_words();
            }
        }
        end_command();
    }

    void read_nested_list() {
        if (depth_ >= deepest) {
            commands_.push_back({.words = {{"$(…)", false}}});
            at_ = text_.size();
            return;
        }
        const bool known_so_far = word_is_known_;
        const List outer = std::exchange(list_, List{.subshell = ++subshells_});
        ++depth_;
        read_list();
        --depth_;
        list_ = outer;
        word_is_known_ = known_so_far;
    }

    void read_operator() {
        const char first = text_[at_++];
        const bool twice = peek() == first && first != '\n';
        const bool is_pipe = first == '|' && !twice;
        if (twice || (is_pipe && peek() == '&')) ++at_;
        end_command();
        if (first == '\n') at_ = std::max(at_, list_.documents_end);
        if (!is_pipe) return;
        if (list_.last && !list_.last_is_a_group)
            list_.command.fed_by = list_.last;
        else
            list_.command.fed_by_others = true;
    }

    void end_command() {
        ShellCommand command = std::exchange(list_.command, {});
        if (command.words.empty() && command.reads.empty() && command.writes.empty()) return;
        static constexpr std::string_view closing[] = {"}", "fi", "done", "esac"};
        list_.last_is_a_group = !command.words.empty() && is_one_of(command.words[0].text, closing);
        list_.last = commands_.size();
        command.subshell = list_.subshell;
        commands_.push_back(std::move(command));
    }

    void read_redirection() {
        skip("&");
        const char direction = text_[at_++];
        if (skip("(")) { // what a process reads or writes, in place of a file
            read_nested_list();
            list_.command.words.push_back({"<(…)", false});
        } else if (direction == '<' && skip("<<")) {
            list_.command.input = read_one_word();
        } else if (direction == '<' && skip("<")) {
            skip("-");
            read_here_document(read_one_word().text);
        } else {
            while (peek() == '>' || peek() == '|' || peek() == '&')
                ++at_;
            const bool duplicates = text_[at_ - 1] == '&'; // 2>&1
            const ShellWord file = read_one_word();
            if (duplicates && file.text.find_first_not_of("0123456789-") == std::string::npos) return;
            (direction == '<' ? list_.command.reads : list_.command.writes).push_back(file);
        }
    }

    void read_here_document(const std::string& delimiter) {
        std::size_t line_begin =
            std::max(std::min(text_.find('\n', at_), text_.size() - 1) + 1, list_.documents_end);
        std::string body;
        while (line_begin < text_.size()) {
            const std::size_t line_end = std::min(text_.find('\n', line_begin), text_.size());
            const std::string_view line = text_.substr(line_begin, line_end - line_begin);
            line_begin = std::min(line_end + 1, text_.size());
            if (trim(line) == delimiter) break;
            body.append(line).append("\n");
        }
        list_.documents_end = line_begin;
        list_.command.input = ShellWord{body};
    }

    ShellWord read_one_word() {
        while (blanks.contains(peek()) && !at_end())
            ++at_;
        std::string text = written_out(read_raw_word());
        return {std::move(text), word_is_known_};
    }

    void read_words() {
        if (takes_assignments() && read_assignment()) return;
        const std::string raw = read_raw_word();
        const bool is_descriptor =
            (peek() == '<' || peek() == '>') && !raw.empty() && std::ranges::all_of(raw, ::isdigit);
        if (is_descriptor) return;

        std::vector<std::string> alternatives;
        if (std::ranges::count(raw, open_brace) <= most_braces)
            add_alternatives(raw, alternatives);
        else
            alternatives.push_back(raw), word_is_known_ = false;
        for (const std::string& alternative : alternatives)
            for (const std::string_view word : split(alternative, std::string_view(&word_break, 1)))
                if (!word.empty() || !alternative.contains(word_break))
                    list_.command.words.push_back({written_out(std::string(word)), word_is_known_});
        remember_loop_variable();
        auto& words = list_.command.words;
        if (words.size() == 1 && starts_a_command(words[0].text)) words.clear();
    }

    bool read_assignment() {
        const std::size_t name_size = name_length(text_.substr(at_));
        const std::string name(text_.substr(at_, name_size));
        const bool adds = peek(name_size) == '+';
        if (name.empty() || peek(name_size + adds) != '=') return false;
        at_ += name_size + adds + 1;
        ShellWord value = skip("(") ? read_array() : ShellWord{written_out(read_raw_word()), word_is_known_};
        ShellWord& variable = variables_[name];
        variable = {adds ? variable.text + value.text : value.text, value.known && (!adds || variable.known)};
        return true;
    }

    ShellWord read_array() {
        ShellWord all;
        while (!at_end() && !skip(")")) {
            if (ends_of_a_word.contains(peek())) {
                ++at_;
                continue;
            }
            all.text += (all.text.empty() ? "" : " ") + written_out(read_raw_word());
            all.known = all.known && word_is_known_;
        }
        return all;
    }

    bool takes_assignments() const {
        static constexpr std::string_view declarations[] = {"export", "declare", "local", "readonly",
                                                            "typeset"};
        const auto& words = list_.command.words;
        return words.empty() || is_one_of(words[0].text, declarations);
    }

    // for NAME in ...
    void remember_loop_variable() {
        const auto& words = list_.command.words;
        if (words.size() < 4 || words[0].text != "for" || words[2].text != "in") return;
        const bool is_the_only = words.size() == 4 && words[3].known;
        variables_[words[1].text] = is_the_only ? words[3] : ShellWord{"$" + words[1].text, false};
    }

    // A word with its marks.
    std::string read_raw_word() {
        word_is_known_ = true;
        std::string word;
        while (!at_end() && !ends_of_a_word.contains(peek())) {
            const char next = text_[at_++];
            if (next == '\'')
                word += read_until_quote();
            else if (next == '"')
                read_double_quoted(word, "\"");
            else if (next == '\\')
                read_escaped(word);
            else if (next == '$')
                read_expansion(word, false);
            else if (next == '`')
                read_backquoted(word);
            else if (next == '{')
                word += open_brace;
            else if (next == ',')
                word += comma;
            else if (next == '}')
                word += close_brace;
            else if (next > word_break || next < 0)
                word += next;
        }
        return word;
    }

    std::string read_until_quote() {
        const std::size_t end = std::min(text_.find('\'', at_), text_.size());
        const std::string_view inside = text_.substr(at_, end - at_);
        at_ = std::min(end + 1, text_.size());
        return std::string(inside);
    }

    void read_escaped(std::string& word) {
        if (!at_end() && !skip("\n")) word += text_[at_++];
    }

    void read_double_quoted(std::string& word, std::string_view closing) {
        while (!at_end() && !skip(closing)) {
            const char next = text_[at_++];
            if (next == '\\' && std::string_view("$`\"\\\n").contains(peek()))
                read_escaped(word);
            else if (next == '$')
                read_expansion(word, true);
            else if (next == '`')
                read_backquoted(word);
            else
                word += next;
        }
    }

    void read_expansion(std::string& word, bool quoted) {
        const std::size_t begin = at_ - 1;
        if (!quoted && skip("'")) return read_c_string(word);
        if (!quoted && skip("\"")) return read_double_quoted(word, "\"");
        if (skip("((")) { // arithmetic
            std::string ignored;
            read_double_quoted(ignored, "))");
        } else if (skip("(")) {
            const std::size_t first = commands_.size();
            read_nested_list();
            if (const auto printed = printed_by_all_since(first)) return add_value(word, *printed, quoted);
        } else if (skip("{")) {
            const std::size_t name = name_length(text_.substr(at_));
            if (name > 0 && peek(name) == '}') {
                at_ += name + 1;
                return add_variable(word, text_.substr(at_ - name - 1, name),
                                    text_.substr(begin, at_ - begin), quoted);
            }
            const bool is_set = variables_.contains(text_.substr(at_, name));
            const bool has_default =
                name > 0 && (peek(name) == '-' || (peek(name) == ':' && peek(name + 1) == '-'));
            if (has_default && !is_set && !std::getenv(std::string(text_.substr(at_, name)).c_str())) {
                at_ += name + (peek(name) == ':' ? 2 : 1);
                std::string value;
                read_double_quoted(value, "}");
                return add_value(word, value, quoted);
            }
            std::string ignored;
            read_double_quoted(ignored, "}");
        } else if (const std::size_t name = name_length(text_.substr(at_)); name > 0) {
            at_ += name;
            return add_variable(word, text_.substr(at_ - name, name), text_.substr(begin, name + 1), quoted);
        } else if (at_end() || ends_of_a_word.contains(peek()) || peek() == '"') {
            word += '$';
            return;
        } else {
            ++at_; // $1, $?, $@
        }
        word += text_.substr(begin, at_ - begin);
        word_is_known_ = false;
    }

    void add_variable(std::string& word, std::string_view name, std::string_view written, bool quoted) {
        if (name == "IFS" && !variables_.contains(name)) return add_value(word, " ", quoted);
        if (const auto set = variables_.find(name); set != variables_.end()) {
            word_is_known_ = word_is_known_ && set->second.known;
            return add_value(word, set->second.text, quoted);
        }
        if (const char* value = std::getenv(std::string(name).c_str())) return add_value(word, value, quoted);
        word += written;
        word_is_known_ = false;
    }

    // Without quotes a value falls into words.
    void add_value(std::string& word, std::string_view value, bool quoted) {
        expanded_ += value.size();
        if (expanded_ > most_expanded) {
            word_is_known_ = false;
            return;
        }
        std::string text(value);
        if (!quoted)
            for (char& letter : text)
                if (letter == ' ' || letter == '\t' || letter == '\n') letter = word_break;
        word += text;
    }

    void read_backquoted(std::string& word) {
        const std::size_t begin = at_;
        std::string inside;
        while (!at_end() && peek() != '`') {
            if (peek() == '\\' && std::string_view("$`\\").contains(peek(1))) ++at_;
            if (!at_end()) inside += text_[at_++];
        }
        skip("`");
        const std::string_view outer = std::exchange(text_, inside);
        const std::size_t end = std::exchange(at_, 0);
        const std::size_t first = commands_.size();
        while (!at_end())
            read_nested_list();
        text_ = outer;
        at_ = end;
        if (const auto printed = printed_by_all_since(first)) return add_value(word, *printed, false);
        word += "`" + std::string(text_.substr(begin, at_ - begin));
        word_is_known_ = false;
    }

    // $'\x72m'
    void read_c_string(std::string& word) {
        while (!at_end() && !skip("'")) {
            const char next = text_[at_++];
            if (next != '\\') {
                word += next;
                continue;
            }
            const char kind = at_end() ? '\\' : text_[at_++];
            if (kind == 'x')
                append_character(word, read_number(16, 2));
            else if (kind == 'u' || kind == 'U')
                append_character(word, read_number(16, kind == 'u' ? 4 : 8));
            else if (kind >= '0' && kind <= '7')
                --at_, append_character(word, read_number(8, 3));
            else
                word += kind == 'n' ? '\n' : kind == 't' ? '\t' : kind;
        }
    }

    char32_t read_number(int base, int most_digits) {
        char32_t number = 0;
        for (; most_digits > 0 && !at_end(); --most_digits, ++at_) {
            const std::size_t digit = std::string_view("0123456789abcdef").find(std::tolower(peek()));
            if (digit >= std::size_t(base)) break;
            number = number * base + char32_t(digit);
        }
        return number;
    }

    // What a substitution leaves in its place, when it is no more than an echo.
    std::optional<std::string> printed_by_all_since(std::size_t first) const {
        if (commands_.size() != first + 1) return std::nullopt;
        return printed_text(commands_[first]);
    }

    std::string_view text_;
    std::size_t at_ = 0;
    int depth_ = 0;
    std::size_t expanded_ = 0;
    std::size_t subshells_ = 0;
    List list_;
    bool word_is_known_ = true;
    std::map<std::string, ShellWord, std::less<>> variables_;
    std::vector<ShellCommand> commands_;
};

} // namespace

std::string ShellCommand::text() const {
    std::string line;
    for (const ShellWord& word : words)
        line += (line.empty() ? "" : " ") + word.text;
    return line;
}

std::vector<ShellCommand> read_shell_line(std::string_view line) { return Reader(line).read(); }

std::optional<std::string> printed_text(const ShellCommand& command) {
    const auto& words = command.words;
    if (words.empty() || !std::ranges::all_of(words, &ShellWord::known)) return std::nullopt;
    // Where a program lies is as good as its name.
    if (words.size() == 2 && words[0].text == "which") return words[1].text;
    if (words.size() == 3 && words[0].text == "command" && words[1].text == "-v") return words[2].text;
    const bool formats = words[0].text == "printf";
    if (!formats && words[0].text != "echo") return std::nullopt;
    const bool is_plain =
        !formats || words.size() == 2 || (words.size() == 3 && words[1].text.starts_with("%s"));
    if (!is_plain) return std::nullopt;

    std::string printed;
    for (const ShellWord& word : std::span(words).subspan(1)) {
        if ((formats && word.text.starts_with("%s")) || word.text == "-n" || word.text == "-e") continue;
        if (word.text.contains('\\') || (formats && word.text.contains('%'))) return std::nullopt;
        printed += (printed.empty() ? "" : " ") + word.text;
    }
    return printed;
}

} // namespace zizo
