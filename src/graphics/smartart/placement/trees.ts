/*
 * Turns a diagram's nodes and connections into placed boxes inside a frame, as organisation
 * charts, level trees, tables and trees with labelled bands. organizationChart and levelTree first
 * walk the nodes in units of their own and scale the result to the frame, whereas levelBlocks
 * divides the frame while it walks. These three keep a set of nodes already met, compared by
 * identity, so a node with two parents gets one box and a ring of connections comes to an end.
 * labelledTree sets its labels apart and leaves the other nodes to levelTree.
 */
import type { DrawingmlDiagramConnection, DrawingmlDiagramNode } from '../model/diagram-data'
import {
  diagramChildren,
  drawingmlDiagramConnectionIsAssistant,
  drawingmlDiagramNodeIsAssistant,
  topNodes,
} from '../model/structure'
import { type DiagramItem, placed } from './compositions'
import { type Box, divided, type DrawingmlDiagramSceneNode, partOf } from './scene'

/** What there is to place, in reading order. */
export interface DiagramContent {
  readonly nodes: readonly DrawingmlDiagramNode[]
  readonly connections: readonly DrawingmlDiagramConnection[]
  readonly items: readonly DiagramItem[]
}

export type Placement = (content: DiagramContent, frame: Box) => DrawingmlDiagramSceneNode[]

/** A node with all below it, in units: a box is 2 wide and 1 high. */
interface Subtree {
  readonly width: number
  readonly height: number
  readonly boxes: readonly {
    readonly node: DrawingmlDiagramNode
    readonly x: number
    readonly y: number
    /**
     * Steps below the root of this subtree, which is 0 itself.
     */
    readonly level: number
  }[]
}

/**
 * In units, both between neighbours and between one line of boxes and the next.
 */
const GAP = 0.6

/**
 * Shifts a subtree into its parent's coordinates. It runs once per generation, so a box's level
 * ends up as its distance from the root of the whole tree.
 */
const moved = ({ boxes }: Subtree, x: number, y: number) =>
  boxes.map((box) => ({ ...box, x: box.x + x, y: box.y + y, level: box.level + 1 }))

/** The top-level nodes, then whatever a ring of connections hides from them. */
function roots({ nodes, connections }: DiagramContent): readonly DrawingmlDiagramNode[] {
  // The set keeps the first of two equal entries, so top nodes lead and the rest follow in reading
  // order. Children are in this list too, so callers must skip nodes they have met.
  return [...new Set([...topNodes(nodes, connections), ...nodes])]
}

/** An organisation chart: assistants stand beside the line, members below it side by side or in columns. */
export const organizationChart: Placement = (content, frame) => {
  const { nodes, connections } = content
  const childrenOf = diagramChildren(nodes, connections)
  const assistantLinks = new Set(
    connections.filter(drawingmlDiagramConnectionIsAssistant).map(({ targetId }) => targetId),
  )
  const isAssistant = (node: DrawingmlDiagramNode) =>
    drawingmlDiagramNodeIsAssistant(node) || assistantLinks.has(node.id)
  // Shared by all calls of grow, and read again while the roots are walked.
  const met = new Set<DrawingmlDiagramNode>()

  // Lays out the descendants first, then sets the node's box by their sizes. Coordinates start at
  // the subtree's own top left corner.
  const grow = (node: DrawingmlDiagramNode): Subtree => {
    met.add(node)
    const own = childrenOf(node).filter((child) => !met.has(child))
    // Claims the children before going deeper, or a grandchild's connection could take a sibling
    // away from this node.
    for (const child of own) met.add(child)
    const assistants = own.filter(isAssistant).map(grow)
    const members = own.filter((child) => !isAssistant(child)).map(grow)
    if (own.length === 0) return { width: 2, height: 1, boxes: [{ node, x: 0, y: 0, level: 0 }] }
    const branch = node.hierarchyBranch ?? 'std'
    // With assistants but no members this is 0 for "std". The loop below then has nothing to step
    // through, so the step of 0 does no harm.
    const columns = branch === 'std' ? members.length : branch === 'hang' ? 2 : 1
    const cell = Math.max(2, ...members.map(({ width }) => width))
    const widths = branch === 'std' ? members.map(({ width }) => width) : Array.from({ length: columns }, () => cell)
    // Three single boxes side by side take 3 * 2 + 0.6 * 2 = 7.2. Without members the sum is -0.6,
    // and the minimum of 2 keeps room for the node's own box.
    const block = Math.max(2, widths.reduce((sum, width) => sum + width, 0) + GAP * (widths.length - 1))
    // Assistants get a strip on the left as wide as the widest of them, plus a gap; members start
    // to the right of it.
    const aside = assistants.length > 0 ? Math.max(...assistants.map(({ width }) => width)) + GAP : 0
    const indent = branch === 'l' || branch === 'r' ? 1 : 0
    const width = block + aside + indent
    // For "l" the box stands at the right edge with its members reaching 1 unit farther left, for
    // "r" the other way round. Otherwise it is centred over the block: at a width of 7.2 it starts
    // at 2.6, right above the second of three.
    const x = branch === 'l' ? width - 2 : branch === 'r' ? aside : aside + (block - 2) / 2
    const boxes: Subtree['boxes'][number][] = [{ node, x, y: 0, level: 0 }]
    let top = 1 + GAP
    // Assistants stack downwards, and members begin below the last. One assistant of height 1
    // moves top from 1.6 to 3.2.
    for (const assistant of assistants) {
      boxes.push(...moved(assistant, 0, top))
      top += assistant.height + GAP
    }
    // Takes back the gap after the last line, so that a node with assistants alone ends where they
    // end.
    let bottom = top - GAP
    for (let first = 0; first < members.length; first += columns) {
      const line = members.slice(first, first + columns)
      let at = aside + (branch === 'r' ? 1 : 0)
      for (const member of line) {
        boxes.push(...moved(member, at, top))
        at += (branch === 'std' ? member.width : cell) + GAP
      }
      const height = Math.max(...line.map((member) => member.height))
      bottom = top + height
      top += height + GAP
    }
    return { width, height: Math.max(1, bottom), boxes }
  }

  // The check has to run as the list is walked, since growing one root marks nodes that come
  // later.
  const trees = roots(content).flatMap((node) => (met.has(node) ? [] : [grow(node)]))
  const width = trees.reduce((sum, tree) => sum + tree.width, 0) + GAP * (trees.length - 1)
  const height = Math.max(1, ...trees.map((tree) => tree.height))
  // One scale for both directions keeps boxes twice as wide as high. A tree of 7.2 by 2.6 in a
  // frame of 720 by 400 gets a unit of 100, so boxes of 200 by 100.
  const unit = Math.min(frame.width / width, frame.height / height)
  const top = frame.y + (frame.height - height * unit) / 2
  let left = frame.x + (frame.width - width * unit) / 2
  return trees.flatMap((tree, index) => {
    const shown = tree.boxes.map(({ node, x, y, level }) =>
      placed(
        { node, index },
        { x: left + x * unit, y: top + y * unit, width: 2 * unit, height: unit },
        {
          styleLabel: isAssistant(node) ? 'asst1' : level === 0 ? 'node0' : `node${Math.min(4, level + 1)}`,
        },
      ),
    )
    // Moves on after this tree's boxes are placed, as they read left.
    left += (tree.width + GAP) * unit
    return shown
  })
}

interface LevelOptions {
  /** Levels run from left to right instead of downwards. */
  readonly isHorizontal?: boolean
  /** Between two levels and between two neighbours, as a share of a box. */
  readonly levelGap?: number
  /**
   * A share of the box's size across the levels; levelGap is a share of its size along them.
   */
  readonly gap?: number
  /** Width to height of a box. */
  readonly ratio?: number
  readonly preset?: string
}

/** A tree whose parents stand in the middle above their children. */
export const levelTree =
  ({ isHorizontal = false, levelGap = 0.4, gap = 0.15, ratio = 1.6, preset = 'rect' }: LevelOptions = {}): Placement =>
  (content, frame) => {
    const childrenOf = diagramChildren(content.nodes, content.connections)
    const met = new Set<DrawingmlDiagramNode>()
    const found: { node: DrawingmlDiagramNode; at: number; level: number }[] = []
    // Counts the leaves so far; each takes the next place across.
    let slots = 0
    const place = (node: DrawingmlDiagramNode, level: number): number => {
      met.add(node)
      const own = childrenOf(node).filter((child) => !met.has(child))
      for (const child of own) met.add(child)
      const entry = { node, at: 0, level }
      // Entered before its children, so parents precede them in the result; the place is filled in
      // afterwards.
      found.push(entry)
      const places = own.map((child) => place(child, level + 1))
      // Leaves at 0, 1 and 2 put their parent at 1; leaves at 0 and 1 put it at 0.5.
      entry.at = places.length > 0 ? (places[0]! + places.at(-1)!) / 2 : slots++
      return entry.at
    }
    for (const node of roots(content)) if (!met.has(node)) place(node, 0)
    const levels = 1 + Math.max(...found.map(({ level }) => level))
    const [across, along] = isHorizontal ? [frame.height, frame.width] : [frame.width, frame.height]
    const spread = slots + gap * (slots - 1)
    const depth = levels + levelGap * (levels - 1)
    // The smaller of two limits: three leaves across 660 allow 660 / 3.3 = 200, and two levels
    // along 480 allow 480 / 2.4 * 1.6 = 320, so boxes become 200 by 125.
    const cross = Math.min(across / spread, (along / depth) * (isHorizontal ? 1 / ratio : ratio))
    const main = isHorizontal ? cross * ratio : cross / ratio
    // Levels may stand farther apart than they must, so that a flat tree fills its frame.
    const pitch = levels > 1 ? Math.min((along - main) / (levels - 1), main * (1 + levelGap * 2)) : 0
    const start = { cross: (across - cross * spread) / 2, main: (along - main - pitch * (levels - 1)) / 2 }
    return found.map(({ node, at, level }) => {
      const aside = start.cross + at * cross * (1 + gap)
      const ahead = start.main + level * pitch
      const box = isHorizontal
        ? { x: frame.x + ahead, y: frame.y + aside, width: main, height: cross }
        : { x: frame.x + aside, y: frame.y + ahead, width: cross, height: main }
      return placed({ node, index: level }, box, { preset, styleLabel: `node${Math.min(4, level + 1)}` })
    })
  }

/** A table: each box is as wide as all below it. */
export const levelBlocks: Placement = (content, frame) => {
  const childrenOf = diagramChildren(content.nodes, content.connections)
  const met = new Set<DrawingmlDiagramNode>()
  // The path holds the ancestors, so a ring can't recurse for ever.
  const depthOf = (node: DrawingmlDiagramNode, path: readonly DrawingmlDiagramNode[] = []): number =>
    1 +
    Math.max(
      0,
      ...childrenOf(node)
        .filter((child) => !path.includes(child))
        .map((child) => depthOf(child, [...path, node])),
    )
  const all = roots(content)
  const levels = Math.max(1, ...topNodes(content.nodes, content.connections).map((node) => depthOf(node)))
  const rows = divided(frame, levels, 'y', frame.height * 0.045)
  const shown: DrawingmlDiagramSceneNode[] = []
  // Takes from the box just its horizontal extent, as the row gives the rest. Passing a node's
  // part on keeps its children within its width.
  const place = (nodes: readonly DrawingmlDiagramNode[], level: number, box: Box, gap: number) => {
    const own = nodes.filter((node) => !met.has(node))
    for (const node of own) met.add(node)
    for (const [i, part] of divided(
      { ...box, y: rows[level]!.y, height: rows[level]!.height },
      own.length,
      'x',
      gap,
    ).entries()) {
      const node = own[i]!
      shown.push(
        placed({ node, index: level }, part, { preset: 'roundRect', styleLabel: `node${Math.min(4, level + 1)}` }),
      )
      // Stops at the last row, as there is no entry in rows beyond it.
      if (level + 1 < levels) place(childrenOf(node), level + 1, part, frame.width * 0.02)
    }
  }
  place(topNodes(content.nodes, content.connections), 0, frame, frame.width * 0.04)
  // Nodes that the first walk didn't reach go into the last row; the others are filtered out as
  // met.
  place(all, levels - 1, frame, frame.width * 0.02)
  return shown
}

/** Labels for the levels as bands behind the tree: the last nodes without children name them. */
export const labelledTree =
  (options: LevelOptions = {}): Placement =>
  (content, frame) => {
    const { nodes, connections } = content
    const childrenOf = diagramChildren(nodes, connections)
    const tops = topNodes(nodes, connections)
    // Counts down from the number of nodes, which bounds the depth when connections form a ring.
    const depthOf = (node: DrawingmlDiagramNode, rest = nodes.length): number =>
      rest > 0 ? 1 + Math.max(0, ...childrenOf(node).map((child) => depthOf(child, rest - 1))) : 0
    const levels = Math.max(1, ...tops.map((node) => depthOf(node)))
    const labels = tops.filter((node) => childrenOf(node).length === 0).slice(-levels)
    // Without a tree of two levels or without labels there is nothing to name, so the plain tree
    // gets the whole frame.
    if (levels < 2 || labels.length === 0 || labels.length === tops.length) return levelTree(options)(content, frame)
    const axis = options.isHorizontal ? 'x' : 'y'
    const rest = { ...content, nodes: nodes.filter((node) => !labels.includes(node)) }
    const bands = divided(frame, levels, axis, (axis === 'x' ? frame.width : frame.height) * 0.03)
    const area = axis === 'x' ? partOf(frame, 0, 0.22, 1, 0.98) : partOf(frame, 0.3, 0, 0.98, 1)
    const pitch = axis === 'x' ? bands[0]!.width : bands[0]!.height
    // Insets the tree at both ends by a part of a band, 8% when horizontal and 10% otherwise, so
    // that boxes keep off the band edges.
    const inner =
      axis === 'x'
        ? { ...area, x: area.x + pitch * 0.08, width: area.width - pitch * 0.16 }
        : { ...area, y: area.y + pitch * 0.1, height: area.height - pitch * 0.2 }
    const shownLabels = labels.map((node, index) =>
      placed({ node, index }, bands[index]!, {
        preset: 'roundRect',
        styleLabel: 'bgShp',
        textPart: axis === 'x' ? [0, 0, 1, 0.2] : [0, 0, 0.28, 1],
      }),
    )
    // Labels come first so that the tree lies over their bands. The preset follows the options and
    // overrides theirs.
    return [...shownLabels, ...levelTree({ ...options, preset: 'roundRect' })(rest, inner)]
  }
