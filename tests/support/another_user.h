#pragma once

#include <gtest/gtest.h>
#include <sys/syscall.h>

#include <functional>
#include <thread>
#include <unistd.h>

namespace zizo {

// Only root can be somebody else. Linux lets a single thread have another user's rights, and what it opens is
// that user's.
inline bool can_be_another_user() { return getuid() == 0; }

inline void as_another_user(const std::function<void()>& work) {
    constexpr uid_t nobody = 65534;
    std::thread([&] {
        ASSERT_EQ(syscall(SYS_setresuid, nobody, nobody, nobody), 0);
        work();
    }).join();
}

} // namespace zizo
