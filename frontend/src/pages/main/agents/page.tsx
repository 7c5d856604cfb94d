import { type Tab, useTabs } from "../tabs";
import { Jobs } from "./jobs";

// What works for the user outside of his chats.
export default function AgentsPage({ tab }: { tab: Tab }) {
    const shown = useTabs().shown?.id === tab.id;
    return (
        <div className="scroll page-scroll">
            <div className="measure page">
                <h1>Agents</h1>
                <p>What runs for you outside of the chats.</p>
                <Jobs shown={shown} />
            </div>
        </div>
    );
}
