import { ArrowUp, Paperclip, Sparkles, Square } from "lucide-react";
import { type KeyboardEvent, type RefObject, useEffect, useLayoutEffect, useState } from "react";

import { invoke, sentence } from "../../native/shell";
import { newRun } from "../../run/run";
import { IconButton } from "../../ui/button";
import { Chip } from "../../ui/controls";
import { Item } from "../../ui/list";
import { Store } from "../../ui/store";
import { attach, attached, detach, icons, type Mention, offered, pickFiles } from "./mentions";
import { useForAMoment } from "./moment";
import { agentMode, busy, draft, stopTask, submit, turns } from "./thread";

export function MentionChips({
    mentions,
    onRemove,
}: {
    mentions: readonly Mention[];
    onRemove?: typeof detach;
}) {
    if (mentions.length === 0) return null;
    return (
        <div className="chips">
            {mentions.map((mention) => {
                const Icon = icons[mention.kind]!;
                return (
                    <Chip
                        key={mention.path ?? mention.kind}
                        mark={<Icon />}
                        onRemove={onRemove && (() => onRemove(mention))}
                    >
                        {mention.label}
                    </Chip>
                );
            })}
        </div>
    );
}

// The menu of mentions opens with the paper clip, or with an "@" that begins a word.
interface Menu {
    typed?: { from: number; to: number; word: string };
    chosen: number;
}

function menuAt({ value, selectionStart: to }: HTMLTextAreaElement): Menu | null {
    const word = /(?:^|\s)@(\w*)$/.exec(value.slice(0, to))?.[1];
    return word === undefined ? null : { typed: { from: to - word.length - 1, to, word }, chosen: 0 };
}

const noRun = new Store(newRun("", 0));

const modes = {
    auto: "Auto: questions are answered, tasks are done on your PC (click for ask-only)",
    askOnly: "Ask only: every message is answered, nothing is done on your PC (click for auto)",
};

function usePlaceholder(): string {
    const underWay = busy.use();
    const run = underWay?.run;
    const { stopping } = (run ?? noRun).use();
    const isAuto = agentMode.use();
    const isSaved = turns.use().at(-1)?.saved;
    if (stopping) return "Stopping…";
    if (run) return "Working… type to tell it something, ■ to stop";
    if (underWay) return "Answering…";
    if (isSaved) return "Continuing this chat - type below";
    return isAuto ? "Ask, or tell Zizo what to do…" : "Ask about what's under your mouse…";
}

export function Composer({
    field,
    opened,
}: {
    field: RefObject<HTMLTextAreaElement | null>;
    opened: number | null;
}) {
    const text = draft.use();
    const mentions = attached.use();
    const underWay = busy.use();
    const { stopping } = (underWay?.run ?? noRun).use();
    const isAuto = agentMode.use();
    const placeholder = usePlaceholder();
    const [refusal, refuse] = useForAMoment<string>(2500);
    const [menu, setMenu] = useState<Menu | null>(null);
    const word = menu?.typed?.word.toLowerCase() ?? "";
    const choices = menu && !underWay ? offered.filter(({ kind }) => kind.startsWith(word)) : [];

    useEffect(() => setMenu(null), [opened, underWay]);
    useLayoutEffect(() => {
        field.current!.style.height = "";
        if (text && opened !== null) field.current!.style.height = `${field.current!.scrollHeight}px`;
    }, [field, text, opened]);

    const pick = ({ kind, label }: Mention) => {
        if (menu?.typed) draft.set(text.slice(0, menu.typed.from) + text.slice(menu.typed.to));
        setMenu(null);
        field.current!.focus();
        if (kind === "file") pickFiles().catch((failure) => refuse(sentence(failure)));
        else attach({ kind, label });
    };
    const press = (event: KeyboardEvent) => {
        const step = (by: number) => () =>
            setMenu({ ...menu, chosen: (menu!.chosen + by + choices.length) % choices.length });
        const pickChosen = () => pick(choices[menu!.chosen]!);
        const keys: Record<string, (() => void) | false> =
            choices.length > 0
                ? {
                      ArrowDown: step(1),
                      ArrowUp: step(-1),
                      Enter: pickChosen,
                      Tab: pickChosen,
                      Escape: () => setMenu(null),
                  }
                : {
                      Enter: !event.shiftKey && submit,
                      Backspace: !text && !event.repeat && (() => detach(mentions.at(-1))),
                  };
        // Of the quick actions, which are not there at the moment.
        if (event.altKey && !event.ctrlKey && /^Digit\d$/.test(event.code)) return event.preventDefault();
        const act = keys[event.key];
        if (!act || event.nativeEvent.isComposing) return;
        event.preventDefault();
        act();
    };

    const canSend = !underWay && (text.trim() !== "" || mentions.length > 0);
    return (
        <div className="lens-composer">
            {choices.length > 0 && (
                <div className="mention-menu" id="mentions" role="listbox" aria-label="Attach">
                    {choices.map((choice, index) => {
                        const Icon = icons[choice.kind]!;
                        return (
                            <Item
                                key={choice.kind}
                                id={`mention-${index}`}
                                role="option"
                                tabIndex={-1}
                                mark={<Icon />}
                                end={choice.about}
                                current={index === menu!.chosen}
                                onClick={() => pick(choice)}
                            >
                                {choice.label}
                            </Item>
                        );
                    })}
                </div>
            )}
            <MentionChips mentions={mentions} onRemove={detach} />
            {refusal && text && (
                <p className="note refusal" role="alert">
                    {refusal}
                </p>
            )}
            <div className="line-composer">
                <IconButton
                    label="Attach (@)"
                    disabled={!!underWay}
                    onClick={() => (setMenu(menu ? null : { chosen: 0 }), field.current!.focus())}
                >
                    <Paperclip />
                </IconButton>
                <textarea
                    ref={field}
                    dir="auto"
                    rows={1}
                    aria-label="Question"
                    aria-controls={choices.length > 0 ? "mentions" : undefined}
                    aria-activedescendant={choices.length > 0 ? `mention-${menu!.chosen}` : undefined}
                    placeholder={refusal ?? placeholder}
                    spellCheck={false}
                    readOnly={!!underWay && !underWay.run}
                    value={text}
                    onChange={({ currentTarget }) => (
                        draft.set(currentTarget.value),
                        setMenu(menuAt(currentTarget))
                    )}
                    onKeyDown={press}
                    // While a run is at work, no other click on the Lens takes the keyboard from its program.
                    onPointerDown={() => void invoke("plugin:window|set_focus")}
                />
                <IconButton
                    label={isAuto ? modes.auto : modes.askOnly}
                    aria-pressed={isAuto}
                    onClick={() => (agentMode.set(!isAuto), field.current!.focus())}
                >
                    <Sparkles />
                </IconButton>
                {underWay?.run ? (
                    <IconButton
                        label="Stop the agent"
                        kind="line"
                        className="stop"
                        disabled={stopping}
                        onClick={stopTask}
                    >
                        <Square />
                    </IconButton>
                ) : (
                    <IconButton
                        label="Send"
                        kind={canSend ? "solid" : "line"}
                        disabled={!canSend}
                        onClick={submit}
                    >
                        <ArrowUp />
                    </IconButton>
                )}
            </div>
        </div>
    );
}
