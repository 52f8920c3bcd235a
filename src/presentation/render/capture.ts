import { fontKeys, openFontFaces } from '@/text/fonts/view'
import { deckSlideOptions } from './deck-slides'
import type { PptxDocument } from '../model'
import { RenderedSlide } from './slide'
import type { PartCache } from './source'
import { settleTexts } from './text/settling'
import { pictureOf } from './vector-picture'

export interface CaptureRect {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export interface SlideCaptureOptions {
  /** Pixels of the picture for each pixel of the slide. */
  readonly scale?: number
  /** Only this part of the slide. */
  readonly clip?: CaptureRect
  /** Only what lies around these elements. */
  readonly elementIds?: readonly string[]
  /** Slide pixels around the elements. */
  readonly padding?: number
  /** Shows through where nothing of the slide is. */
  readonly background?: string
  readonly type?: 'image/png' | 'image/jpeg' | 'image/webp'
  /** From 0 to 1, where the type knows it. */
  readonly quality?: number
  readonly signal?: AbortSignal
}

export interface SlideCapture {
  readonly blob: Blob
  /** Pixels of the picture. */
  readonly width: number
  readonly height: number
  /** What it shows, in slide pixels. */
  readonly bounds: CaptureRect
  /** What couldn't be drawn as it is, such as pictures that the file lacks. */
  readonly warnings: readonly string[]
}

interface Drawing {
  readonly picture: HTMLImageElement
  readonly warnings: readonly string[]
}

/** Boxes with a few words stand in for what can't be drawn. */
const warningsOf = (slide: Element): readonly string[] =>
  Array.from(slide.querySelectorAll('.qrn-kit-pptx-fallback'), (box) => {
    const elementId = box.closest<HTMLElement>('[data-element-id]')?.dataset.elementId
    const [label, ...details] = Array.from(box.children, ({ textContent }) => textContent ?? '')
    return `${label}${elementId ? ` (${elementId})` : ''}${details.length ? `: ${details.join(' ')}` : ''}`
  })

const MOST_PIXELS = 16_000_000

/** The box around elements, cut to the slide. */
function boundsOf(deck: PptxDocument, index: number, { clip, elementIds = [], padding = 0 }: SlideCaptureOptions) {
  const { width, height } = deck.slideSize
  const whole = { x: 0, y: 0, width, height }
  if (elementIds.length === 0) return clip ?? whole
  const elements = elementIds.map((id) => deck.slides[index]!.elements.find((element) => element.id === id))
  if (elements.includes(undefined)) throw new Error('One or more PPTX render elements are unavailable')
  const boxes = elements.map((element) => element!)
  const x = Math.max(0, Math.min(...boxes.map((box) => box.x)) - padding)
  const y = Math.max(0, Math.min(...boxes.map((box) => box.y)) - padding)
  const right = Math.min(width, Math.max(...boxes.map((box) => box.x + box.width)) + padding)
  const bottom = Math.min(height, Math.max(...boxes.map((box) => box.y + box.height)) + padding)
  return { x, y, width: right - x, height: bottom - y }
}

/** A picture of a slide, as it is drawn in the page. */
export async function captureSlide(
  deck: PptxDocument,
  slideId: string,
  parts: PartCache,
  options: SlideCaptureOptions = {},
): Promise<SlideCapture> {
  const { scale = 1, type = 'image/png', quality, signal, background } = options
  signal?.throwIfAborted()
  const index = deck.slides.findIndex(({ id }) => id === slideId)
  if (index < 0) throw new Error(`PPTX slide not found: ${slideId}`)
  const bounds = boundsOf(deck, index, options)
  const { slideSize } = deck
  const isInside =
    bounds.x >= 0 &&
    bounds.y >= 0 &&
    bounds.width > 0 &&
    bounds.height > 0 &&
    bounds.x + bounds.width <= slideSize.width + 0.01 &&
    bounds.y + bounds.height <= slideSize.height + 0.01
  if (!isInside) throw new Error('PPTX visual clip must be inside the slide')
  const width = Math.max(1, Math.round(bounds.width * scale))
  const height = Math.max(1, Math.round(bounds.height * scale))
  if (width * height > MOST_PIXELS) throw new Error('PPTX visual capture exceeds the 16,000,000 pixel limit')

  const { picture, warnings } = await slidePicture(deck, index, parts, signal)
  const canvas = document.createElement('canvas')
  canvas.width = width
  canvas.height = height
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Canvas is unavailable')
  if (background) {
    context.fillStyle = background
    context.fillRect(0, 0, width, height)
  }
  const factor = width / bounds.width
  context.scale(factor, height / bounds.height)
  context.drawImage(picture, -bounds.x, -bounds.y, slideSize.width, slideSize.height)
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, quality))
  signal?.throwIfAborted()
  if (!blob) throw new Error('PPTX slide Canvas PNG encoding failed.')
  return { blob, width, height, bounds, warnings }
}

/** The slide as a vector picture that needs nothing from outside. */
async function slidePicture(
  deck: PptxDocument,
  index: number,
  parts: PartCache,
  signal?: AbortSignal,
): Promise<Drawing> {
  const place = document.createElement('div')
  place.style.cssText = 'position: fixed; left: -100000px; top: 0'
  place.inert = true
  const rendered = new RenderedSlide(deck.slides[index]!, { ...deckSlideOptions(deck, index, parts), media: 'poster' })
  place.append(rendered.node)
  document.body.append(place)
  try {
    await Promise.all([rendered.ready(), document.fonts.ready])
    settleTexts(rendered.node)
    signal?.throwIfAborted()
    const faces = await openFontFaces(fontKeys(rendered.node), 'pptx')
    signal?.throwIfAborted()
    const picture = await pictureOf(rendered.node.cloneNode(true) as HTMLElement, deck.slideSize, faces)
    return { picture, warnings: warningsOf(rendered.node) }
  } finally {
    place.remove()
  }
}
