/*
 * Lays out one page with the real paginator and reads from its content height whether a table
 * stands beside a picture that hangs down from the paragraph above, or below it.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type InlineNode, type TableBlock, type WordBlock } from '@/word/model'
import { WordPaginator } from './paginator'

/** A table of three rows, each 20 pixels high. */
const table = (widthPx: number): TableBlock => ({
  id: 'table',
  type: 'table',
  columns: [{ width: widthPx }],
  autoFit: 'fixed',
  cellPaddingPt: 0,
  borderPreset: 'none',
  rows: [0, 1, 2].map((row) => ({
    id: `row${row}`,
    heightRule: 'exact',
    height: 20,
    cells: [{ id: `cell${row}`, blocks: [createParagraph(`text${row}`, 'Text')] }],
  })),
})

// The column is 300 - 2 * 20 = 260 wide; the picture takes 160 to 260 of it, from 40 to 80 below
// the paragraph's top. The line of text is 15pt = 20 pixels high. A table 100 wide fits at the
// left and ends at 20 + 60 = 80. One 250 wide would run into the picture, so it begins at 80 and
// ends at 140.
test.each([
  ['a narrow one stands beside it', 100, 80],
  ['a wide one stands below it as a whole', 250, 140],
])('a picture reaches the second row of the table below its paragraph: %s', (_, widthPx, height) => {
  const picture = {
    id: 'picture',
    type: 'inlinePicture',
    wrap: 'square',
    widthPx: 100,
    heightPx: 40,
    horizontalPosition: { relativeTo: 'column', offsetPx: 160 },
    verticalPosition: { relativeTo: 'paragraph', offsetPx: 40 },
  } as InlineNode
  const anchor = createParagraph('anchor', 'Text')
  const lineHeightRule = { rule: 'exact', pt: 15 } as const
  const blocks: WordBlock[] = [
    { ...anchor, lineHeightRule, format: { spaceAfterPt: 0 }, children: [picture, ...anchor.children] },
    table(widthPx),
  ]
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const sections = [{ id: 'section', pageSize: { width: 300, height: 400 }, pageMargins }]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument('test'), blocks, sections })
  expect(page!.estimatedContentHeightPx).toBe(height)
})
