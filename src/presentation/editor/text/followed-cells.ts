import { cellAfter, type EditorAction } from '../../model'
import type { DeckSelection } from '../deck-selection'
import type { TextEditing } from './text-editing'
import type { DeckTextPlace, DeckTexts } from './typed-texts'

interface Followers {
  readonly selection: Pick<DeckSelection, 'moveCells'>
  readonly text: Pick<TextEditing, 'relocate'>
  readonly typedTexts: Pick<DeckTexts, 'relocate'>
}

/**
 * Somebody else has inserted or deleted rows and columns of tables: the cell that a person types into or has selected
 * stays the same one.
 */
export function followCells(actions: readonly EditorAction[], { selection, text, typedTexts }: Followers): void {
  if (!actions.some(({ type }) => /^(?:insert|delete)Table/.test(type))) return
  function placeNow<Place extends DeckTextPlace>(place: Place): Place | undefined {
    if (!('elementId' in place) || !place.cell) return place
    const cell = cellAfter(actions, place, place.cell)
    return cell && { ...place, cell }
  }
  typedTexts.relocate(placeNow)
  text.relocate(placeNow)
  selection.moveCells((table, cell) => cellAfter(actions, table, cell))
}
