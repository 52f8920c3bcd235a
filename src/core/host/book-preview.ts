/** What the start page shows of a book. */
export interface BookPreview {
  readonly cover?: Blob
  readonly title: string
  /** May be empty. */
  readonly author: string
}

const providers = new WeakMap<Element, () => BookPreview | undefined>()

/** A book's pages say little at thumbnail size: its reader tells the cover instead. Gives the undo. */
export function registerEpubPreview(element: Element, provider: () => BookPreview | undefined): () => void {
  providers.set(element, provider)
  return () => {
    if (providers.get(element) === provider) providers.delete(element)
  }
}

/** Nothing while no book is open there. */
export function bookPreviewOf(element: Element): BookPreview | undefined {
  return providers.get(element)?.()
}
