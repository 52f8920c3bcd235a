/*
 * Searches the deck, describes and marks the matches, and turns replacements into editor actions.
 * A search yields hits with offsets into the current document; replacingActions converts them into
 * edits, either of single ranges or of whole texts, and the deck runs these. Offsets hold only for
 * the document that was searched, so replaceAll searches afresh and matches within one text have
 * to be replaced in a single batch.
 */
import type { EditorFindSource, FindMatch } from '@/ui/tools'
import { type EditorAction, fittingActions, paragraphText, type PptxDocument } from '../model'
import { findText, type TextHit } from '../session'
import type { DeckBinding } from './deck-binding'
import type { DeckSelection } from './deck-selection'
import type { TextMark } from './text/text-marks'

export interface DeckMatch extends FindMatch, TextHit {
  /**
   * Counted from 1, whereas selection.slideIndex counts from 0.
   */
  readonly number: number
  readonly slideName: string | undefined
}

/** Letters around a match in the list of results. */
const AROUND = 40

export interface TextReplacement extends TextHit {
  readonly by: string
}

/** Names the text in which something was found. */
const placeOf = ({ slideId, elementId, row, column, nodeId, part }: TextHit) =>
  [slideId, elementId, row, column, nodeId, part].join(':')

/** What is written anew as a whole: the lines at a place, and the action that puts others there. */
function wholeText(
  { slides }: PptxDocument,
  { slideId, elementId, row, column, nodeId, part }: TextHit,
): { readonly lines: readonly string[]; readonly write: (text: string) => EditorAction } | undefined {
  const slide = slides.find(({ id }) => id === slideId)
  // Notes belong to the slide and not to an element, so they are settled before any element is
  // looked up.
  if (part === 'notes') {
    const lines = (slide?.notes ?? []).map(paragraphText)
    return { lines, write: (text) => ({ type: 'updateSpeakerNotes', slideId, text }) }
  }
  const element = slide?.elements.find(({ id }) => id === elementId)
  const target = { slideId, elementId }
  if (element?.type === 'chart') {
    const lines = (element.chart?.title ?? '').split('\n')
    return { lines, write: (title) => ({ type: 'updateChartFormat', ...target, title }) }
  }
  if (element?.type === 'diagram' && nodeId !== undefined) {
    const node = element.diagram?.nodes?.find(({ id }) => id === nodeId)
    const write = (text: string): EditorAction => {
      return { type: 'updateSmartArt', ...target, operation: { type: 'node.update', nodeId, text } }
    }
    return { lines: (node?.text ?? '').split('\n'), write }
  }
  // Without a cell to write to there is no whole text, and replacingActions drops the hit.
  if (element?.type !== 'table' || row === undefined || column === undefined) return undefined
  return {
    lines: element.rows[row]!.cells[column]!.text.map(paragraphText),
    write: (text) => ({ type: 'updateTableCell', ...target, rowIndex: row, columnIndex: column, text }),
  }
}

/**
 * From the last match to the first, so that earlier places stay right. Texts change only where a match stands, and fit
 * their boxes again in the end; cells, notes and the like are written anew as a whole, each time with what was replaced in
 * them before.
 */
export function replacingActions(document: PptxDocument, given: readonly TextReplacement[]): readonly EditorAction[] {
  // The document given here does not change while actions are being collected, so the lines as
  // replaced so far are kept per place. Without them, the second write to a cell would bring back
  // the first match.
  const wholes = new Map<string, readonly string[]>()
  // Places are mixed in this order, which does no harm: only matches within the same text can
  // shift each other.
  const replacements = given.toSorted((a, b) => b.paragraphIndex - a.paragraphIndex || b.start - a.start)
  const written = replacements.flatMap((hit): EditorAction[] => {
    const { slideId, elementId, row, nodeId, part, paragraphIndex, start, end, by } = hit
    // Plain text on a slide is edited in place. For "cat" at 2 to 5, "horse" goes in at 5 and then
    // 2 to 5 is deleted; inserting at the end leaves the range to delete where it was. An empty
    // replacement only deletes.
    if (row === undefined && nodeId === undefined && part === undefined) {
      const place = { slideId, elementId, paragraphIndex }
      const ranges = [{ paragraphIndex, startOffset: start, endOffset: end }]
      return [
        // Behind the match, so that the new text takes its style.
        ...(by ? [{ type: 'insertText', ...place, offset: end, text: by } as const] : []),
        { type: 'deleteText', slideId, elementId, ranges },
      ]
    }
    const whole = wholeText(document, hit)
    if (!whole) return []
    const key = placeOf(hit)
    const lines = wholes.get(key) ?? whole.lines
    const line = lines[paragraphIndex]!
    // In "A cat, a Cat" the match at 9 goes first, giving "A cat, a horse"; the one at 2 then
    // still fits and gives "A horse, a horse". The last write for a place thus holds all its
    // replacements.
    const next = lines.with(paragraphIndex, line.slice(0, start) + by + line.slice(end))
    wholes.set(key, next)
    // In cells and notes "\n" separates paragraphs, so a line break inside a paragraph is passed
    // as "\v" to keep the number of paragraphs. Node texts and chart titles were split at "\n"
    // themselves and go back as they were.
    const isRich = nodeId === undefined && part !== 'chartTitle'
    return [whole.write(next.map((one) => (isRich ? one.replaceAll('\n', '\v') : one)).join('\n'))]
  })
  // A set, so that several matches in one box lead to one fit. Cells and notes may add entries
  // too, but only text elements are picked below.
  const changed = new Set(given.map(({ slideId, elementId }) => `${slideId}:${elementId}`))
  const fits = document.slides.flatMap(({ id, elements }) =>
    elements.flatMap((one) => (one.type === 'text' && changed.has(`${id}:${one.id}`) ? fittingActions(id, one) : [])),
  )
  return [...written, ...fits]
}

export function createDeckFindSource(
  deck: DeckBinding,
  selection: DeckSelection,
  placeText: (number: number) => string,
  mark: (marks: readonly TextMark[]) => void,
  showNotes: () => void,
): EditorFindSource<DeckMatch> {
  const search = (query: string): DeckMatch[] => {
    const { value: document } = deck.document
    if (!document) return []
    const numbers = new Map(document.slides.map(({ id }, index) => [id, index + 1]))
    const names = new Map(document.slides.map(({ id, name }) => [id, name?.trim()]))
    return findText(document, query, { everywhere: true }).map((hit) => ({
      ...hit,
      id: [placeOf(hit), hit.paragraphIndex, hit.start].join(':'),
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
      // The limit cuts only the list; the total still counts everything found.
      const matches = search(query)
      return { matches: matches.slice(0, limit), total: matches.length }
    },
    describe({ id, number, slideName, text, start, end }) {
      const from = Math.max(0, start - AROUND)
      const label = `${from > 0 ? '…' : ''}${text.slice(from, end + AROUND)}${text.length > end + AROUND ? '…' : ''}`
      // With a match at 50 to 53, the label starts at letter 10 behind an ellipsis, so the match
      // stands at 50 - 10 + 1 = 41 and the range is 41 to 44.
      const first = start - from + (from > 0 ? 1 : 0)
      const description = slideName ? `${placeText(number)} · ${slideName}` : placeText(number)
      return { id, label, labelRange: [first, first + end - start], description, icon: 'slide' }
    },
    capability: () => ({ replace: true }),
    // As numbers start at 1 and the index at 0, "greater" includes the current slide: at index 2,
    // slide 3 qualifies. Nothing is returned when all matches lie before it.
    nearest: (matches) => matches.find(({ number }) => number > selection.slideIndex.value),
    reveal({ slideId, elementId, row, column, part }) {
      selection.selectSlide(slideId)
      if (part === 'notes') showNotes()
      else if (row === undefined || column === undefined) selection.select([elementId], { single: true })
      else selection.selectCells(elementId, row, column)
    },
    highlight: (matches, activeId) =>
      mark(
        // Others have no paragraphs on the slide that could be marked.
        matches
          .filter(({ nodeId, part }) => nodeId === undefined && part === undefined)
          .map(({ id, start, end, text, ...place }) => ({
            ...place,
            startOffset: start,
            text: text.slice(start, end),
            active: id === activeId,
          })),
      ),
    replaceOne: (match, replacement) => (deck.run(replacing([match], replacement)) ? 1 : 0),
    replaceAll(query, replacement) {
      const matches = search(query)
      const replace = (some: readonly DeckMatch[]) => (deck.run(replacing(some, replacement)) ? some.length : 0)
      if (!deck.session.value?.coauthoring) return replace(matches)
      // One by one, so that only those texts are left out in which somebody else is writing.
      const texts = new Map<string, DeckMatch[]>()
      // Matches in one text stay together, because a separate run for each would shift the offsets
      // of the rest.
      for (const match of matches) texts.set(placeOf(match), [...(texts.get(placeOf(match)) ?? []), match])
      // A text whose run is refused adds 0, so the sum tells how many matches were really
      // replaced.
      return Array.from(texts.values(), replace).reduce((sum, count) => sum + count, 0)
    },
    revision: () => deck.revision.value,
  }
}
