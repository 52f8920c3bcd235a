import { type TypedTexts, useTypedTexts as useTextsOf } from '@/ui/document'
import { type EditorAction, paragraphText, type PptxElement, type PptxParagraph } from '../../model'
import type { DeckBinding } from '../deck-binding'
import { wholeText } from './text-dom'

export interface TextPlace {
  readonly slideId: string
  readonly elementId: string
  /** In a table. */
  readonly cell?: { readonly row: number; readonly column: number }
}

/** What the speaker says to a slide. */
export interface NotesPlace {
  readonly slideId: string
}

type DeckTextPlace = TextPlace | NotesPlace

interface DeckWriteOptions {
  /** Further actions of the same step. */
  readonly more?: readonly EditorAction[]
  readonly continuesLast?: boolean
  /** Where the caret stands in the new text. */
  readonly caret?: number
}

/** Texts of slides, their tables and their notes. */
export type DeckTexts = TypedTexts<DeckTextPlace, DeckWriteOptions>

export const textsOf = (paragraphs: readonly PptxParagraph[]) =>
  paragraphs.length ? paragraphs.map(paragraphText) : ['']

/** The paragraphs at a place, if people may change them. */
export function paragraphsAt(
  element: PptxElement | undefined,
  cell: TextPlace['cell'],
): readonly PptxParagraph[] | undefined {
  if (element?.type === 'text' && !cell) return element.locks?.noTextEdit ? undefined : element.paragraphs
  if (element?.type === 'table' && cell) return element.rows[cell.row]?.cells[cell.column]?.text
  return undefined
}

function textAction(place: DeckTextPlace, text: string, caret?: number): EditorAction {
  const { slideId } = place
  if (!('elementId' in place)) return { type: 'updateSpeakerNotes', slideId, text }
  const { elementId, cell } = place
  const typed = { slideId, elementId, text, ...(caret !== undefined && { caret }) }
  if (!cell) return { type: 'rewriteSlideText', ...typed }
  return { type: 'updateTableCell', ...typed, rowIndex: cell.row, columnIndex: cell.column }
}

/** What is typed into a presentation, until it has arrived there. */
export const useDeckTexts = (deck: DeckBinding): DeckTexts =>
  useTextsOf<DeckTextPlace, DeckWriteOptions>({
    sharing() {
      const shared = deck.session.value?.coauthoring
      return shared && { isPreparing: shared.isPreparing(), tellRollbacks: shared.tellRefused }
    },
    isTaken: ({ slideId }) => deck.session.value?.coauthoring?.isTaken(slideId) === true,
    textAt(place) {
      const slide = deck.document.value?.slides.find(({ id }) => id === place.slideId)
      if (!('elementId' in place)) return slide && (slide.notes ?? []).map(paragraphText).join('\n')
      const element = slide?.elements.find(({ id }) => id === place.elementId)
      const found = paragraphsAt(element, place.cell)
      return found && wholeText(textsOf(found))
    },
    put(place, text, { more = [], continuesLast = false, caret } = {}) {
      const done = deck.run([textAction(place, text, caret), ...more], { continuesLast })
      return done?.transaction.id ?? (deck.message.value === '' ? '' : undefined)
    },
  })
