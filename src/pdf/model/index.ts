/** From the edges of text that is written onto a page to its box, in points. */
export const writingPadding = 2

/** From the top of such a text to where its first letters stand, by their size: the same in all fonts. */
export const firstLine = 0.9

/** In points: the longer side of A4, and of the largest sheets that people write on. */
const [usualSheet, largestSheet] = [842, 1250]

/** How large the letters of such a text are, in points. Pages made of photos have a point for each dot: there they are as large as on paper. */
export function lettersOn({ width, height }: { readonly width: number; readonly height: number }): number {
  const side = Math.max(width, height)
  return side > largestSheet ? Math.round((12 * side) / usualSheet) : 12
}

export { calculatedFields, type FieldCalculation, isCalculationKind, readNumber } from './calculations'
export { type FieldFormat, formattedText, isFieldFormat } from './field-format'
export { emojiPicture, isEmoji, isUnseen, signsOf } from './emoji'
