import type { RibbonTabItem } from './fit-ribbon-tabs'

/** The tabs that a host adds to an editor's own ones, without those whose id is missing or taken. */
export function hostRibbonTabs(
  given: readonly RibbonTabItem[] | undefined,
  own: Iterable<string>,
): readonly RibbonTabItem[] {
  const taken = new Set(own)
  return (given ?? []).flatMap((tab) => {
    const [id, label] = [tab.id.trim(), tab.label.trim()]
    if (!id || !label || taken.has(id)) return []
    taken.add(id)
    return [{ ...tab, id, label }]
  })
}
