/*
 * Checks where objects, framed paragraphs, tables and text boxes end up, mostly by paginating
 * small documents and reading the places and heights of the result. Some tests ask the helpers for
 * text boxes and section heights directly. Texts mostly have an exact line height of 15 points,
 * which is 20 pixels, so the expected numbers can be added up by hand and don't depend on fonts.
 * Places counted from the page include its upper margin, while content heights and the exclusions
 * of a block don't.
 */
import { expect, test } from 'vitest'
import {
  createBlankDocument,
  createParagraph,
  type DrawingNode,
  type InlineNode,
  type ParagraphBlock,
  type PictureNode,
  type TableBlock,
  type WordBlock,
} from '@/word/model'
import type { LayoutPiece } from '../piece'
import { sidesAroundText } from '../rules/text-room'
import { drawingAsShown, textFitAfter, withRoomForTexts } from './grown-boxes'
import { WordPaginator } from './paginator'
import { heightWithout } from './section-without'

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

/**
 * The defaults hang it on its paragraph: `right` counts from the column and `down` from the top of
 * the paragraph. It is 40 pixels high unless a test spreads it and sets another height.
 */
const picture = (widthPx: number, right: number, down: number) =>
  ({
    id: 'picture',
    type: 'inlinePicture',
    wrap: 'square',
    widthPx,
    heightPx: 40,
    horizontalPosition: { relativeTo: 'column', offsetPx: right },
    verticalPosition: { relativeTo: 'paragraph', offsetPx: down },
  }) as InlineNode

/** A line 20 pixels high, with objects that hang on it. */
const lineOfText = (id: string, ...objects: InlineNode[]): WordBlock => {
  // The objects go in front of the text, so they are anchored at the start of the line.
  const { children, ...rest } = createParagraph(id, 'Text')
  const lineHeightRule = { rule: 'exact', pt: 15 } as const
  return { ...rest, lineHeightRule, format: { spaceAfterPt: 0 }, children: [...objects, ...children] }
}

/**
 * The paper is 300 by 400 with margins of 20, which leaves the text 260 by 360. A place on the
 * page is therefore 20 more than the same place in the text. Without an index the first page is
 * returned.
 */
function pageOf(blocks: readonly WordBlock[], index = 0) {
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const sections = [{ id: 'section', pageSize: { width: 300, height: 400 }, pageMargins }]
  return new WordPaginator().paginate({ ...createBlankDocument('test'), blocks, sections })[index]!
}

// The picture covers 40 to 80, while the table would begin at 20 and have its second row at 40. It
// leaves 160 of the 260 at its left. A table of 100 fits there and ends at 20 + 60 = 80; one of
// 250 doesn't, so all of its rows move below the picture and end at 80 + 60 = 140, the first row
// included, although that alone would have had room above.
test.each([
  ['a narrow one stands beside it', 100, 80],
  ['a wide one stands below it as a whole', 250, 140],
])('a picture reaches the second row of the table below its paragraph: %s', (_, widthPx, height) => {
  const page = pageOf([lineOfText('anchor', picture(100, 160, 40)), table(widthPx)])
  expect(page.estimatedContentHeightPx).toBe(height)
})

// The framed paragraph is 40 high. Two lines of 20 beside it end where it ends, at 40; below it
// they end at 80. Widths are in twentieths of a point: 1500 is 100 pixels and leaves room for
// text, while 3900 is 260, the whole width of the text, so that paragraph is no float and has no
// side.
test.each([
  ['a capital', { 'w:dropCap': 'drop', 'w:lines': '2' }, 'left'],
  ['a note at the right', { 'w:w': '1500', 'w:vAnchor': 'text', 'w:xAlign': 'right' }, 'right'],
  ['not a frame as wide as the text', { 'w:w': '3900', 'w:vAnchor': 'text' }, undefined],
])('text stands beside the paragraph in its frame: %s', (_, frame, side) => {
  const framed = { ...lineOfText('framed'), __frame: frame, lineHeightRule: { rule: 'exact', pt: 30 } } as WordBlock
  const { blocks, estimatedContentHeightPx } = pageOf([framed, lineOfText('one'), lineOfText('two')])
  expect([blocks[0]!.__layoutPageTableFloatSide, estimatedContentHeightPx]).toEqual([side, side ? 40 : 80])
})

// The capital is 40 high and would begin at 40 on the page, below the first line. The first photo
// covers 20 to 90 there, so the capital moves right to 20 + 100 = 120, and the text keeps 100 + 32
// free. The second begins at 90, below the capital, which stays at the edge with its own 32. The
// third covers 60 to 100 and leaves only 10 beside it, so the capital goes down to 100 and the
// text has the full 260 blocked at its top.
test.each([
  ['next to a picture that stands beside them', [100, -20], { left: 120, top: 40 }, 132],
  ['above one that hangs down further, at the edge', [100, 70], { left: 20, top: 40 }, 32],
  ['below one that leaves them no room', [250, 40], { left: 20, top: 100 }, 260],
])('a capital stands with its text %s', (_, [widthPx, down], expected, reach) => {
  const frame = { 'w:dropCap': 'drop', 'w:lines': '2' }
  const capital = { ...lineOfText('capital'), __frame: frame, lineHeightRule: { rule: 'exact', pt: 30 } } as WordBlock
  // A negative value stands for a photo that begins with the first line. It is made 70 high so
  // that it reaches past the whole capital.
  const verticalPosition = { relativeTo: 'page', offsetPx: 20 + Math.max(0, down!) }
  const photo = { ...picture(widthPx!, 0, 0), heightPx: down! < 0 ? 70 : 40, verticalPosition } as InlineNode
  const [, placed, text] = pageOf([lineOfText('above', photo), capital, lineOfText('text')]).blocks as LayoutPiece[]
  expect(placed!.__layoutPlace).toMatchObject(expected)
  // Only what lies beside the top of the text counts, not what begins further down.
  const beside = text!.__layoutPageExclusions!.filter(({ top, bottom }) => top <= 0 && bottom > 0)
  expect(Math.max(...beside.map(({ width }) => width))).toBe(reach)
})

// The banner is 280 wide in a text of 260 and 40 high. If the line broke before it, an empty line
// would be added above and the height would pass 50. The object in front of the text takes no room
// in the line and must not cause such a break either.
test.each([
  ['in the text', []],
  ['behind an object that lies on it', [{ ...picture(30, 0, 0), id: 'logo', wrap: 'inFrontText' } as InlineNode]],
])('a banner wider than the text takes one line: %s', (_, before) => {
  const banner = { ...picture(280, 0, 0), wrap: 'inline' } as InlineNode
  const paragraph = { ...createParagraph('banner'), format: { spaceAfterPt: 0 }, children: [...before, banner] }
  expect(pageOf([paragraph]).estimatedContentHeightPx).toBeLessThan(50)
})

// Eighteen lines of 20 fill the 360 of the first page, so the heading opens the second.
test('at the top of a page, where no room is left above a heading, a table stands below what hangs from the heading', () => {
  const heading = lineOfText('heading', picture(250, 0, 30)) as ParagraphBlock
  const lines = Array.from({ length: 18 }, (_, index) => lineOfText(`line${index}`))
  // The 12 points above the heading are dropped at the top of the page. Its picture then covers 30
  // to 70, and the table, too wide for the 10 pixels beside it, begins at 70 and ends at 130.
  // Counting the dropped space would put the end lower.
  const page = pageOf([...lines, { ...heading, format: { ...heading.format, spaceBeforePt: 12 } }, table(250)], 1)
  expect(page.estimatedContentHeightPx).toBe(130)
})

// The picture covers 100 to 140 over the full width. The table fits above it from 20 to 80, and
// the next line from 80 to 100. The last line finds no room there and goes from 140 to 160.
test('a wide table stands above a picture that hangs down from the paragraph before it', () => {
  const anchor = lineOfText('anchor', picture(260, 0, 100))
  const page = pageOf([anchor, table(250), lineOfText('above'), lineOfText('below')])
  // The browser would lead the table below it if it hung from its paragraph.
  const [shown] = page.blocks as ParagraphBlock[]
  // The 100 below the paragraph become 20 + 100 = 120 on the page.
  expect(shown!.children[0]).toMatchObject({ verticalPosition: { relativeTo: 'page', offsetPx: 120 } })
  // Only the last line has to know of the picture; the blocks above it end before it begins.
  const told = page.blocks.map((block) => (block as LayoutPiece).__layoutPageExclusions?.length ?? 0)
  expect([told, page.estimatedContentHeightPx]).toEqual([[0, 0, 0, 1], 160])
})

// The upper object covers 30 to 70 of the text over the full width. The second paragraph begins at
// 20, and its own picture from 20 to 60 overlaps that. The picture must neither move below the
// upper object nor be pushed aside.
test('a picture keeps its place below a text box that lies on it', () => {
  const picture = (id: string, offsetPx: number) =>
    ({
      id,
      type: 'inlinePicture',
      wrap: 'square',
      widthPx: 260,
      heightPx: 40,
      horizontalPosition: { relativeTo: 'column', offsetPx: 0 },
      verticalPosition: { relativeTo: 'paragraph', offsetPx },
    }) as InlineNode
  const paragraph = (id: string, node: InlineNode): WordBlock => {
    const anchor = createParagraph(id, 'Text')
    const lineHeightRule = { rule: 'exact', pt: 15 } as const
    return { ...anchor, lineHeightRule, format: { spaceAfterPt: 0 }, children: [node, ...anchor.children] }
  }
  const blocks = [paragraph('above', picture('box', 30)), paragraph('below', picture('picture', 0))]
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const sections = [{ id: 'section', pageSize: { width: 300, height: 400 }, pageMargins }]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument('test'), blocks, sections })
  const [, below] = page!.blocks as ParagraphBlock[]
  // It begins where its paragraph does: below the first line.
  expect(below!.children[0]).toMatchObject({ verticalPosition: { relativeTo: 'page', offsetPx: 40 } })
})

// The column is 240 wide. The first picture hangs from 80 to 120 at the left, the second stands
// from 20 to 60 in the next paragraph. At the same side they get in each other's way. At 140 with
// a width of 100 both fit exactly, as 100 + 140 is 240, and no exclusions are needed. A width of
// 180 leaves only 60 for the 100 of the first.
test.each([
  ['at the same side', 0, 100, 2],
  ['at the other side, with room for both', 140, 100, 0],
  ['at the other side, wider than what is left', 60, 180, 2],
])('an object that hangs down from a paragraph leaves the next ones room for theirs: %s', (_, x, widthPx, count) => {
  const paragraph = (id: string, left: number, width: number, top: number): WordBlock => {
    const anchor = createParagraph(id, 'Text')
    const picture = {
      id: `in ${id}`,
      type: 'inlinePicture',
      wrap: 'square',
      widthPx: width,
      heightPx: 40,
      horizontalPosition: { relativeTo: 'column', offsetPx: left },
      verticalPosition: { relativeTo: 'paragraph', offsetPx: top },
    } as InlineNode
    const lineHeightRule = { rule: 'exact', pt: 15 } as const
    return { ...anchor, lineHeightRule, format: { spaceAfterPt: 0 }, children: [picture, ...anchor.children] }
  }
  // Only the second picture varies; the first one hangs 80 below its paragraph in each case.
  const blocks = [paragraph('hanging', 0, 100, 80), paragraph('high', x, widthPx, 0)]
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const sections = [{ id: 'section', pageSize: { width: 280, height: 400 }, pageMargins }]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument('test'), blocks, sections })
  const told = page!.blocks.map((block) => (block as LayoutPiece).__layoutPageExclusions?.length ?? 0)
  // Each paragraph keeps it free for itself.
  expect(told).toEqual([count, count])
})

// The column is 240 wide and starts at 20. The hanging picture takes its last 60 pixels, from 0 to
// 60 of the text. The other takes 160 at the left and begins with the second paragraph at 20, so
// only 20 pixels remain between the two, too few for text.
test('text stands below a picture that leaves it no room beside one that hangs down at the other side', () => {
  const paragraph = (id: string, place: object): WordBlock => {
    const anchor = createParagraph(id, 'Text')
    const picture = { id: `in ${id}`, type: 'inlinePicture', wrap: 'square', ...place } as InlineNode
    const lineHeightRule = { rule: 'exact', pt: 15 } as const
    return { ...anchor, lineHeightRule, format: { spaceAfterPt: 0 }, children: [picture, ...anchor.children] }
  }
  const onPage = (offsetPx: number) => ({ relativeTo: 'page', offsetPx })
  const hanging = { widthPx: 60, heightPx: 60, horizontalPosition: onPage(200), verticalPosition: onPage(20) }
  const wide = { widthPx: 160, heightPx: 60, horizontalPosition: { relativeTo: 'column', offsetPx: 0 } }
  const blocks = [paragraph('first', hanging), paragraph('second', wide)]
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const sections = [{ id: 'section', pageSize: { width: 280, height: 400 }, pageMargins }]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument('test'), blocks, sections })
  // Exclusions count from the top of their own paragraph. The left one is widened from 160 to the
  // full 240, so the text goes below it. The picture of the first paragraph began 20 higher and
  // thus lies from -20 to 40.
  const second = page!.blocks[1] as LayoutPiece
  // The first one's picture would leave the page no room for a float that is as wide as the column.
  expect(second.__layoutPageExclusions).toEqual([
    { side: 'left', top: 0, bottom: 60, width: 240 },
    { side: 'right', top: -20, bottom: 40, width: 60 },
  ])
  // No further than its line is sure to reach: the page may draw larger letters below it higher.
  expect((page!.blocks[0] as LayoutPiece).__layoutRoomUntilPx).toBe(10)
})

// The picture stands at 45 on the page, which is 25 in the text, and belongs to the section below
// the three headline lines. In the first case it reaches 65: the first line ends above it, the
// second and third keep 100 free up to 59, just before their section ends at 60, and the text of
// the columns keeps the last 5. The fourth entry is the section break.
test.each([
  ['makes way', 100, 40, 400, [undefined, ['left', 100, 39], ['left', 100, 19], undefined, ['left', 100, 5]]],
  // It would go to the next page with its text.
  ['makes no way where the columns had no room then', 250, 20, 120, Array.from({ length: 5 }, () => undefined)],
])(
  'a headline %s for a picture of the columns below that has its place on the page',
  (_, width, high, height, told) => {
    const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
    const section = { id: 'title', pageSize: { width: 300, height }, pageMargins }
    // A continuous section goes on below the headline on the same page, so the picture of one can
    // reach into the other.
    const article = { ...section, id: 'article', sectionType: 'continuous' as const, columnCount: 2 }
    const place = { heightPx: high, verticalPosition: { relativeTo: 'page', offsetPx: 45 } }
    // In the second case the body is only 80 high and the picture leaves 10 of 260. Lines that
    // made way would begin at 45 and end at 85, past the body, which would leave the columns no
    // room on this page.
    const blocks: WordBlock[] = [
      lineOfText('first'),
      lineOfText('second'),
      lineOfText('third'),
      { id: 'break', type: 'sectionBreak', section: article },
      lineOfText('text', { ...picture(width, 0, 0), ...place } as InlineNode),
    ]
    const document = { ...createBlankDocument('test'), blocks, sections: [section, article] }
    const pieces = new WordPaginator().paginate(document)[0]!.blocks as LayoutPiece[]
    const reaches = pieces.map(({ __layoutPageExclusions: [one] = [] }) => one && [one.side, one.width, one.bottom])
    expect(reaches).toEqual(told)
  },
)

// The photo covers 120 to 160 of the text at its right edge, and the box 40 to 80 over 200 of the
// 260. The long text begins at 40, right where the box does.
test('text makes way for a picture beside it though a wide box hangs down from the heading above', () => {
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const section = { id: 'title', pageSize: { width: 300, height: 400 }, pageMargins }
  const article = { ...section, id: 'article', sectionType: 'continuous' as const }
  const blocks: WordBlock[] = [
    // The picture hangs down out of its section.
    lineOfText('title', { ...picture(70, 190, 120), id: 'photo' } as InlineNode),
    { id: 'break', type: 'sectionBreak', section: article },
    lineOfText('heading', { ...picture(200, 10, 20), id: 'box' } as InlineNode),
    createParagraph('article', 'A long text. '.repeat(60)),
  ]
  // The text is long enough to run past both objects, so the photo has lines to push aside.
  const document = { ...createBlankDocument('test'), blocks, sections: [section, article] }
  const pieces = new WordPaginator().paginate(document)[0]!.blocks as LayoutPiece[]
  // The page has no room for a float beside the box.
  expect(pieces.find(({ id }) => id === 'article')!.__layoutPageExclusions).toEqual([
    { side: 'right', top: 80, bottom: 120, width: 70, from: 40 },
  ])
})

// Both pictures are 100 wide in a text of 260. Below each other at the left they are given places
// on the page, 20 + 0 and 20 + 120. With the second at 160 both fit side by side, as 160 + 100 is
// 260, and they stay tied to their paragraph.
test.each([
  ['below each other at one side', 0, [20, 140]],
  ['at both sides, with room for both', 160, [undefined, undefined]],
])('objects of one paragraph stand where they were put: %s', (_, left, heights) => {
  const picture = (id: string, x: number, y: number) =>
    ({
      id,
      type: 'inlinePicture',
      wrap: 'square',
      widthPx: 100,
      heightPx: 40,
      horizontalPosition: { relativeTo: 'column', offsetPx: x },
      verticalPosition: { relativeTo: 'paragraph', offsetPx: y },
    }) as InlineNode
  const anchor = createParagraph('anchor', 'Text')
  const blocks = [{ ...anchor, children: [picture('first', 0, 0), picture('second', left, 120), ...anchor.children] }]
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const sections = [{ id: 'section', pageSize: { width: 300, height: 400 }, pageMargins }]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument('test'), blocks, sections })
  const [first, second] = (page!.blocks[0] as ParagraphBlock).children as (typeof blocks)[0]['children']
  // Undefined stands for a picture whose height still counts from its paragraph.
  const onPage = [first, second].map((node) => {
    const { relativeTo, offsetPx } = (node as { verticalPosition: { relativeTo: string; offsetPx: number } })
      .verticalPosition
    return relativeTo === 'page' ? offsetPx : undefined
  })
  expect(onPage).toEqual(heights)
})

// The text area ends at 350 on the page and the paper at 410. After 14 lines the paragraph begins
// at 320 and its picture at 330. With 60 it ends at 390, in the margin, and stays. With 90 it
// would end at 420, so it moves up to 410 - 90 = 320. With 200 it doesn't fit into the 90 from the
// paragraph down to the paper's end, so it ends with the text at 350 - 200 = 150.
test.each([
  ['hangs into the lower margin', 60, [undefined]],
  ['would leave the paper: it ends with it', 90, [320]],
  ['is higher than the paper below it: it ends with the text, for which that above makes way', 200, [150]],
])('the next paragraph stays on its page with a picture that %s', (_, heightPx, tops) => {
  const lineHeightRule = { rule: 'exact', pt: 15 } as const
  const format = { spaceAfterPt: 0 }
  const above = Array.from({ length: 14 }, (__, index) => ({
    ...createParagraph(`above${index}`, 'Text'),
    lineHeightRule,
    format,
  }))
  const picture = {
    id: 'picture',
    type: 'inlinePicture',
    wrap: 'square',
    widthPx: 100,
    heightPx,
    horizontalPosition: { relativeTo: 'column', offsetPx: 0 },
    verticalPosition: { relativeTo: 'paragraph', offsetPx: 10 },
  } as InlineNode
  const anchor = createParagraph('anchor', 'Text')
  const blocks = [...above, { ...anchor, lineHeightRule, format, children: [picture, ...anchor.children] }]
  const pageMargins = { top: 40, bottom: 60, left: 20, right: 20, header: 0, footer: 0 }
  const sections = [{ id: 'section', pageSize: { width: 300, height: 410 }, pageMargins }]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument('test'), blocks, sections })
  // If the paragraph had gone to the next page, this list would be empty and no case would match.
  const last = page!.blocks.slice(above.length) as ParagraphBlock[]
  const places = last.map(({ children }) => (children[0] as PictureNode).verticalPosition!)
  expect(places.map(({ relativeTo, offsetPx }) => (relativeTo === 'page' ? offsetPx : undefined))).toEqual(tops)
})

// The body is 160 high and the picture covers 45 to 155, with 10 pixels left beside it. The
// heading would still fit from 20 to 40, but its text neither fits above 45 nor below 155. Since
// the heading is kept with the next paragraph, it must not stay behind alone.
test('a heading goes on with its text when a picture that hangs down from above leaves that no room', () => {
  const lineHeightRule = { rule: 'exact', pt: 15 } as const
  const picture = {
    id: 'picture',
    type: 'inlinePicture',
    wrap: 'square',
    widthPx: 250,
    heightPx: 110,
    horizontalPosition: { relativeTo: 'column', offsetPx: 0 },
    verticalPosition: { relativeTo: 'paragraph', offsetPx: 45 },
  } as InlineNode
  const paragraph = (id: string, format: object, ...before: InlineNode[]) => {
    const text = createParagraph(id, 'Text')
    return { ...text, lineHeightRule, format: { spaceAfterPt: 0, ...format }, children: [...before, ...text.children] }
  }
  const blocks = [paragraph('first', {}, picture), paragraph('heading', { keepWithNext: true }), paragraph('text', {})]
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const sections = [{ id: 'section', pageSize: { width: 300, height: 200 }, pageMargins }]
  const pages = new WordPaginator().paginate({ ...createBlankDocument('test'), blocks, sections })
  expect(pages.map((page) => page.blocks.map(({ id }) => id))).toEqual([['first'], ['heading', 'text']])
})

// The body is 100 high, five lines, and the text is much longer. The picture stands behind its
// last word, so it belongs to the rest on a later page.
test('lines before a page’s end make no way for a picture that goes to the next page with the rest', () => {
  const lineHeightRule = { rule: 'exact', pt: 15 } as const
  const picture = {
    id: 'picture',
    type: 'inlinePicture',
    wrap: 'square',
    widthPx: 130,
    heightPx: 60,
    horizontalPosition: { relativeTo: 'column', offsetPx: 130 },
    verticalPosition: { relativeTo: 'paragraph', offsetPx: 0 },
  } as InlineNode
  const pageMargins = { top: 40, bottom: 60, left: 20, right: 20, header: 0, footer: 0 }
  const sections = [{ id: 'section', pageSize: { width: 300, height: 200 }, pageMargins }]
  // The same text is laid out without and with the picture. If the lines of the first page made
  // way for it, they would be half as wide and the page would end earlier in the text.
  const ends = [[], [picture]].map((behind) => {
    const text = createParagraph('text', 'Some words '.repeat(60))
    const blocks = [{ ...text, lineHeightRule, format: { spaceAfterPt: 0 }, children: [...text.children, ...behind] }]
    const [page] = new WordPaginator().paginate({ ...createBlankDocument('test'), blocks, sections })
    return (page!.blocks[0] as LayoutPiece).__layoutEndOffset
  })
  // Without this the comparison could also hold for a text that isn't divided at all.
  expect(ends[0]).toBeGreaterThan(0)
  expect(ends[1]).toBe(ends[0])
})

// The box hangs from 25 to 85 in the first column, which has only one line before the break. The
// second column has three lines, so the band of the section is 60 high. The box reaches below
// that, yet the next section must begin at 60 and not at 85.
test('a text box in the empty rest of a column before a column break leaves the next section where it is', () => {
  const format = { spaceAfterPt: 0 }
  const lineHeightRule = { rule: 'exact', pt: 15 } as const
  const box = {
    id: 'box',
    type: 'inlineShape',
    wrap: 'square',
    widthPx: 200,
    heightPx: 60,
    horizontalPosition: { relativeTo: 'column', offsetPx: 0 },
    verticalPosition: { relativeTo: 'paragraph', offsetPx: 25 },
  } as unknown as InlineNode
  const columnBreak = { id: 'break', type: 'break', breakType: 'column' } as unknown as InlineNode
  const paragraph = (id: string, ...before: InlineNode[]) => {
    const text = createParagraph(id, 'Text')
    return { ...text, lineHeightRule, format, children: [...before, ...text.children] }
  }
  // The break is in front of the first of the three paragraphs, so all of them stand in the second
  // column.
  const second = [1, 2, 3].map((index) => paragraph(`second${index}`, ...(index === 1 ? [columnBreak] : [])))
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const paper = { pageSize: { width: 488, height: 400 }, pageMargins }
  const sections = [
    { id: 'columns', ...paper, columnCount: 2 },
    { id: 'below', ...paper, sectionType: 'continuous' as const },
  ]
  const blocks = [
    paragraph('first', box),
    ...second,
    { id: 'end', type: 'sectionBreak', section: sections[1]! } as WordBlock,
    paragraph('below'),
  ]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument('test'), blocks, sections })
  expect(page!.sectionBands?.map(({ height }) => height)).toEqual([60, 20])
})

// The picture is 40 high and takes the room of two lines in its column.
test('a section ends higher without an object that its columns make way for', () => {
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const paper = { pageSize: { width: 488, height: 400 }, pageMargins }
  const sections = [
    { id: 'columns', ...paper, columnCount: 2 },
    { id: 'below', ...paper, sectionType: 'continuous' as const },
  ]
  const lines = ['a', 'b', 'c'].map((id) => lineOfText(id))
  const end = { id: 'end', type: 'sectionBreak', section: sections[1]! } as WordBlock
  const blocks = [lineOfText('anchor', picture(200, 0, 0)), ...lines, end, lineOfText('below')]
  const document = { ...createBlankDocument('test'), blocks, sections }
  // Four lines and the room of two, without which each column has two lines.
  expect(heightWithout(document, 'anchor', 'picture', () => true)).toBe(20)
  // Asked for a paragraph of the next section, the same picture makes no difference.
  expect(heightWithout(document, 'below', 'picture', () => true)).toBe(0)
})

// The second picture of the first paragraph reaches from 150 to 300, across the middle of the 448
// pixels of text and so into the other column. The picture of the second paragraph hangs 230 down
// and is 60 high: below even one line of the first column it would end at 310, past the 300 of the
// body, while at the top of the next column it ends at 290.
test('pictures that stand below each other keep their heights where those of the next paragraph go to the next column', () => {
  const picture = (id: string, x: number, y: number, widthPx: number) =>
    ({
      id,
      type: 'inlinePicture',
      wrap: 'square',
      widthPx,
      heightPx: 60,
      horizontalPosition: { relativeTo: 'column', offsetPx: x },
      verticalPosition: { relativeTo: 'paragraph', offsetPx: y },
    }) as InlineNode
  const paragraph = (id: string, ...pictures: InlineNode[]): WordBlock => {
    const anchor = createParagraph(id, 'Text')
    const lineHeightRule = { rule: 'exact', pt: 15 } as const
    return { ...anchor, lineHeightRule, format: { spaceAfterPt: 0 }, children: [...pictures, ...anchor.children] }
  }
  const blocks = [
    paragraph('first', picture('high', 0, 0, 180), picture('across', 150, 60, 150)),
    paragraph('second', picture('low', 0, 230, 200)),
  ]
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const sections = [{ id: 'section', pageSize: { width: 488, height: 340 }, pageMargins, columnCount: 2 }]
  const [page] = new WordPaginator().paginate({ ...createBlankDocument('test'), blocks, sections })
  const heights = (page!.blocks as ParagraphBlock[]).flatMap(({ children }) =>
    children.flatMap((node) => ('verticalPosition' in node ? [[node.id, node.verticalPosition?.offsetPx]] : [])),
  )
  // All three count from the paper, 20 above the text: 20 + 0, 20 + 60 and 20 + 230. The last
  // number shows that its paragraph begins at the very top of the second column.
  expect(heights).toEqual([
    ['high', 20],
    ['across', 80],
    ['low', 250],
  ])
  expect(page!.columnFrames?.map(({ column }) => column)).toEqual([0, 1])
})

// A line takes 20 and the margins 20 together, so one line needs 40 and three need 80. A box that
// already grows keeps doing so while its text needs more than its height less 4: 40 against 36
// does, 40 against 86 doesn't. Another box starts to grow only if its text fitted before and no
// longer does: 80 is too much for 40 but not for 90. Empty paragraphs at the end don't count as
// cut off, but a second line of text does, and such a box stays as it was.
test.each([
  ['that its text fills', 'resize', 40, 1, 'resize'],
  ['with room left', 'resize', 90, 1, undefined],
  ['whose text no longer fits', undefined, 40, 3, 'resize'],
  ['whose text still fits', undefined, 90, 3, undefined],
  ['with round corners', undefined, 40, 3, 'resize', 'roundedRectangle'],
  ['that is no box', undefined, 40, 3, undefined, 'ellipse'],
  ['out of which only an empty end reached before', undefined, 40, 3, 'resize', 'rectangle', ['']],
  ['out of which text reached before', undefined, 40, 3, undefined, 'rectangle', ['Text']],
] as const)('other programs fit a text box to its text: one %s', (...row) => {
  const [, textFit, height, count, expected, shapeType = 'rectangle', end = []] = row
  const textBlocks = (lines: number) =>
    [...Array.from({ length: lines }, () => 'Text'), ...end].map((text, index) => ({
      ...createParagraph(`p${index}`, text),
      format: { spaceAfterPt: 0 },
      lineHeightRule: { rule: 'exact', pt: 15 } as const,
    }))
  const margins = { left: 0, right: 0, top: 10, bottom: 10 }
  const shape = { id: 'box', kind: 'shape', shapeType, x: 0, y: 0, width: 100 } as const
  // The box before the change has one line, and after it the number of the row. Both end with the
  // same extra paragraphs, if there are any.
  const before = { ...shape, height, textMargins: margins, textBlocks: textBlocks(1), textFit }
  const after = { ...before, textBlocks: textBlocks(count) }
  expect(textFitAfter(createBlankDocument('test'), before, after)).toBe(expected)
})

// The line is 45 points or 60 pixels high, and with both margins the box needs 80. It grows by 8
// from 72, and the drawing by the same 8. If only one of them grew, dragging would start from two
// different sizes.
test('a text box and its drawing grow alike, so that both get the size to which they are dragged', () => {
  const format = { spaceAfterPt: 0 }
  const textBlocks = [{ ...createParagraph('p', 'Text'), format, lineHeightRule: { rule: 'exact', pt: 45 } as const }]
  const textMargins = { left: 0, right: 0, top: 10, bottom: 10 }
  const size = { x: 0, y: 0, width: 100, height: 72 }
  const box = { id: 'box', kind: 'shape', shapeType: 'rectangle', textFit: 'resize', ...size, textMargins, textBlocks }
  const drawing = { id: 'drawing', type: 'inlineDrawing', widthPx: 100, heightPx: 72, elements: [box] }
  const shown = drawingAsShown(createBlankDocument('test'), drawing as unknown as DrawingNode)
  expect([shown.heightPx, shown.elements[0]!.height]).toEqual([80, 80])
})

// The style is known only to the document and is not yet laid onto the table in the box, so the
// height is right only if that happens while the box is measured.
test('a text box is no higher than the lines of its table, which take their spacing from the table style', () => {
  // Exact rows would hide the spacing, so they get their heights from their texts here.
  const rows = table(100).rows.map((row) => ({ ...row, heightRule: undefined, height: undefined }))
  const textBlocks = [{ ...table(100), styleId: 'close', rows }]
  // A height of 1 makes the box grow with either spacing, so the difference of the two heights is
  // that of the texts.
  const box = { id: 'box', kind: 'shape', shapeType: 'rectangle', textFit: 'resize', x: 0, y: 0, width: 100, height: 1 }
  const drawing = {
    id: 'drawing',
    type: 'inlineDrawing',
    widthPx: 100,
    heightPx: 1,
    elements: [{ ...box, textBlocks }],
  }
  const heightWith = (spaceAfterPt: number) => {
    const tableStyles = [{ id: 'close', name: 'Close', paragraphDefaults: { spaceAfterPt } }]
    return drawingAsShown({ ...createBlankDocument('test'), tableStyles }, drawing as unknown as DrawingNode).heightPx!
  }
  // Each of the three rows has one paragraph, and 30 points after it are 40 pixels.
  expect(heightWith(30) - heightWith(0)).toBeCloseTo(3 * 40, 0)
})

// A short word leaves the diamond a quarter of its 96 pixels at each side, and so 48 for the text.
// A longer one takes some of that back, and the longest gets the whole width.
test('a small diamond gives up its sides for a long word, and only as much as that needs', () => {
  const diamond = { shapeType: 'diamond', width: 96, height: 72 }
  const sideOf = (text: string) =>
    sidesAroundText({ ...diamond, textBlocks: [createParagraph('p', text)] }, createBlankDocument('test').styles)!.left
  expect(sideOf('no')).toBe(24)
  expect(sideOf('Continue?')).toBeLessThan(18)
  expect(sideOf('Continuation')).toBe(0)
})

// The line alone is 60 high, so a box of 40 is too low and one of 90 is high enough.
test('a pasted text that needs more room gets it, but no painted shape covers others for it', () => {
  const format = { spaceAfterPt: 0 }
  const textBlocks = [{ ...createParagraph('p', 'Text'), format, lineHeightRule: { rule: 'exact', pt: 45 } as const }]
  const size = { x: 0, y: 0, width: 100 }
  const box = { id: 'low', kind: 'shape', shapeType: 'textBox', ...size, height: 40, textBlocks }
  // The painted box is as low as the first one and differs from it only by its fill.
  const elements = [box, { ...box, id: 'high', height: 90 }, { ...box, id: 'painted', fill: '#ff0000' }]
  const fitsOf = (some: readonly object[]) =>
    withRoomForTexts(createBlankDocument('test'), {
      id: 'drawing',
      type: 'inlineDrawing',
      elements: some,
    } as unknown as DrawingNode).elements.map(({ textFit }) => textFit)
  expect(fitsOf(elements)).toEqual(['resize', undefined, undefined])
  // Alone in its drawing the painted box has nothing to cover, so it may grow as well.
  expect(fitsOf(elements.slice(2))).toEqual(['resize'])
})

// Each box is 50 high without margins and so has room for two lines of 20; a third would end at
// 60.
test('a text goes on in the next of its linked boxes, and again where one is written in', () => {
  const place = { x: 0, y: 0, width: 200, height: 50 }
  const box = (id: string, part: number, more: object = {}): InlineNode => ({
    id,
    type: 'inlineDrawing',
    wrap: 'inline',
    elements: [
      {
        id: `${id} shape`,
        kind: 'shape',
        shapeType: 'rect',
        ...place,
        sourcePath: id,
        textMargins: { top: 0, right: 0, bottom: 0, left: 0 },
        textChain: { name: '1', part },
        ...more,
      },
    ],
  })
  const lineHeightRule = { rule: 'exact', pt: 15 } as const
  const textOf = (count: number) =>
    Array.from({ length: count }, (_, index) => ({
      ...createParagraph(`line${index}`, `${index}`),
      lineHeightRule,
      format: { spaceAfterPt: 0 },
    }))
  // The second box has no text of its own and stands before the first in the document, so the
  // order has to come from the part numbers. It is also the same object in both calls while the
  // first is made anew: what it shows must follow the text and can't be remembered by its block
  // alone.
  const second = { ...createParagraph('b'), children: [box('second', 1)] }
  const shownIn = (count: number) => {
    const first = { ...createParagraph('a'), children: [box('first', 0, { textBlocks: textOf(count) })] }
    const [page] = new WordPaginator().paginate({ ...createBlankDocument('test'), blocks: [second, first] })
    const drawings = (page!.blocks as ParagraphBlock[]).map(({ children }) => children[0] as DrawingNode)
    return drawings.map(({ elements }) => elements[0]!.textBlocks?.length ?? 0)
  }
  // The counts are in the order of the document, the second box first. Two lines leave it empty,
  // and of four it gets the last two.
  expect([shownIn(2), shownIn(4)]).toEqual([
    [0, 2],
    [2, 2],
  ])
})

// Each column holds 18 lines. The 33 lines fill the first and take 300 of the 360 in the second,
// where the heading and its text would fit up to 340. The photo, however, is as wide as a column
// and 100 high at its top, which would push the end to 440. So the text goes to the next page with
// it.
test('a heading goes to the next page with its text when a picture at the top of the column takes that along', () => {
  const place = { relativeTo: 'margin', offsetPx: 0 }
  const photo = { ...picture(120, 0, 0), verticalPosition: place, heightPx: 100 } as InlineNode
  const heading = { ...lineOfText('heading'), format: { spaceAfterPt: 0, keepWithNext: true } } as ParagraphBlock
  const lines = Array.from({ length: 33 }, (_, index) => lineOfText(`line ${index}`))
  const pageMargins = { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 }
  const columns = { columnCount: 2, columnGap: 20 }
  const sections = [{ id: 'section', pageSize: { width: 300, height: 400 }, pageMargins, ...columns }]
  const blocks = [...lines, heading, lineOfText('text', photo)]
  const pages = new WordPaginator().paginate({ ...createBlankDocument('test'), blocks, sections })
  // The last line of the first page is the one before the heading, which shows that the heading
  // went along and didn't stay at the foot of the column.
  expect(pages.map(({ blocks: placed }) => placed.at(-1)!.id)).toEqual(['line 32', 'text'])
})
