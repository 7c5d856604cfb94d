#include "agent/progress.h"

#include "agent/catalogue.h"
#include "base/outside_text.h"
#include "base/trace.h"

namespace zizo {

namespace {

struct Credential {
    std::string_view prefix;
    std::size_t least_length;
};

constexpr std::array<Credential, 11> credentials = {{
    {"AIza", 35},
    {"sk-ant-", 30},
    {"sk-", 24},
    {"ghp_", 30},
    {"gho_", 30},
    {"github_pat_", 40},
    {"xoxb-", 20},
    {"xoxp-", 20},
    {"xoxa-", 20},
    {"AKIA", 20},
    {"ya29.", 40},
}};
constexpr std::size_t shown = 6;

constexpr std::string_view token_characters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789"
                                              "+-./:=_";

bool is_credential(std::string_view text) {
    for (const auto& [prefix, least_length] : credentials)
        if (text.size() >= least_length && text.starts_with(prefix)) return !text.contains("://");
    return false;
}

// Where a credential begins in a run of token characters: at its start, or behind a name as in "API_KEY=..."
// and "https://user:...".
std::size_t find_credential(std::string_view run) {
    for (std::size_t start = 0; start < run.size();) {
        if (is_credential(run.substr(start))) return start;
        start = run.find_first_of("=:", start);
        if (start != std::string_view::npos) start = run.find_first_not_of("=:/", start);
    }
    return std::string_view::npos;
}

// Without its texts, which may hold anything.
void trace_progress(const AgentProgress& progress) {
    AgentProgress told{.source = progress.source, .kind = progress.kind};
    if (progress.tool && is_built_in_tool(*progress.tool)) told.tool = progress.tool;
    told.amount = progress.amount;
    told.failure = progress.failure;
    told.remark = progress.remark;
    told.end = progress.end;
    write_trace("run: " + write_record(told));
}

} // namespace

std::string redact_secrets(std::string_view text) {
    std::string masked;
    masked.reserve(text.size());
    while (!text.empty()) {
        const std::size_t between = std::min(text.find_first_of(token_characters), text.size());
        masked += text.substr(0, between);
        text.remove_prefix(between);

        const std::string_view run = text.substr(0, text.find_first_not_of(token_characters));
        const std::size_t secret = find_credential(run);
        masked += run.substr(0, secret == std::string_view::npos ? secret : secret + shown);
        if (secret != std::string_view::npos) masked += "…[redacted]";
        text.remove_prefix(run.size());
    }
    return masked;
}

void emit_progress_event(Events& events, const AgentProgress& progress) {
    if (is_traced()) trace_progress(progress);
    events.emit("agent-progress", progress);
}

void emit_agent_progress(Events& events, AgentProgress progress) {
    progress.message = redact_secrets(progress.message);
    if (progress.tool) progress.message = hidden_characters_shown(progress.message);
    if (progress.subject) progress.subject = hidden_characters_shown(redact_secrets(*progress.subject));
    if (progress.plan)
        for (std::string& title : progress.plan->titles)
            title = redact_secrets(title);
    for (RunningJob& job : progress.still_running)
        job.command = redact_secrets(job.command);
    emit_progress_event(events, progress);
}

void emit_remark(Events& events, std::string_view source, std::string message, Remark remark) {
    emit_agent_progress(
        events,
        {.source = std::string(source), .kind = "thinking", .message = std::move(message), .remark = remark});
}

} // namespace zizo
