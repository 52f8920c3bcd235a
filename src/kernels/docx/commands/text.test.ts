/*
 * Runs document commands on small in-memory Word documents and checks the resulting text, formats,
 * lists, frames and receipts. A test builds WordprocessingML, opens it in a kernel, looks up block
 * ids and positions, runs one command or a batch, and reads `kernel.document` again. Positions are
 * a block id with a character offset, so they must be worked out from the state the command will
 * meet, including what earlier commands of the same batch have changed. Per-command `intents`
 * switch change tracking on, and several tests run both ways to show that the visible result is
 * the same. Kernels are opened inside the tests, so no edits pass from one test to the next.
 */
import { describe, expect, test } from 'vitest'
import {
  blockPlainText,
  captureClipboardFragment,
  collectTextSpans,
  contentControlText,
  type DocxCommand,
  formatRuns,
  moveDraggedText,
  type ParagraphBlock,
  type ParagraphFormat,
  type WordPosition,
  paragraphsOf,
  resolveParagraphFormats,
  textRemoval,
} from '@/word/model'
import { body, ids, openDocument, range, run, texts } from '../document.fixture'
import { WordKernel } from '../word-kernel'

/**
 * The paragraph number is turned into an id at the moment of the call, so after a split, merge or
 * insertion the same number can mean another paragraph. Paragraphs in table cells are counted too,
 * in document order.
 */
const at = (kernel: WordKernel, paragraph: number, offset: number) => ({ blockId: ids(kernel)[paragraph]!, offset })

const start = body('One two', 'three', 'four')

/**
 * Commands are built by functions because block ids exist only once a kernel has opened the text.
 * Some rows hold edge cases. Offset 99 in "three" counts as its end, 5. `\r\n` and `\n` both start
 * a paragraph. A backwards range from (2, 2) to (0, 1) leaves "O" + "ur". Deleting every paragraph
 * leaves one empty one. The plain query "T" also finds "t". The pattern `(o)(.)$` matches nowhere,
 * since "two" ends in its "o" and "four" has two letters after it.
 */
const cases: [name: string, (kernel: WordKernel) => DocxCommand, expected: string[]][] = [
  ['types a letter', (k) => ({ type: 'text.insert', at: at(k, 0, 3), text: '!' }), ['One! two', 'three', 'four']],
  ['types past the end', (k) => ({ type: 'text.insert', at: at(k, 1, 99), text: 'x' }), ['One two', 'threex', 'four']],
  [
    'types lines',
    (k) => ({ type: 'text.insert', at: at(k, 1, 2), text: 'A\r\nB\nC' }),
    ['One two', 'thA', 'B', 'Cree', 'four'],
  ],
  ['deletes in a paragraph', (k) => ({ type: 'text.delete', range: range(k, 0, 3, 0, 7) }), ['One', 'three', 'four']],
  ['deletes over paragraphs, backwards', (k) => ({ type: 'text.delete', range: range(k, 2, 2, 0, 1) }), ['Our']],
  ['splits', (k) => ({ type: 'paragraph.split', at: at(k, 0, 3) }), ['One', ' two', 'three', 'four']],
  [
    'merges',
    (k) => ({ type: 'paragraph.merge', firstBlockId: ids(k)[0]!, secondBlockId: ids(k)[1]! }),
    ['One twothree', 'four'],
  ],
  ['deletes paragraphs', (k) => ({ type: 'paragraph.delete', blockIds: ids(k).slice(0, 2) }), ['four']],
  ['leaves one paragraph', (k) => ({ type: 'paragraph.delete', blockIds: ids(k) }), ['']],
  [
    'changes case',
    (k) => ({ type: 'text.transformCase', range: range(k, 0, 2, 1, 9), transform: 'title' }),
    ['One Two', 'Three', 'four'],
  ],
  ['replaces all', () => ({ type: 'text.replaceAll', query: 'T', replacement: 'dd' }), ['One ddwo', 'ddhree', 'four']],
  [
    'replaces by pattern',
    () => ({ type: 'text.replaceAll', query: '(o)(.)$', replacement: '$2$1', options: { useRegExp: true } }),
    ['One two', 'three', 'four'],
  ],
  [
    'puts in rich text',
    (k) => ({
      type: 'text.insertRich',
      at: at(k, 1, 2),
      paragraphs: [{ runs: [{ text: 'A' }, { text: 'b', format: { bold: true } }] }, { runs: [{ text: 'C' }] }],
    }),
    ['One two', 'thAb', 'Cree', 'four'],
  ],
  [
    'adds a paragraph',
    (k) => ({ type: 'paragraph.insert', after: ids(k)[0]!, text: 'new' }),
    ['One two', 'new', 'three', 'four'],
  ],
  [
    'moves blocks',
    (k) => ({ type: 'document.blocks.move', blockIds: [ids(k)[2]!], afterBlockId: null }),
    ['four', 'One two', 'three'],
  ],
]

describe('a command', () => {
  test.each(cases)('%s, and undo brings the same document back', (_name, command, expected) => {
    const kernel = openDocument(start)
    const { document } = kernel
    run(kernel, command(kernel))
    expect(texts(kernel)).toEqual(expected)
    // A command that changed nothing, such as the pattern without a match, keeps the very same
    // blocks array. It leaves no step to undo, so the history part is skipped.
    if (kernel.document.blocks === document.blocks) return
    kernel.operations.navigate!({ undo: true, count: 1, projection: true, projectionDelta: true })
    // Identity is compared here, not equality: undo has to give back the earlier blocks array
    // itself. The redo below is compared by its text.
    expect(kernel.document.blocks).toBe(document.blocks)
    kernel.operations.navigate!({ undo: false, count: 1, projection: true, projectionDelta: true })
    expect(texts(kernel)).toEqual(expected)
  })

  // The emoji takes two UTF-16 units. Offset 3 in "a😀b" would be a valid place behind it, but the
  // first command puts "x" in front, and offset 3 in "xa😀b" then falls between the two halves. So
  // positions are judged against the state left by the commands before them, and a failure in the
  // second command also drops the first.
  test('is refused where it would cut a character in two, and then nothing changes', () => {
    const kernel = openDocument(body('a😀b'))
    const { document } = kernel
    expect(() =>
      run(kernel, [
        { type: 'text.insert', at: at(kernel, 0, 0), text: 'x' },
        { type: 'text.insert', at: at(kernel, 0, 3), text: 'y' },
      ]),
    ).toThrow('Text positions cannot split a Unicode scalar value.')
    expect(kernel.document).toBe(document)
  })

  // An edit within one paragraph answers with that block and leaves `blockOrder` out, as the order
  // is unchanged. The caret goes from 5 to 6, behind the typed full stop.
  test('that types a letter answers with its paragraph alone', () => {
    const kernel = openDocument(start)
    const answer = run(kernel, { type: 'text.insert', at: at(kernel, 1, 5), text: '.' })
    expect(answer).toMatchObject({ blocks: [{ id: ids(kernel)[1] }], receipt: { selection: { focus: { offset: 6 } } } })
    expect(answer).not.toHaveProperty('blockOrder')
    expect(answer.receipt.affectedIds).toHaveLength(2)
  })

  // The commands carry ids taken from `one` but also run on `other`, which works because opening
  // the same content gives the same block ids. New ids come from the record: the second run gets
  // the returned `intents` and neither sequence nor site id, and must still end with an equal
  // document.
  test('gives the same ids when its record is replayed', () => {
    const [one, other] = [openDocument(start), openDocument(start)]
    const commands: DocxCommand[] = [
      { type: 'text.insert', at: at(one, 0, 3), text: 'a\nb\tc' },
      { type: 'paragraph.insert', text: 'end' },
    ]
    const { intents } = run(one, commands, { sequence: 40, siteId: 'x' })
    run(other, commands, { intents })
    expect(other.document).toEqual(one.document)
  })
})

// The pairs are a paragraph with itself, two neighbouring cells, and the last cell with the body
// paragraph behind the table. Being next to each other in document order is not enough for a
// merge; both must lie in the same container.
test('a paragraph is joined neither to itself nor to one of another cell', () => {
  const cells = ['one', 'two'].map((text) => `<w:tc>${body(text)}</w:tc>`).join('')
  const kernel = openDocument(`<w:tbl><w:tr>${cells}</w:tr></w:tbl>${body('three')}`)
  const [first, second, third] = ids(kernel) as [string, string, string]
  for (const [firstBlockId, secondBlockId] of [
    [first, first],
    [first, second],
    [second, third],
  ] as const) {
    expect(() => run(kernel, { type: 'paragraph.merge', firstBlockId, secondBlockId })).toThrow('can be joined')
  }
  expect(texts(kernel)).toEqual(['one', 'two', 'three'])
})

// After the insertion the blocks are "One", the line and the empty paragraph. Merging the last two
// must leave the block that has the borders, so the line is still there at index 1.
test('the empty line below a line across the page is taken away, not the line', () => {
  const kernel = openDocument(body('One', ''))
  run(kernel, { type: 'horizontalLine.insert', afterBlockId: ids(kernel)[0]! })
  run(kernel, { type: 'paragraph.merge', firstBlockId: ids(kernel)[1]!, secondBlockId: ids(kernel)[2]! })
  expect(kernel.document.blocks.map((block) => '__paragraphBorders' in block)).toEqual([false, true])
})

test.each<[name: string, properties: string, tracked: boolean, expected: string]>([
  ['goes on at its end', '<w:text/>', false, 'Ann, Bo'],
  ['stays in it when changes are tracked', '', true, 'Ann, Bo'],
  ['stays outside of a check box', '<w14:checkbox/>', false, 'Ann'],
  ['stays outside of locked contents', '<w:lock w:val="contentLocked"/>', false, 'Ann'],
])('typing behind the text of a content control %s', (_name, properties, tracked, expected) => {
  // The paragraph reads "To Ann!", with the control over offsets 3 to 6. Offset 6 is both the end
  // of the control and the place before "!", so the control's properties and tracking decide which
  // side typed text joins.
  const control = `<w:sdt><w:sdtPr>${properties}</w:sdtPr><w:sdtContent><w:r><w:t>Ann</w:t></w:r></w:sdtContent></w:sdt>`
  const kernel = openDocument(
    body(`<w:p><w:r><w:t xml:space="preserve">To </w:t></w:r>${control}<w:r><w:t>!</w:t></w:r></w:p>`),
  )
  const type = (offset: number, text: string) =>
    run(kernel, { type: 'text.insert', at: at(kernel, 0, offset), text }, { intents: [{ tracked }] })
  // The text of the paragraph is the same whether typing lands inside or outside, so the control's
  // own text has to be read to tell the two apart.
  const held = () => contentControlText(kernel.document, kernel.document.contentControls[0]!)
  type(6, ', ')
  type(8, 'Bo')
  expect(held()).toBe(expected)
  expect(texts(kernel)).toEqual(['To Ann, Bo!'])
  // The remaining steps need a control that takes up typed text, so the check box and the locked
  // control stop here.
  if (expected === 'Ann') return
  // Offsets 3 to 10 are the whole of "Ann, Bo". The emptied control must survive the deletion, or
  // "Zo" and "e" would have nothing to go into and `held()` could not give "Zoe".
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 3, 0, 10) }, { intents: [{ tracked }] })
  type(3, 'Zo')
  type(5, 'e')
  expect(held()).toBe('Zoe')
  // Its first letters are written anew in it, too, typed or pasted.
  const write: readonly ((at: WordPosition) => DocxCommand)[] = [
    (at) => ({ type: 'text.insert', at, text: 'Jo' }),
    (at) => ({ type: 'text.insertRich', at, paragraphs: [{ runs: [{ text: 'Mo' }] }] }),
  ]
  for (const command of write) {
    const { receipt } = run(
      kernel,
      { type: 'text.delete', range: range(kernel, 0, 3, 0, 5) },
      { intents: [{ tracked }] },
    )
    // Typing goes on at the caret the deletion answered with, not at a newly built offset 3, which
    // could mean behind "To " as well as the start of the control. The rounds turn "Zoe" into
    // "Joe" and then "Moe".
    run(kernel, command(receipt.selection!.focus), { intents: [{ tracked }] })
  }
  expect(held()).toBe('Moe')
  // `textRemoval` gives the commands for a removal together with the place to write at afterwards.
  // Joined with an insertion in one batch, they replace "Mo" by "Lu" and keep the new letters in
  // the control.
  const { commands, at: place } = textRemoval(kernel.document, range(kernel, 0, 3, 0, 5))
  run(kernel, [...commands, { type: 'text.insert', at: place, text: 'Lu' }], { intents: [{ tracked }, { tracked }] })
  expect(held()).toBe('Lue')
  if (tracked) return
  // Dragging is tried untracked. In "To Lue!" the range 5 to 6 is the "e"; dropped at offset 3,
  // the front edge of the control, it must stay inside and give "eLu".
  const end = range(kernel, 0, 5, 0, 6)
  const dragged = captureClipboardFragment(kernel.document, end)!
  run(kernel, moveDraggedText(kernel.document, end, dragged, at(kernel, 0, 3))!)
  expect(held()).toBe('eLu')
})

// Formatting 2 to 4 cuts one text node into "ab", "cd" and "ef". Taking bold back with `null` has
// to remove the property and join the pieces again, as the block is compared with the one from
// before the cut.
test('formats apply to the range only and leave pieces together when they are taken back', () => {
  const kernel = openDocument(body('abcdef'))
  const before = kernel.document.blocks[0]
  run(kernel, { type: 'text.format', range: range(kernel, 0, 2, 0, 4), format: { bold: true } })
  expect(kernel.document.blocks[0]).toMatchObject({
    children: [{ text: 'ab', format: {} }, { text: 'cd', format: { bold: true } }, { text: 'ef' }],
  })
  run(kernel, { type: 'text.format', range: range(kernel, 0, 2, 0, 4), format: { bold: null } })
  expect(kernel.document.blocks[0]).toEqual(before)
})

// The same `bold: false` covers both paragraphs. In the plain one nothing is bold to begin with,
// so no property is stored; under the style "Loud" it has to be stored to switch the style's bold
// off.
test('"not bold" is kept only where a style is bold, so that it never overrules a style chosen later', () => {
  const styles = `<w:style w:type="paragraph" w:styleId="Loud"><w:name w:val="Loud"/><w:rPr><w:b/></w:rPr></w:style>`
  const kernel = openDocument({
    body: body('plain', '<w:p><w:pPr><w:pStyle w:val="Loud"/></w:pPr><w:r><w:t>loud</w:t></w:r></w:p>'),
    styles,
  })
  run(kernel, { type: 'text.format', range: range(kernel, 0, 0, 1, 4), format: { bold: false } })
  const formats = paragraphsOf(kernel.document).map(({ children }) => formatRuns(children)[0]!.format)
  expect(formats).toEqual([{}, { bold: false }])
})

// In "a fat end" the bold word covers offsets 2 to 5. Replacing 2 to 7 removes "fat e", which
// begins bold, so "big" is bold; replacing 0 to 5 begins with the plain "a", so "new" is plain. In
// the expected text, asterisks enclose bold spans and ¶ stands between paragraphs.
test.each<[name: string, tracked: boolean, from: number, to: number, text: string, expected: string]>([
  ['a bold word', false, 2, 5, 'thick', 'a *thick* end'],
  ['a part of it', false, 3, 5, 'it', 'a *fit* end'],
  ['a bold word and more', false, 2, 7, 'big', 'a *big*nd'],
  ['a plain word and a bold one', false, 0, 5, 'new', 'new end'],
  ['a bold word, tracked', true, 2, 5, 'thick', 'a *thick* end'],
  ['a bold word by lines', false, 2, 5, 'x\ny', 'a *x*¶*y* end'],
])('what is typed over %s looks like its first letter', (_name, tracked, from, to, text, expected) => {
  const piece = (text: string, properties = '') =>
    `<w:r><w:rPr>${properties}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
  const kernel = openDocument(body(`<w:p>${piece('a ')}${piece('fat', '<w:b/>')}${piece(' end')}</w:p>`))
  const place = range(kernel, 0, from, 0, to)
  // Deletion and insertion go in one batch, as when someone types over a selection. By the time of
  // the insertion the replaced letters are gone from the text, yet their format still has to reach
  // the new ones. The anchor is the front end of the range, so it stays valid after the deletion.
  run(
    kernel,
    [
      { type: 'text.delete', range: place },
      { type: 'text.insert', at: place.anchor, text },
    ],
    { intents: [{ tracked }, { tracked }] },
  )
  const shown = paragraphsOf(kernel.document).map(({ children }) =>
    collectTextSpans(children)
      .map((span) => (span.format.bold ? `*${span.text}*` : span.text))
      .join(''),
  )
  expect(shown.join('¶')).toBe(expected)
})

// An exception to taking the format of the first replaced letter. The range 3 to 8 starts with the
// blank of the right-to-left run, yet "2015" must look like the year it replaces. With `w:rtl` it
// would take its size from the complex-script properties and could come out larger or smaller than
// "2012".
test('a year typed over one of an Arabic line, with the blank before it, is as large as that', () => {
  const piece = (text: string, properties = '') =>
    `<w:r><w:rPr>${properties}</w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
  const kernel = openDocument(body(`<w:p>${piece('عام ', '<w:rtl/>')}${piece('2012')}</w:p>`))
  const place = range(kernel, 0, 3, 0, 8)
  run(kernel, [
    { type: 'text.delete', range: place },
    { type: 'text.insert', at: place.anchor, text: '2015' },
  ])
  const [{ children }] = paragraphsOf(kernel.document) as [ParagraphBlock]
  expect(formatRuns(children).map(({ format }) => format.rightToLeft)).toEqual([true, undefined])
})

test.each<[place: string, from: number, to: number, underline: string | undefined]>([
  ['at its start', 5, 5, 'single'],
  ['in its middle', 6, 6, 'single'],
  ['at its end', 7, 7, 'single'],
  ['over it', 5, 7, 'single'],
  ['in the words before it', 4, 4, undefined],
])('what is typed into a blank of underlined tabs or spaces stands on its line: %s', (_place, from, to, underline) => {
  const piece = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
  const blanks = ['<w:tab/><w:tab/>', '<w:t xml:space="preserve">  </w:t>']
  // The three labels are made up differently but are all five characters long, counting the tab in
  // the second. The blank therefore covers offsets 5 to 7 in every variant, and one pair of
  // offsets in the table serves them all.
  const labels = [piece('Call '), `${piece('Call')}<w:r><w:tab/></w:r>`, piece('Call:')]
  // Three labels, tracking off and on, and tabs or spaces make twelve documents for each row of
  // the table.
  const cases = labels.flatMap((label) =>
    [false, true].flatMap((tracked) => blanks.map((blank) => [label, tracked, blank] as const)),
  )
  for (const [label, tracked, content] of cases) {
    const blank = `<w:r><w:rPr><w:u w:val="single"/></w:rPr>${content}</w:r>`
    const kernel = openDocument(body(`<w:p>${label}${blank}${piece(' now')}</w:p>`))
    const place = range(kernel, 0, from, 0, to)
    const typing: DocxCommand[] = [{ type: 'text.insert', at: place.anchor, text: '1' }]
    if (from < to) typing.unshift({ type: 'text.delete', range: place })
    run(kernel, typing, { intents: typing.map(() => ({ tracked })) })
    // The second key is a command of its own at the next offset, since the first letter might get
    // the underline and the one after it lose it again.
    run(kernel, { type: 'text.insert', at: at(kernel, 0, from + 1), text: '2' }, { intents: [{ tracked }] })
    const typed = collectTextSpans(paragraphsOf(kernel.document)[0]!.children).filter(({ text }) => /[12]/.test(text))
    expect(typed.map(({ format }) => format.underline)).toEqual(typed.map(() => underline))
    // This also guards the comparison above, which would pass with two empty lists if the typed
    // letters were not found at all.
    expect(typed.map(({ text }) => text).join('')).toContain('12')
  }
})

test('deletion takes tables that lie in the range whole, and what is typed then comes to their place', () => {
  const table = (...rows: string[]) =>
    `<w:tbl>${rows.map((text) => `<w:tr><w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc></w:tr>`).join('')}</w:tbl>`
  // A table is shown as one string with a line break between its rows, so "c\nd" is a table left
  // whole and "\nd" is one whose first cell was emptied.
  const shown = (kernel: WordKernel) => kernel.document.blocks.map((block) => blockPlainText(block))
  const remove = (from: [number, number], to: [number, number]) => {
    const kernel = openDocument(`${table('a', 'b')}${body('mid')}${table('c', 'd')}${body('end')}`)
    // Paragraph numbers run through the cells: a 0, b 1, mid 2, c 3, d 4, end 5. Within this
    // function `at` is the range and hides the helper of the same name.
    const at = range(kernel, ...from, ...to)
    run(kernel, [
      { type: 'text.delete', range: at },
      { type: 'text.insert', at: at.anchor, text: 'x' },
    ])
    return shown(kernel)
  }
  expect(remove([0, 0], [5, 3])).toEqual(['x'])
  expect(remove([0, 0], [2, 1])).toEqual(['xid', 'c\nd', 'end'])
  // The range begins in the second row of the first table, so that table is not wholly covered. It
  // stays with cell "b" emptied, and "x" is typed there. "mid" and the second table lie fully
  // inside and go, and "end" loses its first letter.
  expect(remove([1, 0], [5, 1])).toEqual(['a\nx', 'nd'])
  expect(remove([2, 1], [4, 1])).toEqual(['a\nb', 'mx', 'end'])
  // The range ends in the first of two rows, so the second table stays and just the text of "c"
  // goes. The rest of "mid" is not joined with what is left in the cell.
  expect(remove([2, 1], [3, 1])).toEqual(['a\nb', 'mx', '\nd', 'end'])
})

test('text typed beside a box to tick keeps the font of the letters around', () => {
  const kernel = openDocument(body('Done'))
  // Both rounds insert at offset 4, so the second box comes before the first one. The paragraph
  // ends as "Done", symbol, "x", content control, "x", which gives the five runs below. A box
  // takes up one offset, so 5 is right behind it.
  for (const kind of ['contentControl', 'symbol'] as const) {
    kernel.execute({ commands: [{ type: 'checkBox.insert', at: at(kernel, 0, 4), kind }] })
    kernel.execute({ commands: [{ type: 'text.insert', at: at(kernel, 0, 5), text: 'x' }] })
  }
  const [paragraph] = paragraphsOf(kernel.document)
  expect(formatRuns(paragraph!.children).map(({ format }) => format.fontFamily)).toEqual([
    undefined,
    'MS Gothic',
    undefined,
    'MS Gothic',
    undefined,
  ])
})

test('pasted lists bring their markers', () => {
  const kernel = openDocument(body('Start', 'end'))
  const item = (text: string, list?: object) => ({ runs: [{ text }], ...(list && { list }) })
  const bullet = { kind: 'bullet', level: 0 }
  // The first item continues "Start" and the empty last one takes what followed the caret, which
  // is nothing. That makes seven paragraphs. A numbered item with `start: 3` and lower-case
  // letters shows "c.", with the full stop supplied when there is no `levelText`; `%1)` in upper
  // Roman shows "I)".
  run(kernel, {
    type: 'text.insertRich',
    at: at(kernel, 0, 5),
    paragraphs: [
      item(':'),
      item('a', bullet),
      item('b', { kind: 'numbering', level: 1, format: 'lowerLetter', start: 3 }),
      item('c', bullet),
      item('d', { kind: 'numbering', level: 0, format: 'upperRoman', levelText: '%1)' }),
      item(''),
    ],
  })
  const markers = paragraphsOf(kernel.document).map((paragraph) => paragraph.numbering?.marker)
  expect(markers).toEqual([undefined, '•', 'c.', '•', 'I)', undefined, undefined])
})

test('pasted items keep the numbers that they were given', () => {
  const kernel = openDocument(body('', 'end'))
  const item = (number: number, start?: number, level = 0) => ({
    runs: [{ text: 'x' }],
    list: { kind: 'numbering', level, format: 'decimal', levelText: `%${level + 1}.`, number, ...(start && { start }) },
  })
  // The numbers go 3, 4, then a nested 1, then jump to 9 and on to 10. The nested item and the
  // last one bring no `start`, so their markers must come out right without it.
  const paragraphs = [item(3, 3), item(4, 4), item(1, undefined, 1), item(9, 9), item(10)]
  run(kernel, { type: 'text.insertRich', at: at(kernel, 0, 0), paragraphs })
  const markers = paragraphsOf(kernel.document).flatMap(({ numbering }) => numbering?.marker ?? [])
  expect(markers).toEqual(['3.', '4.', '1.', '9.', '10.'])
})

// Four list lines go into one empty styled paragraph. "Quote" spreads to all four. With the
// heading style, the first and last keep it and the two between have none, so the text does not
// turn into a row of headings.
test.each([
  ['Quote', ['Quote', 'Quote', 'Quote', 'Quote']],
  ['Heading1', ['Heading1', undefined, undefined, 'Heading1']],
])('lines pasted into an empty paragraph in the style %s are alike, but for single lines', (styleId, expected) => {
  const styles = ['<w:name w:val="Quote"/>', '<w:name w:val="heading 1"/><w:pPr><w:outlineLvl w:val="0"/></w:pPr>']
  const style = (id: string, content: string) => `<w:style w:type="paragraph" w:styleId="${id}">${content}</w:style>`
  const kernel = openDocument({
    styles: style('Quote', styles[0]!) + style('Heading1', styles[1]!),
    body: `<w:p><w:pPr><w:pStyle w:val="${styleId}"/></w:pPr></w:p>`,
  })
  const paragraphs = ['a', 'b', 'c', 'd'].map((text) => ({ runs: [{ text }], list: { kind: 'bullet', level: 0 } }))
  run(kernel, { type: 'text.insertRich', at: at(kernel, 0, 0), paragraphs })
  expect(paragraphsOf(kernel.document).map((one) => one.styleId)).toEqual(expected)
})

// The first pasted heading runs on in the paragraph of the caret, so "StartWinter" is one run in
// Courier New. The last heading is a paragraph of its own, and its font is left to its style.
test('pasted headings have their own font, other paragraphs the one at the caret', () => {
  const kernel = openDocument(body('Start'))
  run(kernel, { type: 'text.format', range: range(kernel, 0, 0, 0, 5), format: { fontFamily: 'Courier New' } })
  const heading = { runs: [{ text: 'Winter' }], styleId: 'Heading2' }
  const paragraphs = [heading, { runs: [{ text: 'plain' }] }, heading]
  run(kernel, { type: 'text.insertRich', at: at(kernel, 0, 5), paragraphs })
  const fonts = paragraphsOf(kernel.document).map(({ children }) =>
    formatRuns(children).map((one) => one.format.fontFamily),
  )
  expect(fonts).toEqual([['Courier New'], ['Courier New'], [undefined]])
})

// The empty last item stands for the rest of the split paragraph, so "Start" follows it without a
// style. "Winter" gets a paragraph to itself and can keep the heading style.
test('a heading that comes with more before the words of a paragraph is one', () => {
  const kernel = openDocument(body('Start'))
  const paragraphs = [{ runs: [{ text: 'Winter' }], styleId: 'Heading2' }, { runs: [{ text: 'plain' }] }, { runs: [] }]
  run(kernel, { type: 'text.insertRich', at: at(kernel, 0, 0), paragraphs })
  expect(paragraphsOf(kernel.document).map(({ styleId }) => styleId)).toEqual(['Heading2', undefined, undefined])
})

// The caret is at the end of the heading, so the last pasted paragraph takes an empty remainder.
// Its given style must win there over the heading's, while the empty first item leaves the heading
// as it was.
test('an empty line behind a heading has the style that it is given', () => {
  const kernel = openDocument('<w:p><w:pPr><w:pStyle w:val="Heading2"/></w:pPr><w:r><w:t>Winter</w:t></w:r></w:p>')
  const paragraphs = [{ runs: [] }, { runs: [{ text: 'plain' }], styleId: 'Normal' }, { runs: [], styleId: 'Normal' }]
  run(kernel, { type: 'text.insertRich', at: at(kernel, 0, 6), paragraphs })
  expect(paragraphsOf(kernel.document).map(({ styleId }) => styleId)).toEqual(['Heading2', 'Normal', 'Normal'])
})

test('what is written on in a frame stays in it, also in the file; a drop capital keeps its own', () => {
  const framed = (more: string) =>
    `<w:p><w:pPr><w:framePr w:wrap="around"${more}/></w:pPr><w:r><w:t>Ab</w:t></w:r></w:p>`
  const kernel = openDocument(framed(' w:w="900"') + framed(' w:dropCap="drop"'))
  // The later paragraph is split first, because splitting paragraph 0 would move the drop capital
  // from index 1 to 2.
  for (const index of [1, 0]) run(kernel, { type: 'paragraph.split', at: at(kernel, index, 1) })
  const again = new WordKernel()
  again.open(kernel.save())
  // The reopened copy is checked beside the live document, so the frame must also be written to
  // the file. Both halves of the ordinary frame have width 900; behind the drop capital the second
  // half has no frame.
  for (const { document } of [kernel, again]) {
    const frames = paragraphsOf(document).map(({ __frame }) => __frame && (__frame['w:w'] ?? __frame['w:dropCap']))
    expect(frames).toEqual(['900', '900', 'drop', undefined])
  }
})

// The caret stands in italic text of 9 points. `italic: null` takes the italics off the pasted
// words, and the size, which they don't mention, still comes from the caret.
test('pasted words keep their own emphasis behind emphasised ones', () => {
  const kernel = openDocument(body('Start'))
  const format = { italic: true, fontSizePt: 9 }
  run(kernel, { type: 'text.format', range: range(kernel, 0, 0, 0, 5), format })
  const runs = [
    { text: 'plain', format: { italic: null } },
    { text: 'loud', format: { italic: null, bold: true } },
  ]
  run(kernel, { type: 'text.insertRich', at: at(kernel, 0, 5), paragraphs: [{ runs }] })
  const formats = formatRuns(paragraphsOf(kernel.document)[0]!.children).map((one) => one.format)
  expect(formats).toEqual([format, { fontSizePt: 9 }, { fontSizePt: 9, bold: true }])
})

test('formats of inserted paragraphs make lists, levels and heights of lines', () => {
  const kernel = openDocument(body('Start', ''))
  const item = (text: string, format: ParagraphFormat) => ({ runs: [{ text }], format })
  const rule = { rule: 'exact', pt: 12 }
  run(kernel, {
    type: 'text.insertRich',
    at: at(kernel, 1, 0),
    paragraphs: [
      item('a', { listType: 'bullet' }),
      item('b', { listType: 'bullet', listLevel: 1 }),
      item('c', { listType: 'decimal' }),
      item('d', { outlineLevel: 2, lineHeightRule: rule }),
    ],
  })
  const paragraphs = paragraphsOf(kernel.document)
  expect(paragraphs.map(({ numbering }) => numbering?.marker)).toEqual([undefined, '•', '◦', '1.', undefined])
  expect(paragraphs[4]).toMatchObject({ outlineLevel: 2, lineHeightRule: rule })
})

// Level 1 is decimal at the second item and a bullet at the fourth, which one list definition
// cannot hold for the same level. The items must therefore be divided among lists while the outer
// numbers still run 1, 2, 3, 4. The two blanks in the expected string surround the empty marker of
// the paragraph without a list.
test('where a pasted list can’t be one list here, its numbers still go on', () => {
  const kernel = openDocument(body(''))
  const number = (at: number, level = 0) => ({
    kind: 'numbering',
    format: 'decimal',
    levelText: `%${level + 1}.`,
    level,
    number: at,
  })
  const lists = [number(1), number(1, 1), number(2), { kind: 'bullet', level: 1 }, number(3), undefined, number(4)]
  const paragraphs = lists.map((list) => ({ runs: [{ text: 'x' }], ...(list && { list }) }))
  run(kernel, { type: 'text.insertRich', at: at(kernel, 0, 0), paragraphs })
  const markers = paragraphsOf(kernel.document).map(({ numbering }) => numbering?.marker ?? '')
  expect(markers.join(' ')).toBe('1. 1. 2. ◦ 3.  4.')
})

test('a pasted fragment gets lists of this document, in cells too, with numbers like their words', () => {
  const kernel = openDocument(body('Start', 'end'))
  const item = (id: string, list?: object) => ({
    id,
    type: 'paragraph' as const,
    format: {},
    styleId: 'Elsewhere',
    children: [{ id: `${id}-text`, type: 'text' as const, text: id, format: { fontSizePt: 9, bold: true } }],
    ...(list && { __pastedList: list }),
  })
  // The fragment puts a bullet in the body and a number inside a table cell, so list creation has
  // to go down into cells. The number has neither format nor `levelText` and comes out as "1.".
  const bullet = { kind: 'bullet', level: 0 }
  const cell = { id: 'cell', blocks: [item('c', { kind: 'numbering', level: 0 }), item('d')] }
  const table = { id: 'table', type: 'table' as const, rows: [{ id: 'row', cells: [cell] }] }
  const fragment = { version: 1 as const, blocks: [item('a'), item('b', bullet), table, item('e')] }
  run(kernel, { type: 'fragment.insert', at: at(kernel, 0, 5), fragment })
  const shown = paragraphsOf(kernel.document).map(({ numbering, styleId }) => [numbering?.marker, styleId])
  expect(shown.flatMap(([marker]) => marker ?? [])).toEqual(['•', '1.'])
  // The style "Elsewhere" is not defined in this document, so its id must not be carried over.
  expect(shown.some(([, styleId]) => styleId === 'Elsewhere')).toBe(false)
  const marks = paragraphsOf(kernel.document).map(({ __paragraphMarkFormat: mark }) => mark)
  // Two paragraph marks have a format, as many as there are list items. They take the size of the
  // words but not their bold, so the marker is as large as its text without being emphasised.
  expect(marks.filter((mark) => mark !== undefined)).toEqual([{ fontSizePt: 9 }, { fontSizePt: 9 }])
})

// Unlike the list lines pasted into a heading above, a fragment of two paragraphs leaves the
// heading style on neither end. It is captured before the insertion and then put into the third
// paragraph of the same document.
test('the last of several paragraphs that come into an empty heading is no heading either', () => {
  const heading = '<w:p><w:pPr><w:pStyle w:val="Heading1"/></w:pPr></w:p>'
  const kernel = openDocument({ body: body('one', 'two') + heading })
  const fragment = captureClipboardFragment(kernel.document, range(kernel, 0, 0, 1, 3))!
  run(kernel, { type: 'fragment.insert', at: at(kernel, 2, 0), fragment })
  expect(texts(kernel)).toEqual(['one', 'two', 'one', 'two'])
  expect(paragraphsOf(kernel.document).some(({ styleId }) => styleId === 'Heading1')).toBe(false)
})

// Ann's insertion keeps "new " once "words" is deleted. The "o" typed at offset 4 touches its end
// but must become a sibling node, not a child, and "ne" at offset 5 then joins it as "one".
test('what is typed over the end of an insertion stands behind it from the first letter', () => {
  const kernel = openDocument(body('<w:p><w:ins w:id="1" w:author="Ann"><w:r><w:t>new words</w:t></w:r></w:ins></w:p>'))
  const place = range(kernel, 0, 4, 0, 9)
  run(kernel, [
    { type: 'text.delete', range: place },
    { type: 'text.insert', at: place.anchor, text: 'o' },
  ])
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 5), text: 'ne' })
  expect(kernel.document.blocks[0]).toMatchObject({ children: [{ children: [{ text: 'new ' }] }, { text: 'one' }] })
})

test('the fields of a locked group are filled in, its labels are not changed', () => {
  const text = (letters: string) => `<w:r><w:t xml:space="preserve">${letters}</w:t></w:r>`
  const sdt = (facts: string, content: string) =>
    `<w:sdt><w:sdtPr>${facts}</w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`
  const lock = '<w:lock w:val="contentLocked"/>'
  const line = `<w:p>${text('Ann: ')}${sdt('<w:text/>', text('a'))}${text(' Bo: ')}${sdt(lock, text('a'))}</w:p>`
  // An outer locked group holds a line with a text field and a locked field, then a paragraph in a
  // control without a lock of its own. A last paragraph "a" stands outside the group. Unlocked
  // controls inside the locked group can be edited, and text directly in the group cannot.
  const kernel = openDocument(body(sdt(`${lock}<w:group/>`, line + sdt('', body('a'))), 'a'))
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 5, 0, 6) })
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 5), text: 'Cy' })
  run(kernel, { type: 'text.insert', at: at(kernel, 1, 0), text: 'b' })
  expect(texts(kernel)).toEqual(['Ann: Cy Bo: a', 'ba', 'a'])
  // Plain search ignores case, so the "A" of the label "Ann" would match too. It and the locked
  // "a" stay as they are, while the open control and the paragraph outside are changed.
  run(kernel, { type: 'text.replaceAll', query: 'a', replacement: 'o' })
  expect(texts(kernel)).toEqual(['Ann: Cy Bo: a', 'bo', 'o'])
  // The line now reads "Ann: Cy Bo: a". The refused edits are typing in the label, typing at 5
  // where the filled field meets the label, deleting 4 to 6 across that edge, deleting the locked
  // letter at 12, and deleting the whole paragraph. Typing at 5 did work above, while the field
  // was empty.
  const changes: DocxCommand[] = [
    { type: 'text.insert', at: at(kernel, 0, 2), text: 'x' },
    { type: 'text.insert', at: at(kernel, 0, 5), text: 'x' },
    { type: 'text.delete', range: range(kernel, 0, 4, 0, 6) },
    { type: 'text.delete', range: range(kernel, 0, 12, 0, 13) },
    { type: 'paragraph.delete', blockIds: [ids(kernel)[0]!] },
  ]
  for (const change of changes) expect(() => run(kernel, change)).toThrow('has locked contents')
})

// The first replacement changes the free places and passes over the locked ones without an error.
// The new word "long" has no "a", so on the second call the remaining matches are all locked, and
// the call throws instead of quietly doing nothing.
test('replacing all leaves locked places out, and says so when there are no others', () => {
  const text = (letters: string) => `<w:r><w:t>${letters}</w:t></w:r>`
  const control = (content: string) =>
    `<w:sdt><w:sdtPr><w:lock w:val="contentLocked"/></w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`
  const kernel = openDocument(
    body('a b', `<w:p>${text('a')}${control(text('a'))}${text('a')}</w:p>`, control(body('a'))),
  )
  const replace = (query: string) => run(kernel, { type: 'text.replaceAll', query, replacement: 'long' })
  replace('a')
  expect(texts(kernel)).toEqual(['long b', 'longalong', 'a'])
  expect(() => replace('a')).toThrow('has locked contents')
})

// The selection 4 to 7 covers "a c". Each replacement adds three letters: the one in front moves
// the start from 4 to 7, and the one inside as well moves the end from 7 to 13, so the same words
// stay selected.
test('whoever replaces all stays at their words', () => {
  const kernel = openDocument(body('a b a c', 'd', 'a'))
  const selection = range(kernel, 0, 4, 0, 7)
  const { receipt } = run(kernel, { type: 'text.replaceAll', query: 'a', replacement: 'long' }, { selection })
  expect([texts(kernel), receipt.selection]).toEqual([['long b long c', 'd', 'long'], range(kernel, 0, 7, 0, 13)])
})

test.each([false, true])('objects stay where a pattern replaces the letters around them, tracked: %s', (tracked) => {
  const formula = '<m:oMath><m:r><m:t>x</m:t></m:r></m:oMath>'
  // An asterisk marks where a formula goes. Splitting at it and joining the runs with the formula
  // also serves the second line, where empty runs stand on both sides.
  const kernel = openDocument(
    ['ab*cd', '*', '*ab', 'ab']
      .map(
        (text) =>
          `<w:p>${text
            .split('*')
            .map((part) => `<w:r><w:t>${part}</w:t></w:r>`)
            .join(formula)}</w:p>`,
      )
      .join(''),
  )
  const command = {
    type: 'text.replaceAll',
    query: '^(.*)$',
    replacement: 'n$1',
    options: { useRegExp: true },
  } as const
  run(kernel, command, { intents: [{ tracked }] })
  // The text shows an object as U+FFFC, turned back into an asterisk here. `$1` brings in letters
  // without that character, so no second object can appear. "ab*cd" becomes "nabcd*", its letters
  // written together before the formula, while in "*ab" the formula stays in front. A paragraph
  // with nothing but a formula is unchanged.
  expect(texts(kernel).map((text) => text.replaceAll('\uFFFC', '*'))).toEqual(['nabcd*', '*', '*nab', 'nab'])
})

// "Note:" and the paragraph mark are bold, but the line ends in the plain " a". After a split at
// its end, offset 7, the new line is empty and must take its format from those last letters, not
// from the mark or the first run.
test('whoever begins a line behind another writes on as there, however that one began', () => {
  const mark = '<w:pPr><w:rPr><w:b/></w:rPr></w:pPr>'
  const kernel = openDocument(
    `<w:p>${mark}<w:r><w:rPr><w:b/></w:rPr><w:t>Note:</w:t></w:r><w:r><w:t> a</w:t></w:r></w:p>`,
  )
  run(kernel, { type: 'paragraph.split', at: at(kernel, 0, 7) })
  run(kernel, { type: 'text.insert', at: at(kernel, 1, 0), text: 'x' })
  expect(collectTextSpans(paragraphsOf(kernel.document)[1]!.children).map(({ format }) => format.bold)).toEqual([
    undefined,
  ])
})

describe('at the end of a page inside of a paragraph', () => {
  const text = (letters: string) => `<w:r><w:t>${letters}</w:t></w:r>`
  const pageEnd = '<w:r><w:br w:type="page"/></w:r>'
  const columnEnd = '<w:r><w:br w:type="column"/></w:r>'
  const shown = (kernel: WordKernel) =>
    paragraphsOf(kernel.document).map(({ children }) =>
      children.map((node) => (node.type === 'text' ? node.text : node.type === 'break' ? '|' : '?')).join(''),
    )
  // A break takes up no offset, so `breaks` says how many of the breaks at an offset lie before
  // the position: 0 is in front of them, 1 between two. Without it, the position is behind a page
  // break that has text after it, but in front of one that ends the paragraph. A column break at
  // the end is different, and typing goes behind it.
  const places: [content: string, offset: number, breaks: number | undefined, typed: string, split: string[]][] = [
    [text('ab') + pageEnd + text('cd'), 2, undefined, 'ab|xcd', ['ab|', 'cd']],
    [text('ab') + pageEnd + text('cd'), 2, 0, 'abx|cd', ['ab', '|cd']],
    [pageEnd + text('cd'), 0, undefined, '|xcd', ['|', 'cd']],
    [text('ab') + pageEnd + pageEnd + text('cd'), 2, 1, 'ab|x|cd', ['ab|', '|cd']],
    [text('ab') + pageEnd, 2, undefined, 'abx|', ['ab|', '']],
    [text('ab') + columnEnd, 2, undefined, 'ab|x', ['ab|', '']],
  ]
  test.each(places)('%s at %d, %s', (content, offset, breaks, typed, split) => {
    const open = () => openDocument(`<w:p>${content}</w:p>`)
    const place = (kernel: WordKernel) => ({ ...at(kernel, 0, offset), ...(breaks !== undefined && { breaks }) })
    // Typing and splitting each start from a fresh document, so the first edit cannot move the
    // place that the second one uses.
    const [typing, splitting] = [open(), open()]
    run(typing, { type: 'text.insert', at: place(typing), text: 'x' })
    expect(shown(typing)).toEqual([typed])
    run(splitting, { type: 'paragraph.split', at: place(splitting) })
    expect(shown(splitting)).toEqual(split)
  })

  type Place = readonly [paragraph: number, offset: number, breaks?: number]
  // The lines are "ab|", "xy" and "c|d". In the second row both ends have offset 1, and `breaks:
  // 0` at the start makes the range hold the break and no letters. In the third the start has no
  // `breaks` and lies behind the break, so just "d" goes. In the last, the place at the end of
  // "ab|" is before the break, which goes together with the paragraph end.
  test.each<[name: string, from: Place, to: Place, left: string[]]>([
    ['and what follows', [0, 1], [1, 1], ['ay', 'c|d']],
    ['alone', [2, 1, 0], [2, 1], ['ab|', 'xy', 'cd']],
    ['not, which lies before the range', [2, 1], [2, 2], ['ab|', 'xy', 'c|']],
    ['with its paragraph', [0, 2], [1, 0], ['abxy', 'c|d']],
  ])('deletion takes the page’s end, %s, tracked or not', (_name, from, to, left) => {
    const lines = [text('ab') + pageEnd, text('xy'), text('c') + pageEnd + text('d')]
    for (const tracked of [false, true]) {
      const kernel = openDocument(lines.map((line) => `<w:p>${line}</w:p>`).join(''))
      const place = ([paragraph, offset, breaks]: Place) => ({ ...at(kernel, paragraph, offset), breaks })
      run(kernel, { type: 'text.delete', range: { anchor: place(from), focus: place(to) } }, { intents: [{ tracked }] })
      // Accepting the revisions makes a tracked deletion final, so both runs can be compared with
      // the same text. In the untracked run it must also go through with nothing to accept.
      run(kernel, { type: 'revision.accept' })
      expect(shown(kernel)).toEqual(left)
    }
  })
})

// In WordprocessingML `firstLineChars` takes precedence over `firstLine`. If the new value
// replaced just the latter, the indent of two characters would still win and 10 points would have
// no effect.
test('an indent in points takes the place of one in characters', () => {
  const kernel = openDocument({
    body: '<w:p><w:pPr><w:ind w:firstLineChars="200" w:firstLine="640"/></w:pPr><w:r><w:t>正文</w:t></w:r></w:p>',
  })
  run(kernel, { type: 'paragraph.format', blockIds: ids(kernel), format: { firstLineIndentPt: 10 } })
  const [paragraph] = paragraphsOf(kernel.document)
  expect(resolveParagraphFormats(kernel.document.styles, paragraph!).paragraphFormat.firstLineIndentPt).toBe(10)
})

test('space between paragraphs can be changed where it was automatic or in lines, and stays so when it is the same', () => {
  const kernel = openDocument({
    styles:
      '<w:style w:type="paragraph" w:styleId="Lines"><w:name w:val="Lines"/><w:pPr><w:spacing w:after="156" w:afterLines="100"/></w:pPr></w:style>',
    body: '<w:p><w:pPr><w:pStyle w:val="Lines"/><w:spacing w:before="100" w:beforeAutospacing="1"/></w:pPr><w:r><w:t>Pasted</w:t></w:r></w:p>',
  })
  // Reads the spacing in force after styles are resolved, as the space after comes from the style
  // "Lines" and not from the paragraph itself.
  const spaces = ({ document }: WordKernel) => {
    const { paragraphFormat } = resolveParagraphFormats(document.styles, paragraphsOf(document)[0]!)
    return [paragraphFormat.spaceBeforePt, paragraphFormat.spaceAfterPt]
  }
  const before = spaces(kernel)
  const [spaceBeforePt, spaceAfterPt] = before
  const format = (change: ParagraphFormat) =>
    run(kernel, { type: 'paragraph.format', blockIds: ids(kernel), format: change })
  // Writing back the values just read must not turn automatic spacing into a fixed one, as can
  // happen when a dialog is confirmed without a change. So `autoSpaceBefore` has to stay set.
  format({ spaceBeforePt, spaceAfterPt })
  expect(paragraphsOf(kernel.document)[0]!.format.autoSpaceBefore).toBe(true)
  // Values that differ must win over `beforeAutospacing` on the paragraph and `afterLines` in the
  // style, which would otherwise take precedence over plain points. The reopened copy shows that
  // the file says the same. Zero is a real value here and not a missing one.
  format({ spaceBeforePt: 0, spaceAfterPt: 3 })
  const again = new WordKernel()
  again.open(kernel.save())
  expect([kernel, again].map(spaces)).toEqual([
    [0, 3],
    [0, 3],
  ])
})
