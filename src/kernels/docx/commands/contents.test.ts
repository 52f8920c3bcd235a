/*
 * Checks generated lists, that is tables of contents, indexes and tables of authorities, through
 * their whole life: inserting, updating, changing options and deleting. A document is built from
 * raw XML, a command is run, and the paragraphs are compared as text in which a tab parts an entry
 * from its page. Many cases save and open the result again, since a list must still be known as
 * one from the file alone. Lists are found anew from the blocks after a change and not remembered.
 * Page numbers come from the caller as resolved pages for field ids; an entry without a known page
 * shows 1.
 */
import { expect, test } from 'vitest'
import {
  collectGeneratedLists,
  contentsLookOf,
  type DocxCommand,
  type FieldNode,
  mergeTabStops,
  type ParagraphBlock,
  resolveStyle,
  type TableBlock,
  walkInlineNodes,
} from '@/word/model'
import { ids, openDocument, run, texts } from '../document.fixture'
import { WordKernel } from '../word-kernel'

/**
 * The style ids have no space and the names do, 'Heading2' against 'heading 2'. A case below
 * depends on that difference.
 */
const styles = [1, 2, 3]
  .map(
    (level) => `<w:style w:type="paragraph" w:styleId="Heading${level}"><w:name w:val="heading ${level}"/></w:style>`,
  )
  .join('')
const heading = (level: number, text: string) =>
  `<w:p><w:pPr><w:pStyle w:val="Heading${level}"/></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`

/**
 * Texts are numbered by position and not by level: levels 1, 2, 1 give H0, H1 and H2, where H1 is
 * the second-level one. The empty paragraphs at both ends give the list a place to go and a
 * neighbour.
 */
const open = (...levels: number[]) =>
  openDocument({ styles, body: `<w:p/>${levels.map((level, index) => heading(level, `H${index}`)).join('')}<w:p/>` })

/**
 * A fresh kernel that knows nothing but the saved bytes.
 */
function reopened(kernel: WordKernel): WordKernel {
  const again = new WordKernel()
  again.open(kernel.save())
  return again
}

/**
 * Inserts behind the first block, so in these documents block 1 is the title and the entries begin
 * at block 2. The cast allows options that differ from case to case.
 */
const insert = (kernel: WordKernel, options = {}) =>
  run(kernel, { type: 'toc.insert', afterBlockId: ids(kernel)[0]!, title: 'Contents', ...options } as DocxCommand)

/**
 * Collects the page references in document order, which for one table of contents is the order of
 * its entries.
 */
function pagesOf(kernel: WordKernel): FieldNode[] {
  const found: FieldNode[] = []
  walkInlineNodes(kernel.document.blocks, (node) => {
    if (node.type === 'field' && node.fieldType === 'PAGEREF') found.push(node)
  })
  return found
}

test('a new chapter has a target of its own, also where one that was moved stood before', () => {
  const moved = '<w:bookmarkStart w:id="1" w:name="_Toc000000005"/><w:r><w:t>A</w:t></w:r><w:bookmarkEnd w:id="1"/>'
  const style = '<w:pPr><w:pStyle w:val="Heading1"/></w:pPr>'
  // The paragraph id of B has the same digits as the bookmark that A already carries. A name made
  // from that id alone would be taken, so B has to get the next one, 6.
  const next = `<w:p w14:paraId="00000005">${style}<w:r><w:t>B</w:t></w:r></w:p>`
  const kernel = openDocument({ styles, body: `<w:p/><w:p>${style}${moved}</w:p>${next}` })
  insert(kernel)
  expect(pagesOf(kernel).map(({ target }) => target)).toEqual(['_Toc000000005', '_Toc000000006'])
})

test.each([
  ['المدخل', 'الأسعار', 'Lamp', true],
  ['Prices', 'Lamps', 'المدخل', undefined],
])('a table of contents runs as most of its headings do: %s, %s, %s', (...given) => {
  // The last value of a row is the expected direction, the three before it are the titles.
  const [isTurned, ...titles] = [given.at(-1), ...given.slice(0, 3)] as [boolean | undefined, ...string[]]
  // Titles without small Latin letters are marked as right-to-left paragraphs. In the first row
  // that is two of three, so all entries turn; in the second it is one of three, and none does.
  const turned = (title: string) => heading(1, title).replace('</w:pPr>', '<w:bidi/></w:pPr>')
  const headings = titles.map((title) => (/[a-z]/.test(title) ? heading(1, title) : turned(title)))
  const kernel = openDocument({ styles, body: `<w:p/>${headings.join('')}` })
  insert(kernel)
  // Block 0 is the empty paragraph and block 1 the title, so the three entries are blocks 2 to 4.
  const entries = kernel.document.blocks.slice(2, 5) as ParagraphBlock[]
  expect(entries.map(({ format }) => format.rightToLeft)).toEqual([isTurned, isTurned, isTurned])
})

// With `maxLevel` 1, levels 1, 2, 1 leave H0 and H2. Where just 'Heading2' is mapped, H0 drops out
// although it is a first-level heading, and without page numbers the tab goes too. An empty
// document gets a line that says so, and this line belongs to the list like an entry.
test.each<[name: string, levels: number[], options: object, lines: string[]]>([
  ['headings up to the third level', [1, 2, 3], {}, ['H0\t1', 'H1\t1', 'H2\t1']],
  ['the first level only', [1, 2, 1], { maxLevel: 1 }, ['H0\t1', 'H2\t1']],
  ['one heading', [2], {}, ['H0\t1']],
  [
    'styles without page numbers',
    [1, 2],
    { styleLevels: [{ styleId: 'Heading2', level: 1 }], pageNumbers: false },
    ['H1'],
  ],
  ['nothing', [], {}, ['No table of contents entries found.']],
])('a table of contents lists %s, and is one after saving', (_name, levels, options, lines) => {
  const kernel = open(...levels)
  const { blocks } = kernel.document
  insert(kernel, options)
  // The same checks run on the live document and on the saved one, so the deletion must also work
  // on a list read from a file.
  for (const one of [kernel, reopened(kernel)]) {
    expect(texts(one).slice(1, 2 + lines.length)).toEqual(['Contents', ...lines])
    expect(collectGeneratedLists(one.document)).toMatchObject([
      { kind: 'tableOfContents', titleBlockId: ids(one)[1], blockIds: ids(one).slice(2, 2 + lines.length) },
    ])
    run(one, { type: 'toc.delete', listId: collectGeneratedLists(one.document)[0]!.id })
    expect(collectGeneratedLists(one.document)).toEqual([])
    // Deleting takes the title and the entries, and leaves the ids of the other blocks as they
    // were, even in the saved copy.
    expect(ids(one)).toEqual(blocks.map((block) => block.id))
  }
})

test('the code of a table of contents calls styles by their names, as other programs do', () => {
  const kernel = open(2)
  insert(kernel, { styleLevels: [{ styleId: 'Heading2', level: 1 }] })
  // The command named the style id 'Heading2', but the field code must hold the style's name with
  // its space, followed by the level.
  expect(collectGeneratedLists(kernel.document)[0]!.instruction).toContain('"Heading 2,1"')
})

test('a table of contents asked for in a table comes behind it', () => {
  const cell = '<w:tc><w:p><w:r><w:t>Cell</w:t></w:r></w:p></w:tc>'
  const kernel = openDocument({ styles, body: `<w:tbl><w:tr>${cell.repeat(3)}</w:tr></w:tbl>${heading(1, 'H0')}` })
  const table = kernel.document.blocks[0] as TableBlock
  // The block named here is the paragraph inside the first cell, not the table.
  run(kernel, { type: 'toc.insert', afterBlockId: table.rows[0]!.cells[0]!.blocks[0]!.id, title: 'Contents' })
  // The title and one entry come directly behind the table and before the heading.
  expect(kernel.document.blocks.map(({ type }) => type)).toEqual(['table', 'paragraph', 'paragraph', 'paragraph'])
  expect(collectGeneratedLists(kernel.document)).toMatchObject([{ titleBlockId: kernel.document.blocks[1]!.id }])
  const { format } = kernel.document.blocks[2] as ParagraphBlock
  // The page number's stop lies beyond 300 points, so it was measured by the width of the text
  // area and not by one of three cells.
  expect(format.tabStops![0]!.positionPt).toBeGreaterThan(300)
})

// Positions in the file are twentieths of a point: 960 is 48 and 8700 is 435. The stop at 435 must
// not catch the page number, so it is missing from all three results. The one at 48 stays when a
// chapter number needs it, and a number too wide for it gets a further stop at 66.
test.each([
  ['none', undefined, [468]],
  ['short', '%1', [48, 468]],
  ['wider than their stop', 'Chapter %1:', [48, 66, 468]],
])('page numbers of a list pass the stops that its styles have for other things; numbers: %s', (_, text, expected) => {
  // Without a number text the heading gets no reference to the list, so the numbering part below
  // is written but not used.
  const numbering = text ? '<w:numPr><w:numId w:val="1"/></w:numPr>' : ''
  const tabs = '<w:tab w:val="left" w:pos="960"/><w:tab w:val="left" w:leader="dot" w:pos="8700"/>'
  const style = `<w:style w:type="paragraph" w:styleId="TOC1"><w:name w:val="toc 1"/><w:pPr><w:tabs>${tabs}</w:tabs></w:pPr></w:style>`
  const level = `<w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="${text}"/></w:lvl>`
  const lists = `<w:abstractNum w:abstractNumId="0">${level}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`
  const title = heading(1, 'H0').replace('</w:pPr>', `${numbering}</w:pPr>`)
  const kernel = openDocument({ styles: styles + style, numbering: lists, body: `<w:p/>${title}` })
  insert(kernel)
  const entry = () => kernel.document.blocks[2] as ParagraphBlock
  // The style's stops and the entry's own are merged, as that is what a tab meets. An entry can
  // therefore be right just by cancelling a stop that its style sets.
  const stops = () =>
    mergeTabStops(resolveStyle(kernel.document.styles, 'TOC1')!.paragraphFormat!.tabStops, entry().format.tabStops)
  expect(stops().map(({ positionPt }) => positionPt)).toEqual(expected)
  // A second making of the list must arrive at the same stops and not add to those of the first.
  run(kernel, { type: 'toc.update', listId: collectGeneratedLists(kernel.document)[0]!.id, mode: 'entire' })
  expect(stops().map(({ positionPt }) => positionPt)).toEqual(expected)
})

test('an update takes new headings and keeps known pages', () => {
  const first = open(1, 1)
  insert(first, { contentControl: true })
  const kernel = reopened(first)
  const [list] = collectGeneratedLists(kernel.document)
  const listId = list!.id
  // Labels begin at 7, so a page that was carried over can be told from the 1 of an entry whose
  // page is unknown.
  const resolvedPages = pagesOf(kernel).map(({ id }, index) => ({ fieldId: id, pageLabel: String(index + 7) }))
  run(kernel, { type: 'toc.update', listId, mode: 'pageNumbers', resolvedPages })
  expect(texts(kernel).slice(2, 4)).toEqual(['H0\t7', 'H1\t8'])
  // Block 4 is the first heading behind the title and two entries. The line break makes 'New' a
  // paragraph of its own in front of H0, and it is listed as a heading too.
  run(kernel, { type: 'text.insert', at: { blockId: ids(kernel)[4]!, offset: 0 }, text: 'New\n' })
  run(kernel, { type: 'toc.update', listId, mode: 'entire' })
  const again = reopened(kernel)
  // 'New' has no known page and shows 1, while H0 and H1 keep 7 and 8 although the whole list was
  // made anew.
  expect(texts(again).slice(1, 6)).toEqual(['Contents', 'New\t1', 'H0\t7', 'H1\t8', 'New'])
  // The frame covers the title and three entries, blocks 1 to 4.
  expect(again.document.contentControls).toMatchObject([{ type: 'docPartObj', blockIds: ids(again).slice(1, 5) }])
  // A title of the document above it stands outside its frame.
  run(again, { type: 'paragraph.split', at: { blockId: ids(again)[1]!, offset: 0 } })
  // A split at offset 0 puts an empty paragraph above the title. After saving, the frame begins
  // one block later and leaves that paragraph outside.
  const titled = reopened(again)
  expect(titled.document.contentControls).toMatchObject([{ type: 'docPartObj', blockIds: ids(titled).slice(2, 6) }])
})

// The field begins in the paragraph with 'Old', but its end mark stands in the next one, which is
// not an entry. Removing the entry alone would leave an end without a beginning.
test.each(['toc.update', 'toc.delete'] as const)('%s leaves no half of a field that ends behind the list', (type) => {
  const mark = (kind: string) => `<w:r><w:fldChar w:fldCharType="${kind}"/></w:r>`
  const kernel = openDocument({
    styles,
    body:
      `<w:p>${mark('begin')}<w:r><w:instrText> TOC \\o "1-3" </w:instrText></w:r>${mark('separate')}<w:r><w:t>Old</w:t></w:r></w:p>` +
      `<w:p>${mark('end')}</w:p>${heading(1, 'H0')}${heading(2, 'H1')}`,
  })
  const [list] = collectGeneratedLists(kernel.document)
  run(kernel, { type, listId: list!.id, ...(type === 'toc.update' && { mode: 'entire' }) } as DocxCommand)
  const again = reopened(kernel)
  // The paragraph that held the end mark stays as an empty one, behind the new entries after an
  // update and at the top after a deletion.
  expect(texts(again)).toEqual([...(type === 'toc.update' ? ['H0\t1', 'H1\t1'] : []), '', 'H0', 'H1'])
  expect(collectGeneratedLists(again.document).map(({ blockIds }) => blockIds.length)).toEqual(
    type === 'toc.update' ? [2] : [],
  )
})

test('an index sorts its entries, and keeps known pages in an update', () => {
  const kernel = openDocument({ body: '<w:p/><w:p/>' })
  const at = { blockId: ids(kernel)[0]!, offset: 0 }
  // Marked in the order pear, Apple, so the sorted result cannot come from the order in the text.
  for (const indexMain of ['pear', 'Apple']) run(kernel, { type: 'field.insert', at, field: 'indexEntry', indexMain })
  run(kernel, { type: 'index.insert', afterBlockId: ids(kernel)[0]!, includeHeadings: true, entryPageSeparator: ' ' })
  const again = reopened(kernel)
  expect(texts(again).slice(1, 5)).toEqual(['A', 'Apple 1', 'P', 'pear 1'])
  // A letter heading is kept with the entry below it, so a page cannot end between the two.
  const keeps = (again.document.blocks as ParagraphBlock[]).map(({ format }) => format.keepWithNext ?? false)
  expect(keeps.slice(1, 5)).toEqual([true, false, true, false])
  const [list] = collectGeneratedLists(again.document)
  expect(list).toMatchObject({ kind: 'index', blockIds: ids(again).slice(1, 5) })
  // 'pear 1' is six characters long, so the '2' at offset 6 turns its page into 12. The update has
  // to take that as the known page, while the new 'plum' starts with 1.
  run(again, [
    { type: 'text.insert', at: { blockId: ids(again)[4]!, offset: 6 }, text: '2' },
    { type: 'field.insert', at, field: 'indexEntry', indexMain: 'plum' },
    { type: 'index.update', listId: list!.id },
  ])
  expect(texts(again).slice(1, 6)).toEqual(['A', 'Apple 1', 'P', 'pear 12', 'plum 1'])
})

// The document ends with the index here, so a last section with one column and an empty paragraph
// has to be made for whatever is written next.
test('text behind an index in columns takes the whole width, at the end of the document too', () => {
  const kernel = openDocument({ body: '<w:p/>' })
  run(kernel, {
    type: 'field.insert',
    at: { blockId: ids(kernel)[0]!, offset: 0 },
    field: 'indexEntry',
    indexMain: 'a',
  })
  run(kernel, { type: 'index.insert', afterBlockId: ids(kernel)[0]!, columns: 2 })
  expect(kernel.document.sections.map(({ columnCount }) => columnCount)).toEqual([1, 2, 1])
  expect(texts(kernel).at(-1)).toBe('')
})

test('an index in columns has a section of its own, which goes with it', () => {
  const kernel = openDocument({ body: '<w:p/><w:p><w:r><w:t>behind</w:t></w:r></w:p>' })
  const at = { blockId: ids(kernel)[0]!, offset: 0 }
  // A section that says nothing about columns counts as having one.
  const columns = (one = kernel) => one.document.sections.map(({ columnCount = 1 }) => columnCount)
  for (const indexMain of ['pear', 'apple']) run(kernel, { type: 'field.insert', at, field: 'indexEntry', indexMain })
  run(kernel, { type: 'index.insert', afterBlockId: ids(kernel)[0]!, title: 'Index', columns: 2 })
  const again = reopened(kernel)
  expect(columns(again)).toEqual([1, 2, 1])
  // Both borders are continuous, so neither the index nor the text behind it begins on a new page.
  expect(again.document.sections.slice(1).map(({ type }) => type)).toEqual(['continuous', 'continuous'])
  const [list] = collectGeneratedLists(again.document)
  run(again, { type: 'index.options', listId: list!.id, columns: 3 })
  expect(columns(again)).toEqual([1, 3, 1])
  // The list is looked up again, because the change of columns may have given it another id.
  run(again, { type: 'index.delete', listId: collectGeneratedLists(again.document)[0]!.id })
  // The sections made for the index go with it, and the paragraphs around it stand in one section
  // again.
  expect(columns(again)).toEqual([1])
  expect(texts(again)).toEqual(['', 'behind'])
})

test('entries of an index and of authorities get the pages that layout has found', () => {
  const kernel = openDocument({ body: '<w:p/><w:p/>' })
  const at = { blockId: ids(kernel)[0]!, offset: 0 }
  // The first citation carries the long form and the category, the second one just the short form;
  // both must end in one entry under the long form.
  const cite = { type: 'field.insert', at, field: 'authorityEntry', shortCitation: 'Doe' } as const
  run(kernel, [
    { type: 'field.insert', at, field: 'indexEntry', indexMain: 'pear' },
    { type: 'field.insert', at, field: 'indexEntry', indexMain: 'pear' },
    { ...cite, longCitation: 'Doe v. Roe (1999)', category: 1 },
    cite,
    { type: 'authorities.insert', afterBlockId: ids(kernel)[0]!, category: 1 },
    { type: 'index.insert', afterBlockId: ids(kernel)[0]!, entryPageSeparator: ' ' },
  ])
  const resolvedPages: { fieldId: string; pageLabel: string }[] = []
  walkInlineNodes(kernel.document.blocks, (node) => {
    // Labels count the fields in document order from 4: the two 'pear' marks get 4 and 5, the two
    // citations 6 and 7.
    if (node.type === 'field') resolvedPages.push({ fieldId: node.id, pageLabel: String(resolvedPages.length + 4) })
  })
  const lists = collectGeneratedLists(kernel.document)
  run(
    kernel,
    lists.map(({ id: listId, kind }) => ({
      type: kind === 'index' ? 'index.update' : 'authorities.update',
      listId,
      resolvedPages,
    })),
  )
  // The index was inserted last but behind the same block, so it stands above the table of
  // authorities.
  expect(texts(kernel).slice(1, 5)).toEqual(['pear 4, 5', '', 'Cases', 'Doe v. Roe (1999)\t6, 7'])
})

test('an index shows ranges, Roman pages, bold numbers and references to other entries as they were marked', () => {
  const kernel = openDocument({ body: '<w:p/><w:p/>' })
  const at = { blockId: ids(kernel)[0]!, offset: 0 }
  const mark = (indexMain: string, more: object = {}): DocxCommand => ({
    type: 'field.insert',
    at,
    field: 'indexEntry',
    indexMain,
    ...more,
  })
  run(kernel, [
    mark('boats', { indexPageRangeBookmark: 'all' }),
    mark('boats', { indexSub: 'old', indexBoldPageNumber: true }),
    mark('boats', { indexSub: 'sunk' }),
    mark('vessels', { indexCrossReference: 'See boats' }),
    { type: 'index.insert', afterBlockId: ids(kernel)[0]! },
  ])
  const marks: string[] = []
  // Fields inside a generated list are passed over, so what is left are the four marks in the
  // order they were inserted. The last one is a cross-reference and needs no page.
  walkInlineNodes(kernel.document.blocks, (node, { generatedList }) => {
    if (node.type === 'field' && !generatedList) marks.push(node.id)
  })
  const [range, old, sunk] = marks
  // The marked range is given twice, with its first page 1 and its last page 3, which the index
  // shows as 1-3. The label 'iv' must come through as it is and not be turned into a number.
  const resolvedPages = [
    [range, '1'],
    [range, '3'],
    [old, '12'],
    [sunk, 'iv'],
  ].map(([fieldId, pageLabel]) => ({ fieldId: fieldId!, pageLabel: pageLabel! }))
  const listId = () => collectGeneratedLists(kernel.document)[0]!.id
  run(kernel, { type: 'index.update', listId: listId(), resolvedPages })
  expect(texts(kernel).slice(1, 5)).toEqual(['boats\t1-3', 'old\t12', 'sunk\tiv', 'vessels. See boats'])
  const bold: string[] = []
  // Read from the saved file: of all page numbers just the 12 is bold, and neither its entry's
  // words nor its neighbours are.
  walkInlineNodes(reopened(kernel).document.blocks, (node) => {
    if (node.type === 'text' && node.format?.bold) bold.push(node.text)
  })
  expect(bold).toEqual(['12'])
  // Run-in puts the sub-entries into the paragraph of their main entry, so three lines become one,
  // with a colon before the first sub-entry and semicolons between them.
  run(kernel, { type: 'index.options', listId: listId(), runIn: true })
  run(kernel, { type: 'index.update', listId: listId(), resolvedPages })
  expect(texts(kernel).slice(1, 3)).toEqual(['boats, 1-3: old, 12; sunk, iv', 'vessels. See boats'])
})

test('a table of contents lists a bookmarked chapter of a file whose bookmark goes over several paragraphs', () => {
  // The bookmark opens between A and B and closes between C and D, outside of any paragraph. B and
  // C lie in it and are listed, A and D are not.
  const body = `${heading(1, 'A')}<w:bookmarkStart w:id="7" w:name="part"/>${heading(1, 'B')}${heading(1, 'C')}<w:bookmarkEnd w:id="7"/>${heading(1, 'D')}`
  const kernel = openDocument({ styles, body })
  // No block is named, and the list then comes at the top of the document.
  run(kernel, { type: 'toc.insert', bookmark: 'part' })
  expect(texts(kernel).slice(0, 3)).toEqual(['B\t1', 'C\t1', 'A'])
})

test('a ready look is written into the styles of entries', () => {
  const kernel = open(1, 2)
  insert(kernel, { formatPreset: 'formal' })
  // The look is recognised from the styles of the reopened file, so it has to be written there and
  // not just onto the entries.
  expect(contentsLookOf(reopened(kernel).document.styles)).toBe('formal')
})

test.each<[name: string, insert: DocxCommand]>([
  ['a table of contents', { type: 'toc.insert', title: 'Contents' }],
  ['a list of figures', { type: 'toc.insert', captionLabel: 'Figure' }],
  ['an index', { type: 'index.insert' }],
  ['an index in columns', { type: 'index.insert', columns: 2 }],
  ['tables of authorities', { type: 'authorities.insert' }],
])('what is written behind and above %s stays when the list is made anew', (_name, command) => {
  const end = '<w:p><w:pPr><w:sectPr><w:pgNumType w:start="5"/></w:sectPr></w:pPr></w:p>'
  // Once with the list at the end of the document, and once at the end of a section with more text
  // behind it.
  for (const body of [heading(1, 'H0'), `${heading(1, 'H0')}${end}${heading(1, 'Later')}`]) {
    const kernel = openDocument({ styles, body })
    // With a section break, block 1 is the paragraph that carries the break and the list goes
    // behind that one; otherwise it goes behind the heading.
    const place = kernel.document.blocks.findLast(({ type }) => type === 'sectionBreak') ? 1 : 0
    // The receipt's selection tells where the cursor stands after the insertion, which is where a
    // user would write on.
    const { selection } = run(kernel, { ...command, afterBlockId: ids(kernel)[place]! } as DocxCommand).receipt
    const at = selection!.anchor
    // 'Written on' has ten characters, so the split at 10 falls at its end and begins an empty
    // paragraph.
    run(kernel, [
      { type: 'text.insert', at, text: 'Written on' },
      { type: 'paragraph.split', at: { blockId: at.blockId, offset: 10 } } as DocxCommand,
    ])
    const top = { blockId: collectGeneratedLists(kernel.document)[0]!.blockIds[0]!, offset: 0 }
    // The first entry is split at its start. The front half keeps the block id, so the title is
    // typed into the empty paragraph above the list, and the update must not take it for an entry.
    run(kernel, [
      { type: 'paragraph.split', at: top },
      { type: 'text.insert', at: top, text: 'Its title' },
      { type: 'field.updateAll', includeGeneratedLists: true },
    ])
    const again = reopened(kernel)
    // Updated once more from the file, where what belongs to the list has to be read from the
    // saved marks.
    run(again, { type: 'field.updateAll', includeGeneratedLists: true })
    expect(texts(again)).toEqual(expect.arrayContaining(['Its title', 'Written on']))
    // Other programs write the entries anew, and what a section says with them.
    const entries = again.document.blocks.flatMap((block, index) =>
      block.type === 'paragraph' && block.generatedList ? [again.document.blocks[index + 1]!.type] : [],
    )
    expect(entries).not.toContain('sectionBreak')
  }
})

test('behind a list at the end of a section, people write on in a line that they see', () => {
  const end = '<w:p><w:pPr><w:sectPr/></w:pPr></w:p>'
  const kernel = openDocument({ styles, body: `${heading(1, 'H0')}${end}${heading(1, 'Later')}` })
  const { selection } = run(kernel, { type: 'toc.insert', afterBlockId: ids(kernel)[0]!, title: 'Contents' }).receipt
  const line = kernel.document.blocks.findIndex(({ id }) => id === selection!.anchor.blockId)
  // Three blocks are needed: an empty line for the cursor, the paragraph that carries the section
  // break, and the break. Were the cursor's line the carrier itself, the text would go into the
  // paragraph that ends the section.
  expect(kernel.document.blocks.slice(line, line + 3)).toMatchObject([
    { children: [] },
    { sectionBreakCarrier: true },
    { type: 'sectionBreak' },
  ])
  expect(kernel.document.blocks[line]).not.toHaveProperty('sectionBreakCarrier')
})

test('page numbers go along with the edge of a page that has got another width', () => {
  const kernel = open(1)
  insert(kernel)
  // Looks the entry up on each call, because an update makes the entries anew and the old ids may
  // be gone.
  const stop = () => {
    const [id] = collectGeneratedLists(kernel.document)[0]!.blockIds
    return (kernel.document.blocks.find((one) => one.id === id) as ParagraphBlock).format.tabStops![0]!.positionPt
  }
  const [before, sectionId] = [stop(), kernel.document.sections[0]!.id]
  const turn = (width: number) => {
    // Changing the page does not by itself remake the list; the stop is read after an update of
    // the generated lists.
    run(kernel, { type: 'section.format', sectionId, format: { pageSize: { width, height: 900 } } })
    run(kernel, { type: 'field.updateAll', includeGeneratedLists: true })
    return stop()
  }
  const pageSize = kernel.document.sections[0]!.pageSize!
  // Page sizes are counted in units of three quarters of a point, so 300 more move the stop by 225
  // points. Turning back must bring the first position again.
  expect(turn(pageSize.width + 300)).toBeCloseTo(before + 225, 0)
  expect(turn(pageSize.width)).toBeCloseTo(before, 0)
})

test('entries of numbered chapters have a stop behind the number, and keep the stops of their level', () => {
  // Writes the stops that an entry has itself as 'left 22,right 468'; those that come from its
  // style are not seen here.
  const stopsOf = (kernel: WordKernel) =>
    collectGeneratedLists(kernel.document)[0]!.blockIds.map((id) => {
      const block = kernel.document.blocks.find((one) => one.id === id) as ParagraphBlock
      return (block.format.tabStops ?? []).map(({ positionPt, alignment }) => `${alignment} ${positionPt}`).join()
    })
  const levels = [1, 2].map(
    (level) =>
      `<w:lvl w:ilvl="${level - 1}"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:pStyle w:val="Heading${level}"/><w:lvlText w:val="${level === 1 ? '%1' : '%1.%2'}"/></w:lvl>`,
  )
  const numbering = `<w:abstractNum w:abstractNumId="0">${levels.join('')}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num>`
  // Adds the numbering to the styles of levels 1 and 2 and leaves level 3 without, so one entry of
  // the list has no number.
  const numbered = styles.replaceAll(
    /(heading ([12])"\/>)/g,
    (_, name, level) => `${name}<w:pPr><w:numPr><w:ilvl w:val="${level - 1}"/><w:numId w:val="1"/></w:numPr></w:pPr>`,
  )
  const texts = ['<w:p/>', heading(1, 'H0'), heading(2, 'H1'), heading(3, 'H2'), heading(2, 'H3')].join('')
  const kernel = openDocument({ styles: numbered, numbering, body: `${texts}<w:p/>` })
  insert(kernel)
  // The first level has its number stop at 22 and the second at 44. H2 is on the third level, has
  // no number and so just the stop for its page.
  const expected = ['left 22,right 468', 'left 44,right 468', 'right 468', 'left 44,right 468']
  expect(stopsOf(kernel)).toEqual(expected)
  const again = reopened(kernel)
  run(again, { type: 'field.updateAll', includeGeneratedLists: true })
  expect(stopsOf(again)).toEqual(expected)

  // A list that is inserted before the chapters are written takes them as well.
  const early = openDocument({ styles: numbered, numbering, body: '<w:p/><w:p/>' })
  // No heading exists yet, so the list holds its placeholder line. The last paragraph becomes a
  // numbered heading afterwards, and the update must give its entry the stop at 44 as well.
  insert(early)
  run(early, { type: 'paragraph.format', blockIds: [ids(early).at(-1)!], format: { styleId: 'Heading2' } })
  run(early, { type: 'text.insert', at: { blockId: ids(early).at(-1)!, offset: 0 }, text: 'Chapter' })
  run(early, { type: 'field.updateAll', includeGeneratedLists: true })
  expect(stopsOf(early)).toEqual(['left 44,right 468'])

  // Lists of other programs have the stops in their styles, and only some entries have their own.
  const tabs = '<w:tabs><w:tab w:val="right" w:leader="dot" w:pos="9000"/></w:tabs>'
  // The position 9000 is 450 points. Level 1 has this stop in its style, levels 2 and 3 have none
  // there.
  const entryStyles = [1, 2, 3].map(
    (level) =>
      `<w:style w:type="paragraph" w:styleId="TOC${level}"><w:name w:val="toc ${level}"/>${level === 1 ? `<w:pPr>${tabs}</w:pPr>` : ''}</w:style>`,
  )
  const mark = (kind: string) => `<w:r><w:fldChar w:fldCharType="${kind}"/></w:r>`
  // `own` are the stops of the paragraph itself; `before` and `after` take the halves of the field
  // that spans the three entries.
  const entry = (level: number, own: string, before = '', after = '') =>
    `<w:p><w:pPr><w:pStyle w:val="TOC${level}"/>${own}</w:pPr>${before}<w:r><w:t>Old</w:t><w:tab/><w:t>1</w:t></w:r>${after}</w:p>`
  const code = `${mark('begin')}<w:r><w:instrText> TOC \\o "1-3" </w:instrText></w:r>${mark('separate')}`
  const list = [entry(1, '', code), entry(2, tabs), entry(3, tabs, '', mark('end'))].join('')
  const foreign = openDocument({ styles: styles + entryStyles.join(''), body: `${list}${texts}<w:p/>` })
  run(foreign, { type: 'field.updateAll', includeGeneratedLists: true })
  // Three old entries become four. The first keeps relying on its style and has no stop of its
  // own. H3 had no old entry in its place, and takes the 450 of the second level, not the 468 that
  // a list made here would have.
  expect(stopsOf(foreign)).toEqual(['', 'right 450', 'right 450', 'right 450'])
})

test('a paragraph that is begun at the end of the last entry stands behind the list', () => {
  const kernel = open(1, 1)
  insert(kernel)
  const last = collectGeneratedLists(kernel.document)[0]!.blockIds.at(-1)!
  // Offset 99 lies far behind the four characters of 'H1\t1' and is taken as the end of the entry.
  run(kernel, { type: 'paragraph.split', at: { blockId: last, offset: 99 } })
  const behind = ids(kernel)[ids(kernel).indexOf(last) + 1]!
  run(kernel, { type: 'text.insert', at: { blockId: behind, offset: 0 }, text: 'Mine' })
  run(kernel, { type: 'field.updateAll', includeGeneratedLists: true })
  // The new paragraph was split off from an entry but must not count as one, or the update would
  // throw away what was typed into it.
  expect(texts(kernel).slice(2, 5)).toEqual(['H0\t1', 'H1\t1', 'Mine'])
  expect(texts(reopened(kernel))).toEqual(texts(kernel))
})
