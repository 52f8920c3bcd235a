/*
 * Turns the runs of a paragraph into a measurer that tells how wide a range of characters is, what
 * its end may give up and how far its letters reach. An earlier measurer is looked for by the
 * identity of the list of runs, then, for short texts, by content. Widths are added up by words
 * where a span allows it, and otherwise from slices on the canvas, with kerning corrected to that
 * of the page. Fonts are measured at the current scale and the results divided by it. What
 * measurers share lives in the measurement state and goes when fonts load.
 */
import type { TextFormat } from '@/word/model'
import { isHiddenTextShown } from '../rules/line-metrics'
import type { MeasurePiece } from '../rules/offset-text'
import { compressesPunctuation } from '../rules/punctuation'
import { lineUnits } from './drawn-breaks'
import { type MeasurementState, measurementState, remember } from './measurement-state'
import { fontReach, joinedReach, type LineReach } from './line-reach'
import { type RunSpan, runSpans } from './run-spans'
import { measuringContext } from './text-width'
import { cachedTextWidth, inlineKerningCorrection } from './known-widths'
import { FontWidths, WordWidths } from './word-widths'

/** Room that is added between two characters of a paragraph. */
export interface SpacingAdvance {
  readonly offset: number
  readonly advancePt: number
}

export interface RunMeasurerOptions {
  readonly isGeneratedList?: boolean
  /** Marks that meet don't share their room. */
  readonly keepsMarks?: boolean
  /** Sorted by offset. */
  readonly spacing?: readonly SpacingAdvance[]
}

/**
 * Read when a measurer is made, which then keeps it: one created inside of a scaled step stays at
 * that scale afterwards.
 */
let fontScale = 1
export const currentFontScale = (): number => fontScale

/** Measures at another size, as if the whole page were zoomed. All results stay in the page's own pixels. */
export function withFontScale<Result>(scale: number, step: () => Result): Result {
  // Put back even when the step throws, and nested calls return to the outer scale. The step must
  // do its work synchronously, as anything awaited would run after the scale is restored.
  const previous = fontScale
  fontScale = scale
  try {
    return step()
  } finally {
    fontScale = previous
  }
}

const PX_PER_PT = 96 / 72
/** Short texts stand in many cells; long ones are seldom the same. */
const LONGEST_SHARED_TEXT = 240
const OPTIONAL_HYPHEN = '\u00ad'
const CLOSING_MARKS = /[）」』】》〉〕］｝”’]/

interface Remembered {
  readonly inputs: readonly unknown[]
  readonly measurer: RunMeasurer
}

/** Widths and line heights of a paragraph's text, as the page will draw it. Nothing where nothing can be measured. */
export function createRunMeasurer(
  pieces: readonly MeasurePiece[],
  textFormat: TextFormat,
  options: RunMeasurerOptions = {},
): RunMeasurer | undefined {
  const context = measuringContext()
  if (!context) return undefined
  const state = measurementState()
  const isCompressed = compressesPunctuation() && !options.keepsMarks
  // Compared one by one by identity. A new but equal array of advances misses here, yet can still
  // be found by content below.
  const inputs = [textFormat, state.epoch, fontScale, isHiddenTextShown(), isCompressed, ...Object.values(options)]
  const last = state.runs.get(pieces) as Remembered | undefined
  if (last?.inputs.length === inputs.length && last.inputs.every((input, index) => input === inputs[index])) {
    return last.measurer
  }
  const spans = runSpans(pieces, textFormat, options.isGeneratedList === true)
  const isShared = (spans.at(-1)?.end ?? 0) <= LONGEST_SHARED_TEXT
  // The epoch isn't needed in this key, because the map is emptied whenever the epoch changes.
  const key = isShared ? JSON.stringify([spans, fontScale, isHiddenTextShown(), isCompressed, options]) : undefined
  const known = key === undefined ? undefined : (state.values.get(key) as RunMeasurer | undefined)
  const measurer = known ?? new RunMeasurer(context, state, spans, fontScale, options, isCompressed)
  if (!known && key !== undefined) remember(state.values, key, measurer, 128)
  state.runs.set(pieces, { inputs, measurer } satisfies Remembered)
  return measurer
}

export class RunMeasurer {
  private readonly widths = new Map<string, number>()

  constructor(
    private readonly context: CanvasRenderingContext2D,
    private readonly state: MeasurementState,
    private readonly spans: readonly RunSpan[],
    private readonly scale: number,
    private readonly options: RunMeasurerOptions,
    private readonly isCompressed = true,
  ) {}

  /**
   * Asks for the setting at each call, while widths are cached without it. That holds because the
   * setting is part of both lookups in createRunMeasurer, so another setting gets another
   * measurer.
   */
  private isSeen({ hidden }: RunSpan): boolean {
    return !hidden || isHiddenTextShown()
  }

  /** The first span that ends behind an offset. */
  private indexAt(offset: number): number {
    // Needs spans in order of their offsets. With ends at 2, 8 and 10, offset 2 gives the second
    // span, as the first doesn't reach behind it. An offset at or behind the end of the text gives
    // the number of spans, which ends the callers' loops at once.
    let [low, high] = [0, this.spans.length]
    while (low < high) {
      const middle = (low + high) >> 1
      if (this.spans[middle]!.end > offset) high = middle
      else low = middle + 1
    }
    return low
  }

  /** Pixels from one offset to another. */
  width(start: number, end: number): number {
    const key = `${start}-${end}`
    const known = this.widths.get(key)
    if (known !== undefined) return known
    const width = this.measure(start, end)
    if (this.widths.size >= 256) this.widths.clear()
    this.widths.set(key, width)
    return width
  }

  private measure(start: number, end: number): number {
    let width = 0
    let before: { span: RunSpan; text: string } | undefined
    for (let index = this.indexAt(start); index < this.spans.length; index++) {
      const span = this.spans[index]!
      if (span.start >= end) break
      if (!this.isSeen(span)) continue
      const words = this.wordsOf(span)
      if (words) {
        // Cuts the range to the span and counts from its start: for a span from 10 to 20 and a
        // range from 13 to 30 that is 3 to 10.
        width += words.between(Math.max(0, start - span.start), Math.min(span.end, end) - span.start) / this.scale
        // Text measured by words takes no part in kerning across spans, so the next span has no
        // neighbour to kern with.
        before = undefined
        continue
      }
      const text = this.textOf(span, start, end)
      width += this.spanWidth(span, text)
      // Correction is left to plain kerned text. Objects, scaled or shifted text and text with its
      // own spacing keep the width that the canvas gives.
      const isKerned =
        !this.options.isGeneratedList &&
        text !== '' &&
        span.kerning === 'normal' &&
        !(span.isObject || span.noteReference || span.shiftedScript || span.uppercase || span.characterScale) &&
        !(span.baselineOffsetPt || span.characterSpacingPt)
      if (isKerned) width += this.kerning(span, text, before)
      before = isKerned ? { span, text } : undefined
    }
    for (const { offset, advancePt } of this.options.spacing ?? []) {
      // Strictly inside: an advance at offset 2 counts for 0 to 4 but not for 2 to 4 or 0 to 2.
      // Ranges that meet there therefore add up to less than the whole.
      if (offset > start && offset < end) width += advancePt * PX_PER_PT
    }
    return width
  }

  private readonly words = new Map<RunSpan, WordWidths | undefined>()

  /** Widths by words, where words don't depend on each other. */
  private wordsOf(span: RunSpan): WordWidths | undefined {
    // Asks whether there is an entry, since undefined is a valid answer for spans that can't be
    // measured by words.
    if (this.words.has(span)) return this.words.get(span)
    // Words can stand for the text only if it is drawn as written, in its own case and
    // proportions, and if the page adds no kerning that the canvas lacks.
    const isPlain =
      span.displayText === undefined &&
      !(span.uppercase || span.characterScale || this.options.isGeneratedList) &&
      (span.kerning === 'none' || this.isKernedAlike(span))
    const words = isPlain ? new WordWidths(span.text, this.fontOf(span), this.isCompressed) : undefined
    this.words.set(span, words)
    return words
  }

  /**
   * How much narrower a line may be that ends at an offset: closing marks give up the room behind them, and optional
   * hyphens are seen there only.
   */
  trimBefore(offset: number): number {
    const span = this.spans[this.indexAt(offset - 1)]
    const mark = span?.text[offset - 1 - span.start] ?? ''
    // Negative, as the line needs more room instead of less: a hyphen 5 pixels wide gives -5.
    if (span && mark === OPTIONAL_HYPHEN) return -this.fontOf(span).widthOf('-') / this.scale
    if (!this.isCompressed || !span || !CLOSING_MARKS.test(mark) || span.displayText !== undefined) return 0
    return this.fontOf(span).trimOf(mark) / this.scale
  }

  private fontOf(span: RunSpan): FontWidths {
    const font = this.scaledFont(span)
    const spacing = span.characterSpacingPt * PX_PER_PT * this.scale
    // The font in the key has its scaled size, so measurements at different scales don't mix.
    const key = `${font}\0${span.kerning}\0${spacing}`
    let widths = this.state.fonts.get(key)
    if (!widths) {
      widths = new FontWidths(this.context, font, span.kerning, spacing)
      this.state.fonts.set(key, widths)
      this.state.stacks.add(font)
    }
    return widths
  }

  /** Whether the page kerns this font just as the canvas does. A few pairs that are always kerned tell. */
  private isKernedAlike(span: RunSpan): boolean {
    return Math.abs(inlineKerningCorrection(this.context, this.scaledFont(span), ['AVA To We. LT'], this.state)) < 0.01
  }

  private textOf(span: RunSpan, start: number, end: number): string {
    const slice = span.text.slice(Math.max(0, start - span.start), Math.min(span.end, end) - span.start)
    // A display text stands in whole for whatever part of the span is asked for, so its width
    // can't be split by offsets.
    const text = span.displayText ?? (this.options.isGeneratedList ? slice.replaceAll('\t', '') : slice)
    // Done after slicing, because capitals can be longer than the text they come from, as "ß"
    // becomes "SS", and offsets count the original characters.
    return span.uppercase ? text.toLocaleUpperCase(span.language || undefined) : text
  }

  private scaledFont({ font, widthFont = font }: RunSpan): string {
    return this.scaled(widthFont)
  }
  private scaled(font: string): string {
    // At a scale of 1.25, "16px" becomes "20px"; the rest of the font stays as it is.
    return this.scale === 1 ? font : font.replace(/([\d.]+)px/, (_, size: string) => `${Number(size) * this.scale}px`)
  }

  private spanWidth(span: RunSpan, text: string): number {
    const font = this.scaledFont(span)
    const spacing = span.characterSpacingPt * PX_PER_PT * this.scale
    const measure = (part: string, letterSpacing = spacing) =>
      cachedTextWidth(this.context, font, span.kerning, part, this.state, letterSpacing) / this.scale
    const { characterScale } = span
    if (characterScale) {
      return lineUnits(text).reduce((width, unit) => {
        const factor = /^[\t\r\n]+$/.test(unit) ? 1 : characterScale
        // Dividing the spacing first keeps it whole after scaling. A letter of 10 pixels with a
        // spacing of 4 at half width is measured as 10 + 8, and half of that is 5 + 4. Tabs and
        // line breaks aren't narrowed.
        return width + measure(unit, spacing / factor) * factor
      }, 0)
    }
    return measure(text)
  }

  private kerning(span: RunSpan, text: string, before: { span: RunSpan; text: string } | undefined): number {
    const font = this.scaledFont(span)
    const correct = (...texts: string[]) => inlineKerningCorrection(this.context, font, texts, this.state)
    const own = correct(text)
    // A hidden span in between leaves a gap in the offsets, so the texts around it aren't kerned
    // against each other.
    const touches = before && before.span.end === span.start && this.scaledFont(before.span) === font
    // The span before has already added its own correction, so only the rest of the pair is due.
    // With -2 for the one before, -1 for this one and -4 for both together, this returns -2.
    return (own + (touches ? correct(before.text, text) - correct(before.text) - own : 0)) / this.scale
  }

  /** The room that the letters from one offset to another take in their line; nothing where there are none. */
  reachOfRange(start: number, end: number): LineReach | undefined {
    let reach: LineReach | undefined
    for (let index = this.indexAt(start); index < this.spans.length; index++) {
      const span = this.spans[index]!
      if (span.start >= end) break
      // Blank text gives no height, so a range of nothing but spaces has no reach at all.
      if (!this.isSeen(span) || !countsForHeight(span) || this.textOf(span, start, end).trim() === '') continue
      const { family, bold, italic } = span.face
      const raise = span.shiftedScript ? 0 : span.baselineOffsetPt * PX_PER_PT
      // Uses the authored size without the font scale, so line heights stay the same inside of
      // withFontScale.
      const font = { family, bold, italic, size: span.authoredSizePt * PX_PER_PT, raise }
      const { above, below } = fontReach(font)
      // A guide text needs its room above the letters only; 6 points of it add 8 pixels there.
      reach = joinedReach(reach, { above: above + (span.guideSizePt ?? 0) * PX_PER_PT, below })
    }
    return reach
  }
}

/**
 * Both still count for the width of a range, but leave its height to the other text.
 */
const countsForHeight = ({ isObject, noteReference }: RunSpan): boolean => !isObject && !noteReference
