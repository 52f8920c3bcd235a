/*
 * Checks what is left of canvas commands and foreign blocks once they are reduced to what Markdown
 * can hold. Some tests call the block reduction directly, others send commands through the filter,
 * with a projected document where the result depends on the place of insertion. Tables are mostly
 * compared as written Markdown, because column sides and filled-up merges show there at once.
 */
import { expect, test } from 'vitest'
import { parseMathLinear } from '@/text/equations'
import {
  builtInNumberingDefinition,
  createParagraph,
  type InlineNode,
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphsOf,
  type TableBlock,
} from '@/word/model'
import { filterCanvasCommands, filterMarkdownCanvasCommand, plainBlocks } from './command-filter'
import { projectMarkdownToWord } from './projection'
import { blockToMarkdown } from './to-markdown'

const text = (letters: string): InlineNode => ({ id: letters, type: 'text', text: letters, format: {} })
const { root: ast } = parseMathLinear({ text: 'a/b' })
const { root: number } = parseMathLinear({ text: '2x' })

// Neither equation has a source beginning with a dollar sign, so each is written anew from its
// tree. The one that begins with a digit gets an empty group between the dollar sign and the
// digit.
test.each<[name: string, node: InlineNode, kept: string]>([
  ['bookmarked words', { id: 'b', type: 'bookmark', name: '_Toc1', children: [text('Aim')] }, 'Aim'],
  ['a field', { id: 'f', type: 'field', fieldType: 'DATE', instruction: 'DATE', children: [text('today')] }, 'today'],
  ['a control', { id: 'c', type: 'inlineGroup', contentControlId: '1', children: [text('Ann')] }, 'Ann'],
  ['a tab', { id: 't', type: 'tab' }, ' '],
  ['an arrow', { id: 'a', type: 'text', text: '\uF0E0', format: { fontFamily: 'Wingdings' } }, '→'],
  ['an equation', { id: 'm', type: 'math', ast, textFallback: 'a/b', sourcePath: 'body-block-1' }, '$\\frac{a}{b}$'],
  ['one that begins with a number', { id: 'm', type: 'math', ast: number, textFallback: '2x' }, '${}2x$'],
])('of a pasted piece %s stays', (_name, node, kept) => {
  const [block] = plainBlocks([{ ...createParagraph('p'), children: [node] }])
  const children = block!.type === 'paragraph' ? block!.children : []
  // Equations stay nodes of their own, so they are compared by their source path, all others by
  // their text.
  expect(children.map((one) => (one.type === 'text' ? one.text : one.sourcePath)).join('')).toBe(kept)
})

test('equations come into code as their source', () => {
  const { document } = projectMarkdownToWord('```\na = \n```')
  const equation = { id: 'm', type: 'math', ast, textFallback: 'a/b', sourcePath: 'body-block-1' } as const
  const fragment = { version: 1, blocks: [{ ...createParagraph('p'), children: [equation] }] } as const
  // Offset 4 is the end of 'a = ', where the equation is to go on.
  const at = { blockId: document.blocks[0]!.id, offset: 4 }
  expect(filterCanvasCommands(document, [{ type: 'fragment.insert', at, fragment }])[0]).toMatchObject({
    type: 'text.insert',
    text: '$\\frac{a}{b}$',
  })
})

test('a number typed in a cell or in code begins no list', () => {
  const { document } = projectMarkdownToWord('1. \n\n| 1. |\n| --- |\n\n```\n1. \n```')
  const definition = builtInNumberingDefinition('n1', 'numbering', '')
  const isList = (blockId: string) => {
    const start = { blockId, offset: 0 }
    // Both commands stand for one typed mark: the three characters of '1. ' are deleted, then the
    // list is applied. Where no list may begin, both have to go; if only the second were dropped,
    // the typed characters would be lost.
    const commands = filterCanvasCommands(document, [
      { type: 'text.delete', range: { anchor: start, focus: { blockId, offset: 3 } } },
      { type: 'paragraph.list', blockIds: [blockId], action: 'apply', definition },
    ])
    return commands.length > 0
  }
  // The paragraphs come in document order: the item, the cell, the code.
  expect(paragraphsOf(document).map(({ id }) => isList(id))).toEqual([true, false, false])
})

test('a paragraph with a formula comes into the code above it as its source', () => {
  const { document } = projectMarkdownToWord('```\nx = 1\n```\n\nand $E = mgh$ too')
  const [code, paragraph] = paragraphsOf(document)
  // A plain merge would bring the formula into the code as a node. So the text is inserted at
  // offset 5, the length of 'x = 1', and the paragraph is deleted afterwards.
  const merge = { type: 'paragraph.merge', firstBlockId: code!.id, secondBlockId: paragraph!.id } as const
  expect(filterCanvasCommands(document, [merge])).toMatchObject([
    { type: 'text.insert', at: { blockId: code!.id, offset: 5 }, text: 'and $E = mgh$ too' },
    { type: 'paragraph.delete', blockIds: [paragraph!.id] },
    { type: 'selection.set' },
  ])
})

test('the bullets of a style stay without it, but not the numbers of headings', () => {
  const numbering = { id: '7', level: 1, marker: '–', format: 'bullet' }
  // Neither paragraph has a list type of its own, only numbering. That becomes a list for the
  // first one; the heading style keeps the second from turning into an item.
  const blocks = plainBlocks([
    { ...createParagraph('p', 'Item'), styleId: 'ListBullet', numbering },
    { ...createParagraph('h', 'Aim'), styleId: 'Heading1', numbering: { ...numbering, format: 'decimal' } },
  ])
  expect(blocks).toMatchObject([{ listId: '7', listLevel: 1, format: { listType: 'bullet', listLevel: 1 } }, {}])
  expect(blocks[1]).not.toHaveProperty('format.listType')
})

test('the numbers of cells are text there, and an item begins with no blank', () => {
  const numbering = { id: '7', level: 2, marker: '1.1.2', format: 'decimal' }
  const item = { ...createParagraph('n'), numbering, format: { listType: 'multilevel' } } as const
  const cell = (id: string, block: ParagraphBlock) => ({ id, blocks: [block], columnSpan: 1, rowSpan: 1, style: {} })
  // The marker has digits and is therefore kept as written, where one without letters or digits
  // would become '•'. In the empty cell it stands alone, before 'Aim' it is followed by a blank.
  const cells = [cell('a', item), cell('b', { ...item, ...createParagraph('w', 'Aim'), numbering })]
  const [table] = plainBlocks([{ id: 't', type: 'table', rows: [{ id: 'r', cells }], style: {} }])
  expect(blockToMarkdown(table!)).toBe('| 1.1.2 | 1.1.2 Aim |\n| --- | --- |')
  expect(blockToMarkdown({ ...createParagraph('p', ' Aim'), format: { listType: 'decimal' } })).toBe('Aim')
})

test('what is moved on the page looks as before', () => {
  const source =
    '# a\n\n- b\n  1. c\n\n> d\n\n```js\ne\n```\n\n$$\nf\n$$\n\n```mermaid\ngraph LR\nA-->B\n```\n\n---\n\n| g |\n| -: |\n| h |'
  const { blocks } = projectMarkdownToWord(source).document
  // Blocks that were projected from Markdown must pass through unchanged, as the same reduction
  // runs on every inserted fragment.
  expect(plainBlocks(blocks)).toEqual(blocks)
})

test('cells of a sheet keep to the side of their column, and no empty lines come with them', () => {
  const row = (alignment: ParagraphFormat['alignment'], ...words: string[]): TableBlock['rows'][number] => ({
    id: words.join(''),
    cells: words.map((word, column) => {
      // The first column never gets a side, so 'Month' keeps the plain '---' while 'Rain' can
      // become '---:'.
      const format = column && alignment ? { alignment } : {}
      const blocks = [{ ...createParagraph(word), format, children: [text(word)] }]
      return { id: word, blocks, columnSpan: 1, rowSpan: 1, style: {} }
    }),
  })
  // The heading row doesn't count for the side of a column, nor does the empty cell beside
  // 'Later'. That leaves 55 and 61, which agree on the right.
  const rows = [
    row(undefined, 'Month', 'Rain'),
    row('right', 'June', '55'),
    row(undefined, 'Later', ''),
    row('right', 'July', '61'),
  ]
  const table: TableBlock = { id: 't', type: 'table', rows, style: {} }
  // 'before' and 'after' are ids of paragraphs without text. They are cut off because the fragment
  // says it is part of a table.
  const blocks = [createParagraph('before'), table, createParagraph('after')]
  const command = {
    type: 'fragment.insert',
    at: { blockId: 'p', offset: 0 },
    fragment: { version: 1, part: 'table', blocks },
  } as const
  const kept = filterMarkdownCanvasCommand(command)
  expect(kept?.type === 'fragment.insert' && kept.fragment.blocks.map((block) => blockToMarkdown(block))).toEqual([
    '| Month | Rain |\n| --- | ---: |\n| June | 55 |\n| Later |  |\n| July | 61 |',
  ])
})

test('below merged headings the others stay in their columns', () => {
  const cell = (word: string, spans: object = {}) => ({
    id: word,
    blocks: [createParagraph(`${word}-p`, word)],
    ...spans,
  })
  // 'Box' covers column 0 of two rows and 'Young' columns 1 and 2 of the first. An empty cell has
  // to fill column 0 of the second row, or 2025 would slip below 'Box'; another one follows
  // 'Young'.
  const rows = [
    { id: '1', cells: [cell('Box', { rowSpan: 2 }), cell('Young', { columnSpan: 2 })] },
    { id: '2', cells: [cell('2025'), cell('2026')] },
    { id: '3', cells: [cell('7'), cell('0'), cell('3')] },
  ]
  const [table] = plainBlocks([{ id: 't', type: 'table', rows, style: {} }])
  expect(blockToMarkdown(table!)).toBe('| Box | Young |  |\n| --- | --- | --- |\n|  | 2025 | 2026 |\n| 7 | 0 | 3 |')
})
