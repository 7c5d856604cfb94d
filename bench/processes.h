/*
 * Walks /proc for a process and its descendants and adds up their memory, processor time, threads
 * and descriptors. processes_of reads the tree once and returns folders; the sums read files below
 * those folders anew at each call. So one list can be measured twice, and a process started after
 * the list was made is missing from both readings. held_by makes a fresh list and takes all its
 * counts from that.
 */
#pragma once

#include "base/files.h"
#include "base/text.h"

#include <fmt/format.h>

#include <algorithm>
#include <fstream>
#include <map>
#include <unistd.h>
#include <vector>

// What a program costs with all of its processes, as /proc tells it.
namespace zizo {

// The program's processes: the web engine runs its own.
inline std::vector<fs::path> processes_of(pid_t first) {
    std::map<pid_t, std::vector<pid_t>> children;
    for (const auto& entry : fs::directory_iterator("/proc")) {
        const std::string name = entry.path().filename();
        if (!std::ranges::all_of(name, [](char letter) { return letter >= '0' && letter <= '9'; })) continue;
        std::ifstream file(entry.path() / "stat");
        const std::string stat(std::istreambuf_iterator<char>(file), {});
        // The name stands in brackets and may hold spaces or brackets itself, so the fields are
        // counted from the last ')'. There, 0 is the state and 1 the parent. For a process that
        // ended meanwhile stat is empty: npos + 1 wraps to 0, and no fields come out.
        const auto after_name =
            split_words(std::string_view(stat).substr(std::min(stat.rfind(')') + 1, stat.size())));
        if (after_name.size() > 1) children[std::stoi(std::string(after_name[1]))].push_back(std::stoi(name));
    }
    std::vector<pid_t> found{first};
    // The list grows while it is walked, so it goes by index: insert may move the elements.
    for (std::size_t at = 0; at < found.size(); ++at)
        found.insert(found.end(), children[found[at]].begin(), children[found[at]].end());
    std::vector<fs::path> folders;
    for (const pid_t process : found)
        folders.push_back(fmt::format("/proc/{}", process));
    return folders;
}

inline double memory_megabytes(const std::vector<fs::path>& processes) {
    double kilobytes = 0;
    for (const auto& process : processes) {
        std::ifstream file(process / "smaps_rollup");
        // Pss divides shared pages among the processes that map them, so adding it up counts no
        // page twice.
        for (std::string line; std::getline(file, line);)
            if (line.starts_with("Pss:")) kilobytes += std::stod(line.substr(4));
    }
    return kilobytes / 1024;
}

inline double processor_seconds(const std::vector<fs::path>& processes) {
    double ticks = 0;
    for (const auto& process : processes) {
        std::ifstream file(process / "stat");
        const std::string stat(std::istreambuf_iterator<char>(file), {});
        const auto fields =
            split_words(std::string_view(stat).substr(std::min(stat.rfind(')') + 1, stat.size())));
        // The time in user mode and in the kernel, in clock ticks.
        if (fields.size() > 12)
            ticks += std::stod(std::string(fields[11])) + std::stod(std::string(fields[12]));
    }
    return ticks / double(sysconf(_SC_CLK_TCK));
}

struct Held {
    double megabytes, own_megabytes, processes, threads = 0, descriptors = 0;
};

inline Held held_by(pid_t program) {
    const auto entries_in = [](const fs::path& folder) {
        std::error_code gone;
        // A folder that can't be opened gives an end iterator, and so 0.
        return double(std::ranges::distance(fs::directory_iterator(folder, gone)));
    };
    const auto processes = processes_of(program);
    // The program itself is in front, as processes_of starts its list with it.
    Held held{memory_megabytes(processes), memory_megabytes({processes.front()}), double(processes.size())};
    for (const fs::path& process : processes) {
        held.threads += entries_in(process / "task");
        held.descriptors += entries_in(process / "fd");
    }
    return held;
}

} // namespace zizo
