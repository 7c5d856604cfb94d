import "./window.css";

import { Copy, Minus, Square, X } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";

import { invoke } from "../native/shell";
import { tellFailure } from "./notices";

export function useMaximized(): boolean {
    const [maximized, setMaximized] = useState(false);
    useEffect(() => {
        const ask = () => void invoke("plugin:window|is_maximized").then(setMaximized, tellFailure);
        ask();
        addEventListener("resize", ask);
        return () => removeEventListener("resize", ask);
    }, []);
    return maximized;
}

function WindowKey({
    label,
    press,
    children,
}: {
    label: string;
    press: () => Promise<void>;
    children: ReactNode;
}) {
    const close = label === "Close" ? " close" : "";
    return (
        <button
            type="button"
            className={`window-key${close}`}
            aria-label={label}
            onClick={({ currentTarget }) => {
                currentTarget.blur(); // or the first blank typed after the window is back would press it again
                press().catch(tellFailure);
            }}
        >
            {children}
        </button>
    );
}

// `maximized`: for windows that can fill the screen. Closing hides a window; the program goes on.
export function WindowKeys({ maximized, onClose }: { maximized?: boolean; onClose?: () => void }) {
    return (
        <div className="window-keys">
            <WindowKey label="Minimize" press={() => invoke("plugin:window|minimize")}>
                <Minus className="small" />
            </WindowKey>
            {maximized !== undefined && (
                <WindowKey
                    label={maximized ? "Restore" : "Maximize"}
                    press={() => invoke("plugin:window|toggle_maximize")}
                >
                    {maximized ? <Copy className="small" /> : <Square className="small" />}
                </WindowKey>
            )}
            <WindowKey
                label="Close"
                press={async () => (onClose ? onClose() : invoke("plugin:window|close"))}
            >
                <X className="small" />
            </WindowKey>
        </div>
    );
}

const edges = ["North", "South", "West", "East", "NorthWest", "NorthEast", "SouthWest", "SouthEast"] as const;

// Edges and corners by which a window without a frame is made larger and smaller.
export function ResizeEdges() {
    return (
        <>
            {edges.map((edge) => (
                <div
                    key={edge}
                    className="edge"
                    data-edge={edge}
                    onPointerDown={(event) => {
                        if (event.button !== 0) return;
                        void invoke("plugin:window|start_resize_dragging", { value: edge }).catch(
                            tellFailure,
                        );
                    }}
                />
            ))}
        </>
    );
}
