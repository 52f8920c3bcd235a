/*
 * Runs commands on a WordKernel, saves it and opens the bytes in a second kernel, to see whether
 * the file says what the model said. Documents come from short WordprocessingML strings, so a test
 * decides which markup the reader meets and the writer has to keep or replace. Commands go in
 * through `run`, and the checks read the model of the reopened kernel, at times that of the
 * running one too, or the XML of a part. Where both kernels are checked, a command has to have its
 * effect at once and not first after opening. Positions count the characters of a paragraph, so
 * the offsets in a test depend on the exact length of its strings.
 */
import { expect, test } from 'vitest'
import { OpenXmlPackage, readZip } from '@/ooxml'
import {
  collectTextSpans,
  createBlankDocument,
  type DocxCommand,
  type DrawingNode,
  type FieldNode,
  type ParagraphBlock,
  paragraphsOf,
  type PictureNode,
  resolveParagraphFormats,
  resolveRunTextFormat,
  type TableBlock,
  type WordDocument,
  type WordPosition,
} from '@/word/model'
import { body, ids, openDocument, range, run, texts } from '../document.fixture'
import { NAMESPACES } from '../package/new-package'
import { WordKernel } from '../word-kernel'

/**
 * Content type for the footnotes parts that tests hand to the fixture beside the body.
 */
const FOOTNOTES = 'application/vnd.openxmlformats-officedocument.wordprocessingml.footnotes+xml'

/**
 * Opens the bytes in a fresh kernel, so what is read there can come from the file alone. The
 * kernel that was passed stays open: tests send it further commands and save it again.
 */
function saved(kernel: WordKernel): WordKernel {
  const again = new WordKernel()
  again.open(kernel.save())
  return again
}

const row = (text: string) => `<w:tr><w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc></w:tr>`
/**
 * Rows a and b stand inside the control with the id 7, while row c is in the same table but
 * outside it. A case can thus change or delete what the control holds and leave the table
 * standing.
 */
const controlledRows =
  '<w:tbl><w:tblGrid><w:gridCol w:w="2000"/></w:tblGrid>' +
  `<w:sdt><w:sdtPr><w:alias w:val="Rows"/><w:id w:val="7"/></w:sdtPr><w:sdtContent>${row('a')}${row('b')}</w:sdtContent></w:sdt>` +
  `${row('c')}</w:tbl>`

/**
 * A function of the kernel, since the ids of blocks and sections are known only once a document is
 * open.
 */
type Command = (kernel: WordKernel) => DocxCommand
const sectionId = (kernel: WordKernel) => kernel.document.sections[0]!.id

// A case has a name, the command, what to read from the reopened document and the value expected
// there. The one with narrow margins asks for a top margin of 48 and expects the header at 28, so
// 20 are left for its line above the text. The last one deletes the first two rows, which are
// those the control holds; row c keeps the table alive, yet the control has to go.
test.each<[string, Command, (document: WordDocument) => unknown, unknown]>([
  [
    'a section break behind a paragraph that nobody changed',
    (kernel) => ({ type: 'section.insert', afterBlockId: ids(kernel)[0]! }),
    ({ sections }) => sections.length,
    2,
  ],
  [
    'words across the page, where there was no header',
    (kernel) => ({ type: 'section.format', sectionId: sectionId(kernel), format: { watermark: 'Draft' } }),
    ({ sections }) => [sections[0]!.watermark, sections[0]!.header?.text],
    ['Draft', ''],
  ],
  [
    'them so that their line in the header has room above the text, also on narrow margins',
    (kernel) => ({
      type: 'section.format',
      sectionId: sectionId(kernel),
      format: { watermark: 'Draft', marginTop: 48 },
    }),
    ({ sections: [section] }) => [section!.pageMargins!.top, section!.pageMargins!.header],
    [48, 28],
  ],
  [
    'the colour of all pages',
    (kernel) => ({ type: 'section.format', sectionId: sectionId(kernel), format: { pageColor: 'EEFFEE' } }),
    ({ sections }) => sections[0]!.pageColor,
    'EEFFEE',
  ],
  [
    'the mark of a note',
    (kernel) => ({ type: 'footnote.add', at: { blockId: ids(kernel)[0]!, offset: 1 }, text: 'Note', customMark: '*' }),
    ({ footnotes }) => [footnotes[0]!.customMark, footnotes[0]!.text],
    ['*', 'Note'],
  ],
  [
    'a control round rows whose text was changed',
    (kernel) => ({ type: 'text.insert', at: { blockId: ids(kernel)[1]!, offset: 0 }, text: 'x' }),
    ({ contentControls: [control] }) => [control?.title, control?.rowIds?.length],
    ['Rows', 2],
  ],
  [
    'the new name of a control inside a table',
    () => ({ type: 'contentControl.update', id: '7', title: 'Items' }),
    ({ contentControls: [control] }) => control?.title,
    'Items',
  ],
  [
    'no control whose rows are gone',
    (kernel) => ({
      type: 'table.row.delete',
      tableId: kernel.document.blocks[1]!.id,
      rowIds: (kernel.document.blocks[1] as TableBlock).rows.slice(0, 2).map((one) => one.id),
    }),
    ({ contentControls }) => contentControls,
    [],
  ],
])('saves %s', (_, command, read, expected) => {
  // All cases share this body, in which `blocks[1]` is the table. A case that changes one block
  // also shows that the table and its control come through the save.
  const kernel = openDocument(body('One', controlledRows, 'end'))
  run(kernel, command(kernel))
  expect(read(saved(kernel).document)).toEqual(expected)
})

// The watermark is set while there is one header, and a header for the first page is added
// afterwards. The second header must take over the words, and a later change of the section
// mustn't drop them from either.
test('words across the page stand in the header of a different first page, too, and stay there', () => {
  const kernel = openDocument(body('One'))
  // The words stay the same in both commands and the margin differs, so the second command does
  // change the section while it repeats the watermark.
  const format = (marginTop: number) => ({ watermark: 'Draft', marginTop })
  run(kernel, { type: 'section.format', sectionId: sectionId(kernel), format: format(96) })
  run(kernel, {
    type: 'headerFooter.configure',
    sectionId: sectionId(kernel),
    kind: 'header',
    differentFirstPage: true,
  })
  const again = saved(kernel)
  run(again, { type: 'section.format', sectionId: sectionId(again), format: format(80) })
  // Looks into the XML of both packages, since the model gives one watermark for a section and
  // wouldn't tell which header lacks it. Two times true also means that there are exactly two
  // header parts.
  for (const one of [kernel, again]) {
    const parts = [...readZip(one.save())].filter(([path]) => path.startsWith('word/header'))
    expect(parts.map(([, part]) => new TextDecoder().decode(part.bytes()).includes('Draft'))).toEqual([true, true])
  }
})

test('what changes in a style holds in tables at once, as it does after opening; headings are such for other programs', () => {
  const kernel = new WordKernel()
  kernel.openModel(createBlankDocument(''))
  const [normal] = kernel.document.styles
  // The rest of the style and of its paragraph format is spread in, so that the line spacing is
  // the one thing that differs.
  run(kernel, {
    type: 'style.set',
    style: { ...normal!, paragraphFormat: { ...normal!.paragraphFormat, lineSpacing: 2 } },
  })
  // A line spacing that was set on purpose mustn't be listed among the keys that give way to a
  // table. The list has to be right in the running kernel as well, not just after the file is
  // read.
  const givesWay = ({ document: { styles } }: WordKernel) => styles[0]!.__docxTableDefaultKeys!.includes('lineSpacing')
  const again = saved(kernel)
  expect([kernel, again].map(givesWay)).toEqual([false, false])
  // Outline levels count from zero, so the second heading has level 1. The style has to carry it
  // in the file for other programs to see a heading.
  expect(again.document.styles.find(({ id }) => id === 'Heading2')!.outlineLevel).toBe(1)
})

// The style begins with an exact line height of 240 twentieths of a point, which is 12 points, and
// a first line indent of 420 twentieths, or 21 points, that is also given as two characters. Both
// must yield to the new values, or the old rule would still decide the layout.
test('a style with an exact line height and indents in characters takes others, in the file too', () => {
  const style =
    '<w:style w:type="paragraph" w:styleId="Old"><w:name w:val="Old"/><w:pPr><w:spacing w:line="240" w:lineRule="exact"/><w:ind w:firstLine="420" w:firstLineChars="200"/></w:pPr></w:style>'
  const kernel = openDocument({ body: body('One'), styles: style })
  const formatOf = ({ document }: WordKernel) => document.styles.find(({ id }) => id === 'Old')!.paragraphFormat!
  // The spread takes along the `__` members that were read from the file. The command has to drop
  // those that contradict the new numbers, although the caller passes them in.
  const next = { ...formatOf(kernel), lineSpacing: 1.5, firstLineIndentPt: 0 }
  run(kernel, { type: 'style.set', style: { id: 'Old', name: 'Old', paragraphFormat: next } })
  for (const one of [kernel, saved(kernel)]) {
    // The two private members are taken out and checked by themselves. No exact rule may be left,
    // and for the indent a missing value and zero characters both count as none.
    const { __docxStyleLineHeightRule: rule, __firstLineIndentChars: inCharacters, ...format } = formatOf(one)
    expect(format).toMatchObject({ lineSpacing: 1.5, firstLineIndentPt: 0 })
    expect([rule, inCharacters ?? 0]).toEqual([undefined, 0])
  }
})

// The command brings a preset for all lines and a top line of its own at once. The own line wins
// on its side, and the preset fills the others.
test('a table with a line of its own keeps those that it gets together', () => {
  const cell = '<w:tc><w:p/></w:tc>'
  const kernel = openDocument(`<w:tbl><w:tr>${cell}${cell}</w:tr></w:tbl><w:p/>`)
  const tableId = kernel.document.blocks[0]!.id
  const top = { style: 'double', widthPt: 3, color: 'FF0000' }
  run(kernel, { type: 'table.format', tableId, format: { borders: { top }, borderPreset: 'all' } })
  const single = { style: 'single' }
  // For the top line the style, width and colour are compared, for the others the style alone, so
  // the test leaves the width and colour of the preset open.
  expect(saved(kernel).document.blocks[0]).toMatchObject({ borders: { top, left: single, insideV: single } })
})

// Sizes in the markup are half points: the first style has 40, which is 20 points, and the second
// 60, which is 30 points.
test('of a style that a file has twice, the first one holds, is changed and deleted', () => {
  const style = (size: number) =>
    `<w:style w:type="paragraph" w:customStyle="1" w:styleId="Big"><w:name w:val="Big"/><w:rPr><w:sz w:val="${size}"/></w:rPr></w:style>`
  const kernel = openDocument({ body: body('One'), styles: style(40) + style(60) })
  // Filters instead of taking the first hit, so a second style with the same id would show up as a
  // second size.
  const sizes = ({ document }: WordKernel) =>
    document.styles.filter(({ id }) => id === 'Big').map(({ textFormat }) => textFormat?.fontSizePt)
  expect(sizes(kernel)).toEqual([20])
  const big = kernel.document.styles.find(({ id }) => id === 'Big')!
  run(kernel, { type: 'style.set', style: { ...big, textFormat: { ...big.textFormat, fontSizePt: 25 } } })
  // One entry of 25 shows that the changed element is the one that counts on opening. Had the
  // second been changed instead, the first would still say 20.
  expect(sizes(saved(kernel))).toEqual([25])
  run(kernel, { type: 'style.delete', styleId: 'Big' })
  // Deleting has to take both elements out of the file. If the second were left there, it would
  // now be the first of its id and the style would come back with 30 points.
  expect(sizes(saved(kernel))).toEqual([])
})

// The continuation notice already has the number 1 in the footnotes part. A new note with that
// number would give two elements one id, and the reference in the text would no longer be clear.
test('a new note takes no number of the texts between a page and its notes', () => {
  const notice =
    '<w:footnote w:type="continuationNotice" w:id="1"><w:p><w:r><w:t>Overleaf</w:t></w:r></w:p></w:footnote>'
  const path = 'word/footnotes.xml'
  const text = `<w:footnotes xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main">${notice}</w:footnotes>`
  const kernel = openDocument({ body: body('One'), parts: [{ path, kind: 'footnotes', type: FOOTNOTES, text }] })
  run(kernel, { type: 'footnote.add', at: { blockId: ids(kernel)[0]!, offset: 3 }, text: 'Note' })
  const { footnotes, settings } = saved(kernel).document
  // The notice isn't listed among the notes; it is found under the separators in the settings,
  // which must be the same after the round trip.
  expect(footnotes.map((note) => note.text)).toEqual(['Note'])
  expect(settings.footnoteSeparators).toEqual(kernel.document.settings.footnoteSeparators)
  expect(settings.footnoteSeparators?.continuationNotice).toBeDefined()
})

// The three cases are nothing, a blank and a tab between the number and the text of the note.
// Editing replaces the text, and the gap has to outlive that.
test.each([undefined, 'space', 'tab'])('a changed note keeps what stands behind its number: %s', (labelSeparator) => {
  // Keys of an object are strings, so the case without a separator is looked up under the text
  // `undefined`.
  const gap = { undefined: '', space: '<w:t xml:space="preserve"> </w:t>', tab: '<w:tab/>' }[String(labelSeparator)]
  const note = `<w:footnote w:id="1"><w:p><w:r><w:footnoteRef/></w:r><w:r>${gap}<w:t>Note</w:t></w:r></w:p></w:footnote>`
  const part = { path: 'word/footnotes.xml', kind: 'footnotes', type: FOOTNOTES }
  const mark = '<w:p><w:r><w:footnoteReference w:id="1"/></w:r></w:p>'
  const kernel = openDocument({
    body: mark,
    parts: [{ ...part, text: `<w:footnotes${NAMESPACES}>${note}</w:footnotes>` }],
  })
  run(kernel, { type: 'footnote.edit', footnoteId: kernel.document.footnotes[0]!.id, text: 'Changed' })
  // The empty default keeps the destructuring from throwing when the note got lost; the comparison
  // then fails with a readable result.
  const [{ text, labelSeparator: kept } = {}] = saved(kernel).document.footnotes
  expect([text, kept]).toEqual(['Changed', labelSeparator])
})

// The source is a model that was opened from another file, so the kinds and the placeholders have
// to pass through the insertion and then through the writer.
test('the content controls of an inserted document keep their kinds', () => {
  // Both sides are sorted, which leaves the order of the controls in the document open.
  const kinds = ['text', 'picture', 'richText', 'group', 'repeatingSection'].sort()
  // The element that names the kind has the `w15` prefix for a repeating section and `w` for the
  // other kinds.
  const control = (kind: string) =>
    `<w:sdt><w:sdtPr><w:placeholder><w:docPart w:val="Hint"/></w:placeholder>` +
    `<${kind === 'repeatingSection' ? 'w15' : 'w'}:${kind}/></w:sdtPr>` +
    `<w:sdtContent><w:p><w:r><w:t>${kind}</w:t></w:r></w:p></w:sdtContent></w:sdt>`
  const { document } = openDocument(body(...kinds.map(control), 'end'))
  const kernel = openDocument(body('One'))
  run(kernel, { type: 'document.insert', at: { blockId: ids(kernel)[0]!, offset: 3 }, document })
  const { contentControls } = saved(kernel).document
  expect(contentControls.map(({ type }) => type).sort()).toEqual(kinds)
  // `every` is true for an empty list, too, so this check relies on the comparison of kinds before
  // it.
  expect(contentControls.every(({ placeholderDocPart }) => placeholderDocPart === 'Hint')).toBe(true)
})

// Two names are the same in the command and in the file. `gear` is a name that the file says as
// `gear6`, and a name that nobody knows becomes a plain rectangle, so that the drawing still has
// four elements.
test('shapes keep their forms, and galleries may call them otherwise than files', () => {
  const kernel = openDocument(body(''))
  const forms = ['star12', 'homePlate', 'gear', 'nonsense']
  // Lays the shapes side by side: they are 40 wide and start at 0, 50, 100 and 150.
  const elements = forms.map((shapeType, index) => {
    return { id: shapeType, kind: 'shape', shapeType, x: index * 50, y: 0, width: 40, height: 40 } as const
  })
  run(kernel, { type: 'drawing.insert', at: { blockId: ids(kernel)[0]!, offset: 0 }, drawing: { elements } })
  const [paragraph] = saved(kernel).document.blocks as [ParagraphBlock]
  const drawing = paragraph.children.find((node): node is DrawingNode => node.type === 'inlineDrawing')!
  expect(drawing.elements.map(({ shapeType }) => shapeType)).toEqual(['star12', 'homePlate', 'gear6', 'rect'])
})

// The markup counts hundredths of a character and twentieths of a point, so 200 are 2 characters
// and 480 are 24 points.
test('indents in characters are read as such, and written back when the paragraph changes', () => {
  const kernel = openDocument(
    body('<w:p><w:pPr><w:ind w:firstLineChars="200" w:firstLine="480"/></w:pPr><w:r><w:t>One</w:t></w:r></w:p>'),
  )
  const [blockId = ''] = ids(kernel)
  // The alignment has nothing to do with the indent. It makes the paragraph differ from the opened
  // one, so that its properties are written anew instead of being taken from the file.
  run(kernel, { type: 'paragraph.format', blockIds: [blockId], format: { alignment: 'right' } })
  for (const { document } of [kernel, saved(kernel)]) {
    expect(document.blocks[0]).toMatchObject({ format: { __firstLineIndentChars: 2, firstLineIndentPt: 24 } })
  }
})

// The style has 22 half points for ordinary text and 30 for complex scripts, which gives 11 and 15
// points.
test('text from right to left has the size that its style keeps for it, until somebody sets another', () => {
  const styles =
    '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/>' +
    '<w:rPr><w:sz w:val="22"/><w:szCs w:val="30"/></w:rPr></w:style>'
  const kernel = openDocument({ body: body('One'), styles })
  // Resolves the size twice against one paragraph, for a run without a direction and for one from
  // right to left. The pairs below are in this order.
  const size = (document: WordDocument) => {
    const { textFormat } = resolveParagraphFormats(document.styles, document.blocks[0] as ParagraphBlock)
    return [{}, { rightToLeft: true }].map((run) => resolveRunTextFormat(document.styles, run, textFormat).fontSizePt)
  }
  expect(size(kernel.document)).toEqual([11, 15])
  const [style] = kernel.document.styles
  // A new name touches no size, but the style is written again, and the separate size for text
  // from right to left must not get lost on the way.
  run(kernel, { type: 'style.set', style: { ...style!, name: 'Plain' } })
  expect(size(saved(kernel).document)).toEqual([11, 15])
  // `style` is still the one from opening. It carries the old size for right to left inside its
  // text format, and setting another font size has to override that as well: 20 for both.
  run(kernel, { type: 'style.set', style: { ...style!, textFormat: { ...style!.textFormat, fontSizePt: 20 } } })
  expect(size(saved(kernel).document)).toEqual([20, 20])
})

// The letters arrive one at a time, as from a keyboard, so the direction is decided anew with each
// insertion and from what stands around it at that moment.
test('letters typed beside others that run the other way have their own size at once', () => {
  const styles =
    '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/>' +
    '<w:rPr><w:sz w:val="22"/><w:szCs w:val="30"/></w:rPr></w:style>'
  const kernel = openDocument({ body: body('Quay'), styles })
  const [blockId = ''] = ids(kernel)
  // `Quay` has four letters, so typing begins at offset 4. Each character of the string is one
  // UTF-16 unit, which makes the index in the array fit the offset in the text.
  for (const [index, text] of Array.from(' رصيف (Q7)').entries()) {
    run(kernel, { type: 'text.insert', at: { blockId, offset: 4 + index }, text })
  }
  for (const { blocks } of [kernel.document, saved(kernel).document]) {
    const spans = collectTextSpans((blocks[0] as ParagraphBlock).children)
    // Blanks at the ends are cut off, so the test doesn't say which side they belong to. The
    // brackets go with the Arabic text, while `Q7` between them stays out of the spans from right
    // to left.
    const turned = spans.filter(({ format }) => format.rightToLeft).map(({ text }) => text.trim())
    expect(turned).toEqual(['رصيف (', ')'])
  }
})

// `looks` holds the run properties of the number that is already in the first line: none, or a
// mark for right to left. What is typed later has to take the same direction.
test.each([
  ['in the size of Latin letters', '', undefined],
  ['in the size of Arabic ones', '<w:rPr><w:rtl/></w:rPr>', true],
])('numbers typed between Arabic letters look like those around them: %s', (_, looks, rightToLeft) => {
  const styles =
    '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/>' +
    '<w:rPr><w:sz w:val="22"/><w:szCs w:val="30"/></w:rPr></w:style>'
  const arabic = (text: string) => `<w:r><w:rPr><w:rtl/></w:rPr><w:t xml:space="preserve">${text}</w:t></w:r>`
  // The first line has a number to go by, the second has Arabic letters alone. Both must end up
  // alike, so the second depends on the number in the line before.
  const lines = [`${arabic('يوم ')}<w:r>${looks}<w:t>23</w:t></w:r>`, arabic('يوم ')]
  const kernel = openDocument({
    body: body(...lines.map((line) => `<w:p><w:pPr><w:bidi/></w:pPr>${line}</w:p>`)),
    styles,
  })
  const [first = '', second = ''] = ids(kernel)
  // The Arabic word and its blank take the offsets 0 to 3, so the number 23 lies between 4 and 6.
  const [at, focus] = [4, 6].map((offset) => ({ blockId: first, offset })) as [WordPosition, WordPosition]
  // Deleting and inserting go in as one list of commands, as when a selection is typed over. The
  // old number is gone by the time the new one is inserted, but its look still has to decide.
  run(kernel, [
    { type: 'text.delete', range: { anchor: at, focus } },
    { type: 'text.insert', at, text: '30' },
  ])
  // Here a blank and a letter follow the digits, and neither may change the direction that the
  // number was given.
  for (const [index, text] of Array.from('12 م').entries()) {
    run(kernel, { type: 'text.insert', at: { blockId: second, offset: 4 + index }, text })
  }
  for (const { blocks } of [kernel.document, saved(kernel).document]) {
    const spans = blocks.flatMap((block) => collectTextSpans((block as ParagraphBlock).children))
    const numbers = spans.filter(({ text }) => /\d/.test(text))
    // Takes just the digits out of a span, because a number from right to left may share its span
    // with the letters beside it.
    expect(numbers.map(({ text, format }) => [/\d+/.exec(text)![0], format.rightToLeft])).toEqual([
      ['30', rightToLeft],
      ['12', rightToLeft],
    ])
  }
})

// The same text goes into a line from right to left and into an ordinary one. One span for each
// line means that the text isn't split at the colons or the dash; a split could let another
// program put the opening time behind the closing time.
test('opening hours typed into a line from right to left keep their order in other programs', () => {
  const kernel = openDocument(body('<w:p><w:pPr><w:bidi/></w:pPr></w:p>', '<w:p/>'))
  const hours = '8:00–20:00'
  for (const blockId of ids(kernel)) run(kernel, { type: 'text.insert', at: { blockId, offset: 0 }, text: hours })
  const spans = saved(kernel).document.blocks.flatMap((block) => collectTextSpans((block as ParagraphBlock).children))
  expect(spans.map(({ text, format }) => [text, format.rightToLeft])).toEqual([
    [hours, true],
    [hours, undefined],
  ])
})

// The plus signs have no direction of their own, and here they follow the Latin letter before
// them. The blanks on both sides belong to the Arabic line, so the one span that isn't from right
// to left is exactly `C++`.
test('English words with signs that are typed into an Arabic document keep them, and the blanks around go with the line', () => {
  const arabic = '<w:p><w:pPr><w:bidi/></w:pPr><w:r><w:rPr><w:rtl/></w:rPr><w:t>لغة</w:t></w:r></w:p>'
  const styles =
    '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:rPr><w:sz w:val="22"/><w:szCs w:val="30"/></w:rPr></w:style>'
  const kernel = openDocument({ body: body(arabic), styles })
  const [blockId = ''] = ids(kernel)
  // The Arabic word has three letters, so the first blank goes in at offset 3, right behind it.
  for (const [index, text] of Array.from(' C++ هنا').entries()) {
    run(kernel, { type: 'text.insert', at: { blockId, offset: 3 + index }, text })
  }
  const spans = collectTextSpans((saved(kernel).document.blocks[0] as ParagraphBlock).children)
  expect(spans.filter(({ format }) => !format.rightToLeft).map(({ text }) => text)).toEqual(['C++'])
})

// The brackets were read in a run of their own with the Latin word, without a mark for right to
// left. Text typed beside them must not move them over to the Arabic side, as it might with
// brackets that are typed.
test('marks round Latin words that were read keep their way and size beside what is typed there', () => {
  const runs = [
    '<w:rPr><w:rtl/></w:rPr><w:t>المنظمة </w:t>',
    '<w:t>(ICAO)</w:t>',
    '<w:rPr><w:rtl/></w:rPr><w:t> في</w:t>',
  ]
  const kernel = openDocument(
    body(`<w:p><w:pPr><w:bidi/></w:pPr>${runs.map((one) => `<w:r>${one}</w:r>`).join('')}</w:p>`),
  )
  const [blockId = ''] = ids(kernel)
  // The first run has 8 characters and `(ICAO)` has 6, so offset 14 is right behind the closing
  // bracket.
  run(kernel, { type: 'text.insert', at: { blockId, offset: 14 }, text: '، وهي' })
  const spans = collectTextSpans((saved(kernel).document.blocks[0] as ParagraphBlock).children)
  expect(spans.filter(({ format }) => !format.rightToLeft).map(({ text }) => text)).toEqual(['(ICAO)'])
})

test('so has its weight', () => {
  const style = (id: string, format: string) =>
    `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${id}"/>${format}</w:style>`
  // `Both` is bold for either kind of text. `Thin` inherits that and takes it back for ordinary
  // text alone, and `Latin` is bold for ordinary text alone. The pairs in `expected` follow from
  // this.
  const styles =
    style('Both', '<w:rPr><w:b/><w:bCs/></w:rPr>') +
    style('Thin', '<w:basedOn w:val="Both"/><w:rPr><w:b w:val="0"/></w:rPr>') +
    style('Latin', '<w:rPr><w:b/></w:rPr>')
  const words = (id: string) => `<w:p><w:pPr><w:pStyle w:val="${id}"/></w:pPr><w:r><w:t>One</w:t></w:r></w:p>`
  const kernel = openDocument({ body: body(words('Both'), words('Thin'), words('Latin')), styles })
  // Gives one pair for a paragraph: bold in ordinary text, then in text from right to left. A
  // weight that no style sets counts as not bold.
  const weights = ({ blocks, styles: sheet }: WordDocument) =>
    (blocks as readonly ParagraphBlock[]).map((paragraph) => {
      const { textFormat } = resolveParagraphFormats(sheet, paragraph)
      return [{}, { rightToLeft: true }].map((run) => !!resolveRunTextFormat(sheet, run, textFormat).bold)
    })
  const expected = [
    [true, true],
    [false, true],
    [true, false],
  ]
  expect(weights(kernel.document)).toEqual(expected)
  const thin = kernel.document.styles.find(({ name }) => name === 'Thin')!
  // Italics leave the weight alone, but they have the style written again. `Thin` must keep its
  // own answer for ordinary text and inherit the other.
  run(kernel, { type: 'style.set', style: { ...thin, textFormat: { ...thin.textFormat, italic: true } } })
  expect(weights(saved(kernel).document)).toEqual(expected)
  // A weight that is set by command holds for both kinds of text, so the second pair turns from
  // false and true to true twice.
  run(kernel, { type: 'style.set', style: { ...thin, textFormat: { ...thin.textFormat, bold: true } } })
  expect(weights(saved(kernel).document)[1]).toEqual([true, true])
})

// The paragraph is empty when it is turned round, so text and table come later and have to learn
// the direction from it.
test('what turns a paragraph round holds for its text, its sides and the tables in it', () => {
  const kernel = openDocument(body('<w:p/>', 'One'))
  const [blockId = ''] = ids(kernel)
  // The alignment is set to the left first. Turning the paragraph swaps its sides, and the check
  // below therefore expects the right.
  run(kernel, { type: 'paragraph.format', blockIds: [blockId], format: { alignment: 'left' } })
  run(kernel, { type: 'paragraph.format', blockIds: [blockId], format: { rightToLeft: true } })
  run(kernel, { type: 'text.insert', at: { blockId, offset: 0 }, text: 'الرصيف (Quay 7).' })
  // The text has 16 characters, so the table goes in at its end and follows the paragraph as the
  // next block.
  run(kernel, { type: 'table.insert', at: { blockId, offset: 16 }, rows: 1, columns: 2 })
  const [paragraph, table] = saved(kernel).document.blocks as [ParagraphBlock, TableBlock]
  expect(paragraph.format).toMatchObject({ alignment: 'right', rightToLeft: true })
  // Brackets and full stop go with the Arabic text, and `Quay 7` with its number stays from left
  // to right. The comparison with true turns a missing direction into false.
  expect(collectTextSpans(paragraph.children).map(({ text, format }) => [text, format.rightToLeft === true])).toEqual([
    ['الرصيف (', true],
    ['Quay 7', false],
    [').', true],
  ])
  expect(table.style?.direction).toBe('rtl')
  expect(table.rows[0]!.cells[1]!.blocks[0]).toMatchObject({ format: { rightToLeft: true } })
})

// In the model the picture stands between the column break and the text. The file has it behind
// the text, so the text follows the break directly; the order after opening therefore differs from
// that in the running kernel on purpose.
test('text follows the end of a column at once, before objects beside it', () => {
  const kernel = openDocument('<w:p><w:r><w:br w:type="column"/><w:t>One</w:t></w:r></w:p>')
  // The size is given beside the bytes, so a single byte will do for a picture here.
  kernel.registerMedia('a', { bytes: Uint8Array.of(1), mimeType: 'image/png', size: { width: 40, height: 20 } })
  const at = { blockId: ids(kernel)[0]!, offset: 0 }
  run(kernel, { type: 'picture.insert', at, assetId: 'a', format: { wrap: 'square' } })
  const typesIn = ({ document }: WordKernel) => paragraphsOf(document)[0]!.children.map(({ type }) => type)
  expect(typesIn(kernel)).toEqual(['break', 'inlinePicture', 'text'])
  expect(typesIn(saved(kernel))).toEqual(['break', 'text', 'inlinePicture'])
})

test('files of other programs are saved with the picture that shows them, and leave in new versions', () => {
  const kernel = openDocument(body('One'))
  // The first two bytes make the saver treat the content as a package and not as a compound file.
  // The third tells the two versions apart.
  const files = { first: [0x50, 0x4b, 1], second: [0x50, 0x4b, 2] }
  kernel.registerMedia('picture', { bytes: Uint8Array.of(1), mimeType: 'image/png', size: { width: 40, height: 20 } })
  for (const [id, bytes] of Object.entries(files)) {
    const mimeType = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
    kernel.registerMedia(id, { bytes: Uint8Array.from(bytes), mimeType, fileName: 'Sums.xlsx' })
  }
  const at = { blockId: ids(kernel)[0]!, offset: 3 }
  run(kernel, {
    type: 'embeddedObject.insert',
    at,
    assetId: 'picture',
    object: { assetId: 'first', packageType: 'xlsx' },
  })
  // The object is a picture node behind the text `One`, hence the second child.
  const objectOf = ({ document }: WordKernel) => {
    const [paragraph] = document.blocks
    return paragraph?.type === 'paragraph' ? (paragraph.children[1] as PictureNode) : undefined
  }
  // Saves twice: the reopened kernel gives the path of the embedded part, and the bytes are read
  // from what that kernel writes. The file thus has to survive a save that didn't touch it, too.
  const fileOf = (one: WordKernel) => {
    const again = saved(one)
    const { embeddedObject } = objectOf(again)!
    expect(embeddedObject).toMatchObject({ progId: 'Excel.Sheet.12', packageType: 'xlsx', editable: true })
    return [...readZip(again.save()).get(embeddedObject!.partPath!)!.bytes()]
  }
  expect(fileOf(kernel)).toEqual(files.first)
  // The update changes the embedded file alone; the picture that shows it isn't named again.
  run(kernel, { type: 'embeddedObject.update', nodeId: objectOf(kernel)!.id, assetId: 'second' })
  expect(fileOf(kernel)).toEqual(files.second)
  expect(texts(saved(kernel))).toEqual(texts(kernel))
})

// The guide stands over two characters, and a third is typed between them at offset 1. The base
// grows to three, while the guide keeps its letters and its size of 10 half points, which is 5
// points. The letters of the guide are no part of the text of the paragraph.
test('words keep their phonetic guides while they are typed in', () => {
  const text = (name: string, letters: string) => `<w:${name}><w:r><w:t>${letters}</w:t></w:r></w:${name}>`
  const ruby = `<w:ruby><w:rubyPr><w:hps w:val="10"/></w:rubyPr>${text('rt', 'かんじ')}${text('rubyBase', '漢字')}</w:ruby>`
  const kernel = openDocument(body(`<w:p><w:r>${ruby}</w:r><w:r><w:t>end</w:t></w:r></w:p>`))
  run(kernel, { type: 'text.insert', at: { blockId: ids(kernel)[0]!, offset: 1 }, text: '々' })
  const again = saved(kernel)
  expect(texts(again)).toEqual(['漢々字end'])
  const [{ children }] = again.document.blocks as [ParagraphBlock]
  expect(children[0]).toMatchObject({ phoneticGuide: { text: 'かんじ', fontSizePt: 5 } })
})

// A drop-down field may have a separator for its result or go straight to its end. The chosen
// entry has to be readable after saving in both forms.
test.each([
  ['a result', '<w:r><w:fldChar w:fldCharType="separate"/></w:r>'],
  ['none', ''],
])('a list of an older form keeps its choices, whichever is chosen: field with %s', (_name, separator) => {
  const list = '<w:ddList><w:listEntry w:val="Canoe"/><w:listEntry w:val="Ferry"/></w:ddList>'
  const kernel = openDocument(
    body(
      `<w:p><w:r><w:fldChar w:fldCharType="begin"><w:ffData><w:name w:val="Boat"/><w:enabled/>${list}</w:ffData></w:fldChar></w:r>` +
        `<w:r><w:instrText> FORMDROPDOWN </w:instrText></w:r>${separator}<w:r><w:fldChar w:fldCharType="end"/></w:r></w:p>`,
    ),
  )
  // A line that holds nothing else is seen, too.
  expect(kernel.document.blocks[0]).not.toHaveProperty('fieldCodeOnly')
  const fieldOf = ({ document }: WordKernel) => (document.blocks[0] as ParagraphBlock).children[0] as FieldNode
  // Fields of older forms are filled by the command for content controls, with the id of the field
  // node in place of that of a control.
  const choose = (text: string) =>
    run(kernel, { type: 'contentControl.data.set', id: fieldOf(kernel).id, values: [{ kind: 'text', text }] })
  choose('Ferry')
  const chosen = { name: 'Boat', choice: 'Ferry', choices: ['Canoe', 'Ferry'] }
  expect(fieldOf(saved(kernel)).formField).toMatchObject(chosen)
  // A text that isn't among the entries is refused with an error instead of being written.
  expect(() => choose('Train')).toThrow('none of the choices')
})

test('a text of an older form takes its length along when it is copied', () => {
  const data =
    '<w:ffData><w:name w:val="Boat"/><w:enabled/><w:textInput><w:maxLength w:val="7"/></w:textInput></w:ffData>'
  const mark = (type: string, inner = '') => `<w:r><w:fldChar w:fldCharType="${type}">${inner}</w:fldChar></w:r>`
  const code = '<w:r><w:instrText> FORMTEXT </w:instrText></w:r>'
  const result = '<w:r><w:t>Heron</w:t></w:r>'
  const kernel = openDocument(
    body(`<w:p>${mark('begin', data)}${code}${mark('separate')}${result}${mark('end')}</w:p>`),
  )
  const [id] = ids(kernel)
  // The block is copied behind itself, so that the file then has the field twice and both must say
  // the length of 7.
  run(kernel, { type: 'document.blocks.copy', blockIds: [id!], afterBlockId: id! })
  const fields = saved(kernel).document.blocks.map((one) => (one as ParagraphBlock).children[0] as FieldNode)
  expect(fields.map(({ formField }) => formField?.maxLength)).toEqual([7, 7])
})

// `Pay` is calculated from `Nights`: typing a zero behind the 2 gives 20, and 20 times 4.5 is 90,
// shown as 90.00 by the format with two decimals.
test('what an older form calculates follows its answers, and stays calculated when it is copied', () => {
  const mark = (type: string, inner = '') => `<w:r><w:fldChar w:fldCharType="${type}">${inner}</w:fldChar></w:r>`
  const text = (name: string, words: string, input = '') =>
    `<w:bookmarkStart w:id="1" w:name="${name}"/>` +
    mark('begin', `<w:ffData><w:name w:val="${name}"/><w:enabled/><w:textInput>${input}</w:textInput></w:ffData>`) +
    `<w:r><w:instrText> FORMTEXT </w:instrText></w:r>${mark('separate')}<w:r><w:t>${words}</w:t></w:r>${mark('end')}` +
    '<w:bookmarkEnd w:id="1"/>'
  const sum = '<w:type w:val="calculated"/><w:default w:val="=Nights*4.5"/><w:format w:val="0.00"/>'
  const kernel = openDocument(body(`<w:p>${text('Nights', '2')}</w:p><w:p>${text('Pay', '0.00', sum)}</w:p>`))
  const [nights, pay] = ids(kernel)
  // The copy is made while the result is still 0.00. That it says 90.00 in the end shows that it
  // is calculated as well and isn't just a copy of the text.
  run(kernel, { type: 'document.blocks.copy', blockIds: [pay!], afterBlockId: pay! })
  run(kernel, { type: 'document.protection.set', protection: { mode: 'forms', enforcement: true } })
  run(kernel, { type: 'text.insert', at: { blockId: nights!, offset: 1 }, text: '0' })
  expect(texts(saved(kernel))).toEqual(['20', '90.00', '90.00'])
})

// The direction belongs to the section here, so it is checked beside the number of columns and not
// at a paragraph.
test('columns that follow each other to the left are saved so', () => {
  const kernel = openDocument(body('One'))
  const [section] = kernel.document.sections
  run(kernel, { type: 'section.format', sectionId: section!.id, format: { columnCount: 2, rightToLeft: true } })
  expect(saved(kernel).document.sections[0]).toMatchObject({ columnCount: 2, rightToLeft: true })
})

// The prompt of the field counts as text of the line, although the markup has it in the field code
// and not in a result.
test('what an old letter asks for is shown, and gives way to what is written there', () => {
  const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
  const code = '<w:r><w:instrText xml:space="preserve"> MACROBUTTON  None [Type the name] </w:instrText></w:r>'
  const kernel = openDocument(
    `<w:p><w:r><w:t xml:space="preserve">Dear </w:t></w:r>${mark('begin')}${code}${mark('end')}</w:p>`,
  )
  expect(texts(kernel)).toEqual(['Dear [Type the name]'])
  // Saves anew at each call and reads the main part as text, since the check is about the markup
  // of the field and not about the model.
  const xml = () => new OpenXmlPackage(kernel.save()).load('word/document.xml')!
  run(kernel, { type: 'text.insert', at: { blockId: ids(kernel)[0]!, offset: 0 }, text: 'My ' })
  // Typing before the field changes the paragraph, but the field code must come out character for
  // character as it was.
  expect(xml()).toContain(code)
  // After `My ` the line reads `My Dear [Type the name]`, with the bracket at 8 and the end at 23.
  // Deleting from 9 to 23 leaves the opening bracket, so just a part of the prompt is gone; even
  // so the field has to give way to plain text.
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 9, 0, 23) })
  run(kernel, { type: 'text.insert', at: { blockId: ids(kernel)[0]!, offset: 9 }, text: 'Ann' })
  expect(texts(kernel)).toEqual(['My Dear [Ann'])
  expect(xml()).not.toContain('MACROBUTTON')
})

// The first line gets an index entry, which shows nothing, and the second has a field without a
// result. Neither may be taken for a line that holds field code alone.
test('a line with nothing but an index entry or an empty result is still there when the file is opened again', () => {
  const kernel = openDocument(body('', '<w:p><w:fldSimple w:instr=" TITLE "/></w:p>', 'end'))
  const at = { blockId: ids(kernel)[0]!, offset: 0 }
  run(kernel, { type: 'field.insert', at, field: 'indexEntry', indexMain: 'Word' })
  for (const block of saved(kernel).document.blocks) expect(block).not.toHaveProperty('fieldCodeOnly')
})
