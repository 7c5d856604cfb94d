#pragma once

#include "base/files.h"
#include "base/record.h"
#include "base/result.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// release.json, which stands beside the programs of an installed copy (cmake/install.cmake writes it).
struct Installation {
    std::string identifier, version;
    std::string kind;               // "package": a package manager owns it; "linux": a folder of the user's
    std::vector<std::string> files; // all that the folder has besides release.json

    FIELDS(Installation, identifier, version, kind, files)
};

std::optional<Installation> installation_in(const fs::path& folder); // none in a build folder

// Puts the release in a zip archive, one folder of plain files, in the place of the installed one. However
// and whenever this ends, `folder` is wholly the old release or wholly the new. `accept` sees the new one
// unpacked beside it.
using AcceptRelease = std::function<Result<>(const fs::path& unpacked, const Installation&)>;
Result<> replace_installation(const fs::path& folder, std::string_view archive, const AcceptRelease& accept);

} // namespace zizo
