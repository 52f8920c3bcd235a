import { patternOfWords } from '@/text/search'
import {
  isElementHidden,
  isExcludedFromSearch,
  paragraphText,
  type PptxDocument,
  type PptxParagraph,
  writtenNodes,
} from '../model'

export interface SearchOptions {
  readonly matchCase?: boolean
  readonly regex?: boolean
  /** Also in diagrams, titles of charts and notes. */
  readonly everywhere?: boolean
}

export interface TextHit {
  readonly slideId: string
  readonly elementId: string
  /** In a table. */
  readonly row?: number
  readonly column?: number
  /** In a diagram. */
  readonly nodeId?: string
  /** Where else than in an element's paragraphs; notes belong to no element, which has an empty id then. */
  readonly part?: 'notes' | 'chartTitle'
  readonly paragraphIndex: number
  readonly start: number
  readonly end: number
  /** The whole paragraph. */
  readonly text: string
}

/** Finds every occurrence. A pattern that can't be read fails with a `SyntaxError`. */
export const createTextPattern = (query: string, { matchCase, regex }: SearchOptions = {}): RegExp =>
  new RegExp(regex ? query : patternOfWords(query, matchCase), matchCase ? 'gu' : 'giu')

/** Where texts of a deck say something, in the order of the slides. */
export function findText(deck: PptxDocument, query: string, options?: SearchOptions): TextHit[] {
  if (query === '') return []
  const pattern = createTextPattern(query, options)
  const hits: TextHit[] = []
  const search = (
    paragraphs: readonly PptxParagraph[],
    place: Pick<TextHit, 'slideId' | 'elementId' | 'row' | 'column' | 'nodeId' | 'part'>,
  ) =>
    paragraphs.forEach((paragraph, paragraphIndex) => {
      const text = paragraphText(paragraph)
      for (const { index, 0: found } of text.matchAll(pattern)) {
        if (found) hits.push({ ...place, paragraphIndex, start: index, end: index + found.length, text })
      }
    })
  const searchLines = (text: string, place: Parameters<typeof search>[1]) =>
    search(
      text.split('\n').map((line) => ({ runs: [{ text: line }] })),
      place,
    )
  for (const { id: slideId, elements, notes } of deck.slides) {
    for (const element of elements) {
      if (isExcludedFromSearch(element) || isElementHidden(element)) continue
      const elementId = element.id
      if (element.type === 'text') search(element.paragraphs, { slideId, elementId })
      else if (element.type === 'table') {
        element.rows.forEach(({ cells }, row) =>
          cells.forEach((cell, column) => cell.merged || search(cell.text, { slideId, elementId, row, column })),
        )
      } else if (!options?.everywhere) continue
      else if (element.type === 'diagram') {
        for (const { id: nodeId, text } of writtenNodes(element)) {
          if (nodeId !== undefined) searchLines(text, { slideId, elementId, nodeId })
        }
      } else if (element.type === 'chart') {
        searchLines(element.chart?.title ?? '', { slideId, elementId, part: 'chartTitle' })
      }
    }
    if (options?.everywhere && notes) search(notes, { slideId, elementId: '', part: 'notes' })
  }
  return hits
}
