import { printSheets } from '@/ui/document'
import type { PptxDocument } from '../../model'
import type { PartCache } from '../../render'
import { drawSlides } from './drawn-slides'

/** Opens the system's print dialog with one slide on each sheet. */
export const printSlides = (deck: PptxDocument, parts: PartCache): Promise<void> =>
  printSheets(async (layer) => {
    const drawn = await drawSlides(deck, parts, layer)
    return drawn.map((node) => ({ node, ...deck.slideSize }))
  })
