import { Store } from "../ui/store";
import type { invoke } from "./shell";

// What waits in a page before it is asked is asked as the user who wanted it, or not at all: another may have come.
const users = new Store(0); // counts them

export const presentUser = users.get;
export const usePresentUser = (): number => users.use();
export const nextUser = () => users.set(users.get() + 1);

export function askingAsNow(): typeof invoke {
    const his = presentUser();
    return ((command: string, args?: object) =>
        his === presentUser()
            ? window.shell.invoke(command, args)
            : Promise.reject("The user has signed out.")) as typeof invoke;
}
