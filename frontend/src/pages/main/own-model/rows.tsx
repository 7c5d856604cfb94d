import "./own-model.css";

import type { ResearchConfigView } from "../../../native/own-model";
import { Segment, Switch } from "../../../ui/controls";
import { DraftField, DraftText } from "../../../ui/draft-field";
import { Select } from "../../../ui/menu";
import type { SettingRow } from "../../../ui/setting";
import { change, useOwnModelConfig } from "./config";
import { NumberField, TokenField } from "./fields";
import { useConnectionRow, useServerRow } from "./server";

const presets = [
    { value: "quality", name: "Quality" },
    { value: "fast", name: "Fast" },
] as const;

function contextSizes(chosen: number) {
    return [...new Set([0, 4096, 8192, 16384, 32768, chosen])]
        .sort((one, other) => one - other)
        .map((tokens) => ({
            value: String(tokens),
            name: tokens ? `${Math.round(tokens / 1024)}k tokens` : "Automatic",
        }));
}

// For a control that shows a part of the configuration, and changes it.
const partOf = <Name extends keyof ResearchConfigView>(config: ResearchConfigView, name: Name) => ({
    value: config[name],
    onFinish: (value: ResearchConfigView[Name]) => change({ [name]: value }),
});

function accountRows(config: ResearchConfigView): SettingRow[] {
    return [
        {
            name: "Kaggle token",
            alsoCalled: "key",
            why: "On Kaggle: Settings, API, Create new token.",
            control: (
                <TokenField
                    isSet={config.has_kaggle_token}
                    hint={config.kaggle_token_hint}
                    onFinish={(kaggle_token) => void change({ kaggle_token })}
                />
            ),
        },
        {
            name: "Kaggle username",
            why: "The name in the address of your profile.",
            control: <DraftField placeholder="Found by itself" {...partOf(config, "kaggle_username")} />,
        },
    ];
}

function rowsOfUse(config: ResearchConfigView): SettingRow[] {
    return [
        {
            group: "Use",
            name: "Use my AI model",
            why: "Choose it beside the message field. Off: nothing asks or wakes it.",
            control: <Switch on={config.enabled} onChange={(enabled) => void change({ enabled })} />,
        },
        {
            name: "Let Zizo's agent use it",
            why: "For a second opinion, while another model does the work.",
            control: <Switch on={config.agent_tool} onChange={(agent_tool) => void change({ agent_tool })} />,
        },
        {
            name: "Start it when it is needed",
            why: "Otherwise only Start wakes it.",
            control: <Switch on={config.auto_start} onChange={(auto_start) => void change({ auto_start })} />,
        },
    ];
}

function answerRows(config: ResearchConfigView): SettingRow[] {
    return [
        {
            group: "Answers",
            name: "Think before answering",
            why: "Slower, and better at hard questions.",
            control: <Switch on={config.thinking} onChange={(thinking) => void change({ thinking })} />,
        },
        {
            name: "Temperature",
            why: "From 0, always the same words, to 2.",
            control: <NumberField fractions {...partOf(config, "temperature")} />,
        },
        {
            name: "Top-p",
            why: "From 0.05, only the likeliest words, to 1.",
            control: <NumberField fractions {...partOf(config, "top_p")} />,
        },
        {
            name: "Longest answer",
            why: "For chats, from 64 to 16,384 tokens.",
            control: <NumberField unit="tokens" zero="No limit" {...partOf(config, "max_answer_tokens")} />,
        },
        {
            name: "System prompt",
            why: "What it is told before every chat.",
            below: (
                <DraftText
                    label="System prompt"
                    placeholder="Answer briefly, and say when you are not sure."
                    {...partOf(config, "system_prompt")}
                />
            ),
        },
    ];
}

function notebookRows(config: ResearchConfigView): SettingRow[] {
    return [
        {
            group: "From the next start on",
            name: "Model",
            why: "Quality thinks harder, Fast writes sooner.",
            control: (
                <Segment
                    options={presets}
                    value={config.preset}
                    onChange={(preset) => void change({ preset })}
                />
            ),
        },
        {
            name: "Memory of the conversation",
            why: "The agent needs 16k at least. Automatic goes by the GPU.",
            control: (
                <Select
                    options={contextSizes(config.context_tokens)}
                    value={String(config.context_tokens)}
                    onChange={(tokens) => void change({ context_tokens: Number(tokens) })}
                />
            ),
        },
        {
            name: "Sleep when not used for",
            why: "Saves your GPU hours on Kaggle. From 5 to 240 minutes.",
            control: <NumberField unit="minutes" {...partOf(config, "idle_minutes")} />,
        },
        {
            name: "Run at most",
            why: "From 15 to 720 minutes.",
            control: <NumberField unit="minutes" {...partOf(config, "max_minutes")} />,
        },
        {
            name: "Notebook name",
            why: "A private notebook. One of this name is replaced.",
            control: <DraftField {...partOf(config, "kernel_slug")} />,
        },
        {
            name: "Hugging Face token",
            why: "Only for a model that asks for one.",
            control: (
                <TokenField isSet={config.has_hf_token} onFinish={(hf_token) => void change({ hf_token })} />
            ),
        },
    ];
}

export function useOwnModelRows(): readonly SettingRow[] {
    const config = useOwnModelConfig();
    const server = useServerRow(config?.has_kaggle_token ?? false);
    const connection = useConnectionRow(config?.kaggle_token_hint);
    if (!config) return [];
    return [
        server,
        ...accountRows(config),
        connection,
        ...rowsOfUse(config),
        ...answerRows(config),
        ...notebookRows(config),
    ];
}
