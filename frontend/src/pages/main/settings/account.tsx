import "./account.css";

import { useEffect, useState } from "react";

import { invoke } from "../../../native/shell";
import { Button } from "../../../ui/button";
import { CopyButton } from "../../../ui/copy";
import { Switch } from "../../../ui/controls";
import { DraftField, DraftText } from "../../../ui/draft-field";
import { Badge, Lamp } from "../../../ui/marks";
import { tellFailure } from "../../../ui/notices";
import type { SettingRow } from "../../../ui/setting";
import { TextList } from "../../../ui/text-list";
import { cancelSignIn, signIn, signInWithToken, signOut, useSession, useSigningIn } from "../account/session";
import { ForgetAll } from "./forget-all";
import {
    addMemory,
    changeMemory,
    changeProfile,
    forgetAll,
    loadPersonal,
    setRemembers,
    usePersonal,
    useWhyNotPersonal,
} from "./personal";

function useSignedOut(): readonly SettingRow[] {
    const now = useSigningIn();
    const waits = now.state === "in the browser";
    return [
        {
            name: "You are not signed in",
            alsoCalled: "login, sign up, register",
            why:
                now.state === "failed"
                    ? now.why
                    : waits
                      ? "If no page has opened, paste its link into a browser."
                      : "A page opens for it.",
            control: (
                <>
                    {now.state === "failed" && <Lamp state="failed" />}
                    {waits && (
                        <Badge mark={<Lamp state="works" label="" />}>Finish on the sign-in page</Badge>
                    )}
                    {now.state === "in the browser" && now.page && <CopyButton text={now.page} />}
                    <Button kind="line" onClick={() => void (waits ? cancelSignIn() : signIn())}>
                        {waits ? "Not now" : "Sign in"}
                    </Button>
                </>
            ),
        },
        {
            name: "Sign in with an access token",
            why: "From the same service, for when no browser can be used here.",
            below: (
                <DraftField
                    label="Access token"
                    type="password"
                    autoComplete="off"
                    value=""
                    onFinish={(token) => token.trim() && void signInWithToken(token.trim())}
                />
            ),
        },
    ];
}

function Portrait() {
    const [picture, setPicture] = useState<string | null>(null);
    useEffect(() => void invoke("account_picture").then(setPicture, tellFailure), []);
    return picture && <img className="portrait" src={picture} alt="" />;
}

// A backend that does not answer is waited for some seconds.
function SignOut() {
    const [leaving, setLeaving] = useState(false);
    const leave = async () => {
        setLeaving(true);
        await signOut().catch(tellFailure);
        setLeaving(false);
    };
    return (
        <Button kind="line" disabled={leaving} onClick={() => void leave()}>
            Sign out
        </Button>
    );
}

function notLoaded(why: string): SettingRow {
    return {
        name: "What Zizo knows about you",
        why,
        control: (
            <>
                <Lamp state="failed" />
                <Button kind="line" onClick={loadPersonal}>
                    Try again
                </Button>
            </>
        ),
    };
}

export function useAccount(): readonly SettingRow[] {
    const session = useSession();
    const signedOut = useSignedOut();
    const user = session?.signed_in ? session.user : null;
    const personal = usePersonal(user?.id);
    const whyNot = useWhyNotPersonal();
    if (!session) return [];
    if (!session.signed_in) return signedOut;

    const account: SettingRow = {
        name: user?.name ?? user?.email ?? "Signed in",
        alsoCalled: "sign out, logout, log off, switch user, profile, plan",
        why: [user?.name && user.email, user?.plan].filter(Boolean).join(", ") || undefined,
        control: (
            <>
                {user?.picture && <Portrait key={user.picture} />}
                <SignOut />
            </>
        ),
    };
    if (!personal) return whyNot ? [account, notLoaded(whyNot)] : [account];
    const { profile, remembers, memories } = personal;
    return [
        account,
        {
            name: "What Zizo calls you",
            alsoCalled: "my name, nickname, username",
            control: (
                <DraftField
                    placeholder={user?.name ?? undefined}
                    value={profile.name ?? ""}
                    onFinish={(name) => changeProfile({ name })}
                />
            ),
        },
        {
            name: "About you",
            alsoCalled: "custom instructions, profile",
            why: "Zizo answers with this in mind.",
            below: (
                <DraftText
                    label="About you"
                    placeholder="What you do, what you know well, where you live"
                    value={profile.about ?? ""}
                    onFinish={(about) => changeProfile({ about })}
                />
            ),
        },
        {
            name: "How you like answers",
            alsoCalled: "custom instructions, tone, style, language",
            below: (
                <DraftText
                    label="How you like answers"
                    placeholder="Short, in metric units, with examples"
                    value={profile.style ?? ""}
                    onFinish={(style) => changeProfile({ style })}
                />
            ),
        },
        {
            name: "Remember what you tell Zizo",
            alsoCalled: "memory",
            why: "Say “Remember that …” in a chat, and later answers take it into account.",
            control: <Switch on={remembers} onChange={setRemembers} />,
        },
        {
            name: "What Zizo remembers",
            alsoCalled: "memory, forget, delete",
            why: memories.length === 0 ? "Nothing so far." : undefined,
            control: memories.length > 0 && (
                <ForgetAll
                    lost={`${memories.length === 1 ? "One note" : `${memories.length} notes`} about you`}
                    onForget={forgetAll}
                />
            ),
            below: (
                <TextList
                    label="Note"
                    placeholder="New note, such as: my sister is called Ines"
                    values={memories.map(({ text }) => text)}
                    ids={memories.map(({ id }) => id)}
                    onChange={(index, text) => {
                        const memory = memories[index];
                        if (memory) return changeMemory(memory, text);
                        if (text !== null) return addMemory(text);
                    }}
                />
            ),
        },
    ];
}
