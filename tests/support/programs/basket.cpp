// The shop's basket in Qt. Like basket.py and basket.html it has controls that are easily taken for one
// another, and says in its title what was done last.

#include <QApplication>
#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QTableWidget>
#include <QVBoxLayout>
#include <functional>
#include <vector>

namespace {

// The constructor adds its parts from top to bottom and sets the title last, so a test that sees
// "Basket: open" finds the controls in place. From then on handlers report through tell().
class Basket : public QWidget {
public:
    Basket() {
        add_list();
        add_buttons();
        add_notes();
        add_what_is_covered();
        tell("open");
    }

private:
    void tell(const QString& what) { setWindowTitle("Basket: " + what); }

    QPushButton* button(const QString& name, const std::function<void()>& pressed) {
        auto* button = new QPushButton(name);
        connect(button, &QPushButton::clicked, pressed);
        return button;
    }
    QPushButton* button(const QString& name, const QString& done) {
        return button(name, [=, this] { tell(done); });
    }

    void add_list() {
        list_->setContentsMargins(0, 0, 0, 0);
        column_->addLayout(list_);
        draw_list();
        column_->addWidget(button("Sort", [this] { // in the same rows
            // Rows and buttons stay the same widgets and only the labels change. A "Remove" button
            // found before the sorting therefore removes another article after it: the first row
            // held Apples and now holds Figs.
            std::ranges::reverse(articles_);
            for (int row = 0; row < articles_.size(); ++row)
                names_[row]->setText(articles_[row]);
            tell("sorted");
        }));
    }

    void draw_list() {
        while (QLayoutItem* row = list_->takeAt(0)) {
            // The row may hold the very button whose click led here, so it can't be deleted at
            // once. Hiding takes it out of sight until the event loop deletes it.
            row->widget()->hide();
            row->widget()->deleteLater();
        }
        // The old labels are about to be deleted, and index i of names_ has to match index i of
        // articles_ for the sorting.
        names_.clear();
        for (int row = 0; row < articles_.size(); ++row) {
            auto* line = new QWidget;
            auto* parts = new QHBoxLayout(line);
            parts->setContentsMargins(0, 0, 0, 0);
            parts->addWidget(names_.emplace_back(new QLabel(articles_[row])));
            // The row number is captured by value and is right only until the list changes, which
            // is why everything is drawn anew after a removal. Without Pears, Plums moves from row
            // 2 to row 1 and gets a button that knows this.
            parts->addWidget(button("Remove", [=, this] {
                tell("without " + articles_.takeAt(row));
                draw_list();
            }));
            list_->addWidget(line);
        }
    }

    void add_buttons() {
        auto* start = new QPushButton("Start");
        connect(start, &QPushButton::clicked, [=, this] {
            // Reports the text that was pressed, before it changes: the first click gives "Basket:
            // Start" and leaves a button called "Pause".
            tell(start->text());
            start->setText(start->text() == "Start" ? "Pause" : "Start");
        });
        auto* folded = new QWidget;
        auto* inside = new QVBoxLayout(folded);
        inside->addWidget(button("Forget all", "forgotten"));
        auto* orders = new QTableWidget(1, 1);
        orders->setItem(0, 0, new QTableWidgetItem("Old order"));
        inside->addWidget(orders);
        for (QWidget* each :
             {start, button("Restart", "restarted"), button("Delete account", "account deleted")})
            column_->addWidget(each);
        column_->addWidget(folded);
        // "Forget all" and the old order exist in the window but can't be seen, for tests that
        // must tell hidden controls from visible ones.
        folded->hide();
    }

    void add_notes() {
        auto* notes = new QLineEdit("Monday");
        notes->setAccessibleName("Notes");
        // textEdited is sent for the user's edits but not for setText(), so "Next page" changes
        // the field without a "noted Tuesday".
        connect(notes, &QLineEdit::textEdited, [this](const QString& text) { tell("noted " + text); });
        column_->addWidget(notes);
        column_->addWidget(button("Next page", [=, this] {
            notes->setText("Tuesday");
            tell("next page");
        }));
    }

    void add_what_is_covered() {
        auto* size = new QComboBox;
        auto* name = new QLabel("Size");
        // The buddy gives the box its accessible name, as it has no text of its own to be found
        // by.
        name->setBuddy(size);
        size->addItems({"Small", "Medium", "Large"});
        connect(size, &QComboBox::currentTextChanged, this, &Basket::tell);
        column_->addWidget(name);
        column_->addWidget(size);
        column_->addWidget(button("Amount", "amount"));
        auto* place = new QWidget;
        place->setFixedHeight(40);
        // Both buttons fill the same place. The later child lies on top, so a click there gives
        // "bought", and "Gift wrap" is covered though not hidden.
        for (QPushButton* each : {button("Gift wrap", "wrapped"), button("Buy now", "bought")}) {
            each->setParent(place);
            each->setGeometry(0, 0, 300, 40);
        }
        column_->addWidget(place);
    }

    QVBoxLayout* column_ = new QVBoxLayout(this);
    QVBoxLayout* list_ = new QVBoxLayout;
    QStringList articles_{"Apples", "Pears", "Plums", "Figs"};
    std::vector<QLabel*> names_;
};

} // namespace

int main(int count, char** arguments) {
    QApplication application(count, arguments);
    Basket basket;
    basket.resize(400, 450);
    basket.show();
    return QApplication::exec();
}
