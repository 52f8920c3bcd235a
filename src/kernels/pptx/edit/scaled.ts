import type { PptxDiagramElement, PptxElement, PptxParagraph, PptxRunStyle } from '@/presentation/model'

export interface Scaling {
  readonly scale: number
  readonly dx: number
  readonly dy: number
}

const LENGTHS = ['marginLeft', 'marginRight', 'indent'] as const

export function scaledText(paragraph: PptxParagraph, scale: number): PptxParagraph {
  const run = <T extends PptxRunStyle>(style: T): T =>
    style.fontSize === undefined ? style : { ...style, fontSize: Math.round(style.fontSize * scale * 10) / 10 }
  const next: Record<string, unknown> = { ...paragraph }
  for (const name of LENGTHS) if (paragraph[name] !== undefined) next[name] = paragraph[name] * scale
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
    const { defaultRunStyle: style, padding } = next
    const sides = Object.entries(padding ?? {}).map(([side, length]) => [side, length * scale])
    return {
      ...next,
      ...(padding && { padding: Object.fromEntries(sides) }),
      paragraphs: next.paragraphs.map((one) => scaledText(one, scale)),
      ...(style?.fontSize && { defaultRunStyle: { ...style, fontSize: Math.round(style.fontSize * scale * 10) / 10 } }),
    }
  }
  if (next.type === 'diagram') return fittedDiagram(next, element)
  if (next.type !== 'table') return next
  return {
    ...next,
    colWidths: next.colWidths.map((width) => width * scale),
    rows: next.rows.map((row) => ({
      height: row.height * scale,
      cells: row.cells.map((cell) => ({ ...cell, text: cell.text.map((one) => scaledText(one, scale)) })),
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
