import { textPlaceAt } from '@/ui/base'
import { findParagraph, inlineLength, type TextRange, type WordPosition } from '@/word/model'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'
import type { DocumentRanges } from '../selection/document-ranges'
import { distanceTo, measuredPositionInBlock, paragraphSelector, renderedBlockEndOffset } from './caret-geometry'
import { domPointToPosition, fragmentOf, positionIn } from './dom-positions'
import { elementOf, fragmentStart, NOTE_MARK, numberMark, TAB } from './inline-places'

const OBJECT = [classes.pictureFrame, classes.shape, classes.math, classes.drawing]
  .map((name) => `.${name}[${marks.inlineOffsetStart}][${marks.inlineOffsetEnd}]`)
  .join(',')

/**
 * The paragraph next to a blank part of a page: in the column there, one at that height, else the one above or below.
 * Texts of objects are none.
 */
function paragraphNear(part: Element, x: number, y: number): Element | undefined {
  if (part.matches(paragraphSelector)) return part
  let nearest: Element | undefined
  let least = Infinity
  for (const inner of part.children) {
    const box = inner.getBoundingClientRect()
    const distance = distanceTo(box, x, y)
    // Hidden ones have no box.
    if (box.height === 0 || distance >= least) continue
    if (!inner.matches(paragraphSelector) && !inner.querySelector(paragraphSelector)) continue
    least = distance
    nearest = inner
  }
  return nearest && paragraphNear(nearest, x, y)
}

/** Whether an element is the blank part of a page, where browsers put the caret beside the text or nowhere at all. */
export const isBlankOfPage = (element: Element | null): boolean =>
  element?.classList.contains(classes.pageContent) === true

/** Whether a press there, between two paragraphs or right above the letters, leads browsers to a paragraph's beginning. */
export function isBlankAt(element: Element, y: number): boolean {
  if (!element.matches(paragraphSelector)) return isBlankOfPage(element)
  const letters = document.createRange()
  letters.selectNodeContents(element)
  return y < letters.getBoundingClientRect().top
}

/**
 * The place above a point in the blank between two paragraphs, in the last line there. Who selects down to it doesn't mean
 * the next paragraph's beginning, as browsers do: what is typed then would join both.
 */
export function positionAboveBlank(
  pages: Element,
  { anchorNode, focusNode }: Selection,
  x: number,
  y: number,
): WordPosition | undefined {
  const next = elementOf(focusNode)?.closest(paragraphSelector)
  if (!next || !anchorNode || next.contains(anchorNode) || !isBlankAt(next, y)) return undefined
  if (!(anchorNode.compareDocumentPosition(next) & Node.DOCUMENT_POSITION_FOLLOWING)) return undefined
  const paragraphs = [...pages.querySelectorAll(paragraphSelector)]
  const above = paragraphs[paragraphs.indexOf(next) - 1]
  const isBeside = above?.closest(`[${marks.cellId}]`) === next.closest(`[${marks.cellId}]`)
  return above && isBeside ? measuredPositionInBlock(pages, above, x, y) : undefined
}

/** The place in the text before a node of the page that stands between the paragraphs, else the one behind it. */
export function positionBeside(pages: Element, node: Node | null): WordPosition | undefined {
  if (!node || !isBlankOfPage(node.parentElement)) return undefined
  const paragraphs = [...node.parentElement!.querySelectorAll(paragraphSelector)]
  const isBefore = (one: Element) => (node.compareDocumentPosition(one) & Node.DOCUMENT_POSITION_PRECEDING) !== 0
  const before = paragraphs.findLast(isBefore)
  const fragment = before ?? paragraphs[0]
  const blockId = fragment?.getAttribute(marks.blockId)
  if (!blockId || !pages.contains(fragment!)) return undefined
  return positionIn(fragment!, blockId, before ? renderedBlockEndOffset(before) : fragmentStart(fragment!))
}

/** The place in the text that a point of the screen means. */
export function positionFromPoint({ host }: Pick<CanvasPorts, 'host'>, x: number, y: number): WordPosition | undefined {
  const pages = host()
  if (!pages) return undefined
  const element = document.elementFromPoint(x, y)
  const fragment = isBlankOfPage(element) ? paragraphNear(element!, x, y) : element?.closest(paragraphSelector)
  if (fragment && pages.contains(fragment)) {
    const measured = measuredPositionInBlock(pages, fragment, x, y)
    if (measured) return measured
  }
  const place = textPlaceAt(x, y)
  return place && domPointToPosition(pages, ...place)
}

const WHOLE = `${TAB}, ${NOTE_MARK}`

/**
 * The place behind the tab, or the mark of a note, in whose farther half a point lies, or behind which it lies at a line's
 * end. Browsers mean the place before it there.
 */
export function positionBehindTab({ clientX: x, clientY: y }: Pick<MouseEvent, 'clientX' | 'clientY'>) {
  const tab = document.elementFromPoint(x, y)?.closest(WHOLE) ?? elementOf(textPlaceAt(x, y)?.[0])?.closest(WHOLE)
  const blockId = tab?.closest(`[${marks.blockId}]`)?.getAttribute(marks.blockId)
  const offset = tab ? numberMark(tab, marks.inlineOffsetEnd) : undefined
  if (!tab || !blockId || offset === undefined) return undefined
  const { left, right } = tab.getBoundingClientRect()
  const isRight = x > (left + right) / 2
  return isRight === (getComputedStyle(tab).direction !== 'rtl') ? { blockId, offset } : undefined
}

/** So near to its table, in pixels, a drag out of a cell still means cells. */
const BESIDE_TABLE = 6

/** Whether the selection goes on from its table over blank lines only. */
function leavesTableForBlank(table: Element, { focusNode, focusOffset }: Selection): boolean {
  if (!focusNode || table.contains(focusNode)) return false
  const between = document.createRange()
  between.setStartAfter(table)
  if (between.comparePoint(focusNode, focusOffset) >= 0) between.setEnd(focusNode, focusOffset)
  else {
    between.setEndBefore(table)
    between.setStart(focusNode, focusOffset)
  }
  return !/[^\s\u200B]/.test(between.toString())
}

/**
 * The cell next to a point outside the table in which the selection begins: right outside of it, or as long as no letters
 * behind it are selected.
 */
export function cellBesideTable(pages: Element, native: Selection, x: number, y: number): string | undefined {
  const begun = elementOf(native.anchorNode)?.closest(`.${classes.table}`)
  const blockId = begun?.getAttribute(marks.blockId)
  if (!blockId) return undefined
  // Long tables stand on several pages.
  for (const table of pages.querySelectorAll(`.${classes.table}[${marks.blockId}="${CSS.escape(blockId)}"]`)) {
    const { left, right, top, bottom } = table.getBoundingClientRect()
    const distance = Math.max(left - x, x - right, top - y, y - bottom)
    if (distance <= 0 || (distance > BESIDE_TABLE && !leavesTableForBlank(table, native))) continue
    const within = (value: number, from: number, to: number) => Math.max(from + 2, Math.min(value, to - 2))
    const place = [within(x, left, right), within(y, top, bottom)] as const
    // Handles lie over the edges.
    const cells = document.elementsFromPoint(...place).map((element) => element.closest(`[${marks.cellId}]`))
    return cells.find((cell) => cell?.closest(`.${classes.table}`) === table)?.getAttribute(marks.cellId) ?? undefined
  }
  return undefined
}

const TABLE_CONTROLS = '.qrn-kit-docx-word-table-controls'

/** The place in the text at an edge of a table, which lies over the letters beside it. */
export function positionAtTableEdge(
  ports: Pick<CanvasPorts, 'host'>,
  { target, clientX, clientY }: MouseEvent,
): WordPosition | undefined {
  if (!(target instanceof Element) || !target.closest(`${TABLE_CONTROLS} [role="separator"]`)) return undefined
  // Tables within tables have edges of their own.
  const controls = [...(ports.host()?.querySelectorAll<HTMLElement>(TABLE_CONTROLS) ?? [])]
  for (const one of controls) one.style.visibility = 'hidden'
  try {
    return positionFromPoint(ports, clientX, clientY)
  } finally {
    for (const one of controls) one.style.visibility = ''
  }
}

/** So near to an end of an equation, in pixels, its line is meant and not the equation, which touches the letters there. */
const EQUATION_END = 3
const EQUATION = `.${classes.math}[${marks.inlineOffsetStart}]`

/** The place in the text before or behind an equation, at its ends and in the blank beside one that stands alone. */
export function positionAtEquationEnd({ target, clientX, shiftKey }: MouseEvent): WordPosition | undefined {
  const pressed = target instanceof Element ? target : undefined
  // Beside an equation, browsers may put the caret into it.
  const caret = elementOf(getSelection()?.focusNode ?? null)
  const isNear = caret && pressed && caret.closest(paragraphSelector) === pressed.closest(paragraphSelector)
  const equation = pressed?.closest(EQUATION) ?? (isNear ? caret.closest(EQUATION) : null)
  const blockId = equation?.closest(`[${marks.blockId}]`)?.getAttribute(marks.blockId)
  const drawn = equation?.querySelector('math > *')?.getBoundingClientRect()
  if (!equation || !blockId || !drawn) return undefined
  // Who extends the selection to an equation means a place in the text, too.
  const end = shiftKey ? drawn.width / 2 : Math.min(EQUATION_END, drawn.width / 4)
  const isBefore = clientX < drawn.left + end
  if (!isBefore && clientX < drawn.right - end) return undefined
  const offset = numberMark(equation, isBefore ? marks.inlineOffsetStart : marks.inlineOffsetEnd)
  return offset === undefined ? undefined : { blockId, offset }
}

/**
 * What a drag marks that began in an equation: all of it, if it went over most of that, and the text up to where it ended.
 * Browsers select nothing outside of it.
 */
export function draggedFromEquation(
  ports: Pick<CanvasPorts, 'host'>,
  { startOfRange }: Pick<DocumentRanges, 'startOfRange'>,
  { anchorNode, focusNode }: Selection,
  fromX: number,
  { clientX: x, clientY: y }: MouseEvent,
): TextRange | undefined {
  const equation = elementOf(anchorNode)?.closest(EQUATION)
  const blockId = equation?.closest(`[${marks.blockId}]`)?.getAttribute(marks.blockId)
  const drawn = equation?.querySelector('math > *')?.getBoundingClientRect()
  const under = document.elementFromPoint(x, y)
  if (!equation?.contains(focusNode) || !blockId || !drawn || !under) return undefined
  const [start, end] = [marks.inlineOffsetStart, marks.inlineOffsetEnd].map((mark) => ({
    blockId,
    offset: numberMark(equation, mark)!,
  })) as [WordPosition, WordPosition]
  if (equation.contains(under)) {
    if (Math.abs(x - fromX) < drawn.width / 2) return undefined
    return fromX < x ? { anchor: start, focus: end } : { anchor: end, focus: start }
  }
  const focus = under.closest('td') === equation.closest('td') ? positionFromPoint(ports, x, y) : undefined
  return focus && { anchor: startOfRange({ anchor: start, focus }) === start ? start : end, focus }
}

/** Where a dragged object lands: beside another object, or at the start or end of a paragraph. */
export function objectPositionFromPointIgnoring(
  ports: Pick<CanvasPorts, 'host' | 'props'>,
  dragged: HTMLElement | undefined,
  x: number,
  y: number,
): WordPosition | undefined {
  if (!dragged) return positionFromPoint(ports, x, y)
  const { pointerEvents } = dragged.style
  dragged.style.pointerEvents = 'none'
  try {
    return objectPosition(ports, x, y)
  } finally {
    dragged.style.pointerEvents = pointerEvents
  }
}

function objectPosition(ports: Pick<CanvasPorts, 'host' | 'props'>, x: number, y: number): WordPosition | undefined {
  const element = document.elementFromPoint(x, y)
  const paragraph = element?.closest(paragraphSelector)
  const blockId = paragraph?.getAttribute(marks.blockId)
  const object = element?.closest(OBJECT)
  if (object && blockId) {
    const { left, width } = object.getBoundingClientRect()
    const offset = numberMark(object, x < left + width / 2 ? marks.inlineOffsetStart : marks.inlineOffsetEnd)
    if (offset !== undefined) return { blockId, offset }
  }
  const atEdge = (fragment: Element, id: string): WordPosition | undefined => {
    const block = ports.props.document && findParagraph(ports.props.document, id)
    if (!block) return undefined
    const { top, height } = fragment.getBoundingClientRect()
    return { blockId: id, offset: y < top + height / 2 ? 0 : inlineLength(block.children) }
  }
  const direct = paragraph && blockId ? atEdge(paragraph, blockId) : undefined
  if (direct) return direct
  const mapped = positionFromPoint(ports, x, y)
  const before = mapped?.breaks === undefined ? undefined : placeAboveBreak(ports, mapped)
  if (before) return before
  const fragment = mapped && ports.host()?.querySelector(`[${marks.blockId}="${CSS.escape(mapped.blockId)}"]`)
  return (fragment && atEdge(fragment, mapped.blockId)) ?? mapped
}

/** Below the last text of a column or page, an object stays there instead of going behind the break that ends it. */
function placeAboveBreak(
  { host, props }: Pick<CanvasPorts, 'host' | 'props'>,
  at: WordPosition,
): WordPosition | undefined {
  const block = props.document && findParagraph(props.document, at.blockId)
  if (at.offset > 0) return block && at.offset === inlineLength(block.children) ? at : undefined
  // Nothing but the break stands there: it ends the paragraph above.
  const above = host() && fragmentOf(host()!, at)?.previousElementSibling
  const id = above?.matches(paragraphSelector) ? above.getAttribute(marks.blockId) : undefined
  const last = id && props.document ? findParagraph(props.document, id) : undefined
  return last ? { blockId: last.id, offset: inlineLength(last.children) } : at
}
