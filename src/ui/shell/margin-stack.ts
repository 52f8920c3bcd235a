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
 * nobody works on are collapsed first; then the whole stack moves up.
 */
export function layoutMarginStack(
  cards: readonly MarginCard[],
  { viewportHeight, gap = 8, padding = 10, obstacles = [] }: MarginStackOptions,
): PlacedMarginCard[] {
  const limit = Math.max(padding, viewportHeight - padding)
  const sorted = cards.toSorted((a, b) => a.desiredTop - b.desiredTop || a.id.localeCompare(b.id))
  const collapsed = new Set(sorted.filter((card) => card.forceCollapsed))
  const inOrder = obstacles.toSorted((a, b) => a.top - b.top)

  const place = (): PlacedMarginCard[] => {
    let cursor = padding
    return sorted.map((card) => {
      const isCollapsed = collapsed.has(card)
      const height = Math.max(1, isCollapsed ? card.collapsedHeight : card.expandedHeight)
      let top = Math.max(padding, card.desiredTop, cursor)
      for (const taken of inOrder) if (top < taken.bottom && taken.top < top + height) top = taken.bottom + gap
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
    placed = place()
  }

  const overflow = bottomOf(placed) - limit
  const room = (placed[0]?.top ?? padding) - padding
  const shift = Math.max(0, Math.min(overflow, room))
  return shift === 0 ? placed : placed.map((card) => ({ ...card, top: card.top - shift }))
}
