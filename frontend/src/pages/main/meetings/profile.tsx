import { useEffect, useRef, useState } from "react";

import type { MeetingProfile, SourceNote } from "../../../native/meeting-records";
import { invoke, sentence } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { Button } from "../../../ui/button";
import { Changes } from "../../../ui/changes";
import { Switch } from "../../../ui/controls";
import { DraftText } from "../../../ui/draft-field";
import { Badge, Lamp } from "../../../ui/marks";
import { tellFailure } from "../../../ui/notices";
import { Setting } from "../../../ui/setting";
import { typedText } from "../../../ui/typed-text";
import { useSession } from "../account/session";

const texts = [
    ["session_context", "This session", "The agenda, who you meet, or the job description."],
    ["about", "About you", "Your role, experience and skills, or a pasted résumé."],
    ["projects", "Your projects", "What you work on, your part, and results you would cite."],
    ["style", "Answer style", "How long, and in what tone."],
] as const;

const mostLinks = 8;

function Source({ url, title, error }: SourceNote) {
    return (
        <li>
            {error && <Lamp state="failed" />}
            <span className="clip">{title || url}</span>
            <span className="note clip">{error || url}</span>
        </li>
    );
}

const useLinks = typedText<string | undefined>(undefined);

function Research({ sources }: { sources: readonly SourceNote[] }) {
    const [typed, setTyped] = useLinks();
    const [doing, setDoing] = useState<string>();
    const [failure, setFailure] = useState<string>();
    useEvent("meeting-research-progress", (now) => setDoing((before) => before && now));
    const links = typed ?? sources.map(({ url }) => url).join("\n");
    const urls = links.split(/\s+/).filter(Boolean);
    const research = async () => {
        setFailure(undefined);
        setDoing("Reading");
        await invoke("meeting_research", { urls }).catch((failure) => setFailure(sentence(failure)));
        setDoing(undefined);
    };
    return (
        <Setting
            name="Links"
            why={
                urls.length > mostLinks
                    ? `Only the first ${mostLinks} are read.`
                    : `Up to ${mostLinks}: the job post, the company, your portfolio.`
            }
            control={
                <Button
                    kind="line"
                    disabled={urls.length === 0 || doing !== undefined}
                    onClick={() => void research()}
                >
                    Read them
                </Button>
            }
            below={
                <>
                    <textarea
                        className="field"
                        aria-label="Links to read"
                        placeholder="https://"
                        rows={Math.min(mostLinks, Math.max(2, links.split("\n").length))}
                        value={links}
                        onChange={(event) => setTyped(event.currentTarget.value)}
                    />
                    {doing && <Badge mark={<Lamp state="works" label="" />}>{doing}</Badge>}
                    {failure && <p role="alert">{failure}</p>}
                    <ul className="call-sources">
                        {sources.map((source, place) => (
                            <Source key={place} {...source} />
                        ))}
                    </ul>
                </>
            }
        />
    );
}

const changes = new Changes<MeetingProfile>("unsaved-call-profile");

// Stays there while it is hidden: research takes minutes.
export function Profile({ hidden }: { hidden: boolean }) {
    const [profile, setProfile] = useState<MeetingProfile>();
    const newest = useRef(profile);
    const user = useSession()?.user?.id ?? "";
    const accept = (stored: MeetingProfile) =>
        setProfile((newest.current = { ...stored, ...changes.of(user) }));
    const change = (changed: Partial<MeetingProfile>) => {
        const taken = changes.add(user, changed);
        accept(newest.current!);
        invoke("meeting_set_profile", { profile: newest.current! }).then(taken, tellFailure);
    };
    const load = async () => {
        accept(await invoke("meeting_get_profile"));
        if (changes.of(user)) change({});
    };
    useEvent("meeting-profile", accept);
    useEffect(() => void load().catch(tellFailure), [user]);
    if (!profile) return null;

    const text = (field: (typeof texts)[number][0] | "research", name: string, why: string) => (
        <Setting
            key={field}
            name={name}
            why={why}
            below={
                <DraftText
                    label={name}
                    placeholder=""
                    value={profile[field]}
                    isUsedElsewhere
                    onFinish={(typed) => change({ [field]: typed })}
                />
            }
        />
    );
    return (
        <div className="scroll call-profile" hidden={hidden}>
            {texts.map(([field, name, why]) => text(field, name, why))}
            <Research sources={profile.sources} />
            {text("research", "Research", "The brief that Zizo writes from the links.")}
            <Setting
                name="Leave my context out"
                why="Answers then use the conversation and your style, and nothing else of this page or of memory."
                control={<Switch on={profile.skip_context} onChange={(on) => change({ skip_context: on })} />}
            />
        </div>
    );
}
