import type { CellNow } from '../../model'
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
export function followCells(cellNow: CellNow, { selection, text, typedTexts }: Followers): void {
  function placeNow<Place extends DeckTextPlace>(place: Place): Place | undefined {
    if (!('elementId' in place) || !place.cell) return place
    const cell = cellNow(place, place.cell)
    return cell && { ...place, cell }
  }
  typedTexts.relocate(placeNow)
  text.relocate(placeNow)
  selection.moveCells(cellNow)
}
