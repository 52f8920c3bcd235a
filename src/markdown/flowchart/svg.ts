import { attributeText, escapeXml10Text } from '@/ooxml'
import {
  groupTitleBand,
  layoutFlowchart,
  rankGap,
  type Box,
  type FlowchartOptions,
  type PlacedGroup,
  type PlacedNode,
} from './layout'
import { parseFlowchart, type FlowchartEdge } from './parse'
import { textWidth } from './text-width'

export interface FlowchartImage {
  readonly svg: string
  readonly widthPx: number
  readonly heightPx: number
  readonly title: string
  /** What its settings call it. */
  readonly caption?: string
  /** Statements that aren't drawn. */
  readonly ignored: readonly string[]
}

const colors = {
  node: '#eef2ff',
  nodeStroke: '#6366a8',
  nodeText: '#1e1f3b',
  group: '#f7f7fb',
  groupStroke: '#a5a8c6',
  groupText: '#4b4d6b',
  edge: '#5b5e7d',
  label: '#ffffff',
}
const elbowRadius = 6
const arrowLength = 7

const definitions = `<defs><marker id="qrn-arrow" viewBox="0 0 8 8" refX="1" refY="4" markerWidth="8" markerHeight="8" markerUnits="userSpaceOnUse" orient="auto-start-reverse"><path d="M0 0L8 4L0 8z" fill="${colors.edge}"/></marker><marker id="qrn-circle" viewBox="0 0 8 8" refX="1" refY="4" markerWidth="8" markerHeight="8" markerUnits="userSpaceOnUse" orient="auto-start-reverse"><circle cx="4" cy="4" r="3.4" fill="${colors.edge}"/></marker><marker id="qrn-cross" viewBox="0 0 8 8" refX="1" refY="4" markerWidth="8" markerHeight="8" markerUnits="userSpaceOnUse" orient="auto-start-reverse"><path d="M1 1L7 7M7 1L1 7" stroke="${colors.edge}" stroke-width="1.6"/></marker></defs>`

/**
 * Draws a flowchart as one image of its own; nothing when the text is no flowchart. Settings between lines of dashes may
 * stand above it.
 */
export function renderFlowchartSvg(source: string, options: FlowchartOptions = {}): FlowchartImage | undefined {
  const settings = /^\s*---[ \t]*\n([^]*?)\n---[ \t]*\n/.exec(source)
  const caption = /^title:[ \t]*(.+)$/m.exec(settings?.[1] ?? '')?.[1]
  const chart = parseFlowchart(source.slice(settings?.[0].length))
  if (!chart) return undefined
  const { nodes, groups, width, height, fontSizePx, vertical } = layoutFlowchart(chart, options)
  const boxes = new Map<string, Box>([...groups, ...nodes].map((box) => [box.id, box]))
  const edges = chart.edges.flatMap((edge) => {
    const [from, to] = [boxes.get(edge.from), boxes.get(edge.to)]
    if (!from || !to || from === to) return []
    return [{ edge, ...flowchartEdgePath(from, to, vertical, edge) }]
  })
  const title = describe(nodes)
  const [widthPx, heightPx] = [Math.round(width), Math.round(height)]
  const svg = [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${widthPx} ${heightPx}" width="${widthPx}" height="${heightPx}" role="img" aria-label="${attributeText(title)}" font-family="system-ui, sans-serif">`,
    `<title>${escapeXml10Text(title)}</title>`,
    definitions,
    ...groups.map((group) => drawGroup(group, fontSizePx)),
    ...edges.map(({ edge, path }) => drawEdge(edge, path)),
    ...nodes.map((node) => drawNode(node, fontSizePx)),
    ...edges.map(({ edge, label }) => (edge.label ? drawLabel(edge.label, label, fontSizePx) : '')),
    '</svg>',
  ].join('')
  return { svg, widthPx, heightPx, title, ignored: chart.ignored, ...(caption && { caption }) }
}

/** The image with its caption drawn above it, for places that have no text of their own for it. */
export function withDrawnCaption(image: FlowchartImage): FlowchartImage {
  const { caption, svg } = image
  if (!caption) return image
  const [size, band] = [15, 28]
  const widthPx = Math.max(image.widthPx, Math.ceil(1.15 * textWidth(caption, size)))
  const heightPx = image.heightPx + band
  const drawing = svg.replace('<svg ', `<svg x="${round((widthPx - image.widthPx) / 2)}" y="${band}" `)
  const heading = drawText(caption, { x: widthPx / 2, y: band / 2 }, size, colors.nodeText, 'middle')
  const frame = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${widthPx} ${heightPx}" width="${widthPx}" height="${heightPx}" font-family="system-ui, sans-serif">`
  return { ...image, widthPx, heightPx, svg: `${frame}<g font-weight="bold">${heading}</g>${drawing}</svg>` }
}

function describe(nodes: readonly PlacedNode[]): string {
  const names = nodes.slice(0, 3).map(({ lines }) => lines.join(' '))
  return `Flowchart: ${names.join(' → ')}${nodes.length > 3 ? ' …' : ''}`
}

interface Point {
  readonly x: number
  readonly y: number
}

/** From the side of one box to the facing side of the other, in at most two bends. */
export function flowchartEdgePath(
  from: Box,
  to: Box,
  vertical: boolean,
  { head, tail }: Pick<FlowchartEdge, 'head' | 'tail'>,
) {
  // Worked out as if ranks went down; for ranks to the right the axes change places.
  const turn = (box: Box): Box => (vertical ? box : { x: box.y, y: box.x, width: box.height, height: box.width })
  const [a, b] = [turn(from), turn(to)]
  const isDown = b.y + b.height / 2 >= a.y + a.height / 2
  const sign = isDown ? 1 : -1
  const start = { x: a.x + a.width / 2, y: (isDown ? a.y + a.height : a.y) + (tail ? arrowLength * sign : 0) }
  const end = { x: b.x + b.width / 2, y: (isDown ? b.y : b.y + b.height) - (head ? arrowLength * sign : 0) }
  const write = ({ x, y }: Point) => (vertical ? `${round(x)} ${round(y)}` : `${round(y)} ${round(x)}`)
  const place = ({ x, y }: Point): Point => (vertical ? { x, y } : { x: y, y: x })

  const across = end.x - start.x
  if (Math.abs(across) < 1) {
    return { path: `M${write(start)}L${write(end)}`, label: place({ x: start.x, y: (start.y + end.y) / 2 }) }
  }
  // An edge past other ranks bends only before its end, so that it doesn't run behind their nodes.
  const isLong = Math.abs(end.y - start.y) > 2 * rankGap
  const middle = isLong ? end.y - (rankGap / 2) * sign : (start.y + end.y) / 2
  const radius = Math.min(elbowRadius, Math.abs(across) / 2, Math.abs(end.y - start.y) / 2)
  const side = Math.sign(across)
  const along = Math.sign(end.y - start.y) || 1
  const path = [
    `M${write(start)}`,
    `L${write({ x: start.x, y: middle - radius * along })}`,
    `Q${write({ x: start.x, y: middle })} ${write({ x: start.x + radius * side, y: middle })}`,
    `L${write({ x: end.x - radius * side, y: middle })}`,
    `Q${write({ x: end.x, y: middle })} ${write({ x: end.x, y: middle + radius * along })}`,
    `L${write(end)}`,
  ].join('')
  return { path, label: place({ x: (start.x + end.x) / 2, y: middle }) }
}

function drawGroup({ x, y, width, height, title }: PlacedGroup, fontSize: number): string {
  const frame = `<rect x="${round(x)}" y="${round(y)}" width="${round(width)}" height="${round(height)}" rx="8" fill="${colors.group}" stroke="${colors.groupStroke}" stroke-width="1.2" stroke-dasharray="4 3"/>`
  const place = { x: x + 12, y: y + groupTitleBand / 2 + 4 }
  return frame + (title ? drawText(title, place, Math.round(0.92 * fontSize), colors.groupText, 'start') : '')
}

function drawEdge({ style, head, tail }: FlowchartEdge, path: string): string {
  const width = style === 'thick' ? 3 : 1.4
  const dashes = style === 'dotted' ? ' stroke-dasharray="5 4"' : ''
  const markers = `${head ? ` marker-end="url(#qrn-${head})"` : ''}${tail ? ` marker-start="url(#qrn-${tail})"` : ''}`
  return `<path d="${path}" fill="none" stroke="${colors.edge}" stroke-width="${width}"${dashes}${markers}/>`
}

function drawLabel(text: string, { x, y }: Point, fontSize: number): string {
  const width = textWidth(text, 0.92 * fontSize) + 10
  const box = `<rect x="${round(x - width / 2)}" y="${round(y - 0.8 * fontSize)}" width="${round(width)}" height="${round(1.6 * fontSize)}" rx="3" fill="${colors.label}"/>`
  return box + drawText(text, { x, y }, Math.round(0.92 * fontSize), colors.groupText, 'middle')
}

function drawNode(node: PlacedNode, fontSize: number): string {
  const lineHeight = Math.round(1.45 * fontSize)
  const middle = { x: node.x + node.width / 2, y: node.y + node.height / 2 + (node.shape === 'cylinder' ? 5 : 0) }
  const first = middle.y - ((node.lines.length - 1) * lineHeight) / 2
  const lines = node.lines.map((line, index) =>
    drawText(line, { x: middle.x, y: first + index * lineHeight }, fontSize, colors.nodeText, 'middle'),
  )
  return drawShape(node) + lines.join('')
}

function drawText(text: string, { x, y }: Point, size: number, color: string, anchor: 'start' | 'middle'): string {
  return `<text x="${round(x)}" y="${round(y)}" font-size="${size}" fill="${color}" text-anchor="${anchor}" dominant-baseline="central">${escapeXml10Text(text)}</text>`
}

function drawShape({ x, y, width: w, height: h, shape }: PlacedNode): string {
  const style = `fill="${colors.node}" stroke="${colors.nodeStroke}" stroke-width="1.4"`
  const rect = (radius: number) =>
    `<rect x="${round(x)}" y="${round(y)}" width="${round(w)}" height="${round(h)}" rx="${round(radius)}" ${style}/>`
  const polygon = (...points: readonly (readonly [number, number])[]) =>
    `<polygon points="${points.map(([dx, dy]) => `${round(x + dx)},${round(y + dy)}`).join(' ')}" ${style}/>`
  switch (shape) {
    case 'rect':
      return rect(4)
    case 'round':
      return rect(10)
    case 'stadium':
      return rect(h / 2)
    case 'circle':
      return `<ellipse cx="${round(x + w / 2)}" cy="${round(y + h / 2)}" rx="${round(w / 2)}" ry="${round(h / 2)}" ${style}/>`
    case 'diamond':
      return polygon([w / 2, 0], [w, h / 2], [w / 2, h], [0, h / 2])
    case 'hexagon':
      return polygon([h / 3, 0], [w - h / 3, 0], [w, h / 2], [w - h / 3, h], [h / 3, h], [0, h / 2])
    case 'parallelogram':
      return polygon([14, 0], [w, 0], [w - 14, h], [0, h])
    case 'trapezoid':
      return polygon([16, 0], [w - 16, 0], [w, h], [0, h])
    case 'asymmetric':
      return polygon([0, 0], [w - 12, 0], [w, h / 2], [w - 12, h], [0, h])
    case 'subroutine': {
      const side = (at: number) => `M${round(at)} ${round(y)}v${round(h)}`
      return `${rect(0)}<path d="${side(x + 8)}${side(x + w - 8)}" ${style}/>`
    }
    case 'cylinder': {
      const s = Math.min(10, h / 4)
      const arc = `A${round(w / 2)} ${round(s)} 0 0`
      const [left, right, top, bottom] = [x, x + w, y + s, y + h - s].map(round)
      return `<path d="M${left} ${top}${arc} 1 ${right} ${top}V${bottom}${arc} 1 ${left} ${bottom}Z" ${style}/><path d="M${left} ${top}${arc} 0 ${right} ${top}" ${style.replace(colors.node, 'none')}/>`
    }
  }
}

/** Whether a fenced block holds a diagram, going by its info string. */
export function isDiagramLanguage(info: string): boolean {
  return /^\s*(?:mermaid|flowchart)\b/i.test(info)
}

function round(value: number): number {
  return Math.round(value * 100) / 100
}
