/*
 * Converts UTF-8 text to Qt's strings and back, and PNG bytes to a pixmap.
 */
#pragma once

#include <QPixmap>
#include <QString>
#include <string>
#include <string_view>

// Our values as Qt has them.
namespace zizo {

inline QString to_qt(std::string_view text) { return QString::fromUtf8(text.data(), qsizetype(text.size())); }

inline std::string from_qt(const QString& text) { return text.toStdString(); }

inline QPixmap picture_from_png(std::string_view png) {
    QPixmap picture;
    // Bytes that can't be read as PNG leave the picture null.
    picture.loadFromData(reinterpret_cast<const uchar*>(png.data()), uint(png.size()), "PNG");
    return picture;
}

} // namespace zizo
