import { formatListNumber, type WordSection } from '@/word/model'
import type { LayoutPage } from '@/word/layout'

/** Page numbers are whole, and 0 before the first; every page has one, also where a format has no sign for it. */
export function formatPageNumber(number: number, format = 'decimal'): string {
  if (!Number.isFinite(number)) return String(number)
  const whole = Math.max(0, Math.trunc(number))
  return formatListNumber(whole, format) || String(whole)
}

/**
 * What each page is called, by its index: sections may begin anew or count otherwise, also those that have no page of
 * their own. One that begins within a page counts from the next page on. Gaps in the list of pages are counted.
 */
export function pageNumberLabels(
  pages: readonly Pick<LayoutPage, 'index' | 'section' | 'continuesSection'>[],
  sections: readonly WordSection[],
): Map<number, string> {
  const labels = new Map<number, string>()
  const seen = new Set<string>()
  let counter = 0
  let previous = -1
  for (const { index, section, continuesSection } of pages) {
    counter += index - previous
    previous = index
    const place = sections.findIndex(({ id }) => id === section.id)
    for (const { id, footer, header } of place < 0 ? [section] : sections.slice(0, place + 1)) {
      if (seen.has(id)) continue
      seen.add(id)
      const start = footer?.pageNumberStart ?? header?.pageNumberStart
      // The page that it began on has the first number.
      if (start !== undefined) counter = continuesSection ? start + 1 : start
    }
    const { footer, header } = section
    labels.set(index, formatPageNumber(counter, footer?.pageNumberFormat ?? header?.pageNumberFormat))
  }
  return labels
}
