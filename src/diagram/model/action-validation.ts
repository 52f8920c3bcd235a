/*
 * Checks that an unknown value is a well-formed action, and readies actions for travel as JSON.
 * `validateVsdxAction` goes from coarse to fine: it finds the descriptor by `type`, looks for
 * missing members, checks some rules with messages of their own, and at the end compares the whole
 * action with its fields in `VSDX_ACTION_FIELDS`. The first problem throws, so a caller hears of
 * one at a time. `withUnsetFields` works apart from this and leaves the action that it is given as
 * it was.
 */
import { findViolation } from '@/schema'
import { VSDX_ACTION_DESCRIPTORS, VSDX_ACTION_FIELDS, VSDX_DEFINITIONS, type VsdxAction } from './action'
import { assertFiniteNumbers } from './invariants'

type Fields = Readonly<Record<string, unknown>>

const descriptors = new Map<unknown, (typeof VSDX_ACTION_DESCRIPTORS)[number]>(
  VSDX_ACTION_DESCRIPTORS.map((one) => [one.type, one]),
)

/**
 * Arrays pass, too, as they are objects. Where a list is wanted, `isListOf` asks for one.
 */
const isRecord = (value: unknown): value is Fields => typeof value === 'object' && value !== null
const isIndex = (value: unknown) => Number.isInteger(value) && (value as number) >= 0
const isName = (value: unknown) => typeof value === 'string' && value !== ''

/** Throws what is wrong with an action. Whether its pages and elements exist shows when it is applied. */
export function validateVsdxAction(action: unknown): asserts action is VsdxAction {
  if (!isRecord(action)) throw new Error('VSDX action must be an object')
  const descriptor = descriptors.get(action.type)
  if (!descriptor) throw new Error(`Unknown VSDX action type: ${String(action.type)}`)
  const { type } = descriptor
  // `in` asks whether the member is there, not what it holds: `dx: undefined` gets past this line
  // and is left to the field check.
  const missing = descriptor.required.find((field) => !(field in action))
  if (missing) throw new Error(`${type} requires ${missing}`)
  if ('pageId' in action && !isIndex(action.pageId)) {
    throw new Error(`${type}.pageId must be a non-negative integer`)
  }
  if ('elementIds' in action && !isListOf(action.elementIds, (id) => typeof id === 'string')) {
    throw new Error(`${type}.elementIds must be a string array`)
  }
  if (type === 'page.move' && !isIndex(action.index)) {
    throw new Error('page.move.index must be a non-negative integer')
  }
  if (type === 'element.update' && isRecord(action.changes)) {
    const fixed = ['id', 'kind', 'sourceShapeId'].find((key) => key in (action.changes as Fields))
    if (fixed) throw new Error(`element.update cannot change ${fixed}`)
  }
  if (type === 'image.insert' && kindOf(action.image) !== 'image') {
    throw new Error('image.insert.image must be an image element')
  }
  if (type === 'text-box.insert' && kindOf(action.textBox) !== 'shape') {
    throw new Error('text-box.insert.textBox must be a shape element')
  }
  if (type === 'elements.duplicate' || type === 'elements.move-to-page') validateCarried(action, type)
  assertFiniteNumbers(action, type)
  const violation = findViolation(action, VSDX_ACTION_FIELDS[type], type, { defs: VSDX_DEFINITIONS })
  if (violation) throw new Error(violation.message)
}

const kindOf = (element: unknown) => (isRecord(element) ? element.kind : undefined)

const isListOf = (value: unknown, test: (item: unknown) => boolean) => Array.isArray(value) && value.every(test)

function validateCarried(action: Fields, type: string): void {
  // An identity for `elements.duplicate` must have an `id`. One for `elements.move-to-page` must
  // have an `elementId`, and its `id` may be missing.
  const key = type === 'elements.duplicate' ? 'id' : 'elementId'
  // For `sourceShapeId`, -7 passes, while 0, 7, -1.5 and "-7" fail.
  const isIdentity = (entry: unknown) =>
    isRecord(entry) &&
    isName(entry[key]) &&
    (entry.id === undefined || isName(entry.id)) &&
    Number.isSafeInteger(entry.sourceShapeId) &&
    (entry.sourceShapeId as number) < 0
  if (action.identities !== undefined && !isListOf(action.identities, isIdentity)) {
    throw new Error('Carried identities require an ID and a negative safe integer sourceShapeId')
  }
  const isGroup = (entry: unknown) => isRecord(entry) && isName(entry.from) && isName(entry.to)
  if (action.groupIds !== undefined && !isListOf(action.groupIds, isGroup)) {
    throw new Error('Carried groupIds require nonempty from and to IDs')
  }
}

/** The action with every field that it removes named in `unset`, so that it can travel as JSON. */
export function withUnsetFields<T extends VsdxAction>(action: T): T {
  if (!('changes' in action) || !isRecord(action.changes)) return action
  // A member that is there but `undefined` stands for a removal, and JSON would drop it. `{ fill:
  // undefined, name: 'A' }` gives `['fill']`.
  const removed = Object.entries(action.changes).flatMap(([name, value]) => (value === undefined ? [name] : []))
  if (!removed.length) return action
  const known = 'unset' in action && Array.isArray(action.unset) ? (action.unset as string[]) : []
  // The set keeps the names that `unset` had before, without repeats: `['fill']` and `['fill',
  // 'stroke']` become `['fill', 'stroke']`.
  return { ...action, unset: [...new Set([...known, ...removed])] }
}
