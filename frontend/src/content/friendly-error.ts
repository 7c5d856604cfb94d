const meanings: [RegExp, string?][] = [
    [/on this computer/], // the program's own sentence says what helps
    [/not signed in/i, "You're not signed in. Click ⤢ to open the Zuze Vuvurar window and sign in first."],
    [/can't reach|network|timed out|connect/i, "Can't reach Rudi Ruru. Check your internet connection."],
    [
        /empty response/i,
        "The model didn't respond after several tries - it may be under heavy load. Try again in a moment.",
    ],
    [
        /step limit/i,
        "That task took more steps than I could finish in one go. Try breaking it into smaller steps.",
    ],
    [
        /daily message limit|daily limit/i,
        "You've hit today's free message limit. It resets daily - try again tomorrow.",
    ],
    [
        /referer|permission_denied|rejected every configured api key|api key not valid/i,
        "The backend's Gemini API key is misconfigured (not something you can fix here) - let the app owner know it needs a working key.",
    ],
    [
        /exceeded your current quota|check your plan and billing|quota_exceeded|resource_exhausted/i,
        "The Gemini API quota/billing limit has been reached - this won't resolve by retrying. Check the plan/billing for the API key in use, or switch to a different key in Settings.",
    ],
    [/429|rate limit/i, "Too many requests right now - wait a few seconds and try again."],
];

// "Chat failed (504): ..." tells a number that helps nobody.
export const withoutCode = (sentence: string): string =>
    sentence.replace(/^[A-Z][\w ]* failed \(\d{3}\): /, "");

// For the small windows, where there is no room to find out what a failure means.
export function friendlyError(sentence: string): string {
    return meanings.find(([pattern]) => pattern.test(sentence))?.[1] ?? withoutCode(sentence);
}
