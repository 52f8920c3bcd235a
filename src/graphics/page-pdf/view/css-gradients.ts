/*
 * Translates linear and radial gradients of a style sheet into paints made of coordinates, a
 * matrix and stops, for a box whose corner is the origin. The arguments are split at their outer
 * commas, and the first one decides whether a direction or shape precedes the colours. The
 * geometry has to come first, since it yields the length in pixels by which places in px become
 * shares. Undefined from any step means that there is no paint.
 */
import type { GradientPaint, GradientStop } from '../plan'
import { readColor } from './color'
import { parts } from './css-lists'

const COLOR = /^(?:[\w-]+\([^)]*\)|#[\da-f]+)/i

interface Size {
  readonly width: number
  readonly height: number
}

/** Stops as shares of the way, which is `length` pixels long. */
function stopsOf(texts: readonly string[], length: number): GradientStop[] | undefined {
  // A colour with two places becomes two stops, and a part without a colour becomes none.
  const found = texts.flatMap((text) => {
    const color = COLOR.exec(text)?.[0]
    if (color === undefined) return []
    const places = Array.from(text.slice(color.length).matchAll(/(-?[\d.]+)(%|px)/g), ([, number, unit]) =>
      unit === '%' ? Number(number) / 100 : Number(number) / (length || 1),
    )
    return (places.length > 0 ? places : [undefined]).map((offset) => ({ color: readColor(color), offset }))
  })
  if (found.length !== texts.length && found.length < 2) return undefined
  const last = found.length - 1
  let before = 0
  return found.map(({ color, offset }, index) => {
    // Stops without a place of their own lie evenly between their neighbours.
    const next = found.findIndex((one, at) => at > index && one.offset !== undefined)
    const end = next < 0 ? 1 : found[next]!.offset!
    // The rest of the way is shared out among the stops up to the next placed one. With the first
    // at 0 and the fourth at 0.9, the second gets 0.9 / 3 = 0.3 and the third 0.3 + 0.6 / 2 = 0.6.
    const between = index === 0 ? 0 : before + (end - before) / ((next < 0 ? last : next) - index + 1)
    // Offsets never fall: a stop placed before its predecessor moves up to it, and a negative one
    // to 0.
    before = Math.max(before, offset ?? (index === last ? 1 : between))
    // What can't be seen fades from the colour beside it.
    const shown = color ?? found[index + 1]?.color ?? found[index - 1]?.color
    return { offset: before, color: shown?.hex ?? '#000000', opacity: color?.alpha ?? 0 }
  })
}

const SIDES: Readonly<Record<string, number>> = { top: 0, right: 90, bottom: 180, left: 270 }

function linear(first: string, texts: readonly string[], { width, height }: Size): GradientPaint | undefined {
  const isDirected = !COLOR.test(first)
  const sides = /^to (\w+)(?: (\w+))?$/.exec(first)
  const corner = sides?.[2] !== undefined
  const degrees = !isDirected ? 180 : sides ? SIDES[sides[1]!]! : parseFloat(first)
  // Towards a corner the angle depends on the box, so that the middle colour runs through the two
  // other corners. "to top right" in 200 by 100 gives atan2(100, 200), about 26.6 degrees, not 45.
  const angle = corner
    ? Math.atan2((first.includes('right') ? 1 : -1) * height, (first.includes('top') ? 1 : -1) * width)
    : (degrees / 180) * Math.PI
  // Angles count clockwise from the top while y grows downwards, hence the minus.
  const [dx, dy] = [Math.sin(angle), -Math.cos(angle)]
  const half = (Math.abs(dx) * width + Math.abs(dy) * height) / 2
  const [x, y] = [width / 2, height / 2]
  const stops = stopsOf(isDirected ? texts.slice(1) : texts, 2 * half)
  const coordinates = [x - dx * half, y - dy * half, x + dx * half, y + dy * half]
  return stops && { kind: 'linear', coordinates, transform: [1, 0, 0, 1, 0, 0], stops }
}

function radial(first: string, texts: readonly string[], { width, height }: Size): GradientPaint | undefined {
  const isShaped = !COLOR.test(first)
  const [shape = '', place = ''] = isShaped ? first.split(/(?:^|\s)at\s/) : []
  const [left = '50%', top = left === '50%' ? '50%' : '50%'] = place.split(' ').filter(Boolean)
  const at = (text: string, room: number) =>
    text.endsWith('%') ? (parseFloat(text) / 100) * room : text === 'center' ? room / 2 : parseFloat(text)
  const [x, y] = [at(left, width), at(top, height)]
  if (!Number.isFinite(x + y) || /closest|farthest-side/.test(shape)) return undefined
  const [reachX, reachY] = [Math.max(x, width - x), Math.max(y, height - y)]
  const given = Array.from(shape.matchAll(/([\d.]+)px/g), ([, length]) => Number(length))
  // Without given lengths the edge runs through the farthest corner. For an ellipse in the middle
  // of 200 by 100 the reaches are 100 and 50, so the radii are about 141 and 71.
  const [radiusX = 0, radiusY = radiusX] =
    given.length > 0
      ? given
      : shape.includes('circle')
        ? [Math.hypot(reachX, reachY)]
        : [reachX * Math.SQRT2, reachY * Math.SQRT2]
  if (!(radiusX > 0 && radiusY > 0)) return undefined
  const stops = stopsOf(isShaped ? texts.slice(1) : texts, radiusX)
  // The circle has radius 1 around the origin; the matrix stretches it to an ellipse and moves it
  // to its centre.
  return stops && { kind: 'radial', coordinates: [0, 0, 0, 0, 0, 1], transform: [radiusX, 0, 0, radiusY, x, y], stops }
}

/** A gradient of a style sheet for a box of that size, from its corner; nothing for those that repeat, and rare kinds. */
export function cssGradient(image: string, size: Size): GradientPaint | undefined {
  const [, kind, inside] = /^(linear|radial)-gradient\((.*)\)$/s.exec(image) ?? []
  if (kind === undefined || inside === undefined) return undefined
  const texts = parts(inside)
  return kind === 'linear' ? linear(texts[0]!, texts, size) : radial(texts[0]!, texts, size)
}
