/*
 * Changes an `a:tbl` so that it reads as the wanted table, while reusing the nodes that are there.
 * `writeTable` first settles flags and style, then the grid, the rows and their cells, and the
 * look and text of cells last. Old and wanted rows are paired so that untouched ones keep their
 * markup. That order matters: cells are read again at their new place, under the new style and
 * flags, to see what still differs.
 */
import { isEqual } from '@/schema'
import type { PptxTableCell, PptxTableElement } from '@/presentation/model'
import { CellReader, readTable, readTableFlags, TABLE_FLAGS } from '../read/table'
import { tableStyleOf } from '../read/table-style'
import { type EditableElement, fragment, newElement } from '../xml/editable'
import { emu, fillXml, lineXml } from './markup'
import { type Pair, pairFromEnds } from './pairs'
import { writeParagraphs } from './paragraphs'
import type { PartWriter } from './part-writer'

const FILLS = ['a:noFill', 'a:solidFill', 'a:gradFill', 'a:blipFill', 'a:pattFill', 'a:grpFill']

/**
 * A text body needs at least one paragraph, hence the empty `a:p`.
 */
const newCell = () => fragment('<a:tc><a:txBody><a:bodyPr/><a:lstStyle/><a:p/></a:txBody><a:tcPr/></a:tc>')

/** The elements of a new list: kept, changed or copied ones. Copies get rid of the ids that name just one. */
function paired(
  nodes: readonly EditableElement[],
  pairs: readonly Pair[],
  make: () => EditableElement,
): EditableElement[] {
  // `old` is an index into the nodes. A pair without a node gets a blank one, and an added one
  // with a model gets a copy, so that the model stays in its own place.
  return pairs.map(({ old, kind }) => {
    const node = old === undefined ? undefined : nodes[old]
    if (!node) return make()
    return kind === 'added' ? node.copy().remove('a:extLst') : node
  })
}

function setList(holder: EditableElement, name: string, next: readonly EditableElement[]): void {
  const now = holder.children.filter((one) => one.name === name)
  // Compared by identity: if the same nodes stand in the same order, the holder isn't touched.
  if (now.length === next.length && now.every((one, index) => one === next[index])) return
  const first = holder.children.findIndex((one) => one.name === name)
  const others = holder.children.filter((one) => one.name !== name)
  // The list goes back where its first member stood. With `tblPr`, `tblGrid`, `tr`, `tr` that is
  // index 2, which is also right among the others, as only they stood before it. A list that is
  // new goes before the extension list, or to the end.
  const place = first < 0 ? others.findIndex((one) => one.name === 'a:extLst') : first
  holder.setChildren(others.toSpliced(place < 0 ? others.length : place, 0, ...next))
}

/** Makes an `a:tbl` hold a table. Rows and cells that are there already keep all that isn't asked for. */
export function writeTable(table: EditableElement, wanted: PptxTableElement, part: PartWriter): void {
  const found = readTable(table, part.scope)
  const properties = table.child('a:tblPr') ?? newElement('a:tblPr')
  // The properties have to be the first child of the table.
  if (!table.child('a:tblPr')) table.setChildren([properties, ...table.children])
  for (const [field, attribute] of Object.entries(TABLE_FLAGS)) {
    const value = wanted[field as keyof typeof TABLE_FLAGS]
    // A missing flag and a false one count as the same, so no attribute is written just to say no.
    if (Boolean(found[field as keyof typeof TABLE_FLAGS]) !== Boolean(value))
      properties.set(attribute, value ? '1' : undefined)
  }
  if (found.tableStyleId !== wanted.tableStyleId) {
    if (wanted.tableStyleId) part.save.tableStyles.add(wanted.tableStyleId)
    if (wanted.tableStyleId) properties.put(newElement('a:tableStyleId', {}, [], wanted.tableStyleId))
    else properties.remove('a:tableStyleId')
  }
  writeGrid(table, wanted, found.colWidths)
  writeRows(table, wanted, found.rows)
  writeCells(table, wanted, part)
}

function writeGrid(table: EditableElement, { colWidths }: PptxTableElement, old: readonly number[]): void {
  if (isEqual(colWidths, old)) return
  const grid = table.child('a:tblGrid') ?? newElement('a:tblGrid')
  if (!table.child('a:tblGrid')) table.setChildren([table.children[0]!, grid, ...table.children.slice(1)])
  const nodes = grid.children.filter(({ name }) => name === 'a:gridCol')
  // Columns are reused by index, whichever was removed: going from four to three drops the last
  // node, and the widths are then set on all that remain.
  const columns = colWidths.map((_, index) => nodes[index] ?? newElement('a:gridCol'))
  for (const [index, column] of columns.entries()) column.set('w', emu(colWidths[index]!))
  setList(grid, 'a:gridCol', columns)
}

/**
 * One cell is the default, so 1 and undefined give no attribute, while 3 gives "3".
 */
const span = (count: number | undefined) => (count !== undefined && count > 1 ? String(count) : undefined)

function writeRows(table: EditableElement, wanted: PptxTableElement, found: PptxTableElement['rows']): void {
  const nodes = table.children.filter(({ name }) => name === 'a:tr')
  const rows = paired(nodes, pairFromEnds(found, wanted.rows, isEqual), () => newElement('a:tr'))
  for (const [index, row] of rows.entries()) {
    const { height, cells } = wanted.rows[index]!
    // A copied or blank row isn't among the nodes: the index is -1, `old` is undefined, and the
    // height gets set.
    const old = found[nodes.indexOf(row)]
    if (old?.height !== height) row.set('h', emu(height))
    const present = row.children.filter(({ name }) => name === 'a:tc')
    // With as many cells as before, each column keeps its node even if its content changed.
    // Otherwise cells are paired from the ends, and a new row is compared with the cells of the
    // first row found.
    const pairs =
      old && old.cells.length === cells.length
        ? cells.map((_, column): Pair => ({ old: column, kind: 'changed' }))
        : pairFromEnds(old?.cells ?? found[0]?.cells ?? [], cells, isEqual)
    const next = paired(present, pairs, newCell)
    for (const [column, cell] of next.entries()) {
      const { rowSpan, colSpan, hMerge, vMerge } = cells[column]!
      cell
        .set('rowSpan', span(rowSpan))
        .set('gridSpan', span(colSpan))
        .set('hMerge', hMerge ? '1' : undefined)
        .set('vMerge', vMerge ? '1' : undefined)
    }
    setList(row, 'a:tc', next)
  }
  setList(table, 'a:tr', rows)
}

/** What cells look like depends on their place, so that they are read again where they now stand. */
function writeCells(table: EditableElement, wanted: PptxTableElement, part: PartWriter): void {
  const properties = table.child('a:tblPr')
  const style = tableStyleOf(part.scope.deck.tableStyles, properties?.child('a:tableStyleId')?.text.trim())
  const reader = new CellReader(part.scope, style, readTableFlags(properties))
  const size = { rows: wanted.rows.length, columns: wanted.colWidths.length }
  const rows = table.children.filter(({ name }) => name === 'a:tr')
  // `writeRows` has run, so row and cell indexes agree with those of the wanted table.
  for (const [row, node] of rows.entries()) {
    for (const [column, cell] of node.children.filter(({ name }) => name === 'a:tc').entries()) {
      const place = { ...size, row, column }
      const next = wanted.rows[row]!.cells[column]!
      const now = reader.read(cell, place)
      // A cell that only moved can differ here too, for instance if its new row has another band
      // of the style.
      if (isEqual(now, next)) continue
      writeCellLook(cell, next, now, part)
      const body =
        cell.child('a:txBody') ?? cell.insert(fragment('<a:txBody><a:bodyPr/><a:lstStyle/><a:p/></a:txBody>'))
      writeParagraphs(body, next.text, reader.cascade(cell, place), part)
    }
  }
}

const INSETS = [
  ['left', 'marL'],
  ['right', 'marR'],
  ['top', 'marT'],
  ['bottom', 'marB'],
] as const

const EDGES = [
  ['left', 'a:lnL'],
  ['right', 'a:lnR'],
  ['top', 'a:lnT'],
  ['bottom', 'a:lnB'],
  ['diagonalDown', 'a:lnTlToBr'],
  ['diagonalUp', 'a:lnBlToTr'],
] as const

function writeCellLook(cell: EditableElement, wanted: PptxTableCell, now: PptxTableCell, part: PartWriter): void {
  const properties = cell.ensure('a:tcPr')
  for (const [side, attribute] of INSETS) {
    const value = wanted.padding?.[side]
    // Only a given inset is written, and only if it is off by more than 0.0006: 9.6003 against 9.6
    // leaves the attribute alone, so mere rounding changes nothing.
    if (value !== undefined && Math.abs(value - (now.padding?.[side] ?? 0)) > 0.0006)
      properties.set(attribute, emu(value))
  }
  const { verticalAlign, anchorCenter, textDirection, horizontalOverflow } = wanted
  // The file's word for the middle is `ctr`; the other values go through as they are.
  if (now.verticalAlign !== verticalAlign) properties.set('anchor', verticalAlign === 'mid' ? 'ctr' : verticalAlign)
  if (now.anchorCenter !== anchorCenter) properties.set('anchorCtr', anchorCenter ? '1' : undefined)
  if (now.textDirection !== textDirection) properties.set('vert', textDirection)
  if (now.horizontalOverflow !== horizontalOverflow) properties.set('horzOverflow', horizontalOverflow)
  for (const [edge, name] of EDGES) {
    const border = wanted.borders?.[edge]
    if (isEqual(now.borders?.[edge], border)) continue
    properties.put(fragment(lineXml(name, border, wanted.themeRefs, `borders.${edge}`)))
  }
  // The theme reference counts as well: the same colour by another reference is a change.
  const isSameFill =
    now.fill === wanted.fill &&
    now.themeRefs?.fill === wanted.themeRefs?.fill &&
    isEqual(now.fillGradient, wanted.fillGradient)
  if (isSameFill) return
  // Cell properties may hold just one fill, so whatever kind was there goes first.
  properties.remove(...FILLS)
  const { fill, fillGradient } = wanted
  // A gradient wins over a plain colour. With neither, a record of type `none` is still written
  // rather than the fill being left out.
  const record = fillGradient
    ? ({ type: 'gradient', gradient: fillGradient } as const)
    : fill
      ? ({ type: 'solid', color: fill } as const)
      : ({ type: 'none' } as const)
  const paths = { color: 'fill', gradient: 'fillGradient' }
  properties.insert(fragment(fillXml(record, wanted.themeRefs, paths, (image) => part.relateMedia(image))))
}
