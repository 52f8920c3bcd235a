import type { TextRange, WordPosition, WordSelection } from '@/word/model'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import {
  atomicInlines,
  caretAnchorAround,
  caretAnchors,
  countedTexts,
  type DomPoint,
  elementOf,
  fragmentEnd,
  fragmentStart,
  holdsAtomic,
  inlineAround,
  type InlinePlace,
  isAtomic,
  numberMark,
  ownElements,
  placeOf,
} from './inline-places'

/*
 * Between the drawn pages and places in the model. Nothing here fails: what isn't drawn has no place.
 */

const FRAGMENT = `[${marks.blockId}]`

/** Every drawn piece of a block, in order: a paragraph may go on in another column or on another page. */
export const blockFragments = (host: ParentNode, blockId: string): HTMLElement[] => [
  ...host.querySelectorAll<HTMLElement>(`[${marks.blockId}="${CSS.escape(blockId)}"]`),
]

/** The piece that shows a place. Where two meet, it is the later one, unless the place is before the break between them. */
export function fragmentOf(host: ParentNode, { blockId, offset, breaks }: WordPosition): HTMLElement | undefined {
  const fragments = blockFragments(host, blockId)
  const before = (one: Element) => numberMark(one, marks.breaksBeforeEnd) === breaks && fragmentEnd(one) === offset
  return (
    (breaks === undefined ? undefined : fragments.find(before)) ??
    fragments.find((one) => fragmentStart(one) <= offset && fragmentEnd(one) > offset) ??
    // The paragraph's last piece, which may be an empty line below the end of a column.
    fragments.find((one) => fragmentEnd(one) === offset && numberMark(one, marks.breaksBeforeEnd) === undefined) ??
    fragments.find((one) => fragmentStart(one) <= offset && fragmentEnd(one) >= offset) ??
    fragments[0]
  )
}

/** Whether a text stands before a point of the element tree. */
function isBefore(text: Text, node: Node, child: Node | null): boolean {
  const reference = child ?? node
  if (reference === text || (child !== null && child.contains(text))) return false
  const relation = reference.compareDocumentPosition(text)
  if (child === null && relation & Node.DOCUMENT_POSITION_CONTAINED_BY) return true
  return (relation & Node.DOCUMENT_POSITION_PRECEDING) !== 0
}

function offsetInInline({ element, start, end }: InlinePlace, node: Node, offset: number): number {
  let units = 0
  const child = node instanceof Text ? null : (node.childNodes[offset] ?? null)
  for (const text of countedTexts(element)) {
    if (text === node) {
      units += Math.min(offset, text.length)
      break
    }
    if (!isBefore(text, node, node instanceof Text ? node : child)) break
    units += text.length
  }
  return Math.min(start + units, end)
}

const edge = (node: Node, name: string, side: 'first' | 'last'): number | undefined => {
  if (!(node instanceof Element)) return undefined
  const own = numberMark(node, name) ?? numberMark(node, marks.caretOffset)
  if (own !== undefined) return own
  const inner = ownElements(node, `[${name}]`)
  const found = side === 'first' ? inner[0] : inner[inner.length - 1]
  return found && numberMark(found, name)
}

/** Keeps the empty line open that a paragraph ends with. */
const LAST_LINE = '[data-word-trailing-break-line]'

/** The model's offset of a point of the element tree inside a piece of a block. */
export function domOffsetInBlock(fragment: Element, node: Node, offset: number): number {
  const lastLine = elementOf(node)?.closest(LAST_LINE)
  if (lastLine) {
    const point = beside(lastLine, false)
    return domOffsetInBlock(fragment, point.node, point.offset)
  }
  const anchor = caretAnchorAround(fragment, node)
  const anchored = anchor && numberMark(anchor, marks.caretOffset)
  if (anchored !== undefined) return anchored

  const element = elementOf(node)
  const inline = element && inlineAround(fragment, element)
  if (node instanceof Text && inline && !isAtomic(inline.element)) return offsetInInline(inline, node, offset)
  if (node instanceof Element) {
    const index = Math.min(offset, node.childNodes.length)
    if (inline && !isAtomic(inline.element) && !holdsAtomic(inline.element)) return offsetInInline(inline, node, index)
    for (let at = index; at < node.childNodes.length; at++) {
      const leading = edge(node.childNodes[at]!, marks.inlineOffsetStart, 'first')
      if (leading !== undefined) return leading
    }
    for (let at = index - 1; at >= 0; at--) {
      const trailing = edge(node.childNodes[at]!, marks.inlineOffsetEnd, 'last')
      if (trailing !== undefined) return trailing
    }
    if (inline) return index === 0 ? inline.start : inline.end
  } else if (inline) return offset === 0 ? inline.start : inline.end

  let at = fragmentStart(fragment)
  for (const text of countedTexts(fragment)) {
    if (text === node) return at + Math.min(offset, text.length)
    at += text.length
  }
  return at
}

/**
 * The place of a point of the element tree; nothing outside of the pages' blocks. Between the cells of a table there is
 * none either: there a browser's caret comes only when its row goes to another page.
 */
export function domPointToPosition(host: Element, node: Node | null, offset: number): WordPosition | undefined {
  const fragment = elementOf(node)?.closest(FRAGMENT)
  const blockId = fragment?.getAttribute(marks.blockId)
  if (!node || !fragment || !blockId || !host.contains(fragment)) return undefined
  if (fragment instanceof HTMLTableElement) return undefined
  if (fragment.getAttribute('contenteditable') === 'false') return { blockId, offset: 0 }
  return positionIn(fragment, blockId, domOffsetInBlock(fragment, node, offset))
}

/** At its end, a piece that goes on elsewhere shows the place before the break. */
export function positionIn(fragment: Element, blockId: string, offset: number): WordPosition {
  const breaks = offset === fragmentEnd(fragment) ? numberMark(fragment, marks.breaksBeforeEnd) : undefined
  return { blockId, offset, ...(breaks !== undefined && { breaks }) }
}

const beside = (element: Element, after: boolean): DomPoint => {
  const parent = element.parentNode!
  return { node: parent, offset: [...parent.childNodes].indexOf(element) + (after ? 1 : 0) }
}

function anchorPoint(anchors: readonly Element[], offset: number): DomPoint | undefined {
  for (const anchor of anchors) {
    const text = anchor.firstChild
    if (numberMark(anchor, marks.caretOffset) !== offset || !(text instanceof Text)) continue
    return { node: text, offset: anchor.getAttribute(marks.caretAffinity) === 'before' ? text.length : 0 }
  }
  return undefined
}

function textPoint(fragment: Element, offset: number): DomPoint | undefined {
  const passed = new Map<Element, number>()
  let at = fragmentStart(fragment)
  for (const text of countedTexts(fragment)) {
    // An empty one has no box, so that the caret would stand anywhere.
    if (text.length === 0) continue
    const inline = inlineAround(fragment, text.parentElement!)
    if (!inline) {
      if (offset <= at + text.length) return { node: text, offset: Math.max(0, offset - at) }
      at += text.length
      continue
    }
    const before = passed.get(inline.element) ?? 0
    const first = inline.start + before
    const last = Math.min(first + text.length, inline.end)
    if (offset >= first && offset <= last) {
      const isWhole = offset === inline.end && inline.element.hasAttribute(marks.expandedSymbol)
      return { node: text, offset: isWhole ? text.length : offset - first }
    }
    passed.set(inline.element, before + text.length)
    at = inline.end
  }
  return undefined
}

function fieldPoint(fragment: Element, offset: number): DomPoint | undefined {
  for (const field of ownElements(fragment, `[${marks.fieldType}]`)) {
    const { start, end } = placeOf(field)
    if (start === offset || end === offset) return beside(field, offset !== start)
  }
  return undefined
}

function objectPoint(fragment: Element, offset: number, isCaret: boolean): DomPoint | undefined {
  for (const object of atomicInlines(fragment)) {
    if (holdsAtomic(object)) continue
    const { start, end } = placeOf(object)
    if (start > offset || offset > end) continue
    const words = isCaret ? undefined : wordsDrawnBehind(fragment, object, start)
    return words ? { node: words, offset: words.length } : beside(object, offset > start)
  }
  return undefined
}

/** Objects beside the text are drawn ahead of it: selected words end with their last letter, not with such an object. */
const wordsDrawnBehind = (fragment: Element, object: Element, start: number): Text | undefined =>
  [...countedTexts(fragment)].findLast((text) => {
    const inline = text.length > 0 && inlineAround(fragment, text.parentElement!)
    return inline && inline.end <= start && !isBefore(text, object, null)
  })

/**
 * Where a place stands in the element tree. Letters come before objects and fields at the same place. Only a caret can
 * stand in the elements that are made for it: the browser lets no selection reach out of them.
 */
export function positionToDomPoint(fragment: Element, wanted: number, isCaret = true): DomPoint {
  const offset = Math.max(fragmentStart(fragment), Math.min(wanted, fragmentEnd(fragment)))
  const anchors = isCaret ? caretAnchors(fragment) : []
  const withMark = (name: string) => anchors.filter((anchor) => anchor.hasAttribute(name))
  const found =
    anchorPoint(withMark(marks.compositionAnchor), offset) ??
    textPoint(fragment, offset) ??
    anchorPoint(withMark(marks.fieldCaretAnchor), offset) ??
    fieldPoint(fragment, offset) ??
    anchorPoint(anchors, offset) ??
    objectPoint(fragment, offset, isCaret)
  if (found) return found
  // Behind the break that keeps an empty line open, browsers give up what an input method composes.
  const [line] = ownElements(fragment, LAST_LINE)
  if (line) return beside(line, false)
  const last = [...countedTexts(fragment)].at(-1)
  return last ? { node: last, offset: last.length } : { node: fragment, offset: 0 }
}

export function domPointOf(host: ParentNode, position: WordPosition, isCaret = true): DomPoint | undefined {
  const fragment = fragmentOf(host, position)
  return fragment && positionToDomPoint(fragment, position.offset, isCaret)
}

const DELETED = `.${classes.revisionDelete}`

/** Deleted text takes no place. What begins where some stands begins behind it. */
function behindDeletions(host: ParentNode, position: WordPosition, point: DomPoint): DomPoint {
  const fragment = fragmentOf(host, position)
  if (!fragment?.querySelector(DELETED)) return point
  const texts = [...countedTexts(fragment)].filter(({ length }) => length > 0)
  const index = texts.findIndex((text) => text === point.node)
  const isDeleted = (text: Text | undefined) => !!text?.parentElement?.closest(DELETED)
  const isAtEnd = index >= 0 && !isDeleted(texts[index]) && point.offset === texts[index]!.length
  const following = texts.slice(isAtEnd ? index + 1 : Math.max(0, index))
  if (!isDeleted(following[0])) return point
  const next = following.find((text) => !isDeleted(text))
  return next && domOffsetInBlock(fragment, next, 0) === position.offset ? { node: next, offset: 0 } : point
}

/** The two ends of selected text, and whether the anchor comes first. */
function endPoints(host: ParentNode, { anchor, focus }: TextRange) {
  const [a, b] = [domPointOf(host, anchor, false), domPointOf(host, focus, false)]
  if (!a || !b) return undefined
  const range = document.createRange()
  range.setStart(a.node, a.offset)
  const isForwards = range.comparePoint(b.node, b.offset) >= 0
  return {
    anchor: isForwards ? behindDeletions(host, anchor, a) : a,
    focus: isForwards ? b : behindDeletions(host, focus, b),
    isForwards,
  }
}

/** A range from the earlier to the later end, whichever is the anchor. */
export function positionToDomRange(host: ParentNode, ends: TextRange): Range | undefined {
  const points = endPoints(host, ends)
  if (!points) return undefined
  const { anchor, focus, isForwards } = points
  const [start, end] = isForwards ? [anchor, focus] : [focus, anchor]
  const range = document.createRange()
  range.setStart(start.node, start.offset)
  range.setEnd(end.node, end.offset)
  return range
}

/** Gives the browser the model's selection. One that is already there isn't touched. Answers whether it could. */
export function applySelectionToDom(host: Element, selection: WordSelection | null | undefined): boolean {
  const native = getSelection()
  if (!native) return false
  if (!selection) {
    native.removeAllRanges()
    return true
  }
  const isCaret =
    selection.anchor.blockId === selection.focus.blockId && selection.anchor.offset === selection.focus.offset
  const caret = isCaret ? domPointOf(host, selection.anchor) : undefined
  const points = isCaret ? caret && { anchor: caret, focus: caret } : endPoints(host, selection)
  if (!points) return false
  const { anchor, focus } = points
  const isThere =
    native.anchorNode === anchor.node &&
    native.anchorOffset === anchor.offset &&
    native.focusNode === focus.node &&
    native.focusOffset === focus.offset
  if (!isThere) native.setBaseAndExtent(anchor.node, anchor.offset, focus.node, focus.offset)
  return true
}
