import { RIGHT_TO_LEFT } from '@/text/scripts'
import type { WordPosition, WordSelection } from '@/word/model'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import {
  blockFragments,
  domOffsetInBlock,
  domPointToPosition,
  fragmentOf,
  positionIn,
  positionToDomPoint,
} from './dom-positions'
import {
  countedTexts,
  type DomPoint,
  fragmentStart,
  numberMark,
  ownElements,
  placeOf,
  TAB,
  textsAndBreaks,
} from './inline-places'
import { nextGraphemeBoundary, previousGraphemeBoundary } from './character-boundaries'

/** One line of a block as it is drawn. Viewport pixels. */
export interface VisualLine {
  readonly element: HTMLElement
  readonly left: number
  readonly right: number
  readonly top: number
  readonly bottom: number
  /** What makes a line without letters. */
  readonly onlyBreak?: HTMLBRElement
}

const runsRightToLeft = (element: Element) => getComputedStyle(element).direction === 'rtl'

const lastRect = (range: Range): DOMRect | undefined => {
  const rects = range.getClientRects()
  return rects[rects.length - 1]
}

function rangeRect(node: Node, start: number, end: number): DOMRect | undefined {
  const range = document.createRange()
  range.setStart(node, start)
  range.setEnd(node, end)
  const rects = [...range.getClientRects()].filter(({ height }) => height > 0)
  return rects.at(-1)
}

/** The caret of a line without letters. */
function emptyCaretBox(fragment: Element): DOMRect {
  const line = fragment.querySelector('br')?.getBoundingClientRect()
  if (line && line.height > 0) return new DOMRect(line.left, line.top, 1, line.height)
  const { left, top, height } = fragment.getBoundingClientRect()
  return new DOMRect(left, top, 1, height)
}

/** The caret beside an object: a range there has no box of its own. */
function besideElement(node: Node, offset: number): DOMRect | undefined {
  const [after, before] = [node.childNodes[offset], node.childNodes[offset - 1]]
  if (after instanceof Element && after.getClientRects().length > 0) {
    const { left, top, height } = after.getClientRects()[0]!
    if (height > 0) return new DOMRect(left, top, 1, height)
  }
  if (before instanceof Element && before.getClientRects().length > 0) {
    const { right, top, height } = [...before.getClientRects()].at(-1)!
    if (height > 0) return new DOMRect(right, top, 1, height)
  }
  return undefined
}

/** The letter behind a place of a text, also where the next text begins with it. */
function letterAfter(fragment: Element, { node, offset }: DomPoint): DOMRect | undefined {
  if (!(node instanceof Text)) return undefined
  if (offset < node.length) return rangeRect(node, offset, nextGraphemeBoundary(node.data, offset))
  const texts = [...countedTexts(fragment)]
  const next = texts.slice(texts.indexOf(node) + 1).find(({ length }) => length > 0)
  // A break or an object may stand between them.
  const isNext = next && domOffsetInBlock(fragment, next, 0) === domOffsetInBlock(fragment, node, offset)
  return isNext ? rangeRect(next, 0, nextGraphemeBoundary(next.data, 0)) : undefined
}

/**
 * Where a line breaks by itself, a place belongs to the start of the next line. Some browsers only tell the end of the
 * line before.
 */
function lineStartBelow(fragment: Element, point: DomPoint, caret: DOMRect): DOMRect | undefined {
  const letter = letterAfter(fragment, point)
  // Lines may lie closer than their letters are high.
  if (!letter || letter.bottom - caret.bottom < letter.height / 2) return undefined
  return new DOMRect(runsRightToLeft(fragment) ? letter.right : letter.left, letter.top, 1, letter.height)
}

export function caretRectInHost(host: ParentNode, position: WordPosition): DOMRect | undefined {
  const fragment = fragmentOf(host, position)
  if (!fragment) return undefined
  const point = positionToDomPoint(fragment, position.offset)
  if (point.node === fragment && fragment.childNodes.length === 0) return emptyCaretBox(fragment)
  const range = document.createRange()
  range.setStart(point.node, point.offset)
  const own = lastRect(range)
  if (own && own.height > 0) return lineStartBelow(fragment, point, own) ?? own
  if (point.node instanceof Text && point.node.length > 0) {
    const text = point.node.data
    const isAtEnd = point.offset >= text.length
    const start = isAtEnd ? previousGraphemeBoundary(text, text.length) : point.offset
    const end = isAtEnd ? text.length : nextGraphemeBoundary(text, point.offset)
    const letter = rangeRect(point.node, start, end)
    if (letter) return new DOMRect(isAtEnd ? letter.right : letter.left, letter.top, 1, letter.height)
  }
  return besideElement(point.node, point.offset) ?? emptyCaretBox(fragment)
}

const gap = (value: number, from: number, to: number) => (value < from ? from - value : value > to ? value - to : 0)

/** The nearest line wins before the nearest letter. */
const LINE_WEIGHT = 1000

export const distanceTo = ({ left, right, top, bottom }: DOMRect, x: number, y: number): number =>
  LINE_WEIGHT * gap(y, top, bottom) + gap(x, left, right)

function nearestText(fragment: Element, x: number, y: number): Text | undefined {
  let best: Text | undefined
  let least = Infinity
  for (const text of countedTexts(fragment)) {
    if (text.length === 0) continue
    const range = document.createRange()
    range.selectNodeContents(text)
    for (const box of range.getClientRects()) {
      const distance = distanceTo(box, x, y)
      if (distance >= least) continue
      least = distance
      best = text
    }
  }
  return best
}

/** Whether a sign runs from right to left; nothing for marks and spaces, which go with what is around them. */
const wayOf = (sign: string) => RIGHT_TO_LEFT.test(sign) || (/[\p{L}\p{N}]/u.test(sign) ? false : undefined)

function nearestBoundary(text: Text, x: number, y: number): number {
  const isTurned = runsRightToLeft(text.parentElement!)
  const isLeftward = (at: number, next: number) => {
    const [before, behind] = [text.data.slice(0, at).slice(-1), text.data.charAt(next)].map(wayOf)
    return wayOf(text.data.slice(at, next)) ?? (before === behind ? before : undefined) ?? isTurned
  }
  let best = 0
  let least = Infinity
  const weigh = (boundary: number, rect: DOMRect | undefined, edge: 'left' | 'right') => {
    if (!rect) return
    const distance = LINE_WEIGHT * Math.abs(y - (rect.top + rect.bottom) / 2) + Math.abs(x - rect[edge])
    if (distance >= least) return
    least = distance
    best = boundary
  }
  for (let at = 0; at < text.length;) {
    const next = nextGraphemeBoundary(text.data, at)
    const rect = rangeRect(text, at, next)
    const [before, behind] = isLeftward(at, next) ? (['right', 'left'] as const) : (['left', 'right'] as const)
    weigh(at, rect, before)
    if (next === text.length) weigh(next, rect, behind)
    at = next
  }
  return best
}

/** The end of a piece of a block: by its mark, else by what it holds. */
export function renderedBlockEndOffset(fragment: Element): number {
  const end = numberMark(fragment, marks.offsetEnd)
  if (end !== undefined) return end
  const ends = ownElements(fragment, `[${marks.inlineOffsetEnd}]`).map(
    (inline) => numberMark(inline, marks.inlineOffsetEnd) ?? 0,
  )
  return Math.max(fragmentStart(fragment), ...ends)
}

const lastInline = (fragment: Element, offset: number) =>
  ownElements(fragment, `[${marks.inlineOffsetEnd}="${offset}"]`).at(-1)

function renderedBlockEndRect(fragment: Element, offset: number): DOMRect | undefined {
  const last = lastInline(fragment, offset)
  // What follows a break is on the next line.
  return last instanceof HTMLBRElement ? undefined : last && [...last.getClientRects()].at(-1)
}

const OBJECT = [classes.pictureFrame, classes.shape, classes.drawing].map((name) => `.${name}`).join(',')

/** Whether a point lies below an object that ends the text, and below no letters beside it: one writes on behind it. */
function isBelowObject(fragment: Element, offset: number, x: number, y: number): boolean {
  const object = lastInline(fragment, offset)
  // Text runs round the others.
  if (!object?.matches(OBJECT) || !getComputedStyle(object).display.startsWith('inline')) return false
  const { left, right, top, bottom } = object.getBoundingClientRect()
  if (y <= bottom) return false
  const isUnder = runsRightToLeft(fragment) ? x <= right : x >= left
  return isUnder || !linesOf(fragment).some((line) => line.bottom > (top + bottom) / 2)
}

/** Whether a point lies below an equation that ends the text, and nearer to its end than to its start. */
function isBelowEquation(fragment: Element, offset: number, x: number, y: number): boolean {
  const equation = lastInline(fragment, offset)
  const drawn = equation?.matches(`.${classes.math}`) && equation.querySelector('math > *')?.getBoundingClientRect()
  if (!drawn || y <= drawn.bottom) return false
  return x > (drawn.left + drawn.right) / 2 === !runsRightToLeft(fragment)
}

/** The place before or behind the tab on which a point lies: lines may begin and end with tabs. */
function besideTab(fragment: Element, x: number, y: number): number | undefined {
  const tab = ownElements(fragment, TAB).find((one) => {
    const { left, right, top, bottom } = one.getBoundingClientRect()
    return left <= x && x <= right && top <= y && y <= bottom
  })
  if (!tab) return undefined
  const { left, right } = tab.getBoundingClientRect()
  const { start, end } = placeOf(tab)
  return x > (left + right) / 2 === runsRightToLeft(tab) ? start : end
}

/** The place in a piece of a block that is nearest to a point of the screen. */
export function measuredPositionInBlock(
  host: Element,
  fragment: Element,
  x: number,
  y: number,
): WordPosition | undefined {
  const blockId = fragment.getAttribute(marks.blockId)
  if (!blockId || !host.contains(fragment)) return undefined
  const endOffset = renderedBlockEndOffset(fragment)
  const end = renderedBlockEndRect(fragment, endOffset)
  const isPastEnd = end && (runsRightToLeft(fragment) ? x <= end.left + 0.5 : x >= end.right - 0.5)
  const isBehind = isPastEnd && y >= end.top - 2 && y <= end.bottom + 2
  const isBelow = isBelowObject(fragment, endOffset, x, y) || isBelowEquation(fragment, endOffset, x, y)
  if (isBehind || isBelow) return positionIn(fragment, blockId, endOffset)
  const empty = linesOf(fragment).find(({ onlyBreak, top, bottom }) => onlyBreak && top <= y && y <= bottom)
  if (empty) return positionIn(fragment, blockId, numberMark(empty.onlyBreak!, marks.inlineOffsetStart) ?? endOffset)
  const tabbed = besideTab(fragment, x, y)
  if (tabbed !== undefined) return positionIn(fragment, blockId, tabbed)
  const text = nearestText(fragment, x, y)
  if (!text) return positionIn(fragment, blockId, fragmentStart(fragment))
  return domPointToPosition(host, text, nearestBoundary(text, x, y))
}

/** Where a table goes on, its header rows are drawn once more. */
const isRepeated = (fragment: Element, index: number, [first]: readonly Element[]) =>
  index > 0 && fragmentStart(fragment) === fragmentStart(first!) && !!fragment.closest('[data-layout-continuation]')

export function visualLinesForBlock(host: ParentNode, blockId: string): VisualLine[] {
  const fragments = blockFragments(host, blockId)
  return fragments.flatMap((element, index) => {
    if (isRepeated(element, index, fragments)) return []
    const lines = linesOf(element)
    if (lines.length > 0) return lines
    const { left, right, top, height } = element.getBoundingClientRect()
    const lineHeight = parseFloat(getComputedStyle(element).lineHeight) || 16
    const bottom = top + Math.min(height || lineHeight, lineHeight)
    return [{ element, left, right: Math.max(left + 1, right), top, bottom }]
  })
}

/** The lines with text in a part of a block. */
export function linesOf(element: Element): VisualLine[] {
  const lines: VisualLine[] = []
  const add = ({ left, right, top, bottom, height }: DOMRect, onlyBreak?: HTMLBRElement) => {
    if (height <= 0) return
    const last = lines.at(-1)
    const shared = last ? Math.min(last.bottom, bottom) - Math.max(last.top, top) : 0
    if (!last || shared <= Math.min(last.bottom - last.top, height) / 2) {
      lines.push({ element: element as HTMLElement, left, right, top, bottom, ...(onlyBreak && { onlyBreak }) })
      return
    }
    // The break that ends a line adds nothing to it.
    if (onlyBreak) return
    lines[lines.length - 1] = {
      element: last.element,
      left: Math.min(last.left, left),
      right: Math.max(last.right, right),
      top: Math.min(last.top, top),
      bottom: Math.max(last.bottom, bottom),
    }
  }
  for (const node of textsAndBreaks(element)) {
    if (node instanceof HTMLBRElement) {
      for (const box of node.getClientRects()) add(box, node)
    } else if (node.length > 0) {
      const range = document.createRange()
      range.selectNodeContents(node)
      for (const box of range.getClientRects()) add(box)
    }
  }
  // Tabs make them wider.
  for (const tab of ownElements(element, TAB)) {
    const { left, right, top, bottom } = tab.getBoundingClientRect()
    const middle = (top + bottom) / 2
    const at = lines.findIndex((line) => line.top <= middle && middle <= line.bottom)
    const line = lines[at]
    if (line) lines[at] = { ...line, left: Math.min(line.left, left), right: Math.max(line.right, right) }
  }
  return lines
}

/** Whether some of the caret is in the window, or was while that had another height. */
export function isCaretSeen(
  root: HTMLElement,
  host: Element,
  position: WordPosition,
  height = root.clientHeight,
): boolean {
  const caret = caretRectInHost(host, position)
  const { top } = root.getBoundingClientRect()
  return !!caret && caret.bottom > top && caret.top < top + height
}

/** Between the caret and the edges of the window. */
export const CARET_MARGIN = 8
/** No higher than this above a document's first line, as a rule. */
const FIRST_MARGIN = 130

/** The caret beside an object is as high as that, so that what was pasted is seen. */
function caretBesideObject(host: Element, position: WordPosition): DOMRect | undefined {
  const fragment = fragmentOf(host, position)
  const node = fragment && positionToDomPoint(fragment, position.offset).node
  return node?.parentElement?.closest(`.${classes.objectCaretAnchor}`)?.getBoundingClientRect()
}

/** A chosen object may stand far from its place in the text. */
function chosenObject(host: Element, { kind, objectIds = [] }: WordSelection): DOMRect | undefined {
  const id = kind === 'object' ? objectIds[0] : undefined
  if (id === undefined) return undefined
  const chosen = host.querySelector(`[${marks.nodeId}="${CSS.escape(id)}"][${marks.inlineOffsetStart}]`)
  // The element round an equation is as high as a letter.
  return (chosen?.querySelector('math') ?? chosen)?.getBoundingClientRect()
}

/** Whether a place lies in the first paragraph of the text, above which its margin and perhaps a banner stand. */
const isInFirst = (host: Element, { blockId }: WordPosition) =>
  [...host.querySelectorAll(paragraphSelector)]
    .find((one) => !one.closest('.qrn-kit-docx-word-page__running'))
    ?.getAttribute(marks.blockId) === blockId

/** Scrolls only as far as the caret or the chosen object needs. Answers whether it did; nothing when it isn't drawn. */
export function scrollCaretIntoView(root: HTMLElement, host: Element, selection: WordSelection): boolean | undefined {
  const { focus } = selection
  const object = chosenObject(host, selection)
  const caret = object ?? caretBesideObject(host, focus) ?? caretRectInHost(host, focus)
  if (!caret) return undefined
  const box = root.getBoundingClientRect()
  const ruler = root.querySelector(`.${rulerClass}`)?.getBoundingClientRect().bottom ?? -Infinity
  const top = Math.max(box.top, ruler) + CARET_MARGIN
  const bottom = box.top + root.clientHeight - CARET_MARGIN
  const left = box.left + CARET_MARGIN
  const right = box.left + root.clientWidth - CARET_MARGIN
  const shift = (start: number, end: number, from: number, to: number) =>
    start < from ? start - from : end > to ? end - to : 0
  const room = bottom - top
  // Who crops a photo that is higher than the window looks at the part that fills it.
  const fillsWindow =
    object && object.height > room && Math.min(object.bottom, bottom) - Math.max(object.top, top) > room / 2
  // Of what else is higher, the lower end counts.
  const caretTop = Math.max(caret.top, caret.bottom - room)
  const dx = shift(caret.left, caret.right, left, right)
  const dy = fillsWindow ? 0 : shift(caretTop, caret.bottom, top, bottom)
  if (Math.abs(dx) < 0.5 && Math.abs(dy) < 0.5) return false
  root.scrollLeft += dx
  const margin = Math.min(FIRST_MARGIN, root.clientHeight / 3)
  // Whoever comes from far below, as by undoing a long paste, also sees the lines before the caret.
  const next = root.scrollTop + dy - (-dy > 3 * caret.height ? margin : 0)
  const above = isInFirst(host, focus) ? room - caret.height : margin
  // What stands above the first paragraph comes into view with it, if it fits.
  root.scrollTop = dy < 0 && next < above ? 0 : next
  return true
}

export const rulerClass = 'qrn-kit-docx-word-ruler'
export const paragraphSelector = `.${classes.paragraph}[${marks.blockId}]`
