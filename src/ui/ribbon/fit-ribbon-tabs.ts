/** One tab of a ribbon, in display order. */
export interface RibbonTabItem {
  id: string
  label: string
  /** Tooltip; the label unless given. */
  title?: string
  /** Not shown, can't be chosen. */
  hidden?: boolean
  /** Shown, can't be chosen. */
  disabled?: boolean
  /** What the tab belongs to (`picture`, `table`): such tabs go last when the strip gets short. */
  context?: string
  /** Left out on phones. */
  mobileHidden?: boolean
}

/** A tab with its width in pixels, as measured. */
export interface MeasuredTab extends Pick<RibbonTabItem, 'id' | 'context' | 'disabled'> {
  width: number
}

/**
 * The ids of the tabs that stay in the strip; the others go to the More menu. The active tab always stays,
 * contextual tabs come before ordinary ones, and a narrow tab may stay where a wider one before it did not fit.
 */
export function fitRibbonTabs(
  tabs: readonly MeasuredTab[],
  activeId: string | undefined,
  available: number,
  moreWidth: number,
  gap: number,
): Set<string> {
  const total = tabs.reduce((sum, tab) => sum + tab.width, 0) + gap * Math.max(0, tabs.length - 1)
  if (total <= available) return new Set(tabs.map((tab) => tab.id))

  const rank = (tab: MeasuredTab) => (tab.id === activeId ? 0 : tab.context && !tab.disabled ? 1 : 2)
  let budget = Math.max(0, available - moreWidth)
  const staying = new Set<string>()
  for (const tab of tabs.toSorted((a, b) => rank(a) - rank(b))) {
    const cost = tab.width + gap
    if (cost > budget && tab.id !== activeId) continue
    staying.add(tab.id)
    budget -= cost
  }
  return staying
}
