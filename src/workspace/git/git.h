#pragma once

#include "base/process.h"

#include <filesystem>
#include <set>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// Asks git about a folder that may come from anywhere: what the repository's own settings name is not run,
// nothing is fetched, and nothing in it is written. Of an answer the first 32 MB are kept.
enum class GitPaths { are_names, may_be_patterns }; // among the arguments
Result<FinishedProcess> run_git(const std::filesystem::path& folder, std::vector<std::string> arguments,
                                Milliseconds limit, std::stop_token stop, std::string_view input = {},
                                GitPaths paths = GitPaths::are_names);

// Fails when git was stopped, took too long or said more than is kept.
Result<> check_whole_answer(const FinishedProcess& finished);

// The whole answer, or else a sentence: git's own where it has one.
Result<std::string> run_git_text(const std::filesystem::path& folder, std::vector<std::string> arguments,
                                 Milliseconds limit, std::stop_token stop,
                                 GitPaths paths = GitPaths::are_names);

// The folder with the repository in which something lies; empty: there is none.
std::filesystem::path repository_around(const std::filesystem::path& path);

// Of the files and folders (with "/" at their end), there or not, those that their repositories ignore: what
// a build makes. A repository around the whole home folder ignores all that the user keeps, and doesn't
// count.
std::set<std::filesystem::path> ignored_by_git(const std::vector<std::filesystem::path>& paths,
                                               const std::filesystem::path& home);

// A remote's address without the name and password that may stand before its host.
std::string without_credentials(std::string_view address);

} // namespace zizo
