import {
  lineHeightRule,
  type ParagraphBlock,
  type ResolvedFormats,
  resolveRunTextFormat,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import { splitScriptRuns } from '@/text/scripts'
import { type FontLineMetrics, lineHeightFactor, resolveFontSlots } from '../../layout'
import { pt, PX_PER_PT } from '../declarations'
import { shownTexts } from './shown-texts'

/** How high the lines of a paragraph are. */
export interface ParagraphLines {
  /** Of the paragraph's element. */
  readonly height: string
  /** How much of it is spacing that Word puts below the letters. Points. */
  readonly spacingPt: number
  /** That of a run's own font, where runs of different heights share the lines. */
  readonly runHeight?: (format: TextFormat, family: string) => string
}

export interface LineContext {
  readonly styles: readonly WordStyle[]
  readonly view: string
  readonly fontLineMetrics?: FontLineMetrics
  /** The distance of the lines that the section's grid asks for. */
  readonly gridPitchPx?: number
}

/**
 * A paragraph whose text is all of one height gives its lines that height. Otherwise each run brings its own, and a line
 * is as high as the highest run that stands in it.
 */
export function paragraphLines(
  paragraph: ParagraphBlock,
  { paragraphFormat: format, textFormat }: ResolvedFormats,
  { styles, view, fontLineMetrics, gridPitchPx }: LineContext,
): ParagraphLines {
  const rule = lineHeightRule(paragraph, format)
  if (rule?.rule === 'exact') return { height: pt(rule.pt), spacingPt: 0, runHeight: () => '0' }
  const multiple = rule ? 1 : (format.lineSpacing ?? 1)
  const least = rule?.pt ?? 0
  const pitch = gridPitchPx && format.__snapToGrid !== false ? gridPitchPx / PX_PER_PT : 0

  const natural = ({ fontSizePt, bold, italic }: TextFormat, family: string): number => {
    const size = fontSizePt ?? textFormat.fontSizePt ?? 10
    const isBold = bold ?? textFormat.bold
    const height = size * lineHeightFactor(family, isBold, italic ?? textFormat.italic, fontLineMetrics)
    return pitch > 0 ? Math.ceil(height / pitch - 0.001) * pitch : height
  }
  const spaced = (height: number) => Math.max(least, height * multiple)

  const heights = new Set<number>()
  let tallest = 0
  for (const { text, format: run } of shownTexts(paragraph.children, view, styles)) {
    if (!text.trim() || run.superscript || run.subscript) continue
    for (const { family } of splitScriptRuns(
      text,
      resolveFontSlots(run, textFormat),
      run.language ?? textFormat.language,
    )) {
      const height = natural(run, family)
      heights.add(Math.round(height * 100))
      tallest = Math.max(tallest, height)
    }
  }
  if (heights.size === 0) {
    const mark = resolveRunTextFormat(styles, paragraph.__paragraphMarkFormat, textFormat)
    tallest = natural(mark, resolveFontSlots(paragraph.__paragraphMarkFormat ?? {}, textFormat).ascii)
  }
  const spacingPt = Math.max(0, spaced(tallest) - tallest)
  if (heights.size <= 1) return { height: pt(spaced(tallest)), spacingPt }
  return {
    height: least > 0 ? pt(least) : '0',
    spacingPt,
    runHeight: (run, family) => pt(spaced(natural(run, family))),
  }
}
