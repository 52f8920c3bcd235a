import { lineHeightRule, type ParagraphBlock, resolveParagraphFormats, type WordStyle } from '@/word/model'
import { type ParagraphPlan, planParagraph } from '../lines/line-planner'
import { currentFontEpoch } from '../measure/measurement-state'
import { currentFontScale } from '../measure/run-measurer'
import type { RevisionsView } from '../page'
import type { Exclusion, LayoutPiece } from '../piece'
import { hangingLatinStops, type PunctuationFit } from '../lines/punctuation-fit'
import { pointsToPx } from '../rules/lengths'
import { flattenMeasurePieces, inlineOffsetText } from '../rules/offset-text'
import { currentFontLineMetrics, isHiddenTextShown } from '../rules/line-metrics'
import { layoutSettings } from '../settings'
import { planLineByLine } from './line-by-line'
import { isParagraphHidden } from './visibility'

/** What every measurement of a run depends on. */
export interface FlowContext {
  readonly styles: readonly WordStyle[]
  readonly view: RevisionsView
  /** The body of pages, where text stands on both sides of an object. Elsewhere it takes the wider one. */
  readonly isBody?: boolean
}

/** A block's room in the flow. Pixels. */
export interface BlockBox {
  readonly height: number
  /** Space before and after, which `height` doesn't hold. */
  readonly before: number
  readonly after: number
}

export interface ParagraphBox extends BlockBox, ParagraphPlan {}

interface Remembered {
  readonly key: readonly unknown[]
  readonly box: ParagraphBox
}

/** The last measurements of each paragraph: one for each width at which it stands somewhere. */
const known = new WeakMap<ParagraphBlock, Remembered[]>()
const MOST = 4

const HIDDEN: ParagraphBox = { height: 0, before: 0, after: 0, lines: [], exclusions: [] }

/**
 * Measures a paragraph once, until it or something that it depends on changes. `exclusions` count from where its text
 * begins.
 */
export function paragraphBox(
  paragraph: LayoutPiece<ParagraphBlock>,
  width: number,
  { styles, view, isBody = false }: FlowContext,
  gridPitch?: number,
  exclusions: readonly Exclusion[] = [],
): ParagraphBox {
  const key = [
    isBody,
    exclusions.length > 0 ? JSON.stringify(exclusions) : '',
    Math.round(width * 100),
    gridPitch,
    view,
    styles,
    layoutSettings(),
    currentFontEpoch(),
    currentFontScale(),
    currentFontLineMetrics(),
    isHiddenTextShown(),
  ]
  let entries = known.get(paragraph)
  if (!entries) known.set(paragraph, (entries = []))
  const entry = entries.find((one) => one.key.every((part, index) => part === key[index]))
  if (entry) return entry.box
  const box = measure(paragraph, width, { styles, view, isBody }, gridPitch, exclusions, key)
  if (entries.length >= MOST) entries.shift()
  entries.push({ key, box })
  return box
}

function measure(
  paragraph: LayoutPiece<ParagraphBlock>,
  width: number,
  { styles, view, isBody }: FlowContext,
  gridPitch: number | undefined,
  exclusions: readonly Exclusion[],
  key: readonly unknown[],
): ParagraphBox {
  if (isParagraphHidden(paragraph, styles, view)) return HIDDEN
  const { paragraphFormat: format } = resolveParagraphFormats(styles, paragraph)
  const plan =
    (exclusions.length === 0 && planLineByLine(paragraph, width, styles, view, gridPitch, key)) ||
    planParagraph(paragraph, width, styles, view, gridPitch, exclusions, isBody)
  return {
    ...plan,
    before: Math.max(0, pointsToPx(format.spaceBeforePt)),
    after: Math.max(0, pointsToPx(format.spaceAfterPt)),
  }
}

/** What the marks of a paragraph give up of their room in a column, by offset. */
export function punctuationFit(
  paragraph: LayoutPiece<ParagraphBlock>,
  width: number,
  context: FlowContext,
  gridPitch?: number,
): PunctuationFit | undefined {
  const { styles, view } = context
  if (paragraph.__layoutLineParts) return undefined
  if (!EAST_ASIAN_MARK.test(inlineOffsetText(paragraph.children, view))) {
    const { paragraphFormat, textFormat } = resolveParagraphFormats(styles, paragraph)
    const pieces = flattenMeasurePieces(paragraph.children, view, styles, textFormat)
    if (hangingLatinStops(pieces, textFormat, paragraphFormat).size === 0) return undefined
  }
  return paragraphBox(paragraph, width, context, gridPitch, paragraph.__layoutPageExclusions).punctuation
}
const EAST_ASIAN_MARK = /[\u3001-\u301f\uff08-\uff1b]/

export const hasExactLines = (paragraph: ParagraphBlock, styles: readonly WordStyle[]): boolean =>
  lineHeightRule(paragraph, resolveParagraphFormats(styles, paragraph).paragraphFormat)?.rule === 'exact'
