// Hunspell as WebAssembly, with its American English dictionary. Pages may run WebAssembly only in a worker.
import { loadModule } from "hunspell-asm";

// The package's own entry reads these from a disk.
import affixes from "../../node_modules/dictionary-en/index.aff?raw";
import entries from "../../node_modules/dictionary-en/index.dic?raw";
import extraWords from "./tables/extra-words.json";

export interface Dictionary {
    knows(word: string): boolean;
    suggest(word: string): readonly string[]; // may take some hundredths of a second, the first time
}

const mostRemembered = 10_000; // words

export async function loadDictionary(): Promise<Dictionary> {
    const factory = await loadModule({ timeout: 60_000 });
    const mount = (content: string, name: string) =>
        factory.mountBuffer(new TextEncoder().encode(content), name);
    const words = mount(entries, "en.dic");
    const create = (rules: string, name: string) => {
        const hunspell = factory.create(mount(rules, name), words);
        for (const word of extraWords) hunspell.addWordWithAffix(word, "server"); // with its plural and possessive
        return hunspell;
    };
    // The n-gram search through all words takes nine tenths of the time, and its far-fetched finds push a near one
    // from the first place. So it is only for a word that no small edit mends.
    const near = create(`${affixes}\nMAXNGRAMSUGS 0\n`, "near.aff");
    const far = create(affixes, "far.aff");
    const suggest = (word: string) => {
        const edited = near.suggest(word);
        return edited.length > 0 ? edited : far.suggest(word);
    };

    return { knows: remembered((word) => near.spell(word)), suggest: remembered(suggest) };
}

function remembered<Answer>(ask: (word: string) => Answer): (word: string) => Answer {
    const answers = new Map<string, Answer>();
    return (word) => {
        let answer = answers.get(word);
        if (answer === undefined) {
            if (answers.size > mostRemembered) answers.clear();
            answers.set(word, (answer = ask(word)));
        }
        return answer;
    };
}
