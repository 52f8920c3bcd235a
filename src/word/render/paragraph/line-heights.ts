import {
  childrenOf,
  type InlineNode,
  lineHeightRule,
  type ParagraphBlock,
  type ResolvedFormats,
  resolveRunTextFormat,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import { splitScriptRuns } from '@/text/scripts'
import { type FontLineMetrics, isInline, lineHeightFactor, resolveFontSlots } from '../../layout'
import { pt, PX_PER_PT } from '../declarations'
import { baselineShift, type LineFont } from './baseline'
import { shownTexts } from './shown-texts'

/** How high the lines of a paragraph are. */
export interface ParagraphLines {
  /** Of the paragraph's element. */
  readonly height: string
  /** How far below the place that the page gives them the letters belong. Points. */
  readonly shiftPt: number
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

const hasObjects = (nodes: readonly InlineNode[]): boolean =>
  nodes.some((node) => {
    const children = childrenOf(node)
    if (children) return hasObjects(children)
    const isObject = node.type === 'inlinePicture' || node.type === 'inlineDrawing' || node.type === 'inlineShape'
    return node.type === 'math' || (isObject && isInline(node))
  })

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
  const multiple = rule ? 1 : (format.lineSpacing ?? 1)
  const least = rule?.pt ?? 0
  const pitch = gridPitchPx && format.__snapToGrid !== false ? gridPitchPx / PX_PER_PT : 0

  const fontOf = ({ fontSizePt, bold, italic }: TextFormat, family: string): LineFont => ({
    family,
    sizePt: fontSizePt ?? textFormat.fontSizePt ?? 10,
    bold: bold ?? textFormat.bold,
    italic: italic ?? textFormat.italic,
  })
  const natural = ({ sizePt, family, bold, italic }: LineFont): number => {
    const height = sizePt * lineHeightFactor(family, bold, italic, fontLineMetrics)
    return pitch > 0 ? Math.ceil(height / pitch - 0.001) * pitch : height
  }
  const spaced = (height: number) => (rule?.rule === 'exact' ? least : Math.max(least, height * multiple))

  const heights = new Set<number>()
  let tallest: LineFont | undefined
  for (const { text, format: run } of shownTexts(paragraph.children, view, styles)) {
    if (!text.trim() || run.superscript || run.subscript) continue
    for (const { family } of splitScriptRuns(
      text,
      resolveFontSlots(run, textFormat),
      run.language ?? textFormat.language,
    )) {
      const font = fontOf(run, family)
      const height = natural(font)
      heights.add(Math.round(height * 100))
      if (!tallest || height > natural(tallest)) tallest = font
    }
  }
  // A picture's line is as high as the picture.
  if (!tallest && !rule && hasObjects(paragraph.children)) return { height: '0', shiftPt: 0 }
  if (!tallest) {
    const mark = resolveRunTextFormat(styles, paragraph.__paragraphMarkFormat, textFormat)
    tallest = fontOf(mark, resolveFontSlots(paragraph.__paragraphMarkFormat ?? {}, textFormat).ascii)
  }
  const single = natural(tallest)
  const height = spaced(single)
  const shiftPt = baselineShift(tallest, { height, single, ...(height > single && rule && { rule: rule.rule }) })
  if (rule?.rule === 'exact') return { height: pt(height), shiftPt, runHeight: () => '0' }
  if (heights.size <= 1) return { height: pt(height), shiftPt }
  return {
    height: least > 0 ? pt(least) : '0',
    shiftPt,
    runHeight: (run, family) => pt(spaced(natural(fontOf(run, family)))),
  }
}
