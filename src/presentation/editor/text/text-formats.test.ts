/*
 * Turning text to run from the right also turns the table itself, but only when the selection
 * covers all of its cells. Each case runs the resulting actions on a fixture deck and reads the
 * table back.
 */
import { expect, test } from 'vitest'
import { ref } from 'vue'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import type { EditorAction } from '../../model'
import type { CellRange } from '../cell-range'
import type { DeckBinding } from '../deck-binding'
import type { DeckSelection } from '../deck-selection'
import type { TextEditing } from './text-editing'
import { useTextFormats } from './text-formats'

/**
 * Ends are inclusive, so `endColumn: 1` covers both columns of the single row.
 */
const first = { startRow: 0, endRow: 0, startColumn: 0, endColumn: 0 }

test.each<[chosen: string, cells: CellRange | undefined, isTurned: boolean]>([
  ['a whole table', undefined, true],
  ['all of its cells', { ...first, endColumn: 1 }, true],
  ['one of its cells', first, false],
])('%s runs from the right', (_, cells, isTurned) => {
  const deck = Deck.create()
  const slideId = '256'
  deck.run({ type: 'addTable', slideId, values: [['يوم', '9.50']], x: 0, y: 0, width: 600, height: 60 })
  const table = ref(deck.element('table'))
  const run = (actions: readonly EditorAction[]) => {
    deck.run(...actions)
    table.value = deck.element('table')
  }
  // `place` stays empty because a text being typed into would rule out the whole table.
  const formats = useTextFormats(
    { isEditable: ref(true), run } as unknown as DeckBinding,
    { elements: ref([table.value]), table, cells: ref(cells), slide: ref({ id: slideId }) } as unknown as DeckSelection,
    { place: ref(), range: ref(), nextStyle: ref({}), flush() {}, focus() {} } as unknown as TextEditing,
  )
  // For one cell `isTurned` reads its paragraph's `rtl`, so it holds even while the table's own
  // flag stays off.
  formats.turn(true)
  expect(formats.isTurned.value).toBe(true)
  expect(table.value.rightToLeft ?? false).toBe(isTurned)
  formats.turn(false)
  expect(table.value.rightToLeft ?? false).toBe(false)
})
