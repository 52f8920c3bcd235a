import type { PdfSource } from '../document/open-document'

interface PagePlace {
  readonly page: number
  /** Down the page, by a part of its height. */
  readonly y?: number
}

const places = new WeakMap<object, PagePlace>()

/** A window that becomes narrow, or wide again, shows its document in another viewer, which goes on there. */
export function leavePlace(source: PdfSource, place: PagePlace): void {
  if (typeof source === 'object') places.set(source, place)
}

export function takePlace(source: PdfSource): PagePlace | undefined {
  if (typeof source !== 'object') return undefined
  const place = places.get(source)
  places.delete(source)
  return place
}
