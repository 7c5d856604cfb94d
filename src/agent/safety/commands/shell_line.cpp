/*
 * Reads a line as bash would, without running it, into a flat list of commands with their words,
 * redirections and pipes. The Reader goes over the text with one position: read_list looks at the
 * next sign and hands on to redirections, groups, operators or words, and what stands in brackets
 * is read by the same code with a List of its own. Variables and simple substitutions are replaced
 * by their values where these can be told; other words keep their written form and are marked as
 * unknown. Budgets for depth and expanded text keep the work finite, and what exceeds them turns
 * unknown too. printed_text, which tells what a simple command prints, is shared by the Reader and
 * its callers.
 */
#include "agent/safety/commands/shell_line.h"

#include "base/login_environment.h"
#include "base/process.h"
#include "base/regular_expression.h"
#include "base/text.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <ranges>
#include <span>
#include <utility>

namespace zizo {

namespace {

// A hostile line may nest and multiply without end. What goes beyond this counts as unknown.
constexpr int deepest = 50;
// Counts for the whole line, not for one word, and is measured by expanded_.
constexpr std::size_t most_expanded = 1024 * 1024;
// For one word. Each pair can multiply the words, so many small pairs are dearer than their bytes
// tell.
constexpr int most_braces = 64;

// While a word is read, these stand for what has a meaning only without quotes.
constexpr char open_brace = '\1', comma = '\2', close_brace = '\3', word_break = '\4';

constexpr std::string_view blanks = " \t";
// A line break is in this list but not among the blanks, because it ends the command as well as
// the word.
constexpr std::string_view ends_of_a_word = " \t\n;&|()<>";

// Must be applied before a text leaves the Reader, or the marks would show up in it. A word break
// that is left becomes a blank.
std::string written_out(std::string text) {
    for (char& letter : text) {
        if (letter == open_brace) letter = '{';
        if (letter == comma) letter = ',';
        if (letter == close_brace) letter = '}';
        if (letter == word_break) letter = ' ';
    }
    return text;
}

std::size_t name_length(std::string_view text) {
    // A name can't begin with a digit: "1a" gives 0, "NAME=x" gives 4. The cast is needed because
    // isdigit() is undefined for negative values.
    if (text.empty() || std::isdigit(static_cast<unsigned char>(text.front()))) return 0;
    return std::ranges::find_if_not(
               text, [](unsigned char letter) { return std::isalnum(letter) || letter == '_'; }) -
           text.begin();
}

// Commands run with what the user's programs see in a terminal, which may be more than we see.
std::optional<std::string> environment_value(const std::string& name) {
    // Relative to where the command runs, like the answer that printed_text gives for `pwd`.
    if (name == "PWD") return ".";
    if (name == "_") return std::nullopt; // the last word of the command before
    // As a blank it falls apart again where it isn't quoted, so "cat${IFS}x" is read as "cat x".
    if (name == "IFS") return " ";
    // Our own environment comes first; the one of a login fills in what is missing there.
    if (const char* value = std::getenv(name.c_str())) return value;
    const auto found = login_environment().find(name);
    return found == login_environment().end() ? std::nullopt : std::optional(found->second);
}

// Where the bracket closes with which the text begins; npos when it stays open.
std::size_t closing_bracket(std::string_view text) {
    // The text must begin with "(" or "[". Only that kind is counted: in "(a(b)c)d" the count is
    // back at 0 at place 6.
    const char opening = text.front(), closing = opening == '(' ? ')' : ']';
    std::size_t open = 0;
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text[at] == '\\')
            ++at;
        else if (text[at] == '\'' || text[at] == '"')
            at = std::min(text.find(text[at], at + 1), text.size());
        else if (text[at] == opening)
            ++open;
        else if (text[at] == closing && --open == 0)
            return at;
    }
    return std::string_view::npos;
}

// Serves for one line and one call of read(), which moves the commands out. It holds views and
// copies nothing of the line, so the text must outlive it. The reading methods leave at_ behind
// what they have taken, and the loops rely on that to get on.
class Reader {
public:
    explicit Reader(std::string_view text) : line_(text), text_(text) {}

    std::vector<ShellCommand> read() {
        read_list();
        // Nobody breaks a line within "$(" or "<<" but to hide them.
        if (expanded_ > most_expanded || text_.contains("$\\\n") || text_.contains("<\\\n"))
            add_unknown_command();
        return std::move(commands_);
    }
    bool ended_too_early() const { return ended_too_early_; }

private:
    // One whose text begins on the next line.
    struct HereDocument {
        std::string delimiter;
        // "<<-" strips tabs. A quoted delimiter turns expansion off.
        bool strips_tabs, expands;
        // An index and not a pointer, as commands_ grows and moves its elements.
        std::optional<std::size_t> command{}; // that reads it, once it is finished
    };

    // What belongs to one list of commands: the line, or what stands in brackets.
    struct List {
        ShellCommand command{};
        // Empty means that the next word begins a command. The written form is kept because a
        // quoted "if" is no keyword, though its text is the same.
        std::optional<std::string> first_word{}; // of that command, as it is written
        std::optional<std::size_t> last{};       // the last finished command,
        bool last_is_a_group = false;            // or a group of them
        // Numbers of the brackets around this list. When there are none, a ")" has nothing to
        // close.
        std::vector<std::size_t> subshells{};
        std::vector<HereDocument> documents{};
        // Loops are handed down into brackets, as what stands there runs in each round too. A
        // `case` is not.
        std::size_t open_cases = 0, open_loops = 0;
        std::vector<std::size_t> groups{}; // that are open, by their first command
        bool at_pattern = false;           // of a `case`
        bool in_test = false;
    };

    // Gives '\0' behind the end, which matches none of the signs that are asked for.
    char peek(std::size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : '\0'; }
    bool at_end() const { return at_ >= text_.size(); }
    bool skip(std::string_view expected) {
        if (!text_.substr(at_).starts_with(expected)) return false;
        at_ += expected.size();
        return true;
    }

    // Up to what ends a quote or a bracket. False: it goes on.
    bool reaches(std::string_view closing) {
        // An empty `closing` means to read up to the end of the text, which then isn't too early.
        // At the end the answer is true in any case, so loops over it stop even at an open quote.
        if (!at_end()) return !closing.empty() && skip(closing);
        if (!closing.empty()) ended_too_early_ = true;
        return true;
    }
    // Leaves the line break where it is, since read_operator has to see it to begin the
    // here-documents.
    void skip_rest_of_line() { at_ = std::min(text_.find('\n', at_), text_.size()); }

    void note_place(ShellWord& word, std::size_t begin, std::size_t end) const {
        // Within a text of its own the places count from another beginning and would mean nothing
        // in the line.
        if (text_.data() != line_.data()) return;
        word.begin = begin;
        word.end = end;
    }

    void add_unknown_command() { commands_.push_back({.words = {{"$(…)", false}}}); }

    // What is nested too deep may be anything.
    void nested(const auto& read_inside) {
        if (depth_ >= deepest) {
            add_unknown_command();
            // Going to the end makes the loops around this stop at once.
            at_ = text_.size();
            return;
        }
        ++depth_;
        read_inside();
        --depth_;
    }

    // A text that is read by itself, for bash has found its end before it looks into it.
    void within(std::string_view inside, const auto& read_inside) {
        // Changes the text and the place for a while. The mark for an early end is restored too: a
        // quote that stays open in here doesn't mean that the line itself goes on.
        const std::string_view outer = std::exchange(text_, inside);
        const std::size_t end = std::exchange(at_, 0);
        const bool ended_too_early = ended_too_early_;
        nested(read_inside);
        text_ = outer;
        at_ = end;
        ended_too_early_ = ended_too_early;
    }

    // Up to the bracket that closes the list, or to the end.
    void read_list() {
        // The order of the cases matters: "&>" has to be seen before "&" counts as an operator,
        // and the signs of a `case` pattern before brackets and pipes.
        while (!at_end()) {
            const char next = peek();
            if (blanks.contains(next)) {
                ++at_;
            } else if (next == '\\' && peek(1) == '\n') {
                at_ += 2;
            } else if (next == '#' && (!list_.in_test || blanks.contains(text_[at_ - 1]))) {
                skip_rest_of_line();
            } else if (list_.at_pattern && (next == '(' || next == '|' || next == ')')) {
                list_.at_pattern = text_[at_++] != ')';
            } else if (next == '<' || next == '>' || (next == '&' && peek(1) == '>')) {
                read_redirection();
            } else if (next == '(') {
                read_group();
            } else if (next == ')') {
                ++at_;
                // Inside brackets this ends the nested list. Elsewhere it is a stray sign, which
                // just ends the command.
                if (!list_.subshells.empty()) break;
                end_command();
            } else if (ends_of_a_word.contains(next)) {
                read_operator();
            } else {
                read_words();
            }
        }
        // The last command has no operator behind it and would be lost without this.
        end_command();
    }

    void read_group() {
        // "print(a*b)" is meant for something else than a shell, which refuses it.
        const bool is_call = !list_.command.words.empty() && !blanks.contains(text_[at_ - 1]);
        end_command();
        if (skip_arithmetic()) return;
        ++at_;
        // What follows the closing bracket belongs to the group: in "(a; b) > f" the command that
        // holds the redirection refers back to "a" through this index.
        const std::size_t first = commands_.size();
        // end_command has kept what a pipe feeds, so in "x | (cat)" the exchange hands it on to
        // the first command inside.
        read_nested_list(std::exchange(list_.command, {}), list_.in_test || is_call);
        list_.last_is_a_group = true;
        list_.command.group = first;
    }

    // `first` has what a pipe gives to the first command in it.
    void read_nested_list(ShellCommand first = {}, bool in_test = false) {
        nested([&] {
            const bool known_so_far = word_is_known_;
            // The commands go into the same commands_, so those in "$(...)" stand before the
            // command they are part of, which is added when it ends.
            List outer = std::exchange(list_, List{.command = std::move(first),
                                                   .subshells = list_.subshells,
                                                   .open_loops = list_.open_loops,
                                                   .in_test = in_test});
            list_.subshells.push_back(++subshells_);
            read_list();
            // Here-documents announced inside begin behind the next line break, which may come
            // after the bracket. The outer list then has to read them.
            std::ranges::move(list_.documents, std::back_inserter(outer.documents));
            list_ = std::move(outer);
            // Reading the words inside has overwritten the mark of the word around them.
            word_is_known_ = known_so_far;
        });
    }

    // In "((1 << 2))" and "[1 << 2]" nothing is a command but what is substituted. "((a) )" is two subshells.
    bool skip_arithmetic() {
        const bool is_round = text_.substr(at_).starts_with("((");
        if ((!is_round && peek() != '[') || expanded_ > most_expanded) return false;
        const std::string_view rest = text_.substr(at_ + is_round);
        // For "((1 << 2))" the rest begins at the second bracket and closes at 7, followed by
        // "))". Then 7 + 3 = 10 signs are skipped, the whole of it. In "((a) )" a blank comes
        // behind the first closing bracket, so it isn't arithmetic.
        const std::size_t end = closing_bracket(rest);
        // Looking ahead is charged even if it finds nothing, since each of many open brackets
        // would search the rest again.
        expanded_ += std::min(end, rest.size());
        if (end == std::string_view::npos || (is_round && rest.substr(end, 2) != "))")) return false;
        if (!is_round && rest.substr(0, end).contains("<(")) return false;
        at_ += end + (is_round ? 3 : 1);
        std::string ignored;
        // The text is thrown away. It is read just for the commands in its substitutions.
        within(rest.substr(0, end), [&] { read_double_quoted(ignored, ""); });
        return true;
    }

    void read_operator() {
        const char first = text_[at_++];
        // Two line breaks aren't taken as one sign, as a here-document begins right behind the
        // first.
        const bool twice = peek() == first && first != '\n';
        const bool is_pipe = first == '|' && !twice;
        if (twice) ++at_;
        // "|&" is still a pipe, and ";&" or ";;&" lead on to the next pattern of a `case`.
        const bool falls_through = (is_pipe || first == ';') && skip("&");
        // Has to be set before end_command, which moves the command away. The parts of a pipe and
        // what "&" sends to the background run in processes of their own.
        if ((is_pipe || (first == '&' && !twice)) && !list_.command.words.empty())
            list_.command.runs_apart = true;
        end_command();
        if (first == ';' && (twice || falls_through) && list_.open_cases > 0) list_.at_pattern = true;
        if (first == ';' || first == '\n') list_.in_test = false;
        if (first == '\n') read_here_documents();
        if (!is_pipe) return;
        // With nothing behind a pipe bash waits for another line.
        if (text_.find_first_not_of(" \t\n", at_) == std::string_view::npos) ended_too_early_ = true;
        list_.command.runs_apart = true;
        // This is about the command on the right, which begins now. A group has no single command
        // that feeds it, so only the fact is noted.
        if (list_.last && !list_.last_is_a_group)
            list_.command.fed_by = list_.last;
        else
            list_.command.fed_by_others = true;
    }

    void end_command() {
        list_.first_word.reset();
        const ShellCommand& command = list_.command;
        // A document without a command yet belongs to this one, so even "<<X" alone makes a
        // command.
        const bool has_documents = !list_.documents.empty() && !list_.documents.back().command;
        // What feeds it stays: a pipe goes on behind the end of its line.
        if (command.words.empty() && command.reads.empty() && command.writes.empty() && !has_documents)
            return list_.command.settings.clear();
        list_.last_is_a_group = !command.words.empty() && is_listed(command.words[0].text, ends_of_groups);
        list_.last = commands_.size();
        // New documents stand at the end, so the walk goes backwards and stops at the first that
        // already has its command.
        for (HereDocument& document : list_.documents | std::views::reverse) {
            if (document.command) break;
            document.command = list_.last;
        }
        // `command` refers to list_.command, so these steps must come before the exchange empties
        // it.
        forget_what_is_read(command);
        pass_settings_on();
        list_.command.subshells = list_.subshells;
        list_.command.in_loop = list_.open_loops > 0;
        commands_.push_back(std::exchange(list_.command, {}));
    }

    // export NAME=value
    void pass_settings_on() {
        constexpr std::size_t most = 20;
        auto& settings = list_.command.settings;
        if (!list_.command.words.empty() && list_.command.words[0].text == "export")
            exported_.insert(exported_.end(), settings.begin(), settings.end());
        exported_.resize(std::min(exported_.size(), most));
        // What was exported before goes in front, so the command's own settings come later and can
        // override it. The limit of 20 keeps long lines of exports from being copied to each
        // command.
        settings.insert(settings.begin(), exported_.begin(), exported_.end());
    }

    // read NAME, printf -v NAME
    void forget_what_is_read(const ShellCommand& command) {
        constexpr std::string_view reading = "read mapfile readarray printf";
        if (command.words.empty() || !is_listed(command.words[0].text, reading)) return;
        if (command.words[0].text == "printf" && !command.text().starts_with("printf -v")) return;
        // The values come only when the line runs, so the names show themselves again and are
        // unknown. Options are marked along with them, but "-r" can't be a variable's name.
        for (const ShellWord& name : std::span(command.words).subspan(1))
            variables_[name.text] = {"$" + name.text, false};
    }

    void read_redirection() {
        skip("&");
        const char direction = text_[at_++];
        if (skip("(")) { // what a process reads or writes, in place of a file
            read_nested_list();
            // What is glued to the bracket belongs to the same word and is dropped with it.
            read_raw_word();
            list_.command.words.push_back({"<(…)", false});
        } else if (direction == '<' && skip("<<")) {
            list_.command.input = read_one_word();
        } else if (direction == '<' && skip("<")) {
            announce_here_document();
        } else {
            // "<>" opens for both and counts as writing. Its ">" is then taken as if it appended,
            // which is right in so far as the file isn't emptied.
            const bool writes = direction == '>' || peek() == '>';
            const bool duplicates = skip("&"); // 2>&1
            const bool appends = !duplicates && skip(">"), empties = direction == '>' && !appends;
            // In ">|" the bar belongs to the redirection. Left alone it would be read as a pipe.
            if (!duplicates && !appends && writes) skip("|");
            const ShellWord file = read_one_word();
            // "2>&1" and ">&-" name no file, while ">&log" does.
            if (duplicates && file.text.find_first_not_of("0123456789-") == std::string::npos) return;
            if (file.text.empty()) return;
            (writes ? list_.command.writes : list_.command.reads).push_back(file);
            if (empties) list_.command.empties.push_back(file);
        }
    }

    // Nothing in the delimiter is expanded, and any quote in it keeps the text as it is.
    void announce_here_document() {
        const bool strips_tabs = skip("-");
        skip_blanks();
        const std::size_t begin = at_;
        std::string delimiter = read_one_word().text;
        // The written form is needed because read_one_word has already removed the quotes that
        // decide about expansion.
        const std::string_view written = text_.substr(begin, at_ - begin);
        const bool is_quoted = written.find_first_of("'\"\\") != std::string_view::npos;
        // With one that is hard to tell, the text counts as commands.
        if (written.empty() || written.find_first_of("$`\n") != std::string_view::npos) return;
        list_.documents.push_back({std::move(delimiter), strips_tabs, !is_quoted});
    }

    void read_here_documents() {
        // The documents follow each other in the order in which they were announced. The list is
        // emptied first, so the next line starts without them.
        for (const HereDocument& document : std::exchange(list_.documents, {})) {
            const std::size_t begin = at_;
            std::size_t end = at_;
            std::string body = read_until_delimiter(document, end);
            const std::size_t commands_before = commands_.size();
            if (document.expands) {
                const std::string written = std::exchange(body, "");
                // The body is expanded like a text in double quotes, but with no closing sign, so
                // quotes in it are plain letters.
                within(written, [&] { read_double_quoted(body, ""); });
            }
            if (!document.command) continue;
            // If a command turned up while the body was expanded, its output may be part of the
            // text, so that can't be known.
            const bool is_known = commands_.size() == commands_before;
            note_place(commands_[*document.command].input.emplace(ShellWord{std::move(body), is_known}),
                       begin, end);
        }
    }

    std::string read_until_delimiter(const HereDocument& document, std::size_t& end_of_body) {
        std::string body;
        while (!at_end()) {
            // In brackets "EOF)" ends the document as well. The bracket is left for read_list,
            // which needs it to close the list.
            if (!list_.subshells.empty() && text_.substr(at_).starts_with(document.delimiter + ")")) {
                at_ += document.delimiter.size();
                break;
            }
            std::string line;
            while (!at_end() && !skip("\n")) {
                if (document.expands && skip("\\\n")) continue;
                if (document.strips_tabs && line.empty() && skip("\t")) continue;
                // The pair is kept as it is, so that its second backslash isn't taken for one that
                // joins lines. read_double_quoted makes one of it later.
                if (document.expands && skip("\\\\"))
                    line += "\\\\";
                else
                    line += text_[at_++];
            }
            if (line == document.delimiter) break;
            // Reached only for lines of the text, so the end lies before the delimiter's line.
            // Without a delimiter the rest of the text is the body.
            body.append(line).append("\n");
            end_of_body = at_;
        }
        return body;
    }

    void skip_blanks() {
        while (skip(" ") || skip("\t") || skip("\\\n"))
            continue;
    }

    ShellWord read_one_word() {
        skip_blanks();
        const std::size_t begin = at_;
        // The parts in braces are evaluated from left to right, so word_is_known_ is read after
        // read_raw_word has set it.
        ShellWord word{written_out(read_raw_word()), word_is_known_};
        note_place(word, begin, at_);
        return word;
    }

    // Takes one written word, which may become none, one or several: braces multiply it, a value
    // without quotes falls apart, and an assignment or a keyword leaves nothing behind.
    void read_words() {
        const std::size_t begin = at_;
        const bool is_first = !list_.first_word;
        if (is_first && !list_.at_pattern) {
            list_.first_word = "";
            list_.command.in_test = list_.in_test;
        }
        if (!list_.at_pattern && takes_assignments() && read_assignment()) return;
        const std::string raw = read_raw_word();
        const std::string written = replace_all(std::string(text_.substr(begin, at_ - begin)), "\\\n", "");
        // Patterns are no words of a command. Only "esac" gets through, since it ends the `case`.
        if (list_.at_pattern && written != "esac") return;
        if (is_first) list_.first_word = written;
        const std::size_t words_before = list_.command.words.size();
        if (!names_a_descriptor(written)) add_alternatives(raw);
        // A place is noted just when the written word gave exactly one word, as otherwise no
        // single one covers it.
        if (list_.command.words.size() == words_before + 1)
            note_place(list_.command.words.back(), begin, at_);
        follow_grammar(written, is_first);
    }

    // 2>, {name}>
    bool names_a_descriptor(std::string_view written) const {
        // For "{fd}" the name is 2 long, and with its two brackets that makes the 4 letters of the
        // word.
        const bool is_name = written.starts_with('{') && written.ends_with('}') &&
                             name_length(written.substr(1)) + 2 == written.size();
        // The arrow must follow at once: in "echo 2 >f" the 2 is an argument, in "echo 2>f" it is
        // not.
        return (peek() == '<' || peek() == '>') &&
               (is_name || written.find_first_not_of("0123456789") == std::string_view::npos);
    }

    // "a{b,c}" is "ab" and "ac".
    void add_alternatives(const std::string& text) {
        // The first closing brace and the last opening one before it form an innermost pair. The
        // rest is left to the next call, so nested braces are resolved from the inside.
        const std::size_t close = text.find(close_brace);
        const std::size_t open = close == std::string::npos ? close : text.rfind(open_brace, close);
        if (open == std::string::npos) return add_words(text);
        expanded_ += text.size();
        if (expanded_ > most_expanded || std::ranges::count(text, open_brace) > most_braces)
            return list_.command.words.push_back({written_out(text), false});
        const std::string before = text.substr(0, open), after = text.substr(close + 1);
        const std::string inside = text.substr(open + 1, close - open - 1);
        // Braces without a comma mean themselves. They are put back as plain signs, so the next
        // call doesn't find them again.
        if (!inside.contains(comma)) return add_alternatives(before + "{" + inside + "}" + after);
        for (const std::string_view alternative : split(inside, std::string_view(&comma, 1))) {
            // Asked in each round, because the call below can use up the budget.
            if (expanded_ > most_expanded) return list_.command.words.push_back({"{…}", false});
            expanded_ += text.size();
            if (const std::string word = before + std::string(alternative) + after; !word.empty())
                add_alternatives(word);
        }
    }

    void add_words(std::string_view text) {
        for (const std::string_view word : split(text, std::string_view(&word_break, 1)))
            if (!word.empty() || !text.contains(word_break))
                list_.command.words.push_back({written_out(std::string(word)), word_is_known_});
    }

    // Words that belong to no command. They count only as they are written here, without quotes.
    void follow_grammar(std::string_view written, bool is_first) {
        constexpr std::string_view before_a_command = "if then elif else while until do { !";
        const auto& words = list_.command.words;
        // Compares the first word as it was written, so `"case" x in` with quotes doesn't count.
        const auto is_word = [&](std::size_t count, std::string_view of) {
            return words.size() == count && list_.first_word == of;
        };
        if (is_first && written == "[[") list_.in_test = true;
        if (is_first && written == "coproc") add_unknown_command(); // its name may be its command
        if (written == "]]") list_.in_test = false;
        if (is_first && written == "esac" && list_.open_cases > 0) {
            --list_.open_cases;
            list_.at_pattern = false;
        }
        const bool begins_case = written == "in" && is_word(3, "case");
        if (begins_case) {
            ++list_.open_cases;
            list_.at_pattern = true;
        }
        // Has to come before the words are cleared, as it reads the loop's name from them.
        remember_loop_variable();
        if (is_first) follow_group(written);
        // "time -p" keeps its word until "-p" has been read, so that the option is dropped too and
        // the command begins behind it.
        const bool is_timed = written == "time" && !text_.substr(at_).starts_with(" -");
        if (begins_case || (is_first && (is_timed || is_listed(written, before_a_command))) ||
            is_word(2, "function") || (written == "-p" && is_word(2, "time")) ||
            (written == "do" && (is_word(3, "for") || is_word(3, "select")))) {
            // The next word counts as the first of a command again: "if rm x" is read as "rm x".
            list_.command.words.clear();
            list_.first_word.reset();
        }
    }

    void follow_group(std::string_view written) {
        constexpr std::string_view loops = "for while until select", others = "{ if case";
        const bool begins_loop = is_listed(written, loops);
        // Done for the outermost loop alone. Its rounds reach to the last "done" and so include
        // the loops within.
        if (begins_loop && list_.open_loops++ == 0) forget_what_changes_in_loop();
        if (written == "done" && list_.open_loops > 0) --list_.open_loops;
        if (begins_loop || is_listed(written, others)) list_.groups.push_back(commands_.size());
        if (!is_listed(written, ends_of_groups) || list_.groups.empty()) return;
        // A redirection behind "done" or "}" is meant for the whole group, and this index tells
        // where that began.
        list_.command.group = list_.groups.back();
        list_.groups.pop_back();
    }

    // A counter has its first value only once. What is set anew in each round is known again from there on.
    void forget_what_changes_in_loop() {
        // Without a "done" the rest of the text counts as the rounds.
        const std::string_view rest = text_.substr(at_), rounds = rest.substr(0, rest.rfind("done"));
        for (auto& [name, value] : variables_) {
            expanded_ += rounds.size();
            if (expanded_ > most_expanded) return;
            // i=..., i+=..., i++, ++i, also with blanks, as arithmetic has them
            const RegularExpression set("\\((\\+\\+|--)" + name + "\\b|(?<![\\w$-])" + name +
                                        "\\s*(\\+\\+|--|[-+*/%]?=(?![=~]))");
            if (set.found_in(rounds)) value = {"$" + name, false};
        }
    }

    // True when the word has been used up. On false the place is where it was, and the caller
    // reads an ordinary word.
    bool read_assignment() {
        const std::size_t begin = at_;
        const std::string name(text_.substr(at_, name_length(text_.substr(at_))));
        if (name.empty()) return false;
        at_ += name.size();
        // The index is skipped, so "a[1]=x" sets the value of "a" as a whole.
        const bool has_index = peek() == '[' && list_.command.words.empty() && skip_arithmetic();
        const bool adds = skip("+=");
        if (!adds && !skip("=")) {
            const std::string written(text_.substr(begin, at_ - begin));
            if (has_index)
                add_words(written + read_raw_word()); // a name with a wildcard
            else
                at_ = begin;
            return has_index;
        }
        ShellWord value = skip("(") ? read_array() : ShellWord{written_out(read_raw_word()), word_is_known_};
        ShellWord& variable = variables_[name];
        expanded_ += variable.text.size();
        if (adds && expanded_ <= most_expanded) value.text.insert(0, variable.text);
        // Cut to 100 bytes, as each setting may be copied to many commands. The variable itself
        // keeps the full value.
        list_.command.settings.push_back(name + "=" + std::string(first_bytes(value.text, 100)));
        // After "+=" the value is known only if both the old and the new part are.
        variable = {std::move(value.text), value.known && (!adds || variable.known)};
        return true;
    }

    // The elements are joined with blanks, so "(x y)" becomes "x y", which falls apart again where
    // it is used without quotes.
    ShellWord read_array() {
        ShellWord all;
        while (!reaches(")")) {
            if (peek() == '#') {
                skip_rest_of_line();
            } else if (skip("<(") || skip(">(")) {
                // Its commands are noted, but it adds no element.
                read_nested_list();
            } else if (blanks.contains(peek()) || peek() == '\n') {
                ++at_;
            } else if (ends_of_a_word.contains(peek())) {
                skip_rest_of_line(); // as bash does after this mistake
                return all;
            } else {
                all.text += (all.text.empty() ? "" : " ") + written_out(read_raw_word());
                all.known = all.known && word_is_known_;
            }
        }
        // Takes what is glued to the closing bracket, which would otherwise begin a word of its
        // own.
        read_raw_word();
        return all;
    }

    bool takes_assignments() const {
        constexpr std::string_view declarations = "export declare local readonly typeset";
        const auto& words = list_.command.words;
        // Behind other commands "a=b" is an argument, as in "echo a=b".
        return words.empty() || is_listed(words[0].text, declarations);
    }

    // for NAME in ...
    void remember_loop_variable() {
        const auto& words = list_.command.words;
        if (words.size() < 4 || words[0].text != "for" || words[2].text != "in") return;
        // In "for f in a" there are four words, and f is "a". This is called after each word, so a
        // fifth makes f unknown again.
        const bool is_the_only = words.size() == 4 && words[3].known;
        variables_[words[1].text] = is_the_only ? words[3] : ShellWord{"$" + words[1].text, false};
    }

    // A word with its marks.
    std::string read_raw_word() {
        // Belongs to the word read last, so callers must take it before they read another.
        word_is_known_ = true;
        std::string word;
        while (!at_end() && !ends_of_a_word.contains(peek()))
            read_part_of_word(word, false);
        return word;
    }

    // Braces and commas become marks here. Letters from quotes or behind a backslash are added
    // elsewhere as they are, so '{a,b}' stays one word.
    void read_part_of_word(std::string& word, bool quoted) {
        const char next = text_[at_++];
        if (next == '\'')
            word += read_until_quote();
        else if (next == '"')
            read_double_quoted(word, "\"");
        else if (next == '\\')
            read_escaped(word);
        else if (next == '$')
            read_expansion(word, quoted);
        else if (next == '`')
            read_backquoted(word);
        else if (next == '{')
            word += open_brace;
        else if (next == ',')
            word += comma;
        else if (next == '}')
            word += close_brace;
        else if (static_cast<unsigned char>(next) > word_break)
            word += next;
    }

    std::string read_until_quote() {
        std::string inside;
        // A backslash means nothing in here, so only the next quote ends the text.
        while (!reaches("'"))
            inside += text_[at_++];
        return inside;
    }

    void read_escaped(std::string& word) {
        // A backslash before a line break vanishes with it. As the last letter of the text it
        // shows that the line goes on.
        if (!reaches("\n")) word += text_[at_++];
    }

    void read_double_quoted(std::string& word, std::string_view closing) {
        while (!reaches(closing)) {
            const char next = text_[at_++];
            // In double quotes a backslash works only before these; elsewhere it stays as a
            // letter. With an empty `closing` the whole text is read, as here-documents and
            // arithmetic need it.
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
        // Within double quotes "$'" has no such meaning, so the dollar sign is read as a plain one
        // there.
        if (!quoted && skip("'")) return read_c_string(word);
        if (!quoted && skip("\"")) return read_double_quoted(word, "\"");
        std::optional<ShellWord> value;
        if (skip_arithmetic()) {
            value = std::nullopt;
        } else if (skip("(")) {
            const std::size_t first = commands_.size();
            read_nested_list();
            // Tells the output if the bracket held no more than one simple command, such as an
            // echo. Then "$(echo rm)" is read as "rm".
            value = printed_by_all_since(first);
        } else if (skip("{")) {
            // When it is nested too deep nothing is read, and the value stays empty, which means
            // unknown.
            nested([&] { value = read_parameter(quoted); });
        } else if (const std::size_t name = name_length(text_.substr(at_)); name > 0) {
            at_ += name;
            value = variable(std::string(text_.substr(at_ - name, name)));
        } else if (!at_end() && std::string_view("0123456789?@*#$!-").contains(peek())) {
            ++at_;
        } else {
            value = {"$"};
        }
        // One unknown part makes the whole word unknown, and later parts can't undo that.
        word_is_known_ = word_is_known_ && value && value->known;
        if (value)
            add_value(word, value->text, quoted);
        else
            word += text_.substr(begin, at_ - begin);
    }

    // "${NAME}" and "${NAME:-default}". All other forms only show themselves later.
    std::optional<ShellWord> read_parameter(bool quoted) {
        const std::string name(text_.substr(at_, name_length(text_.substr(at_))));
        at_ += name.size();
        const auto value = name.empty() ? std::nullopt : variable(name);
        if (skip("}")) return value;
        const bool has_default = !name.empty() && (skip(":-") || skip("-"));
        std::string rest;
        // The rest is read even where it won't be used, because the substitutions in it are
        // commands too.
        while (!reaches("}"))
            if (!quoted && (skip("<(") || skip(">(")))
                read_nested_list();
            else if (skip("$'"))
                read_c_string(rest);
            else
                read_part_of_word(rest, quoted);
        if (!has_default) return std::nullopt;
        // If a part of the default couldn't be told, reading it has already made the word unknown,
        // so that needn't be repeated here.
        return value && !value->text.empty() ? value : ShellWord{written_out(rest)};
    }

    std::optional<ShellWord> variable(const std::string& name) const {
        // What the line itself has set comes before the environment. It may be an entry that is
        // marked as unknown.
        if (const auto set = variables_.find(name); set != variables_.end()) return set->second;
        const auto value = environment_value(name);
        return value ? std::optional(ShellWord{*value}) : std::nullopt;
    }

    // Without quotes a value falls into words.
    void add_value(std::string& word, std::string_view value, bool quoted) {
        // Charged at each use, because "a=$a$a" doubles its value with every repetition.
        expanded_ += value.size();
        if (expanded_ > most_expanded) {
            word += "$…";
            word_is_known_ = false;
            return;
        }
        std::string text(value);
        // With x="-r -f" the line "rm $x" has three words, and with quotes around $x it has two.
        // Braces in a value stay plain letters, as a shell expands braces before variables.
        if (!quoted)
            for (char& letter : text)
                if (letter == ' ' || letter == '\t' || letter == '\n') letter = word_break;
        word += text;
    }

    void read_backquoted(std::string& word) {
        const std::size_t begin = at_;
        std::string inside;
        while (!reaches("`")) {
            // One backslash is removed before these signs, so an escaped backquote begins an inner
            // substitution when the text is read again.
            if (peek() == '\\' && std::string_view("$`\\").contains(peek(1))) ++at_;
            inside += text_[at_++];
        }
        const std::size_t first = commands_.size();
        within(inside, [&] {
            // A stray ")" ends a nested list early. The loop reads on, so no command behind it is
            // missed.
            while (!at_end())
                read_nested_list();
        });
        if (const auto printed = printed_by_all_since(first)) return add_value(word, printed->text, false);
        // Unlike in read_expansion the text begins behind the first backquote, so that sign is put
        // back.
        word += "`" + std::string(text_.substr(begin, at_ - begin));
        word_is_known_ = false;
    }

    // $'\x72m'
    void read_c_string(std::string& word) {
        while (!reaches("'")) {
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

    // Stops at the first sign that is no digit, and gives 0 if there is none. In "\x72m" it takes
    // 7 and then 7 * 16 + 2 = 114, which is "r"; the "m" is left. Eight digits of four bits just
    // fit the type.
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
    std::optional<ShellWord> printed_by_all_since(std::size_t first) const {
        // With several commands, or none, the output isn't worked out.
        const auto printed = commands_.size() == first + 1 ? printed_text(commands_[first]) : std::nullopt;
        return printed ? std::optional(ShellWord{*printed}) : std::nullopt;
    }

    // Both begin at the same byte unless within() has put another text in place, which is how
    // note_place tells them apart.
    std::string_view line_, text_; // the whole, and what is being read
    std::size_t at_ = 0;
    int depth_ = 0;
    std::size_t expanded_ = 0; // bytes that were made up or looked at more than once
    std::size_t subshells_ = 0;
    List list_;
    // The first is about the word being read, the second about the whole line.
    bool word_is_known_ = true, ended_too_early_ = false;
    std::map<std::string, ShellWord, std::less<>> variables_;
    std::vector<std::string> exported_;
    std::vector<ShellCommand> commands_;
};

// With other escapes than these, anything can be spelled.
std::optional<std::string> with_escapes_read(std::string text) {
    text = replace_all(replace_all(std::move(text), "\\n", "\n"), "\\t", "\t");
    // A backslash that is still there belongs to an escape that isn't read here, so the output
    // counts as unknown.
    return text.contains('\\') ? std::nullopt : std::optional(std::move(text));
}

std::optional<std::string> printed_by_echo(std::span<const ShellWord> words) {
    constexpr std::string_view options = "-n -e -E -ne -en";
    // "-n" needs no care, as no line break is added in the first place. Several options in a row
    // are all dropped.
    while (!words.empty() && is_listed(words[0].text, options))
        words = words.subspan(1);
    return with_escapes_read(ShellCommand{.words = {words.begin(), words.end()}}.text());
}

// The format is used again as long as there are values for it.
std::optional<std::string> printed_by_printf(std::span<const ShellWord> words) {
    const auto format = words.empty() ? std::nullopt : with_escapes_read(words[0].text);
    // Only "%s" is understood. Another "%", or a format that begins with "-", makes the output
    // unknown.
    if (!format || format->starts_with('-') || replace_all(*format, "%s", "").contains('%'))
        return std::nullopt;
    const auto pieces = split(*format, "%s");
    std::string printed;
    std::size_t next = 1;
    // The format is printed at least once, even without values. For "%s," with a and b the first
    // round gives "a," and the second "b,". Without a "%s" no value would be used up, so the loop
    // must not go on then.
    do {
        if (printed.size() > most_expanded) return std::nullopt;
        printed += pieces.front();
        for (const std::string_view piece : std::span(pieces).subspan(1))
            printed.append(next < words.size() ? words[next++].text : "").append(piece);
    } while (pieces.size() > 1 && next < words.size());
    // A substitution drops the line breaks at its end.
    return std::string(trim_end(printed));
}

} // namespace

// Words are separated by a blank, and one that ends in "…" fits whatever begins with the rest of
// it: "-exec…" fits "-exec" and "-execdir". Empty words fit nothing, so two blanks in a row don't
// matter.
bool is_listed(std::string_view name, std::string_view words) {
    constexpr std::string_view anything = "…";
    while (!words.empty()) {
        std::string_view word = words.substr(0, words.find(' '));
        words.remove_prefix(std::min(word.size() + 1, words.size()));
        if (!word.empty() && word == name) return true;
        if (!word.ends_with(anything)) continue;
        word.remove_suffix(anything.size());
        if (name.starts_with(word)) return true;
    }
    return false;
}

bool contains_any(std::string_view text, std::string_view words) {
    // Looks for parts of the text, not for whole words: "rm" is found in "format" too.
    return std::ranges::any_of(split_words(words),
                               [&](std::string_view word) { return text.contains(word); });
}

// Quotes are gone by now, so an argument with a blank in it can't be told from two.
std::string ShellCommand::text() const {
    std::string line;
    for (const ShellWord& word : words)
        line += (line.empty() ? "" : " ") + word.text;
    return line;
}

ShellLine read_shell_line(std::string_view line) {
    Reader reader(line);
    // Must come before ended_too_early() is asked, as that is found out while reading.
    auto commands = reader.read();
    return {std::move(commands), reader.ended_too_early()};
}

std::string as_one_word(const std::string& text) {
    const bool is_plain = !text.empty() && std::ranges::all_of(text, [](unsigned char sign) {
        return std::isalnum(sign) || std::string_view("-_./,:@%+").contains(sign);
    });
    // A quote can't stand within single quotes, so it is closed, written with a backslash and
    // opened again: "it's" becomes 'it'\''s'. An empty text becomes '' and so stays a word.
    return is_plain ? text : "'" + replace_all(text, "'", "'\\''") + "'";
}

std::optional<std::string> printed_text(const ShellCommand& command) {
    const auto& words = command.words;
    // One unknown word is enough to leave the output open, so the cases below can rely on the
    // texts.
    if (words.empty() || !std::ranges::all_of(words, &ShellWord::known)) return std::nullopt;
    if (words.size() == 1 && words[0].text == "pwd") return ".";
    // Without arguments `cat` hands on its input, so a here-document whose text is known gives the
    // output.
    if (words.size() == 1 && words[0].text == "cat" && command.input && command.input->known)
        return std::string(trim_end(command.input->text));
    // The real name is made up when it runs, so a fixed one stands for it.
    if (words.size() == 2 && words[0].text == "mktemp" && words[1].text == "-d")
        return std::string(new_folder);
    // Where a program lies is as good as its name.
    if (words.size() == 2 && words[0].text == "which") return words[1].text;
    if (words.size() == 3 && words[0].text == "command" && words[1].text == "-v") return words[2].text;
    if (words[0].text == "printf") return printed_by_printf(std::span(words).subspan(1));
    return words[0].text == "echo" ? printed_by_echo(std::span(words).subspan(1)) : std::nullopt;
}

} // namespace zizo
