import * as articles from "./articles";
import * as capitals from "./capitals";
import * as possessives from "./possessives";
import * as punctuation from "./punctuation";
import type { Rule } from "./rule";
import * as soundAlikes from "./sound-alikes";
import * as style from "./style";
import * as verbs from "./verbs";
import * as words from "./words";

// Of two rules that find the same words equally grave, the earlier one speaks.
export const rules: readonly Rule[] = [
    words.commonMisspelling,
    words.confusedPhrase,
    articles.aBeforeVowel,
    articles.anBeforeConsonant,
    verbs.thirdPersonVerb,
    verbs.thirdPersonDont,
    possessives.itsForItIs,
    possessives.theirForTheyAre,
    soundAlikes.everydayAsAdverb,
    verbs.pluralSubject,
    verbs.firstPersonVerb,
    verbs.doubleNegative,
    possessives.itIsForIts,
    possessives.yourForYouAre,
    possessives.youAreForYour,
    soundAlikes.thenForThan,
    soundAlikes.affectForEffect,
    soundAlikes.effectForAffect,
    punctuation.commaSplice,
    verbs.whoAfterPreposition,
    soundAlikes.looseForLose,
    words.missingApostrophe,
    soundAlikes.letsForLetUs,
    soundAlikes.toForToo,
    possessives.theirForThere,
    possessives.theyAreForTheir,
    verbs.meAndSubject,
    verbs.pastForParticiple,
    capitals.lowercaseI,
    capitals.sentenceCapitalization,
    capitals.firstWordLowercase,
    capitals.properNounLowercase,
    punctuation.repeatedWord,
    punctuation.missingSpaceAfterMark,
    punctuation.missingSpaceAfterComma,
    punctuation.multipleSpaces,
    punctuation.spaceBeforeMark,
    punctuation.doublePunctuation,
    punctuation.ellipsisCharacter,
    punctuation.commaAfterIntroduction,
    punctuation.questionMarkMissing,
    punctuation.bareAbbreviation,
    style.wordyPhrase,
    style.weakIntensifier,
    style.fillerWord,
    style.passiveVoice,
    style.hedging,
    style.cliche,
    style.nonInclusiveLanguage,
    style.exclamationOveruse,
    style.sentenceTooLong,
];
