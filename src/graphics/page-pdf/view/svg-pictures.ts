/*
 * Makes page items from the parts of a drawing that end up as pictures. Embedded images are loaded
 * and fitted into their place. Shapes with paints that paths can't express are copied into a small
 * drawing of their own, together with the definitions they use, which the browser then paints onto
 * a canvas. Both kinds keep the element's own coordinates and come back as a group whose transform
 * brings them to the page.
 */
import type { ImageItem, PageItem } from '../plan'
import type { ElementFacts } from './element-facts'
import type { PageSpace } from './page-space'
import type { PictureData } from './pictures'
import { svgMatrix } from './svg'
import { referenced } from './svg-gradients'

/** Dots for a point of the page: sharp on paper. */
const DENSITY = 3
/**
 * Limits the canvas of one shape, for example to 4000 by 4000.
 */
const MOST_PIXELS = 16_000_000
const PAINTS = ['fill', 'stroke', 'filter'] as const
const STYLES = [
  'fill',
  'fill-opacity',
  'fill-rule',
  'stroke',
  'stroke-width',
  'stroke-opacity',
  'stroke-dasharray',
  'stroke-linecap',
  'stroke-linejoin',
  'filter',
  'vector-effect',
]

type Loaded = (
  source: string,
) => Promise<{ readonly data: PictureData; readonly width: number; readonly height: number }>

/** A picture within a drawing, fitted into its place as the drawing says. */
export async function captureSvgImage(
  element: SVGImageElement,
  { opacity }: ElementFacts,
  space: PageSpace,
  load: Loaded,
): Promise<PageItem | undefined> {
  const transform = svgMatrix(element, space)
  const source = element.href.baseVal
  const [x, y, width, height] = [element.x, element.y, element.width, element.height].map(
    ({ baseVal }) => baseVal.value,
  )
  if (!transform || !source || !(width! > 0) || !(height! > 0)) return undefined
  // The natural size is kept apart from the data, so that it can't overwrite the size of the place
  // when the item is put together.
  const { data, ...natural } = await load(source)
  const { align, meetOrSlice } = element.preserveAspectRatio.baseVal
  const place = { x: x!, top: y!, width: width!, height: height! }
  let image: ImageItem = { kind: 'image', ...place, ...data, opacity }
  const isFitted = align !== SVGPreserveAspectRatio.SVG_PRESERVEASPECTRATIO_NONE && natural.width > 0
  if (isFitted) {
    const scales = [place.width / natural.width, place.height / natural.height]
    const isFilling = meetOrSlice === SVGPreserveAspectRatio.SVG_MEETORSLICE_SLICE
    // A picture of 200 by 100 in a place of 100 by 100 is scaled by 0.5 to fit, and moves down by
    // 25. To fill the place it keeps scale 1 and starts 50 further left.
    const scale = isFilling ? Math.max(...scales) : Math.min(...scales)
    const size = { width: natural.width * scale, height: natural.height * scale }
    // Drawings here keep pictures in the middle of their place.
    const left = place.x + (place.width - size.width) / 2
    image = { ...image, x: left, top: place.top + (place.height - size.height) / 2, ...size }
  }
  // The clip cuts off what a filling picture has beyond its place.
  return { kind: 'group', transform, clip: place, items: [image] }
}

/** Patterns, filters that a drawing defines and lines in several colours are drawn as pictures. */
export function isPaintedAsPicture(element: SVGGraphicsElement, { style }: ElementFacts): boolean {
  // Gradient fills don't count here. A stroke counts only if its reference leads to an element.
  return (
    style.filter.startsWith('url(') ||
    referenced(element, style.fill)?.tagName === 'pattern' ||
    (style.stroke.startsWith('url(') && referenced(element, style.stroke) !== undefined)
  )
}

/** The definitions that an element uses, and those that they use. */
function definitionsFor(element: SVGElement, found = new Set<Element>()): Set<Element> {
  const texts = [element, ...element.querySelectorAll('*')].flatMap((one) => [
    ...PAINTS.map((name) => getComputedStyle(one).getPropertyValue(name)),
    one.getAttribute('href') ?? '',
  ])
  for (const text of texts) {
    const used = referenced(element, text.startsWith('#') ? `url(${text})` : text)
    // The set is shared by all the nested calls, so definitions that refer to each other don't go
    // round for ever.
    if (!used || found.has(used)) continue
    found.add(used)
    definitionsFor(used as SVGElement, found)
  }
  return found
}

/** One shape of a drawing as the browser paints it. */
export async function captureShapeAsPicture(
  element: SVGGraphicsElement,
  { opacity, style }: ElementFacts,
  space: PageSpace,
  draw: (canvas: HTMLCanvasElement) => Promise<PictureData>,
): Promise<PageItem | undefined> {
  const transform = svgMatrix(element, space)
  const box = element.getBBox()
  if (!transform) return undefined
  // Page units for one unit of the element, measured along its x axis.
  const size = Math.hypot(transform[0], transform[1])
  const keepsLines = style.getPropertyValue('vector-effect') === 'non-scaling-stroke'
  const line = style.stroke === 'none' ? 0 : parseFloat(style.strokeWidth) || 0
  // A line that keeps its width is given in screen pixels, and here it is brought to the element's
  // units: width 2 at a page scale of 0.75 and a size of 1.5 gives 1.
  const stroke = keepsLines ? (line * space.scale) / size : line
  // Filters such as shadows paint beyond the box, so half of its longer side is added all round.
  const around = stroke + (style.filter === 'none' ? 0 : Math.max(box.width, box.height) * 0.5)
  const [x, top] = [box.x - around, box.y - around]
  const [width, height] = [box.width + 2 * around, box.height + 2 * around]
  if (!(width > 0) || !(height > 0)) return undefined

  const copy = element.cloneNode(true) as SVGGraphicsElement
  // The group's matrix already holds the transform, and the item carries the opacity. Left on the
  // copy, both would count twice.
  copy.removeAttribute('transform')
  copy.removeAttribute('opacity')
  // The copy is painted away from the page's style sheets, so computed values are written onto it.
  // References are cut to "#id", since the definitions travel along.
  for (const name of STYLES)
    copy.style.setProperty(name, style.getPropertyValue(name).replace(/url\("[^#"]*#/, 'url("#'))
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  const definitions = svg.appendChild(document.createElementNS(svg.namespaceURI, 'defs'))
  // Gathered from the original element, as computed styles need one that stands in the document.
  definitions.append(...Array.from(definitionsFor(element), (one) => one.cloneNode(true)))
  svg.append(copy)

  const scale = size * DENSITY
  // A box of 2000 by 2000 at size 1 would need 36 million pixels at density 3. The root lowers the
  // factor to 2, which gives 16 million.
  const factor = Math.min(scale, Math.sqrt(MOST_PIXELS / (width * height)))
  // Lines that keep their width do so in pixels of the picture, too.
  if (keepsLines) copy.style.strokeWidth = String(stroke * factor)
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.ceil(width * factor))
  canvas.height = Math.max(1, Math.ceil(height * factor))
  svg.setAttribute('viewBox', `${x} ${top} ${width} ${height}`)
  // Rounding up can change the proportions slightly; the drawing still has to fill the canvas both
  // ways, as the canvas is later laid over the exact box.
  svg.setAttribute('preserveAspectRatio', 'none')
  svg.setAttribute('width', String(canvas.width))
  svg.setAttribute('height', String(canvas.height))
  const image = new Image()
  // An image made this way can't reach into the page, so everything it needs must already be
  // inside the drawing.
  image.src = `data:image/svg+xml,${encodeURIComponent(new XMLSerializer().serializeToString(svg))}`
  await image.decode()
  canvas.getContext('2d')!.drawImage(image, 0, 0)
  const data = await draw(canvas)
  return { kind: 'group', transform, items: [{ kind: 'image', x, top, width, height, ...data, opacity }] }
}
