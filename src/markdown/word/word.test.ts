/*
 * Checks that Markdown shown as a page of Word blocks comes back as the same text, except where
 * the page was changed. Sources take one of three ways: project compares lists of blocks without
 * an editor, a bare editor controller hands its blocks to WrittenMarkdown, and
 * MarkdownWordDocument is driven by commands while its onEdit patches a copy of the source. An
 * edit is a start, an end and a text that count in the source as it was before that edit, so edits
 * have to be applied at once and in order. Many tests then undo, or open the written text again,
 * to see that page and source still agree.
 */
import { expect, it } from 'vitest'
import {
  blocksToHtml,
  builtInNumberingDefinition,
  createParagraph,
  type DocxCommand,
  paragraphsOf,
  inlineLength,
  lineAcross,
  numberingPresets,
  type ParagraphBlock,
  paragraphText,
  type TableBlock,
  type WordBlock,
  type WordPosition,
} from '@/word/model'
import { createWordEditorController } from '@/word/session'
import type { EditorI18n } from '@/ui/base'
import { writeMarked } from '../model'
import { contextItems, runContextItem } from './context-menu'
import { projectMarkdownToWord } from './projection'
import { codeFont } from './styles'
import { blockToMarkdown } from './to-markdown'
import { spellTyped } from './typed-text'
import { MarkdownWordDocument } from './word-document'
import { WrittenMarkdown } from './written-markdown'

/**
 * Reads a source into blocks and returns them with a write function that tells what the text
 * becomes once the page holds other blocks. One WrittenMarkdown lives behind all calls of write,
 * so a second call goes on from the result of the first, although the blocks given to it are
 * usually made from the ones read at the beginning.
 */
const project = (source: string) => {
  const projection = projectMarkdownToWord(source, { createdAt: 0 })
  const { blocks } = projection.document
  const written = new WrittenMarkdown(source, projection, blocks)
  const write = (next: readonly WordBlock[]) => {
    // Has to be read before the update, which changes written.text. The offsets of the edit count
    // in this old text.
    const before = written.text
    const edit = written.update(next)
    // No edit means that the text stays. Otherwise the edit is applied by hand: with the old text
    // ab and the edit 2, 2, '!', the result is ab!.
    const text = edit ? before.slice(0, edit.start) + edit.text + before.slice(edit.end) : before
    // Whoever applies only the edits must arrive at the text that WrittenMarkdown holds itself, or
    // later offsets would point to wrong places. As this stands in the helper, it is checked at
    // each write.
    expect(written.text).toBe(text)
    return text
  }
  return { blocks, write }
}

/** The paragraph with a word at its end. */
const typed = (block: WordBlock, text: string): WordBlock => {
  // Copies the block instead of changing it and keeps its id, so the writer can tell which block
  // it was. The new node has an empty format and stands last, so the word is plain even behind
  // bold text. A second call with the same original block replaces the word rather than adding to
  // it, because the original never gets it.
  const { children, ...rest } = block as ParagraphBlock
  return { ...rest, children: [...children, { id: `typed-${block.id}`, type: 'text', text, format: {} }] }
}
/**
 * Builds a list item as the editor would hold it. The level counts from 0 and stands both on the
 * block and in its format, and the text node derives its id from that of the block.
 */
const item = (id: string, text: string, listType: 'bullet' | 'decimal', listLevel = 0): ParagraphBlock => ({
  id,
  type: 'paragraph',
  styleId: 'Normal',
  listLevel,
  format: { listType, listLevel },
  children: [{ id: `${id}-text`, type: 'text', text, format: {} }],
})
/**
 * An item turned into an ordinary paragraph: the empty format takes away the list type. With an
 * empty text it serves below as a blank line, or as the last block of a fragment that takes up the
 * words behind the caret.
 */
const plain = (id: string, text: string): ParagraphBlock => ({ ...item(id, text, 'bullet'), format: {} })

// Each block is spelled from its content alone, without the source at hand, and blocks are joined
// by a blank line. A row with undefined expects its source back, since undefined lets the default
// of the parameter step in. The row '> quoted' expects just quoted: the sign of the quote doesn't
// come from blockToMarkdown. The other rows show which signs need a backslash, such as a bar
// within a cell, and which don't, such as the stars in 2 * 3 * 4.
it.each([
  ['plain *marks* and `code`', undefined],
  ['look\\![there](https://a.b), !\\[a\\]', undefined],
  ['a **bold *both* word**', undefined],
  ['[text](https://a.b "title") and <https://a.b>', undefined],
  ['$a^2$ costs \\$5', undefined],
  ['costs \\$**5** or **6\\$** or $**c**$', undefined],
  ['\\>5 % or > 6', undefined],
  ['# Title {#own}', undefined],
  ['> quoted', 'quoted'],
  ['```js\nlet a\n\nlet b\n```', undefined],
  ['| a | b |\n| :--- | ---: |\n| 1 | x\\|y |', undefined],
  ['| a |\n| --- |\n| x\\\\\\|y |', undefined],
  ['press <kbd>F1</kbd>', undefined],
  ['one  \ntwo\nthree', undefined],
  ['one\n\u00a0\ntwo', undefined],
  ['## 1. One - **two** - three', undefined],
  ['**a** + b, *1. c* and [- d](https://a.b)', undefined],
  ['| 1. | - |\n| --- | --- |\n| + | # a |', undefined],
  ['one\n\\- two', undefined],
  ['# Number \\#', undefined],
  ['# one<br>two', undefined],
  ['see [https:$x^2$//a.b](https://a.b)', undefined],
  ['see <https://a.b/c>[d](https://e.f)', undefined],
  ['**see https://a.b/c** or ~~<https://a.b>~~, *www.a.b*', undefined],
  ['[https:**//a.b**](https://a.b) and [`https://a.b`](https://a.b)', undefined],
  ['[a](b "c\\\\")', undefined],
  ['a { b, {\\{.note}} and {name}', undefined],
  ['a | b\n\\--- | ---', undefined],
  ['| a | b |\n\\| --- | --- |', undefined],
  ['text {.note #a key="b c"}', undefined],
  ['two\nlines\n{.note}', undefined],
  ['[text](https://a.b){target=_blank}', undefined],
  ['## Title {.x #own}', undefined],
  ['```js {.wide}\nlet a\n```', undefined],
  ['`{.note}`', undefined],
  ['snake_case and 2 * 3 * 4', 'snake_case and 2 * 3 * 4'],
])('writes %j back', (source, expected = source) => {
  expect(
    project(source)
      .blocks.map((block) => blockToMarkdown(block))
      .join('\n\n'),
  ).toBe(expected)
})

// Whether stars count as marks depends on the letters beside them. In a**(x)**b the first pair
// stands between a letter and a bracket, so Markdown would show it as stars, and an element is
// written instead. Between the CJK characters of the last row the stars stay, although brackets
// are within them, too.
it.each<[string, string]>([
  ['a|**(x)|b', 'a<strong>(x)</strong>b'],
  ['"|**so"|next, |**so|. On', '"<strong>so"</strong>next, **so**. On'],
  ['|**Note:|text |*5%|', '<strong>Note:</strong>text *5%*'],
  ['|**bold |***both|*slant|none', '<strong>bold *both*</strong>*slant*none'],
  ['潮|**「中」|です', '潮**「中」**です'],
])('marks that would be read as letters are elements: %j', (given, written) => {
  // The bars part the text into nodes, and leading stars give a node its look. A bar at the very
  // beginning yields an empty first node, which must not disturb the marks that follow it.
  const children = given.split('|').map((part, index) => {
    const [, signs, text] = /^(\**)([^]*)$/.exec(part)!
    // One star means italic, two mean bold and three mean both: for ***both the length is 3, which
    // is above 1 and odd.
    const format = { bold: signs!.length > 1, italic: signs!.length % 2 === 1 }
    return { id: `${index}`, type: 'text', text: text!, format } as const
  })
  const paragraph = { ...plain('p', ''), children }
  expect(blockToMarkdown(paragraph)).toBe(written)
})

// With showHtml given, inline HTML becomes a look of the page instead of visible tags, yet the
// source keeps its tags. The last source opens an element and doesn't close it, and even there the
// new word goes to the very end without a closing tag being added.
it.each([
  'press <kbd>Ctrl</kbd><kbd>C</kbd> twice',
  'H<sub>2</sub>O, <b>bold and *both*</b> and **bold with <i>both</i> in it**',
  '<a href="https://a.b/?c&amp;d">see <b>it</b></a>, <span title="x">that</span>',
  'a logo <img src="a.png" width="40"> with text <!-- note -->',
  'done [x], to do [ ], and [see] the [note]',
  'a <b>word',
])('shows the HTML of %j as what it means, and keeps it', (source) => {
  const projection = projectMarkdownToWord(source, { showHtml: () => ({}) })
  const { blocks } = projection.document
  const written = new WrittenMarkdown(source, projection, blocks)
  // The edit itself is compared, not just the resulting text. Start and end both equal the length
  // of the source, so it inserts one letter and rewrites nothing in front of it.
  const edit = written.update([typed(blocks[0]!, '!')])
  expect(edit).toEqual({ start: source.length, end: source.length, text: '!' })
})

// A link written by name must not turn into one with its address, and the reverse holds in the
// third row, where an address that has a definition stays spelled out. Just the first block is
// given to write, and the definitions below it remain all the same, with their title and angle
// brackets.
it.each([
  ['see [the *big* manual][man], [Manual][], [manual]'],
  ['![icon][ico]{width=20}, [manual]{.x}: here'],
  ['[manual] and [text](https://a.b/manual)'],
])('keeps the names of addresses in %j', (text) => {
  const source = `${text}\n\n[man]: https://a.b/long "Title"\n[manual]: <https://a.b/manual>\n[ico]: i.png\n`
  const { blocks, write } = project(source)
  expect(write([typed(blocks[0]!, '!')])).toBe(source.replace(text, `${text}!`))
})

it('goes on with the HTML around a word that is typed over', async () => {
  const source = 'press <kbd>F1</kbd> or see [it](https://a.b)'
  const projection = projectMarkdownToWord(source, { showHtml: () => ({}) })
  const controller = createWordEditorController({ document: projection.document, documentName: 'a.md', mode: 'edit' })
  await controller.ready()
  // The blocks to compare with are taken from the controller once it is ready, because later
  // updates come from the same controller.
  const { blocks } = controller.getDocument()
  const written = new WrittenMarkdown(source, projection, blocks)
  // Replaces a range the way an editor does when somebody types over a selection: one transaction
  // deletes and then inserts at the anchor. The anchor is the start of the deleted range, so it is
  // still valid after the deletion.
  const typeOver = (from: number, to: number, text: string) => {
    const [anchor, focus] = [from, to].map((offset) => ({ blockId: blocks[0]!.id, offset })) as [
      WordPosition,
      WordPosition,
    ]
    controller.transact([
      { type: 'text.delete', range: { anchor, focus } },
      { type: 'text.insert', at: anchor, text },
    ])
    // Told after each transaction, so that the second replacement starts from a text that already
    // holds the first.
    written.update(controller.getDocument().blocks)
  }
  // Offsets count letters of the page, where tags and addresses take no room. In 'press F1 or see
  // it' the key stands at 6 to 8 and the link at 16 to 18. F2 is as long as F1, so the second pair
  // still fits after the first change.
  typeOver(6, 8, 'F2')
  typeOver(16, 18, 'that')
  controller.dispose()
  expect(written.text).toBe('press <kbd>F2</kbd> or see [that](https://a.b)')
})

// Settings that are a list rather than names with values come as a block with children of its own,
// so a word can be added as to a paragraph. The closing line of dots is kept instead of being
// turned into dashes.
it('ends settings as they ended', () => {
  const { blocks, write } = project('---\n- a\n...\n\n# Title\n')
  expect(write([typed(blocks[0]!, 'b'), ...blocks.slice(1)])).toBe('---\n- ab\n...\n\n# Title\n')
})

// Each step changes the same original paragraph, while the writer goes on from its last result. So
// the text of the link, the words behind it and its address are tried one after another without
// adding up.
it('names an address also where the text of a link is another one, but not another address', () => {
  const source = 'see [manual]\n\n[manual]: https://a.b\n'
  const { blocks, write } = project(source)
  const paragraph = blocks[0] as ParagraphBlock
  const link = paragraph.children[1] as Extract<ParagraphBlock['children'][number], { type: 'hyperlink' }>
  // Puts another link in the place of the old one, behind the untouched words 'see ', and adds
  // text directly after it.
  const changed = (next: typeof link, after = '') => [
    typed({ ...paragraph, children: [paragraph.children[0]!, next] }, after),
  ]
  const words = [{ id: 'words', type: 'text', text: 'this', format: {} }] as const
  // Other words but the same address: the name moves into a second pair of brackets, so the
  // definition is still used.
  expect(write(changed({ ...link, children: words }))).toContain('see [this][manual]\n')
  // The empty pair of brackets parts the name from what follows. Without it, [manual](old) would
  // be read as a link to old.
  expect(write(changed(link, '(old)'))).toContain('see [manual][](old)\n')
  // With another address the name no longer fits, so the address is written out beside the words.
  expect(write(changed({ ...link, url: 'https://c.d' }))).toContain('see [manual](https://c.d)\n')
})

// readHtml hands the markup on unchanged here, so the result shows what the projection itself
// makes of it. The script leaves no text at all, and the last link becomes a plain text node
// without its address. Looks such as superscript and bold end up in the format of the node.
it('shows HTML in its look, without the tags', () => {
  const source = 'E = mc<sup>2</sup> <b>now</b> <script>x()</script><a href="javascript:x()">there</a>'
  const read = projectMarkdownToWord(source, { readHtml: (html) => html }).document.blocks[0] as ParagraphBlock
  expect(read.children.map((node) => node.type === 'text' && [node.text, node.format])).toEqual([
    ['E = mc', {}],
    ['2', { superscript: true }],
    [' ', {}],
    ['now', { bold: true }],
    [' ', {}],
    ['there', {}],
  ])
})

// A value is quoted just where YAML would read something else in the bare words. A colon with a
// blank behind it would begin another name, and a quote at the beginning would end the value after
// Old, so both are quoted and inner quotes get a backslash. A value that is already quoted, with a
// comment behind it, and a list in brackets stay as they are.
it.each([
  ['Trip', 'Trip'],
  ['Oven: cold at 9:30', '"Oven: cold at 9:30"'],
  ['"Old" names', '"\\"Old\\" names"'],
  ['"Old: names" # so', '"Old: names" # so'],
  ['[a, b]', '[a, b]'],
])('a setting is written so that others can read it: %j', (value, written) => {
  const [settings] = project(`---\ntitle: ${value}\n---\n`).blocks
  expect(blockToMarkdown(settings!)).toBe(`---\ntitle: ${written}\n---`)
})

/**
 * A source with spellings that a writer would easily make uniform: an underlined heading, old in
 * underscores, a wrapped line, stars as bullets, four blanks before a deeper item and a count from
 * 3). Its blocks are 0 the settings, 1 the title, 2 the paragraph, 3 one, 4 two, 5 deep, 6 three
 * and 7 four. The definition of ref has no block, which matters for the indexes used below.
 */
const letter =
  '---\ntitle: Trip\n---\n\nTitle\n=====\n\nSome __old__ ways,\nhard wrapped.\n\n[ref]: https://a.b\n\n* one [ref]\n* [ ] two\n    * deep\n\n3) three\n4) four\n'

// A row holds a change of the blocks and the same change made by hand in the source. The first row
// copies each block, so new objects with equal content must count as unchanged. New items take
// sign, indentation and count from their neighbours: behind three a new item becomes 4), and four
// moves on to 5). An item that becomes text also needs a blank line, or it would be read as a
// further line of the item above.
it.each<[string, (blocks: readonly WordBlock[]) => readonly WordBlock[], (source: string) => string]>([
  ['nothing', (blocks) => blocks.map((block) => ({ ...block })), (source) => source],
  [
    'one paragraph',
    (blocks) => blocks.with(2, typed(blocks[2]!, '!')),
    (source) => source.replace('hard wrapped.', 'hard wrapped.!'),
  ],
  ['an item', (blocks) => blocks.with(4, typed(blocks[4]!, '!')), (source) => source.replace('two', 'two!')],
  [
    'a new item',
    (blocks) => blocks.toSpliced(5, 0, item('new', 'new', 'bullet')),
    (source) => source.replace('two\n', 'two\n* new\n'),
  ],
  [
    'a deeper item',
    (blocks) => blocks.toSpliced(6, 0, item('new', 'new', 'bullet', 1)),
    (source) => source.replace('deep\n', 'deep\n    * new\n'),
  ],
  [
    'an item above a deeper one',
    (blocks) => blocks.toSpliced(5, 0, item('new', 'new', 'bullet', 1)),
    (source) => source.replace('    * deep', '    * new\n    * deep'),
  ],
  [
    'a counted item',
    (blocks) => [...blocks.slice(0, 7), item('new', 'new', 'decimal'), { ...blocks[7]! }],
    (source) => source.replace('three\n4) four', 'three\n4) new\n5) four'),
  ],
  [
    'a paragraph gone, not the definition after it',
    (blocks) => blocks.toSpliced(2, 1),
    (source) => source.replace('Some __old__ ways,\nhard wrapped.\n\n', ''),
  ],
  ['a last paragraph', (blocks) => [...blocks, plain('new', 'End')], (source) => source.replace(/\n$/, '\n\nEnd\n')],
  [
    'an item that becomes text',
    (blocks) => blocks.with(7, plain(blocks[7]!.id, 'four')),
    (source) => source.replace('4) four', '\nfour'),
  ],
])('changes %s and nothing else', (_name, change, expected) => {
  // Both kinds of line ends go through the same changes. The expected text is worked out once with
  // plain line feeds, so the result is brought to these before it is compared.
  for (const source of [letter, letter.replaceAll('\n', '\r\n')]) {
    const { blocks, write } = project(source)
    const next = write(change(blocks))
    expect(next.replaceAll('\r\n', '\n')).toBe(expected(letter))
    expect(next.includes('\r\n')).toBe(source.includes('\r\n'))
    // Finds a line feed without a carriage return before it. There may be one just if the source
    // had no CRLF, so new lines must use the ends that the file has, and a mixed file fails here.
    expect(/(?<!\r)\n/.test(next)).toBe(!source.includes('\r\n'))
  }
})

// Only the first block is left. The definition stood between the two paragraphs and belongs to
// neither, so it stays when the one below it goes, and the file still ends with one line break.
it('the addresses of links outlive the last paragraph, which they stand before', () => {
  const source = 'one [it]\n\n[it]: https://a.b\n\ntwo\n'
  const { blocks, write } = project(source)
  expect(write(blocks.slice(0, 1))).toBe('one [it]\n\n[it]: https://a.b\n')
})

// Signs, indentation and blank lines belong to the place in the list, not to the item that moves.
// Numbers are counted by place too, but a list in which each number is 1 keeps its ones.
it.each([
  ['- a\n- b\n- c', '- c\n- a\n- b'],
  ['  * a\n  * b\n  * c', '  * c\n  * a\n  * b'],
  ['+ a\n\n+ b\n\n+ c', '+ c\n\n+ a\n\n+ b'],
  ['1) a\n2) b\n3) c', '1) c\n2) a\n3) b'],
  ['1. a\n1. b\n1. c', '1. c\n1. a\n1. b'],
])('the last item of %j goes to the front', (list, expected) => {
  const { blocks, write } = project(`p\n\n${list}\n\nq\n`)
  // The blocks are p, a, b, c and q, so c is number 3. It gets a new id, which means that the
  // writer can't recognise it as the old item. It is taken out first and then put in at 1, behind
  // p.
  const moved = { ...blocks[3]!, id: 'moved' }
  expect(write(blocks.toSpliced(3, 1).toSpliced(1, 0, moved))).toBe(`p\n\n${expected}\n\nq\n`)
})

// The sources hold spellings that would not survive being written anew, such as an entity, a lazy
// quote line and a tab behind a bullet. Typing in one place must leave them alone.
it.each([
  'a __b__ costs $20, &amp; \\# is^[a [note].]',
  'see [not][] and [it]\n\n[it]: </a b> "c"',
  'Title *one*\n===',
  '    indented\n\n\tcode',
  '> > hard\n> wrapped _words_',
  '-\t__a__\n\tb',
])('typing into %j leaves what stands beside it as it is', (source) => {
  const { blocks, write } = project(source)
  // The word grows as under the fingers: a blank, then ' m', then ' me', each time beginning with
  // the original block. The blank alone at the end of a line is the hard step, because Markdown
  // drops it there and the next step still has to find the right place.
  for (const text of [' ', ' m']) write([typed(blocks[0]!, text)])
  // The word is expected at the end of the first block. That is before the definition if there is
  // one, before the underline of a heading, or else at the end of the source. The pattern has no
  // global flag, so just the first such place counts.
  expect(write([typed(blocks[0]!, ' me')])).toBe(source.replace(/(?=\n\n\[|\n=|$)/, ' me'))
})

// The new item is one level deeper than any in the source, so its indentation has to be derived:
// one tab for level 1 leads to two tabs for level 2.
it('indents an item by a tab where the one around it is', () => {
  const { blocks, write } = project('- a\n\t- b\n')
  expect(write([...blocks, item('new', 'c', 'bullet', 2)])).toBe('- a\n\t- b\n\t\t- c\n')
})

// The second write gets a copy of the block as it was read. So it is the content that brings back
// the underscores and the wrapped line, not the identity of the object, and an intermediate change
// must not make the writer forget them.
it('brings the old spelling back with an undone change', () => {
  const { blocks, write } = project(letter)
  expect(write(blocks.with(2, typed(blocks[2]!, '!')))).not.toBe(letter)
  expect(write(blocks.with(2, { ...blocks[2]! }))).toBe(letter)
})

// An empty source still has one block, as there must be a place for the caret. Empty paragraphs
// have no spelling in Markdown, so they are left out wherever they stand, between paragraphs as
// well as at the end. If nothing but empty ones is left, the text is empty again, without a lone
// line break.
it('begins with an empty paragraph, and writes what is typed there', () => {
  const { blocks, write } = project('')
  expect(blocks).toHaveLength(1)
  expect(write([typed(blocks[0]!, 'Hello'), plain('empty', '')])).toBe('Hello\n')
  expect(write([typed(blocks[0]!, 'Hello'), plain('empty', 'you')])).toBe('Hello\n\nyou\n')
  const blanks = [plain('b1', ''), plain('b2', '')]
  expect(write([typed(blocks[0]!, 'Hello'), ...blanks])).toBe('Hello\n')
  expect(write([typed(blocks[0]!, 'Hello'), blanks[0]!, plain('new', 'you'), blanks[1]!])).toBe('Hello\n\nyou\n')
  expect(write(blanks)).toBe('')
})

// Something the page can't show as written is reported twice: as a diagnostic with the id of its
// block, and by its message alone in the metadata of the document. The blocks are still written
// back exactly, including the settings within the diagram and its style statement.
it('says what the page shows in another way', () => {
  const chart = '```mermaid\n---\ntitle: Way\n---\ngraph LR\nA-->B\nstyle A fill:#fff\n```'
  const source = `${chart}\n\n<hr>`
  const { document, diagnostics } = projectMarkdownToWord(source)
  const [diagram, html] = document.blocks
  expect(diagnostics).toEqual([
    {
      code: 'unsupported-node',
      message: 'The diagram was drawn without 1 styling statement(s) this renderer does not apply.',
      nodeId: diagram!.id,
    },
    {
      code: 'normalized-source',
      message: 'Raw HTML is represented as editable text and will be normalized on save.',
      nodeId: html!.id,
    },
  ])
  expect(document.metadata.importWarnings).toEqual(diagnostics.map(({ message }) => message))
  expect(document.blocks.map((block) => blockToMarkdown(block)).join('\n\n')).toBe(source)
})

// A diagram is a paragraph whose only child is the drawing. Words beside it can't stand within the
// fence, so they become a paragraph below. Without children, nothing is left to draw and the fence
// is not written, both for a second block and for the diagram itself.
it('keeps what is written beside a diagram, and leaves out a diagram that was deleted', () => {
  const source = '```mermaid\ngraph LR\nA-->B\n```'
  const { blocks, write } = project(source)
  const diagram = blocks[0] as ParagraphBlock
  expect(write([typed(diagram, 'note')])).toBe(`${source}\n\nnote`)
  expect(write([diagram, { ...diagram, id: 'next', children: [] }]).trimEnd()).toBe(source)
  expect(write([{ ...diagram, children: [] }]).trim()).toBe('')
})

// A row gives the source, the source after an X at the end of the first paragraph or cell, and the
// source after a split at offset 3. undefined stands for code and tables, where no split is tried.
// Attributes of a block stay behind its words, and on a split they stay with the upper part. In a
// table that is lined up, the X takes the place of a padding blank. If there is no room, as in
// |---|, the whole column grows by one. Tables that aren't lined up change in the one cell only.
it.each([
  ['one two {.note #a key="b c"}', 'one twoX {.note #a key="b c"}', 'one {.note #a key="b c"}\n\n two'],
  ['# one two {#own .x}', '# one twoX {#own .x}', '# one {#own .x}\n\n#  two'],
  ['- one two {.a}\n- b', '- one twoX {.a}\n- b', '- one {.a}\n- two\n- b'],
  ['one [two](c){.btn} end {.y}', 'one [two](c){.btn} endX {.y}', 'one {.y}\n\n [two](c){.btn} end'],
  ['one ![two](a.png){width=50}', 'one ![two](a.png){width=50}X', 'one\n\n ![two](a.png){width=50}'],
  ['one **two**{.red} `c`{.d} end', 'one **two**{.red} `c`{.d} endX', 'one\n\n **two**{.red} `c`{.d} end'],
  ['```js {.wide}\nlet a\n```', '```js {.wide}\nlet aX\n```', undefined],
  [
    '| a {.h} | b |\n| --- | --- |\n| 1 {colspan=2} | 2 |\n\n{.t}',
    '| aX {.h} | b |\n| --- | --- |\n| 1 {colspan=2} | 2 |\n\n{.t}',
    undefined,
  ],
  [
    '| Item     | Price |\n|:---------|------:|\n| Hive     |  90 € |\n| *Smoker* |     5 |',
    '| ItemX    | Price |\n|:---------|------:|\n| Hive     |  90 € |\n| *Smoker* |     5 |',
    undefined,
  ],
  [
    '| Key    |  1   |\n| ------ | :--: |\n| Normal | `--` |\n| Long   | `-`  |',
    '| KeyX   |  1   |\n| ------ | :--: |\n| Normal | `--` |\n| Long   | `-`  |',
    undefined,
  ],
  [
    '| Key    | Use     |\n|--------|---------|\n| a      |  b      |\n| b      | c       |',
    '| KeyX   | Use     |\n|--------|---------|\n| a      |  b      |\n| b      | c       |',
    undefined,
  ],
  ['| 鍵   | Use |\n| ---- | --- |\n| long | ✅  |', '| 鍵X  | Use |\n| ---- | --- |\n| long | ✅  |', undefined],
  ['|a|b|\n|-|:-:|\n|long|2|', '|aX|b|\n|-|:-:|\n|long|2|', undefined],
  ['| a | b |\n| - | - |\n| long | 2 |', '| aX | b |\n| - | - |\n| long | 2 |', undefined],
  ['a | b\n:- | -\nc | --- ', '| aX | b |\n:- | -\nc | --- ', undefined],
  ['| a | b |\n|---|---|\n| 1 | 2 |', '| aX | b |\n|----|---|\n| 1  | 2 |', undefined],
  [
    '| a | _b_ |\n| --- | --- |\n| `c | d` | 1.2 |\n| __e__ * |\n| *f* | <br/>&ndash; |',
    '| aX | _b_ |\n| --- | --- |\n| `c | d` | 1.2 |\n| __e__ * |\n| *f* | <br/>&ndash; |',
    undefined,
  ],
  [
    '| **[a](b)** &copy; [c][d] e\\|f |\n| --- |\n\n[d]: e',
    '| **[a](b)** &copy; [c][d] e\\|fX |\n| --- |\n\n[d]: e',
    undefined,
  ],
])('keeps the attributes and columns of %j while it is typed into and split', async (source, typedInto, split) => {
  // Opens the source anew for each change, so typing and splitting don't build on each other. The
  // change is made by the editor rather than by hand, as the editor decides which half of a split
  // paragraph keeps which properties.
  const edited = async (change: (paragraph: ParagraphBlock) => DocxCommand) => {
    const projection = projectMarkdownToWord(source)
    const controller = createWordEditorController({ document: projection.document, documentName: 'a.md', mode: 'edit' })
    await controller.ready()
    const { blocks } = controller.getDocument()
    const written = new WrittenMarkdown(source, projection, blocks)
    const [first] = blocks
    // The change goes to the first paragraph, which is the one in the first cell of the first row
    // when the source begins with a table.
    controller.transact([
      change((first?.type === 'table' ? first.rows[0]!.cells[0]!.blocks[0] : first) as ParagraphBlock),
    ])
    written.update(controller.getDocument().blocks)
    controller.dispose()
    return written.text
  }
  const end = ({ id, children }: ParagraphBlock) => ({ blockId: id, offset: inlineLength(children) })
  expect(await edited((paragraph) => ({ type: 'text.insert', at: end(paragraph), text: 'X' }))).toBe(typedInto)
  if (split === undefined) return
  expect(await edited(({ id }) => ({ type: 'paragraph.split', at: { blockId: id, offset: 3 } }))).toBe(split)
  // A split at 0 leaves an empty paragraph above and all words below. Here the attributes have to
  // go with the words, unlike in the split at 3, so the first line must be found whole. The sign
  // of a heading or an item is taken off before, since the lower part may have another one.
  const pushed = await edited(({ id }) => ({ type: 'paragraph.split', at: { blockId: id, offset: 0 } }))
  expect(pushed.trim()).toContain(source.split('\n')[0]!.replace(/^[#-] /, ''))
})

// The new item takes its sign, its quote marks, its empty box and its spacing from the item in
// which Enter was pressed, and numbers below it move on. With two lists beside each other it
// belongs to the one above: after 2. one comes 3. new, although a bullet follows. A heading is the
// exception, as the item after it is plain.
it.each([
  ['p\n\n- [ ] one\n- [ ] two\n', 'p\n\n- [ ] one\n- [ ] new\n- [ ] two\n'],
  ['p\n\n1. one\n2. two\n', 'p\n\n1. one\n2. new\n3. two\n'],
  ['p\n\n- one\n\n- two\n', 'p\n\n- one\n\n- new\n\n- two\n'],
  ['p\n\n> 1. one\n> 2. two\n', 'p\n\n> 1. one\n> 2. new\n> 3. two\n'],
  ['1. o\n\n- one\n- two\n', '1. o\n\n- one\n- new\n- two\n'],
  ['1. o\n2. one\n\n- two\n', '1. o\n2. one\n3. new\n\n- two\n'],
  ['p\n\n- ## one\n- two\n', 'p\n\n- ## one\n- new\n- two\n'],
])('Enter in a list makes an item of its kind: %j', async (source, expected) => {
  let text = source
  const document = await MarkdownWordDocument.open(source, {
    documentName: '',
    readonly: false,
    onView() {},
    onEdit: (edit) => (text = text.slice(0, edit.start) + edit.text + text.slice(edit.end)),
  })
  // The item with Enter is the second block in each of the rows.
  const item = document.controller.getDocument().blocks[1] as ParagraphBlock
  document.write([{ type: 'paragraph.split', at: { blockId: item.id, offset: inlineLength(item.children) } }])
  // The split leaves the caret in the new item, so its id needn't be looked up.
  document.write([{ type: 'text.insert', at: document.controller.getSelection()!.focus, text: 'new' }])
  expect(text).toBe(expected)
  document.close()
})

// The same words need another spelling in each place. Between words the stars are escaped, in a
// cell the bar as well. Within code, an address or a formula a backslash would be visible, so
// there just the bar in a cell gets one.
it.each([
  ['x, **x** and x', 'a|\\*b\\*, **a|\\*b\\*** and a|\\*b\\*'],
  ['| x | `x` |\n| --- | --- |\n| 1 | x |', '| a\\|\\*b\\* | `a\\|*b*` |\n| --- | --- |\n| 1 | a\\|\\*b\\* |'],
  ['`x` [c](x)\n\n```\nx\n```\n\n$x$', '`a|*b*` [c](a|*b*)\n\n```\na|*b*\n```\n\n$a|*b*$'],
])('on the page, what replaces a word of %j is text as if it was typed there', (source, expected) => {
  // Each x in the source is a range of one letter. The ranges are in the order of the source,
  // which the replacement below relies on.
  const ranges = Array.from(source.matchAll(/x/g), ({ index }) => ({ start: index, end: index + 1 }))
  const texts = spellTyped(source, ranges, 'a|*b*').values()
  // spellTyped gives one spelling for each range in the same order, so the iterator and replaceAll
  // walk through the places together.
  expect(source.replaceAll('x', () => texts.next().value!)).toBe(expected)
})

// When a paragraph comes between, the deeper item below has nothing to be within and moves to the
// left. The spelling of its old place must be remembered until the paragraph is gone again.
it.each([
  ['- a\n- b\n  - c\n- d\n', '- a\n- b\n\nX\n\n- c\n- d\n'],
  ['1. b\n    1. c\n2. d\n', '1. b\n\nX\n\n1. c\n2. d\n'],
])('a new item of %j that is taken back leaves the one below where it was', async (given, parted) => {
  const { document, blocks, source, type } = await openToType(given)
  const { id } = blocks().find((block) => block.type === 'paragraph' && paragraphText(block) === 'b')!
  document.write([{ type: 'paragraph.split', at: { blockId: id, offset: 1 } }])
  // After the split the caret stands in the new item, and this is the block that loses its list.
  const { blockId } = document.controller.getSelection()!.focus
  document.write([{ type: 'paragraph.format', blockIds: [blockId], format: { listType: null } }])
  type('X', blockId)
  expect(source()).toBe(parted)
  // Takes back just the typed X. The empty paragraph is still there and goes with the merge, which
  // has to restore the indentation without the help of the undo.
  document.step('undo')
  document.write([{ type: 'paragraph.merge', firstBlockId: id, secondBlockId: blockId }])
  expect(source()).toBe(given)
  document.close()
})

// Signs within an address aren't escaped, because the backslashes would become part of it. Behind
// its end the usual rules apply again, so the stars around here and the open bracket get theirs.
// Reading the result again must give the letters that were typed.
it('writes typed web addresses as they are read, with their signs', async () => {
  const { document, blocks, source, type } = await openToType('')
  const text = 'at https://x.example/~~a/_b*c_$d$ or *here* [x'
  type(text, blocks()[0]!.id)
  expect(source()).toBe('at https://x.example/~~a/_b*c_$d$ or \\*here\\* \\[x\n')
  expect(paragraphText(projectMarkdownToWord(source()).document.blocks[0] as ParagraphBlock)).toBe(text)
  document.close()
})

it('gives no looks to letters of code, which has none', async () => {
  const { document, blocks, source } = await openToType('a\n\n```\nb\n```\n\nc\n')
  // The selection goes from the first paragraph over the code to the last one, so the command
  // names the code block without meaning it.
  const [first, code, last] = blocks() as [ParagraphBlock, ParagraphBlock, ParagraphBlock]
  const range = { anchor: { blockId: first.id, offset: 0 }, focus: { blockId: last.id, offset: 1 } }
  document.write([{ type: 'text.format', range, format: { bold: true } }])
  expect(source()).toBe('**a**\n\n```\nb\n```\n\n**c**\n')
  // Compared by identity: the code block isn't even replaced by an equal copy.
  expect(blocks()[1]).toBe(code)
  document.close()
})

// sourceOffset is the beginning of a line, not the place of the caret. For a cell in the second
// column the text from there on begins with the whole row. The line of dashes has no row on the
// page, so the second row of the page has to lead to the third line of the table.
it('tells the line of the source where the caret is, in tables too', async () => {
  let text = 'p\n\n| a | b |\n|---|---|\n| c | d |\n| e | f |\n\nq\n'
  const document = await MarkdownWordDocument.open(text, {
    documentName: '',
    readonly: false,
    onView() {},
    onEdit: (edit) => (text = text.slice(0, edit.start) + edit.text + text.slice(edit.end)),
  })
  const [first, table, last] = document.controller.getDocument().blocks as [ParagraphBlock, TableBlock, ParagraphBlock]
  const cells = table.rows.map((row) => row.cells[1]!.blocks[0] as ParagraphBlock)
  // Ids and lengths are read before anything is typed. They remain valid because each paragraph is
  // typed into once. The source grows with each letter, so the offsets asked for later must count
  // what was added earlier.
  const lines = [first, ...cells, last].map(({ id, children }) => {
    document.write([{ type: 'text.insert', at: { blockId: id, offset: inlineLength(children) }, text: '!' }])
    return text.slice(document.sourceOffset()).split('\n')[0]
  })
  expect(lines).toEqual(['p!', '| a | b! |', '| c | d! |', '| e | f! |', 'q!'])
  document.close()
})

// The room is a property of the paragraph directly behind the table, not a block of its own. Enter
// at its end would hand the property on to the new paragraph, which doesn't stand below a table. A
// table that is inserted gets such a paragraph behind it at once.
it('leaves room below a table, which a new line there does not take over', async () => {
  const document = await MarkdownWordDocument.open('| a |\n|---|\n| b |\n\nbelow\n', {
    documentName: '',
    readonly: false,
    onView() {},
    onEdit() {},
  })
  const below = () => document.controller.getDocument().blocks.slice(1) as readonly ParagraphBlock[]
  // A paragraph without the property counts as one without room.
  const hasRoom = () => below().map(({ format }) => (format.spaceBeforePt ?? 0) > 0)
  expect(hasRoom()).toEqual([true])
  document.write([{ type: 'paragraph.split', at: { blockId: below()[0]!.id, offset: 5 } }])
  expect(hasRoom()).toEqual([true, false])
  document.insertBlock('table')
  expect(below().at(-1)).toMatchObject({ type: 'paragraph', format: { spaceBeforePt: 10 } })
  document.close()
})

// The box and the blank behind it take two letters of the page, so offset 3 is behind the a. The
// first Enter makes an empty task and the second one, in that empty task, ends the list.
it('a line that ends a list of tasks has the room below it that it will have when it is opened', async () => {
  const { document, blocks, source, type } = await openToType('- [ ] a\n')
  const at = { blockId: blocks()[0]!.id, offset: 3 }
  document.write([{ type: 'paragraph.split', at }])
  document.write([{ type: 'paragraph.split', at: document.controller.getSelection()!.focus }])
  type('b')
  expect(source()).toBe('- [ ] a\n\nb\n')
  const again = await openToType(source())
  const formats = [blocks, again.blocks].map((all) => (all().at(-1) as ParagraphBlock).format.spaceBeforePt)
  // One comparison says two things: the room of the line just typed equals that of the opened one,
  // and the latter is a number rather than undefined.
  expect(formats).toEqual([formats[1], expect.any(Number)])
  document.close()
  again.document.close()
})

/** Opens a document; what is typed goes to the place of the caret, or to the end of a block. */
async function openToType(source: string) {
  // The source as a user of the document would have it: it changes through onEdit alone, and each
  // edit is cut into the text that the one before has left.
  let text = source
  const document = await MarkdownWordDocument.open(source, {
    documentName: '',
    readonly: false,
    // Lets inline HTML be shown in its look. Tests that open a document themselves leave this out.
    showHtml: () => ({}),
    onView() {},
    onEdit: (edit) => (text = text.slice(0, edit.start) + edit.text + text.slice(edit.end)),
  })
  // A function rather than a value, because a change replaces the blocks and a test wants those of
  // the moment.
  const blocks = () => document.controller.getDocument().blocks
  return {
    document,
    blocks,
    source: () => text,
    type: (words: string, blockId?: string) => {
      // With a block, the words go in before its first letter, so typing x into d gives xd.
      // Without one they go to the focus of the selection, which has to exist by then.
      const at = blockId === undefined ? document.controller.getSelection()!.focus : { blockId, offset: 0 }
      document.write([{ type: 'text.insert', at, text: words }])
    },
  }
}

// The caret goes behind the last letter of the value, which is within the quotes if there are any.
// Just this value is written anew, so the three blanks before the list of tags remain.
it.each([
  ['---\ntitle: "a b"\n---\n', '---\ntitle: "a b x"\n---\n'],
  ['---\ntitle: a\n---\n', '---\ntitle: a x\n---\n'],
  ['---\ntitle: a\ntags:   [b]\n---\n', '---\ntitle: a x\ntags:   [b]\n---\n'],
])('who goes to the front matter writes on in its first value: %j', async (before, after) => {
  const { document, type, source } = await openToType(before)
  document.focusFrontMatter()
  type(' x')
  expect(source()).toBe(after)
  document.close()
})

// The hat marks the place of Enter and isn't part of the source. Before the first letter of a
// task, Enter leaves a new empty box above and the tick goes with the words. In the fourth row the
// repeated 1) is kept. In the third, a break at the end of the paragraph is dropped, and the other
// one is written as two blanks.
it.each([
  ['a hole.^\nThe *test* shows it.\n', 'a hole.\n\nThe *test* shows it.\n'],
  ['- [x] ^pay\n- [ ] go\n', '- [ ] \n- [x] pay\n- [ ] go\n'],
  ['p\n\n^one<br>two<br/>\n', 'p\n\n\n\none  \ntwo\n'],
  ['- a\n\n1) one^\n1) two\n\n   more\n', '- a\n\n1) one\n1) \n1) two\n\n   more\n'],
])('Enter at the mark of %j adds nothing else', async (marked, expected) => {
  const { document, source } = await openToType(marked.replace('^', ''))
  // Everything in front of the hat is the same in both texts, so its index is also an offset in
  // the source without it. placeAt turns this into a block and an offset of the page.
  document.write([{ type: 'paragraph.split', at: document.placeAt(marked.indexOf('^'))! }])
  expect(source()).toBe(expected)
  document.step('undo')
  expect(source()).toBe(marked.replace('^', ''))
  document.close()
})

// A web address within code would no longer be a link, so the link is written out around its own
// piece of code. In the settings code has no meaning: there, the command changes nothing.
it.each([
  ['go ^to https://a.b/c now^\n', 'go `to `[`https://a.b/c`](https://a.b/c)` now`\n'],
  ['---\ntitle: ^one^\n---\n', '---\ntitle: one\n---\n'],
])('code between the marks of %j is read as such', async (marked, expected) => {
  const { document, source } = await openToType(marked.replaceAll('^', ''))
  // The index of the second hat still counts the first one, which is gone from the opened text,
  // hence one less. In the first row the hats are at 3 and 24, which gives the places 3 and 23.
  const [anchor, focus] = [marked.indexOf('^'), marked.lastIndexOf('^') - 1].map((at) => document.placeAt(at)!)
  document.write([{ type: 'selection.set', selection: { anchor: anchor!, focus: focus! } }])
  document.mark('code')
  expect(source()).toBe(expected)
  // The font of the selection and the backticks in the source must tell the same: both are there,
  // or neither is.
  expect(document.controller.getSelectionFormat().fontFamily === codeFont).toBe(source().includes('`'))
  document.close()
})

// The table is uneven. A bar parts cells even within backticks, so the second row has three cells
// for two columns, the third row has one and the fourth has three. What goes beyond the columns
// isn't shown on the page but has to stay in the source. A new column also fills up the short row,
// as its cell would stand in the wrong column otherwise.
it.each<[string, (table: TableBlock) => DocxCommand, string]>([
  [
    'a cell',
    ({ rows }) => ({ type: 'text.insert', at: { blockId: rows[1]!.cells[0]!.blocks[0]!.id, offset: 0 }, text: 'X' }),
    '| a | __b__ |\n|:--|---|\n| X`c | d` | 1.2 |\n| _e_ |\n| _f_ | g | h |\n',
  ],
  [
    'a new column',
    ({ id }) => ({ type: 'table.column.insert', tableId: id, afterColumn: 0 }),
    '| a |  | __b__ |\n|:--|:---|---|\n| `c |  | d` | 1.2 |\n| _e_ |  |  |\n| _f_ |  | g | h |\n',
  ],
  [
    'a row that goes',
    ({ id, rows }) => ({ type: 'table.row.delete', tableId: id, rowIds: [rows[2]!.id] }),
    '| a | __b__ |\n|:--|---|\n| `c | d` | 1.2 |\n| _f_ | g | h |\n',
  ],
])('%s leaves the rest of a table as it is, also what the page has no column for', async (_, change, expected) => {
  const before = '| a | __b__ |\n|:--|---|\n| `c | d` | 1.2 |\n| _e_ |\n| _f_ | g | h |\n'
  // The same changes are made once more with the table inside a quote, where each line has a sign
  // before it that isn't part of the table.
  for (const mark of ['', '> ']) {
    // Puts the sign before each line that has a letter. The lookahead keeps it away from the empty
    // place behind the last line break.
    const quoted = (text: string) => text.replaceAll(/^(?=.)/gm, mark)
    const { document, blocks, source } = await openToType(quoted(before))
    document.write([change(blocks()[0] as TableBlock)])
    expect(source()).toBe(quoted(expected))
    document.step('undo')
    expect(source()).toBe(quoted(before))
    document.close()
  }
})

// Markdown can't say that an empty paragraph follows a table, code or a rule, so the page has one
// that the source doesn't know until somebody types there. Then it gets blank lines in the kind
// that the file uses. A file without a line break at its end gets none, and a definition at the
// end stays last.
it.each([
  ['| a |\n|---|\n', 1, '| a |\n|---|\n\nnew\n'],
  ['| a |\n|---|\n\n| b |\n|---|\n', 1, '| a |\n|---|\n\nnew\n\n| b |\n|---|\n'],
  ['```\r\na\r\n```', 1, '```\r\na\r\n```\r\n\r\nnew'],
  ['a\n\n---\n\n[b]: c\n', 2, 'a\n\n---\n\nnew\n\n[b]: c\n'],
])('has a line to write on below what ends in %j', async (source, index, expected) => {
  const { document, blocks, type, source: written } = await openToType(source)
  // With two tables there is such a line behind each, so there are four blocks. Otherwise the line
  // is the last block, directly at the given index.
  expect(blocks()).toHaveLength(source.includes('| b') ? 4 : index + 1)
  type('new', blocks()[index]!.id)
  expect(written()).toBe(expected)
  document.step('undo')
  expect(written()).toBe(source)
  document.close()
})

// A caret in a line that isn't in the source still needs an offset there, which is the end of the
// text. emptyLine tells of text that has yet to be written: none as long as the line merely waits,
// and two line breaks once Enter was pressed in it.
it('puts no line into the source for the one to write on below a table, where the caret is', async () => {
  const { document, blocks, type } = await openToType('a\n\n| b |\n|---|\n')
  type('c', blocks()[0]!.id)
  const at = { blockId: blocks()[2]!.id, offset: 0 }
  document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
  expect([document.emptyLine(), document.caretOffset()]).toEqual([undefined, 'ca\n\n| b |\n|---|\n'.length])
  document.write([{ type: 'paragraph.split', at }])
  expect(document.emptyLine()).toMatchObject({ text: '\n\n' })
  document.close()
})

// An item whose first content is a table or a diagram has no words that could carry its number.
// The page therefore has a paragraph with the number above, which the source doesn't get unless it
// is typed into.
it('counts the items that begin with a table or a diagram, and writes in the source only what is said', async () => {
  const before = '1. a\n2. | b |\n   | - |\n3. ```mermaid\n   graph LR\n   A-->B\n   ```\n4. > c\n5. d\n'
  const { document, blocks, source, type } = await openToType(before)
  // Collects the numbers that are shown. Blocks without one give an empty list, which flatMap
  // drops.
  const numbers = () =>
    blocks()
      .flatMap((block) => (block.type === 'paragraph' && block.numbering?.marker) || [])
      .join(' ')
  expect(numbers()).toBe('1. 2. 3. 4. 5.')
  type('x', blocks().at(-1)!.id)
  expect(source()).toBe(before.replace('5. d', '5. xd'))
  const table = blocks().findIndex((block) => block.type === 'table')
  type('y', (blocks()[table] as TableBlock).rows[0]!.cells[0]!.blocks[0]!.id)
  // The cell became one letter wider, so its padding and the dashes may grow, while the
  // indentation of three blanks must stay for the table to be in the item.
  expect(source()).toMatch(/^1\. a\n2\. \| yb +\|\n {3}\| -+ \|\n3\. /)
  // The block directly before the table carries the number of its item. Once it has words, these
  // stand behind the number, and the table follows them after a blank line.
  type('z', blocks()[table - 1]!.id)
  type('w')
  expect(source()).toContain('\n2. zw\n\n   | yb ')
  // step returns a true value as long as there was something to take back, so the loop ends at the
  // state in which the document was opened.
  while (document.step('undo'));
  expect(source()).toBe(before)
  document.close()
})

// The paragraph was the last one, so once it is code there would be no way to get below it. The
// line for this exists while the caret is still in the code, and typing there makes it part of the
// source.
it('has a line to write on below a last paragraph that becomes code, while the caret stays there', async () => {
  const { document, blocks, type, source } = await openToType('a\n')
  type('b', blocks()[0]!.id)
  document.setStyle('code')
  type('c')
  type('new', blocks()[1]!.id)
  expect(source()).toBe('```\nbca\n```\n\nnew\n')
  // Four changes were made: b, the style, c and new. With the last undo the additional line has to
  // go as well, which leaves the one block of the beginning.
  for (let steps = 0; steps < 4; steps++) document.step('undo')
  expect([source(), blocks().length]).toEqual(['a\n', 1])
  document.close()
})

// Enter within code adds a line instead of parting the block. Two of them behind a give one empty
// line, which is kept. The third in a row behind b leaves the code and takes the two empty lines
// at its end along.
it('keeps an empty line in code, and goes on below after two; indented text there is no code', async () => {
  const { document, blocks, type, source } = await openToType('```\na\n```\n')
  const enter = () => document.write([{ type: 'paragraph.split', at: document.controller.getSelection()!.focus }])
  const place = { blockId: blocks()[0]!.id, offset: 1 }
  document.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
  for (let lines = 0; lines < 2; lines++) enter()
  type('b')
  for (let lines = 0; lines < 3; lines++) enter()
  // Four blanks at the beginning of a paragraph would make it indented code, so they aren't
  // written.
  type('    new')
  expect(source()).toBe('```\na\n\nb\n```\n\nnew\n')
  document.close()
})

it('tells where a line of code begins and ends', async () => {
  const { document, blocks } = await openToType('a b\n\n```\none\n\ntwo\n```\n')
  // Puts the caret at an offset of a block and returns where its line begins and ends, or
  // undefined twice where the question doesn't arise.
  const edges = (index: number, offset: number) => {
    const place = { blockId: blocks()[index]!.id, offset }
    document.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
    return [document.lineEdge('start')?.offset, document.lineEdge('end')?.offset]
  }
  expect(edges(0, 1)).toEqual([undefined, undefined])
  // The code has the letters one at 0 to 3, an empty line at 4 and two at 5 to 8. An offset at the
  // end of a line still belongs to it, so 3 gives 0 and 3, and the empty line begins and ends at
  // the same place.
  expect([0, 3, 4, 5, 7, 8].map((offset) => edges(1, offset))).toEqual([
    [0, 3],
    [0, 3],
    [4, 4],
    [5, 8],
    [5, 8],
    [5, 8],
  ])
  document.close()
})

it('begins a task behind its box', async () => {
  const { document, blocks } = await openToType('- [ ] pay\n')
  const start = (offset: number) => {
    const place = { blockId: blocks()[0]!.id, offset }
    document.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
    return document.lineEdge('start')?.offset
  }
  // The box and its blank are the letters 0 and 1, so the words begin at 2. From within the words
  // the start is 2, while a caret before the box gets no answer.
  expect([0, 2, 5].map(start)).toEqual([undefined, 2, 2])
  document.close()
})

// A cell holds one line of text. Code, a table or a rule made there goes below the table and takes
// the caret along, so that new is typed into it. For a heading and a list nothing is put below:
// the words simply go on in the cell.
it.each<[string, (document: MarkdownWordDocument) => void, string]>([
  ['a code block', (document) => document.insertBlock('code'), '| a |\n|---|\n\n```\nnew\n```\n'],
  ['a table', (document) => document.insertBlock('table'), '| a |\n|---|\n\n| new |  |  |\n'],
  ['a rule', (document) => document.insertBlock('horizontal-rule'), '| a |\n|---|\n\n---\n\nnew\n'],
  ['a heading', (document) => document.setStyle('heading-2'), '| newa |\n'],
  ['a list', (document) => document.toggleList('bullet'), '| newa |\n'],
])('puts %s made in a cell where Markdown can hold it', async (_, make, expected) => {
  const { document, blocks, type, source } = await openToType('| a |\n|---|\n')
  const place = { blockId: (blocks()[0] as TableBlock).rows[0]!.cells[0]!.blocks[0]!.id, offset: 0 }
  document.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
  make(document)
  type('new')
  expect(source()).toContain(expected)
  // The first undo takes back the typed word, the second what was made. Where nothing was made,
  // the second one finds nothing to do and the source is the same.
  document.step('undo')
  document.step('undo')
  expect(source()).toBe('| a |\n|---|\n')
  document.close()
})

// The third value tells what kind of piece of a table was copied. Cells replace those from the
// caret on and take over the alignment of their new columns, whereas a pasted column brings its
// own. A table one column wider makes the target grow. One with five columns for two goes below
// instead, as do a text with a table and a diagram.
it.each<[string, string, 'rows' | 'columns' | 'cells' | undefined, string]>([
  ['cells', '| 1 | 2 |\n| -: | -: |', 'cells', '| a | b |\n| --- | :---: |\n| 1 | 2 |\n'],
  [
    'cells for which there is no room yet',
    '| 1 | 2 | 3 |\n| - | - | - |\n| 4 | 5 | 6 |',
    undefined,
    '| a | b |  |\n| --- | :---: | :---: |\n| 1 | 2 | 3 |\n| 4 | 5 | 6 |\n',
  ],
  ['a row', '| 1 | 2 |\n| - | - |', 'rows', '| a | b |\n| --- | :---: |\n| 1 | 2 |\n| c | d |\n'],
  ['a column', '| 1 |\n| -: |\n| 2 |', 'columns', '| 1 | a | b |\n| ---: | --- | :---: |\n| 2 | c | d |\n'],
  [
    'a much wider table',
    '| 1 | 2 | 3 | 4 | 5 |\n| --- | --- | --- | --- | --- |',
    undefined,
    '| a | b |\n| --- | :---: |\n| c | d |\n\n| 1 | 2 | 3 | 4 | 5 |\n| --- | --- | --- | --- | --- |\n',
  ],
  [
    'a text with a table',
    'x\n\n| 1 |\n| --- |',
    undefined,
    '| a | b |\n| --- | :---: |\n| c | d |\n\nx\n\n| 1 |\n| --- |\n',
  ],
  [
    'a diagram',
    '```mermaid\ngraph LR\nA-->B\n```',
    undefined,
    '| a | b |\n| --- | :---: |\n| c | d |\n\n```mermaid\ngraph LR\nA-->B\n```\n',
  ],
])('%s pasted into a table stay in the source', async (_, pasted, part, expected) => {
  const { document, blocks, source } = await openToType('| a | b |\n| --- | :---: |\n| c | d |\n')
  const at = { blockId: (blocks()[0] as TableBlock).rows[1]!.cells[0]!.blocks[0]!.id, offset: 0 }
  const given = projectMarkdownToWord(pasted).document.blocks
  // Gives each block and node of the pasted piece another id by rewriting its JSON, so that none
  // can be the same as one in the document. The replacement reaches nested ids in rows and cells,
  // too.
  const own = JSON.parse(JSON.stringify(given).replaceAll('"id":"', '"id":"pasted-')) as WordBlock[]
  // The part is left out altogether when it is undefined, instead of being handed on as an empty
  // property.
  document.write([{ type: 'fragment.insert', at, fragment: { version: 1, blocks: own, ...(part && { part }) } }])
  expect(source()).toBe(expected)
  document.step('undo')
  expect(source()).toBe('| a | b |\n| --- | :---: |\n| c | d |\n')
  document.close()
})

// HTML that stands for itself can't take a heading, a list or other words without becoming
// something else. So what is made there goes between it and the next paragraph, and both
// neighbours must be found unchanged.
it.each<[string, (document: MarkdownWordDocument) => void, string]>([
  ['a table', (document) => document.insertBlock('table'), '| new |  |  |'],
  ['a code block', (document) => document.insertBlock('code'), '```\nnew\n```'],
  ['a heading', (document) => document.setStyle('heading-2'), '## new'],
  ['a list', (document) => document.toggleList('bullet'), '- new'],
  ['a link', (document) => document.mark('link', 'https://a.b'), 'new'],
  ['a pasted text', (document) => document.insertMarkdown('a'), 'new'],
])('puts %s made in HTML below it', async (_, make, expected) => {
  const { document, blocks, type, source } = await openToType('<!-- a -->\n\nb\n')
  const place = { blockId: blocks()[0]!.id, offset: 0 }
  document.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
  make(document)
  type('new')
  expect(source()).toMatch(/^<!-- a -->\n\n[^]+\n\nb\n$/)
  expect(source()).toContain(expected)
  document.close()
})

/**
 * Begins a list as typing its mark would: the preset is applied to the block with the caret. This
 * is another way than toggleList, and the tests below expect the same look from both.
 */
const beginList = (document: MarkdownWordDocument, preset: string) => {
  const { blockId } = document.controller.getSelection()!.focus
  const definition = numberingPresets().find(({ id }) => id === preset)!
  document.write([{ type: 'paragraph.list', blockIds: [blockId], action: 'apply', definition }])
}

// What a command puts on the page at once must match what the projection makes of the written
// source. Otherwise the page would change its look the next time it is opened.
it.each<[string, (document: MarkdownWordDocument) => void]>([
  [
    'a list',
    (document) => {
      document.toggleList('bullet')
      document.changeListLevel('demote')
      document.changeListLevel('promote')
    },
  ],
  ['a list that is left', (document) => (document.toggleList('decimal'), document.toggleList('decimal'))],
  [
    'what follows a list',
    (document) => {
      document.toggleList('bullet')
      const { blockId } = document.controller.getSelection()!.focus
      document.write([{ type: 'text.insert', at: { blockId, offset: 0 }, text: 'a' }])
      const enter = () => document.write([{ type: 'paragraph.split', at: document.controller.getSelection()!.focus }])
      enter()
      document.toggleList('bullet')
      document.write([{ type: 'text.insert', at: document.controller.getSelection()!.focus, text: 'b' }])
      enter()
    },
  ],
  ['a list begun by its mark', (document) => beginList(document, 'preset-bullet-dash')],
  ['a numbered list begun by its mark', (document) => beginList(document, 'preset-number-decimal-paren')],
  ['a letter, which begins no list', (document) => beginList(document, 'preset-number-lower-letter')],
  ['a table', (document) => document.insertBlock('table')],
  [
    'a table with a new head',
    (document) => {
      document.insertBlock('table')
      const { id: tableId, rows } = document.controller.getDocument().blocks[0] as TableBlock
      // Deletes the first row and puts a new one above the old second. That one then is the head
      // and must have the shading of a head, as the source can't say anything else about its first
      // row.
      document.write([{ type: 'table.row.delete', tableId, rowIds: [rows[0]!.id] }])
      document.write([{ type: 'table.row.insert', tableId, beforeRowId: rows[1]!.id }])
    },
  ],
  [
    'pasted text',
    (document) => document.insertMarkdown('1. a\n   - [b](https://c.d)\n\n| e | f |\n| --- | ---: |\n| g | h |\n\ni'),
  ],
])('%s looks at once as when it is opened', async (_, make) => {
  const { document, blocks, type, source } = await openToType('')
  make(document)
  type('new')
  // Reduces blocks to their looks and goes down into cells. Ids and texts are left out, as they
  // differ without being visible in the look.
  const looksOf = (all: readonly WordBlock[]) =>
    all.flatMap((block): unknown[] => {
      if (block.type === 'table')
        return [
          block.borders,
          ...block.rows.flatMap(({ cells }) => cells.map((cell) => [cell.shading, looksOf(cell.blocks)])),
        ]
      // Empty paragraphs that aren't items are skipped, because they don't stand in the source and
      // would have no partner after it is read again.
      return block.type === 'paragraph' && (block.format.listType || block.children.length) ? [block.format] : []
    })
  expect(looksOf(blocks())).toEqual(looksOf(projectMarkdownToWord(source()).document.blocks))
  document.close()
})

// Blank lines between items survive the change of their sign, and indentation follows the width of
// the new one: three blanks below 1. become two below a dash. In the last row d wasn't selected.
// It stays numbered, but as the list above it now has bullets, it begins with 1 again.
it.each([
  ['- a\n\n- b\n\n- c\n', '1. a\n\n2. b\n\n3. c\n', 'decimal'],
  ['- a\n- b\n- c\n\np\n', '1. a\n2. b\n3. c\n\np\n', 'decimal'],
  ['1) a\n2) b\n3) c\n', '- a\n- b\n- c\n', 'bullet'],
  ['1. a\n   1. b\n      1. c\n2. d\n', '- a\n  - b\n    - c\n1. d\n', 'bullet'],
] as const)('the items of %j become %j', async (before, after, type) => {
  const { document, blocks, source } = await openToType(before)
  const [anchor, focus] = [blocks()[0]!, blocks()[2]!].map(({ id }) => ({ blockId: id, offset: 0 }))
  document.write([{ type: 'selection.set', selection: { anchor: anchor!, focus: focus! } }])
  // Looks up the indentation of the first level in the definition that the first item refers to.
  // The change may give the item another definition, but the items must not jump sideways on the
  // page.
  const indent = () => {
    const { listId } = blocks()[0] as ParagraphBlock
    const lists = document.controller.getDocument().numberingDefinitions
    return lists.find(({ id }) => id === listId)?.levels[0]!.leftIndentPt
  }
  const wasIndented = indent()
  document.toggleList(type)
  expect(source()).toBe(after)
  expect(indent()).toBe(wasIndented)
  document.close()
})

// An item without words is hard to write: a lone dash under a line of text would be read as the
// underline of a heading, and an empty item can't interrupt a paragraph.
it.each(['- ', '1. '])('an empty item within %j is one, until somebody writes there', async (mark) => {
  const { document, blocks, source, type } = await openToType(`${mark}a\n`)
  document.write([{ type: 'paragraph.split', at: { blockId: blocks()[0]!.id, offset: 1 } }])
  document.changeListLevel('demote')
  const read = projectMarkdownToWord(source()).document.blocks as readonly ParagraphBlock[]
  // The style of a has to be Normal, which shows that it didn't become a heading, and the item
  // below must be on level 1 with no text.
  expect(read.map((item) => [item.styleId, item.listLevel, paragraphText(item)])).toEqual([
    ['Normal', 0, 'a'],
    ['Normal', 1, ''],
  ])
  type('b')
  // With words, the usual spelling is possible again. The indentation is as wide as the sign with
  // its blank: two blanks for a bullet, three for a number.
  expect(source()).toBe(`${mark}a\n${' '.repeat(mark.length)}${mark}b\n`)
  document.close()
})

// A number with a dot would go on with the list above even behind a blank line. The other sign,
// 1), is what makes Markdown begin a new list, and the second item has to use it, too.
it('a list below another one counts anew in the source, too', async () => {
  const { document, blocks, source, type } = await openToType('1. a\n2. b\n')
  document.write([{ type: 'paragraph.split', at: { blockId: blocks()[1]!.id, offset: 1 } }])
  const enter = () => document.write([{ type: 'paragraph.split', at: document.controller.getSelection()!.focus }])
  // The first toggle takes the empty item out of its list, and after another Enter the second
  // toggle begins a list of its own.
  document.toggleList('decimal')
  enter()
  document.toggleList('decimal')
  type('c')
  enter()
  type('d')
  expect(source()).toBe('1. a\n2. b\n\n1) c\n2) d\n')
  document.close()
})

// The split at offset 0 leaves an empty paragraph above c, and the caret stays with the words. As
// a number, c belongs with d, so d moves on to 2 and both get the sign that parts them from the
// list above.
it('words that begin the list below them leave the one above, also behind an empty line', async () => {
  const { document, blocks, source } = await openToType('1. a\n\n   - b\n\nc\n\n1. d\n')
  document.write([{ type: 'paragraph.split', at: { blockId: blocks()[2]!.id, offset: 0 } }])
  document.toggleList('decimal')
  // White space is folded, as just signs and order matter here and not how many blank lines there
  // are.
  expect(source().replaceAll(/\s+/g, ' ')).toBe('1. a - b 1) c 2) d ')
  document.close()
})

// The paragraph c kept the lists apart. Without its words both would be read as one that counts up
// to 4, so the lower one changes its sign. As soon as c is typed again, the old signs come back,
// and the letter typed in between remains.
it('lists that have only an empty line between them stay two, until words are typed there', async () => {
  const before = '1. a\n2. b\n\nc\n\n1. d\n2. e\n\nf\n'
  const { document, blocks, source, type } = await openToType(before)
  const { id: blockId } = blocks()[2]!
  const [anchor, focus] = [0, 1].map((offset) => ({ blockId, offset }))
  document.write([{ type: 'text.delete', range: { anchor: anchor!, focus: focus! } }])
  expect(source().replaceAll(/\n+/g, ' ')).toBe('1. a 2. b 1) d 2) e f ')
  type('o', blocks()[3]!.id)
  expect(source().replaceAll(/\n+/g, ' ')).toBe('1. a 2. b 1) od 2) e f ')
  type('c', blockId)
  expect(source()).toBe(before.replace('d', 'od'))
  document.close()
})

it('a list pasted from another document looks as it will when the text is opened again', async () => {
  const { document, blocks, source } = await openToType('a\n')
  // Builds items as another document would bring them: with the id of a definition that comes
  // along in the fragment instead of being known here.
  const item = (words: string, listLevel: number): ParagraphBlock => ({
    ...createParagraph(words),
    children: [{ id: `${words}-text`, type: 'text', text: words, format: {} }],
    listId: 'n',
    listLevel,
    format: { listType: 'decimal', listLevel },
  })
  // Takes the two fields of the list off, so that e is an ordinary paragraph between the items.
  const { listId: _, listLevel: __, ...plain } = { ...item('e', 0), format: {} }
  const pasted = [item('b', 0), item('c', 1), createParagraph('empty'), plain, item('d', 1), item('f', 0)]
  const numberingDefinitions = [builtInNumberingDefinition('n', 'multilevel', '')]
  const at = { blockId: blocks()[0]!.id, offset: 1 }
  const fragment = {
    version: 1,
    blocks: [createParagraph('start'), ...pasted],
    styles: [],
    numberingDefinitions,
  } as const
  document.write([{ type: 'fragment.insert', at, fragment }])
  const again = await openToType(source())
  const shown = [blocks(), again.blocks()].map((all) =>
    paragraphsOf({ blocks: all }).map((one) => `${one.numbering?.marker ?? ''} ${paragraphText(one)}`),
  )
  // e stands between c and d, so d has no item left that it could be within. It is shown on the
  // first level as 2, and f as 3. The empty paragraph isn't there any more, as the source can't
  // hold it.
  expect(shown[0]).toEqual([' a', '1. b', 'a. c', ' e', '2. d', '3. f'])
  expect(shown[0]).toEqual(shown[1])
  for (const { document: opened } of [{ document }, again]) opened.close()
})

// The table of settings has a name and a value in each row. More or fewer columns couldn't be
// written, so the commands for columns change nothing.
it('settings stay names with values, whatever is done to their table', async () => {
  const before = '---\ntitle: a\nplace: b\n---\n\nc\n'
  const { document, blocks, source, type } = await openToType(before)
  document.focusFrontMatter()
  for (const item of ['column-before', 'column-after', 'column-delete']) runContextItem(document, item)
  expect(source()).toBe(before)
  const [table] = blocks()
  const at = document.controller.getSelection()!.focus
  // Two pasted paragraphs can't stand in one value, so they are joined by a blank: a, d and e
  // become ad e. Enter then begins a new row, in whose first cell the name is typed.
  document.write([{ type: 'text.insertRich', at, paragraphs: [{ runs: [{ text: 'd' }] }, { runs: [{ text: 'e' }] }] }])
  document.write([{ type: 'paragraph.split', at: document.controller.getSelection()!.focus }])
  type('author')
  expect(source()).toBe(before.replace('a\n', 'ad e\nauthor:\n'))
  expect((table as TableBlock).rows[0]!.cells).toHaveLength(2)
  // The cells with names are shaded and those with values aren't. The new row must follow this,
  // too.
  const looks = (blocks()[0] as TableBlock).rows.map(({ cells }) => cells.map(({ shading }) => !!shading))
  expect(looks).toEqual(looks.map(() => [true, false]))
  document.close()
})

// Dragging is one write with two commands: a copy goes in behind d, and the original is deleted by
// a range from 0 to 1. The emptied paragraph must not stay on the page as a blank line, and a
// single undo has to take back both.
it('a diagram that is dragged elsewhere leaves no empty line', async () => {
  const diagram = '```mermaid\nflowchart TD\nb-->c\n```\n'
  const { document, blocks, source } = await openToType(`a\n\n${diagram}\nd\n`)
  const [, moved, last] = blocks() as readonly ParagraphBlock[]
  const [anchor, focus] = [0, 1].map((offset) => ({ blockId: moved!.id, offset }))
  const fragment = { version: 1, blocks: [{ ...moved!, id: 'new' }] } as const
  document.write([
    { type: 'fragment.insert', at: { blockId: last!.id, offset: 1 }, fragment },
    { type: 'text.delete', range: { anchor: anchor!, focus: focus! } },
  ])
  expect(source()).toBe(`a\n\nd\n\n${diagram}`)
  document.step('undo')
  expect(source()).toBe(`a\n\n${diagram}\nd\n`)
  document.close()
})

// A whole line is selected from its beginning to the beginning of the next block, so deleting it
// touches the diagram. Had the two been joined, the typed letter would stand beside the drawing
// and not above it. The second letter shows that the caret stayed there.
it('what is typed over a whole line above a diagram stays there', async () => {
  const { document, blocks, source, type } = await openToType('a\n\n```mermaid\nflowchart TD\nb-->c\n```\n')
  const [anchor, focus] = [0, 1].map((index) => ({ blockId: blocks()[index]!.id, offset: 0 })) as WordPosition[]
  const next = { ...anchor!, offset: 1 }
  document.write([
    { type: 'text.delete', range: { anchor: anchor!, focus: focus! } },
    { type: 'text.insert', at: anchor!, text: 'd' },
    { type: 'selection.set', selection: { anchor: next, focus: next } },
  ])
  type('e')
  expect(source()).toBe('de\n\n```mermaid\nflowchart TD\nb-->c\n```\n')
  document.close()
})

// The range goes from the first letter of b to that of c, so b is gone and c takes its place.
// Nothing is above c that it could be within, which moves it to the first level and d one level up
// along with it.
it('what is dragged out of a list leaves items that stand where the page shows them', async () => {
  const { document, blocks, source } = await openToType('a\n\n- b\n  - c\n    - d\n- e\n')
  const [top, start, end] = [0, 1, 2].map((index) => ({ blockId: blocks()[index]!.id, offset: 0 })) as WordPosition[]
  document.write([
    { type: 'text.delete', range: { anchor: start!, focus: end! } },
    { type: 'selection.set', selection: { anchor: top!, focus: top! } },
  ])
  expect(source()).toBe('a\n\n- c\n  - d\n- e\n')
  document.close()
})

// A formula is one node on the page, without letters of its own. Code has just letters, so the
// dollar signs and the source between them become text.
it('a paragraph that becomes code shows the source of its formulas', async () => {
  const { document, blocks, source } = await openToType('a $b$ c $x^2$\n')
  document.setStyle('code')
  expect(paragraphText(blocks()[0] as ParagraphBlock)).toBe('a $b$ c $x^2$')
  expect(source()).toBe('```\na $b$ c $x^2$\n```\n')
  document.close()
})

// The third node says that it is a soft break but holds a letter in the font of code. Its text
// decides: just the blank node is written as a line break, and c and d share one pair of
// backticks.
it('what is typed into code at the beginning of a line is one piece with it', () => {
  const code = { fontFamily: codeFont }
  const children = [
    { id: 'a', type: 'text', text: 'a', format: {} },
    { id: 'b', type: 'text', text: ' ', format: {}, sourceType: 'markdown:softbreak' },
    { id: 'c', type: 'text', text: 'c', format: code, sourceType: 'markdown:softbreak' },
    { id: 'd', type: 'text', text: 'd', format: code, sourceType: 'markdown:inline-code' },
  ] as const
  expect(blockToMarkdown({ ...createParagraph('p'), children })).toBe('a\n`cd`')
})

// A star put before two others gives three in a row, and these could be paired in another way than
// meant. In the first text the bold pieces stand directly beside code, so an element is used. In
// the second one the stars pair up as they should.
it('marks around others find their own partners', () => {
  const inner = '**`a`**` b `**`c`**` d`'
  expect(writeMarked(inner, { sign: '*', element: 'em' }, '', '')).toBe(`<em>${inner}</em>`)
  expect(writeMarked('**a** b', { sign: '*', element: 'em' }, '', '')).toBe('***a** b*')
})

// A backslash tells that the brackets are just text. Once the lines are items with bullets, the
// page shows the same as it does for tasks, so they become tasks and the backslash goes. An item
// that is opened with the backslash must keep its brackets as text.
it('lines that begin with brackets become tasks with their bullets; escaped ones are none', async () => {
  const before = '\\[ ] a\n\n\\[x] b\n'
  const { document, blocks, source } = await openToType(before)
  const [anchor, focus] = [0, 1].map((index) => ({ blockId: blocks()[index]!.id, offset: 0 }))
  document.write([{ type: 'selection.set', selection: { anchor: anchor!, focus: focus! } }])
  document.toggleList('bullet')
  expect(source()).toBe('- [ ] a\n- [x] b\n')
  document.close()
  const escaped = await openToType('- \\[ ] a\n')
  expect(paragraphText(escaped.blocks()[0] as ParagraphBlock)).toBe('[ ] a')
  escaped.document.close()
})

// An item that begins with a blank line ends there, so b with its four blanks would be read as
// code. A protected blank holds the place of the words and goes as soon as there are new ones.
it('further words of an item that is emptied become no code, and belong to its next words', async () => {
  const before = '*   a\n\n    b\n\nc\n'
  const { document, blocks, source, type } = await openToType(before)
  const { id: blockId } = blocks()[0]!
  const [anchor, focus] = [0, 1].map((offset) => ({ blockId, offset }))
  document.write([{ type: 'text.delete', range: { anchor: anchor!, focus: focus! } }])
  expect(source()).toBe(before.replace('a', '&nbsp;'))
  type('d', blockId)
  expect(source()).toBe(before.replace('a', 'd'))
  document.close()
})

// Three dashes in the first line open the settings, which would then reach to the rule at the end.
// Stars mean the same rule without that reading. The lower rule isn't at the top and keeps its
// dashes.
it('a rule that comes to the top begins no settings', async () => {
  const before = 'a\n\n---\n\nb\n\n---\n'
  const { document, blocks, source } = await openToType(before)
  document.write([{ type: 'paragraph.delete', blockIds: [blocks()[0]!.id] }])
  expect(source()).toBe('***\n\nb\n\n---\n')
  document.step('undo')
  expect(source()).toBe(before)
  document.close()
})

// In the source just the rule parted the two lines. Without a blank line in its place they would
// be read as one paragraph.
it('paragraphs stay two when the rule between them goes', async () => {
  const { document, blocks, source } = await openToType('a\n***\nb\n')
  const [, rule, below] = blocks()
  document.write([{ type: 'paragraph.merge', firstBlockId: rule!.id, secondBlockId: below!.id }])
  expect(source()).toBe('a\n\nb\n')
  document.close()
})

// A heading or a fence needs no blank lines around it, but words do. Without them b would run
// together with a and c, or become a further row of the table above. In the third row b leaves the
// quote, which is closed before it and opened again behind it.
it.each([
  ['a\n# b\nc\n', 'a\n\nb\n\nc\n'],
  ['| a |\n| --- |\n# b\nc\n', '| a |\n| --- |\n\nb\n\nc\n'],
  ['> a\n>\n> ```\n> b\n> ```\n> c\n', '> a\n\nb\n\n> c\n'],
])('what becomes words stays apart from those beside it: %j', async (before, after) => {
  const { document, blocks, source } = await openToType(before)
  const at = { blockId: blocks()[1]!.id, offset: 0 }
  document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
  document.setStyle('normal')
  expect(source()).toBe(after)
  document.close()
})

// The new paragraph is in the quote but not in the list. The blank line between them must carry
// the sign of the quote, or the quote would end there and new would stand outside.
it.each([
  ['> - a\n>\n> - b\n\nc\n', '> - a\n>\n> - b\n>\n> new\n\nc\n'],
  ['> x\n> 1. a\n>    - b\n', '> x\n> 1. a\n>    - b\n>\n> new\n'],
])('a quote goes on below its list: %j', async (before, after) => {
  const { document, blocks, source, type } = await openToType(before)
  const { id: blockId } = blocks().find((block) => block.type === 'paragraph' && paragraphText(block) === 'b')!
  document.write([{ type: 'paragraph.split', at: { blockId, offset: 1 } }])
  // Takes the new item out of its list. In the second row it comes out of two lists, one within
  // the other, at once.
  document.toggleList('bullet')
  type('new')
  expect(source()).toBe(after)
  document.close()
})

const quoted = (document: MarkdownWordDocument) => document.setStyle('quote')
const normal = (document: MarkdownWordDocument) => document.setStyle('normal')
/**
 * Works in both directions below: a heading becomes an item, while a line that is one already
 * leaves its list.
 */
const bullets = (document: MarkdownWordDocument) => document.toggleList('bullet')
// Indentation means something else once the line above changes. Code made by four blanks would
// become words of the new item in the fourth row, so it gets a fence. In the second row b stays
// within its item while it becomes a quote. The last row finds the rule by its empty text and
// shows that it can't be quoted.
it.each<[string, string, (document: MarkdownWordDocument) => void, string]>([
  ['1. a\n2. b\n\n   c\n3. d\n', 'b', normal, '1. a\n\nb\n\n   c\n\n2. d\n'],
  ['- a\n\n  b\n- c\n', 'b', quoted, '- a\n\n  > b\n\n- c\n'],
  ['> ```\n> a\n> ```\n\nb\n', 'a', normal, 'a\n\nb\n'],
  ['# a\n\n    b\n', 'a', bullets, '- # a\n\n```\nb\n```\n'],
  ['* a\n\n      b\n', 'a', bullets, 'a\n\n  ```\n  b\n  ```\n'],
  ['a\n\n---\n\nb\n', '', quoted, 'a\n\n---\n\nb\n'],
])('in %j, nothing beside %j is read as another thing when that becomes one', async (before, words, change, after) => {
  const { document, blocks, source } = await openToType(before)
  const { id: blockId } = blocks().find((block) => block.type === 'paragraph' && paragraphText(block) === words)!
  const at = { blockId, offset: 0 }
  document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
  change(document)
  expect(source()).toBe(after)
  while (document.step('undo'));
  expect(source()).toBe(before)
  document.close()
})

// The protected blank that stands for the words must be recognised both by the document that wrote
// it and by one that reads it for the first time. In both, typing before it has to replace it
// rather than leave it behind the letter.
it('an item that is emptied and written anew leaves the source around it as it was', async () => {
  const before = '1. a\n2. b\n\n   c\n3. d\n'
  const { document, blocks, source, type } = await openToType(before)
  const { id: blockId } = blocks()[1]!
  const range = { anchor: { blockId, offset: 0 }, focus: { blockId, offset: 1 } }
  document.write([{ type: 'text.delete', range }])
  expect(source()).toBe(before.replace('b', '&nbsp;'))
  const again = await openToType(source())
  for (const one of [{ type, source, blocks }, again]) {
    one.type('e', one.blocks()[1]!.id)
    expect(one.source()).toBe(before.replace('b', 'e'))
  }
  again.document.close()
  // Undo still goes back to the beginning, although the writer has put in and taken out its own
  // sign in between.
  while (document.step('undo'));
  expect(source()).toBe(before)
  document.close()
})

// The old indentation of four and eight blanks fits only below b. With b out of the list, an item
// with four blanks would be code, so c begins at the left and d follows with the two blanks that
// its dash needs.
it('what stood within an item that leaves the list becomes no code', async () => {
  const { document, blocks, source } = await openToType('- a\n- b\n    - c\n        - d\n')
  document.write([{ type: 'paragraph.format', blockIds: [blocks()[1]!.id], format: { listType: null } }])
  expect(source()).toBe('- a\n\nb\n\n- c\n  - d\n')
  document.close()
})

// A row names the source, the words that are moved, the way and the result. Whatever stood within
// the moved item must find a new one or move out: when b leaves its list, its items 1. c and 2. d
// go on into 3. e. A first item has none above it to be within, so moving in changes nothing. An
// item within a quote doesn't count as one above for a list outside.
it.each<
  [string, string, 'in' | 'out' | 'by a tab' | 'deleted' | 'listed' | 'unlisted' | 'to code' | 'to normal', string]
>([
  ['1. a\n2. b\n   1. c\n   2. d\n3. e\n', 'd', 'out', '1. a\n2. b\n   1. c\n3. d\n4. e\n'],
  ['1. a\n   1. b\n   2. c\n   3. d\n2. e\n', 'b', 'out', '1. a\n2. b\n   1. c\n   2. d\n3. e\n'],
  ['- a\n  1. b\n- c\n', 'b', 'out', '- a\n- b\n- c\n'],
  ['- a\n    - b\n        - c\n', 'b', 'out', '- a\n- b\n    - c\n'],
  ['1. a\n2. b\n   1. c\n', 'b', 'in', '1. a\n   1. b\n   2. c\n'],
  ['- a\n\t- b\n- c\n- d\n', 'd', 'in', '- a\n\t- b\n- c\n\t- d\n'],
  ['- [ ] a\n- [x] b\n', '☑ b', 'unlisted', '- [ ] a\n\n☑ b\n'],
  ['1.\ta\n2.\tb\n', 'b', 'in', '1.\ta\n\t1. b\n'],
  ['- a\n- b\n', 'a', 'in', '- a\n- b\n'],
  ['1. a\n2. b\n   1. c\n   2. d\n', 'c', 'deleted', '1. a\n2. b\n   1. d\n'],
  ['1. a\n2. b\n3. c\n', 'a', 'deleted', '1. b\n2. c\n'],
  ['- a\n  - b\n- x\n    - c\n', 'x', 'deleted', '- a\n  - b\n  - c\n'],
  ['- a\n- b\n', 'b', 'by a tab', '- a\n  - b\n'],
  ['1. a\n2.\n   - b\n', 'a', 'unlisted', 'a\n\n1.\n   - b\n'],
  ['x\n\n8. a\n9. b\n\ny\n\n1. c\n   - d\n', 'y', 'listed', 'x\n\n8. a\n9. b\n10. y\n11. c\n    - d\n'],
  ['- a\n\n- b\n\nc\n\n- d\n\n- e\n', 'c', 'listed', '- a\n\n- b\n\n- c\n\n- d\n\n- e\n'],
  ['1. a\n2. b\n   1. c\n   2. d\n3. e\n', 'b', 'unlisted', '1. a\n\nb\n\n1. c\n2. d\n3. e\n'],
  ['1. a\n2. b\n   - c\n     1. d\n3. e\n', 'b', 'unlisted', '1. a\n\nb\n\n- c\n  1. d\n2. e\n'],
  ['- a\n  - b\n    - c\n', 'b', 'to code', '- a\n\n```\nb\n```\n\n- c\n'],
  ['1. a\n\n```js\nb\n```\n\n2. c\n', 'b', 'listed', '1. a\n2. ```js\n   b\n   ```\n3. c\n'],
  ['- a\n- ```js\n  b\n  ```\n  - c\n', 'b', 'unlisted', '- a\n\n```js\nb\n```\n\n- c\n'],
  ['1. a\n\n## b\n\n2. c\n', 'b', 'listed', '1. a\n2. ## b\n3. c\n'],
  ['- a\n\n> b\n\n- c\n', 'b', 'listed', '- a\n\n> - b\n\n- c\n'],
  ['1. a\n\n> b\n\n2. c\n', 'b', 'listed', '1. a\n\n> 2. b\n\n3. c\n'],
  ['- a\n  1. b\n  2. c\n\n     d\n- e\n', 'b', 'to code', '- a\n\n```\nb\n```\n\n1. c\n\n   d\n\n- e\n'],
  ['- a\n  - b\n\n    c\n- d\n', 'b', 'out', '- a\n- b\n\n  c\n\n- d\n'],
  ['> - a\n\n- b\n', 'b', 'in', '> - a\n\n- b\n'],
  ['*   a\n\n    > b\n\nc\n', 'a', 'to normal', 'a\n\n> b\n\nc\n'],
  ['*   a\n\n    b\n\nc\n', 'a', 'deleted', 'b\n\nc\n'],
  ['- a\n- [ ] b\n', 'a', 'unlisted', 'a\n\n- [ ] b\n'],
  ['> - a\n>\n>   b\n>\n> - c\n', 'b', 'to normal', '> - a\n\nb\n\n> - c\n'],
  ['- x\n  > 1. a\n  >\n  >    b\n  > 2. c\n', 'b', 'to normal', '- x\n  > 1. a\n\n  b\n\n  > 2. c\n'],
])('in %j, %s is moved %s: page and source count alike', async (before, word, way, after) => {
  const { document, blocks, source } = await openToType(before)
  const { id } = blocks().find((block) => block.type === 'paragraph' && paragraphText(block) === word)!
  const at = { blockId: id, offset: 1 }
  document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
  // Six kinds of change are told apart by their names. Both listed and unlisted end in the same
  // letters and call the same toggle, since the state of the paragraph decides its direction. The
  // sign follows the beginning of the source, where a dash means bullets. A tab typed into an item
  // moves it in and isn't written as a letter.
  if (way === 'deleted') document.write([{ type: 'paragraph.delete', blockIds: [id] }])
  else if (way === 'by a tab') document.write([{ type: 'text.insert', at, text: '\t' }])
  else if (way === 'to code') document.setStyle('code')
  else if (way === 'to normal') document.setStyle('normal')
  else if (way.endsWith('listed')) document.toggleList(before.startsWith('-') ? 'bullet' : 'decimal')
  else document.changeListLevel(way === 'in' ? 'demote' : 'promote')
  expect(source()).toBe(after)
  // Compares number and style for each block that has a number, so paragraphs without one may
  // differ. Equal lists mean that the page already counts as it will when the result is opened.
  const shown = (all: readonly WordBlock[]) =>
    all.flatMap((block) =>
      block.type === 'paragraph' && block.numbering ? [[block.numbering.marker, block.styleId]] : [],
    )
  const again = await openToType(after)
  expect(shown(blocks())).toEqual(shown(again.blocks()))
  while (document.step('undo'));
  expect(source()).toBe(before)
  document.close()
  again.document.close()
})

// The copies have new ids but the same list as their originals. In the source they must have the
// same signs and spacing, and on the page the same format.
it.each(['- a\n\n- b', '- a\n- b\n  - c'])('a list that is copied looks and is written as it was: %j', async (list) => {
  const { document, blocks, source } = await openToType(`${list}\n\nend\n\nlast\n`)
  const items = blocks().slice(0, -2)
  const blockId = blocks().at(-1)!.id
  const copies = items.map((item) => ({ ...item, id: `${item.id}-copy` }))
  // The empty paragraph at the end of the fragment takes up the words behind the caret. Without it
  // the last copied item would be joined with last.
  const fragment = { version: 1, blocks: [...copies, plain('rest', '')] } as const
  document.write([{ type: 'fragment.insert', at: { blockId, offset: 0 }, fragment }])
  expect(source()).toBe(`${list}\n\nend\n\n${list}\n\nlast\n`)
  const formats = blocks().flatMap((block) =>
    block.type === 'paragraph' && block.format.listType ? [block.format] : [],
  )
  // The formats of the items come in the order of the page, so the first ones are the originals
  // and the rest are the copies.
  expect(formats.slice(items.length)).toEqual(formats.slice(0, items.length))
  document.close()
})

// The inner list is copied with its item and inserted before e. Though it refers to the same list
// as the original, its numbers have to begin with 1 and not go on with 3.
it('numbers within an item begin anew where that is pasted', async () => {
  const { document, blocks } = await openToType('- a\n  1. b\n  2. c\n\nd\n\ne\n')
  const fragment = {
    version: 1,
    blocks: [
      ...blocks()
        .slice(0, 3)
        .map((block) => ({ ...block, id: `${block.id}-copy` })),
      plain('rest', ''),
    ],
  } as const
  document.write([{ type: 'fragment.insert', at: { blockId: blocks()[4]!.id, offset: 0 }, fragment }])
  const marks = blocks().map((block) => (block.type === 'paragraph' ? block.numbering?.marker : ''))
  // Four blocks stand before the copies, so these are at 4 to 6, and their marks must equal those
  // of 0 to 2.
  expect(marks.slice(4, 7)).toEqual(marks.slice(0, 3))
  document.close()
})

// A rule is a paragraph without words that has a border. The same border around words has no
// spelling in Markdown, so b comes in without it. The first copied paragraph joins the a at the
// caret, which gives aa.
it('of borders only the line without words is pasted, which the file has, too', async () => {
  const { document, blocks, source } = await openToType('a\n')
  document.insertBlock('horizontal-rule')
  const copied = blocks().map((block) => ({ ...block, id: `${block.id}-copy` }))
  const framed = {
    ...createParagraph('framed'),
    ...lineAcross,
    children: [{ id: 'w', type: 'text', text: 'b', format: {} }],
  }
  const at = { blockId: blocks()[0]!.id, offset: 1 }
  document.write([
    { type: 'fragment.insert', at, fragment: { version: 1, blocks: [...copied, framed as ParagraphBlock] } },
  ])
  expect(source()).toBe('aa\n\n---\n\nb\n\n---\n')
  // Counts the borders on the page: one for the rule that was inserted and one for its copy, none
  // for b.
  const lines = blocks().filter((block) => (block as ParagraphBlock).__paragraphBorders)
  expect(lines).toHaveLength(2)
  document.close()
})

// Settings are settings only at the very beginning of a file. Elsewhere names with simple values
// become a table, and values with several lines, which a cell couldn't hold, become code. Pasted
// into an empty document they stay what they were.
it.each([
  ['a table below other text', '---\nb: c\n---\n\nd\n', 'a\n', 1, 'a\n\n| b | c |\n| --- | --- |\n\nd\n'],
  [
    'code below other text, when they have several lines',
    '---\nb:\n  - c\n---\n\nd\n',
    'a\n',
    1,
    'a\n\n```\nb:\n  - c\n```\n\nd\n',
  ],
  ['settings at the beginning', '---\nb: c\n---\n\nd\n', '', 0, '---\nb: c\n---\n\nd\n'],
])('copied settings become %s', async (_, copied, text, offset, expected) => {
  const { document, blocks, source } = await openToType(text)
  const given = projectMarkdownToWord(copied).document.blocks
  const own = JSON.parse(JSON.stringify(given).replaceAll('"id":"', '"id":"pasted-')) as WordBlock[]
  // Makes an empty paragraph below the a to paste into. For the empty document the offset is 0,
  // and its one block is already empty.
  if (offset) document.write([{ type: 'paragraph.split', at: { blockId: blocks()[0]!.id, offset } }])
  const at = { blockId: blocks().at(-1)!.id, offset: 0 }
  document.write([{ type: 'fragment.insert', at, fragment: { version: 1, blocks: own } }])
  expect(source()).toBe(expected)
  document.close()
})

// b has no sign of its own and belongs to the item through its indentation alone. The copy has to
// be indented below the copied a again, and this a begins a count of its own.
it('further words of an item that are pasted with it into an empty line stay in it', async () => {
  const { document, blocks, source } = await openToType('1. a\n\n   b\n\nc\n')
  const item = blocks().slice(0, 2)
  document.write([{ type: 'paragraph.split', at: { blockId: blocks()[2]!.id, offset: 1 } }])
  const fragment = { version: 1, blocks: item.map((block) => ({ ...block, id: `${block.id}-copy` })) } as const
  document.write([{ type: 'fragment.insert', at: { blockId: blocks()[3]!.id, offset: 0 }, fragment }])
  expect(source()).toBe('1. a\n\n   b\n\nc\n\n1. a\n\n   b\n')
  document.close()
})

// The page reads ab c, and the selection goes from 1 to 4. The b and the blank join the code that
// ends before them instead of opening a second pair of backticks beside the first. The bold c
// needs its own pair within the stars.
it('a word right beside code that becomes code goes on with it', async () => {
  const { document, blocks, source } = await openToType('`a`b **c**\n')
  const { id: blockId } = blocks()[0]!
  const [anchor, focus] = [1, 4].map((offset) => ({ blockId, offset }))
  document.write([{ type: 'selection.set', selection: { anchor: anchor!, focus: focus! } }])
  document.mark('code')
  expect(source()).toBe('`ab `**`c`**\n')
  document.close()
})

// Code whose fence isn't closed reaches to the end of the file, so a paragraph below it needs the
// fence closed first. In the second row the three tildes don't count as an end, because the fence
// has four. The added fence stands within the item, and undo removes it with the words.
it.each([
  ['a\n\n```js\nb', 'a\n\n```js\nb\n```\n\nc'],
  ['- ~~~~\n  b\n  ~~~\n', '- ~~~~\n  b\n  ~~~\n  ~~~~\n\nc\n'],
])('what is written below code without an end doesn’t become a part of it: %j', async (before, after) => {
  const { document, blocks, source, type } = await openToType(before)
  type('c', blocks().at(-1)!.id)
  expect(source()).toBe(after)
  while (document.step('undo'));
  expect(source()).toBe(before)
  document.close()
})

// What is inserted stands at the left and ends the list there. c was an item within a, which is
// now on the other side, so it comes out to the first level and d moves along to the second.
it.each(['table', 'horizontal-rule'] as const)('a %s within a list leaves no item below it indented', async (kind) => {
  const { document, blocks, source } = await openToType('- a\n  - b\n  - c\n    - d\n')
  const place = { blockId: blocks()[1]!.id, offset: 1 }
  document.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
  document.insertBlock(kind)
  expect(source()).toMatch(/\n- c\n {2}- d\n$/)
  const levels = (all: readonly WordBlock[]) =>
    all.flatMap((block) => (block.type === 'paragraph' && block.format.listType ? [block.format.listLevel] : []))
  const again = await openToType(source())
  expect(levels(blocks())).toEqual(levels(again.blocks()))
  document.close()
  again.document.close()
})

// The empty paragraph made by Enter isn't left over above the rule. The blocks are then a, the
// rule, new and b.
it('a rule takes the place of an empty line', async () => {
  const { document, blocks, source, type } = await openToType('a\n\nb\n')
  document.write([{ type: 'paragraph.split', at: { blockId: blocks()[0]!.id, offset: 1 } }])
  document.insertBlock('horizontal-rule')
  type('new')
  expect(blocks()).toHaveLength(4)
  expect(source()).toBe('a\n\n---\n\nnew\n\nb\n')
  document.step('undo')
  document.step('undo')
  // The two steps take back the word and the rule, so the empty paragraph is there again between a
  // and b.
  expect(blocks()).toHaveLength(3)
  document.close()
})

// The middle block comes from HTML and is written as such again, although its copy has an id that
// the source knows nothing about.
it('HTML between copied paragraphs comes along', async () => {
  const { document, blocks, source } = await openToType('a\n\n<p>b</p>\n\nc\n\nd\n')
  const copies = blocks().slice(0, 3)
  const fragment = { version: 1, blocks: [...copies.map((one) => ({ ...one, id: `${one.id}-copy` })), plain('e', '')] }
  const at = { blockId: blocks()[3]!.id, offset: 0 }
  document.write([{ type: 'fragment.insert', at, fragment: fragment as never }])
  expect(source()).toBe('a\n\n<p>b</p>\n\nc\n\na\n\n<p>b</p>\n\nc\n\nd\n')
  document.close()
})

// The empty first paragraph of the fragment joins the a, so the code comes in as a block of its
// own. If the code joined the text, its fence with js would be lost.
it('code that is pasted behind text keeps its language', async () => {
  const { document, blocks, source } = await openToType('a\n\n```js\nb\n```\n\nc\n')
  const [text, code] = blocks() as readonly ParagraphBlock[]
  const fragment = { version: 1, blocks: [plain('start', ''), { ...code!, id: 'copy' }] } as const
  document.write([{ type: 'fragment.insert', at: { blockId: text!.id, offset: 1 }, fragment }])
  expect(source()).toBe('a\n\n```js\nb\n```\n\n```js\nb\n```\n\nc\n')
  document.close()
})

// The deleted range reaches from the heading to the end of the last block. The paragraph that
// remains from the join is empty and must carry neither a dash nor a fence nor the sign of a
// quote.
it.each(['- b\n- c', '```js\nb\n```', '> b'])('a section that ends in %j leaves nothing behind', async (end) => {
  const { document, blocks, source } = await openToType(`x\n\n# a\n\n${end}\n\ny\n`)
  const [first, last] = [blocks()[1], blocks().at(-2)] as [ParagraphBlock, ParagraphBlock]
  const range = {
    anchor: { blockId: first.id, offset: 0 },
    focus: { blockId: last.id, offset: inlineLength(last.children) },
  }
  document.write([{ type: 'text.delete', range }])
  expect(source().replaceAll(/\n+/g, '\n')).toBe('x\ny\n')
  document.close()
})

// A drawing has to be alone in its paragraph, so pasting it at 1 parts ab into two. At the
// beginning or the end no empty paragraph may be left on either side.
it.each([
  ['', 0, '', ''],
  ['ab', 0, '', 'ab\n\n'],
  ['ab', 1, 'a\n\n', 'b\n\n'],
  ['ab', 2, 'ab\n\n', ''],
])('a diagram that is pasted into %j at %i stays one, on a line of its own', async (text, offset, above, below) => {
  const diagram = '```mermaid\ngraph LR\nA-->B\n```'
  // An empty paragraph can't be written in a source. For the first row an x is put there and
  // deleted again before the paste.
  const { document, blocks, source } = await openToType(`${diagram}\n\n${text || 'x'}\n\nend\n`)
  const [drawn, { id: blockId }] = blocks() as [ParagraphBlock, ParagraphBlock]
  const [start, end] = [0, 1].map((at) => ({ blockId, offset: at })) as [WordPosition, WordPosition]
  if (!text) document.write([{ type: 'text.delete', range: { anchor: start, focus: end } }])
  const fragment = { version: 1, blocks: [{ ...drawn, id: 'copy' }] } as const
  document.write([{ type: 'fragment.insert', at: { blockId, offset }, fragment }])
  expect(source()).toBe(`${diagram}\n\n${above}${diagram}\n\n${below}end\n`)
  document.close()
})

// The pasted blocks stand at the left and part the list in the middle. Items that were two or
// three levels deep have to come out, and the levels on the page must match those that the
// indentation in the source gives when read.
it.each(['b\n\nc', '| b |\n| --- |\n| c |', '1. b\n2. c'])(
  'what is pasted among items within others moves those below it out, on the page as in the source: %j',
  async (text) => {
    const { document, blocks, source } = await openToType('- x\n\t- a\n\t- d\n\t\t- e\n- f\n')
    const at = { blockId: blocks()[1]!.id, offset: 1 }
    document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
    document.insertMarkdown(text)
    const again = await openToType(source())
    const levels = (all: readonly WordBlock[]) =>
      all.flatMap((block) => (block.type === 'paragraph' ? [[paragraphText(block), block.format.listLevel]] : []))
    expect(levels(blocks())).toEqual(levels(again.blocks()))
    document.close()
    again.document.close()
  },
)

const htmlTable = '<table>\n  <tr>\n    <td>a</td>\n  </tr>\n</table>'
const steps = '1. a\n   - b\n\n   c\n\n2. d\n\n   ```sh\n   e\n   ```\n\n3. f'
// Numbers that don't begin with 1, a number directly below a bullet, and code and further words
// within items must all be written as they were given. The other document opens the same text, so
// the marks on the page are compared with those of a plain reading.
it.each([
  '4. a\n5. b',
  '- a\n4. b',
  '2. a\n\nb\n\n4. c',
  '1. a\n\n> b\n\n2. c',
  '- a\n- b\n  1. c',
  steps,
  htmlTable,
  `a\n\n${htmlTable}`,
])('pasted text is written and numbered as it came: %j', async (text) => {
  const [pasted, opened] = [await openToType(''), await openToType(text)]
  pasted.document.insertMarkdown(text)
  // Pasting into an empty document adds a line break at the end, which isn't part of what is
  // compared.
  expect(pasted.source().trim()).toBe(text)
  const marks = (blocks: readonly WordBlock[]) =>
    blocks.flatMap((block) => (block.type === 'paragraph' && block.numbering ? [block.numbering.marker] : []))
  expect(marks(pasted.blocks())).toEqual(marks(opened.blocks()))
  for (const { document } of [pasted, opened]) document.close()
})

// The same two lines come as text with a break, as paragraphs with runs and as blocks. In code
// each has to become lines of the one block, with the two blanks before y kept.
it.each<[string, (at: WordPosition) => DocxCommand]>([
  ['text', (at) => ({ type: 'text.insert', at, text: 'x\n  y' })],
  [
    'text of a page',
    (at) => ({ type: 'text.insertRich', at, paragraphs: ['x', '  y'].map((text) => ({ runs: [{ text }] })) }),
  ],
  [
    'paragraphs',
    (at) => ({ type: 'fragment.insert', at, fragment: { version: 1, blocks: [plain('x', 'x'), plain('y', '  y')] } }),
  ],
])('%s of several lines pasted into code stays in it', async (_, paste) => {
  const { document, blocks, type, source } = await openToType('```js\na\nb\n```\n')
  document.write([paste({ blockId: blocks()[0]!.id, offset: 1 })])
  // Shows where the caret is after the paste: behind the y and not at the end of the block.
  type('!')
  expect(source()).toBe('```js\nax\n  y!\nb\n```\n')
  document.step('undo')
  document.step('undo')
  expect(source()).toBe('```js\na\nb\n```\n')
  document.close()
})

// Two blanks and a line break at the beginning would be an empty line, which Markdown drops. The
// br element is visible to it, and when read again it gives a paragraph whose text begins with a
// break.
it('a paragraph that begins with a line break stays one', async () => {
  const { document, blocks, source } = await openToType('a\n')
  document.write([{ type: 'break.insert', at: { blockId: blocks()[0]!.id, offset: 0 }, breakType: 'line' }])
  expect(source()).toBe('<br>a\n')
  const again = await openToType(source())
  expect(again.blocks().map((block) => block.type === 'paragraph' && paragraphText(block))).toEqual(['\na'])
  document.close()
  again.document.close()
})

// The first line has seven letters, so 7 is the place behind the a. The new line needs the sign of
// the quote and the five blanks of its neighbours. A fence or a blank line would make other code
// of it.
it('Enter in indented code makes no other code of it', async () => {
  const { document, type, source } = await openToType('>     a\n>     b\n')
  const at = document.placeAt(7)!
  document.write([{ type: 'paragraph.split', at }])
  type('c')
  expect(source()).toBe('>     a\n>     c\n>     b\n')
  document.close()
})

// The page reads 'see the manual and b', with the links at 4 to 14 and 19 to 20. Offset 6 is
// within the first, and 20 is behind the last letter of the second, which still counts as in it.
// The second link had a name. It now gets its address written out, and the definition stays
// although nothing uses it any more.
it('a link with the caret leads elsewhere', async () => {
  const { document, blocks, source } = await openToType('see [the manual](a.md) and [b][c]\n\n[c]: d.md\n')
  for (const [offset, target] of Object.entries({ 6: 'a.md', 20: 'd.md' })) {
    const place = { blockId: blocks()[0]!.id, offset: Number(offset) }
    document.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
    expect(document.link?.target).toBe(target)
    document.mark('link', `https://${target}`)
  }
  expect(source()).toBe('see [the manual](https://a.md) and [b](https://d.md)\n\n[c]: d.md\n')
  document.close()
})

// The places are chosen where a line is easily joined, parted or indented anew: beside soft and
// hard breaks, on a line that belongs to its item without indentation, and in code within a quote.
// A fence of five backticks and an odd definition must survive, too.
it.each([
  'one two\n^three four\n',
  'one two^\nthree four\n',
  '- one  \n^two\nthree\n',
  '- one\ntwo^\n\n  three\n',
  '````` js\n[a]^\n`````\n\n[a]: <b<c>\n',
  '> a\n>\n>     b^\n>\n>       c\n',
  '>     a\n>     ^  b\n',
  '> ~~~\n>   a longer line^\n> ~~~\n',
])('what is typed leaves the lines as they are: %j', async (marked) => {
  const { document, type, source } = await openToType(marked.replace('^', ''))
  const at = document.placeAt(marked.indexOf('^'))!
  document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
  type('x')
  // A second letter, because the first may have replaced the text of the block, and the next one
  // must still find the spelling of the source.
  type('y')
  expect(source()).toBe(marked.replace('^', 'xy'))
  document.step('undo')
  document.close()
})

// The box takes the place of the bullet, so a task has no marker. A numbered task keeps its
// number, as that says something the box doesn't.
it('a box that is typed into an item makes a task, which has no bullet besides', async () => {
  const { document, blocks, type, source } = await openToType('- a\n')
  const place = { blockId: blocks()[0]!.id, offset: 0 }
  document.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
  const markers = () => (blocks() as readonly ParagraphBlock[]).map(({ numbering }) => numbering?.marker)
  // Typed letter by letter: the paragraph is an ordinary item until the brackets are complete and
  // becomes a task in the middle of the word.
  for (const letter of '[x] b') type(letter)
  expect([source(), markers()]).toEqual(['- [x] ba\n', [undefined]])
  const again = await openToType('- [x] b\n- [ ] c\n\n1. [ ] d\n')
  expect((again.blocks() as readonly ParagraphBlock[]).map(({ numbering }) => numbering?.marker)).toEqual([
    undefined,
    undefined,
    '1.',
  ])
  expect(blocksToHtml(blocks())).toBe('<ul><li style="list-style-type:none">☑ ba</li></ul>')
  // Takes the tick away. The letter typed next stands right behind the box, before ba.
  document.pressBox(place.blockId)
  type('!')
  expect([source(), markers()]).toEqual(['- [ ] !ba\n', [undefined]])
  // The five letters are the box, its blank and !ba. Though all are deleted, the text inserted in
  // the same write is still that of a task.
  const words = { anchor: place, focus: { ...place, offset: 5 } }
  document.write([
    { type: 'text.delete', range: words },
    { type: 'text.insert', at: place, text: 'c' },
  ])
  expect([source(), markers()]).toEqual(['- [ ] c\n', [undefined]])
  // Three steps back: the replaced words, the !, and the press on the box. What remains is the
  // ticked task with ba.
  document.step('undo')
  document.step('undo')
  document.step('undo')
  // Deletes just the box and its blank. The paragraph is still an item and gets its bullet back.
  const range = { anchor: place, focus: { ...place, offset: 2 } }
  document.write([{ type: 'text.delete', range }])
  expect([source(), markers()]).toEqual(['- ba\n', ['•']])
  while (document.step('undo'));
  expect(source()).toBe('- a\n')
  document.close()
  again.document.close()
})

// c and e are given the list of a, by the controller itself rather than by the document. If c
// becomes a task, taking its bullet away must not reach the others, which refer to the same list.
it('tasks below a list have no bullets, also where they began as items of that one', async () => {
  const { document, blocks, type, source } = await openToType('- a\n\nb\n\nc\n\nd\n\n- e\n')
  const items = () => blocks() as readonly ParagraphBlock[]
  const [{ listId }, , task, , last] = items() as [ParagraphBlock, unknown, ParagraphBlock, unknown, ParagraphBlock]
  const blockIds = [task.id, last.id]
  document.controller.transact([{ type: 'paragraph.list', action: 'apply', blockIds, listId, level: 0 }])
  type('[ ] ', task.id)
  expect(source()).toBe('- a\n\nb\n\n- [ ] c\n\nd\n\n- e\n')
  // Looks at a, c and e: only the one in the middle has lost its bullet.
  expect([0, 2, 4].map((at) => items()[at]!.numbering?.marker)).toEqual(['•', undefined, '•'])
  document.close()
})

// The offset 3 is the end of the last task: box, blank and b. The deletion leaves one emptied item
// at the old place, which has a bullet again, while the copies must come without one.
it('tasks that are cut, up to the end of the last, have no bullets where they are pasted', async () => {
  const { document, blocks, source } = await openToType('- [ ] a\n- [x] b\n\nc\n\nd\n')
  const [first, last, , text] = blocks() as readonly ParagraphBlock[]
  const copies = [first!, last!].map((item) => ({ ...item, id: `${item.id}-copy` }))
  const range = { anchor: { blockId: first!.id, offset: 0 }, focus: { blockId: last!.id, offset: 3 } }
  document.write([{ type: 'text.delete', range }])
  const fragment = { version: 1, blocks: [...copies, plain('rest', '')] } as const
  document.write([{ type: 'fragment.insert', at: { blockId: text!.id, offset: 0 }, fragment }])
  expect(source()).toMatch(/\nc\n\n- \[ \] a\n- \[x\] b\n\nd\n$/)
  const items = (blocks() as readonly ParagraphBlock[]).filter(({ format }) => format.listType)
  // The first item is the emptied one, the other two are the pasted tasks.
  expect(items.map(({ numbering }) => numbering?.marker)).toEqual(['•', undefined, undefined])
  document.close()
})

// The cell with the caret disappears together with its column. The focus has to go to the cell
// that takes its place in the same row, here the one with 3.
it('whoever deletes a column goes on in its row, in the cell beside', async () => {
  const { document, blocks, source } = await openToType('| a | b | c |\n| - | - | - |\n| 1 | 2 | 3 |\n')
  const [table] = blocks() as readonly TableBlock[]
  const [, middle, last] = table!.rows[1]!.cells.map((cell) => ({ blockId: cell.blocks[0]!.id, offset: 0 }))
  document.write([{ type: 'selection.set', selection: { anchor: middle!, focus: middle! } }])
  runContextItem(document, 'column-delete')
  expect(source()).toMatch(/1 *\| *3/)
  expect(document.controller.getSelection()?.focus).toEqual(last)
  document.close()
})

it('the context menu makes a paragraph code', async () => {
  const { document, source } = await openToType('a\n')
  const items = contextItems(document, { t: String } as unknown as EditorI18n, false).flatMap(
    ({ children = [] }) => children,
  )
  runContextItem(document, items.find(({ label }) => label === 'markdown.codeBlock')!.id)
  expect(source()).toBe('```\na\n```\n')
  document.close()
})

// The page has one place where the source has several: behind the b of a bold word it can't tell
// whether the caret is before or after the stars. typeAsAt takes the offset in the source and
// notes what differs. Behind the stars bold is switched off, before them nothing changes. In the
// fourth row just italic ends, as bold goes on. For code it is the font that is taken away.
it.each([
  ['a **b**^', { bold: false }],
  ['a **b^**', {}],
  ['a **^b**', { bold: true }],
  ['- ***a*^ b**', { italic: false }],
  ['a `b`^', { fontFamily: null }],
  ['a^ ~~b~~', {}],
])('on the page, one goes on as at this place of the source: %j', async (marked, expected) => {
  const offset = marked.indexOf('^')
  const { document } = await openToType(marked.replace('^', ''))
  const place = document.placeAt(offset)!
  document.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
  document.typeAsAt(offset)
  expect(document.typingFormat).toEqual(expected)
  document.close()
})

// The caret within the link is enough, nothing has to be selected. The bold word stays bold.
it('a link that is taken away leaves its words, which look like those around them', async () => {
  const { document, blocks, source } = await openToType('see [it **now**](https://a.b) here\n')
  const at = { blockId: blocks()[0]!.id, offset: 5 }
  document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
  document.removeLink()
  expect(source()).toBe('see it **now** here\n')
  const { children } = blocks()[0] as ParagraphBlock
  // Lists the keys of all formats, and the type of any node that isn't text. Just bold may be
  // left, which means no link and none of the looks that a link has.
  expect(children.flatMap((node) => (node.type === 'text' ? Object.keys(node.format) : node.type))).toEqual(['bold'])
  document.step('undo')
  expect(source()).toBe('see [it **now**](https://a.b) here\n')
  document.close()
})

// The heading parts the quote into two. The lines with nothing but a sign around b have to become
// blank ones, or they would be left as empty quotes.
it('a paragraph that leaves a quote leaves none of its marks behind', async () => {
  const quote = '> a\n>\n> b\n>\n> c\n'
  const { document, blocks, source } = await openToType(quote)
  const place = { blockId: blocks()[1]!.id, offset: 1 }
  document.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
  document.setStyle('heading-2')
  expect(source()).toBe('> a\n\n## b\n\n> c\n')
  document.step('undo')
  expect(source()).toBe(quote)
  document.close()
})

// The first letter decides, not the majority: the second paragraph begins in English and stays on
// the left. The box of a task isn't a letter, so the Hebrew word behind it counts. Code stays on
// the left whatever it says.
it('begins each paragraph on the side of its first letter, also while one types', async () => {
  const source = '# שלום (1)\n\nEnglish, שלום\n\n- [ ] משימה\n\n```\nשלום\n```\n'
  const document = await MarkdownWordDocument.open(source, {
    documentName: '',
    readonly: false,
    onView() {},
    onEdit() {},
  })
  const paragraphs = () => document.controller.getDocument().blocks as readonly ParagraphBlock[]
  const fromRight = () => paragraphs().map(({ format }) => format.rightToLeft === true)
  expect(fromRight()).toEqual([true, false, true, false, false])
  // The first paragraph gets an A and the second an alef before everything else, so both change
  // sides.
  for (const [block, text] of ['A', 'א'].entries())
    document.write([{ type: 'text.insert', at: { blockId: paragraphs()[block]!.id, offset: 0 }, text }])
  expect(fromRight()).toEqual([false, true, true, false, false])
  document.close()
})

// placeAt and caretOffset must be the reverse of each other, or the caret would move each time
// somebody changes between page and source. The last row has thirty wide rows above the caret,
// whose padding has no letters on the page and would add up to a large shift if it were counted
// wrongly.
it.each([
  '# Ti^tle\n',
  'Some **bold words** and^ [a link](https://a.example)\n',
  '1. one\n2. **two**, three^\n',
  '> quoted\n> wo^rds\n',
  '```python\n^print(1)\nprint(2)\n```\n',
  '```python\nprint(1)\nprint(2)^\n```\n',
  'with $n$ read^ings\n',
  '| a | b |\n| --- | ---: |\n| c | 1.^5 |\n',
  '|a|b|\n|-|-|\n|c|^c|\n',
  `| a | b |\n| - | - |\n${'| `c`                    | d |\n'.repeat(30)}| \`e^\` | f |\n| g | h |\n`,
])('keeps the caret at its letter when page and source take turns: %j', async (marked) => {
  const source = `before\n\n${marked.replace('^', '')}\nbehind\n`
  // The 8 is the length of the word before with its two line breaks, which stand in front of each
  // source.
  const offset = 8 + marked.indexOf('^')
  const document = await MarkdownWordDocument.open(source, {
    documentName: '',
    readonly: false,
    onView() {},
    onEdit() {},
  })
  const place = document.placeAt(offset)!
  document.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
  expect(document.caretOffset()).toBe(offset)
  document.close()
})

// Offset 0 is before the drawing and 1 behind it. The first letter already gets a paragraph of its
// own, above or below, and the caret goes with it, so that the second letter doesn't land beside
// the drawing again.
it.each([
  [0, ['ab', undefined, 'below']],
  [1, [undefined, 'ab', 'below']],
])('what is typed beside a diagram, at %i, stands on a line of its own at once', async (offset, lines) => {
  const diagram = '```mermaid\ngraph LR\nA-->B\n```'
  let source = `${diagram}\n\nbelow\n`
  const document = await MarkdownWordDocument.open(source, {
    documentName: '',
    readonly: false,
    onView() {},
    onEdit: ({ start, end, text }) => (source = source.slice(0, start) + text + source.slice(end)),
  })
  const { id: blockId } = document.controller.getDocument().blocks[0]!
  document.write([{ type: 'text.insert', at: { blockId, offset }, text: 'a' }])
  document.write([{ type: 'text.insert', at: document.controller.getSelection()!.focus, text: 'b' }])
  const blocks = document.controller.getDocument().blocks as readonly ParagraphBlock[]
  // A block with a sourceType is the diagram and is shown as undefined. The same list then gives
  // the expected source, with the diagram put in for undefined.
  expect(blocks.map((block) => (block.sourceType ? undefined : paragraphText(block)))).toEqual(lines)
  expect(source).toBe(`${lines.map((line) => line ?? diagram).join('\n\n')}\n`)
  document.close()
})

const oneDiagram = '```mermaid\ngraph LR\nA-->B\n```'
// Joining with a diagram is refused in both directions, since its fence can't stand in a line with
// words. Two items do become one, but the box of the lower one isn't taken into the text.
it.each([
  ['a diagram stays alone', `a\n\n${oneDiagram}\n\nb`, 0, `a\n\n${oneDiagram}\n\nb`],
  ['words stay below a diagram', `a\n\n${oneDiagram}\n\nb`, 1, `a\n\n${oneDiagram}\n\nb`],
  ['a box stays behind', '- a\n- [x] b', 0, '- a b'],
])('of two paragraphs that are joined, %s', async (_, before, first, after) => {
  const { document, blocks, source } = await openToType(`${before}\n`)
  const [above, below] = blocks().slice(first) as [ParagraphBlock, ParagraphBlock]
  const at = { blockId: above.id, offset: inlineLength(above.children) }
  // Just the row with items expects a change. A blank typed beside a diagram would alter the
  // source, although the merge itself does nothing.
  if (after !== before) document.write([{ type: 'text.insert', at, text: ' ' }])
  document.write([{ type: 'paragraph.merge', firstBlockId: above.id, secondBlockId: below.id }])
  expect(source()).toBe(`${after}\n`)
  document.close()
})

// Just the blank between box and word is deleted. A box without it would no longer be a task, so
// both go and a plain item is left.
it('a box is deleted with the blank behind it', async () => {
  const { document, blocks, source } = await openToType('- [x] a\n')
  const [anchor, focus] = [1, 2].map((offset) => ({ blockId: blocks()[0]!.id, offset })) as [WordPosition, WordPosition]
  document.write([{ type: 'text.delete', range: { anchor, focus } }])
  expect(source()).toBe('- a\n')
  document.close()
})

// The paragraph was that of a diagram. Once it holds words instead, it must lose what belonged to
// the drawing, or the next letters would go to another line and the word would be set like the
// drawing.
it('what is typed over a diagram is one plain paragraph, until that is undone', async () => {
  const before = '```mermaid\ngraph LR\nA-->B\n```\n\nbelow\n'
  const { document, blocks, type, source } = await openToType(before)
  const [anchor, focus] = [0, 1].map((offset) => ({ blockId: blocks()[0]!.id, offset })) as [WordPosition, WordPosition]
  document.write([
    { type: 'text.delete', range: { anchor, focus } },
    { type: 'text.insert', at: anchor, text: 'R' },
  ])
  for (const letter of 'ain') type(letter)
  expect(source()).toBe('Rain\n\nbelow\n')
  expect(blocks().map((block) => block.type === 'paragraph' && block.format.alignment)).toEqual([undefined, undefined])
  while (document.step('undo'));
  expect(source()).toBe(before)
  document.close()
})

// A selection is kept as something that can be looked for in another version of the text, since
// places may have moved. The same word or number occurs several times in each source, so the text
// of the selection alone isn't enough: in the second row the 3 stands in each row of the table but
// the head.
it.each([
  ['a word was replaced in many places', '# Tea\n\n- a tea\n- b^ tea\n\nMore tea\n', /tea/gi, 'coffee', 'b coffee'],
  ['a row came above', '| Tea | Price |\n| - | - |\n| a | 3 |\n| b | 3^ |\n', '| a |', '| c | 3 |\n| a |', 'b 3'],
  ['an item came above', '- a\n    - b^\n    - d\n', '- a', '- a\n    - c', 'c b'],
  ['lines came above and below', '# Tea\n\na\n\nb^\n\na\n', /^a/gm, 'a\n\nc', 'b'],
] as const)('finds what is selected again after %s', async (_, marked, old, text, words) => {
  const offset = marked.indexOf('^')
  const source = marked.replace('^', '')
  const open = (content: string) =>
    MarkdownWordDocument.open(content, { documentName: '', readonly: false, onView() {}, onEdit() {} })
  const [before, after] = [await open(source), await open(source.replace(old, text))]
  const place = before.placeAt(offset)!
  // Selects from the beginning of the paragraph up to the mark, which is one letter in each of the
  // rows.
  before.write([{ type: 'selection.set', selection: { anchor: { ...place, offset: 0 }, focus: place } }])
  const { anchor, focus } = after.rangeOf(before.selection!)!
  const paragraphs = paragraphsOf(after.controller.getDocument())
  const index = paragraphs.findIndex(({ id }) => id === focus.blockId)
  // Joins the texts of all paragraphs up to the found one. The end of this shows that the right
  // one among equals was found, such as b 3 and not c 3.
  const shown = paragraphs
    .slice(0, index + 1)
    .map(paragraphText)
    .join(' ')
  expect(shown.endsWith(words)).toBe(true)
  expect([anchor, focus]).toEqual([0, 1].map((letter) => ({ blockId: focus.blockId, offset: letter })))
  before.close()
  after.close()
})

// A blank line, an empty item or a blank at the end of a line is normally not seen on the page.
// Opened with the caret there, the document has to show a place for it without changing the
// source. When something is typed, breaks are added just where Markdown needs them: behind a with
// one line break a second one is put in, and behind a lone dash a blank.
it.each([
  ['a\n\n^', 'a\n\nx'],
  ['a\n^', 'a\n\nx'],
  ['a\r\n\r\n^\r\n\r\nb\r\n', 'a\r\n\r\nx\r\n\r\nb\r\n'],
  ['- a\n\n^\n\n# b\n', '- a\n\nx\n\n# b\n'],
  ['| a |\n| - |\n\n^', '| a |\n| - |\n\nx'],
  ['1. a\n   - b\n2. ^', '1. a\n   - b\n2. x'],
  ['- a\n- ^\n\nb\n', '- a\n- x\n\nb\n'],
  ['- - ^\r\n- b\r\n', '- - x\r\n- b\r\n'],
  ['- a\n-^\n', '- a\n- x\n'],
  ['- [ ] a\n- [ ] ^\n', '- [ ] a\n- [ ] x\n'],
  ['a ^', 'a x'],
  ['a\nb ^\n\nc\n', 'a\nb x\n\nc\n'],
  ['> **a** ^\r\n', '> **a** x\r\n'],
  ['# a ^\n\nb\n', '# a x\n\nb\n'],
  ['# a ^', '# a x'],
  ['- a ^\n  - b\n', '- a x\n  - b\n'],
  ['| abc | def |\n| --- | --- |\n| ghi ^| j |\n', '| abc | def |\n| --- | --- |\n| ghi x | j |\n'],
])(
  'goes on where somebody left the source, in a blank line, in an empty item or behind a blank: %j',
  async (marked, expected) => {
    const offset = marked.indexOf('^')
    let source = marked.replace('^', '')
    const document = await MarkdownWordDocument.open(source, {
      documentName: '',
      readonly: false,
      caret: offset,
      onView() {},
      onEdit: ({ start, end, text }) => (source = source.slice(0, start) + text + source.slice(end)),
    })
    const at = document.placeAt(offset)!
    document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
    // Just selecting the place must not move the caret, so the offset is the one with which the
    // document was opened.
    expect(document.caretOffset()).toBe(offset)
    document.write([{ type: 'text.insert', at, text: 'x' }])
    expect(source).toBe(expected)
    // Undo also restores the blank or the bare dash, which a spelling from the blocks alone would
    // drop.
    document.step('undo')
    expect(source).toBe(marked.replace('^', ''))
    document.close()
  },
)

// The caret stood behind the last line break, so the page has an additional place at the end. A
// change further up must not write this place: the text still ends with a single line break.
it('a file that ends with a line break goes on doing so when somebody left the source behind it', async () => {
  let source = 'one two\n'
  const document = await MarkdownWordDocument.open(source, {
    documentName: '',
    readonly: false,
    caret: source.length,
    onView() {},
    onEdit: ({ start, end, text }) => (source = source.slice(0, start) + text + source.slice(end)),
  })
  document.write([{ type: 'paragraph.split', at: document.placeAt(3)! }])
  expect(source).toBe('one\n\n two\n')
  document.step('undo')
  expect(source).toBe('one two\n')
  document.close()
})

// The caret is in the empty line between the quote and the heading. When the quote is deleted,
// this line and the one above would both be left, but one is enough to part a from the heading.
it('the blank line in which somebody left the source still parts what is around it', async () => {
  let source = 'a\n\n> b\n\n# c\n'
  const document = await MarkdownWordDocument.open(source, {
    documentName: '',
    readonly: false,
    caret: source.indexOf('\n# c'),
    onView() {},
    onEdit: ({ start, end, text }) => (source = source.slice(0, start) + text + source.slice(end)),
  })
  document.write([{ type: 'paragraph.delete', blockIds: [document.placeAt(source.indexOf('b'))!.blockId] }])
  expect(source).toBe('a\n\n# c\n')
  document.close()
})

// The first cell with letters gives the direction of the whole table. A number has no side of its
// own, so the cell with 2 follows the table: to the right in the first one, with nothing set in
// the second.
it('begins tables on the side where their words begin', () => {
  const tables = ['يوم', 'Day'].map(
    (day) => project(`| ${day} | £ |\n| --- | --- |\n| 1 | 2 |`).blocks[0] as TableBlock,
  )
  expect(tables.map(({ style }) => style?.direction)).toEqual(['rtl', undefined])
  const numbers = tables.map(({ rows }) => rows[1]!.cells[1]!.blocks[0] as ParagraphBlock)
  expect(numbers.map(({ format }) => format.rightToLeft)).toEqual([true, undefined])
})

// Settings have to be the first thing in the file. A paragraph before them would turn them into a
// rule and text, so the command is not carried out and the blocks stay equal.
it('nothing comes above the settings, which would be none there', async () => {
  const { document, blocks, source } = await openToType('---\ntitle: a\n---\n\nb\n')
  const before = blocks()
  document.write([{ type: 'paragraph.insert', before: before[0]!.id, inheritTypography: false }])
  expect(blocks()).toEqual(before)
  expect(source()).toBe('---\ntitle: a\n---\n\nb\n')
  document.close()
})

// For Markdown a blank is nothing, so this item is as empty as one without letters. Read again, it
// must still be an item of its own with c as a further paragraph and d as the next item.
it('an item with nothing but a blank keeps what stands below it apart', async () => {
  const { document, blocks, source } = await openToType('1. a\n2. b\n\n   c\n3. d\n')
  const [start, end] = [0, 1].map((offset) => ({ blockId: blocks()[1]!.id, offset })) as [WordPosition, WordPosition]
  document.write([
    { type: 'text.delete', range: { anchor: start, focus: end } },
    { type: 'text.insert', at: start, text: ' ' },
  ])
  const again = await openToType(source())
  expect(again.blocks().map((block) => paragraphText(block as ParagraphBlock).trim())).toEqual(['a', '', 'c', 'd'])
  for (const { document: opened } of [{ document }, again]) opened.close()
})

// A cell has room for neither lists nor line breaks, so bullets and numbers become letters and the
// lines are parted by br elements. At offset 0 the x goes to a line of its own behind the list. At
// offset 1 the first item joins the x, and so its number is dropped.
it.each([
  ['- a\n- b', 0, '• a<br>• b<br>x'],
  ['1. a\n2. b', 1, 'xa<br>2. b'],
])('a list that is pasted into a cell is written there as it looks: %j', async (text, offset, cell) => {
  const { document, blocks, source } = await openToType('| h |\n| --- |\n| x |\n')
  const at = { blockId: (blocks()[0] as TableBlock).rows[1]!.cells[0]!.blocks[0]!.id, offset }
  document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
  document.insertMarkdown(text)
  expect(source()).toBe(`| h |\n| --- |\n| ${cell} |\n`)
  document.close()
})

const chart = '```mermaid\ngraph LR\nA-->B\n```'
// The diagram is selected as a whole, from 0 to 1. A link or a heading can't be put on it and
// changes nothing, while pasted code takes its place. With the caret merely before it, a link goes
// to a line above.
it.each<[string, (document: MarkdownWordDocument, id: string, above: string) => void, string]>([
  ['a link', (document) => document.mark('link', 'https://b.c'), `ab\n\n${chart}\n`],
  ['a heading', (document) => document.setStyle('heading-1'), `ab\n\n${chart}\n`],
  ['pasted code', (document) => document.insertMarkdown('```\nx\n```'), 'ab\n\n```\nx\n```\n'],
  [
    'an address beside it',
    (document, blockId) => {
      const at = { blockId, offset: 0 }
      document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
      document.mark('link', 'https://b.c')
    },
    `ab\n\n<https://b.c>\n\n${chart}\n`,
  ],
  [
    'what is left of words above',
    (document, blockId, above) => {
      const range = { anchor: { blockId: above, offset: 1 }, focus: { blockId, offset: 0 } }
      document.write([{ type: 'text.delete', range }])
    },
    `a\n\n${chart}\n`,
  ],
])('a diagram stays one, or goes: %s', async (_, change, after) => {
  const { document, blocks, source } = await openToType(`ab\n\n${chart}\n`)
  const [above, blockId] = blocks().map(({ id }) => id) as [string, string]
  const [anchor, focus] = [0, 1].map((offset) => ({ blockId, offset })) as [WordPosition, WordPosition]
  document.write([{ type: 'selection.set', selection: { anchor, focus } }])
  // Checked before the change: a selected diagram offers no link at all.
  expect(document.takesLink).toBe(false)
  change(document, blockId, above)
  expect(source()).toBe(after)
  document.close()
})

// Markdown takes just the first number of a list and counts on from there, so 1. a and 5. b are
// shown as 1 and 2. Behind the rule b begins a new list, whose first number does count and has to
// be the one on the page, 2. The last item isn't the first of its list and keeps the number it was
// written with.
it.each([
  ['1. a\n1. b\n\n   c\n1. d\n', '1. a\n\n---\n\n2. b\n\n   c\n1. d\n'],
  ['1. a\n5. b\n', '1. a\n\n---\n\n2. b\n'],
])(
  'a list that a rule parts has the numbers that the page shows, whatever its author wrote: %j',
  async (before, after) => {
    const { document, blocks, source } = await openToType(before)
    const at = { blockId: blocks()[0]!.id, offset: 1 }
    document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
    document.insertBlock('horizontal-rule')
    expect(source()).toBe(after)
    document.step('undo')
    expect(source()).toBe(before)
    document.close()
  },
)

// The selection begins in an item that is numbered already and ends in a cell. Just c changes: it
// goes on with 3, and the table below stays one.
it('what becomes numbered items goes on with those above, also where the selection ends in a table', async () => {
  const { document, blocks, source } = await openToType('1. a\n2. b\n\nc\n\n| d |\n| --- |\n')
  const cell = (blocks()[3] as TableBlock).rows[0]!.cells[0]!.blocks[0]!
  const [anchor, focus] = [blocks()[1]!, cell].map(({ id: blockId }) => ({ blockId, offset: 0 }))
  document.write([{ type: 'selection.set', selection: { anchor: anchor!, focus: focus! } }])
  document.toggleList('decimal')
  expect(source()).toBe('1. a\n2. b\n3. c\n\n| d |\n| --- |\n')
  expect((blocks()[2] as ParagraphBlock).numbering?.marker).toBe('3.')
  document.close()
})

// The lower list already has numbers, with another sign. Once a and b are numbered as well, the
// four have to count as one list, on the page and when the source is read again.
it('items that become numbered beside others of another sign are of one list with these', async () => {
  const { document, blocks, source } = await openToType('- a\n- b\n1) c\n2) d\n')
  const [anchor, focus] = [blocks()[0]!, blocks()[1]!].map(({ id: blockId }) => ({ blockId, offset: 1 }))
  document.write([{ type: 'selection.set', selection: { anchor: anchor!, focus: focus! } }])
  document.toggleList('decimal')
  const again = await openToType(source())
  const marks = [blocks, again.blocks].map((all) => all().map((one) => (one as ParagraphBlock).numbering?.marker))
  // Compares the page with the opened text and the latter with the expected numbers at once.
  expect(marks).toEqual([marks[1], ['1.', '2.', '3.', '4.']])
  for (const { document: opened } of [{ document }, again]) opened.close()
})

// The page reads a bc d. Selecting 2 to 4 takes in the whole code, so both backticks go. From 3 to
// 4 just the c is words again, and the closing one moves before it.
it.each([
  ['a `bc` d\n', 2, 4, 'a bc d\n'],
  ['a `bc` d\n', 3, 4, 'a `b`c d\n'],
])('code that becomes words again loses its marks: %j', async (before, start, end, after) => {
  const { document, blocks, source } = await openToType(before)
  const [anchor, focus] = [start, end].map((offset) => ({ blockId: blocks()[0]!.id, offset }))
  document.write([{ type: 'selection.set', selection: { anchor: anchor!, focus: focus! } }])
  document.mark('code')
  expect(source()).toBe(after)
  document.close()
})

// Neither text has anything to escape by itself, but together they read as an entity. The escaping
// has to look at the joined text of neighbours with the same look.
it('signs that mean something only together are escaped across texts of one look', () => {
  const children = ['R&a', 'mp;D'].map((text, index) => ({ id: `${index}`, type: 'text', text, format: {} }) as const)
  expect(blockToMarkdown({ ...plain('p', ''), children })).toBe('R\\&amp;D')
})

// c has no sign and belongs to b by its indentation, so it moves from three blanks to six. d is
// now the second item on its level and is counted anew.
it('what else an item says moves in with it', async () => {
  const { document, blocks, source } = await openToType('1. a\n2. b\n\n   c\n3. d\n')
  const at = { blockId: blocks()[1]!.id, offset: 0 }
  document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
  document.changeListLevel('demote')
  expect(source()).toBe('1. a\n   1. b\n\n      c\n\n2. d\n')
  document.step('undo')
  expect(source()).toBe('1. a\n2. b\n\n   c\n3. d\n')
  document.close()
})

// The line b kept the two tables apart. Without it, the rows of the lower table would be read as
// further rows of the upper one, or as a line of the item above, so a blank line has to take its
// place.
it.each([
  ['| a |\n| --- |\n\nb\n| c |\n| --- |\n', '| a |\n| --- |\n\n| c |\n| --- |\n'],
  ['- a\n\nb\n| c |\n| --- |\n', '- a\n\n| c |\n| --- |\n'],
])('a table stays one when the words above it go: %j', async (before, after) => {
  const { document, blocks, source } = await openToType(before)
  document.write([{ type: 'paragraph.delete', blockIds: [blocks()[1]!.id] }])
  expect(source()).toBe(after)
  document.close()
})

// An underline can't be written in an item in the same way as before, so the heading gets the sign
// # instead. Deleting the letter brings the block back to its earlier words, which must not bring
// the underline back with them.
it('an underlined heading that became an item stays one when somebody types there', async () => {
  const { document, blocks, source, type } = await openToType('Title\n===\n\nx\n')
  const { id: blockId } = blocks()[0]!
  const at = { blockId, offset: 0 }
  document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
  document.toggleList('bullet')
  type('A', blockId)
  expect(source()).toBe('- # ATitle\n\nx\n')
  document.write([{ type: 'text.delete', range: { anchor: at, focus: { blockId, offset: 1 } } }])
  expect(source()).toBe('- # Title\n\nx\n')
  document.close()
})

// The first pasted paragraph joins b, and y becomes a further one with the same indentation. The
// empty one between them isn't written, and it must not end the item for what comes below it.
it('paragraphs pasted into an item stay in it, also below an empty one', async () => {
  const { document, blocks, source } = await openToType('1. a\n\n   b\n\n   - c\n2. d\n')
  const at = { blockId: blocks()[1]!.id, offset: 1 }
  const paragraphs = ['x', '', 'y'].map((text) => ({ runs: [{ text }] }))
  document.write([{ type: 'text.insertRich', at, paragraphs }])
  expect(source()).toBe('1. a\n\n   bx\n\n   y\n\n   - c\n2. d\n')
  document.close()
})

// Behind a list, four blanks would make b a further paragraph of the item with z. A fence at the
// left says without doubt that it is code outside of the list.
it('indented code below a pasted list stays code', async () => {
  const { document, blocks, source } = await openToType('a\n\n    b\n')
  const at = { blockId: blocks()[0]!.id, offset: 1 }
  document.write([{ type: 'selection.set', selection: { anchor: at, focus: at } }])
  document.insertMarkdown('x\n\n- y\n\n  z')
  expect(source()).toBe('ax\n\n- y\n\n  z\n\n```\nb\n```\n')
  document.close()
})

// The letters 4 to 12 are the beginning of the address up to the slashes. What is left isn't read
// as an address by itself, so the link is written out with its old target. The other address in
// the line stays bare.
it('a web address of which somebody deletes a part still leads there', async () => {
  const { document, blocks, source } = await openToType('see https://a.b/c now, www.a.b\n')
  const [anchor, focus] = [4, 12].map((offset) => ({ blockId: blocks()[0]!.id, offset }))
  document.write([{ type: 'text.delete', range: { anchor: anchor!, focus: focus! } }])
  expect(source()).toBe('see [a.b/c](https://a.b/c) now, www.a.b\n')
  document.close()
})

// Offset 17 to 18 is the d at the end of the address. The rest keeps its link and needs angle
// brackets now, because a bare address would run on into the bracket of the link behind it.
it('a link on the end of a web address leaves the rest of it as it was', async () => {
  const { document, blocks, source } = await openToType('see https://a.b/cd\n')
  const [anchor, focus] = [17, 18].map((offset) => ({ blockId: blocks()[0]!.id, offset }))
  document.removeLink()
  document.write([{ type: 'link.add', range: { anchor: anchor!, focus: focus! }, url: 'https://e.f' }])
  expect(source()).toBe('see <https://a.b/c>[d](https://e.f)\n')
  document.close()
})
