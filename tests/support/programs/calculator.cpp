// A window in which no field has the keyboard, for tests that type there. Started as "calculator" its digits
// press buttons; as "drawing" the first letter leads the keyboard to the command line, and follows it there;
// so it does as "dialog", which belongs to another window; as "list" the letter A opens a dialog with a
// field. Its title ends with what has arrived.

#include <QApplication>
#include <QDialog>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QThread>
#include <QTimer>
#include <QVBoxLayout>

class Drawing : public QWidget {
public:
    explicit Drawing(QLineEdit* commands) : commands_(commands) { setFocusPolicy(Qt::StrongFocus); }

protected:
    void keyPressEvent(QKeyEvent* event) override {
        QThread::msleep(20); // the next keys are there when it has come to this one
        commands_->setFocus();
        QTimer::singleShot(0, commands_, [this, letter = event->text()] { commands_->insert(letter); });
    }

private:
    QLineEdit* commands_;
};

int main(int count, char** arguments) {
    QApplication application(count, arguments);
    QWidget behind;
    QWidget window;
    const auto show = [&](const QString& arrived) { window.setWindowTitle("Typed: " + arrived); };
    show("");
    auto* rows = new QVBoxLayout(&window);
    if (application.arguments().last() == "calculator") {
        auto* display = new QLabel;
        rows->addWidget(display);
        for (const QChar digit : QString("0123456789+")) {
            auto* button = new QPushButton(digit);
            button->setShortcut(QKeySequence(digit));
            QObject::connect(button, &QPushButton::clicked, [=] {
                display->setText(display->text() + digit);
                show(display->text());
            });
            rows->addWidget(button);
        }
    } else if (application.arguments().last() == "list") {
        auto* add = new QPushButton("Add");
        add->setShortcut(QKeySequence("A"));
        QObject::connect(add, &QPushButton::clicked, [&] {
            QDialog dialog(&window);
            QLineEdit name(&dialog);
            QObject::connect(&name, &QLineEdit::textChanged, show);
            dialog.exec();
        });
        rows->addWidget(add);
    } else {
        auto* commands = new QLineEdit;
        auto* drawing = new Drawing(commands);
        rows->addWidget(drawing);
        rows->addWidget(commands);
        QObject::connect(commands, &QLineEdit::textChanged, show);
        drawing->setFocus();
    }
    if (application.arguments().last() == "dialog") {
        behind.show();
        window.setParent(&behind, Qt::Dialog);
    }
    window.resize(400, 500);
    window.show();
    return QApplication::exec();
}
