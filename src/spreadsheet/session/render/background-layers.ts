/*
 * Turns a cell's borders, diagonal lines and fill into texts of CSS background layers, which the
 * caller joins with commas, the topmost first. Borders and diagonals give lists, empty where there
 * is no line to draw; a fill gives one layer or undefined. Straight lines are gradients, while
 * diagonals and patterns are SVG images in data URLs. Each colour of the model passes through
 * `cssColor`, which puts a fallback in the place of what isn't a hex colour.
 */
import type { CellBorder, CellBorders, CellStyle, FillGradient } from '../model'

/**
 * A cell draws everything below its text as CSS background layers: one element is enough for it, and borders take no
 * room from the text. Colours come from files, so each is checked before it gets into a style.
 */
export type BackgroundLayer = string

/**
 * Only a hash with three to eight hex digits gets through; colour names, functions and texts with
 * quotes or semicolons give the fallback.
 */
export const cssColor = (color: string | undefined, fallback: string): string =>
  color && /^#[0-9a-f]{3,8}$/i.test(color) ? color : fallback

interface LineForm {
  /** Pixels. */
  readonly width: number
  readonly form: 'solid' | 'double' | 'dashed' | 'dotted'
}

const LINES: Readonly<Record<string, LineForm>> = {
  thin: { width: 1, form: 'solid' },
  hair: { width: 1, form: 'dotted' },
  dotted: { width: 1, form: 'dotted' },
  dashed: { width: 1, form: 'dashed' },
  dashDot: { width: 1, form: 'dashed' },
  dashDotDot: { width: 1, form: 'dashed' },
  medium: { width: 2, form: 'solid' },
  mediumDashed: { width: 2, form: 'dashed' },
  mediumDashDot: { width: 2, form: 'dashed' },
  mediumDashDotDot: { width: 2, form: 'dashed' },
  slantDashDot: { width: 2, form: 'dashed' },
  thick: { width: 3, form: 'solid' },
  double: { width: 3, form: 'double' },
}

export type Edge = 'top' | 'right' | 'bottom' | 'left'

/**
 * The line of one edge of a cell's box. Where the neighbour has drawn the line already, `isShared` repeats the one pixel
 * of it that the box covers.
 */
export function edgeLayers(edge: Edge, border: CellBorder | undefined, isShared = false): readonly BackgroundLayer[] {
  if (!border?.style || border.style === 'none') return []
  // A style that the table doesn't know is drawn as a thin solid line.
  const known = LINES[border.style] ?? LINES.thin!
  // One pixel can't show both lines of a double border, so its shared part is solid.
  const { width, form } = isShared ? { width: 1, form: known.form === 'double' ? 'solid' : known.form } : known
  const color = cssColor(border.color, '#000000')
  const isRow = edge === 'top' || edge === 'bottom'
  // A position of 100% sets a layer flush with the far edge whatever its thickness; the inset then
  // moves it inwards.
  const line = (thickness: number, inset: number, image = `linear-gradient(${color} 0 0)`) => {
    const place = edge === 'top' || edge === 'left' ? `${inset}px` : `calc(100% - ${inset}px)`
    return isRow
      ? `${image} 0 ${place}/100% ${thickness}px no-repeat`
      : `${image} ${place} 0/${thickness}px 100% no-repeat`
  }
  // Two lines of one pixel, at 0 and 2, leave the pixel between them open.
  if (form === 'double') return [line(1, 0), line(1, 2)]
  if (form === 'solid') return [line(width, 0)]
  // Dashes grow with the line: a width of 2 gives 8 pixels on and 4 off, repeated every 12.
  const [on, off] = form === 'dotted' ? [1, 2] : [4 * width, 2 * width]
  const direction = isRow ? '90deg' : '180deg'
  const dashes = `repeating-linear-gradient(${direction},${color} 0 ${on}px,#0000 ${on}px ${on + off}px)`
  return [line(width, 0, dashes)]
}

/** Lines from corner to corner. */
export function diagonalLayers({ diagonal }: CellBorders): readonly BackgroundLayer[] {
  if (!diagonal?.style || !(diagonal.up || diagonal.down)) return []
  const { style } = diagonal
  const width = style === 'thick' ? 3 : /medium|slant/i.test(style) ? 2 : 1
  const dash = /dash|dot|hair/i.test(style)
    ? ` stroke-dasharray="${/^(hair|dotted)$/.test(style) ? '1 2' : '4 2'}"`
    : ''
  // The path is drawn in a square of 100 units and stretched to the cell; `non-scaling-stroke`
  // keeps the line's width from being stretched with it.
  const lines = (diagonal.down ? 'M0 0L100 100' : '') + (diagonal.up ? 'M0 100L100 0' : '')
  const stroke = cssColor(diagonal.color, '#000000')
  return [
    `${svgImage(
      `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100" preserveAspectRatio="none"><path d="${lines}" stroke="${stroke}" stroke-width="${width}" vector-effect="non-scaling-stroke"${dash}/></svg>`,
    )} 0 0/100% 100% no-repeat`,
  ]
}

/**
 * Encoding turns double quotes into %22 and hashes into %23, so that neither ends the URL early.
 */
export const svgImage = (markup: string) => `url("data:image/svg+xml,${encodeURIComponent(markup)}")`

/** Eight rows of eight pixels, the leftmost in the highest bit. */
const PATTERNS: Readonly<Record<string, string>> = {
  darkGray: 'BBEEBBEEBBEEBBEE',
  mediumGray: 'AA55AA55AA55AA55',
  lightGray: '8822882288228822',
  gray125: '8008800880088008',
  gray0625: '8000080080000800',
  darkHorizontal: 'FFFF0000FFFF0000',
  darkVertical: 'CCCCCCCCCCCCCCCC',
  darkDown: 'CC663399CC663399',
  darkUp: '3366CC993366CC99',
  darkGrid: 'FFCCFFCCFFCCFFCC',
  darkTrellis: 'FF66FF99FF66FF99',
  lightHorizontal: 'FF000000FF000000',
  lightVertical: '8888888888888888',
  lightDown: '8844221188442211',
  lightUp: '1122448811224488',
  lightGrid: 'FF888888FF888888',
  lightTrellis: '8855225588552255',
}

function patternLayer(type: string, foreground: string, background: string): BackgroundLayer {
  const rows = PATTERNS[type]
  // A type without a bitmap becomes a plain area of the foreground colour.
  if (!rows) return foreground
  let path = ''
  for (let y = 0; y < 8; y++) {
    // `128 >> x` tests the highest bit for x = 0 and the lowest for x = 7; each set bit adds a
    // square of one pixel.
    const bits = Number.parseInt(rows.slice(y * 2, y * 2 + 2), 16)
    for (let x = 0; x < 8; x++) if (bits & (128 >> x)) path += `M${x} ${y}h1v1h-1z`
  }
  const tile = svgImage(
    `<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8" shape-rendering="crispEdges"><path fill="${background}" d="M0 0h8v8H0z"/><path fill="${foreground}" d="${path}"/></svg>`,
  )
  return `${tile} 0 0/8px 8px`
}

/**
 * CSS counts angles from upwards, so a degree of 0 becomes 90deg, from left to right.
 */
function gradientLayer({ type, degree = 0, left = 0, right = left, top = 0, bottom = top, stops }: FillGradient) {
  const colors = stops.map(({ position, color }) => `${cssColor(color, '#FFFFFF')} ${Math.round(position * 100)}%`)
  return type === 'path'
    ? `radial-gradient(circle at ${Math.round((left + right) * 50)}% ${Math.round((top + bottom) * 50)}%,${colors.join()})`
    : `linear-gradient(${degree + 90}deg,${colors.join()})`
}

const isSameColor = (one: string | undefined, other: string | undefined) =>
  one !== undefined && one.toUpperCase() === other?.toUpperCase()

/** A style's fill; a pattern or gradient only while the fill colour still belongs to it. */
export function fillLayer(style: CellStyle | undefined): BackgroundLayer | undefined {
  const { fill, fillGradient, fillPattern } = style ?? {}
  if (!fill) return undefined
  if (fillGradient && isSameColor(fillGradient.stops[0]?.color, fill)) return gradientLayer(fillGradient)
  // CSS allows a bare colour only in the last background layer, so the caller must add the fill at
  // the end.
  const color = cssColor(fill, '#FFFFFF')
  if (!fillPattern || !isSameColor(fillPattern.foreground ?? '#000000', fill)) return color
  return patternLayer(fillPattern.type, color, cssColor(fillPattern.background, '#FFFFFF'))
}
