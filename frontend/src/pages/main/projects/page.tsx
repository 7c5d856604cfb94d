import { FolderPlus, X } from "lucide-react";

import { Button, IconButton } from "../../../ui/button";
import { Setting } from "../../../ui/setting";
import { hasBegun } from "../chat/conversation";
import { newChat } from "../open";
import { changeTab, openTabs, shownTab } from "../tabs";
import { askForFolder } from "./choice";
import { activeProject, chooseProject, forgetProject, projectName, projects } from "./projects";

function workIn(project: string) {
    newChat();
    changeTab(shownTab()!.id, { project, mode: "agent" });
    chooseProject(project);
}

// Chats in which nothing stands yet go along.
function makeActive(project: string) {
    for (const tab of openTabs()) if (tab.view === "chat" && !hasBegun(tab)) changeTab(tab.id, { project });
    chooseProject(project);
}

function forget(folder: string) {
    for (const { id, project, lamp } of openTabs())
        if (project === folder && !lamp) changeTab(id, { project: null });
    forgetProject(folder);
}

export default function ProjectsPage() {
    const active = activeProject.use();
    const all = [...projects.use()].sort((one, other) => projectName(one).localeCompare(projectName(other)));
    return (
        <div className="scroll page-scroll">
            <div className="measure page">
                <h1>Projects</h1>
                <p>
                    A project is a folder. Zizo works inside it, and keeps notes and what it learns with it.
                </p>
                <div className="settings">
                    {all.map((folder) => (
                        <Setting
                            key={folder}
                            name={projectName(folder)}
                            why={folder}
                            control={
                                <>
                                    {folder === active ? (
                                        <span className="note">Active</span>
                                    ) : (
                                        <Button onClick={() => makeActive(folder)}>Make active</Button>
                                    )}
                                    <Button kind="line" onClick={() => workIn(folder)}>
                                        New task
                                    </Button>
                                    <IconButton label="Remove from this list" onClick={() => forget(folder)}>
                                        <X />
                                    </IconButton>
                                </>
                            }
                        />
                    ))}
                    <Setting
                        name="Add a project"
                        why="Nothing in the folder is changed by that."
                        control={
                            <Button
                                kind={all.length === 0 ? "solid" : "line"}
                                onClick={() =>
                                    void askForFolder().then((folder) => folder && makeActive(folder))
                                }
                            >
                                <FolderPlus />
                                Choose a folder
                            </Button>
                        }
                    />
                </div>
            </div>
        </div>
    );
}
