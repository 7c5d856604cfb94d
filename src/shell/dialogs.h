#pragma once

#include "base/json.h"
#include "base/result.h"

#include <functional>

class QWidget;

namespace zizo {

// Dialogs that ask for a file. They answer with its path, with paths where several may be chosen, and with
// null when the user chose none. Everything else goes on meanwhile.
using DialogAnswer = std::move_only_function<void(Result<Json>)>;

// {title?, defaultPath?, directory?, multiple?, filters?: [{name, extensions}]}
void open_dialog(QWidget& window, const Json& options, DialogAnswer answer);
// {title?, defaultPath?, filters?}
void save_dialog(QWidget& window, const Json& options, DialogAnswer answer);

} // namespace zizo
