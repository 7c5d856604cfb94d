// File dialogs of Qt Widgets.
#include "shell/dialogs.h"

#include "shell/qt_values.h"

#include <QFileDialog>
#include <QFileInfo>

namespace zizo {

namespace {

// Builds Qt's filter syntax: the name "Images" with the extensions "png" and "jpg" gives "Images
// (*.png *.jpg)". An entry without an extension list is skipped.
QStringList name_filters(const Json& options) {
    QStringList filters;
    const Json* given = member(options, "filters");
    if (!given || !given->is_array()) return filters;
    for (const Json& filter : *given) {
        QStringList patterns;
        const Json* extensions = member(filter, "extensions");
        if (!extensions || !extensions->is_array()) continue;
        for (const Json& extension : *extensions)
            if (extension.is_string()) patterns << "*." + to_qt(extension.get_ref<const std::string&>());
        filters << to_qt(text_member(filter, "name").value_or("Files")) + " (" + patterns.join(' ') + ")";
    }
    return filters;
}

QFileDialog* file_dialog(QWidget& window, const Json& options) {
    auto* dialog = new QFileDialog(&window, to_qt(text_member(options, "title").value_or("")));
    // The dialog deletes itself once closed, so callers keep no pointer to it after show().
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setWindowFlag(Qt::WindowStaysOnTopHint); // as the window that asks
    if (const QStringList filters = name_filters(options); !filters.isEmpty())
        dialog->setNameFilters(filters);
    dialog->setDirectory(QDir::home());
    if (const auto path = text_member(options, "defaultPath"); path && !path->empty()) {
        const QFileInfo start(QDir::home(), to_qt(*path)); // a bare name: not where we were started
        if (start.isDir()) {
            dialog->setDirectory(start.filePath());
        } else {
            // When the folder does not exist the dialog stays in the home directory, but the file
            // name is still suggested.
            if (start.dir().exists()) dialog->setDirectory(start.dir());
            dialog->selectFile(start.fileName());
        }
    }
    return dialog;
}

void show(QFileDialog* dialog, bool several, DialogAnswer answer) {
    // DialogAnswer can only be moved; behind a shared pointer the lambda stays copyable and can
    // call it although its own captures are const.
    auto shared = std::make_shared<DialogAnswer>(std::move(answer));
    QObject::connect(dialog, &QDialog::finished, dialog, [dialog, several, shared](int result) {
        // Stays null unless the dialog is accepted, which is how a cancelled dialog answers.
        Json chosen;
        if (result == QDialog::Accepted) {
            for (const QString& path : dialog->selectedFiles())
                chosen.push_back(from_qt(path));
            if (!several) chosen = Json(chosen.front());
        }
        (*shared)(std::move(chosen));
    });
    // Returns at once; the answer comes later through the finished signal.
    dialog->open();
}

} // namespace

void open_dialog(QWidget& window, const Json& options, DialogAnswer answer) {
    // Also decides the answer's form: with "directory" and "multiple" both set, one folder is
    // chosen but it arrives in an array.
    const bool several = bool_member(options, "multiple").value_or(false);
    QFileDialog* dialog = file_dialog(window, options);
    if (bool_member(options, "directory").value_or(false))
        dialog->setFileMode(QFileDialog::Directory);
    else
        dialog->setFileMode(several ? QFileDialog::ExistingFiles : QFileDialog::ExistingFile);
    show(dialog, several, std::move(answer));
}

void save_dialog(QWidget& window, const Json& options, DialogAnswer answer) {
    QFileDialog* dialog = file_dialog(window, options);
    dialog->setAcceptMode(QFileDialog::AcceptSave);
    // A save dialog answers with a single path, never an array.
    show(dialog, false, std::move(answer));
}

} // namespace zizo
