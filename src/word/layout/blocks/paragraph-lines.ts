import { lineHeightRule, type ParagraphBlock, resolveParagraphFormats, type WordStyle } from '@/word/model'
import { type ParagraphPlan, planParagraph } from '../lines/line-planner'
import { currentFontEpoch } from '../measure/measurement-state'
import { letterGaps } from '../measure/letter-gaps'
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
  /** The cells of a table, which keep everything within their edges. */
  readonly isCell?: boolean
}

/** That of the cells in a table. */
export const cellContext = (context: FlowContext): FlowContext =>
  context.isCell ? context : { ...context, isCell: true }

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
  { styles, view, isBody = false, isCell = false }: FlowContext,
  gridPitch?: number,
  exclusions: readonly Exclusion[] = [],
): ParagraphBox {
  const key = [
    isBody,
    isCell,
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
  const box = measure(paragraph, width, { styles, view, isBody, isCell }, gridPitch, exclusions, key)
  if (entries.length >= MOST) entries.shift()
  entries.push({ key, box })
  return box
}

function measure(
  paragraph: LayoutPiece<ParagraphBlock>,
  width: number,
  { styles, view, isBody, isCell }: FlowContext,
  gridPitch: number | undefined,
  exclusions: readonly Exclusion[],
  key: readonly unknown[],
): ParagraphBox {
  if (isParagraphHidden(paragraph, styles, view)) return HIDDEN
  const { paragraphFormat: format } = resolveParagraphFormats(styles, paragraph)
  const plan =
    (exclusions.length === 0 && planLineByLine(paragraph, width, styles, view, gridPitch, key)) ||
    planParagraph(paragraph, width, styles, view, gridPitch, exclusions, isBody, isCell)
  return {
    ...plan,
    before: Math.max(0, pointsToPx(format.spaceBeforePt)),
    after: Math.max(0, pointsToPx(format.spaceAfterPt)),
  }
}

/** Where a paragraph's lines have more or less room than its letters take. By offset. */
export interface LineRoom {
  /** Pixels that marks give up. */
  readonly punctuation: PunctuationFit
  /** Points that stand before a letter, for the change of scripts. Lines don't end with them. */
  readonly gaps: ReadonlyMap<number, number>
}

/** Nothing where all letters take the room that they have by themselves. */
export function lineRoom(
  paragraph: LayoutPiece<ParagraphBlock>,
  width: number,
  context: FlowContext,
  gridPitch?: number,
): LineRoom | undefined {
  const { styles, view } = context
  const { paragraphFormat, textFormat } = resolveParagraphFormats(styles, paragraph)
  const spacing = letterGaps(paragraph, styles, paragraphFormat, textFormat, view)
  const gaps = new Map(spacing?.map(({ offset, advancePt }) => [offset, advancePt]))
  if (paragraph.__layoutLineParts) return spacing && { punctuation: NO_MARKS, gaps }
  if (!spacing && !EAST_ASIAN_MARK.test(inlineOffsetText(paragraph.children, view))) {
    const pieces = context.isCell ? [] : flattenMeasurePieces(paragraph.children, view, styles, textFormat)
    if (hangingLatinStops(pieces, textFormat, paragraphFormat).size === 0) return undefined
  }
  const box = paragraphBox(paragraph, width, context, gridPitch, paragraph.__layoutPageExclusions)
  for (const { start } of box.lines) gaps.delete(start)
  const punctuation = new Map(box.punctuation)
  for (const [offset, advancePt] of gaps) {
    const given = punctuation.get(offset)
    if (given === undefined) continue
    gaps.set(offset, advancePt - (given * 72) / 96)
    punctuation.delete(offset)
  }
  return { punctuation, gaps }
}
const NO_MARKS: PunctuationFit = new Map()
const EAST_ASIAN_MARK = /[\u3001-\u301f\uff08-\uff1b]/

export const hasExactLines = (paragraph: ParagraphBlock, styles: readonly WordStyle[]): boolean =>
  lineHeightRule(paragraph, resolveParagraphFormats(styles, paragraph).paragraphFormat)?.rule === 'exact'
