#pragma once

#include "base/json.h"
#include "desktop/desktop_state.h"
#include "platform/accessibility.h"

#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zizo {

struct ElementQuery {
    std::string query, role; // empty: any
    std::size_t limit = 40;
    bool include_all = false; // also what nobody can click or fill
};

// Which element the model means.
struct ElementTarget {
    std::string name, role;
    std::optional<FoundElement> seen{}; // under the id that was given
};

// Blank texts count as not given.
Result<ElementTarget> resolve_element_target(const DesktopState& run, std::string_view id,
                                             std::string_view name, std::string_view role);

// Finds the controls of one window, and only reads. An id stands for the very element that a search found
// under it, a name for the only control that is called so: what can't be told for sure isn't found, and the
// model gets the choice.
class ElementFinder {
public:
    ElementFinder(Accessibility& accessibility, DesktopState& run, DesktopWindow window,
                  std::stop_token stop = {})
        : accessibility_(accessibility), run_(run), window_(std::move(window)), stop_(std::move(stop)) {}

    Result<std::vector<ElementRecord>> find_elements(const ElementQuery& query);
    Result<ElementRecord> locate_element(const ElementTarget& target) {
        return TRY(find_meant(target)).record;
    }
    // Where a dialog within the window is just opening, when it has come into sight.
    Result<FoundElement> await_element(const ElementTarget& target);
    bool finds_nothing_at_all(); // that is used, whatever it is called

protected:
    using Nodes = std::vector<AccessibleNode>;
    using Condition = std::function<bool(const AccessibleNode&)>;
    static constexpr Milliseconds time_to_act = 3s, time_to_show = 1500ms;

    enum class Use { any, takes_value };
    Result<FoundElement> find_meant(const ElementTarget& target, Use use = Use::any);
    FoundElement placed(AccessibleNode node) const;
    std::optional<FoundElement> look_again(const FoundElement& element);
    // None: it doesn't come to be so in that time.
    std::optional<FoundElement> wait_until(const FoundElement& element, const Condition& holds,
                                           Milliseconds limit = time_to_show);
    bool comes_true(const std::function<bool()>& holds, Milliseconds limit = time_to_show);
    // None where its program doesn't answer.
    Nodes ask(const Accessibility::Question& question) {
        return accessibility_.descendants(window_.id, question, stop_).value_or(Nodes());
    }
    Nodes in_sight(std::vector<ControlType> types);
    void note_pictured_values();
    static std::unexpected<Failure> stopped() { return fail("Stopped.", FailureKind::stopped); }

    Accessibility& accessibility_;
    DesktopState& run_;
    const DesktopWindow window_;
    const std::stop_token stop_;

private:
    Result<std::vector<FoundElement>> collect(const ElementQuery& query, std::size_t enough);
    const FoundElement& remember(FoundElement element); // under a new id
    Result<> check_unchanged(const FoundElement& seen, FoundElement& now);
    Result<FoundElement> find_named(const ElementTarget& target, Use use);
    std::optional<FoundElement> find_successor(const FoundElement& seen);
    void note_rows(std::vector<FoundElement>& found);
    std::string offer(std::vector<FoundElement> choice);
};

Json elements_to_json(const std::vector<ElementRecord>& records);
std::string called(const ElementRecord& element); // button "Send"
std::string capitalize_first(std::string_view text);

} // namespace zizo
