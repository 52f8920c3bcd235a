/*
 * Checks the comparison from end to end: small documents are written as lines of text, compared,
 * and the result is turned back into strings in which the marks can be read. In these strings {+
 * +} is inserted, {- -} deleted and {~ ~} formatted otherwise, while ¶ stands for a marked
 * paragraph end. Tests on what such strings can't show, such as previous formats, shared revision
 * ids and comment ranges, look at the document itself. A counter shared by the builders keeps the
 * ids they make apart.
 */
import { describe, expect, test } from 'vitest'
import {
  collectCommentAnchors,
  createBlankDocument,
  type InlineNode,
  paragraphForView,
  type ParagraphBlock,
  type ParagraphFormat,
  type TableBlock,
  type TextFormat,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { buildRedlineDocument, type ComparisonOptions } from './index'

/**
 * Grows through the whole file and is never set back, so two documents built from the same lines
 * have different ids and can't be found equal by them.
 */
let count = 0

/** A line of text as a paragraph, words between stars bold; a list of lists as a table. */
function blocksOf(lines: readonly (string | readonly (readonly string[])[])[]): WordBlock[] {
  return lines.map((line) => (typeof line === 'string' ? paragraphOf(line) : tableOf(line)))
}

/**
 * Splitting at the stars puts bold text at odd places: '*Rent*' gives '', 'Rent', '', and 'Rent'
 * at index 1 is bold. Empty pieces are dropped after they were counted, so an empty line becomes a
 * paragraph without children.
 */
function paragraphOf(line: string): ParagraphBlock {
  const children = line.split('*').flatMap((text, index): InlineNode[] => {
    return text ? [{ id: `n${++count}`, type: 'text', text, format: index % 2 ? { bold: true } : {} }] : []
  })
  return { id: `b${++count}`, type: 'paragraph', format: {}, children }
}

/**
 * Each string becomes a cell with a single paragraph, in which stars work as they do in lines.
 */
const tableOf = (rows: readonly (readonly string[])[]): TableBlock => ({
  id: `t${++count}`,
  type: 'table',
  rows: rows.map((cells) => ({
    id: `r${++count}`,
    cells: cells.map((text) => ({ id: `c${++count}`, blocks: [paragraphOf(text)] })),
  })),
})

/**
 * A node without text or children, such as a page break, shows as '?'. Containers other than
 * revisions show just their content, so a hyperlink looks like plain text here.
 */
function show(node: InlineNode): string {
  if (node.type === 'text') return node.text
  const text = 'children' in node ? node.children.map(show).join('') : '?'
  if (node.type !== 'revision') return text
  return { insert: `{+${text}+}`, delete: `{-${text}-}`, format: `{~${text}~}` }[node.changeType]
}

const signs = { insert: '+', delete: '-' } as const

/**
 * The paragraph's end gets a sign of its own, since its text and its mark can change apart: 'One
 * here.¶+' is old text with a new end. A row's sign stands before its bracket, and '/' parts the
 * blocks of a cell.
 */
function showBlock(block: WordBlock): string {
  if (block.type === 'paragraph') {
    const { children, markRevision: mark } = block
    return `${children.map(show).join('')}${mark ? `¶${signs[mark.type]}${mark.move ? ' moved' : ''}` : ''}`
  }
  if (block.type !== 'table') return block.type
  const rows = block.rows.map(({ cells, revision }) => {
    const texts = cells.map((cell) => cell.blocks.map(showBlock).join('/'))
    return `${revision ? signs[revision.type] : ''}(${texts.join(' | ')})`
  })
  return rows.join('')
}

type Lines = Parameters<typeof blocksOf>[0]

/**
 * Builds both sides afresh, also when the same lines are passed twice, and adds the shown blocks
 * to the result as lines.
 */
function compare(original: Lines, revised: Lines, options?: ComparisonOptions) {
  const documentOf = (lines: Lines) => ({ ...createBlankDocument(''), blocks: blocksOf(lines) })
  const result = buildRedlineDocument(documentOf(original), documentOf(revised), options)
  return { ...result, lines: result.document.blocks.map(showBlock) }
}

describe('what differs is marked', () => {
  // Marked has one string for each block of the result, so deleted paragraphs take up a line as
  // well: three lines of which one was deleted still give three strings. Where the scope leaves a
  // difference out, the revised wording is expected without a mark.
  test.each<[name: string, original: Lines, revised: Lines, marked: readonly string[], options?: ComparisonOptions]>([
    ['words', ['The old house stands'], ['The new big house stands'], ['The {-old-}{+new big+} house stands']],
    [
      'neighbouring words as one',
      ['a red cat ran home'],
      ['a blue dog ran home'],
      ['a {-red cat-}{+blue dog+} ran home'],
    ],
    [
      'two words for one, as one',
      ['Acme pays and Acme mows'],
      ['Lane Mills pays and Lane Mills mows'],
      ['{-Acme-}{+Lane Mills+} pays and {-Acme-}{+Lane Mills+} mows'],
    ],
    [
      'prices and times as a whole',
      ['Tickets for 2.90 EUR from 6:30.'],
      ['Tickets for 1.40 EUR from 6:45.'],
      ['Tickets for {-2.90-}{+1.40+} EUR from {-6:30-}{+6:45+}.'],
    ],
    ['characters of Chinese', ['我们今天开会'], ['我们明天开会'], ['我们{-今-}{+明+}天开会']],
    ['letters, when asked for', ['colour'], ['color'], ['colo{-u-}r'], { granularity: 'character' }],
    [
      'whole paragraphs, when asked for',
      ['one two three'],
      ['one two four'],
      ['{-one two three-}{+one two four+}'],
      { granularity: 'paragraph' },
    ],
    ['looks', ['A plain word'], ['A *plain* word'], ['A {~plain~} word']],
    [
      'a title with another word',
      ['Mooring lease', 'text'],
      ['Berth lease', 'text'],
      ['{-Mooring-}{+Berth+} lease', 'text'],
    ],
    ['a deleted paragraph', ['one', 'two', 'three'], ['one', 'three'], ['one', '{-two-}¶-', 'three']],
    [
      'a moved one',
      ['first here', 'two', 'three'],
      ['two', 'three', 'first here'],
      ['{-first here-}¶- moved', 'two', 'three', '{+first here+}¶+ moved'],
    ],
    [
      'one that went past another with a new word',
      ['top', 'Oil the clock.', 'Set the clock right within one day.', 'Keep the book.', 'end'],
      ['top', 'Keep the book.', 'Oil the clock.', 'Set the clock right within two days.', 'Ring.', 'end'],
      [
        'top',
        '{+Keep the book.+}¶+ moved',
        'Oil the clock.',
        'Set the clock right within {-one day-}{+two days+}.',
        '{-Keep the book.-}¶- moved',
        '{+Ring.+}¶+',
        'end',
      ],
    ],
    [
      'what is alike but came at the other end',
      ['Part 1 costs 20', 'Part 2 costs 30', 'Part 3 costs 40', 'end'],
      ['Part 2 costs 30', 'Part 3 costs 40', 'Part 4 costs 50', 'end'],
      ['{-Part 1 costs 20-}¶-', 'Part 2 costs 30', 'Part 3 costs 40', '{+Part 4 costs 50+}¶+', 'end'],
    ],
    [
      'a paragraph cut in two',
      ['One here. Two there.'],
      ['One here.', 'Two there.'],
      ['One here.¶+', '{- -}Two there.'],
    ],
    ['two that became one', ['One here.', 'Two there.'], ['One here. Two there.'], ['One here.¶-', '{+ +}Two there.']],
    [
      'a cell, and a new row',
      [
        [
          ['a', '1'],
          ['b', '2'],
        ],
      ],
      [
        [
          ['a', '1'],
          ['b', '3'],
          ['c', '4'],
        ],
      ],
      ['(a | 1)(b | {-2-}{+3+})+({+c+}¶+ | {+4+}¶+)'],
    ],
    [
      'a row that went where others came',
      [
        [
          ['a', '1'],
          ['b', '2'],
        ],
      ],
      [
        [
          ['a', '1'],
          ['c', '3'],
          ['d', '4'],
        ],
      ],
      ['(a | 1)-({-b-}¶- | {-2-}¶-)+({+c+}¶+ | {+3+}¶+)+({+d+}¶+ | {+4+}¶+)'],
    ],
    ['not case, when left out', ['The End'], ['the end'], ['the end'], { comparisonScope: { caseChanges: false } }],
    ['not space, when left out', ['a b'], ['a  b c'], ['a  b{+ c+}'], { comparisonScope: { whiteSpace: false } }],
    ['not tables, when left out', ['x', [['a']]], ['x'], ['x'], { comparisonScope: { tables: false } }],
  ])('%s', (_, original, revised, marked, options) => {
    expect(compare(original, revised, options).lines).toEqual(marked)
  })
})

// The counts are checked beside the records, as they come from the comparison of the body and not
// from the list of revisions.
test('equal documents have no changes', () => {
  const lines: Lines = ['one', [['a', 'b']], 'two']
  const { document, inserted, deleted, changedParagraphs } = compare(lines, lines)
  expect([document.revisions.length, inserted, deleted, changedParagraphs]).toEqual([0, 0, 0, 0])
})

// The two indents are 0.008 points apart, which must not be recorded as a change of format.
test('an indent that a file keeps less exactly is no new look', () => {
  const indented = (leftIndentPt: number) => ({
    ...createBlankDocument('a'),
    blocks: [{ ...paragraphOf('one'), format: { leftIndentPt } }],
  })
  expect(buildRedlineDocument(indented(17.85), indented(17.858)).document.revisions).toEqual([])
})

// One side names the font once, the other also for three kinds of script. The second check guards
// against too much leniency: Arial against the same slots must still give one revision.
test('a font that a file names for each script is no new look', () => {
  const written = (format: TextFormat) => ({
    ...createBlankDocument('a'),
    blocks: [{ ...paragraphOf(''), children: [{ id: 'box', type: 'text', text: '☐', format } as const] }],
  })
  const fontFamily = 'MS Gothic'
  const saved = { fontFamily, fontSlots: { ascii: fontFamily, hAnsi: fontFamily, eastAsia: fontFamily } }
  expect(buildRedlineDocument(written({ fontFamily }), written(saved)).document.revisions).toEqual([])
  expect(buildRedlineDocument(written({ fontFamily: 'Arial' }), written(saved)).document.revisions).toHaveLength(1)
})

// Both sides share the table, its rows and their ids, so style and shading are all that differs.
test('another table style is one change with the shading that gave way to it', () => {
  const table = tableOf([['a', 'b']])
  const [row] = table.rows
  const documentOf = (styleId: string, shading: string) => {
    const cells = row!.cells.map((cell) => ({ ...cell, shading }))
    return { ...createBlankDocument(''), blocks: [{ ...table, styleId, rows: [{ ...row!, cells }] }] }
  }
  const { document } = buildRedlineDocument(documentOf('Grid', 'FF0000'), documentOf('Bands', ''))
  const [marked] = document.blocks as readonly TableBlock[]
  // The table and its two cells each hold a property revision, three marks in all.
  const changes = [marked!, ...marked!.rows[0]!.cells].map(({ propertyRevision }) => propertyRevision!)
  expect(changes.map(({ previous }) => previous)).toMatchObject([
    { styleId: 'Grid' },
    { shading: 'FF0000' },
    { shading: 'FF0000' },
  ])
  // The records must be just the distinct ids of those marks, in order: marks with a common id
  // need a single record, and no record may lack a mark here.
  expect(document.revisions.map(({ id }) => id)).toEqual([...new Set(changes.map(({ id }) => id))])
})

test('columns and rows of other sizes are one change, a little more or less is none', () => {
  // With isChosen false the cells state no width and only the columns do. A height that is absent
  // leaves the row without both height and rule.
  const documentOf = (widths: readonly number[], height?: string, isChosen = true) => {
    const { rows, ...table } = tableOf([['a', 'b']])
    const cells = rows[0]!.cells.map((cell, at) => (isChosen ? { ...cell, width: `${widths[at]}pt` } : cell))
    const columns = widths.map((width) => ({ width: `${width}pt` }))
    const row = { ...rows[0]!, cells, ...(height && { height, heightRule: 'atLeast' as const }) }
    return { ...createBlankDocument(''), blocks: [{ ...table, columns, rows: [row] }] }
  }
  const changes = (revised: WordDocument) => buildRedlineDocument(documentOf([100, 100]), revised).document
  // Both columns grow by about a fifth, so each keeps about half of the table (120.2 of 240.2),
  // and the row gains a least height of 0.2 points. None of this may count.
  expect(changes(documentOf([120.2, 120], '0.2pt')).revisions).toEqual([])
  // Without a choice, columns follow their words.
  const drawn = documentOf([100, 100], undefined, false)
  // The same widths of 60 and 140 are compared twice with a table whose cells state none: first
  // without cell widths, which gives no revision, then with them, which gives one.
  const chosenLater = [false, true].map((isChosen) => documentOf([60, 140], undefined, isChosen))
  expect(chosenLater.map((one) => buildRedlineDocument(drawn, one).document.revisions.length)).toEqual([0, 1])
  const { blocks, revisions } = changes(documentOf([60, 140], '40pt'))
  const [table] = blocks as readonly TableBlock[]
  const [row] = table!.rows
  // Columns, row height and cell widths all differ, yet one record covers them.
  expect(revisions).toHaveLength(1)
  // Table, row and cell each keep their own earlier values, so that refusing the change can
  // restore them. The height before is undefined because the original row stated none.
  expect([table!, row!, row!.cells[1]!].map(({ propertyRevision }) => propertyRevision?.previous)).toMatchObject([
    { columns: [{ width: '100pt' }, { width: '100pt' }] },
    { height: undefined },
    { width: '100pt' },
  ])
})

// Brackets enclose a link, and a bar within them names another target than the usual one. The
// words are alike on both sides, so a mark on them can come only from the link: gained, lost or
// led elsewhere. The third pair shows that an equal link stays unmarked although its ids differ.
test.each([
  ['See our terms', 'See [our] terms', 'See {-our-}{+our+} terms'],
  ['See [our] old terms', 'See our terms', 'See {-our-}{+our+} {-old -}terms'],
  ['See [our terms]', 'See [our terms]', 'See our terms'],
  ['See [our terms]', 'See [our terms|elsewhere]', 'See {-our terms-}{+our terms+}'],
])('words that lead elsewhere are as good as new: %s, %s', (original, revised, marked) => {
  const linked = (line: string): WordDocument => {
    // Splitting at either bracket puts links at odd places: 'See [our] terms' gives 'See ', 'our',
    // ' terms', and index 1 is wrapped.
    const children = line.split(/[[\]]/).map((part, index): InlineNode => {
      const [text = '', place = 'here'] = part.split('|')
      const words: InlineNode = { id: `n${++count}`, type: 'text', text, format: {} }
      const url = `https://example.com/${place}`
      return index % 2 ? { id: `l${++count}`, type: 'hyperlink', url, children: [words] } : words
    })
    return { ...createBlankDocument(''), blocks: [{ ...paragraphOf(''), children }] }
  }
  expect(buildRedlineDocument(linked(original), linked(revised)).document.blocks.map(showBlock)).toEqual([marked])
})

// The revised document has no comments, so both that are expected come from the original. One lies
// on text that is still there, the other in a table that the scope leaves out.
test('comments of the original stay, also where their text is left out', () => {
  const [text, cell] = [paragraphOf('said here'), paragraphOf('gone')]
  // The anchor encloses the whole paragraph. Block ids double as the text of the comments.
  const comments = [text, cell].map(({ id, children }, index) => {
    const commentId = `comment${index}`
    const anchor: InlineNode = { id: `${commentId}-anchor`, type: 'commentAnchor', commentId, children }
    const range = { anchor: { blockId: id, offset: 0 }, focus: { blockId: id, offset: 4 } }
    return { paragraph: { ...text, id, children: [anchor] }, record: { id: commentId, author: 'Ann', text: id, range } }
  })
  const table = tableOf([['']])
  const [row] = table.rows
  // The commented paragraph replaces the empty one that tableOf put into the cell.
  const cells = [{ ...row!.cells[0]!, blocks: [comments[1]!.paragraph] }]
  const original = {
    ...createBlankDocument(''),
    blocks: [paragraphOf('One'), comments[0]!.paragraph, { ...table, rows: [{ ...row!, cells }] }],
    comments: comments.map(({ record }) => record),
  }
  const revised = { ...createBlankDocument(''), blocks: blocksOf(['One', 'said here']) }
  const { document } = buildRedlineDocument(original, revised, { comparisonScope: { tables: false } })
  const anchors = collectCommentAnchors(document.blocks)
  // Ranges are read from the anchors in the blocks, not from the records, whose ranges end at 4.
  // 'said here' is covered in full, from 0 to 9, in the revised paragraph. The comment from the
  // table has no text left and shrinks to a point at the start of the first block.
  expect(document.comments.map(({ id }) => anchors.get(id)?.range)).toEqual([
    { anchor: { blockId: revised.blocks[1]!.id, offset: 0 }, focus: { blockId: revised.blocks[1]!.id, offset: 9 } },
    { anchor: { blockId: revised.blocks[0]!.id, offset: 0 }, focus: { blockId: revised.blocks[0]!.id, offset: 0 } },
  ])
})

// The break stands alone in its paragraph. It has to be inserted or deleted together with that
// paragraph's end, and the lines around it stay unmarked.
test('a paragraph takes the end of its page along', () => {
  const pageEnd = { ...paragraphOf(''), children: [{ id: 'end', type: 'break', breakType: 'page' } as const] }
  const documentOf = (...blocks: WordBlock[]) => ({ ...createBlankDocument(''), blocks })
  const [short, long] = [
    documentOf(...blocksOf(['One', 'two'])),
    documentOf(paragraphOf('One'), pageEnd, paragraphOf('two')),
  ]
  // The same two documents are compared both ways, so an insertion in one direction must be a
  // deletion in the other.
  const marked = (original: WordDocument, revised: WordDocument) =>
    buildRedlineDocument(original, revised).document.blocks.map(showBlock)
  expect(marked(short, long)).toEqual(['One', '{+?+}¶+', 'two'])
  expect(marked(long, short)).toEqual(['One', '{-?-}¶-', 'two'])
})

// A bar is a page break, which shows as '?'. In the third pair both sides end with one, so it
// stays unmarked although a word before it differs.
test.each([
  ['One two', 'One| two', 'One{+?+} two'],
  ['|One two', 'One two', '{-?-}One two'],
  ['One two three|', 'One 2 three|', 'One {-two-}{+2+} three?'],
])('pages that end elsewhere amid the same words are marked: %s, %s', (original, revised, marked) => {
  const pages = (line: string): WordDocument => {
    // A bar at the start makes the first piece empty, so the paragraph begins with the break
    // itself.
    const [first, ...others] = line.split('|').map((text) => paragraphOf(text).children)
    const pageBreak = (): InlineNode => ({ id: `p${++count}`, type: 'break', breakType: 'page' })
    const children = [...first!, ...others.flatMap((nodes) => [pageBreak(), ...nodes])]
    return { ...createBlankDocument(''), blocks: [{ ...paragraphOf(''), children }] }
  }
  expect(buildRedlineDocument(pages(original), pages(revised)).document.blocks.map(showBlock)).toEqual([marked])
})

// Many alike empty lines, every third of the 6000, make it easy to pair the wrong ones; the counts
// below would then be higher.
test('long documents are compared in parts', () => {
  const lines = Array.from({ length: 6000 }, (_, index) => (index % 3 ? `Item ${index}` : ''))
  // Leaves out 'Item 10' and adds a line after index 5998. With the lines put at the very start
  // and end, that is three insertions and one deletion, spread over both ends of the document.
  const revised = lines.flatMap((line, index) =>
    index === 10 ? [] : index === 5998 ? [line, 'Added at the end'] : [line],
  )
  const { inserted, deleted, document } = compare(lines, ['At the start', ...revised, 'At the very end'])
  expect({ inserted, deleted }).toEqual({ inserted: 3, deleted: 1 })
  // The deleted paragraph stays in the result with its mark: 6000 original lines and 3 new ones.
  expect(document.blocks).toHaveLength(6003)
})

// The formats are taken from the blank document's own heading style, so the test holds whatever
// values that style has.
test('formats that a paragraph states as its style does are no change', () => {
  const { paragraphFormat = {}, textFormat = {} } = createBlankDocument('').styles.find(({ id }) => id === 'Heading1')!
  const titled = (format: ParagraphFormat, text: TextFormat = {}): WordDocument => {
    const children: InlineNode[] = [{ id: 'n', type: 'text', text: 'Title', format: text }]
    const blocks: WordBlock[] = [{ id: 'b', type: 'paragraph', styleId: 'Heading1', format, children }]
    return { ...createBlankDocument(''), blocks }
  }
  const changes = (revised: WordDocument) => buildRedlineDocument(titled({}), revised).document.revisions.length
  // The first document states the style's formats directly, along with left alignment and a line
  // spacing of 1.15, and must equal the one that states nothing. The second departs from it in a
  // paragraph format and in a text format, which gives two revisions.
  expect([
    changes(titled({ ...paragraphFormat, alignment: 'left', lineSpacing: 1.15 }, textFormat)),
    changes(titled({ ...paragraphFormat, spaceAfterPt: 40 }, { ...textFormat, fontSizePt: 7 })),
  ]).toEqual([0, 2])
})

// The original names no list and takes level 1 from its style. Stating level 1 is no change,
// stating level 2 is one.
test('a clause that states the level which its style gives it is the same', () => {
  const clause = (list: Partial<ParagraphBlock>): WordDocument => {
    const blank = createBlankDocument('')
    const styles = [...blank.styles, { id: 'Clause', name: 'Clause', listId: '1', listLevel: 1 }]
    return { ...blank, styles, blocks: [{ ...paragraphOf('Rent'), styleId: 'Clause', ...list }] }
  }
  const changes = [1, 2].map((listLevel) => buildRedlineDocument(clause({}), clause({ listId: '1', listLevel })))
  expect(changes.map(({ document }) => document.revisions.length)).toEqual([0, 1])
})

// The original has a number but no list of its own, while the revised clause states list, level
// and indent. Refusing the change must take these away again, not just put the old marker back.
test('a clause that was put on another level has the number of its style again once that is rejected', () => {
  const clause = (level: number, list: Partial<ParagraphBlock> = {}): WordDocument => {
    const numbering = { id: '1', level, marker: `level ${level}`, format: 'decimal' }
    return { ...createBlankDocument(''), blocks: [{ ...paragraphOf('Rent'), styleId: 'Clause', numbering, ...list }] }
  }
  const lower = clause(2, { listId: '1', listLevel: 2, format: { listType: 'decimal', leftIndentPt: 54 } })
  const { document } = buildRedlineDocument(clause(1), lower)
  // Gives the paragraph as it reads when its changes are refused.
  const refused = paragraphForView(document.blocks[0] as ParagraphBlock, 'original')
  expect(refused).toMatchObject({ styleId: 'Clause', format: {}, numbering: { marker: 'level 1' } })
  // Needed beside the check above because toMatchObject lets further properties pass: an indent of
  // 54 points left in the format would fail only here.
  expect([refused.listId, refused.format]).toEqual([undefined, {}])
})

// The word and the paragraph mark both become bold, but that is one change to accept or refuse.
test("a clause that became bold has the look of its number's mark again once that is rejected", () => {
  const clause = (text: string, mark: Partial<ParagraphBlock>): WordDocument => ({
    ...createBlankDocument(''),
    blocks: [{ ...paragraphOf(text), ...mark }],
  })
  const bold = clause('*Rent*', { __paragraphMarkFormat: { bold: true } })
  const { document } = buildRedlineDocument(clause('Rent', {}), bold)
  expect(document.revisions).toHaveLength(1)
  const { id } = document.revisions[0]!
  // The mark names the same revision as the single record. Its empty previous format says that the
  // mark had no look of its own before.
  expect(document.blocks[0]).toMatchObject({ markFormatRevision: { id, previousFormat: {} } })
})
