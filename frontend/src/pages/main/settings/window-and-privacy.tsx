import { Button } from "../../../ui/button";
import { Segment, Switch } from "../../../ui/controls";
import type { SettingRow } from "../../../ui/setting";
import { quit } from "../run/quit";
import { useWindowPrefs } from "./window-prefs";

const banner = [
    { value: "always", name: "Always" },
    { value: "auto", name: "When it matters" },
    { value: "never", name: "Never" },
] as const;

export function useWindowAndPrivacy(): readonly SettingRow[] {
    const [prefs, change] = useWindowPrefs();
    if (!prefs) return [];
    return [
        {
            name: "Show in the taskbar",
            alsoCalled: "dock, panel, icon",
            why: "Without it the tray and a second start bring Zizo back.",
            control: (
                <Switch on={!prefs.hide_from_taskbar} onChange={(on) => change({ hide_from_taskbar: !on })} />
            ),
        },
        {
            name: "Start in the background",
            alsoCalled: "startup, autostart, login, boot, launch, minimized",
            why: "No window opens; the shortcuts work at once.",
            control: (
                <Switch
                    on={prefs.start_in_background}
                    onChange={(on) => change({ start_in_background: on })}
                />
            ),
        },
        {
            name: "Banner while Zizo works",
            alsoCalled: "notifications, indicator",
            why: "When it matters: while Zizo uses the mouse and the keyboard. An open microphone always shows it.",
            control: (
                <Segment
                    options={banner}
                    value={prefs.working_banner}
                    onChange={(working_banner) => change({ working_banner })}
                />
            ),
        },
        {
            name: "Hide from screen sharing",
            alsoCalled: "screenshots, recording",
            why: "On X11 every program can see every window.",
            missing: true,
        },
        {
            name: "Share usage statistics",
            alsoCalled: "telemetry, analytics, tracking, data",
            why: "Tells the maker which features are used.",
            control: (
                <Switch on={prefs.share_usage_stats} onChange={(on) => change({ share_usage_stats: on })} />
            ),
        },
        {
            name: "Quit Zuze Vuvurar",
            alsoCalled: "exit, close, shut down",
            why: "Ends all that Zizo is doing. Closing the window only hides it.",
            control: (
                <Button kind="line" onClick={quit}>
                    Quit
                </Button>
            ),
        },
    ];
}
