import { type Constraint, type Finder, findItems, type Item } from './items'

const MILLIMETRE = 96 / 25.4
/** Pixels of a point of letters. */
export const POINT = 4 / 3
export const LARGEST_LETTERS = 65

const isFont = (type: string | undefined) => type === 'primFontSz' || type === 'secFontSz'
const isMargin = (type: string) => type.endsWith('Marg')

/** Items whose letters are equally large, and those whose letters are never larger than those of others. */
export interface FontRules {
  readonly equal: Item[][]
  readonly limits: { readonly items: readonly Item[]; readonly by: readonly Item[]; readonly factor: number }[]
}

export interface Solving {
  /** The size of letters, in points, that lengths are taken from. */
  readonly letters: number
  readonly fonts: FontRules
}

/** Whether lengths depend on how large the letters are. */
export const isLetterDriven = (items: readonly Item[]): boolean =>
  items.some(({ constraints }) =>
    constraints.some(({ type, refType }) => isFont(refType) && !isFont(type) && !isMargin(type)),
  )

const finite = (value: number | undefined) => (value !== undefined && Number.isFinite(value) ? value : undefined)

/** A stored value, or one that follows from others. */
export function lengthOf({ values: v }: Item, type: string): number | undefined {
  const own = finite(v[type])
  if (own !== undefined) return own
  const sum = (a: number | undefined, b: number | undefined, share = 1) =>
    a === undefined || b === undefined ? undefined : a + b * share
  switch (type) {
    case 'r':
      return sum(finite(v.l), finite(v.w)) ?? sum(finite(v.ctrX), finite(v.w), 0.5)
    case 'l':
      return sum(finite(v.r), finite(v.w), -1) ?? sum(finite(v.ctrX), finite(v.w), -0.5)
    case 'b':
      return sum(finite(v.t), finite(v.h)) ?? sum(finite(v.ctrY), finite(v.h), 0.5)
    case 't':
      return sum(finite(v.b), finite(v.h), -1) ?? sum(finite(v.ctrY), finite(v.h), -0.5)
    case 'w':
      return sum(finite(v.r), finite(v.l), -1)
    case 'h':
      return sum(finite(v.b), finite(v.t), -1)
    case 'ctrX':
      return sum(lengthOf({ values: v } as Item, 'l'), finite(v.w), 0.5)
    case 'ctrY':
      return sum(lengthOf({ values: v } as Item, 't'), finite(v.h), 0.5)
    default:
      return undefined
  }
}

/** What an item says about its own size when nobody else has. */
function ownLength(item: Item, type: string, depth = 0): number | undefined {
  const known = lengthOf(item, type)
  if (known !== undefined || depth > 3) return known
  const own = item.constraints.find((one) => one.type === type && one.target.reach === 'self' && one.refType)
  if (!own || own.reference.reach !== 'self' || isFont(own.refType)) return undefined
  const from = ownLength(item, own.refType!, depth + 1)
  return from === undefined ? undefined : from * own.factor
}

const sameFinder = (a: Finder, b: Finder) => a.reach === b.reach && a.name === b.name && a.pointType === b.pointType

/** A value between two equal bounds says no more than the value that the letters have given. */
const isPinned = (one: Constraint, all: readonly Constraint[]) =>
  all.some(
    (other) =>
      other !== one &&
      other.type === one.type &&
      other.factor === one.factor &&
      other.refType === one.refType &&
      [one.operator, other.operator].toSorted().join() === 'gte,lte' &&
      sameFinder(one.target, other.target),
  )

const isBound = ({ operator }: Constraint) => operator === 'lte' || operator === 'gte'

/** Sets what an item's own list of constraints wants for it and for those below it. */
export function solveConstraints(item: Item, solving: Solving): void {
  const { constraints } = item
  let open = constraints.filter((constraint) => !apply(item, constraint, solving))
  for (let pass = 0; pass < 2 && open.length > 0; pass++) {
    const left = open.filter((constraint) => !apply(item, constraint, solving))
    if (left.length === open.length) break
    open = left
  }
  // Bounds may depend on each other, such as those of a square as large as its place allows.
  const bounds = constraints.filter((one) => isBound(one) && !isFont(one.type) && !isFont(one.refType))
  for (let pass = 0; pass < Math.min(4, bounds.length); pass++) for (const bound of bounds) apply(item, bound, solving)
}

/** False when a reference has no value yet. */
function apply(item: Item, constraint: Constraint, { letters, fonts }: Solving): boolean {
  const { type, refType, operator, factor } = constraint
  const targets = findItems(item, constraint.target)
  if (targets.length === 0) return true
  if (isFont(type)) {
    const by = refType ? findItems(item, constraint.reference) : []
    if (operator === 'equ' && targets.length + by.length > 1) fonts.equal.push([...by, ...targets])
    if (refType) {
      if (operator !== 'gte' && operator !== 'equ') fonts.limits.push({ items: targets, by, factor })
    } else if (constraint.value !== undefined) for (const one of targets) one.values[type] = constraint.value
    return true
  }
  if (isFont(refType)) {
    if (isMargin(type)) {
      for (const one of targets) {
        // Room for the shape of another text, such as a heading: smaller letters of a size of their own need it as well.
        if (one.shown[0]?.node?.fontSize && constraint.reference.reach !== 'self') {
          one.values[type] = factor * POINT * letters
          continue
        }
        one.margins[type] = factor * POINT
        one.marginLetters = letters
      }
      return true
    }
    const limits = findItems(item, constraint.reference).map(({ values }) => values[refType!] ?? LARGEST_LETTERS)
    const size = Math.min(letters, ...limits.slice(0, 1))
    return set(targets, type, size * factor * MILLIMETRE, operator)
  }
  if (refType) {
    const source = findItems(item, constraint.reference)
      .map((one) => ownLength(one, refType))
      .find((value) => value !== undefined)
    if (source === undefined) return false
    const value = isMargin(type) ? (source / MILLIMETRE) * factor * POINT : source * factor
    const isKnown = (operator === 'gte' || operator === 'lte') && isPinned(constraint, item.constraints)
    return isKnown ? set(targets, type, value, 'known') : set(targets, type, value, operator)
  }
  if (constraint.value === undefined && operator === 'equ') return true
  // How far lines are shifted is a share of an item.
  const unit = type === 'alignOff' ? 1 : isMargin(type) ? POINT : MILLIMETRE
  const value = (constraint.value ?? 0) * unit
  return set(targets, type, value, operator)
}

function set(targets: readonly Item[], type: string, value: number, operator: string | undefined): true {
  for (const { values, margins } of targets) {
    const now = values[type]
    if (operator === 'known' && (now !== undefined || margins[type] !== undefined)) continue
    if (operator === 'lte') values[type] = now === undefined ? value : Math.min(now, value)
    else if (operator === 'gte') values[type] = now === undefined ? value : Math.max(now, value)
    else values[type] = value
  }
  return true
}

const ACROSS = new Set(['w', 'l', 'r', 'ctrX', 'lOff', 'rOff', 'wOff', 'ctrXOff'])
const DOWN = new Set(['h', 't', 'b', 'ctrY', 'tOff', 'bOff', 'hOff', 'ctrYOff'])

/** Makes all that constraints have set for an item and those below it larger or smaller. */
export function scaleItem(item: Item, across: number, down: number): void {
  const least = Math.min(across, down)
  for (const [type, value] of Object.entries(item.values)) {
    if (isFont(type) || type === 'alignOff') continue
    item.values[type] = value * (ACROSS.has(type) ? across : DOWN.has(type) ? down : least)
  }
  for (const child of item.children) scaleItem(child, across, down)
}
