/*
 * Builds the playbooks into the program: every Markdown text is embedded under a function name,
 * and one function gathers the views in a fixed order. The skills code parses them on first use
 * and gives them no name to fall back on, so a text must bring a name in its front matter and a
 * body below it; without either, that parsing throws.
 */
#include "agent/skills/built_in.h"

#include "base/embedded_file.h"

EMBED_FILE(word_document, "agent/skills/built_in/word-document.md")
EMBED_FILE(research_report, "agent/skills/built_in/research-report.md")
EMBED_FILE(reverse_engineer_anything, "agent/skills/built_in/reverse-engineer-anything.md")
EMBED_FILE(deep_research, "agent/skills/built_in/deep-research.md")
EMBED_FILE(terminal_workflow, "agent/skills/built_in/terminal-workflow.md")
EMBED_FILE(linux_and_wsl, "agent/skills/built_in/linux-and-wsl.md")
EMBED_FILE(network_diagnostics, "agent/skills/built_in/network-diagnostics.md")
EMBED_FILE(windows_powershell_cheatsheet, "agent/skills/built_in/windows-powershell-cheatsheet.md")
EMBED_FILE(organize_folder, "agent/skills/built_in/organize-folder.md")
EMBED_FILE(run_project, "agent/skills/built_in/run-project.md")
EMBED_FILE(fix_error, "agent/skills/built_in/fix-error.md")
EMBED_FILE(git_workflow, "agent/skills/built_in/git-workflow.md")
EMBED_FILE(spreadsheet_data, "agent/skills/built_in/spreadsheet-data.md")
EMBED_FILE(browser_teamwork, "agent/skills/built_in/browser-teamwork.md")
EMBED_FILE(desktop_app_control, "agent/skills/built_in/desktop-app-control.md")
EMBED_FILE(browser_and_extension, "agent/skills/built_in/browser-and-extension.md")
EMBED_FILE(use_mcp_tools, "agent/skills/built_in/use-mcp-tools.md")
EMBED_FILE(debug_and_fix_code, "agent/skills/built_in/debug-and-fix-code.md")

namespace zizo {

std::vector<std::string_view> built_in_skill_files() {
    // A text embedded above counts only once it is called here. A run's section shows them in this
    // order, with the user's skills after them.
    return {word_document(),
            research_report(),
            reverse_engineer_anything(),
            deep_research(),
            terminal_workflow(),
            linux_and_wsl(),
            network_diagnostics(),
            windows_powershell_cheatsheet(),
            organize_folder(),
            run_project(),
            fix_error(),
            git_workflow(),
            spreadsheet_data(),
            browser_teamwork(),
            desktop_app_control(),
            browser_and_extension(),
            use_mcp_tools(),
            debug_and_fix_code()};
}

} // namespace zizo
