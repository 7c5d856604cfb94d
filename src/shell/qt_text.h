/*
 * Converts between UTF-8 text and Qt's UTF-16 strings, copying each way.
 */
#pragma once

#include <QString>
#include <string>
#include <string_view>

namespace zizo {

inline QString to_qt(std::string_view text) { return QString::fromUtf8(text.data(), qsizetype(text.size())); }

inline std::string from_qt(const QString& text) { return text.toStdString(); }

} // namespace zizo
