#pragma once

#include <QStringList>
#include <QWebEngineProfile>
#include <filesystem>
#include <memory>

namespace zizo {

// What the web engine has to be told on the application's command line. Not by the environment: that would
// reach every program that the user starts from ours.
QStringList web_engine_arguments();

// What the five pages share. Keeps their storage in the folder.
std::unique_ptr<QWebEngineProfile> page_profile(const std::filesystem::path& folder);

} // namespace zizo
