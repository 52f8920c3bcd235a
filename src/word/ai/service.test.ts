/*
 * Exercises the AI adapter of the Word editor from end to end. A fixture opens a small document,
 * commands go in through write and read, and the outcome is checked in the answer, in the
 * paragraph texts or in the controller's document. Calls within a test build on what earlier ones
 * left, so offsets and handles depend on their order. Where a person's own typing is imitated, the
 * test goes past the adapter and calls the controller directly; this is how steps of the two are
 * told apart in the undo history. Callbacks and in-memory stores take the place of the host.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { createMemoryAiHost } from '@/core/ai'
import { allowOutsidePictures } from '@/core/host'
import { fileOf } from '@/kernels/docx/document.fixture'
import { createZipEntry, readZip, writeZip } from '@/ooxml'
import { fieldTypeOf, inlineText, walkInlineNodes } from '../model'
import { createWordEditorController, DOCX_MIME_TYPE } from '../session'
import { at, openForAi, range, withAi } from './ai.fixture'
import type { DocxAiAdapterOptions } from './index'

/**
 * Looks into the controller's document and not into an answer, so a test can see that comments
 * survive in the model itself.
 */
const comment = (controller: Awaited<ReturnType<typeof openForAi>>['controller']) => controller.getDocument().comments

// Each row holds a name, the commands of a single call and the paragraphs expected after it.
// Commands see what earlier ones of the call have left: "Beween" gets its t at offset 2 and
// becomes "Between". Deleting from offset 1 of "One" to offset 2 of "Three" leaves "O" and "ree"
// as two paragraphs. Block ranges include both ends and may be named backwards. In the last row
// the line break splits p2, and the piece split off goes with the range too.
test.each<[string, any[], string[]]>([
  ['replaces a paragraph', [{ type: 'paragraph.setText', blockId: 'p1', text: 'New' }], ['New', 'Two words', 'Three']],
  [
    'names what it creates',
    [
      { type: 'paragraph.insert', id: 'x1', after: 'p1', text: 'Beween' },
      { type: 'text.insert', at: at('x1', 2), text: 't' },
    ],
    ['One', 'Between', 'Two words', 'Three'],
  ],
  [
    'keeps paragraphs apart when it deletes across them',
    [{ type: 'text.delete', range: { anchor: at('p1', 1), focus: at('p3', 2) } }],
    ['O', 'ree'],
  ],
  ['deletes blocks from either end', [{ type: 'range.deleteBetween', startBlockId: 'p3', endBlockId: 'p2' }], ['One']],
  [
    'replaces by pattern',
    [{ type: 'text.replaceAll', query: '(T)(\\w)', replacement: '$2$1', options: { useRegExp: true } }],
    ['One', 'wTo words', 'hTree'],
  ],
  [
    'changes a paragraph more than once',
    [
      { type: 'text.insert', at: at('p2', 0), text: 'Just ' },
      { type: 'paragraph.setText', blockId: 'p2', text: 'Just two lines' },
      { type: 'paragraph.setText', blockId: 'p2', text: 'Two lines' },
      { type: 'paragraph.insert', id: 'new', after: 'p2', text: 'New' },
      { type: 'paragraph.setText', blockId: 'new', text: 'Newer' },
      { type: 'comment.add', find: { blockId: 'new', text: 'Newer' }, text: 'Than what?' },
    ],
    ['One', 'Two lines', 'Newer', 'Three'],
  ],
  [
    'goes on with what it has made',
    [
      { type: 'text.insert', at: at('p2', 3), text: '\n' },
      { type: 'range.deleteBetween', startBlockId: 'p3', endBlockId: 'p2' },
    ],
    ['One'],
  ],
])('a call %s, and one undo takes it back', async (_, commands, expected) => {
  const { write, texts } = await openForAi(['One', 'Two words', 'Three'])
  const before = texts()
  await write(...commands)
  expect(texts()).toEqual(expected)
  // Undo goes in a call of its own, since it is refused among other commands. A single one has to
  // reverse the whole call, even where that had six commands.
  await write({ type: 'history.undo' })
  expect(texts()).toEqual(before)
})

test('numbers and bullets that were typed don’t stand beside those of a list', async () => {
  const { write, texts } = await openForAi(['1. Weeds', '2. Water', '3. April', '• Keys', 'End'])
  // Builds the command that turns paragraphs into list items. Becoming an item is what makes a
  // typed marker superfluous.
  const list = (listType: string, ...blockIds: string[]) => ({
    type: 'paragraph.format',
    blockIds,
    format: { listType },
  })
  // The markers of p1, p2 and p4 go because the list now draws them. p3 is left out on purpose: as
  // it is no list item, "3. April" has to keep its typed number.
  await write(list('decimal', 'p1'), list('decimal', 'p2'), list('bullet', 'p4'))
  // Offset 5 is the end of "Water" once its typed number is gone. The empty first paragraph leaves
  // that line as it is, so "3. Gates" becomes an item of its own and loses a number that follows
  // on from 2.
  const gates = {
    type: 'text.insertRich',
    at: at('p2', 5),
    paragraphs: [{ runs: [] }, { runs: [{ text: '3. Gates' }] }],
  }
  // The new paragraph at the end becomes a decimal item as well, yet its typed "3." stays. A typed
  // number is therefore not dropped merely because its paragraph joins a list.
  await write(gates, { type: 'paragraph.insert', id: 'x', after: 'p5', text: '3. May' }, list('decimal', 'x'))
  expect(texts()).toEqual(['Weeds', 'Water', 'Gates', '3. April', 'Keys', 'End', '3. May'])
  const lines = (blockId: string, offset: number, text: string) => ({
    type: 'text.insert',
    at: at(blockId, offset),
    text,
  })
  // Line breaks inside plain text make new items too. After "Weeds" comes item 2, so "2. Hedges"
  // loses its number, while "8. May" would be the third and keeps its 8. Under the bullet, both
  // "•" and "-" count as typed markers. The two insertions touch different paragraphs, so neither
  // shifts the offset of the other.
  await write(lines('p4', 4, '\n• Lamps\n- Oil'), lines('p1', 5, '\n2. Hedges\n8. May'))
  expect(texts().join()).toBe('Weeds,Hedges,8. May,Water,Gates,3. April,Keys,Lamps,Oil,End,3. May')
  // Setting the whole text of an existing bullet item drops a typed bullet just as inserting does.
  await write({ type: 'paragraph.setText', blockId: 'p4', text: '• Both keys' })
  expect(texts()).toContain('Both keys')
})

test('pages are written from templates and forms filled by the names of their values', async () => {
  const { write, texts, controller } = await openForAi(['One'])
  // The semanticField names let values find their cells later, whatever the cells' positions. The
  // rowSpan of 9 reaches beyond the two rows of the table and must not keep it from being built.
  const form = {
    type: 'table',
    clientKey: 'form',
    rows: [
      {
        cells: [
          { text: 'Name', rowSpan: 9 },
          { text: '…', semanticField: 'name' },
        ],
      },
      { cells: [{ text: '…', semanticField: 'city' }] },
    ],
  }
  const paragraph = (text: string, more: object = {}) => ({ type: 'paragraph', runs: [{ text }], ...more })
  // The binding gives {{id}} the value "p1", which looks like a block handle but has to arrive as
  // plain text. The condition is false, so the "Paid" paragraph is left out together with its
  // {{sum}}, and only {{sender}} remains without a value.
  const letter = await write({
    type: 'template.instantiate',
    clientKey: 'letter',
    model: {
      section: { pageSize: { width: 800, height: 600 } },
      blocks: [
        paragraph('Dear {{id}}'),
        paragraph('Paid {{sum}}', { condition: 'paid' }),
        form,
        paragraph('{{sender}}'),
      ],
    },
    bindings: { id: 'p1' },
    conditions: { paid: false },
  })
  // A placeholder without a value is no error: it stays in the text, and the note names it. As
  // {{sum}} went with its paragraph, it may not be listed here.
  expect(letter.notes).toEqual([expect.stringMatching(/: \{\{sender\}\}\.$/)])
  // The key that the template gave its table still finds it in a later call. There is no cell for
  // age, which is told in a note, while the two other values are filled in all the same.
  const filled = await write({
    type: 'form.applyValues',
    tableKey: 'form',
    values: { name: 'Ann', city: 'Rome', age: 7 },
  })
  expect(filled.notes).toEqual(['The form has no cell for age. It shows name, city.'])
  expect(texts()).toEqual(['One', 'Dear p1', 'Name', 'Ann', 'Rome', '{{sender}}'])
  // The model brings its own section, which follows the one the document had. Its size is kept as
  // given, wider than high, without any orientation being named.
  expect(controller.getDocument().sections[1]!.pageSize).toEqual({ width: 800, height: 600 })
})

// Each command refers to a style in another place: paragraph format, rich text, table header,
// table model and basedOn. "Heading1" works for paragraphs elsewhere in these tests, but as the
// style of a table it has to count as not found.
test.each([
  { type: 'paragraph.format', blockIds: ['p1'], format: { styleId: 'Gone' } },
  { type: 'text.insertRich', at: at('p1', 0), paragraphs: [{ runs: [{ text: 'x' }], styleId: 'Gone' }] },
  { type: 'table.insert', rows: 1, columns: 1, headerStyleId: 'Gone' },
  { type: 'table.setModel', model: { type: 'table', styleId: 'Heading1', rows: [{ cells: [{}] }] } },
  { type: 'style.set', style: { id: 'A', name: 'A', basedOn: 'Gone' } },
])('$type refuses styles that the document lacks', async (command) => {
  const { write } = await openForAi(['One'])
  await expect(write(command)).rejects.toMatchObject({ code: 'NotFound', message: expect.stringContaining('Style') })
})

test('reading on gets past what is too large for an answer', async () => {
  const { read } = await openForAi(['One', 'x'.repeat(50_000), 'Three'])
  const seen: object[] = []
  // Reading ends when no nextFrom comes back. The bound of nine items ends the loop even if
  // nextFrom should stop advancing, so such a mistake shows as a failed expectation and not as a
  // test that hangs.
  for (let from: number | undefined = 0; from !== undefined && seen.length < 9;) {
    const { paragraphs } = await read({ type: 'context.get', include: [{ field: 'paragraphs', from }] })
    seen.push(...paragraphs.items)
    from = paragraphs.nextFrom
  }
  // The paragraph of 50,000 characters is still listed, with its id and a mark in place of its
  // text. Without an entry for it, a reader could not tell that something was passed over.
  expect(seen).toMatchObject([{ id: 'p1' }, { id: 'p2', withheld: true }, { id: 'p3', text: 'Three' }])
})

test('an answer tells apart what was made, changed and deleted', async () => {
  const { write, read, controller } = await openForAi(['One', 'Two words'])
  controller.setDefaultActor({ id: 'eva', name: 'Eva', initials: 'E' })
  // In "Two words" the word found spans offsets 4 to 9, which is the range read back at the end of
  // this test. The comment is what was created; the paragraph that carries it was only affected.
  const commented = await write({ type: 'comment.add', find: { blockId: 'p2', text: 'words' }, text: 'Which?' })
  expect(commented).toMatchObject({
    createdIds: ['cm1'],
    createdCommentIds: ['cm1'],
    affectedIds: ['p2'],
    deletedIds: [],
  })
  const { createdIds } = await write({
    type: 'table.insert',
    rows: 1,
    columns: 2,
    at: at('p1', 0),
    values: [['a', 'b']],
  })
  expect(createdIds).toEqual(['t1'])
  // A read doesn't fail over one unknown id. The answer follows the order that was asked for and
  // holds an entry marked as missing in the place of "gone".
  const { items } = await read({ type: 'block.get', blockIds: ['t1', 'p2', 'gone'] })
  expect(items).toMatchObject([
    { kind: 'table', rows: [{ cells: [{ text: 'a' }, { text: 'b' }] }] },
    { kind: 'paragraph', text: 'Two words' },
    { id: 'gone', missing: true },
  ])
  expect(await write({ type: 'table.delete', tableId: 't1' })).toMatchObject({ createdIds: [], deletedIds: ['t1'] })
  // The default actor was set to Eva, yet the comment bears the assistant's name. By now the table
  // has come and gone in front of p2, and the range still names the same words.
  expect((await read({ type: 'context.get', include: ['comments'] })).comments.items).toMatchObject([
    { id: 'cm1', authorName: 'AI Assistant', text: 'Which?', range: range('p2', 4, 9) },
  ])
  // Eva's initials may not slip in beside the assistant's name, or the comment would mix two
  // authors.
  expect(controller.getDocument().comments[0]).not.toHaveProperty('initials')
})

test('an answer speaks of page numbers that come after the write, and one undo takes back both', async () => {
  // Takes the place of a page layout. The callback below reads it anew on each run, so changing it
  // between calls is like the heading moving to another page.
  let page = 7
  // Plays the host's part: after a write it puts page numbers into the generated list. It uses
  // "opened", a constant assigned further down, so it may run only once openForAi has returned; a
  // call during opening would throw.
  const numberLists: DocxAiAdapterOptions['numberLists'] = async ([listId], made) => {
    const { controller } = opened
    const resolvedPages: { fieldId: string; pageLabel: string }[] = []
    walkInlineNodes(controller.getDocument().blocks, (node) => {
      if (node.type === 'field' && fieldTypeOf(node) === 'PAGEREF') {
        resolvedPages.push({ fieldId: node.id, pageLabel: `${page}` })
      }
    })
    // If the document is still at the revision that the write made, the page numbers join that
    // write's undo step. Had something else been written in between, they would become a step of
    // their own and not be merged into a foreign one.
    const continuesStep = made === controller.getRevision()
    controller.transact([{ type: 'toc.update', listId: listId!, mode: 'pageNumbers', resolvedPages }], {
      continuesStep,
      source: 'system',
    })
  }
  const opened = await openForAi(['One', 'Words'], { numberLists })
  const { write, read, texts } = opened
  await write({ type: 'paragraph.format', blockIds: ['p1'], format: { styleId: 'Heading1' } })
  const { createdIds, revision } = await write({ type: 'toc.insert', afterBlockId: 'p1', title: '' })
  const { references } = await read({ type: 'context.get', include: ['references.generatedLists'] })
  const [{ id: listId, blockIds }] = references.generatedLists.items
  // The answer has to describe the state after the page numbers were filled in: the line already
  // shows 7, the created blocks are those of the list, and the revision is the one the controller
  // has now.
  expect([texts()[1], createdIds, revision]).toEqual(['One\t7', blockIds, opened.controller.getRevision()])

  page = 8
  const update = { type: 'toc.update', listId, mode: 'pageNumbers' }
  // The page has changed from 7 to 8, so this update has an effect and raises the revision by
  // exactly one.
  expect(await write(update)).toMatchObject({ affectedIds: blockIds, revision: revision + 1 })
  // The same update again changes nothing and may leave no undo step. If it did, the single undo
  // below would only remove that empty step and the line would still show 8.
  expect(await write(update)).toMatchObject({ noop: true })
  await write({ type: 'history.undo' })
  expect(texts()[1]).toBe('One\t7')
  // The second undo takes back the table of contents together with the numbers filled in after it.
  // The heading format of p1 came earlier and remains, which the texts don't show.
  await write({ type: 'history.undo' })
  expect(texts()).toEqual(['One', 'Words'])
})

test('new wording keeps comments, formats and small tracked changes', async () => {
  const { write, controller, read } = await openForAi(['The old wall stands'])
  // Offsets 8 to 12 cover "wall", a word that stays the same in the new text. The comment can only
  // keep its place if the paragraph is changed word by word and not replaced as a whole.
  await write({ type: 'comment.add', range: range('p1', 8, 12), text: 'Why?' })
  await write({ type: 'tracking.set', enabled: true })
  await write({ type: 'paragraph.setText', blockId: 'p1', text: 'The new wall stands' })
  const { comments, revisions } = await read({ type: 'context.get', include: ['comments', 'revisions'] })
  // "wall" still starts at 8 although the deleted "old" remains in the document as a tracked
  // change. Offsets therefore leave deleted text out; with it, the start would be 11.
  expect(comments.items[0].range).toEqual(range('p1', 8, 12))
  expect(revisions.items.map(({ type, text }: any) => [type, text])).toEqual([
    ['insert', 'new'],
    ['delete', 'old'],
  ])
  expect(comment(controller)).toHaveLength(1)
})

test('new wording without tracking isn’t part of the insertion that it replaces', async () => {
  const { write, texts, read } = await openForAi(['The builder comes in two days'])
  await write({ type: 'tracking.set', enabled: true })
  // These words become a tracked insertion at the start of the paragraph. The rewrite below
  // happens with tracking off and replaces them, so it must neither take on their mark nor leave a
  // revision behind.
  await write({ type: 'text.insert', at: { blockId: 'p1', offset: 0 }, text: 'Each week, ' })
  await write({ type: 'tracking.set', enabled: false })
  await write({ type: 'paragraph.setText', blockId: 'p1', text: 'The mason comes in three days' })
  expect(texts()).toEqual(['The mason comes in three days'])
  expect((await read({ type: 'context.get', include: ['revisions'] })).revisions.items).toEqual([])
})

// Each row gives the old text, the new one and the links expected afterwards. A link follows its
// words when they move within the sentence, and it doesn't grow over words added beside them, such
// as ", please". Once its words are replaced, it is gone.
test.each([
  ['Read the guide before you go.', 'Take the guide with you.', ['the guide']],
  ['Read the guide', 'Read the guide, please', ['the guide']],
  ['the guide', 'See the guide', ['the guide']],
  ['the guide and more', 'the guide', ['the guide']],
  ['Read the guide twice', 'Read the leaflet twice', []],
])('links stay with their words: "%s" becomes "%s"', async (old, next, links) => {
  // Each row runs with tracking off and on, each time in a fresh document, because the way the
  // rewrite is stored differs while the visible result may not.
  for (const enabled of [false, true]) {
    const { write, controller, texts } = await openForAi([old])
    // The linked words are nine characters long, hence the end at start + 9. Every old text
    // contains them once, so the start is never -1.
    const start = old.indexOf('the guide')
    await write({ type: 'link.add', range: range('p1', start, start + 9), url: 'https://example.org/' })
    await write({ type: 'tracking.set', enabled })
    await write({ type: 'paragraph.setText', blockId: 'p1', text: next })
    expect(texts()).toEqual([next])
    const found: string[] = []
    walkInlineNodes(controller.getDocument().blocks, (node) => {
      if (node.type === 'hyperlink') found.push(inlineText(node.children))
    })
    // Hyperlinks whose text comes out empty don't count, so a link that is left without words
    // isn't taken for one that survived.
    expect(found.filter(Boolean)).toEqual(links)
  }
})

test('a section gets new paragraphs beside ones with formats that only the file knows', async () => {
  const controller = createWordEditorController()
  // Both pieces of markup come from the file and not from a command. The outline level 0 makes
  // "One" a heading without any heading style, which is what lets the section be found by it. The
  // language mark sits on the run of "Old", which has to stay while "New" is added beside it.
  const [heading, letters] = ['<w:pPr><w:outlineLvl w:val="0"/></w:pPr>', '<w:rPr><w:lang w:eastAsia="en-US"/></w:rPr>']
  await controller.loadView(
    fileOf(`<w:p>${heading}<w:r><w:t>One</w:t></w:r></w:p><w:p><w:r>${letters}<w:t>Old</w:t></w:r></w:p>`),
  )
  const { write, texts } = withAi(controller)
  const paragraphs = [{ text: 'Old' }, { text: 'New' }]
  await write({ type: 'section.text.set', within: { heading: 'One' }, paragraphs })
  expect(texts()).toEqual(['One', 'Old', 'New'])
})

test('a section is rewritten where it differs', async () => {
  const { write, texts, read } = await openForAi(['One', 'Same', 'Old words here', 'Same too', 'Two', 'Below'])
  // The two headings bound the section: it runs from below "One" to above "Two", so p2 to p4 may
  // be rewritten and "Below" never is.
  await write({ type: 'paragraph.format', blockIds: ['p1', 'p5'], format: { styleId: 'Heading1' } })
  await write({ type: 'text.format', range: range('p2', 0, 4), format: { bold: true } })
  await write({ type: 'comment.add', range: range('p2', 0, 4), text: 'Stays' })
  const rewrite = (...lines: string[]) =>
    write({ type: 'section.text.set', within: { heading: 'One' }, paragraphs: lines.map((text) => ({ text })) })
  // The new lines are matched with the old ones. "Same" and "Same too" are left alone, p3 gets its
  // new wording in place, and only "And more" becomes a new block. That is why the answer names
  // one affected and one created id.
  const { affectedIds, createdIds } = await rewrite('Same', 'New words here', 'And more', 'Same too')
  expect(texts()).toEqual(['One', 'Same', 'New words here', 'And more', 'Same too', 'Two', 'Below'])
  expect([affectedIds, createdIds]).toEqual([['p3'], [expect.any(String)]])
  await rewrite('Same')
  expect(texts()).toEqual(['One', 'Same', 'Two', 'Below'])
  // With no lines left, p2 would have to go as well, and it carries the comment and the bold
  // letters. The call is refused and names that paragraph, whereas p3 and the others could be
  // removed without complaint above.
  await expect(rewrite()).rejects.toMatchObject({ code: 'UnsafeReplacement', details: { blockId: 'p2' } })
  expect((await read({ type: 'context.get', include: ['comments'] })).comments.total).toBe(1)
})

test('a table that is filled while changes are tracked can have its old texts back', async () => {
  const { write, texts } = await openForAi(['One'])
  const fill = (...values: string[][]) => ({ type: 'table.fill', tableId: 'tab', values })
  await write({
    type: 'table.insert',
    id: 'tab',
    rows: 2,
    columns: 2,
    values: [
      ['a', 'b'],
      ['c', 'd'],
    ],
  })
  const before = texts()
  // The checks run with tracking off and then on. The order matters: the loop ends with tracking
  // on, and the fill after it needs that so that it can be rejected again.
  for (const enabled of [false, true]) {
    await write({ type: 'tracking.set', enabled })
    // They would lose a text unseen.
    for (const misfit of [['A'], ['a', 'b', 'c']]) {
      // The table has two columns, so a row with one value or with three doesn't fit. It is
      // refused even though the second row would.
      await expect(write(fill(misfit, ['c', 'd']))).rejects.toMatchObject({ code: 'InvalidArgument' })
    }
  }
  // Changes one text and adds a third row, all as tracked changes. The slice below skips "One" and
  // takes the six cells.
  await write(fill(['a', 'B'], ['c', 'd'], ['e', 'f']))
  expect(texts().slice(1, 7)).toEqual(['a', 'B', 'c', 'd', 'e', 'f'])
  // Without naming a revision, rejecting covers all of them: "B" turns back into "b" and the added
  // row disappears.
  await write({ type: 'revision.reject' })
  expect(texts()).toEqual(before)
})

test('a style keeps what is not named', async () => {
  const { write, controller } = await openForAi(['One'])
  const set = (style: object) => write({ type: 'style.set', style: { id: 'Own', ...style } })
  // The style doesn't exist yet, and an id alone is not enough to create it. Once it exists, the
  // same id with a few fields changes it, as the second call below does.
  await expect(set({})).rejects.toMatchObject({ code: 'InvalidArgument' })
  await set({ name: 'Own', textFormat: { bold: true, italic: true }, paragraphFormat: { lineSpacing: 2 } })
  // null removes a property, while one that isn't named stays: italic goes and bold remains. The
  // exact line height takes the place of the line spacing of 2, as a style can't follow both.
  await set({ textFormat: { italic: null }, paragraphFormat: { lineHeightRule: { rule: 'exact', pt: 20 } } })
  expect(controller.getDocument().styles.find(({ id }) => id === 'Own')).toEqual({
    id: 'Own',
    name: 'Own',
    textFormat: { bold: true },
    paragraphFormat: { __docxStyleLineHeightRule: { rule: 'exact', pt: 20 } },
  })
})

test('colours are written alike everywhere', async () => {
  const { write, controller } = await openForAi(['Words', ''])
  const letters = { color: 'C00000', highlight: 'yellow' }
  // The constant "box" is declared further down in the module. That works because the test body
  // runs only after the whole module has been evaluated.
  const element = { ...box, fill: '9DC3E6', text: 'Hi', textFormat: letters }
  await write(
    { type: 'text.format', range: range('p1', 0, 5), format: letters },
    { type: 'drawing.insert', at: at('p2', 0), drawing: { elements: [element] } },
  )
  const [words, drawing] = controller.getDocument().blocks as any
  // Text formats hold colours as bare hex digits, so the named yellow becomes FFFF00.
  expect(words.children[0].format).toEqual({ color: 'C00000', highlight: 'FFFF00' })
  // Drawings hold theirs with a leading "#", although the caller wrote both alike. The pattern
  // also relies on the fill coming before the text colour in the JSON.
  expect(JSON.stringify(drawing)).toMatch(/"fill":"#9DC3E6".*"color":"#C00000"/)
})

test('people can apply what a comment suggests', async () => {
  const { write, read, controller, texts } = await openForAi(['The old wall stands'])
  // The operation names no place of its own. It applies to whatever the comment is anchored to,
  // here the word "old".
  const operations = [{ type: 'text.replace', replacement: 'new' }]
  const comment = { type: 'comment.add', text: 'Better', suggestion: { operations } }
  // An empty range leaves the suggestion nothing to replace, so the comment is refused before
  // anyone could try to apply it.
  await expect(write({ ...comment, range: range('p1', 0, 0) })).rejects.toMatchObject({ code: 'InvalidArgument' })
  await write({ ...comment, find: { blockId: 'p1', text: 'old' } })
  // The suggestion is applied through the controller, as a person would do it, and with the
  // document's own id. Reading through the adapter must then show the new status.
  controller.comments.applySuggestion(controller.getDocument().comments[0]!.id)
  expect(texts()).toEqual(['The new wall stands'])
  const { comments } = await read({ type: 'context.get', include: ['comments'] })
  expect(comments.items[0].suggestion).toMatchObject({ status: 'applied' })
})

test('what is locked stays, is named as the caller knows it, and changes of nothing are none', async () => {
  const { write, read, controller } = await openForAi(['One', 'Two'])
  await write({ type: 'contentControl.insert', blockIds: ['p1'], lock: 'contentLocked' })
  const [{ id }] = (await read({ type: 'context.get', include: ['contentControls'] })).contentControls.items
  // The refusal has to use the id that the read above gave to the caller, as an internal one would
  // mean nothing to them.
  await expect(
    write({ type: 'contentControl.data.set', id, values: [{ kind: 'text', text: 'x' }] }),
  ).rejects.toMatchObject({ code: 'PermissionDenied', message: `Content control ${id} has locked contents.` })
  const revision = controller.getRevision()
  // The words have no formatting that could be cleared. Such a call is reported as having done
  // nothing and doesn't raise the revision, so it can't make other plans look outdated.
  expect(await write({ type: 'text.clearFormatting', range: range('p2', 0, 2) })).toMatchObject({ noop: true })
  expect(controller.getRevision()).toBe(revision)
})

/**
 * A smallest valid shape, which tests spread into their own drawings. Rows below add just the one
 * property that is wrong, so the refusal can have no other cause.
 */
const box = { kind: 'shape', x: 0, y: 0, width: 50, height: 50 }

// Each row gives a name, the commands of one call and the part of the error that matters. Indexes
// count from 0: in the row with four commands the table.delete has index 2, after two commands
// that would have worked and before one that is never reached. Where a message is checked, it is
// because it tells the caller how to put things right, such as which block has to be named first.
test.each<[string, any[], object]>([
  ['an unknown command', [{ type: 'text.inser' }], { code: 'InvalidArgument', commandIndex: 0 }],
  [
    'a missing field',
    [{ type: 'text.insert', text: 'x' }],
    { path: 'commands[0].at', message: expect.stringContaining('at') },
  ],
  [
    'a stale handle',
    [{ type: 'text.insert', at: at('p77', 0), text: 'x' }],
    { code: 'InvalidArgument', details: expect.objectContaining({ handles: ['p77'] }) },
  ],
  [
    'the one that fails among others',
    [
      { type: 'text.insert', at: at('p1', 0), text: 'x' },
      { type: 'paragraph.setText', blockId: 'p1', text: 'y' },
      { type: 'table.delete', tableId: 'gone' },
      { type: 'text.insert', at: at('p1', 0), text: 'z' },
    ],
    { code: 'NotFound', commandIndex: 2 },
  ],
  [
    'a heading in place of text',
    [{ type: 'comment.add', find: { within: { heading: 'Onne' }, text: 'x' }, text: 'y' }],
    { code: 'TargetNotFound' },
  ],
  [
    'words without a place',
    [{ type: 'comment.add', find: { text: 'x' }, text: 'y' }],
    { code: 'InvalidArgument', message: expect.stringContaining('either find.blockId or find.within') },
  ],
  [
    'reads and writes together',
    [{ type: 'context.get' }, { type: 'reference.updateAll' }],
    { code: 'InvalidArgument' },
  ],
  [
    'a picture that nobody has',
    [{ type: 'picture.insert', at: at('p1', 0), assetId: 'gone' }],
    { code: 'NotFound', commandIndex: 0 },
  ],
  [
    'XML that is none',
    [{ type: 'customXml.write', namespace: '', localName: 'a', xml: '<a>' }],
    { code: 'InvalidArgument', commandIndex: 0 },
  ],
  [
    'a form that no shape has',
    [
      {
        type: 'drawing.insert',
        at: at('p1', 0),
        drawing: { elements: [{ ...box, shapeType: 'funny' }], wrap: 'square' },
      },
    ],
    { code: 'InvalidArgument', commandIndex: 0 },
  ],
  [
    'a link that would run code',
    [{ type: 'link.add', range: range('p1', 0, 2), url: 'javascript:alert(1)' }],
    { path: 'commands[0].url' },
  ],
  [
    'a property of another kind',
    [{ type: 'document.property.set', name: 'Due', value: 'soon', category: 'custom', valueType: 'date' }],
    { commandIndex: 0 },
  ],
  [
    'margins without room between them',
    [{ type: 'section.format', sectionId: 'any', format: { marginTop: 600, marginBottom: 420 } }],
    { code: 'InvalidArgument', commandIndex: 0 },
  ],
  [
    'paragraphs that don’t follow each other',
    [{ type: 'paragraph.merge', firstBlockId: 'p3', secondBlockId: 'p2' }],
    { message: expect.stringContaining('firstBlockId names the upper one') },
  ],
  [
    'levels the wrong way round',
    [{ type: 'toc.insert', minLevel: 3, maxLevel: 1 }],
    { message: expect.stringContaining('got 3 and 1') },
  ],
  [
    'a style that a field would look for in vain',
    [{ type: 'field.insert', at: at('p1', 0), field: 'styleReference', styleName: 'Chapter' }],
    { message: expect.stringContaining('There is no style "Chapter"') },
  ],
  ['a language by its name', [{ type: 'document.language.set', language: 'German' }], { commandIndex: 0 }],
  ['undoing among others', [{ type: 'history.undo' }, { type: 'reference.updateAll' }], { commandIndex: 0 }],
  [
    'an equation that means nothing',
    [{ type: 'math.insert', at: at('p1', 0), input: { kind: 'linear', syntax: 'latex', text: '\\nonsense{x}' } }],
    { code: 'InvalidArgument', details: expect.objectContaining({ parseErrors: expect.anything() }) },
  ],
])('a refusal names %s and changes nothing', async (_, commands, expected) => {
  const { write, controller } = await openForAi(['One', 'Two', 'Three'])
  const before = controller.getDocument()
  await expect(write(...commands)).rejects.toMatchObject(expected)
  // toBe compares identity, not content. After a refusal the controller must hold the very same
  // document object, also where earlier commands of the call had already succeeded.
  expect(controller.getDocument()).toBe(before)
})

test('who speaks of a comment in vain learns what it is about, and by whom', async () => {
  const { write } = await openForAi(['One two'])
  const [thread] = (await write({ type: 'comment.add', range: range('p1', 0, 3), text: 'Why?' })).createdCommentIds
  // The comment is anchored to "One", but the caller expects "two". The refusal tells the actual
  // text, so the caller can correct the call without another read.
  const replace = { type: 'comment.replaceAnchoredContent', commentId: thread, expectedText: 'two', text: 'three' }
  await expect(write(replace)).rejects.toMatchObject({ code: 'InvalidArgument', details: { actual: 'One' } })
  // A text of blanks only counts as empty.
  await expect(write({ type: 'comment.edit', commentId: thread, text: ' ' })).rejects.toThrow('needs words')
  // An author who wrote nothing here is no error. The call does nothing, and its note says whose
  // comments there are.
  const answer = await write({ type: 'comment.deleteAll', authors: ['Ann'] })
  expect(answer).toMatchObject({
    noop: true,
    notes: [expect.stringContaining('No comment is by Ann. There are some by')],
  })
})

test('an answer says when a place was none in its paragraph', async () => {
  const { write, texts } = await openForAi(['One'])
  const insert = (offset: number) => write({ type: 'text.insert', at: at('p1', offset), text: '!' })
  // Offset 3 is the end of "One" and a proper place, so nothing needs to be said about it.
  expect(await insert(3)).not.toHaveProperty('notes')
  // Offset 99 is moved to the end of the paragraph and the text is still inserted. The note is the
  // only sign of it, as the result looks like that of a correct call.
  expect(await insert(99)).toMatchObject({ notes: [expect.stringContaining('offset 99 lies behind')] })
  expect(texts()).toEqual(['One!!'])
})

// String.raw keeps the backslashes as they are typed. The expected matrix is an ordinary string,
// so its \n is a real line break between the two rows.
test.each([
  [String.raw`$$\dfrac{a}{b}$$`, 'a/b'],
  [String.raw`\(x_1\)`, 'x1'],
  [String.raw`\[\begin{pmatrix}a&b\\c&d\end{pmatrix}\]`, '(a b\nc d)'],
])('an equation is read as it is written for the web: %s', async (text, expected) => {
  const { write, read } = await openForAi(['One'])
  // No syntax is given. The input is recognised with its web delimiters around it, and they must
  // not show up in the text of the equation.
  await write({ type: 'math.insert', at: at('p1', 1), input: { kind: 'linear', text } })
  const { equations } = await read({ type: 'context.get', include: ['equations'] })
  expect(equations.items).toMatchObject([{ text: expected }])
})

test('pages turn the way that their size is said to stand', async () => {
  const { write, read, controller } = await openForAi(['One'])
  await read({ type: 'context.get', include: ['layout'] })
  // The numbers describe an upright page, the orientation a wide one. The orientation wins and the
  // sides are swapped, giving 1123 by 794.
  const pageSize = { width: 794, height: 1123, orientation: 'landscape' }
  await write({ type: 'section.format', sectionId: 's1', format: { pageSize } })
  expect(controller.getDocument().sections).toMatchObject([{ pageSize: { width: 1123, height: 794 } }])
})

test('an answer says when a heading has joined a line and isn’t one', async () => {
  const { write, texts } = await openForAi(['One'])
  const heading = { runs: [{ text: 'Zero' }], styleId: 'Heading1' }
  const insert = (offset: number, ...paragraphs: object[]) =>
    write({ type: 'text.insertRich', at: at('p1', offset), paragraphs })
  // The note suggests an empty paragraph as the remedy and says on which side of the heading it
  // belongs. Only that part of the wording is checked.
  const note = (place: string) => ({ notes: [expect.stringContaining(`{"runs": []} ${place} it`)] })
  // Without a paragraph after it, the heading runs into the line it was put before and gives
  // "ZeroOne".
  expect(await insert(0, heading)).toMatchObject(note('after'))
  // At offset 2 the heading joins the "Ze" before it. The empty paragraph behind splits off
  // "roOne", so this time the note asks for one in front.
  expect(await insert(2, heading, { runs: [] })).toMatchObject(note('before'))
  // At the start of the line nothing stands before the heading, and the empty paragraph keeps it
  // apart from what follows. It is a line of its own, so there is no note.
  expect(await insert(0, heading, { runs: [] })).not.toHaveProperty('notes')
  expect(texts()).toEqual(['Zero', 'ZeZero', 'roOne'])
})

test('a plan for an older revision runs only where nobody else has written', async () => {
  const { ai, read, controller, texts } = await openForAi(['One', 'Two'])
  const { revision } = await read({ type: 'context.get' })
  // This write goes through the controller, as a person's would, so the revision read above is now
  // out of date, but only p1 has been touched.
  controller.execute({ type: 'text.insert', at: at('p1', 3), text: '!' })
  const insertInto = (blockId: string) =>
    ai.executeCommands({ type: 'text.insert', at: at(blockId, 0), text: '> ' }, { baseRevision: revision })
  // p2 is as it was at the older revision, so the plan still holds and runs.
  await insertInto('p2')
  expect(texts()).toEqual(['One!', '> Two'])
  // p1 has changed since, and an offset into its old text may point elsewhere, so the same kind of
  // plan is refused here.
  await expect(insertInto('p1')).rejects.toMatchObject({ code: 'RevisionConflict' })
  // Called without the fixture's write, the adapter demands that the caller says which revision a
  // change was planned for.
  await expect(ai.executeCommands({ type: 'reference.updateAll' })).rejects.toThrow('baseRevision')
})

test('a long document is read in pieces that fit, to its end', async () => {
  // The paragraphs have between 0 and 49 repetitions of nine characters, so pieces end at ever
  // different places. The curly quotes take three bytes each in UTF-8, which makes a text larger
  // in bytes than in characters, and the limit below is given in bytes.
  const long = Array.from({ length: 400 }, (_, index) => `${index} ${'word “x” '.repeat(index % 50)}`)
  const { read, ai } = await openForAi(long, { resourceOptions: { maxResponseBytes: 4096 } })
  const texts: string[] = []
  let cursor: string | undefined
  do {
    // The first request carries no cursor: spreading undefined adds no field. Later ones pass on
    // what the last answer returned, and the loop ends when none comes back.
    const answer = await read({ type: 'document.text.get', ...(cursor && { cursor }) })
    texts.push(...answer.blocks.map(({ text }: any) => text))
    cursor = answer.nextCursor
  } while (cursor)
  expect(texts).toEqual(long)
  const listed: string[] = []
  let from: number | undefined = 0
  while (from !== undefined) {
    // Here "from" stands on the command itself, whereas an earlier test sets it within the include
    // entry. Both ways of paging must reach the end without losing or repeating a paragraph.
    const { paragraphs } = await read({ type: 'context.get', include: ['paragraphs'], from })
    listed.push(...paragraphs.items.map(({ text }: any) => text))
    from = paragraphs.nextFrom
  }
  expect(listed).toEqual(long)
  // A cursor that doesn't belong to this document as it stands is refused, not read as a wish to
  // start over.
  await expect(ai.executeCommands({ type: 'document.text.get', cursor: '{"scope":"x"}' })).rejects.toMatchObject({
    code: 'RevisionConflict',
  })
})

test('a document in which somebody writes can be read to its end', async () => {
  const { read, ai, controller } = await openForAi(['One', 'Two', 'Three'])
  // Even with room for a single character a piece holds a whole paragraph, here "One". Otherwise
  // reading could never get on.
  const { nextCursor } = await read({ type: 'document.text.get', maxChars: 1 })
  // The cursor was made before this change and no longer fits the document.
  controller.execute({ type: 'text.insert', at: at('p1', 0), text: 'x' })
  const reading = ai.executeCommands({ type: 'document.text.get', cursor: nextCursor })
  const refused = (await reading.catch((error: unknown) => error)) as any
  // The refusal brings along a complete command for reading on. It continues with "Two", behind
  // what was already read, even though the change was made in the paragraph before it.
  const { blocks } = await read(refused.details.recovery)
  expect(blocks.map(({ text }: any) => text)).toEqual(['Two', 'Three'])
})

test('what is too large to answer is kept by the host, and protected text is told to nobody', async () => {
  const { aiResourceOptions, aiContentTransfer } = createMemoryAiHost().servicesFor('a')
  // Two things work together here: the limit of 2048 bytes is too small for the 5000 characters of
  // p1, and the content store gives the adapter a place to put them. The answer can then hold a
  // handle to the full content.
  const options = {
    resourceOptions: { ...aiResourceOptions, maxResponseBytes: 2048 },
    contentTransfer: aiContentTransfer,
  }
  const { read, write, ai, controller } = await openForAi(['x'.repeat(5000), 'secret'], options)
  const answer = await read({ type: 'block.get', blockIds: ['p1'] })
  expect(answer).toMatchObject({
    truncated: true,
    items: [{ id: 'p1', withheld: true }],
    fullContent: { kind: 'handle' },
  })
  await write({ type: 'contentControl.insert', blockIds: ['p2'] })
  const [{ id }] = controller.getDocument().contentControls as any
  // The control is marked as sensitive through the controller, which knows it by the document's
  // own id and not by the adapter's handle.
  controller.execute({ type: 'contentControl.update', id, binding: { key: 'k', sensitive: true } })
  // The text is asked for in three ways: by range, by block and by search with a preview. As the
  // whole answer is searched afterwards, it may not even repeat the query, which contains the word
  // itself.
  const told = JSON.stringify(
    await ai.executeCommands([
      { type: 'document.text.get', range: { fromBlockId: 'p2' } },
      { type: 'block.get', blockIds: ['p2'] },
      { type: 'text.find', query: 'secret', preview: true },
    ]),
  )
  expect(told).not.toContain('secret')
})

test('a link to "www.example.com" leads to a page, not to a file', async () => {
  const { write, controller } = await openForAi(['One'])
  await write({ type: 'link.add', range: range('p1', 0, 3), url: 'www.example.com' })
  expect(JSON.stringify(controller.getDocument().blocks)).toContain('"https://www.example.com"')
})

test('new links, captions and lists look like what they are', async () => {
  const { write, controller, texts } = await openForAi(['One', 'Two'])
  await write({ type: 'paragraph.format', blockIds: ['p1'], format: { styleId: 'Heading1' } })
  const hyperlink = { url: 'https://a.test' }
  // No command asks for a look. The link and the caption bring the styles that they need into the
  // document, and the table of contents gets a title although none was given.
  await write(
    { type: 'text.insertRich', at: at('p2', 3), paragraphs: [{ runs: [{ text: 'site', hyperlink }] }] },
    { type: 'caption.insert', target: 'p2', label: 'Figure' },
    { type: 'toc.insert', afterBlockId: 'p1' },
  )
  const { styles, blocks } = controller.getDocument()
  expect(styles.map(({ id }) => id)).toEqual(expect.arrayContaining(['Hyperlink', 'Caption']))
  expect(JSON.stringify(blocks)).toContain('"characterStyleId":"Hyperlink"')
  expect(texts()).toContain('Table of Contents')
})

test('content goes from one document to another', async () => {
  const { aiContentTransfer: contentTransfer } = createMemoryAiHost().servicesFor('a')
  const source = await openForAi(['One', 'Two'], { contentTransfer })
  const target = await openForAi(['Here'], { contentTransfer })
  // Nothing has been written to the source since it was opened, so its revision is still 0.
  const captured = { range: { anchor: at('p1', 0), focus: at('p2', 3) }, expectedRevision: 0 }
  const { handle, summary } = await source.read({ type: 'content.transfer.capture', ...captured })
  // "One" and "Two" have three characters each, and the paragraph break between them counts as the
  // seventh.
  expect(summary).toBe('7 characters from Test')
  await target.write({ type: 'content.transfer.insert', handle, at: at('p1', 4) })
  expect(target.texts().join()).toContain('One')
  // A payload with nothing but plain text, put into the store directly as another kind of editor
  // might do it.
  const plain = { payload: { plainText: 'a < b\nc' }, editorKind: 'text', sourceRevision: 1, summary: 'Text' }
  const stored = await contentTransfer.put(plain, {})
  await target.write({ type: 'content.transfer.insert', handle: stored!.handle, at: at('p1', 0) })
  // The line break splits the text into two paragraphs, the second of which joins the "Here" that
  // stood at the place. The "<" arrives as a character and isn't taken for markup.
  expect(target.texts().slice(0, 2)).toEqual(['a < b', 'cHere'])
  // Gives Normal a size of its own before the HTML arrives. The inserted table has to get by with
  // the styles that the document already has, so the list of ids at the end must be the same.
  await target.write({ type: 'style.set', style: { id: 'Normal', name: 'Normal', textFormat: { fontSizePt: 9 } } })
  const html = '<table><tr><td>Tea</td></tr></table>'
  const known = target.controller.getDocument().styles.map(({ id }) => id)
  const cells = await contentTransfer.put({ ...plain, payload: { html, plainText: 'Tea' } }, {})
  await target.write({ type: 'content.transfer.insert', handle: cells!.handle, at: at('p1', 0) })
  expect(target.texts().join()).toContain('Tea')
  expect(target.controller.getDocument().styles.map(({ id }) => id)).toEqual(known)
})

test('those who may only read are offered nothing else', async () => {
  // Both ways are closed: the manifest offers only commands that read, and a write that is sent
  // all the same is refused.
  const { ai, write } = await openForAi(['One'], { isReadOnly: () => true })
  expect(new Set(ai.getCommandManifest().commands.map(({ effect }) => effect))).toEqual(new Set(['read']))
  await expect(write({ type: 'text.insert', at: at('p1', 0), text: 'x' })).rejects.toMatchObject({ code: 'ReadOnly' })
})

// The second row lacks its required text as well, but the misspelt field is what gets named, since
// that explains the omission. The third shows that the fields allowed are listed too.
test.each([
  [{ type: 'text.insert', at: at('p1', 0) }, 'commands[0].text is required.'],
  [{ type: 'text.insert', at: at('p1', 0), txt: 'a' }, 'unknown field `txt` — did you mean `text`?'],
  [{ type: 'paragraph.setText', blockId: 'p1', text: 'a', fromat: {} }, 'Did you mean `format`? Allowed fields: type,'],
])('a refusal names the field that was meant', async (command, message) => {
  const { write } = await openForAi(['One'])
  await expect(write(command)).rejects.toThrow(message)
})

test('a page break is told with its paragraph, and can be deleted', async () => {
  const { write, read } = await openForAi(['One two'])
  await write({ type: 'break.insert', at: at('p1', 3), breakType: 'page' })
  // Reads the paragraph afresh on each call. A paragraph without breaks has no such field at all,
  // hence the undefined at the end and not an empty list.
  const breaksOf = async () => (await read({ type: 'block.get', blockIds: ['p1'] })).items[0].breaks
  const [found] = await breaksOf()
  expect(found).toMatchObject({ breakType: 'page', offset: 3 })
  await write({ type: 'break.delete', breakId: found.id })
  expect(await breaksOf()).toBeUndefined()
})

test('what a chart shows is told in the words that change it', async () => {
  const { read, write } = await openForAi([''])
  // The null is a month without a value. It has to come back as null, neither as 0 nor left out,
  // or the values would no longer match their categories.
  const series = [
    { name: '2025', categories: ['May', 'June'], values: [3, null] },
    { name: '2026', categories: ['May', 'June'], values: [4, 5] },
  ]
  await write({ type: 'drawing.insert', at: at('p1', 0), drawing: { chart: { kind: 'bar', title: 'Boats', series } } })
  const chartNow = async () => {
    const { drawings } = await read({ type: 'context.get', include: ['drawings'] })
    return drawings.items[0]
  }
  const { id, chart } = await chartNow()
  expect(chart).toEqual({ kind: 'bar', title: 'Boats', series })
  // The patch starts from what was read, which is the point of telling it in the same words. A
  // list of series replaces the old list as a whole, so the series for 2026 is gone afterwards.
  await write({
    type: 'drawing.chart.update',
    drawingId: id,
    patch: { series: [{ ...chart.series[0], values: [3, 9] }] },
  })
  expect((await chartNow()).chart.series).toEqual([{ ...series[0], values: [3, 9] }])
  // These series name no categories. They take over those that the chart already has, also the
  // second one, which is new.
  const others = { series: [{ values: [1, 2] }, { values: [3, 4] }] }
  await write({ type: 'drawing.chart.update', drawingId: id, patch: others })
  expect((await chartNow()).chart.series).toMatchObject([
    { categories: ['May', 'June'] },
    { categories: ['May', 'June'] },
  ])
  await write({ type: 'drawing.chart.update', drawingId: id, patch: { kind: 'area' } })
  expect((await chartNow()).chart.kind).toBe('area')
})

test('contents begin a document and an index ends it unless another place is named', async () => {
  const { write, texts } = await openForAi(['One', 'Two'])
  // The index is inserted first and still ends up last, because each of the two has its own usual
  // place and doesn't depend on the order of the commands.
  await write({ type: 'index.insert', title: 'Index' }, { type: 'toc.insert', title: 'Contents' })
  // The lines that the contents and the index generate are filtered out, so the test doesn't
  // depend on what they say while there are no headings or entries.
  expect([texts()[0], ...texts().filter((text) => /One|Two|Index/.test(text))]).toEqual([
    'Contents',
    'One',
    'Two',
    'Index',
  ])
})

test('a drawing is captioned below the paragraph that it stands in', async () => {
  const { write, texts } = await openForAi(['One', '', 'Two'])
  const box = { kind: 'shape', x: 0, y: 0, width: 50, height: 50 }
  // The drawing gets its name in the same call that refers to it. The caption goes below p2, where
  // the drawing stands, and so becomes the third paragraph, ahead of "Two".
  await write(
    { type: 'drawing.insert', id: 'box', at: at('p2', 0), drawing: { elements: [box] } },
    { type: 'caption.insert', target: 'box', label: 'Figure', text: 'A box' },
  )
  expect(texts()[2]).toBe('Figure 1 A box')
})

test('whoever reads or searches a text learns of what boxes say', async () => {
  const { read, write } = await openForAi(['One', ''])
  expect(await read({ type: 'document.text.get' })).not.toHaveProperty('hint')
  const box = { kind: 'shape', x: 0, y: 0, width: 50, height: 50, text: 'Pupil falls ill' }
  await write({ type: 'drawing.insert', at: at('p2', 0), drawing: { elements: [box] } })
  // Neither command returns the text in the box itself. The hint says how to get at it, and the
  // search finds it worth giving although "pupil" and "Pupil" differ in case.
  for (const command of [{ type: 'document.text.get' }, { type: 'text.find', query: 'pupil' }]) {
    expect((await read(command)).hint).toContain('include: ["drawings"]')
  }
  // A search hints at the drawings only if their texts contain the words sought; otherwise the
  // advice would lead nowhere.
  expect(await read({ type: 'text.find', query: 'teacher' })).not.toHaveProperty('hint')
})

test('a host runs commands itself, tries them first, and takes back the right to write', async () => {
  const { ai, texts, write } = await openForAi(['One'])
  const insert = { type: 'text.insert', at: at('p1', 3), text: ' more' }
  // The trial answers like a real run, with a transaction marked as dry, but leaves the text
  // alone.
  const preview = await ai.preview(insert)
  expect(preview.transaction).toMatchObject({ dryRun: true, commands: [{ type: 'text.insert' }] })
  expect(texts()).toEqual(['One'])
  const applied = await ai.apply([insert])
  // The snapshot that comes back is taken after the write, so both parts of the answer speak of
  // the same revision.
  expect(applied.snapshot.document.revision).toBe(applied.transaction!.revision)
  expect(texts()).toEqual(['One more'])
  const section = { type: 'section.text.set', within: { heading: 'One' }, paragraphs: [] }
  // This command is planned against the whole document and can't be tried this way. The refusal
  // names the method that takes it.
  await expect(ai.preview({ type: 'template.fill', profile: 'a', slots: [] })).rejects.toThrow('Use executeCommands')
  expect(ai.setAccess('read')).toBe('read')
  // The right to write is checked on each call, so taking it away also stops a caller that was
  // opened while writing was allowed.
  await expect(write(section)).rejects.toThrow(/read/i)
})

test('hosts that want no handles get the ids of the document, and one call may name what it makes', async () => {
  const { read, write, texts } = await openForAi(['One', 'Two'], { resourceOptions: { idAliases: false } as never })
  const made = { type: 'paragraph.insert', id: 'new', after: 'p1', text: 'Be' }
  // The promise is not awaited here but handed to the expectation below. The second command reuses
  // the name that the first has just given, so it is the one at index 1 that fails.
  const twice = write(made, made)
  await expect(twice).rejects.toMatchObject({ details: { commandIndex: 1, handle: 'new' } })
  // The name is free again because the refused call left nothing behind. Within this call it
  // serves as a target, and the answer returns it as it was given.
  const { createdIds } = await write(made, { type: 'text.insert', at: at('new', 2), text: 'tween' })
  expect([createdIds, texts()]).toEqual([['new'], ['One', 'Between', 'Two']])
  const [, { blockId }] = (await read({ type: 'document.text.get' }))['blocks']
  // Without aliases the caller sees the document's own id in place of a short handle, and the
  // write below must accept it as it is.
  expect(blockId).toMatch(/^word-ai-request-/)
  await write({ type: 'paragraph.setText', blockId, text: 'Later' })
  expect(texts()).toEqual(['One', 'Later', 'Two'])
})

// Runs once with the short handles and once without, since a name chosen by the caller must work
// in both.
test.each([{}, { resourceOptions: { idAliases: false } as never }])(
  'a content control goes by the name that its caller gave it, and by a number in the file (%o)',
  async (options) => {
    const { write, controller } = await openForAi(['One', 'Two'], options)
    const box = { type: 'checkBox.insert', id: 'paid', kind: 'contentControl', at: at('p2', 0) }
    const { createdIds } = await write(
      { type: 'contentControl.insert', id: 'offer', blockIds: ['p1'] },
      { type: 'contentControl.update', id: 'offer', title: 'Offer' },
      box,
    )
    expect(createdIds).toEqual(expect.arrayContaining(['offer', 'paid']))
    const { contentControls } = controller.getDocument()
    // In the document itself the controls have numeric ids, whatever the caller called them. The
    // names "offer" and "paid" are only for talking to the adapter. The checkbox was given no
    // title, hence the undefined.
    expect(contentControls.map(({ title, id }) => [title, /^\d+$/.test(id)])).toEqual([
      ['Offer', true],
      [undefined, true],
    ])
  },
)

test('a new heading below a centred line looks like headings, a new line of text like the text around it', async () => {
  const { write, controller } = await openForAi(['One'])
  await write({ type: 'paragraph.format', blockIds: ['p1'], format: { styleId: 'Normal', alignment: 'center' } })
  // Each new paragraph is inserted first and styled afterwards. "Two" takes over the centring of
  // the line above and keeps it with the style Normal. "Three" stands below a centred line as
  // well, but on becoming a heading it drops that alignment, so that it looks like other headings.
  await write(
    { type: 'paragraph.insert', id: 'text', after: 'p1', text: 'Two' },
    { type: 'paragraph.format', blockIds: ['text'], format: { styleId: 'Normal' } },
    { type: 'paragraph.insert', id: 'heading', after: 'text', text: 'Three' },
    { type: 'paragraph.format', blockIds: ['heading'], format: { styleId: 'Heading1' } },
  )
  expect(controller.getDocument().blocks.map((block: any) => block.format?.alignment)).toEqual([
    'center',
    'center',
    undefined,
  ])
})

test('an entry that names no level is no part of the deeper one above it', async () => {
  const { write, controller } = await openForAi([''])
  // A level is only written if it is given and not 0, so "Crane" and "Guard" arrive without one.
  // "Guard" must then start at level 0 and not carry on at the level of "bought".
  const entry = (text: string, listLevel?: number) => ({
    runs: [{ text }],
    format: { listType: 'bullet', ...(listLevel && { listLevel }) },
  })
  const paragraphs = [entry('Crane'), entry('bought', 1), entry('Guard')]
  await write({ type: 'text.insertRich', at: at('p1', 0), paragraphs })
  expect(controller.getDocument().blocks.map((block: any) => block.listLevel)).toEqual([0, 1, 0])
})

test('text below a caption is no caption', async () => {
  const { write, controller } = await openForAi(['A boat'])
  await write(
    { type: 'caption.insert', id: 'caption', target: 'p1', label: 'Figure', text: 'Boat' },
    { type: 'paragraph.insert', after: 'caption', text: 'It is red.' },
  )
  // Blocks without a style id count as Normal. The paragraph inserted after the caption would
  // become a second caption if it took over the style of its neighbour.
  const styles = controller.getDocument().blocks.map((block: any) => block.styleId ?? 'Normal')
  expect(styles).toEqual(['Normal', 'Caption', 'Normal'])
})

test('content controls take formatted text and are emptied again', async () => {
  const { write, read, texts, controller } = await openForAi(['Terms', 'End'])
  await write({ type: 'contentControl.insert', id: 'terms', blockIds: ['p1'], placeholder: 'Which terms?' })
  const fill = (...values: object[]) => write({ type: 'contentControl.data.set', id: 'terms', values })
  const line = (words: string) => ({
    kind: 'richText',
    paragraphs: [{ runs: [{ text: words, format: { bold: true } }] }],
  })
  // Two values make two paragraphs within one control, where there was one before.
  await fill(line('Cash'), line('Now'))
  expect(texts()).toEqual(['Cash', 'Now', 'End'])
  const { blockIds } = controller.getDocument().contentControls[0]!
  expect((await read({ type: 'format.get', blockId: blockIds![1] })).typography.bold).toBe(true)
  // Emptying takes out both paragraphs and shows the placeholder that was set at the start, so the
  // control keeps one line that can be filled again.
  await fill({ kind: 'empty' })
  expect(texts()).toEqual(['Which terms?', 'End'])
})

test('a place that was found is shown by its locator, also in another session', async () => {
  const reveal = vi.fn(async () => ({ revealed: true, selected: true }))
  const { read, controller } = await openForAi(['One', 'Two'])
  const again = createWordEditorController()
  // The second session loads the saved file and gives its blocks ids of its own. What carries over
  // is the locator that belongs to the paragraph.
  await again.loadView(await controller.preview())
  const { paraId } = (await withAi(again).read({ type: 'text.find', query: 'Two' })).matches[0].location.locator
  // This is a new adapter that has handed out no handles yet, so the locator is all it has to go
  // by.
  await withAi(again, { reveal }).read({ type: 'view.reveal', target: { kind: 'locator', locator: paraId } })
  const blockId = again.getDocument().blocks[1]!.id
  // The host is told a block id and never sees the locator. The adapter has resolved it against
  // the current document by then.
  expect(reveal).toHaveBeenCalledWith(expect.objectContaining({ blockId, target: { kind: 'block', blockId } }))
  await expect(read({ type: 'view.reveal', target: { kind: 'locator', locator: 'x' } })).rejects.toThrow()
})

test('styles are read with what they look like, as they may be sent back', async () => {
  const { read, write } = await openForAi(['One'])
  const style = {
    id: 'Quay',
    name: 'Quay',
    type: 'paragraph',
    textFormat: { bold: true },
    paragraphFormat: { spaceAfterPt: 6 },
  }
  await write({ type: 'style.set', style })
  // The document has many styles of its own, so a high limit keeps the new one from falling behind
  // the end of the first page.
  const { styles } = await read({ type: 'context.get', include: [{ field: 'styles', limit: 500 }] })
  expect(styles.items.find(({ id }: { id: string }) => id === 'Quay')).toMatchObject(style)
})

describe('an inserted document', () => {
  // Builds a paragraph with one inline picture. The reference decides where the image comes from:
  // r:embed for a part of the file, r:link for something outside. The extent of 9525 units is one
  // pixel, which a test below reads back as the width.
  const picture = (reference: string) =>
    `<w:p><w:r><w:drawing><wp:inline><wp:extent cx="9525" cy="9525"/><wp:docPr id="1" name="P"/><a:graphic><a:graphicData uri="http://schemas.openxmlformats.org/drawingml/2006/picture"><pic:pic><pic:nvPicPr><pic:cNvPr id="1" name="P"/><pic:cNvPicPr/></pic:nvPicPr><pic:blipFill><a:blip ${reference}/></pic:blipFill><pic:spPr/></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing></w:r></w:p>`
  // Inserts the file as if the host had found it under a path; the resolver returns the same bytes
  // whatever it is asked for. Returns the warnings of the write and the pictures that the document
  // has afterwards.
  async function insert(bytes: Uint8Array<ArrayBuffer>) {
    const blob = new Blob([bytes], { type: DOCX_MIME_TYPE })
    const resolveResource = async () => ({ blob, mimeType: DOCX_MIME_TYPE, fileName: 'a.docx' })
    const { write, read } = await openForAi(['One'], { resourceOptions: { resolveResource } as never })
    const { warnings } = await write({ type: 'document.insertFromPath', path: 'a.docx', at: at('p1', 3) })
    const { pictures } = await read({ type: 'context.get', include: ['pictures'] })
    return { warnings, pictures: pictures.items }
  }

  test('says which pictures are lost', async () => {
    // The file has no relationship called rId99, so the picture has nothing to show and the
    // warning must name it.
    const { warnings } = await insert(fileOf(picture('r:embed="rId99"')))
    expect(warnings).toEqual([expect.stringContaining('Could not import picture rId99')])
  })

  test('brings pictures along that it only links to, where the host lets documents load them', async () => {
    const entries = readZip(fileOf(picture('r:link="rId99"')))
    const path = 'word/_rels/document.xml.rels'
    const link =
      '<Relationship Id="rId99" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/image" Target="https://pictures.test/dot.png?1" TargetMode="External"/>'
    // "$&" puts the matched closing tag back in, so the new relationship ends up just before it
    // and the XML stays well formed.
    const text = new TextDecoder().decode(entries.get(path)!.bytes()).replace('</Relationships>', `${link}$&`)
    entries.set(path, createZipEntry(path, new TextEncoder().encode(text)))
    const bytes = writeZip(entries.values())
    const refused = 'Could not import picture rId99: The external image relationship did not resolve to a safe URL.'
    // First without permission: the linked picture is not loaded, and the warning says so. This
    // also proves that the success below is due to the permission.
    expect((await insert(bytes)).warnings).toEqual([refused])

    const answer = vi.fn(async () => new Response(new Uint8Array([1, 2, 3])))
    vi.stubGlobal('fetch', answer)
    allowOutsidePictures(({ hostname }) => hostname === 'pictures.test')
    // Both the stubbed fetch and the permission apply beyond this test. Registering the cleanup
    // here makes it run even if an expectation below fails, so later tests don't inherit either.
    onTestFinished(() => {
      vi.unstubAllGlobals()
      allowOutsidePictures(() => false)
    })
    // When nothing is lost, there is no list of warnings at all, not an empty one.
    expect(await insert(bytes)).toEqual({ warnings: undefined, pictures: [expect.objectContaining({ widthPx: 1 })] })
    expect(answer).toHaveBeenCalledOnce()
  })
})

test('while a person fills a table, no application puts cells or words where they go next', async () => {
  // Where the person's caret is. The callback reads the variable on each call, so assigning to it
  // later moves the person without reopening the document.
  let place = at('p2', 0)
  const { write, controller } = await openForAi(['One'], { personWrites: () => place })
  await write({
    type: 'table.insert',
    at: at('p1', 3),
    rows: 2,
    columns: 2,
    values: [
      ['Who', 'When'],
      ['Ann', ''],
    ],
  })
  const [table] = controller.getDocument().blocks.filter((block) => block.type === 'table')
  const row = { type: 'table.row.insert', tableId: 't1' }
  const failure = { code: 'RevisionConflict', details: { reason: 'PersonIsWriting' } }
  // The caret is behind "Ann" in the last row, and the empty cell to the right is where the person
  // goes next. A column after the first would push in between, and a new row would follow right on
  // the one being filled, so both are refused.
  place = { blockId: table!.rows[1]!.cells[0]!.blocks[0]!.id, offset: 3 }
  for (const command of [row, { type: 'table.column.insert', tableId: 't1', afterColumn: 0 }]) {
    await expect(write(command)).rejects.toMatchObject(failure)
  }
  // With the caret behind "Who" in the first row, the same row command no longer gets in the
  // person's way and goes through.
  place = { blockId: table!.rows[0]!.cells[0]!.blocks[0]!.id, offset: 3 }
  await write(row)
})

describe('while a person writes at the end of a paragraph', () => {
  // Offset 9 is the end of "Two words", so the person is about to add to that paragraph.
  const open = () => openForAi(['One', 'Two words', 'Three'], { personWrites: () => at('p2', 9) })

  // Each of these would take away or replace the paragraph that the person is writing in, be it
  // alone, by new wording or as the end of a range. The calls are refused as a whole, so "One"
  // isn't deleted either.
  test.each<[string, any]>([
    ['deletes it', { type: 'paragraph.delete', blockIds: ['p2'] }],
    ['writes it anew', { type: 'paragraph.setText', blockId: 'p2', text: 'New' }],
    ['deletes it with others', { type: 'range.deleteBetween', startBlockId: 'p1', endBlockId: 'p2' }],
  ])('no application %s', async (_, command) => {
    const { write, texts } = await open()
    const failure = { code: 'RevisionConflict', details: { reason: 'PersonIsWriting' } }
    await expect(write(command)).rejects.toMatchObject(failure)
    expect(texts()).toEqual(['One', 'Two words', 'Three'])
    // Nor does one where a colleague writes.
    const shared = await openForAi(['One', 'Two words', 'Three'], { othersWrite: () => [at('p2', 9)] })
    await expect(shared.write(command)).rejects.toMatchObject(failure)
  })

  // The counterpart to the refusals above: the person's paragraph may be joined, split or added to
  // away from the caret, because its words all remain. Deleting is fine as long as it concerns
  // another paragraph.
  test.each<[string, any, string[]]>([
    ['deletes others', { type: 'paragraph.delete', blockIds: ['p3'] }, ['One', 'Two words']],
    ['joins it', { type: 'paragraph.merge', firstBlockId: 'p1', secondBlockId: 'p2' }, ['OneTwo words', 'Three']],
    ['splits it', { type: 'paragraph.split', at: at('p2', 3) }, ['One', 'Two', ' words', 'Three']],
    ['adds to it', { type: 'text.insert', at: at('p2', 0), text: 'Just ' }, ['One', 'Just Two words', 'Three']],
  ])('an application %s', async (_, command, expected) => {
    const { write, texts } = await open()
    await write(command)
    expect(texts()).toEqual(expected)
  })

  test('an application takes back its own steps, and nothing that they have written', async () => {
    const { ai, write, texts, controller } = await openForAi(['One', 'Two'], { personWrites: () => at('p2', 5) })
    // Imitates typing: the text goes in through the controller, not the adapter, and the caret
    // moves behind it, as it would for a person.
    const typed = (text: string, offset: number) => {
      controller.execute({ type: 'text.insert', at: at('p2', offset), text })
      const caret = at('p2', offset + text.length)
      controller.execute({ type: 'selection.set', selection: { anchor: caret, focus: caret } })
    }
    typed(' w', 3)
    await write({ type: 'text.insert', at: at('p1', 3), text: ' and all' })
    typed('ords', 5)
    const undo = { type: 'history.undo' }
    // Trying out an undo must not carry it out; both the text and the step to be undone have to be
    // there afterwards.
    await ai.executeCommands([undo], { baseRevision: controller.getRevision(), dryRun: true })
    expect(texts()).toEqual(['One and all', 'Two words'])
    // The person typed "ords" after the application's write, so the newest step is theirs. The
    // application's undo passes over it and takes back " and all" only.
    await write(undo)
    expect(texts()).toEqual(['One', 'Two words'])
    expect(controller.getSelection()).toMatchObject({ focus: at('p2', 9) })
    // The application has no steps left. What remains to undo is the person's, and that is
    // refused, not taken in its place.
    await expect(write(undo)).rejects.toMatchObject({ code: 'NothingToUndo' })
    await write({ type: 'history.redo' })
    expect(texts()).toEqual(['One and all', 'Two words'])
  })

  test('their undo takes back their words first, as a whole, and an application leaves them their redo', async () => {
    const { write, texts, controller } = await openForAi(['One', 'Two'], { personWrites: () => at('p2', 5) })
    const caret = at('p2', 3)
    controller.execute({ type: 'selection.set', selection: { anchor: caret, focus: caret } })
    // The person's word is typed in two parts with an application's write in between, so the parts
    // aren't neighbours in the history. They still have to count as one piece of typing.
    controller.execute({ type: 'text.insert', at: at('p2', 3), text: ' w' })
    await write({ type: 'text.insert', at: at('p1', 3), text: ' and' })
    controller.execute({ type: 'text.insert', at: at('p2', 5), text: 'ords' })
    await write({ type: 'text.insert', at: at('p1', 7), text: ' all' })
    controller.undo()
    expect(texts()).toEqual(['One and all', 'Two'])
    // A new write normally ends the chance to redo. This one is the application's, so the person
    // can still bring back their words in the next step.
    await write({ type: 'text.insert', at: at('p1', 11), text: '!' })
    controller.redo()
    expect(texts()).toEqual(['One and all!', 'Two words'])
    controller.undo()
    // The first undo takes back the words again, the second the application's "!". The new "?"
    // then goes to the same place, and a single redo returns the words but not the "!".
    controller.undo()
    await write({ type: 'text.insert', at: at('p1', 11), text: '?' })
    controller.redo()
    expect(texts()).toEqual(['One and all?', 'Two words'])
  })

  test.each([false, true])(
    'their undo takes back their sentence from a text that an application changes, tracked: %s',
    async (isTracked) => {
      const { write, texts, controller } = await openForAi(['One', 'Two {day} of a long week'], {
        personWrites: () => end(),
      })
      // Looks up the end of the paragraph on each call, because the replacements change its length
      // in front of the caret. The callback above already refers to it, which works since it is
      // only called after this line has run.
      const end = () => at('p2', texts()[1]!.length)
      const typed = (text: string) => {
        controller.execute({ type: 'selection.set', selection: { kind: 'text', anchor: end(), focus: end() } })
        controller.execute({ type: 'text.insert', at: end(), text })
      }
      controller.execute({ type: 'tracking.set', enabled: isTracked })
      typed(' w')
      // The application changes text in the very paragraph that the person is writing in, but
      // ahead of the caret. Each replacement falls between two pieces of the same typing.
      await write({ type: 'text.replaceAll', query: '{day}', replacement: 'Monday' })
      typed('or')
      await write({ type: 'text.replaceAll', query: 'Two', replacement: 'Three' })
      typed('ds')
      // One undo removes " words" in full although it was typed in three pieces, and leaves both
      // replacements in place. The next one takes back the later replacement, "Two" to "Three".
      controller.undo()
      expect(texts()).toEqual(['One', 'Three Monday of a long week'])
      controller.undo()
      expect(texts()).toEqual(['One', 'Two Monday of a long week'])
      controller.redo()
      controller.redo()
      expect(texts()).toEqual(['One', 'Three Monday of a long week words'])
      // Going back all the way must end at the text that was opened, with no remains of a step
      // that was moved past another.
      while (controller.getSnapshot().history.canUndo) controller.undo()
      expect(texts()).toEqual(['One', 'Two {day} of a long week'])
    },
  )

  test('what they took back of an application comes again, whatever it writes elsewhere since', async () => {
    const { write, texts, controller } = await openForAi(['One', 'Two', 'Three'])
    await write({ type: 'text.insert', at: at('p1', 3), text: ' and all' })
    // The person takes back what the application wrote in p1, which makes that step theirs to
    // redo.
    controller.undo()
    await write({ type: 'text.insert', at: at('p2', 3), text: '!' })
    await write({ type: 'text.insert', at: at('p3', 5), text: '?' })
    // The application withdraws its own "?" in p3. This may not get in front of the step that the
    // person can redo.
    await write({ type: 'history.undo' })
    await write({ type: 'text.insert', at: at('p2', 4), text: '!' })
    // Brings back " and all" in p1, while the "?" stays away and both "!" remain. After that
    // nothing may be left to redo.
    controller.redo()
    expect(texts()).toEqual(['One and all', 'Two!!', 'Three'])
    expect(controller.getSnapshot().history.canRedo).toBe(false)
  })

  test('what an application wrote and took back meanwhile doesn’t come again with their undo', async () => {
    const { write, texts, controller } = await openForAi(['One', 'Two'], { personWrites: () => at('p2', 3) })
    const typed = (text: string) => {
      const end = at('p2', texts()[1]!.length)
      controller.execute({ type: 'selection.set', selection: { anchor: end, focus: end } })
      controller.execute({ type: 'text.insert', at: end, text })
    }
    typed(' a')
    await write({ type: 'text.insert', at: at('p1', 3), text: ' more' })
    typed('b')
    // The application takes back its first " more" in the middle of the person's typing and writes
    // the same again further down. One undo by the person then removes " abcd" as a whole, and "
    // more" must stand there once: neither gone nor doubled by the withdrawn step.
    await write({ type: 'history.undo' })
    typed('c')
    await write({ type: 'text.insert', at: at('p1', 3), text: ' more' })
    typed('d')
    controller.undo()
    expect(texts()).toEqual(['One more', 'Two'])
  })

  test('they can take back step by step whatever an application does beside them', async () => {
    const { write, texts, controller } = await openForAi(['One', 'Two', 'Three'], { personWrites: () => at('p2', 3) })
    const notes = () => controller.getDocument().footnotes.map(({ text }) => text)
    // Steps of several kinds and at several places are mixed: two on the person's footnote, one on
    // the application's, and two insertions into p3, the later of which lies in front of the
    // earlier one.
    controller.execute({ type: 'footnote.add', at: at('p2', 3), text: 'Mine' })
    const footnoteId = controller.getDocument().footnotes[0]!.id
    controller.execute({ type: 'footnote.edit', footnoteId, text: 'Mine, too' })
    await write({ type: 'footnote.add', at: at('p1', 3), text: 'Its own' })
    controller.execute({ type: 'text.insert', at: at('p3', 5), text: ' x' })
    await write({ type: 'text.insert', at: at('p3', 0), text: 'Just ' })
    // The loop ends only if each undo really uses up a step. At its end nothing may be left,
    // neither text nor footnotes.
    while (controller.getSnapshot().history.canUndo) controller.undo()
    expect([texts(), notes()]).toEqual([['One', 'Two', 'Three'], []])
    while (controller.getSnapshot().history.canRedo) controller.redo()
    expect(texts()[2]).toBe('Just Three x')
    // Sorted because the test is about both notes coming back with their last wording, not about
    // their order.
    expect(notes().toSorted()).toEqual(['Its own', 'Mine, too'])
  })
})

test('a note that a person has open is theirs, until they have closed it', async () => {
  let isOpen = false
  const { write, controller, read } = await openForAi(['One', 'Two'], {
    // Tells the adapter which note is open, judged by the document it is handed. If that document
    // no longer has the note, the answer is "gone" and not undefined, so that its loss differs
    // from nobody holding anything.
    personHolds: ({ footnotes }) => (isOpen ? (footnotes[0] ?? 'gone') : undefined),
  })
  await write({ type: 'footnote.add', at: at('p1', 3), text: 'First' })
  const [{ id: footnoteId }] = (await read({ type: 'context.get', include: ['footnotes'] })).footnotes.items
  isOpen = true
  const edit = { type: 'footnote.edit', footnoteId, text: 'Second' }
  const failure = { code: 'RevisionConflict', details: { reason: 'PersonIsWriting' } }
  // All four would change or remove the open note: directly, with the paragraph that refers to it,
  // or by undoing the step that created it.
  for (const command of [
    edit,
    { type: 'footnote.delete', footnoteId },
    { type: 'paragraph.delete', blockIds: ['p1'] },
    { type: 'history.undo' },
  ]) {
    await expect(write(command)).rejects.toMatchObject(failure)
  }
  // Writing elsewhere stays possible while the note is open.
  await write({ type: 'text.insert', at: at('p2', 0), text: 'And ' })
  isOpen = false
  // The very edit that was refused passes once the note has been closed, so it was held back by
  // the person and not by anything in the command.
  await write(edit)
  expect(controller.getDocument().footnotes).toMatchObject([{ text: 'Second' }])
})
