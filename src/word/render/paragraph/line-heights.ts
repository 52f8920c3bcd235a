import {
  childrenOf,
  complexTextFormat,
  type InlineNode,
  inlineText,
  type ParagraphBlock,
  type ResolvedFormats,
  resolveRunTextFormat,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import {
  bulletMarkerGlyph,
  currentFontEpoch,
  drawnExtent,
  type FontLineMetrics,
  fontReach,
  fontRuns,
  formatFont,
  heightOf,
  isInline,
  layoutSettings,
  type LayoutPiece,
  type LineReach,
  LineSpacing,
  loneBreaks,
  markerFont,
  resolveFontSlots,
  scriptScaleFactor,
  type SizedFont,
  withFontLineMetrics,
} from '../../layout'
import { pt, px, PX_PER_PT } from '../declarations'
import { shownTexts } from './shown-texts'

/** How high the lines of a paragraph are. */
export interface ParagraphLines {
  /** Of the paragraph's element. */
  readonly height: string
  /** Of lines without letters. */
  readonly emptyHeight: string
  /** How far below the place that the page gives them the letters belong. Points. */
  readonly shiftPt: number
  /** How far wide lines reach below the objects in them. */
  readonly belowObjectPx?: number
  /** How high lines with nothing but an object are at least above where it stands. */
  readonly aboveObjectPx?: number
  /** On a grid such lines are as high as some of its lines together; a lone object stands in the middle of them. */
  readonly objectPitchPx?: number
  readonly isObjectCentred?: boolean
  /** Of lines that hold nothing but a break, by the break's id, where the paragraph leaves their height to them. */
  readonly breakHeights?: ReadonlyMap<string, string>
  /** How far above the text's line the list's marker takes room. Pixels from its own line. */
  readonly markerAbovePx?: number
  /** Of a marker in the text's own font. It has a line as the text has, so that both are drawn on the same pixels. */
  readonly markerHeight?: string
  /** How high a line must reach above the text's line to hold a phonetic guide too. Pixels. */
  readonly guideHeightPx?: (format: TextFormat, guidePt: number) => number
  /** Declarations that give a run's letters their room, where runs of different fonts share the lines. */
  readonly runBox?: (format: TextFormat, family: string, stack: string) => string
}

export interface LineContext {
  readonly styles: readonly WordStyle[]
  readonly view: string
  readonly fontLineMetrics?: FontLineMetrics
  /** The document's. */
  readonly eastAsianLanguage?: string
  /** The distance of the lines that the section's grid asks for. */
  readonly gridPitchPx?: number
}

function hasObjects(nodes: readonly InlineNode[], counts: (node: InlineNode) => boolean): boolean {
  return nodes.some((node) => {
    const children = childrenOf(node)
    return children ? hasObjects(children, counts) : counts(node)
  })
}
/** Raised or lowered by its own sign: such letters have the room of others of their size. */
const isScript = ({ superscript, subscript }: TextFormat): boolean => !!(superscript || subscript)
const isLone = ({ children, numbering }: ParagraphBlock): boolean =>
  (layoutSettings().compatibilityMode ?? 0) >= 15 && !numbering && inlineText(children).length === 1
const standsOnLine = (node: InlineNode): boolean =>
  (node.type === 'inlinePicture' || node.type === 'inlineDrawing' || node.type === 'inlineShape') && isInline(node)

/** Lengths on the page are whole parts of a pixel. */
const PIXEL_PARTS = 64

/**
 * How far below the top of a line's box the page sets the line that letters stand on. It puts the letters in the middle,
 * but moves them up by whole pixels only.
 */
function drawnAbove(height: number, font: SizedFont, stack?: string): number {
  const { ascent, descent } = drawnExtent(font, stack) ?? { ascent: 0, descent: 0 }
  const drawn = Math.round(Number(height.toFixed(3)) * PIXEL_PARTS) / PIXEL_PARTS
  return ascent + Math.floor((drawn - ascent - descent) / 2)
}

/** The height of a box that reaches just so far below the line that its letters stand on. */
function heightBelow(below: number, font: SizedFont): number {
  const { ascent, descent } = drawnExtent(font) ?? { ascent: 0, descent: 0 }
  return Math.max(0, ascent + below + Math.floor(below - descent))
}

/** How far the letters of a line must move down from where the page puts them. */
const shiftOf = (room: LineReach, font: SizedFont, stack?: string): number =>
  room.above - drawnAbove(heightOf(room), font, stack)

interface Remembered {
  readonly inputs: readonly unknown[]
  readonly lines: ParagraphLines
}
/** The paragraph below asks as well. */
const remembered = new WeakMap<ParagraphBlock, Remembered>()

/**
 * A paragraph whose text is all in its own font gives its lines their height. Otherwise each run brings its own room above
 * and below the line that all letters stand on, and a line is as high as they ask together.
 */
export function paragraphLines(
  paragraph: ParagraphBlock,
  formats: ResolvedFormats,
  context: LineContext,
): ParagraphLines {
  const { styles, view, fontLineMetrics, eastAsianLanguage, gridPitchPx } = context
  const inputs = [formats, styles, view, fontLineMetrics, eastAsianLanguage, gridPitchPx, currentFontEpoch()]
  const known = remembered.get(paragraph)
  if (known?.inputs.every((input, index) => input === inputs[index])) return known.lines
  // Runs ask for their room when they are drawn, after this step.
  const withMetrics =
    <Args extends unknown[], Result>(ask: (...args: Args) => Result) =>
    (...args: Args): Result =>
      withFontLineMetrics(fontLineMetrics, () => ask(...args))
  const { runBox, guideHeightPx, ...own } = withMetrics(linesOf)(paragraph, formats, context)
  const lines: ParagraphLines = {
    ...own,
    ...(runBox && { runBox: withMetrics(runBox) }),
    ...(guideHeightPx && { guideHeightPx: withMetrics(guideHeightPx) }),
  }
  remembered.set(paragraph, { inputs, lines })
  return lines
}

function linesOf(
  paragraph: ParagraphBlock,
  { paragraphFormat, textFormat }: ResolvedFormats,
  { styles, view, eastAsianLanguage, gridPitchPx }: LineContext,
): ParagraphLines {
  const spacing = new LineSpacing(paragraph, paragraphFormat, gridPitchPx)
  const fontOf = (run: TextFormat, family: string): SizedFont => ({
    family,
    size: (run.fontSizePt ?? complexTextFormat(run, textFormat).fontSizePt ?? textFormat.fontSizePt ?? 10) * PX_PER_PT,
    bold: run.bold ?? textFormat.bold ?? false,
    italic: run.italic ?? textFormat.italic ?? false,
    raise: isScript(run) ? 0 : (run.baselineOffsetPt ?? 0) * PX_PER_PT,
  })
  const own = fontOf({}, resolveFontSlots({}, textFormat).ascii)
  const isOwn = ({ family, size, raise }: SizedFont) => family === own.family && size === own.size && !raise
  const hasObject = hasObjects(paragraph.children, standsOnLine)
  const markFont = formatFont(resolveRunTextFormat(styles, paragraph.__paragraphMarkFormat, textFormat), textFormat)
  const breakHeights = new Map<string, string>()
  let isUniform = !hasObject
  for (const [place, { id, format }] of loneBreaks(paragraph, view)) {
    const isMarked = place === 0 && paragraph.numbering !== undefined
    const font =
      format && !isMarked ? formatFont(resolveRunTextFormat(styles, format, textFormat), textFormat) : markFont
    isUniform &&= isOwn(font)
    breakHeights.set(id, px(heightOf(spacing.room(fontReach(font)))))
  }
  let deepest: number | undefined
  for (const { text, format: run } of shownTexts(paragraph.children, view, styles)) {
    if (!text.trim()) continue
    for (const { family } of fontRuns(text, run, textFormat, eastAsianLanguage ?? '')) {
      const font = fontOf(run, family)
      isUniform &&= isOwn(font)
      deepest = Math.max(deepest ?? 0, fontReach(font).below)
    }
  }
  const empty = spacing.room(fontReach(markFont))
  const emptyHeight = px(heightOf(empty))
  const hasMath = deepest === undefined && hasObjects(paragraph.children, ({ type }) => type === 'math')
  // A line with nothing but an object is as high as the object, and as the letters that could stand below it.
  const belowObject = spacing.roomOfObject(0, fontReach(markFont)).below
  const extra = belowObject > 0 ? spacing.extraBelow(fontReach(markFont)) : 0
  const objectLine = px(heightBelow(belowObject - extra, own))
  const objects = extra > 0 && hasObject ? { belowObjectPx: belowObject } : {}
  if (deepest === undefined && (hasObject || hasMath) && spacing.exact === undefined) {
    const aboveObjectPx = spacing.roomOfObject(1, fontReach(markFont)).above
    const grid = hasObject && spacing.pitch > 0 && { objectPitchPx: spacing.pitch, isObjectCentred: isLone(paragraph) }
    return { height: objectLine, emptyHeight, shiftPt: 0, ...objects, ...(hasObject && { aboveObjectPx }), ...grid }
  }
  const hasMarker = !!paragraph.numbering?.marker && !(paragraph as LayoutPiece).__layoutContinuation
  const marker = hasMarker ? markerFont(styles, paragraph, textFormat) : undefined
  // Bullets of symbol fonts are drawn in others, and their box is as these are.
  const glyph = marker && bulletMarkerGlyph(paragraph, marker.family)
  const drawnMarker = marker && glyph ? { ...marker, family: glyph.unicodeFont ?? own.family } : marker
  const markerAbove =
    marker && drawnMarker && spacing.exact === undefined
      ? fontReach(marker).above - drawnAbove(0, drawnMarker)
      : undefined
  const guideHeightPx = (font: SizedFont, guidePt: number, below: number) => {
    const reach = fontReach(font)
    return heightOf(spacing.room({ ...reach, above: reach.above + guidePt * PX_PER_PT }, deepest)) - below
  }
  if (isUniform || spacing.exact !== undefined) {
    const font = deepest === undefined ? markFont : own
    const room = spacing.room(fontReach(font))
    const shift = shiftOf(room, font)
    const height = px(heightOf(room))
    return {
      height,
      emptyHeight: height,
      shiftPt: shift / PX_PER_PT,
      ...(marker && isOwn(marker) && font === own
        ? { markerHeight: height }
        : markerAbove !== undefined && { markerAbovePx: markerAbove - shift }),
      ...(spacing.exact === undefined && {
        guideHeightPx: (_: TextFormat, guidePt: number) => guideHeightPx(font, guidePt, room.below + shift),
      }),
      ...(!isUniform && {
        runBox: ({ baselineOffsetPt: raise, ...run }: TextFormat) =>
          `line-height:0;${raise && !isScript(run) ? `position:relative;top:${pt(-raise)};` : ''}`,
      }),
    }
  }
  return {
    height: '0',
    emptyHeight,
    shiftPt: 0,
    // Only their own lines are as high as objects ask.
    ...(hasObject && { belowObjectPx: belowObject }),
    breakHeights,
    ...(markerAbove !== undefined && { markerAbovePx: markerAbove }),
    guideHeightPx(run, guidePt) {
      const font = fontOf(run, resolveFontSlots(run, textFormat).ascii)
      return guideHeightPx(font, guidePt, spacing.room(fontReach(font), deepest).below)
    },
    runBox(run, family, stack) {
      const font = fontOf(run, family)
      const room = spacing.room(fontReach(font), deepest)
      const scale = isScript(run) ? scriptScaleFactor({ ...run, fontFamily: family }) : 1
      // The box moves up to where its room is, and the letters in it back to their line.
      const raise = shiftOf(room, { ...font, size: font.size * scale }, stack)
      return `line-height:${px(heightOf(room))};vertical-align:${px(raise)};position:relative;top:${px(raise - font.raise!)};`
    },
  }
}
