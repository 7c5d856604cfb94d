/*
 * Runs axe-core inside a driven page and returns its findings as text, one broken rule to a line
 * with the start of each element's HTML, or an empty string if there are none.
 */
#pragma once

#include "base/files.h"
#include "end-to-end/running_program.h"

namespace zizo {

// What axe-core holds for critical or serious in a page as it stands.
inline std::string barriers_in(DrivenPage& page) {
    // Loaded once per page. The line break before the closing brace keeps a comment at the
    // script's end from swallowing it.
    if (page.run("typeof axe") == "undefined")
        page.run("(() => {" + read_file(TEST_PEERS "/node_modules/axe-core/axe.min.js").value() + "\n})()");
    // Half faded text could be judged wrongly, so animations that play once are waited for.
    // Endless ones never finish and are left out; `allSettled` also accepts cancelled ones.
    page.run("Promise.allSettled(document.getAnimations().filter(one => one.effect.getTiming().iterations "
             "=== 1).map(one => one.finished))");
    return page.run(
        "axe.run({ resultTypes: ['violations'], preload: false }).then(({ violations }) => violations"
        "  .filter(({ impact }) => impact === 'critical' || impact === 'serious')"
        "  .map(({ id, nodes }) => id + ': ' + nodes.map(({ html }) => html.slice(0, 120))).join('\\n'))");
}

} // namespace zizo
