import { MenuButton } from "../../../ui/menu";
import { openView } from "../open";
import { search, section } from "../settings/place";
import { change, useOwnModelConfig } from "./config";

const names = { gemini: "Gemini", my_ai: "My AI" };

function openSettings() {
    search.set("");
    section.set("own-model");
    openView({ id: "settings", name: "Settings" });
}

// Who answers in the main window. Without a model of one's own there is nothing to choose.
export function ModelChoice() {
    const config = useOwnModelConfig();
    if (!config?.has_kaggle_token || !config.enabled) return null;
    const choices = (["gemini", "my_ai"] as const).map((chat_model) => ({
        name: names[chat_model],
        chosen: chat_model === config.chat_model,
        choose: () => void change({ chat_model }),
    }));
    return (
        <MenuButton
            className="model-choice"
            label="Model"
            aria-label={`Model: ${names[config.chat_model]}`}
            entries={[...choices, { name: "My AI model…", parted: true, choose: openSettings }]}
        >
            {names[config.chat_model]}
        </MenuButton>
    );
}
