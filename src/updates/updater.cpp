/*
 * Looks for a newer release in a manifest and, on request, downloads, verifies and installs it.
 * check() compares versions and keeps the address and signature of the archive in `offered_`;
 * download_and_install() takes them from there, so it needs a successful check() before it.
 * `offered_` is what the two share, and `lock_` guards it. The archive passes through memory:
 * first download(), then verify_signature(), and only then replace_installation(), which calls
 * back to judge the unpacked release before it takes the old one's place.
 */
#include "updates/updater.h"

#include "base/json.h"
#include "base/process.h"
#include "base/text.h"
#include "net/url.h"
#include "net/whose_socket.h"
#include "updates/installation.h"
#include "updates/signature.h"

#include <fmt/format.h>
#include <sys/utsname.h>

#include <algorithm>
#include <charconv>

namespace zizo {

namespace {

constexpr Milliseconds longest_check = 30s;
constexpr std::uint64_t largest_archive = 512 * 1024 * 1024;
// At 128 KiB an event, an archive of the full 512 MiB makes no more than 4096 of them and a last
// one for the rest.
constexpr std::size_t smallest_chunk = 128 * 1024; // that is worth an event

using Tell = std::function<void(const UpdateProgress&)>;

// Reads the digits at the start and ignores what follows: "3rc1" gives 3. No digit at the start,
// or a number beyond 64 bits, gives none.
std::optional<std::uint64_t> leading_number(std::string_view text) {
    std::uint64_t number = 0;
    const auto read = std::from_chars(text.data(), text.data() + text.size(), number);
    return read.ec == std::errc() ? std::optional(number) : std::nullopt;
}

// The bool serves as the count of characters to skip, 0 or 1.
std::string_view without_v(std::string_view version) { return version.substr(version.starts_with('v')); }

std::vector<std::uint64_t> version_numbers(std::string_view version) {
    std::string dotted(without_v(version));
    std::ranges::replace_if(dotted, [](char sign) { return sign == '+' || sign == '-'; }, '.');
    std::vector<std::uint64_t> numbers;
    for (const std::string_view piece : split(dotted, "."))
        numbers.push_back(leading_number(piece).value_or(0));
    // Without this "1.2.0" would be newer than "1.2", because the longer of two vectors that
    // otherwise agree is the greater one. Both become {1, 2}.
    while (!numbers.empty() && numbers.back() == 0)
        numbers.pop_back();
    return numbers;
}

// The name under which the manifest lists the archive, such as "linux-x86_64".
std::string this_platform() {
    utsname system{};
    ::uname(&system);
    return fmt::format("linux-{}", system.machine);
}

Result<> refusal_in(const HttpResponse& response) {
    if (response.succeeded()) return {};
    return fail(
        fmt::format("The update server answered {} {}.", response.status, reason_phrase(response.status)));
}

Result<std::string> download(HttpClient& http, const std::string& url, const Tell& tell,
                             std::stop_token stop) {
    std::string bytes;
    std::size_t told = 0;
    const auto tell_chunk = [&] {
        // std::exchange returns the old count while it stores the new one. With 100,000 bytes told
        // and 250,000 received, the event says 150,000. The lengths of all events thus add up to
        // the size of the archive.
        tell({.event = "Progress", .chunk_length = bytes.size() - std::exchange(told, bytes.size())});
    };
    const auto on_head = [&](const HttpResponse& head) {
        // A refused download sends no "Started"; refusal_in() below puts the status into words.
        if (!head.succeeded()) return false;
        tell({.event = "Started",
              .content_length = leading_number(head.header("content-length").value_or(""))});
        return true;
    };
    const auto on_piece = [&](std::string_view piece) {
        bytes += piece;
        // Small pieces are gathered until 128 KiB are waiting to be told.
        if (bytes.size() - told >= smallest_chunk) tell_chunk();
        return bytes.size() <= largest_archive;
    };
    const HttpResponse response =
        TRY(http.stream({.url = url, .largest_body = largest_archive}, on_head, on_piece, std::move(stop)));
    TRY(refusal_in(response));
    // The rest below 128 KiB. The test avoids an event about zero bytes.
    if (told < bytes.size()) tell_chunk();
    // This tells of the download alone: the signature has not been checked yet, and the
    // installation can still fail.
    tell({.event = "Finished"});
    return bytes;
}

// It may need libraries that this system lacks.
Result<> starts_here(const fs::path& folder, std::stop_token stop) {
    // Runs the new program from the folder beside the installed one. It is reached from
    // replace_installation(), after the signature has been verified, so nothing unsigned is
    // started.
    const auto tried = run_process({.arguments = {folder / "zizo", "--version"}}, {}, std::move(stop));
    if (tried && tried->succeeded()) return {};
    // Either the program ran and its error stream tells why it failed, or it could not be run and
    // the failure itself does. The trim below removes the blank that an empty reason would leave.
    const std::string reason = tried ? tried->error.text() : tried.error().sentence;
    return fail(std::string(trim(fmt::format("The new version doesn't start on this system. {}", reason))));
}

} // namespace

bool is_newer_version(std::string_view version, std::string_view than) {
    // Vectors compare number by number, so 1.10 is newer than 1.9. Equal versions are not newer.
    return version_numbers(version) > version_numbers(than);
}

std::string Updater::install_kind() const {
    const auto installed = installation_in(options_.folder);
    // A copy without release.json passes for "linux" here; can_install() is what refuses it.
    return installed ? installed->kind : "linux";
}

std::string Updater::download_page() const {
    // The leading slash replaces the whole path of the manifest's address and keeps its server.
    // The result is empty when that gives no address or one that leads to another user.
    const auto page = resolve_url(options_.manifest, "/download");
    return page && !leads_to_another_user(page->text) ? page->text : "";
}

// Asked twice: by check(), so that nothing is offered that can't be installed, and by
// download_and_install() before it loads anything.
Result<> Updater::can_install() const {
    const auto installed = installation_in(options_.folder);
    if (!installed) return fail("This copy was not installed from a release.");
    if (installed->kind == "package") return fail("This copy is updated by the package manager.");
    if (options_.public_key.empty()) return fail("This build has no key to check an update with.");
    return {};
}

Result<std::optional<OfferedUpdate>> Updater::check(std::stop_token stop) {
    if (leads_to_another_user(options_.manifest))
        return fail("Another user's server is where updates are looked for.", FailureKind::unreachable);
    const HttpResponse response =
        TRY(http_.send({.url = options_.manifest, .total_limit = longest_check}, std::move(stop)));
    TRY(refusal_in(response));
    const Json manifest = parse_json(response.body).value_or(Json());
    const auto version = text_member(manifest, "version");
    if (!version) return fail("The release manifest names no version.");
    if (!is_newer_version(*version, options_.version)) {
        const std::lock_guard held(lock_);
        // An earlier offer is withdrawn, or download_and_install() would still install it. A check
        // that fails leaves the earlier offer in place.
        offered_.reset();
        return std::nullopt;
    }

    const OfferedUpdate offer{std::string(without_v(*version)), text_member(manifest, "notes").value_or("")};
    // This must come before can_install(), which refuses packages. The user hears of the new
    // version, but no download is kept for it.
    if (install_kind() == "package") return offer;
    TRY(can_install());

    const Json* platforms = member(manifest, "platforms");
    const Json* ours = platforms ? member(*platforms, this_platform()) : nullptr;
    if (!ours) return fail(fmt::format("The release has no archive for {}.", this_platform()));
    // The address may be relative to that of the manifest. Plain http is accepted from this
    // machine alone.
    const auto url = resolve_url(options_.manifest, text_member(*ours, "url").value_or(""));
    if (!url || (url->scheme != "https" && !url->is_this_machine()))
        return fail("The release's archive has no secure address.");

    const std::lock_guard held(lock_);
    offered_ = {url->text, text_member(*ours, "signature").value_or("")};
    return offer;
}

Result<> Updater::download_and_install(const Tell& tell, std::stop_token stop) {
    TRY(can_install());
    // A copy is taken so that the lock isn't held during the download, and a check() meanwhile
    // can't change what is being installed.
    const auto offered = [this] {
        const std::lock_guard held(lock_);
        return offered_;
    }();
    if (!offered) return fail("No update is on offer.");

    const std::string archive = TRY(download(http_, offered->url, tell, stop));
    // The order matters: the bytes are verified before any of them is unpacked or run.
    TRY(verify_signature(archive, offered->signature, options_.public_key));

    // Nobody has signed the manifest: it could pass off an old release, with its old faults, as a new one.
    const auto accept = [&](const fs::path& unpacked, const Installation& release) -> Result<> {
        if (release.identifier != options_.identifier) return fail("It is a release of another program.");
        // The version is read from the signed archive, not from the manifest that offered it.
        if (!is_newer_version(release.version, options_.version))
            return fail(
                fmt::format("It holds version {}, which is no newer than this one.", release.version));
        return starts_here(unpacked, stop);
    };
    return replace_installation(options_.folder, archive, accept);
}

} // namespace zizo
