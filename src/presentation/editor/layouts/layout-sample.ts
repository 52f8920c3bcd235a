import { paragraphText, type PptxDocument, type PptxElement, type PptxLayout, type PptxSlide } from '../../model'

/** Places without a sample text would be invisible. */
function withFrame(element: PptxElement): PptxElement {
  const isEmpty = element.type === 'text' && element.paragraphs.every((one) => paragraphText(one) === '')
  const isPainted = 'fill' in element && element.fill !== undefined && element.fill !== 'none'
  if (!element.placeholder || !isEmpty || isPainted) return element
  return { ...element, line: { color: '#8A94A3', width: 3, dash: 'dash' } } as PptxElement
}

/** The layout as a slide that nobody has filled in yet. */
export function layoutSample(deck: PptxDocument, layout: PptxLayout): PptxSlide {
  const master = deck.masters?.find(({ id }) => id === layout.masterId)
  const behind = layout.showMasterShapes === false ? [] : (master?.elements ?? [])
  const { background, backgroundFill } = layout.backgroundFill || layout.background ? layout : (master ?? {})
  return {
    id: `layout:${layout.id}`,
    path: layout.path,
    elements: [...behind.filter(({ placeholder }) => !placeholder), ...layout.elements.map(withFrame)],
    ...(background && { background }),
    ...(backgroundFill && { backgroundFill }),
  }
}
