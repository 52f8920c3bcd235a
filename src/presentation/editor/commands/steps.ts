import { reconcileUiSlideSelectionHistory } from '@/ui/canvas'
import type { PptxSessionChange } from '../../session'
import { areaAt } from '../cell-range'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import type { TextEditing } from '../text/text-editing'

/** Undoing and doing again, which take people to what changed. */
export function useSteps(deck: DeckBinding, selection: DeckSelection, text: Pick<TextEditing, 'place' | 'begin'>) {
  function step(change: () => PptxSessionChange | undefined, isUndo: boolean) {
    const ids = () => deck.document.value?.slides.map(({ id }) => id) ?? []
    const { value: deckBefore } = deck.document
    const order = ids()
    const before = new Set(order)
    const { value: slideBefore } = selection.slide
    const [{ value: selectedBefore }, { value: selectedFirst }] = [selection.elementIds, selection.elementIdsBefore]
    const { value: typedIn } = text.place
    const done = change()
    if (!done) return
    const brought = ids().filter((id) => !before.has(id))
    const { operations } = done.transaction
    const touched = new Set(operations.flatMap((one) => ('slideId' in one ? [one.slideId] : [])))
    // New slides came behind the one where people were.
    const left = new Set(ids())
    const isGone = isUndo && slideBefore && !left.has(slideBefore.id)
    const origin = isGone ? order.slice(0, order.indexOf(slideBefore.id)).findLast((id) => left.has(id)) : undefined
    // What happened to several slides at once is undone from anywhere.
    const slideId = brought[0] ?? origin ?? (touched.size === 1 ? [...touched][0] : selection.slide.value?.id)
    const next = reconcileUiSlideSelectionHistory(ids(), {
      selectedSlideIds: brought,
      ...(slideId && { primarySlideId: slideId }),
    })
    if (next.primarySlideId && next.primarySlideId !== selection.slide.value?.id)
      selection.selectSlide(next.primarySlideId)
    // What came back or changed is selected, so that people see it.
    const { value: slide } = selection.slide
    const shownIds = new Set(slide?.elements.map(({ id }) => id))
    const changed = operations.flatMap((operation) => {
      if (!('slideId' in operation) || operation.slideId !== slide?.id) return []
      const id =
        'element' in operation ? operation.element.id : 'elementId' in operation ? operation.elementId : undefined
      return id !== undefined && shownIds.has(id) ? [id] : []
    })
    const isSeen = selectedBefore.some((id) => changed.includes(id))
    // Lines that only followed a box aren't chosen with it: dragged along, they would leave the other boxes.
    const thereBefore = new Set(deckBefore?.slides.find(({ id }) => id === slide?.id)?.elements.map(({ id }) => id))
    const returned = changed.filter((id) => !thereBefore.has(id))
    const isFollowing = (id: string) => {
      const element = slide?.elements.find((one) => one.id === id)
      const line = element?.type === 'shape' ? element.connector : undefined
      return [line?.start, line?.end].some((end) => end?.elementId && changed.includes(end.elementId))
    }
    const seen = returned.length ? returned : changed.filter((id) => !isFollowing(id))
    // A new look or size of all slides changes everything on them.
    const isOfDeck = touched.size > 1 || operations.some(({ type }) => type === 'updatePresentation')
    if (changed.length && !isSeen && !isOfDeck && !text.place.value) selection.select(seen)
    // With a copy that is gone people are where they made it.
    else if (slide && slide.id === slideBefore?.id && selectedBefore.length && !selection.elementIds.value.length) {
      selection.select(selectedFirst, { single: true })
    }
    // A row that Tab added has gone with the caret: it was in the last cell before.
    const { value: table } = selection.table
    if (!typedIn?.cell || typedIn.elementId !== table?.id || table.rows[typedIn.cell.row]) return
    const { startRow: row, startColumn: column } = areaAt(table, table.rows.length - 1, table.colWidths.length - 1)
    selection.selectCells(table.id, row, column)
    text.begin({ ...typedIn, cell: { row, column } }, 'end')
  }
  return { undo: () => step(deck.undo, true), redo: () => step(deck.redo, false) }
}
