/** When a part of a layout counts: an `if`, or the `else` after the ones that it negates. */
export interface DrawingmlLayoutCondition {
  readonly function?: string
  readonly argument?: string
  readonly operator?: string
  readonly value?: string
  readonly otherwise?: true
  readonly negates?: readonly DrawingmlLayoutCondition[]
}

/** Counted from 1. */
export interface ItemPosition {
  readonly index: number
  readonly total: number
}

/**
 * An operator without an entry here gives no comparison, and the condition then counts as true.
 */
const COMPARISONS: Readonly<Record<string, (one: number, other: number) => boolean>> = {
  equ: (one, other) => one === other,
  neq: (one, other) => one !== other,
  gt: (one, other) => one > other,
  lt: (one, other) => one < other,
  gte: (one, other) => one >= other,
  lte: (one, other) => one <= other,
}

/**
 * Of 5 items, the second has pos 2, revPos 4, posOdd 0 and posEven 1.
 */
const POSITIONS: Readonly<Record<string, (position: ItemPosition) => number>> = {
  pos: ({ index }) => index,
  revPos: ({ index, total }) => total - index + 1,
  posOdd: ({ index }) => index % 2,
  posEven: ({ index }) => 1 - (index % 2),
}

/** Whether a condition holds for so many items in that direction, and for the item in question. */
export function layoutConditionHolds(
  condition: DrawingmlLayoutCondition | undefined,
  count: number,
  isReversed: boolean,
  position?: ItemPosition,
): boolean {
  if (!condition) return true
  const { function: name = '', argument, operator = '', value, otherwise, negates = [] } = condition
  if (otherwise) {
    const isKnown = (one: DrawingmlLayoutCondition) =>
      (one.function === 'var' && one.argument === 'dir') ||
      one.function === 'cnt' ||
      (position !== undefined && Object.hasOwn(POSITIONS, one.function ?? ''))
    // An `else` can be worked out only when each condition that it negates can be. Otherwise it
    // counts for the normal direction, so that one branch is still taken.
    if (negates.length === 0 || !negates.every(isKnown)) return !isReversed
    // With 2 items, an `if` of "cnt gte 3" fails, so its `else` holds.
    return !negates.some((one) => layoutConditionHolds(one, count, isReversed, position))
  }
  if (name === 'var' && argument === 'dir') return (value === 'rev') === isReversed
  // A blank value has to become NaN, since Number('') would be 0 and be compared as a real number.
  const expected = value?.trim() ? Number(value) : NaN
  const quantity = name === 'cnt' ? count : position && POSITIONS[name]?.(position)
  // What can't be worked out, such as a position when none is given, doesn't rule the part out.
  if (quantity === undefined || !Number.isFinite(expected)) return true
  return COMPARISONS[operator]?.(quantity, expected) ?? true
}
