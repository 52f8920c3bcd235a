import {
  isPainted,
  paintedUnder,
  paragraphText,
  type PptxDocument,
  type PptxElement,
  type PptxLayout,
  type PptxSlide,
} from '../../model'
import { isLostOn } from '../commands/legible-texts'

/** Places without a sample text would be invisible. */
function withFrame(element: PptxElement): PptxElement {
  const isEmpty = element.type === 'text' && element.paragraphs.every((one) => paragraphText(one) === '')
  const isPainted = 'fill' in element && element.fill !== undefined && element.fill !== 'none'
  if (!element.placeholder || !isEmpty || isPainted) return element
  return { ...element, line: { color: '#8A94A3', width: 3, dash: 'dash' } } as PptxElement
}

/** Sample texts look as on slides, whose letters turn light on a dark ground. */
function legible(element: PptxElement, elements: readonly PptxElement[], ground: string | undefined): PptxElement {
  if (element.type !== 'text' || isPainted(element) || paintedUnder(elements, element)) return element
  const color = isLostOn('#FFFFFF', ground) ? '#000000' : '#FFFFFF'
  const paragraphs = element.paragraphs.map((paragraph) => ({
    ...paragraph,
    runs: paragraph.runs.map((run) => (isLostOn(run.color, ground) ? { ...run, color } : run)),
  }))
  return { ...element, paragraphs }
}

/** The layout as a slide that nobody has filled in yet. */
export function layoutSample(deck: PptxDocument, layout: PptxLayout): PptxSlide {
  const master = deck.masters?.find(({ id }) => id === layout.masterId)
  const behind = layout.showMasterShapes === false ? [] : (master?.elements ?? [])
  const { background, backgroundFill } = layout.backgroundFill || layout.background ? layout : (master ?? {})
  const elements = [...behind.filter(({ placeholder }) => !placeholder), ...layout.elements.map(withFrame)]
  // On a picture the master's own colours are right.
  const isPlain = /^(?:none|solid)$/.test(backgroundFill?.type ?? 'none')
  return {
    id: `layout:${layout.id}`,
    path: layout.path,
    elements: isPlain ? elements.map((element) => legible(element, elements, background)) : elements,
    ...(background && { background }),
    ...(backgroundFill && { backgroundFill }),
  }
}
