import type {
  GroupItem,
  ImageItem,
  LinkArea,
  Matrix,
  NamedPlace,
  PageItem,
  PagePlan,
  PlanPage,
  Rectangle,
} from '../plan'
import { drawBackgroundPictures } from './background-layers'
import { captureBox } from './boxes'
import { readColor } from './color'
import { compareLayers, type ElementFacts, factsOf, type Layer } from './element-facts'
import { PageSpace } from './page-space'
import { createPictureReader, type PictureReader } from './pictures'
import { captureSvgShape, isDrawn } from './svg'
import { captureShapeAsPicture, captureSvgImage, isPaintedAsPicture } from './svg-pictures'
import { captureText, captureTextAbove, captureTextBehind, type TurnedText } from './text'
import { captureTextLines } from './text-lines'

export interface CaptureOptions {
  readonly title?: string
  readonly signal?: AbortSignal
  /** Elements that aren't part of the page. */
  readonly leaveOut?: string
  /** Names the attribute whose text is drawn behind an element by style sheet. */
  readonly textBehind?: string
  /** The same for small text that stands above an element. */
  readonly textAbove?: string
  /** Where an element leads: an address, or "#" and the id of an element. By default, that of a link. */
  readonly linkTarget?: (element: Element) => string | null | undefined
  readonly onPage?: (done: number, all: number) => void
}

const hrefOf = (element: Element) => (element instanceof HTMLAnchorElement ? element.getAttribute('href') : undefined)

interface Placed {
  readonly item: PageItem
  readonly layer: Layer
}

/** About the middle of a box: what stands in it straight, turned as on the page. */
function turned(
  item: PageItem,
  middleX: number,
  middleY: number,
  linear: readonly [number, number, number, number],
): GroupItem {
  const [a, b, c, d] = linear
  const transform: Matrix = [a, b, c, d, middleX - a * middleX - c * middleY, middleY - b * middleX - d * middleY]
  return { kind: 'group', transform, items: [item] }
}

function turnedText({ item, turn }: TurnedText): PageItem {
  if (!turn) return item
  // The item stands straight around the middle of the turned text.
  return turned(item, item.x + item.width / 2, item.baseline - item.fontSize * 0.3, turn)
}

const isInside = (rect: DOMRect, { left, top, right, bottom }: NonNullable<ElementFacts['clip']>) =>
  rect.left >= left - 0.5 && rect.top >= top - 0.5 && rect.right <= right + 0.5 && rect.bottom <= bottom + 0.5

class PageCapture {
  readonly space: PageSpace
  readonly #placed: Placed[] = []
  readonly #links: LinkArea[] = []
  readonly #places: NamedPlace[] = []
  readonly #facts = new Map<Element, ElementFacts>()

  constructor(
    private readonly page: HTMLElement,
    private readonly options: CaptureOptions,
    private readonly pictures: PictureReader,
  ) {
    this.space = new PageSpace(page)
  }

  #add(items: readonly PageItem[], rect: DOMRect, { clip, layer }: ElementFacts) {
    if (items.length === 0) return
    if (!clip || isInside(rect, clip)) {
      for (const item of items) this.#placed.push({ item, layer })
      return
    }
    const [width, height] = [clip.right - clip.left, clip.bottom - clip.top]
    if (width <= 0 || height <= 0) return
    const seen: Rectangle = this.space.rectangle({ left: clip.left, top: clip.top, width, height })
    this.#placed.push({ item: { kind: 'group', clip: seen, items }, layer })
  }

  /** One picture that can't be read doesn't keep the page back. */
  async #orNothing<Result>(work: Promise<Result> | undefined): Promise<Result | undefined> {
    try {
      return await work
    } catch (error) {
      if (this.options.signal?.aborted) throw error
      return undefined
    }
  }

  async #svg(element: SVGGraphicsElement, facts: ElementFacts): Promise<PageItem | undefined> {
    const { pictures, space } = this
    if (!isDrawn(element)) return undefined
    if (element instanceof SVGImageElement) {
      return this.#orNothing(captureSvgImage(element, facts, space, pictures.load))
    }
    const shape = captureSvgShape(element, facts, space)
    if (!(element instanceof SVGGeometryElement) || !isPaintedAsPicture(element, facts)) return shape
    const draw = async (canvas: HTMLCanvasElement) => (await pictures.read(canvas))!
    return (await this.#orNothing(captureShapeAsPicture(element, facts, space, draw))) ?? shape
  }

  async #picture(element: HTMLImageElement | HTMLCanvasElement, { opacity, turn }: ElementFacts, rect: DOMRect) {
    const data = await this.#orNothing(this.pictures.read(element))
    if (!data || !rect.width || !rect.height) return []
    const { space } = this
    if (!turn) return [{ kind: 'image', ...space.rectangle(rect), ...data, opacity } satisfies ImageItem]
    const [middleX, middleY] = [space.x(rect.left + rect.width / 2), space.y(rect.top + rect.height / 2)]
    const [width, height] = [element.offsetWidth * 0.75, element.offsetHeight * 0.75]
    const box = { x: middleX - width / 2, top: middleY - height / 2, width, height }
    return [turned({ kind: 'image', ...box, ...data, opacity }, middleX, middleY, [turn.a, turn.b, turn.c, turn.d])]
  }

  async #background({ style, opacity }: ElementFacts, rect: DOMRect): Promise<PageItem[]> {
    // What can't be loaded isn't seen on the screen either.
    const picture = await drawBackgroundPictures(rect, style).catch(() => undefined)
    const data = picture && (await this.pictures.read(picture))
    return data ? [{ kind: 'image', ...this.space.rectangle(rect), ...data, opacity }] : []
  }

  #link(element: Element, rect: DOMRect) {
    const { space } = this
    if (element.id) this.#places.push({ name: element.id, x: space.x(rect.left), top: space.y(rect.top) })
    const target = (this.options.linkTarget ?? hrefOf)(element)
    if (!target) return
    // One area for each line, as wide as all that stands on it.
    const lines: { left: number; top: number; right: number; bottom: number }[] = []
    const range = document.createRange()
    range.selectNodeContents(element)
    for (const { left, top, right, bottom, width, height } of range.getClientRects()) {
      if (width === 0 || height === 0) continue
      const line = lines.find((one) => top < one.bottom - height / 2 && bottom > one.top + height / 2)
      if (!line) lines.push({ left, top, right, bottom })
      else {
        line.left = Math.min(line.left, left)
        line.top = Math.min(line.top, top)
        line.right = Math.max(line.right, right)
        line.bottom = Math.max(line.bottom, bottom)
      }
    }
    for (const { left, top, right, bottom } of lines) {
      this.#links.push({ ...space.rectangle({ left, top, width: right - left, height: bottom - top }), target })
    }
  }

  async #element(element: Element, order: number): Promise<boolean> {
    const { leaveOut, textAbove, textBehind } = this.options
    if (leaveOut && element.matches(leaveOut)) return false
    const facts = factsOf(element, this.#facts.get(element.parentElement!), order)
    this.#facts.set(element, facts)
    const { style } = facts
    if (style.display === 'none') return false
    if (style.visibility !== 'visible' || facts.opacity === 0) return true
    const rect = element.getBoundingClientRect()
    this.#link(element, rect)
    if (element instanceof SVGGraphicsElement && !(element instanceof SVGSVGElement)) {
      const shape = await this.#svg(element, facts)
      if (shape) this.#add([shape], rect, facts)
      return true
    }
    if (!facts.turn) {
      this.#add(captureBox(element, facts, this.space), rect, facts)
      if (style.backgroundImage.includes('url(') && style.backgroundClip !== 'text') {
        this.#add(await this.#background(facts, rect), rect, facts)
      }
    }
    if (element instanceof HTMLImageElement || element instanceof HTMLCanvasElement) {
      this.#add(await this.#picture(element, facts, rect), rect, facts)
    }
    const behind = textBehind && element.getAttribute(textBehind)
    if (behind) this.#add(captureTextBehind(element, behind, facts, this.space), rect, facts)
    const above = textAbove && element.getAttribute(textAbove)
    if (above) this.#add(captureTextAbove(element, above, facts, this.space), rect, facts)
    return true
  }

  #text(node: Text) {
    const parent = node.parentElement!
    const facts = this.#facts.get(parent)
    if (!facts || facts.style.visibility !== 'visible' || !node.data) return
    const svg = parent instanceof SVGGraphicsElement ? (parent.getScreenCTM() ?? undefined) : undefined
    const texts = captureText(node, facts, this.space, svg && new DOMMatrix([svg.a, svg.b, svg.c, svg.d, 0, 0]))
    const lines = svg ? [] : captureTextLines(node, facts, this.space)
    if (!texts.length && !lines.length) return
    const range = document.createRange()
    range.selectNodeContents(node)
    this.#add([...lines, ...texts.map(turnedText)], range.getBoundingClientRect(), facts)
  }

  async run(): Promise<PlanPage> {
    const walker = document.createTreeWalker(this.page, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT)
    const background = readColor(getComputedStyle(this.page).backgroundColor)?.hex
    this.#facts.set(this.page, factsOf(this.page, undefined, 0))
    let node = walker.nextNode()
    for (let order = 1; node; order++) {
      const isEntered = node instanceof Text ? (this.#text(node), true) : await this.#element(node as Element, order)
      if (isEntered) node = walker.nextNode()
      else {
        // Past everything inside.
        let next = walker.nextSibling()
        while (!next && walker.parentNode()) next = walker.currentNode === this.page ? null : walker.nextSibling()
        node = next
      }
    }
    const { width, height } = this.space
    const items = this.#placed.toSorted((a, b) => compareLayers(a.layer, b.layer)).map(({ item }) => item)
    return {
      width,
      height,
      ...(background && { background }),
      items,
      ...(this.#links.length > 0 && { links: this.#links }),
      ...(this.#places.length > 0 && { places: this.#places }),
    }
  }
}

/** What is drawn on pages of the screen, to be written into a file. They must not change meanwhile. */
export async function capturePages(pages: readonly HTMLElement[], options: CaptureOptions = {}): Promise<PagePlan> {
  const { signal, title, onPage } = options
  if (pages.length === 0) throw new Error('No rendered pages were found for PDF export.')
  const pictures = createPictureReader(signal)
  const plan: PlanPage[] = []
  for (const page of pages) {
    await new Promise((resolve) => setTimeout(resolve))
    signal?.throwIfAborted()
    plan.push(await new PageCapture(page, options, pictures).run())
    onPage?.(plan.length, pages.length)
  }
  return { pages: plan, ...(title && { title }) }
}
