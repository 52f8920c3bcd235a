import type { PptxElementBase, PptxPaint, PptxPadding, PptxTextBody } from '../../model'
import { createNode, px, setFacts, setStyles } from '../nodes'
import { outlineOf } from '../paint/outline'
import { renderParagraphs } from './paragraph'
import type { SlideContext } from '../rendering'
import { runFontSize } from './run'
import { paintTextWarp } from './text-warp'

type TextElement = PptxElementBase & PptxPaint & PptxTextBody

/** Between a box and its text, in pixels. */
export const DEFAULT_PADDING: Required<PptxPadding> = { left: 9.6, top: 4.8, right: 9.6, bottom: 4.8 }

const ANCHORS: Readonly<Record<string, string>> = { ctr: 'center', mid: 'center', b: 'flex-end' }

/** Vertical text: how letters stand, and whether the whole is turned over. */
const DIRECTIONS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  vert: { 'writing-mode': 'vertical-rl', 'text-orientation': 'sideways' },
  vert270: { 'writing-mode': 'vertical-rl', 'text-orientation': 'sideways', transform: 'rotate(180deg)' },
  eaVert: { 'writing-mode': 'vertical-rl' },
  mongolianVert: { 'writing-mode': 'vertical-lr' },
  wordArtVert: { 'writing-mode': 'vertical-lr', 'text-orientation': 'upright' },
  wordArtVertRtl: { 'writing-mode': 'vertical-rl', 'text-orientation': 'upright' },
}

export const directionStyles = (direction: string | undefined) => DIRECTIONS[direction ?? ''] ?? {}

/** By how much font sizes shrink so that the text fits. */
export const fontScaleOf = ({ autoFit }: Pick<PptxTextBody, 'autoFit'>): number =>
  autoFit?.type === 'normal' ? (autoFit.fontScale ?? 100) / 100 : 1

/**
 * Boxes that were made as large as their one line: the line must not break because the font is a hair wider here.
 */
function isSingleLine({ autoFit, paragraphs, padding, height, isTextBox }: TextElement): boolean {
  const [first] = paragraphs
  if (autoFit?.type !== 'shape' || !isTextBox || paragraphs.length !== 1 || !first) return false
  const { top, bottom } = { ...DEFAULT_PADDING, ...padding }
  const largest = Math.max(...first.runs.map((run) => runFontSize(run, 1)), 0)
  return largest > 0 && height <= top + bottom + 1.5 * largest
}

/** Where text may stand in the element's box. Text on its side runs along the box's height. */
function textFrame(element: TextElement, turns: number, isPart: boolean) {
  // The shapes of diagrams have their outline's room in their padding already.
  const { left = 0, top = 0, right = 0, bottom = 0 } = (!isPart && outlineOf(element).textInsets) || {}
  if (turns % 180 === 0 || turns % 90 !== 0) {
    return { left: px(left), top: px(top), right: px(right), bottom: px(bottom) }
  }
  const [width, height] = [element.width - left - right, element.height - top - bottom]
  return {
    left: px(left + (width - height) / 2),
    top: px(top + (height - width) / 2),
    width: px(height),
    height: px(width),
  }
}

const lastLineRoom = (element: TextElement): number =>
  0.2 * runFontSize(element.paragraphs.findLast(({ runs }) => runs.length > 0)?.runs[0] ?? {}, fontScaleOf(element))

/** The text of a shape, above what the shape paints. Gives the box that holds the paragraphs. */
export function paintText(
  context: SlideContext,
  node: HTMLElement,
  element: TextElement,
  { isPart = false }: { readonly isPart?: boolean } = {},
): HTMLElement {
  const { paragraphs, verticalAlign, anchorCenter, textDirection, autoFit, columns = 1, columnGap = 0 } = element
  const padding = { ...DEFAULT_PADDING, ...element.padding }
  const direction = directionStyles(textDirection)
  const turns =
    (element.textRotation ?? 0) + (element.flipV ? 180 : 0) - (element.upright ? (element.rotation ?? 0) : 0)
  const body = createNode(context.document, 'div', 'text-body', {
    ...textFrame(element, turns, isPart),
    padding: [padding.top, padding.right, padding.bottom, padding.left].map(px).join(' '),
    'justify-content': ANCHORS[verticalAlign ?? ''],
    ...direction,
    transform: [turns && `rotate(${turns}deg)`, direction.transform].filter(Boolean).join(' ') || undefined,
  })
  const isUnwrapped = element.wrap === 'none' || isSingleLine(element)
  const [alignment] = paragraphs.map(({ align = 'l' }) => align)
  const flow = createNode(context.document, 'div', 'text', {
    ...(isUnwrapped && {
      'white-space': 'pre',
      // A line that is wider than the box hangs over it on the sides that its alignment leaves free.
      'inline-size': 'max-content',
      'align-self': { ctr: 'center', r: 'flex-end' }[alignment as string] ?? 'flex-start',
      'min-inline-size': anchorCenter ? undefined : '100%',
    }),
    ...(anchorCenter && {
      'align-self': 'center',
      ...(!isUnwrapped && { 'inline-size': 'max-content', 'max-inline-size': '100%' }),
    }),
    ...(columns > 1 && {
      'column-count': columns,
      'column-gap': px(columnGap),
      // The last line may hang over the end by what stands below its letters.
      'block-size': `calc(100% + ${px(lastLineRoom(element))})`,
      'column-fill': 'auto',
      orphans: 1,
      widows: 1,
    }),
    ...(element.rtlColumns && { direction: 'rtl' }),
  })
  if (columns > 1) setFacts(flow, { columns })
  if (element.verticalOverflow === 'clip') setStyles(body, { overflow: 'hidden' })
  setFacts(node, {
    autoFit: autoFit?.type,
    fontScale: autoFit?.fontScale,
    lineSpacingReduction: autoFit?.lineSpacingReduction,
    textBox: element.isTextBox,
    textDirection,
  })
  renderParagraphs(context, flow, paragraphs, {
    scale: fontScaleOf(element),
    lineSpacingReduction: autoFit?.type === 'normal' ? Math.min(90, autoFit.lineSpacingReduction ?? 0) : 0,
    keepsOuterSpace: element.spaceFirstLastParagraph,
    defaultRunStyle: element.defaultRunStyle,
    isInColumns: columns > 1,
  })
  body.append(flow)
  node.append(body)
  if (element.textWarp) paintTextWarp(context, node, element)
  return body
}
