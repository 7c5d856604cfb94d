#pragma once

#include "shell/shell.h"

#include <QMenu>
#include <QSystemTrayIcon>
#include <map>

namespace zizo {

class Tray {
public:
    Tray(std::string_view icon_png, std::string_view tooltip, const std::vector<TrayItem>& items,
         std::function<void(std::string_view id)> chosen, std::function<void()> clicked);

    // It also appears when the desktop's place for it comes later, as it does at log-in.
    static bool has_place() { return QSystemTrayIcon::isSystemTrayAvailable(); }
    void set_checked(std::string_view id, bool checked);

private:
    QMenu menu_;
    std::map<std::string, QAction*, std::less<>> actions_;
    QSystemTrayIcon icon_;
};

} // namespace zizo
