import { onBeforeUnmount, watch } from 'vue'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'

/** In the units of the page, from the corner of its text. */
interface Box {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

interface FloatingObject {
  readonly id: string
  readonly element: HTMLElement
  /** The block among the page's own that it belongs to. */
  readonly anchor: Element
}

const FLOATING = '[data-word-anchor-overlay]'
/** Objects so near to one another are one figure, and further ones with no words between them. */
const NEAR = 32
const FAR = 160
const GAP = 8

const overlap = (one: Box, other: Box) =>
  Math.min(one.right, other.right) - Math.max(one.left, other.left) > 2 &&
  Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top) > 2

const around = (boxes: readonly Box[]): Box => ({
  left: Math.min(...boxes.map(({ left }) => left)),
  top: Math.min(...boxes.map(({ top }) => top)),
  right: Math.max(...boxes.map(({ right }) => right)),
  bottom: Math.max(...boxes.map(({ bottom }) => bottom)),
})

/** Marks a page, so that its rules are for its own objects: those of other open documents may have the same names. */
const FIGURES = 'data-word-figures'
let pageCount = 0

export interface FigurePage {
  /** The page as it is drawn; nothing for printed pages. */
  element(): HTMLElement | null | undefined
  isDrawn(): boolean
  /** Another value after each change of its text. */
  content(): unknown
  zoom(): number
  /** The window leaves the text its lines, or longer ones. */
  isAsOnPaper(): boolean
  /** Of its text on paper. */
  paperWidth(): number
}

/**
 * In the view without pages, objects that float over the paper would leave a narrow window and lie on text that has been
 * wrapped anew. Those near to one another become a figure, which is made as small as the window needs and, where it would
 * hide words, stands below its paragraph. The rules have a style sheet of their own: the objects' styles belong to the model.
 * Answers by what name the page is marked.
 */
export function useFloatingFigures(page: FigurePage): string {
  const name = String(++pageCount)
  let sheet: CSSStyleSheet | undefined
  let written = ''
  let frame = 0
  const sizes = new ResizeObserver(schedule)

  function schedule() {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(arrange)
  }

  function write(rules: string) {
    if (!sheet) {
      if (!rules) return
      sheet = new CSSStyleSheet()
      document.adoptedStyleSheets.push(sheet)
    }
    if (written !== rules) sheet.replaceSync(rules)
    written = rules
  }

  const contentOf = () => page.element()?.querySelector<HTMLElement>(`.${classes.pageContent}`)
  /** As the document has them; each move or other size gives another text. */
  const placesOf = (objects: readonly FloatingObject[]) => objects.map(({ element }) => element.style.cssText).join()
  let places = ''

  function arrange() {
    const element = page.element()
    const content = contentOf()
    if (!element || !content?.clientWidth) return
    const objects = floatingObjects(content)
    places = placesOf(objects)
    if (objects.length === 0) return write('')
    write('')
    write(arrangeFigures(`[${FIGURES}="${name}"]`, content, objects, page, write))
  }

  watch(
    [page.element, page.isDrawn],
    ([element, isDrawn]) => {
      sizes.disconnect()
      if (element && isDrawn) sizes.observe(element)
      // On pages they stand where the document has them.
      else if (!element) write('')
    },
    { immediate: true, flush: 'post' },
  )
  watch(
    page.content,
    () => {
      const content = contentOf()
      if (content && placesOf(floatingObjects(content)) !== places) schedule()
    },
    { flush: 'post' },
  )
  onBeforeUnmount(() => {
    cancelAnimationFrame(frame)
    sizes.disconnect()
    if (sheet) document.adoptedStyleSheets = document.adoptedStyleSheets.filter((one) => one !== sheet)
  })
  return name
}

function floatingObjects(content: HTMLElement): FloatingObject[] {
  return [...content.querySelectorAll<HTMLElement>(FLOATING)].flatMap((element) => {
    const id = element.getAttribute(marks.nodeId)
    const anchor = element.closest(`.${classes.paragraph}[${marks.blockId}]`)
    // Those in cells and in text boxes stay where these have them.
    const isOwn = anchor && !anchor.closest(`${FLOATING}, td`)
    return id && isOwn ? [{ id, element, anchor }] : []
  })
}

/** The lines of the text, without that of floating objects. */
function* textBoxes(content: HTMLElement, boxOf: (rect: DOMRect) => Box): Generator<Box> {
  const texts = document.createTreeWalker(content, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT, (node) =>
    node instanceof Element
      ? node.matches(FLOATING)
        ? NodeFilter.FILTER_REJECT
        : NodeFilter.FILTER_SKIP
      : node.textContent!.trim()
        ? NodeFilter.FILTER_ACCEPT
        : NodeFilter.FILTER_REJECT,
  )
  const range = document.createRange()
  while (texts.nextNode()) {
    range.selectNodeContents(texts.currentNode)
    for (const rect of range.getClientRects()) if (rect.width > 0) yield boxOf(rect)
  }
}

function figuresOf(
  objects: readonly FloatingObject[],
  lines: readonly Box[],
  boxOf: (rect: DOMRect) => Box,
): FloatingObject[][] {
  const placed = objects
    .map((object) => ({ object, box: boxOf(object.element.getBoundingClientRect()) }))
    .toSorted((one, other) => one.box.top - other.box.top)
  const figures: FloatingObject[][] = []
  let end = -Infinity
  for (const { object, box } of placed) {
    const isApart = box.top > end + FAR || lines.some((line) => line.top >= end && line.bottom <= box.top)
    if (box.top > end + NEAR && isApart) figures.push([])
    figures.at(-1)!.push(object)
    end = Math.max(end, box.bottom)
  }
  return figures
}

/**
 * What lies behind all lines of its paragraph on paper, such as a band of colour behind a white title, lies behind them
 * here as well, however many they are. Nothing for other objects.
 */
function groundBehindLines(
  { element, anchor }: FloatingObject,
  box: Box,
  paperWidth: number,
  boxOf: (rect: DOMRect) => Box,
): Pick<Box, 'top' | 'bottom'> | undefined {
  if (!(Number(getComputedStyle(element).zIndex) < 0) || element.textContent.trim()) return undefined
  const texts = [...textBoxes(anchor as HTMLElement, boxOf)]
  if (texts.length === 0) return undefined
  const text = around(texts)
  const height = Math.max(...texts.map(({ top, bottom }) => bottom - top))
  const length = texts.reduce((sum, { left, right }) => sum + right - left, 0)
  const lines = Math.max(1, Math.round((text.bottom - text.top) / height))
  const paperEnd = text.top + ((text.bottom - text.top) * Math.min(lines, Math.ceil(length / paperWidth))) / lines
  const isBehind = box.top <= text.top + height / 4 && box.bottom >= paperEnd - height / 4
  return isBehind ? { top: box.top, bottom: text.bottom + box.bottom - paperEnd } : undefined
}

function arrangeFigures(
  scope: string,
  content: HTMLElement,
  objects: readonly FloatingObject[],
  page: FigurePage,
  write: (rules: string) => void,
): string {
  const zoom = page.zoom()
  const boxOf = ({ left, top, right, bottom }: DOMRect): Box => {
    const origin = content.getBoundingClientRect()
    const [x, y] = [origin.left, origin.top]
    return { left: (left - x) / zoom, top: (top - y) / zoom, right: (right - x) / zoom, bottom: (bottom - y) / zoom }
  }
  const width = content.getBoundingClientRect().width / zoom
  // Each by itself gives way to a narrow window; here they do it together.
  const selectorOf = ({ id }: FloatingObject) => `${scope} ${FLOATING}[${marks.nodeId}="${CSS.escape(id)}"]`
  let rules = `${objects.map(selectorOf).join()}{zoom:1}`
  write(rules)
  for (const figure of figuresOf(objects, [...textBoxes(content, boxOf)], boxOf)) {
    const boxes = figure.map((object) => boxOf(object.element.getBoundingClientRect()))
    const whole = around(boxes)
    const scale = Math.min(1, width / Math.max(1, whole.right - whole.left))
    const left = Math.min(Math.max(0, whole.left), width - (whole.right - whole.left) * scale)
    const placeAt = (top: number) =>
      boxes.map((box) => ({
        left: left + (box.left - whole.left) * scale,
        top: top + (box.top - whole.top) * scale,
        right: left + (box.right - whole.left) * scale,
        bottom: top + (box.bottom - whole.top) * scale,
      }))
    let top = whole.top
    const ground =
      figure.length === 1 && !page.isAsOnPaper()
        ? groundBehindLines(figure[0]!, whole, page.paperWidth(), boxOf)
        : undefined
    if (ground) {
      const x = left - whole.left - ((whole.right - whole.left) * (1 - scale)) / 2
      const y = (ground.bottom - whole.bottom) / 2
      const down = (ground.bottom - ground.top) / (whole.bottom - whole.top)
      rules += `${selectorOf(figure[0]!)}{translate:${x.toFixed(1)}px ${y.toFixed(1)}px;scale:${scale.toFixed(4)} ${down.toFixed(4)}}`
      write(rules)
      continue
    }
    if (!page.isAsOnPaper()) {
      const lines = [...textBoxes(content, boxOf)]
      if (placeAt(top).some((box) => lines.some((line) => overlap(box, line)))) {
        const anchor = figure.map((object) => object.anchor).reduce((last, one) => (isAfter(one, last) ? one : last))
        const end = boxOf(anchor.getBoundingClientRect())
        const below = lines.filter((line) => line.top >= end.bottom - 2)
        top = end.bottom + GAP
        const bottom = top + (whole.bottom - whole.top) * scale + GAP
        const next = Math.min(...below.map((line) => line.top))
        const room = Math.ceil(bottom - next)
        // What stands further down goes along.
        if (room > 0 && next < Infinity) {
          rules += `${scope} [${marks.blockId}="${CSS.escape(anchor.getAttribute(marks.blockId)!)}"]::after{content:"";display:block;height:${room}px}`
        }
      }
    }
    if (scale < 1 || left !== whole.left || top !== whole.top) {
      const places = placeAt(top)
      for (const [index, object] of figure.entries()) {
        const [from, to] = [boxes[index]!, places[index]!]
        const x = (to.left + to.right - from.left - from.right) / 2
        const y = (to.top + to.bottom - from.top - from.bottom) / 2
        rules += `${selectorOf(object)}{translate:${x.toFixed(1)}px ${y.toFixed(1)}px;scale:${scale.toFixed(4)}}`
      }
    }
    write(rules)
  }
  const shown = objects.flatMap(({ element }) => [...element.getClientRects()].map(boxOf))
  const { top, bottom } = around(shown)
  // On paper, a masthead stands in the margin above the text, which isn't here.
  const head = Math.max(0, Math.ceil(-top))
  if (head > 0) rules += `${scope}{padding-top:${head}px}`
  if (bottom > content.getBoundingClientRect().height / zoom)
    rules += `${scope}{min-height:${head + Math.ceil(bottom)}px!important}`
  return rules
}

const isAfter = (one: Element, other: Element) =>
  (other.compareDocumentPosition(one) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0
