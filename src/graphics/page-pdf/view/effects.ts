import type { GroupItem, ImageItem, PageItem, Rectangle } from '../plan'
import { drawItems } from './draw-plan'
import { readColor } from './color'
import { parts } from './css-lists'

/** Dots for a point of the page: sharp on paper, and fewer for what is blurred anyway. */
const DENSITY = 3
const BLURRED_DENSITY = 1.5
const LIT_DENSITY = 2
const MOST_PIXELS = 12_000_000

/** What a style does to an element after it is painted; nothing for most. */
export interface Effects {
  /** Functions of "filter", their lengths in pixels. */
  readonly filters: readonly string[]
  readonly blend?: GroupItem['blend']
  /** Its colours are added to those below, for which paper formats have no words. */
  readonly isLight?: boolean
  readonly reflection?: string
  readonly mask?: string
}

const BLENDS: Readonly<Record<string, GroupItem['blend']>> = {
  multiply: 'Multiply',
  screen: 'Screen',
  darken: 'Darken',
  lighten: 'Lighten',
  overlay: 'Overlay',
}

/** Functions of a list that blanks separate, but not those within brackets. */
const functionsOf = (value: string): string[] => value.match(/[\w-]+\((?:[^()"]|"[^"]*"|\([^()]*\))*\)/g) ?? []

export function effectsOf(style: CSSStyleDeclaration): Effects | undefined {
  const { filter, mixBlendMode } = style
  const reflection = style.getPropertyValue('-webkit-box-reflect')
  const mask = style.maskImage
  const isReflected = reflection !== '' && reflection !== 'none'
  const isMasked = mask?.includes('gradient(') ?? false
  if (filter === 'none' && mixBlendMode === 'normal' && !isReflected && !isMasked) return undefined
  const blend = BLENDS[mixBlendMode]
  return {
    filters: filter === 'none' ? [] : functionsOf(filter),
    ...(blend && { blend }),
    ...(mixBlendMode === 'plus-lighter' && { isLight: true }),
    ...(isReflected && { reflection }),
    ...(isMasked && { mask }),
  }
}

const isShadow = (one: string) => one.startsWith('drop-shadow(')
const lengthsOf = (text: string) => Array.from(text.matchAll(/(-?[\d.]+)px/g), ([, length]) => Math.abs(Number(length)))
/** How far the effects of a filter reach beyond what is painted, in pixels. */
const reachOf = (filters: readonly string[]) =>
  filters.reduce((sum, one) => sum + 3 * lengthsOf(one).reduce((most, length) => Math.max(most, length), 0), 0)

interface Drawing {
  readonly canvas: HTMLCanvasElement
  readonly context: CanvasRenderingContext2D
  /** Where the canvas lies on the page, in points. */
  readonly place: Rectangle
  readonly density: number
}

function canvasOn(place: Rectangle, wanted: number): Drawing | undefined {
  const density = Math.min(wanted, Math.sqrt(MOST_PIXELS / (place.width * place.height)))
  const canvas = document.createElement('canvas')
  canvas.width = Math.ceil(place.width * density)
  canvas.height = Math.ceil(place.height * density)
  const context = canvas.getContext('2d', { willReadFrequently: true })
  return context && canvas.width > 0 && canvas.height > 0 ? { canvas, context, place, density } : undefined
}

async function paint(items: readonly PageItem[], place: Rectangle, wanted: number): Promise<Drawing | undefined> {
  const drawing = canvasOn(place, wanted)
  if (!drawing) return undefined
  const { context, density } = drawing
  context.scale(density, density)
  context.translate(-place.x, -place.top)
  await drawItems(context, items)
  context.resetTransform()
  return drawing
}

const grown = ({ x, top, width, height }: Rectangle, by: number): Rectangle => ({
  x: x - by,
  top: top - by,
  width: width + 2 * by,
  height: height + 2 * by,
})

const NO_BYTES = new Uint8Array()
const pictureOf = ({ canvas, place, density }: Drawing): ImageItem => ({
  kind: 'image',
  x: place.x,
  top: place.top,
  width: canvas.width / density,
  height: canvas.height / density,
  bytes: NO_BYTES,
  mimeType: 'image/png',
  canvas,
  opacity: 1,
})

/**
 * Only the shadows that painted things throw, not the things themselves, which stay letters and shapes. `pixel`: points
 * of the page for a pixel of the filter.
 */
export async function shadowsOf(
  items: readonly PageItem[],
  bounds: Rectangle,
  filters: readonly string[],
  pixel: number,
): Promise<ImageItem | undefined> {
  const isBlurred = filters.every((one) => (lengthsOf(one).at(-1) ?? 0) > 1)
  const place = grown(bounds, reachOf(filters) * pixel)
  const source = await paint(items, place, isBlurred ? BLURRED_DENSITY : DENSITY)
  const shadow = source && canvasOn(place, source.density)
  if (!source || !shadow) return undefined
  const { context, density, canvas } = shadow
  const scaled = (text: string) => text.replace(/(-?[\d.]+)px/g, (_, length) => `${Number(length) * pixel * density}px`)
  // Each shadow falls into the picture from things that stand outside of it; later ones also fall from earlier ones.
  for (let index = filters.length - 1; index >= 0; index--) {
    const [own, ...later] = filters.slice(index).map(scaled)
    const far = canvas.width + 10
    context.filter = [own!.replace(/(-?[\d.]+)px/, (_, length) => `${Number(length) + far}px`), ...later].join(' ')
    context.drawImage(source.canvas, -far, 0)
  }
  return pictureOf(shadow)
}

/** Shadows of letters as the functions of a filter. */
export const textShadowFilters = (value: string): string[] =>
  parts(value).map((one) => {
    const color = /^[\w-]*\([^)]*\)|^#\w+|^[a-z]+/.exec(one)?.[0] ?? 'black'
    const [x = '0', y = '0', blur = '0'] = Array.from(
      one.slice(color.length).matchAll(/-?[\d.]+/g),
      ([length]) => length,
    )
    return `drop-shadow(${color} ${x}px ${y}px ${Number(blur) / 2}px)`
  })

const toUrl = (canvas: HTMLCanvasElement) => canvas.toDataURL()

function filtered({ canvas, density, place }: Drawing, filters: readonly string[]): Drawing {
  const changed = canvasOn(place, density)!
  changed.context.filter = filters.join(' ')
  changed.context.drawImage(canvas, 0, 0)
  return changed
}

/** What is painted, as a style sheet changes it afterwards. Browsers apply all of them to a picture within a picture. */
async function restyled(drawing: Drawing, styles: string): Promise<Drawing> {
  const { canvas, density, place } = drawing
  const [width, height] = [canvas.width, canvas.height]
  const image = new Image()
  image.src = `data:image/svg+xml,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><foreignObject width="100%" height="100%">` +
      `<img xmlns="http://www.w3.org/1999/xhtml" alt="" src="${toUrl(canvas)}" style="display:block;width:${width}px;height:${height}px;${styles.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;')}"/>` +
      `</foreignObject></svg>`,
  )}`
  await image.decode()
  const changed = canvasOn(place, density)!
  changed.context.drawImage(image, 0, 0)
  return changed
}

/** A mirror image below what is painted, as "-webkit-box-reflect" draws it. */
async function reflected(items: readonly PageItem[], box: Rectangle, reflection: string, pixel: number) {
  const drawing = await paint(items, box, DENSITY)
  if (!drawing) return undefined
  const { density, canvas } = drawing
  const gradient = /(?:linear-gradient|-webkit-gradient)\(.*\)/.exec(reflection)?.[0]
  const veiled = gradient ? await restyled(drawing, `mask-image:${gradient}`) : drawing
  const turned = canvasOn(box, density)!
  turned.context.setTransform(1, 0, 0, -1, 0, canvas.height)
  turned.context.drawImage(veiled.canvas, 0, 0)
  const gap = Array.from(reflection.split('gradient(')[0]!.matchAll(/(-?)\s*([\d.]+)px/g)).reduce(
    (sum, [, sign, length]) => sum + Number(`${sign}${length}`),
    0,
  )
  const picture = pictureOf(turned)
  return { ...picture, top: box.top + box.height + gap * pixel }
}

export interface EffectPlace {
  /** Around all that is painted. */
  readonly bounds: Rectangle
  /** The element's own box. */
  readonly box: Rectangle
  /** Points of the page for a pixel of the element's style. */
  readonly pixel: number
}

/** What paper formats have no words for becomes a picture; letters and shapes that only throw shadows stay what they are. */
export async function withEffects(
  items: readonly PageItem[],
  { filters, blend, reflection, mask }: Effects,
  { bounds, box, pixel }: EffectPlace,
): Promise<readonly PageItem[]> {
  let painted = items
  if (painted.length === 0 || !(bounds.width > 0 && bounds.height > 0)) return painted
  if (mask || !filters.every(isShadow)) {
    const isBlurred = !mask && filters.some((one) => one.startsWith('blur('))
    const place = mask ? box : grown(bounds, reachOf(filters) * pixel)
    const drawing = await paint(painted, place, isBlurred ? BLURRED_DENSITY : DENSITY)
    if (!drawing) return painted
    const scaled = (text: string) =>
      text.replace(/(-?[\d.]+)px/g, (_, length) => `${Number(length) * pixel * drawing.density}px`)
    const scaledFilters = filters.map((one) => (one.startsWith('url(') ? one : scaled(one)))
    const isPlain = !mask && !filters.some((one) => one.startsWith('url('))
    const styles = [
      filters.length > 0 && `filter:${scaledFilters.join(' ')}`,
      mask && `mask-image:${scaled(mask)};mask-composite:intersect`,
    ]
    const changed = isPlain ? filtered(drawing, scaledFilters) : restyled(drawing, styles.filter(Boolean).join(';'))
    painted = [pictureOf(await changed)]
  } else if (filters.length > 0) {
    const shadow = await shadowsOf(painted, bounds, filters, pixel)
    if (shadow) painted = [shadow, ...painted]
  }
  if (reflection) {
    const mirror = await reflected(items, box, reflection, pixel)
    if (mirror) painted = [mirror, ...painted]
  }
  return blend ? [{ kind: 'group', blend, items: painted }] : painted
}

/** Light and what it falls on, as one picture. */
export async function lightened(
  light: readonly PageItem[],
  below: readonly PageItem[],
  bounds: Rectangle,
): Promise<readonly PageItem[]> {
  if (!(bounds.width > 0 && bounds.height > 0)) return []
  const [added, drawing] = [await paint(light, bounds, LIT_DENSITY), await paint(below, bounds, LIT_DENSITY)]
  if (!added || !drawing) return light
  drawing.context.globalCompositeOperation = 'lighter'
  drawing.context.drawImage(added.canvas, 0, 0)
  return [pictureOf(drawing)]
}

/** The shadow that a box throws on what is around it. */
export async function boxShadow(value: string, box: Rectangle, pixel: number): Promise<ImageItem[]> {
  const found = parts(value).filter((one) => !one.endsWith('inset'))
  const shadows = found.map(async (one) => {
    const color = readColor(/^[\w-]+\([^)]*\)/.exec(one)?.[0] ?? '')
    if (!color) return undefined
    const lengths = Array.from(one.replace(/^[\w-]+\([^)]*\)/, '').matchAll(/(-?[\d.]+)px/g), ([, length]) =>
      Number(length),
    )
    const [x = 0, y = 0, blur = 0, spread = 0] = lengths.map((length) => length * pixel)
    const drawing = canvasOn(
      grown(box, Math.abs(x) + Math.abs(y) + 2 * blur + Math.max(0, spread)),
      blur ? BLURRED_DENSITY : DENSITY,
    )
    if (!drawing) return undefined
    const { context, density, place } = drawing
    context.scale(density, density)
    context.translate(-place.x, -place.top)
    context.fillStyle = color.hex
    context.globalAlpha = color.alpha
    if (blur) context.filter = `blur(${(blur / 2) * density}px)`
    const shape = grown(box, spread)
    context.fillRect(shape.x + x, shape.top + y, shape.width, shape.height)
    context.filter = 'none'
    context.globalAlpha = 1
    context.globalCompositeOperation = 'destination-out'
    context.fillRect(box.x, box.top, box.width, box.height)
    return pictureOf(drawing)
  })
  return (await Promise.all(shadows)).filter((one) => one !== undefined)
}
