/*
 * Links the general handling of typed texts to a presentation. A place is resolved to its current
 * text in the document, and a new text becomes the editor action that suits the place: a text
 * element, a table cell, a diagram node or speaker notes. The composable at the end hands both
 * directions over as callbacks. These look at the deck's current document and session on each
 * call, so they keep working when either is replaced.
 */
import { type TypedTexts, useTypedTexts as useTextsOf } from '@/ui/document'
import {
  type CellPlace,
  type EditorAction,
  fittingActions,
  paragraphText,
  type PptxDocument,
  type PptxElement,
  type PptxParagraph,
} from '../../model'
import type { DeckBinding } from '../deck-binding'
import { wholeText } from './text-dom'

/**
 * With neither cell nor node it means the element's own text. If a node is given, it is looked at
 * first and the cell is ignored.
 */
export interface TextPlace {
  readonly slideId: string
  readonly elementId: string
  /** In a table. */
  readonly cell?: CellPlace
  /** In a diagram. */
  readonly nodeId?: string
}

/** What the speaker says to a slide. */
export interface NotesPlace {
  readonly slideId: string
}

/**
 * The two are told apart by whether elementId is present, so notes must not carry that member.
 */
export type DeckTextPlace = TextPlace | NotesPlace

interface DeckWriteOptions {
  /** Further actions of the same step. */
  readonly more?: readonly EditorAction[]
  /** Where the caret stands in the new text. */
  readonly caret?: number
}

/** Texts of slides, their tables, diagrams and notes. */
export type DeckTexts = TypedTexts<DeckTextPlace, DeckWriteOptions>

/**
 * No paragraphs count as one empty paragraph, so the result has at least one entry.
 */
export const textsOf = (paragraphs: readonly PptxParagraph[]) =>
  paragraphs.length ? paragraphs.map(paragraphText) : ['']

/** The paragraphs at a place, if people may change them. */
export function paragraphsAt(
  element: PptxElement | undefined,
  cell: TextPlace['cell'],
): readonly PptxParagraph[] | undefined {
  // Cell and element type must agree: a text element with a cell, or a table without one, has no
  // paragraphs here. Neither has a text element that is locked against editing.
  if (element?.type === 'text' && !cell) return element.locks?.noTextEdit ? undefined : element.paragraphs
  if (element?.type === 'table' && cell) return element.rows[cell.row]?.cells[cell.column]?.text
  return undefined
}

const elementAt = (deck: PptxDocument | undefined, { slideId, elementId }: TextPlace) =>
  deck?.slides.find(({ id }) => id === slideId)?.elements.find(({ id }) => id === elementId)

function textAt(deck: PptxDocument | undefined, place: DeckTextPlace): string | undefined {
  if ('elementId' in place) {
    const element = elementAt(deck, place)
    if (place.nodeId !== undefined) {
      const nodes = element?.type === 'diagram' ? element.diagram?.nodes : undefined
      const node = nodes?.find(({ id }) => id === place.nodeId)
      // A node without text gives an empty string, while undefined means that there is no such
      // node.
      return node && (node.text ?? '')
    }
    const found = paragraphsAt(element, place.cell)
    return found && wholeText(textsOf(found))
  }
  const slide = deck?.slides.find(({ id }) => id === place.slideId)
  // Notes that are missing read as empty; only a missing slide gives undefined.
  return slide && (slide.notes ?? []).map(paragraphText).join('\n')
}

/** The same with all cells of a table: the one that is typed into may have moved. Of a hidden element nobody sees a text. */
export function textAround(deck: PptxDocument, place: DeckTextPlace): string | undefined {
  // Notes belong to no element, so they pass the checks below and are read by textAt.
  const element = 'elementId' in place ? elementAt(deck, place) : undefined
  if (element?.hidden) return undefined
  if (element?.type !== 'table') return textAt(deck, place)
  return element.rows.flatMap(({ cells }) => cells.map(({ text }) => wholeText(textsOf(text)))).join('\n')
}

/**
 * Follows the same order of cases as textAt, so that what is written lands where it was read. The
 * caret goes along only for text elements and cells.
 */
function textAction(place: DeckTextPlace, text: string, caret?: number): EditorAction {
  const { slideId } = place
  if (!('elementId' in place)) return { type: 'updateSpeakerNotes', slideId, text }
  const { elementId, cell, nodeId } = place
  if (nodeId !== undefined) {
    return { type: 'updateSmartArt', slideId, elementId, operation: { type: 'node.update', nodeId, text } }
  }
  // The caret is compared with undefined because 0, the beginning of the text, is a valid place.
  const typed = { slideId, elementId, text, ...(caret !== undefined && { caret }) }
  if (!cell) return { type: 'rewriteSlideText', ...typed }
  return { type: 'updateTableCell', ...typed, rowIndex: cell.row, columnIndex: cell.column }
}

/** What is typed into a presentation, until it has arrived there. */
export const useDeckTexts = (deck: DeckBinding, onGone?: (typed: { readonly to: string }) => void): DeckTexts =>
  useTextsOf<DeckTextPlace, DeckWriteOptions>({
    onGone,
    sharing() {
      const shared = deck.session.value?.coauthoring
      return shared && { isPreparing: shared.isPreparing(), tellRollbacks: shared.tellRefused }
    },
    // Outside a shared session the comparison gives false, so no slide counts as taken.
    isTaken: ({ slideId }) => deck.session.value?.coauthoring?.isTaken(slideId) === true,
    ownSteps: deck.ownSteps,
    textAt: (place) => textAt(deck.document.value, place),
    put(place, text, { more = [], continuesStep = false, caret } = {}) {
      // Only text elements bring fitting actions along; cells, nodes and notes get none.
      const element = 'elementId' in place ? elementAt(deck.document.value, place) : undefined
      const fits = element?.type === 'text' ? fittingActions(place.slideId, element) : []
      // The new text goes first, then the caller's further actions, then the fitting, all in one
      // run.
      const done = deck.run([textAction(place, text, caret), ...more, ...fits], { continuesStep })
      // When the run gives nothing back, an empty message leads to an empty id and any other
      // message to undefined, so the caller can tell the two cases apart.
      return done?.transaction.id ?? (deck.message.value === '' ? '' : undefined)
    },
  })
