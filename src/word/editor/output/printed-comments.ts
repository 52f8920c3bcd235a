import type { GroupItem, PlanPage, RectangleItem } from '@/graphics/page-pdf'
import type { CommentReply, WordComment } from '@/word/model'
import { type RevisionMarkupOptions, wordAttributes, wordClasses } from '@/word/render'
import './printed-comments.css'

/** What printed comments say beside their text. */
export interface CommentWords {
  readonly title: string
  readonly resolved: string
  nameOf(comment: CommentReply): string
  dateOf(comment: CommentReply): string
  /** The text that a thread is about. */
  excerptOf(thread: WordComment): string
}

/** How a page makes room for the comments beside it. Lengths are pixels of the sheet. */
interface Room {
  readonly scale: number
  readonly x: number
  readonly top: number
  readonly column: { readonly x: number; readonly width: number; readonly height: number }
  /** Where lines of text end on the side of the balloons. */
  readonly textEdge: number
  /** Balloons and their lines, over the whole sheet. */
  readonly layer: HTMLElement
}

/** The comments of a document whose pages leave the editor. */
export interface PrintedComments {
  /** Comments that found no room beside their text stand on these. */
  readonly pages: readonly HTMLElement[]
  /** Makes room on the pages themselves, for paper. */
  showBesidePages(): void
  /** The layer with the balloons of a page; nothing where pages stay as they are. */
  layerOf(page: HTMLElement): HTMLElement | undefined
  /** A place of a page, in points, after room was made. */
  moved<Place extends { readonly x: number; readonly top: number }>(page: HTMLElement | undefined, place: Place): Place
  /** A captured page with its captured layer beside it. */
  joined(page: HTMLElement, captured: PlanPage, layer: PlanPage): PlanPage
}

type BalloonOptions = Pick<RevisionMarkupOptions, 'balloonMargin' | 'balloonWidthIn' | 'showConnectingLines'>

const GAP_BESIDE_TEXT = 24
const GAP = 3
const GREY = '#f2f2f2'
const points = (pixels: number) => pixels * 0.75

function element(className: string, ...content: readonly (Node | string)[]): HTMLElement {
  const made = document.createElement('div')
  made.className = `qrn-kit-docx-comment-print-${className}`
  made.append(...content)
  return made
}

function strong(text: string): HTMLElement {
  const made = document.createElement('strong')
  made.textContent = text
  return made
}

function balloonOf(thread: WordComment, words: CommentWords): HTMLElement {
  const lines = [thread, ...(thread.replies ?? [])].map((comment) => {
    const resolved = comment.resolved ? ` (${words.resolved})` : ''
    const line = document.createElement('p')
    const text = document.createElement('bdi')
    text.textContent = comment.text
    line.append(strong(`${words.nameOf(comment)}${resolved}: `), text)
    return line
  })
  return element('balloon', ...lines)
}

interface Anchored {
  readonly thread: WordComment
  /** Where its text begins or ends, whichever is towards the balloons, and the bottom of that line. */
  readonly x: number
  readonly bottom: number
  /** The top of its first line. */
  readonly y: number
}

/** The threads whose text is on a page, from top to bottom; those about the same words in their own order. */
function anchorsOn(
  page: HTMLElement,
  threads: ReadonlyMap<string, WordComment>,
  placeOf: (lines: readonly DOMRect[]) => Omit<Anchored, 'thread'>,
): Anchored[] {
  const found = new Map<string, Anchored>()
  for (const anchor of page.querySelectorAll(`[${wordAttributes.commentId}]`)) {
    const thread = threads.get(anchor.getAttribute(wordAttributes.commentId) ?? '')
    const boxes = [...anchor.getClientRects()].filter(({ height }) => height > 0)
    // A line may end before its first word.
    const written = boxes.filter(({ width }) => width > 0)
    const lines = written.length > 0 ? written : boxes
    if (thread && lines.length > 0 && !found.has(thread.id)) found.set(thread.id, { thread, ...placeOf(lines) })
  }
  const ranks = new Map([...threads.keys()].map((id, rank) => [id, rank]))
  const inOrder = (a: Anchored, b: Anchored) => (a.x === b.x ? ranks.get(a.thread.id)! - ranks.get(b.thread.id)! : 0)
  return [...found.values()].toSorted((a, b) => a.y - b.y || inOrder(a, b))
}

/** Lays out the comments of drawn pages. Everything that it adds goes with the pages. */
export function printComments(
  pages: readonly HTMLElement[],
  comments: readonly WordComment[],
  options: BalloonOptions,
  words: CommentWords,
): PrintedComments {
  const waiting = new Map(comments.map((thread) => [thread.id, thread]))
  const rooms = new Map<HTMLElement, Room>()
  let isAnyPlaced = false
  for (const page of comments.length > 0 ? pages : []) {
    const room = makeRoom(page, options)
    rooms.set(page, room)
    const sheet = page.getBoundingClientRect()
    const isLeft = options.balloonMargin === 'left'
    const anchors = anchorsOn(page, waiting, (lines) => {
      const [first, last] = [lines[0]!, lines.at(-1)!]
      return {
        x: room.x + ((isLeft ? first.left : last.right) - sheet.left) * room.scale,
        y: room.top + (first.top - sheet.top) * room.scale,
        bottom: room.top + ((isLeft ? first : last).bottom - sheet.top) * room.scale,
      }
    })
    const padding = Math.min(12, room.column.width / 8)
    const bottom = page.offsetHeight - padding
    const placed: (Anchored & { readonly balloon: HTMLElement; readonly height: number; top: number })[] = []
    for (const anchor of anchors) {
      const balloon = balloonOf(anchor.thread, words)
      balloon.style.cssText = `left:${room.column.x + padding}px;width:${room.column.width - 2 * padding}px;font-size:${10 * room.scale}pt`
      room.layer.append(balloon)
      const height = balloon.offsetHeight
      const taken = placed.reduce((sum, one) => sum + one.height + GAP, padding)
      // On paper there is no scrolling: what doesn't fit is listed at the end.
      if (taken + height > bottom) balloon.remove()
      else placed.push({ ...anchor, balloon, height, top: anchor.y })
    }
    let free = padding
    for (const one of placed) {
      one.top = Math.max(one.top, free)
      free = one.top + one.height + GAP
    }
    let end = bottom
    for (const one of placed.toReversed()) {
      one.top = Math.min(one.top, end - one.height)
      end = one.top - GAP
      one.balloon.style.top = `${one.top}px`
      waiting.delete(one.thread.id)
      isAnyPlaced = true
    }
    if (options.showConnectingLines && placed.length > 0) {
      const edge = isLeft ? room.column.x + room.column.width - padding : room.column.x + padding
      room.layer.prepend(linesOf(page, placed, room.textEdge, edge))
    }
  }
  if (!isAnyPlaced) {
    for (const { layer } of rooms.values()) layer.remove()
    rooms.clear()
  }
  const moved: PrintedComments['moved'] = (page, place) => {
    const room = page && rooms.get(page)
    if (!room) return place
    return { ...place, x: points(room.x) + place.x * room.scale, top: points(room.top) + place.top * room.scale }
  }
  return {
    pages: listAtEnd(pages.at(-1), [...waiting.values()], words),
    showBesidePages() {
      for (const [page, { scale, x, top, column, layer }] of rooms) {
        const sheet = page.parentElement!
        const grey = element('column')
        grey.style.cssText = `left:${column.x}px;top:${top}px;width:${column.width}px;height:${column.height}px`
        sheet.prepend(grey)
        sheet.style.background = getComputedStyle(page).backgroundColor
        page.style.background = 'none'
        page.style.transformOrigin = '0 0'
        page.style.transform = `translate(${x}px, ${top}px) scale(${scale})`
        sheet.append(layer)
      }
    },
    layerOf: (page) => rooms.get(page)?.layer,
    moved,
    joined(page, captured, layer) {
      const { scale, x, top, column } = rooms.get(page)!
      const grey: RectangleItem = {
        kind: 'rectangle',
        x: points(column.x),
        top: points(top),
        width: points(column.width),
        height: points(column.height),
        fill: GREY,
        opacity: 1,
      }
      const own: GroupItem = {
        kind: 'group',
        transform: [scale, 0, 0, scale, points(x), points(top)],
        clip: { x: 0, top: 0, width: captured.width, height: captured.height },
        items: captured.items,
      }
      const links = captured.links?.map((link) => ({
        ...moved(page, link),
        width: link.width * scale,
        height: link.height * scale,
      }))
      return { ...captured, items: [grey, own, ...layer.items], ...(links && { links }) }
    },
  }
}

/** The margin on the side of the balloons gives way to them, and the page becomes smaller for the rest. */
function makeRoom(page: HTMLElement, { balloonMargin, balloonWidthIn }: BalloonOptions): Room {
  const { offsetWidth: width, offsetHeight: height } = page
  const isLeft = balloonMargin === 'left'
  const content = page.querySelector(`.${wordClasses.pageContent}`)
  const margins = content && getComputedStyle(content)
  const margin = parseFloat((isLeft ? margins?.paddingLeft : margins?.paddingRight) ?? '') || 0
  const balloons = balloonWidthIn * 96
  const scale = Math.min(1, width / (width - margin + GAP_BESIDE_TEXT + balloons))
  const column = balloons * scale
  const x = isLeft ? width * (1 - scale) : 0
  const layer = element('layer')
  layer.style.cssText = `width:${width}px;height:${height}px`
  page.parentElement!.append(layer)
  return {
    scale,
    x,
    top: (height * (1 - scale)) / 2,
    column: { x: isLeft ? 0 : width - column, width: column, height: height * scale },
    textEdge: x + (isLeft ? margin : width - margin) * scale,
    layer,
  }
}

/** Lines from commented text to its balloon. They go below the words behind it, which would look struck out. */
function linesOf(
  page: HTMLElement,
  placed: readonly (Anchored & { readonly top: number })[],
  textEdge: number,
  edge: number,
): SVGSVGElement {
  const made = <Name extends 'svg' | 'line'>(name: Name, attributes: Readonly<Record<string, string | number>>) => {
    const node = document.createElementNS('http://www.w3.org/2000/svg', name)
    for (const [key, value] of Object.entries(attributes)) node.setAttribute(key, String(value))
    return node
  }
  const svg = made('svg', { width: page.offsetWidth, height: page.offsetHeight }) as SVGSVGElement
  const line = { stroke: '#787878', 'stroke-width': 0.5, 'stroke-dasharray': '2 2' }
  for (const { x, bottom: y, top } of placed) {
    svg.append(made('line', { x1: x, y1: y, x2: textEdge, y2: y, ...line }))
    svg.append(made('line', { x1: textEdge, y1: y, x2: edge, y2: top + 4, ...line }))
  }
  return svg
}

/** Pages behind the last one, of its size, with the threads that found no room. */
function listAtEnd(
  last: HTMLElement | undefined,
  threads: readonly WordComment[],
  words: CommentWords,
): readonly HTMLElement[] {
  if (!last || threads.length === 0) return []
  const pages: HTMLElement[] = []
  function addPage(): HTMLElement {
    const { offsetWidth: width, offsetHeight: height } = last!
    const body = element('page__body')
    const page = element('page', body)
    page.classList.add(wordClasses.page)
    page.style.cssText = `width:${width}px;height:${height}px;background:#fff`
    const sheet = document.createElement('section')
    sheet.className = 'qrn-kit-docx-word-page-slot'
    sheet.style.cssText = `width:${width}px;height:${height}px`
    sheet.append(page)
    ;(pages.at(-1) ?? last!).parentElement!.after(sheet)
    pages.push(page)
    return body
  }
  const paragraphs = (text: string) =>
    text.split('\n').map((line) => {
      const paragraph = document.createElement('p')
      paragraph.textContent = line
      return paragraph
    })
  const headOf = (comment: CommentReply) => {
    const resolved = comment.resolved ? ` (${words.resolved})` : ''
    return element('page__heading', strong(words.nameOf(comment)), ` ${words.dateOf(comment)}${resolved}`)
  }
  let body = addPage()
  body.append(element('page__title', words.title))
  for (const thread of threads) {
    const excerpt = words.excerptOf(thread)
    const quotation = document.createElement('blockquote')
    quotation.textContent = excerpt
    const replies = (thread.replies ?? []).map((reply) =>
      element('page__reply', headOf(reply), ...paragraphs(reply.text)),
    )
    const entry = element(
      'page__entry',
      headOf(thread),
      ...(excerpt ? [quotation] : []),
      ...paragraphs(thread.text),
      ...replies,
    )
    body.append(entry)
    if (isFull(body) && body.childElementCount > 1) {
      body = addPage()
      body.append(entry)
    }
    body = splitEntry(entry, body, addPage)
  }
  return pages
}

const isFull = (body: HTMLElement) => body.scrollHeight > body.clientHeight + 1

/** Moves what runs over the end of a page to the next ones. Gives the page that the entry ends on. */
export function splitEntry(entry: HTMLElement, body: HTMLElement, addPage: () => HTMLElement): HTMLElement {
  while (isFull(body)) {
    const { bottom } = body.getBoundingClientRect()
    const end = bottom - parseFloat(getComputedStyle(body).paddingBottom) - 2
    const range = document.createRange()
    const walker = document.createTreeWalker(entry, NodeFilter.SHOW_TEXT)
    const bottomOf = (node: Text, offset: number) => {
      range.setStart(node, 0)
      range.setEnd(node, offset)
      return range.getBoundingClientRect().bottom
    }
    let node = walker.nextNode() as Text | null
    while (node && bottomOf(node, node.length) <= end) node = walker.nextNode() as Text | null
    if (!node) return body
    let [low, high] = [0, node.length]
    while (low < high) {
      const middle = Math.ceil((low + high) / 2)
      if (bottomOf(node, middle) <= end) low = middle
      else high = middle - 1
    }
    if (/[\uDC00-\uDFFF]/.test(node.data[low] ?? '')) low--
    range.setStart(entry, 0)
    range.setEnd(node, Math.max(0, low))
    // Not even its first line has room.
    if (range.toString().trim() === '') return body
    range.setStart(node, Math.max(0, low))
    range.setEnd(entry, entry.childNodes.length)
    const rest = entry.cloneNode(false) as HTMLElement
    rest.append(range.extractContents())
    body = addPage()
    body.append(rest)
    entry = rest
  }
  return body
}
