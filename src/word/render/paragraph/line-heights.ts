import {
  childrenOf,
  type InlineNode,
  lineHeightRule,
  type ParagraphBlock,
  type ResolvedFormats,
  complexFontSize,
  resolveRunTextFormat,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import { splitScriptRuns } from '@/text/scripts'
import {
  type FontLineMetrics,
  isInline,
  type LayoutPiece,
  lineHeightFactor,
  markerTextFormat,
  mixedHeight,
  resolveFontSlots,
  type SizedFont,
} from '../../layout'
import { pt, PX_PER_PT } from '../declarations'
import { baselineShift, objectLineHeight } from './baseline'
import { shownTexts } from './shown-texts'

/** How high the lines of a paragraph are. */
export interface ParagraphLines {
  /** Of the paragraph's element. */
  readonly height: string
  /** Of lines without letters. */
  readonly emptyHeight: string
  /** How far below the place that the page gives them the letters belong. Points. */
  readonly shiftPt: number
  /** What a list's marker adds to the first line. Points. */
  readonly markerPt?: number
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
 * A paragraph whose text is all in its own font gives its lines their height. Otherwise each run brings its own, and a
 * line is as high as the highest run that stands in it: letters of two fonts on one line would make it higher.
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

  const fontOf = (run: TextFormat, family: string): SizedFont => ({
    family,
    size: run.fontSizePt ?? complexFontSize(run, textFormat) ?? textFormat.fontSizePt ?? 10,
    bold: run.bold ?? textFormat.bold,
    italic: run.italic ?? textFormat.italic,
  })
  const natural = ({ size, family, bold, italic }: SizedFont): number => {
    const height = size * lineHeightFactor(family, bold, italic, fontLineMetrics)
    return pitch > 0 ? Math.ceil(height / pitch - 0.001) * pitch : height
  }
  const spaced = (height: number) => (rule?.rule === 'exact' ? least : Math.max(least, height * multiple))

  const own = fontOf({}, resolveFontSlots({}, textFormat).ascii)
  const isOwn = ({ family, size }: SizedFont) => family === own.family && size === own.size
  let isUniform = true
  let tallest: SizedFont | undefined
  for (const { text, format: run } of shownTexts(paragraph.children, view, styles)) {
    if (!text.trim() || run.superscript || run.subscript) continue
    for (const { family } of splitScriptRuns(
      text,
      resolveFontSlots(run, textFormat),
      run.language ?? textFormat.language,
    )) {
      const font = fontOf(run, family)
      isUniform &&= isOwn(font)
      if (!tallest || natural(font) > natural(tallest)) tallest = font
    }
  }
  const mark = resolveRunTextFormat(styles, paragraph.__paragraphMarkFormat, textFormat)
  const markFont = fontOf(mark, resolveFontSlots(paragraph.__paragraphMarkFormat ?? {}, textFormat).ascii)
  // A picture's line is as high as the picture and the letters that could stand below the line.
  if (!tallest && !rule && hasObjects(paragraph.children)) {
    return { height: pt(objectLineHeight(markFont)), emptyHeight: pt(spaced(natural(markFont))), shiftPt: 0 }
  }
  const font = tallest ?? markFont
  const hasMarker = !!paragraph.numbering?.marker && !(paragraph as LayoutPiece).__layoutContinuation
  const markerFormat = hasMarker ? markerTextFormat(styles, paragraph, textFormat) : undefined
  const markerFont = markerFormat && fontOf(markerFormat, resolveFontSlots(markerFormat, textFormat).ascii)
  const single = natural(font)
  const height = spaced(single)
  const shiftPt = baselineShift(font, { height, single, ...(height > single && rule && { rule: rule.rule }) })
  if (rule?.rule === 'exact') return { height: pt(height), emptyHeight: pt(height), shiftPt, runHeight: () => '0' }
  const markerPt = markerFont ? Math.max(0, spaced(mixedHeight(markFont, markerFont)) - spaced(natural(markFont))) : 0
  if (isUniform) return { height: pt(height), emptyHeight: pt(height), shiftPt, markerPt }
  return {
    markerPt,
    height: '0',
    emptyHeight: pt(spaced(natural(markFont))),
    shiftPt,
    runHeight: (run, family) => pt(spaced(natural(fontOf(run, family)))),
  }
}
