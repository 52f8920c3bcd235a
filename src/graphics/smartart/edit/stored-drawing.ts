import { type EditableElement, EditablePart, EMU_PER_PIXEL } from '@/ooxml'
import { type DrawingmlDiagramData, textOfParagraph, textOf } from '../model/diagram-data'
import { attributeOf, find, findAll, numberOf } from '../model/diagram-xml'
import { createParagraph } from '../model/point-writer'
import { changedParagraphs, shrunkBy, shrunkSize } from './stored-shapes'

/** The stored drawing of a diagram with other texts. Nothing when a shape doesn't say what its nodes do. */
export function changeDrawingTexts(
  drawing: string,
  before: DrawingmlDiagramData,
  after: DrawingmlDiagramData,
): string | undefined {
  const part = new EditablePart(drawing)
  for (const shape of findAll(part.root, 'dsp:sp')) {
    const body = shape.child('dsp:txBody')
    const old = body?.all('a:p') ?? []
    if (!body || old.length === 0) continue
    const texts = old.map(textOfParagraph)
    const next = changedParagraphs(before, after, attributeOf(shape, 'modelId'), texts)
    if (!next) return undefined
    if (next.map(({ text }) => text).join('\n') === texts.join('\n')) continue
    const paragraphs = next.map(({ text, from }) =>
      text === texts[from] ? old[from]!.copy() : createParagraph(text, old[from]),
    )
    body.setChildren([...body.children.filter((one) => !old.includes(one)), ...paragraphs])
    shrink(shape, texts.join('\n'), textOf(body))
  }
  return part.write()
}

function shrink(shape: EditableElement, old: string, text: string): void {
  const runs = findAll(shape, 'a:rPr', 'a:endParaRPr')
  const sizes = runs.flatMap((run) => numberOf(run, 'sz') ?? [])
  const extent = find(shape.child('dsp:txXfrm') ?? shape, 'a:ext')
  const [width, height] = ['cx', 'cy'].map((name) => (numberOf(extent, name) ?? 0) / EMU_PER_PIXEL) as [number, number]
  if (sizes.length === 0 || !width || !height) return
  const fontSize = Math.max(...sizes) / 75
  const share = shrunkBy([{ text: old, fontSize }], [{ text, fontSize }], { width, height })
  if (share === 1) return
  for (const run of runs) {
    const size = numberOf(run, 'sz')
    if (size !== undefined) run.set('sz', shrunkSize(size / 100, share) * 100)
  }
}
