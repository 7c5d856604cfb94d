import { presentUser, usePresentUser } from "../native/user";
import { Store } from "./store";

// The state of a field that comes and goes with all that stands around it: what is typed there is there again. The next
// user finds it as it was at first.
export function typedText<State>(initial: State) {
    const typed = new Store({ now: initial, user: presentUser() });
    const set = (now: State) => typed.set({ now, user: presentUser() });
    const present = () => (typed.get().user === presentUser() ? typed.get().now : initial);
    return function useTypedText(): [State, typeof set, typeof present] {
        typed.use();
        usePresentUser();
        return [present(), set, present];
    };
}
