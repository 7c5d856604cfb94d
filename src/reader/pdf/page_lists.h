#pragma once

#include "reader/pdf/page_rows.h"

// Rows whose cells stand below each other, and that are no table: a list of contents, a program's numbered
// lines, points.
namespace zizo {

bool is_list(Rows rows);
bool has_lists_side_by_side(Rows rows);

} // namespace zizo
