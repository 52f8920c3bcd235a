import type { PptxDiagramElement, PptxElement, PptxPadding, PptxParagraph, PptxRunStyle } from '@/presentation/model'

export interface Scaling {
  readonly scale: number
  readonly dx: number
  readonly dy: number
}

const LENGTHS = ['marginLeft', 'marginRight', 'indent', 'defaultTabSize'] as const
const MEASURES = ['spaceBefore', 'spaceAfter', 'lineSpacing', 'bulletSize'] as const

const scaledPoints = (points: number, scale: number) => Math.round(points * scale * 10) / 10

function scaledRun<T extends PptxRunStyle>(style: T, scale: number): T {
  const { fontSize, characterSpacing } = style
  return {
    ...style,
    ...(fontSize !== undefined && { fontSize: scaledPoints(fontSize, scale) }),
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

/** The shapes of a diagram fill its new frame as far as they can without being distorted. */
export function fittedDiagram(
  diagram: PptxDiagramElement,
  before: Pick<PptxElement, 'width' | 'height'>,
): PptxDiagramElement {
  const { diagramDrawingElements: shapes, width, height } = diagram
  if (!shapes?.length || (width === before.width && height === before.height)) return diagram
  const scale = Math.min(width / (before.width || 1), height / (before.height || 1))
  const scaling = { scale, dx: (width - before.width * scale) / 2, dy: (height - before.height * scale) / 2 }
  return { ...diagram, diagramDrawingElements: shapes.map((shape) => scaledElement(shape, scaling)) }
}
