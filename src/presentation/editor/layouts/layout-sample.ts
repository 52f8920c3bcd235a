import type { PptxDocument, PptxLayout, PptxSlide } from '../../model'

/** The layout as a slide that nobody has filled in yet. */
export function layoutSample(deck: PptxDocument, layout: PptxLayout): PptxSlide {
  const master = deck.masters?.find(({ id }) => id === layout.masterId)
  const behind = layout.showMasterShapes === false ? [] : (master?.elements ?? [])
  const { background, backgroundFill } = layout.backgroundFill || layout.background ? layout : (master ?? {})
  return {
    id: `layout:${layout.id}`,
    path: layout.path,
    elements: [...behind.filter(({ placeholder }) => !placeholder), ...layout.elements],
    ...(background && { background }),
    ...(backgroundFill && { backgroundFill }),
  }
}
