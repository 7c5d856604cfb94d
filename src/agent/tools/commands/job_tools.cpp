/*
 * Gives the model tools to start a background job, follow its output, type into it, stop it and
 * list the jobs. Those that take a job_id look up the job first and pass on the lookup's error
 * when there is none. What ties the calls together is the read position kept in each job:
 * starting, reading, writing and stopping mark what they have looked at as read, and the next call
 * goes on from there. The registered functions keep references to `jobs` and `settings`, so both
 * have to outlive the tool set.
 */
#include "agent/tools/commands/background_jobs.h"
#include "agent/tools/output_spill.h"
#include "base/text.h"

#include <fmt/format.h>

namespace zizo {

namespace {

using Job = BackgroundJobs::Job;
using Look = BackgroundJob::Look;

constexpr std::uint64_t longest_wait = 60'000;

// Each caller brings its own usual wait: 3000 ms after a start, 2000 for a read, 1500 after
// typing. The bounds of 0 and 60000 are the same for them.
Milliseconds wait_of(const ToolArguments& arguments, std::uint64_t usual) {
    return Milliseconds(arguments.count("wait_ms", usual, 0, longest_wait));
}

// As it was written, and none when it is no text. An empty one is awaited in vain.
std::optional<std::string> awaited_text(const ToolArguments& arguments, std::string_view key) {
    const Json* value = arguments.value(key);
    return value && value->is_string() ? std::optional(arguments.text(key)) : std::nullopt;
}

// Marks the whole look as read, also the part that is then cut from the answer. The next job_read
// won't bring that part again unless it asks for from_start, so it goes into a file here.
Json job_read_result(BackgroundJob& job, const Look& look, bool awaits_text = false) {
    constexpr std::size_t most = 8000;
    job.was_read(look);
    const std::string_view shown = last_characters(look.text, most);
    Json result = {{"job_id", job.description.id},
                   {"running", look.running},
                   {"exit_code", look.exit_code ? Json(*look.exit_code) : Json()},
                   {"output", is_blank(shown) ? "(no new output)" : shown}};
    if (const auto ok = look.ended_well()) result["ok"] = *ok;
    // Only the end of the text is shown. With 10000 new characters the last 8000 appear, `omitted`
    // is 2000, and the file gets all 10000. If there is no file, the note still tells the number.
    if (const std::size_t omitted = count_characters(look.text) - count_characters(shown); omitted > 0) {
        const auto file = spill_output("job", look.text);
        result["note"] = fmt::format("{} earlier chars of new output were not shown{}.", omitted,
                                     file ? "; all of it is in " + file->string() : "");
    }
    if (awaits_text) result["matched"] = look.matched;
    return result;
}

ToolOutcome job_start(BackgroundJobs& jobs, const GuardSettings& settings, const ToolCallContext& context,
                      const ToolArguments& arguments) {
    auto request = read_command_request(context, arguments, settings.load_guard_config());
    if (!request) return tool_error(request.error());
    request->environment.insert(context.environment.begin(), context.environment.end());
    // Copied now, as the request is moved into start() below and the text is still needed for the
    // answer.
    const std::string command(trim(request->line->text()));
    const std::string name =
        truncate_ellipsis(arguments.trimmed("name").value_or(std::string(split_words(command).front())), 24);
    const auto job = jobs.start(name, context.run_id, context.mandate->id, std::move(*request));
    if (!job) return tool_error(job.error().sentence);

    const auto awaited = awaited_text(arguments, "ready_when");
    // Reads from 0, so what the job prints during this wait is in the first answer and isn't
    // repeated by the next job_read.
    const Look first = (*job)->wait_output(0, wait_of(arguments, 3000), awaited, context.stop);
    if (first.matched) (*job)->note_ready();
    Json result = job_read_result(**job, first, awaited.has_value());
    result["started"] = true;
    result["pid"] = (*job)->summary().pid;
    result["name"] = name;
    result["next"] = "job_read to follow its output, job_write to type into it, job_stop to end it. It keeps "
                     "running while you do other work.";
    return {.text = fmt::format("started job {}: {}", (*job)->description.id, command),
            .data = std::move(result),
            .changed = true};
}

ToolOutcome job_read(BackgroundJob& job, const ToolCallContext& context, const ToolArguments& arguments) {
    const std::uint64_t from = arguments.flag("from_start") ? 0 : job.read_until();
    const auto awaited = awaited_text(arguments, "until");
    const Look look = job.wait_output(from, wait_of(arguments, 2000), awaited, context.stop);
    Json result = job_read_result(job, look, awaited.has_value());
    return {.text = truncate_ellipsis(result["output"].get<std::string>(), 300),
            .data = std::move(result),
            .still_waiting = look.running};
}

ToolOutcome job_write(BackgroundJob& job, const ToolCallContext& context, const ToolArguments& arguments) {
    const std::string input = arguments.text("input");
    if (input.empty()) return tool_error("input is required.");
    if (!job.is_running())
        return tool_error(
            fmt::format("Job {} has already ended; job_read shows its final output.", job.description.id));
    const Json* newline = arguments.value("newline");
    // Taken before the write, so that the wait is for output that follows the input. The answer
    // itself starts at the read position and so also has what was printed earlier and not yet
    // read.
    const std::uint64_t before = job.output_end();
    // Only a literal false keeps the line end away; a missing value or one of another type still
    // sends it.
    const auto written = job.write(newline && *newline == false ? input : input + "\n", context.stop);
    if (!written && !job.is_running()) return tool_error("This job's input is closed.");
    if (!written) return tool_error("could not write to the job: " + written.error().sentence);

    job.wait_output(before, wait_of(arguments, 1500), std::nullopt, context.stop);
    Json result = job_read_result(job, job.look(job.read_until()));
    result["sent"] = truncate_ellipsis(input, 80);
    return {.text = fmt::format("sent to {}: {}", job.description.id, truncate_ellipsis(input, 60)),
            .data = std::move(result)};
}

ToolOutcome job_stop(BackgroundJob& job, const ToolCallContext&, const ToolArguments&) {
    // was_running has to be read first, as after the stop it would tell nothing about the state
    // before. The look comes after the stop, so that it can include what the job printed on its
    // way out.
    const bool was_running = job.is_running(), has_ended = job.stop();
    const Look last = job.look(job.read_until());
    job.was_read(last);
    const char* note = !was_running ? "It had already ended."
                       : has_ended  ? "Ended the job and everything it started."
                                    : "It is still running: the system did not let it be ended.";
    return {.text = has_ended ? "stopped job " + job.description.id
                              : fmt::format("job {} could not be stopped", job.description.id),
            .data = {{"job_id", job.description.id},
                     {"stopped", was_running && has_ended},
                     {"note", note},
                     {"last_output", last_characters(last.text, 2000)}},
            .changed = was_running && has_ended};
}

ToolOutcome job_list(BackgroundJobs& jobs) {
    const auto summaries = jobs.agent_jobs_list();
    return {.text = fmt::format("{} background job(s)", summaries.size()),
            .data = {{"jobs", to_json_value(summaries)}},
            .amount = counted(summaries.size(), "background job")};
}

} // namespace

void add_job_tools(ToolSet& tools, BackgroundJobs& jobs, const GuardSettings& settings) {
    // The inner function holds `tool` by value, as it is called long after this function has
    // returned.
    const auto of_a_job = [&](auto tool) {
        return [&jobs, tool](const ToolCallContext& context, const ToolArguments& arguments) {
            const auto job = jobs.find(arguments.text("job_id"));
            return job ? tool(**job, context, arguments) : tool_error(job.error().sentence);
        };
    };
    tools.add("job_start", [&](const ToolCallContext& context, const ToolArguments& arguments) {
        return job_start(jobs, settings, context, arguments);
    });
    tools.offer_argument_only_while("job_start", "shell", has_powershell);
    tools.add("job_read", of_a_job(job_read));
    tools.add("job_write", of_a_job(job_write));
    tools.add("job_stop", of_a_job(job_stop));
    tools.add("job_list", [&](const ToolCallContext&, const ToolArguments&) { return job_list(jobs); });
}

} // namespace zizo
