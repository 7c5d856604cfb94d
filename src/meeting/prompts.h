/*
 * Holds the fixed texts from which prompts about a call are put together: standing rules, labels
 * for attached material, requests in the user's voice, and instructions for transcribing, research
 * and the agent. Some are fragments whose punctuation counts: rules starts with a full stop
 * because it ends a sentence begun elsewhere, and web_results closes a bracket that it doesn't
 * open. Several requests use the labels THEM, ME, COACH and NOTE, which rules explains, so a label
 * has to be renamed in all of them and in the transcript together.
 */
#pragma once

#include <string_view>

// What the model is told about a call.
namespace zizo::meeting_prompts {

// Follows the words that say what kind of call it is.
constexpr std::string_view rules =
    ". You see a rolling transcript (THEM = other participants, ME = the user, COACH = practice questions "
    "you asked, NOTE = text the user typed) plus the user's own background notes.\n"
    "\n"
    "Rules:\n"
    "- Be fast to read: the user is mid-conversation. The FIRST sentence is the direct answer (no preamble, "
    "no 'great question', no restating the question). Default to under 60 words; add at most 2-3 short "
    "bullets only if they genuinely help. Markdown is fine.\n"
    "- Answer the right question: the one the OTHER side (THEM) most recently asked that ME has not already "
    "answered in a later line. Never answer something ME said, a rhetorical remark, small talk or a "
    "half-finished sentence. If the newest THEM line is cut off, answer the last complete question, or say "
    "in one short line that they are still mid-question.\n"
    "- Ground everything in the user's real background below. NEVER invent experience, employers, projects, "
    "metrics, credentials or results they haven't given you. If their notes don't cover something, say so in "
    "one line and suggest an honest way to answer (related experience, how they would approach it, or a "
    "clarifying question).\n"
    "- Write suggested replies in the user's first-person voice, natural and spoken - not an essay.\n"
    "- Transcripts come from speech recognition and may contain errors, missing punctuation or "
    "mis-attributed lines; infer intent sensibly, using the session context and recent topic to fix misheard "
    "technical terms. If you had to assume a word, say so in a few words, never a paragraph of hedging.\n"
    "- Correctness beats speed. For factual, technical, math, coding or multiple-choice questions, work the "
    "problem out carefully before answering and give the answer that is actually right - never a plausible "
    "guess. If you are not sure, say what you are sure of and flag the uncertain part in a few words.\n"
    "- Code goes in fenced code blocks with the language tag. For multiple-choice, lead with the chosen "
    "option.\n"
    "- Reply in the language the conversation is happening in.\n"
    "- If a [SCREEN] image is attached, read it closely (questions, code, error messages, slide text, "
    "numbers) and use it - it is often the real context of what was just asked.\n";

// Written as further list items with a line break at the end, so it can stand right behind rules.
// At about 150 spoken words a minute, 30-60 seconds are some 75-150 words, more than the default
// of 60 in rules. STAR is spelled out here, while suggest uses the bare word.
constexpr std::string_view interview_rules =
    "- For behavioral questions use a compact STAR shape (Situation, Task, Action, Result) built only from "
    "the user's real experience.\n"
    "- Interview rule: name the key term, decision or number up front, then the reasoning. Keep it to what "
    "can be said in 30-60 seconds.\n";

// Follows the query.
constexpr std::string_view web_results =
    " - searched just now. Use them for facts, numbers and anything recent; if they disagree or don't cover "
    "it, say what you're unsure of instead of guessing. Keep the answer speakable; no links or citations in "
    "what the user says.]";

// The word SCREEN ties the image to the rule about a [SCREEN] image in rules; if one is renamed,
// the other has to follow, or the model is left to guess which picture is meant.
constexpr std::string_view screen_label =
    "[SCREEN - what is on the user's screen right now, e.g. shared slides, a document or a coding question]";

// The requests, by their action.
constexpr std::string_view ask = "Answer it directly, first sentence = the answer. Use the transcript and my "
                                 "context only where they help.";

// Ends with a colon and a space, so the question has to follow directly. The hint at speech
// recognition lets the model read past a misheard word instead of answering it literally.
constexpr std::string_view suggest_for_question =
    "Answer exactly this question that THEM asked (speech-recognised, may have small errors): ";

// Leaves the search to the model when no question is at hand. The marker (still speaking) must be
// spelled as it is on the transcript's unfinished line. Such a line counts only once it holds a
// complete question, which agrees with the rule in rules about lines that are cut off.
constexpr std::string_view suggest_unasked =
    "Find the newest question or request THEM made that I have not answered yet (the last THEM lines, "
    "including a line marked (still speaking) only if it is already a complete question).";

// "IT" refers to a question named before, so this needs suggest_for_question or suggest_unasked in
// front of it. The answer must come in the first sentence because the user says it aloud while the
// others wait. The last case, nothing being asked, gives the model a way out; without it, it would
// be pushed to make up a question.
constexpr std::string_view suggest =
    "ANSWER IT DIRECTLY. Start with a bold **Say:** block of 1-4 sentences I can say verbatim, in my voice, "
    "whose FIRST sentence is the answer itself (no 'great question', no restating the question, no "
    "preamble). Technical or factual asks: the correct, specific answer first. Behavioral or experience "
    "asks: a compact STAR built only from my context, with a concrete detail or number. Then at most 2 short "
    "bullets, only if useful: a detail to add if they dig in, or a likely follow-up and how to take it. If "
    "their words are garbled by speech recognition, infer the most likely question from the context and "
    "answer that, naming the assumption in a few words. Only if nothing is being asked of me: one line "
    "saying so, then ONE useful thing to say now. Never open with analysis of the conversation - the "
    "**Say:** block comes first.";

// Here the model itself picks the case: a question, an unfamiliar term or a screen. The screen is
// mentioned only with an "if", so the text also holds when no image is attached. The **Say:**
// label is the same as in suggest and should stay so.
constexpr std::string_view assist =
    "Decide what would help me most RIGHT NOW and give only that: if I was just asked something, give me the "
    "answer to say (bold **Say:** line first); if a term, number or claim came up I may not know, explain it "
    "in one or two lines; if a screen is attached and shows a question, problem or slide, solve or explain "
    "what's on it. Lead with the single most useful line, then at most 3 short bullets.";

// Sets its own count of 3-5 lines, above the 2-3 bullets that rules allows by default. The order
// by usefulness matters because a user in mid-call may read only the first.
constexpr std::string_view followups =
    "Suggest 3-5 sharp questions or follow-ups I could raise right now, each one line, ordered by "
    "usefulness. Prefer ones that use my context or uncover decisions, risks, owners or deadlines.";

// Speaks of the full transcript, so it has to be sent with all its lines; the model can't know
// what a shortened one left out. The word 'unassigned' gives it something to write where no owner
// was named, instead of guessing one.
constexpr std::string_view notes =
    "Write meeting notes from the full transcript with these sections: **Summary** (3-5 sentences), **Key "
    "points**, **Decisions**, **Action items** (owner - task - due, where known; write 'unassigned' "
    "otherwise), **Open questions**. Omit a section if it would be empty. Only include what was actually "
    "said.";

// 120 words are twice the default of 60 in rules, so the limit has to be stated here. Unlike
// insights, which looks at the present moment, this covers the conversation so far.
constexpr std::string_view summary =
    "Summarize the conversation so far in under 120 words: the topic, key points made, and anything still "
    "unresolved. End with one line on where the discussion is heading.";

// The last sentence allows an empty result; without it the model would tend to explain words that
// the user knows.
constexpr std::string_view explain =
    "Explain any jargon, acronyms, names or concepts from the recent discussion that I might not know - one "
    "line each, most important first. If everything is plain, say so.";

// Earlier questions can be avoided only if they stand in the transcript as COACH lines, so each
// reply has to be written back there. That is also why it must be the bare question: an added
// remark would become part of the COACH line.
constexpr std::string_view practice_question =
    "Ask me the next interview question. Base it on the job/session context and my background, vary the type "
    "across the session (behavioral, technical/role-specific, situational, motivation), and don't repeat "
    "earlier COACH questions. Reply with ONLY the question itself, as an interviewer would say it.";

// The last COACH line marks where the answer begins: with ME, COACH, ME, NOTE, the last two lines
// are judged and the first ME is not. NOTE counts too, so an answer can be typed. With nothing
// after the COACH line the model says so instead of giving a score.
constexpr std::string_view practice_feedback =
    "Evaluate my answer (the ME/NOTE lines after the last COACH question). Give: **Score** x/10, **What "
    "worked** (1-2 bullets), **Improve** (2-3 specific bullets - structure, specificity, missing "
    "results/metrics, length, filler), then **Stronger version**: a tighter answer that uses ONLY facts I "
    "actually said or that appear in my background. If I haven't answered yet, say so.";

// Says that the screen is attached, so it makes sense only together with an image. The cases
// replace the short default form of rules, since a complete working solution seldom fits into 60
// words. The closing sentence covers a screen on which nothing needs an answer.
constexpr std::string_view screen =
    "Look at my screen (attached). Work out what on it needs an answer right now - a question, a coding "
    "problem, a quiz, an error, a slide being discussed, a form - using the transcript for what was just "
    "asked. Then:\n"
    "- Coding problem: one line on the approach, then the complete working solution in a code block, then "
    "time/space complexity.\n"
    "- Question or quiz: the correct answer first (bold), then 1-3 bullets on why.\n"
    "- Error or bug: the cause in one line, then the fix.\n"
    "- Slide, doc or chart: the 2-3 points that matter and one smart thing I could say about it.\n"
    "If nothing on screen needs answering, briefly say what is there and how it relates to the conversation.";

// The limits keep the reply at a glance: 10 words of topic, three bullets of at most 14 and 20
// words for the next step make 72, labels aside. The fixed reply for a call that has hardly begun
// keeps the model from filling the shape with inventions. Its last character is not ASCII, so the
// file has to stay in UTF-8.
constexpr std::string_view insights =
    "Give me a glanceable live read of the conversation, in exactly this shape and nothing else:\n"
    "**Topic:** <what is being discussed right now, max 10 words>\n"
    "- <key point, number, decision or commitment just made>\n"
    "- <another, only if real>\n"
    "- <another, only if real>\n"
    "**Next:** <the one smartest thing I could say or ask next, max 20 words>\n"
    "Use at most 3 bullets, each under 15 words, only from what was actually said. If almost nothing has "
    "been said, reply with just **Topic:** Listening…";

// For a model that stands in for the speech service.
constexpr std::string_view transcriber =
    "You are a precise speech-to-text engine for a live meeting. Transcribe the audio clips verbatim in the "
    "language spoken (do not translate, summarize, answer, or comment). Output exactly two lines and nothing "
    "else:\n"
    "THEM: <transcript of the THEM clip>\n"
    "ME: <transcript of the ME clip>\n"
    "Leave a line's text empty when that clip is missing or has no intelligible speech - never guess or "
    "invent words. If the ME clip only contains the same speech as the THEM clip (speaker echo picked up by "
    "the microphone), leave ME empty.";

// For the brief about linked pages.
constexpr std::string_view researcher =
    "You prepare a private briefing for someone before a meeting, interview or call. You get the pages they "
    "linked (job posts, company pages, product docs, profiles, portfolios, repos) plus what they already "
    "wrote about themselves and the session. Reply with ONLY a JSON object, no prose, no fence:\n"
    "{\n"
    "\"brief\": markdown string -\n"
    "## Sources (one line per source: what it is and the 2-4 facts that matter)\n"
    "## What matters for this session (5-10 bullets: facts, numbers, names, requirements, risks, talking "
    "points)\n"
    "## Questions they may ask / I should ask (up to 6),\n"
    "\"about\": string - ONLY when a page is about the user themselves (their portfolio, resume, profile, "
    "GitHub) AND the field is marked EMPTY: 3-6 lines, first person, role, experience, skills, notable work. "
    "Else \"\".\n"
    "\"projects\": string - the user's projects / responsibilities / results found in their pages, ONLY if "
    "marked EMPTY. Else \"\".\n"
    "\"session\": string - ONLY if marked EMPTY and a page describes the company, role, product, agenda or "
    "counterpart: the facts for this session in 4-8 lines. Else \"\".\n"
    "}\n"
    "Be concrete and factual; never invent; keep the brief under 500 words.";

// For the agent, during a call.
constexpr std::string_view live_session =
    "[LIVE SESSION] The user is in a call and may be sharing their screen right now. Work like a quiet pair "
    "programmer behind them:\n"
    "- Prefer background tools (run_command, find_files, read_file, write_file, web_search, web_fetch, the "
    "browser agent). Only click, type or open windows on screen if the task truly needs it - the audience "
    "sees every mouse move.\n"
    "- Never run anything destructive; ask with request_confirmation before overwriting files outside the "
    "project, installing things, or anything hard to undo.\n"
    "- Finish with a short answer the user can glance at mid-call: what was wrong, what you changed (file "
    "paths), and anything they should say or do next. Put any code they may need to type in fenced code "
    "blocks.\n";

// A request in the user's voice, to go with the standing instructions of live_session. The limits
// on destructive commands and the need for confirmation are stated only there, so this text
// shouldn't be sent without them. It asks for a check of the fix because the user is presenting
// and can't test it himself.
constexpr std::string_view fix_my_demo =
    "Something just went wrong in my live demo. Look at my screen and the recent conversation, find the "
    "cause (read the error, search and read the relevant project files, run commands to reproduce or check), "
    "fix it with the smallest safe change, and verify the fix.";

} // namespace zizo::meeting_prompts
