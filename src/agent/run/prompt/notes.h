/*
 * Constant texts that go into the conversation with the model. The heads in brackets tell it who
 * speaks: the user through [USER UPDATE], the program through [SYSTEM NOTE] or [SYSTEM]. Some
 * texts are complete, others are parts: a sentence on what was not done, one on how to go on, or a
 * bare reason for a place in another text. Places are told apart by their order alone, so whoever
 * changes a text has to keep that order or change the callers too.
 */
#pragma once

// What the loop says to the model between its turns, letter by letter. Places in braces are filled in.
namespace zizo::notes {

// The advice differs by kind because a correction drops the plan at once, while an addition lets
// the current step be finished first.
inline constexpr char user_update[] =
    "[USER UPDATE - sent while you were working; it takes priority over earlier instructions.]\n{}\n\nHow "
    "to treat it: a CORRECTION (wrong thing / different way) -> drop the conflicting plan now; an ADDITION "
    "(also do X) -> add it to the plan and finish the current step first; a QUESTION or clarification "
    "request -> answer it in one short line in your next reply, then keep working; extra DETAIL or an "
    "explanation -> fold it into what you are doing; STOP or PAUSE -> stop, say where you are and what is "
    "left. Say in one line what you changed.";
// The previous answer goes in first, the new words second. Both are plain text, so the compiler
// wouldn't notice if they were swapped, and the model would take its own answer for the
// instruction.
inline constexpr char update_after_answer[] =
    "[USER UPDATE - sent just as you finished. Treat it as the next instruction and continue; your previous "
    "answer was:]\n{}\n\n[UPDATE]\n{}";

// Unlike user_update it passes on what is forbidden or changed, but not what is added: otherwise
// two agents could do the same extra work.
inline constexpr char said_to_main_agent[] =
    "[USER UPDATE - said to the main agent while you were working; it takes priority over your "
    "task.]\n{}\n\nLeave off at once what it forbids, and change what concerns your piece of the work. What "
    "it adds is the main agent's to do.";

inline constexpr char empty_turn[] =
    "[SYSTEM NOTE] Your last turn had no content (no text, no tool call). Please continue: call a tool if "
    "you need more information, or give a plain-text final answer if the task is already done.";
// The next reply is to fit right onto the cut one. A repeated word or a second opening fence would
// stand in the middle of the text when both are read as one.
inline constexpr char cut_off[] =
    "[SYSTEM NOTE] Your reply reached its length limit and was cut off where it ends. Go on with the very "
    "next word: repeat nothing, and open no code block anew. Make the tool calls that you were about to "
    "make.";
// Going on with the next word would not help here, since there is no call to go on with. Long
// content in one call could reach the same limit again, hence the parts.
inline constexpr char cut_off_in_a_call[] =
    "[SYSTEM NOTE] Your reply reached its length limit before it had called anything. Think briefly, and "
    "put long content into several shorter calls: write the first part of a file, then add the others.";
// A call written as text may be meant or may be an example in an answer, so the note gives a way
// for both. The code fence is what tells them apart.
inline constexpr char written_call[] =
    "[SYSTEM NOTE] Your reply ends in a tool call that is only written as text, so nothing was called. If "
    "you meant the call, make it through the tool-calling interface, or write it once more without a code "
    "fence if you have none. If you only show it, give your whole answer again, with the call in a code "
    "fence.";
inline constexpr char rethink[] =
    "[SYSTEM NOTE] Several tool calls in a row failed. Stop retrying this approach: re-check the current "
    "state, reconsider the plan, and try a genuinely different route. If the task truly can't be done, "
    "finish now with a plain-text explanation of what's blocking it.";
// Leaves room for one action and a check, so it has to come while there are steps for them.
// wrap_up leaves none.
inline constexpr char nearly_over[] =
    "[SYSTEM NOTE] You're almost out of steps. Do at most one more essential action, then verify the "
    "outcome and give your final plain-text answer - state clearly what you completed and what is left.";
// The place takes a reason without a full stop, as one follows it. With tools forbidden, what the
// model has found out can reach the user through this reply alone, which is why data and answers
// are asked for too.
inline constexpr char wrap_up[] =
    "[SYSTEM] The run is stopping now: {}. Do NOT call any tools. Reply in plain text (Markdown) with: (1) "
    "what you completed, with the evidence you saw; (2) what is still left to do; (3) any data or answers "
    "the user asked for. Be specific and brief.";

// With the result of a call.
inline constexpr char unchanged_screenshot[] =
    "The screenshot shows no effect of this action yet. The program may still be at it: wait a second and "
    "look again before you repeat the action or try another way.";
inline constexpr char no_screenshot[] =
    "No screenshot for this step: more actions followed in the same turn. The last one's screenshot shows "
    "the result.";
// The reason stands within a sentence. failed_before, no_window, users_keys and unseen_screen have
// the form for it: lower case at the start and no full stop.
inline constexpr char not_performed[] =
    "Not performed: {}. Look at the latest screenshot and send this step again if it is still needed.";
inline constexpr char unreadable_arguments[] =
    "Not performed: the arguments are not one complete JSON object.";
inline constexpr char send_valid_json[] =
    "Send the call again with valid JSON; long content goes into several calls.";
inline constexpr char missing_text[] = "Not performed: the argument `{}` is missing.";
// Here the argument is there but has another type, such as a number, whereas missing_text is for
// one that isn't there.
inline constexpr char no_text[] = "Not performed: the argument `{}` is no text.";
inline constexpr char use_the_trash[] =
    "`gio trash` puts it where the user can take it back from; what rm deletes is gone.";
// The lost file, the moved file, and the name it got: after "mv b.txt a.txt" it reads "a.txt is
// gone, since b.txt was given the name a.txt". It has no full stop, so it can stand within a
// longer text.
inline constexpr char name_of_another[] = "{} is gone, since {} was given the name {}";
// First how many, then which.
inline constexpr char files_replaced[] =
    "{} of the user's files were replaced by another of his: {}. Unless that was meant, undo_edit takes the "
    "call back. Then give each file a name of its own.";
inline constexpr char files_not_moved[] =
    "{} stayed behind, since the name that each was to get is another file's: {}. Tell the user, or give "
    "each a second name that people see, like \"photo (2).jpg\".";
// The second place is the line as it has become: "two" added to a file that ends in "one" without
// a break gives "onetwo".
inline constexpr char joined_line[] =
    "{} did not end with a line break, so its last line goes on with what was added: \"{}\". If that is "
    "wrong, part it with edit_file.";
// The three days are written out, not filled in. If deleted content is kept for another time, this
// text has to change with it.
inline constexpr char space_comes_back[] = "The space on the disk comes back after three days: until then "
                                           "undo_edit can bring back what was deleted.";
// The blank at the end is needed, as more text is to follow on the same line.
inline constexpr char ended_halfway[] =
    "Files that were there before have other content now. If running this again would do something twice, "
    "take it back with undo_edit first. ";
inline constexpr char asked_about_lasting[] = "The user was asked whether these new files, which act by "
                                              "themselves, may stay. He has answered in words, "
                                              "so do what they say: {}";
inline constexpr char taken_away[] =
    "The user didn't want these files, which would act by themselves from now on, so they lie in the trash: "
    "{}. Don't put them back.";
// Names the file. The sentences below say "Its" or "It" instead, so they make sense only after one
// that names it.
inline constexpr char not_seen[] =
    "Not written: {} is there already, and you have not seen all of it as it is now.";
// "Stands here" is a promise: the text has to come in the same result, or the model would write
// over something it still hasn't seen.
inline constexpr char all_is_shown[] =
    "Its text stands here. Call again with a text that keeps what the user has there, or change only a "
    "part: edit_file, or write_file with append=true for what comes at its end.";
inline constexpr char part_is_shown[] =
    "Its beginning stands here. Change a part with edit_file, or add to its end with write_file and "
    "append=true. Who wants to write all of it anew has to read the rest before.";
// For a document no partial change is offered, unlike for a file, so the next call has to hold the
// user's content as well, or that is lost.
inline constexpr char all_of_document_is_shown[] =
    "Its text stands here. Call again with all that the document is to hold, also what the user has there.";
inline constexpr char part_of_document_is_shown[] =
    "Its beginning stands here. Read the rest with read_file, and then call again with all that the "
    "document is to hold.";
inline constexpr char nothing_is_shown[] = "It cannot be shown as text, so take another name.";
inline constexpr char more_than_markdown[] =
    "Not written: another program has put more into {} than create_document can write, such as pictures and "
    "styles, and all of that would be lost.";
// The program comes first, then the file.
inline constexpr char open_elsewhere[] =
    "Not performed: {} shows changes in {} that are not saved yet, and one would overwrite the other.";
// Gives the model a way past the refusal, so the same call has to get through when it comes a
// second time.
inline constexpr char have_it_saved[] =
    "Make the change there, or have it saved first. Where that isn't wanted, send the same call again.";
inline constexpr char changed_meanwhile[] = "Not performed: its file has just changed.";
inline constexpr char send_again[] = "Send the same call again.";
inline constexpr char failed_before[] = "an earlier action in this same turn failed";
inline constexpr char no_window[] = "what was opened earlier in this turn has shown no window yet";
inline constexpr char users_keys[] = "the user's keys have gone into your window meanwhile";
inline constexpr char unseen_screen[] =
    "a window was opened or switched earlier in this turn, so these coordinates point at a screen you have "
    "not seen";

// The place ends the text without a full stop, so what is filled in brings its own.
inline constexpr char not_allowed[] = "Not allowed, which holds until the user allows it himself: {}";
// Later calls of the turn may build on the refused one or do the same by another way, so they are
// left undone too.
inline constexpr char after_a_no[] =
    "Not performed: something before it in this same turn was not allowed, so nothing that came after it "
    "was done either. Do not look for a way around the no - say what is left undone, or ask what they would "
    "like instead.";

inline constexpr char closed_for_user[] =
    "The user is at work in another window and has the keyboard again. What closes without it has closed "
    "since the screenshot: a menu, the suggestions of a field, a name that is edited in its place. Open it "
    "again and go on there in one reply.";
inline constexpr char moved_away[] =
    "Not performed: an earlier action of this same turn has changed what lies at that place.";
// Needs a new picture right after it, since the coordinates of the old one no longer hold.
inline constexpr char point_again[] = "Point again, by the picture that follows.";
// Fixes an order: first the results of the turn, then the user's words. If these came elsewhere,
// the model would look for them in vain.
inline constexpr char user_has_spoken[] =
    "Not performed: the user has said something since you were asked for this step. It comes right after "
    "these results. Read it first, then send this call again if it still fits.";
// Asks for a new commit and not for the changes to be undone: the user's work has to stay in his
// files.
inline constexpr char also_committed[] =
    "The commit also holds changes that you have not made: {}. They may be the user's unfinished work. "
    "Unless he wants them in it, make the commit anew without them, and leave them in his files as they are.";
inline constexpr char earlier_failure[] =
    "Before this, {} failed. If this doesn't make up for it, do that too, or say in your answer that it is "
    "not done.";

// Before an answer is accepted.
inline constexpr char completion_check[] =
    "[SYSTEM] Completion check before you finish.\n{}Concerns:\n- {}\n\nIf the goal really is met, confirm "
    "it with a fresh observation (re-run the check, read_file the result, capture_screen) and then give "
    "your final answer. If it isn't met, keep working now - you still have steps left. If it truly can't be "
    "done, say exactly what blocks it. The user sees only your next answer.";
// Ends with a line break because the first place of completion_check is followed directly by
// "Concerns:". Left empty, that place leaves no gap. Further entries need "\n- " between them,
// here as in the list of concerns.
inline constexpr char said_since_plan[] =
    "The user has said since, and it comes before the plan and its definition of done:\n- {}\n";
inline constexpr char gives_up_early[] =
    "You're giving up fairly early. Before reporting failure, make sure you tried a genuinely different "
    "route: a different command or tool, checking the path/prerequisites, the terminal instead of the GUI, "
    "a direct URL, or web_search for how it's normally done.";
inline constexpr char last_call_failed[] =
    "This tool call FAILED (error or non-zero exit code), and nothing since shows that it was fixed: {}";
// The whole answer is asked for again because the user sees only the next one: a bare "no change
// was needed" would replace all that was said before.
inline constexpr char nothing_changed[] =
    "You're reporting the task as done, but no state-changing action (write/edit a file, a successful "
    "command, a click/typing, a browser task…) has succeeded in this run. If the task genuinely needed no "
    "change, say so explicitly; otherwise do the work. Either way, give your whole answer again.";
inline constexpr char unseen_effect[] =
    "Nothing has shown yet that this took effect: {}. Look whether it did, where the user would look. Don't "
    "do it again before you have seen that it didn't.";
// The three days are fixed words here too, and have to agree with how long the scratch folder
// keeps its files.
inline constexpr char files_in_scratch[] =
    "These files lie in your private scratch folder, where the user does not look, and go away after three "
    "days: {}. Move what they asked for to a folder of theirs (Documents, if they named none) and give its "
    "full path in your answer. What you have moved there from elsewhere goes back to its place.";
// The exit code is the third place. job_goes_on has the same first two and no code, as that job
// hasn't ended.
inline constexpr char job_failed_unread[] =
    "The background job {} ({}) has FAILED with exit code {} since you looked at it. job_read shows why.";
inline constexpr char job_goes_on[] =
    "The background job {} ({}) still runs, and you went on without having seen how it ends. job_read waits "
    "for that.";
// Begins with the place, so a whole sentence with its own full stop belongs there.
inline constexpr char left_in_git[] =
    "{} Finish it now, or take it back, unless the user wants it to stay so.";
// The number of open steps, their names, and the value for the call. The last is copied into an
// argument, so it must have the form that update_plan takes.
inline constexpr char plan_unfinished[] =
    "Your own plan still has {} unfinished step(s): {}. If they're actually done, verify and call "
    "update_plan with completed={}.";

} // namespace zizo::notes
