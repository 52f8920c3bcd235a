import { pageMetrics, type EpubRendererSettings, type PageSize } from './settings'

/** The mark of a picture that doesn't float here, for the styles of the reader. */
export const unfloated = 'data-vornix-unfloated'
/** Letters of about half their height's width: a word or two. */
const fewestLetters = 18

/** Beside a picture that leaves room for a few letters, each word would be cut: the text goes on below it. */
export function settleFloats(document: Document, settings: EpubRendererSettings, size: PageSize): void {
  for (const element of document.querySelectorAll(`[${unfloated}]`)) element.removeAttribute(unfloated)
  const { columns, side } = pageMetrics(settings, size)
  const room = size.width / columns - 2 * side - (fewestLetters * settings.fontSize) / 2
  const floating = [...document.images].flatMap((image) => floatAround(image) ?? [])
  for (const element of floating.filter(({ offsetWidth }) => offsetWidth > room)) element.setAttribute(unfloated, '')
}

/** The picture, or what holds it and its caption. */
function floatAround(image: HTMLElement): HTMLElement | undefined {
  const { body, defaultView } = image.ownerDocument
  let element: HTMLElement | null = image
  for (let level = 0; element && element !== body && level < 4; level++, element = element.parentElement) {
    if (defaultView!.getComputedStyle(element).float !== 'none') return element
  }
  return undefined
}
