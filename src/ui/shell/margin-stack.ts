/** A card in the margin of a document, such as a comment thread beside its page. Lengths are in pixels. */
export interface MarginCard {
  id: string
  desiredTop: number
  expandedHeight: number
  collapsedHeight: number
  /** Being worked on: never collapsed for want of room. */
  active?: boolean
  forceExpanded?: boolean
  forceCollapsed?: boolean
}

export interface PlacedMarginCard {
  id: string
  top: number
  height: number
  collapsed: boolean
}

export interface MarginStackOptions {
  viewportHeight: number
  /** Between two cards; 8 unless given. */
  gap?: number
  /** At both ends; 10 unless given. */
  padding?: number
  /** What else stands in the margin. Cards keep clear of it as long as there is room below. */
  obstacles?: readonly { readonly top: number; readonly bottom: number }[]
}

/**
 * Stacks cards close to where they belong without letting them overlap. When they don't fit, the lowest ones that
 * nobody works on are collapsed first; then the whole stack moves up. Those that belong to one line stay in their order.
 */
export function layoutMarginStack(
  cards: readonly MarginCard[],
  { viewportHeight, gap = 8, padding = 10, obstacles = [] }: MarginStackOptions,
): PlacedMarginCard[] {
  const limit = Math.max(padding, viewportHeight - padding)
  const sorted = cards.toSorted((a, b) => a.desiredTop - b.desiredTop)
  const collapsed = new Set(sorted.filter((card) => card.forceCollapsed))
  const inOrder = obstacles.toSorted((a, b) => a.top - b.top)

  const place = (): PlacedMarginCard[] => {
    let cursor = padding
    return sorted.map((card) => {
      const isCollapsed = collapsed.has(card)
      const height = Math.max(1, isCollapsed ? card.collapsedHeight : card.expandedHeight)
      const wanted = Math.max(padding, card.desiredTop, cursor)
      const isIn = (at: number) => (taken: { readonly top: number; readonly bottom: number }) =>
        at < taken.bottom && taken.top < at + height
      let top = wanted
      for (const taken of inOrder) if (isIn(top)(taken)) top = taken.bottom + gap
      // The room above may be nearer, if only just high enough.
      const above = (inOrder.find(isIn(wanted))?.top ?? 0) - gap - height
      if (above >= cursor - gap / 2 && wanted - above < top - wanted && !inOrder.some(isIn(above))) top = above
      cursor = top + height + gap
      return { id: card.id, top, height, collapsed: isCollapsed }
    })
  }
  const bottomOf = (placed: PlacedMarginCard[]) => {
    const last = placed.at(-1)
    return last ? last.top + last.height : padding
  }

  let placed = place()
  const candidates = sorted.filter(
    (card) => !card.active && !card.forceExpanded && !card.forceCollapsed && card.expandedHeight > card.collapsedHeight,
  )
  while (bottomOf(placed) > limit) {
    const next = candidates.pop()
    if (!next) break
    collapsed.add(next)
    const tighter = place()
    // One that stands apart makes no room for those below it.
    if (bottomOf(tighter) < bottomOf(placed)) placed = tighter
    else collapsed.delete(next)
  }

  return intoSight(
    placed,
    sorted.findLastIndex((card) => card.active),
    { padding, limit, gap, obstacles: inOrder.toReversed() },
  )
}

/**
 * Moves up what lies below the end, each card as little as it must, and over obstacles only where no gap is free. When
 * there is no room, the active one stays.
 */
function intoSight(
  placed: readonly PlacedMarginCard[],
  active: number,
  { padding, limit, gap, obstacles }: Required<Omit<MarginStackOptions, 'viewportHeight'>> & { readonly limit: number },
): PlacedMarginCard[] {
  let end = limit
  const raised = placed.toReversed().map((card, index) => {
    let top = Math.min(card.top, end - card.height)
    if (top < card.top) {
      const before = placed.at(-2 - index)
      let clear = top
      for (const taken of obstacles) {
        if (clear < taken.bottom && taken.top < clear + card.height) clear = taken.top - gap - card.height
      }
      if (clear >= (before ? before.top + before.height + gap : padding)) top = clear
    }
    end = top - gap
    return { ...card, top }
  })
  const tooHigh = Math.max(0, padding - (raised.at(-1)?.top ?? padding))
  const kept = active < 0 ? undefined : raised.at(-1 - active)
  const shift = kept ? Math.min(tooHigh, Math.max(0, limit - kept.top - kept.height)) : tooHigh
  return raised.toReversed().map((card) => ({ ...card, top: card.top + shift }))
}
