import { useEffect } from "react";

import type { ConfigUpdate, ResearchConfigView } from "../../../native/own-model";
import { invoke } from "../../../native/shell";
import { useEvent } from "../../../native/use-event";
import { tellFailure } from "../../../ui/notices";
import { Store } from "../../../ui/store";

const config = new Store<ResearchConfigView | null>(null);

// What holds is what the program answers: it brings numbers into their ranges.
export function change(update: ConfigUpdate): Promise<void> {
    return invoke("research_config_set", { update }).then((view) => config.set(view), tellFailure);
}

// Null until the program has answered.
export function useOwnModelConfig(): ResearchConfigView | null {
    useEvent("research-config", (view) => config.set(view));
    useEffect(() => void invoke("research_config_get").then((view) => config.set(view), tellFailure), []);
    return config.use();
}
