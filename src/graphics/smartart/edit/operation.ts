/*
 * Applies one edit to a SmartArt diagram and returns a new model, with flags and node ids that
 * tell what changed. The content nodes go into an Outline, a flat list plus a map from child id to
 * parent id, whose methods shift nodes by replacing the list and editing the map. Edits of text,
 * format, picture or looks swap nodes where they stand and leave the connections alone. The other
 * edits are structural: the outline is sorted, its connections are made anew, and presentation
 * points and transitions are carried over only while the layout stays the same.
 */
import { DRAWINGML_SMARTART_DEFAULT_COLORS, DRAWINGML_SMARTART_DEFAULT_QUICK_STYLE } from '../catalog/color-catalog'
import { smartArtLayoutEntry } from '../catalog/layout-catalog'
import type { DrawingmlLayoutDefinition } from '../definition/layout-definition'
import type {
  DrawingmlDiagramConnection,
  DrawingmlDiagramData,
  DrawingmlDiagramNode,
  HierarchyBranch,
} from '../model/diagram-data'
import { drawingmlDiagramVisualNodes } from '../model/outline'
import { drawingmlDiagramModelId } from '../model/model-id'
import { contentConnections } from '../model/structure'
import type { DrawingmlSmartArtAppearance, StyleColors } from '../style/appearance'
import type { DrawingmlColorOptions } from '../style/color-element'
import { luminance } from '../style/paint'
import {
  assertDrawingmlSmartArtDefinitionIds,
  builtInColors,
  builtInQuickStyle,
  catalogLayout,
  drawingmlSmartArtOfficeAppearance,
} from './create'
import { isBeyondCapacity } from './editability'
import { drawingmlSmartArtNodeFormat, NODE_FORMAT_KEYS } from './node-format'
import { type DrawingmlSmartArt, outlineOrder, parentConnections, type ParentMap } from './smart-art'

type AddPosition = 'before' | 'after' | 'above' | 'below' | 'assistant'

/**
 * The place is told in one of two ways: position with referenceNodeId, or parentNodeId and
 * afterNodeId. Once position is given it decides both parent and spot, and the other two are
 * merely checked to exist.
 */
interface AddedNode {
  readonly id?: string
  readonly text?: string
  /**
   * A plain string, because Outline.add compares it with the positions that the layout offers and
   * throws for anything else.
   */
  readonly position?: string
  readonly referenceNodeId?: string
  readonly parentNodeId?: string
  readonly afterNodeId?: string
}

type OnNode<Type extends string> = { readonly type: Type; readonly nodeId: string }

/**
 * The type picks the case in applyDrawingmlSmartArtOperation. A member without a case of its own
 * falls to the default branch there and counts as a change of structure.
 */
export type SmartArtOperation =
  | (OnNode<'node.update'> & { readonly text: string })
  | (OnNode<'node.format'> & { readonly format: object })
  | (OnNode<'node.picture'> & { readonly source?: string; readonly altText?: string })
  | (OnNode<'node.hierarchyLayout'> & { readonly branch: HierarchyBranch })
  | ({ readonly type: 'node.add' } & AddedNode)
  | OnNode<'node.delete'>
  | (OnNode<'node.move'> & { readonly direction: 'up' | 'down' })
  | OnNode<'node.promote'>
  | OnNode<'node.demote'>
  | { readonly type: 'layout.change'; readonly layout: string }
  | { readonly type: 'layout.direction'; readonly reverse: boolean }
  | { readonly type: 'appearance.patch'; readonly appearance: DrawingmlSmartArtAppearance }
  | { readonly type: 'format.reset' }

/**
 * Edits of a node's text, picture or format set neither flag and are known by the id lists alone,
 * so a caller has to look at both.
 */
export interface SmartArtOperationResult extends DrawingmlSmartArt {
  readonly structureChanged: boolean
  readonly appearanceChanged: boolean
  /** Nodes with another text or picture. */
  readonly dirtyNodeIds: readonly string[]
  readonly formattedNodeIds: readonly string[]
}

const PLAIN: readonly AddPosition[] = ['before', 'after']
const WITH_LEVELS: readonly AddPosition[] = ['before', 'after', 'above', 'below']

/** Charts whose members have assistants and branches. */
export const isOrganizationChart = ({ uniqueId }: DrawingmlLayoutDefinition): boolean =>
  /^(?:orgChart1|NameandTitleOrganizationalChart|HalfCircleOrganizationChart)$/.test(
    smartArtLayoutEntry(uniqueId)?.familyId ?? '',
  )

/** Where a new shape can stand next to one in this layout. */
export function drawingmlSmartArtAddPositions(layout: DrawingmlLayoutDefinition): readonly AddPosition[] {
  const entry = smartArtLayoutEntry(layout.uniqueId)
  if (isOrganizationChart(layout)) return [...WITH_LEVELS, 'assistant']
  // A layout outside the catalog has no sample to judge by, so its hint decides, and only a
  // hierarchy gets levels.
  const hasLevels = entry ? entry.sample.shape !== 'flat' : layout.hint === 'hierarchy'
  return hasLevels ? WITH_LEVELS : PLAIN
}

/** A diagram's outline while it is being changed. */
class Outline {
  /**
   * The list decides which sibling comes first, while parents tells who belongs to whom. Some
   * methods change only the map or append at the end, so the list can be out of outline order
   * until rebuilt sorts it.
   */
  nodes: DrawingmlDiagramNode[]

  constructor(
    nodes: readonly DrawingmlDiagramNode[],
    readonly parents: ParentMap,
  ) {
    this.nodes = outlineOrder(nodes, parents)
  }

  find(id: string | undefined): DrawingmlDiagramNode {
    const found = this.nodes.find((node) => node.id === id)
    if (!found) throw new Error(`SmartArt node not found: ${id}`)
    return found
  }

  /**
   * Top-level nodes have no entry in the map, so this gives undefined for them and siblingsOf
   * treats them as one group.
   */
  parentOf = (node: DrawingmlDiagramNode) => this.parents.get(node.id ?? '')
  siblingsOf = (node: DrawingmlDiagramNode) => this.nodes.filter((one) => this.parentOf(one) === this.parentOf(node))
  /**
   * Without the test for undefined, a node that has no id would take the top-level nodes for its
   * children, itself included, and subtreeOf would never end.
   */
  childrenOf = ({ id }: DrawingmlDiagramNode) =>
    this.nodes.filter((one) => id !== undefined && this.parentOf(one) === id)

  setParent(node: DrawingmlDiagramNode, parentId: string | undefined): void {
    if (parentId === undefined) this.parents.delete(node.id ?? '')
    else this.parents.set(node.id ?? '', parentId)
  }

  /** A node with all below it. */
  subtreeOf(node: DrawingmlDiagramNode): DrawingmlDiagramNode[] {
    return [node, ...this.childrenOf(node).flatMap((child) => this.subtreeOf(child))]
  }

  /** Just behind a node and all below it. */
  endOf(node: DrawingmlDiagramNode): number {
    // Takes the highest index in the subtree, not the node's index plus a count, so it also holds
    // when descendants don't follow directly. With a node at 1 and its children at 2 and 3 the
    // result is 4.
    return Math.max(...this.subtreeOf(node).map((one) => this.nodes.indexOf(one))) + 1
  }

  /**
   * Matches by object identity: the caller must pass the node as it is in the list now, since an
   * older copy of it changes nothing.
   */
  replace(node: DrawingmlDiagramNode, next: DrawingmlDiagramNode): void {
    this.nodes = this.nodes.map((one) => (one === node ? next : one))
  }

  add(
    prefix: string,
    { id, text, position, referenceNodeId, parentNodeId, afterNodeId }: AddedNode,
    layout: DrawingmlLayoutDefinition,
  ) {
    // The checks run before parents or nodes are touched, so a refused add leaves the outline as
    // it was.
    if (id !== undefined && this.nodes.some((node) => node.id === id))
      throw new Error(`SmartArt node already exists: ${id}`)
    if ((position === undefined) !== (referenceNodeId === undefined)) {
      throw new Error('SmartArt position and referenceNodeId must be given together.')
    }
    for (const given of [referenceNodeId, parentNodeId, afterNodeId]) if (given !== undefined) this.find(given)
    if (position !== undefined && !drawingmlSmartArtAddPositions(layout).some((one) => one === position)) {
      throw new Error(`This SmartArt layout cannot add a shape ${position}.`)
    }
    let next = 1
    const taken = new Set(this.nodes.map((node) => node.id))
    // Nodes that were saved since they were made are known by what the file calls them.
    const isTaken = (name: string) => taken.has(name) || taken.has(drawingmlDiagramModelId(name))
    // Stops at the first free number: with p-node-1 and p-node-3 in use, the new node becomes
    // p-node-2.
    while (isTaken(`${prefix}-node-${next}`)) next++
    const own = id ?? `${prefix}-node-${next}`
    const isHub = smartArtLayoutEntry(layout.uniqueId)?.sample.shape === 'hub'
    let at = this.nodes.length
    // In a hub layout, a node that is given neither a parent nor a predecessor goes below the
    // first node instead of beside it.
    let parent = parentNodeId ?? (isHub && afterNodeId === undefined ? this.nodes[0]?.id : undefined)
    if (position !== undefined) {
      const reference = this.find(referenceNodeId)
      const isInside = position === 'below' || position === 'assistant'
      parent = isInside ? reference.id : this.parentOf(reference)
      // Going after the reference means going after its whole subtree, while before and above take
      // the reference's own index. Below and assistant keep the end of the list, which makes the
      // node the last child once the outline is sorted.
      if (position === 'after') at = this.endOf(reference)
      else if (!isInside) at = this.nodes.indexOf(reference)
      // The new node's parent has to be read before this step. Afterwards the reference's parent
      // is the new node, which would then end up as its own parent.
      if (position === 'above') this.setParent(reference, own)
    } else if (afterNodeId !== undefined) at = this.endOf(this.find(afterNodeId))
    const node: DrawingmlDiagramNode = {
      id: own,
      type: position === 'assistant' ? 'asst' : 'node',
      ...(text !== undefined && { text }),
      presentationName: `Node ${this.nodes.length + 1}`,
      styleLabel: 'accent1',
    }
    this.nodes = this.nodes.toSpliced(at, 0, node)
    this.setParent(node, parent)
  }

  /** The first of its children takes its place, and the others go below that. */
  delete(node: DrawingmlDiagramNode): void {
    if (this.nodes.length === 1) throw new Error('SmartArt must contain at least one node')
    // The children are collected before any parent changes. With P over X, Y and Z, deleting P
    // puts X at P's level and Y and Z below X, behind the children that X already had.
    const [heir, ...others] = this.childrenOf(node)
    if (heir) this.setParent(heir, this.parentOf(node))
    for (const child of others) this.setParent(child, heir!.id)
    // The heir has taken over this entry by now. Left in the map, it would name a parent for a
    // node that is gone.
    this.parents.delete(node.id ?? '')
    this.nodes = this.nodes.filter((one) => one !== node)
  }

  move(node: DrawingmlDiagramNode, direction: 'up' | 'down'): void {
    const siblings = this.siblingsOf(node)
    // For the first sibling going up or the last going down, the index falls outside the array and
    // gives undefined, which is reported as an error.
    const neighbour = siblings[siblings.indexOf(node) + (direction === 'up' ? -1 : 1)]
    if (!neighbour) throw new Error(`SmartArt node cannot move ${direction}: ${node.id}`)
    // Both siblings travel with their subtrees, in the order they should have afterwards. For the
    // list A, A1, B, B1, moving B up gives the runs B, B1 and A, A1, which go back in at index 0.
    const runs = (direction === 'up' ? [node, neighbour] : [neighbour, node]).map((one) => this.subtreeOf(one))
    const moved = runs.flat()
    const at = Math.min(...moved.map((one) => this.nodes.indexOf(one)))
    // The index stays valid after the filter because it is the lowest of the moved ones, so
    // nothing in front of it was taken out.
    this.nodes = this.nodes.filter((one) => !moved.includes(one)).toSpliced(at, 0, ...moved)
  }

  /** Siblings that follow go below the node. */
  promote(node: DrawingmlDiagramNode): void {
    const parentId = this.parentOf(node)
    if (parentId === undefined) throw new Error(`SmartArt node is already at the top level: ${node.id}`)
    // The siblings are read before any parent changes, since siblingsOf compares parents as they
    // are at that moment. With A over B, C and D, promoting C puts D below C and C beside A.
    const siblings = this.siblingsOf(node)
    for (const sibling of siblings.slice(siblings.indexOf(node) + 1)) this.setParent(sibling, node.id)
    this.setParent(node, this.parents.get(parentId))
  }

  /**
   * The node becomes the last child of the sibling before it. Its own children come along without
   * further work, as their entries name the node and not its place.
   */
  demote(node: DrawingmlDiagramNode): void {
    const siblings = this.siblingsOf(node)
    const previous = siblings[siblings.indexOf(node) - 1]
    if (!previous) throw new Error(`SmartArt node has no previous sibling to demote under: ${node.id}`)
    this.setParent(node, previous.id)
  }
}

/**
 * Gives a shallow copy, so the value passed in keeps its fields.
 */
const without = <Value extends object>(value: Value, keys: readonly string[]): Value =>
  Object.fromEntries(Object.entries(value).filter(([key]) => !keys.includes(key))) as Value

/**
 * These go together, so that a new source doesn't stand beside the relationship id or fill
 * rectangle of the picture before it.
 */
const PICTURE_FIELDS = ['pictureSource', 'pictureRelationshipId', 'pictureFillRect']
/**
 * What a quick style decides. The fields are cleared before a named style is laid on, so a value
 * that the new style leaves out doesn't linger from the old one.
 */
const STYLE_FIELDS = [
  'bevel',
  'shape3d',
  'scene3d',
  'lineStyleIndex',
  'fillStyleIndex',
  'variant',
  'fillMode',
  'effect',
  'lineWidth',
  'shadow',
]
/**
 * The same for a colour scheme. A field in both lists would be cleared from the style as well
 * whenever a scheme is chosen.
 */
const COLOR_FIELDS = [
  'colors',
  'styleFills',
  'styleLines',
  'styleTextFills',
  'rangeLabels',
  'textColor',
  'connectionColor',
  'transparency',
]

/** The colours of texts and connecting lines that a scheme has for each label give way to one that was chosen for all. */
function chosenColors(
  { styleTextFills = {}, styleLines = {} }: DrawingmlSmartArtAppearance,
  { textColor, connectionColor }: DrawingmlSmartArtAppearance,
): Pick<DrawingmlSmartArtAppearance, 'styleTextFills' | 'styleLines'> | undefined {
  if (textColor === undefined && connectionColor === undefined) return undefined
  // Keeps the labels and swaps the whole list of each label that is meant for the one colour:
  // node1 with two colours becomes node1 with just the chosen one.
  const inColor = (colors: StyleColors, color: string | undefined, isMeant: (label: string) => boolean) =>
    color === undefined
      ? colors
      : Object.fromEntries(Object.entries(colors).map(([label, own]) => [label, isMeant(label) ? [color] : own]))
  // Light letters can't be read on the page.
  const isLight = textColor !== undefined && luminance(textColor) > 0.6
  // With a luminance above 0.6, labels that start with revTx or whose leading word characters run
  // up to Trans1D keep the scheme's text colour, and others such as node1 take the chosen one.
  // Line colours change just for labels that contain Trans1D.
  return {
    styleTextFills: inColor(styleTextFills, textColor, (label) => !isLight || !/^(?:revTx|\w*Trans1D)/.test(label)),
    styleLines: inColor(styleLines, connectionColor, (label) => /Trans1D/.test(label)),
  }
}

/**
 * A named scheme or style replaces the whole group of fields that it stands for. Without a name,
 * the single values are laid over the old appearance.
 */
function patchAppearance(
  old: DrawingmlSmartArtAppearance,
  patch: DrawingmlSmartArtAppearance,
  options: DrawingmlColorOptions,
): DrawingmlSmartArtAppearance {
  assertDrawingmlSmartArtDefinitionIds(patch)
  const { colorDefinitionId: colors, quickStyleDefinitionId: style } = patch
  if (!colors && !style) {
    const isRecoloured = patch.colors !== undefined
    const chosen = chosenColors(old, patch)
    const isRestyled = [patch.variant, patch.fillMode, patch.effect].some((value) => value !== undefined)
    // An id stays only while the looks still follow the definition that it names. A new textColor
    // therefore drops colorDefinitionId, and a new effect drops quickStyleDefinitionId.
    const gone = [
      ...(isRecoloured ? ['styleFills', 'rangeLabels'] : []),
      ...(isRecoloured || chosen ? ['colorDefinitionId'] : []),
      ...(isRestyled ? ['quickStyleDefinitionId'] : []),
    ]
    // The patch comes last, so colours that it gives for single labels win over those from
    // chosenColors.
    return { ...without(old, gone), ...chosen, ...patch }
  }
  const restyled = style ? { ...without(old, STYLE_FIELDS), ...builtInQuickStyle(style, options) } : old
  return colors ? { ...without(restyled, COLOR_FIELDS), ...builtInColors(colors, options) } : restyled
}

/** Changes a diagram and tells what is different. The given one stays as it is; what can't be done fails. */
export function applyDrawingmlSmartArtOperation<Model extends DrawingmlSmartArt>(
  prefix: string,
  model: Model,
  operation: SmartArtOperation,
  options: DrawingmlColorOptions = {},
): Model & SmartArtOperationResult {
  const { data } = model
  // A diagram that has only texts gets plain nodes with numbered ids, so the first text can be
  // addressed as the prefix followed by -node-1.
  const all = data.nodes ?? data.points.map((text, i) => ({ id: `${prefix}-node-${i + 1}`, type: 'node', text }))
  const document = all.find(({ type }) => type === 'doc')
  const content = drawingmlDiagramVisualNodes<DrawingmlDiagramNode>(all, data.connections)
  const parents: ParentMap = new Map()
  for (const { sourceId, targetId } of contentConnections(content, data.connections ?? [])) {
    // The first connection to a node wins, which leaves each node with one parent even if the data
    // links it twice.
    if (!parents.has(targetId!)) parents.set(targetId!, sourceId!)
  }
  const outline = new Outline(content, parents)
  let { layout, appearance } = model
  let { direction } = data
  let structureChanged = false
  let appearanceChanged = false
  const dirtyNodeIds: string[] = []
  const formattedNodeIds: string[] = []
  // Looks the node up by id on every call, because replace puts a new object into the list and an
  // earlier reference no longer matches.
  const changeNode = (nodeId: string, changes: Partial<DrawingmlDiagramNode>, list: string[]) => {
    const node = outline.find(nodeId)
    outline.replace(node, { ...node, ...changes })
    list.push(nodeId)
  }

  switch (operation.type) {
    case 'node.update':
      changeNode(operation.nodeId, { text: operation.text }, dirtyNodeIds)
      break
    case 'node.format':
      changeNode(operation.nodeId, drawingmlSmartArtNodeFormat(operation.format), formattedNodeIds)
      break
    case 'node.picture': {
      const { nodeId, source, altText } = operation
      outline.replace(outline.find(nodeId), without(outline.find(nodeId), PICTURE_FIELDS))
      // Without altText the name that the node has now stays. Without a source the node turns back
      // into one of type node, its picture fields already gone.
      const name = altText === undefined ? {} : { presentationName: altText }
      changeNode(
        nodeId,
        { ...name, ...(source ? { type: 'pic', pictureSource: source } : { type: 'node' }) },
        dirtyNodeIds,
      )
      break
    }
    case 'appearance.patch':
      appearance = patchAppearance(appearance, operation.appearance, options)
      appearanceChanged = true
      break
    case 'format.reset':
      outline.nodes = outline.nodes.map((node) => without(node, NODE_FORMAT_KEYS))
      // Every content node with an id is reported, including those that had no format of their
      // own.
      formattedNodeIds.push(...outline.nodes.flatMap(({ id }) => id ?? []))
      // Built from the default scheme and style alone; nothing of the old appearance is carried
      // over.
      appearance = {
        ...drawingmlSmartArtOfficeAppearance(
          DRAWINGML_SMARTART_DEFAULT_COLORS,
          DRAWINGML_SMARTART_DEFAULT_QUICK_STYLE,
          options,
        ),
        textAutoFit: true,
      }
      appearanceChanged = true
      break
    // The operations left all change the structure. If one of them throws, the given model is
    // unharmed, because the outline works on a list and map of its own.
    default:
      structureChanged = true
      if (operation.type === 'layout.direction') direction = operation.reverse ? 'rev' : 'norm'
      else if (operation.type === 'layout.change') {
        const entry = smartArtLayoutEntry(operation.layout)
        if (!entry) throw new Error(`Unsupported SmartArt layout: ${operation.layout}`)
        layout = catalogLayout(entry)
      } else if (operation.type === 'node.add') outline.add(prefix, operation, layout)
      else {
        const node = outline.find(operation.nodeId)
        if (operation.type === 'node.delete') outline.delete(node)
        else if (operation.type === 'node.move') outline.move(node, operation.direction)
        else if (operation.type === 'node.promote') outline.promote(node)
        else if (operation.type === 'node.demote') outline.demote(node)
        else {
          if (!isOrganizationChart(layout)) throw new Error('Branch layout requires an organization chart.')
          outline.replace(node, { ...node, hierarchyBranch: operation.branch })
        }
      }
  }

  // With another layout, rebuilt gets an empty object in place of the old data, so presentation
  // and transitions noted for the former layout are dropped. Edits that aren't structural go
  // through kept, which leaves the connections from data in force.
  const nextData = structureChanged
    ? {
        ...data,
        ...rebuilt(prefix, outline, document, layout === model.layout ? data : {}),
        ...(direction && { direction }),
      }
    : { ...data, ...kept(all, content, outline) }
  // Runs on the rebuilt data, since a new shape and a new layout can both go over what the layout
  // holds.
  if (structureChanged && isBeyondCapacity(nextData, layout.uniqueId)) throw new Error('layout-drops-nodes')
  return {
    ...model,
    data: nextData,
    layout,
    appearance,
    structureChanged,
    appearanceChanged,
    dirtyNodeIds: [...new Set(dirtyNodeIds)],
    formattedNodeIds: [...new Set(formattedNodeIds)],
  }
}

const textsOf = (nodes: readonly DrawingmlDiagramNode[]) => nodes.map(({ text = '' }) => text)

/**
 * What was noted about the presentation of the nodes that are still there, such as sizes set by hand. New nodes look like
 * the one beside them.
 */
function keptPresentation(
  outline: Outline,
  { nodes: all = [], connections = [] }: Partial<DrawingmlDiagramData>,
): Pick<DrawingmlDiagramData, 'nodes' | 'connections'> {
  const points = all.filter(({ type }) => type === 'pres')
  if (points.length === 0) return {}
  const known = new Set(all.map(({ id }) => id))
  // Pairs the node to copy from with the node to serve. A node known before copies from itself, a
  // new one from its first known sibling: for C added beside A and B the pair is A and C.
  const owners = outline.nodes.map((node) => {
    const beside = known.has(node.id) ? node : outline.siblingsOf(node).find(({ id }) => known.has(id))
    return [beside?.id, node.id!] as const
  })
  const joined = connections.filter(({ type }) => type === 'presOf')
  // A point keeps its name for its own node. A copy gets a name made from the old one and the new
  // owner, so the point and the connection leading to it arrive at the same id separately.
  const nameFor = (name: string, like: string | undefined, id: string) =>
    like === id ? name : drawingmlDiagramModelId(`${name} of ${id}`)
  const owned = all.flatMap(({ id, type }) => (type === 'doc' || isTransition(type) ? [[id, id!] as const] : []))
  // Points of deleted nodes match no pair and fall away. A customRotation stays with the node that
  // it was set on and isn't handed to a new neighbour.
  return {
    nodes: [...owned, ...owners].flatMap(([like, id]) =>
      points
        .filter((point) => point.presentationAssociationId === like)
        .map(({ customRotation, ...point }) => ({
          ...point,
          ...(like === id && customRotation !== undefined && { customRotation }),
          ...(point.id && { id: nameFor(point.id, like, id) }),
          presentationAssociationId: id,
        })),
    ),
    connections: owners.flatMap(([like, id]) =>
      joined
        .filter(({ sourceId }) => sourceId === like)
        .map(({ targetId, ...connection }) => ({
          ...connection,
          ...(targetId && { targetId: nameFor(targetId, like, id) }),
          sourceId: id,
        })),
    ),
  }
}

const isTransition = (type: string | undefined) => type === 'parTrans' || type === 'sibTrans'

/** What stands between nodes that are still there; animations know lines by it. Each goes with the node it leads to. */
function keptTransitions(
  { nodes = [], connections = [] }: Partial<DrawingmlDiagramData>,
  joined: readonly DrawingmlDiagramConnection[],
): readonly DrawingmlDiagramNode[] {
  // Goes from a transition's old connection to the node it led to, and from there to the new
  // connection. If c2 led to B and B is now reached by c7, the transition gets c7; if nothing
  // leads to B any more, it is dropped.
  const targets = new Map(connections.map(({ id, targetId }) => [id, targetId]))
  const connectionTo = new Map(joined.map(({ id, targetId }) => [targetId, id]))
  return nodes.flatMap((node) => {
    const connectionId = isTransition(node.type) && connectionTo.get(targets.get(node.connectionId))
    return connectionId ? [{ ...node, connectionId }] : []
  })
}

function rebuilt(
  prefix: string,
  outline: Outline,
  document: DrawingmlDiagramNode | undefined,
  before: Partial<DrawingmlDiagramData>,
) {
  // Sorting comes first, because the order of the top-level connections and of the texts in points
  // is taken from this list.
  const nodes = outlineOrder(outline.nodes, outline.parents)
  const joined = parentConnections(prefix, nodes, outline.parents)
  const tops = nodes.filter((node) => node.id && !outline.parentOf(node))
  // Only a document with an id can be the source of connections to the top-level nodes; without it
  // they have none. Ids count from 1, sourceOrder from 0.
  const roots = document?.id
    ? tops.map(({ id }, i) => ({
        id: `${prefix}-connection-root-${i + 1}`,
        type: 'parOf',
        sourceId: document.id!,
        targetId: id!,
        sourceOrder: i,
        targetOrder: 0,
      }))
    : []
  // Transitions are settled before the presentation. One that dropped out is then missing from the
  // list given to keptPresentation, so its presentation points go with it.
  const transitions = keptTransitions(before, [...roots, ...joined])
  const others = (before.nodes ?? []).filter(({ type }) => !isTransition(type))
  const presentation = keptPresentation(outline, { ...before, nodes: [...others, ...transitions] })
  return {
    nodes: [...(document ? [document] : []), ...nodes, ...transitions, ...(presentation.nodes ?? [])],
    connections: [...roots, ...joined, ...(presentation.connections ?? [])],
    points: textsOf(nodes),
  }
}

function kept(all: readonly DrawingmlDiagramNode[], content: readonly DrawingmlDiagramNode[], outline: Outline) {
  const byId = new Map(outline.nodes.map((node) => [node.id, node]))
  // Only content nodes are exchanged for their changed versions; document, presentation and
  // transition points pass through as they are, and each keeps its index.
  const now = (node: DrawingmlDiagramNode) => (content.includes(node) ? (byId.get(node.id) ?? node) : node)
  return { nodes: all.map(now), points: textsOf(content.map(now)) }
}
