/*
 * Points the environment of the whole process to folders inside a temporary one and puts the old
 * values back at the end. Each change goes through set(), which notes the earlier value before it
 * overwrites it. Where two of these overlap, the later one has to end first.
 */
#pragma once

#include "support/test_folder.h"

#include <cstdlib>
#include <map>
#include <optional>

namespace zizo {

// A user of its own: home, settings and temporary folder lie in a test folder, until the test ends.
class TestHome {
public:
    TestHome() {
        std::filesystem::create_directories(path());
        std::filesystem::create_directories(temporary());
        set("HOME", path().c_str());
        set("XDG_CONFIG_HOME", nullptr);
        set("TMPDIR", temporary().c_str());
    }
    ~TestHome() {
        for (const auto& [name, value] : before_)
            put(name, value ? value->c_str() : nullptr);
    }

    std::filesystem::path path() const { return folder_ / "ann"; }
    std::filesystem::path temporary() const { return folder_ / "tmp"; }
    std::filesystem::path operator/(const std::filesystem::path& name) const { return path() / name; }

    void set(const char* name, const char* value) { // null: not set
        const char* old = std::getenv(name);
        // Only the first change of a name is noted: if HOME is set twice, the map still holds the
        // value from before the test. An empty optional means that the name wasn't set, so the
        // destructor unsets it again.
        before_.try_emplace(name, old ? std::optional<std::string>(old) : std::nullopt);
        put(name, value);
    }

private:
    static void put(const std::string& name, const char* value) {
        value ? ::setenv(name.c_str(), value, 1) : ::unsetenv(name.c_str());
    }

    TestFolder folder_;
    std::map<std::string, std::optional<std::string>> before_;
};

} // namespace zizo
