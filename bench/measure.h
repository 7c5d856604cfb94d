#pragma once

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <vector>

// What the benchmarks share: taking times, and the rows of the table that bench/run prints.
namespace zizo {

class Stopwatch {
public:
    double milliseconds() const {
        return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start_).count();
    }

private:
    std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
};

template<class Work>
double milliseconds(Work work) {
    const Stopwatch watch;
    work();
    return watch.milliseconds();
}

inline double median(std::vector<double> times) {
    const auto middle = times.begin() + std::ssize(times) / 2;
    std::ranges::nth_element(times, middle);
    return *middle;
}

template<class Work>
std::vector<double> times_of(int rounds, Work work) {
    std::vector<double> times;
    for (int round = 0; round < rounds; ++round)
        times.push_back(milliseconds(work));
    return times;
}

struct SideBySide {
    std::vector<double> ours, theirs;
};

// In turns, so that both see the same machine.
template<class Ours, class Theirs>
SideBySide compare(int rounds, Ours ours, Theirs theirs) {
    SideBySide times;
    for (int round = 0; round < rounds; ++round) {
        times.ours.push_back(milliseconds(ours));
        times.theirs.push_back(milliseconds(theirs));
    }
    return times;
}

// The time of a wrong result means nothing: the benchmark fails.
inline void require(bool right, std::string_view otherwise) {
    if (right) return;
    fmt::print(stderr, "{}\n", otherwise);
    std::exit(1);
}

// One line of the table, at once: what was measured, the result, how good it has to be, and what another tool
// needed for the same.
inline void print_row(std::string_view what, std::string_view measured, std::string_view reach,
                      std::string_view side_by_side = "-") {
    fmt::print("{} | {} | {} | {}\n", what, measured, reach, side_by_side);
    std::fflush(stdout);
}

} // namespace zizo
