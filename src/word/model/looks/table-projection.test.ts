/*
 * Checks how a document's table styles are laid onto its tables: which sizes, weights, paddings
 * and row rules land on which cell, and which objects must stay identical. A small table builder
 * and one shared style feed a helper that runs the whole projection on a blank document. The tests
 * then read the added layout fields from cells and paragraphs, also in nested tables and text
 * boxes. The identity checks matter as much as the values, since results are kept by object.
 */
import { expect, it } from 'vitest'
import type { ParagraphBlock, TableBlock, WordBlock } from '../records/block'
import type { DrawingNode } from '../records/inline'
import { createBlankDocument } from './default-styles'
import type { WordTableStyle } from '../records/style'
import { projectDocumentTableStyles, type TableProjection } from './table-projection'
import { createParagraph } from '../text/text'

/**
 * Each row has one cell with one paragraph, numbered alike: row 1 holds cell c1 and paragraph p1.
 */
const table = (rows: number, more: Partial<TableBlock> = {}): TableBlock => ({
  id: 't',
  type: 'table',
  styleId: 'grid',
  rows: Array.from({ length: rows }, (_, row) => ({
    id: `r${row}`,
    cells: [{ id: `c${row}`, blocks: [createParagraph(`p${row}`)] }],
  })),
  ...more,
})
const style: WordTableStyle = {
  id: 'grid',
  name: 'Grid',
  cellCss: { 'font-size': '9pt' },
  textDefaults: { bold: true },
  allowRowBreakAcrossPages: false,
  regions: [
    { type: 'band1Horizontal', textCss: { 'font-size': '11pt' }, cellCss: { 'padding-top': '2pt' } },
    { type: 'band2Horizontal', textCss: { 'font-size': '12px' } },
  ],
}
/**
 * The default list of styles is made anew for each call, so two calls share no kept results unless
 * they pass the same list.
 */
const project = (blocks: readonly WordBlock[], tableStyles: readonly WordTableStyle[] = [style]) =>
  projectDocumentTableStyles({ ...createBlankDocument('Tables'), blocks, tableStyles })

it('lays sizes, margins and defaults of the style onto cells', () => {
  const [projected] = project([table(3)]).blocks as [TableBlock & TableProjection]
  const paragraphs = projected.rows.map((row) => row.cells[0]!.blocks[0] as TableProjection)
  // Row 0 counts as the header by default and gets the 9pt of the style. Row 1 is the first band
  // with 11pt. Row 2 is the second band, whose 12px isn't in points, so 9 stays.
  expect(paragraphs.map((paragraph) => paragraph.__layoutTableFontSizePt)).toEqual([9, 11, 9])
  expect(paragraphs[0]!.__layoutTableTextFormat).toEqual({ bold: true })
  expect(projected.rows.map((row) => (row.cells[0] as TableProjection).__layoutTableCellMargins)).toEqual([
    undefined,
    { 'padding-top': '2pt' },
    undefined,
  ])
  expect(projected.rows.map((row) => row.allowBreakAcrossPages)).toEqual([false, false, false])
  expect(projected.__layoutTableCellMargins).toMatchObject({ 'font-size': '9pt' })
})

it('says which cells have bold words, since they are wider', () => {
  const headed = { ...style, regions: [{ type: 'firstRow', textCss: { 'font-weight': '700' } }], textDefaults: {} }
  const [projected] = project([table(2, { styleOptions: { headerRow: true } })], [headed as WordTableStyle]).blocks
  const formats = (projected as TableBlock).rows.map(
    (row) => (row.cells[0]!.blocks[0] as TableProjection).__layoutTableTextFormat,
  )
  // Only the header row gets a weight from a region; the second row falls back to the empty text
  // defaults.
  expect(formats).toEqual([{ bold: true }, {}])
})

it('reaches nested tables and leaves rows that say otherwise', () => {
  const outer = table(1)
  const [row] = outer.rows
  const cells = [{ id: 'c', blocks: [table(1, { id: 'inner' }), createParagraph('p')] }]
  const [projected] = project([{ ...outer, rows: [{ ...row!, cells, __docxExplicitAllowRowBreak: true }] }]).blocks as [
    TableBlock,
  ]
  // The row's explicit flag outweighs the style's ban on breaks, so the row keeps its missing
  // value.
  expect(projected.rows[0]!.allowBreakAcrossPages).toBeUndefined()
  const [inner] = projected.rows[0]!.cells[0]!.blocks as [TableBlock]
  expect(inner.rows[0]!.cells[0]!.blocks[0]).toMatchObject({ __layoutTableFontSizePt: 9 })
})

it('keeps what it has nothing for, and its results', () => {
  // No style has the id "none", so neither block changes and the very same document must come
  // back.
  const blocks = [createParagraph('p'), table(1, { styleId: 'none' })]
  const document = { ...createBlankDocument('Plain'), blocks, tableStyles: [style] }
  expect(projectDocumentTableStyles(document)).toBe(document)
  const styled = { ...document, blocks: [table(1)] }
  expect(projectDocumentTableStyles(styled).blocks).toBe(projectDocumentTableStyles(styled).blocks)
})

it('leaves the other cells of a table the same objects when one of them changes', () => {
  const before = table(3)
  const [first, ...others] = before.rows
  const cells = [{ id: 'c0', blocks: [createParagraph('p0', 'typed')] }]
  const after = { ...before, rows: [{ ...first!, cells }, ...others] }
  // Both calls need this one list, because kept cells belong to a projector that is found by the
  // identity of the list.
  const tableStyles = [style]
  const [old, next] = [before, after].map((one) => (project([one], tableStyles).blocks[0] as TableBlock).rows)
  // Rows and table are new objects after the edit, so only the cells are compared.
  expect(next!.map((row, index) => row.cells[0] === old![index]!.cells[0])).toEqual([false, true, true])
})

it('reaches tables in text boxes', () => {
  const element = { id: 'box', kind: 'shape', x: 0, y: 0, width: 90, height: 60, textBlocks: [table(1)] } as const
  const drawing = { id: 'd', type: 'inlineDrawing', elements: [element] } as const
  // The table lies two levels down, in a drawing's element within the paragraph, and each level
  // must be copied on the way.
  const [paragraph] = project([{ ...createParagraph('p'), children: [drawing] }]).blocks as [ParagraphBlock]
  const [boxed] = (paragraph.children[0] as DrawingNode).elements[0]!.textBlocks as [TableBlock]
  expect(boxed.rows[0]!.cells[0]!.blocks[0]).toMatchObject({ __layoutTableFontSizePt: 9 })
})
