// A window with one control of each kind, for tests that use other programs. Whatever happens in it stands in
// the file that it was started with.

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QFile>
#include <QFormLayout>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QSaveFile>
#include <QSlider>
#include <QTimer>

// Needs the path of the report file as its first argument. The controls live until the event loop
// ends, so the handlers may capture local variables by reference.
int main(int count, char** arguments) {
    QApplication application(count, arguments);
    QWidget window;
    window.setWindowTitle("Order form");
    auto* form = new QFormLayout(&window);

    auto* name = new QLineEdit;
    auto* number = new QLineEdit("A-17");
    number->setReadOnly(true);
    auto* password = new QLineEdit("open sesame");
    password->setEchoMode(QLineEdit::Password);
    auto* notes = new QPlainTextEdit;
    // Tab is typed into the notes as a character instead of leading to the next control.
    notes->setTabChangesFocus(false);
    auto* express = new QCheckBox("Express delivery");
    auto* size = new QComboBox;
    size->addItems({"Small", "Large"});
    auto* amount = new QSlider(Qt::Horizontal);
    auto* goods = new QListWidget;
    goods->addItems({"Apples", "Pears", "Plums"});
    auto* send = new QPushButton("Send order");
    auto* cancel = new QPushButton("Cancel order");
    cancel->setEnabled(false);
    form->addRow("Customer", name);
    form->addRow("Number", number);
    form->addRow("Password", password);
    form->addRow("Notes", notes);
    form->addRow(express);
    form->addRow("Size", size);
    form->addRow("Amount", amount);
    form->addRow("Goods", goods);
    form->addRow(send);
    form->addRow(cancel);

    int orders = 0;
    QObject::connect(send, &QPushButton::clicked, [&] { ++orders; });
    QString written;
    QTimer writer;
    // Polls the controls instead of listening to each of them, so a change counts however it was
    // made. The first report is written without any action, since written starts out empty.
    QObject::connect(&writer, &QTimer::timeout, [&] {
        // The list allows one selected item at a time, so the front one is the whole choice.
        const auto chosen = goods->selectedItems();
        const QString now =
            QString("customer=%1\nexpress=%2\nsize=%3\namount=%4\ngoods=%5\norders=%6\nnotes=%7")
                .arg(name->text())
                .arg(express->isChecked())
                .arg(size->currentText())
                .arg(amount->value())
                .arg(chosen.isEmpty() ? QString() : chosen.front()->text())
                .arg(orders)
                .arg(notes->toPlainText());
        // Leaves the file alone while nothing has changed since the last successful report.
        if (now == written) return;
        // Writes to a temporary file that replaces the real one on commit, so a test that reads
        // meanwhile never finds half a report.
        QSaveFile file(arguments[1]);
        // The text is remembered only after the commit. If a step fails, the next tick tries
        // again.
        if (file.open(QIODevice::WriteOnly) && file.write(now.toUtf8()) >= 0 && file.commit()) written = now;
    });
    writer.start(20);
    window.resize(600, 700);
    window.show();
    // Typing goes to the notes from the start, not to the first field of the form.
    notes->setFocus();
    return QApplication::exec();
}
