import { Plus } from "lucide-react";
import { useEffect, useState } from "react";

import type { Skill } from "../../../native/records";
import { invoke } from "../../../native/shell";
import { Button } from "../../../ui/button";
import { Field } from "../../../ui/controls";
import { Asking } from "../../../ui/dialog";
import { tell, tellFailure } from "../../../ui/notices";
import { remembered } from "../../../ui/remembered";
import type { SettingRow } from "../../../ui/setting";
import { Store } from "../../../ui/store";
import { Editor } from "./editor";

const skills = new Store<readonly Skill[]>([]);

// What is being written outlasts a look at another section, and the program.
interface Draft extends Omit<Skill, "user"> {
    of?: string; // the skill that it changes
}
const draft = remembered<Draft | null>("skill-draft", null);

const load = () => invoke("skills_list").then((all) => skills.set(all), tellFailure);

async function save({ name, description, body, of }: Draft) {
    const slug = name
        .toLowerCase()
        .replace(/[^a-z0-9]+/g, "-")
        .replace(/^-|-$/g, "")
        .slice(0, 48);
    if (slug !== of && skills.get().some((other) => other.user && other.name === slug))
        throw `You have a skill named "${slug}" already. Pick another name.`;
    const saved = await invoke("skill_save", { name, description, body, replaces: of });
    draft.set(null);
    tell(`Saved ${saved}.`);
    await load();
}

function SkillEditor({ written }: { written: Draft }) {
    const change = (part: Partial<Draft>) => draft.set({ ...written, ...part });
    return (
        <Editor saves="Save skill" onSave={() => save(written)} onCancel={() => draft.set(null)}>
            <Field
                autoFocus
                label="Name"
                placeholder="Name, like weekly-report"
                value={written.name}
                onChange={(name) => change({ name })}
            />
            <Field
                label="When to use it"
                placeholder="When to use it, in one line"
                value={written.description}
                onChange={(description) => change({ description })}
            />
            <textarea
                className="field"
                aria-label="Steps"
                rows={10}
                placeholder={"1. First step\n2. Second step"}
                value={written.body}
                onChange={(event) => change({ body: event.currentTarget.value })}
            />
        </Editor>
    );
}

function DeleteSkill({ name }: { name: string }) {
    return (
        <Asking
            button={(ask) => (
                <Button danger aria-label={`Delete ${name}`} onClick={ask}>
                    Delete
                </Button>
            )}
            title={`Delete ${name}?`}
            keep="Keep it"
            goOn="Delete skill"
            danger
            onGoOn={() => void invoke("skill_delete", { name }).then(load, tellFailure)}
        >
            <p>Its steps, and all else in its folder, are gone for good.</p>
        </Asking>
    );
}

export function useSkills(): readonly SettingRow[] {
    useEffect(() => void load(), []);
    const [read, setRead] = useState<string>();
    const all = skills.use();
    const written = draft.use();

    const own = ({ name, description, body }: Skill): SettingRow => ({
        name,
        why: description,
        control: !written && (
            <>
                <DeleteSkill name={name} />
                <Button
                    kind="line"
                    aria-label={`Edit ${name}`}
                    onClick={() => draft.set({ name, description, body, of: name })}
                >
                    Edit
                </Button>
            </>
        ),
    });
    const builtIn = ({ name, description, body }: Skill): SettingRow => ({
        name,
        why: description,
        control: (
            <Button aria-expanded={read === name} onClick={() => setRead(read === name ? undefined : name)}>
                {read === name ? "Hide steps" : "Show steps"}
            </Button>
        ),
        below: read === name && <p className="playbook">{body}</p>,
    });
    return [
        {
            name: "Your own skills",
            why: "Write one here, or ask Zizo to save a job that went well as a skill.",
            control: !written && (
                <Button kind="line" onClick={() => draft.set({ name: "", description: "", body: "" })}>
                    <Plus />
                    New skill
                </Button>
            ),
            below: written && <SkillEditor written={written} />,
        },
        ...all.filter(({ user }) => user).map(own),
        ...all.filter(({ user }) => !user).map(builtIn),
    ];
}
