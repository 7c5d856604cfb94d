// The shop in Qt. Like shop.py and shop.html it has the controls that programs usually have, and says in its
// title what was done last.

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QFormLayout>
#include <QHBoxLayout>
#include <QLineEdit>
#include <QListWidget>
#include <QMenuBar>
#include <QMessageBox>
#include <QPushButton>
#include <QRadioButton>
#include <QScrollArea>
#include <QSpinBox>
#include <QTabWidget>
#include <QToolButton>
#include <QTreeWidget>

namespace {

// Lays out a form of controls and shows the last thing done to them in the window title, where it
// can be read from outside. The constructor adds the menu, fields, lists and buttons in turn, and
// their signals call tell(), which replaces the title as a whole, so nothing earlier can be read
// from it. The signals are connected after the controls have their first contents, so the title
// starts as "Shop: open".
class Shop : public QWidget {
public:
    Shop() {
        add_menu();
        add_fields();
        add_lists();
        add_buttons();
        tell("open");
    }

private:
    void tell(const QString& what) { setWindowTitle("Shop: " + what); }

    void add_menu() {
        auto* bar = new QMenuBar;
        QMenu* menu = bar->addMenu("Order");
        menu->addAction("Archive", [this] { tell("archived"); });
        // Blocks in the message box until it is answered. The answer is not looked at, so the
        // title stays as it was.
        menu->addAction("Ask", [this] { QMessageBox::question(this, "Question", "Really?"); });
        form_->setMenuBar(bar);
    }

    void add_fields() {
        auto* customer = new QLineEdit;
        auto* copies = new QSpinBox;
        auto* express = new QCheckBox("Express");
        auto* by_ship = new QRadioButton("By ship");
        auto* size = new QComboBox;
        size->addItems({"Small", "Large"});
        connect(customer, &QLineEdit::textChanged, [this](const QString& text) { tell("for " + text); });
        // The text is the number as shown, so 3 gives "Shop: 3 copies".
        connect(copies, &QSpinBox::textChanged, [this](const QString& text) { tell(text + " copies"); });
        // Comes for checking and unchecking alike, and the title is the same for both.
        connect(express, &QCheckBox::toggled, [this] { tell("express"); });
        connect(by_ship, &QRadioButton::toggled, [this] { tell("by ship"); });
        // The chosen text is itself what is told: "Shop: Large".
        connect(size, &QComboBox::currentTextChanged, this, &Shop::tell);
        form_->addRow("Customer", customer);
        form_->addRow("Copies", copies);
        form_->addRow(express, by_ship);
        form_->addRow("Size", size);
    }

    void add_lists() {
        auto* goods = new QListWidget;
        goods->addItems({"Apples", "Pears"});
        auto* tabs = new QTabWidget;
        tabs->addTab(goods, "Goods");
        tabs->addTab(new QWidget, "Remarks");
        auto* tree = new QTreeWidget;
        // The inner item puts "Fruit" at the top of the tree, the outer one puts "Cherry" below
        // it. Each belongs to its parent, and "Cherry" stays out of sight until "Fruit" is
        // expanded.
        new QTreeWidgetItem(new QTreeWidgetItem(tree, {"Fruit"}), {"Cherry"});
        connect(goods, &QListWidget::itemSelectionChanged, [=, this] {
            // A cleared selection has no first item, so it is told as an empty text and the title
            // becomes "Shop: ".
            tell(goods->selectedItems().isEmpty() ? "" : goods->selectedItems()[0]->text());
        });
        connect(tabs, &QTabWidget::currentChanged, [=, this](int tab) { tell(tabs->tabText(tab)); });
        connect(tree, &QTreeWidget::expanded, [this] { tell("expanded"); });
        connect(tree, &QTreeWidget::collapsed, [this] { tell("collapsed"); });
        form_->addRow(tabs, tree);
    }

    void add_buttons() {
        auto* page = new QWidget;
        auto* column = new QVBoxLayout(page);
        // Pushes the button below the 80 pixels that the scroll area shows, so it has to be
        // scrolled into view before it can be clicked.
        column->addSpacing(110);
        column->addWidget(button("Far away", "far away"));
        auto* scrolled = new QScrollArea;
        scrolled->setWidget(page);
        scrolled->setFixedHeight(80);
        form_->addRow(scrolled);
        // Gives three buttons with the same name. Only their place tells them apart beforehand,
        // and the title afterwards: the second tells "deleted 2".
        for (const QString row : {"1", "2", "3"})
            form_->addRow(button("Delete", "deleted " + row));
        QPushButton* refund = button("Refund", "refunded");
        // A disabled button emits no clicks, so "refunded" does not get into the title.
        refund->setEnabled(false);
        form_->addRow(refund);
        auto* row = new QHBoxLayout;
        // InstantPopup opens the menu wherever the button is pressed. MenuButtonPopup, on the next
        // line, has an arrow for the menu and leaves the rest of the button to the click that
        // tells "paid".
        row->addWidget(with_menu("Wrapping", "As a gift", QToolButton::InstantPopup));
        row->addWidget(with_menu("Pay", "With a receipt", QToolButton::MenuButtonPopup));
        form_->addRow(row);
    }

    QPushButton* button(const QString& name, const QString& done) {
        auto* button = new QPushButton(name);
        // The text is copied, since the reference may be gone by the time of the click.
        connect(button, &QPushButton::clicked, [=, this] { tell(done); });
        return button;
    }

    QToolButton* with_menu(const QString& name, const QString& choice,
                           QToolButton::ToolButtonPopupMode mode) {
        auto* button = new QToolButton;
        // setMenu() does not take the menu over, so the button is made its parent here and deletes
        // it.
        auto* menu = new QMenu(button);
        menu->addAction(choice, [=, this] { tell(choice); });
        button->setText(name);
        button->setMenu(menu);
        button->setPopupMode(mode);
        connect(button, &QToolButton::clicked, [this] { tell("paid"); });
        return button;
    }

    QFormLayout* form_ = new QFormLayout(this);
};

} // namespace

int main(int count, char** arguments) {
    QApplication application(count, arguments);
    Shop shop;
    shop.resize(500, 450);
    shop.show();
    return QApplication::exec();
}
