/*
 * Turns the computed backgrounds of an element into items of a page, or into one canvas where they
 * hold pictures. The style's lists are first resolved into layers with a place and a size on the
 * screen, and all three exported functions start from these. Gradients become rectangles, dashed
 * lines or filled paths; a sole picture can be passed on by its address; other pictures are
 * painted together. CSS lists the topmost layer first, so whatever paints has to go through the
 * layers backwards. Places stay in pixels of the screen until the page's space converts them.
 */
import type { PageItem } from '../plan'
import { type Color, readColor } from './color'
import { cssGradient } from './css-gradients'
import { parts } from './css-lists'
import type { ElementFacts } from './element-facts'
import type { PageSpace } from './page-space'

/**
 * The g flag makes `match` return all colours as whole strings. Names such as "red" aren't found,
 * but computed styles write these as rgb().
 */
const COLOR = /rgba?\([^)]*\)|color\([^)]*\)|#[\da-f]{3,8}\b/gi
/** A share of the room and pixels beside it, as in "calc(100% - 2px)". */
function lengthOf(text: string | undefined, room: number, zoom: number): number {
  // With a room of 80 and a zoom of 1, "calc(100% - 2px)" gives 80 - 2 = 78. Only the pixels are
  // multiplied by the zoom, as the room is measured on the screen already. Text with neither part
  // gives 0.
  const share = /(-?[\d.]+)%/.exec(text ?? '')
  const pixels = /([+-]?)\s*([\d.]+)px/.exec(text ?? '')
  return (share ? (Number(share[1]) / 100) * room : 0) + (pixels ? Number(`${pixels[1]}${pixels[2]}`) * zoom : 0)
}
/**
 * A calc() has spaces of its own, so it's matched whole before the text is split at spaces.
 */
const pair = (text: string): string[] => text.match(/calc\([^)]*\)|\S+/g) ?? []

/** The colour in the middle of a gradient, for what can only have one. */
export function middleColor(image: string): Color | undefined {
  // Of three colours this takes the second, of two the latter, and of none it gives undefined.
  const colors = image.match(COLOR) ?? []
  const middle = colors[Math.floor(colors.length / 2)]
  return middle === undefined ? undefined : readColor(middle)
}

interface BackgroundLayer {
  readonly image: string
  /** On the screen; without a size of its own, that of the element. */
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
  /** Pictures without a size are as large as they are made. */
  readonly isSized: boolean
  readonly isTiled: boolean
}

function layersOf(
  rect: DOMRect,
  { backgroundImage, backgroundSize, backgroundPosition, backgroundRepeat }: CSSStyleDeclaration,
  zoom: number,
): BackgroundLayer[] {
  // CSS repeats lists that are shorter than that of the images, hence the remainders below: with
  // three images and two sizes, the third image gets the first size.
  const [sizes, positions, repeats] = [backgroundSize, backgroundPosition, backgroundRepeat].map(parts)
  return parts(backgroundImage).map((image, index) => {
    const [across, down] = pair(sizes![index % sizes!.length]!)
    const isWhole = across === 'auto' || across === 'cover'
    const width = isWhole ? rect.width : lengthOf(across, rect.width, zoom)
    const height = isWhole || down === undefined || down === 'auto' ? rect.height : lengthOf(down, rect.height, zoom)
    const [x, y] = pair(positions![index % positions!.length]!)
    // A share of a position counts the room that the layer leaves free: a layer 20 wide in a box
    // of 80 stands at 30 for 50%, and ends flush with the box for 100%.
    return {
      image,
      left: rect.left + lengthOf(x, rect.width - width, zoom),
      top: rect.top + lengthOf(y, rect.height - height, zoom),
      width,
      height,
      isSized: across !== 'auto',
      isTiled: !repeats![index % repeats!.length]!.includes('no-repeat'),
    }
  })
}

/** Lines, areas and gradients that an element draws as layers of its background, such as the borders of a sheet's cells. */
export function captureBackgroundLayers(
  rect: DOMRect,
  { style, opacity, zoom }: ElementFacts,
  space: PageSpace,
): PageItem[] {
  if (!style.backgroundImage.includes('-gradient(') || style.backgroundClip === 'text') return []
  const layers = layersOf(rect, style, zoom).flatMap((layer): PageItem[] => {
    const { image, left, top, width, height, isTiled } = layer
    // Pictures may be listed among the gradients and are passed over here. The negated comparison
    // also drops sizes that are NaN.
    if (!image.includes('-gradient(') || !(width > 0 && height > 0)) return []
    // Patterns of small tiles are another matter.
    if (isTiled && (width < rect.width - 1 || height < rect.height - 1)) return []
    const colors = image.match(COLOR) ?? []
    if (image.startsWith('repeating-')) {
      return dashedLine(layer, colors.map(readColor)[0], image, opacity, zoom, space)
    }
    // A gradient between equal colours is a plain area, which needs no shading. The colours are
    // compared as they are written.
    const isPlain = colors.every((color) => color === colors[0])
    const color = isPlain ? readColor(colors[0] ?? '') : undefined
    const place = space.rectangle({ left, top, width, height })
    if (isPlain) return color ? [{ kind: 'rectangle', ...place, fill: color.hex, opacity: opacity * color.alpha }] : []
    // The path is drawn in unzoomed CSS pixels, the unit of the lengths within the gradient, and
    // the transform brings back the zoom: 80 on the screen at a zoom of 2 is 40 here, times 2
    // again.
    const pixel = zoom * space.scale
    const size = { width: width / zoom, height: height / zoom }
    // A gradient that can't be converted is still filled, with its middle colour.
    const fill = cssGradient(image, size) ?? middleColor(image)?.hex
    if (!fill) return []
    return [
      {
        kind: 'path',
        path: `M0 0h${size.width}v${size.height}h${-size.width}Z`,
        transform: [pixel, 0, 0, pixel, place.x, place.top],
        fill,
        fillOpacity: opacity,
        strokeWidth: 0,
        strokeOpacity: 1,
      },
    ]
  })
  // The first layer lies on top.
  return layers.reverse()
}

/**
 * Draws a repeating gradient as one dashed line through the middle of its layer, along the longer
 * side and as thick as the shorter one.
 */
function dashedLine(
  { left, top, width, height }: BackgroundLayer,
  color: Color | undefined,
  image: string,
  opacity: number,
  zoom: number,
  space: PageSpace,
): PageItem[] {
  if (!color) return []
  const isRow = width > height
  const [middleX, middleY] = [left + width / 2, top + height / 2]
  const ends = [...image.matchAll(/([\d.]+)px/g)].map(([, pixels]) => Number(pixels))
  // Stops at 0, 4, 4 and 6 pixels give a dash of 4 and a period of 6, so a gap of 2. Without any
  // lengths it's 1 and 1.
  const [on, all] = [ends.find((end) => end > 0) ?? 1, Math.max(...ends, 2)]
  // Lengths from the style need the zoom as well, unlike the layer's own sides, which are measured
  // on the screen.
  const pixel = zoom * space.scale
  return [
    {
      kind: 'line',
      x1: space.x(isRow ? left : middleX),
      top1: space.y(isRow ? middleY : top),
      x2: space.x(isRow ? left + width : middleX),
      top2: space.y(isRow ? middleY : top + height),
      thickness: (isRow ? height : width) * space.scale,
      color: color.hex,
      dashArray: [on * pixel, (all - on) * pixel],
      opacity: opacity * color.alpha,
    },
  ]
}

/** Dots for a pixel of the screen. */
const SHARPNESS = 3
const MOST_TILES = 20_000

/**
 * Waits until the picture can be drawn. A failure rejects, and ends the drawing of the whole
 * background.
 */
async function load(address: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.src = address
  await image.decode()
  return image
}

/** The address and the place of the only picture in an element's background, if that is all there is to draw. */
export function onlyBackgroundPicture(
  rect: DOMRect,
  { style, zoom }: ElementFacts,
): { readonly address: string; readonly place: DOMRect } | undefined {
  const layers = layersOf(rect, style, zoom).filter(({ image }) => image.startsWith('url('))
  const [layer] = layers
  // The closing quote has to be the same as the opening one, and the s flag lets an address
  // contain line breaks.
  const address = layer && /^url\((["']?)(.*)\1\)$/s.exec(layer.image)?.[2]
  if (!layer || !address || layers.length > 1 || !layer.isSized || style.backgroundSize.includes('auto'))
    return undefined
  if (/cover|contain/.test(style.backgroundSize)) return undefined
  // A repeated picture will do only if a single tile fills the box, give or take a pixel.
  if (layer.isTiled && (layer.width < rect.width - 1 || layer.height < rect.height - 1)) return undefined
  return { address, place: new DOMRect(layer.left, layer.top, layer.width, layer.height) }
}

/** The pictures in an element's background as one, as large as the element; nothing where there are none. */
export async function drawBackgroundPictures(
  rect: DOMRect,
  { style, zoom }: ElementFacts,
): Promise<HTMLCanvasElement | undefined> {
  if (!style.backgroundImage.includes('url(') || !(rect.width > 0 && rect.height > 0)) return undefined
  // Pages may be gone before the pictures are there.
  const layers = layersOf(rect, style, zoom)
  const canvas = document.createElement('canvas')
  canvas.width = Math.ceil(rect.width * SHARPNESS)
  canvas.height = Math.ceil(rect.height * SHARPNESS)
  const context = canvas.getContext('2d')!
  // From here on everything is drawn in pixels of the screen, while the canvas holds three dots
  // for each along both axes.
  context.scale(SHARPNESS, SHARPNESS)
  // Each picture is awaited before the next is drawn, so the first layer is painted last and ends
  // on top.
  for (const layer of layers.toReversed()) {
    const [, , address] = /^url\((["']?)(.*)\1\)$/s.exec(layer.image) ?? []
    if (!address) continue
    const image = await load(address)
    // A picture that reports no size of its own takes that of the element.
    const [width, height] = layer.isSized
      ? [layer.width, layer.height]
      : [image.naturalWidth * zoom || rect.width, image.naturalHeight * zoom || rect.height]
    if (!(width > 0 && height > 0)) continue
    const [left, top] = [layer.left - rect.left, layer.top - rect.top]
    // Keeps tiny tiles from taking too long: tiles of 1 pixel fill a box of 100 by 100 with about
    // 10,201, but for 200 by 200 it would be 40,401 and only one is drawn.
    const isMany = layer.isTiled && (rect.width / width + 1) * (rect.height / height + 1) <= MOST_TILES
    // The additional tile covers the far edge when the first one starts before the box: tiles of
    // 20 from -10 need five to cover 80.
    const [columns, rows] = isMany ? [Math.ceil(rect.width / width) + 1, Math.ceil(rect.height / height) + 1] : [1, 1]
    for (let row = 0; row < rows; row++) {
      for (let column = 0; column < columns; column++) {
        context.drawImage(image, left + column * width, top + row * height, width, height)
      }
    }
  }
  return canvas
}
