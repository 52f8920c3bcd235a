export { lettersBeside, type StyledLetter, styledLetterKeys } from './beside'
export { type EditStep, shortestEditScript } from './edit-script'
export {
  caretAfter,
  changeAfter,
  changesBetween,
  isWrittenAnew,
  likePlace,
  mergeTexts,
  placeAfter,
  type TextChange,
  typedChanges,
  withChange,
  wordChangesBetween,
} from './text-merge'
