import { Ban, Cpu, FileText, Folder, Monitor, Paperclip, Search, Square } from "lucide-react";
import { type ReactNode, useState } from "react";

import { Button, IconButton } from "../src/ui/button";
import { Zizo } from "../src/ui/character";
import { Chip, Fader, Field, Keys, Segment, Switch, Tickbox } from "../src/ui/controls";
import { Dialog } from "../src/ui/dialog";
import { Item } from "../src/ui/list";
import { Badge, Lamp, Meter, Scale } from "../src/ui/marks";
import { MenuButton, Select } from "../src/ui/menu";
import { Notices, tell, tellFailure } from "../src/ui/notices";
import { showPage } from "../src/ui/page";

// Every part of the windows on one sheet: http://localhost:5173/dev/parts.html
function Row({ name, children }: { name: string; children: ReactNode }) {
    return (
        <div
            style={{
                display: "flex",
                alignItems: "center",
                borderTop: "1px solid var(--line)",
                padding: "13px 32px",
            }}
        >
            <span className="note" style={{ width: 104 }}>
                {name}
            </span>
            <div
                style={{ flex: 1, display: "flex", flexWrap: "wrap", alignItems: "center", gap: "12px 14px" }}
            >
                {children}
            </div>
        </div>
    );
}

const models = ["Fast", "Balanced", "Thorough"].map((name) => ({ value: name, name }));
const modes = ["Chat", "Agent"].map((name) => ({ value: name, name }));

function Parts() {
    const [on, setOn] = useState(true);
    const [text, setText] = useState("");
    const [model, setModel] = useState("Balanced");
    const [mode, setMode] = useState("Agent");
    const [far, setFar] = useState(40);
    const [asking, setAsking] = useState(false);
    return (
        <>
            <Row name="Buttons">
                <Button kind="solid">Send</Button>
                <Button kind="line">Open</Button>
                <Button>Show</Button>
                <Button kind="lit">Allow</Button>
                <Button kind="line" danger onClick={() => setAsking(true)}>
                    Delete
                </Button>
                <Button disabled>Send</Button>
                <Button kind="line" className="stop">
                    <Square />
                    Stop<kbd>Esc</kbd>
                </Button>
                <IconButton label="Attach">
                    <Paperclip />
                </IconButton>
                <Button aria-pressed>
                    <Monitor />
                    Screen
                </Button>
            </Row>
            <Row name="Fields">
                <div style={{ width: 190 }}>
                    <Field
                        mark={<Search />}
                        label="Search"
                        placeholder="Search"
                        value={text}
                        onChange={setText}
                    />
                </div>
                <Select label="Model" options={models} value={model} onChange={setModel} />
                <Segment label="Mode" options={modes} value={mode} onChange={setMode} />
                <Fader label="Distance" min={16} max={96} value={far} onChange={setFar} />
            </Row>
            <Row name="Choices">
                <Switch label="On" on={on} onChange={setOn} />
                <Switch label="Off" on={!on} onChange={(off) => setOn(!off)} />
                <Tickbox on={on} onChange={setOn}>
                    For the rest of this run
                </Tickbox>
                <Keys combination="Ctrl+Space" />
                <Chip mark={<FileText />} onRemove={() => tell("Letterhead.odt is gone")}>
                    Letterhead.odt
                </Chip>
            </Row>
            <Row name="Marks">
                <Badge mark={<Lamp state="asks" label="" />}>Waits for you</Badge>
                <Badge mark={<Lamp state="works" label="" />}>Works</Badge>
                <Badge mark={<Lamp state="failed" label="" />}>Failed</Badge>
                <Badge mark={<Ban />}>Not available here</Badge>
                <Scale done={3} of={5} />
                <Meter level={0.62} label="Level" />
            </Row>
            <Row name="Floating">
                <MenuButton
                    label="More"
                    entries={[
                        { name: "Say something", choose: () => tell("Saved in Accounts/letters") },
                        {
                            name: "Fail",
                            end: "in the corner",
                            choose: () => tellFailure("The folder cannot be written to."),
                        },
                        { name: "My AI model", mark: <Cpu />, parted: true, choose: () => {} },
                    ]}
                >
                    More
                </MenuButton>
                <div style={{ width: 180 }}>
                    <Item mark={<Folder />} end="2" current>
                        Projects
                    </Item>
                </div>
            </Row>
            <Row name="Zizo">
                <Zizo state="rests" />
                <Zizo state="listens" />
                <Zizo state="works" />
                <Zizo state="asks" />
            </Row>
            {asking && (
                <Dialog
                    title="Delete the transcript?"
                    onClose={() => setAsking(false)}
                    keep="Keep it"
                    goOn="Delete transcript"
                    danger
                    onGoOn={() => setAsking(false)}
                >
                    <p>It cannot be brought back.</p>
                </Dialog>
            )}
            <Notices />
        </>
    );
}

showPage(<Parts />);
