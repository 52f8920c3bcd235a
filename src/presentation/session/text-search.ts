import { isElementHidden, isExcludedFromSearch, paragraphText, type PptxDocument, type PptxParagraph } from '../model'

export interface SearchOptions {
  readonly matchCase?: boolean
  readonly regex?: boolean
}

export interface TextHit {
  readonly slideId: string
  readonly elementId: string
  /** In a table. */
  readonly row?: number
  readonly column?: number
  readonly paragraphIndex: number
  readonly start: number
  readonly end: number
  /** The whole paragraph. */
  readonly text: string
}

/** Finds every occurrence. A pattern that can't be read fails with a `SyntaxError`. */
export const createTextPattern = (query: string, { matchCase, regex }: SearchOptions = {}): RegExp =>
  new RegExp(regex ? query : query.replaceAll(/[$()*+.?[\\\]^{|}]/g, String.raw`\$&`), matchCase ? 'gu' : 'giu')

/** Where texts of a deck say something, in the order of the slides. */
export function findText(deck: PptxDocument, query: string, options?: SearchOptions): TextHit[] {
  if (query === '') return []
  const pattern = createTextPattern(query, options)
  const hits: TextHit[] = []
  const search = (
    paragraphs: readonly PptxParagraph[],
    place: Pick<TextHit, 'slideId' | 'elementId' | 'row' | 'column'>,
  ) =>
    paragraphs.forEach((paragraph, paragraphIndex) => {
      const text = paragraphText(paragraph)
      for (const { index, 0: found } of text.matchAll(pattern)) {
        if (found) hits.push({ ...place, paragraphIndex, start: index, end: index + found.length, text })
      }
    })
  for (const { id: slideId, elements } of deck.slides) {
    for (const element of elements) {
      if (isExcludedFromSearch(element) || isElementHidden(element)) continue
      const elementId = element.id
      if (element.type === 'text') search(element.paragraphs, { slideId, elementId })
      else if (element.type === 'table') {
        element.rows.forEach(({ cells }, row) =>
          cells.forEach((cell, column) => cell.merged || search(cell.text, { slideId, elementId, row, column })),
        )
      }
    }
  }
  return hits
}
