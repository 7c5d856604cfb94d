#pragma once

#include "base/record.h"
#include "base/result.h"
#include "net/http_client.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

namespace zizo {

// By the numbers between ".", "+" and "-"; a missing one counts as 0, and a leading "v" as nothing.
bool is_newer_version(std::string_view version, std::string_view than);

struct OfferedUpdate {
    std::string version, notes;

    FIELDS(OfferedUpdate, version, notes)
};

struct UpdateProgress {
    std::string event; // "Started", then "Progress" for each chunk, and "Finished" before it is installed
    std::optional<std::uint64_t> content_length{}, chunk_length{};

    static constexpr auto fields() {
        return record(field("event", &UpdateProgress::event),
                      field("contentLength", &UpdateProgress::content_length).left_out(),
                      field("chunkLength", &UpdateProgress::chunk_length).left_out());
    }
};

// Finds a newer release and installs it. It does nothing by itself: the main page drives it.
// docs/releases.md tells what a release consists of.
class Updater {
public:
    struct Options {
        std::string identifier, version; // of the running program
        std::string manifest;            // the address of latest.json
        std::string public_key;          // see updates/signature.h; without one nothing is installed
        std::filesystem::path folder;    // of the program
    };
    Updater(HttpClient& http, Options options) : http_(http), options_(std::move(options)) {}

    std::string install_kind() const;
    std::string download_page() const;

    // None: the running version is current. Fails also when there is a newer one that this copy can neither
    // install nor leave to a package manager.
    Result<std::optional<OfferedUpdate>> check(std::stop_token stop);
    // What check() offered last. It runs from the next start on.
    Result<> download_and_install(const std::function<void(const UpdateProgress&)>& tell,
                                  std::stop_token stop);

private:
    struct Download {
        std::string url, signature;
    };
    Result<> can_install() const;

    HttpClient& http_;
    const Options options_;
    std::mutex lock_;
    std::optional<Download> offered_;
};

} // namespace zizo
