/*
 * Checks where the paginator cuts a document into pages, by laying out small documents whose sizes
 * can be added up by hand. Paragraphs are built from lines of exactly 20 pixels on a page with
 * room for ten, so most expectations are plain sums of line counts, and the text of each page is
 * compared as one string. Other cases read heights, bands, exclusions or footnotes from the page
 * objects. The last group keeps one paginator over several calls, to compare the pages it reuses
 * with those of a fresh layout.
 */
import { describe, expect, test, vi } from 'vitest'
import {
  blockPlainText,
  createBlankDocument,
  type InlineNode,
  OBJECT_CHARACTER,
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphText,
  type TableBlock,
  tableCellGrid,
  type WordBlock,
  type WordDocument,
  type WordSection,
} from '@/word/model'
import type { LayoutPage, PaginationOptions, SectionBand } from '../page'
import type { LayoutPiece } from '../piece'
import { noteParagraphs } from '../notes/note-paragraphs'
import { inlineOffsetText } from '../rules/offset-text'
import { sourceRow } from '../tables/source-row'
import { runningContent } from './running-content'
import { WordPaginator } from './paginator'

/**
 * The counter runs on through the whole file, so inline nodes built by different helpers don't
 * share an id. Paragraphs and tables take their given name as id instead, which lets a test find
 * them again on a page.
 */
let ids = 0
const id = () => `n${ids++}`

/** A paragraph of numbered lines, each 20 pixels high. */
function lines(name: string, count: number, format: ParagraphFormat = {}, more: Partial<ParagraphBlock> = {}) {
  // The lines are parted by line breaks inside one paragraph, so that rules about cutting a
  // paragraph apply to them. A break stands before every line but the first: three lines make five
  // nodes, and a count of zero makes a paragraph without children, which still takes up one empty
  // line.
  const children = Array.from({ length: count }, (_, index): InlineNode[] => [
    ...(index > 0 ? [{ id: id(), type: 'break', breakType: 'line' } as const] : []),
    { id: id(), type: 'text', text: `${name}${index + 1}`, format: {} },
  ]).flat()
  // Space after is set to zero and the line height is fixed at 15pt, which is 20 pixels, so that a
  // paragraph is exactly as high as its number of lines. The last argument is spread over the
  // finished block and can take the fixed height away again.
  const paragraph: ParagraphBlock = {
    id: name,
    type: 'paragraph',
    children,
    format: { spaceAfterPt: 0, ...format },
    lineHeightRule: { rule: 'exact', pt: 15 },
    ...more,
  }
  return paragraph
}

const pageBreak: InlineNode = { id: 'break', type: 'break', breakType: 'page' }
const note = (footnoteId: string): InlineNode => ({ id: id(), type: 'footnoteReference', footnoteId })

/**
 * Each number is the height of a row in lines. Padding and borders are off and a row holds one
 * cell with one paragraph, so heights of 3 and 4 give rows of 60 and 80 pixels. What is passed as
 * the last argument goes into every row and can replace its cells.
 */
function rows(name: string, heights: readonly number[], more: Partial<TableBlock['rows'][number]> = {}): TableBlock {
  return {
    id: name,
    type: 'table',
    columns: [{ width: '90pt' }],
    autoFit: 'fixed',
    cellPaddingPt: 0,
    borderPreset: 'none',
    rows: heights.map((count, index) => ({
      id: `${name}-${index}`,
      cells: [{ id: `${name}-${index}-cell`, blocks: [lines(`${name}${index}-`, count)] }],
      ...more,
    })),
  }
}

/** Room for ten lines on each page. */
const section: WordSection = {
  id: 'section',
  pageSize: { width: 300, height: 240 },
  pageMargins: { top: 20, bottom: 20, left: 20, right: 20, header: 0, footer: 0 },
}
/**
 * The first section is the default one, followed by those that the section breaks carry, in the
 * order of the blocks. Extra properties are spread last, so a test that passes its own sections
 * replaces this whole list.
 */
const documentOf = (blocks: readonly WordBlock[], more: Partial<WordDocument> = {}): WordDocument => ({
  ...createBlankDocument('test'),
  blocks,
  sections: [section, ...blocks.flatMap((block) => (block.type === 'sectionBreak' ? [block.section] : []))],
  ...more,
})

/**
 * Line breaks become spaces and cells are joined in reading order, so that a page reads as one
 * line such as "a1 a2 t0-1". Blocks that are neither paragraphs nor tables give an empty string,
 * which the join over a page leaves out.
 */
const textOf = (block: WordBlock): string => {
  if (block.type === 'paragraph') return inlineOffsetText(block.children, 'final').trim().split('\n').join(' ')
  if (block.type !== 'table') return ''
  return block.rows.map((row) => row.cells.map((cell) => cell.blocks.map(textOf).join(' ')).join(' ')).join(' ')
}
const textsOf = (pages: readonly LayoutPage[]) =>
  pages.map(({ blocks }) => blocks.map(textOf).filter(Boolean).join(' '))
/**
 * A new paginator for each call means that no page can come from an earlier layout. Tests about
 * reuse must create one and keep it.
 */
const pagesOf = (blocks: readonly WordBlock[], options?: PaginationOptions, more?: Partial<WordDocument>) =>
  new WordPaginator().paginate(documentOf(blocks, more), options)
const layOut = (...blocks: WordBlock[]) => textsOf(pagesOf(blocks))

describe('paragraphs at the end of a page', () => {
  // The sums behind the rows: after 7 lines three more fit, so 6 lines are cut into 3 and 3, while
  // 4 are cut into 2 and 2 because 3 and 1 would leave a single line. After 9 lines one would fit,
  // which is too few, and the paragraph moves as a whole. In the last row 30pt are 40 pixels, and
  // the ten lines of b fill the second page exactly, so they fit there only without that space.
  test.each<[string, WordBlock[], string[]]>([
    ['are cut', [lines('a', 7), lines('b', 6)], ['a1 a2 a3 a4 a5 a6 a7 b1 b2 b3', 'b4 b5 b6']],
    ['leave no single line on the next page', [lines('a', 7), lines('b', 4)], ['a1 a2 a3 a4 a5 a6 a7 b1 b2', 'b3 b4']],
    ['nor on this one', [lines('a', 9), lines('b', 4)], ['a1 a2 a3 a4 a5 a6 a7 a8 a9', 'b1 b2 b3 b4']],
    [
      'unless they may',
      [lines('a', 9), lines('b', 3, { widowControl: false })],
      ['a1 a2 a3 a4 a5 a6 a7 a8 a9 b1', 'b2 b3'],
    ],
    [
      'stay whole if they must',
      [lines('a', 7), lines('b', 4, { keepLinesTogether: true })],
      ['a1 a2 a3 a4 a5 a6 a7', 'b1 b2 b3 b4'],
    ],
    [
      'go with what they keep with',
      [lines('a', 7), lines('h', 1, { keepWithNext: true }), lines('i', 1, { keepWithNext: true }), lines('b', 4)],
      ['a1 a2 a3 a4 a5 a6 a7', 'h1 i1 b1 b2 b3 b4'],
    ],
    [
      'lose the space above them on the next one',
      [lines('a', 9), lines('b', 10, { spaceBeforePt: 30 })],
      ['a1 a2 a3 a4 a5 a6 a7 a8 a9', 'b1 b2 b3 b4 b5 b6 b7 b8 b9 b10'],
    ],
  ])('%s', (_, blocks, expected) => expect(layOut(...blocks)).toEqual(expected))

  test('what wide lines have below their letters may hang over, also behind a heading', () => {
    // The fixed line height has to go, or the triple spacing would not show. Eight lines take 160
    // pixels, which leaves 40 for the wide line. The second heading keeps with the next paragraph,
    // so its own check for room must allow the same overhang.
    const wide = lines('b', 1, { lineSpacing: 3 }, { lineHeightRule: undefined })
    for (const heading of [lines('h', 1), lines('h', 1, { keepWithNext: true })])
      expect(layOut(lines('a', 7), heading, wide)).toEqual(['a1 a2 a3 a4 a5 a6 a7 h1 b1'])
  })

  test('the space after the last one may hang over, and spaces between two share their room', () => {
    const spaced = (name: string, count: number) => lines(name, count, { spaceBeforePt: 15, spaceAfterPt: 15 })
    // Each 15pt is 20 pixels. With the space between a and b counted once, the text needs 20 + 80
    // + 20 + 80 = 200 pixels and fills the page; counted twice it would need 220. The 20 below b
    // no longer fit and must not push b away, but c finds no room.
    expect(layOut(spaced('a', 4), spaced('b', 4), lines('c', 1))).toEqual(['a1 a2 a3 a4 b1 b2 b3 b4', 'c1'])
  })
})

test('a new section shows the footer of the one before it', () => {
  const footer = { text: 'Page {{PAGE}}', linkedToPrevious: false }
  const sections: WordSection[] = [
    { ...section, footer },
    { ...section, id: 'second' },
    { ...section, id: 'third' },
  ]
  // Neither later section has a footer of its own, so the third must look past the second to the
  // first. Two runs are expected because the words and the page number placeholder are kept apart.
  const shown = sections.map((one) => runningContent(sections, one, 'footer', 'default')?.markups[0]?.runs.length)
  expect(shown).toEqual([2, 2, 2])
})

test('a field that is longer than a page runs over its end, in a cell too', () => {
  const long = lines('a', 12)
  const field: InlineNode = {
    id: id(),
    type: 'field',
    fieldType: 'INDEX',
    instruction: 'INDEX',
    children: long.children,
  }
  const paragraph = { ...long, children: [field] }
  // The lines of the field as they read on a page, taken from the text nodes alone. All twelve are
  // expected on the first page although they need 240 pixels of its 200, because the field is not
  // cut, and b1 has to wait for the next page.
  const whole = lines('a', 12)
    .children.flatMap((node) => (node.type === 'text' ? [node.text] : []))
    .join(' ')
  expect(layOut(paragraph, lines('b', 1))).toEqual([whole, 'b1'])
  const table = rows('t', [1])
  const [row] = table.rows
  const cells = [{ ...row!.cells[0]!, blocks: [paragraph] }]
  expect(layOut({ ...table, rows: [{ ...row!, cells }] }, lines('b', 1))).toEqual([whole, 'b1'])
})

test('breaks begin pages, and a paragraph that ends with one has its mark before it', () => {
  const broken = { ...lines('b', 1), children: [...lines('b', 1).children, pageBreak, ...lines('c', 1).children] }
  expect(layOut(lines('a', 1), broken, lines('d', 1, { pageBreakBefore: true }))).toEqual(['a1 b1', 'c1', 'd1'])
  // A paragraph with nothing but a page break keeps its line on the page that it ends. The first
  // page is therefore a1 and that line, 40 pixels, and the second holds b1 with 20.
  const only = { ...lines('x', 0), children: [pageBreak] }
  expect(
    pagesOf([lines('a', 1), only, lines('b', 1)]).map(({ estimatedContentHeightPx }) => estimatedContentHeightPx),
  ).toEqual([40, 20])
})

describe('sections', () => {
  const begins = (more: Partial<WordSection>): WordBlock => {
    const next = { ...section, id: id(), ...more }
    return { id: next.id, type: 'sectionBreak', section: next }
  }

  test('on the next page, or on one with the right number', () => {
    // The text of a is on page 1, so the next odd page is 3. Page 2 has to exist without text,
    // which shows as an empty string in the list.
    const odd = pagesOf([lines('a', 1), begins({ sectionType: 'oddPage' }), lines('b', 1)])
    expect(textsOf(odd)).toEqual(['a1', '', 'b1'])
  })

  test.each<[string, Partial<WordSection>, WordBlock[], string[]]>([
    ['its page with it', {}, [], ['a1', 'b1']],
    ['its page with it, also before one that goes on below', { sectionType: 'continuous' }, [], ['a1', 'b1']],
    ['a page with an empty line later', {}, [lines('x', 0)], ['a1', '', 'b1']],
  ])('a section whose text ends with a page break ends %s', (_, next, between, pages) => {
    // The break at the end of the text and the section break after it ask for the same new page,
    // and it must come once. An empty paragraph between them changes that: its line needs a page,
    // so a blank one appears before b1.
    const broken = { ...lines('a', 1), children: [...lines('a', 1).children, pageBreak] }
    expect(layOut(broken, ...between, begins(next), lines('b', 1))).toEqual(pages)
  })

  test('columns fill one after the other, and end at one height before a continuous section', () => {
    const columns = begins({ sectionType: 'continuous', columnCount: 2, columnGap: 20 })
    const [page] = pagesOf([
      lines('a', 2),
      columns,
      lines('b', 6),
      begins({ sectionType: 'continuous' }),
      lines('c', 1),
    ])
    // The three bands are the text above, the columns and the text below. Two lines put the
    // columns at 40, six lines shared by two columns make them 60 high, and the last band follows
    // at 100.
    const [, band, last] = page!.sectionBands!
    expect(last!.columns).toHaveLength(1)
    // A frame's start and end are positions in the page's block list, with the end not included.
    // This is how the blocks of one column are told from those of the next.
    expect(band!.frames.map(({ start, end }) => page!.blocks.slice(start, end).map(textOf).join(' ').trim())).toEqual([
      'b1 b2 b3',
      'b4 b5 b6',
    ])
    expect([band!.top, band!.height, last!.top]).toEqual([40, 60, 100])
    // Here 7.5pt are 10 pixels of space after b. It counts before the next section on the same
    // page, so that one begins at 40 + 60 + 10 = 110.
    const spaced = lines('b', 6, { spaceAfterPt: 7.5 })
    const [next] = pagesOf([lines('a', 2), columns, spaced, begins({ sectionType: 'continuous' }), lines('c', 1)])
    expect(next!.sectionBands!.map(({ top }) => top)).toEqual([0, 40, 110])
  })

  test('columns with footnotes end at one height, too, before what follows them on the page', () => {
    const refer = (name: string, id: string) => ({
      ...lines(name, 1),
      children: [...lines(name, 1).children, note(id)],
    })
    const footnotes = ['1', '2'].map((id) => ({ id, text: 'a note' }))
    const next = (columnCount: number) => begins({ sectionType: 'continuous', columnCount, columnGap: 20 })
    const text = [refer('a', '1'), lines('b', 4), refer('c', '2')]
    // The columns come once from the document's first section and once from a continuous break
    // below other text. Both hold six lines, so each column gets three and the band is 60 high.
    // The band of d is last on the page, which makes the one asked for the second from the end.
    for (const above of [[], [lines('t', 1), next(2)]]) {
      const sections = above.length === 0 ? [{ ...section, columnCount: 2, columnGap: 20 }] : [section]
      const [page] = pagesOf([...above, ...text, next(1), lines('d', 1)], {}, { footnotes, sections })
      const band = page!.sectionBands!.at(-2)!
      expect([band.height, band.frames.length]).toEqual([60, 2])
      expect(page!.footnotes!.map(({ noteId }) => noteId)).toEqual(['1', '2'])
    }
  })

  test('a heading goes to the next page with a text that has no room on the rest of this one', () => {
    // After six lines four are left: enough for the heading and three lines, but b may not be cut
    // and has six. In the second case the section break lies between heading and text, so keeping
    // the two together has to work across it.
    const heading = lines('h', 1, { keepWithNext: true })
    const whole = lines('b', 6, { keepLinesTogether: true })
    const begin = begins({ sectionType: 'continuous', columnCount: 2, columnGap: 20 })
    const expected = ['a1 a2 a3 a4 a5 a6', 'h1 b1 b2 b3 b4 b5 b6']
    for (const blocks of [
      [begins({ sectionType: 'continuous' }), heading, whole],
      [heading, begin, whole],
    ])
      expect(textsOf(pagesOf([lines('a', 6), ...blocks])).map((text) => text.trim())).toEqual(expected)
  })

  test('a heading goes to the next page with a text whose picture takes it there', () => {
    // The heading and two lines of text would fit into the 100 pixels below a, but the picture
    // alone is 120 high and may not overlap. On a new page the heading and the picture need 140.
    // In the page's text the picture shows as the object character.
    const picture = { id: 'p', type: 'inlinePicture', wrap: 'square', allowOverlap: false, widthPx: 50, heightPx: 120 }
    const text = lines('b', 2)
    const beside = { ...text, children: [picture as InlineNode, ...text.children] }
    const pages = [lines('a', 5), lines('h', 1, { keepWithNext: true }), beside]
    expect(layOut(...pages)).toEqual(['a1 a2 a3 a4 a5', `h1 ${OBJECT_CHARACTER}b1 b2`])
  })

  const photo = { id: 'photo', type: 'inlinePicture', widthPx: 100, heightPx: 70 } as InlineNode
  const beside = { ...photo, wrap: 'square', verticalPosition: { relativeTo: 'paragraph', offsetPx: 0 } } as InlineNode
  const holding = (node: InlineNode) => ({ ...lines('b', 1), children: [node, ...lines('b', 1).children] })
  test.each<[string, WordBlock[]]>([
    ['a photo in its line', [holding(photo)]],
    ['a photo beside its text', [holding(beside)]],
    ['lines that stay together', [lines('b', 3)]],
    ['a heading with its text', [lines('h', 1, { keepWithNext: true }), lines('b', 2)]],
    ['a heading with space above it', [lines('h', 1, { keepWithNext: true, spaceBeforePt: 15 }), lines('b', 1)]],
    ['a row', [rows('t', [3], { allowBreakAcrossPages: false })]],
    ['a table beside text', [{ ...rows('t', [3]), position: { verticalAnchor: 'text' } }, lines('b', 1)]],
  ])('what has no room below other sections goes to the next page, in columns, too: %s', (_, blocks) => {
    // Eight lines leave 40 pixels, less than each case needs: the photo is 70 high, the row 60,
    // and three lines could only be cut so that one stands alone. A second column is no way out,
    // since it begins at the same height and has the same 40.
    const above = lines('a', 8)
    // The blocks laid out by themselves are the expectation, so the next page must look as if
    // nothing had come before it. No list of page texts has to be written for each case.
    const alone = textsOf(pagesOf(blocks))
    for (const columnCount of [1, 2]) {
      const next = begins({ sectionType: 'continuous', columnCount, columnGap: 20 })
      const pages = textsOf(pagesOf([above, next, ...blocks]))
      expect(pages.map((text) => text.trim())).toEqual([textOf(above), ...alone])
    }
  })

  test('a column keeps the space above what follows its break, or an empty line where nothing does', () => {
    const columnBreak = { ...pageBreak, breakType: 'column' } as InlineNode
    const sections = [{ ...section, columnCount: 2, columnGap: 20 }]
    const heightOf = (children: readonly InlineNode[]) => {
      // The break comes first, so the rest of the paragraph opens the second column. Its 20 pixels
      // of space, one line, and two lines of c make 80, which is more than the first column needs.
      // With no text after the break, an empty line takes the place of b1 and the sum stays the
      // same.
      const second = { ...lines('b', 1, { spaceBeforePt: 15 }), children: [columnBreak, ...children] }
      return pagesOf([lines('a', 1), second, lines('c', 2)], undefined, { sections })[0]!.estimatedContentHeightPx
    }
    expect([heightOf(lines('b', 1).children), heightOf([])]).toEqual([80, 80])
  })

  test('text flows around what reaches down from the section above', () => {
    const title = lines('a', 1)
    const logo = { id: 'logo', type: 'inlinePicture', wrap: 'square', alignment: 'right', widthPx: 100, heightPx: 70 }
    const beside = { ...title, children: [logo as InlineNode, ...title.children] }
    const columns = begins({ sectionType: 'continuous', columnCount: 2, columnGap: 20 })
    const [page] = pagesOf([beside, columns, lines('b', 6), begins({ sectionType: 'continuous' }), lines('c', 1)])
    const [, { frames }] = page!.sectionBands! as [unknown, SectionBand]
    const roomOf = ({ start }: { start: number }) =>
      (page!.blocks[start] as LayoutPiece<ParagraphBlock>).__layoutPageExclusions
    // The logo is 70 high beside a title of 20, so it reaches 50 pixels into the section below. It
    // covers 160 to 260 of the width, and the columns of 120 stand at 0 and 140, so the second one
    // alone loses room: 100 pixels on its right.
    expect(frames.map(roomOf)).toEqual([undefined, [{ side: 'right', top: 0, bottom: 50, width: 100 }]])
    const [withTable] = pagesOf([beside, begins({ sectionType: 'continuous' }), rows('t', [1])])
    expect((withTable!.blocks.at(-1) as LayoutPiece).__layoutPageExclusions).toHaveLength(1)
    // Sixty pixels below its paragraph's top the logo spans 60 to 130. Measured from the next
    // section, which starts at 20, that is 40 to 110: exclusions count from the top of the block
    // that has to make way.
    const lower = { ...logo, verticalPosition: { relativeTo: 'paragraph', offsetPx: 60 } }
    const above = { ...title, children: [lower as InlineNode, ...title.children] }
    const [withLower] = pagesOf([above, begins({ sectionType: 'continuous' }), lines('b', 6)])
    const reach = (withLower!.blocks.at(-1) as LayoutPiece<ParagraphBlock>).__layoutPageExclusions
    expect(reach).toMatchObject([{ side: 'right', top: 40, bottom: 110 }])
    const first = lines('b', 2)
    // This time the logo stands in the first column. The band is lower than the picture, so the
    // full-width text after it must make way on the left as well.
    const inFirst = { ...first, children: [{ ...logo, alignment: 'left' } as InlineNode, ...first.children] }
    const [below] = pagesOf([
      title,
      columns,
      inFirst,
      lines('d', 2),
      begins({ sectionType: 'continuous' }),
      lines('c', 1),
    ])
    const inColumns = (below!.blocks.at(-1) as LayoutPiece<ParagraphBlock>).__layoutPageExclusions
    expect(inColumns).toMatchObject([{ side: 'left', width: 100 }])
  })

  test('text of all columns, and that above its own paragraph, flows around a picture', () => {
    const columns: WordSection = { ...section, columnCount: 2, columnGap: 20 }
    // Ten paragraphs of 40 pixels fill both columns, b0 to b4 in the first and b5 to b9 in the
    // second. The result lists each block that was given room to leave free, as side, top, bottom
    // and width, with the top and bottom measured from that block.
    const roomsWith = (paragraph: number, left: number, top: number) => {
      const picture = {
        id: 'p',
        type: 'inlinePicture',
        wrap: 'square',
        widthPx: 60,
        heightPx: 40,
        horizontalPosition: { relativeTo: 'page', offsetPx: left },
        verticalPosition: { relativeTo: 'paragraph', offsetPx: top },
      }
      const blocks = Array.from({ length: 10 }, (_, index) => lines(`b${index}`, 2))
      const holder = blocks[paragraph]!
      blocks[paragraph] = { ...holder, children: [picture as InlineNode, ...holder.children] }
      const [page] = pagesOf(blocks, undefined, { sections: [columns] })
      return page!.blocks.flatMap((block) => {
        const room = (block as LayoutPiece).__layoutPageExclusions
        return room ? [[block.id, ...room.map((one) => `${one.side} ${one.top}-${one.bottom} ${one.width}`)]] : []
      })
    }
    // The columns stand at 20 and 160 of the page.
    expect(roomsWith(1, 120, 10)).toEqual([
      ['b6', 'left 10-50 20'],
      ['b7', 'left -30-10 20'],
    ])
    // The same picture held from the second column: b6 stands as high as b1, so the numbers are
    // equal, but the first column ends at 140 and loses its right 20 pixels.
    expect(roomsWith(6, 120, 10)).toEqual([
      ['b1', 'right 10-50 20'],
      ['b2', 'right -30-10 20'],
    ])
    // Held by b3 at 120 and moved up by 60, the picture spans 60 to 100, above its own paragraph.
    // The blocks there, b1 at 40 and b2 at 80, must make way although they come earlier in the
    // text.
    expect(roomsWith(3, 20, -60)).toEqual([
      ['b1', 'left 20-60 60'],
      ['b2', 'left -20-20 60'],
    ])
  })

  test('all columns begin below a banner over them', () => {
    const place = { verticalPosition: { relativeTo: 'paragraph', offsetPx: 0 } }
    const banner = { id: 'p', type: 'inlinePicture', wrap: 'topBottom', widthPx: 260, heightPx: 40, ...place }
    const first = lines('a', 1, { spaceBeforePt: 15 })
    const second = { ...lines('b', 1), children: [{ ...pageBreak, breakType: 'column' }, ...lines('b', 1).children] }
    const blocks = [{ ...first, children: [banner, ...first.children] }, second] as WordBlock[]
    const [page] = pagesOf(blocks, undefined, { sections: [{ ...section, columnCount: 2, columnGap: 20 }] })
    // The banner is as wide as both columns, so the second column loses its full 120 pixels down
    // to 40. Without this its text would begin beside a.
    const room = [{ side: 'left', top: 0, bottom: 40, width: 120 }]
    expect(page!.blocks.at(-1)).toMatchObject({ __layoutPageExclusions: room })
    // The banner, which lies over the space above its paragraph, the text, and the line of the break.
    expect(page!.estimatedContentHeightPx).toBe(80)
  })

  test('a picture on a line of its own stands below one with text around it, where there is no room above', () => {
    const size = { widthPx: 250, heightPx: 60 }
    const place = { verticalPosition: { relativeTo: 'paragraph', offsetPx: 50 } }
    const around = { id: 'around', type: 'inlinePicture', wrap: 'square', ...size, ...place }
    const first = lines('a', 1)
    const above = { ...first, children: [around as InlineNode, ...first.children] }
    const own = { ...lines('b', 0), children: [{ id: 'own', type: 'inlinePicture', ...size } as InlineNode] }
    const [height, alone] = [[above, own], [own]].map((blocks) => pagesOf(blocks)[0]!.estimatedContentHeightPx)
    // The wide picture leaves 10 pixels beside it and 30 above it, from the end of a at 20 to its
    // own top at 50. The second picture, 60 high, fits in neither and begins at 50 + 60 = 110. By
    // itself it begins at 0, so the difference between the heights is its starting point.
    expect(height! - alone!).toBe(110)
  })

  test('a picture that text above has no room beside goes to the next page with its paragraph, and the text stays', () => {
    // The picture asks for 60 to 120 of the page, where the lines of a already stand. Nine lines,
    // b1 and 60 pixels of picture need 260 of the 200 there are, so the holder moves on. The lines
    // of a must then be laid out as if the picture had never been there.
    const picture = {
      id: 'p',
      type: 'inlinePicture',
      wrap: 'topBottom',
      widthPx: 260,
      heightPx: 60,
      horizontalPosition: { relativeTo: 'page', offsetPx: 20 },
      verticalPosition: { relativeTo: 'page', offsetPx: 60 },
    }
    const holder = lines('b', 1)
    const blocks = [lines('a', 9), { ...holder, children: [picture as InlineNode, ...holder.children] }]
    expect(textsOf(pagesOf(blocks))).toEqual(['a1 a2 a3 a4 a5 a6 a7 a8 a9', `${OBJECT_CHARACTER}b1`])
  })

  test('lines above a picture that has no text beside it stay there', () => {
    const place = { relativeTo: 'paragraph', offsetPx: 45 }
    const picture = { id: 'p', type: 'inlinePicture', wrap: 'topBottom', verticalPosition: place, widthPx: 50 }
    const first = lines('a', 4)
    // The picture begins at 45, so the lines ending at 20 and 40 stay above it and the third would
    // run into it. The last two follow its end at 60 or 80, which gives 100 or 120.
    const heightWith = (heightPx: number) =>
      pagesOf([{ ...first, children: [{ ...picture, heightPx } as InlineNode, ...first.children] }])[0]!
        .estimatedContentHeightPx
    // Two lines of 20 fit above it, and two stand below.
    expect([heightWith(15), heightWith(35)]).toEqual([100, 120])
  })
})

describe('tables', () => {
  test('are cut between rows, or inside one that may break', () => {
    // Eight of the ten lines are taken when the second row begins. Two of its four lines fit, and
    // the rest goes on as a continuation; a row that may not break moves as a whole.
    expect(layOut(lines('a', 5), rows('t', [3, 4]))).toEqual(['a1 a2 a3 a4 a5 t0-1 t0-2 t0-3 t1-1 t1-2', 't1-3 t1-4'])
    expect(layOut(lines('a', 5), rows('t', [3, 4], { allowBreakAcrossPages: false }))).toEqual([
      'a1 a2 a3 a4 a5 t0-1 t0-2 t0-3',
      't1-1 t1-2 t1-3 t1-4',
    ])
  })

  test('go to the next page with all rows that keep with the next, and so do their captions', () => {
    const kept = (count: number) => {
      const table = rows('t', Array(count).fill(1))
      // The new format replaces the old one completely, so the zero space after has to be given
      // again, or the rows would no longer be 20 pixels high.
      const keep = (block: WordBlock) => ({ ...block, format: { spaceAfterPt: 0, keepWithNext: true } }) as WordBlock
      const cellsOf = ({ cells }: TableBlock['rows'][number]) =>
        cells.map((cell) => ({ ...cell, blocks: cell.blocks.map(keep) }))
      return { ...table, rows: table.rows.map((row) => ({ ...row, cells: cellsOf(row) })) }
    }
    const caption = lines('c', 1, { keepWithNext: true })
    // After six lines there is room for the caption and three rows, but each row keeps with the
    // next and so all four move, with the caption. Twelve such rows are higher than a page and
    // can't be kept together anywhere, so they fill the three lines that are left instead of
    // moving.
    expect(layOut(lines('a', 6), caption, kept(4))).toEqual(['a1 a2 a3 a4 a5 a6', 'c1 t0-1 t1-1 t2-1 t3-1'])
    expect(layOut(lines('a', 7), kept(12))[0]).toBe('a1 a2 a3 a4 a5 a6 a7 t0-1 t1-1 t2-1')
  })

  test('repeat their header rows', () => {
    const table = rows('t', [2, 5, 5])
    const headed = { ...table, rows: table.rows.map((row, index) => ({ ...row, isHeader: index === 0 })) }
    const pages = pagesOf([lines('a', 1), headed])
    // The first page holds a1, the header of two lines, the row of five and two lines of the last
    // row. The second begins with the header again, and the block records how many of its first
    // rows are repeats, so that they can be told from the table's own.
    expect(textsOf(pages)[1]).toBe('t0-1 t0-2 t2-3 t2-4 t2-5')
    expect(pages[1]!.blocks[0]).toMatchObject({ __layoutContinuation: true, __layoutRepeatedRows: 1 })
  })

  test('stay below their heading where the first part of a row fits, whatever space would follow it', () => {
    const [head, tall] = rows('t', [1, 1]).rows
    // The heading, the header row and the four lines of b fill the page exactly after a. The 20
    // pixels of space below b belong between b and c, which is cut off here; counted as needed
    // room, they would send the heading and the table away together.
    const blocks = [lines('b', 4, { spaceAfterPt: 15 }), lines('c', 4)]
    const row = { ...tall!, cells: tall!.cells.map((cell) => ({ ...cell, blocks })) }
    const table = { ...rows('t', []), rows: [{ ...head!, isHeader: true }, row] }
    expect(layOut(lines('a', 4), lines('h', 1, { keepWithNext: true }), table)).toEqual([
      'a1 a2 a3 a4 h1 t0-1 b1 b2 b3 b4',
      't0-1 c1 c2 c3 c4',
    ])
  })

  test.each([
    [
      'a header that is higher than a page',
      [rows('h', [12], { isHeader: true }), rows('t', [1, 1])],
      ['h0-1 h0-2 h0-3 h0-4 h0-5 h0-6 h0-7 h0-8 h0-9 h0-10', 'h0-11 h0-12 t0-1 t1-1'],
    ],
  ])('come to an end with %s', (_, parts, expected) =>
    expect(layOut({ ...parts[0]!, rows: parts.flatMap((part) => part.rows) })).toEqual(expected),
  )

  test('have the notes of repeated rows on their first page only', () => {
    const table = rows('t', [1, 2, 2, 2, 2, 2])
    const [header, ...others] = table.rows
    const marked = { ...lines('h', 1), children: [...lines('h', 1).children, note('1')] }
    const first = { ...header!, isHeader: true, cells: [{ ...header!.cells[0]!, blocks: [marked] }] }
    // Eleven lines and a note need two pages, and the header shows on both with its mark. The note
    // belongs to the row itself, not to the copy, so it must be counted once.
    const pages = pagesOf([{ ...table, rows: [first, ...others] }], {}, { footnotes: [{ id: '1', text: 'a note' }] })
    expect(pages.map(({ footnotes = [] }) => footnotes.length)).toEqual([1, 0])
  })

  test('repeat merged cells only as far as the header goes', () => {
    const table = rows('t', [2, 5, 5])
    const [first, ...others] = table.rows
    const merged = { ...first!, isHeader: true, cells: first!.cells.map((cell) => ({ ...cell, rowSpan: 2 })) }
    // The header cell spans two rows, and the row below it has no cells because that cell covers
    // its one column. On the second page the header stands alone, so its cell must be cut to one
    // row or it would reach into rows that it doesn't belong to.
    const besides = others.map((row, index) => (index === 0 ? { ...row, cells: [] } : row))
    const [, second] = pagesOf([lines('a', 6), { ...table, rows: [merged, ...besides] }])
    const [repeated] = (second!.blocks[0] as TableBlock).rows
    expect(repeated!.cells.map(({ rowSpan = 1 }) => rowSpan)).toEqual([1])
  })

  test('count the rest of a merged cell to the row in which that began', () => {
    const table = rows('t', [4, 4, 4])
    const tall = { id: 'tall', rowSpan: 3, blocks: [lines('v', 1)] }
    const merged = { ...table, rows: table.rows.map((row, at) => (at ? row : { ...row, cells: [tall, ...row.cells] })) }
    const rest = pagesOf([merged])[1]!.blocks[0] as TableBlock
    // Two and a half rows fit on the first page, so the rest is a single row with two cells. The
    // tall one must be traced back to row 0, where it began, and its neighbour to row 2.
    expect(tableCellGrid(rest).map((entry) => sourceRow(rest, entry).rowIndex)).toEqual([0, 2])
  })

  test('that are taller than a page run over several', () => {
    // Twenty-five lines fill two pages and half of a third. A row that may not break is cut all
    // the same when no page could hold it.
    expect(pagesOf([rows('t', [25], { allowBreakAcrossPages: false })])).toHaveLength(3)
  })
})

test('footnotes stand below the text that refers to them, and go on where they have no room', () => {
  const referring = { ...lines('b', 1), children: [...lines('b', 1).children, note('1')] }
  const body = ['one', 'two', 'three', 'four'].map((text) => ({ runs: [{ text }] }))
  const footnotes = [{ id: '1', text: '', body }]
  // Seven lines of text leave 60 pixels for the note. One of its four paragraphs fits there and
  // three go on to the second page, which is marked as continuing a note; the first page has no
  // such mark.
  const [first, second] = pagesOf([lines('a', 6), referring, lines('c', 6)], {}, { footnotes })
  expect(textsOf([first!])[0]).toContain('a1 a2 a3 a4 a5 a6 b1')
  expect([first!.footnotes!.length, second!.footnotes!.length]).toEqual([1, 3])
  expect([first!.footnotesContinued, second!.footnotesContinued]).toEqual([undefined, true])
})

test.each([
  ['goes along with a text whose footnote has no room', 7, 2, ['a1 a2 a3 a4 a5 a6 a7', 'h1 b1 b2']],
  ['stays with the first lines of one whose footnote comes later', 6, 5, ['a1 a2 a3 a4 a5 a6 h1 b1 b2 b3', 'b4 b5']],
])('a heading %s', (_, above, count, expected) => {
  const text = lines('b', count)
  // The mark stands behind the last line. With two lines of text it belongs on the full first
  // page, which has no room for the note, and two lines can't be parted, so all of it moves. With
  // five lines the mark falls on the second page, and the first three must not be held back by a
  // note that isn't needed there yet.
  const referring = { ...text, children: [...text.children, note('1')] }
  const blocks = [lines('a', above), lines('h', 1, { keepWithNext: true }), referring]
  const pages = textsOf(pagesOf(blocks, {}, { footnotes: [{ id: '1', text: 'a note' }] }))
  expect(pages.map((page) => page.replace(OBJECT_CHARACTER, ''))).toEqual(expected)
})

test.each<[string, number[], number[]]>([
  ['below the rows that have room above them', Array(10).fill(1), [1, 0]],
  ['on the next page if the row with their mark fills this one', [10], [0, 1]],
])('footnotes of a table as high as the page stand %s', (_, heights, expected) => {
  const table = rows('t', heights, { allowBreakAcrossPages: false })
  const [first, ...others] = table.rows
  // The mark is in the first row. With ten rows of one line, the last ones can give way to the
  // note. A single row of ten lines has nothing to give, so it keeps the page and its note goes to
  // the next one, instead of the row moving on forever in search of room.
  const referring = { ...lines('a', heights[0]!), children: [note('1'), ...lines('a', heights[0]!).children] }
  const row = { ...first!, cells: [{ ...first!.cells[0]!, blocks: [referring] }] }
  const footnotes = [{ id: '1', text: 'a note' }]
  const pages = pagesOf([{ ...table, rows: [row, ...others] }], {}, { footnotes })
  expect(pages.map((page) => page.footnotes?.length ?? 0)).toEqual(expected)
})

test('footnotes go on behind the last page, also with a line that is higher than one', () => {
  const referring = { ...lines('a', 1), children: [...lines('a', 1).children, note('1')] }
  // The middle paragraph has forty times the usual spacing, so its one line is higher than a page.
  // It must get a page to itself and be passed, or the layout would never reach the last one.
  const body = [...'bcd'].map((text) => ({ runs: [{ text }], format: { lineSpacing: text === 'c' ? 40 : 1 } }))
  const pages = pagesOf([referring], {}, { footnotes: [{ id: '1', text: '', body }] })
  // The first paragraph of a note also has the note's mark in its plain text, so the last
  // character is compared.
  const notes = pages.map(({ footnotes = [] }) => footnotes.map(({ block }) => blockPlainText(block).at(-1)))
  expect(notes).toEqual([['b'], ['c'], ['d']])
})

test('what further pages begin with is left out where it would fill them', () => {
  // The head is twelve lines high and a page holds ten. Put at the top of the second page, it
  // would leave no room for the text to go on, so it is dropped and the two remaining lines
  // follow.
  const continuation = { head: [lines('h', 12)], notice: [], noticePages: 0 }
  expect(textsOf(pagesOf([lines('a', 12)], { continuation }))).toEqual(['a1 a2 a3 a4 a5 a6 a7 a8 a9 a10', 'a11 a12'])
})

test('footnotes whose mark is deleted go with it, where the change is seen in the text only', () => {
  const gone: InlineNode = {
    id: 'gone',
    type: 'revision',
    revisionId: 'r',
    changeType: 'delete',
    children: [note('1')],
  }
  const text = { ...lines('a', 1), children: [...lines('a', 1).children, gone, note('2')] }
  const footnotes = ['1', '2'].map((id) => ({ id, text: 'a note' }))
  // The first mark is inside a deletion. In the final text it is gone, and its note must not take
  // up room; with the markup shown it is still there, and so is the note.
  const notesIn = (revisions: 'final' | 'markup') =>
    pagesOf([text], { revisions }, { footnotes })[0]!.footnotes!.map(({ noteId }) => noteId)
  expect([notesIn('final'), notesIn('markup')]).toEqual([['2'], ['1', '2']])
})

test('a note shows its number, a mark of its own, or none', () => {
  const textOf = (customMark?: string) =>
    noteParagraphs({ id: '1', text: 'a note', ...(customMark !== undefined && { customMark }) }, 'footnote')
      .map(paragraphText)
      .join()
  expect([undefined, '*', ''].map(textOf)).toEqual([`${OBJECT_CHARACTER} a note`, '* a note', 'a note'])
})

test('footnotes stand below the column that refers to them', () => {
  const columns = { ...section, columnCount: 2, columnGap: 20 }
  const refer = (name: string, id: string) => ({ ...lines(name, 1), children: [...lines(name, 1).children, note(id)] })
  const footnotes = ['1', '2'].map((id) => ({ id, text: 'a note' }))
  // The eight lines alone would take 160 of the first column's 200 pixels, so it is the room for
  // the notes that sends c to the second. Each note records the zero-based column below which it
  // stands.
  const [page] = pagesOf([refer('a', '1'), lines('b', 6), refer('c', '2')], {}, { footnotes, sections: [columns] })
  expect(page!.footnotes!.map(({ noteId, column }) => [noteId, column])).toEqual([
    ['1', 0],
    ['2', 1],
  ])
})

test('paragraphs with a deleted mark between them are one, which looks like the first', () => {
  const deleted = { markRevision: { id: 'r', type: 'delete' as const } }
  const blocks = [lines('a', 1, {}, { ...deleted, styleId: 'Lead' }), lines('b', 1), lines('c', 1)]
  const heightIn = (revisions: 'final' | 'markup') => pagesOf(blocks, { revisions })[0]!.estimatedContentHeightPx
  // In the final text a1 and b1 run on in one line, with c below it: 40 pixels. With the markup
  // shown, all three stand in lines of their own. The joined parts remain separate blocks with
  // their ids, so that places in the text still match, and b takes on the style of a.
  expect([heightIn('final'), heightIn('markup')]).toEqual([40, 60])
  expect(pagesOf(blocks)[0]!.blocks.map((block) => [block.id, (block as ParagraphBlock).styleId])).toEqual([
    ['a', 'Lead'],
    ['b', 'Lead'],
    ['c', undefined],
  ])
})

test('so are those of a cell, and sections, while the change is seen in the text only', () => {
  const deleted = { markRevision: { id: 'r', type: 'delete' as const } }
  const more = { revisions: [{ id: 'r' }] } as unknown as Partial<WordDocument>
  const heightOf = ([page]: readonly LayoutPage[]) => page!.estimatedContentHeightPx
  const table = rows('t', [1])
  const cell = { ...table.rows[0]!.cells[0]!, blocks: [lines('a', 1, {}, deleted), lines('b', 1)] }
  const joined = [{ ...table, rows: [{ ...table.rows[0]!, cells: [cell] }] }]
  // The two paragraphs of the cell stand on one line in the final text and on two with the markup,
  // hence 20 pixels. The document lists the revision here as well, besides the mark on the
  // paragraph.
  expect(heightOf(pagesOf(joined, { revisions: 'markup' }, more)) - heightOf(pagesOf(joined, {}, more))).toBe(20)

  const wide = { ...section, id: 'wide', pageSize: { width: 500, height: 240 } }
  const apart = [
    lines('a', 1, {}, deleted),
    { id: 'wide', type: 'sectionBreak', section: wide } as const,
    lines('b', 1),
  ]
  const sectionsIn = (revisions: 'final' | 'markup') =>
    pagesOf(apart, { revisions }, more).map((page) => page.section.id)
  // The deleted mark ends the first section, so without it both texts belong to the section that
  // follows, and there is one page with the wide format. With the markup shown, the break holds
  // and both sections have a page.
  expect([sectionsIn('final'), sectionsIn('markup')]).toEqual([['wide'], ['section', 'wide']])
})

test('the original text looks as it did before its paragraphs were formatted, in cells, too', () => {
  const formatted = (name: string) => {
    const { lineHeightRule: previousLineHeightRule, format } = lines(name, 1)
    // The former look is stored with the paragraph: the same fixed line height, but without the
    // 15pt of space above. Two paragraphs are formatted, one in the text and one in a cell, so the
    // original is lower by 2 × 20 pixels.
    const propertyRevision = { id: 'r', previousFormat: format, previousLineHeightRule }
    return lines(name, 1, { spaceBeforePt: 15 }, { propertyRevision } as Partial<ParagraphBlock>)
  }
  const more = { revisions: [{ id: 'r' }] } as unknown as Partial<WordDocument>
  const table = rows('t', [1])
  const cell = { ...table.rows[0]!.cells[0]!, blocks: [formatted('b')] }
  const blocks = [lines('a', 1), formatted('c'), { ...table, rows: [{ ...table.rows[0]!, cells: [cell] }] }]
  const heightIn = (revisions: 'markup' | 'original') =>
    pagesOf(blocks, { revisions }, more)[0]!.estimatedContentHeightPx
  expect(heightIn('markup') - heightIn('original')).toBe(40)
})

test('hidden paragraphs of a content control leave their space to what follows', () => {
  const hidden = lines('h', 1, { spaceBeforePt: 15 }, { __paragraphMarkFormat: { hidden: true } })
  // Both the mark and the text are hidden, so the paragraph has no line. Outside a control nothing
  // remains of it and the height is 40. Within one, its 20 pixels of space above still part a from
  // b.
  const unseen = { ...hidden, children: hidden.children.map((node) => ({ ...node, format: { hidden: true } })) }
  const blocks = [lines('a', 1), unseen as ParagraphBlock, lines('b', 1)]
  const control = { id: 'c', blockIds: ['h'] } as unknown as WordDocument['contentControls'][number]
  const heightWith = (contentControls: WordDocument['contentControls']) =>
    pagesOf(blocks, {}, { contentControls })[0]!.estimatedContentHeightPx
  expect([heightWith([]), heightWith([control])]).toEqual([40, 60])
})

test('text flows around objects that reach down from the header', () => {
  const picture = {
    id: 'logo',
    type: 'inlinePicture',
    src: 'data:',
    widthPx: 150,
    heightPx: 60,
    horizontalPosition: { relativeTo: 'column', offsetPx: 0 },
    verticalPosition: { relativeTo: 'paragraph', offsetPx: 0 },
  }
  const roomBeside = (wrap: string) => {
    const header = { content: [{ runs: [{ type: 'object', node: { ...picture, wrap } }] }] }
    const sections = [{ ...section, header }] as unknown as WordSection[]
    const [page] = pagesOf([lines('a', 1), lines('b', 20)], {}, { sections })
    const { bodyTop } = page!.geometry
    // Exclusions count from the top of the block, which here is where the body begins. Adding that
    // gives the distance from the page's top, and the picture ends at 60 there, however high the
    // header's own text is.
    return (page!.blocks[0] as LayoutPiece).__layoutPageExclusions?.map(({ side, width, bottom }) => [
      side,
      width,
      bottom + bodyTop,
    ])
  }
  expect(roomBeside('behindText')).toBeUndefined()
  expect(roomBeside('square')).toEqual([['left', 150, 60]])
})

test('tables of a header may stand beside its text', () => {
  const table = (position: TableBlock['position']) => ({ ...rows('t', [3]), ...(position && { position }) })
  const topWith = (position: TableBlock['position']) => {
    const header = { content: [{ runs: [], table: table(position) }, { runs: [{ text: 'x' }] }] }
    const sections = [{ ...section, header }] as unknown as WordSection[]
    return pagesOf([lines('a', 1)], {}, { sections })[0]!.geometry.bodyTop
  }
  // Beside the text, the table's three lines alone decide the height, so the body begins at 60. In
  // the normal flow the line of text comes below the table and adds to it.
  expect(topWith({ horizontalAnchor: 'margin', xSpec: 'right', verticalAnchor: 'text' })).toBe(60)
  expect(topWith(undefined)).toBeGreaterThan(70)
})

test.each([
  ['beside the text', { 'w:vAnchor': 'text', 'w:xAlign': 'right' }, 40],
  ['at a place of the page', { 'w:vAnchor': 'page', 'w:x': '3000', 'w:y': '100' }, 95],
  ['in lines of their own without a frame', undefined, 120],
])('framed paragraphs of a header stand %s', (_, frame, bottom) => {
  const looks = { format: { spaceAfterPt: 0 }, lineHeightRule: { rule: 'exact', pt: 30 } }
  const framed = { runs: [{ text: '1' }], ...looks, ...(frame && { __frame: frame }) }
  const header = { content: [framed, framed, { runs: [{ text: 'x' }], ...looks }] }
  const sections = [{ ...section, header }] as unknown as WordSection[]
  expect(pagesOf([lines('a', 1)], {}, { sections })[0]!.geometry.bodyTop).toBe(bottom)
})

test('framed paragraphs that the page places stand there together, and text above and below makes way', () => {
  // Frame lengths are twentieths of a point: 900 are 60 pixels from the page's top, and 1500 are a
  // width of 100. The two paragraphs have equal frames and so share one, standing at 60 and 80.
  const frame = { 'w:vAnchor': 'page', 'w:hAnchor': 'margin', 'w:xAlign': 'right', 'w:y': '900', 'w:w': '1500' }
  const address = ['b', 'c'].map((name) => lines(name, 1, {}, { __frame: frame }))
  const layOutWith = (...blocks: readonly WordBlock[]) =>
    pagesOf(blocks)[0]!.blocks.map(({ id, __layoutPlace: place, __layoutPageExclusions: beside }) => [
      id,
      place?.top ?? beside?.map(({ side, top, bottom, width }) => [side, top, bottom, width]),
    ])
  const places = [
    ['b', 60],
    ['c', 80],
  ]
  // The frame takes 60 to 100 of the page on the right. After it, d ends at 40 and is clear of it,
  // while e begins there and has to leave 20 to 60 free.
  expect(layOutWith(...address, lines('d', 1), lines('e', 3))).toEqual([
    ...places,
    ['d', undefined],
    ['e', [['right', 20, 60, 100]]],
  ])
  // With the text before the frame, a covers 20 to 100 of the page and so lies beside it with its
  // lower half, while d begins where the frame ends and needs no room.
  expect(layOutWith(lines('a', 4), ...address, lines('d', 1))).toEqual([
    ['a', [['right', 40, 79, 100]]],
    ...places,
    ['d', undefined],
  ])
})

test('tables of a header or note have the spacing of their style', () => {
  const styled = { ...rows('t', [1, 1]), styleId: 'airy' }
  const airy = { id: 'airy', name: 'Airy', paragraphDefaults: { spaceBeforePt: 15 } }
  const header = { content: [{ runs: [], table: styled }] }
  // A note holds a table as one paragraph per cell, each naming its cell and the table. The last
  // check expects these to come together again as a single block with both cells.
  const cells = styled.rows.flatMap((row) =>
    row.cells.map(({ id }) => ({ runs: [{ text: id }], cells: [{ id, table: styled }] })),
  )
  const footnotes = [{ id: '1', text: '', body: [{ runs: [{ text: 'See' }] }, ...cells] }]
  const blocks = [lines('a', 1), { ...lines('b', 1), children: [note('1')] }]
  // The page is made higher so that the header and the note with its table both fit beside the
  // text. Two rows with 20 pixels of added space each explain the 40 in either place.
  const high = { ...section, pageSize: { width: 300, height: 600 }, header } as unknown as WordSection
  const pageWith = (tableStyles: WordDocument['tableStyles']) =>
    pagesOf(blocks, {}, { sections: [high], tableStyles, footnotes })[0]!
  const [plain, spaced] = [pageWith([]), pageWith([airy])]
  expect(spaced.geometry.bodyTop - plain.geometry.bodyTop).toBe(40)
  expect(spaced.footnoteHeightPx! - plain.footnoteHeightPx!).toBe(40)
  expect(plain.footnotes!.map(({ block }) => blockPlainText(block))).toEqual(['[Footnote] See', 't-0-cell\nt-1-cell'])
})

test('text boxes of footers grow with their text, and the body ends above them', () => {
  const bottomWith = (textFit?: 'resize') => {
    const box = { id: 'box', kind: 'shape', x: 0, y: 0, width: 100, height: 20, textBlocks: [lines('b', 4)], textFit }
    const place = { wrap: 'square', horizontalPosition: { relativeTo: 'column', offsetPx: 100 } }
    const node = { id: 'd', type: 'inlineDrawing', widthPx: 100, heightPx: 20, elements: [box], ...place }
    const footer = { content: [{ runs: [{ type: 'object', node }, { text: 'x' }] }] }
    const { bodyTop, contentHeight } = pagesOf(
      [lines('a', 1)],
      {},
      {
        sections: [{ ...section, footer }] as unknown as WordSection[],
      },
    )[0]!.geometry
    // What the page keeps free below the body. The box is set at 20 pixels but holds four lines of
    // 80, so 90 can only be reached if its grown height is counted, and without resizing the
    // footer stays below 40.
    return 240 - bodyTop - contentHeight
  }
  expect(bottomWith()).toBeLessThan(40)
  expect(bottomWith('resize')).toBe(90)
})

test('vertical pages hold as many lines as they are wide', () => {
  const sections = [{ ...section, textDirection: 'vertical-rl' }] as const
  // 260 pixels across, which is thirteen lines of 20.
  expect(
    pagesOf([lines('a', 26)], {}, { sections }).map(({ blocks }) => blocks.map(textOf)[0]!.split(' ').length),
  ).toEqual([13, 13])
})

test('turned text in a merged cell goes on with the cell on the next page', () => {
  const table = rows('t', [2, 2, 2, 2, 2, 2])
  const turned = { id: 'turned', rowSpan: 6, style: { 'writing-mode': 'vertical-rl' }, blocks: [lines('v', 10)] }
  const [first, ...others] = table.rows
  // The turned cell spans all six rows. Five of them, ten lines in all, fit on the first page, and
  // the sixth goes on to the second with the rest of the cell. Turned lines stack across the
  // column, so its width of 120 pixels decides how many of them each part can show.
  const merged: TableBlock = {
    ...table,
    columns: [{ width: '90pt' }, { width: '90pt' }],
    rows: [{ ...first!, cells: [turned, ...first!.cells] }, ...others],
  }
  const turnedText = (page: LayoutPage) => textOf((page.blocks[0] as TableBlock).rows[0]!.cells[0]!.blocks[0]!)
  // The column is six lines of 20 pixels wide.
  expect(pagesOf([merged]).map(turnedText)).toEqual(['v1 v2 v3 v4 v5 v6', 'v7 v8 v9 v10'])
})

describe('after a change', () => {
  const paragraphs = Array.from({ length: 40 }, (_, index) => lines(`p${index}-`, 3))
  const replaced = (blocks: readonly WordBlock[], at: number, count: number, ...next: WordBlock[]) => [
    ...blocks.slice(0, at),
    ...next,
    ...blocks.slice(at + count),
  ]

  test('pages that stay the same are the same objects', () => {
    const paginator = new WordPaginator()
    const document = documentOf(paragraphs)
    const before = paginator.paginate(document)
    // A new revision number with the same blocks must give back the very same array, not an equal
    // one.
    expect(paginator.paginate({ ...document, revision: 1 })).toBe(before)
    const typed = paginator.paginate({ ...document, blocks: replaced(paragraphs, 20, 1, lines('x', 3)) })
    // The new paragraph is as high as the old one, so nothing behind it moves. Pages are compared
    // by identity, and the number of new ones must be the number of those that show the new text.
    expect(typed.filter((page, index) => page !== before[index])).toHaveLength(
      textsOf(typed).filter((text) => text.includes('x')).length,
    )
  })

  // The number in each row is how many old paragraphs the new ones replace: 0 inserts, and 1 with
  // an empty list removes. All of them shift what follows, so the pages kept from before the
  // change must join up with newly made ones exactly as a full layout would have it.
  test.each([
    ['one more', [lines('x', 3)], 0],
    ['one less', [], 1],
    ['higher', [lines('x', 9)], 1],
    ['a break', [lines('x', 1, { pageBreakBefore: true })], 1],
  ])('%s gives the pages that a new layout gives', (_, next, count) => {
    const paginator = new WordPaginator()
    const before = documentOf(paragraphs)
    paginator.paginate(before)
    const document = { ...before, blocks: replaced(paragraphs, 17, count, ...next) }
    const [pages, fresh] = [paginator.paginate(document), new WordPaginator().paginate(document)]
    expect(pages).toEqual(fresh)
  })

  test('only the pages of the changed row are new in a long table', () => {
    const table = rows('t', Array(40).fill(2))
    const changed = { ...table, rows: table.rows.map((row, at) => (at === 17 ? rows('x', [3]).rows[0]! : row)) }
    const paginator = new WordPaginator()
    const document = documentOf([table])
    const before = paginator.paginate(document)
    const after = paginator.paginate({ ...document, blocks: [changed] })
    expect(after).toEqual(new WordPaginator().paginate(documentOf([changed])))
    // Five rows of two lines fit on a page, so row 17 stands on the fourth, which has index 3. The
    // three pages before it must be the same objects as before.
    expect(after.findIndex((page, index) => page !== before[index])).toBe(3)
  })

  test.each([
    ['widens its column', 'a word that is a good deal longer than the others', false],
    ['fits', 'x', true],
  ])('a row at the end of a long table that %s changes the pages before it only for that', (_, text, isKept) => {
    // Without set columns the width follows from the text of all rows. A long text in the last row
    // therefore changes the table on the first page too, while a short one must leave that block
    // the same object.
    const table: TableBlock = { ...rows('t', Array(12).fill(2)), autoFit: 'content', columns: [] }
    const changed = { ...table, rows: [...table.rows.slice(0, -1), ...rows(text, [2]).rows] }
    const paginator = new WordPaginator()
    const document = documentOf([table])
    const [first] = paginator.paginate(document)
    expect(paginator.paginate({ ...document, blocks: [changed] })[0]!.blocks[0] === first!.blocks[0]).toBe(isKept)
  })

  test('a table that went to the next page as a whole still begins there', () => {
    const table = rows('t', [2, 2], { allowBreakAcrossPages: false })
    const changed = { ...table, rows: [table.rows[0]!, rows('x', [3]).rows[0]!] }
    const paginator = new WordPaginator()
    const document = documentOf([lines('a', 9), table])
    // One line is left below a and the first row needs two, so the table moves before anything of
    // it is placed. It is then expected whole, without the marks of a continuation, and a change
    // in its second row must not turn it into one.
    expect(paginator.paginate(document)[1]!.blocks).toEqual([table])
    const after = paginator.paginate({ ...document, blocks: [document.blocks[0]!, changed] })
    expect(after[1]!.blocks).toEqual([changed])
  })

  test('the look of a cell counts as much as its text', () => {
    const table = rows('t', [1, 1])
    const shaded = table.rows.map((row) => ({
      ...row,
      cells: row.cells.map((cell) => ({ ...cell, shading: 'FFFF00' })),
    }))
    const paginator = new WordPaginator()
    const document = documentOf([table])
    paginator.paginate(document)
    // The texts and heights are the same in both versions, so a comparison of those alone would
    // bring back the page without the shading.
    const [page] = paginator.paginate({ ...document, blocks: [{ ...table, rows: shaded }] })
    expect(page!.blocks[0]).toMatchObject({ rows: [{ cells: [{ shading: 'FFFF00' }] }, {}] })
  })

  test('slices give the same pages, and end when they are given up', async () => {
    const document = documentOf(paragraphs)
    const seen: number[] = []
    const pages = await new WordPaginator().paginateAsync(
      document,
      {},
      { onProgress: (some) => seen.push(some.length) },
    )
    expect(pages).toEqual(new WordPaginator().paginate(document))
    // The signal is aborted before the work begins, and the promise must still reject with an
    // AbortError instead of giving pages.
    await expect(
      new WordPaginator().paginateAsync(document, {}, { signal: AbortSignal.abort() }),
    ).rejects.toMatchObject({
      name: 'AbortError',
    })
  })

  test('what was typed is there at once, however long it took', () => {
    const paginator = new WordPaginator()
    const document = documentOf(paragraphs)
    paginator.paginate(document)
    let time = 0
    // Each look at the clock finds 8 milliseconds more, so any time limit seems to be used up
    // quickly, without the test having to wait.
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => (time += 8))
    const shown: (readonly LayoutPage[])[] = []
    const blocks = replaced(paragraphs, 5, 1, lines('typed', 2))
    // The promise is deliberately not awaited. The check below runs in the same turn, so the first
    // progress report must have come before the paginator gave way for the first time, and it must
    // already hold the typed paragraph.
    void paginator.paginateAsync(
      { ...document, blocks },
      {},
      { immediate: true, onProgress: (pages) => shown.push(pages) },
    )
    clock.mockRestore()
    expect(shown[0]?.flatMap((page) => page.blocks).map((block) => block.id)).toContain('typed')
  })
})
