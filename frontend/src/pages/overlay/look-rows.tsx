import { Button } from "../../ui/button";
import { Fader, Segment, Switch } from "../../ui/controls";
import type { SettingRow } from "../../ui/setting";
import { look, usualLook } from "./look";

const presets = [
    { value: "solid", name: "Solid", look: { alpha: 100, shine: false } },
    { value: "glass", name: "Glass", look: { alpha: 72, shine: true } },
    { value: "clear", name: "Clear", look: { alpha: 40, shine: true } },
];

// The same in the Lens and in the settings.
export function useLookRows(): readonly SettingRow[] {
    const { alpha, shine, halo } = look.use();
    const preset = presets.find(({ look }) => look.alpha === alpha && look.shine === shine);
    const choose = (wanted: string) => look.change(presets.find(({ value }) => value === wanted)!.look);
    return [
        {
            name: "Look of the ask box",
            control: (
                <>
                    <Button onClick={() => look.change(usualLook)}>Reset</Button>
                    <Segment options={presets} value={preset?.value ?? ""} onChange={choose} />
                </>
            ),
        },
        {
            name: "Opacity",
            alsoCalled: "transparency, see through",
            why: "Without a compositor it stays solid.",
            control: (
                <>
                    <Fader min={10} max={100} value={alpha} onChange={(alpha) => look.change({ alpha })} />
                    <span className="note value">{alpha} %</span>
                </>
            ),
        },
        { name: "Glass shine", control: <Switch on={shine} onChange={(shine) => look.change({ shine })} /> },
        {
            name: "Keep text readable over a sharp page",
            why: "A halo behind the text, below 70 % opacity.",
            control: <Switch on={halo} onChange={(halo) => look.change({ halo })} />,
        },
    ];
}
