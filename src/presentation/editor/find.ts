import type { EditorFindSource, FindMatch } from '@/ui/tools'
import { type EditorAction, paragraphText, type PptxDocument } from '../model'
import { findText, type TextHit } from '../session'
import type { DeckBinding } from './deck-binding'
import type { DeckSelection } from './deck-selection'
import type { TextMark } from './text/text-marks'

export interface DeckMatch extends FindMatch, TextHit {
  readonly number: number
  readonly slideName: string | undefined
}

/** Letters around a match in the list of results. */
const AROUND = 40

export interface TextReplacement extends TextHit {
  readonly by: string
}

/**
 * From the last match to the first, so that earlier places stay right. Texts change only where a match stands; a cell is
 * written anew as a whole, each time with what was replaced in it before.
 */
export function replacingActions({ slides }: PptxDocument, given: readonly TextReplacement[]): readonly EditorAction[] {
  const cells = new Map<string, readonly string[]>()
  const replacements = given.toSorted((a, b) => b.paragraphIndex - a.paragraphIndex || b.start - a.start)
  return replacements.flatMap(({ slideId, elementId, row, column, paragraphIndex, start, end, by }): EditorAction[] => {
    if (row === undefined || column === undefined) {
      const place = { slideId, elementId, paragraphIndex }
      const ranges = [{ paragraphIndex, startOffset: start, endOffset: end }]
      return [
        // Behind the match, so that the new text takes its style.
        ...(by ? [{ type: 'insertText', ...place, offset: end, text: by } as const] : []),
        { type: 'deleteText', slideId, elementId, ranges },
      ]
    }
    const table = slides.find(({ id }) => id === slideId)?.elements.find(({ id }) => id === elementId)
    if (table?.type !== 'table') return []
    const cell = [slideId, elementId, row, column].join(':')
    const lines = cells.get(cell) ?? table.rows[row]!.cells[column]!.text.map(paragraphText)
    const line = lines[paragraphIndex]!
    const written = lines.with(paragraphIndex, line.slice(0, start) + by + line.slice(end))
    cells.set(cell, written)
    const text = written.map((one) => one.replaceAll('\n', '\v')).join('\n')
    return [{ type: 'updateTableCell', slideId, elementId, rowIndex: row, columnIndex: column, text }]
  })
}

export function createDeckFindSource(
  deck: DeckBinding,
  selection: DeckSelection,
  placeText: (number: number) => string,
  mark: (marks: readonly TextMark[]) => void,
): EditorFindSource<DeckMatch> {
  const search = (query: string): DeckMatch[] => {
    const { value: document } = deck.document
    if (!document) return []
    const numbers = new Map(document.slides.map(({ id }, index) => [id, index + 1]))
    const names = new Map(document.slides.map(({ id, name }) => [id, name?.trim()]))
    return findText(document, query).map((hit) => ({
      ...hit,
      id: [hit.slideId, hit.elementId, hit.row, hit.column, hit.paragraphIndex, hit.start].join(':'),
      number: numbers.get(hit.slideId)!,
      slideName: names.get(hit.slideId),
    }))
  }

  const replacing = (matches: readonly DeckMatch[], by: string) =>
    deck.document.value
      ? replacingActions(
          deck.document.value,
          matches.map((match) => ({ ...match, by })),
        )
      : []

  return {
    async search(query, { limit }) {
      const matches = search(query)
      return { matches: matches.slice(0, limit), total: matches.length }
    },
    describe({ id, number, slideName, text, start, end }) {
      const from = Math.max(0, start - AROUND)
      const label = `${from > 0 ? '…' : ''}${text.slice(from, end + AROUND)}${text.length > end + AROUND ? '…' : ''}`
      const first = start - from + (from > 0 ? 1 : 0)
      const description = slideName ? `${placeText(number)} · ${slideName}` : placeText(number)
      return { id, label, labelRange: [first, first + end - start], description, icon: 'slide' }
    },
    capability: () => ({ replace: true }),
    reveal({ slideId, elementId, row, column }) {
      selection.selectSlide(slideId)
      if (row === undefined || column === undefined) selection.select([elementId], { single: true })
      else selection.selectCells(elementId, row, column)
    },
    highlight: (matches, activeId) =>
      mark(
        matches.map(({ id, start, end, text, ...place }) => ({
          ...place,
          startOffset: start,
          text: text.slice(start, end),
          active: id === activeId,
        })),
      ),
    replaceOne: (match, replacement) => (deck.run(replacing([match], replacement)) ? 1 : 0),
    replaceAll(query, replacement) {
      const matches = search(query)
      return deck.run(replacing(matches, replacement)) ? matches.length : 0
    },
    revision: () => deck.revision.value,
  }
}
