import { placeTabs } from './tabs'

/** Texts in several columns that don't fit into their box hang over its end, not over its side. */
export function growColumns(text: HTMLElement): void {
  if (!text.dataset.columns) return
  delete text.dataset.overflows
  const isUpright = getComputedStyle(text).writingMode.startsWith('horizontal')
  const isOver = isUpright ? text.scrollWidth > text.clientWidth + 1 : text.scrollHeight > text.clientHeight + 1
  if (isOver) text.dataset.overflows = 'true'
}

/** What needs texts that stand in the page, with their fonts: their tabs get widths, and their columns room. */
export function settleTexts(slide: HTMLElement): void {
  placeTabs(slide)
  for (const text of slide.querySelectorAll<HTMLElement>('[data-columns]')) growColumns(text)
}
