import type { DrawingmlDiagramNode } from '../model/diagram-data'
import type { Box } from '../placement/scene'
import { depthBelow, isOfType, positionOf, selectPoints, type TreePoint } from './data-tree'
import type { DefinitionElement } from './definition-element'

/** A value that a definition wants for an item. */
export interface Constraint {
  readonly type: string
  readonly target: Finder
  readonly reference: Finder
  readonly refType?: string
  readonly operator?: string
  readonly value?: number
  readonly factor: number
}

/** Which items are meant: "self", "ch" or "des", of a name and with a point of a type. */
export interface Finder {
  readonly reach: string
  readonly name?: string
  readonly pointType?: string
}

/** What may give way where the texts don't fit. */
export interface Rule {
  readonly type: string
  readonly target: Finder
  readonly value?: number
  readonly factor?: number
}

export interface ItemShape {
  readonly type?: string
  readonly rotation: number
  readonly isHidden: boolean
  readonly isPicture: boolean
  readonly order: number
  readonly adjustments: readonly { readonly name: string; readonly value: number }[]
}

/** A layout node made for one point of the data. */
export interface Item {
  readonly name: string
  readonly styleLabel?: string
  readonly point: TreePoint
  readonly parent?: Item
  readonly children: Item[]
  readonly constraints: Constraint[]
  readonly rules: Rule[]
  readonly variables: Record<string, string>
  algorithm: { readonly type: string; readonly parameters: Readonly<Record<string, string>> }
  shape?: ItemShape
  /** The points whose texts it shows. */
  shown: readonly TreePoint[]
  /** How the document changes it by hand. */
  readonly custom?: DrawingmlDiagramNode
  /** What constraints have set: lengths in pixels, sizes of letters in points. */
  values: Record<string, number>
  /** Pixels of a margin for each point of the letters' size. */
  margins: Record<string, number>
  /** The letters, in points, that margins are a share of at most: those of a size of their own may be larger. */
  marginLetters?: number
  box?: Box
  /** How much deeper a row is than its definition says, since people have scaled what stands in it. */
  depth?: number
  /** Turned by the algorithm that placed it, in degrees. */
  turn?: number
  /** The shares of its width at which a level of a pyramid begins and ends. */
  slope?: readonly [top: number, bottom: number]
}

const number = (text: string | undefined): number | undefined => {
  const value = Number(text)
  return text?.trim() && Number.isFinite(value) ? value : undefined
}

const finder = (reach = 'self', name?: string, pointType?: string): Finder => ({
  reach,
  ...(name && { name }),
  ...(pointType && pointType !== 'all' && { pointType }),
})

function readConstraint({ attributes: a }: DefinitionElement): Constraint {
  const value = number(a.val)
  return {
    type: a.type ?? 'none',
    target: finder(a.for, a.forName, a.ptType),
    reference: finder(a.refFor, a.refForName, a.refPtType),
    ...(a.refType && a.refType !== 'none' && { refType: a.refType }),
    ...(a.op && a.op !== 'none' && { operator: a.op }),
    ...(value !== undefined && { value }),
    factor: number(a.fact) ?? 1,
    ...(a.val === 'INF' && { value: Infinity }),
  }
}

function readRule({ attributes: a }: DefinitionElement): Rule {
  const [value, factor] = [a.val === 'INF' ? Infinity : number(a.val), number(a.fact)]
  return {
    type: a.type ?? 'none',
    target: finder(a.for, a.forName, a.ptType),
    ...(value !== undefined && { value }),
    ...(factor !== undefined && { factor }),
  }
}

const readShape = ({ attributes: a, children }: DefinitionElement): ItemShape => ({
  ...(a.type && a.type !== 'none' && { type: a.type }),
  rotation: number(a.rot) ?? 0,
  isHidden: /^(?:1|true)$/.test(a.hideGeom ?? ''),
  isPicture: /^(?:1|true)$/.test(a.blipPhldr ?? ''),
  order: number(a.zOrderOff) ?? 0,
  adjustments: children
    .flatMap(({ children: all }) => all)
    .map(({ attributes }) => ({ name: attributes.idx ?? '1', value: number(attributes.val) ?? 0 })),
})

/** Diagrams hold tens of items for each node at most; more come from a definition that repeats itself. */
const MOST_ITEMS = 20_000
const DEEPEST = 60

export interface ItemOptions {
  readonly isReversed?: boolean
  /** The points of type "pres"; those of transitions name them as `transitionName` does. */
  readonly custom?: readonly DrawingmlDiagramNode[]
}

/** A transition, by the node that it leads to ("parTrans") or comes from ("sibTrans"). */
export const transitionName = (kind: string | undefined, nodeId: string | undefined) => `${kind} ${nodeId}`

const presentedBy = ({ kind, node, owner }: TreePoint) => (owner ? transitionName(kind, owner.node?.id) : node?.id)

/** Makes the items that a definition has for the data. */
export function layoutItems(
  definition: DefinitionElement,
  data: TreePoint,
  options: ItemOptions = {},
): Item | undefined {
  const loops = new Map<string, DefinitionElement>()
  const collect = (element: DefinitionElement) => {
    if (element.name === 'forEach' && element.attributes.name) loops.set(element.attributes.name, element)
    element.children.forEach(collect)
  }
  collect(definition)
  const custom = new Map(
    options.custom?.map((node) => [`${node.presentationName} ${node.presentationAssociationId}`, node]),
  )
  let left = MOST_ITEMS

  const variable = (item: Item, point: TreePoint, name: string): string | undefined => {
    if (name === 'dir') return options.isReversed ? 'rev' : 'norm'
    if (name === 'hierBranch' && point.node?.hierarchyBranch) return point.node.hierarchyBranch
    for (let at: Item | undefined = item; at; at = at.parent) if (at.variables[name]) return at.variables[name]
    return undefined
  }

  const holds = (item: Item, point: TreePoint, attributes: DefinitionElement['attributes']): boolean => {
    const { func, arg = 'none', op = 'equ', val = '' } = attributes
    if (func === 'var') {
      const value = variable(item, point, arg) ?? (arg === 'hierBranch' ? 'std' : '0')
      const isSame = value === val || (/^(?:1|true)$/.test(value) && /^(?:1|true)$/.test(val))
      return op === 'neq' ? !isSame : isSame
    }
    const points = selectPoints(point, attributes)
    const found = () => {
      const one = points[0] ?? point
      const { place, count } = positionOf(one, attributes.ptType)
      switch (func) {
        case 'pos':
          return place
        case 'revPos':
          return count - place + 1
        case 'posOdd':
          return place % 2
        case 'posEven':
          return 1 - (place % 2)
        case 'depth':
          return one.level
        case 'maxDepth':
          return Math.max(
            0,
            ...(attributes.axis === 'ch' ? [depthBelow(point)] : points.map((p) => p.level - point.level)),
          )
        default:
          return points.length
      }
    }
    const [value, wanted] = [found(), Number(val)]
    switch (op) {
      case 'neq':
        return value !== wanted
      case 'gt':
        return value > wanted
      case 'gte':
        return value >= wanted
      case 'lt':
        return value < wanted
      case 'lte':
        return value <= wanted
      default:
        return value === wanted
    }
  }

  const build = (element: DefinitionElement, point: TreePoint, parent: Item | undefined): Item => {
    const { name = '', styleLbl } = element.attributes
    const found = custom.get(`${name} ${presentedBy(point)}`)
    const item: Item = {
      name,
      ...(styleLbl && { styleLabel: styleLbl }),
      point,
      ...(parent && { parent }),
      children: [],
      constraints: [],
      rules: [],
      variables: {},
      algorithm: { type: 'sp', parameters: {} },
      shown: [],
      ...(found && { custom: found }),
      values: {},
      margins: {},
    }
    const walk = (elements: readonly DefinitionElement[], at: TreePoint, depth: number): void => {
      if (depth > DEEPEST || left <= 0) return
      for (const one of elements) {
        const { attributes, children } = one
        switch (one.name) {
          case 'alg':
            item.algorithm = {
              type: attributes.type ?? 'sp',
              parameters: Object.fromEntries(children.map(({ attributes: a }) => [a.type ?? '', a.val ?? ''])),
            }
            break
          case 'shape':
            item.shape = readShape(one)
            break
          case 'presOf':
            item.shown = selectPoints(at, attributes)
            break
          case 'constrLst':
            for (const child of children) item.constraints.push(readConstraint(child))
            break
          case 'ruleLst':
            item.rules.push(...children.map(readRule))
            break
          case 'varLst':
            for (const { name: key, attributes: a } of children) item.variables[key] = a.val ?? '1'
            break
          case 'layoutNode':
            left--
            if (left > 0) item.children.push(build(one, at, item))
            break
          case 'choose': {
            const taken =
              children.find((branch) => branch.name === 'if' && holds(item, at, branch.attributes)) ??
              children.find((branch) => branch.name === 'else')
            if (taken) walk(taken.children, at, depth + 1)
            break
          }
          case 'forEach': {
            const loop = attributes.ref ? loops.get(attributes.ref) : one
            if (loop) for (const next of selectPoints(at, loop.attributes)) walk(loop.children, next, depth + 1)
            break
          }
        }
      }
    }
    walk(element.children, point, 0)
    return item
  }

  const root = definition.children.find(({ name }) => name === 'layoutNode')
  return root && build(root, data, undefined)
}

/** Whether an item shows a point of the type. */
const shows = (item: Item, pointType: string | undefined) =>
  !pointType || (item.shown[0] !== undefined && isOfType(item.shown[0], pointType))

const fits = (item: Item, { name, pointType }: Finder) => (!name || item.name === name) && shows(item, pointType)

export function findItems(from: Item, finder: Finder): Item[] {
  if (finder.reach === 'self') return [from]
  const found: Item[] = []
  const visit = (item: Item) => {
    for (const child of item.children) {
      if (fits(child, finder)) found.push(child)
      if (finder.reach === 'des') visit(child)
    }
  }
  visit(from)
  return found
}

/** The item and all below it, each before its children. */
export function allItems(item: Item, found: Item[] = []): Item[] {
  found.push(item)
  for (const child of item.children) allItems(child, found)
  return found
}

/** Forgets what constraints and algorithms have found. */
export function resetItem(item: Item): void {
  item.values = {}
  item.margins = {}
  delete item.box
  delete item.depth
  delete item.marginLetters
  delete item.turn
  delete item.slope
}
