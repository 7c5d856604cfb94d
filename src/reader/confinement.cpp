// A sandbox of resource limits and a seccomp filter, through libseccomp.
#include "reader/confinement.h"

#include "base/files.h"
#include "base/sanitizers.h"

#include <sys/resource.h>

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <memory>
#include <seccomp.h>

namespace zizo {

namespace {

Result<> limit(__rlimit_resource resource, rlim_t most) {
    rlimit now{};
    if (::getrlimit(resource, &now) == 0) most = std::min(most, now.rlim_max);
    const rlimit both{most, most};
    if (::setrlimit(resource, &both) != 0) return fail("setrlimit: " + system_error_text(errno));
    return {};
}

Result<> limit_resources() {
    if (!under_a_sanitizer) TRY(limit(RLIMIT_AS, 512 * 1024 * 1024)); // it reserves terabytes
    TRY(limit(RLIMIT_CPU, 60));
    return limit(RLIMIT_CORE, 0);
}

constexpr int harmless_calls[] = {
    // files that are open, or that are only looked at
    SCMP_SYS(read), SCMP_SYS(pread64), SCMP_SYS(readv), SCMP_SYS(write), SCMP_SYS(writev), SCMP_SYS(lseek),
    SCMP_SYS(close), SCMP_SYS(fstat), SCMP_SYS(newfstatat), SCMP_SYS(stat), SCMP_SYS(lstat), SCMP_SYS(statx),
    SCMP_SYS(access), SCMP_SYS(faccessat), SCMP_SYS(faccessat2), SCMP_SYS(readlink), SCMP_SYS(readlinkat),
    SCMP_SYS(getdents64), SCMP_SYS(getcwd), SCMP_SYS(fcntl), SCMP_SYS(dup), SCMP_SYS(fadvise64),
    // memory
    SCMP_SYS(brk), SCMP_SYS(mmap), SCMP_SYS(munmap), SCMP_SYS(mremap), SCMP_SYS(mprotect), SCMP_SYS(madvise),
    // the process itself
    SCMP_SYS(exit), SCMP_SYS(exit_group), SCMP_SYS(futex), SCMP_SYS(rt_sigaction), SCMP_SYS(rt_sigprocmask),
    SCMP_SYS(rt_sigreturn), SCMP_SYS(getpid), SCMP_SYS(gettid), SCMP_SYS(getuid), SCMP_SYS(geteuid),
    SCMP_SYS(getgid), SCMP_SYS(getegid), SCMP_SYS(getrandom), SCMP_SYS(clock_gettime), SCMP_SYS(gettimeofday),
    SCMP_SYS(uname), SCMP_SYS(sysinfo), SCMP_SYS(sched_getaffinity), SCMP_SYS(sched_yield)};

Result<> filter_system_calls() {
    const std::unique_ptr<void, decltype(&seccomp_release)> filter(seccomp_init(SCMP_ACT_ERRNO(EPERM)),
                                                                   &seccomp_release);
    if (!filter) return fail("seccomp: there is no filter");
    for (const int call : harmless_calls)
        seccomp_rule_add(filter.get(), SCMP_ACT_ALLOW, call, 0);
    if (under_a_sanitizer) // how it looks at stacks and probes memory
        for (const int call : {SCMP_SYS(sigaltstack), SCMP_SYS(pipe), SCMP_SYS(pipe2)})
            seccomp_rule_add(filter.get(), SCMP_ACT_ALLOW, call, 0);
    constexpr unsigned changes = O_ACCMODE | O_CREAT | O_TRUNC;
    seccomp_rule_add(filter.get(), SCMP_ACT_ALLOW, SCMP_SYS(openat), 1,
                     SCMP_A2(SCMP_CMP_MASKED_EQ, changes, 0));
    seccomp_rule_add(filter.get(), SCMP_ACT_ALLOW, SCMP_SYS(open), 1,
                     SCMP_A1(SCMP_CMP_MASKED_EQ, changes, 0));
    if (const int failure = seccomp_load(filter.get()))
        return fail("seccomp: " + system_error_text(-failure));
    return {};
}

} // namespace

Result<> confine_this_process() {
    const Result<> limited = limit_resources(); // either is worth having without the other
    TRY(filter_system_calls());
    return limited;
}

} // namespace zizo
