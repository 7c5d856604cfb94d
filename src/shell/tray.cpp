// The system tray icon, by Qt Widgets.
#include "shell/tray.h"

#include "shell/qt_values.h"

namespace zizo {

Tray::Tray(std::string_view icon_png, std::string_view tooltip, const std::vector<TrayItem>& items,
           std::function<void(std::string_view id)> chosen, std::function<void()> clicked) {
    for (const TrayItem& item : items) {
        // An item without text becomes a separator. Its id isn't kept, so set_checked() passes
        // over it.
        if (item.text.empty()) {
            menu_.addSeparator();
            continue;
        }
        QAction* action = menu_.addAction(to_qt(item.text));
        // Without a value in checked the entry has no mark at all; false gives one that is off.
        action->setCheckable(item.checked.has_value());
        action->setChecked(item.checked.value_or(false));
        // The user's click sends triggered, setChecked() doesn't, so set_checked() never calls
        // chosen. The id is copied, as items belongs to the caller.
        QObject::connect(action, &QAction::triggered, &menu_, [chosen, id = item.id] { chosen(id); });
        actions_[item.id] = action;
    }
    icon_.setIcon(picture_from_png(icon_png));
    icon_.setToolTip(to_qt(tooltip));
    icon_.setContextMenu(&menu_);
    QObject::connect(&icon_, &QSystemTrayIcon::activated, &menu_,
                     [clicked](QSystemTrayIcon::ActivationReason reason) {
                         // Other reasons, such as a double or middle click, are ignored.
                         if (reason == QSystemTrayIcon::Trigger) clicked();
                     });
    icon_.show();
}

void Tray::set_checked(std::string_view id, bool checked) {
    if (const auto action = actions_.find(id); action != actions_.end()) action->second->setChecked(checked);
}

} // namespace zizo
