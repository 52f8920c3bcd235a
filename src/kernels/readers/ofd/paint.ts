/*
 * Turns a colour element into what an SVG fill or stroke needs: a value and an opacity. Plain
 * colours become hex values directly. Gradients, patterns and shaded triangles become shared
 * elements, which the caller's tools store under an id that the value then points to. Colour
 * conversion and the drawing of pattern cells are left to those tools as well.
 */
import { toDataUrl } from '@/ooxml'
import { encodePng } from '@/graphics/pictures'
import {
  type ColourStop,
  type Colours,
  colourStops,
  hex,
  type ShadedPoint,
  shadedTriangles,
  shadingPoint,
} from './colours'
import { matrixOf, matrixText, short } from './geometry'
import { attribute, child, numberOf, type OfdElement } from './markup'

/** How a line or an area is painted, for the attributes of an element. */
export interface Paint {
  /**
   * Either a hex colour or a reference such as url(#id) to a shared element.
   */
  readonly value: string
  /** From 0 to 1. */
  readonly alpha: number
}

export interface PaintTools {
  readonly colours: Colours
  /** Device pixels per unit of the object, for what becomes a small picture. */
  readonly density: number
  /** Keeps a shared element and gives its id. */
  define(make: (id: string) => string): string
  /** The content of a pattern's cell. */
  drawCell(cell: OfdElement): string
}

/** Nothing for a colour that isn't there. */
export function readPaint(colour: OfdElement | undefined, tools: PaintTools): Paint | undefined {
  if (!colour) return undefined
  // If several are present, the first in the order axial, radial, pattern, triangles wins; a plain
  // colour is used only when there is none of them.
  const [axial, radial, pattern] = [child(colour, 'AxialShd'), child(colour, 'RadialShd'), child(colour, 'Pattern')]
  // One of the names is often misspelt.
  const corners = child(colour, 'GouraudShd') ?? child(colour, 'LaGouraudShd') ?? child(colour, 'LaGourandShd')
  // The colour's own alpha applies to the whole shading, on top of the opacity of single stops or
  // corners.
  const shared = (id: string): Paint => ({ value: `url(#${id})`, alpha: alphaOf(colour) })
  if (axial) return shared(tools.define((id) => axialGradient(id, axial, tools.colours)))
  if (radial) return shared(tools.define((id) => radialGradient(id, radial, tools.colours)))
  if (pattern) return shared(tools.define((id) => repeatedCell(id, pattern, tools)))
  if (corners) {
    const triangles = shadedTriangles(corners, tools.colours)
    // Without a single triangle there is no paint at all, not a fallback to a plain colour.
    return triangles.length ? shared(tools.define((id) => shadedPicture(id, triangles, tools.density))) : undefined
  }
  const { rgb, alpha } = tools.colours.plain(colour)
  return { value: hex(rgb), alpha }
}

/**
 * Alpha runs from 0 to 255 and is opaque when absent: 51 gives 0.2, and 300 is held at 1.
 */
const alphaOf = (colour: OfdElement) => Math.min(255, Math.max(0, numberOf(attribute(colour, 'Alpha')) ?? 255)) / 255

const stopElements = (stops: readonly ColourStop[]) =>
  stops
    .map(({ at, rgb, alpha }) => {
      const opacity = alpha < 1 ? ` stop-opacity="${short(alpha)}"` : ''
      return `<stop offset="${short(at)}" stop-color="${hex(rgb)}"${opacity}/>`
    })
    .join('')

function axialGradient(id: string, shading: OfdElement, colours: Colours): string {
  const [x1, y1] = shadingPoint(shading, 'StartPoint')
  const [x2, y2] = shadingPoint(shading, 'EndPoint')
  const stops = colourStops(shading, colours, Math.hypot(x2 - x1, y2 - y1))
  const line = `x1="${short(x1)}" y1="${short(y1)}" x2="${short(x2)}" y2="${short(y2)}"`
  return `<linearGradient id="${id}" gradientUnits="userSpaceOnUse" ${line}>${stopElements(stops)}</linearGradient>`
}

function radialGradient(id: string, shading: OfdElement, colours: Colours): string {
  const number = (name: string) => numberOf(attribute(shading, name)) ?? 0
  const start = { point: shadingPoint(shading, 'StartPoint'), radius: number('StartRadius') }
  const end = { point: shadingPoint(shading, 'EndPoint'), radius: number('EndRadius') }
  // SVG counts stops outwards, from the focal circle to the outer one. For a shading that shrinks,
  // the circles are swapped and the stops turned round: from radius 10 to 4, a stop at 0.25 ends
  // up at 0.75. Reversing the list as well keeps the offsets ascending.
  const isInward = end.radius < start.radius
  const [inner, outer] = isInward ? [end, start] : [start, end]
  const along = colourStops(shading, colours, Math.abs(end.radius - start.radius))
  const stops = isInward ? along.toReversed().map((stop) => ({ ...stop, at: 1 - stop.at })) : along
  const [x, y] = outer.point
  // The ratio of the ellipse's axes: an eccentricity of 0.6 gives 0.8. The cap keeps the root
  // above zero, since at 1 the ellipse would collapse to a line and beyond it the result would be
  // NaN.
  const flatness = Math.sqrt(1 - Math.min(0.999, number('Eccentricity')) ** 2)
  // Transforms apply from right to left: the centre goes to the origin, the circle is flattened
  // and turned there, then moved back.
  const turned = `translate(${short(x)} ${short(y)}) rotate(${short(number('Angle'))}) scale(1 ${short(flatness)})`
  const shape = flatness < 1 ? ` gradientTransform="${turned} translate(${short(-x)} ${short(-y)})"` : ''
  const circle = `cx="${short(x)}" cy="${short(y)}" r="${short(outer.radius)}"`
  const focus = `fx="${short(inner.point[0])}" fy="${short(inner.point[1])}" fr="${short(inner.radius)}"`
  return `<radialGradient id="${id}" gradientUnits="userSpaceOnUse" ${circle} ${focus}${shape}>${stopElements(stops)}</radialGradient>`
}

function repeatedCell(id: string, pattern: OfdElement, { drawCell }: PaintTools): string {
  const number = (name: string) => numberOf(attribute(pattern, name)) ?? 0
  // A size or step of 0 counts as absent, so that the tile never gets a width or height of zero
  // from it.
  const [width, height] = [number('Width') || 1, number('Height') || 1]
  const [stepX, stepY] = [number('XStep') || width, number('YStep') || height]
  const cell = child(pattern, 'CellContent')
  const content = cell ? drawCell(cell) : ''
  const reflect = attribute(pattern, 'ReflectMethod') ?? 'Normal'
  const [isRow, isColumn] = [/^(Row|RowAndColumn)$/.test(reflect), /^(Column|RowAndColumn)$/.test(reflect)]
  // Flips the cell into the next step. With a width of 10 and a step of 12, x becomes 22 - x, so
  // the cell from 0 to 10 lands on 12 to 22 and keeps the gap of 2.
  const mirrored = (x: boolean, y: boolean) =>
    `<g transform="matrix(${x ? -1 : 1} 0 0 ${y ? -1 : 1} ${x ? short(stepX + width) : 0} ${y ? short(stepY + height) : 0})">${content}</g>`
  const cells = [
    content,
    ...(isRow ? [mirrored(true, false)] : []),
    ...(isColumn ? [mirrored(false, true)] : []),
    ...(isRow && isColumn ? [mirrored(true, true)] : []),
  ]
  const matrix = matrixOf(attribute(pattern, 'CTM'))
  const place = matrix ? ` patternTransform="${matrixText(matrix)}"` : ''
  // A mirrored direction needs room for the cell and its reflection, so the tile spans two steps
  // there.
  const size = `width="${short(stepX * (isRow ? 2 : 1))}" height="${short(stepY * (isColumn ? 2 : 1))}"`
  return `<pattern id="${id}" patternUnits="userSpaceOnUse" ${size}${place}>${cells.join('')}</pattern>`
}

const mostPixels = 512

/** Triangles whose corners have colours, as a small picture: SVG has no such shading. */
function shadedPicture(id: string, triangles: readonly ShadedPoint[][], density: number): string {
  const points = triangles.flat()
  const [left, top] = [Math.min(...points.map(({ x }) => x)), Math.min(...points.map(({ y }) => y))]
  // The lower bound avoids division by zero when all corners share one x or y.
  const width = Math.max(1e-3, Math.max(...points.map(({ x }) => x)) - left)
  const height = Math.max(1e-3, Math.max(...points.map(({ y }) => y)) - top)
  // The longer side is limited to about 512 pixels: an area of 100 by 50 at density 10 is scaled
  // by 5.12 instead, to 512 by 256.
  const scale = Math.min(density, mostPixels / Math.max(width, height))
  const [across, down] = [Math.max(1, Math.ceil(width * scale)), Math.max(1, Math.ceil(height * scale))]
  // Four bytes per pixel, all zero at first, so whatever no triangle covers stays transparent.
  const pixels = new Uint8Array(across * down * 4)
  for (const triangle of triangles) {
    const [a, b, c] = triangle.map((point) => ({
      ...point,
      x: ((point.x - left) / width) * across,
      y: ((point.y - top) / height) * down,
    })) as [ShadedPoint, ShadedPoint, ShadedPoint]
    // Twice the area, with a sign that depends on the corners' direction. The weights below are
    // divided by it, which cancels the sign, so either direction works. Corners on one line give 0
    // and are skipped.
    const area = (b.x - a.x) * (c.y - a.y) - (c.x - a.x) * (b.y - a.y)
    if (!area) continue
    const [firstX, lastX] = [Math.min(a.x, b.x, c.x), Math.max(a.x, b.x, c.x)]
    const [firstY, lastY] = [Math.min(a.y, b.y, c.y), Math.max(a.y, b.y, c.y)]
    for (let y = Math.floor(firstY); y < Math.min(down, lastY); y++) {
      for (let x = Math.floor(firstX); x < Math.min(across, lastX); x++) {
        const [px, py] = [x + 0.5, y + 0.5]
        // Weights of the corners at the pixel's centre, adding up to 1. At corner b the second is
        // 1 and the others 0; inside the triangle none is negative.
        const second = ((px - a.x) * (c.y - a.y) - (c.x - a.x) * (py - a.y)) / area
        const third = ((b.x - a.x) * (py - a.y) - (px - a.x) * (b.y - a.y)) / area
        const first = 1 - second - third
        // A little over the edge, so that neighbours meet.
        if (Math.min(first, second, third) < -0.05) continue
        const at = (y * across + x) * 4
        // Weights may lie slightly outside 0 to 1 because of the tolerance above. Without the
        // clamp, a value such as 256 would wrap round to 0 in the byte array.
        const mixed = (p: number, q: number, r: number) =>
          Math.min(255, Math.max(0, first * p + second * q + third * r))
        for (let channel = 0; channel < 3; channel++) {
          pixels[at + channel] = mixed(a.rgb[channel]!, b.rgb[channel]!, c.rgb[channel]!)
        }
        pixels[at + 3] = mixed(a.alpha * 255, b.alpha * 255, c.alpha * 255)
      }
    }
  }
  const url = toDataUrl(encodePng(pixels, across, down), 'image/png')
  const box = `x="${short(left)}" y="${short(top)}" width="${short(width)}" height="${short(height)}"`
  // Pixel counts were rounded up, so the picture's proportions may differ a little from the box;
  // it is stretched to fill it exactly.
  const picture = `<image width="${short(width)}" height="${short(height)}" preserveAspectRatio="none" href="${url}"/>`
  return `<pattern id="${id}" patternUnits="userSpaceOnUse" ${box}>${picture}</pattern>`
}
