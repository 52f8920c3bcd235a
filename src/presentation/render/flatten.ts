import { classOf, px, setStyles } from './nodes'
import { canvasOf, pictureOf } from './vector-picture'

/** Pixels of a flattened part for each pixel of the slide. */
const SCALE = 2
/** Room for shadows and glows around a part. */
const MARGIN = 32

const layer = (name: string) => `.${classOf(name)}`

/** Gradients, pictures as fills, filters and cut-outs: what paper formats have no words for. */
function isComplex(node: HTMLElement | SVGElement): boolean {
  const { filter, clipPath, backgroundImage } = node.style
  if (filter || clipPath || backgroundImage) return true
  if (node instanceof SVGElement) return node.querySelector('linearGradient, radialGradient, pattern') !== null
  return [...node.querySelectorAll('img')].some(({ style }) => style.filter !== '' || style.opacity !== '')
}

/** The same drawing has the same text, whatever its numbers on the page are. */
function textOf(node: HTMLElement | SVGElement): string {
  const numbers = new Map<string, string>()
  return node.outerHTML.replaceAll(/qrn-kit-pptx-[a-z-]+-\d+/g, (id) => {
    if (!numbers.has(id)) numbers.set(id, `n${numbers.size}`)
    return numbers.get(id)!
  })
}

interface Place {
  readonly width: number
  readonly height: number
  /** Around the part, for what reaches beyond it. */
  readonly margin: number
}

async function drawn(node: HTMLElement | SVGElement, { width, height, margin }: Place): Promise<string> {
  const frame = document.createElement('div')
  const size = { width: width + 2 * margin, height: height + 2 * margin }
  setStyles(frame, { position: 'relative', width: px(size.width), height: px(size.height), overflow: 'hidden' })
  const place = document.createElement('div')
  const [left, top] = [px(margin), px(margin)]
  setStyles(place, { position: 'absolute', left, top, width: px(width), height: px(height) })
  place.append(node.cloneNode(true))
  frame.append(place)
  const canvas = canvasOf(await pictureOf(frame, size), size.width, size.height, SCALE)
  return margin === 0 ? canvas.toDataURL('image/jpeg', 0.9) : canvas.toDataURL()
}

/**
 * Turns what slides paint with gradients, shadows and the like into plain pictures, so that exports which only know flat
 * colours show it too. Text, lines and plain shapes stay as they are. The slides must stand in the page.
 */
export async function flattenPaint(slides: readonly HTMLElement[], signal?: AbortSignal): Promise<void> {
  const kinds = ['slide-background', 'background-window', 'fill-image', 'framed-picture', 'picture-frame', 'layer']
    .map(layer)
    .join(', ')
  // Backgrounds and logos come back on every slide.
  const known = new Map<string, Promise<string>>()
  for (const node of slides.flatMap((slide) => [...slide.querySelectorAll<HTMLElement | SVGElement>(kinds)])) {
    signal?.throwIfAborted()
    if (!node.isConnected || !isComplex(node)) continue
    const { offsetWidth: width, offsetHeight: height } = node instanceof SVGElement ? node.parentElement! : node
    if (width === 0 && height === 0) continue
    const margin = node.matches(layer('slide-background')) ? 0 : MARGIN
    const key = `${width} ${height} ${textOf(node)}`
    const source = known.get(key) ?? drawn(node, { width, height, margin })
    known.set(key, source)
    const picture = new Image()
    picture.alt = ''
    picture.src = await source
    setStyles(picture, {
      position: 'absolute',
      'max-width': 'none',
      left: px(-margin),
      top: px(-margin),
      width: px(width + 2 * margin),
      height: px(height + 2 * margin),
    })
    await picture.decode()
    node.replaceWith(picture)
  }
}
