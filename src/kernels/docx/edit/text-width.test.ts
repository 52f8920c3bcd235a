/*
 * Checks that a picture too wide for its place is narrowed to the room in a table cell, which is
 * the line's width less the other columns and the cell's padding.
 */
import { expect, test } from 'vitest'
import { type ParagraphBlock, type PictureNode, type TableBlock, walkInlineNodes } from '@/word/model'
import { body, openDocument, run } from '../document.fixture'

test('a picture in a table that is as wide as its words leaves room for the columns beside it', () => {
  const cells = ['Room', '42'].map((text) => `<w:tc>${body(text)}</w:tc>`).join('')
  const grid = '<w:tblGrid><w:gridCol w:w="1500"/><w:gridCol w:w="3000"/></w:tblGrid>'
  const kernel = openDocument(`${body('One')}<w:tbl>${grid}<w:tr>${cells}</w:tr></w:tbl>`)
  kernel.registerMedia('wide', { bytes: new Uint8Array(1), mimeType: 'image/png', size: { width: 4000, height: 1000 } })
  const widthAt = (blockId: string) => {
    run(kernel, { type: 'picture.insert', id: blockId + 'p', at: { blockId, offset: 0 }, assetId: 'wide' })
    let found: PictureNode | undefined
    walkInlineNodes(kernel.document.blocks, (node) => void (node.id === blockId + 'p' && (found = node as PictureNode)))
    return found!.widthPx!
  }
  const [line, table] = kernel.document.blocks as [ParagraphBlock, TableBlock]
  const inCell = widthAt(table.rows[0]!.cells[0]!.blocks[0]!.id)
  // The second column's 3000 twips are 200 px at 15 twips to the pixel, and 5.4 pt of padding is
  // 7.2 px on either side. The page's own width cancels out.
  expect(widthAt(line.id) - inCell).toBeCloseTo(200 + 2 * 7.2, 0)
})
