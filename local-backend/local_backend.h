#pragma once

#include "local-backend/answers.h"
#include "local-backend/outside_services.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

namespace zizo {

// A small server that stands in for the maker's, so that the program works out of the box: for this machine
// alone, with everything in one folder.
class LocalBackend {
public:
    struct Options {
        std::filesystem::path folder; // made when it is missing
        std::uint16_t port = 47850;   // 0: any, as when another user of this machine has taken it
        std::optional<Answers::Model> model{};
        OutsideServices outside{};
        std::string version{}; // of the program
        Clock& clock = system_clock();
    };
    static Result<LocalBackend> start(Options options);

    LocalBackend(LocalBackend&&) noexcept;
    ~LocalBackend();
    std::uint16_t port() const;
    const std::string& remark() const; // for the user, about this start; mostly empty

private:
    struct Running;
    explicit LocalBackend(std::unique_ptr<Running> running);
    std::unique_ptr<Running> running_;
};

} // namespace zizo
