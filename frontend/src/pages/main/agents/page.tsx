import { type Tab, useTabs } from "../tabs";
import { BrowserLink, HandOffs } from "./hand-offs";
import { Jobs } from "./jobs";
import { Runs } from "./runs";

// All that works for the user, in his chats and elsewhere.
export default function AgentsPage({ tab }: { tab: Tab }) {
    const shown = useTabs().shown?.id === tab.id;
    return (
        <div className="scroll page-scroll">
            <div className="measure page">
                <h1>Agents</h1>
                <p>Everything that runs for you.</p>
                <Runs shown={shown} />
                <HandOffs />
                <Jobs shown={shown} />
                <BrowserLink />
            </div>
        </div>
    );
}
