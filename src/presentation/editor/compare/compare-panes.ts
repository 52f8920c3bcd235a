import type { PptxDeckSelection, PptxDocument } from '../../model'

/** What the comparison needs of each of its two presentations. */
export interface ComparedPane {
  getDocument(): PptxDocument | null
  reveal(selection: Partial<PptxDeckSelection>): void
}

/**
 * Keeps two presentations side by side at the same place. Slides belong together by their ids, as copies of one file
 * have them; else by their number.
 */
export function createPanePairing(
  source: () => ComparedPane | undefined,
  target: () => ComparedPane | undefined,
  isPaired: () => boolean,
): (from: 'source' | 'target', selection: PptxDeckSelection) => void {
  let isMirroring = false
  return (from, { slideId, elementIds }) => {
    const [own, other] = from === 'source' ? [source(), target()] : [target(), source()]
    const [slides, others] = [own?.getDocument()?.slides, other?.getDocument()?.slides]
    if (isMirroring || !isPaired() || !other || !slides || !others) return
    const index = slides.findIndex(({ id }) => id === slideId)
    const slide = others.find(({ id }) => id === slideId) ?? others[index]
    if (!slide) return
    const known = new Set(slide.elements.map(({ id }) => id))
    // What the other pane tells meanwhile is its own echo.
    isMirroring = true
    try {
      other.reveal({ slideId: slide.id, elementIds: elementIds.filter((id) => known.has(id)) })
    } finally {
      isMirroring = false
    }
  }
}
