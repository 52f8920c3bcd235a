import { matchSequences } from './match-sequences'

/** One step from the original list to the revised one. */
export type Step<Item> =
  | { readonly kind: 'equal' | 'changed'; readonly original: Item; readonly revised: Item }
  | { readonly kind: 'removed'; readonly original: Item }
  | { readonly kind: 'inserted'; readonly revised: Item }

/** Several steps that belong together, and how many items of each list they take. */
export interface Regrouping<Step> {
  readonly steps: readonly Step[]
  readonly originals: number
  readonly reviseds: number
}

export interface Alignment<Item, Special = never> {
  /** Equal for items without any difference. */
  keyOf(item: Item): string
  /** How far an item can pass for a changed form of another, from 0 to 1. Nothing when it can't. */
  likeness(original: Item, revised: Item): number | undefined
  /** The same for two items that each stand alone between equal neighbours. */
  likenessInPlace?(original: Item, revised: Item): number | undefined
  /**
   * How much it counts, beside a likeness, that an item is found where it was. With it, one that went past others that
   * were changed a little is taken for the one that moved, and not they.
   */
  worthOf?(item: Item): number
  /** Items that became several, or several that became one. */
  regroup?(originals: readonly Item[], reviseds: readonly Item[]): Regrouping<Special> | undefined
}

/** Beyond so many possible pairs, items that differ are paired in their order only. */
const MOST_PAIRS = 250_000

/** How one list became another, with what was changed paired with what it was. */
export function alignItems<Item, Special = never>(
  original: readonly Item[],
  revised: readonly Item[],
  alignment: Alignment<Item, Special>,
): readonly (Step<Item> | Special)[] {
  const matches = matchSequences(original.map(alignment.keyOf), revised.map(alignment.keyOf))
  const steps: (Step<Item> | Special)[] = []
  let [from, revisedFrom] = [0, 0]
  for (const [place, revisedPlace] of matches) {
    steps.push(...pairUp(original.slice(from, place), revised.slice(revisedFrom, revisedPlace), alignment))
    steps.push({ kind: 'equal', original: original[place]!, revised: revised[revisedPlace]! })
    ;[from, revisedFrom] = [place + 1, revisedPlace + 1]
  }
  steps.push(...pairUp(original.slice(from), revised.slice(revisedFrom), alignment))
  return alignment.worthOf ? letPass(steps, { ...alignment, worthOf: alignment.worthOf }) : steps
}

/** So many items in their places end the stretch in which others may have gone past them. */
const FAR = 4
/** Beyond so many possible pairs, a stretch stays as it is. */
const MOST_PASSED = 2500

/** Looks again at stretches where something is gone on one side of what stayed, and something new on its other side. */
function letPass<Item, Special>(
  steps: readonly (Step<Item> | Special)[],
  alignment: Alignment<Item, Special> & Required<Pick<Alignment<Item>, 'worthOf'>>,
): readonly (Step<Item> | Special)[] {
  const kindOf = (step: Step<Item> | Special) => (step as Partial<Step<Item>>).kind
  const isChange = (step: Step<Item> | Special) => /removed|inserted/.test(kindOf(step) ?? '')
  const result: (Step<Item> | Special)[] = []
  for (let from = 0; from < steps.length;) {
    let end = from
    if (isChange(steps[from]!)) {
      for (let at = from; at < steps.length && at - end <= FAR; at++) {
        if (isChange(steps[at]!)) end = at + 1
        else if (kindOf(steps[at]!) !== 'equal') break
      }
    }
    const stretch = steps.slice(from, Math.max(end, from + 1))
    const kinds = new Set(stretch.map(kindOf))
    const isCandidate = kinds.size === 3
    result.push(...(isCandidate ? passedOver(stretch as Step<Item>[], alignment) : stretch))
    from += stretch.length
  }
  return result
}

/** The same stretch in another order, if more of it is found again so. */
function passedOver<Item, Special>(
  steps: readonly Step<Item>[],
  { keyOf, likeness, worthOf }: Alignment<Item, Special> & Required<Pick<Alignment<Item>, 'worthOf'>>,
): readonly Step<Item>[] {
  const originals = steps.flatMap((step) => (step.kind === 'inserted' ? [] : [step.original]))
  const reviseds = steps.flatMap((step) => (step.kind === 'removed' ? [] : [step.revised]))
  if (originals.length * reviseds.length > MOST_PASSED) return steps
  const keys = new Map([...originals, ...reviseds].map((item) => [item, keyOf(item)]))
  const [before, after] = [originals, reviseds].map((items) => new Set(items.map((item) => keys.get(item))))
  const isKept = (item: Item) => before!.has(keys.get(item)) && after!.has(keys.get(item))
  const found = pairUp<Item, never>(originals, reviseds, {
    keyOf,
    likeness(a, b) {
      if (keys.get(a) === keys.get(b)) return worthOf(a)
      return isKept(a) || isKept(b) ? undefined : likeness(a, b)
    },
  }).map((step): Step<Item> => {
    const isSame = step.kind === 'changed' && keys.get(step.original) === keys.get(step.revised)
    return isSame ? { ...step, kind: 'equal' } : step
  })
  const worth = (all: readonly Step<Item>[]) =>
    all.reduce((sum, step) => {
      if (step.kind === 'equal') return sum + worthOf(step.original)
      return step.kind === 'changed' ? sum + (likeness(step.original, step.revised) ?? 0) : sum
    }, 0)
  return worth(found) > worth(steps) + 0.01 ? found : steps
}

const [REMOVE, INSERT, PAIR, REGROUP] = [0, 1, 2, 3] as const

/** Finds the pairs, in the order of both lists, that are most alike in all. */
function pairUp<Item, Special>(
  originals: readonly Item[],
  reviseds: readonly Item[],
  alignment: Alignment<Item, Special>,
): readonly (Step<Item> | Special)[] {
  const removed = (item: Item): Step<Item> => ({ kind: 'removed', original: item })
  const inserted = (item: Item): Step<Item> => ({ kind: 'inserted', revised: item })
  if (originals.length === 0 || reviseds.length === 0) return [...originals.map(removed), ...reviseds.map(inserted)]
  const width = reviseds.length + 1
  const isSmall = originals.length * reviseds.length <= MOST_PAIRS
  const isInPlace = alignment.likenessInPlace && originals.length === 1 && reviseds.length === 1
  const likenessOf = isInPlace ? alignment.likenessInPlace! : alignment.likeness
  const likeness = (i: number, j: number) => (isSmall || i === j ? (likenessOf(originals[i]!, reviseds[j]!) ?? 0) : 0)
  const best = new Float64Array((originals.length + 1) * width)
  const choices = new Uint8Array(best.length)
  const regroupings = new Map<number, Regrouping<Special>>()
  for (let i = originals.length - 1; i >= 0; i--) {
    for (let j = reviseds.length - 1; j >= 0; j--) {
      const at = i * width + j
      let [value, choice]: [number, number] = [best[at + width]!, REMOVE]
      if (best[at + 1]! > value) [value, choice] = [best[at + 1]!, INSERT]
      const alike = likeness(i, j)
      if (alike > 0 && alike + best[at + width + 1]! > value) [value, choice] = [alike + best[at + width + 1]!, PAIR]
      const regrouping = isSmall ? alignment.regroup?.(originals.slice(i, i + 2), reviseds.slice(j, j + 2)) : undefined
      if (regrouping) {
        const after = best[at + width * regrouping.originals + regrouping.reviseds]!
        if (after + 1.5 > value) {
          ;[value, choice] = [after + 1.5, REGROUP]
          regroupings.set(at, regrouping)
        }
      }
      best[at] = value
      choices[at] = choice
    }
  }
  const steps: (Step<Item> | Special)[] = []
  let waiting: Step<Item>[] = []
  const flush = () => {
    steps.push(...waiting)
    waiting = []
  }
  let [i, j] = [0, 0]
  while (i < originals.length && j < reviseds.length) {
    const at = i * width + j
    const choice = choices[at]!
    if (choice === REMOVE) steps.push(removed(originals[i++]!))
    else if (choice === INSERT) waiting.push(inserted(reviseds[j++]!))
    else {
      flush()
      if (choice === PAIR) steps.push({ kind: 'changed', original: originals[i++]!, revised: reviseds[j++]! })
      else {
        const { steps: special, originals: taken, reviseds: made } = regroupings.get(at)!
        steps.push(...special)
        ;[i, j] = [i + taken, j + made]
      }
    }
  }
  steps.push(...originals.slice(i).map(removed))
  flush()
  return [...steps, ...reviseds.slice(j).map(inserted)]
}
