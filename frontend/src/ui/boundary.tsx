import "./page.css";

import { Component, type ReactNode } from "react";

import { sentence } from "../native/shell";
import { Button } from "./button";
import { Lamp } from "./marks";

// Keeps a view that breaks from taking the whole window along.
export class Boundary extends Component<{ children: ReactNode }, { failure?: unknown }> {
    override state: { failure?: unknown } = {};

    static getDerivedStateFromError(failure: unknown) {
        return { failure };
    }

    override render() {
        if (!("failure" in this.state)) return this.props.children;
        return (
            <div className="broken" role="alert">
                <p>
                    <Lamp state="failed" label="" /> This view has stopped working.
                </p>
                <p className="note">{sentence(this.state.failure)}</p>
                <Button kind="line" onClick={() => location.reload()}>
                    Load the window again
                </Button>
            </div>
        );
    }
}
