import { type InjectionKey, nextTick, onBeforeUnmount, onMounted, ref, type Ref } from 'vue'

/** How a ribbon group stands: with all its commands, as one button, or, where even that has no room, as its icon. */
export type Folding = 'open' | 'button' | 'icon'

/** Widths of a group in pixels; it folds only where that saves room. */
export interface GroupWidths {
  readonly open: number
  readonly button: number
  /** In a narrow ribbon it folds as soon as the last group has, in others after all of them. */
  readonly foldsEarly?: boolean
}

/** Below this the commands of the document itself need the room, in pixels. */
const NARROW = 1200

/** Of a group that stands as its icon, in pixels. */
const ICON = 38

/**
 * Which groups of a ribbon fold so that all fit: the last ones first, but for those that fold early. Widths of what
 * can't fold are part of `others`.
 */
export function foldGroups(groups: readonly GroupWidths[], others: number, available: number): readonly Folding[] {
  const folded = groups.map((): Folding => 'open')
  const early = available < NARROW ? 1 : 3
  const rank = (index: number) => (index === groups.length - 1 ? 0 : groups[index]!.foldsEarly ? early : 2)
  const order = [...groups.keys()].toSorted((a, b) => rank(a) - rank(b) || b - a)
  let total = groups.reduce((sum, { open }) => sum + open, others)
  const fold = (to: Folding, widthOf: (group: GroupWidths) => number, nextWidthOf: (group: GroupWidths) => number) => {
    for (const index of order) {
      if (total <= available) return
      const saved = widthOf(groups[index]!) - nextWidthOf(groups[index]!)
      if (saved <= 0) continue
      folded[index] = to
      total -= saved
    }
  }
  const buttonOf = ({ open, button }: GroupWidths) => Math.min(open, button)
  fold('button', ({ open }) => open, buttonOf)
  fold('icon', buttonOf, () => ICON)
  // A wide group that folds last may leave room for narrower ones.
  for (const index of order.toReversed()) {
    const group = groups[index]!
    const needed = group.open - buttonOf(group)
    if (folded[index] !== 'button' || total + needed > available) continue
    folded[index] = 'open'
    total += needed
  }
  return folded
}

/** How many groups stand side by side in a toolbar that has a menu of this width for the others. */
export function fittingGroups(widths: readonly number[], available: number, menu: number): number {
  const sums = widths.map((_, index) => widths.slice(0, index + 1).reduce((sum, width) => sum + width, 0))
  if ((sums.at(-1) ?? 0) <= available) return widths.length
  return sums.filter((sum) => sum + menu <= available).length
}

interface FoldingGroup {
  readonly element: HTMLElement
  readonly folding: Ref<Folding>
  readonly foldsEarly: boolean
  /** As measured last. */
  open: number
  button: number
}

/** Until a group has folded for the first time. */
const USUAL_BUTTON = 84

/** The groups of one ribbon panel. */
class RibbonFolding {
  private readonly groups = new Set<FoldingGroup>()
  private readonly observer = new ResizeObserver(() => this.arrange())
  /** What else stands there takes room too. */
  private readonly observed = new WeakSet<Element>()
  private isWaiting = false

  constructor(private readonly panel: HTMLElement) {
    this.observer.observe(panel)
  }

  add(group: FoldingGroup): () => void {
    this.groups.add(group)
    this.schedule()
    return () => {
      this.groups.delete(group)
      this.observer.unobserve(group.element)
      this.observed.delete(group.element)
      this.schedule()
    }
  }

  /** Once for all groups that come or go together. */
  private schedule() {
    if (this.isWaiting) return
    this.isWaiting = true
    void nextTick(() => {
      this.isWaiting = false
      this.arrange()
    })
  }

  private arrange() {
    // Hidden with its editor: nothing has a width then.
    if (!this.panel.clientWidth) return
    const children = [...this.panel.children] as HTMLElement[]
    const byElement = new Map([...this.groups].map((group) => [group.element, group]))
    const shown: FoldingGroup[] = []
    const { paddingLeft, paddingRight } = getComputedStyle(this.panel)
    let others = Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight)
    for (const child of children) {
      if (!this.observed.has(child)) this.observer.observe(child)
      this.observed.add(child)
      const { width } = child.getBoundingClientRect()
      const group = width ? byElement.get(child) : undefined
      if (!group) {
        others += width
        continue
      }
      shown.push(group)
      if (group.folding.value !== 'icon') group[group.folding.value] = width
    }
    const folded = foldGroups(shown, others, this.panel.clientWidth)
    shown.forEach((group, index) => (group.folding.value = folded[index]!))
  }
}

/** Closes the folded group that the command stands in, for commands after which no other is wanted from there. */
export const closeFoldedGroupKey: InjectionKey<() => void> = Symbol('UiRibbonGroup')

const panels = new WeakMap<Element, RibbonFolding>()
const PANELS = '.qrn-kit-ui-ribbon-surface__commands, .qrn-kit-ui-ribbon-surface__file'

/** How a ribbon group stands. Outside of a ribbon it is always open. */
export function useRibbonFolding(element: () => HTMLElement | undefined, foldsEarly: boolean): Readonly<Ref<Folding>> {
  const folding = ref<Folding>('open')
  let leave: (() => void) | undefined
  onMounted(() => {
    const own = element()
    const panel = own?.parentElement
    if (!own || !panel?.matches(PANELS)) return
    let ribbon = panels.get(panel)
    if (!ribbon) panels.set(panel, (ribbon = new RibbonFolding(panel)))
    leave = ribbon.add({ element: own, folding, foldsEarly, open: 0, button: USUAL_BUTTON })
  })
  onBeforeUnmount(() => leave?.())
  return folding
}
