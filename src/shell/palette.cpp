/*
 * Builds Qt's palette for a dark or a light look from one set of six colours, chosen by a single
 * flag.
 */
#include "shell/palette.h"

namespace zizo {

QPalette page_palette(bool dark) {
    const QColor bench(dark ? 0x1c2125 : 0xe8ecee), plate(dark ? 0x15191c : 0xfcfdfd),
        raised(dark ? 0x22282c : 0xffffff), ink(dark ? 0xe4e9ec : 0x12181c),
        quiet_ink(dark ? 0x8b979f : 0x59656d), selected(dark ? 0x3a444b : 0xd3d9dd);
    QPalette palette(raised, bench);
    palette.setColor(QPalette::Base, plate);
    palette.setColor(QPalette::AlternateBase, bench);
    palette.setColor(QPalette::Highlight, selected);
    palette.setColor(QPalette::PlaceholderText, quiet_ink);
    // The first setColor writes the ink to all colour groups, so the Disabled group has to be
    // overwritten after it, or greyed text would look enabled.
    for (const auto text :
         {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::HighlightedText}) {
        palette.setColor(text, ink);
        palette.setColor(QPalette::Disabled, text, quiet_ink);
    }
    return palette;
}

} // namespace zizo
