/*
 * Runs commands on small documents built from WordprocessingML and checks what becomes of
 * sections, their breaks, headers, footers and notes. Many tests then save the kernel, open the
 * bytes in a second WordKernel and compare, because a section that looks right in memory may still
 * be written wrongly. In the file the properties of a section stand in its last paragraph, or at
 * the end of the body for the last section, while the model has a sectionBreak block in front of
 * the section that begins. Much of what is checked here follows from that difference, above all
 * the empty paragraphs that exist only to carry such an end and are marked sectionBreakCarrier.
 */
import { expect, test } from 'vitest'
import { OpenXmlPackage, PackageEditor } from '@/ooxml'
import {
  type DocxCommand,
  headerFootersAsText,
  pageBreaksOf,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  resolveHeaderFooterVariant,
} from '@/word/model'
import { body, fileOf, ids, openDocument, range, run, texts } from '../document.fixture'
import { WordKernel } from '../word-kernel'

/**
 * Reduces blocks to their types, so that one list shows both their order and that no paragraph was
 * added or lost.
 */
const kinds = (blocks: readonly { readonly type: string }[]) => blocks.map(({ type }) => type)

test('a new section copies the page, and goes with its break', () => {
  const kernel = openDocument(body('One', 'two'))
  const before = kernel.document
  const [first] = before.sections
  // Formatted before the insert, so that the new section has something to copy: the margin of 40
  // and the two columns must turn up in the second section as well.
  run(kernel, { type: 'section.format', sectionId: first!.id, format: { marginTop: 40, columnCount: 2 } })
  run(kernel, { type: 'section.insert', afterBlockId: ids(kernel)[0]!, sectionType: 'continuous' })
  const { sections, blocks } = kernel.document
  expect(kinds(blocks)).toEqual(['paragraph', 'sectionBreak', 'paragraph'])
  expect(sections).toMatchObject([{}, { sectionType: 'continuous', columnCount: 2, pageMargins: { top: 40 } }])
  // The break block carries the very section that begins behind it.
  expect(blocks[1]).toMatchObject({ section: sections[1]! })
  run(kernel, { type: 'section.delete', sectionId: sections[1]!.id })
  expect([kernel.document.sections.length, texts(kernel)]).toEqual([1, ['One', 'two']])
  // No break stands in front of the first section, so there is nothing that could go with it, and
  // the command throws.
  expect(() => run(kernel, { type: 'section.delete', sectionId: kernel.document.sections[0]!.id })).toThrow('first')
  // Three commands succeeded: format, insert and delete. The refused delete must not have left a
  // step of its own, or three undos wouldn't lead back to the first state.
  kernel.operations.navigate!({ undo: true, count: 3, projection: true, projectionDelta: true })
  expect(kernel.document.sections).toEqual(before.sections)
})

test('a section that begins right behind another break is the next one, in the file too', () => {
  const kernel = openDocument(body('One', 'two'))
  const begin = (afterBlockId: string, sectionType: 'continuous' | 'evenPage') =>
    run(kernel, { type: 'section.insert', afterBlockId, sectionType })
  // The blocks are now paragraph, sectionBreak, paragraph, so blocks[1] in the next call is the
  // break itself and not a paragraph.
  begin(ids(kernel)[0]!, 'continuous')
  begin(kernel.document.blocks[1]!.id, 'evenPage')
  const again = new WordKernel()
  again.open(kernel.save())
  // A type tells how its own section begins. The later insert therefore comes last in the list,
  // and the first section stays nextPage.
  for (const { document } of [kernel, again])
    expect(document.sections.map(({ sectionType }) => sectionType)).toEqual(['nextPage', 'continuous', 'evenPage'])
})

test('pages go on as they began when the break behind them goes', () => {
  const kernel = openDocument(body('One', 'two'))
  const sectionId = kernel.document.sections[0]!.id
  // A start of 0 is a real value here: code that tests it for truth would lose it.
  run(kernel, { type: 'headerFooter.configure', sectionId, kind: 'footer', variant: 'default', pageNumberStart: 0 })
  run(kernel, { type: 'section.insert', afterBlockId: ids(kernel)[0]!, sectionType: 'continuous' })
  // Only the second section gets this footer, so the result shows which of the two each property
  // comes from.
  run(kernel, { type: 'headerFooter.set', sectionId: kernel.document.sections[1]!.id, kind: 'footer', text: 'End' })
  run(kernel, { type: 'section.delete', sectionId: kernel.document.sections[1]!.id })
  const again = new WordKernel()
  again.open(kernel.save())
  // The section that is left has the footer text of the deleted one, but keeps the beginning of
  // the first: its type nextPage and its page number 0.
  const footer = { text: 'End', pageNumberStart: 0 }
  expect(again.document.sections).toMatchObject([{ sectionType: 'nextPage', footer }])
})

test('a new section has the header of the one before, also in the file, with the words across its pages', () => {
  const kernel = openDocument(body('One', 'two'))
  const sectionId = kernel.document.sections[0]!.id
  run(kernel, { type: 'headerFooter.set', sectionId, kind: 'header', text: 'Club' })
  run(kernel, { type: 'section.format', sectionId, format: { watermark: 'Draft' } })
  run(kernel, { type: 'section.insert', afterBlockId: ids(kernel)[0]!, sectionType: 'continuous' })
  const again = new WordKernel()
  again.open(kernel.save())
  const { sections } = again.document
  // Resolved for the section at index 1, whose header is linked: the text 'Club' is found by way
  // of the section before it.
  const { text, linkedToPrevious } = resolveHeaderFooterVariant(sections, 1, 'header', 'default')
  expect([text, linkedToPrevious, sections[1]!.watermark]).toEqual(['Club', true, 'Draft'])
})

// Neither a table nor a content control can carry the properties of a section, as these belong to
// a paragraph. A paragraph has to stand between such a block and the break.
test.each([
  ['a table', '<w:tbl><w:tblGrid><w:gridCol/></w:tblGrid><w:tr><w:tc><w:p/></w:tc></w:tr></w:tbl>'],
  ['a content control', `<w:sdt><w:sdtPr/><w:sdtContent>${body('In')}</w:sdtContent></w:sdt>`],
])('a section behind %s stands in the file as it is shown', (_, content) => {
  const kernel = openDocument(content + body('after'))
  run(kernel, { type: 'section.insert', afterBlockId: kernel.document.blocks[0]!.id })
  const again = new WordKernel()
  again.open(kernel.save())
  // The first block is a table in one case and a paragraph in the other, so it is left out of the
  // comparison with the fixed list. The comparison with the reopened file includes it.
  expect(kinds(kernel.document.blocks).slice(1)).toEqual(['paragraph', 'sectionBreak', 'paragraph'])
  expect(kinds(again.document.blocks)).toEqual(kinds(kernel.document.blocks))
})

test('a paragraph put behind the unseen end of a section adds no empty line', () => {
  // The middle paragraph has no text and only holds the end of the first section. It is the kind
  // that the model marks as sectionBreakCarrier.
  const kernel = openDocument(body('One', '<w:p><w:pPr><w:sectPr/></w:pPr></w:p>', 'Two'))
  // Index 1 is that unseen paragraph, so the new one is asked for behind something that nobody
  // sees.
  run(kernel, { type: 'paragraph.insert', after: ids(kernel)[1]!, text: 'New' })
  const again = new WordKernel()
  again.open(kernel.save())
  for (const one of [kernel, again]) {
    // Carriers are taken out first, as their empty text would otherwise look like an empty line.
    // What remains is what a reader sees.
    const seen = paragraphsOf(one.document).filter(({ sectionBreakCarrier }) => !sectionBreakCarrier)
    expect(seen.map(paragraphText)).toEqual(['One', 'New', 'Two'])
  }
})

test('an empty line that is joined with the unseen end of a section stays, in the file too', () => {
  const kernel = openDocument(body('One', '', '<w:p><w:pPr><w:sectPr/></w:pPr></w:p>', 'Two'))
  // Index 1 is the real empty line and index 2 the carrier. Both have no text, so a merge could
  // easily leave only the carrier, and the line would vanish from view.
  const [, firstBlockId = '', secondBlockId = ''] = ids(kernel)
  run(kernel, { type: 'paragraph.merge', firstBlockId, secondBlockId })
  const again = new WordKernel()
  again.open(kernel.save())
  for (const one of [kernel, again]) {
    const seen = paragraphsOf(one.document).filter(({ sectionBreakCarrier }) => !sectionBreakCarrier)
    expect(seen.map(paragraphText)).toEqual(['One', '', 'Two'])
  }
})

test('the page between a page break and a new section has a line, whose removal takes the page away', () => {
  const pageBreak = '<w:p><w:r><w:br w:type="page"/></w:r></w:p>'
  const kernel = openDocument(body('One') + pageBreak + body('two'))
  // Inserted behind the paragraph that holds the page break. The page which that break opens has
  // no text yet, so the kernel has to add a paragraph for it.
  run(kernel, { type: 'section.insert', afterBlockId: ids(kernel)[1]! })
  const [, before, line] = kernel.document.blocks
  expect(kinds(kernel.document.blocks)).toEqual(['paragraph', 'paragraph', 'paragraph', 'sectionBreak', 'paragraph'])
  // The added line is a visible one. As a carrier it would leave the page with nothing to put the
  // cursor in.
  expect(line).not.toHaveProperty('sectionBreakCarrier')
  // Both commands go in one run, using ids read beforehand: the page break goes first, then the
  // line is joined with the paragraph in front of it. Five blocks become four.
  run(kernel, [
    { type: 'break.delete', breakId: pageBreaksOf((before as ParagraphBlock).children)[0]!.id },
    { type: 'paragraph.merge', firstBlockId: before!.id, secondBlockId: line!.id },
  ])
  expect(kinds(kernel.document.blocks)).toEqual(['paragraph', 'paragraph', 'sectionBreak', 'paragraph'])
})

test('a page between two new sections has a line to write on, in the file too', () => {
  const kernel = openDocument(body('One', 'two'))
  run(kernel, { type: 'section.insert', afterBlockId: ids(kernel)[0]! })
  // blocks[1] is the break that was just made, so the two breaks would touch if no line were put
  // between them. That line is blocks[2] below.
  run(kernel, { type: 'section.insert', afterBlockId: kernel.document.blocks[1]!.id })
  const again = new WordKernel()
  again.open(kernel.save())
  for (const { document } of [kernel, again]) {
    expect(document.sections).toHaveLength(3)
    expect(document.blocks[2]).toMatchObject({ type: 'paragraph', children: [] })
    expect(document.blocks[2]).not.toHaveProperty('sectionBreakCarrier')
  }
})

// The first case has an empty line from the start, the second one with words that are deleted
// after reopening. Both must end up the same.
test.each(['', 'emptied later'])('an empty line at the end of a section is seen in the file, too: %s', (line) => {
  const kernel = openDocument(body('One', line, 'two'))
  run(kernel, { type: 'section.insert', afterBlockId: ids(kernel)[1]! })
  const again = new WordKernel()
  // A function, since again gets another document with each open. Breaks count as not seen, like
  // carriers.
  const isSeen = () => again.document.blocks.map((block) => block.type === 'paragraph' && !block.sectionBreakCarrier)
  again.open(kernel.save())
  const blockId = ids(again)[1]!
  // For the empty line this range runs from 0 to 0 and deletes nothing.
  run(again, {
    type: 'text.delete',
    range: { anchor: { blockId, offset: 0 }, focus: { blockId, offset: line.length } },
  })
  // Two rounds with different margins, so that the section really changes before each save. A line
  // that was lost, or added anew, with each saving would show in the second round at the latest.
  for (const marginTop of [40, 50]) {
    run(again, { type: 'section.format', sectionId: again.document.sections[0]!.id, format: { marginTop } })
    again.open(again.save())
    // In order: 'One', the empty line, the carrier, the break and 'two'.
    expect(isSeen()).toEqual([true, true, false, false, true])
  }
})

test('a content control round the last paragraph of a section adds none', () => {
  const kernel = openDocument(body('One', 'two'))
  run(kernel, { type: 'section.insert', afterBlockId: ids(kernel)[0]! })
  // This paragraph is the last of its section, so its end and the edge of the control meet in the
  // file. Writing the end as a paragraph of its own would show as a fourth block below.
  run(kernel, { type: 'contentControl.insert', blockIds: [ids(kernel)[0]!], id: '7' })
  const again = new WordKernel()
  again.open(kernel.save())
  expect(kinds(again.document.blocks)).toEqual(['paragraph', 'sectionBreak', 'paragraph'])
  expect(again.document.contentControls).toHaveLength(1)
})

test('a chapter deleted with its sections leaves no empty line in a long text', () => {
  const ending = '<w:pPr><w:sectPr><w:type w:val="continuous"/></w:sectPr></w:pPr>'
  // A paragraph with words that is also the last of its section, unlike the empty carriers above.
  const end = (letters: string) => `<w:p>${ending}<w:r><w:t>${letters}</w:t></w:r></w:p>`
  const kernel = openDocument(
    body('cover') + end('before') + body('Old') + end('intro') + end('columns') + body('New', 'text'),
  )
  // Finds a paragraph by its text and points to its beginning. The texts must differ from each
  // other, as indexOf takes the first.
  const at = (letters: string) => ({ blockId: ids(kernel)[texts(kernel).indexOf(letters)]!, offset: 0 })
  // Runs from the start of 'Old' to the start of 'New', across the ends held by 'intro' and
  // 'columns'. The end held by 'before' lies outside and 'New' loses no letter, so no emptied
  // paragraph may be left between them.
  run(kernel, { type: 'text.delete', range: { anchor: at('Old'), focus: at('New') } })
  expect(texts(kernel)).toEqual(['cover', 'before', 'New', 'text'])
})

test('a section may begin inside of a content control', () => {
  const kernel = openDocument(
    `<w:sdt><w:sdtPr/><w:sdtContent>${body('One', 'two')}</w:sdtContent></w:sdt>${body('after')}`,
  )
  run(kernel, { type: 'section.insert', afterBlockId: ids(kernel)[0]! })
  const again = new WordKernel()
  again.open(kernel.save())
  // Counts the blocks a control covers. The break counts too: 'One', the break and 'two' make
  // three, and 'after' stays outside.
  const covered = ({ document }: WordKernel) => document.contentControls.map(({ blockIds }) => blockIds?.length)
  expect([covered(kernel), covered(again)]).toEqual([[3], [3]])
  expect(kinds(again.document.blocks)).toEqual(['paragraph', 'sectionBreak', 'paragraph', 'paragraph'])
})

test('headers have fields, variants and exact replacements', () => {
  const kernel = openDocument(body('One'))
  const sectionId = kernel.document.sections[0]!.id
  run(kernel, [
    { type: 'headerFooter.set', sectionId, kind: 'header', text: 'Page {{PAGE}} of\n{{NUMPAGES}}' },
    { type: 'headerFooter.set', sectionId, kind: 'footer', variant: 'first', text: 'Start', differentFirstPage: true },
  ])
  const { header, footer } = kernel.document.sections[0]!
  // The header reports a different first page although only the footer command asked for it: the
  // setting holds for the section. The line break in the text makes two paragraphs, the first
  // split into text, field and text; the empty object accepts whatever the second holds.
  expect(header).toMatchObject({
    text: 'Page {{PAGE}} of\n{{NUMPAGES}}',
    differentFirstPage: true,
    content: [{ runs: [{ text: 'Page ' }, { fieldType: 'PAGE' }, { text: ' of' }] }, {}],
  })
  expect(footer).toMatchObject({ firstPageText: 'Start', firstPageLinkedToPrevious: false })
  expect(headerFootersAsText(kernel.document, 'text')).toContain('Start')
  // Removing leaves an empty header that isn't linked.
  run(kernel, { type: 'headerFooter.set', sectionId, kind: 'header', remove: true })
  expect(kernel.document.sections[0]!.header).toMatchObject({ text: '', linkedToPrevious: false })
})

test('a page number goes behind what stands in a footer, into the file too, and can be taken out', () => {
  const kernel = openDocument(body('One'))
  const sectionId = kernel.document.sections[0]!.id
  // Saves and reopens with each call, so the checks below read what was written and not what the
  // kernel remembers.
  const footer = () => {
    const again = new WordKernel()
    again.open(kernel.save())
    return again.document.sections[0]!.footer
  }
  const number = (includePageNumber: boolean, more: object = {}) =>
    run(kernel, { type: 'headerFooter.set', sectionId, kind: 'footer', includePageNumber, ...more })
  // With nothing in the footer yet, the number stands there alone.
  number(true)
  expect(footer()).toMatchObject({ text: '{{PAGE}}', includePageNumber: true })
  // The number goes behind the given text with a space between: 'Page' becomes 'Page {{PAGE}}'.
  number(true, { text: 'Page' })
  expect(footer()).toMatchObject({ text: 'Page {{PAGE}}' })
  run(kernel, {
    type: 'headerFooter.configure',
    sectionId,
    kind: 'footer',
    variant: 'default',
    includePageNumber: false,
  })
  // Only the field is taken out. The space that was put before it stays, hence 'Page ' with a
  // blank at its end.
  expect(footer()).toMatchObject({ text: 'Page ', includePageNumber: false })
})

test('a page without number gets none when the others have one', () => {
  const kernel = openDocument(body('One'))
  const sectionId = kernel.document.sections[0]!.id
  run(kernel, { type: 'headerFooter.set', sectionId, kind: 'footer', text: '{{PAGE}}' })
  // The text of the first page has no field, and the comparison below is exact, so a number
  // carried over from the other pages would make it fail.
  run(kernel, { type: 'headerFooter.set', sectionId, kind: 'footer', variant: 'first', text: 'Start' })
  const again = new WordKernel()
  again.open(kernel.save())
  expect(again.document.sections[0]!.footer).toMatchObject({ text: '{{PAGE}}', firstPageText: 'Start' })
})

test('notes are written, moved to the end and go with their reference', () => {
  const kernel = openDocument(body('One two'))
  const [blockId] = ids(kernel)
  run(kernel, { type: 'footnote.add', at: { blockId: blockId!, offset: 3 }, text: 'First' })
  const noteId = kernel.document.footnotes[0]!.id
  run(kernel, { type: 'footnote.edit', footnoteId: noteId, text: 'Changed' })
  // The note keeps its id when it changes kind, which is why noteId still finds it further down,
  // but its paragraph takes the style for endnotes.
  run(kernel, { type: 'note.convert', noteId, to: 'endnote' })
  const changed = { id: noteId, text: 'Changed', body: [{ styleId: 'Endnotetext' }] }
  expect(kernel.document).toMatchObject({ footnotes: [], endnotes: [changed] })
  // The reference takes up one position, at offset 3. Deleting 2 to 5 therefore removes the 'e',
  // the reference and the space, which leaves 'Ontwo', and the note goes along.
  run(kernel, { type: 'text.delete', range: range(kernel, 0, 2, 0, 5) })
  expect([kernel.document.endnotes, texts(kernel)]).toEqual([[], ['Ontwo']])
  kernel.operations.navigate!({ undo: true, count: 1, projection: true, projectionDelta: true })
  // The other way round: deleting the note takes its reference out of the text, while the words
  // stay.
  run(kernel, { type: 'endnote.delete', endnoteId: noteId })
  expect([kernel.document.endnotes, texts(kernel)]).toEqual([[], ['One two']])
})

test('a footnote that becomes an endnote leaves the endnotes of the file alone', () => {
  const kernel = openDocument(body('One two'))
  const [blockId] = ids(kernel) as [string]
  run(kernel, { type: 'footnote.add', at: { blockId, offset: 3 }, text: 'Below' })
  run(kernel, { type: 'endnote.add', at: { blockId, offset: 0 }, text: 'Behind' })
  // Reopened before converting, so that the endnote 'Behind' is one the file brought along and the
  // converted note has to join it there.
  const opened = new WordKernel()
  opened.open(kernel.save())
  run(opened, { type: 'note.convert', noteId: opened.document.footnotes[0]!.id, to: 'endnote' })
  const again = new WordKernel()
  again.open(opened.save())
  const { footnotes, endnotes } = again.document
  expect([footnotes, endnotes.map(({ text }) => text)]).toEqual([[], ['Behind', 'Below']])
})

// The numbers are paragraph and offset of the start, then of the end. The sections are dates and
// title with 1 column, story and yellow with 2, behind with 1, and the empty line with 3. In the
// second case 'llow' survives and holds the end of the 2-column section, so 'dates' now belongs to
// that one: 2, 1, 3. In the third the empty line goes, and its 3 columns with it.
test.each([
  ['a deleted story', [1, 1, 3, 6], ['dates', 't', 'behind', ''], [1, 1, 3]],
  ['a story of which a word is left', [1, 0, 3, 2], ['dates', 'llow', 'behind', ''], [2, 1, 3]],
  ['an empty line at the end', [4, 6, 5, 0], ['dates', 'title', 'story', 'yellow', 'behind'], [1, 2, 1]],
])('columns go with their text and come to no other: %s', (_, [from, start, to, end], expected, columns) => {
  const ending = (letters: string, count: number) =>
    `<w:p><w:pPr><w:sectPr><w:type w:val="continuous"/><w:cols w:num="${count}"/></w:sectPr></w:pPr><w:r><w:t>${letters}</w:t></w:r></w:p>`
  const kernel = openDocument({
    body: body('dates') + ending('title', 1) + body('story') + ending('yellow', 2) + ending('behind', 1) + body(''),
    section: '<w:sectPr><w:type w:val="continuous"/><w:cols w:num="3"/></w:sectPr>',
  })
  run(kernel, { type: 'text.delete', range: range(kernel, from!, start!, to!, end!) })
  const again = new WordKernel()
  again.open(kernel.save())
  for (const one of [kernel, again]) {
    expect(texts(one)).toEqual(expected)
    // A section with one column may have no columnCount, so it is read as 1.
    expect(one.document.sections.map(({ columnCount = 1 }) => columnCount)).toEqual(columns)
  }
})

// Each change gets the ids of the blocks, breaks included: One, break, Two, break, Three. Index 1
// is thus the first break. Deleting it gives 'One' the 2 columns of the section it now belongs to,
// so 2 and 3 remain. Moving it behind 'Three' puts the 2-column section last: 1, 3, 2.
test.each<[string, boolean, (blocks: readonly string[]) => DocxCommand, readonly number[]]>([
  ['deleted', false, ([, id]) => ({ type: 'paragraph.delete', blockIds: [id!] }), [2, 3]],
  ['deleted', true, ([, id]) => ({ type: 'paragraph.delete', blockIds: [id!] }), [2, 3]],
  [
    'moved behind another',
    false,
    ([, ...blocks]) => ({ type: 'document.blocks.move', blockIds: [blocks[0]!], afterBlockId: blocks.at(-1)! }),
    [1, 3, 2],
  ],
  [
    'among blocks that move',
    true,
    (blocks) => ({ type: 'document.blocks.move', blockIds: blocks.slice(0, 2), afterBlockId: blocks.at(-1)! }),
    [1, 2, 3],
  ],
])('sections keep to their breaks when one is %s, tracked: %s', (_, enabled, change, expected) => {
  const columns = (count: number) => `<w:sectPr><w:cols w:num="${count}"/></w:sectPr>`
  const ending = (text: string, count: number) =>
    `<w:p><w:pPr>${columns(count)}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
  const kernel = openDocument({ body: ending('One', 1) + ending('Two', 2) + body('Three'), section: columns(3) })
  run(kernel, { type: 'tracking.set', enabled })
  run(kernel, change(kernel.document.blocks.map(({ id }) => id)))
  const again = new WordKernel()
  again.open(kernel.save())
  for (const { document } of [kernel, again]) {
    expect(document.sections.map(({ columnCount = 1 }) => columnCount)).toEqual(expected)
    // Collects the sections in the order of their breaks. The first section has no break, so this
    // must equal the list from index 1 on; otherwise blocks and sections have come apart.
    const begun = document.blocks.flatMap((block) => (block.type === 'sectionBreak' ? [block.section.id] : []))
    expect(begun).toEqual(document.sections.slice(1).map(({ id }) => id))
  }
})

test('a footer stays when the break behind its section goes', () => {
  const kernel = openDocument(body('One', 'Two'))
  const [{ id: sectionId }] = kernel.document.sections as [{ id: string }]
  run(kernel, [
    { type: 'headerFooter.set', sectionId, kind: 'footer', text: 'Page {{PAGE}}' },
    { type: 'section.insert', afterBlockId: ids(kernel)[0]! },
  ])
  // Deletes the break by its own id, where other tests delete the section.
  const breakId = kernel.document.blocks.find(({ type }) => type === 'sectionBreak')!.id
  run(kernel, { type: 'break.delete', breakId })
  const again = new WordKernel()
  again.open(kernel.save())
  for (const { document } of [kernel, again]) {
    expect(document.sections.map(({ footer }) => footer?.text)).toEqual(['Page {{PAGE}}'])
  }
})

test('a footer that the next section takes over keeps its pictures, and prefixes that only its part declares', () => {
  const made = openDocument(body('One', 'Two'))
  const [{ id: sectionId }] = made.document.sections as [{ id: string }]
  run(made, [
    { type: 'headerFooter.set', sectionId, kind: 'footer', text: 'Club' },
    { type: 'section.insert', afterBlockId: ids(made)[0]! },
  ])
  // From here the saved file is edited by hand, to give the footer a picture and a prefix that the
  // commands above didn't make.
  const editor = new PackageEditor(new OpenXmlPackage(made.save()), undefined)
  editor.ensureDefaultType('png', 'image/png')
  // Only the name of the part and its relation are checked below, so one byte will do for an
  // image.
  editor.write('word/media/logo.png', new Uint8Array([1]))
  // The relation belongs to the footer part, so the id is valid only there. A footer copied to
  // another part without its relations would lose the picture.
  const id = editor.relate('word/footer1.xml', 'image', 'word/media/logo.png')
  const picture = `<w:r><w:drawing><wp:inline><wp:extent cx="9525" cy="9525"/><wp:docPr id="1" name="a"/><a:graphic><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/picture"><pic:pic><pic:blipFill><a:blip r:embed="${id}"/></pic:blipFill><pic:spPr/></pic:pic></a:graphicData></a:graphic><wp14:sizeRelH relativeFrom="page"/></wp:inline></w:drawing></w:r>`
  // The prefix is declared on the root of the footer and nowhere else. Content taken over without
  // that declaration would no longer be valid XML with namespaces.
  const footer = editor
    .text('word/footer1.xml')!
    .replace('<w:ftr', '<w:ftr xmlns:wp14="http://schemas.microsoft.com/office/word/2010/wordprocessingDrawing"')
  editor.write('word/footer1.xml', footer.replace('</w:p>', `${picture}</w:p>`))
  const kernel = new WordKernel()
  kernel.open(editor.finish() as Uint8Array<ArrayBuffer>)
  run(kernel, { type: 'break.delete', breakId: kernel.document.blocks.find(({ type }) => type === 'sectionBreak')!.id })
  const file = new OpenXmlPackage(kernel.save())
  // The path is looked up through the document, since the footer may be written under another name
  // than the one edited above.
  const path = file.relatedPart('word/document.xml', 'footer')!
  expect(file.relatedPart(path, 'image')).toBe('word/media/logo.png')
  expect(file.load(path)).toMatch(/<w:ftr [^>]*xmlns:wp14=.*<wp14:sizeRelH/s)
})

test('a line below a header outlives another text', () => {
  const line = '<w:pBdr><w:bottom w:val="single" w:sz="8" w:space="1" w:color="FF0000"/></w:pBdr>'
  const made = openDocument(body('Text'))
  const [{ id: sectionId }] = made.document.sections as [{ id: string }]
  run(made, { type: 'headerFooter.set', sectionId, kind: 'header', text: 'Old' })
  const editor = new PackageEditor(new OpenXmlPackage(made.save()), undefined)
  // The space in the pattern keeps it from matching w:pPr. The border goes right behind the
  // opening tag of the first paragraph, where its properties belong.
  editor.write(
    'word/header1.xml',
    editor.text('word/header1.xml')!.replace(/(<w:p [^>]*>)/, `$1<w:pPr>${line}</w:pPr>`),
  )
  const kernel = new WordKernel()
  kernel.open(editor.finish() as Uint8Array<ArrayBuffer>)
  run(kernel, { type: 'headerFooter.set', sectionId: kernel.document.sections[0]!.id, kind: 'header', text: 'New' })
  // The words are replaced but the paragraph keeps its properties, so the red line is still in the
  // part.
  expect(new OpenXmlPackage(kernel.save()).load('word/header1.xml')).toMatch(/<w:bottom [^>]*w:color="FF0000"/)
})

// The page break behind 'One' puts the empty paragraph on a new page. If the next section begins
// on yet another page, that paragraph has its page to itself and is seen. If it is continuous, its
// text follows on the same page and the paragraph stays unseen.
test.each([
  ['nextPage', false],
  ['continuous', true],
])('the empty line that a section ends with is seen where it has the page to itself: before %s', (type, isUnseen) => {
  const page = '<w:p><w:r><w:t>One</w:t><w:br w:type="page"/></w:r></w:p>'
  const section = `<w:sectPr><w:type w:val="${type}"/></w:sectPr>`
  // The type stands in the properties of the last section, because it tells how that section
  // begins, not how the one before it ends.
  const kernel = openDocument({ body: `${page}<w:p><w:pPr><w:sectPr/></w:pPr></w:p><w:p/>`, section })
  expect('sectionBreakCarrier' in kernel.document.blocks[1]!).toBe(isUnseen)
})

test('to accept or refuse what became of its last paragraph leaves a section as it is', () => {
  const decide = (command: (ids: readonly string[]) => DocxCommand, type: 'revision.accept' | 'revision.reject') => {
    const last = '<w:p><w:pPr><w:sectPr/></w:pPr><w:r><w:t>Two</w:t></w:r></w:p>'
    const kernel = openDocument(body('One', last, 'Three'))
    // The intent makes this one command tracked.
    run(kernel, command(ids(kernel)), { intents: [{ tracked: true }] })
    // Decided after reopening, so the tracked changes are those read from the file.
    const reopened = new WordKernel()
    reopened.open(kernel.save())
    run(reopened, { type })
    expect(reopened.document.sections).toHaveLength(2)
    return texts(reopened)
  }
  const taken = ([, two]: readonly string[]) => ({ type: 'paragraph.delete', blockIds: [two!] }) as const
  // Even with the deletion accepted, an empty paragraph stays where 'Two' was, as the end of the
  // section needs one to hold it.
  expect(decide(taken, 'revision.accept')).toEqual(['One', '', 'Three'])
  // Refusing brings 'Two' back, with the empty paragraph still behind it.
  expect(decide(taken, 'revision.reject')).toEqual(['One', 'Two', '', 'Three'])
  const moved = ([, two, three]: readonly string[]) =>
    ({ type: 'document.blocks.move', blockIds: [two!], afterBlockId: three! }) as const
  // 'Two' now stands behind 'Three', in the last section, and the end of the first stays where it
  // was.
  expect(decide(moved, 'revision.accept')).toEqual(['One', '', 'Three', 'Two'])
  const added = ([, two]: readonly string[]) => ({ type: 'paragraph.insert', after: two!, text: 'New' }) as const
  expect(decide(added, 'revision.reject')).toEqual(['One', 'Two', '', 'Three'])
})

test('behind a table at the end of a section there is a line to write on', () => {
  const [line, end] = ['<w:p><w:r><w:t>One</w:t></w:r></w:p>', '<w:p><w:pPr><w:sectPr/></w:pPr></w:p>']
  const kernel = openDocument({ body: `${line}${end}${line}` })
  // Looks at the block right behind the first table, which must be a paragraph and not a mere
  // carrier.
  const isSeen = () => {
    const { blocks } = kernel.document
    const behind = blocks[blocks.findIndex(({ type }) => type === 'table') + 1]!
    return behind.type === 'paragraph' && !behind.sectionBreakCarrier
  }
  run(kernel, { type: 'table.insert', at: { blockId: ids(kernel)[0]!, offset: 3 }, rows: 1, columns: 2 })
  expect(isSeen()).toBe(true)
  // Takes the XML of the table out of the saved file, to build the two files below that have no
  // line of their own behind it.
  const [table] = new OpenXmlPackage(kernel.save()).load('word/document.xml')!.match(/<w:tbl>.*<\/w:tbl>/)!
  // Here the paragraph with the end of the section directly follows the table. It would be unseen
  // elsewhere, but is shown here as the only place to write behind the table.
  kernel.open(fileOf({ body: `${table}${end}${line}` }))
  expect(isSeen()).toBe(true)
  kernel.open(fileOf({ body: `${table}${line}` }))
  // No section ends here yet, so the insert itself has to provide the line between table and
  // break.
  run(kernel, { type: 'section.insert', afterBlockId: kernel.document.blocks[0]!.id })
  expect(isSeen()).toBe(true)
})
