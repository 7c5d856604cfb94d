// A sandbox of resource limits and a seccomp filter, through libseccomp.
#include "reader/confinement.h"

#include "base/files.h"
#include "base/sanitizers.h"

#include <fmt/format.h>
#include <sys/ioctl.h>
#include <sys/resource.h>

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <memory>
#include <seccomp.h>
#include <span>
#include <unistd.h>

namespace zizo {

namespace {

// Sets the soft and the hard limit alike, so that an unprivileged process cannot raise it again
// later. A hard limit that is already lower wins, since asking for more would fail: 512 MiB asked
// for under a hard limit of 256 MiB gives 256 MiB.
Result<> limit(__rlimit_resource resource, rlim_t most) {
    rlimit now{};
    if (::getrlimit(resource, &now) == 0) most = std::min(most, now.rlim_max);
    const rlimit both{most, most};
    if (::setrlimit(resource, &both) != 0) return fail("setrlimit: " + system_error_text(errno));
    return {};
}

Result<> limit_resources() {
    if (!under_a_sanitizer) TRY(limit(RLIMIT_AS, 512 * 1024 * 1024)); // it reserves terabytes
    // Seconds of processor time, not of waiting; the kernel ends a process that uses them up.
    TRY(limit(RLIMIT_CPU, 60));
    return limit(RLIMIT_CORE, 0);
}

// Allowed with any arguments. open, openat and ioctl are missing on purpose: filter_system_calls()
// allows them only with certain arguments. Calls for sockets are in neither list, so they are
// refused.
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

// What an interpreter with threads needs, and a shell that starts it.
constexpr int calls_of_programs[] = {
    SCMP_SYS(execve), SCMP_SYS(clone), SCMP_SYS(clone3), SCMP_SYS(fork), SCMP_SYS(vfork), SCMP_SYS(wait4),
    SCMP_SYS(waitid), SCMP_SYS(arch_prctl), SCMP_SYS(set_tid_address), SCMP_SYS(set_robust_list),
    SCMP_SYS(rseq), SCMP_SYS(prlimit64), SCMP_SYS(getrlimit), SCMP_SYS(getrusage), SCMP_SYS(sigaltstack),
    SCMP_SYS(membarrier), SCMP_SYS(getppid), SCMP_SYS(getpgrp), SCMP_SYS(getpgid), SCMP_SYS(getsid),
    SCMP_SYS(getresuid), SCMP_SYS(getresgid), SCMP_SYS(getgroups), SCMP_SYS(sched_getparam),
    SCMP_SYS(sched_getscheduler), SCMP_SYS(getcpu), SCMP_SYS(chdir), SCMP_SYS(fchdir), SCMP_SYS(umask),
    // waiting, also for each other
    SCMP_SYS(pipe), SCMP_SYS(pipe2), SCMP_SYS(dup2), SCMP_SYS(dup3), SCMP_SYS(eventfd2), SCMP_SYS(poll),
    SCMP_SYS(ppoll), SCMP_SYS(select), SCMP_SYS(pselect6), SCMP_SYS(epoll_create1), SCMP_SYS(epoll_ctl),
    SCMP_SYS(epoll_wait), SCMP_SYS(epoll_pwait), SCMP_SYS(nanosleep), SCMP_SYS(clock_nanosleep),
    SCMP_SYS(clock_getres), SCMP_SYS(time), SCMP_SYS(restart_syscall)};

// Of the calls that may be made besides.
Result<> filter_system_calls(std::span<const int> more = {}) {
    // What no rule allows fails with EPERM instead of ending the process, so a library can carry
    // on without it. For the same reason a rule that could not be added leaves its call refused.
    // Releasing the filter at the end frees only the description of it; what was loaded stays in
    // force.
    const std::unique_ptr<void, decltype(&seccomp_release)> filter(seccomp_init(SCMP_ACT_ERRNO(EPERM)),
                                                                   &seccomp_release);
    if (!filter) return fail("seccomp: there is no filter");
    for (const int call : harmless_calls)
        seccomp_rule_add(filter.get(), SCMP_ACT_ALLOW, call, 0);
    for (const int call : more)
        seccomp_rule_add(filter.get(), SCMP_ACT_ALLOW, call, 0);
    for (const unsigned long request : {FIONBIO, FIOCLEX, TCGETS, TIOCGWINSZ}) // none types into a terminal
        seccomp_rule_add(filter.get(), SCMP_ACT_ALLOW, SCMP_SYS(ioctl), 1, SCMP_A1(SCMP_CMP_EQ, request));
    if (under_a_sanitizer) // how it looks at stacks and probes memory
        for (const int call : {SCMP_SYS(sigaltstack), SCMP_SYS(pipe), SCMP_SYS(pipe2)})
            seccomp_rule_add(filter.get(), SCMP_ACT_ALLOW, call, 0);
    // Opening is allowed only if none of these bits is set; O_RDONLY is 0. So O_RDONLY | O_CLOEXEC
    // passes, while O_RDWR fails. O_CREAT and O_TRUNC have to be tested too, as they can change
    // files even when opening for reading. The flags are argument 2 of openat but argument 1 of
    // open, counted from 0.
    constexpr unsigned changes = O_ACCMODE | O_CREAT | O_TRUNC;
    seccomp_rule_add(filter.get(), SCMP_ACT_ALLOW, SCMP_SYS(openat), 1,
                     SCMP_A2(SCMP_CMP_MASKED_EQ, changes, 0));
    seccomp_rule_add(filter.get(), SCMP_ACT_ALLOW, SCMP_SYS(open), 1,
                     SCMP_A1(SCMP_CMP_MASKED_EQ, changes, 0));
    // libseccomp returns the negative error number here, hence the changed sign.
    if (const int failure = seccomp_load(filter.get()))
        return fail("seccomp: " + system_error_text(-failure));
    return {};
}

} // namespace

Result<> confine_this_process() {
    // The limits have to come first: the filter allows this process no call that sets them. A
    // failure is kept until the filter is in place and reported only then.
    const Result<> limited = limit_resources(); // either is worth having without the other
    TRY(filter_system_calls());
    return limited;
}

// Returns only on failure, as execvp() otherwise replaces this process. The filter outlasts that
// and also holds for all children of the new program. It is loaded before the start, so
// calls_of_programs must contain execve. The resource limits are not set here. The arguments have
// to end with a null pointer.
std::unexpected<Failure> become_reading_program(char* const arguments[]) {
    if (const Result<> confined = filter_system_calls(calls_of_programs); !confined)
        return std::unexpected(confined.error());
    ::execvp(arguments[0], arguments);
    return fail(fmt::format("{}: {}", arguments[0], system_error_text(errno)));
}

} // namespace zizo
