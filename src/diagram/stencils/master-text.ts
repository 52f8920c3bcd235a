import {
  formatPathData,
  parsePathData,
  type PathSegment,
  pathBounds,
  type Point,
  type ShapeGeometry,
  type ShapeGeometryPath,
  type ShapeTextSlot,
  transformPath,
} from '../model'
import { outlinePath } from './outlines'

/**
 * Masters by stencil, a line for each: `numbers | names | width height in inches | outline | text slots`.
 *
 * - Numbers and names separated by "/" are several masters with one outline.
 * - ";" separates the sections of an outline. "~" begins one that is only a line, "^" one in the accent colour, "=" one in
 *   the colour of the part before it.
 * - Slots are `columns rows x y width height texts`, texts separated by "/" with the last one repeated; "*" is the
 *   master's name without its number.
 */
export type MasterTexts = Readonly<Record<string, string>>

/** How filled parts are coloured: by the element itself, or each part in a colour of its own, which may let others show. */
export type MasterPaint = 'own' | 'parts' | 'sheer'

export interface Master {
  readonly id: number
  readonly name: string
  readonly width: number
  readonly height: number
  readonly geometry: ShapeGeometry
  readonly connectionPoints: readonly Point[]
}

const PIXELS = 96
const ACCENT = '#d9eaf7'
const LINE = '#44546a'
const SHADES: Readonly<Record<string, Pick<ShapeGeometryPath, 'fill' | 'fillOpacity'>>> = {
  '+': { fill: '#ffffff', fillOpacity: 0.45 },
  '-': { fill: '#000000', fillOpacity: 0.22 },
}
const PART_COLORS = [
  ['#cfe0f3', '#2f6299'],
  ['#d3ebd6', '#3b7d50'],
  ['#fce8b4', '#9a6b00'],
  ['#f8d2c6', '#b1502f'],
  ['#e0d5f1', '#6a4fa3'],
  ['#c9e9e8', '#23787c'],
] as const

export function readMasters(
  lines: string,
  size: readonly [width: number, height: number],
  paint: MasterPaint = 'own',
): Master[] {
  return lines
    .trim()
    .split('\n')
    .flatMap((line) => {
      const [numbers = '', names = '', own = '', outline = '', slots = ''] = line.split('|').map((one) => one.trim())
      const [wide, high] = own ? own.split(' ').map(Number) : size
      const [width, height] = [wide! * PIXELS, high! * PIXELS]
      const ids = numbers.split('/')
      return ids.map((id, index): Master => {
        const name = ids.length > 1 ? names.split('/')[index]! : names
        const sections = readSections(outline, index + 1)
        const textSlots = readSlots(slots, name, width, height)
        return {
          id: Number(id),
          name,
          width,
          height,
          geometry: {
            // A line stands in the middle of the box that it gets on a page.
            ...(!width && { minX: -0.5 }),
            ...(!height && { minY: -0.5 }),
            width: width || 1,
            height: height || 1,
            paths: pathsOf(sections, paint, [width / 100, height / 100]),
            ...(textSlots.length && { textSlots }),
          },
          connectionPoints: connectionPointsOf(sections.flatMap(({ segments }) => segments)),
        }
      })
    })
}

interface Section {
  /** "~", "^", "=", "+", "-" or nothing. */
  readonly sign: string
  readonly segments: readonly PathSegment[]
}

function readSections(outline: string, place: number): Section[] {
  const sections = outline.replaceAll(/ra\(([^)]*)\)/g, 'ab($1);+ab($1);ri($1);-ri($1);pl($1)').split(';')
  return sections.flatMap((text) => {
    const sign = /^[~^=+-]/.exec(text)?.[0] ?? ''
    const segments = parsePathData(outlinePath(text.slice(sign.length), place))
    return segments.length ? { sign, segments } : []
  })
}

function pathsOf(
  sections: readonly Section[],
  paint: MasterPaint,
  [scaleX, scaleY]: readonly [number, number],
): ShapeGeometryPath[] {
  const pathData = (segments: readonly PathSegment[]) =>
    formatPathData(transformPath(segments, [scaleX, 0, 0, scaleY, 0, 0]))
  if (paint === 'own') {
    return sections.map(({ sign, segments }) => ({
      d: pathData(segments),
      ...(sign === '~' && { noFill: true }),
      ...(sign === '^' && { fill: ACCENT }),
      ...SHADES[sign],
    }))
  }
  let color = -1
  return sections.flatMap(({ sign, segments }): ShapeGeometryPath[] => {
    if (sign === '~') return [{ d: pathData(segments), noFill: true, stroke: LINE }]
    if (sign === '^') return [{ d: pathData(segments), fill: '#ffffff', stroke: LINE }]
    return partsOf(segments).map((part) => {
      if (sign !== '=') color++
      const [fill, stroke] = PART_COLORS[color % PART_COLORS.length]!
      return { d: pathData(part), fill, stroke, ...(paint === 'sheer' && { fillOpacity: 0.7 }) }
    })
  })
}

/** Each filled part with the holes after it, which run the other way round. */
function partsOf(segments: readonly PathSegment[]): PathSegment[][] {
  const parts: PathSegment[][] = []
  for (const outline of outlinesOf(segments)) {
    if (parts.length && area(outline) < 0) parts.at(-1)!.push(...outline)
    else parts.push([...outline])
  }
  return parts
}

function outlinesOf(segments: readonly PathSegment[]): PathSegment[][] {
  const outlines: PathSegment[][] = []
  for (const segment of segments) {
    if (segment.type === 'M') outlines.push([])
    outlines.at(-1)?.push(segment)
  }
  return outlines
}

/** Points along an outline, close enough together for measuring. */
function pointsOf(outline: readonly PathSegment[]): Point[] {
  const points: Point[] = []
  for (const { type, points: numbers } of outline) {
    const from = points.at(-1)
    if (type === 'Z') points.push(points[0]!)
    else if (type === 'C' && from) {
      const [x1, y1, x2, y2, x3, y3] = numbers as [number, number, number, number, number, number]
      for (let step = 1; step <= 32; step++) {
        const [t, u] = [step / 32, 1 - step / 32]
        const [a, b, c, d] = [u * u * u, 3 * u * u * t, 3 * u * t * t, t * t * t]
        points.push({ x: a * from.x + b * x1 + c * x2 + d * x3, y: a * from.y + b * y1 + c * y2 + d * y3 })
      }
    } else points.push({ x: numbers.at(-2)!, y: numbers.at(-1)! })
  }
  return points
}

/** Above 0 for outlines that run clockwise. */
function area(outline: readonly PathSegment[]): number {
  const points = pointsOf(outline)
  return points.reduce((sum, { x, y }, i) => {
    const next = points[(i + 1) % points.length]!
    return sum + x * next.y - next.x * y
  }, 0)
}

/** Half as wide as the tip of a line, in a box of 100 by 100. */
const TIP = 8
const WAYS = Array.from({ length: TIP }, (_, index) => index + 1)

/**
 * Top, right, bottom and left: where a line to the middle of an outline in a box of 100 by 100 ends. That is where it
 * is crossed last on the way out, or in front of a gap there that is too narrow for the line's tip.
 */
export function connectionPointsOf(segments: readonly PathSegment[]): Point[] {
  const bounds = pathBounds(segments)
  if (!bounds || bounds.left === bounds.right || bounds.top === bounds.bottom) return []
  // Mere lines are joined where they are.
  const tip = segments.some(({ type }) => type === 'Z') ? TIP : 0
  const outlines = outlinesOf(segments).map(pointsOf)
  const turned = outlines.map((points) => points.map(({ x, y }) => ({ x: y, y: x })))
  const [left, right] = endsAcross(outlines, tip)
  const [top, bottom] = endsAcross(turned, tip)
  const share = (value: number) => Math.round(Math.min(100, Math.max(0, value)) * 10) / 1000
  return [
    { x: 0.5, y: share(top) },
    { x: share(right), y: 0.5 },
    { x: 0.5, y: share(bottom) },
    { x: share(left), y: 0.5 },
  ]
}

/** Where lines from the left and the right end at half the height. */
function endsAcross(outlines: readonly (readonly Point[])[], tip: number): [left: number, right: number] {
  const middle = reach(outlines, 50, 50)
  if (!middle) return [0, 100]
  const end = (side: 0 | 1) => {
    const depthTo = (way: number) =>
      Math.abs(reach(outlines, Math.min(50, 50 + way), Math.max(50, 50 + way))![side] - middle[side])
    const depth = Math.min(depthTo(-tip), depthTo(tip))
    // What opens evenly, as a heart does, takes the tip in.
    const isSteep = (sign: number) => WAYS.some((way) => depthTo(sign * way) - depthTo(sign * (way - 1)) > TIP)
    return depth && (isSteep(-1) || isSteep(1)) ? middle[side] + (side ? depth : -depth) : middle[side]
  }
  return [end(0), end(1)]
}

/** How far outlines go to the left and the right between two heights. */
function reach(outlines: readonly (readonly Point[])[], from: number, to: number): [number, number] | undefined {
  const places = outlines.flatMap((points) =>
    points.flatMap((end, i) => {
      const start = points[i - 1]
      if (!start || Math.max(start.y, end.y) < from || Math.min(start.y, end.y) > to) return []
      if (start.y === end.y) return [start.x, end.x]
      return [start.y, end.y].map((y) => {
        const clipped = Math.min(to, Math.max(from, y))
        return start.x + ((end.x - start.x) * (clipped - start.y)) / (end.y - start.y)
      })
    }),
  )
  return places.length ? [Math.min(...places), Math.max(...places)] : undefined
}

function readSlots(text: string, name: string, width: number, height: number): ShapeTextSlot[] {
  if (!text) return []
  const slots: ShapeTextSlot[] = []
  for (const block of text.split('; ')) {
    const [columns, rows, x, y, wide, high, ...words] = block.split(' ')
    const texts = words.join(' ').split('/')
    const [cellWidth, cellHeight] = [Number(wide) / Number(columns), Number(high) / Number(rows)]
    for (let i = 0; i < Number(columns) * Number(rows); i++) {
      const [column, row] = [i % Number(columns), Math.floor(i / Number(columns))]
      const word = texts[Math.min(i, texts.length - 1)]!
      slots.push({
        id: `text-${slots.length + 1}`,
        x: ((Number(x) + column * cellWidth) / 100) * width,
        y: ((Number(y) + row * cellHeight) / 100) * height,
        width: (cellWidth / 100) * width,
        height: (cellHeight / 100) * height,
        text: word === '*' ? name.replace(/ \d+$/, '') : word,
      })
    }
  }
  return slots
}
