import { expect, test } from "vitest";

import { partsFromNumbers } from "../src/content/diagram-size";

// A page draws in its only thread: a second for each thousand parts.
test.each([
    ['packet-beta\n0-319999999: "x"', true],
    ['packet\n+99999999: "x"', true],
    ['%%{init: {"packet": {"bitsPerRow": 1}}}%%\npacket-beta\n0-9999: "x"', true],
    ['packet-beta\n0-15: "Source Port"\n16-31: "Destination Port"\n32-63: "Sequence Number"', false],
    ["block-beta\ncolumns 3\na space:9999999 b", true],
    ["block-beta\ncolumns 3\na:3 space:2 b", false],
    ["radar-beta\naxis a, b, c\ncurve x{1,2,3}\nticks 9999999", true],
    ["gantt\nexcludes 2026-01-01\nsection A\nB: 2026-01-01, 99999999d", true],
    ["gantt\ntickInterval 1hour\nsection A\nB: 2026-01-01, 2027-01-01", true],
    ["gantt\nexcludes weekends\ntickInterval 1week\nsection A\nB: 2026-01-01, 2027-01-01", false],
    ['pie\n"Visitors": 319999999', false],
    ["flowchart LR\na[space:9999999] --> b", false],
])("%s is too much to draw: %s", (source, isTooMuch) => {
    expect(partsFromNumbers(source) > 2000).toBe(isTooMuch);
});
