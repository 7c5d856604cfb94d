import { Button } from "../../../ui/button";
import { CopyButton } from "../../../ui/copy";
import { Lamp } from "../../../ui/marks";
import { openView } from "../open";
import { section } from "../settings/place";
import { cancelSignIn, signIn, useSigningIn } from "./session";

function toAccountSettings() {
    section.set("account");
    openView({ id: "settings", name: "Settings" });
}

// Stands where the next answer would.
export function SignIn() {
    const now = useSigningIn();
    const waits = now.state === "in the browser";
    return (
        <section className="sign-in" aria-label="Sign in">
            <h2>{waits ? "Finish on the sign-in page" : "Sign in to talk with Zizo"}</h2>
            <p>{waits ? "Zizo waits for you here." : "A page opens for it."}</p>
            {now.state === "in the browser" && now.page && (
                <p className="note">
                    If no page has opened, paste its link into a browser. <CopyButton text={now.page} />
                </p>
            )}
            {now.state === "failed" && (
                <p className="state" role="alert">
                    <Lamp state="failed" label="" />
                    {now.why}
                </p>
            )}
            {waits ? (
                <Button kind="line" onClick={() => void cancelSignIn()}>
                    Not now
                </Button>
            ) : (
                <Button kind="solid" onClick={() => void signIn()}>
                    {now.state === "failed" ? "Try again" : "Sign in"}
                </Button>
            )}
            {now.state === "failed" && <Button onClick={toAccountSettings}>Use an access token</Button>}
        </section>
    );
}
