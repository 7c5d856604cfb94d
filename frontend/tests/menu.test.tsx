// @vitest-environment jsdom
import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { useState } from "react";
import { afterEach, expect, test } from "vitest";

import { Select } from "../src/ui/menu";

afterEach(cleanup);

const options = ["Fast", "Balanced", "Thorough"].map((name) => ({ value: name, name }));

function Model() {
    const [value, setValue] = useState("Balanced");
    return <Select label="Model" options={options} value={value} onChange={setValue} />;
}

test("an option is chosen by keyboard alone, and the key has the focus again", async () => {
    const user = userEvent.setup();
    render(<Model />);
    await user.tab();
    await user.keyboard("{ArrowDown}");
    expect(document.activeElement).toBe(
        screen.getByRole("menuitemradio", { name: "Balanced", checked: true }),
    );
    await user.keyboard("{ArrowDown}{ArrowDown}");
    expect(document.activeElement?.textContent).toBe("Fast"); // round the end
    await user.keyboard("t{Enter}");
    expect(document.activeElement).toBe(screen.getByRole("button", { name: "Model: Thorough" }));
    expect(screen.queryByRole("menu")).toBeNull();
});

test("Escape and a press elsewhere close it without a change", async () => {
    const user = userEvent.setup();
    render(<Model />);
    for (const leave of [() => user.keyboard("{Escape}"), () => user.click(document.body)]) {
        await user.click(screen.getByRole("button"));
        expect(screen.getByRole("menu")).toBeTruthy();
        await leave();
        expect(screen.queryByRole("menu")).toBeNull();
    }
    expect(screen.getByRole("button", { name: "Model: Balanced" })).toBeTruthy();
});
