import { textPlaceAt } from '@/ui/base'
import type { PptxParagraph } from '../../model'

/** A place in a text: UTF-16 positions in the joined runs of a paragraph. */
export interface TextPoint {
  readonly paragraph: number
  readonly offset: number
}

export interface TextRange {
  readonly from: TextPoint
  readonly to: TextPoint
}

export const isBefore = (a: TextPoint, b: TextPoint): boolean =>
  a.paragraph === b.paragraph ? a.offset < b.offset : a.paragraph < b.paragraph

export const isCollapsed = ({ from, to }: TextRange): boolean =>
  from.paragraph === to.paragraph && from.offset === to.offset

/** Where the paragraphs of a drawn text box or table cell stand. */
export const TEXT_HOST = '.qrn-kit-pptx-text, .qrn-kit-pptx-cell-text'

/** What is drawn otherwise than the record says it stands in the page as one piece that can't be typed into. */
const SOURCE = 'data-text-source'

const paragraphNodes = (host: Element): Element[] => {
  const found = Array.from(host.querySelectorAll(':scope > p'))
  // Browsers may take the last paragraph away with its last letter.
  return found.length ? found : [host]
}

/** Prepares drawn paragraphs for typing: numbers, equations, symbols and tabs become whole pieces. */
export function markWholePieces(host: Element, paragraphs: readonly PptxParagraph[]): void {
  paragraphNodes(host).forEach((node, index) => {
    const runs = paragraphs[index]?.runs.filter(({ text, math }) => text !== '' || math) ?? []
    const drawn = Array.from(node.children).filter((child) => !isBullet(child) && !isFiller(child))
    runs.forEach((run, at) => {
      const piece = drawn[at]
      if (!(piece instanceof HTMLElement) || run.text === '\n') return
      if (!run.math && !run.fieldType && run.text !== '\t' && piece.textContent === run.text) return
      piece.setAttribute(SOURCE, run.text)
      piece.contentEditable = 'false'
    })
    node.removeAttribute('data-prompt')
  })
}

const isBullet = (node: Element) => node.classList.contains('qrn-kit-pptx-bullet')
const isFiller = (node: Element) => node.localName === 'br' && !node.hasAttribute('data-line-break')

interface Piece {
  readonly node: Text | Element
  readonly text: string
}

function piecesOf(parent: Node, pieces: Piece[] = []): Piece[] {
  for (const node of parent.childNodes) {
    if (node instanceof Text) pieces.push({ node, text: node.data })
    else if (!(node instanceof Element) || isBullet(node)) continue
    else if (node.hasAttribute(SOURCE)) pieces.push({ node, text: node.getAttribute(SOURCE)! })
    else if (isFiller(node)) continue
    else if (node.localName === 'br') pieces.push({ node, text: '\n' })
    else piecesOf(node, pieces)
  }
  return pieces
}

/** The text of each paragraph as it stands in the page now. */
export const readParagraphs = (host: Element): string[] =>
  paragraphNodes(host).map((paragraph) =>
    piecesOf(paragraph)
      .map(({ text }) => text)
      .join(''),
  )

const placeIn = (node: Node) => Array.prototype.indexOf.call(node.parentNode!.childNodes, node)

/** The place in the text at which a place in the page lies; nothing outside of the host. */
export function textPointAt(host: Element, node: Node, offset: number): TextPoint | undefined {
  if (!host.contains(node)) return undefined
  const paragraphs = paragraphNodes(host)
  const boundary = document.createRange()
  boundary.setStart(node, offset)
  let paragraph = paragraphs.findIndex((one) => one.contains(node))
  if (paragraph < 0) {
    // Between two paragraphs.
    paragraph = Math.max(
      0,
      paragraphs.findLastIndex((one) => boundary.comparePoint(one, 0) < 0),
    )
    return { paragraph, offset: lengthOf(paragraphs[paragraph]!) }
  }
  let count = 0
  for (const piece of piecesOf(paragraphs[paragraph]!)) {
    if (piece.node === node) return { paragraph, offset: count + (node instanceof Text ? offset : 0) }
    if (boundary.comparePoint(piece.node.parentNode!, placeIn(piece.node)) >= 0) break
    count += piece.text.length
  }
  return { paragraph, offset: count }
}

const lengthOf = (paragraph: Element) => piecesOf(paragraph).reduce((sum, { text }) => sum + text.length, 0)

function pagePointAt(host: Element, { paragraph, offset }: TextPoint): readonly [node: Node, offset: number] {
  const paragraphs = paragraphNodes(host)
  const node = paragraphs[Math.min(paragraph, paragraphs.length - 1)]!
  let left = offset
  const pieces = piecesOf(node)
  for (const piece of pieces) {
    const { length } = piece.text
    if (piece.node instanceof Text ? left <= length : left === 0) {
      return piece.node instanceof Text ? [piece.node, left] : [piece.node.parentNode!, placeIn(piece.node)]
    }
    left -= length
  }
  const last = pieces.at(-1)?.node
  if (last) return last instanceof Text ? [last, last.length] : [last.parentNode!, placeIn(last) + 1]
  const end = Array.from(node.children).findIndex(isFiller)
  return [node, end < 0 ? node.childNodes.length : Array.prototype.indexOf.call(node.childNodes, node.children[end])]
}

/** A stretch of the text as the page has it. */
export function rangeInPage(host: Element, { from, to }: TextRange): Range {
  const range = host.ownerDocument.createRange()
  range.setStart(...pagePointAt(host, from))
  range.setEnd(...pagePointAt(host, to))
  return range
}

/** Puts other text in place of a stretch without touching anything else. False where that would take more than one text. */
export function replaceInPage(host: Element, { from, to }: TextRange, text: string): boolean {
  if (/[\n\v]/.test(text) || from.paragraph !== to.paragraph) return false
  const [[node, start], [last, end]] = [pagePointAt(host, from), pagePointAt(host, to)]
  if (!(node instanceof Text) || node !== last || node.parentElement?.closest(`[${SOURCE}]`)) return false
  node.replaceData(start, end - start, text)
  return true
}

/** Takes out a stretch that reaches over several paragraphs and joins what is left of them, with the caret between. */
export function takeOutInPage(host: Element, { from, to }: TextRange): void {
  const [first, ...gone] = paragraphNodes(host).slice(from.paragraph, to.paragraph + 1)
  rangeInPage(host, { from, to }).deleteContents()
  first!.append(...(gone.at(-1)?.childNodes ?? []))
  for (const paragraph of gone) paragraph.remove()
  selectInPage(host, { from, to: from })
}

/** Selects a stretch of the text in the page. */
export function selectInPage(host: Element, { from, to }: TextRange): void {
  const selection = host.ownerDocument.getSelection()
  const [start, end] = [pagePointAt(host, from), pagePointAt(host, to)]
  selection?.setBaseAndExtent(...start, ...end)
}

/** What is selected in the text; nothing when the selection lies elsewhere. */
export function selectedRange(host: Element): TextRange | undefined {
  const selection = host.ownerDocument.getSelection()
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection ?? {}
  const anchor = anchorNode && textPointAt(host, anchorNode, anchorOffset!)
  const focus = focusNode && textPointAt(host, focusNode, focusOffset!)
  if (!anchor || !focus) return undefined
  return isBefore(focus, anchor) ? { from: focus, to: anchor } : { from: anchor, to: focus }
}

/** Browsers may leave the caret before a line's bullet, from where Shift and End choose nothing: puts it before the words. */
export function passBullet(host: Element): void {
  const { anchorNode, anchorOffset = 0, isCollapsed: isCaret } = host.ownerDocument.getSelection() ?? {}
  const next = anchorNode?.childNodes[anchorOffset]
  if (!isCaret || !(next instanceof Element && isBullet(next))) return
  const range = selectedRange(host)
  if (range) selectInPage(host, range)
}

/** From a bullet browsers select nothing: whoever drags from there selects from the words behind it. */
export function selectFromBullet(host: HTMLElement, event: MouseEvent): void {
  const { target, button, detail, shiftKey } = event
  const paragraph = paragraphNodes(host).findIndex((one) => one.contains(target as Node))
  const bullet = paragraph < 0 ? undefined : Array.from(paragraphNodes(host)[paragraph]!.children).find(isBullet)
  if (!bullet?.contains(target as Node) || button || detail > 1 || shiftKey) return
  event.preventDefault()
  host.focus({ preventScroll: true })
  const start = { paragraph, offset: 0 }
  selectInPage(host, { from: start, to: start })
  const ended = new AbortController()
  const { signal } = ended
  const follow = ({ clientX, clientY }: MouseEvent) => {
    const [node, offset = 0] = textPlaceAt(clientX, clientY) ?? []
    if (node && host.contains(node)) host.ownerDocument.getSelection()?.extend(node, offset)
  }
  document.addEventListener('mousemove', follow, { signal })
  document.addEventListener('mouseup', () => ended.abort(), { signal })
}

/** Before an arrow key: from the first word back, browsers would stop at the bullet instead of leaving the line. */
export function leaveBullet(host: Element, key: string): void {
  const selection = host.ownerDocument.getSelection()
  const { anchorNode, anchorOffset = 0, focusNode, focusOffset = 0 } = selection ?? {}
  const point = focusNode && textPointAt(host, focusNode, focusOffset)
  const paragraph = point && point.offset === 0 ? paragraphNodes(host)[point.paragraph] : undefined
  const bullet = paragraph && Array.from(paragraph.children).find(isBullet)
  if (!bullet || key !== (getComputedStyle(paragraph).direction === 'rtl' ? 'ArrowRight' : 'ArrowLeft')) return
  const before = [paragraph, placeIn(bullet)] as const
  selection!.setBaseAndExtent(...(selection!.isCollapsed ? before : ([anchorNode!, anchorOffset] as const)), ...before)
}

/** Paragraphs as the one text that edits take: a vertical tab breaks a line, a line feed ends a paragraph. */
export const wholeText = (paragraphs: readonly string[]): string =>
  paragraphs.map((text) => text.replaceAll('\n', '\v')).join('\n')

/** The paragraphs with other text in place of a stretch, and where that text ends. */
export function replaceStretch(
  paragraphs: readonly string[],
  { from, to }: TextRange,
  inserted: string,
): { readonly paragraphs: string[]; readonly end: TextPoint } {
  const lines = inserted.replaceAll(/\r\n?/g, '\n').split('\n')
  const before = (paragraphs[from.paragraph] ?? '').slice(0, from.offset)
  const after = (paragraphs[to.paragraph] ?? '').slice(to.offset)
  const last = lines.length - 1
  const texts = lines.map((line, index) => {
    const text = line.replaceAll('\v', '\n')
    return `${index === 0 ? before : ''}${text}${index === last ? after : ''}`
  })
  return {
    paragraphs: paragraphs.toSpliced(from.paragraph, to.paragraph - from.paragraph + 1, ...texts),
    end: { paragraph: from.paragraph + last, offset: (last === 0 ? before.length : 0) + lines[last]!.length },
  }
}

/** Whole paragraphs, as a triple click chooses one, reach to where the next begins: without that. */
export function withoutNext(paragraphs: readonly string[], { from, to }: TextRange): TextRange {
  const last = to.paragraph - 1
  const isAll = to.paragraph === paragraphs.length - 1 && paragraphs[to.paragraph] === ''
  if (from.offset > 0 || to.offset > 0 || last < from.paragraph || isAll) return { from, to }
  return { from, to: { paragraph: last, offset: paragraphs[last]!.length } }
}

/** One range for each paragraph that is touched. */
export function rangesByParagraph(paragraphs: readonly string[], range: TextRange) {
  const { from, to } = withoutNext(paragraphs, range)
  return paragraphs.flatMap((text, paragraphIndex) => {
    if (paragraphIndex < from.paragraph || paragraphIndex > to.paragraph) return []
    const startOffset = paragraphIndex === from.paragraph ? from.offset : 0
    const endOffset = paragraphIndex === to.paragraph ? to.offset : text.length
    return [{ paragraphIndex, startOffset, endOffset }]
  })
}

/** The stretch in which two texts of the same paragraphs differ, as it stands in the new one. */
export function changedStretch(before: readonly string[], after: readonly string[]): TextRange | undefined {
  if (before.length !== after.length) return undefined
  const paragraph = after.findIndex((text, index) => text !== before[index])
  if (paragraph < 0) return undefined
  const [old, text] = [before[paragraph]!, after[paragraph]!]
  const most = Math.min(old.length, text.length)
  let start = 0
  while (start < most && old[start] === text[start]) start++
  let end = 0
  while (end < most - start && old.at(-1 - end) === text.at(-1 - end)) end++
  return { from: { paragraph, offset: start }, to: { paragraph, offset: text.length - end } }
}
