export { type EditStep, shortestEditScript } from './edit-script'
export { changeAfter, changesBetween, mergeTexts, placeAfter, type TextChange, withChange } from './text-merge'
