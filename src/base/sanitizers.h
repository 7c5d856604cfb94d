#pragma once

namespace zizo {

// Built with AddressSanitizer or ThreadSanitizer (CMakePresets.json).
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr bool under_a_sanitizer = true;
#else
inline constexpr bool under_a_sanitizer = false;
#endif

} // namespace zizo
