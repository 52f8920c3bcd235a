/*
 * Puts changed node texts into the XML of a stored drawing and makes letters smaller where the new
 * texts need it. It takes two passes, since a later shape may lower the share of an earlier one of
 * its kind: the first replaces paragraphs and gathers shares, the second resizes the runs.
 */
import { type EditableElement, EditablePart, EMU_PER_PIXEL } from '@/ooxml'
import { type DrawingmlDiagramData, textOfParagraph, textOf } from '../model/diagram-data'
import { attributeOf, find, findAll, numberOf } from '../model/diagram-xml'
import { createParagraph } from '../model/point-writer'
import { changedParagraphs, SharedSizes, shrunkBy, shrunkSize } from './stored-shapes'

/** The stored drawing of a diagram with other texts. Nothing when a shape doesn't say what its nodes do. */
export function changeDrawingTexts(
  drawing: string,
  before: DrawingmlDiagramData,
  after: DrawingmlDiagramData,
): string | undefined {
  const part = new EditablePart(drawing)
  const sizes = new SharedSizes(before)
  const written: {
    readonly shapeId: string | undefined
    readonly runs: readonly EditableElement[]
    readonly size: number
  }[] = []
  for (const shape of findAll(part.root, 'dsp:sp')) {
    const body = shape.child('dsp:txBody')
    const old = body?.all('a:p') ?? []
    if (!body || old.length === 0) continue
    const texts = old.map(textOfParagraph)
    const shapeId = attributeOf(shape, 'modelId')
    const next = changedParagraphs(before, after, shapeId, texts)
    if (!next) return undefined
    // The largest size in the shape, in hundredths of a point, is read before its paragraphs are
    // replaced; 0 if no run states one.
    const size = Math.max(0, ...runsOf(shape).flatMap((run) => numberOf(run, 'sz') ?? []))
    if (next.map(({ text }) => text).join('\n') !== texts.join('\n')) {
      const paragraphs = next.map(({ text, from }) =>
        text === texts[from] ? old[from]!.copy() : createParagraph(text, old[from]),
      )
      body.setChildren([...body.children.filter((one) => !old.includes(one)), ...paragraphs])
      sizes.shrink(shapeId, size, shareThatFits(shape, size, texts.join('\n'), textOf(body)))
    }
    // Runs are collected after the replacement, so they include the new ones. Unchanged shapes are
    // noted too, as they may share a size with a changed one.
    written.push({ shapeId, runs: runsOf(shape), size })
  }
  for (const { shapeId, runs, size } of written) shrink(runs, sizes.shareOf(shapeId, size))
  return part.write()
}

const runsOf = (shape: EditableElement) => findAll(shape, 'a:rPr', 'a:endParaRPr')

function shareThatFits(shape: EditableElement, size: number, old: string, text: string): number {
  // The whole shape's, as on the screen: its letters have the same size there.
  const extent = find(shape, 'a:ext')
  const [width, height] = ['cx', 'cy'].map((name) => (numberOf(extent, name) ?? 0) / EMU_PER_PIXEL) as [number, number]
  if (!size || !width || !height) return 1
  // A pixel is 75 hundredths of a point, so 2000 becomes about 26.7 pixels.
  const fontSize = size / 75
  return shrunkBy([{ text: old, fontSize }], [{ text, fontSize }], { width, height })
}

function shrink(runs: readonly EditableElement[], share: number): void {
  if (share === 1) return
  for (const run of runs) {
    const size = numberOf(run, 'sz')
    // Whole points come back as hundredths: 2000 with a share of 0.85 gives 17 points, written as
    // 1700.
    if (size !== undefined) run.set('sz', shrunkSize(size / 100, share) * 100)
  }
}
