/*
 * Works out what a table style gives to each cell and carries cells from one such look to another.
 * `tableLooks` prepares a reader once per table and returns a function from place to look.
 * `relookedCell` compares a cell with the look it had: values equal to the old look follow the new
 * one, and others count as the cell's own and stay.
 */
import { isEqual } from '@/schema'
import type { PptxDocument, PptxParagraph, PptxRunStyle, PptxTable, PptxTableCell } from '@/presentation/model'
import { CellReader } from '../read/table'
import { tableStyleOf } from '../read/table-style'
import { plainRunStyle, scopeOfDeck } from './deck-styles'

/** What a table's style gives to one cell. */
export interface CellLook {
  readonly cell: PptxTableCell
  readonly run: PptxRunStyle
}

/** The looks that a table's style gives to its cells, by their place. */
export function tableLooks(
  table: Omit<PptxTable, 'rows'> & { readonly rows: { readonly length: number } },
  deck: PptxDocument,
) {
  const scope = scopeOfDeck(deck)
  const style = tableStyleOf(scope.deck.tableStyles, table.tableStyleId)
  const reader = new CellReader(scope, style, table)
  const plain = plainRunStyle(deck)
  const size = { rows: table.rows.length, columns: table.colWidths.length }
  // No cell is handed to the reader, so the table needs only its number of rows, not their
  // content.
  return (row: number, column: number): CellLook => {
    const place = { ...size, row, column }
    return { cell: reader.read(undefined, place), run: reader.runStyle(place, plain) }
  }
}

const RUN_FIELDS = ['bold', 'italic', 'color', 'fontFamily'] as const

type Fields = Record<string, unknown>

function followed<T extends object>(record: T, names: readonly string[], before: object, after: object): T {
  const next: Fields = { ...(record as Fields) }
  const refs: Record<string, string> = { ...(next.themeRefs as Record<string, string>) }
  const [old, wanted] = [before as Fields, after as Fields]
  for (const name of names) {
    // A value that differs from the old look is the cell's own. If the style made text bold and a
    // run is not, the run stays as it is.
    if (!isEqual(next[name], old[name]) || isEqual(old[name], wanted[name])) continue
    // What the new style leaves out or turns off is removed, not stored as `false`.
    if (wanted[name] === undefined || wanted[name] === false) delete next[name]
    else next[name] = wanted[name]
    // The theme reference must change with its value, or the field would still name the old theme
    // colour or font.
    const ref = (wanted.themeRefs as Record<string, string> | undefined)?.[name]
    if (ref) refs[name] = ref
    else delete refs[name]
  }
  if (Object.keys(refs).length > 0) next.themeRefs = refs
  else delete next.themeRefs
  return next as T
}

/** A cell that comes to another place or under another style: what the style gave it changes, the rest stays. */
export function relookedCell(cell: PptxTableCell, before: CellLook, after: CellLook): PptxTableCell {
  const painted = followed(cell, ['fill', 'fillGradient'], before.cell, after.cell)
  const borders: Fields = { ...painted.borders }
  const refs: Record<string, string> = { ...painted.themeRefs }
  for (const edge of ['left', 'top', 'right', 'bottom'] as const) {
    // Each edge is compared by itself, so one border set by hand stays while the other three
    // follow the style.
    if (!isEqual(borders[edge], before.cell.borders?.[edge])) continue
    if (after.cell.borders?.[edge]) borders[edge] = after.cell.borders[edge]
    else delete borders[edge]
    const ref = after.cell.themeRefs?.[`borders.${edge}.color`]
    if (ref) refs[`borders.${edge}.color`] = ref
    else delete refs[`borders.${edge}.color`]
  }
  // Borders and references are taken out first, so that empty records are left off instead of the
  // old ones coming through.
  const { borders: _, themeRefs: __, ...rest } = painted
  // Serves runs and the style at a paragraph's end alike; other fields of a run, such as its text,
  // are not touched.
  const run = <T extends PptxRunStyle>(style: T) => followed(style, RUN_FIELDS, before.run, after.run)
  return {
    ...rest,
    ...(Object.keys(borders).length > 0 && { borders }),
    ...(Object.keys(refs).length > 0 && { themeRefs: refs }),
    text: cell.text.map((paragraph): PptxParagraph => ({
      ...paragraph,
      runs: paragraph.runs.map(run),
      ...(paragraph.endRunStyle && { endRunStyle: run(paragraph.endRunStyle) }),
    })),
  }
}
