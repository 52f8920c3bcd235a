import type { PageItem } from '../plan'
import { readColor } from './color'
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

/**
 * Lines and areas that an element draws as layers of its background, such as the borders of a sheet's cells. Gradients of
 * several colours are painted in the one of their middle.
 */
export function captureBackgroundLayers(
  rect: DOMRect,
  { backgroundImage, backgroundSize, backgroundPosition, backgroundRepeat }: CSSStyleDeclaration,
  opacity: number,
  space: PageSpace,
): PageItem[] {
  if (backgroundImage === 'none' || !backgroundImage.includes('linear-gradient(')) return []
  const [sizes, positions, repeats] = [backgroundSize, backgroundPosition, backgroundRepeat].map(parts)
  const layers = parts(backgroundImage).flatMap((image, index): PageItem[] => {
    if (!image.includes('linear-gradient(')) return []
    const [across, down] = pair(sizes![index % sizes!.length]!)
    const isWhole = across === 'auto' || across === 'cover'
    const width = isWhole ? rect.width : lengthOf(across, rect.width)
    const height = isWhole || down === undefined || down === 'auto' ? rect.height : lengthOf(down, rect.height)
    const isTiled = !repeats![index % repeats!.length]!.includes('no-repeat')
    // Patterns of small tiles are another matter.
    if (isTiled && (width < rect.width - 1 || height < rect.height - 1)) return []
    const [x, y] = pair(positions![index % positions!.length]!)
    const left = rect.left + lengthOf(x, rect.width - width)
    const top = rect.top + lengthOf(y, rect.height - height)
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
