/*
 * Starts the program in a home folder that belongs to the test and drives its pages through the
 * web engine's remote debugging port. RunningProgram sets up the environment, starts the process
 * and waits for the main page; page() finds a page in the engine's list, connects to it and keeps
 * the connection. DrivenPage sends one command at a time through ask(), and run() builds on that,
 * as do the waits, texts and clicks on run(). Failures come as std::runtime_error, which ends the
 * test. References from page() hold until quit(), kill() or let_go_of_pages() clears the
 * connections.
 */
#include "end-to-end/running_program.h"

#include "base/encoding.h"
#include "base/files.h"
#include "net/http_client.h"

#include <fmt/format.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <fstream>
#include <unistd.h>

namespace zizo {

// The port in the zeroed address is 0, which lets the system choose one, and getsockname() tells
// which. The probe is closed so that the caller can use the port; nothing reserves it in between.
std::uint16_t free_port() {
    const int probe = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(probe, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(probe, reinterpret_cast<sockaddr*>(&address), &size);
    close(probe);
    return ntohs(address.sin_port);
}

namespace {

// Each test program has one of this machine's addresses for itself: with a free port alone, two that start
// their programs at the same time would now and then drive the same one.
std::string address_for_debugging() {
    const auto process = std::uint32_t(getpid());
    return fmt::format("127.{}.{}.{}:{}", (process >> 16) + 1, process >> 8 & 255, process & 255,
                       free_port());
}

// A JSON string is a valid JavaScript string as well, so a selector with quotes or backslashes can
// be put into a script unharmed.
std::string quoted(std::string_view text) { return write_json(Json(text)); }

// The web engine names a page by its address.
std::string_view page_file(std::string_view window) { return window == "main" ? "index" : window; }

} // namespace

// Sends one command and reads on until the answer with its number comes. Events carry no id and
// count as 0, which never matches because the numbers start at 1. The 60 seconds are for each
// message, not for the whole wait. An answer without a result, such as a protocol error, gives an
// empty object.
Json DrivenPage::ask(std::string_view method, const Json& parameters) {
    const int id = ++last_id_;
    const auto sent = connection_.send(write_json({{"id", id}, {"method", method}, {"params", parameters}}));
    if (!sent) throw std::runtime_error("The page is gone: " + sent.error().sentence);
    for (;;) {
        const auto message = connection_.receive(60s);
        if (!message || !*message) throw std::runtime_error(fmt::format("No answer to {}", method));
        const auto answer = parse_json((*message)->data);
        if (answer && answer->value("id", 0) == id) return answer->value("result", Json::object());
    }
}

// The script has to be an expression, not a row of statements, since it is put in brackets:
// document.hidden becomes (async () => (document.hidden))(). The async function makes a value and
// a promise look alike, and a throw becomes a rejection that is reported in exceptionDetails.
Json DrivenPage::run(std::string_view script) {
    const Json answer = ask("Runtime.evaluate", {{"expression", fmt::format("(async () => ({}))()", script)},
                                                 {"awaitPromise", true},
                                                 {"returnByValue", true}});
    if (answer.contains("exceptionDetails")) {
        const Json& details = answer["exceptionDetails"];
        const Json thrown = details.value("exception", Json::object());
        throw std::runtime_error(
            fmt::format("{}\nthrows: {}", script,
                        thrown.contains("description") ? thrown["description"].dump() : thrown.dump()));
    }
    // A script that gives undefined has no value in the answer and comes back as null.
    return answer.value("result", Json::object()).value("value", Json());
}

// False, 0, null, undefined and the empty string mean "not yet"; an empty list or object counts as
// true, as in JavaScript. When time runs out, the message carries up to 2000 characters of what
// the page shows.
void DrivenPage::wait_until(std::string_view script) {
    if (!eventually([&] {
            const Json value = run(script);
            return !value.is_null() && value != false && value != 0 && value != "";
        })) {
        picture("timed-out");
        throw std::runtime_error(fmt::format("Never came true: {}\nThe page shows: {}", script,
                                             run("document.body.innerText.slice(0, 2000)").dump()));
    }
}

std::string DrivenPage::text(std::string_view selector) {
    wait_until(fmt::format("!!document.querySelector({})", quoted(selector)));
    return run(fmt::format("document.querySelector({}).innerText", quoted(selector))).get<std::string>();
}

// Takes the first match, scrolls it into view and only then measures it, because the mouse events
// need coordinates within the visible part. A box at x = 10 that is 40 wide is clicked at 30. The
// doubled braces are fmt's way to write single ones.
void DrivenPage::click(std::string_view selector) {
    wait_until(fmt::format("!!document.querySelector({})", quoted(selector)));
    const Json middle = run(fmt::format("(element => {{ element.scrollIntoView({{ block: 'nearest' }});"
                                        " const box = element.getBoundingClientRect();"
                                        " return [box.x + box.width / 2, box.y + box.height / 2]; }})"
                                        "(document.querySelector({}))",
                                        quoted(selector)));
    for (const char* type : {"mouseMoved", "mousePressed", "mouseReleased"})
        ask("Input.dispatchMouseEvent",
            {{"type", type}, {"x", middle[0]}, {"y", middle[1]}, {"button", "left"}, {"clickCount", 1}});
}

// The text goes in as a whole, without key events; for handlers that wait for a key there is
// press().
void DrivenPage::type(std::string_view text) { ask("Input.insertText", {{"text", text}}); }

// Knows only the keys in this table; codes.at() throws for another one.
void DrivenPage::press(std::string_view key) {
    static const std::map<std::string_view, int> codes = {
        {"Enter", 13}, {"Escape", 27}, {"Tab", 9}, {"ArrowUp", 38}, {"ArrowDown", 40}};
    Json event = {{"type", "keyDown"}, {"key", key}, {"code", key}, {"windowsVirtualKeyCode", codes.at(key)}};
    // Without a text the engine would send no character for the key, and Enter would neither break
    // a line nor submit.
    if (key == "Enter") event["text"] = "\r";
    ask("Input.dispatchKeyEvent", event);
    event["type"] = "keyUp";
    ask("Input.dispatchKeyEvent", event);
}

void DrivenPage::collect_garbage() { ask("HeapProfiler.collectGarbage", Json::object()); }

void DrivenPage::picture(std::string_view name) {
    const char* folder = getenv("ZIZO_PICTURES");
    if (!folder) return;
    const Json answer = ask("Page.captureScreenshot", Json::object());
    const auto png = base64_decode(answer.value("data", ""));
    std::ofstream(fmt::format("{}/{}.png", folder, name), std::ios::binary) << png.value_or("");
}

RunningProgram::RunningProgram() : RunningProgram(Options{}) {}

RunningProgram::RunningProgram(const Options& options) : home_(options.home) {
    // A home that was passed in is only pointed to, so it has to outlive this object.
    if (!home_) home_ = &own_home_.emplace();
    debugging_address_ = address_for_debugging();
    const auto runtime_folder = home() / "run";
    std::filesystem::create_directories(runtime_folder);
    // The XDG rules want the runtime folder open to its owner alone.
    std::filesystem::permissions(runtime_folder, std::filesystem::perms::owner_all);
    spec_.arguments = {options.program.empty() ? ZIZO_PROGRAM : options.program};
    spec_.environment = options.environment;
    // insert() leaves entries alone that are already there, so what a test puts into
    // options.environment wins over these values.
    spec_.environment.insert({{"HOME", home()},
                              {"XDG_CONFIG_HOME", home() / ".config"},
                              {"XDG_CACHE_HOME", home() / ".cache"},
                              {"XDG_DATA_HOME", home() / ".local/share"},
                              {"XDG_RUNTIME_DIR", runtime_folder},
                              // Whatever address the program is built for, the test's backend answers.
                              {"http_proxy", fmt::format("http://127.0.0.1:{}", options.backend_port)},
                              {"no_proxy", ""},
                              {"ZIZO_BRIDGE_PORT", "0"},
                              {"ZIZO_AGENT_API_PORT", "0"},
                              {"QTWEBENGINE_REMOTE_DEBUGGING", debugging_address_}});
    const ChildProcess::Streams streams{ChildProcess::Stream::nothing, ChildProcess::Stream::nothing,
                                        ChildProcess::Stream::file, home() / "program.log"};
    auto started = ChildProcess::start(spec_, streams);
    if (!started) throw std::runtime_error(started.error().sentence);
    process_.emplace(std::move(*started));
    try {
        // Other code may count on window.shell after this. A failure here is told together with
        // the program's log, which usually holds the cause.
        page("main").wait_until("!!window.shell && document.readyState === 'complete'");
    } catch (const std::runtime_error& failure) {
        throw std::runtime_error(fmt::format("{}\nThe program says: {}", failure.what(), log()));
    }
}

// Connects on the first call for a window and returns the same page afterwards. "main" is looked
// up as /index.html, "overlay" as /overlay.html. It keeps asking, because at first neither the
// debugging port nor the page need be there.
DrivenPage& RunningProgram::page(std::string_view window) {
    if (const auto known = pages_.find(window); known != pages_.end()) return *known->second;
    HttpClient http;
    const HttpRequest list{.url = fmt::format("http://{}/json/list", debugging_address_)};
    // Begins as a failure so that there is a sentence to report when no such page was ever listed.
    Result<WebSocket> connection = fail("there is none");
    const bool connected = eventually([&] {
        const auto answer = http.send(list);
        const auto targets = answer ? parse_json(answer->body) : fail("not up yet");
        if (!targets) return false;
        for (const Json& target : *targets)
            if (target.value("url", "").find(fmt::format("/{}.html", page_file(window))) != std::string::npos)
                // A page that is just being loaded may leave the first one without an answer.
                connection =
                    WebSocket::connect(target.value("webSocketDebuggerUrl", ""), {.connect_limit = 5s});
        return connection.has_value();
    });
    if (!connected)
        throw std::runtime_error(fmt::format("No page of {}: {}", window, connection.error().sentence));
    return *pages_.emplace(window, std::make_unique<DrivenPage>(std::move(*connection))).first->second;
}

// Looks for the bytes in the files of the storage themselves, without asking the program. If the
// folder is not there yet, the loop has nothing to visit and the answer is false.
bool RunningProgram::has_stored(std::string_view text) const {
    std::error_code none;
    for (const auto& file :
         std::filesystem::directory_iterator(settings_folder() / "pages/storage/Local Storage/leveldb", none))
        if (read_file(file.path()).value_or("").contains(text)) return true;
    return false;
}

std::string RunningProgram::log() const { return read_file(home() / "program.log").value_or(""); }

int RunningProgram::quit() {
    auto& main = page("main");
    try {
        // void drops the promise, so run() does not wait for the reply of a program that is about
        // to end.
        main.run("void shell.invoke('quit_app')");
    } catch (const std::runtime_error&) {
        // It may be gone before it can answer. Whether it has ended well its exit code tells.
    }
    const auto code = process_->wait(20s, {});
    pages_.clear();
    // -1 stands for a program that gave no exit code within the 20 seconds.
    return code.value_or(-1);
}

void RunningProgram::kill() {
    ::kill(process_->id(), SIGKILL);
    // Waits until the process is really gone, so that another run can start in the same home.
    process_->wait(20s, {});
    pages_.clear();
}

} // namespace zizo
