/*
 * Checks how sizes pulled on the page become sizes in the document, where the two differ: text
 * makes a box higher than its file says, a narrow window shows objects smaller, and words keep a
 * column wide. The tests call the functions directly on small documents built here, without a
 * canvas or a page.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type DrawingNode, type TableBlock } from '@/word/model'
import { columnResizeCommands, drawingResizeCommands, resizeOnPaper, withRoomForText } from './object-requests'

/** A document with a text box that is 40 pixels high in its file, and 80 on the page. */
function documentWithBox() {
  // An exact line of 45 points is 60 pixels, and the margins of 10 above and below bring the box
  // to 80.
  const lineHeightRule = { rule: 'exact', pt: 45 } as const
  const textBlocks = [{ ...createParagraph('line', 'Text'), format: { spaceAfterPt: 0 }, lineHeightRule }]
  const textMargins = { left: 0, right: 0, top: 10, bottom: 10 }
  const place = { id: 'box', kind: 'shape', shapeType: 'rectangle', x: 0, y: 0, width: 100, height: 40 } as const
  const elements = [{ ...place, textFit: 'resize', textMargins, textBlocks }]
  const drawing = { id: 'drawing', type: 'inlineDrawing', widthPx: 100, heightPx: 40, elements } as DrawingNode
  return { ...createBlankDocument('test'), blocks: [{ ...createParagraph('anchor', ''), children: [drawing] }] }
}

test.each([
  ['wider', 200, 80, 40],
  ['lower', 100, 60, 60],
])('a text box that is higher than in the file because of its text is made %s', (_, widthPx, heightPx, expected) => {
  // An unchanged height of 80 counts as not pulled, so the file's 40 stays. Pulled to 60, the
  // height is written as asked. The cast lets the request go without the deltas, which
  // `drawingResizeCommands` doesn't read.
  const request = { nodeId: 'drawing', widthPx, heightPx, fromWidthPx: 100, fromHeightPx: 80 }
  const commands = drawingResizeCommands(documentWithBox(), request as never)
  expect(commands).toMatchObject([
    { format: { widthPx, heightPx: expected } },
    { changes: { width: widthPx, height: expected } },
  ])
})

test('the upper edge of a text box stops at its text, and the lower one stays where it is', () => {
  const pulled = (heightPx: number, deltaY: number) => {
    const request = {
      nodeId: 'drawing',
      widthPx: 100,
      heightPx,
      fromWidthPx: 100,
      fromHeightPx: 80,
      deltaX: 0,
      deltaY,
    }
    const { heightPx: height, deltaY: moved } = withRoomForText(documentWithBox(), request)
    return [height, moved]
  }
  // At 30 the box lacks 50 of the 80 that its text needs, so the height becomes 80 and the edge's
  // 50 shrink to 0. An upward pull has a negative delta and comes back unchanged.
  expect([pulled(30, 50), pulled(100, -20)]).toEqual([
    [80, 0],
    [100, -20],
  ])
})

test.each([
  [
    'narrow window makes smaller changes by the same share',
    { widthPx: 600, heightPx: 400 },
    { widthPx: 500, heightPx: 300 },
  ],
  [
    'window shows as it is gets the size that was pulled',
    { widthPx: 300, heightPx: 200 },
    { widthPx: 250, heightPx: 150 },
  ],
])('an object that a %s', (_, own, expected) => {
  // Shown 300 wide but 600 on paper, the object changes by twice the pull: 250 becomes 500, and
  // 150 becomes 300. With equal widths the request is returned as it is.
  const request = { widthPx: 250, heightPx: 150, fromWidthPx: 300, fromHeightPx: 200 }
  expect(resizeOnPaper({ nodeId: 'picture', deltaX: 0, deltaY: 0, ...request }, own)).toMatchObject(expected)
})

test('a column keeps room for its longest word, so that other programs show it too, and those before it their width', () => {
  const words = ['Day', 'Repairs', 'Note']
  const cells = words.map((word) => ({ id: word, blocks: [createParagraph(`text ${word}`, word)] }))
  const columns = words.map(() => ({ width: '150pt' }))
  const table: TableBlock = { id: 'table', type: 'table', width: '450pt', columns, rows: [{ id: 'row', cells }] }
  // The 5 points asked for lie below the least width of 10, and a result above 30 shows that the
  // word sets the limit. The match also demands a single command, so no other column is resized.
  const commands = columnResizeCommands({ ...createBlankDocument('test'), blocks: [table] }, 'table', 1, 5)
  expect(commands).toMatchObject([{ columnIndex: 1 }])
  expect((commands[0] as { widthPt: number }).widthPt).toBeGreaterThan(30)
})
