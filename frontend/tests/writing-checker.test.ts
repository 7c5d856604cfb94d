import { beforeAll, expect, test } from "vitest";

import { check } from "../src/writing/check";
import { type Dictionary, loadDictionary } from "../src/writing/dictionary";
import { autofixable, endOf, fixesOf, type Issue, textOf } from "../src/writing/issue";
import { checkRules } from "../src/writing/rules/run";
import { rules } from "../src/writing/rules/table";
import { stats } from "../src/writing/statistics";

const applyAll = (text: string, issues: Issue[]) =>
    fixesOf(issues).reduceRight(
        (mended, fix) => mended.slice(0, fix.offset) + fix.value + mended.slice(endOf(fix)),
        text,
    );

const long = `${"Word after word ".repeat(14)}ends.`;

// Without a third column the rule only advises.
// prettier-ignore
const mistakes: [rule: string, wrong: string, mended?: string][] = [
    ["COMMON_MISSPELLING", "Teh end, RECIEVED.", "The end, RECEIVED."],
    ["CONFUSED_PHRASE", "We should\n  of gone.", "We should have gone."],
    ["A_AN_VOWEL", "A hour, a MRI, a honest man", "An hour, an MRI, an honest man"],
    ["AN_A_CONSONANT", "An university, an URL, an horse", "A university, a URL, a horse"],
    ["HE_SHE_IT_VERB", "He go when it work.", "He goes when it works."],
    ["HE_SHE_IT_DONT", "That don't matter.", "That doesn't matter."],
    ["ITS_A", "Its a shame. Its time to go. I think its very good.", "It's a shame. It's time to go. I think it's very good."],
    ["THEIR_THEYRE", "Their going to win.", "They're going to win."],
    ["EVERYDAY_ADVERB", "Everyday, I run.", "Every day, I run."],
    ["PLURAL_SUBJECT_WAS", "They was here. Many people is late.", "They were here. Many people are late."],
    ["I_IS", "I has it.", "I have it."],
    ["DOUBLE_NEGATIVE", "I don’t nothing", "I don’t anything"],
    ["ITS_IT_S", "It's time has come. It lost it's value. It has it's collar. I know what it's size is.", "Its time has come. It lost its value. It has its collar. I know what its size is."],
    ["YOUR_YOURE", "Your right. Hope your doing well.", "You're right. Hope you're doing well."],
    ["YOURE_YOUR", "You're car is here. I like you're new hat.", "Your car is here. I like your new hat."],
    ["THEN_THAN", "It is bigger then mine.", "It is bigger than mine."],
    ["AFFECT_EFFECT", "It had no affect.", "It had no effect."],
    ["EFFECT_AFFECT", "It will effect you.", "It will affect you."],
    ["COMMA_SPLICE", "The file is ready, it is on the server.", "The file is ready. It is on the server."],
    ["WHO_WHOM", "To who it goes", "To whom it goes"],
    ["LOOSE_LOSE", "We will loose it. I didnt loose it.", "We will lose it. I didnt lose it."],
    ["MISSING_APOSTROPHE", "Dont, im here.", "Don't, I'm here."],
    ["LETS_LET_S", "Lets go.", "Let's go."],
    ["TO_TOO", "I ate to much. We came to late", "I ate too much. We came too late"],
    ["THEIR_THERE_VERB", "Their is hope.", "There is hope."],
    ["THEYRE_THEIR", "They're kids are here with they're friends.", "Their kids are here with their friends."],
    ["ME_AND_SUBJECT", "Me and my sister went.", "My sister and I went."],
    ["SHOULD_HAVE_PAST", "We should have went.", "We should have gone."],
    ["LOWERCASE_I", "So i'm in (and so am i).", "So I'm in (and so am I)."],
    ["SENTENCE_CAPITALIZATION", "It ends. then more.", "It ends. Then more."],
    ["FIRST_WORD_LOWERCASE", " one two three", " One two three"],
    ["PROPER_NOUN_LOWERCASE", "On monday on youtube", "On Monday on YouTube"],
    ["REPEATED_WORD", "A report report", "A report"],
    ["MISSING_SPACE_AFTER_PUNCT", "It ends.Then more", "It ends. Then more"],
    ["MISSING_SPACE_AFTER_COMMA", "One,two", "One, two"],
    ["MULTIPLE_SPACES", "One  b   two", "One b two"],
    ["SPACE_BEFORE_PUNCT", "One , two", "One, two"],
    ["DOUBLE_PUNCTUATION", "What!? One,, two..", "What? One, two."],
    ["ELLIPSIS_CHARACTER", "Well....", "Well…"],
    ["COMMA_AFTER_INTRODUCTORY", "However we left.", "However, we left."],
    ["QUESTION_MARK_MISSING", "Hi. Can you come.", "Hi. Can you come?"],
    ["EG_IE_ABBREVIATION", "Fruit, eg apples", "Fruit, e.g. apples"],
    ["WORDY_PHRASE", "In order to win. Needless to say, we ran.", "To win. We ran."],
    ["WEAK_INTENSIFIER", "Very good work", "Excellent work"],
    ["FILLER_WORD", "Basically we literally ran.", "We ran."],
    ["PASSIVE_VOICE", "It was written by Ana."],
    ["HEDGING", "I think that we can go, if that's okay.", "We can go."],
    ["CLICHE", "We touch base."],
    ["NON_INCLUSIVE_LANGUAGE", "Chairman Lee", "Chairperson Lee"],
    ["EXCLAMATION_OVERUSE", "One! Two! Three! Four!", "One! Two. Three! Four!"],
    ["SENTENCE_TOO_LONG", long],
];

test.each(mistakes)("%s finds what is wrong in %j", (rule, wrong, mended = wrong) => {
    const issues = checkRules(wrong, { picky: true }).filter(({ id }) => id === rule);
    expect(issues).not.toEqual([]);
    expect(applyAll(wrong, issues)).toBe(mended);
    expect(checkRules(wrong, { picky: true, disabledRules: [rule] }).map(({ id }) => id)).not.toContain(rule);
});

test("every rule has its example, in the order of the table", () => {
    expect(mistakes.map(([rule]) => rule)).toEqual(rules.map(({ id }) => id));
});

// prettier-ignore
test.each([
    "It's time to go.", "Its time has come.", "It is the first of its kind.", "Its only purpose is speed.",
    "The firm and its very nature.", "It's way too late, and it's user friendly.", "Your next flight is on your right.", "It is your very own.",
    "You're new here.", "You're best friends, and you're part of it.", "They're home.", "I know they're friends.",
    "We changed their working hours.", "Their thinking on this is sound.", "Please slow down.", "The aim is to slow down.",
    "The day we lost it's over.", "The answer is to hard questions.", "It broke by its getting wet.",
    "It was put to good use.", "It matters to many people.", "Remember to close it.", "Go from low to high.",
    "An unanswered question, an unimportant detail, an onerous task, an FAQ, an rsync job.",
    "A horse, a one-time user, a URL, a usable euro. Plan A is fine.", "One fruit, i.e. an apple, approx. two.",
    "She put the book down.", "Where did he go? Doesn't she know? It lets it run.", "Avoid tools that don't work.",
    "One of these is mine.", "Meeting new people is fun.", "Ana and I are here. If I were you.", "World War I is over.",
    "We could of course tell you where.", "Thanks for the advice you gave.", "Changes that affect users.",
    "Life was simpler then.", "The screw is not loose.", "He lets go.", "I have got a car.", "Zoom in, then zoom out.",
    "See section i) and (i).", "Yes, I am. When it is ready, we will go. In the early morning, we went.", '"Why?" he asked.', "Take the the hint.",
    "See https://teh.example/recieve, teh@example.com, `teh`, /usr/teh, C:\\teh, teh_2, $teh^2$ and \\cite{teh}.",
])("%j is left alone", (text) => {
    expect(checkRules(text).map((issue) => `${issue.id}: ${textOf(issue, text)}`)).toEqual([]);
});

let dictionary: Dictionary;
beforeAll(async () => void (dictionary = await loadDictionary()));

test("spelling passes over names, terms and the user's words, and keeps the case", async () => {
    const text = "Wrold 👩‍👩‍👧 news: Zorblat’s webhooks aren’t NASDQ, frobnix or teh pluged qqxzjwvk.";
    const issues = await check(text, { dictionary: ["frobnix", "teh", "zorblat"] }, dictionary);
    expect(issues.map((issue) => textOf(issue, text))).toEqual(["Wrold", "pluged"]);
    expect(issues[0]!.message).toBe(`"Wrold" doesn't look like a word. Did you mean "World"?`);
});

test.each([
    ["adressed", "addressed"],
    ["restarant", "restaurant"],
    ["shoping", "shopping"],
    ["chese", "cheese"],
    ["foward", "forward"],
    ["inkonveniance", "inconvenience"],
])("%s becomes %s: a near word is preferred, and a far one is found", async (wrong, right) => {
    expect(applyAll(wrong, await check(wrong, {}, dictionary))).toBe(right);
});

test("of overlapping issues the graver stays, and advice is not fixed unasked", async () => {
    const text = "In order to see alot of it, its a end result.";
    const issues = await check(text, {}, dictionary);
    expect(applyAll(text, issues.filter(autofixable))).toBe(
        "In order to see a lot of it, it's an end result.",
    );
});

const fixedUnseen = async (text: string) =>
    applyAll(text, (await check(text, {}, dictionary)).filter(autofixable));

// prettier-ignore
test.each([
    ["He dont like coffee.", "He doesn't like coffee."],
    ["Its raining, and its going to snow. Thank's, its nothing.", "It's raining, and it's going to snow. Thanks, it's nothing."],
    ["He is to tired to go, and this coat is to expensive.", "He is too tired to go, and this coat is too expensive."],
    ["I look foward to your emial.", "I look forward to your email."],
    ["Dont loose it. Hi im Anna, and i think im Irish.", "Don't lose it. Hi I'm Anna, and I think I'm Irish."],
    ["Please adress the letter to our restarant, and mesure the window.", "Please address the letter to our restaurant, and measure the window."],
    ["Thier freind has a apple. Its been there on monday.", "Their friend has an apple. It's been there on Monday."],
    ["We stayed at home. then it rained.", "We stayed at home. Then it rained."],
    ["It was better then that , and it should of gone.", "It was better than that, and it should have gone."],
    ["I ran 10 km and im tired, so i dont think i can come on monday", "I ran 10 km and I'm tired, so I don't think I can come on Monday"],
    ["Pls send me the doc asap, i dont have it on my laptop.", "Pls send me the doc asap, I don't have it on my laptop."],
    ["It is a honour to know frobnix, my neighbour, and i dont say that often.", "It is an honour to know frobnix, my neighbour, and I don't say that often."],
    ["let me know if you recieved teh parcel\nfrom monday on i work at home", "let me know if you received the parcel\nfrom Monday on I work at home"],
    ["@Tom did you recieve teh invoice\n#general is definately right", "@Tom did you receive the invoice\n#general is definitely right"],
    ["Hi Priya,\nI recieved the parcel, thanks.\nBest,\nOnur", "Hi Priya,\nI received the parcel, thanks.\nBest,\nOnur"],
    ["Zeynep is definately coming.\n\nOnur wants a invoice", "Zeynep is definitely coming.\n\nOnur wants an invoice"],
    ["Yes, i have it.\n\nOn Fri, 4 Dec 2026 at 10:00, Tom <tom@example.org> wrote:\n\nDid you recieve it?\n\nTom", "Yes, I have it.\n\nOn Fri, 4 Dec 2026 at 10:00, Tom <tom@example.org> wrote:\n\nDid you recieve it?\n\nTom"],
    ["Please send me a other one.", "Please send me another one."],
    ["bring teh cake;\nif i see teh others, i say so", "bring the cake;\nif I see the others, I say so"],
    ["Yes, i have it.\n\nOn Monday Tom wrote:\n> did you recieve teh invoice?\n  >> I dont have it\nSee you tommorow", "Yes, I have it.\n\nOn Monday Tom wrote:\n> did you recieve teh invoice?\n  >> I dont have it\nSee you tomorrow"],
    ["From: Anna\nDate: 12 May 2026\n\nFrom June on, park behind teh gate.", "From: Anna\nDate: 12 May 2026\n\nFrom June on, park behind the gate."],
    ["On 12 May you wrote:\n\"It is too high.\"\n\nI recieved your letter.", "On 12 May you wrote:\n\"It is too high.\"\n\nI received your letter."],
    ["i dont like the zorbing", "I don't like the zorbing"],
    ["fix(upload): send seperate parts, and dont wait", "fix(upload): send separate parts, and don't wait"],
    ["Call get_total() for each seperate order, and recieve(order, [1]) after it.", "Call get_total() for each separate order, and recieve(order, [1]) after it."],
    ["As shown before \\citep{smith2020}, the seperate samples of $x_i$ were \\emph{dry}.", "As shown before \\citep{smith2020}, the separate samples of $x_i$ were \\emph{dry}."],
    ["The density is $OD(t) = K / (1 + e^{-rt})$, where K is teh capacity.", "The density is $OD(t) = K / (1 + e^{-rt})$, where K is the capacity."],
    ["refactor: move teh parser into src/parser.ts", "refactor: move the parser into src/parser.ts"],
    ["\\caption{The seperate samples of Smith et al.~\\cite{a,b}, as we recieved them.}", "\\caption{The separate samples of Smith et al.~\\cite{a,b}, as we received them.}"],
])('"Fix" mends the sure mistakes in %j', async (text, mended) => {
    expect(await fixedUnseen(text)).toBe(mended);
});

test.each([
    "Ludovic Courtes\nAndreas Henriksson\nWrold Tours",
    "Unmute it, organise the colours, and send it wirelessly to a selectable uploader.",
    "The systemd unit starts cupsd and reads procfs, passwd(5) and postfix-policyd-spf. Procfs, the procfs, a procfs, our procfs.",
    "He was workin' at a chamfer, and all encodings are known.",
    "It is 300 euros incl. the deposit, cont. on page 4, assoc. with the Univ. of Vienna.",
    "What he did did not help, and what it was was a mistake. Then run passwd.",
    "Thanks! Hier ist alles gut, wir haben nicht viel Zeit im Moment, oder?",
    '"If anything can go wrong, it will." Should you need anything else, we are here.',
    "The next time you visit us, it will be open. The moment he saw it, he was gone.",
    'See <a href="x" rel="nofolow">this</a> :tada: and <br/>.',
    "Install the firefox package. cups-client has it. Press a again, i. e. twice.",
    "Try and guide them, which is different than that.",
    "Vi ses i morgen.\nRing til mig.\nAlles im Griff!\nLe livre dont on parle\nA la carte",
    "Usare password diverse per differenti account.\nUltimo accesso\nControllare se il disco è pieno.\nFile personali",
    "Toplinjen i GNOME Shell",
    "Connessione mobile a Internet lenta",
    "The video uses the Theora format, so search for theora.",
    "for i in items:\n    recieve(i)\nif (late ? a : b) return;",
    "if ! test_have_prereq PERL\nnocase ?\n    options.dot ?\n    : options.late ? first\nk,keep-going",
    "def recieve(order):\n    return recieve(order, teh)\nseperate = get_total(order)\nprint('teh parcel')\nraise ValueError(order) from seperate\nlog('a'); // its the end",
    "public static teh thing;\nlet teh;\n@teh\n$teh is it\nteh => it\nfrom . import it",
    "See [the plan](#whats-the-plan).",
    "since\nfor\nfor\nfrom\nfrom\nat",
    "Please see the plan im Anhang.",
    "im Kino\n> wo bist du denn gerade?",
    "When the reader is done with\nwith it, we should\nof course begin.",
])('"Fix" leaves %j alone', async (text) => {
    expect(await fixedUnseen(text)).toBe(text);
});

test("a hundred short words in ten sentences are very easy to read", () => {
    expect(stats("The cat sat on the mat and had a nap. ".repeat(10))).toMatchObject({
        words: 100,
        uniqueWords: 9,
        sentences: 10,
        readingEase: 100,
        gradeLevel: 0.1,
        readingSeconds: 25,
        readability: "Very easy to read",
    });
    expect(stats(" ")).toMatchObject({ words: 0, sentences: 0, readability: "" });
});
