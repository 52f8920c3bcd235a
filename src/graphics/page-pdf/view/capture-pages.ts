import { yieldToPage } from '@/core/artifacts'
import type { ImageItem, LinkArea, NamedPlace, PageItem, PagePlan, PlanPage, Rectangle, TextItem } from '../plan'
import { drawBackgroundPictures, onlyBackgroundPicture } from './background-layers'
import { captureBox, radiusOf, roundPath } from './boxes'
import { readColor } from './color'
import { cutOf, cutOut } from './cuts'
import { asTheyStand, mixesDirections } from './directions'
import { boxShadow, effectsOf, lightened, shadowsOf, textShadowFilters, withEffects } from './effects'
import { compareLayers, type ElementFacts, factsOf, type Layer, pageFacts } from './element-facts'
import { captureFormulaPart, captureGrownSign, fractionLines } from './formulas'
import { PageSpace } from './page-space'
import { createPictureReader, type PictureReader, type RedrawPicture } from './pictures'
import { boxOfText, rangeOf, releaseRange } from './ranges'
import { rememberedStyle } from './remembered-style'
import { isDrawn, shapeItem, svgMatrix } from './svg'
import { captureMarkers } from './svg-markers'
import { captureShapeAsPicture, captureSvgImage, isPaintedAsPicture } from './svg-pictures'
import { captureText, captureTextAbove, captureTextBehind, createMeter, forgetFonts, type TurnedText } from './text'
import { captureSpaceLines, captureTextLines } from './text-lines'
import { turnedAbout, turnedBack, uprightBox } from './upright'

/**
 * An element that is left out, because only its height on the page and its text differ from those of an earlier one, on
 * this page or one before.
 */
export interface TextCopy {
  /** The name of the earlier one, its model. */
  readonly of: string
  readonly text: string
  /** From the model, in pixels of its style. */
  readonly down: number
  /** At which side the text stands in its box. */
  readonly side: 'start' | 'middle' | 'end'
}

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
  /** Names the look of elements that come often: those with the same name look alike, wherever they stand. */
  readonly lookOf?: (element: Element) => string | undefined
  /** Names elements with a line of text, of which others are copies. */
  readonly modelName?: (element: Element) => string | undefined
  /** What an element holds before its own content, in lines of which later ones lie over earlier ones. */
  readonly copiesIn?: (element: Element) => readonly (readonly TextCopy[])[] | undefined
  /** For what else is to be read of a page while it is drawn. */
  readonly readPage?: (page: HTMLElement, index: number) => void
  readonly redrawPicture?: RedrawPicture
  /** The last word on a page before the next one is read. */
  readonly finishPage?: (page: PlanPage) => Promise<PlanPage>
}

/** Pages that are drawn when they are read, a few at a time: thousands of them would hold up the browser. */
export interface PageSource {
  readonly count: number
  /** How many are drawn together. */
  readonly atOnce: number
  /** Draws the pages from the first index up to the second one. Those that it drew before may go. */
  draw(first: number, end: number): Promise<readonly HTMLElement[]>
}

const hrefOf = (element: Element) => (element instanceof HTMLAnchorElement ? element.getAttribute('href') : undefined)

/**
 * Within a layer, backgrounds of blocks (0) lie below the lines of tables (from 1, the widest on top), and these below all
 * text (2).
 */
type Phase = number

type Items = readonly PageItem[] | Promise<readonly PageItem[]>

interface Placed {
  readonly items: Items
  readonly layer: Layer
  readonly phase: Phase
}

type Edges = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>

/** An element that is painted as a whole before something happens to it. */
interface Scope {
  readonly element: Element
  readonly facts: ElementFacts
  readonly placed: Placed[]
  /** Around all that is painted in it, on the screen. */
  bounds?: Edges
  /** Where something of it can be seen. */
  readonly seen?: Edges
  /** `below`: what its parent has painted before it. */
  finish(items: readonly PageItem[], bounds: Rectangle, below: () => Promise<readonly PageItem[]>): Items
}

interface Parent {
  readonly facts: ElementFacts
  /** How much its scope held when its content began. */
  readonly first: number
}

const around = (one: Edges, other: Edges | undefined): Edges =>
  other
    ? {
        left: Math.min(one.left, other.left),
        top: Math.min(one.top, other.top),
        right: Math.max(one.right, other.right),
        bottom: Math.max(one.bottom, other.bottom),
      }
    : one

function aroundAll(texts: readonly TurnedText[]): DOMRect {
  const edge = (read: (box: TurnedText['box']) => number, least: typeof Math.min) =>
    texts.reduce((found, { box }) => least(found, read(box)), read(texts[0]!.box))
  const [left, top] = [edge((box) => box.left, Math.min), edge((box) => box.top, Math.min)]
  const right = edge((box) => box.left + box.width, Math.max)
  return new DOMRect(left, top, right - left, edge((box) => box.top + box.height, Math.max) - top)
}

const turnedText = ({ item, turn }: TurnedText): PageItem =>
  // The item stands straight around the middle of the turned text.
  turn ? turnedAbout([item], item.x + item.width / 2, item.baseline - item.fontSize * 0.3, turn) : item

/** What the copies of an element are made of. */
interface Model {
  /** Points of the page for a pixel of its style. */
  readonly pixel: number
  readonly widthOf: (text: string) => number
  readonly room: Rectangle
  readonly boxes: readonly PageItem[]
  readonly letters?: TextItem
  /** Where its text begins and ends. */
  readonly start: number
  readonly end: number
}

function modelOf(placed: readonly Placed[], style: CSSStyleDeclaration, pixel: number, room: Rectangle): Model {
  const all = placed.flatMap(({ items }) => ('length' in items ? items : []))
  const texts = all
    .flatMap((item) => (item.kind === 'group' && item.clip && !item.transform ? item.items : [item]))
    .filter((item) => item.kind === 'text')
  const boxes = placed.filter(({ phase }) => phase < 2).flatMap(({ items }) => ('length' in items ? items : []))
  const [letters] = texts
  const [start, end] = [letters?.x ?? 0, Math.max(...texts.map(({ x, width }) => x + width))]
  return { pixel, widthOf: createMeter(style), room, boxes, start, end, ...(letters && { letters }) }
}

function movedDown(item: PageItem, by: number): PageItem {
  if (item.kind === 'rectangle') return { ...item, top: item.top + by }
  if (item.kind === 'line') return { ...item, top1: item.top1 + by, top2: item.top2 + by }
  return { kind: 'group', transform: [1, 0, 0, 1, 0, by], items: [item] }
}

const isInside = (rect: Edges, { left, top, right, bottom }: Edges) =>
  rect.left >= left - 0.5 && rect.top >= top - 0.5 && rect.right <= right + 0.5 && rect.bottom <= bottom + 0.5

/** Behind everything else in its stacking context. */
const BEHIND_ALL = -1e9
/** In front of what has no place in front of others, behind what has one. */
const ABOVE_CELLS = [0.5, 0] as const
/** How long reading may hold up the page at once. */
const LONGEST_SLICE_MS = 40

class PageCapture {
  readonly space: PageSpace
  private readonly links: LinkArea[] = []
  private readonly places: NamedPlace[] = []
  private readonly scopes: Scope[] = []
  private readonly mixed = new Map<Element, boolean>()
  private readonly fractionLines: ReadonlyMap<Element, number>
  private readonly looks = new Map<string, CSSStyleDeclaration>()

  constructor(
    private readonly page: HTMLElement,
    private readonly options: CaptureOptions,
    private readonly pictures: PictureReader,
    /** Of all pages, by name. */
    private readonly models: Map<string, Model>,
  ) {
    this.space = new PageSpace(page)
    this.fractionLines = fractionLines(page)
  }

  private add(items: Items, rect: Edges, { clip, layer }: ElementFacts, phase: Phase) {
    if ('length' in items && items.length === 0) return
    const scope = this.scopes.at(-1)!
    if (!clip || isInside(rect, clip)) {
      scope.bounds = around(rect, scope.bounds)
      scope.placed.push({ items: heardLater(items), layer, phase })
      return
    }
    const [width, height] = [clip.right - clip.left, clip.bottom - clip.top]
    if (width <= 0 || height <= 0) return
    scope.bounds = around(clip, scope.bounds)
    const seen: Rectangle = this.space.rectangle({ left: clip.left, top: clip.top, width, height })
    const cut = (inside: readonly PageItem[]): readonly PageItem[] =>
      inside.length > 0 ? [{ kind: 'group', clip: seen, items: inside }] : inside
    scope.placed.push({ items: heardLater('length' in items ? cut(items) : items.then(cut)), layer, phase })
  }

  /** One picture that can't be read doesn't keep the page back. */
  private async orNothing<Result>(work: Promise<Result> | undefined): Promise<Result | undefined> {
    try {
      return await work
    } catch (error) {
      if (this.options.signal?.aborted) throw error
      return undefined
    }
  }

  private readonly readCanvas = async (canvas: HTMLCanvasElement) => (await this.pictures.read(canvas))!

  private svg(element: SVGGraphicsElement, facts: ElementFacts): Items {
    const { pictures, space } = this
    if (!isDrawn(element)) return []
    const one = (found: PageItem | undefined) => (found ? [found] : [])
    if (element instanceof SVGImageElement) {
      return this.orNothing(captureSvgImage(element, facts, space, pictures.load)).then(one)
    }
    const transform = svgMatrix(element, space)
    const shape = transform && shapeItem(element, facts, transform, space)
    const shapes = [...one(shape), ...(transform ? captureMarkers(element, facts, transform, space) : [])]
    if (!(element instanceof SVGGeometryElement) || !isPaintedAsPicture(element, facts)) return shapes
    const picture = captureShapeAsPicture(element, facts, space, this.readCanvas)
    return this.orNothing(picture).then((found) => (found ? [found] : shapes))
  }

  private async picture(
    element: HTMLImageElement | HTMLCanvasElement,
    facts: ElementFacts,
    rect: DOMRect,
  ): Promise<readonly PageItem[]> {
    const { space } = this
    const box = uprightBox(element, facts, rect)
    const place = pictureBox(element, facts, box)
    const radius = radiusOf(facts.style, box, facts.zoom)
    const data = await this.orNothing(this.pictures.read(element, space.rectangle(place)))
    if (!data || !(place.width > 0 && place.height > 0)) return []
    const image: ImageItem = { kind: 'image', ...space.rectangle(place), ...data, opacity: facts.opacity }
    const room = space.rectangle(box)
    const reaches = place.width > box.width + 0.5 || place.height > box.height + 0.5
    const outline =
      radius > 0 ? { outline: roundPath(room, radius * space.scale) } : reaches ? { clip: room } : undefined
    return turnedBack(outline ? [{ kind: 'group', ...outline, items: [image] }] : [image], facts, rect, space)
  }

  private async background(element: Element, facts: ElementFacts, rect: DOMRect): Promise<readonly PageItem[]> {
    const { space } = this
    const box = uprightBox(element, facts, rect)
    const only = onlyBackgroundPicture(box, facts)
    const own = only && (await this.orNothing(this.pictures.load(only.address, space.rectangle(only.place))))
    if (own) {
      const image: ImageItem = { kind: 'image', ...space.rectangle(only.place), ...own.data, opacity: facts.opacity }
      return turnedBack([{ kind: 'group', clip: space.rectangle(box), items: [image] }], facts, rect, space)
    }
    // What can't be loaded isn't seen on the screen either.
    const picture = await drawBackgroundPictures(box, facts).catch(() => undefined)
    const data = picture && (await this.pictures.read(picture))
    if (!data) return []
    return turnedBack([{ kind: 'image', ...space.rectangle(box), ...data, opacity: facts.opacity }], facts, rect, space)
  }

  private link(element: Element, rect: DOMRect) {
    const { space } = this
    if (element.id) this.places.push({ name: element.id, x: space.x(rect.left), top: space.y(rect.top) })
    const target = (this.options.linkTarget ?? hrefOf)(element)
    if (!target) return
    // One area for each line, as wide as all that stands on it.
    const lines: { left: number; top: number; right: number; bottom: number }[] = []
    // An empty one covers what leads there.
    const boxes = element.firstChild ? rangeOf(element).getClientRects() : [rect]
    for (const { left, top, right, bottom, width, height } of boxes) {
      if (width === 0 || height === 0) continue
      const line = lines.find((one) => top < one.bottom - height / 2 && bottom > one.top + height / 2)
      if (!line) lines.push({ left, top, right, bottom })
      else Object.assign(line, around({ left, top, right, bottom }, line))
    }
    for (const { left, top, right, bottom } of lines) {
      this.links.push({ ...space.rectangle({ left, top, width: right - left, height: bottom - top }), target })
    }
  }

  /** Collects what an element holds, if something happens to it as a whole. */
  private openScope(element: Element, facts: ElementFacts, rect: DOMRect) {
    const { space } = this
    const isShape = element instanceof SVGGeometryElement && isPaintedAsPicture(element, facts)
    const effects = isShape ? undefined : effectsOf(facts.style)
    const cut = cutOf(element, facts, rect, space)
    if (!effects && !cut) return
    const matrix = element instanceof SVGGraphicsElement && element.ownerSVGElement ? element.getScreenCTM() : undefined
    const pixel = (matrix ? Math.hypot(matrix.a, matrix.b) : facts.zoom) * space.scale
    const place = space.rectangle(rect)
    // Cut-outs hardly reach beyond their element; what lies farther away needn't be painted.
    const [spareX, spareY] = [rect.width / 4 + 4, rect.height / 4 + 4]
    const near = {
      left: rect.left - spareX,
      top: rect.top - spareY,
      right: rect.right + spareX,
      bottom: rect.bottom + spareY,
    }
    const seen = cut ? near : this.scopes.at(-1)!.seen
    this.scopes.push({
      element,
      facts,
      placed: [],
      ...(seen && { seen }),
      finish: async (items, bounds, below) => {
        await yieldToPage(this.options.signal)
        if (effects?.isLight) {
          const picture = await lightened(items, await below(), bounds)
          return cut ? cutOut(picture, cut) : picture
        }
        const shown = cut ? cutOut(items, cut) : items
        if (!effects) return shown
        return withEffects(shown, effects, { bounds, box: place, pixel })
      },
    })
  }

  private closeScope(element: Element, { first }: Parent) {
    const scope = this.scopes.at(-1)!
    if (scope.element !== element) return
    this.scopes.pop()
    if (!scope.bounds) return
    const { left, top, right, bottom } = seenOf(scope.bounds, scope.seen)
    const bounds = this.space.rectangle({ left, top, width: right - left, height: bottom - top })
    const outer = this.scopes.at(-1)!
    outer.bounds = around(scope.bounds, outer.bounds)
    const before = outer.placed.slice(first)
    const items = inOrder(scope.placed).then((inside) => scope.finish(inside, bounds, () => inOrder(before)))
    outer.placed.push({ items: heardLater(items), layer: scope.facts.layer, phase: 2 })
  }

  private styleOf(element: Element): CSSStyleDeclaration {
    const look = this.options.lookOf?.(element)
    if (look === undefined) return getComputedStyle(element)
    let style = this.looks.get(look)
    if (!style) this.looks.set(look, (style = rememberedStyle(getComputedStyle(element))))
    return style
  }

  /** Nothing for elements whose content isn't seen. */
  private element(element: Element, parent: ElementFacts, order: number): ElementFacts | undefined {
    const { leaveOut, textAbove, textBehind } = this.options
    if (leaveOut && element.matches(leaveOut)) return undefined
    const style = this.styleOf(element)
    if (style.display === 'none') return undefined
    const scope = this.scopes.at(-1)!
    const first = scope.placed.length
    const rect = element.getBoundingClientRect()
    const facts = factsOf(element, style, rect, parent, order)
    if (facts.opacity === 0) return undefined
    this.openScope(element, facts, rect)
    if (style.visibility !== 'visible') return facts
    this.link(element, rect)
    if (element instanceof SVGGraphicsElement && !(element instanceof SVGSVGElement)) {
      const line = style.stroke === 'none' ? 0 : parseFloat(style.strokeWidth) * facts.zoom || 0
      const edges = {
        left: rect.left - line,
        top: rect.top - line,
        right: rect.right + line,
        bottom: rect.bottom + line,
      }
      this.add(this.svg(element, facts), edges, facts, 2)
      return facts
    }
    this.box(element, facts, rect)
    if (element instanceof HTMLImageElement || element instanceof HTMLCanvasElement) {
      this.add(this.picture(element, facts, rect), rect, facts, 2)
    }
    if (element instanceof MathMLElement) {
      this.add(captureFormulaPart(element, facts, rect, this.space, this.fractionLines), rect, facts, 2)
    }
    if (style.display === 'inline-block' && !element.firstChild) {
      const lines = captureSpaceLines(rect, facts, this.space)
      const foot = { left: rect.left, right: rect.right, top: rect.top - rect.width, bottom: rect.bottom + rect.width }
      if (lines.length > 0) this.add(lines, foot, facts, 2)
    }
    const behind = textBehind && element.getAttribute(textBehind)
    if (behind) this.add(captureTextBehind(element, behind, facts, this.space), rect, facts, 2)
    const above = textAbove && element.getAttribute(textAbove)
    if (above) this.add(captureTextAbove(element, above, facts, this.space), rect, facts, 2)
    const copies = this.options.copiesIn?.(element)
    if (copies) this.copy(copies, facts)
    const name = this.options.modelName?.(element)
    if (name === undefined) return facts
    const text = [...element.childNodes].find((node) => node instanceof Text && node.data.trim() !== '')
    if (text instanceof Text) this.text(text, facts)
    this.models.set(
      name,
      modelOf(scope.placed.slice(first), style, facts.zoom * this.space.scale, this.space.rectangle(rect)),
    )
    return undefined
  }

  private copy(lines: readonly (readonly TextCopy[])[], { layer, context }: ElementFacts) {
    const items: PageItem[] = []
    for (const line of lines) {
      const texts: PageItem[] = []
      for (const { of, text, down, side } of line) {
        const model = this.models.get(of)
        if (!model) throw new Error('A page repeats what was not drawn before.')
        const { pixel, widthOf, room, letters, start, end } = model
        const by = down * pixel
        for (const item of model.boxes) items.push(movedDown(item, by))
        if (!letters || !text) continue
        const width = widthOf(text) * pixel
        const x = side === 'start' ? start : side === 'end' ? end - width : (start + end - width) / 2
        const item = { ...letters, text, x, width, baseline: letters.baseline + by }
        const isCut = x < room.x || x + width > room.x + room.width
        const clip = { ...room, top: room.top + by }
        texts.push(isCut ? { kind: 'group', clip, items: [item] } : item)
      }
      items.push(...texts)
    }
    this.scopes.at(-1)!.placed.push({ items, layer: [...context, [0, layer.at(-1)?.[1] ?? 0]], phase: 0 })
  }

  private box(element: Element, facts: ElementFacts, rect: DOMRect) {
    const { style, layer, context, isInline } = facts
    const { fills, borders, isShared } = captureBox(element, facts, rect, this.space)
    // The box itself lies behind what its content puts behind the text.
    const own = layer === context ? { ...facts, layer: [...layer, [BEHIND_ALL, -1] as const] } : facts
    const phase = isInline ? 2 : 0
    if (style.boxShadow.includes('px') && !style.boxShadow.endsWith('inset')) {
      const box = this.space.rectangle(rect)
      const shadow = boxShadow(style.boxShadow, box, facts.zoom * this.space.scale)
      this.add(
        this.orNothing(shadow).then((found) => found ?? []),
        rect,
        own,
        phase,
      )
    }
    this.add(fills, rect, own, phase)
    if (style.backgroundImage.includes('url(') && style.backgroundClip !== 'text') {
      this.add(this.background(element, facts, rect), rect, own, phase)
    }
    if (!isShared || isInline) return this.add(borders, rect, own, phase)
    // They belong to the table, and lie above cells that are layers of their own.
    const shared = style.position === 'static' ? own : { ...own, layer: [...context, ABOVE_CELLS] }
    for (const line of borders) {
      const width = line.kind === 'line' ? line.thickness : 0
      this.add([line], rect, shared, 1 + Math.min(0.9, width / 100))
    }
  }

  private text(node: Text, facts: ElementFacts) {
    if (facts.style.visibility !== 'visible' || !node.data) return
    const { space } = this
    const parent = node.parentElement!
    const grown = captureGrownSign(node, facts, space)
    if (grown) return this.add([grown], parent.getBoundingClientRect(), facts, 2)
    const matrix = parent instanceof SVGGraphicsElement ? parent.getScreenCTM() : undefined
    const svg = matrix ? new DOMMatrix([matrix.a, matrix.b, matrix.c, matrix.d, 0, 0]) : undefined
    let isMixed = this.mixed.get(facts.block)
    if (isMixed === undefined) this.mixed.set(facts.block, (isMixed = mixesDirections(facts.block)))
    const captured = captureText(node, facts, space, { svg, mixesDirections: isMixed })
    const texts = captured.map(turnedText)
    const lines = svg ? [] : captureTextLines(node, facts, space)
    if (!texts.length && !lines.length) return
    const rect = lines.length > 0 || svg ? boxOfText(node, 0, node.length) : aroundAll(captured)
    const { textShadow } = facts.style
    if (textShadow !== 'none' && texts.length > 0) {
      const filters = textShadowFilters(textShadow)
      const shadow = shadowsOf(texts, space.rectangle(rect), filters, facts.zoom * space.scale)
      this.add(
        this.orNothing(shadow).then((found) => (found ? [found] : [])),
        rect,
        facts,
        2,
      )
    }
    this.add([...lines, ...texts], rect, facts, 2)
  }

  async run(): Promise<PlanPage> {
    const { page, space } = this
    if (page.id) this.places.push({ name: page.id, x: 0, top: 0 })
    const whole = pageFacts(page)
    const background = readColor(whole.style.backgroundColor)?.hex
    const root: Scope = { element: page, facts: whole, placed: [], finish: (items) => items }
    this.scopes.push(root)
    const parents: Parent[] = [{ facts: whole, first: 0 }]
    let node: Node | null = page.firstChild
    let end = performance.now() + LONGEST_SLICE_MS
    for (let order = 1; node; order++) {
      const parent = parents.at(-1)!
      if (node instanceof Text) this.text(node, parent.facts)
      const facts = node instanceof Element ? this.element(node, parent.facts, order) : undefined
      if (facts && node.firstChild) {
        parents.push({ facts, first: this.scopes.at(-1)!.placed.length })
        node = node.firstChild
      } else {
        if (facts) this.closeScope(node as Element, parent)
        while (!node.nextSibling && node.parentNode !== page) {
          node = node.parentNode!
          parents.pop()
          this.closeScope(node as Element, parents.at(-1)!)
        }
        node = node.nextSibling
      }
      if (performance.now() > end) {
        await yieldToPage(this.options.signal)
        end = performance.now() + LONGEST_SLICE_MS
      }
    }
    const { width, height } = space
    return {
      width,
      height,
      ...(background && { background }),
      items: await inOrder(root.placed),
      ...(this.links.length > 0 && { links: this.links }),
      ...(this.places.length > 0 && { places: this.places }),
    }
  }
}

function seenOf(bounds: Edges, seen: Edges | undefined): Edges {
  if (!seen) return bounds
  return {
    left: Math.max(bounds.left, seen.left),
    top: Math.max(bounds.top, seen.top),
    right: Math.min(bounds.right, seen.right),
    bottom: Math.min(bounds.bottom, seen.bottom),
  }
}

/** Of a failure hears whoever waits for the page, which may be given up before. */
function heardLater(items: Items): Items {
  if (!('length' in items)) items.catch(() => {})
  return items
}

async function inOrder(placed: readonly Placed[]): Promise<readonly PageItem[]> {
  const sorted = placed.toSorted((a, b) => compareLayers(a.layer, b.layer) || a.phase - b.phase)
  return asTheyStand((await Promise.all(sorted.map(async ({ items }) => items))).flat())
}

/** Where a picture lies in its box, as "object-fit" says. */
function pictureBox(
  element: HTMLImageElement | HTMLCanvasElement,
  { style, zoom }: ElementFacts,
  box: DOMRect,
): DOMRect {
  const inset = (side: 'Left' | 'Top' | 'Right' | 'Bottom') =>
    ((parseFloat(style[`padding${side}`]) || 0) + (parseFloat(style[`border${side}Width`]) || 0)) * zoom
  const [left, top] = [box.left + inset('Left'), box.top + inset('Top')]
  const [width, height] = [box.right - inset('Right') - left, box.bottom - inset('Bottom') - top]
  const isImage = element instanceof HTMLImageElement
  const own = isImage ? [element.naturalWidth, element.naturalHeight] : [element.width, element.height]
  const [across, down] = [width / own[0]!, height / own[1]!]
  const fit = style.objectFit
  if (fit === 'fill' || !Number.isFinite(across + down)) return new DOMRect(left, top, width, height)
  const scale = {
    contain: Math.min(across, down),
    cover: Math.max(across, down),
    none: zoom,
    'scale-down': Math.min(across, down, zoom),
  }[fit]
  if (scale === undefined) return new DOMRect(left, top, width, height)
  const [shown, high] = [own[0]! * scale, own[1]! * scale]
  const [x = 0.5, y = 0.5] = style.objectPosition.split(' ').map((place) => parseFloat(place) / 100)
  return new DOMRect(left + (width - shown) * x, top + (height - high) * y, shown, high)
}

/** What is drawn on pages of the screen, to be written into a file. They must not change meanwhile. */
export async function capturePages(
  pages: readonly HTMLElement[] | PageSource,
  options: CaptureOptions = {},
): Promise<PagePlan> {
  const { signal, title, onPage, readPage, finishPage, redrawPicture } = options
  const source: PageSource =
    'draw' in pages ? pages : { count: pages.length, atOnce: pages.length, draw: async () => pages }
  if (source.count === 0) throw new Error('No rendered pages were found for PDF export.')
  const pictures = createPictureReader(signal, redrawPicture)
  const plan: PlanPage[] = []
  const models = new Map<string, Model>()
  forgetFonts()
  while (plan.length < source.count) {
    const drawn = await source.draw(plan.length, Math.min(plan.length + source.atOnce, source.count))
    if (drawn.length === 0) throw new Error('Pages went away while they were exported.')
    for (const page of drawn) {
      await yieldToPage(signal)
      readPage?.(page, plan.length)
      const captured = await new PageCapture(page, options, pictures, models).run()
      plan.push((await finishPage?.(captured)) ?? captured)
      onPage?.(plan.length, source.count)
    }
    releaseRange()
  }
  return { pages: plan, ...(title && { title }) }
}
