import "./writing.css";

import { useState } from "react";

import { Button } from "../../../ui/button";
import { Switch, Tickbox } from "../../../ui/controls";
import type { SettingRow } from "../../../ui/setting";
import { TextList } from "../../../ui/text-list";
import { rules } from "../../../writing/rules/table";
import {
    addWord,
    forgetIgnored,
    removeWord,
    setEnabled,
    setPicky,
    setRuleEnabled,
    writingSettings,
} from "../../../writing/settings";

export function useWriting(): readonly SettingRow[] {
    const { enabled, picky, dictionary, disabledRules, ignored } = writingSettings.use();
    const [showsRules, setShowsRules] = useState(false);
    const active = rules.filter((rule) => !disabledRules.includes(rule.id) && (picky || !rule.picky));
    const changeWord = (index: number, word: string | null) => {
        const old = dictionary[index];
        if (old !== undefined) removeWord(old);
        if (word !== null) addWord(word);
    };
    return [
        {
            name: "Check my writing",
            alsoCalled: "spellcheck, spell checker, proofread, typos, autocorrect",
            why: "Spelling, grammar and wording in American English, without a network.",
            control: <Switch on={enabled} onChange={setEnabled} />,
        },
        {
            name: "Picky checks",
            why: "Also filler words, passive voice, clichés, tone and long sentences.",
            control: <Switch on={picky} onChange={setPicky} />,
        },
        {
            name: "My dictionary",
            alsoCalled: "spelling, vocabulary",
            why: "Words that count as correct.",
            below: (
                <TextList
                    label="Word"
                    placeholder="Add a word"
                    values={dictionary}
                    ids={dictionary}
                    onChange={changeWord}
                />
            ),
        },
        {
            name: "Ignored issues",
            why:
                ignored.length > 0
                    ? `Quill keeps quiet about ${ignored.length}.`
                    : "What you ignore in Quill stays hidden.",
            control: (
                <Button kind="line" disabled={ignored.length === 0} onClick={forgetIgnored}>
                    Show them again
                </Button>
            ),
        },
        {
            name: "Rules",
            why: `${active.length} of ${rules.length} are on.`,
            control: (
                <Button kind="line" aria-expanded={showsRules} onClick={() => setShowsRules(!showsRules)}>
                    {showsRules ? "Hide rules" : "Choose rules"}
                </Button>
            ),
            below: showsRules && (
                <div className="writing-rules">
                    {rules.map((rule) => (
                        <Tickbox
                            key={rule.id}
                            on={!disabledRules.includes(rule.id)}
                            onChange={(on) => setRuleEnabled(rule.id, on)}
                        >
                            {rule.picky ? `${rule.description} (picky)` : rule.description}
                        </Tickbox>
                    ))}
                </div>
            ),
        },
    ];
}
