import type { PageItem } from '../plan'
import { type Color, readColor } from './color'
import type { PageSpace } from './page-space'

/** Parts of a list that commas separate, but not those within brackets. */
function parts(list: string): string[] {
  const found: string[] = []
  let depth = 0
  let start = 0
  for (let index = 0; index <= list.length; index++) {
    const sign = list[index]
    if (sign === '(') depth++
    else if (sign === ')') depth--
    else if ((sign === ',' || sign === undefined) && depth === 0) {
      found.push(list.slice(start, index).trim())
      start = index + 1
    }
  }
  return found
}

const COLOR = /rgba?\([^)]*\)|color\([^)]*\)|#[\da-f]{3,8}\b/gi
/** A share of the room and pixels beside it, as in "calc(100% - 2px)". */
function lengthOf(text: string | undefined, room: number): number {
  const share = /(-?[\d.]+)%/.exec(text ?? '')
  const pixels = /([+-]?)\s*([\d.]+)px/.exec(text ?? '')
  return (share ? (Number(share[1]) / 100) * room : 0) + (pixels ? Number(`${pixels[1]}${pixels[2]}`) : 0)
}
const pair = (text: string): string[] => text.match(/calc\([^)]*\)|\S+/g) ?? []

/** The colour in the middle of a gradient, for what can only have one. */
export function middleColor(image: string): Color | undefined {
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
): BackgroundLayer[] {
  const [sizes, positions, repeats] = [backgroundSize, backgroundPosition, backgroundRepeat].map(parts)
  return parts(backgroundImage).map((image, index) => {
    const [across, down] = pair(sizes![index % sizes!.length]!)
    const isWhole = across === 'auto' || across === 'cover'
    const width = isWhole ? rect.width : lengthOf(across, rect.width)
    const height = isWhole || down === undefined || down === 'auto' ? rect.height : lengthOf(down, rect.height)
    const [x, y] = pair(positions![index % positions!.length]!)
    return {
      image,
      left: rect.left + lengthOf(x, rect.width - width),
      top: rect.top + lengthOf(y, rect.height - height),
      width,
      height,
      isSized: across !== 'auto',
      isTiled: !repeats![index % repeats!.length]!.includes('no-repeat'),
    }
  })
}

/**
 * Lines and areas that an element draws as layers of its background, such as the borders of a sheet's cells. Gradients of
 * several colours are painted in the one of their middle.
 */
export function captureBackgroundLayers(
  rect: DOMRect,
  style: CSSStyleDeclaration,
  opacity: number,
  space: PageSpace,
): PageItem[] {
  if (!style.backgroundImage.includes('linear-gradient(') || style.backgroundClip === 'text') return []
  const layers = layersOf(rect, style).flatMap((layer): PageItem[] => {
    const { image, left, top, width, height, isTiled } = layer
    if (!image.includes('linear-gradient(')) return []
    // Patterns of small tiles are another matter.
    if (isTiled && (width < rect.width - 1 || height < rect.height - 1)) return []
    const stops = (image.match(COLOR) ?? []).map(readColor)
    const isDashed = image.startsWith('repeating-')
    const color = isDashed ? stops[0] : stops[Math.floor(stops.length / 2)]
    if (!color || color.alpha === 0 || !(width > 0 && height > 0)) return []
    const paint = { opacity: opacity * color.alpha }
    if (!isDashed) {
      return [{ kind: 'rectangle', ...space.rectangle({ left, top, width, height }), fill: color.hex, ...paint }]
    }
    const isRow = width > height
    const [middleX, middleY] = [left + width / 2, top + height / 2]
    const ends = [...image.matchAll(/([\d.]+)px/g)].map(([, pixels]) => Number(pixels))
    const [on, all] = [ends.find((end) => end > 0) ?? 1, Math.max(...ends, 2)]
    return [
      {
        kind: 'line',
        x1: space.x(isRow ? left : middleX),
        top1: space.y(isRow ? middleY : top),
        x2: space.x(isRow ? left + width : middleX),
        top2: space.y(isRow ? middleY : top + height),
        thickness: (isRow ? height : width) * space.scale,
        color: color.hex,
        dashArray: [on * space.scale, (all - on) * space.scale],
        ...paint,
      },
    ]
  })
  // The first layer lies on top.
  return layers.reverse()
}

/** Dots for a pixel of the screen. */
const SHARPNESS = 3
const MOST_TILES = 20_000

async function load(address: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.src = address
  await image.decode()
  return image
}

/** The pictures in an element's background as one, as large as the element; nothing where there are none. */
export async function drawBackgroundPictures(
  rect: DOMRect,
  style: CSSStyleDeclaration,
): Promise<HTMLCanvasElement | undefined> {
  if (!style.backgroundImage.includes('url(') || !(rect.width > 0 && rect.height > 0)) return undefined
  const canvas = document.createElement('canvas')
  canvas.width = Math.ceil(rect.width * SHARPNESS)
  canvas.height = Math.ceil(rect.height * SHARPNESS)
  const context = canvas.getContext('2d')!
  context.scale(SHARPNESS, SHARPNESS)
  for (const layer of layersOf(rect, style).toReversed()) {
    const [, , address] = /^url\((["']?)(.*)\1\)$/s.exec(layer.image) ?? []
    if (!address) continue
    const image = await load(address)
    const [width, height] = layer.isSized
      ? [layer.width, layer.height]
      : [image.naturalWidth || rect.width, image.naturalHeight || rect.height]
    if (!(width > 0 && height > 0)) continue
    const [left, top] = [layer.left - rect.left, layer.top - rect.top]
    const isMany = layer.isTiled && (rect.width / width + 1) * (rect.height / height + 1) <= MOST_TILES
    const [columns, rows] = isMany ? [Math.ceil(rect.width / width) + 1, Math.ceil(rect.height / height) + 1] : [1, 1]
    for (let row = 0; row < rows; row++) {
      for (let column = 0; column < columns; column++) {
        context.drawImage(image, left + column * width, top + row * height, width, height)
      }
    }
  }
  return canvas
}
