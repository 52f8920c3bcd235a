/**
 * Outlines as the masters write them: SVG path letters in a box of 100 by 100, with calls such as `el(50,50,20,20)` for
 * what would be long. Filled parts run clockwise and holes the other way.
 */
const round = (value: number) => Number(value.toFixed(2))
const sin = (degrees: number) => Math.sin((degrees * Math.PI) / 180)
const cos = (degrees: number) => Math.cos((degrees * Math.PI) / 180)

/** A place on a circle about the middle, clockwise from the top. */
const at = (degrees: number, radius: number) =>
  `${round(50 + radius * sin(degrees))} ${round(50 - radius * cos(degrees))}`

type Corner = readonly [x: number, y: number]

/** A polygon, stretched to fill the box. */
function fitted(corners: readonly Corner[]): string {
  const [xs, ys] = [corners.map(([x]) => x), corners.map(([, y]) => y)]
  const [left, top] = [Math.min(...xs), Math.min(...ys)]
  const [wide, high] = [100 / (Math.max(...xs) - left), 100 / (Math.max(...ys) - top)]
  return `M${corners.map(([x, y]) => `${round((x - left) * wide)} ${round((y - top) * high)}`).join('L')}Z`
}

const times = <T>(count: number, make: (index: number) => T): T[] =>
  Array.from({ length: count }, (_, index) => make(index))
const onCircle = (degrees: number, radius: number): Corner => [radius * sin(degrees), -radius * cos(degrees)]

const rectangle = (x: number, y: number, width: number, height: number) =>
  `M${x} ${y}H${round(x + width)}V${round(y + height)}H${x}Z`

function roundedRectangle(x: number, y: number, width: number, height: number, rx: number, ry: number): string {
  const [right, bottom] = [round(x + width), round(y + height)]
  const corner = (toX: number, toY: number) => `A${rx} ${ry} 0 0 1 ${round(toX)} ${round(toY)}`
  return (
    `M${round(x + rx)} ${y}H${round(right - rx)}${corner(right, y + ry)}V${round(bottom - ry)}` +
    `${corner(right - rx, bottom)}H${round(x + rx)}${corner(x, bottom - ry)}V${round(y + ry)}${corner(x + rx, y)}Z`
  )
}

const ring = (sweep: 0 | 1) => (x: number, y: number, rx: number, ry: number) =>
  `M${round(x - rx)} ${y}A${rx} ${ry} 0 0 ${sweep} ${round(x + rx)} ${y}A${rx} ${ry} 0 0 ${sweep} ${round(x - rx)} ${y}Z`
const ellipse = ring(1)
const hole = ring(0)

/** A slice from one angle to another, or a piece of a ring when it has an inner radius. */
function segment(from: number, to: number, outer: number, inner: number): string {
  if (to - from >= 360) return ellipse(50, 50, outer, outer) + (inner ? hole(50, 50, inner, inner) : '')
  const isLarge = to - from > 180 ? 1 : 0
  const back = inner ? `L${at(to, inner)}A${inner} ${inner} 0 ${isLarge} 0 ${at(from, inner)}Z` : 'L50 50Z'
  return `M${at(from, outer)}A${outer} ${outer} 0 ${isLarge} 1 ${at(to, outer)}${back}`
}

/** An arrow that runs along a circle. */
function arcArrow(from: number, to: number, outer: number, inner: number): string {
  const [half, middle] = [(outer - inner) / 2, (outer + inner) / 2]
  const neck = to - Math.min((to - from) / 2, ((2 * half) / middle) * 57.3)
  const isLarge = neck - from > 180 ? 1 : 0
  return (
    `M${at(from, outer)}A${outer} ${outer} 0 ${isLarge} 1 ${at(neck, outer)}L${at(neck, outer + half * 0.8)}` +
    `L${at(to, middle)}L${at(neck, inner - half * 0.8)}L${at(neck, inner)}` +
    `A${inner} ${inner} 0 ${isLarge} 0 ${at(from, inner)}Z`
  )
}

/** Corners as a list of numbers, clockwise. */
const cornersOf = (numbers: readonly number[]): Corner[] =>
  times(numbers.length / 2, (i) => [numbers[2 * i]!, numbers[2 * i + 1]!])

/** The sides of a raised block that are seen above or to its right. It rises to the box's upper right corner. */
const raisedSides =
  (isAbove: boolean) =>
  (...numbers: number[]): string => {
    const corners = cornersOf(numbers)
    const [right, top] = [Math.max(...corners.map(([x]) => x)), Math.min(...corners.map(([, y]) => y))]
    const [across, up] = [100 - right, top]
    return corners
      .map(([x, y], i) => {
        const [toX, toY] = corners[(i + 1) % corners.length]!
        const [dx, dy] = [(toX - x) / across, (toY - y) / up]
        if (dx + dy <= 0 || dx > dy !== isAbove) return ''
        return `M${x} ${y}L${x + across} ${y - up}L${toX + across} ${toY - up}L${toX} ${toY}Z`
      })
      .join('')
  }

const around =
  (piece: typeof segment) =>
  (count: number, outer: number, inner: number, gap: number): string =>
    times(count, (i) => piece((360 / count) * i + gap / 2, (360 / count) * (i + 1) - gap / 2, outer, inner)).join('')

function chevrons(count: number): string {
  const width = 100 / count
  const tip = width * 0.16
  return times(count, (i) => {
    const left = round(i * width)
    const right = round(left + width + (i < count - 1 ? tip * 0.7 : 0))
    const back = i ? `L${round(left + tip)} 50Z` : 'Z'
    return `M${left} 0H${round(right - tip)}L${right} 50L${round(right - tip)} 100H${left}${back}`
  }).join('')
}

function layers(count: number): string {
  return times(count, (i) => {
    const [top, bottom] = [(50 * i) / count, (50 * (i + 1)) / count]
    return (
      `M${round(50 - top)} ${round(2 * top)}H${round(50 + top)}` +
      `L${round(50 + bottom)} ${round(2 * bottom)}H${round(50 - bottom)}Z`
    )
  }).join('')
}

function grid(columns: number, rows: number, gap: number): string {
  const [width, height] = [(100 - gap * (columns - 1)) / columns, (100 - gap * (rows - 1)) / rows]
  return times(columns * rows, (i) => {
    const [column, row] = [i % columns, Math.floor(i / columns)]
    return rectangle(round(column * (width + gap)), round(row * (height + gap)), round(width), round(height))
  }).join('')
}

const gear = (teeth: number) =>
  fitted(
    times(teeth * 4, (i) => {
      const corner = i % 4
      const turn = [-0.3, -0.17, 0.17, 0.3][corner]!
      return onCircle((360 / teeth) * (Math.floor(i / 4) + turn), corner === 0 || corner === 3 ? 0.78 : 1)
    }),
  ) + hole(50, 50, 20, 20)

const CALLS: Readonly<Record<string, (...numbers: number[]) => string>> = {
  re: rectangle,
  rr: roundedRectangle,
  el: ellipse,
  ho: hole,
  /** Regular polygons: corners and turn. */
  po: (corners, turn = 0) => fitted(times(corners, (i) => onCircle(turn + (360 * i) / corners, 1))),
  st: (points, inner) => fitted(times(2 * points, (i) => onCircle((180 * i) / points, i % 2 ? inner : 1))),
  ge: gear,
  se: segment,
  aa: arcArrow,
  /** A ring of arrows or of segments: how many, both radii, and the gap in degrees. */
  cy: around(arcArrow),
  sg: around(segment),
  pl: (...numbers) =>
    `M${cornersOf(numbers)
      .map(([x, y]) => `${x} ${y}`)
      .join('L')}Z`,
  ab: raisedSides(true),
  ri: raisedSides(false),
  ch: chevrons,
  /** A triangle in layers. */
  py: layers,
  gr: grid,
  /** Two sets that overlap. */
  vd: () => ellipse(35.7, 50, 35.7, 50) + ellipse(64.3, 50, 35.7, 50),
  /** Ticks between equal parts. */
  ti: (parts, top, bottom) => times(parts - 1, (i) => `M${round(((i + 1) * 100) / parts)} ${top}V${bottom}`).join(''),
}

/** The SVG path data that an outline stands for. `place` takes the place of "#36" as 36 times its value. */
export function outlinePath(text: string, place = 1): string {
  return text.replaceAll(/([a-z]{2})\(([^)]*)\)/g, (_, name: string, list: string) => {
    const numbers = list
      ? list.split(',').map((one) => (one.startsWith('#') ? Number(one.slice(1)) * place : +one))
      : []
    return CALLS[name]!(...numbers)
  })
}
