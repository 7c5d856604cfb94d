#pragma once

#include <fmt/format.h>

#include <string_view>
#include <utility>

// For maintainers: with ZIZO_TRACE=1 the program tells on its standard error stream why it did what it did,
// such as why it has not found a button. Never what is the user's: no names, texts or paths, but roles,
// sizes, counts and reasons.
namespace zizo {

bool is_traced();
void write_trace(std::string_view line);

template<class... Arguments>
void trace(fmt::format_string<Arguments...> text, Arguments&&... arguments) {
    if (is_traced()) write_trace(fmt::format(text, std::forward<Arguments>(arguments)...));
}

} // namespace zizo
