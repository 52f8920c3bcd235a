/*
 * Joins nodes that already have their places, so it can run only after a placement has given them
 * boxes. diagramLinks settles on one style from the layout's name or kind, and the style decides
 * who is paired: parents with children, the first node with the others, or each item with the
 * next. Pairs become lines through treeLine or straight, or block arrows through arrowBetween. The
 * boxes are read and never changed.
 */
import type { DiagramLayoutKind } from '../definition/layout-kind'
import { contentConnections, drawingmlDiagramNodeIsAssistant } from '../model/structure'
import { PLUS } from './compositions'
import {
  type Box,
  type DiagramSceneShape,
  type DrawingmlDiagramSceneConnection,
  type DrawingmlDiagramSceneNode,
  partOf,
} from './scene'
import type { DiagramContent } from './trees'

/** What stands between the nodes of a layout. */
type LinkStyle =
  | 'arrows'
  | 'ring'
  | 'ringLines'
  | 'tree'
  | 'sideTree'
  | 'spokes'
  | 'inward'
  | 'outward'
  | 'equation'
  | 'none'

/**
 * Names in a string are parted by exactly one space, because the string is split there. They are
 * matched in lower case.
 */
const STYLES: readonly (readonly [style: LinkStyle, families: string])[] = [
  [
    'arrows',
    'process1 process2 process3 process5 bProcess2 bProcess3 bProcess4 lProcess1 hProcess10 hProcess4 RandomtoResultProcess',
  ],
  ['ring', 'cycle1 cycle2 cycle7'],
  ['ringLines', 'cycle3 cycle5 cycle6'],
  [
    'tree',
    'orgChart1 NameandTitleOrganizationalChart HalfCircleOrganizationChart CirclePictureHierarchy hierarchy1 hierarchy6',
  ],
  ['sideTree', 'hierarchy2 hierarchy5 HorizontalOrganizationChart HorizontalMultiLevelHierarchy'],
  ['spokes', 'radial1 RadialCluster'],
  ['inward', 'radial4'],
  ['outward', 'radial5'],
  ['equation', 'equation1 equation2'],
]

const byFamily = new Map(
  STYLES.flatMap(([style, families]) => families.split(' ').map((family) => [family.toLowerCase(), style] as const)),
)

/**
 * Consulted only for layouts that aren't known by name; a kind left out here gets no links.
 */
const BY_KIND: Partial<Record<DiagramLayoutKind | 'unknown', LinkStyle>> = {
  process: 'arrows',
  cycle: 'ring',
  hierarchy: 'tree',
  radial: 'spokes',
}

interface Links {
  readonly connections: readonly DrawingmlDiagramSceneConnection[]
  readonly transitions: readonly DiagramSceneShape[]
}

const centreOf = ({ x, y, width, height }: Box) => ({ x: x + width / 2, y: y + height / 2 })

/** Where a line from the middle of a node leaves it. */
function exitPoint(node: DrawingmlDiagramSceneNode, dx: number, dy: number) {
  const centre = centreOf(node)
  // Half sizes of at least 0.5 keep a node without width or height from causing a division by zero
  // in the ellipse case.
  const [a, b] = [Math.max(0.5, node.width / 2), Math.max(0.5, node.height / 2)]
  // Nodes on the same centre give no direction; without this return the share would be infinite
  // and the point not a number.
  if (Math.abs(dx) + Math.abs(dy) < 0.001) return centre
  // The part of (dx, dy) that lies inside the node. For a 100 by 40 box and a direction of (200,
  // 40) it is min(50 / 200, 20 / 40) = 0.25, so the line leaves 50 across and 10 down. An ellipse
  // of that size gives about 0.22.
  const share = node.isRound ? 1 / Math.hypot(dx / a, dy / b) : Math.min(a / Math.abs(dx), b / Math.abs(dy))
  return { x: centre.x + dx * share, y: centre.y + dy * share }
}

function straight(from: DrawingmlDiagramSceneNode, to: DrawingmlDiagramSceneNode) {
  const [one, other] = [centreOf(from), centreOf(to)]
  const [dx, dy] = [other.x - one.x, other.y - one.y]
  return [exitPoint(from, dx, dy), exitPoint(to, -dx, -dy)] as const
}

/** A block arrow in the free space between two nodes; none where they touch. */
function arrowBetween(
  from: DrawingmlDiagramSceneNode,
  to: DrawingmlDiagramSceneNode,
  preset: 'rightArrow' | 'leftRightArrow' | 'plus' | 'equals' = 'rightArrow',
): DiagramSceneShape[] {
  const [start, end] = straight(from, to)
  const gap = Math.hypot(end.x - start.x, end.y - start.y)
  const one = centreOf(from)
  // Where nodes overlap, the two exit points swap sides and the way between them runs against the
  // way between the centres. The dot product is then negative and no arrow is drawn, however long
  // the gap seems.
  const isApart = (end.x - start.x) * (centreOf(to).x - one.x) + (end.y - start.y) * (centreOf(to).y - one.y) > 0
  if (gap < 4 || !isApart) return []
  const size = Math.min(from.width, from.height)
  const isSign = preset === 'plus' || preset === 'equals'
  // Between two 100 by 60 nodes that are 40 apart, an arrow is min(28, 48) = 28 long and min(24,
  // 32.2) = 24 high.
  const width = Math.min(gap * 0.7, size * (isSign ? 0.5 : 0.8))
  const height = isSign ? width : Math.min(size * 0.4, width * 1.15)
  // y grows downwards, so a positive angle turns clockwise. Signs stay upright whatever the
  // direction.
  const angle = (Math.atan2(end.y - start.y, end.x - start.x) * 180) / Math.PI
  const rotation = isSign || Math.abs(angle) < 0.01 ? 0 : Math.round(angle * 100) / 100
  const box = { x: (start.x + end.x) / 2 - width / 2, y: (start.y + end.y) / 2 - height / 2, width, height }
  const common = { role: 'decoration', styleLabel: 'sibTrans2D1' } as const
  if (preset === 'plus') return [{ ...box, ...common, preset: 'mathPlus', outline: PLUS }]
  if (preset === 'equals') {
    // Two bars, at 20 to 44% and 56 to 80% of the box's height.
    return [0.2, 0.56].map((top) => ({ ...partOf(box, 0.1, top, 0.9, top + 0.24), ...common, preset: 'rect' }))
  }
  // Spreading 0 adds nothing, so a level arrow carries no rotation field.
  return [{ ...box, ...common, preset, ...(rotation && { rotation }) }]
}

/** From a parent down to its child, or across when the child stands beside it. */
function treeLine(from: DrawingmlDiagramSceneNode, to: DrawingmlDiagramSceneNode, isSideways: boolean) {
  const [one, other] = [centreOf(from), centreOf(to)]
  const bottom = from.y + from.height
  const branch = from.node.hierarchyBranch ?? 'std'
  const isBeside = drawingmlDiagramNodeIsAssistant(to.node) || branch !== 'std'
  if (!isSideways && isBeside) {
    // With the parent's centre at 50 and a child from 10 to 80, the child counts as left and the
    // line drops at max(50, 84) = 84, then turns back to the child's right edge.
    const isLeft = other.x < one.x
    const side = isLeft ? to.x + to.width : to.x
    // A column right below its parent hangs from the edge of that, so that the line doesn't run through it.
    const x = isLeft ? Math.max(one.x, side + 4) : Math.min(one.x, to.x - 4)
    return [
      { x, y: bottom },
      { x, y: other.y },
      { x: side, y: other.y },
    ]
  }
  if (!isSideways) {
    const middle = (bottom + to.y) / 2
    return [
      { x: one.x, y: bottom },
      { x: one.x, y: middle },
      { x: other.x, y: middle },
      { x: other.x, y: to.y },
    ]
  }
  const isRight = other.x > one.x
  const [start, end] = isRight ? [from.x + from.width, to.x] : [from.x, to.x + to.width]
  const middle = (start + end) / 2
  return [
    { x: start, y: one.y },
    { x: middle, y: one.y },
    { x: middle, y: other.y },
    { x: end, y: other.y },
  ]
}

/** A straight line has no bends. */
const withoutBends = (points: readonly { readonly x: number; readonly y: number }[]) => {
  // Points within 0.5 of the first on one axis count as level, so tiny differences in placement
  // don't leave a visible kink. The list must not be empty.
  const isStraight = (axis: 'x' | 'y') => points.every((point) => Math.abs(point[axis] - points[0]![axis]) < 0.5)
  return isStraight('x') || isStraight('y') ? [points[0]!, points.at(-1)!] : points
}

/** The lines and arrows that join the placed nodes of a layout. */
export function diagramLinks(
  family: string,
  kind: DiagramLayoutKind | 'unknown',
  isKnown: boolean,
  content: DiagramContent,
  nodes: readonly DrawingmlDiagramSceneNode[],
): Links {
  const name = family.split('/').at(-1)!.toLowerCase()
  // A known layout without an entry in STYLES gets no links at all; its kind isn't asked.
  const style = byFamily.get(name) ?? (isKnown ? 'none' : BY_KIND[kind]) ?? 'none'
  const places = new Map(nodes.map((node) => [node.node.id, node]))
  const line = (points: DrawingmlDiagramSceneConnection['points'], hasArrow = false) => ({ points, hasArrow })
  if (style === 'tree' || style === 'sideTree') {
    const connections = contentConnections(content.nodes, content.connections).flatMap(({ sourceId, targetId }) => {
      const [from, to] = [places.get(sourceId), places.get(targetId)]
      return from && to ? [line(withoutBends(treeLine(from, to, style === 'sideTree')))] : []
    })
    return { connections, transitions: [] }
  }
  if (style === 'spokes' || style === 'inward' || style === 'outward') {
    // The first node is taken as the hub, so the order of the nodes matters. Without nodes there
    // are no spokes either, and the hub is never read.
    const [hub, ...spokes] = nodes
    if (style === 'spokes') return { connections: spokes.map((spoke) => line(straight(hub!, spoke))), transitions: [] }
    const transitions = spokes.flatMap((spoke) =>
      style === 'inward' ? arrowBetween(spoke, hub!) : arrowBetween(hub!, spoke),
    )
    return { connections: [], transitions }
  }
  // Items that were not placed drop out here, so their neighbours are joined to each other
  // instead.
  const items = content.items.flatMap(({ node }) => places.get(node.id) ?? [])
  // The last item leads back to the first only from three items on. With two, the way back would
  // lie on top of the way there.
  const isRing = (style === 'ring' || style === 'ringLines') && items.length > 2
  const pairs = items.flatMap((from, i) => {
    const to = items[i + 1] ?? (isRing ? items[0] : undefined)
    return to ? [[from, to] as const] : []
  })
  if (style === 'ringLines') {
    return { connections: pairs.map(([from, to]) => line(straight(from, to), name !== 'cycle6')), transitions: [] }
  }
  // Has to come before the arrows, since the code below gives a right arrow to any style it
  // doesn't single out.
  if (style === 'none') return { connections: [], transitions: [] }
  const transitions = pairs.flatMap(([from, to], i) => {
    // Three items read as a sum: plus between the first two, equals before the last. Two items get
    // only the equals sign.
    const sign = i === pairs.length - 1 ? 'equals' : 'plus'
    return arrowBetween(from, to, style === 'equation' ? sign : name === 'cycle7' ? 'leftRightArrow' : 'rightArrow')
  })
  return { connections: [], transitions }
}
