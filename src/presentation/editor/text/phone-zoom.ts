import { nextTick, onScopeDispose, watch } from 'vue'
import type { DeckBinding } from '../deck-binding'
import type { StageView } from '../stage/stage-view'
import type { TextEditing } from './text-editing'

/** Of letters on the screen, in pixels: nearer than that, only more of the slide leaves the screen. */
const LEGIBLE = 18

/** Between a press that ends typing in one text and the beginning in the next, in milliseconds. */
const PRESS = 300

/** Letters on a whole slide are too small to be typed on phones: the text that has the caret comes closer. */
export function usePhoneZoom(deck: DeckBinding, view: StageView, text: TextEditing, isPhone: () => boolean): void {
  let wasFitted = false
  let leaving: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(leaving))
  watch(text.place, async (place, before) => {
    if (!isPhone()) return
    if (!place) {
      // Whoever goes on in the next text finds its letters where they were pressed.
      leaving = setTimeout(() => {
        leaving = undefined
        if (wasFitted) view.fit()
      }, PRESS)
      return
    }
    if (!before && leaving === undefined) wasFitted = view.isFitted.value
    clearTimeout(leaving)
    leaving = undefined
    const slide = deck.document.value?.slides.find(({ id }) => id === place.slideId)
    const element = slide?.elements.find(({ id }) => id === place.elementId)
    const { value: scroller } = view.scroller
    if (!element || !scroller) return
    // A column beside the cell stays in sight.
    const column = place.cell && element.type === 'table' ? element.colWidths[place.cell.column] : undefined
    const width = column === undefined ? element.width : 2 * column
    const line = scroller.querySelector('[data-editor-editing] p')
    const letters = line ? parseFloat(getComputedStyle(line).fontSize) : LEGIBLE
    const closer = 100 * Math.min(1.1, (scroller.clientWidth - 32) / Math.max(1, width), LEGIBLE / letters)
    if (closer <= view.zoom.value * 1.15) return
    view.setZoom(closer)
    await nextTick()
    const field = scroller.querySelector('[data-editor-editing]')
    field?.scrollIntoView({ block: 'center', inline: 'center' })
    const table = field?.closest('table')
    const fits = table && table.getBoundingClientRect().width <= scroller.clientWidth
    if (fits) table.scrollIntoView({ block: 'nearest', inline: 'center' })
  })
}
