/*
 * Computes new geometry for elements, returning copies and leaving the given ones as they are. An
 * even scaling multiplies positions, sizes and the lengths inside texts and tables by one factor,
 * then shifts the result. A stretch begins with that even scaling, then sets the box by separate
 * factors for across and down and corrects what has already been scaled. Diagrams are refitted
 * from their old frame to the new one, which sends their shapes back through the even scaling.
 */
import type {
  PptxDiagramElement,
  PptxElement,
  PptxPadding,
  PptxParagraph,
  PptxRunStyle,
  PptxTableElement,
} from '@/presentation/model'

/**
 * The factor comes first, then the shift: x = 100 with scale 0.5 and dx 20 lands at 70.
 */
export interface Scaling {
  readonly scale: number
  readonly dx: number
  readonly dy: number
}

const LENGTHS = ['marginLeft', 'marginRight', 'indent', 'defaultTabSize'] as const
/**
 * These carry a unit, and only those in points are scaled. Any other unit stays as it is.
 */
const MEASURES = ['spaceBefore', 'spaceAfter', 'lineSpacing', 'bulletSize'] as const

/**
 * Rounds to tenths of a point: 11 at 0.33 gives 3.63, kept as 3.6.
 */
const scaledPoints = (points: number, scale: number) => Math.round(points * scale * 10) / 10

/**
 * A font size never falls below 1, however small the scale. Spacing has no such floor, since it
 * may be zero or negative.
 */
function scaledRun<T extends PptxRunStyle>(style: T, scale: number): T {
  const { fontSize, characterSpacing } = style
  return {
    ...style,
    ...(fontSize !== undefined && { fontSize: Math.max(1, scaledPoints(fontSize, scale)) }),
    ...(characterSpacing !== undefined && { characterSpacing: scaledPoints(characterSpacing, scale) }),
  }
}

const scaledPadding = (padding: PptxPadding, scale: number): PptxPadding =>
  Object.fromEntries(Object.entries(padding).map(([side, length]) => [side, length * scale]))

export function scaledText(paragraph: PptxParagraph, scale: number): PptxParagraph {
  const run = <T extends PptxRunStyle>(style: T): T => scaledRun(style, scale)
  const next: Record<string, unknown> = { ...paragraph }
  for (const name of LENGTHS) if (paragraph[name] !== undefined) next[name] = paragraph[name] * scale
  for (const name of MEASURES) {
    const { [name]: measure } = paragraph
    if (measure?.unit === 'pt') next[name] = { ...measure, value: scaledPoints(measure.value, scale) }
  }
  if (paragraph.tabStops) next.tabStops = paragraph.tabStops.map((one) => ({ ...one, position: one.position * scale }))
  return {
    ...(next as unknown as PptxParagraph),
    runs: paragraph.runs.map(run),
    ...(paragraph.endRunStyle && { endRunStyle: run(paragraph.endRunStyle) }),
  }
}

/** An element as it stands on a slide of another size. */
export function scaledElement(element: PptxElement, { scale, dx, dy }: Scaling): PptxElement {
  const box = {
    x: element.x * scale + dx,
    y: element.y * scale + dy,
    width: element.width * scale,
    height: element.height * scale,
  }
  const next = { ...element, ...box } as PptxElement
  // This comes before the shortcut for scale 1, because the ends of a connector have coordinates
  // of their own on the slide and must follow even a mere shift.
  if (next.type === 'shape' && next.connector) {
    const { connector } = next
    const end = (one: typeof connector.start) => ({ ...one, x: one.x * scale + dx, y: one.y * scale + dy })
    return { ...next, connector: { ...connector, start: end(connector.start), end: end(connector.end) } }
  }
  if (scale === 1) return next
  if (next.type === 'text') {
    const { defaultRunStyle: style, padding, columnGap } = next
    return {
      ...next,
      ...(padding && { padding: scaledPadding(padding, scale) }),
      ...(columnGap !== undefined && { columnGap: columnGap * scale }),
      paragraphs: next.paragraphs.map((one) => scaledText(one, scale)),
      ...(style && { defaultRunStyle: scaledRun(style, scale) }),
    }
  }
  // `next` has the new frame but still the old shapes, so the old frame must come from `element`.
  if (next.type === 'diagram') return fittedDiagram(next, element)
  if (next.type !== 'table') return next
  return {
    ...next,
    colWidths: next.colWidths.map((width) => width * scale),
    rows: next.rows.map((row) => ({
      height: row.height * scale,
      cells: row.cells.map((cell) => ({
        ...cell,
        ...(cell.padding && { padding: scaledPadding(cell.padding, scale) }),
        text: cell.text.map((one) => scaledText(one, scale)),
      })),
    })),
  }
}

export interface Stretch {
  /** Of texts, and of pictures that keep their proportions. */
  readonly scale: number
  readonly across: number
  readonly down: number
  /** The slide as it was. */
  readonly slide: { readonly width: number; readonly height: number }
}

/** An element of a template on a slide of other proportions: bands and places reach as far to the edges as before. */
export function stretchedElement(element: PptxElement, { scale, across, down, slide }: Stretch): PptxElement {
  const scaled = scaledElement(element, { scale, dx: 0, dy: 0 })
  const isWhole = element.width > slide.width * 0.98 || element.height > slide.height * 0.98
  // Quarter turns are counted: 90 degrees gives 1, which is odd, so the box lies on its side and
  // its width runs down the slide. 180 gives 2 and counts as upright.
  const isUpright = Math.round((element.rotation ?? 0) / 90) % 2 === 0
  // A picture keeps its proportions unless it spans nearly the whole slide in one direction. The
  // box below is then placed by its centre, so it stays centred on the same relative spot.
  const [x, y] = element.type === 'image' && !isWhole ? [scale, scale] : isUpright ? [across, down] : [down, across]
  const [width, height] = [element.width * x, element.height * y]
  const box = {
    x: (element.x + element.width / 2) * across - width / 2,
    y: (element.y + element.height / 2) * down - height / 2,
    width,
    height,
  }
  // Starts from the unscaled element: the shapes in `scaled` have been fitted once already and
  // would be scaled twice.
  if (scaled.type === 'diagram' && element.type === 'diagram') return fittedDiagram({ ...element, ...box }, element)
  if (scaled.type === 'table') {
    // Columns and rows already contain `scale`, so only the rest is applied: a width of 100 at
    // scale 0.5 is 50, and with `across` 0.75 it must be 75, hence 1.5.
    const [wider, higher] = [width / (scaled.width || 1), height / (scaled.height || 1)]
    return {
      ...scaled,
      ...box,
      colWidths: scaled.colWidths.map((one) => one * wider),
      rows: scaled.rows.map((row) => ({ ...row, height: row.height * higher })),
    }
  }
  if (scaled.type !== 'shape' || !scaled.connector) return { ...scaled, ...box }
  // The ends were scaled evenly before, so that factor is divided out first.
  const end = <T extends { readonly x: number; readonly y: number }>(one: T): T => ({
    ...one,
    x: (one.x / scale) * across,
    y: (one.y / scale) * down,
  })
  const { connector } = scaled
  return { ...scaled, ...box, connector: { ...connector, start: end(connector.start), end: end(connector.end) } }
}

/** The rows and columns of a table fill its new frame. Files may give rows no height, or the frame another one. */
export function fittedTable(table: PptxTableElement, before: Pick<PptxElement, 'width' | 'height'>): PptxTableElement {
  const sx = table.width / (before.width || 1)
  const total = table.rows.reduce((sum, { height }) => sum + height, 0)
  // Rows of 20 and 60 in a frame of 120 become 30 and 90. Without any heights, all get the same.
  const share = (height: number) => (total > 0 ? (height / total) * table.height : table.height / table.rows.length)
  return {
    ...table,
    ...(sx !== 1 && { colWidths: table.colWidths.map((one) => one * sx) }),
    ...(table.height !== before.height && {
      rows: table.rows.map((row) => ({ ...row, height: share(row.height) })),
    }),
  }
}

/** Where a row of shapes begins along one side of its frame, and how long it is. */
function reach(shapes: readonly PptxElement[], from: 'x' | 'y', size: 'width' | 'height') {
  // Needs at least one shape, as the minimum of nothing is infinite. The length is at least 1
  // because it is divided by later.
  const start = Math.min(...shapes.map((shape) => shape[from]))
  return { start, length: Math.max(1, ...shapes.map((shape) => shape[from] + shape[size] - start)) }
}

/**
 * The shapes of a diagram fill its new frame as far as they filled the one before, without being distorted. In a frame
 * as it was, they are as they were, whatever it was meanwhile.
 */
export function fittedDiagram(
  diagram: PptxDiagramElement,
  before: Pick<PptxElement, 'width' | 'height'>,
): PptxDiagramElement {
  const { diagramDrawingElements: shapes, width, height } = diagram
  if (!shapes?.length || (width === before.width && height === before.height)) return diagram
  const [across, down] = [reach(shapes, 'x', 'width'), reach(shapes, 'y', 'height')]
  // The fuller direction counts: shapes of 100 by 80 in a frame of 200 by 100 fill 0.8. In a frame
  // of 400 by 100 the scale is 0.8 * min(4, 1.25) = 1, so they keep their size.
  const filled = Math.max(across.length / (before.width || 1), down.length / (before.height || 1))
  const scale = filled * Math.min(width / across.length, height / down.length)
  /** The free room is shared between both sides as before. */
  const moved = ({ start, length }: typeof across, old: number, now: number) => {
    const free = old - length
    // With 25 of 100 free units before the shapes, a quarter of the new free room goes there too.
    // Where hardly anything is free, or the shapes overflow, they are centred.
    const share = free > 1 ? start / free : 0.5
    return (now - length * scale) * share - start * scale
  }
  const scaling = { scale, dx: moved(across, before.width, width), dy: moved(down, before.height, height) }
  return { ...diagram, diagramDrawingElements: shapes.map((shape) => scaledElement(shape, scaling)) }
}
