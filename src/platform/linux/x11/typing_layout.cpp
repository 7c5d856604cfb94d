// Keyboard layouts by XKB, through xkbcommon.
#include "platform/linux/x11/typing_layout.h"

#include <xcb/xinput.h>
#include <xkbcommon/xkbcommon-keysyms.h>
#include <xkbcommon/xkbcommon.h>

#include <algorithm>
#include <cstring>
#include <string_view>

namespace zizo {

namespace {

// Keys of the number block type digits only under Num Lock.
bool on_number_block(xcb_keysym_t symbol) { return symbol >= XKB_KEY_KP_Space && symbol <= XKB_KEY_KP_Equal; }

// The same character may have a name of its own and a Unicode number.
xcb_keysym_t one_name(xcb_keysym_t symbol) {
    if (on_number_block(symbol)) return symbol;
    const std::uint32_t character = xkb_keysym_to_utf32(symbol);
    return character == 0 ? symbol : 0x01000000 | character;
}

bool is_media_key(std::span<const xcb_keysym_t> symbols) {
    return std::ranges::all_of(symbols, [](xcb_keysym_t symbol) {
        return symbol == XKB_KEY_NoSymbol || (symbol >= 0x1008ff00 && symbol <= 0x1008ffff);
    });
}

// A browser knows these by their place, whatever symbol they have: it would go back, load the page anew or
// play music.
bool acts_by_its_place(xcb_keycode_t code) {
    constexpr xcb_keycode_t codes[] = {121, 122, 123, 124, 128, 141, 142, 143, 145, 148, 150,
                                       163, 164, 166, 167, 171, 172, 173, 174, 180, 181, 208,
                                       212, 215, 223, 225, 232, 233, 237, 238, 246};
    return std::ranges::binary_search(codes, code);
}

} // namespace

Keyboards keyboards_of(const XConnection& x) {
    if (!x.has(xcb_input_id)) return {};
    const auto version = x.ask(xcb_input_xi_query_version, xcb_input_xi_query_version_reply, 2, 0);
    const auto devices =
        x.ask(xcb_input_xi_query_device, xcb_input_xi_query_device_reply, XCB_INPUT_DEVICE_ALL);
    if (!version || !devices) return {};
    Keyboards keyboards;
    for (auto each = xcb_input_xi_query_device_infos_iterator(devices.get()); each.rem;
         xcb_input_xi_device_info_next(&each)) {
        if (each.data->type != XCB_INPUT_DEVICE_TYPE_SLAVE_KEYBOARD) continue;
        const std::string_view name(xcb_input_xi_device_info_name(each.data), each.data->name_len);
        if (name.ends_with("XTEST keyboard") && keyboards.of_tests == 0)
            keyboards.of_tests = each.data->deviceid;
        keyboards.all.push_back(each.data->deviceid);
    }
    return keyboards;
}

xcb_keycode_t usual_key(xcb_keysym_t symbol) {
    constexpr std::pair<xcb_keycode_t, std::string_view> rows[] = {
        {10, "1234567890-="}, {24, "qwertyuiop[]"}, {38, "asdfghjkl;'`"}, {51, "\\zxcvbnm,./"}};
    for (const auto& [first, row] : rows)
        if (symbol < 0x80 && row.contains(char(symbol))) return xcb_keycode_t(first + row.find(char(symbol)));
    return 0;
}

TypingLayout::TypingLayout(XConnection& x) : x_(x), device_(XCB_XKB_ID_USE_CORE_KBD) {
    if (!x.works() || !x.has(xcb_xkb_id)) return;
    x.ask(xcb_xkb_use_extension, xcb_xkb_use_extension_reply, 1, 0);
    // It belongs to the first pair of pointer and keyboard, as we do.
    if (const auto ours = keyboards_of(x).of_tests; ours != 0) device_ = ours;
}

bool TypingLayout::refresh() {
    keys_ = read();
    const bool ours_still_there = std::ranges::all_of(
        added_, [&](const KeySymbols& key) { return std::ranges::find(keys_, key) != keys_.end(); });
    if (!ours_still_there) { // the user chose another layout, for all keyboards
        added_.clear();
        before_.clear();
    }
    const auto state = x_.ask(xcb_xkb_get_state, xcb_xkb_get_state_reply, XCB_XKB_ID_USE_CORE_KBD);
    group_ = state ? state->group : 0;
    find_strokes();
    return !keys_.empty();
}

std::optional<TypingLayout::Stroke> TypingLayout::stroke_for(xcb_keysym_t symbol) const {
    const auto found = strokes_.find(one_name(symbol));
    if (found == strokes_.end() || found->second.level > 1) return std::nullopt;
    return Stroke{found->second.code, found->second.level == 1};
}

xcb_keycode_t TypingLayout::key_with(xcb_keysym_t symbol) const {
    const auto ours = [&](xcb_keycode_t code) { return std::ranges::find(added_, code, &KeySymbols::code); };
    const xcb_keycode_t usual = usual_key(symbol);
    if (ours(usual) != added_.end() && ours(usual)->symbols.front() == symbol) return usual;
    const auto found = strokes_.find(one_name(symbol));
    if (found == strokes_.end()) return 0;
    // The two symbols on a key of ours have nothing to do with each other: it is the key of the first one.
    const auto [code, level] = found->second;
    return level > 1 || (ours(code) != added_.end() && (level > 0 || usual != 0)) ? 0 : code;
}

xcb_keycode_t TypingLayout::key_without_meaning() const {
    const auto found = std::ranges::find_if(keys_, means_nothing);
    return found == keys_.end() ? xcb_keycode_t(0) : found->code;
}

void TypingLayout::find_strokes() {
    strokes_.clear();
    for (const KeySymbols& key : keys_) {
        const auto symbols = in_use(key);
        for (std::uint8_t level = 0; level < symbols.size(); ++level) {
            if (symbols[level] == XKB_KEY_NoSymbol) continue;
            const auto [place, is_new] =
                strokes_.try_emplace(one_name(symbols[level]), Place{key.code, level});
            if (!is_new && level < place->second.level) place->second = {key.code, level};
        }
    }
}

void TypingLayout::add(std::span<const xcb_keysym_t> symbols) {
    const std::vector<std::size_t> room = free_keys((symbols.size() + 1) / 2);
    const std::size_t count = std::min(symbols.size(), room.size() * 2);
    if (count == 0) return;
    for (std::size_t i = 0; i < count; i += 2) {
        change(keys_[room[i / 2]], symbols[i], symbols[std::min(i + 1, count - 1)]);
    }
    if (write(keys_)) find_strokes();
}

void TypingLayout::add_for_shortcuts(xcb_keysym_t symbol) {
    const auto usual = std::ranges::find(keys_, usual_key(symbol), &KeySymbols::code);
    if (usual == keys_.end()) return add({&symbol, 1});
    change(*usual, symbol, xkb_keysym_to_upper(symbol));
    write(keys_);
    find_strokes();
}

void TypingLayout::change(KeySymbols& key, xcb_keysym_t first, xcb_keysym_t with_shift) {
    if (std::erase(added_, key) == 0) before_.push_back(key);
    key = {key.code, {1, 1, 1, 1}, 1, 2, {first, with_shift}}; // type 1: the second one with Shift
    added_.push_back(key);
}

void TypingLayout::take_back() {
    if (added_.empty() || !refresh() || added_.empty()) return;
    for (const KeySymbols& key : before_)
        *std::ranges::find(keys_, key.code, &KeySymbols::code) = key;
    write(keys_);
    added_.clear();
    before_.clear();
    find_strokes();
}

std::vector<TypingLayout::KeySymbols> TypingLayout::read() const {
    const auto map = x_.ask(xcb_xkb_get_map, xcb_xkb_get_map_reply, device_, XCB_XKB_MAP_PART_KEY_SYMS, 0, 0,
                            0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
    if (!map) return {};
    std::vector<KeySymbols> keys;
    const auto* place = static_cast<const std::byte*>(xcb_xkb_get_map_map(map.get()));
    for (int i = 0; i < map->nKeySyms; ++i) {
        xcb_xkb_key_sym_map_t head;
        std::memcpy(&head, place, sizeof head);
        KeySymbols key{xcb_keycode_t(map->firstKeySym + i), {}, head.groupInfo, head.width, {}};
        std::ranges::copy(head.kt_index, key.types);
        key.symbols.resize(head.nSyms);
        if (head.nSyms > 0)
            std::memcpy(key.symbols.data(), place + sizeof head, head.nSyms * sizeof(xcb_keysym_t));
        place += sizeof head + head.nSyms * sizeof(xcb_keysym_t);
        keys.push_back(std::move(key));
    }
    return keys;
}

bool TypingLayout::means_nothing(const KeySymbols& key) {
    return !acts_by_its_place(key.code) &&
           std::ranges::count(key.symbols, XKB_KEY_NoSymbol) == std::ssize(key.symbols);
}

// All keys in one request: every change makes every program read the layout again.
bool TypingLayout::write(const std::vector<KeySymbols>& keys) const {
    std::vector<std::byte> bytes;
    std::uint16_t symbols = 0;
    const auto append = [&](const void* data, std::size_t size) {
        const auto* first = static_cast<const std::byte*>(data);
        bytes.insert(bytes.end(), first, first + size);
    };
    for (const KeySymbols& key : keys) {
        xcb_xkb_key_sym_map_t head{{}, key.group_info, key.width, std::uint16_t(key.symbols.size())};
        std::ranges::copy(key.types, head.kt_index);
        append(&head, sizeof head);
        append(key.symbols.data(), key.symbols.size() * sizeof(xcb_keysym_t));
        symbols += head.nSyms;
    }
    const auto request = xcb_xkb_set_map_checked(
        x_, device_, XCB_XKB_MAP_PART_KEY_SYMS, XCB_XKB_SET_MAP_FLAGS_RECOMPUTE_ACTIONS, keys.front().code,
        keys.back().code, 0, 0, keys.front().code, std::uint8_t(keys.size()), symbols, 0, 0, 0, 0, 0, 0, 0, 0,
        0, 0, 0, 0, 0, 0, 0, 0, bytes.data());
    return !Reply<xcb_generic_error_t>(xcb_request_check(x_, request));
}

std::span<const xcb_keysym_t> TypingLayout::in_use(const KeySymbols& key) const {
    const int groups = key.group_info & 0x0f;
    if (groups == 0 || key.symbols.size() < std::size_t(groups) * key.width) return {};
    const bool clamps = (key.group_info & 0xc0) == 0x40;
    const int group = group_ < groups ? group_ : clamps ? groups - 1 : group_ % groups;
    return std::span(key.symbols).subspan(std::size_t(group) * key.width, key.width);
}

// First the keys that mean nothing at all, then those of media keyboards, unless a program waits for them: it
// would get the key in place of the one with the focus.
std::vector<std::size_t> TypingLayout::free_keys(std::size_t wanted) const {
    std::vector<std::size_t> free, media;
    for (std::size_t i = 0; i < keys_.size(); ++i) {
        if (means_nothing(keys_[i]))
            free.push_back(i);
        else if (is_media_key(keys_[i].symbols) && !acts_by_its_place(keys_[i].code))
            media.push_back(i);
    }
    if (free.size() >= wanted) return free;

    std::vector<xcb_void_cookie_t> questions;
    for (std::size_t i : media)
        questions.push_back(xcb_grab_key_checked(x_, 0, x_.root(), XCB_MOD_MASK_ANY, keys_[i].code,
                                                 XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC));
    for (std::size_t i : media)
        xcb_ungrab_key(x_, keys_[i].code, x_.root(), XCB_MOD_MASK_ANY);
    for (std::size_t i = 0; i < media.size(); ++i) {
        if (!Reply<xcb_generic_error_t>(xcb_request_check(x_, questions[i]))) free.push_back(media[i]);
    }
    return free;
}

} // namespace zizo
