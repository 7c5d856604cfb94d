// @vitest-environment jsdom
import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test } from "vitest";

import { faultOf, summaryOf } from "../src/pages/main/settings/mcp-entries";
import { useMcpServers } from "../src/pages/main/settings/mcp-servers";
import { useSkills } from "../src/pages/main/settings/skills";
import { Setting, type SettingRow } from "../src/ui/setting";
import { prepareWindow, Program } from "./program";

prepareWindow();
afterEach(cleanup);
const user = userEvent.setup();
const Rows = ({ use }: { use: () => readonly SettingRow[] }) =>
    use().map((row) => <Setting key={row.name} {...row} />);

test("a refused skill keeps its text, a renamed one leaves no twin, and none overwrites another", async () => {
    const program = new Program();
    const skill = (name: string) => ({
        name,
        description: "Fridays",
        body: "1. Sum up the week",
        user: true,
    });
    program.answers = {
        skills_list: () => [skill("weekly"), skill("other")],
        skill_save: () => Promise.reject("No space left on device"),
        skill_delete: () => null,
    };
    render(<Rows use={useSkills} />);
    await user.click(await screen.findByRole("button", { name: "Edit weekly" }));
    const name = screen.getByRole("textbox", { name: "Name" });
    await user.type(name, " report{Enter}");
    expect((await screen.findByRole("alert")).textContent).toBe("No space left on device");

    program.answers.skill_save = () => "weekly-report";
    await user.clear(name);
    await user.type(name, "Other{Enter}");
    expect(await screen.findByText(/named "other" already/)).toBeTruthy();
    await user.clear(name);
    await user.type(name, "Weekly report{Enter}");
    await screen.findByRole("button", { name: "New skill" });
    expect(program.called("skill_save").at(-1)).toMatchObject({
        body: "1. Sum up the week",
        replaces: "weekly",
    });
    expect(program.called("skill_delete")).toEqual([]);
});

test("a server is switched off with all else kept, and its key is not shown unasked", async () => {
    const program = new Program();
    const server = {
        name: "shop",
        command: "npx",
        args: ["-y", "shop-mcp", "KEY-1"],
        env: { KEY: "KEY-2" },
        type: "stdio",
    };
    program.answers = {
        get_mcp_servers: () => JSON.stringify([server]),
        set_mcp_servers: () => "Saved 1 server(s).",
    };
    render(<Rows use={useMcpServers} />);
    await user.click(await screen.findByRole("switch", { name: "shop" }));
    expect(program.called("set_mcp_servers")).toEqual([
        { json: JSON.stringify([{ ...server, disabled: true }]) },
    ]);
    expect(document.body.textContent).not.toContain("KEY");
    expect(summaryOf({ url: "https://me:KEY@a.example/mcp/KEY?k=KEY" })).toBe("https://a.example");
});

test.each([
    [{ command: "a" }, /needs a "name".*no server is used/],
    [{ name: "a", command: "a", args: [8080] }, /"args" has to be.*no server is used/],
    [{ name: "a", command: "a", env: { PORT: 80 } }, /"env" has to be/],
    [{ name: "a", url: "ws://a" }, /start with http/],
    [{ name: "a" }, /needs a "command" or a "url"/],
])("a bad entry gets its sentence: %j", (entry, said) => expect(faultOf(entry)).toMatch(said));
