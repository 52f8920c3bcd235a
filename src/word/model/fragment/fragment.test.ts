/*
 * Checks what is copied, cut, dropped and rendered for chosen pieces of small documents. Most
 * cases build blocks with the helpers at the top, capture a fragment or compute commands, and
 * compare plain text, HTML or positions with literal results. The fixtures derive ids from their
 * content, so the expected values can be read straight off the input. Drag cases stop at the
 * commands, which are either replayed on a string or inspected, as no editor runs here.
 */
import { describe, expect, it } from 'vitest'
import type { TableBlock, WordBlock } from '../records/block'
import { createBlankDocument } from '../looks/default-styles'
import type { WordDocument } from '../records/document'
import type { TextFormat } from '../records/format'
import type { InlineNode } from '../records/inline'
import type { TextRange, WordSelection } from '../records/position'
import { blocksToHtml, blocksToMarkdown, inlinesToHtml } from '../render'
import { blockPlainText, createParagraph } from '../text/text'
import { besideFilledRow, positionAfterDeletion, tableDeleteCommand } from './edit-selection'
import { captureClipboardFragment, fragmentToClipboardHtml } from './fragment'
import { fragmentAsOfficeTable } from './office-payload'
import { textRemoval, withLastEnd } from './text-removal'
import { moveDraggedText } from './word-spaces'

/**
 * Each string is a row and each character a cell, whose id is that character: table('ab', 'cd')
 * has rows r0 and r1 and paragraphs p-a to p-d. Characters must differ within a table, or ids
 * would clash. There are two column widths whatever the length of the rows.
 */
const table = (...rows: string[]): TableBlock => ({
  id: 't',
  type: 'table',
  columns: [{ width: 100 }, { width: 50 }],
  rows: rows.map((cells, row) => ({
    id: `r${row}`,
    cells: [...cells].map((text) => ({ id: text, blocks: [createParagraph(`p-${text}`, text)] })),
  })),
})
const documentOf = (...blocks: WordBlock[]): WordDocument => ({ ...createBlankDocument('Copy'), blocks })
/**
 * The first pair is the anchor and the second the focus, so a range may run backwards, as several
 * cases do on purpose.
 */
const range = (a: string, i: number, b: string, j: number): TextRange => ({
  anchor: { blockId: a, offset: i },
  focus: { blockId: b, offset: j },
})
/**
 * Shared by the copying, cutting and dropping cases, which only read it. Changing its words shifts
 * the offsets that they expect.
 */
const document = documentOf(createParagraph('one', 'first'), table('ab', 'cd'), createParagraph('two', 'last'))

describe('copying', () => {
  // Reduces a fragment to one string per block, with tabs between cells and line breaks between
  // rows. An undefined fragment stays undefined.
  const copied = (selection: TextRange, objectIds?: string[]) =>
    captureClipboardFragment(document, { ...selection, ...(objectIds && { kind: 'table', objectIds }) })?.blocks.map(
      blockPlainText,
    )

  // A range that ends outside the table, or in another cell, takes whole rows; within one cell it
  // takes just letters. Chosen cells come with an empty paragraph on either side. The backward
  // range 3 to 1 in "first" gives "ir".
  it.each<[string, TextRange, string[] | undefined, string[]]>([
    ['part of a paragraph', range('one', 3, 'one', 1), undefined, ['ir']],
    ['whole blocks between two ends', range('one', 2, 'two', 2), undefined, ['rst', 'a\tb\nc\td', 'la']],
    ['rows up to an end in a table', range('one', 2, 'p-b', 1), undefined, ['rst', 'a\tb']],
    ['rows from an end in a table', range('p-a', 0, 'two', 2), undefined, ['a\tb\nc\td', 'la']],
    ['rows between ends in a table', range('p-d', 0, 'p-c', 0), undefined, ['c\td']],
    ['letters of a cell', range('p-d', 0, 'p-d', 1), undefined, ['d']],
    ['a whole table for one cell', range('t', 0, 't', 0), ['a'], ['', 'a\tb\nc\td', '']],
    ['chosen rows', range('t', 0, 't', 0), ['r1', 'c'], ['', 'c\td', '']],
    ['chosen cells', range('t', 0, 't', 0), ['b', 'c'], ['', 'b\nc', '']],
  ])('takes %s', (_, selection, ids, expected) => {
    expect(copied(selection, ids)).toEqual(expected)
  })

  // Three of these selections run over the same offsets, 0 to 1. What tells them apart is the
  // kind, the chosen ids and the count of breaks passed, so offsets alone can't decide whether the
  // page break goes along.
  it.each<[string, Omit<WordSelection, 'anchor'>, number]>([
    ['words before it', { focus: { blockId: 'ended', offset: 1, breaks: 0 } }, 0],
    ['an object before it', { kind: 'object', objectIds: ['o'], focus: { blockId: 'ended', offset: 1 } }, 0],
    ['words on both sides of it', { focus: { blockId: 'ended', offset: 2 } }, 1],
    ['the break alone', { kind: 'object', objectIds: ['end'], focus: { blockId: 'ended', offset: 1 } }, 1],
    ['paragraphs', { focus: { blockId: 'one', offset: 0 } }, 1],
  ])('takes the end of a page along only where it is chosen: %s', (_, selection, expected) => {
    const text = (id: string): InlineNode => ({ id, type: 'text', text: id, format: {} })
    const children: readonly InlineNode[] = [text('o'), { id: 'end', type: 'break', breakType: 'page' }, text('p')]
    const ended = documentOf({ ...createParagraph('ended'), children }, createParagraph('one', 'first'))
    const taken = captureClipboardFragment(ended, { anchor: { blockId: 'ended', offset: 0 }, ...selection })
    // Counts the break nodes at any depth. The closing quote in the search keeps the key breakType
    // from being counted, and a missing fragment would fail here by throwing.
    expect(JSON.stringify(taken).split('"break"').length - 1).toBe(expected)
  })

  // The range covers only the paragraph "three", and the ids are given backwards. Still a and c
  // come out in document order, in one paragraph and without b, so the ids decide and not the
  // range.
  it('takes all objects that were chosen one by one, and nothing else', () => {
    const object = (id: string): InlineNode => ({ id, type: 'inlineDrawing', elements: [] }) as never
    const withObjects = (id: string, ...ids: string[]) => ({
      ...createParagraph(id, 'Words'),
      children: ids.map(object),
    })
    const shown = documentOf(withObjects('one', 'a', 'b'), createParagraph('two', 'Words'), withObjects('three', 'c'))
    const selection = { ...range('three', 0, 'three', 1), kind: 'object' as const, objectIds: ['c', 'a'] }
    const [taken, ...more] = captureClipboardFragment(shown, selection)!.blocks
    expect([taken, more]).toMatchObject([{ children: [{ id: 'a' }, { id: 'c' }] }, []])
  })

  // The chosen cells c and d make up a full row as wide as the target table. They become rows only
  // where the caret's row has words; with b added they no longer form whole rows, and stay cells.
  it.each<[string, string[], string, string]>([
    ['rows beside a filled one', ['c', 'd'], 'p-a', 'rows'],
    ['cells into an empty one', ['c', 'd'], 'p- ', 'cells'],
    ['cells, where some are missing,', ['b', 'd', 'c'], 'p-a', 'cells'],
  ])('brings %s by a caret', (_, objectIds, blockId, part) => {
    // The third row has one cell, holding a blank, whose paragraph is therefore called "p- ".
    const filled = documentOf(table('ab', 'cd', ' '))
    const taken = captureClipboardFragment(filled, { ...range('t', 0, 't', 0), kind: 'table', objectIds })!
    expect(besideFilledRow(filled, taken, { blockId, offset: 0 }).part).toBe(part)
  })

  it('gives nothing for a place that is gone', () => {
    expect(copied(range('gone', 0, 'one', 1))).toBeUndefined()
  })
})

// Ids are matched against rows first and columns after. The cells b and d fill column 1, while a
// and d share neither a row nor a column, so there is no command.
it.each<[string, string[], object | undefined]>([
  ['every cell', ['a', 'b', 'c', 'd'], { type: 'table.delete', tableId: 't' }],
  ['a row', ['r0'], { type: 'table.row.delete', tableId: 't', rowIds: ['r0'] }],
  ['a column', ['b', 'd'], { type: 'table.column.delete', tableId: 't', columnIndexes: [1] }],
  ['a crooked piece', ['a', 'd'], undefined],
])('cuts %s', (_, objectIds, expected) => {
  expect(tableDeleteCommand(document, { ...range('t', 0, 't', 0), kind: 'table', objectIds })).toEqual(expected)
})

// Deleting 1 to 3 pulls offset 5 back to 3. If the deletion ends at offset 2 of the last
// paragraph, offset 4 there lies 2 behind it and lands at 1 + 2 = 3 in the first.
it.each<[string, TextRange, [string, number], [string, number] | undefined]>([
  ['inside what is dragged', range('one', 1, 'one', 3), ['one', 2], undefined],
  ['behind it in the same paragraph', range('one', 1, 'one', 3), ['one', 5], ['one', 3]],
  ['behind it, where its paragraphs join', range('one', 1, 'two', 2), ['two', 4], ['one', 3]],
  ['elsewhere', range('one', 1, 'one', 3), ['two', 2], ['two', 2]],
])('drops %s', (_, deleted, [blockId, offset], expected) => {
  const place = positionAfterDeletion(document, deleted, { blockId, offset })
  expect(place && [place.blockId, place.offset]).toEqual(expected)
})

// With changes tracked, the paragraph end stays until the change is accepted, so the place remains
// in b, at 4 - 1 = 3. If the end of a is itself a tracked insertion, it goes at once and the place
// moves to a, at 0 + 3.
it('drops behind the last of some paragraphs where the deletion of their ends is only marked', () => {
  const blocks = ['a', 'b'].map((id) => createParagraph(id, 'text'))
  const drop = (first: WordBlock) => {
    const tracked = { ...documentOf(first, blocks[1]!), trackChanges: true }
    return positionAfterDeletion(tracked, range('a', 0, 'b', 1), { blockId: 'b', offset: 4 })
  }
  expect(drop(blocks[0]!)).toEqual({ blockId: 'b', offset: 3 })
  const markRevision = { id: 'new', type: 'insert' } as const
  expect(drop({ ...blocks[0]!, markRevision })).toEqual({ blockId: 'a', offset: 3 })
})

describe('as text for others', () => {
  // Links have no children here, so the expected anchors are empty and only the address is tested.
  const link = (url: string): InlineNode => ({ id: 'l', type: 'hyperlink', url, children: [] })
  const text = (format: TextFormat): InlineNode => ({ id: 'x', type: 'text', text: 'a<b', format })
  // The field type is the first word of the instruction, as in "REF a". The child stands for the
  // field's last result.
  const field = (instruction: string): InlineNode => {
    return { id: 'f', type: 'field', fieldType: instruction.split(' ')[0]!, instruction, children: [text({})] }
  }

  // The text holds a "<", so every case that shows words also checks escaping. Values that aren't
  // a plain font name or colour leave no style at all, rather than a shortened one. Dark shading
  // without a colour of its own gets white letters.
  it.each<[string, InlineNode, string]>([
    ['plain text', text({}), 'a&lt;b'],
    ['formats', text({ bold: true, color: 'ff0000' }), '<b><span style="color:#ff0000">a&lt;b</span></b>'],
    ['no added declarations', text({ fontFamily: 'A;position:fixed', color: 'red"onclick="x' }), 'a&lt;b'],
    [
      'what is behind letters, and white ones on dark',
      text({ highlight: 'none', shading: '1F3864' }),
      '<span style="color:#ffffff;background-color:#1F3864">a&lt;b</span>',
    ],
    ['markers', text({ highlight: 'darkYellow' }), '<span style="background-color:#808000">a&lt;b</span>'],
    ['web links', link('https://a.test/?a&b'), '<a href="https://a.test/?a&amp;b"></a>'],
    [
      'bookmarks',
      { id: 'k', type: 'bookmark', name: '_Toc"7', children: [text({})] },
      '<span id="_Toc&quot;7">a&lt;b</span>',
    ],
    ['no scripts', link('java\nscript:alert(1)'), '<a href=""></a>'],
    ['links that are fields', field('HYPERLINK "https://a.example/"'), '<a href="https://a.example/">a&lt;b</a>'],
    ['the words of other fields', field('REF a'), 'a&lt;b'],
  ])('gives %s', (_, node, expected) => {
    expect(inlinesToHtml([node])).toBe(expected)
  })

  // Line breaks are put only between a drawing's words and something beside them: a drawing alone
  // gets none, and one that comes last gets none behind it. The name of a connector isn't text, so
  // it must not show up.
  it('puts the words of a drawing on lines of their own', () => {
    const drawing = { id: 'd', type: 'inlineDrawing', elements: [{ text: 'Stop' }] } as unknown as InlineNode
    const words = /^a&lt;b<span [^>]+><br>Stop<br><\/span>a&lt;b$/
    expect(inlinesToHtml([text({}), drawing, text({})])).toMatch(words)
    expect(inlinesToHtml([drawing])).not.toContain('<br>')
    const picture: InlineNode = { id: 'p', type: 'inlinePicture', src: 'data:image/png;base64,AA==' }
    expect(inlinesToHtml([picture, drawing])).toMatch(/<img [^>]+><span [^>]+><br>Stop<\/span>$/)
    const line = { ...drawing, name: 'Line 19', elements: [{ kind: 'connector' }] } as unknown as InlineNode
    expect(inlinesToHtml([line])).not.toContain('Line')
  })

  // A picture of 40 by 20 turned by 270 degrees fills a box of 20 by 40. The turn is written into
  // an SVG that keeps the picture's own size, and translate(10 20) is the middle of the turned
  // box.
  it('gives turned pictures as they are seen', () => {
    const size = { widthPx: 40, heightPx: 20, rotation: 270 }
    const html = inlinesToHtml([{ id: 'p', type: 'inlinePicture', src: 'data:image/png;base64,AA==', ...size }])
    // Without a match the empty array leaves look undefined, so the next check fails with a
    // readable message instead of a thrown error.
    const [, source = '', look] = /src="data:image\/svg\+xml;base64,([^"]+)" alt="" style="([^"]+)"/.exec(html) ?? []
    expect(look).toBe('width:20px;height:40px')
    expect(atob(source)).toContain(
      'width="40" height="20" preserveAspectRatio="none" transform="translate(10 20) rotate(270)"',
    )
  })

  it('writes tables in Markdown and marks the clipboard HTML as ours', () => {
    // The second cell of the first row is a bare "|", which has to be escaped or it would open
    // another column.
    expect(blocksToMarkdown([table('a|', 'cd')])).toBe('| a | \\| |\n| --- | --- |\n| c | d |')
    const html = fragmentToClipboardHtml({ version: 1, blocks: [createParagraph('p', 'Hi')] })
    expect(html).toContain(
      '<!--StartFragment--><div data-selkadyne-word-fragment="1"><p>Hi</p></div><!--EndFragment-->',
    )
  })

  // Neighbouring quotes share one blockquote. Code keeps its line breaks and indents, and of "js
  // {.wide}" only the first word becomes the language.
  it('gives titles, quotes and code as what they are', () => {
    const styled = (styleId: string, words: string) => ({ ...createParagraph(words, words), styleId })
    const code = {
      ...styled('MarkdownCode', 'a\n  <b'),
      sourceType: 'markdown:code-block',
      sourcePath: 'js {.wide}',
    } as const
    expect(blocksToHtml([styled('Title', 't'), styled('Quote', 'x'), styled('Quote', 'y'), code])).toBe(
      '<h1>t</h1><blockquote><p>x</p><p>y</p></blockquote><pre><code class="language-js">a\n  &lt;b</code></pre>',
    )
  })

  // A marker becomes an HTML list only where the list can show the same number: "3." turns into
  // start="3", and "b)" into type "a" from 2. Numbers such as "1.2" or "Article 2" are written out
  // as text. Headings stay headings, with their number as text but without a bullet.
  it.each([
    ['decimal', '3.', '', '<ol start="3"><li>Rent</li></ol>'],
    ['lowerLetter', 'b)', '', '<ol type="a" start="2"><li>Rent</li></ol>'],
    ['bullet', '•', '', '<ul><li>Rent</li></ul>'],
    ['decimal', '1.2', '', '<p>1.2 Rent</p>'],
    ['decimal', 'Article 2', '', '<p>Article 2 Rent</p>'],
    ['chineseCounting', '三、', '', '<p>三、 Rent</p>'],
    ['arabicAbjad', 'ب.', '', '<p data-list="level1"><span data-list="ignore">ب. </span>Rent</p>'],
    ['decimal', '4', 'Heading2', '<h2>4 Rent</h2>'],
    ['bullet', '•', 'Heading2', '<h2>Rent</h2>'],
  ])('says the number of a clause: %s %s %s', (format, marker, styleId, html) => {
    const numbering = { id: 'n', level: 0, marker, format }
    expect(blocksToHtml([{ ...createParagraph('p', 'Rent'), numbering, ...(styleId && { styleId }) }])).toBe(html)
  })

  // HTML folds runs of blanks and drops leading ones, so only text with such blanks needs
  // pre-wrap. Text that begins with Arabic letters gets its direction, even with Latin words and
  // digits behind.
  it.each([
    ['a b', '<p>a b</p>'],
    ['  a', '<p style="white-space:pre-wrap">  a</p>'],
    ['أن 960 MHz', '<p dir="rtl">أن 960 MHz</p>'],
  ])('keeps the blanks of "%s"', (words, html) => expect(blocksToHtml([createParagraph('p', words)])).toBe(html))

  // The border comes from the table style that the fragment brings along, as the table has none of
  // its own. The padding is expected although neither the style nor the table names one.
  it('gives the cells of copied tables the lines of their style, and room', () => {
    const cellCss = { 'border-top': '1pt solid #ff0000' }
    const tableStyles = [{ id: 'Lined', name: 'Lined', cellCss }] as never
    const html = fragmentToClipboardHtml({ version: 1, blocks: [{ ...table('a'), styleId: 'Lined' }], tableStyles })
    expect(html).toContain(
      '<td colspan="1" rowspan="1" style="border-top:1pt solid #ff0000;padding:0pt 5.4pt 0pt 5.4pt;vertical-align:top">',
    )
  })

  it('gives copied tables the colours and letters of their style, and rows without the heading none of its', () => {
    const textCss = { color: '#ffffff', 'font-weight': '700' }
    // Only the first row has a look of its own, so any colour in the output must come from that
    // region.
    const regions = [{ type: 'firstRow', cellCss: { 'background-color': '#004080' }, textCss }]
    const tableStyles = [{ id: 'Dark', name: 'Dark', regions }] as never
    const source = documentOf({ ...table('ab', 'cd', 'ef'), styleId: 'Dark' })
    // Gives the number of coloured cells in the HTML, then the fill of the first cell of each row
    // in the Office table. A match without hits is null, which makes the count undefined.
    const looks = (objectIds: string[]) => {
      const selection = { ...range('t', 0, 't', 0), kind: 'table', objectIds } as const
      const taken = { ...captureClipboardFragment(source, selection)!, tableStyles }
      const coloured = fragmentToClipboardHtml(taken).match(/color:#ffffff;background-color:#004080;font-weight:700/g)
      const { rows } = fragmentAsOfficeTable(taken)!
      return [coloured?.length, ...rows.map(([cell]) => cell!.format!.fill)]
    }
    // The whole table shows two coloured cells, a and b, and a fill in the first of three rows.
    // Rows r1 and r2 taken alone give two rows without fill: the one that now comes first must not
    // pass for the heading.
    expect(looks(['t'])).toEqual([2, '#004080', undefined, undefined])
    expect(looks(['r1', 'r2'])).toEqual([undefined, undefined, undefined])
  })

  // The inner table is given its full width, 90 + 30 = 120pt, besides that of its columns.
  // Standing alone, the same table gets no width, so lengths are written only where tables are
  // nested.
  it('keeps the places of what stands in tables within tables', () => {
    const inner = { ...table('ab'), columns: [{ width: '90pt' }, { width: '30pt' }] }
    const outer = table('c')
    const [row] = outer.rows
    const cells = [{ ...row!.cells[0]!, blocks: [inner] }]
    const page = { ...outer, columns: [{ width: '150pt' }], rows: [{ ...row!, height: '9pt', cells }] }
    // The lookbehind wants a quote or semicolon in front, so that names which merely end in width,
    // such as max-width, aren't picked up.
    const lengths = blocksToHtml([page]).match(/(?<=[;"])(?:width|height):[^;"]+/g)
    const of = (...widths: number[]) => widths.map((width) => `width:${width}pt`)
    expect(lengths).toEqual([...of(150, 150), 'height:9pt', ...of(120, 90, 30)])
    expect(blocksToHtml([inner])).not.toContain('width')
  })
})

// Blanks go with the word, so that none is doubled or missing: "expert" leaves "an wrote it" with
// one blank and gets one before it at the end. None is put before a full stop, inside a word, or
// between Chinese characters.
it.each<[text: string, dragged: string, to: number, expected: string]>([
  ['an expert wrote it', 'expert', 18, 'an wrote it expert'],
  ['One two, three.', 'two', 14, 'One, three two.'],
  ['One two three', 'One', 13, 'two three One'],
  ['One two three', 'three', 0, 'three One two'],
  ['see (the note) here', 'here', 5, 'see (here the note)'],
  ['weather', 'eat', 7, 'whereat'],
  ['我们去学校', '我们', 5, '去学校我们'],
])('in "%s", "%s" dragged to %d gives "%s"', (text, dragged, to, expected) => {
  const one = documentOf(createParagraph('p', text))
  // Takes the first occurrence, so the dragged words must not appear earlier in the text.
  const from = text.indexOf(dragged)
  const moved = range('p', from, 'p', from + dragged.length)
  const commands = moveDraggedText(one, moved, captureClipboardFragment(one, moved)!, { blockId: 'p', offset: to })!
  // Replays the commands on a plain string in the order given. Each offset counts in the text that
  // the commands before it have left, so the order is part of what is tested.
  const result = commands.reduce((left, command) => {
    if (command.type === 'text.delete') {
      return left.slice(0, command.range.anchor.offset) + left.slice(command.range.focus.offset)
    }
    // A command other than a deletion or a text insertion is taken to put in the dragged words. It
    // must have a place in "at", which the cast below relies on.
    const inserted = command.type === 'text.insert' ? command.text : dragged
    const { offset } = (command as { at: { offset: number } }).at
    return left.slice(0, offset) + inserted + left.slice(offset)
  }, text)
  expect(result).toBe(expected)
})

// The drop is at offset 5, the end of "first". A whole paragraph comes with its empty end in front
// and so starts a new one; "ed" begins in the middle of a paragraph, so it joins "first" and
// brings its end behind it.
it.each<[name: string, dragged: TextRange, inserted: string[]]>([
  ['a whole paragraph follows it', range('b', 0, 'c', 0), ['', 'moved']],
  ['a part with an end goes on with it', range('b', 3, 'c', 0), ['ed', '']],
])('dropped at the end of another paragraph, %s', (_, dragged, inserted) => {
  // The first letter of each line is the id and the rest, from the third character, the text.
  // Paragraph c is therefore empty.
  const one = documentOf(...['a first', 'b moved', 'c'].map((line) => createParagraph(line[0]!, line.slice(2))))
  const fragment = captureClipboardFragment(one, dragged)!
  const commands = moveDraggedText(one, dragged, fragment, { blockId: 'a', offset: 5 })!
  const insert = commands.find((command) => command.type === 'fragment.insert')!
  expect(insert.fragment.blocks.map(blockPlainText)).toEqual(inserted)
})

// The end is set by hand, since the last paragraph has no successor for a range to reach into. As
// the fragment closes its own paragraph, "last" never touches "another", and no text.insert for a
// blank may appear.
it('a paragraph that goes whole, though no other follows it, puts no blanks into the one before which it is dropped', () => {
  const one = documentOf(createParagraph('a', 'another one'), createParagraph('b', 'last'))
  const dragged = range('b', 0, 'b', 4)
  const fragment = { ...captureClipboardFragment(one, dragged)!, hasEnd: true }
  const commands = moveDraggedText(one, dragged, fragment, { blockId: 'a', offset: 0 })!
  expect(commands.map(({ type }) => type)).toEqual(['text.delete', 'fragment.insert'])
})

// Each paragraph is "Hi ", three characters long. Several paragraphs chosen from the first one's
// start take the last end too, by reaching to offset 0 of the next one; stopping at 2, before the
// final blank, counts as the whole. The range stays as it is if it starts inside a paragraph,
// covers only one, or has no paragraph behind it.
it.each([
  ['whole paragraphs', range('b', 3, 'a', 0), range('a', 0, 'c', 0)],
  ['whole paragraphs, but for the blank that the last one ends with', range('a', 0, 'b', 2), range('a', 0, 'c', 0)],
  ['a part of one', range('a', 1, 'b', 2), range('a', 1, 'b', 2)],
  ['one alone, which may join another', range('a', 0, 'a', 2), range('a', 0, 'a', 2)],
  ['the last ones', range('b', 0, 'c', 2), range('b', 0, 'c', 2)],
])('what is dragged of %s', (_name, chosen, moved) => {
  const paragraphs = ['a', 'b', 'c'].map((id) => createParagraph(id, 'Hi '))
  expect(withLastEnd(documentOf(...paragraphs), chosen)).toEqual(moved)
})

// Deleting from b to the start of "last" would also remove the break that ends the columns, so the
// range is drawn back to the end of c, at offset 3. From a, above the columns, both breaks lie
// inside the range, and it stays whole.
it.each([
  ['from within the columns', 'b', { blockId: 'c', offset: 3 }],
  ['from above them', 'a', { blockId: 'last', offset: 0 }],
])('text that is deleted to the end %s', (_, from, end) => {
  const blank = createBlankDocument('')
  const [first] = blank.sections
  const sections = [
    first!,
    { ...first!, id: 'columns', columnCount: 2 },
    { ...first!, id: 'after', sectionType: 'continuous' as const },
  ]
  // Each break carries the section that begins behind it, so the first section has none.
  const ends = sections.slice(1).map((section) => ({ id: `to-${section.id}`, type: 'sectionBreak' as const, section }))
  const blocks = [createParagraph('a', 'one'), ends[0]!, createParagraph('b', 'two'), createParagraph('c', 'end')]
  // From here on, document and range hide the shared ones of the same names at the top.
  const document = { ...blank, sections, blocks: [...blocks, ends[1]!, createParagraph('last', '')] }
  const range = { anchor: { blockId: from, offset: 1 }, focus: { blockId: 'last', offset: 0 } }
  expect(textRemoval(document, range).range).toEqual({ ...range, focus: end })
})
