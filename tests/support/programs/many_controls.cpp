// A window with 2,000 controls, to measure how fast they are found.

#include <QApplication>
#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScrollArea>

// Fills a scrolled grid with 500 rows of a label, a text field, a check box and a button, named by
// their row from 0 to 499. Most rows lie outside the 800 by 600 window, yet their controls exist
// from the start.
int main(int count, char** arguments) {
    QApplication application(count, arguments);
    QScrollArea window;
    window.setWindowTitle("Many controls");
    auto* page = new QWidget;
    auto* grid = new QGridLayout(page);
    for (int row = 0; row < 500; ++row) {
        const QString number = QString::number(row);
        grid->addWidget(new QLabel("Article " + number), row, 0);
        grid->addWidget(new QLineEdit("Text " + number), row, 1);
        grid->addWidget(new QCheckBox("Wanted " + number), row, 2);
        grid->addWidget(new QPushButton("Order " + number), row, 3);
    }
    // The page has its layout and controls by now, so the scroll area can take its full size from
    // them.
    window.setWidget(page);
    window.resize(800, 600);
    window.show();
    return QApplication::exec();
}
