/*
 * Places the nodes and groups of a parsed flowchart in pixels. Nodes are ranked by the longest
 * chain of edges that leads to them, then the ranks are laid out one after the other with a
 * position along the flow (`main`) and one across it (`cross`), which become `x` and `y` at the
 * end. The order within a rank follows from the rank before it, so ranks must be handled in
 * ascending order. Frames of groups are computed from the finished nodes, and last of all
 * everything is shifted to keep the margin.
 */
import type { Flowchart, FlowchartEdge, FlowchartGroup, FlowchartNode } from './parse'
import { textWidth, wrapLabel } from './text-width'

export interface FlowchartOptions {
  readonly fontSizePx?: number
  /** Characters after which labels wrap. */
  readonly wrapAt?: number
}

export interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** Its lines are wrapped; `x` and `y` are its top left corner in pixels. */
export interface PlacedNode extends FlowchartNode, Box {
  readonly rank: number
}

export interface PlacedGroup extends FlowchartGroup, Box {}

export interface FlowchartLayout {
  readonly nodes: readonly PlacedNode[]
  readonly groups: readonly PlacedGroup[]
  readonly width: number
  readonly height: number
  readonly fontSizePx: number
  /** Ranks go down rather than to the right. */
  readonly vertical: boolean
}

export const margin = 16
const groupPadding = 16
export const groupTitleBand = 24
const gapInGroup = 32
/**
 * Each frame reaches 16 pixels beyond its nodes, so 64 between the nodes of two groups leaves 32
 * between their frames.
 */
const gapBetweenGroups = 32 + 2 * groupPadding
export const rankGap = 56

/**
 * Labels are a little smaller than the text of nodes, with 5 pixels to spare on each side. An
 * empty one takes no room at all.
 */
export const labelSize = (text: string, fontSize: number) =>
  text ? { width: textWidth(text, 0.92 * fontSize) + 10, height: 1.6 * fontSize } : { width: 0, height: 0 }

/** The end at which an edge stands apart from the others with labels that leave the same node, or lead to the same one. */
export function ownEnd(edge: FlowchartEdge, edges: readonly FlowchartEdge[]): 'from' | 'to' | undefined {
  const others = edges.filter((other) => other !== edge && other.label)
  if (!edge.label) return undefined
  if (others.some(({ from }) => from === edge.from)) return 'to'
  return others.some(({ to }) => to === edge.to) ? 'from' : undefined
}

export function layoutFlowchart(
  chart: Flowchart,
  { fontSizePx = 14, wrapAt = 36 }: FlowchartOptions = {},
): FlowchartLayout {
  const vertical = chart.direction === 'TB' || chart.direction === 'BT'
  const ranks = rankFlowchartNodes(chart)
  // The size is spread after the node because it brings the wrapped lines, which take the place of
  // the original ones.
  const sized = chart.nodes.map((node) => ({
    ...node,
    ...flowchartNodeSize(node, fontSizePx, wrapAt),
    rank: ranks.get(node.id)!,
  }))
  const rows = groupBy(sized, ({ rank }) => rank)
  const mainSize = (node: Pick<Box, 'width' | 'height'>) => (vertical ? node.height : node.width)
  const crossSize = (node: Pick<Box, 'width' | 'height'>) => (vertical ? node.width : node.height)

  // Labels stand between the ranks, beside each other when these go to the right: at one end of their edge.
  const gaps = new Map<number, number>()
  for (const edge of vertical ? [] : chart.edges) {
    const { from, to } = linkOf(edge, chart.groups)
    const [start = 0, end = 0] = [ranks.get(from), ranks.get(to)]
    const room = textWidth(edge.label ?? '', fontSizePx) + 44
    // An edge over several ranks may have its label at either end, so both the gap after its first
    // rank and the one before its last are widened: from rank 0 to 3, these are gaps 0 and 2.
    for (const rank of [Math.min(start, end), Math.max(start, end) - 1]) {
      gaps.set(rank, Math.max(gaps.get(rank) ?? rankGap, room))
    }
  }
  // When ranks go down, labels stand side by side instead. A node whose edge has its label there
  // gets at least the width of that label as its slot in the row.
  const rooms = new Map<string, number>()
  for (const edge of vertical ? chart.edges : []) {
    const end = ownEnd(edge, chart.edges)
    if (!end) continue
    rooms.set(edge[end], Math.max(rooms.get(edge[end]) ?? 0, labelSize(edge.label!, fontSizePx).width))
  }
  const placed: { readonly node: (typeof sized)[number]; readonly main: number; cross: number }[] = []
  const crossEnds = new Map<number, number>()
  let main = margin
  // The empty string is also the key of a row without groups, so a chart that starts with such a
  // row gets no extra space.
  let lastGroups = ''
  let previous: readonly string[] = []
  for (const rank of [...rows.keys()].toSorted((a, b) => a - b)) {
    const row = orderRank(rows.get(rank)!, previous, chart.edges)
    previous = row.map(({ id }) => id)
    // The key doesn't depend on the order of nodes, and the zero character keeps joined ids from
    // looking like another one.
    const groups = [...new Set(row.map(({ group = '' }) => group))].toSorted().join('\0')
    // Where the groups change, a frame may end and another begin: 2 × 16 for their padding and 24
    // for a title make 56 pixels more.
    if (groups !== lastGroups) main += 2 * groupPadding + groupTitleBand
    lastGroups = groups
    const extent = Math.max(...row.map(mainSize))
    let cross = margin
    for (const [index, node] of row.entries()) {
      const neighbour = row[index - 1]
      if (neighbour) cross += neighbour.group === node.group ? gapInGroup : gapBetweenGroups
      const room = Math.max(crossSize(node), rooms.get(node.id) ?? 0)
      // A node stands in the middle of its rank along the flow, and in the middle of its slot
      // across it. `cross` moves on by the slot, not by the node, or wide labels would overlap.
      placed.push({
        node,
        main: main + (extent - mainSize(node)) / 2,
        cross: cross + (room - crossSize(node)) / 2,
      })
      cross += room
    }
    crossEnds.set(rank, cross)
    main += extent + (gaps.get(rank) ?? rankGap)
  }
  const widest = Math.max(...crossEnds.values())
  // Narrower ranks are centred on the widest: one that ends at 200 where the widest ends at 300
  // moves by 50. This has to wait until all ends are known.
  for (const entry of placed) entry.cross += (widest - crossEnds.get(entry.node.rank)!) / 2

  const nodes = placed.map(({ node, main: along, cross }): PlacedNode => ({
    ...node,
    x: vertical ? cross : along,
    y: vertical ? along : cross,
  }))
  const groups = chart.groups.map((group) => frameGroup(group, nodes))
  return withinMargin(nodes, groups, fontSizePx, vertical)
}

/** How far each node stands from the start. Edges that close a cycle don't count. */
export function rankFlowchartNodes({
  nodes,
  edges,
  groups,
}: Pick<Flowchart, 'nodes' | 'edges' | 'groups'>): Map<string, number> {
  const ranks = new Map(nodes.map(({ id }) => [id, 0]))
  // Edges from a node to itself, or to an id that isn't a node, such as a group left without
  // nodes, can't move anything and are dropped.
  const links = edges
    .map((edge) => linkOf(edge, groups))
    .filter(({ from, to }) => from !== to && ranks.has(from) && ranks.has(to))
  const forward = withoutCycles([...ranks.keys()], links)
  // Each round pushes targets at least one rank behind their sources until nothing moves. Without
  // cycles a chain has fewer edges than there are nodes, so this number of rounds is enough.
  for (let round = 0; round < nodes.length; round++) {
    let hasMoved = false
    for (const { from, to } of forward) {
      const rank = ranks.get(from)! + 1
      if (rank <= ranks.get(to)!) continue
      ranks.set(to, rank)
      hasMoved = true
    }
    if (!hasMoved) break
  }
  return ranks
}

interface Link {
  readonly from: string
  readonly to: string
}

/** An edge at a group is one at its last or first node. */
function linkOf({ from, to }: Link, groups: readonly FlowchartGroup[]): Link {
  // An edge from a group leaves its last node, and one to a group reaches its first, so that the
  // whole group lies between them in the usual case of a chain.
  const membersOf = (id: string) => groups.find((group) => group.id === id)?.nodes
  return { from: membersOf(from)?.at(-1) ?? from, to: membersOf(to)?.[0] ?? to }
}

/**
 * Walks in depth from each node in turn and leaves out links to a node that is still open, that
 * is, on the current path. For `A-->B-->A` the walk starts at A, so the link from B to A goes. The
 * order of `ids` therefore decides which link of a cycle is lost. Links to nodes that are done are
 * kept, since they close no cycle.
 */
function withoutCycles(ids: readonly string[], links: readonly Link[]): Link[] {
  const leaving = groupBy(links, ({ from }) => from)
  const state = new Map<string, 'open' | 'done'>()
  const forward: Link[] = []
  for (const start of ids) {
    if (state.has(start)) continue
    // A stack of its own: a long chain must not exhaust the one of the program.
    const path = [{ id: start, next: 0 }]
    state.set(start, 'open')
    while (path.length) {
      const step = path.at(-1)!
      // `next` remembers how far the links of this node were followed, for when the walk comes
      // back to it.
      const link = leaving.get(step.id)?.[step.next++]
      if (!link) {
        state.set(step.id, 'done')
        path.pop()
      } else if (state.get(link.to) !== 'open') {
        forward.push(link)
        if (!state.has(link.to)) {
          state.set(link.to, 'open')
          path.push({ id: link.to, next: 0 })
        }
      }
    }
  }
  return forward
}

/**
 * Keys and items keep the order in which they came, on which the walk through links and the order
 * of rows depend.
 */
function groupBy<Key, Item>(items: readonly Item[], keyOf: (item: Item) => Key): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>()
  for (const item of items) {
    const group = groups.get(keyOf(item))
    if (group) group.push(item)
    else groups.set(keyOf(item), [item])
  }
  return groups
}

/** Nodes of a group stand together, and each near the nodes that lead to it. */
function orderRank<Node extends FlowchartNode>(
  row: readonly Node[],
  previous: readonly string[],
  edges: readonly FlowchartEdge[],
): Node[] {
  // The mean position of the sources in the previous rank: with sources at 0 and 2 a node gets 1.
  // One without sources there goes behind all others.
  const place = (node: Node) => {
    const sources = edges.filter(({ to }) => to === node.id).map(({ from }) => previous.indexOf(from))
    const known = sources.filter((index) => index >= 0)
    return known.length ? known.reduce((sum, index) => sum + index, 0) / known.length : previous.length
  }
  const places = new Map(row.map((node) => [node, place(node)]))
  // A group stands where its foremost node would. When two groups tie, their first appearance
  // decides before the places of single nodes do, or their nodes would mix. Nodes without a group
  // count as one group here.
  const groupPlaces = new Map<string | undefined, number>()
  for (const node of row) {
    groupPlaces.set(node.group, Math.min(groupPlaces.get(node.group) ?? Infinity, places.get(node)!))
  }
  const groupOrder = [...groupPlaces.keys()]
  return row.toSorted(
    (a, b) =>
      groupPlaces.get(a.group)! - groupPlaces.get(b.group)! ||
      groupOrder.indexOf(a.group) - groupOrder.indexOf(b.group) ||
      places.get(a)! - places.get(b)!,
  )
}

/**
 * Two lines at 14 pixels make a rectangle 2 × 20 + 24 = 64 high. Shapes with slanted sides are
 * enlarged afterwards, as they leave less room for text, and a cylinder gets 14 more in height.
 * Circles take the larger side for both.
 */
export function flowchartNodeSize({ lines, shape }: FlowchartNode, fontSize: number, wrapAt: number) {
  const wrapped = lines.flatMap((line) => wrapLabel(line, wrapAt))
  const textSize = Math.ceil(Math.max(...wrapped.map((line) => textWidth(line, fontSize))))
  const isCircle = shape === 'circle'
  let width = Math.max(72, textSize + 2 * (isCircle ? 26 : 18))
  let height = Math.max(38, wrapped.length * Math.round(1.45 * fontSize) + 2 * (isCircle ? 18 : 12))
  if (shape === 'diamond') {
    width = Math.ceil(width * 1.35)
    height = Math.ceil(height * 1.3)
  } else if (shape === 'hexagon' || shape === 'trapezoid') width = Math.ceil(width * 1.2)
  else if (shape === 'cylinder') height += 14
  else if (isCircle) width = height = Math.max(width, height)
  return { width, height, lines: wrapped }
}

function frameGroup(group: FlowchartGroup, nodes: readonly PlacedNode[]): PlacedGroup {
  // Needs at least one node inside, for the minimum of nothing is infinite. The parser drops
  // groups without nodes.
  const inside = nodes.filter(({ id }) => group.nodes.includes(id))
  const x = Math.min(...inside.map((node) => node.x)) - groupPadding
  const y = Math.min(...inside.map((node) => node.y)) - groupPadding - groupTitleBand
  const right = Math.max(...inside.map((node) => node.x + node.width)) + groupPadding
  const bottom = Math.max(...inside.map((node) => node.y + node.height)) + groupPadding
  return { ...group, x, y, width: right - x, height: bottom - y }
}

function withinMargin(
  nodes: readonly PlacedNode[],
  groups: readonly PlacedGroup[],
  fontSizePx: number,
  vertical: boolean,
): FlowchartLayout {
  const boxes: readonly Box[] = [...nodes, ...groups]
  // Frames reach beyond nodes that already stand at the margin: a node at `x` 16 has its frame at
  // 0, so everything moves by 16. Nothing is ever moved back, as the shift is at least 0.
  const dx = Math.max(0, margin - Math.min(...boxes.map(({ x }) => x)))
  const dy = Math.max(0, margin - Math.min(...boxes.map(({ y }) => y)))
  const moved = <T extends Box>(box: T): T => ({ ...box, x: box.x + dx, y: box.y + dy })
  return {
    nodes: nodes.map(moved),
    groups: groups.map(moved),
    width: Math.max(...boxes.map(({ x, width }) => x + width)) + dx + margin,
    height: Math.max(...boxes.map(({ y, height }) => y + height)) + dy + margin,
    fontSizePx,
    vertical,
  }
}
