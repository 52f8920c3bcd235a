/*
 * Finds where a paragraph needs extra room between East Asian characters and letters or digits,
 * and how much. A cheap pattern over the whole text decides whether the nodes are walked at all;
 * the walk then classes one grapheme after another and compares it with the one before. Results
 * are remembered per paragraph object, so a changed paragraph has to come as a new object, or the
 * old gaps are returned.
 */
import { splitGraphemes } from '@/text/scripts'
import {
  childrenOf,
  type InlineNode,
  isTcField,
  type ParagraphBlock,
  type ParagraphFormat,
  resolveRunTextFormat,
  revisionChildrenForView,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import { isTimesFamily } from './line-metrics'
import { inlineOffsetText } from './offset-text'
import { resolveFontSlots } from './text-runs'

/** Room between an East Asian character and a letter or digit. It stands before the character at the offset. */
export interface AutospaceGap {
  /**
   * Counts UTF-16 units in the text that `inlineOffsetText` gives for the same view.
   */
  readonly offset: number
  readonly advancePt: number
}

/**
 * These three look at the start of a grapheme only, so combining marks after the base character
 * don't change its class.
 */
const EAST_ASIAN = /^[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Bopomofo}]/u
const LETTER = /^[\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}]/u
const DIGIT = /^\p{Nd}/u
/**
 * Coarser than the classes: `\p{L}` includes Han, so two Han characters match as well. A match
 * only means that the walk is worth its cost; the walk may still find nothing.
 */
const MIXED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Bopomofo}][\p{L}\p{Nd}]|[\p{L}\p{Nd}][\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Bopomofo}]/u

type CharacterClass = 'eastAsian' | 'letter' | 'digit'

const classOf = (character: string): CharacterClass | undefined =>
  EAST_ASIAN.test(character)
    ? 'eastAsian'
    : LETTER.test(character)
      ? 'letter'
      : DIGIT.test(character)
        ? 'digit'
        : undefined

/** How wide a letter is on average, in ems. */
function averageWidth(family: string, bold: boolean, italic: boolean): number {
  if (!isTimesFamily(family)) return 0.5
  return (bold ? (italic ? 844 : 874) : italic ? 823 : 821) / 2048
}

/**
 * `gaps` may be undefined in an entry, so that a paragraph without gaps isn't searched again
 * either.
 */
interface Remembered {
  readonly key: readonly unknown[]
  readonly gaps: readonly AutospaceGap[] | undefined
}
const known = new WeakMap<ParagraphBlock, Remembered>()

/** The gaps of a paragraph's text, by offset; nothing when it has none. */
export function eastAsianAutospaceGaps(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  format: ParagraphFormat,
  textFormat: TextFormat,
  view: string,
): readonly AutospaceGap[] | undefined {
  const { autoSpaceDE = true, autoSpaceDN = true, rightToLeft } = format
  if (paragraph.generatedList || rightToLeft || (!autoSpaceDE && !autoSpaceDN)) return undefined
  const key = [styles, textFormat, format, view]
  const entry = known.get(paragraph)
  // Parts are compared by identity. An equal but newly built `format` or `styles` makes the gaps
  // be found anew.
  if (entry?.key.every((part, index) => part === key[index])) return entry.gaps
  const hasGaps = MIXED.test(inlineOffsetText(paragraph.children, view))
  const gaps = hasGaps ? findGaps(paragraph, styles, format, textFormat, view) : undefined
  known.set(paragraph, { key, gaps })
  return gaps
}

function findGaps(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  { autoSpaceDE = true, autoSpaceDN = true }: ParagraphFormat,
  textFormat: TextFormat,
  view: string,
): readonly AutospaceGap[] | undefined {
  const gaps: AutospaceGap[] = []
  let offset = 0
  // Kept across nodes and their children, so a gap is also found where a run or a link ends
  // between the two characters.
  let before: { readonly type: CharacterClass; readonly advancePt: number } | undefined
  const walk = (nodes: readonly InlineNode[]) => {
    for (const node of nodes) {
      const children = node.type === 'revision' ? revisionChildrenForView(node, view) : childrenOf(node)
      if (children && !isTcField(node)) {
        walk(children)
        continue
      }
      if (node.type !== 'text') {
        // What isn't text still counts in the offsets, or later gaps would stand too early; no gap
        // reaches across it.
        offset += inlineOffsetText([node], view).length
        before = undefined
        continue
      }
      const run = resolveRunTextFormat(styles, node.format, textFormat)
      const isSpread = run.baselineOffsetPt || run.characterSpacingPt || (run.characterScalePercent ?? 100) !== 100
      if (run.hidden || run.superscript || run.subscript || isSpread) {
        offset += node.text.length
        before = undefined
        continue
      }
      const size = run.fontSizePt ?? 10
      const { ascii } = resolveFontSlots(run, textFormat)
      // Half an average letter. At 10pt with the factor 0.5 that is 2.5pt, as much as the quarter
      // em after an East Asian character.
      const letterAdvance = (averageWidth(ascii, run.bold === true, run.italic === true) / 2) * size
      for (const character of splitGraphemes(node.text)) {
        const type = classOf(character)
        // Set only where exactly one of the two is East Asian, and then it is the class of the
        // other, which tells which of the two settings applies.
        const other = type === 'eastAsian' ? before?.type : before?.type === 'eastAsian' ? type : undefined
        const applies = (other === 'letter' && autoSpaceDE) || (other === 'digit' && autoSpaceDN)
        // The character before sets the width: in "漢A" with 漢 at 12pt, the gap is 3pt at offset 1,
        // whatever the size of A.
        if (before && applies) gaps.push({ offset, advancePt: before.advancePt })
        // A space or punctuation mark has no class and clears this, so "漢 A" gets no gap.
        before = type && { type, advancePt: type === 'eastAsian' ? size / 4 : letterAdvance }
        offset += character.length
      }
    }
  }
  walk(paragraph.children)
  return gaps.length > 0 ? gaps : undefined
}
