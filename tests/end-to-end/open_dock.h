#pragma once

#include "base/files.h"
#include "end-to-end/running_program.h"

#include <fmt/format.h>

namespace zizo {

// The running program with its dock open on a project.
struct OpenDock {
    VirtualDesktop desktop;
    RunningProgram program;
    const fs::path project = program.home() / "project";
    DrivenPage& page = program.page("main");

    explicit OpenDock(const TestFolder* home = nullptr)
        : program({.environment = {{"SHELL", "/bin/bash"}, {"LANG", "C.UTF-8"}}, .home = home}) {
        fs::create_directories(project);
    }

    void open() {
        page.run(
            fmt::format("localStorage.setItem('vedid-av-active-project', '{}'),"
                        "dispatchEvent(new StorageEvent('storage', {{ key: 'vedid-av-active-project' }}))",
                        project.string()));
        page.click(".dock-key");
    }

    // A shell line in the project.
    void sh(const std::string& line) const {
        const auto finished = run_process(
            {{"bash", "-ec",
              "git() { command git -c user.name=Ann -c user.email=a@example.org \"$@\"; }; " + line},
             project},
            {.limit = 300s});
        if (!finished || !finished->succeeded()) throw std::runtime_error(line + " failed");
    }

    // Real keys, as xdotool names them. A last one that means nothing tells that the page has had them all.
    void keys(const std::string& names) {
        page.run("window.hadKeys = false,"
                 "addEventListener('keyup', ({ key }) => (hadKeys ||= key === 'Pause'), true)");
        sh("xdotool key --delay 20 " + names + " Pause");
        page.wait_until("hadKeys");
    }

    void click(std::string_view selector, std::string_view beginning, std::string_view how = "click") {
        page.wait_until(
            fmt::format("(found => found?.dispatchEvent(new MouseEvent('{}', {{ bubbles: true }})))"
                        "([...document.querySelectorAll({})].find(one => one.innerText.startsWith({})))",
                        how, write_json(Json(selector)), write_json(Json(beginning))));
    }

    void wait_for(std::string_view selector, std::string_view text) {
        page.wait_until(
            fmt::format("document.querySelector({})?.innerText.replaceAll('\\u00a0', ' ').includes({})",
                        write_json(Json(selector)), write_json(Json(text))));
    }

    void open_terminal() {
        page.click("[data-section=terminals] [aria-expanded]");
        wait_for(".xterm-rows", "project");
    }

    void enter(std::string_view line) {
        page.type(line);
        page.press("Enter");
    }
};

} // namespace zizo
