import { FontArrivals } from '@/text/fonts'
import type { VsdxElement, VsdxPage } from '../model'
import { CanvasSurface, type DecodedPicture } from './canvas-surface'
import type { PageRectangle } from './page-canvas'
import { paintElement } from './paint-page'
import { forgetPaintBounds, vsdxPaintBounds } from './paint-bounds'
import { pageTexts } from './page-texts'
import { loadPagePictures } from './pictures'
import { availableMeasurer, forgetMeasures, measuredStacks } from './text-style'

export interface PaintPlace {
  /** The part of the page that fills the canvas. */
  readonly area: PageRectangle
  /** Pixels of the canvas for a unit of the page. */
  readonly scale: number
}

const meet = (a: PageRectangle, b: PageRectangle) =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height

/** More changed elements than this, and the whole canvas is painted. */
const MOST_CHANGES = 400

const arrivals = new FontArrivals()
let measurements = 0

/** Forgets what was measured in fonts that stood in for others. Answers how often that has happened. */
function currentMeasurements(): number {
  if (!arrivals.concern(measuredStacks, document.fonts)) return measurements
  forgetMeasures()
  forgetPaintBounds()
  return ++measurements
}

/**
 * Keeps a canvas up to date with a page that people are changing: at once, with the fonts and pictures that are there,
 * and only where something changed. Elements are told apart by their records.
 */
export class PagePainter {
  private readonly pictures = new Map<string, DecodedPicture>()
  private readonly prepared = new WeakSet<VsdxElement>()
  private measurements = currentMeasurements()
  private painted: { readonly page: VsdxPage; readonly place: PaintPlace } | undefined

  /** Without paper, what lies behind the canvas is seen between the elements. */
  constructor(
    private readonly canvas: HTMLCanvasElement,
    private readonly hasPaper = true,
  ) {}

  /** Fetches what the page's new elements need. True when something of it wasn't there yet: it wants to be painted. */
  async prepare(page: VsdxPage, signal?: AbortSignal): Promise<boolean> {
    const fresh = page.elements.filter((element) => !this.prepared.has(element))
    if (!fresh.length) return false
    const part = { ...page, elements: fresh }
    const fonts = Array.from(pageTexts(part)).filter(([font, text]) => !document.fonts.check(font, text))
    const [pictures] = await Promise.all([
      loadPagePictures(part, signal),
      Promise.allSettled(fonts.map(([font, text]) => document.fonts.load(font, text))),
    ])
    for (const element of fresh) this.prepared.add(element)
    const isNew = Array.from(pictures).filter(([src]) => !this.pictures.has(src))
    for (const [src, picture] of isNew) this.pictures.set(src, picture)
    if (isNew.length) this.painted = undefined
    if (fonts.length) this.lookForFonts()
    return this.painted === undefined
  }

  /** Where fonts have come that texts are drawn in, the next painting measures and draws everything anew. */
  lookForFonts(): void {
    const now = currentMeasurements()
    if (now !== this.measurements) this.painted = undefined
    this.measurements = now
  }

  /**
   * Measures for so many milliseconds what the next painting has to know. True once all is known, or when the page is on
   * the canvas already: what people change there shows at once.
   */
  measure({ elements }: VsdxPage, milliseconds: number): boolean {
    if (this.painted) return true
    const end = performance.now() + milliseconds
    return elements.every((element) => {
      if (performance.now() > end) return false
      vsdxPaintBounds(element)
      return true
    })
  }

  paint(page: VsdxPage, place: PaintPlace): void {
    const { area, scale } = place
    const before = this.painted
    this.painted = { page, place }
    const isSamePlace =
      before !== undefined && before.place.scale === scale && JSON.stringify(before.place.area) === JSON.stringify(area)
    const changed = isSamePlace ? changedArea(before.page, page, area) : area
    if (!changed) return
    const [columns, rows] = [Math.max(1, Math.round(area.width * scale)), Math.max(1, Math.round(area.height * scale))]
    const context = this.canvas.getContext('2d', { alpha: !this.hasPaper })
    if (!context) throw new Error('VSDX canvas could not create a 2D context')
    if (this.canvas.width !== columns || this.canvas.height !== rows) {
      this.canvas.width = columns
      this.canvas.height = rows
    }
    // Whole pixels, so that what lies around keeps its edges.
    const left = Math.max(0, Math.floor((changed.x - area.x) * scale))
    const top = Math.max(0, Math.floor((changed.y - area.y) * scale))
    const right = Math.min(columns, Math.ceil((changed.x + changed.width - area.x) * scale))
    const bottom = Math.min(rows, Math.ceil((changed.y + changed.height - area.y) * scale))
    if (right <= left || bottom <= top) return
    context.save()
    context.beginPath()
    context.rect(left, top, right - left, bottom - top)
    context.clip()
    context.fillStyle = '#ffffff'
    if (this.hasPaper) context.fillRect(left, top, right - left, bottom - top)
    else context.clearRect(left, top, right - left, bottom - top)
    context.setTransform(scale, 0, 0, scale, -area.x * scale, -area.y * scale)
    context.imageSmoothingQuality = 'high'
    const part = {
      x: area.x + left / scale,
      y: area.y + top / scale,
      width: (right - left) / scale,
      height: (bottom - top) / scale,
    }
    const surface = new CanvasSurface(context, scale, this.pictures)
    const options = { measurer: availableMeasurer(), background: '#ffffff', scale }
    const seen = page.elements.filter((element) => {
      const bounds = vsdxPaintBounds(element)
      return bounds !== undefined && meet(bounds, part)
    })
    try {
      for (const element of seen.sort((a, b) => a.zIndex - b.zIndex)) paintElement(surface, element, options)
    } finally {
      context.restore()
    }
  }
}

/** Around all that differs between two states of a page, at most the whole; nothing when they look the same. */
function changedArea(before: VsdxPage, after: VsdxPage, whole: PageRectangle): PageRectangle | undefined {
  if (before.width !== after.width || before.height !== after.height) return whole
  if (before.elements === after.elements) return undefined
  const old = new Set(before.elements)
  const changed = after.elements.filter((element) => !old.delete(element))
  if (changed.length + old.size > MOST_CHANGES) return whole
  let [left, top, right, bottom] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const element of [...old, ...changed]) {
    const bounds = vsdxPaintBounds(element)
    if (!bounds) continue
    left = Math.min(left, bounds.x)
    top = Math.min(top, bounds.y)
    right = Math.max(right, bounds.x + bounds.width)
    bottom = Math.max(bottom, bounds.y + bounds.height)
  }
  return left < right ? { x: left, y: top, width: right - left, height: bottom - top } : undefined
}
