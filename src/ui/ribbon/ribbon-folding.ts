import { nextTick, onBeforeUnmount, onMounted, ref, type Ref } from 'vue'

/** Pixels that a folded group takes. */
export const FOLDED_WIDTH = 84

/**
 * Which groups of a ribbon fold into a button so that all fit: the last ones first. Widths of groups that can't fold
 * are part of `others`.
 */
export function foldedGroups(widths: readonly number[], others: number, available: number): readonly boolean[] {
  const folded = widths.map(() => false)
  let total = widths.reduce((sum, width) => sum + width, others)
  for (let index = widths.length - 1; index >= 0 && total > available; index--) {
    if (widths[index]! <= FOLDED_WIDTH) continue
    folded[index] = true
    total -= widths[index]! - FOLDED_WIDTH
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
  readonly isFolded: Ref<boolean>
  /** With all its commands, as measured last. */
  width: number
}

/** The groups of one ribbon panel that can fold. */
class RibbonFolding {
  private readonly groups = new Set<FoldingGroup>()
  private readonly observer = new ResizeObserver(() => this.arrange())
  /** Other groups take room too. */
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
    const children = [...this.panel.children] as HTMLElement[]
    const byElement = new Map([...this.groups].map((group) => [group.element, group]))
    const groups = children.flatMap((child) => byElement.get(child) ?? [])
    const { paddingLeft, paddingRight } = getComputedStyle(this.panel)
    let others = Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight)
    for (const child of children) {
      if (!this.observed.has(child)) this.observer.observe(child)
      this.observed.add(child)
      const group = byElement.get(child)
      const { width } = child.getBoundingClientRect()
      if (!group) others += width
      else if (!group.isFolded.value && width) group.width = width
    }
    const folded = foldedGroups(
      groups.map(({ width }) => width),
      others,
      this.panel.clientWidth,
    )
    groups.forEach((group, index) => (group.isFolded.value = folded[index]!))
  }
}

const panels = new WeakMap<Element, RibbonFolding>()

/** Whether a ribbon group stands as a single button, for want of room. Outside of a ribbon it never does. */
export function useRibbonFolding(element: () => HTMLElement | undefined): Readonly<Ref<boolean>> {
  const isFolded = ref(false)
  let leave: (() => void) | undefined
  onMounted(() => {
    const own = element()
    const panel = own?.parentElement
    if (!own || !panel?.classList.contains('qrn-kit-ui-ribbon-surface__commands')) return
    let folding = panels.get(panel)
    if (!folding) panels.set(panel, (folding = new RibbonFolding(panel)))
    leave = folding.add({ element: own, isFolded, width: own.getBoundingClientRect().width })
  })
  onBeforeUnmount(() => leave?.())
  return isFolded
}
