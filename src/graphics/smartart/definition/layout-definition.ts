import {
  attributeOf,
  childOf,
  childrenOf,
  find,
  findAll,
  numberOf,
  ownAttributeOf,
  present,
} from '../model/diagram-xml'
import type { DrawingmlLayoutCondition } from './layout-condition'
import { type DiagramLayoutKind, inferDrawingmlDiagramLayoutKind } from './layout-kind'

type Conditions = readonly DrawingmlLayoutCondition[]

export interface DrawingmlLayoutRule {
  readonly type?: string
  readonly pointType?: string
  readonly referenceType?: string
  readonly referenceFor?: string
  readonly referencePointType?: string
  readonly referenceForName?: string
  readonly for?: string
  readonly forName?: string
  readonly operator?: string
  readonly value?: number
  readonly factor?: number
  readonly max?: number
}

export interface DrawingmlLayoutConstraint extends Omit<DrawingmlLayoutRule, 'max'> {
  readonly condition?: DrawingmlLayoutCondition
  readonly conditions?: Conditions
}

export interface DrawingmlLayoutAlgorithm {
  readonly type?: string
  readonly parameters?: Readonly<Record<string, string>>
}

/** One box of a layout, or a place where such boxes are repeated. Conditions stand outermost first. */
export interface DrawingmlLayoutNode {
  readonly name?: string
  readonly styleLabel?: string
  readonly isPicturePlaceholder?: boolean
  readonly algorithm?: DrawingmlLayoutAlgorithm
  readonly algorithmVariants?: readonly {
    readonly algorithm: DrawingmlLayoutAlgorithm
    readonly conditions?: Conditions
  }[]
  readonly shapeType?: string
  readonly rotation?: number
  readonly shapeVariants?: readonly {
    readonly shapeType?: string
    readonly rotation?: number
    readonly conditions?: Conditions
  }[]
  readonly hidesGeometry?: true
  readonly presentsAxis?: string
  readonly presentsPointType?: string
  readonly presentsNothing?: true
  readonly presentsItemIndexVariants?: readonly { readonly index: number; readonly conditions?: Conditions }[]
  readonly constraints?: readonly DrawingmlLayoutConstraint[]
  readonly rules?: readonly DrawingmlLayoutRule[]
  readonly children?: readonly DrawingmlLayoutNode[]
  readonly condition?: DrawingmlLayoutCondition
  readonly conditions?: Conditions
  /** The item that the node shows, counted from 1, where it is made for one alone. */
  readonly itemIndex?: number
}

export interface DrawingmlLayoutDefinition {
  readonly uniqueId?: string
  readonly applicationOwned?: true
  readonly title?: string
  readonly description?: string
  readonly category?: string
  readonly constraints?: readonly DrawingmlLayoutConstraint[]
  readonly rules?: readonly DrawingmlLayoutRule[]
  readonly root?: DrawingmlLayoutNode
  readonly hint?: DiagramLayoutKind | 'unknown'
}

const listOr = <Item>(items: readonly Item[]) => (items.length > 0 ? items : undefined)

/** Reads a `layoutDef`. Nothing in it can make this fail. */
export function parseDrawingmlDiagramLayout(element: Element): DrawingmlLayoutDefinition {
  const root = element.localName === 'layoutDef' ? element : (find(element, 'dgm:layoutDef') ?? element)
  const words = (attribute: string, child: string) =>
    attributeOf(root, attribute) ||
    attributeOf(childOf(root, child), 'val') ||
    find(root, child)?.textContent?.trim() ||
    undefined
  const [uniqueId, title, description] = [
    attributeOf(root, 'uniqueId') || undefined,
    words('title', 'dgm:title'),
    words('desc', 'dgm:desc'),
  ]
  const category = attributeOf(find(root, 'dgm:cat'), 'type')
  const node = find(root, 'dgm:layoutNode')
  const algorithms = findAll(root, 'dgm:alg').map((one) => attributeOf(one, 'type'))
  return present({
    uniqueId,
    applicationOwned: /^(?:1|true)$/.test(ownAttributeOf(root, 'editable') ?? '') || undefined,
    title,
    description,
    category,
    constraints: listOr(allConstraints(root, [])),
    rules: listOr(findAll(root, 'dgm:rule').map(readRule)),
    root: node && readNode(node, [], undefined, false),
    hint: inferDrawingmlDiagramLayoutKind([uniqueId, title, description, category, ...algorithms]),
  })
}

const readRelation = (element: Element) => ({
  type: attributeOf(element, 'type'),
  pointType: attributeOf(element, 'ptType'),
  referenceType: attributeOf(element, 'refType'),
  referenceFor: attributeOf(element, 'refFor'),
  referencePointType: attributeOf(element, 'refPtType'),
  referenceForName: attributeOf(element, 'refForName') || undefined,
  for: attributeOf(element, 'for'),
  forName: attributeOf(element, 'forName') || undefined,
  operator: attributeOf(element, 'op'),
  value: numberOf(element, 'val'),
  factor: numberOf(element, 'fact'),
})

const readRule = (element: Element): DrawingmlLayoutRule =>
  present({ ...readRelation(element), max: numberOf(element, 'max') })

const readConstraint = (element: Element, conditions: Conditions): DrawingmlLayoutConstraint =>
  present({ ...readRelation(element), condition: conditions.at(-1), conditions: listOr(conditions) })

/** The children of an element, where each `if` and `else` adds its condition to those round it. */
function branched(parent: Element, conditions: Conditions): readonly (readonly [Element, Conditions])[] {
  if (parent.localName !== 'choose') return childrenOf(parent).map((child) => [child, conditions] as const)
  const tested: DrawingmlLayoutCondition[] = []
  return childrenOf(parent).map((child) => {
    if (child.localName !== 'if')
      return [child, [...conditions, { otherwise: true as const, negates: [...tested] }]] as const
    const condition = present({
      function: attributeOf(child, 'func'),
      argument: attributeOf(child, 'arg'),
      operator: attributeOf(child, 'op'),
      value: attributeOf(child, 'val'),
    })
    tested.push(condition)
    return [child, [...conditions, condition]] as const
  })
}

function allConstraints(parent: Element, conditions: Conditions): DrawingmlLayoutConstraint[] {
  return branched(parent, conditions).flatMap(([child, inner]) =>
    child.localName === 'constr' ? [readConstraint(child, inner)] : allConstraints(child, inner),
  )
}

type Found = readonly [Element, Conditions]

/** The children of that name, also those in branches. */
function reachable(parent: Element, name: string, conditions: Conditions = []): Found[] {
  return branched(parent, conditions).flatMap(([child, inner]): Found[] => {
    if (child.localName === name) return [[child, inner]]
    return /^(?:choose|if|else)$/.test(child.localName) ? reachable(child, name, inner) : []
  })
}

function readAlgorithm(element: Element): DrawingmlLayoutAlgorithm {
  const parameters = childrenOf(element, 'dgm:param').map((one) => [
    attributeOf(one, 'type') ?? '',
    attributeOf(one, 'val') ?? '',
  ])
  return present({
    type: attributeOf(element, 'type'),
    parameters: parameters.length > 0 ? (Object.fromEntries(parameters) as Record<string, string>) : undefined,
  })
}

const wholeIndex = (text: string | undefined) =>
  text === undefined ? 1 : /^[1-9]\d*$/.test(text) ? Number(text) : undefined

/** The one child that an iteration selects. */
function selectedChild(iteration: Element): number | undefined {
  const isOne =
    attributeOf(iteration, 'axis') === 'ch' &&
    attributeOf(iteration, 'ptType') === 'node' &&
    attributeOf(iteration, 'cnt') === '1'
  return isOne ? wholeIndex(attributeOf(iteration, 'st') || undefined) : undefined
}

/** A reference may take several steps; the last that selects one child counts. */
function presentedChild(reference: Element): number | undefined {
  const steps = (name: string) => (attributeOf(reference, name) ?? '').trim().split(/\s+/).filter(Boolean)
  const [axes, types, starts, counts] = ['axis', 'ptType', 'st', 'cnt'].map(steps)
  const found = axes!.flatMap((axis, i) => {
    const index = axis === 'ch' && types![i] === 'node' && counts![i] === '1' ? wholeIndex(starts![i]) : undefined
    return index ?? []
  })
  return found.at(-1)
}

function readNode(
  element: Element,
  conditions: Conditions,
  itemIndex: number | undefined,
  isRepeated: boolean,
): DrawingmlLayoutNode {
  const algorithms = reachable(element, 'alg').map(([one, inner]) =>
    present({ algorithm: readAlgorithm(one), conditions: listOr(inner) }),
  )
  const shapes = reachable(element, 'shape')
  const shape = childOf(element, 'dgm:shape')
  const shapeOf = (one: Element | undefined) => ({
    shapeType: attributeOf(one, 'type') || undefined,
    rotation: numberOf(one, 'rot'),
  })
  const references = childrenOf(element, 'dgm:presOf')
  const indices = isRepeated
    ? []
    : reachable(element, 'presOf').flatMap(([one, inner]) => {
        const index = presentedChild(one)
        return index === undefined ? [] : [present({ index, conditions: listOr(inner) })]
      })
  return present({
    name: attributeOf(element, 'name') || undefined,
    styleLabel: attributeOf(element, 'styleLbl') || undefined,
    isPicturePlaceholder: /^(?:1|true)$/.test(attributeOf(shape, 'blipPhldr') ?? '') || undefined,
    algorithm: algorithms[0]?.algorithm,
    algorithmVariants: algorithms.length > 1 ? algorithms : undefined,
    ...shapeOf(shape),
    shapeVariants: listOr(shapes.map(([one, inner]) => present({ ...shapeOf(one), conditions: listOr(inner) }))),
    hidesGeometry: shapes.some(([one]) => /^(?:1|true)$/.test(attributeOf(one, 'hideGeom') ?? '')) || undefined,
    presentsAxis: attributeOf(references[0], 'axis') || undefined,
    presentsPointType: attributeOf(references[0], 'ptType') || undefined,
    presentsNothing: references.some((one) => /^(?:none)?$/.test(attributeOf(one, 'axis') ?? '')) || undefined,
    presentsItemIndexVariants: listOr(indices),
    constraints: listOr(ownConstraints(element, [])),
    rules: listOr(childrenOf(childOf(element, 'dgm:ruleLst'), 'dgm:rule').map(readRule)),
    children: listOr(childNodes(element, [], undefined, isRepeated)),
    condition: conditions.at(-1),
    conditions: listOr(conditions),
    itemIndex,
  })
}

function ownConstraints(parent: Element, conditions: Conditions): DrawingmlLayoutConstraint[] {
  return branched(parent, conditions).flatMap(([child, inner]) => {
    if (/^(?:layoutNode|forEach)$/.test(child.localName)) return []
    return child.localName === 'constrLst' ? allConstraints(child, inner) : ownConstraints(child, inner)
  })
}

function childNodes(
  parent: Element,
  conditions: Conditions,
  itemIndex: number | undefined,
  isRepeated: boolean,
): DrawingmlLayoutNode[] {
  return branched(parent, conditions).flatMap(([child, inner]) => {
    if (child.localName === 'layoutNode') return [readNode(child, inner, itemIndex, isRepeated)]
    if (child.localName === 'forEach') return childNodes(child, inner, selectedChild(child) ?? itemIndex, true)
    return /^(?:choose|if|else)$/.test(child.localName) ? childNodes(child, inner, itemIndex, isRepeated) : []
  })
}
