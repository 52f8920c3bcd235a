/*
 * Carries a new size of a shape into its file element. Both sets of computed cells are compared,
 * first the shape's single cells, then the rows of sections that can depend on size, and only
 * values that differ are written. A row the element lacks is created on the way, so inherited
 * values get an entry of their own.
 */
import { type EditableElement, newEditableElement, tag } from '@/ooxml'
import { numberOf, type ShapeCells } from '../sheet/shape-cells'
import { formulaOf } from '../sheet/shape-cells'
import { setCell, type SheetEditor } from './sheet-editor'

const BLOCK_CELLS = [
  'LocPinX',
  'LocPinY',
  'TxtPinX',
  'TxtPinY',
  'TxtWidth',
  'TxtHeight',
  'TxtLocPinX',
  'TxtLocPinY',
  'ImgWidth',
  'ImgHeight',
  'ImgOffsetX',
  'ImgOffsetY',
]
const SIZED_SECTION = /^(?:Geometry\d+|Connection|Control|Scratch)$/

/**
 * A shape has another size, `next` being its cells there: whatever formulas derive from it gets new values, also where
 * they were inherited.
 * `keepsOutline` is for shapes whose outline is written anew.
 */
export function resizeCells(editor: SheetEditor, cells: ShapeCells, next: ShapeCells, keepsOutline: boolean): void {
  for (const name of BLOCK_CELLS) {
    const [before, after] = [cells.numberAt('', '', name), next.numberAt('', '', name)]
    // A cell missing on either side, or equal within 1e-9, gets no entry and goes on inheriting.
    if (before === undefined || after === undefined || Math.abs(before - after) < 1e-9) continue
    // setCell takes the formula away when the value changes and none is passed, so the shape's own
    // goes along; 'Inh' stands in where it has none.
    editor.set(name, after, { formula: formulaOf(cells.sheet.cells.get(name)) ?? 'Inh' })
  }
  for (const section of cells.sectionNames()) {
    if (!SIZED_SECTION.test(section) || (keepsOutline && section.startsWith('Geometry'))) continue
    for (const row of cells.rows(section)) {
      for (const name of cells.rowCellNames(section, row.key)) {
        const [before, after] = [cells.numberAt(section, row.key, name), next.numberAt(section, row.key, name)]
        if (before === undefined || after === undefined || Math.abs(before - after) < 1e-9) continue
        const own = cells.sheet.sections.get(section)?.rows.get(row.key)?.cells.get(name)
        const owner = rowPiece(editor, section, row.key, row.type)
        setCell(owner, name, after, { formula: formulaOf(own) ?? 'Inh' })
      }
    }
  }
}

function rowPiece(editor: SheetEditor, key: string, row: string, type: string | undefined): EditableElement {
  // 'Geometry2' gives the name Geometry and index 2; 'Connection' stays whole and gets no IX.
  const [, name = key, index] = /^(Geometry)(\d+)$/.exec(key) ?? []
  const section =
    editor.section(name, index === undefined ? undefined : Number(index)) ??
    editor.addSection(tag('Section', { N: name, IX: index }))
  const by = /^\d+$/.test(row) ? 'IX' : 'N'
  const known = section.child('Row', by, row)
  if (known) return known
  const made = newEditableElement('Row', { T: type, [by]: row })
  // Rows of outlines stand in their order.
  const rows = section.all('Row')
  const later = by === 'IX' ? rows.findIndex((one) => (numberOf(one.attributes.IX) ?? 0) > Number(row)) : -1
  if (later < 0) return section.insert(made)
  // The place is looked up among all children, as the section may hold more than rows.
  const others = section.children
  const place = others.indexOf(rows[later]!)
  section.setChildren([...others.slice(0, place), made, ...others.slice(place)])
  return made
}
