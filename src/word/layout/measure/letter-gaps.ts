/*
 * Collects the extra room between characters of a paragraph as gaps sorted by offset. Gaps at
 * changes of script come from the autospace rules; where the settings balance spaces, narrow
 * spaces between Korean words are measured on the canvas and merged in. The merged result is
 * remembered by paragraph for as long as its inputs stay the same objects.
 */
import type { ParagraphBlock, ParagraphFormat, TextFormat, WordStyle } from '@/word/model'
import { expandFontFamilyStack } from '@/text/fonts'
import { type AutospaceGap, eastAsianAutospaceGaps } from '../rules/autospace'
import { pointsToPx } from '../rules/lengths'
import { flattenMeasurePieces } from '../rules/offset-text'
import { resolveFontSlots } from '../rules/text-runs'
import { layoutSettings } from '../settings'
import { measurementState } from './measurement-state'
import { measuringContext } from './text-width'

/** Spaces between Korean words, also behind their marks. */
const KOREAN_SPACE = /(?<=\p{Script=Hangul}[^\p{L}\p{N}\s]?) (?=[^\p{L}\p{N}\s]?\p{Script=Hangul})/gu

interface Remembered {
  readonly key: readonly unknown[]
  readonly gaps: readonly AutospaceGap[] | undefined
}
const known = new WeakMap<ParagraphBlock, Remembered>()

/**
 * Room that a paragraph has between its letters, by offset: where scripts change, and at Korean spaces where the document
 * makes them half as wide as a letter.
 */
export function letterGaps(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  format: ParagraphFormat,
  textFormat: TextFormat,
  view: string,
): readonly AutospaceGap[] | undefined {
  const changes = eastAsianAutospaceGaps(paragraph, styles, format, textFormat, view)
  if (!layoutSettings().balancesSpaces || paragraph.generatedList) return changes
  // Parts are compared by identity, so a format object built anew misses even with equal content.
  // The epoch is among them because the widths of spaces change once fonts have loaded.
  const key = [styles, textFormat, format, view, changes, measurementState().epoch]
  const entry = known.get(paragraph)
  if (entry?.key.every((part, index) => part === key[index])) return entry.gaps
  const spaces = koreanSpaces(paragraph, styles, textFormat, view)
  // The Korean gaps come after the others in the joined list, so it has to be sorted again by
  // offset.
  const gaps = spaces.length > 0 ? [...(changes ?? []), ...spaces].sort((a, b) => a.offset - b.offset) : changes
  known.set(paragraph, { key, gaps })
  return gaps
}

function koreanSpaces(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  textFormat: TextFormat,
  view: string,
): AutospaceGap[] {
  const context = measuringContext()
  const pieces = flattenMeasurePieces(paragraph.children, view, styles, textFormat)
  const text = pieces.map((piece) => piece.text).join('')
  if (!context) return []
  let [piece, end] = [0, pieces[0]?.text.length ?? 0]
  return [...text.matchAll(KOREAN_SPACE)].flatMap(({ index }) => {
    // Matches come in rising order, so the search for the piece only moves forward. With pieces of
    // three and four characters, a space at index 2 belongs to the first and one at index 3 to the
    // second.
    while (end <= index) end += pieces[++piece]!.text.length
    const { format } = pieces[piece]!
    const size = format.fontSizePt ?? textFormat.fontSizePt ?? 10
    const weight = (format.bold ?? textFormat.bold) ? 'bold ' : ''
    context.font = `${weight}${pointsToPx(size)}px ${expandFontFamilyStack(resolveFontSlots(format, textFormat).ascii)}`
    // In points: at a size of 10 half a letter is 5, and a space drawn 4 pixels wide is 3, so 2
    // are missing.
    const missing = size / 2 - (context.measureText(' ').width * 72) / 96
    // The gap lies behind the space, hence the offset plus one. Spaces that are wide enough
    // already get none, so nothing is ever narrowed.
    return missing > 0 ? [{ offset: index + 1, advancePt: missing }] : []
  })
}
