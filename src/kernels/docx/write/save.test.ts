/*
 * Runs commands on Word documents, saves them and checks the bytes that come out. Most tests take
 * one path: openDocument makes a kernel from body markup, run applies commands, and save returns a
 * package. The result is then either opened in another kernel, so that two models can be compared,
 * or searched as XML text through OpenXmlPackage. Where a test needs a package with markup or
 * parts of its own, PackageEditor changes a saved one, which is then opened. Commands name their
 * targets by id, so ids are read from the very kernel that will run the command.
 */
import { expect, test } from 'vitest'
import { finish } from '@/kernels/frame'
import { assertOfficePackageIntegrity, OpenXmlPackage, PackageEditor, readZip, withRenamedParts } from '@/ooxml'
import {
  type DocxCommand,
  paragraphsOf,
  type PictureNode,
  type TableBlock,
  type WordComment,
  type WordDocument,
} from '@/word/model'
import { body, ids, openDocument, range, run } from '../document.fixture'
import { WordKernel } from '../word-kernel'
import { auditReview } from './review-audit'

/**
 * Both ends are anchored, so a key must fit as a whole: `revision` is left out, `revisions` is
 * compared. `.*inkedToPrevious` lacks its first letter to fit `linkedToPrevious` as well as longer
 * names that end in `LinkedToPrevious`. A key added here is ignored at any depth, so the
 * round-trip cases below would no longer notice its loss.
 */
const NAMES =
  /^(id|revisionId|commentId|source.*|relationshipId|partPath|durableId|range|footnoteId|endnoteId|blockId|blockIds|rootBlockIds|inlineNodeId|contentControlId|noteId|revision|modified|builtIn|ast|mathMl|ooxml|dirty|LastSaved.*|.*inkedToPrevious|includePageNumber|width|styleOptions|__docxTableDefaultKeys)$/

/** What a document says, without names that the package chooses and without what means nothing. */
function content(value: unknown): unknown {
  // Items of a list stay even when nothing is left of them, so length and order still count: `[{
  // id: 'a' }]` becomes `[{}]`, which differs from `[]`.
  if (Array.isArray(value)) return value.map(content)
  if (typeof value !== 'object' || value === null) return value
  // Members are reduced before they are judged, so emptiness moves upwards: `{ format: { id: 'x',
  // bold: false } }` first gets an empty `format` and then loses it.
  const members = Object.entries(value).flatMap(([key, one]) => {
    const said = NAMES.test(key) ? undefined : content(one)
    // A flag that is false equals one that is absent, and an empty object or list equals none at
    // all. The number 0 and an empty string do say something and stay.
    const isNothing =
      said === undefined || said === false || (typeof said === 'object' && Object.keys(said!).length === 0)
    return isNothing ? [] : [[key, said]]
  })
  return Object.fromEntries(members)
}

/**
 * Ids are looked up at the time of the call, so the paragraph index refers to the document as it
 * is then. An index past the last paragraph gives an undefined `blockId`, which the `!` hides from
 * the type checker.
 */
const at = (kernel: WordKernel, paragraph: number, offset: number) => ({ blockId: ids(kernel)[paragraph]!, offset })
const style = {
  id: 'Clause',
  name: 'Clause',
  basedOn: 'Normal',
  paragraphFormat: { spaceAfterPt: 6 },
  textFormat: { italic: true },
  quickStyle: true,
}
const settings = '<w:defaultTabStop w:val="720"/>'
/**
 * Normal has to exist here: the style Clause is based on it, and the test of field marks refers to
 * it by name. The default language en-US gives the language case something to replace.
 */
const styles =
  '<w:docDefaults><w:rPrDefault><w:rPr><w:sz w:val="22"/><w:lang w:val="en-US"/></w:rPr></w:rPrDefault></w:docDefaults>' +
  '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:qFormat/></w:style>'

type Part = keyof WordDocument
/**
 * Only the listed parts of the document are compared, so a new case must name each part that its
 * commands touch. `make` gets the open kernel because ids are not known before. It runs once,
 * ahead of the commands, so a later command in a list can't use an id that an earlier one creates.
 */
const cases: [name: string, parts: Part[], make: (kernel: WordKernel) => DocxCommand | DocxCommand[]][] = [
  [
    'a new style',
    ['styles', 'blocks'],
    (k) => [
      { type: 'style.set', style },
      { type: 'paragraph.format', blockIds: [ids(k)[0]!], format: { styleId: 'Clause' } },
    ],
  ],
  [
    'a changed style',
    ['styles'],
    (k) => ({
      type: 'style.set',
      style: { ...k.document.styles[0]!, textFormat: { ...k.document.styles[0]!.textFormat, fontSizePt: 14 } },
    }),
  ],
  [
    'a list',
    ['numberingDefinitions', 'blocks'],
    (k) => ({ type: 'paragraph.format', blockIds: ids(k).slice(0, 2), format: { listType: 'multilevel' } }),
  ],
  ['a language', ['metadata', 'styles'], () => ({ type: 'document.language.set', language: 'de-DE' })],
  [
    'properties',
    ['documentProperties', 'documentPropertyMetadata'],
    () => [
      { type: 'document.title.set', title: 'A & B' },
      { type: 'document.property.set', name: 'Client', value: 'Ann' },
      { type: 'document.property.set', name: 'Company', value: 'Harbour' },
    ],
  ],
  [
    'protection and tracking',
    ['documentProtection', 'trackChanges', 'settings'],
    () => [
      { type: 'document.protection.set', protection: { mode: 'forms', enforcement: true } },
      { type: 'tracking.set', enabled: true, trackMoves: false },
    ],
  ],
  [
    'sections with headers',
    ['sections', 'blocks'],
    (k) => [
      { type: 'section.insert', afterBlockId: ids(k)[0]!, sectionType: 'continuous' },
      { type: 'headerFooter.set', sectionId: k.document.sections[0]!.id, kind: 'header', text: 'Page {{PAGE}}' },
    ],
  ],
  [
    'notes',
    ['footnotes', 'endnotes', 'blocks'],
    (k) => [
      { type: 'footnote.add', at: at(k, 0, 2), text: 'Note' },
      { type: 'endnote.add', at: at(k, 1, 0), text: 'End' },
    ],
  ],
  [
    'note settings',
    ['settings'],
    () => ({
      type: 'note.separator.set',
      kind: 'footnote',
      part: 'separator',
      content: { line: false, paragraphs: [{ runs: [{ text: '***', format: {} }] }] },
    }),
  ],
  ['comments', ['comments', 'blocks'], (k) => ({ type: 'comment.add', range: range(k, 0, 1, 1, 2), text: 'Why?' })],
  [
    'a table',
    ['blocks'],
    (k) => ({
      type: 'table.insert',
      at: at(k, 0, 0),
      rows: 2,
      columns: 2,
      values: [
        ['a', 'b'],
        ['c', 'd'],
      ],
    }),
  ],
  [
    'a control',
    ['contentControls', 'blocks'],
    (k) => ({ type: 'contentControl.insert', blockIds: ids(k).slice(0, 2), title: 'Parties', tag: 'p' }),
  ],
  [
    'an equation',
    ['blocks'],
    (k) => ({ type: 'math.insert', at: at(k, 0, 1), input: { kind: 'linear', text: 'a/b' } }),
  ],
]

// The model in memory after the commands is the measure, and the reopened file must say the same.
// A command that did nothing at all would therefore pass: these cases test saving, not the
// commands.
test.each(cases)('%s: what is saved is read again', (_name, parts, make) => {
  const kernel = openDocument({ body: body('One two', 'three', 'four'), styles, settings })
  // A case may return one command or a list; wrapping and flattening makes a list of both.
  const commands = [make(kernel)].flat()
  // There is one intent for each command, by position. Untracked edits change the document itself,
  // so the compared parts don't fill with revisions.
  run(kernel, commands, { intents: commands.map(() => ({ tracked: false })) })
  const again = new WordKernel()
  again.open(kernel.save())
  // The name of the part is given as the message, so a failure tells which of several parts
  // differs.
  for (const part of parts) expect(content(again.document[part]), part).toEqual(content(kernel.document[part]))
})

// Work done ahead of a save may not show in the result. Both kernels get the same content and the
// same edit, and only one of them has prepared.
test('a prepared save gives the same bytes', () => {
  // The document is this long so that one millisecond doesn't suffice to prepare it, which the
  // check of `steps` relies on.
  const content = body(...Array.from({ length: 4000 }, (_, k) => `Paragraph ${k} with some words`))
  const [prepared, plain] = [openDocument(content), openDocument(content)]
  const prepare = () => prepared.operations.prepareSave!({ milliseconds: 1 }) as { readonly isReady: boolean }
  let steps = 1
  // The count starts at 1 to include the call that reports readiness: two calls that are not ready
  // and a third that is give 3.
  while (!prepare().isReady) steps++
  // The edit comes after the preparation on purpose. It touches a paragraph in the middle, so what
  // was prepared for it is out of date and must not reach the file.
  for (const kernel of [prepared, plain]) {
    run(kernel, { type: 'text.insert', at: { blockId: ids(kernel)[2000]!, offset: 0 }, text: 'x' })
  }
  // Guards the test itself: if the preparation were done in one step, stopping and going on would
  // not have been tried.
  expect(steps).toBeGreaterThan(1)
  expect(prepared.save()).toEqual(plain.save())
})

// `w:lang` holds separate languages for Latin, East Asian and right-to-left text. Arabic has to go
// to `w:bidi` and Japanese to `w:eastAsia`, and reading must find the language there again.
test.each([
  ['ar-SA', 'w:bidi="ar-SA"'],
  ['ja-JP', 'w:eastAsia="ja-JP"'],
])('%s is the language of its own letters', (language, expected) => {
  const kernel = openDocument(body('One'))
  run(kernel, { type: 'document.language.set', language })
  const saved = kernel.save()
  // The text is cut at the end of the defaults, so a language that is set in a style further down
  // can't satisfy the check.
  const defaults = new OpenXmlPackage(saved).load('word/styles.xml')!.split('</w:docDefaults>')[0]
  expect(defaults).toContain(expected)
  kernel.open(saved)
  expect(kernel.document.metadata.language).toBe(language)
})

test('a changed style keeps what it held, in the order that the format demands', () => {
  // This is the order in which the schema wants the children of a style. `w:rPr` is not in the
  // heading below: the command brings it in, and it belongs after `w:rsid`.
  const held = ['w:name', 'w:aliases', 'w:basedOn', 'w:uiPriority', 'w:qFormat', 'w:rsid', 'w:rPr']
  const heading =
    '<w:style w:type="paragraph" w:styleId="Heading1"><w:name w:val="heading 1"/><w:aliases w:val="Chapter"/>' +
    '<w:basedOn w:val="Normal"/><w:uiPriority w:val="9"/><w:qFormat/><w:rsid w:val="00857FE1"/></w:style>'
  const kernel = openDocument({ body: body('One'), styles: styles + heading })
  const before = kernel.document.styles.find(({ id }) => id === 'Heading1')!
  // Spreading the style as it was read leaves just the text format changed. `w:aliases` and
  // `w:rsid` must survive too, whether or not the model knows them.
  run(kernel, { type: 'style.set', style: { ...before, textFormat: { italic: true } } })
  // What follows the id starts inside the start tag of Heading1, so no child can stand at place 0
  // and a found place is above 0.
  const saved = new OpenXmlPackage(kernel.save()).load('word/styles.xml')!.split('w:styleId="Heading1"')[1]!
  const places = held.map((name) => saved.indexOf(`<${name}`))
  // Checks presence and order at once. A missing element has place -1 and is filtered out on the
  // right, so `[1, -1, 40]` is compared with `[1, 40]` and fails; a wrong order fails through the
  // sorting.
  expect(places).toEqual(places.filter((place) => place > 0).toSorted((a, b) => a - b))
})

// A vertically merged cell is one cell to the reader but one `w:tc` in each row it covers. The
// lower ones show nothing, yet their properties and paragraph are in the file and must outlast
// edits nearby.
test('a letter in a cell leaves the unseen parts of merged cells beside it as they are', () => {
  const cell = (properties: string, paragraph: string) => `<w:tc><w:tcPr>${properties}</w:tcPr>${paragraph}</w:tc>`
  // `w:vMerge` without a value continues the cell above, which has `restart`. Width and alignment
  // are there to be recognised again, as is the small type in `look`.
  const unseen = '<w:tcW w:w="0" w:type="auto"/><w:vMerge/><w:vAlign w:val="bottom"/>'
  const look = '<w:pPr><w:spacing w:after="0"/><w:rPr><w:sz w:val="8"/></w:rPr></w:pPr>'
  const first = cell('<w:tcW w:w="900" w:type="dxa"/><w:vMerge w:val="restart"/>', body('Logo'))
  const rows = [first + cell('', body('May')), cell(unseen, `<w:p>${look}</w:p>`) + cell('', body('Issue'))]
  const kernel = openDocument(
    `<w:tbl><w:tblPr/><w:tblGrid/>${rows.map((row) => `<w:tr>${row}</w:tr>`).join('')}</w:tbl>`,
  )
  const savedWith = (command: DocxCommand) => {
    run(kernel, command)
    return new OpenXmlPackage(kernel.save()).load('word/document.xml')!
  }
  // The paragraphs are counted as Logo, May, Issue, so index 2 is Issue and offset 5 its end. The
  // edited cell stands in the same row as the unseen one.
  const written = savedWith({ type: 'text.insert', at: at(kernel, 2, 5), text: ' 7' })
  // Both pieces are looked for as exact text, so even the same properties in another order would
  // fail.
  expect([written.includes(unseen), written.includes(look)]).toEqual([true, true])
  const [table] = kernel.document.blocks
  const { id: tableId, rows: read } = table as TableBlock
  const cellIds = [read[0]!.cells[0]!.id]
  const shaded = savedWith({ type: 'table.cell.format', tableId, cellIds, format: { shading: '#FF0000' } })
  // The command names one cell, but the fill has to be in both rows of the merge, hence two
  // matches.
  expect(shaded.match(/w:fill="FF0000"/g)).toHaveLength(2)
})

// A complex field has three marks: begin, separate and end. The insertion at offset 3 splits the
// run "See for more", which is where text could end up in one run with a mark.
test('the marks of a field share no run with the text around it', () => {
  const kernel = openDocument({ body: body('See for more'), styles })
  run(kernel, { type: 'field.insert', at: at(kernel, 0, 3), field: 'styleReference', styleName: 'Normal' })
  // `[ >]` after `w:r` keeps `w:rPr` from matching, and the lazy `.*?` ends at the first closing
  // tag, so each match is a single run.
  const runs = new OpenXmlPackage(kernel.save()).load('word/document.xml')!.match(/<w:r[ >].*?<\/w:r>/g)!
  expect(runs.filter((one) => one.includes('w:fldChar'))).toHaveLength(3)
  expect(runs.filter((one) => /w:fldChar.*<w:t[ >]|<w:t[ >].*w:fldChar/.test(one))).toEqual([])
})

test('properties of people keep their names and kinds beside built-in ones', () => {
  const space = 'http://schemas.openxmlformats.org/officeDocument/2006'
  const property = (pid: number, name: string, value: string) =>
    `<property fmtid="{D5CDD505-2E9C-101B-9397-08002B2CF9AE}" pid="${pid}" name="${name}">${value}</property>`
  // Two of these names, Version and Author, are also names of built-in properties, while Count is
  // not. The kinds differ as well: text and whole number.
  const stored = [
    property(2, 'Version', '<vt:lpwstr>7</vt:lpwstr>'),
    property(3, 'Count', '<vt:i4>5</vt:i4>'),
    property(4, 'Author', '<vt:lpwstr>Server</vt:lpwstr>'),
  ]
  const kernel = new WordKernel()
  const names = `xmlns="${space}/custom-properties" xmlns:vt="${space}/docPropsVTypes"`
  const main = openDocument(body('One'))
  run(main, { type: 'document.property.set', name: 'Author', value: 'Ann' })
  // Mine gives the saved package a custom properties part, whose text the editor then replaces
  // with the stored ones.
  run(main, { type: 'document.property.set', name: 'Mine', value: 'x' })
  const editor = new PackageEditor(new OpenXmlPackage(main.save()), undefined)
  editor.write('docProps/custom.xml', `<Properties ${names}>${stored.join('')}</Properties>`)
  kernel.open(editor.finish() as Uint8Array<ArrayBuffer>)
  // The stored Version is reached under the prefix `custom:`, whereas Count, which clashes with
  // nothing, keeps its plain name. Author is Ann from the built-in properties and not Server, the
  // custom value.
  expect(kernel.document.documentProperties).toMatchObject({ 'custom:Version': '7', Count: '5', Author: 'Ann' })
  // The category directs this value to the built-in Version. The custom one must stay 7, which the
  // last check proves through `stored`.
  run(kernel, { type: 'document.property.set', name: 'Version', value: '1.0', category: 'core' })
  run(kernel, { type: 'document.property.set', name: 'Client', value: '12', valueType: 'number' })
  const written = new OpenXmlPackage(kernel.save()).load('docProps/custom.xml')!
  // The stored entries must return character for character, with their `pid` and kind. The new one
  // takes the next number after 2, 3 and 4, and its text '12' is written as a number because of
  // `valueType`. The list holds what is missing, so a failure shows it.
  expect([...stored, property(5, 'Client', '<vt:i4>12</vt:i4>')].filter((one) => !written.includes(one))).toEqual([])
})

// The file stays the same throughout and the document is changed instead: to the audit, a document
// that says more than the file looks just like a file that has lost something.
test('a file that lacks something of the review never leaves', () => {
  const kernel = openDocument(body('One two', 'Three'))
  run(kernel, { type: 'comment.add', range: range(kernel, 0, 0, 0, 3), text: 'Why?' })
  run(kernel, { type: 'comment.reply', commentId: kernel.document.comments[0]!.id, text: 'Because.' })
  run(kernel, { type: 'text.insert', at: at(kernel, 1, 0), text: 'New' }, { intents: [{ tracked: true }] })
  const bytes = kernel.save()
  const { document } = kernel
  // The audit needs the number that each comment has in the file, and saving in steps reports
  // these numbers beside the ids of the model.
  const numbers = new Map(
    finish(kernel.saveInSteps()).commentIdentities.map(({ commentId, wordId }) => [commentId, wordId!]),
  )
  // Changes the first comment, other members of the document, or both, in a copy. The kernel's own
  // document stays as it is, so the cases don't influence each other.
  const changed = (comment: Partial<WordComment>, change: Partial<WordDocument> = {}): WordDocument => ({
    ...document,
    comments: [{ ...document.comments[0]!, ...comment }],
    ...change,
  })
  // A comment that was never saved, such as 'lost' below, has no entry in the map.
  const numberOf = (id: string) => numbers.get(id) ?? ''
  const audit = (...changes: Parameters<typeof changed>) => auditReview(bytes, changed(...changes), numberOf)
  // The unchanged document must pass first. Otherwise the errors expected below could come from
  // something that is wrong in any case.
  audit({})
  const [reply] = document.comments[0]!.replies!
  const [revision] = document.revisions
  // Each case differs from the file in one respect, and its reason must be part of the error
  // message. The last two add a reply and a revision that the file doesn't hold, next to ones that
  // it does.
  for (const [reason, ...changes] of [
    ['text changed', { text: 'Why not?' }],
    ['reviewer changed', { author: 'Bob' }],
    ['date changed', { createdAt: 0 }],
    ['resolution changed', { resolved: true }],
    ['missing comment', { replies: [reply!, { ...reply!, id: 'lost' }] }],
    ['missing revision', {}, { revisions: [revision!, { ...revision!, author: 'Bob' }] }],
  ] as const) {
    expect(() => audit(...(changes as unknown as Parameters<typeof audit>))).toThrow(reason)
  }
  // What the opened file lacked already can't be lost any more.
  const opened = { file: new OpenXmlPackage(bytes), document: changed({ author: 'Bob' }) }
  // The opened document already said Bob where its file said Ann, so this difference is no loss of
  // the present save and must not throw.
  auditReview(bytes, changed({ author: 'Bob' }), numberOf, opened)
  // The resolution is not excused that way: the opened document agreed with its file there, so
  // this loss is new and is still reported.
  expect(() => auditReview(bytes, changed({ author: 'Bob', resolved: true }), numberOf, opened)).toThrow('resolution')
})

test('parts with other prefixes, or without their root, are saved so that other programs read them', () => {
  const kernel = openDocument({ body: body('One', '<w:p w:rsidR="00A1"><w:r><w:t>Two</w:t></w:r></w:p>'), styles })
  const source = new OpenXmlPackage(kernel.save())
  // Three kinds of damage. The first renames the prefixes `w` and `mc` and drops the declarations
  // of `w14` and `w15`. The second makes the main namespace the default one, so elements lose
  // their prefix while attributes keep a `w:` that nothing declares. The third gives the root
  // another name.
  const damage: readonly ((text: string) => string)[] = [
    (text) =>
      text
        .replaceAll(/([</\s:])w([:=])/g, '$1ns0$2')
        .replaceAll(/([</\s:])mc([:=])/g, '$1ns1$2')
        .replace(/ xmlns:w1[45]="[^"]*"/g, ''),
    (text) => text.replaceAll(/(<\/?)w:(?=\w)/g, '$1').replace('xmlns:w=', 'xmlns:x="urn:x" xmlns='),
    (text) => text.replace(/<w:document([^>]*)>/, '<w:docu$1>').replace('</w:document>', '</w:docu>'),
  ]
  for (const change of damage) {
    // A new editor on the same source for each round keeps one damage from adding to another.
    const editor = new PackageEditor(source, undefined)
    const main = change(editor.text('word/document.xml')!)
    editor.write('word/document.xml', main)
    const opened = editor.finish() as Uint8Array<ArrayBuffer>
    const other = new WordKernel()
    other.open(opened)
    run(other, { type: 'text.insert', at: at(other, 1, 1), text: 'x' })
    const saved = other.save()
    assertOfficePackageIntegrity(saved, 'a.docx')
    // The entry is decoded straight from the zip, because the check is about prefixes and the root
    // exactly as they are stored.
    const written = new TextDecoder().decode(readZip(saved).get('word/document.xml')!.bytes())
    // The root and the body must have their usual names again, up to the very end of the text.
    // 'Txwo' is 'Two' with the x inserted at offset 1, so the edit has arrived as well. The `s`
    // flag lets the dot pass line breaks.
    expect(written).toMatch(/<w:document [^>]*><w:body><w:p[ >].*<w:t>Txwo<\/w:t>.*<\/w:body><\/w:document>$/s)
  }
})

// The main part has to be found through the relationships and not by its usual path. Adding a
// comment then means writing to the relationship and content type lists, which here use a prefix.
test('a document whose parts have other names, in lists with prefixes, is saved with its review', () => {
  const made = openDocument(body('One', 'Two')).save()
  const names = new Map([['word/document.xml', 'text/document.xml']])
  const source = new OpenXmlPackage(withRenamedParts(made, names))
  const editor = new PackageEditor(source, undefined)
  // Takes the relationship parts and the list of content types. The lookahead `(?=\w)` leaves the
  // `<?xml` declaration alone, and turning `xmlns=` into `xmlns:k=` keeps the renamed elements in
  // their namespace.
  for (const list of editor.paths(/\.rels$|Types/)) {
    editor.write(
      list,
      editor
        .text(list)!
        .replaceAll(/(<\/?)(?=\w)/g, '$1k:')
        .replace('xmlns=', 'xmlns:k='),
    )
  }
  // Spaces around the equals sign and single quotes are legal XML, but a plain search for `="`
  // finds nothing in such a root tag. The opening quotes are replaced first, together with the
  // sign; what is left of the double quotes are the closing ones.
  const text = editor
    .text('text/document.xml')!
    .replace(/<w:document[^>]*>/, (tag) => tag.replaceAll('="', " = '").replaceAll('"', "'"))
  editor.write('text/document.xml', text)
  const kernel = new WordKernel()
  kernel.open(editor.finish() as Uint8Array<ArrayBuffer>)
  run(kernel, { type: 'text.insert', at: at(kernel, 0, 1), text: 'x' }, { intents: [{ tracked: true }] })
  run(kernel, { type: 'comment.add', range: range(kernel, 1, 0, 1, 2), text: 'Why?' })
  const saved = kernel.save()
  assertOfficePackageIntegrity(saved, 'a.docx')
  const again = new WordKernel()
  again.open(saved)
  expect([again.document.revisions.length, again.document.comments.length]).toEqual([1, 1])
})

test('a deleted picture leaves the file, with all that only it used', () => {
  // 9525 units are one pixel at 96 per inch, so this is a picture of one by one pixel.
  const picture = (id: string) =>
    `<w:p><w:r><w:drawing><wp:inline><wp:extent cx="9525" cy="9525"/><wp:docPr id="1" name="a"/><a:graphic><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/picture"><pic:pic><pic:blipFill><a:blip r:embed="${id}"/></pic:blipFill><pic:spPr/></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>`
  const editor = new PackageEditor(new OpenXmlPackage(openDocument(body('One')).save()), undefined)
  editor.ensureDefaultType('png', 'image/png')
  const ids = ['a', 'b'].map((name) => {
    editor.write(`word/media/${name}.png`, new Uint8Array([1]))
    return editor.relate('word/document.xml', 'image', `word/media/${name}.png`)
  })
  // The first picture is used once and the second twice, in three paragraphs ahead of the text.
  const content = [ids[0]!, ids[1]!, ids[1]!].map(picture).join('')
  editor.write('word/document.xml', editor.text('word/document.xml')!.replace('<w:p>', `${content}<w:p>`))
  const kernel = new WordKernel()
  kernel.open(editor.finish() as Uint8Array<ArrayBuffer>)
  const blocks = kernel.document.blocks.map(({ id }) => id)
  const media = () => [...readZip(kernel.save()).keys()].filter((name) => name.includes('media'))
  // Deletes the paragraph with a and one of the two with b. So a.png has no use left, while b.png
  // is still shown by the third paragraph.
  run(kernel, { type: 'paragraph.delete', blockIds: blocks.slice(0, 2) })
  expect(media()).toEqual(['word/media/b.png'])
  // No id in the text of the document points to the styles. A clean-up that went by used ids alone
  // would drop them along with the picture.
  expect(new OpenXmlPackage(kernel.save()).relatedPart('word/document.xml', 'styles')).toBeDefined()
  // Undo comes after saves that have already left a.png out, so its bytes must still be at hand
  // for the next one.
  kernel.operations.navigate!({ undo: true, count: 1, projection: true, projectionDelta: true })
  expect(media()).toEqual(['word/media/a.png', 'word/media/b.png'])
})

// The expected values follow from the units of the format: 2 pixels × 9525 = 19050, 90 degrees ×
// 60000 = 5400000, and a quarter of the width is 25000 of 100000. The case without a format
// replaces the picture instead.
test.each([
  ['larger', { widthPx: 2, heightPx: 2 }, 'cx="19050"'],
  ['turned', { rotation: 90 }, 'rot="5400000"'],
  ['cut', { crop: { left: 0.25 } }, '<a:srcRect l="25000"/>'],
  ['beside the text', { wrap: 'square' }, '<wp:wrapSquare'],
  ['replaced', undefined, 'r:embed='],
])('a picture that is %s keeps its link, its frame, its shadow and its proportions', (_, format, expected) => {
  // LINK here and PIXELS in the markup below stand for relationship ids, which are not known until
  // the editor has made the relationships.
  const facts = '<a:hlinkClick r:id="LINK"/>'
  const locks = '<wp:cNvGraphicFramePr><a:graphicFrameLocks noChangeAspect="1"/></wp:cNvGraphicFramePr>'
  const look = '<a:prstGeom prst="ellipse"/><a:ln w="9525"/><a:effectLst><a:outerShdw/></a:effectLst>'
  const box = '<a:xfrm><a:off x="0" y="0"/><a:ext cx="9525" cy="9525"/></a:xfrm>'
  const picture = `<w:p><w:r><w:drawing><wp:inline><wp:extent cx="9525" cy="9525"/><wp:docPr id="1" name="a">${facts}</wp:docPr>${locks}<a:graphic><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/picture"><pic:pic><pic:nvPicPr><pic:cNvPr id="0" name="a"/><pic:cNvPicPr/></pic:nvPicPr><pic:blipFill><a:blip r:embed="PIXELS"/><a:stretch/></pic:blipFill><pic:spPr>${box}${look}</pic:spPr></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>`
  const editor = new PackageEditor(new OpenXmlPackage(openDocument(body('One')).save()), undefined)
  editor.ensureDefaultType('png', 'image/png')
  editor.write('word/media/a.png', new Uint8Array([1]))
  const pixels = editor.relate('word/document.xml', 'image', 'word/media/a.png')
  const link = editor.relate('word/document.xml', 'hyperlink', 'https://example.org', true)
  const content = picture.replace('PIXELS', pixels).replace('LINK', link)
  editor.write('word/document.xml', editor.text('word/document.xml')!.replace('<w:p>', `${content}<w:p>`))
  const kernel = new WordKernel()
  kernel.open(editor.finish() as Uint8Array<ArrayBuffer>)
  kernel.registerMedia('new', { bytes: Uint8Array.of(2), mimeType: 'image/png', size: { width: 4, height: 4 } })
  const { id: pictureId } = paragraphsOf(kernel.document)[0]!.children[0]!
  run(
    kernel,
    format
      ? { type: 'picture.format', pictureId, format: format as Partial<PictureNode> }
      : { type: 'picture.replace', pictureId, assetId: 'new' },
  )
  const written = new OpenXmlPackage(kernel.save()).load('word/document.xml')!
  // Link, lock and look must come back as the same text. `box` is not among them, since size and
  // rotation are allowed to change it.
  expect([facts.replace('LINK', link), locks, look, expected].filter((one) => !written.includes(one))).toEqual([])
  // For the replaced picture 'r:embed=' alone proves little, so the old pixels must be gone here.
  // The other changes must go on using the same image.
  expect(written.includes(`r:embed="${pixels}"`)).toBe(format !== undefined)
})

test('notes stand in the order of their marks, by which some programs find them', () => {
  const first = openDocument(body('One', 'Two', 'Three'))
  // The notes are added in the order 2, 0, 1, so the order of creation differs from the order of
  // the marks in the text.
  for (const place of [2, 0, 1]) run(first, { type: 'footnote.add', at: at(first, place, 1), text: `of ${place}` })
  const kernel = new WordKernel()
  kernel.open(first.save())
  const paragraphs = ids(kernel)
  // The new note stands before all others, and moving the second paragraph behind the third swaps
  // two marks without touching a note. That gives new, of 0, of 2, of 1.
  run(kernel, [
    { type: 'footnote.add', at: at(kernel, 0, 0), text: 'new' },
    { type: 'document.blocks.move', blockIds: [paragraphs[1]!], afterBlockId: paragraphs[2]! },
  ])
  const file = new OpenXmlPackage(kernel.save())
  const found = (path: string, pattern: RegExp) => Array.from(file.load(path)!.matchAll(pattern), ([, one]) => one)
  expect(found('word/document.xml', /footnoteReference[^>]* w:id="(\d+)"/g)).toEqual(['1', '2', '3', '4'])
  // The pattern wants `w:id` right after the name of the element, so a note that has `w:type`
  // first, as separators may, is not counted.
  expect(found('word/footnotes.xml', /<w:footnote w:id="(\d+)"/g)).toEqual(['1', '2', '3', '4'])
  expect(found('word/footnotes.xml', /<w:t>([^<]+)<\/w:t>/g)).toEqual(['new', 'of 0', 'of 2', 'of 1'])
  expect(kernel.document.footnotes.map(({ text }) => text)).toEqual(['new', 'of 0', 'of 2', 'of 1'])
})

test('comments of a file get numbers above those of new notes, which some programs need', () => {
  // The number 0 is the least a comment can have, so any note that is numbered from 1 comes to
  // stand above it.
  const range = '<w:commentRangeStart w:id="0"/><w:r><w:t>One</w:t></w:r><w:commentRangeEnd w:id="0"/>'
  const text = `<w:comments xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:comment w:id="0" w:author="Ann">${body('Why?')}</w:comment></w:comments>`
  const type = 'application/vnd.openxmlformats-officedocument.wordprocessingml.comments+xml'
  const kernel = openDocument({
    body: `<w:p>${range}<w:r><w:commentReference w:id="0"/></w:r></w:p>${body('Two')}`,
    parts: [{ path: 'word/comments.xml', kind: 'comments', type, text }],
  })
  // Gives four numbers: those of the start, the end and the reference in the text, then that of
  // the comment itself. They must agree, or the marks lose their comment. The space before `w:id`
  // keeps the root `w:comments` out.
  const numbers = () => {
    const file = new OpenXmlPackage(kernel.save())
    const marks = /<w:comment(?:RangeStart|RangeEnd|Reference)? w:id="(\d+)"/g
    const parts = ['word/document.xml', 'word/comments.xml'].map((path) => file.load(path)!)
    return parts.flatMap((part) => Array.from(part.matchAll(marks), ([, number]) => Number(number)))
  }
  run(kernel, { type: 'footnote.add', at: at(kernel, 1, 1), text: 'Note' })
  expect(new Set(numbers()).size).toBe(1)
  expect(numbers()).toHaveLength(4)
  // The session tells what it has saved, and saves again.
  kernel.operations.setSavedCommentIdentities!({ identities: finish(kernel.saveInSteps()).commentIdentities })
  // The note has taken number 1, so the comment needs a higher one, also after the session has
  // handed back the numbers of the save before.
  expect(numbers()[0]).toBeGreaterThan(1)
  // Undo takes the footnote away, and the comment gets back the 0 that it had in its file, in all
  // four places.
  kernel.operations.navigate!({ undo: true, count: 1, projection: true, projectionDelta: true })
  run(kernel, { type: 'text.insert', at: at(kernel, 1, 3), text: '!' })
  expect(numbers()).toEqual([0, 0, 0, 0])
})

test('reviewers leave the file with the last comment or change that names them', () => {
  const first = openDocument(body('One two'))
  const byAnn = { actor: 'Ann', date: '2026-01-02T03:04:05.000Z' }
  run(first, [{ type: 'comment.add', range: range(first, 0, 0, 0, 3), text: 'Why?' }], byAnn)
  const editor = new PackageEditor(new OpenXmlPackage(first.save()), undefined)
  const person = (name: string) =>
    `<w15:person w15:author="${name}"><w15:presenceInfo w15:providerId="AD" w15:userId="${name}@example.org"/></w15:person>`
  const [path, space] = ['word/people.xml', 'http://schemas.microsoft.com/office/word/2012/wordml']
  const content = `<w15:people xmlns:w15="${space}">${person('Ann')}${person('Bob')}</w15:people>`
  // The part is new to this package, so it needs a content type and a relationship besides its
  // text.
  editor.add({
    path,
    contentType: 'application/vnd.openxmlformats-officedocument.wordprocessingml.people+xml',
    content,
  })
  editor.relate('word/document.xml', 'http://schemas.microsoft.com/office/2011/relationships/people', path)
  const kernel = new WordKernel()
  kernel.open(editor.finish())
  // Picks the names out of the user ids, as what stands before the `@`. An empty list of people
  // gives null, hence the fallback; the part itself must still be there.
  const peopleIn = () => new OpenXmlPackage(kernel.save()).load(path)!.match(/\w+(?=@)/g) ?? []
  // Nothing has changed since opening, so Bob stays although no comment names him. He goes with
  // the next change to the comments.
  expect(peopleIn()).toEqual(['Ann', 'Bob'])
  run(kernel, [{ type: 'comment.add', range: range(kernel, 0, 4, 0, 7), text: 'So.' }], byAnn)
  expect(peopleIn()).toEqual(['Ann'])
  run(
    kernel,
    kernel.document.comments.map(({ id }) => ({ type: 'comment.delete', commentId: id })),
    byAnn,
  )
  expect(peopleIn()).toEqual([])
})

// Both start from the same text and write the same comment at the same place; only the actor
// differs. Their lasting ids must differ all the same, or the two comments would pass for one when
// the copies are brought together.
test('comments that two people write in their copies have names of their own', () => {
  const names = ['Ann', 'Bob'].map((actor) => {
    const kernel = openDocument(body('One'))
    run(kernel, { type: 'comment.add', range: range(kernel, 0, 0, 0, 3), text: 'Why?' }, { actor })
    return finish(kernel.saveInSteps()).commentIdentities[0]!.durableId
  })
  expect(names[0]).not.toBe(names[1])
})

test('a drawing is saved with its pixels, which other programs show, also after its size has changed', () => {
  const kernel = openDocument(body('One'))
  const preview = { bytes: Uint8Array.of(7), mimeType: 'image/png' }
  kernel.registerMedia('logo', {
    bytes: Uint8Array.of(1),
    mimeType: 'image/svg+xml',
    size: { width: 40, height: 20 },
    preview,
  })
  run(kernel, { type: 'picture.insert', at: { blockId: ids(kernel)[0]!, offset: 0 }, assetId: 'logo' })
  const again = new WordKernel()
  again.open(kernel.save())
  const picture = paragraphsOf(again.document)[0]!.children.find((node) => node.type === 'inlinePicture') as PictureNode
  run(again, { type: 'picture.format', pictureId: picture.id, format: { widthPx: 80, heightPx: 40 } })
  // The first file comes from the registered drawing. The second was read from a file and resized,
  // so there the preview has to survive without having been registered.
  for (const file of [kernel.save(), again.save()]) {
    const pack = new OpenXmlPackage(file)
    // The plain `a:blip` leads to the pixels, which any reader can show, and the `svgBlip` in its
    // extension leads to the drawing. If either is absent, there is no match and the destructuring
    // throws.
    const [, pixels, drawing] = /<a:blip r:embed="(\w+)">.*<asvg:svgBlip[^>]* r:embed="(\w+)"/.exec(
      pack.load('word/document.xml')!,
    )!
    const pathOf = (wanted?: string) =>
      pack.loadRelationships('word/document.xml').find(({ id }) => id === wanted)?.partPath
    expect([pathOf(pixels), pathOf(drawing)]).toEqual(['word/media/image1.png', 'word/media/image1.svg'])
  }
})

test('a picture that stands in several places is stored once, however often it came in', () => {
  const kernel = openDocument(body('One'))
  // a and b have the same bytes under two ids, c has others. Each is inserted at offset 0, in
  // front of the one before, so the text shows c, b, a.
  for (const [assetId, last] of [
    ['a', 1],
    ['b', 1],
    ['c', 2],
  ] as const) {
    kernel.registerMedia(assetId, {
      bytes: Uint8Array.of(7, last),
      mimeType: 'image/png',
      size: { width: 4, height: 4 },
    })
    run(kernel, { type: 'picture.insert', at: { blockId: ids(kernel)[0]!, offset: 0 }, assetId })
  }
  // Saving twice shows that the names don't move on from one save to the next.
  for (const file of [kernel.save(), kernel.save()]) {
    const pack = new OpenXmlPackage(file)
    const parts = pack.loadRelationships('word/document.xml').map(({ id, partPath }) => [id, partPath])
    const shown = pack.load('word/document.xml')!.matchAll(/<a:blip r:embed="(\w+)"/g)
    const shownParts = Array.from(shown, ([, id]) => Object.fromEntries(parts)[id!] as string)
    // In the order of the text c is image1, while b and a share image2.
    expect(shownParts).toEqual(['word/media/image1.png', 'word/media/image2.png', 'word/media/image2.png'])
  }
})

/**
 * The markup of a comment's two ends, handed to each case so that it decides where they go.
 */
interface Marks {
  readonly start: string
  readonly end: string
}
const MATH = 'http://schemas.openxmlformats.org/officeDocument/2006/math'
const said = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`
const tableOf = (content: string) =>
  `<w:tbl><w:tblGrid><w:gridCol w:w="2000"/></w:tblGrid><w:tr><w:tc><w:p>${content}</w:p></w:tc></w:tr></w:tbl>`

// The start mark stands here between blocks and not inside a paragraph, which the format allows.
// It thus belongs to no paragraph that an edit would write anew.
test.each([
  ['begins before a table and ends in it', (mark: Marks) => mark.start + tableOf(said('cell') + mark.end)],
  [
    'goes round a table',
    (mark: Marks) => `${mark.start}${tableOf(said('cell'))}<w:p>${mark.end}${said('after')}</w:p>`,
  ],
  ['begins before a paragraph', (mark: Marks) => `${mark.start}<w:p>${said('text')}${mark.end}</w:p>`],
])('a comment that %s stays whole while people write there, and leaves nothing behind', (_, bodyWith) => {
  const name = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
  const message = `<w:comment w:id="1" w:author="Ann"><w:p>${said('Why?')}</w:p></w:comment>`
  const comments = {
    path: 'word/comments.xml',
    kind: 'comments',
    type: 'application/vnd.openxmlformats-officedocument.wordprocessingml.comments+xml',
    text: `<w:comments ${name}>${message}</w:comments>`,
  }
  const marks: Marks = {
    start: '<w:commentRangeStart w:id="1"/>',
    end: '<w:commentRangeEnd w:id="1"/><w:r><w:commentReference w:id="1"/></w:r>',
  }
  // Opens a new document for each call, so that one edit can't repair or spoil what the next one
  // meets. Without any mark the result is null, not an empty list.
  const marksAfter = (makeCommands: (kernel: WordKernel) => DocxCommand[]) => {
    const kernel = openDocument({ body: body('before') + bodyWith(marks) + body('end'), parts: [comments] })
    run(kernel, makeCommands(kernel))
    return new OpenXmlPackage(kernel.save()).load('word/document.xml')!.match(/commentR\w+/g)
  }
  const writeEverywhere = (kernel: WordKernel) =>
    ids(kernel).map((blockId): DocxCommand => ({ type: 'text.insert', at: { blockId, offset: 0 }, text: '!' }))
  // The list is compared as a whole, so a mark that is doubled or out of order fails just like a
  // lost one.
  const whole = ['commentRangeStart', 'commentRangeEnd', 'commentReference']
  expect(marksAfter(writeEverywhere)).toEqual(whole)
  // Writing in one paragraph at a time matters because a mark may get lost just when its neighbour
  // is not rewritten too.
  for (const at of [0, 1, 2]) expect(marksAfter((kernel) => writeEverywhere(kernel).slice(at, at + 1))).toEqual(whole)
  expect(marksAfter(() => [{ type: 'comment.delete', commentId: 'word-comment-1' }])).toBeNull()
})

const start = '<w:commentRangeStart w:id="1"/>'
const end = '<w:commentRangeEnd w:id="1"/>'
const sentence = said('Why?')
/**
 * This insertion belongs to the text of the comment. It must not appear among the revisions of the
 * document, which are expected to be empty below.
 */
const tracked = `<w:ins w:id="9" w:author="Ann" w:date="2009-01-02T03:04:05Z">${sentence}</w:ins>`
const equation = `<m:oMath xmlns:m="${MATH}"><m:r><m:t>Why?</m:t></m:r></m:oMath>`
// The values are the content of the comment, what stands before and after the marked word, and
// sometimes a further comment. The last two cases leave the end mark out or swap it with the
// start.
test.each([
  ['whose words are tracked', tracked, start, end],
  ['with an equation', equation, start, end],
  ['whose number another one has, too', sentence, start, end, '<w:comment w:id="1" w:author="Bo"/>'],
  ['that never ends', sentence, start, ''],
  ['that ends before it begins', sentence, end, start],
])('a document with a comment %s can be changed and saved', (_, message, before, after, more = '') => {
  const name = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
  const comments = {
    path: 'word/comments.xml',
    kind: 'comments',
    type: 'application/vnd.openxmlformats-officedocument.wordprocessingml.comments+xml',
    text: `<w:comments ${name}><w:comment w:id="1" w:author="Ann"><w:p>${message}</w:p></w:comment>${more}</w:comments>`,
  }
  const marked = `<w:p>${before}${said('One')}${after}${said('two')}<w:r><w:commentReference w:id="1"/></w:r></w:p>`
  const kernel = openDocument({ body: marked + body('three', 'four'), parts: [comments] })
  expect(kernel.document.revisions).toEqual([])
  // Runs from offset 1 in 'One' to offset 2 in 'three', so it crosses the place of the end mark
  // and of the reference.
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 1, 1, 2) })
  const again = new WordKernel()
  again.open(kernel.save())
  // One comment by Ann is expected each time, also where a second one claims the same number and
  // where the text is tracked or an equation.
  expect(again.document.comments.map(({ author, text }) => [author, text])).toEqual([['Ann', 'Why?']])
})

// The name ends in half a surrogate pair and a control character, neither of which XML 1.0 can
// hold. They are dropped on saving while the space before them stays, so both the comment and the
// tracked change read 'Ann '.
test('whoever has a name that no file can hold can still save comments and changes', () => {
  const kernel = openDocument(body('One two'))
  run(
    kernel,
    [
      { type: 'comment.add', range: range(kernel, 0, 0, 0, 3), text: 'Why?' },
      { type: 'text.insert', at: at(kernel, 0, 3), text: '!' },
    ],
    { actor: 'Ann \uD83D\u0001', intents: [{}, { tracked: true }] },
  )
  const again = new WordKernel()
  again.open(kernel.save())
  expect([...again.document.comments, ...again.document.revisions].map(({ author }) => author)).toEqual([
    'Ann ',
    'Ann ',
  ])
})
