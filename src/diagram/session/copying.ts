/*
 * Clones elements in two passes. The first gives each copy and its members a new identity, shifts
 * it and maps its group, noting which new number replaces which old one. The second points
 * connectors at the new numbers, or frees ends whose shape stayed behind. The caller's allocators
 * supply ids and groups, and an unusable or repeated answer throws before anything is returned.
 */
import { assertFiniteNumbers, shiftElement, type VsdxElement } from '../model'

export interface CopyIdentity {
  readonly id: string
  /** Below 0. */
  readonly sourceShapeId: number
}

export interface CopyOptions {
  /** Added to the place of each copy; 16 pixels by default. */
  readonly offsetX?: number
  readonly offsetY?: number
  /** The first copy's place in the paint order; the others follow. */
  readonly firstZIndex?: number
  /**
   * Also called for members, with the index of the outermost element. The index therefore repeats,
   * and an id made from it alone would be refused as a duplicate.
   */
  allocateIdentity(copy: VsdxElement, index: number): CopyIdentity
  /** Asked once for each group. */
  allocateGroup(groupId: string, identity: CopyIdentity): string
}

/**
 * Copies of elements, ready to be added: with new ids, groups of their own, and connectors that hold on to the copies.
 * Everything of an element moves along, its members and the way of a line too.
 */
export function prepareVsdxCopiedElements(elements: readonly VsdxElement[], options: CopyOptions): VsdxElement[] {
  if (!Array.isArray(elements)) throw new TypeError('Copy inputs must be an array')
  const { offsetX = 16, offsetY = 16, firstZIndex } = options
  if (typeof options.allocateIdentity !== 'function' || typeof options.allocateGroup !== 'function') {
    throw new TypeError('Copy options require identity and group allocators')
  }
  assertFiniteNumbers(elements, 'VSDX copy inputs')
  assertFiniteNumbers([offsetX, offsetY, firstZIndex], 'VSDX copy placement')
  // Holds ids and numbers together; they can't clash, as one kind is strings and the other
  // numbers.
  const ids = new Set<string | number>()
  // From a source's number to its copy's. Filled by identify, read in the second pass.
  const numbers = new Map<number, number>()
  const groups = new Map<string, string>()
  const identify = (source: VsdxElement, index: number): CopyIdentity => {
    const identity = options.allocateIdentity(source, index)
    const { id, sourceShapeId } = (identity ?? {}) as Partial<CopyIdentity>
    // Zero is refused too. So is a promise from an async allocator, as it has no id.
    if (typeof id !== 'string' || !id || !Number.isSafeInteger(sourceShapeId) || sourceShapeId! >= 0) {
      throw new TypeError('Copy identities require an ID and a negative safe integer sourceShapeId')
    }
    if (ids.has(id) || ids.has(sourceShapeId!)) throw new Error('Copied elements must receive distinct identities')
    ids.add(id).add(sourceShapeId!)
    numbers.set(source.sourceShapeId, sourceShapeId!)
    return { id, sourceShapeId: sourceShapeId! }
  }
  const withOwnMembers = (copy: VsdxElement, index: number): VsdxElement => {
    if (copy.kind === 'image' || !copy.children) return copy
    // The identity is spread last, or the member would keep its source's id and number.
    const children = copy.children.map((child) => ({ ...withOwnMembers(child, index), ...identify(child, index) }))
    return { ...copy, children }
  }
  const identified = elements.map((source, index): VsdxElement => {
    // A deep clone, so changing a copy can't reach its source. The clientId is dropped because the
    // copy would otherwise share it with the source.
    const { clientId: _clientId, ...copy } = structuredClone(source)
    const identity = identify(copy as VsdxElement, index)
    const groupId = copy.groupId && groupOf(copy.groupId, identity, groups, options)
    return {
      ...shiftElement(withOwnMembers(copy as VsdxElement, index), offsetX, offsetY),
      ...identity,
      ...(groupId && { groupId }),
      ...(firstZIndex !== undefined && { zIndex: firstZIndex + index }),
    }
  })
  // Waits until all numbers are known, since a connector may come before the shape that it holds
  // on to.
  return identified.map((copy) => withReglued(copy, numbers))
}

function groupOf(
  source: string,
  identity: CopyIdentity,
  groups: Map<string, string>,
  { allocateGroup }: CopyOptions,
): string {
  const known = groups.get(source)
  if (known) return known
  const group: unknown = allocateGroup(source, identity)
  if (typeof group !== 'string' || !group) {
    throw new TypeError('Copy group allocation must return a nonempty string synchronously')
  }
  // Two source groups with the same answer would merge into one.
  if ([...groups.values()].includes(group)) throw new Error('Copied groups must receive distinct identities')
  groups.set(source, group)
  return group
}

type Connector = Extract<VsdxElement, { kind: 'connector' }>

function withReglued(copy: VsdxElement, numbers: ReadonlyMap<number, number>): VsdxElement {
  if (copy.kind === 'image') return copy
  const next = copy.kind === 'connector' ? reglued(copy, numbers) : copy
  return next.children ? { ...next, children: next.children.map((child) => withReglued(child, numbers)) } : next
}

/** Ends whose shape wasn't copied are free. */
function reglued(connector: Connector, numbers: ReadonlyMap<number, number>): Connector {
  // Loosely typed, as the field names are put together below. If shape 5 became -1 and shape 7
  // wasn't copied, a connector from 5 to 7 gets fromShapeId -1 and loses its four "to" fields. A
  // mapped end keeps its site and position.
  const next: Record<string, unknown> = { ...connector }
  for (const end of ['from', 'to'] as const) {
    const shape = connector[`${end}ShapeId`]
    const copy = shape === undefined ? undefined : numbers.get(shape)
    if (copy !== undefined) next[`${end}ShapeId`] = copy
    else
      for (const name of ['ShapeId', 'ConnectionSite', 'ConnectionPosition', 'ConnectionPointIndex'])
        delete next[end + name]
  }
  return next as unknown as Connector
}
