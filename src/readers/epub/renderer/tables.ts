import { pageMetrics, type EpubRendererSettings, type PageSize } from './settings'

/** Marks tables that were too wide, for the styles of the reader: their lines may break; where that isn't enough, their words. */
export const narrowed = 'data-vornix-narrowed'
/** Smaller letters can't be read. */
const smallest = 0.45

/** On one page: a table that goes on over pages reaches over all of them. */
const widthOf = (table: HTMLElement): number => table.getClientRects()[0]?.width ?? 0

/** Tables wider than their column would cover the next one or end beyond the page. */
export function settleTables(document: Document, settings: EpubRendererSettings, size: PageSize): void {
  const { columns, side } = pageMetrics(settings, size)
  const room = size.width / columns - 2 * side
  const tables = [...document.querySelectorAll('table')].filter((table) => !table.parentElement!.closest('table'))
  const tooWide = (some: readonly HTMLElement[]) => some.filter((table) => widthOf(table) > room + 1)
  for (const table of tables) {
    table.removeAttribute(narrowed)
    table.style.removeProperty('zoom')
  }
  const wide = tooWide(tables)
  for (const table of wide) table.setAttribute(narrowed, 'lines')
  const shares = tooWide(wide).map((table) => ({ table, share: room / widthOf(table) }))
  for (const { table, share } of shares) {
    table.style.setProperty('zoom', `${Math.max(smallest, share)}`)
    if (share < smallest) table.setAttribute(narrowed, 'words')
  }
}

/** Formulas have no line breaks: one that is wider than its column gets smaller. */
export function settleFormulas(document: Document, settings: EpubRendererSettings, size: PageSize): void {
  const { columns, side } = pageMetrics(settings, size)
  const room = size.width / columns - 2 * side
  const formulas = [...document.querySelectorAll('math')]
  for (const { style } of formulas) style.removeProperty('zoom')
  const shares = formulas.map(({ clientWidth, scrollWidth }) => Math.min(room, clientWidth) / scrollWidth)
  for (const [index, { style }] of formulas.entries()) {
    if (shares[index]! < 0.99) style.setProperty('zoom', `${Math.max(smallest, shares[index]!)}`)
  }
}
