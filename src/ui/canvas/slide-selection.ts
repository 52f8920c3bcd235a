/** Which slides are selected, as an editor remembers it with each step that can be undone. */
export interface SlideSelection {
  readonly selectedSlideIds: readonly string[]
  /** The slide in the editor. */
  readonly primarySlideId?: string
  /** The end of a range that stays when the range is extended. */
  readonly anchorSlideId?: string
}

/** A remembered selection as far as the deck still has its slides. */
export function reconcileUiSlideSelectionHistory(
  deck: readonly string[],
  remembered: SlideSelection & { readonly primarySlideIndex?: number },
): SlideSelection {
  const named = new Set(remembered.selectedSlideIds)
  const selected = deck.filter((id) => named.has(id))
  const known = (id: string | undefined) => (id !== undefined && deck.includes(id) ? id : undefined)
  const { primarySlideIndex: index } = remembered
  const nearby = index === undefined ? undefined : deck[Math.min(deck.length - 1, Math.max(0, Math.trunc(index)))]
  const primary = known(remembered.primarySlideId) ?? selected[0] ?? nearby
  const anchor = known(remembered.anchorSlideId) ?? primary
  return {
    selectedSlideIds: primary !== undefined && !selected.includes(primary) ? [...selected, primary] : selected,
    ...(primary !== undefined && { primarySlideId: primary }),
    ...(anchor !== undefined && { anchorSlideId: anchor }),
  }
}
