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
  return steps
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
