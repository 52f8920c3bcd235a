import type { TextIn } from '@/ui/base'
import { paragraphText, type PptxElement, type PptxParagraph } from '../../model'
import { centimetres } from '../inspectors/number-field'
import { isOneCell } from '../cell-range'
import type { DeckSelection } from '../deck-selection'

type Translate = (key: TextIn<'pptx.stage'>, values?: Readonly<Record<string, unknown>>) => string

/** Longer texts are read in the text itself. */
const LONGEST = 200

const textOf = (paragraphs: readonly PptxParagraph[]) =>
  paragraphs.map(paragraphText).join(' ').trim().slice(0, LONGEST)

/** By what people know an element: its name, and what it says. */
function spokenName(element: PptxElement): string {
  const text = element.type === 'text' ? textOf(element.paragraphs) : ''
  return [element.name || element.type, text || element.description || element.title].filter(Boolean).join(', ')
}

/** What a screen reader says of the selected elements; empty for none. */
export function spokenSelection(
  { elements, table, cells }: Pick<DeckSelection, 'elements' | 'table' | 'cells'>,
  t: Translate,
): string {
  const [only, another] = elements.value
  if (!only) return ''
  if (another) return t('selectedMany', { count: elements.value.length })
  if (!table.value || !cells.value) return t('selected', { name: spokenName(only) })
  const { startRow, startColumn, endRow, endColumn } = cells.value
  const first = { row: startRow + 1, column: startColumn + 1 }
  if (!isOneCell(table.value, cells.value)) {
    return t('selectedCells', { ...first, lastRow: endRow + 1, lastColumn: endColumn + 1 })
  }
  const text = textOf(table.value.rows[startRow]?.cells[startColumn]?.text ?? [])
  return [t('selectedCell', first), text].filter(Boolean).join(', ')
}

/** Where the only selected element stands. */
export function spokenPlace([only, another]: readonly PptxElement[], t: Translate): string {
  return only && !another ? t('place', { x: centimetres(only.x), y: centimetres(only.y) }) : ''
}
