#pragma once

#include "end-to-end/running_program.h"
#include "support/agent_at_work.h"

namespace zizo {

// A desktop, a backend with a scripted model, and what a user does in the main window to set it to work.
struct UserWithTasks {
    UserWithTasks() {
        const std::string user = R"("user":{"id":"ana","name":"Ana"})";
        backend.on("POST /api/auth/google", R"({"success":true,"sessionToken":"token",)" + user + "}");
        backend.on("GET /api/auth/me", R"({"success":true,)" + user + "}");
    }

    static void sign_in(DrivenPage& page) {
        page.run("window.shell.invoke('sign_in_with_token', { accessToken: 'token' })");
        page.run("(window.is_old = true, location.reload())");
        page.wait_until(
            "!window.is_old && !document.querySelector('.sign-in') && !!document.querySelector('.composer')");
    }
    static void give_task(DrivenPage& page, std::string_view task) {
        sign_in(page);
        page.run("document.querySelector('.composer input[type=radio]:not(:checked)').click()"); // Agent
        say(page, task);
    }
    static void say(DrivenPage& page, std::string_view text) {
        page.click(".panel:not([hidden]) .composer textarea");
        page.type(text);
        page.wait_until(
            "!!document.querySelector('.panel:not([hidden]) .composer .solid')"); // the session is known
        page.press("Enter");
    }

    VirtualDesktop desktop;
    ScriptedBackend backend;
    ScriptedModel model{backend};
};

} // namespace zizo
