export {
  beginsRightToLeft,
  directedStretches,
  directionOf,
  firstLetter,
  foreignPieces,
  isLatinSentence,
  MIRRORED,
  numbersIn,
  openingBracket,
  RIGHT_TO_LEFT,
} from './direction'
export { JOINER, splitGraphemes } from './graphemes'
export { type FontSlots, type ScriptRun, splitScriptRuns } from './runs'
export {
  type ChineseScript,
  classifyScript,
  commonEastAsianLanguage,
  type ComplexScript,
  eastAsianLanguageOf,
  type EastAsianScript,
  isComplexScript,
  isEastAsianLanguage,
  isEastAsianScript,
  type ScriptTag,
} from './script'
export { isSpacedLetter, isWithinWord, JOINED_LETTERS, unspacedWordAt, wholeWordAt } from './words'
export { narrow, widen } from './width'
