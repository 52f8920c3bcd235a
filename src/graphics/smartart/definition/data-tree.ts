/*
 * Turns flat lists of nodes and connections into one tree of points and answers questions about
 * places in it. Building is a breadth-first walk that gives every node a transition on each side,
 * so siblings and transitions share one list. Selection then starts from a point and takes one
 * step per word of an axis, each step working on what the last one found. Steps between siblings
 * slice that shared list by `index`, so the order of children must stay as it was built.
 */
import type { DrawingmlDiagramConnection, DrawingmlDiagramNode } from '../model/diagram-data'
import {
  diagramChildren,
  drawingmlDiagramConnectionIsAssistant,
  drawingmlDiagramNodeIsAssistant,
  topNodes,
} from '../model/structure'

/**
 * One point of a diagram as layout definitions see it. Each node has a transition before it (from its parent) and one
 * after it (to its next sibling), which stand beside it among the children of the parent.
 */
export interface TreePoint {
  readonly kind: 'doc' | 'node' | 'asst' | 'parTrans' | 'sibTrans'
  readonly node?: DrawingmlDiagramNode
  readonly parent?: TreePoint
  /** The node of a transition. */
  readonly owner?: TreePoint
  readonly children: readonly TreePoint[]
  /** Its place among the children of its parent. */
  readonly index: number
  /** 0 for the document. */
  readonly level: number
}

/**
 * The same point while its children can still be added; callers get it back as a read-only
 * `TreePoint`.
 */
type Growing = TreePoint & { readonly children: TreePoint[] }

const isNode = ({ kind }: TreePoint) => kind === 'node' || kind === 'asst'

export function dataTree(
  nodes: readonly DrawingmlDiagramNode[],
  connections: readonly DrawingmlDiagramConnection[],
): TreePoint {
  const childrenOf = diagramChildren(nodes, connections)
  // A node counts as an assistant through its own data or through the connection that leads to it,
  // so both are checked when its kind is chosen.
  const helpers = new Set(connections.filter(drawingmlDiagramConnectionIsAssistant).map(({ targetId }) => targetId))
  const root: Growing = { kind: 'doc', children: [], index: 0, level: 0 }
  const met = new Set<DrawingmlDiagramNode>()
  const waiting: { readonly node: DrawingmlDiagramNode; readonly parent: Growing }[] = []
  const add = (node: DrawingmlDiagramNode, parent: Growing) => {
    // A node is placed once, where it is met first. This also ends the walk when connections form
    // a circle.
    if (met.has(node)) return
    met.add(node)
    const { children } = parent
    const kind = drawingmlDiagramNodeIsAssistant(node) || helpers.has(node.id) ? 'asst' : 'node'
    // The transition before the node is pushed first, hence the 1. The first node of a parent gets
    // 0, 1 and 2 for its three points, the second 3, 4 and 5.
    const own: Growing = { kind, node, parent, children: [], index: children.length + 1, level: parent.level + 1 }
    // Both transitions share this empty list. Nothing is added to it, since only nodes and the
    // root become parents.
    const around = { parent, owner: own, children: [], level: own.level }
    children.push({ kind: 'parTrans', ...around, index: children.length })
    children.push(own, { kind: 'sibTrans', ...around, index: children.length + 1 })
    waiting.push(...childrenOf(node).map((child) => ({ node: child, parent: own })))
  }
  for (const node of topNodes(nodes, connections)) add(node, root)
  for (let i = 0; i < waiting.length; i++) add(waiting[i]!.node, waiting[i]!.parent)
  // Nodes that no path from the top reaches are put directly below the root instead of being lost.
  for (const node of nodes) add(node, root)
  for (let i = 0; i < waiting.length; i++) add(waiting[i]!.node, waiting[i]!.parent)
  return root
}

function descendants(point: TreePoint, found: TreePoint[] = []): TreePoint[] {
  for (const child of point.children) {
    found.push(child)
    descendants(child, found)
  }
  return found
}

function ancestors(point: TreePoint): TreePoint[] {
  const found: TreePoint[] = []
  for (let at = point.parent; at; at = at.parent) found.push(at)
  return found
}

function along(axis: string, point: TreePoint): readonly TreePoint[] {
  const siblings = point.parent?.children ?? []
  switch (axis) {
    case 'self':
      return [point]
    case 'ch':
      return point.children
    case 'des':
      return descendants(point)
    case 'desOrSelf':
      return [point, ...descendants(point)]
    case 'par':
      return point.parent ? [point.parent] : []
    case 'ancst':
      return ancestors(point)
    case 'ancstOrSelf':
      return [point, ...ancestors(point)]
    case 'followSib':
    case 'follow':
      // `index` is the position in the shared list, so transitions are among the results until a
      // type filters them out.
      return siblings.slice(point.index + 1)
    case 'precedSib':
    case 'preced':
      return siblings.slice(0, point.index)
    case 'root':
      return [ancestors(point).at(-1) ?? point]
    default:
      return []
  }
}

export function isOfType(point: TreePoint, type: string): boolean {
  switch (type) {
    case 'all':
      return true
    case 'node':
    case 'norm':
      // Assistants pass as nodes here; `nonAsst` is the type that leaves them out.
      return isNode(point)
    case 'nonAsst':
      return point.kind === 'node'
    case 'nonNorm':
      return !isNode(point)
    default:
      return point.kind === type
  }
}

const words = (text: string | undefined) => text?.trim().split(/\s+/) ?? []
const wordOr = <Value>(list: readonly string[], at: number, read: (text: string) => Value, instead: Value) =>
  list[at] === undefined ? instead : read(list[at])
const isFalse = (text: string) => /^(?:0|false)$/.test(text)

/** The transition after the last of its siblings leads nowhere. */
const isLastTransition = ({ kind, index, parent }: TreePoint) =>
  kind === 'sibTrans' && index === (parent?.children.length ?? 0) - 1

/** The points that a loop, a test or a presentation names, seen from one of them. */
export function selectPoints(from: TreePoint, attributes: Readonly<Record<string, string>>): readonly TreePoint[] {
  const { axis, ptType, st, cnt, step, hideLastTrans } = attributes
  const lists = { types: words(ptType), starts: words(st), counts: words(cnt), steps: words(step) }
  const hidden = words(hideLastTrans)
  let points: readonly TreePoint[] = [from]
  for (const [i, name] of words(axis).entries()) {
    const type = lists.types[i] ?? 'all'
    // The last transition is dropped unless the word for this step is 0 or false, so three nodes
    // yield two `sibTrans` points.
    const hides = name !== 'self' && !wordOr(hidden, i, isFalse, false)
    const start = wordOr(lists.starts, i, Number, 1) || 1
    const count = wordOr(lists.counts, i, Number, 0) || Infinity
    const pace = Math.max(1, wordOr(lists.steps, i, Number, 1) || 1)
    points = points.flatMap((point) => {
      const found = along(name, point).filter((one) => isOfType(one, type) && !(hides && isLastTransition(one)))
      // A negative start counts from the end, so -1 begins at the last point found.
      const first = start > 0 ? start - 1 : Math.max(0, found.length + start)
      // Start, step and count apply to each point's own finds, not to the joined list. With six
      // nodes, start 2, step 2 and count 2 give the second and the fourth.
      return found.slice(first).filter((_, at) => at % pace === 0 && at / pace < count)
    })
  }
  return axis ? points : []
}

/** How many levels of nodes there are below a point. */
export const depthBelow = (point: TreePoint): number =>
  point.children.reduce((most, child) => (isNode(child) ? Math.max(most, 1 + depthBelow(child)) : most), 0)

/** From 1, and how many there are, among the siblings of the same type. */
export function positionOf(point: TreePoint, type = 'all'): { readonly place: number; readonly count: number } {
  const siblings = (point.parent?.children ?? [point]).filter((one) =>
    isOfType(one, type === 'all' ? point.kind : type),
  )
  // The place is 0 when the point itself is not of the type asked for.
  return { place: siblings.indexOf(point) + 1, count: siblings.length }
}
