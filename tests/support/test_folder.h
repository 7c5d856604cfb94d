/*
 * Makes a folder with a unique name and removes it with its contents at the end. Copies are ruled
 * out because each would remove the same folder.
 */
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

namespace zizo {

// An empty folder that goes away with the test.
class TestFolder {
public:
    explicit TestFolder(const std::filesystem::path& in = std::filesystem::temp_directory_path()) {
        std::string name = in / "zizo-test-XXXXXX";
        // mkdtemp writes the name it chose over the six X's, so it needs a string of our own to
        // change.
        path_ = std::filesystem::canonical(::mkdtemp(name.data()));
    }
    TestFolder(const TestFolder&) = delete;
    ~TestFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }

    const std::filesystem::path& path() const { return path_; }
    std::filesystem::path operator/(const std::filesystem::path& name) const { return path_ / name; }

private:
    std::filesystem::path path_;
};

} // namespace zizo
