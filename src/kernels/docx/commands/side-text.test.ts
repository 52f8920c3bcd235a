/*
 * Checks that what stands in headers, notes and text boxes outlives changes made there by
 * commands. Each test builds a small document from XML strings, runs commands on its kernel and
 * compares the model. All but the test on fields also save, and then look into the XML or open the
 * bytes in a second kernel, so that reading, changing and writing are tested together. The
 * builders at the top are shared; the larger fixture from `opened` serves the first table of
 * cases.
 */
import { describe, expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import {
  collectBookmarkTargets,
  contentControlText,
  type DocxCommand,
  type DrawingNode,
  type HeaderFooterMarkup,
  headerFooterVariant,
  type ParagraphBlock,
  type RichTextParagraph,
  type WordDocument,
  type WordNote,
} from '@/word/model'
import { body, openDocument, run } from '../document.fixture'
import { WordKernel } from '../word-kernel'

const W = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
const W14 = 'xmlns:w14="http://schemas.microsoft.com/office/word/2010/wordml"'
/**
 * The number comes back in the model as the control's id, a string. The content may be runs or
 * whole paragraphs, depending on where the control is put.
 */
const control = (id: number, properties: string, content: string) =>
  `<w:sdt><w:sdtPr><w:id w:val="${id}"/>${properties}</w:sdtPr><w:sdtContent>${content}</w:sdtContent></w:sdt>`
/**
 * Blanks at the ends, as in "Client: ", count in the expected texts, hence the `preserve`.
 */
const words = (text: string) => `<w:r><w:t xml:space="preserve">${text}</w:t></w:r>`
const list = '<w:dropDownList><w:listItem w:displayText="One" w:value="1"/></w:dropDownList>'
const box = '<w14:checkbox><w14:checked w14:val="0"/></w14:checkbox>'
/**
 * A field with the result that was stored last; the instruction is what the first test looks for
 * after saving.
 */
const chapter = `<w:fldSimple w:instr="STYLEREF 1">${words('Intro')}</w:fldSimple>`
const link = `<w:hyperlink w:anchor="there">${words('link')}</w:hyperlink>`

/**
 * Takes whole paragraphs, not runs, and gives a run that holds the drawing, so it has to be put
 * into a paragraph.
 */
const shape = (text: string) =>
  '<w:r><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><wp:docPr id="1" name="Box"/><a:graphic>' +
  '<a:graphicData uri="http://schemas.microsoft.com/office/word/2010/wordprocessingShape"><wps:wsp><wps:cNvSpPr txBox="1"/>' +
  `<wps:spPr/><wps:txbx><w:txbxContent>${text}</w:txbxContent></wps:txbx><wps:bodyPr/></wps:wsp></a:graphicData></a:graphic></wp:inline></w:drawing></w:r>`

/**
 * Puts a control in each kind of place: in a line beside a link and a field, round two whole
 * paragraphs, in a table cell, and in a text box. Control 5 is missing here because it stands in
 * the note.
 */
const header =
  `<w:p>${words('Client: ')}${control(1, list, words('One'))}${words(' ')}${control(2, box, words('☐'))} ${link}${chapter}</w:p>` +
  control(3, '<w:docPartObj/>', `<w:p>${words('whole')}</w:p><w:p>${words('lines')}</w:p>`) +
  `<w:tbl><w:tr><w:tc><w:p>${control(4, '<w:text/>', words('cell'))}</w:p></w:tc></w:tr></w:tbl>` +
  `<w:p>${shape(`<w:p>${control(6, '<w:text/>', words('boxed'))}</w:p>`)}</w:p>`
const note = `<w:p><w:r><w:footnoteRef/></w:r>${words(' See ')}${control(5, '<w:date/>', words('today'))}</w:p>`

const type = (kind: string) => `application/vnd.openxmlformats-officedocument.wordprocessingml.${kind}+xml`
/**
 * Makes a part with the single footnote 1, so the body of a test has to refer to that id.
 */
const notesOf = (content: string) => ({
  path: 'word/footnotes.xml',
  kind: 'footnotes',
  type: type('footnotes'),
  text: `<w:footnotes ${W}><w:footnote w:id="1">${content}</w:footnote></w:footnotes>`,
})
/**
 * The header stands first in `parts` and is referred to as rId4. In the test on renamed bookmarks
 * the notes come first, and there the header is rId5.
 */
const opened = () =>
  openDocument({
    body: body(`<w:p>${words('a')}<w:r><w:footnoteReference w:id="1"/></w:r></w:p>`),
    section: '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/></w:sectPr>',
    parts: [
      { path: 'word/header1.xml', kind: 'header', type: type('header'), text: `<w:hdr ${W} ${W14}>${header}</w:hdr>` },
      notesOf(note),
    ],
  })

const textsOf = (document: WordDocument) =>
  Object.fromEntries(document.contentControls.map((one) => [one.id, contentControlText(document, one)]))

/**
 * What `opened` says before a command. Control 3 goes round two paragraphs, which are joined by a
 * line break.
 */
const before = { 1: 'One', 2: '☐', 3: 'whole\nlines', 4: 'cell', 5: 'today', 6: 'boxed' }

// Each case gives a command and the texts that it changes. An empty record means that all six
// texts must stay the same, as for commands that set only a title.
test.each<[name: string, command: (document: WordDocument) => DocxCommand, changed: Record<string, string>]>([
  [
    'text typed beside them',
    ({ sections: [section] }) => {
      const lines = headerFooterVariant(section!.header, 'default').content!
      const [first, ...rest] = lines
      // The lines are spread and only one run is put in front, so the controls that the runs and
      // lines name are handed back with them.
      const content = [{ ...first!, runs: [{ text: 'The ' }, ...first!.runs] }, ...rest]
      return { type: 'headerFooter.set', sectionId: section!.id, kind: 'header', content }
    },
    {},
  ],
  [
    'the text of one',
    () => ({ type: 'contentControl.data.set', id: '1', values: [{ kind: 'text', text: 'Two' }] }),
    { 1: 'Two' },
  ],
  [
    'a check box',
    () => ({ type: 'checkBox.update', target: { kind: 'contentControl', id: '2' }, checked: true }),
    { 2: '☒' },
  ],
  [
    'whole paragraphs',
    () => ({ type: 'contentControl.data.set', id: '3', values: [{ kind: 'text', text: 'x\ny\nz' }] }),
    { 3: 'x\ny\nz' },
  ],
  [
    'one in a table',
    () => ({ type: 'contentControl.data.set', id: '4', values: [{ kind: 'text', text: 'b' }] }),
    { 4: 'b' },
  ],
  [
    'one in a note',
    () => ({ type: 'contentControl.data.set', id: '5', values: [{ kind: 'text', text: '1 May' }] }),
    { 5: '1 May' },
  ],
  [
    'one in a text box of a header',
    () => ({ type: 'contentControl.data.set', id: '6', values: [{ kind: 'text', text: 'new' }] }),
    { 6: 'new' },
  ],
  ['a title', () => ({ type: 'contentControl.update', id: '5', title: 'Day' }), {}],
  ['a title in a text box', () => ({ type: 'contentControl.update', id: '6', title: 'Boxed' }), {}],
])('content controls of headers and notes outlive changes there: %s', (_, command, changed) => {
  // The texts are compared three times: before the command, to be sure of the fixture, after it,
  // and once more in a kernel that has read the saved bytes.
  const kernel = opened()
  expect(textsOf(kernel.document)).toEqual(before)
  run(kernel, command(kernel.document))
  const after = { ...before, ...changed }
  expect(textsOf(kernel.document)).toEqual(after)
  const bytes = kernel.save()
  const again = new WordKernel()
  again.open(bytes)
  expect(textsOf(again.document)).toEqual(after)
  // Titles are compared as well, since two of the cases change nothing else.
  const facts = (one: WordDocument) => one.contentControls.map(({ type, title }) => [type, title])
  expect(facts(again.document)).toEqual(facts(kernel.document))
  const saved = new OpenXmlPackage(bytes)
  // The list entry, link and field stand in the header's first line. They must be there after each
  // case, also where the command was for the note.
  expect(saved.load('word/header1.xml')).toContain('w:displayText="One"')
  expect(saved.load('word/header1.xml')).toContain('w:anchor="there"')
  expect(saved.load('word/header1.xml')).toContain('STYLEREF 1')
})

test('a new paragraph of a text box joins the control round the one before it', () => {
  const kernel = openDocument(
    body(`<w:p>${shape(control(1, '<w:text/>', `<w:p>${words('one')}</w:p>`) + `<w:p>${words('end')}</w:p>`)}</w:p>`),
  )
  // Takes the document as an argument and looks the drawing up in its first block, so it holds
  // only for this fixture.
  const boxOf = ({ blocks }: WordDocument) => {
    const [drawing] = (blocks[0] as ParagraphBlock).children as [DrawingNode]
    return { drawingId: drawing.id, element: drawing.elements[0]! }
  }
  const { drawingId, element } = boxOf(kernel.document)
  const [one, end] = element.textBlocks as [ParagraphBlock, ParagraphBlock]
  // The copy goes between the paragraph in the control and the one behind it, so it follows
  // directly on the last line that the control holds. The control's text is then expected to grow
  // from "one" to "one\none".
  const textBlocks = [one, { ...one, id: 'new' }, end]
  run(kernel, { type: 'drawing.element.update', drawingId, elementId: element.id, changes: { textBlocks } })
  const again = new WordKernel()
  again.open(kernel.save())
  for (const { document } of [kernel, again]) expect(textsOf(document)).toEqual({ 1: 'one\none' })
  // Only the paragraph from outside the control is left. With none of its own lines there any
  // more, the control has to go from the list.
  run(kernel, { type: 'drawing.element.update', drawingId, elementId: element.id, changes: { textBlocks: [end] } })
  expect(kernel.document.contentControls).toEqual([])
})

test('new content controls come with the text of a header, note or text box', () => {
  const kernel = openDocument({
    body: body(
      `<w:p>${words('a')}<w:r><w:footnoteReference w:id="1"/></w:r>${shape(`<w:p>${words('b')}</w:p>`)}</w:p>`,
    ),
    parts: [notesOf(`<w:p>${words('See')}</w:p>`)],
  })
  const { sections, footnotes, blocks } = kernel.document
  const drawing = (blocks[0] as ParagraphBlock).children.at(-1) as DrawingNode
  const [line] = drawing.elements[0]!.textBlocks as [ParagraphBlock]
  // What each of the three commands takes along to describe a new control. The text itself refers
  // to it by the same id, in a run for 71 and on a whole line for 72.
  const controlOf = (id: string, title: string, blockId: string) => ({
    contentControls: [{ id, title, blockIds: [blockId], rootBlockIds: [blockId] }],
  })
  const inRun = { text: 'Ann', controls: ['71'] }
  // The three commands run as one list, and each brings a control of another kind of place: a
  // header run, a line of a note, and a block in a text box that exists already.
  run(kernel, [
    {
      type: 'headerFooter.set',
      sectionId: sections[0]!.id,
      kind: 'header',
      content: [{ runs: [{ text: 'For ' }, inRun] }],
      ...controlOf('71', 'Client', 'made'),
    },
    {
      type: 'footnote.edit',
      footnoteId: footnotes[0]!.id,
      body: [{ runs: [{ text: 'Why' }], controls: ['72'] }],
      ...controlOf('72', 'Reason', 'made'),
    },
    {
      type: 'drawing.element.update',
      drawingId: drawing.id,
      elementId: drawing.elements[0]!.id,
      changes: { textBlocks: [line] },
      ...controlOf('73', 'Box', line.id),
    },
  ])
  // Saved before control 74 is made. That one is unwrapped again below, so in the end both kernels
  // must show the same three controls.
  const again = new WordKernel()
  again.open(kernel.save())
  // Text that only gets a control round it hasn't changed.
  const body72 = [{ runs: [{ text: 'Why', controls: ['74'] }], controls: ['72'] }]
  const command = { type: 'footnote.edit', footnoteId: footnotes[0]!.id, body: body72 } as const
  // Runs with tracking on, where a change of words would leave a revision.
  run(kernel, { ...command, ...controlOf('74', 'Word', 'made') }, { intents: [{ tracked: true }] })
  expect(kernel.document.revisions).toEqual([])
  run(kernel, { type: 'contentControl.unwrap', id: '74' })
  for (const { document } of [kernel, again]) {
    expect(textsOf(document)).toEqual({ 71: 'Ann', 72: 'Why', 73: 'b' })
    // Compared as sets, because the order of the controls may differ between the two kernels.
    expect(new Set(document.contentControls.map(({ title }) => title))).toEqual(new Set(['Client', 'Reason', 'Box']))
  }
})

test('links that are made in notes and text boxes lead out of the part that they stand in, and look like links', () => {
  const kernel = openDocument({
    body: body(
      `<w:p>${words('a')}<w:r><w:footnoteReference w:id="1"/></w:r>${shape(`<w:p>${words('b')}</w:p>`)}</w:p>`,
    ),
    parts: [notesOf(`<w:p>${words('See')}</w:p>`)],
  })
  const format = { characterStyleId: 'Hyperlink' }
  // Two runs with one address but different looks. They have to be saved as a single link, which
  // the count of hyperlink elements below checks.
  const linked = (url: string) => [
    { text: 'See ', format, hyperlink: { url } },
    { text: 'here', format: { ...format, bold: true }, hyperlink: { url } },
  ]
  const footnoteId = kernel.document.footnotes[0]!.id
  // The words are written first, without tracking. The tracked edit that follows then changes only
  // links and looks, and must leave no revision.
  run(kernel, { type: 'footnote.edit', footnoteId, text: 'See here' })
  const tracked = { intents: [{ tracked: true }] }
  run(kernel, { type: 'footnote.edit', footnoteId, body: [{ runs: linked('https://note.example/') }] }, tracked)
  expect(kernel.document.revisions).toEqual([])
  // The runs merely name the style. A link looks like one only if the document has that style,
  // with its underline.
  const style = () => kernel.document.styles.find(({ id }) => id === 'Hyperlink')?.textFormat?.underline
  expect(style()).toBe('single')
  const drawing = (kernel.document.blocks[0] as ParagraphBlock).children.at(-1) as DrawingNode
  const [element] = drawing.elements
  const [line] = element!.textBlocks as [ParagraphBlock]
  const link = { id: 'link', type: 'hyperlink', url: 'https://box.example/', children: line.children } as const
  const changes = { textBlocks: [{ ...line, children: [link] }] }
  run(kernel, { type: 'drawing.element.update', drawingId: drawing.id, elementId: element!.id, changes })
  const saved = new OpenXmlPackage(kernel.save())
  // Relationships belong to the part that uses them: the note's link stands beside the notes,
  // while that of the text box, which lies in the body, stands beside the document.
  expect(saved.load('word/_rels/footnotes.xml.rels')).toContain('Target="https://note.example/"')
  expect(saved.load('word/footnotes.xml')!.match(/<w:hyperlink /g)).toHaveLength(1)
  expect(saved.load('word/_rels/document.xml.rels')).toContain('Target="https://box.example/"')
})

test('pictures in a note are read, stay when its words change, and are saved with those that come in', () => {
  const picture = (id: string) =>
    '<w:r><w:drawing><wp:inline><wp:extent cx="900000" cy="900000"/><wp:docPr id="1" name="Map"/><a:graphic>' +
    '<a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/picture"><pic:pic><pic:blipFill>' +
    `<a:blip r:embed="${id}"/></pic:blipFill><pic:spPr/></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r>`
  const kernel = openDocument({
    body: body(`<w:p>${words('a')}<w:r><w:footnoteReference w:id="1"/></w:r></w:p>`),
    parts: [notesOf(`<w:p><w:r><w:footnoteRef/></w:r>${words(' See ')}${picture('rId7')}</w:p>`)],
  })
  const footnoteId = kernel.document.footnotes[0]!.id
  const src = 'data:image/png;base64,iVBORw0KGgo='
  const photo = {
    id: 'photo',
    type: 'inlinePicture',
    name: 'Kiln',
    src,
    widthPx: 20,
    heightPx: 10,
    wrap: 'inline',
  } as const
  // Shows a picture as its name and the part that it was found in, and other runs as their text.
  const shown = ({ document }: WordKernel) =>
    document.footnotes[0]!.body!.map(({ runs }) =>
      runs.map(({ text, ...run }) =>
        run.type === 'object' && run.node.type === 'inlinePicture' ? [run.node.name, run.node.partPath] : text,
      ),
    )
  const map = ['Map', 'word/footnotes.xml']
  expect(shown(kernel)).toEqual([['See ', map]])
  // The command gives only words, so the old ones are exchanged while the picture behind them
  // stays.
  run(kernel, { type: 'footnote.edit', footnoteId, text: 'Look at ' })
  expect(shown(kernel)).toEqual([['Look at ', map]])
  // Read after the edit, so that the runs handed back below include the picture and the new words.
  const [line] = kernel.document.footnotes[0]!.body!
  const runs = [...line!.runs, { type: 'object', text: '', node: photo } as const]
  run(kernel, { type: 'footnote.edit', footnoteId, body: [{ ...line!, runs }] })
  const saved = kernel.save()
  // The new picture's relationship must be that of the notes part. The number in the file name is
  // left open.
  expect(new OpenXmlPackage(saved).load('word/_rels/footnotes.xml.rels')).toMatch(
    /image" Target="media\/image\d*\.png"/,
  )
  const again = new WordKernel()
  again.open(saved)
  // After reopening, the added picture names the notes as its part, just as the one that was there
  // from the start.
  expect(shown(again)).toEqual([['Look at ', map, ['Kiln', 'word/footnotes.xml']]])
})

test('equations of notes and headers outlive what is written beside them', () => {
  const math = 'xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"'
  const part = (letter: string) => `<m:r><m:t>${letter}</m:t></m:r>`
  // A fraction, a over b. In plain text it reads "a/b", so the words alone can't tell whether the
  // structure was kept.
  const half = `<m:oMath ${math}><m:f><m:num>${part('a')}</m:num><m:den>${part('b')}</m:den></m:f></m:oMath>`
  const kernel = openDocument({
    body: body(`<w:p>${words('a')}<w:r><w:footnoteReference w:id="1"/></w:r></w:p>`),
    section: '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/></w:sectPr>',
    parts: [
      {
        path: 'word/header1.xml',
        kind: 'header',
        type: type('header'),
        text: `<w:hdr ${W}><w:p>${words('h')}${half}</w:p></w:hdr>`,
      },
      notesOf(`<w:p><w:r><w:footnoteRef/></w:r>${words(' See ')}${half}</w:p>`),
    ],
  })
  const { footnotes, sections } = kernel.document
  const [note] = footnotes
  expect(note!.text).toBe('See a/b')
  const [line] = note!.body!
  // The note gets words behind the equation and the header gets some before it, so both sides are
  // tried.
  const runs = [...line!.runs, { text: ' here' }]
  run(kernel, { type: 'footnote.edit', footnoteId: note!.id, body: [{ ...line!, runs }] })
  const [first] = headerFooterVariant(sections[0]!.header, 'default').content!
  const content = [{ ...first!, runs: [{ text: 'The ' }, ...first!.runs] }]
  run(kernel, { type: 'headerFooter.set', sectionId: sections[0]!.id, kind: 'header', content })
  const saved = new OpenXmlPackage(kernel.save())
  // Numerator and denominator must still be elements of their own, in this order; an equation
  // saved as its plain text would fail here.
  for (const path of ['word/footnotes.xml', 'word/header1.xml']) expect(saved.load(path)).toMatch(/<m:num>.*a.*<m:den>/)
})

test('a bookmark that gets another name keeps the links and fields of headers, notes and text boxes', () => {
  // The bookmark's name stands in the field's instruction here and in the anchor of `link`, so a
  // rename has to reach both.
  const reference = `<w:fldSimple w:instr="REF there \\h">${words('a')}</w:fldSimple>`
  const kernel = openDocument({
    body: body(
      '<w:p><w:bookmarkStart w:id="1" w:name="there"/>' +
        `${words('a')}<w:bookmarkEnd w:id="1"/><w:r><w:footnoteReference w:id="1"/></w:r>${shape(`<w:p>${link}</w:p>`)}</w:p>`,
    ),
    section: '<w:sectPr><w:headerReference w:type="default" r:id="rId5"/></w:sectPr>',
    parts: [
      notesOf(`<w:p>${link}${reference}</w:p>`),
      {
        path: 'word/header1.xml',
        kind: 'header',
        type: type('header'),
        text: `<w:hdr ${W}><w:p>${link}${reference}</w:p></w:hdr>`,
      },
    ],
  })
  const links = () =>
    collectBookmarkTargets(kernel.document).map(({ name, dependencies }) => [name, dependencies.length])
  // The count matters only in that it is the same before and after the rename, when just the name
  // differs.
  expect(links()).toEqual([['there', 2]])
  run(kernel, { type: 'bookmark.rename', name: 'there', newName: 'here' })
  expect(links()).toEqual([['here', 2]])
  const saved = new OpenXmlPackage(kernel.save())
  // The document is in the list for its text box and for the bookmark itself. That the old name is
  // nowhere covers anchors, instructions and the bookmark's start.
  for (const part of ['footnotes', 'document', 'header1']) {
    expect(saved.load(`word/${part}.xml`)).toContain('w:anchor="here"')
    expect(saved.load(`word/${part}.xml`)).not.toContain('there')
  }
})

test('bookmarks in a header and a note stay round their words when the line is changed', () => {
  // The bookmark goes round the middle word only, so that a mark which moves to either side shows.
  // Note and header get the same line.
  const line = `<w:p>${words('See ')}<w:bookmarkStart w:id="7" w:name="here"/>${words('this')}<w:bookmarkEnd w:id="7"/>${words(' now')}</w:p>`
  const header = { path: 'word/header1.xml', kind: 'header', type: type('header'), text: `<w:hdr ${W}>${line}</w:hdr>` }
  const kernel = openDocument({
    body: `<w:p>${words('a')}<w:r><w:footnoteReference w:id="1"/></w:r></w:p>`,
    section: '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/></w:sectPr>',
    parts: [header, notesOf(line)],
  })
  const { footnotes, sections } = kernel.document
  // Everything but the runs is handed back unchanged, so the edit is nothing more than one run
  // added at the end.
  const [{ runs, ...look }] = footnotes[0]!.body as [RichTextParagraph]
  run(kernel, {
    type: 'footnote.edit',
    footnoteId: footnotes[0]!.id,
    body: [{ ...look, runs: [...runs, { text: ' and then' }] }],
  })
  const [{ runs: given, ...rest }] = sections[0]!.header!.content as [HeaderFooterMarkup]
  const content = [{ ...rest, runs: [...given, { type: 'text' as const, text: ' and then' }] }]
  run(kernel, { type: 'headerFooter.set', sectionId: sections[0]!.id, kind: 'header', content })
  const saved = new OpenXmlPackage(kernel.save())
  for (const part of ['footnotes', 'header1']) {
    const xml = saved.load(`word/${part}.xml`)!
    expect(xml).toContain('and then')
    // Start and end mark must stand directly at "this", with no other word between them.
    expect(xml).toMatch(/w:name="here"\/>(?:<w:r>)?<w:t>this<\/w:t><\/w:r><w:bookmarkEnd/)
  }
})

test('fields in notes and headers are updated with those of the text', () => {
  // Each field starts with the result "old", so a text that still says so shows which fields
  // weren't given another.
  const field = (code: string) => `<w:fldSimple w:instr="${code}">${words('old')}</w:fldSimple>`
  const noted = (id: number) => `<w:r><w:footnoteReference w:id="${id}"/></w:r>`
  const cell = `<w:tbl><w:tr><w:tc><w:p>${field('TITLE')}${field('PAGE')}</w:p></w:tc></w:tr></w:tbl>`
  // The bookmark goes round the reference to note 2, in the second paragraph of the body, and
  // `NOTEREF` in note 1 asks for the number of that note.
  const marked = `<w:bookmarkStart w:id="7" w:name="_Ref1"/>${noted(2)}<w:bookmarkEnd w:id="7"/>`
  const notes = `<w:footnote w:id="1"><w:p>${words('See note ')}${field('NOTEREF _Ref1 \\h')}${words(', ')}${field('NOTEREF _Ref1 \\p')}</w:p></w:footnote>`
  const kernel = openDocument({
    body: `<w:p>${words('a')}${noted(1)}</w:p><w:p>${words('b')}${marked}</w:p>`,
    section: '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/></w:sectPr>',
    parts: [
      {
        path: 'word/header1.xml',
        kind: 'header',
        type: type('header'),
        text: `<w:hdr ${W}><w:p>${field('TITLE')}${words(' ')}${field('STYLEREF 1')}</w:p>${cell}<w:p>${shape(`<w:p>${field('TITLE')}</w:p>`)}</w:p></w:hdr>`,
      },
      {
        ...notesOf(''),
        text: `<w:footnotes ${W}>${notes}<w:footnote w:id="2"><w:p>${words('two')}</w:p></w:footnote></w:footnotes>`,
      },
    ],
  })
  // The title is set first, as the update that follows in the same list needs it for `TITLE`.
  run(kernel, [{ type: 'document.property.set', name: 'Title', value: 'Report' }, { type: 'field.updateAll' }])
  // The first field gives the number alone. With `\p` it also tells the direction: the bookmark
  // stands in a later paragraph than note 1, hence "below".
  expect(kernel.document.footnotes.map(({ text }) => text)).toEqual(['See note 2, 2 below', 'two'])
  const { text, content } = headerFooterVariant(kernel.document.sections[0]!.header, 'default')
  // `TITLE` is updated in the line and in the cell, while `STYLEREF` and `PAGE` keep "old". The
  // text box counts as one object character.
  expect(text).toBe('Report old\nReportold\n\uFFFC')
  const part = content![0]!.partPath!
  // "Report old" has 10 characters and the line break one, so the cell begins at 11, and the 6
  // letters of "Report" end at 17.
  const place = { part, start: 11, end: 17, expectedText: 'Report' }
  run(kernel, { type: 'headerFooter.text.replace', ...place, replacement: 'Offer' })
  const changed = headerFooterVariant(kernel.document.sections[0]!.header, 'default')
  expect(changed.text).toBe('Report old\nOfferold\n\uFFFC')
  // `content` was read before the replacement, and its third line holds the text box, whose title
  // field must have been updated too.
  expect(JSON.stringify(content![2])).toContain('"text":"Report"')
})

// Rejecting brings back the deleted link and drops "two". Accepting does the reverse, and the two
// blanks in "See  onetwo" are those that stood on either side of the link.
test.each([
  ['rejected', 'revision.reject', 'See the link one end'],
  ['accepted', 'revision.accept', 'See  onetwo end'],
] as const)('changes inside of a link or a control of a header are %s with the others', (_, decision, text) => {
  // Deleted words stand in `w:delText` in the file, inserted ones in ordinary text.
  const changed = (kind: 'ins' | 'del', id: number, letters: string) =>
    `<w:${kind} w:id="${id}" w:author="Bob">${kind === 'del' ? `<w:r><w:delText>${letters}</w:delText></w:r>` : words(letters)}</w:${kind}>`
  const line =
    words('See ') +
    `<w:hyperlink w:anchor="there">${changed('del', 5, 'the link')}</w:hyperlink>${words(' ')}` +
    control(8, '<w:text/>', words('one') + changed('ins', 6, 'two')) +
    words(' end')
  const kernel = openDocument({
    body: body('a'),
    section: '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/></w:sectPr>',
    parts: [
      {
        path: 'word/header1.xml',
        kind: 'header',
        type: type('header'),
        text: `<w:hdr ${W} ${W14}><w:p>${line}</w:p></w:hdr>`,
      },
    ],
  })
  // Also after something else of the line was changed and saved.
  const [section] = kernel.document.sections
  const content = headerFooterVariant(section!.header, 'default').content!
  const more = content.map((one) => ({ ...one, runs: [...one.runs, { text: '!' }] }))
  run(kernel, { type: 'headerFooter.set', sectionId: section!.id, kind: 'header', content: more })
  const again = new WordKernel()
  again.open(kernel.save())
  for (const one of [kernel, again]) {
    // The "!" was added without tracking, so there are still just the two changes from the file,
    // before and after saving.
    expect(one.document.revisions).toHaveLength(2)
    run(one, { type: decision })
    expect(headerFooterVariant(one.document.sections[0]!.header, 'default').text).toBe(`${text}!`)
  }
})

test('words of headers and notes keep looks that no format tells when their line is changed', () => {
  // A theme font, embossing, a theme colour and an emphasis mark, in the order in which the saved
  // XML is compared.
  const looks =
    '<w:rFonts w:asciiTheme="minorHAnsi"/><w:emboss/><w:color w:val="4472C4" w:themeColor="accent1"/><w:em w:val="dot"/>'
  const styled = `<w:r><w:rPr>${looks}</w:rPr><w:t>styled</w:t></w:r>`
  const kernel = openDocument({
    body: body(`<w:p>${words('a')}<w:r><w:footnoteReference w:id="1"/></w:r></w:p>`),
    section: '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/></w:sectPr>',
    parts: [
      {
        path: 'word/header1.xml',
        kind: 'header',
        type: type('header'),
        text: `<w:hdr ${W}><w:p>${words('plain ')}${styled}</w:p></w:hdr>`,
      },
      notesOf(`<w:p><w:r><w:footnoteRef/></w:r>${words(' plain ')}${styled}</w:p>`),
    ],
  })
  const { sections, footnotes } = kernel.document
  const [note] = footnotes
  // Copies the runs and changes only the one that says "styled", in its words and its colour. The
  // new colour is one without a theme.
  const change = <Run extends { readonly text?: string; readonly format?: object }>(runs: readonly Run[]) =>
    runs.map((run) =>
      run.text === 'styled' ? { ...run, text: 'red', format: { ...run.format, color: 'FF0000' } } : run,
    )
  // The old runs are followed by the changed copies, so the saved line shows both what was left
  // alone and what was changed.
  const twice = <Run>(runs: readonly Run[], changed: readonly Run[]) => [...runs, ...changed]
  const [line] = note!.body!
  run(kernel, {
    type: 'footnote.edit',
    footnoteId: note!.id,
    body: [{ ...line!, runs: twice(line!.runs, change(line!.runs)) }],
  })
  const [own] = sections[0]!.header!.content!
  const content = [
    { ...own!, runs: twice(own!.runs, change(own!.runs as { text: string }[]) as HeaderFooterMarkup['runs']) },
  ]
  run(kernel, { type: 'headerFooter.set', sectionId: sections[0]!.id, kind: 'header', content })
  const saved = new OpenXmlPackage(kernel.save())
  for (const part of ['footnotes', 'header1']) {
    const xml = saved.load(`word/${part}.xml`)!
    expect(xml).toContain(`<w:rPr>${looks}</w:rPr><w:t>styled</w:t>`)
    // Only the colour may differ, and the theme colour has to go with it; font, embossing and
    // emphasis mark stay on the changed word.
    expect(xml).toContain(`<w:rPr>${looks.replace('4472C4" w:themeColor="accent1', 'FF0000')}</w:rPr><w:t>red</w:t>`)
  }
})

test('words of headers and notes keep their phonetic guide when their line is changed', () => {
  // The reading stands in `w:rt` and the words themselves in `w:rubyBase`.
  const guide = `<w:ruby><w:rubyPr><w:hps w:val="10"/></w:rubyPr><w:rt>${words('とうきょう')}</w:rt><w:rubyBase>${words('東京')}</w:rubyBase></w:ruby>`
  const line = `<w:p>${words('in ')}<w:r>${guide}</w:r></w:p>`
  const header = { path: 'word/header1.xml', kind: 'header', type: type('header'), text: `<w:hdr ${W}>${line}</w:hdr>` }
  const kernel = openDocument({
    body: body(`<w:p>${words('a')}<w:r><w:footnoteReference w:id="1"/></w:r></w:p>`),
    section: '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/></w:sectPr>',
    parts: [header, notesOf(line)],
  })
  const { sections, footnotes } = kernel.document
  const [note, { id: sectionId, header: record }] = [footnotes[0]!, sections[0]!]
  // Only the base counts as text; the reading above it isn't part of the line.
  expect([note.text, record!.text]).toEqual(['in 東京', 'in 東京'])
  const [own, noted] = [record!.content![0]!, note.body![0]!]
  run(kernel, [
    { type: 'footnote.edit', footnoteId: note.id, body: [{ ...noted, runs: [...noted.runs, { text: ' now' }] }] },
    {
      type: 'headerFooter.set',
      sectionId,
      kind: 'header',
      content: [{ ...own, runs: [...own.runs, { text: ' now' }] }],
    },
  ])
  const saved = new OpenXmlPackage(kernel.save())
  for (const part of ['footnotes', 'header1']) {
    // Compared with the very XML that was read, so the size of the reading has to be kept as well.
    expect(saved.load(`word/${part}.xml`)).toContain(guide)
    expect(saved.load(`word/${part}.xml`)).toContain(' now')
  }
})

describe('tables in notes', () => {
  const cell = (text: string) =>
    `<w:tc><w:tcPr><w:vMerge w:val="restart"/><w:shd w:val="clear" w:fill="FFEE00"/></w:tcPr><w:p>${words(text)}</w:p></w:tc>`
  // A second row that only continues the merged cells of the first. Its cells aren't lines of the
  // note's body, which is why `shown` lists two cells and not four.
  const merged =
    '<w:tr><w:tc><w:tcPr><w:vMerge/></w:tcPr><w:p/></w:tc><w:tc><w:tcPr><w:vMerge/></w:tcPr><w:p/></w:tc></w:tr>'
  // The caption, like the shading of the cells, isn't handed back by the commands below, so it
  // tells whether the table itself was kept.
  const grid = `<w:tbl><w:tblPr><w:tblCaption w:val="Depths"/></w:tblPr><w:tr>${cell('Q1')}${cell('4 m')}</w:tr>${merged}</w:tbl>`
  const noted = () => {
    const kernel = openDocument({
      body: body(`<w:p>${words('a')}<w:r><w:footnoteReference w:id="1"/></w:r></w:p>`),
      parts: [
        notesOf(
          `<w:p><w:r><w:footnoteRef/></w:r>${words(' Depths')}</w:p>${grid}<w:p w:rsidP="00AA">${words('End')}</w:p>`,
        ),
      ],
    })
    return { kernel, note: kernel.document.footnotes[0]! }
  }
  /** What stands in the note, cells in brackets. */
  const shown = ({ footnotes }: WordDocument) =>
    footnotes[0]!.body!.map(({ runs, cells }) => (cells ? `[${runs[0]?.text ?? ''}]` : (runs[0]?.text ?? ''))).join(' ')
  // Saves once and gives both views of the result: the XML of the notes and the document as a
  // second kernel reads it.
  const written = (kernel: WordKernel) => {
    const saved = kernel.save()
    const again = new WordKernel()
    again.open(saved)
    return { xml: new OpenXmlPackage(saved).load('word/footnotes.xml')!, again: again.document }
  }

  // Each change gets the four lines of the body by position: a paragraph, two cells and the last
  // paragraph. A line that spreads a cell's line stays in the table, while one made anew is an
  // ordinary paragraph.
  test.each<[string, string, (body: readonly RichTextParagraph[]) => readonly RichTextParagraph[]]>([
    [
      'a cell says something else',
      'Depths [Q1] [5 m] End',
      ([a, b, c, d]) => [a!, b!, { ...c!, runs: [{ text: '5 m' }] }, d!],
    ],
    [
      'a line comes in below it',
      'Depths [Q1] [4 m] New End',
      ([a, b, c, d]) => [a!, b!, c!, { runs: [{ text: 'New' }] }, d!],
    ],
    [
      'a cell is taken apart',
      'Depths [Q1] [4] [m] End',
      ([a, b, c, d]) => [a!, b!, ...['4', 'm'].map((text) => ({ ...c!, runs: [{ text }] })), d!],
    ],
    ['it is taken out', 'Depths End', ([a, , , d]) => [a!, d!]],
  ])('stay as people leave them: %s', (_, expected, change) => {
    const {
      kernel,
      note: { id: footnoteId, body: lines },
    } = noted()
    expect(shown(kernel.document)).toBe('Depths [Q1] [4 m] End')
    run(kernel, { type: 'footnote.edit', footnoteId, body: change(lines!) })
    expect(shown(kernel.document)).toBe(expected)
    const { xml, again } = written(kernel)
    expect(shown(again)).toBe(expected)
    // Caption and shading must be there exactly when a cell is expected, so taking out the cells'
    // lines has to take out the table too.
    expect(xml.includes('w:tblCaption') && xml.includes('FFEE00')).toBe(expected.includes('['))
    // The last paragraph is handed back unchanged in each case and must keep its own attributes.
    expect(xml).toContain('w:rsidP="00AA"')
  })

  test('the number of a note keeps its look, and its place in a note that begins with a table', () => {
    // The note's number stands in the first cell here and not in a paragraph, and has a style of
    // its own.
    const number = '<w:r><w:rPr><w:rStyle w:val="Mark"/></w:rPr><w:footnoteRef/></w:r>'
    const kernel = openDocument({
      body: body(`<w:p>${words('a')}<w:r><w:footnoteReference w:id="1"/></w:r></w:p>`),
      parts: [notesOf(`<w:tbl><w:tr><w:tc><w:p>${number}${words(' Q1')}</w:p></w:tc></w:tr></w:tbl><w:p/>`)],
    })
    const [{ id: footnoteId, body: lines }] = kernel.document.footnotes as [WordNote]
    // The new runs speak only of text. The number isn't among them and has to be kept from what
    // the note held.
    run(kernel, {
      type: 'footnote.edit',
      footnoteId,
      body: lines!.map((line) => ({ ...line, runs: [{ text: 'Q2' }] })),
    })
    // Number, style and new words must all lie in the cell, with the number before the words.
    expect(written(kernel).xml).toMatch(/<w:tc>.*<w:rStyle w:val="Mark"\/><\/w:rPr><w:footnoteRef\/>.*Q2.*<\/w:tc>/)
  })

  test('words that come without them go into the cells', () => {
    const {
      kernel,
      note: { id: footnoteId },
    } = noted()
    // Lines of plain text are matched with the body's lines in order, so the third one, "6 m",
    // lands in the second cell and no new paragraph is made.
    run(kernel, { type: 'footnote.edit', footnoteId, text: 'Depths\nQ1\n6 m\nEnd' })
    expect(shown(written(kernel).again)).toBe('Depths [Q1] [6 m] End')
  })
})
