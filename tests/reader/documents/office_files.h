/*
 * Builds small Office files for tests: write_package zips the given parts to a path and hands the
 * path back, also when writing fails, which fails only the expectation.
 */
#pragma once

#include "base/files.h"
#include "base/zip_archive.h"
#include "reader/office/office_package.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace zizo {

// An Office file of these parts.
inline std::string write_package(const fs::path& path, const std::vector<ZipContent>& parts) {
    const auto bytes = write_zip(parts);
    EXPECT_TRUE(bytes && replace_file(path, *bytes));
    return path;
}

inline std::string relationships(std::string_view entries) {
    return "<Relationships>" + std::string(entries) + "</Relationships>";
}

} // namespace zizo
