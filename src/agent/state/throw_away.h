#pragma once

#include "agent/state/paths.h"

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// Leaves out those whose place lies where nobody keeps anything. Each folder is followed once.
template<class Item, class PlaceOf>
void leave_out_throw_away(std::vector<Item>& items, const PlaceOf& place_of) {
    std::map<std::string, bool, std::less<>> folders;
    std::erase_if(items, [&](const Item& item) {
        const std::filesystem::path& place = std::invoke(place_of, item);
        const std::string_view folder = std::string_view(place.native()).substr(0, place.native().rfind('/'));
        auto known = folders.find(folder);
        if (known == folders.end()) known = folders.emplace(folder, is_throw_away(folder)).first;
        return known->second;
    });
}

} // namespace zizo
