// Counts, and readability after Flesch and Flesch-Kincaid.
import { sentencePattern, wordsIn } from "./text";

const labels = [
    [80, "Very easy to read"],
    [70, "Easy to read"],
    [60, "Plain English"],
    [50, "Fairly difficult"],
    [30, "Difficult"],
    [0, "Very difficult"],
] as const;

const lettersOf = (word: string) => word.toLowerCase().replace(/\P{L}/gu, "");
const rounded = (value: number, decimals: number) => Number(value.toFixed(decimals));

function syllablesIn(word: string): number {
    const letters = lettersOf(word);
    if (letters.length <= 3) return Math.min(letters.length, 1);
    const spoken = letters.replace(/(?<![laeiouy])es?$|ed$/, "").replace(/^y/, "");
    return spoken.match(/[aeiouy]{1,2}/g)?.length ?? 1;
}

export type Statistics = ReturnType<typeof stats>;

export function stats(whole: string) {
    const text = whole.trim();
    const words = wordsIn(text);
    const perWord = (count: number) => (words.length ? count / words.length : 0);
    const withLetters = (text.match(sentencePattern) ?? []).filter((sentence) => /\p{L}/u.test(sentence));
    const sentences = words.length && Math.max(withLetters.length, 1);
    const wordsPerSentence = sentences && words.length / sentences;
    const syllablesPerWord = perWord(words.reduce((sum, word) => sum + syllablesIn(word), 0));
    const ease = 206.835 - 1.015 * wordsPerSentence - 84.6 * syllablesPerWord;
    const readingEase = words.length && Math.round(Math.min(100, Math.max(0, ease)));
    const bare = words.map((word) => word.toLowerCase().replace(/[^\p{L}'’]/gu, ""));
    return {
        words: words.length,
        uniqueWords: new Set(bare.filter(Boolean)).size,
        characters: [...text].length,
        charactersWithoutSpaces: [...text.replace(/\s/g, "")].length,
        sentences,
        paragraphs: text ? text.split(/\n\s*\n/).length : 0,
        wordsPerSentence: rounded(wordsPerSentence, 1),
        syllablesPerWord: rounded(syllablesPerWord, 2),
        longWordsPercent: Math.round(
            100 * perWord(words.filter((word) => lettersOf(word).length >= 7).length),
        ),
        readingSeconds: Math.round((words.length / 238) * 60),
        speakingSeconds: Math.round((words.length / 150) * 60),
        readingEase,
        gradeLevel: rounded(Math.max(0, 0.39 * wordsPerSentence + 11.8 * syllablesPerWord - 15.59), 1),
        readability: words.length ? labels.find(([least]) => readingEase >= least)![1] : "",
    };
}
