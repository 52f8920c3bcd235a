import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'

/** The link under the pointer. While a pointer is held, its events don't say what lies there. */
export const linkAt = (
  sheet: Element,
  { clientX, clientY }: { readonly clientX: number; readonly clientY: number },
): HTMLAnchorElement | undefined =>
  document
    .elementsFromPoint(clientX, clientY)
    .flatMap((node) => (sheet.contains(node) ? (node.closest<HTMLAnchorElement>('a[href]') ?? []) : []))[0]

export const isToSlide = ({ dataset }: HTMLAnchorElement): boolean => dataset.slideTargetIndex !== undefined

/** To another slide, or out of the page. */
export function followLink(link: HTMLAnchorElement, { document: deck }: DeckBinding, selection: DeckSelection): void {
  const slide = isToSlide(link) ? deck.value?.slides[Number(link.dataset.slideTargetIndex)] : undefined
  if (slide) selection.selectSlide(slide.id)
  else if (/^(?:https?|mailto|tel):/i.test(link.href)) window.open(link.href, '_blank', 'noopener')
}
