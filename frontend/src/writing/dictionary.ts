// Hunspell as WebAssembly, with its American English dictionary. Pages may run WebAssembly only in a worker.
import { loadModule } from "hunspell-asm";

// The package's own entry reads these from a disk.
import affixes from "../../node_modules/dictionary-en/index.aff?raw";
import entries from "../../node_modules/dictionary-en/index.dic?raw";
import extraWords from "./tables/extra-words.json";

export interface Dictionary {
    knows(word: string): boolean;
    suggest(word: string): readonly string[]; // takes some hundredths of a second, the first time
}

const mostRemembered = 2000;

export async function loadDictionary(): Promise<Dictionary> {
    const factory = await loadModule({ timeout: 60_000 });
    const mount = (content: string, name: string) =>
        factory.mountBuffer(new TextEncoder().encode(content), name);
    const hunspell = factory.create(mount(affixes, "en.aff"), mount(entries, "en.dic"));
    for (const word of extraWords) hunspell.addWordWithAffix(word, "server"); // with its plural and possessive

    const remembered = new Map<string, string[]>();
    return {
        knows: (word) => hunspell.spell(word),
        suggest(word) {
            if (remembered.size > mostRemembered) remembered.clear();
            if (!remembered.has(word)) remembered.set(word, hunspell.suggest(word));
            return remembered.get(word)!;
        },
    };
}
