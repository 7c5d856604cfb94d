/*
 * Copies extended attributes from the file at a path to a file that is already open. Both sides
 * are listed first; an access list that only the open file has is taken away, then the wanted
 * attributes are carried over one by one. The first that can't be read or set ends the work with
 * false.
 */
#include "base/file_attributes.h"

#include <sys/xattr.h>

#include <algorithm>

namespace zizo {

namespace {

constexpr std::string_view access_list = "system.posix_acl_access";
constexpr std::size_t largest = 65536; // of a value, and of all names

using Names = std::vector<std::string>;

template<class List>
Names attribute_names(List list) {
    std::string names(largest, '\0');
    const auto length = list(names.data(), names.size());
    names.resize(std::max<ssize_t>(length, 0)); // not every file system has attributes
    Names found;
    // A zero byte ends each name: "user.a\0user.b\0" gives two, and the first round cuts off 6 + 1
    // bytes.
    for (std::string_view rest = names; !rest.empty(); rest.remove_prefix(found.back().size() + 1))
        found.emplace_back(rest.substr(0, rest.find('\0')));
    return found;
}

template<class Get>
std::optional<std::string> attribute(Get get) {
    std::string value(largest, '\0');
    const auto length = get(value.data(), value.size());
    if (length < 0) return std::nullopt;
    value.resize(length);
    return value;
}

bool carry_attribute(const fs::path& from, int to, const char* name) {
    const auto old =
        attribute([&](char* value, std::size_t size) { return ::getxattr(from.c_str(), name, value, size); });
    const auto ours =
        attribute([&](char* value, std::size_t size) { return ::fgetxattr(to, name, value, size); });
    // An equal value is not written again, so one that we have no right to set does no harm when
    // the new file already has it.
    return old && (old == ours || ::fsetxattr(to, name, old->data(), old->size(), 0) == 0);
}

} // namespace

bool carry_attributes(const fs::path& from, int to, Access access) {
    Names wanted = attribute_names(
        [&](char* names, std::size_t size) { return ::listxattr(from.c_str(), names, size); });
    if (access == Access::only_the_owner) std::erase(wanted, access_list);
    // A new file gets an access list from its folder.
    const Names ours =
        attribute_names([&](char* names, std::size_t size) { return ::flistxattr(to, names, size); });
    // With only_the_owner the name is gone from the wanted ones, so an inherited list is removed
    // even if the old file had one.
    if (std::ranges::count(ours, access_list) > std::ranges::count(wanted, access_list) &&
        ::fremovexattr(to, access_list.data()) != 0)
        return false;
    return std::ranges::all_of(
        wanted, [&](const std::string& name) { return carry_attribute(from, to, name.c_str()); });
}

} // namespace zizo
