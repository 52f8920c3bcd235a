/*
 * Turns the text of a flowchart into one SVG string with its size in pixels. The text is parsed
 * and laid out, each visible edge gets a way between the placed boxes, and small helpers return
 * markup that is joined in the order of painting. Edges are routed one after another, since each
 * detour leaves lanes that later detours keep clear of; labels are moved apart only once all ways
 * are known. An image that is done can then be put on white paper, which wraps its markup without
 * drawing the chart again.
 */
import { attributeText, escapeXml10Text } from '@/ooxml'
import {
  groupTitleBand,
  labelSize,
  layoutFlowchart,
  margin,
  ownEnd,
  type Box,
  type FlowchartLayout,
  type FlowchartOptions,
  type PlacedGroup,
  type PlacedNode,
} from './layout'
import { parseFlowchart, type FlowchartEdge } from './parse'
import { detour, detours, directRoute, isBlocked, leadsBack, pathOf, round, type Point, type Route } from './route'
import { textWidth } from './text-width'

/**
 * The two sizes repeat what the root element of the markup states, so whoever changes one has to
 * change the other, as onPaper does.
 */
export interface FlowchartImage {
  readonly svg: string
  readonly widthPx: number
  readonly heightPx: number
  /**
   * Names the first nodes, for screen readers and as a tooltip; it doesn't come from the settings.
   */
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

/**
 * Ids end in the values that head and tail of an edge can have, as drawEdge builds its references
 * from them. With refX at 1, an arrow 8 long reaches 7 past the end of its path, which is just
 * what directRoute and detour leave free before a box. User space units keep markers the same size
 * on thick lines.
 */
const definitions = `<defs><marker id="qrn-arrow" viewBox="0 0 8 8" refX="1" refY="4" markerWidth="8" markerHeight="8" markerUnits="userSpaceOnUse" orient="auto-start-reverse"><path d="M0 0L8 4L0 8z" fill="${colors.edge}"/></marker><marker id="qrn-circle" viewBox="0 0 8 8" refX="1" refY="4" markerWidth="8" markerHeight="8" markerUnits="userSpaceOnUse" orient="auto-start-reverse"><circle cx="4" cy="4" r="3.4" fill="${colors.edge}"/></marker><marker id="qrn-cross" viewBox="0 0 8 8" refX="1" refY="4" markerWidth="8" markerHeight="8" markerUnits="userSpaceOnUse" orient="auto-start-reverse"><path d="M1 1L7 7M7 1L1 7" stroke="${colors.edge}" stroke-width="1.6"/></marker></defs>`

/**
 * Draws a flowchart as one image of its own; nothing when the text is no flowchart. Settings between lines of dashes may
 * stand above it.
 */
export function renderFlowchartSvg(source: string, options: FlowchartOptions = {}): FlowchartImage | undefined {
  // The shortest match ends at the first closing line of dashes, so dashes farther down stay part
  // of the chart.
  const settings = /^\s*---[ \t]*\n([^]*?)\n---[ \t]*\n/.exec(source)
  const caption = /^title:[ \t]*(.+)$/m.exec(settings?.[1] ?? '')?.[1]
  // Without settings the argument is undefined, and slice then gives the whole source.
  const chart = parseFlowchart(source.slice(settings?.[0].length))
  if (!chart) return undefined
  const layout = layoutFlowchart(chart, options)
  const { nodes, groups, fontSizePx } = layout
  // The layout got the chart with its hidden edges; they are left out only from here on.
  const edges = routeEdges(
    chart.edges.filter(({ isHidden }) => !isHidden),
    layout,
  )
  // All that could reach beyond the layout: the corners of each way, and two opposite corners of
  // each label's box.
  const ends = edges.flatMap(({ corners, label: { x, y }, size: { width, height } }) => [
    ...corners,
    { x: x - width / 2, y: y - height / 2 },
    { x: x + width / 2, y: y + height / 2 },
  ])
  // Detours on the near side can run to negative coordinates, so the view starts there instead of
  // at 0. If the smallest x less the margin is -30.4, left is -31, and a layout 200 wide gives a
  // width of 200 + 31 = 231. When nothing sticks out, left and top are 0.
  const left = Math.floor(Math.min(0, ...ends.map(({ x }) => x - margin)))
  const top = Math.floor(Math.min(0, ...ends.map(({ y }) => y - margin)))
  const widthPx = Math.round(Math.max(layout.width, ...ends.map(({ x }) => x + margin))) - left
  const heightPx = Math.round(Math.max(layout.height, ...ends.map(({ y }) => y + margin))) - top
  const title = describe(nodes)
  // Later parts cover earlier ones: groups lie below the edges, edges below the nodes, and labels
  // come last so that no line runs through their text.
  const svg = [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${left} ${top} ${widthPx} ${heightPx}" width="${widthPx}" height="${heightPx}" role="img" aria-label="${attributeText(title)}" font-family="system-ui, sans-serif">`,
    `<title>${escapeXml10Text(title)}</title>`,
    definitions,
    ...groups.map((group) => drawGroup(group, fontSizePx)),
    ...edges.map(({ edge, corners }) => drawEdge(edge, pathOf(corners))),
    ...nodes.map((node) => drawNode(node, fontSizePx)),
    ...edges.map(({ edge, label, size }) => (edge.label ? drawLabel(edge.label, label, size, fontSizePx) : '')),
    '</svg>',
  ].join('')
  // Spreading undefined adds nothing, so an image without a caption lacks the key altogether.
  return { svg, widthPx, heightPx, title, ignored: chart.ignored, ...(caption && { caption }) }
}

/**
 * The image for a page: with its caption drawn above it, and on white. As a picture in a file it would get grey seams
 * wherever white meets nothing.
 */
export function onPaper(image: FlowchartImage): FlowchartImage {
  // The result keeps its caption field, so passing it in again would draw the caption twice.
  const { caption, svg } = image
  const [size, band] = [15, caption ? 28 : 0]
  // The estimate gets 15 percent more, as the caption is drawn bold. Twenty letters of 0.56 at
  // size 15 make 168, so the paper is at least 194 wide; without a caption the image's own width
  // stands.
  const widthPx = Math.max(image.widthPx, Math.ceil(1.15 * textWidth(caption ?? '', size)))
  const heightPx = image.heightPx + band
  // Only the first tag is changed, which is the root of the image. As a nested element it keeps
  // its own viewBox, so negative coordinates inside still work. An image 100 wide on paper of 194
  // starts at x = 47.
  const drawing = svg.replace('<svg ', `<svg x="${round((widthPx - image.widthPx) / 2)}" y="${band}" `)
  const heading = caption && drawText(caption, { x: widthPx / 2, y: band / 2 }, size, colors.nodeText, 'middle')
  const paper = `<rect width="${widthPx}" height="${heightPx}" fill="#ffffff"/>`
  const frame = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${widthPx} ${heightPx}" width="${widthPx}" height="${heightPx}" font-family="system-ui, sans-serif">`
  return {
    ...image,
    widthPx,
    heightPx,
    svg: `${frame}${paper}<g font-weight="bold">${heading ?? ''}</g>${drawing}</svg>`,
  }
}

/**
 * Takes nodes in the order of the list, not along the edges: A, B, C and D give "Flowchart: A → B
 * → C …".
 */
function describe(nodes: readonly PlacedNode[]): string {
  const names = nodes.slice(0, 3).map(({ lines }) => lines.join(' '))
  return `Flowchart: ${names.join(' → ')}${nodes.length > 3 ? ' …' : ''}`
}

/**
 * A way together with its edge and the size of its label. Only a direct way has its two bends at
 * corners 1 and 2, which withClearLabels relies on.
 */
interface DrawnEdge extends Route {
  readonly edge: FlowchartEdge
  readonly size: { readonly width: number; readonly height: number }
  readonly isDirect: boolean
}

/**
 * Edges go straight or in two bends, and around nodes that stand there, or where others come the same way: from where an
 * edge leads back to, there are always some.
 */
function routeEdges(edges: readonly FlowchartEdge[], { nodes, groups, vertical, fontSizePx }: FlowchartLayout) {
  // Edges may end at groups too. Nodes come last, so where a group and a node share an id, the
  // node wins.
  const boxes = new Map<string, Box>([...groups, ...nodes].map((box) => [box.id, box]))
  const drawn: DrawnEdge[] = []
  const lanes: Box[] = []
  for (const edge of edges) {
    const [from, to] = [boxes.get(edge.from), boxes.get(edge.to)]
    // An edge with an unknown end, or from a box to itself, gets no way and isn't drawn.
    if (!from || !to || from === to) continue
    const size = labelSize(edge.label ?? '', fontSizePx)
    const others = nodes.filter((node) => node !== from && node !== to)
    const direct = directRoute(from, to, vertical, edge, size)
    let route = direct
    // Looks only at edges drawn before, so of A → B and B → A the second one has to go around.
    const isTaken = drawn.some(({ edge: other }) => other.from === edge.to && other.to === edge.from)
    if (isTaken || leadsBack(from, to, vertical) || isBlocked(route, others)) {
      // Groups and earlier lanes push a new lane farther out, but only nodes count as blocking it.
      const beside = [...others, ...groups, ...lanes]
      // The order of detours is the order of preference: the first way that is clear of nodes is
      // taken.
      const around = detours
        .map((way) => detour(from, to, vertical, edge, beside, size, way))
        .find((way) => !isBlocked(way, others))
      // If all of them are blocked, the direct way stays and no lane is added.
      if (around) {
        route = around
        lanes.push(...lanesOf(around, size))
      }
    }
    drawn.push({ ...route, edge, size, isDirect: route === direct })
  }
  return withClearLabels(drawn)
}

const labelBox = ({ label: { x, y }, size: { width, height } }: DrawnEdge): Box => ({
  x: x - width / 2,
  y: y - height / 2,
  width,
  height,
})

/** Where the labels of edges that part or meet have no room beside each other, they stand at the bends farther apart. */
function withClearLabels(drawn: readonly DrawnEdge[]): readonly DrawnEdge[] {
  // Edges without a label need no room, so they don't count as neighbours.
  const labelled = drawn.filter(({ edge }) => edge.label)
  const edges = labelled.map(({ edge }) => edge)
  return drawn.map((one) => {
    // A straight way has just two corners and so no bend to move its label to.
    const end = one.isDirect && one.corners.length > 2 ? ownEnd(one.edge, edges) : undefined
    if (!end) return one
    const common = end === 'to' ? 'from' : 'to'
    // With three or more labels at the common end each one moves; two move only if their boxes
    // overlap. There must be at least two here, or the assertions below fail, so ownEnd may name
    // an end only when another labelled edge shares the opposite one.
    const [first, second, ...others] = labelled.filter(({ edge }) => edge[common] === one.edge[common])
    const isClear = !others.length && !overlaps(labelBox(first!), labelBox(second!))
    // Corner 2 is in line with the target and corner 1 with the source, so each label ends up
    // beside the box that its edge doesn't share.
    return isClear ? one : { ...one, label: one.corners[end === 'to' ? 2 : 1]! }
  })
}

/**
 * Boxes that only touch don't overlap: 0 to 10 and 10 to 20 are clear of each other.
 */
const overlaps = (a: Box, b: Box) =>
  a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height

/** What others keep clear of: the way without its ends, and its label. */
const lanesOf = ({ corners, label }: Route, { width, height }: DrawnEdge['size']): Box[] => [
  { x: label.x - width / 2, y: label.y - height / 2, width, height },
  ...corners.slice(2, -1).map((end, index): Box => {
    // The slice starts at corner 2, so index + 1 is the corner before it: four corners give the
    // one stretch from 1 to 2. Its box has no width or no height, but its edge still counts when
    // detour looks for the outermost one.
    const start = corners[index + 1]!
    const [x, y] = [Math.min(start.x, end.x), Math.min(start.y, end.y)]
    return { x, y, width: Math.abs(end.x - start.x), height: Math.abs(end.y - start.y) }
  }),
]

function drawGroup({ x, y, width, height, title }: PlacedGroup, fontSize: number): string {
  const frame = `<rect x="${round(x)}" y="${round(y)}" width="${round(width)}" height="${round(height)}" rx="8" fill="${colors.group}" stroke="${colors.groupStroke}" stroke-width="1.2" stroke-dasharray="4 3"/>`
  const place = { x: x + 12, y: y + groupTitleBand / 2 + 4 }
  return frame + (title ? drawText(title, place, Math.round(0.92 * fontSize), colors.groupText, 'start') : '')
}

function drawEdge({ style, head, tail }: FlowchartEdge, path: string): string {
  const width = style === 'thick' ? 3 : 1.4
  const dashes = style === 'dotted' ? ' stroke-dasharray="5 4"' : ''
  // Without a head or tail the attribute is left out, and the line ends plain.
  const markers = `${head ? ` marker-end="url(#qrn-${head})"` : ''}${tail ? ` marker-start="url(#qrn-${tail})"` : ''}`
  return `<path d="${path}" fill="none" stroke="${colors.edge}" stroke-width="${width}"${dashes}${markers}/>`
}

function drawLabel(text: string, { x, y }: Point, { width, height }: DrawnEdge['size'], fontSize: number): string {
  const box = `<rect x="${round(x - width / 2)}" y="${round(y - height / 2)}" width="${round(width)}" height="${round(height)}" rx="3" fill="${colors.label}"/>`
  return box + drawText(text, { x, y }, Math.round(0.92 * fontSize), colors.groupText, 'middle')
}

function drawNode(node: PlacedNode, fontSize: number): string {
  const lineHeight = Math.round(1.45 * fontSize)
  // The rim of a cylinder takes room at the top, so its text stands 5 lower.
  const middle = { x: node.x + node.width / 2, y: node.y + node.height / 2 + (node.shape === 'cylinder' ? 5 : 0) }
  // Centres the block of lines: at font size 14 a line is 20 high, so three lines stand at -20, 0
  // and +20 from the middle.
  const first = middle.y - ((node.lines.length - 1) * lineHeight) / 2
  const lines = node.lines.map((line, index) =>
    drawText(line, { x: middle.x, y: first + index * lineHeight }, fontSize, colors.nodeText, 'middle'),
  )
  return drawShape(node) + lines.join('')
}

/**
 * The y given is the middle of the line, not its baseline; callers count on that when they centre
 * text. Escaping happens here, so they pass plain text.
 */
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
      // The slanted sides take a third of the height: 90 by 30 has its upper corners at 10 and 80
      // and its tips at 0 and 90, halfway down.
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
      // Half the height of the rim, at most 10: a height of 60 gives 10, one of 32 gives 8.
      const s = Math.min(10, h / 4)
      // The last flag of the arc is added at each use: 1 curves over the top and under the bottom,
      // 0 draws the front of the rim.
      const arc = `A${round(w / 2)} ${round(s)} 0 0`
      const [left, right, top, bottom] = [x, x + w, y + s, y + h - s].map(round)
      // The second path needs its fill taken out, or it would close the front rim into a filled
      // shape.
      return `<path d="M${left} ${top}${arc} 1 ${right} ${top}V${bottom}${arc} 1 ${left} ${bottom}Z" ${style}/><path d="M${left} ${top}${arc} 0 ${right} ${top}" ${style.replace(colors.node, 'none')}/>`
    }
  }
}

/** Whether a fenced block holds a diagram, going by its info string. */
export function isDiagramLanguage(info: string): boolean {
  // Only the first word counts, in any case: "Mermaid x" is one, "mermaids" and "js mermaid"
  // aren't.
  return /^\s*(?:mermaid|flowchart)\b/i.test(info)
}
