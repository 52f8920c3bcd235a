/*
 * Turns ranges, cells and blocks of the drawn document into screen rectangles grouped by page, and
 * puts decorative boxes over them. Work goes in two halves: measuring happens first and yields
 * functions, and calling those appends the elements, so that no measurement follows a change
 * within a paint. Four painters, for locators, presence, style guides and the equation caret, each
 * replace their own boxes in an animation frame. Watchers schedule them when their props or the
 * drawn pages change, and the end of the scope removes what they have put in.
 */
import { onScopeDispose, watch } from 'vue'
import { personColor } from '@/ui/base'
import { findParagraph, paragraphStyleId, type TextRange } from '@/word/model'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import type { CanvasPorts, LocatorTarget, PresenceEntry } from '../canvas-props'
import { caretRectInHost, paragraphSelector } from '../mapping/caret-geometry'
import { equationCaretRect } from './equation-caret'
import { fragmentOf, positionToDomRange } from '../mapping/dom-positions'
import { objectSelector } from '../pointer/pointer-router'

type PageRects = Map<HTMLElement, DOMRect[]>
const PAGE = `.${classes.page}`

/**
 * Files a rectangle under the page that its element stands in. Elements outside a page and
 * rectangles without area are dropped, so callers needn't filter empty or collapsed ones.
 */
function addRect(rects: PageRects, element: Element, rect: DOMRect): void {
  const page = element.closest<HTMLElement>(PAGE)
  if (!page || rect.width <= 0 || rect.height <= 0) return
  rects.set(page, [...(rects.get(page) ?? []), rect])
}

/** The object that a range consists of, which may float far from its place in the text. */
function objectIn(host: HTMLElement, { anchor, focus }: TextRange): Element | undefined {
  // An object takes one offset, so only a range of length 1 within one block qualifies. Direction
  // doesn't matter: anchor 5 and focus 4 look for an object that starts at 4.
  if (anchor.blockId !== focus.blockId || Math.abs(anchor.offset - focus.offset) !== 1) return undefined
  const start = Math.min(anchor.offset, focus.offset)
  const paragraph = fragmentOf(host, { ...anchor, offset: start })
  const found = paragraph?.querySelectorAll(`:is(${objectSelector})[${marks.inlineOffsetStart}="${start}"]`) ?? []
  // The query also reaches into paragraphs nested in this one, whose offsets count separately. The
  // same start there would be another object.
  return [...found].find((one) => one.closest(paragraphSelector) === paragraph)
}

/** An object is one box: texts within it may be longer than it is high. */
function rectsIn(part: Range, paragraph: Element): DOMRect[] {
  // Consumes the range it is given: at each object it measures the text before, adds the object's
  // own box and moves the start of `part` behind it. Objects nested in one already passed no
  // longer intersect and add nothing.
  const rects: DOMRect[] = []
  for (const object of paragraph.querySelectorAll(objectSelector)) {
    if (!part.intersectsNode(object)) continue
    const before = part.cloneRange()
    before.setEndBefore(object)
    rects.push(...before.getClientRects(), object.getBoundingClientRect())
    part.setStartAfter(object)
  }
  return [...rects, ...part.getClientRects()]
}

/** Where a range is drawn, page by page. Viewport pixels. */
export function rangeRectsByPage(host: HTMLElement, range: TextRange): PageRects {
  const rects: PageRects = new Map()
  const object = objectIn(host, range)
  if (object) {
    addRect(rects, object, object.getBoundingClientRect())
    return rects
  }
  const whole = positionToDomRange(host, range)
  if (!whole) return rects
  for (const paragraph of host.querySelectorAll(paragraphSelector)) {
    // A paragraph inside an object is passed over, because rectsIn covers that object with one box
    // from the paragraph around it.
    if (!whole.intersectsNode(paragraph) || paragraph.closest(objectSelector)) continue
    const part = document.createRange()
    part.selectNodeContents(paragraph)
    // Paragraphs between the ends keep their whole contents; those that hold an end of the range
    // are cut there.
    if (paragraph.contains(whole.startContainer)) part.setStart(whole.startContainer, whole.startOffset)
    if (paragraph.contains(whole.endContainer)) part.setEnd(whole.endContainer, whole.endOffset)
    // Words of a look of their own come twice: their element and their letters.
    const known = new Set<string>()
    for (const rect of rectsIn(part, paragraph)) {
      // Rounding lets nearly equal boxes match: lefts of 9.9 and 10.2 both become 10. Height is no
      // part of the key, since an element and its letters may differ in it over the same stretch.
      // The first of them is kept.
      const place = [rect.left, rect.top, rect.width].map(Math.round).join()
      if (!known.has(place)) addRect(rects, paragraph, rect)
      known.add(place)
    }
  }
  return rects
}

/**
 * The kind of target is told by the key it has. A block drawn in several pieces gives a rectangle
 * for each, filed under the page of that piece.
 */
export function locatorTargetRects(host: HTMLElement, target: LocatorTarget): PageRects {
  if ('range' in target) return rangeRectsByPage(host, target.range)
  const selectors =
    'cellId' in target
      ? [`[${marks.cellId}="${CSS.escape(target.cellId)}"]`]
      : target.blockIds.map((id) => `[${marks.blockId}="${CSS.escape(id)}"]`)
  const rects: PageRects = new Map()
  // Joined, no selectors make an empty string, on which querySelectorAll throws. People who hold
  // no blocks come here with an empty list.
  if (selectors.length === 0) return rects
  for (const element of host.querySelectorAll(selectors.join()))
    addRect(rects, element, element.getBoundingClientRect())
  return rects
}

/**
 * Filled by overlayBoxes and read through isPageBox. Being weak, it doesn't keep removed boxes in
 * memory.
 */
const drawnBoxes = new WeakSet<Node>()
/** Whether an element of a page lies over it and is no part of its text. */
export const isPageBox = (node: Node) => drawnBoxes.has(node)

/**
 * Boxes over rectangles of the screen, inside a page that may be scaled. All is measured at once; the answer puts them
 * in.
 */
export function overlayBoxes(page: HTMLElement, rects: readonly DOMRect[], className: string, padding = 0) {
  const { left, top, width, height } = page.getBoundingClientRect()
  // Screen pixels for one layout pixel. A page 800 wide that is drawn 400 wide has scale 0.5, so a
  // rectangle 100 pixels from its left edge goes to 200. A page without size would give 0 or NaN,
  // and 1 is used instead.
  const [scaleX, scaleY] = [width / page.offsetWidth || 1, height / page.offsetHeight || 1]
  const boxes = rects.map((rect) => {
    const from = [(rect.left - left) / scaleX - padding, (rect.top - top) / scaleY - padding] as const
    const to = [(rect.right - left) / scaleX + padding, (rect.bottom - top) / scaleY + padding] as const
    // Boxes are cut at the page's edges: a left of 3 with padding 5 gives -2 and becomes 0. One
    // wholly outside ends with width or height 0, not a negative one.
    const [x, y] = [Math.max(0, from[0]), Math.max(0, from[1])]
    const [right, bottom] = [Math.min(page.offsetWidth, to[0]), Math.min(page.offsetHeight, to[1])]
    return { x, y, width: Math.max(0, right - x), height: Math.max(0, bottom - y) }
  })
  return (): HTMLElement[] =>
    boxes.map((box) => {
      const element = document.createElement('div')
      drawnBoxes.add(element)
      element.className = className
      element.ariaHidden = 'true'
      // Keeps the caret out of the box, and makes textsAndBreaks skip it where it walks over a
      // page, so that a guide's number isn't counted as text.
      element.contentEditable = 'false'
      element.style.cssText = `left:${box.x}px;top:${box.y}px;width:${box.width}px;height:${box.height}px`
      return page.appendChild(element)
    })
}

/** Paints anew with the next frame, once however often it is asked. */
function createBoxPainter(measure: () => readonly (() => HTMLElement[])[]) {
  let frame = 0
  let shown: HTMLElement[] = []
  const clear = () => {
    for (const element of shown) element.remove()
    shown = []
  }
  return {
    schedule() {
      // A waiting frame is replaced, so several calls before the next frame lead to one paint.
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => {
        // Measured while the old boxes still stand, then all changes follow together. Clearing or
        // appending in between would force the browser to lay out again for the next measurement.
        const put = measure()
        clear()
        shown = put.flatMap((boxes) => boxes())
      })
    },
    dispose() {
      cancelAnimationFrame(frame)
      clear()
    },
  }
}

const LOCATOR = 'qrn-kit-docx-word-locator-highlight'
const PRESENCE = 'qrn-kit-docx-word-presence-selection'

/** Pixels between a held block and the bar beside it, and the bar's own width. */
const [HOLD_GAP, HOLD_WIDTH] = [8, 3]

/** Since when each person is at a place. Boxes are painted anew all the time, but names go after a while. */
type Arrivals = Map<string, { readonly place: string; readonly time: number }>

/**
 * Milliseconds since the person came to the present place: 0 at first, 400 if painted again 400 ms
 * later. Any move of the focus starts the clock anew, and so does losing the range, as its absence
 * makes a place of its own.
 */
function timeAtPlace(arrivals: Arrivals, { peer: { participantId }, range }: PresenceEntry): number {
  const place = `${range?.focus.blockId}:${range?.focus.offset}`
  const now = performance.now()
  const known = arrivals.get(participantId)
  if (known?.place === place) return now - known.time
  arrivals.set(participantId, { place, time: now })
  return 0
}

function presenceBoxes(host: HTMLElement, entry: PresenceEntry, arrivals: Arrivals): (() => HTMLElement[])[] {
  const { peer, range, collapsed, heldBlockIds = [] } = entry
  // Each paint makes new elements, which know nothing of the time before. The age is handed to
  // them as a style property, so that a repaint needn't show the name from the start.
  const age = `${Math.round(timeAtPlace(arrivals, entry))}ms`
  const color = peer.color ?? personColor(peer.participantId)
  // Wraps the appending half alone: colour, name and age can be set once the elements exist, and
  // nothing is measured here.
  const painted = (boxes: () => HTMLElement[], name?: string) => () => {
    const elements = boxes()
    for (const element of elements) {
      element.style.setProperty('--qrn-kit-docx-presence-color', color)
      if (!name) continue
      element.dataset.name = name
      element.style.setProperty('--qrn-kit-docx-presence-age', age)
    }
    return elements
  }
  const held = [...locatorTargetRects(host, { blockIds: heldBlockIds })].map(([page, rects]) => {
    // Counted in screen pixels: a block whose left is 100 gets a bar from 92 to 95.
    const bars = rects.map(({ left, top, height }) => new DOMRect(left - HOLD_GAP, top, HOLD_WIDTH, height))
    return painted(overlayBoxes(page, bars, `${PRESENCE} is-caret is-hold`))
  })
  if (!range) return held
  const selected = collapsed
    ? held
    : [
        ...held,
        ...[...rangeRectsByPage(host, range)].map(([page, rects]) => painted(overlayBoxes(page, rects, PRESENCE))),
      ]
  const caret = caretRectInHost(host, range.focus)
  // Not what is seen there: the page of a dialog may lie over it.
  const page = fragmentOf(host, range.focus)?.closest<HTMLElement>(PAGE)
  // Without a drawn caret the bars and the selection still show. The name goes with the caret, so
  // it appears once even if the selection spans pages.
  if (!caret || !page) return selected
  const line = new DOMRect(caret.left, caret.top, 2, caret.height)
  return [...selected, painted(overlayBoxes(page, [line], `${PRESENCE} is-caret`), peer.name)]
}

/** Pixels between a paragraph and the guide beside it, and the guide's own width. */
const [GUIDE_GAP, GUIDE_WIDTH] = [10, 18]

/** The number and colour of each paragraph's style, beside the paragraph. */
function styleGuides(host: HTMLElement, props: CanvasPorts['props']): (() => HTMLElement[])[] {
  const { document: source, styleGuideNumbers: numbers, styleGuideColors: colors } = props
  if (!source || !numbers?.size) return []
  return [...host.querySelectorAll<HTMLElement>(paragraphSelector)].flatMap((element) => {
    const paragraph = findParagraph(source, element.getAttribute(marks.blockId) ?? '')
    const page = element.closest<HTMLElement>(PAGE)
    const styleId = paragraph && paragraphStyleId(paragraph, source.styles)
    const number = styleId === undefined ? undefined : numbers.get(styleId)
    const { left, top, height } = element.getBoundingClientRect()
    if (!page || number === undefined || height <= 0) return []
    // For a paragraph at 100 the guide reaches from 72 to 90, which leaves the gap of 10.
    const place = new DOMRect(left - GUIDE_GAP - GUIDE_WIDTH, top, GUIDE_WIDTH, height)
    const put = overlayBoxes(page, [place], 'qrn-kit-docx-word-style-guide')
    return () => {
      const elements = put()
      for (const guide of elements) {
        guide.textContent = String(number)
        guide.style.background = colors?.get(styleId!) ?? ''
      }
      return elements
    }
  })
}

/** Shows what others have selected, places that the host points at, and the styles of paragraphs. */
export function usePageBoxes({ props, host }: Pick<CanvasPorts, 'props' | 'host'>, drawn: () => unknown): void {
  // Asks for the host at each paint, as it may come or go. Without one the answer is empty, and
  // the painter just clears its old boxes.
  const withPages = (boxes: (pages: HTMLElement) => (() => HTMLElement[])[]) => () => {
    const pages = host()
    return pages ? boxes(pages) : []
  }
  const locators = createBoxPainter(
    withPages((pages) =>
      (props.locatorHighlights ?? []).flatMap((target) => {
        const name = target.variant ? `${LOCATOR} ${LOCATOR}--${target.variant}` : LOCATOR
        return [...locatorTargetRects(pages, target)].map(([page, rects]) => {
          const put = overlayBoxes(page, rects, name)
          return () => {
            const elements = put()
            for (const element of elements) element.dataset.locatorTarget = 'range' in target ? 'text' : 'element'
            return elements
          }
        })
      }),
    ),
  )
  // Lives as long as the scope, outside the painter, because the times must outlast the boxes of a
  // single paint.
  const arrivals: Arrivals = new Map()
  const presence = createBoxPainter(
    withPages((pages) => (props.presence ?? []).flatMap((entry) => presenceBoxes(pages, entry, arrivals))),
  )
  const guides = createBoxPainter(withPages((pages) => styleGuides(pages, props)))
  const equation = createBoxPainter(
    withPages((pages) => {
      const { document: source, equationCaret } = props
      const caret = source && equationCaret ? equationCaretRect(pages, source, equationCaret) : undefined
      const page = caret?.element.closest<HTMLElement>(PAGE)
      return caret && page ? [overlayBoxes(page, [caret.rect], 'qrn-kit-docx-word-equation-caret')] : []
    }),
  )
  // `drawn` is read only while there is a caret, so redrawn pages cause no work without one. When
  // the caret goes, the first source changes and the paint that follows removes its box.
  watch([() => props.equationCaret, () => props.equationCaret && drawn()], equation.schedule, { flush: 'post' })
  // The old list counts too: when the last entry goes, one more paint has to clear its boxes. With
  // both lists empty nothing is scheduled. On the immediate first run there are no old values, so
  // `before` is undefined. Flushing after the update lets Vue change the elements before they are
  // measured.
  const follow = (list: () => readonly unknown[] | undefined, painter: typeof locators) =>
    watch([list, drawn], ([next], [before]) => (next?.length || before?.length) && painter.schedule(), {
      flush: 'post',
      immediate: true,
    })
  follow(() => props.locatorHighlights, locators)
  follow(() => props.presence, presence)
  // Spread into an array because `follow` goes by length, which a Map doesn't have.
  follow(() => [...(props.styleGuideNumbers ?? [])], guides)
  // Disposing also cancels a waiting frame, which would otherwise put boxes in after the scope has
  // ended.
  onScopeDispose(() => {
    locators.dispose()
    presence.dispose()
    guides.dispose()
    equation.dispose()
  })
}
