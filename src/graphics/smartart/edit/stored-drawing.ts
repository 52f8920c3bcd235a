import { EMU_PER_PIXEL, parseXmlString, serializeXmlString } from '@/ooxml'
import { type DrawingmlDiagramData, textOf } from '../model/diagram-data'
import { append, attributeOf, childOf, childrenOf, find, findAll, numberOf, remove } from '../model/diagram-xml'
import { createParagraph } from '../model/point-writer'
import { changedParagraphs, shrunkBy } from './stored-shapes'

/** The stored drawing of a diagram with other texts. Nothing when a shape doesn't say what its nodes do. */
export function changeDrawingTexts(
  drawing: string,
  before: DrawingmlDiagramData,
  after: DrawingmlDiagramData,
): string | undefined {
  const document = parseXmlString(drawing)
  for (const shape of findAll(document.documentElement, 'sp')) {
    const body = childOf(shape, 'txBody')
    const old = childrenOf(body, 'a:p')
    if (!body || old.length === 0) continue
    const texts = old.map(paragraphText)
    const next = changedParagraphs(before, after, attributeOf(shape, 'modelId'), texts)
    if (!next) return undefined
    if (next.map(({ text }) => text).join('\n') === texts.join('\n')) continue
    const paragraphs = next.map(({ text, from }) =>
      text === texts[from] ? (old[from]!.cloneNode(true) as Element) : createParagraph(shape, text, old[from]),
    )
    old.forEach(remove)
    append(body, ...paragraphs)
    shrink(shape, texts.join('\n'), textOf(body))
  }
  return serializeXmlString(document)
}

const paragraphText = (paragraph: Element) =>
  findAll(paragraph, 'a:t', 'a:br')
    .map((part) => (part.localName === 'br' ? '\n' : part.textContent))
    .join('')

function shrink(shape: Element, old: string, text: string): void {
  const runs = findAll(shape, 'a:rPr', 'a:endParaRPr')
  const sizes = runs.flatMap((run) => numberOf(run, 'sz') ?? [])
  const extent = find(childOf(shape, 'txXfrm') ?? shape, 'a:ext')
  const [width, height] = ['cx', 'cy'].map((name) => (numberOf(extent, name) ?? 0) / EMU_PER_PIXEL) as [number, number]
  if (sizes.length === 0 || !width || !height) return
  const share = shrunkBy(old, text, { width, height, fontSize: Math.max(...sizes) / 75 })
  if (share === 1) return
  for (const run of runs) {
    const size = numberOf(run, 'sz')
    if (size !== undefined) run.setAttribute('sz', String(Math.round((size * share) / 100) * 100))
  }
}
