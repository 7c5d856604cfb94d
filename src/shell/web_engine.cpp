// Qt WebEngine's profile and Chromium's switches.
#include "shell/web_engine.h"

#include "shell/qt_values.h"

#include <QWebEngineSettings>
#include <unistd.h>

namespace zizo {

QStringList web_engine_arguments() {
    QStringList arguments = {
        "--webEngineArgs",
        // Hidden pages go on as fast as the shown ones: events reach them, and runs are led from them.
        "--disable-background-timer-throttling",
        "--disable-renderer-backgrounding",
        "--disable-backgrounding-occluded-windows",
        // What pages keep is on the disk within a second, not a minute: a crash must not cost what was typed.
        "--enable-aggressive-domstorage-flushing",
        // One process for the five pages.
        "--process-per-site",
    };
    // The sandbox refuses to work for root.
    if (geteuid() == 0) arguments << "--no-sandbox";
    return arguments;
}

std::unique_ptr<QWebEngineProfile> page_profile(const std::filesystem::path& folder) {
    // A name makes it lasting.
    auto profile = std::make_unique<QWebEngineProfile>("pages");
    profile->setPersistentStoragePath(to_qt((folder / "storage").string()));
    profile->setCachePath(to_qt((folder / "cache").string()));
    profile->setHttpCacheType(QWebEngineProfile::NoCache);
    profile->setPersistentCookiesPolicy(QWebEngineProfile::NoPersistentCookies);

    QWebEngineSettings& settings = *profile->settings();
    settings.setAttribute(QWebEngineSettings::AutoLoadIconsForPage, false);
    settings.setAttribute(QWebEngineSettings::ErrorPageEnabled, false);
    settings.setAttribute(QWebEngineSettings::FocusOnNavigationEnabled, false);
    settings.setAttribute(QWebEngineSettings::JavascriptCanAccessClipboard, true);
    settings.setAttribute(QWebEngineSettings::PlaybackRequiresUserGesture, false);
    settings.setAttribute(QWebEngineSettings::PluginsEnabled, true); // the engine's own PDF viewer is one
    return profile;
}

} // namespace zizo
