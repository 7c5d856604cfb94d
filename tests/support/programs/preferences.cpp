// The preferences of preferences.py, in Qt: it calls the fields in a group after the group, and learns of a
// text only when it is entered by keys.

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QCompleter>
#include <QDialog>
#include <QFile>
#include <QFormLayout>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMap>
#include <QMenu>
#include <QMenuBar>
#include <QPushButton>
#include <QScrollArea>
#include <QSpinBox>
#include <QTimeEdit>
#include <QToolBar>

namespace {

// Writes what is done to its controls into the file that the program gets as its first argument,
// which therefore must be given. The constructor builds the window from top to bottom into
// column_, and the signals of the controls end in hold(), which keeps the last value of each key
// in held_ and writes them all out. The menu bar has to come before add_rows(), which connects to
// selected_. Values that the controls start with are not written, as the signals are connected
// after these are set.
class Preferences : public QWidget {
public:
    Preferences() {
        setWindowTitle("Preferences");
        auto* bar = new QMenuBar;
        auto* file = bar->addMenu("File");
        file->addAction("Save As...", [this] { ask_for_name(); });
        // Shares its key with the "Remove" of a row, so the file tells only which of the two came
        // last.
        file->addAction("Remove", [this] { hold("removed", "all"); });
        selected_ = bar->addMenu("Selected");
        column_->setMenuBar(bar);
        auto* tools = new QToolBar;
        QAction* grid = tools->addAction("Grid", [this] { hold("grid", "shown"); });
        grid->setCheckable(true);
        column_->addWidget(tools);
        add_fields();
        add_lists();
        add_rows();
        add_notes();
    }

private:
    void hold(const QString& key, const QString& value) {
        held_[key] = value;
        QFile file(QApplication::arguments()[1]);
        // Opening empties the file, so all that is held has to be written again each time. If it
        // fails, the value stays in held_ and goes out with the next call that succeeds.
        if (!file.open(QFile::WriteOnly)) return;
        // The map goes by its keys in order, not by time: "limit=5" comes before "limited=False",
        // whichever was changed first.
        for (auto each = held_.cbegin(); each != held_.cend(); ++each)
            file.write((each.key() + "=" + each.value() + "\n").toUtf8());
    }

    void ask_for_name() {
        QDialog dialog(this);
        dialog.setWindowTitle("Save as");
        auto* name = new QLineEdit;
        auto* save = new QPushButton("Save");
        auto* column = new QVBoxLayout(&dialog);
        column->addWidget(new QLabel("File name"));
        column->addWidget(name);
        column->addWidget(save);
        connect(save, &QPushButton::clicked, &dialog, &QDialog::accept);
        // exec() runs its own event loop until the dialog is closed. Only "Save" accepts, so
        // closing it otherwise holds nothing, while an empty name is held as "saved as=". The
        // field is read before the dialog goes and deletes it.
        if (dialog.exec() == QDialog::Accepted) hold("saved as", name->text());
    }

    void add_fields() {
        auto* name = new QLineEdit;
        name->setCompleter(new QCompleter({"ledger"}, name));
        auto* limited = new QCheckBox("Most connections");
        auto* limit = new QSpinBox;
        // The spin box starts at 0, which lies in this range, so -1 is reached with one step down.
        limit->setRange(-1, 900);
        limited->setChecked(true);
        connect(name, &QLineEdit::textEdited, [this](const QString& text) { hold("database", text); });
        connect(limited, &QCheckBox::toggled, [this](bool is) { hold("limited", is ? "True" : "False"); });
        connect(limit, &QSpinBox::valueChanged, [this](int is) { hold("limit", QString::number(is)); });
        auto* pause = new QSpinBox;
        pause->setSuffix(" minutes");
        // The number comes without the suffix: "5 minutes" is held as "pause=5".
        connect(pause, &QSpinBox::valueChanged, [this](int is) { hold("pause", QString::number(is)); });
        auto* start = new QTimeEdit(QTime(8, 0));
        start->setDisplayFormat("HH:mm");
        // This signal also comes when the field merely loses the focus. The comparison keeps a
        // visit that leaves 08:00 as it is from being held as a change.
        connect(start, &QTimeEdit::editingFinished, [=, this] {
            if (start->time() != QTime(8, 0)) hold("start", start->text());
        });
        auto* group = new QGroupBox("Account");
        auto* fields = new QGridLayout(group);
        // These labels are nobody's buddy, so only their place to the left tells which field they
        // name. For the limit the check box stands there instead.
        fields->addWidget(new QLabel("Database Name:"), 0, 0);
        fields->addWidget(name, 0, 1);
        fields->addWidget(limited, 1, 0);
        fields->addWidget(limit, 1, 1);
        fields->addWidget(new QLabel("Pause"), 2, 0);
        fields->addWidget(pause, 2, 1);
        fields->addWidget(new QLabel("Start"), 3, 0);
        fields->addWidget(start, 3, 1);
        column_->addWidget(group);
    }

    void add_lists() {
        auto* size = new QComboBox;
        size->addItems({"Small", "Large"});
        for (int number = 0; number < 100; ++number)
            size->addItem(QString("A%1").arg(number));
        // Comes after "Small", "Large" and A0 to A99, so its index is 102, far down the opened
        // list.
        size->addItem("US Letter");
        // Connected only now, because the first item added becomes the current one and would be
        // held as "size=Small".
        connect(size, &QComboBox::currentTextChanged, [this](const QString& text) { hold("size", text); });
        auto* owner = new QComboBox;
        owner->setEditable(true);
        owner->addItems({"Bob", "Zoë"});
        // Reports typed text as well as a chosen item, so an owner who is not in the list is held
        // too.
        connect(owner, &QComboBox::editTextChanged, [this](const QString& text) { hold("owner", text); });
        auto* row = new QHBoxLayout;
        row->addWidget(new QLabel("Paper size"));
        row->addWidget(size);
        row->addWidget(new QLabel("Owner"));
        row->addWidget(owner);
        column_->addLayout(row);
    }

    void add_rows() {
        auto* rows = new QListWidget;
        for (int number = 0; number < 200; ++number)
            rows->addItem(QString("Row %1").arg(number));
        rows->setFixedHeight(120);
        // Without this policy the list would not emit customContextMenuRequested, and the menu
        // below would never open.
        rows->setContextMenuPolicy(Qt::CustomContextMenu);
        // Both actions belong to the window and are shared by the context menu and the "Selected"
        // menu. Only "Remove" is connected to something.
        auto* rename = new QAction("Rename", this);
        auto* remove = new QAction("Remove", this);
        connect(remove, &QAction::triggered, [this] { hold("removed", "row"); });
        connect(rows, &QListWidget::customContextMenuRequested, [=, this](QPoint place) {
            auto* menu = new QMenu(this);
            menu->addActions({rename, remove});
            // The place is relative to the viewport, not to the list with its frame, so it is the
            // viewport that maps it to the screen.
            menu->exec(rows->viewport()->mapToGlobal(place));
        });
        // The menu stays empty until it is first opened. Opening it again doubles nothing, since
        // Qt moves an action that a widget already has instead of adding it twice.
        connect(selected_, &QMenu::aboutToShow, [=, this] { selected_->addActions({rename, remove}); });
        connect(rows, &QListWidget::itemSelectionChanged, [=, this] {
            // The signal also comes when the selection is cleared; then there is no first item to
            // read, and the last row stays held.
            if (!rows->selectedItems().isEmpty()) hold("row", rows->selectedItems()[0]->text());
        });
        column_->addWidget(rows);
    }

    void add_notes() {
        auto* notes = new QWidget;
        auto* fields = new QFormLayout(notes);
        for (int number = 1; number <= 30; ++number) {
            auto* note = new QLineEdit;
            const QString name = QString("Note %1").arg(number);
            // The name is copied into the handler, because the variable ends with each turn of the
            // loop. Typing in the seventh field holds "Note 7".
            connect(note, &QLineEdit::textEdited, [=, this](const QString& text) { hold(name, text); });
            fields->addRow(name, note);
        }
        auto* reminders = new QGroupBox("Reminders");
        // A checkable group starts checked, and unchecking it disables the "Add" button within.
        reminders->setCheckable(true);
        connect(reminders, &QGroupBox::toggled,
                [this](bool is) { hold("reminders", is ? "True" : "False"); });
        (new QVBoxLayout(reminders))->addWidget(new QPushButton("Add"));
        column_->addWidget(reminders);
        auto* area = new QScrollArea;
        area->setWidget(notes);
        area->setWidgetResizable(true);
        // Shows only the first few of the 30 notes; the others must be scrolled to.
        area->setFixedHeight(90);
        column_->addWidget(area);
    }

    QMap<QString, QString> held_;
    QMenu* selected_ = nullptr;
    // Made before the body of the constructor runs, and with the window as parent, so it is
    // already the window's layout when the first bar is added.
    QVBoxLayout* column_ = new QVBoxLayout(this);
};

} // namespace

int main(int count, char** arguments) {
    QApplication application(count, arguments);
    Preferences preferences;
    preferences.show();
    return QApplication::exec();
}
