import { Segment } from "../../../ui/controls";
import type { SettingRow } from "../../../ui/setting";
import { chooseTheme, useThemeChoice } from "../../../ui/theme";

const themes = [
    { value: "system", name: "Like the system" },
    { value: "light", name: "Light" },
    { value: "dark", name: "Dark" },
] as const;

export function useLook(): readonly SettingRow[] {
    return [
        {
            name: "Light or dark",
            alsoCalled: "dark mode, night mode, theme, appearance, colors, colours",
            why: "All windows follow at once.",
            control: <Segment options={themes} value={useThemeChoice()} onChange={chooseTheme} />,
        },
    ];
}
