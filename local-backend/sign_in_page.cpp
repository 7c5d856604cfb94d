/*
 * Serves the page on which a user picks or types a name, and sends the browser back to the waiting
 * program with a token. GET fills the embedded page with the known accounts; POST finds or creates
 * the account and issues the token. Both check redirect_uri first, and the form's action carries
 * it and state from the one request to the other, so nothing is remembered in between.
 */
#include "base/embedded_file.h"
#include "base/encoding.h"
#include "base/text.h"
#include "local-backend/accounts.h"
#include "local-backend/endpoints.h"
#include "net/url.h"

#include <fmt/format.h>

#include <pwd.h>
#include <unistd.h>

EMBED_FILE(sign_in_page, "local-backend/sign_in_page.html")

// An OAuth 2.0 authorization endpoint as the program knows it from other sign-in services: it opens
// /sign-in?redirect_uri=…&state=… and gets the browser back with an access token. Who can use this server is
// the user of this computer: a name is enough.
namespace zizo {

namespace {

// In milliseconds: 5 * 60 * 1000.
constexpr std::int64_t five_minutes = 300'000;

// Only to a program on this machine, where its sign-in waits: another address would get the token.
Result<std::string> place_to_return_to(const Call& call) {
    const std::string address = call.request.query("redirect_uri").value_or("");
    const auto url = parse_url(address);
    // The last comparison puts the address together again from its parsed parts, so whatever they
    // leave out is refused, such as a user name before the host. Port 5000 with the path
    // /callback/ passes; localhost in place of the number does not, nor does a query after the
    // path.
    if (!url || url->origin() != fmt::format("http://127.0.0.1:{}", url->port) ||
        url->target != "/callback/" || address != url->origin() + url->target)
        return refuse(400, "This page signs in to Zuze Vuvurar. Please start from there.");
    return address;
}

// For text between tags and in attributes within double quotes; a single quote stays as it is.
// Each character of the input is looked at once, so the & of an added entity is not escaped again.
std::string escaped(std::string_view text) {
    std::string result;
    for (const char character : text) {
        switch (character) {
        case '&':
            result += "&amp;";
            break;
        case '<':
            result += "&lt;";
            break;
        case '>':
            result += "&gt;";
            break;
        case '"':
            result += "&quot;";
            break;
        default:
            result += character;
        }
    }
    return result;
}

// As the user's computer knows him.
std::string users_name() {
    const passwd* user = getpwuid(getuid());
    if (!user) return "";
    // The full name is what stands before the first comma: "Jo Doe,Room 4,," gives "Jo Doe". If
    // that is blank, the login name serves.
    const std::string full_name(split(to_valid_utf8(user->pw_gecos ? user->pw_gecos : ""), ",")[0]);
    return is_blank(full_name) ? to_valid_utf8(user->pw_name) : full_name;
}

// The action comes ready for HTML and must not be escaped again. A button sends its value as name,
// so a click reaches sign_in just as typed text does.
std::string account_list(const Json& accounts, const std::string& action) {
    if (accounts.empty()) return "";
    std::string list = fmt::format("<form method=\"post\" action=\"{}\"><ul>\n", action);
    for (const Json& account : accounts) {
        const auto& name = account["name"].get_ref<const std::string&>();
        // The initial is cut off before it is escaped: the first character of an escaped "<" would
        // be a lone "&".
        list +=
            fmt::format("<li><button name=\"name\" value=\"{0}\"><i>{1}</i><span>{0}</span></button></li>\n",
                        escaped(name), escaped(upper_case(first_characters(name, 1))));
    }
    return list + "</ul></form>";
}

Result<ServedResponse> show_sign_in(const Call& call) {
    const std::string place = TRY(place_to_return_to(call));
    const std::string state = percent_encode(call.request.query("state").value_or(""));
    // Percent-encoding keeps an & within state from beginning another parameter.
    const std::string action =
        fmt::format("/sign-in?redirect_uri={}&amp;state={}", percent_encode(place), state);
    const Json accounts = TRY(call.database().run("SELECT name FROM account ORDER BY name COLLATE NOCASE"));

    const std::pair<std::string_view, std::string> texts[] = {
        {"{action}", action},
        {"{cancel}", escaped(fmt::format("{}#error=access_denied&state={}", place, state))},
        {"{label}", accounts.empty() ? "Your name" : "Somebody else"},
        // Whoever types his name and Return is nobody else.
        {"{field}", accounts.empty() ? "autofocus" : "autofocus required"},
        // Last, because names stay as they are.
        {"{name}", accounts.empty() ? escaped(users_name()) : ""},
        {"{accounts}", account_list(accounts, action)},
    };
    ServedResponse page;
    page.body = sign_in_page();
    // Marks are replaced in the order of the list, so a later mark would also be found in a text
    // put in earlier.
    for (const auto& [mark, text] : texts)
        page.body = replace_all(std::move(page.body), mark, text);
    page.content_type = "text/html; charset=utf-8";
    page.headers = {{"Cache-Control", "no-store"},
                    {"Referrer-Policy", "same-origin"},
                    {"Content-Security-Policy",
                     "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; "
                     "frame-ancestors 'none'; form-action 'self' http://127.0.0.1:*"}};
    return page;
}

// Looking and inserting belong together, which is why sign_in calls this within as_a_whole:
// between the two, another sign-in could add the same new name.
Result<Json> account_of(Database& database, const std::string& name) {
    const Json known = TRY(database.run("SELECT id FROM account WHERE name = ?", {name}));
    if (!known.empty()) return known[0];
    return TRY(
        database.run("INSERT INTO account (id, name) VALUES (?, ?) RETURNING id", {random_uuid(), name}))[0];
}

Result<ServedResponse> sign_in(const Call& call) {
    const std::string place = TRY(place_to_return_to(call));
    const std::string typed(trim(form_value(call.request.body, "name").value_or("")));
    const std::string name = typed.empty() ? users_name() : typed; // as the empty field has proposed
    // The name can still be empty here, when the system has no entry for this user. The limit
    // counts characters, not bytes.
    if (name.empty() || count_characters(name) > 80) return refuse(400, "Please go back and type a name.");

    const Json account = TRY(call.database().as_a_whole([&] { return account_of(call.database(), name); }));
    const std::string token = TRY(issue_token(call.database(), account["id"], "sign-in", five_minutes));
    ServedResponse back;
    // 303 makes the browser go on with a GET. The token stands behind the #, a part that browsers
    // do not send to a server, so the page at /callback/ has to read it there.
    back.status = 303;
    back.headers = {{"Cache-Control", "no-store"},
                    {"Location", fmt::format("{}#access_token={}&state={}", place, token,
                                             percent_encode(call.request.query("state").value_or("")))}};
    return back;
}

} // namespace

std::vector<Endpoint> sign_in_endpoints() {
    return {{"GET", "/sign-in", For::everybody, show_sign_in}, {"POST", "/sign-in", For::everybody, sign_in}};
}

} // namespace zizo
