import type { AuthChange, AuthState } from "../../../native/records";
import { invoke, listen, sentence } from "../../../native/shell";
import { keepText, keptText } from "../../../ui/kept-text";
import { tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";

const key = "vedid-av-account";
const session = new Store<AuthState | null>(null); // null: the program has not told yet

export type SigningIn =
    | { state: "no" }
    | { state: "in the browser"; page?: string }
    | { state: "failed"; why: string };
const signingIn = new Store<SigningIn>({ state: "no" });

export const useSession = (): AuthState | null => session.use();
export const useSigningIn = (): SigningIn => signingIn.use();

// Whose chats are open; he may come back to them after his session has ended.
export const owner = new Store(keptText(key));
owner.watch(() => keepText(key, owner.get()));

export function accept(state: AuthState) {
    if (state.signed_in && state.user) owner.set(state.user.id);
    session.set(state);
}

export function acceptChange({ has_left, ...state }: AuthChange) {
    if (has_left && !state.signed_in) owner.set(null);
    accept(state);
}

export async function startSession() {
    try {
        accept(await invoke("ensure_session"));
        if (session.get()?.signed_in) accept(await invoke("verify_session"));
    } catch (failure) {
        tellFailure(failure);
    }
}

// After a refusal: the backend may have ended the session.
export async function lookAtSession() {
    accept(await invoke("get_auth_state"));
}

// Here, or on the page of the sign-in service.
const changedHisMind = /^Stopped\.$|: access_denied$/;

async function signInBy(ask: () => Promise<AuthState>) {
    try {
        const state = await ask();
        if (!state.signed_in) throw "The server did not let you in.";
        accept(state);
        signingIn.set({ state: "no" });
    } catch (failure) {
        const why = sentence(failure);
        signingIn.set(changedHisMind.test(why) ? { state: "no" } : { state: "failed", why });
    }
}

export async function signIn() {
    if (signingIn.get().state === "in the browser") return;
    await signInBy(async () => {
        signingIn.set({ state: "in the browser" });
        await invoke("cancel_google_signin"); // one from before this page was loaded
        await invoke("test_backend"); // before a browser opens for nothing
        if (signingIn.get().state === "no") throw "Stopped.";
        const stopListening = await listen("sign-in-page", (page) => {
            if (signingIn.get().state === "in the browser") signingIn.set({ state: "in the browser", page });
        });
        // The window has made way for the browser.
        return invoke("start_google_signin").finally(() => {
            stopListening();
            void invoke("show_main_window");
        });
    });
}

export async function cancelSignIn() {
    signingIn.set({ state: "no" });
    await invoke("cancel_google_signin");
}

export async function signInWithToken(accessToken: string) {
    await cancelSignIn();
    await signInBy(() => invoke("sign_in_with_token", { accessToken }));
}

export async function signOut() {
    const signedOut = invoke("sign_out"); // waits for the last words of a call, and another may come meanwhile
    acceptChange({ signed_in: false, user: null, has_left: true });
    await signedOut;
}
