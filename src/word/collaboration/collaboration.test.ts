/*
 * Puts two or more editors on one simulated service and checks that they end with equal documents,
 * whichever way their edits, undo steps and lost lines fall together. Each person has a
 * controller, which holds their document, and a client that ties it to the service, where accepted
 * changes are counted as revisions. An edit shows in its author's document at once, and the tests
 * move it on to the others with `step` or `settle`. Edits are made to cross by leaving out
 * `settle` between them or by cutting a line with `disconnect`; who settles before the reconnect
 * decides whose change comes first. Some tests draw their moves from a seeded generator, the
 * others play through one fixed situation.
 */
import { expect, test } from 'vitest'
import { TestService } from '../../core/collaboration/service.fixture'
import { body, openDocument } from '../../kernels/docx/document.fixture'
import { anyCommand, random, start } from '../../kernels/docx/random-command.fixture'
import { withAi } from '../ai/ai.fixture'
import { openTexts } from '../session/session.fixture'
import { examplesOf, TEXTS } from '../ai/examples.fixture'
import {
  type DocxCommand,
  inlineLength,
  numberingPresets,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  type TableBlock,
  type WordDocument,
  WordEditorError,
  type WordPosition,
} from '@/word/model'
import { createWordEditorController, type LeaseRollback, type WordEditorController } from '@/word/session'
import { DocxCollaboration, type DocxCollaborationOptions } from './index'

/**
 * Everybody starts from the same bytes at revision 0, however late they join, so whatever the
 * service has taken in since then must reach them as changes. The slice gives each controller
 * bytes of its own, which lets a test pass one source to several people.
 */
async function join(service: TestService, source: Uint8Array, name: string, options: DocxCollaborationOptions = {}) {
  const controller = createWordEditorController()
  await controller.loadView(source.slice())
  // The initials are the first letter of the name, so 'bob' signs with 'b'; the test about comment
  // replies relies on that.
  controller.setDefaultActor({ id: name, name, initials: name.charAt(0) })
  const client = new DocxCollaboration(controller, service.join(name, { baseRevision: 0 }), options)
  return { name, controller, client }
}

/**
 * Makes documents of different people comparable. The way through JSON drops keys whose value is
 * undefined and yields a copy that later edits can't change.
 */
function contentOf(document: WordDocument): unknown {
  // These two fields are left out, so equal content says nothing about them; tests that care for
  // revisions compare `client.revision` instead.
  const { revision: _, metadata: __, ...rest } = document
  return JSON.parse(JSON.stringify(rest))
}

/**
 * `atob` returns a string with one character for each byte, so the character codes are the bytes
 * of the picture.
 */
const PIXEL = Uint8Array.from(
  atob('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='),
  (letter) => letter.charCodeAt(0),
)

/** Refusals are the editor's right: somebody else is at work there. */
function attempt(controller: WordEditorController, run: () => unknown): void {
  // The callback runs in here, so a refusal while a command is being put together is caught just
  // like one while it is executed.
  try {
    run()
  } catch (error) {
    // Any other kind of error is passed on and fails the test.
    if (!(error instanceof WordEditorError)) throw error
  }
}

// The number is the seed: each case plays another random course of a hundred steps, and a failing
// one can be run again by its number.
test.each([1, 2, 3, 4, 5, 6, 7, 8])('three people end with the same document (%i)', async (seed) => {
  // One generator serves the test and the service alike, so a draw that is added or removed
  // anywhere shifts all later ones and turns the case into a different course.
  const pick = random(seed * 7919 + 1)
  const service = new TestService({
    format: 'docx',
    capabilities: ['docx-replay:8'],
    // What somebody held who lost the line keeps the others waiting for so long.
    leaseMs: 2000,
    // Turns a whole number below 2 ** 30 into a fraction from 0 up to but not including 1, as
    // `Math.random` gives: 2 ** 29 becomes 0.5.
    random: () => pick(2 ** 30) / 2 ** 30,
  })
  const source = openDocument(start).save()
  // Errors are gathered rather than thrown, because they turn up in callbacks between the steps;
  // the last check looks through them.
  const errors: unknown[] = []
  const onError = (error: unknown) => errors.push(error)
  const people = await Promise.all(['ann', 'bob', 'cid'].map((name) => join(service, source, name, { onError })))
  // Who has no line at the moment. It keeps anyone from being disconnected twice and tells at the
  // end who still has to come back.
  const away = new Set<string>()
  for (let step = 0; step < 100; step++) {
    const { name, controller } = people[pick(3)]!
    const choice = pick(12)
    // Of twelve draws, 0 to 6 edit, 7 undoes, 8 redoes, and 9 to 11 do nothing, which gives
    // earlier changes time to travel.
    if (choice < 7) attempt(controller, () => controller.execute(anyCommand(controller.getDocument(), pick)))
    else if (choice === 7) attempt(controller, () => controller.undo())
    else if (choice === 8) attempt(controller, () => controller.redo())
    // Between two edits the service moves 0 to 7 times, so calls of several people are under way
    // together and overtake one another.
    for (let moves = pick(8); moves > 0; moves--) {
      service.step()
      // Lets promise callbacks run, so that clients can react to one move before the next comes.
      await Promise.resolve()
    }
    // The one whose turn it was loses the line in one of twenty steps. In half of these cases the
    // leases run out at once, so others may take over the text while the holder still has unsent
    // changes.
    if (pick(20) === 0 && !away.has(name)) {
      service.disconnect(name)
      away.add(name)
      if (pick(2)) service.expireLeases()
    } else if (away.has(name) && pick(3) === 0) {
      // People come back on a turn of their own, with a chance of one in three, so they may go on
      // editing without a line for many steps.
      service.reconnect(name)
      away.delete(name)
    }
    // A promise callback doesn't let timers run; a real timeout now and then does.
    if (pick(3) === 0) await new Promise((resolve) => setTimeout(resolve))
  }
  // Everybody needs a line before the last settling, as the changes made without one can't get
  // through otherwise.
  for (const name of away) service.reconnect(name)
  await service.settle(...people)
  // The latecomer has made no edits, so this document comes from the source and the changes of the
  // service alone. That makes it the measure for the others, whose documents went through local
  // edits, undo and reconnecting.
  const late = await join(service, source, 'late', { onError })
  await service.settle()
  // The comparison below means something only if the latecomer has caught up completely.
  expect(late.client.revision).toBe(service.revision)
  for (const { controller, client } of people) {
    // Nothing may be left to send or to receive; otherwise documents could be equal by chance or
    // differ merely for lack of time.
    expect([client.pending, client.revision]).toEqual([0, service.revision])
    expect(contentOf(controller.getDocument())).toEqual(contentOf(late.controller.getDocument()))
  }
  // Keeps a course in which nearly all edits were refused from passing with documents that hardly
  // changed.
  expect(service.revision).toBeGreaterThan(8)
  // An edit up to the beginning of a paragraph that somebody deletes meanwhile is left out by everybody.
  expect(errors.filter((error) => !(error instanceof WordEditorError && error.code === 'NotFound'))).toEqual([])
})

// Two people type in different paragraphs, so no letter competes with another. What is tested is
// the way there: calls may fail or arrive out of order, yet no letter may be lost, doubled or
// swapped.
test.each([1, 2, 3, 4])(
  'letters stay as they were typed when calls overtake one another or fail (%i)',
  async (seed) => {
    const pick = random(seed * 104729)
    const service = new TestService({
      format: 'docx',
      capabilities: ['docx-replay:8'],
      random: () => pick(2 ** 30) / 2 ** 30,
      failures: 0.02,
    })
    // One writes in the first paragraph and the other in the last; the empty one between them must
    // stay empty.
    const source = openDocument(body('', '', '')).save()
    const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
    const sentences = ['Either party may end this by written notice', 'Offline words\rSame time']
    // Fifty rounds cover the longer sentence of 43 keys; the other has 23, with the return. After
    // its end a sentence yields undefined and that person rests. The 66 keys have to go in fewer
    // than 40 revisions, which works only if several travel in one call.
    for (let index = 0; index < 50; index++) {
      for (const [place, { controller }] of people.entries()) {
        const letter = sentences[place]![index]
        const blocks = paragraphsOf(controller.getDocument())
        // The last paragraph is looked up anew for each letter, so after the return the second
        // person goes on in the paragraph that the split has made.
        const at = place === 0 ? blocks[0]! : blocks.at(-1)!
        // The place comes from the typist's own document, which already holds their unsent
        // letters.
        const end = { blockId: at.id, offset: paragraphText(at).length }
        if (letter === '\r') controller.execute({ type: 'paragraph.split', at: end })
        else if (letter) controller.execute({ type: 'text.insert', at: end, text: letter })
      }
      for (let moves = pick(5); moves > 0; moves--) {
        service.step()
        await Promise.resolve()
      }
    }
    // A call may fail while things settle, so the poll repeats the settling until both have
    // nothing pending and stand at the newest revision.
    const isDone = async () => {
      await service.settle()
      return people.every(({ client }) => client.pending === 0 && client.revision === service.revision)
    }
    await expect.poll(isDone).toBe(true)
    for (const { controller } of people) {
      const texts = paragraphsOf(controller.getDocument()).map(paragraphText)
      // The return splits the second sentence, which gives four paragraphs: the first sentence,
      // the empty one, 'Offline words' and 'Same time'.
      expect(texts).toEqual([sentences[0], '', ...sentences[1]!.split('\r')])
    }
    // What was typed while a call was on its way went together.
    expect(service.revision).toBeLessThan(40)
  },
)

// Here everybody types into the same paragraph, so each letter shifts the places of the others.
// One also deletes and another breaks the paragraph, while some calls fail.
test.each([1, 2, 3, 4, 5, 6])('three people write in one paragraph at the same time (%i)', async (seed) => {
  const pick = random(seed * 7877)
  const service = new TestService({
    format: 'docx',
    capabilities: ['docx-replay:8'],
    random: () => pick(2 ** 30) / 2 ** 30,
    failures: 0.02,
  })
  const source = openDocument(body('start middle end')).save()
  const told: unknown[] = []
  // Gathers what the leases take back from anybody. `void` drops the number that `push` returns.
  const options = { leases: { onRollback: (rollback: LeaseRollback) => void told.push(rollback) } }
  const people = await Promise.all(['ann', 'bob', 'cid'].map((name) => join(service, source, name, options)))
  // "<" takes the last letter back, and a return breaks the paragraph.
  const keys = ['seels the sheep<<<eep', ' settler\rrested', ' needs eels']
  for (const [index, { controller }] of people.entries()) {
    const { id: blockId } = paragraphsOf(controller.getDocument())[0]!
    // In 'start middle end' the offsets 5, 12 and 16 lie behind 'start', 'middle' and 'end', one
    // for each person.
    const at = { blockId, offset: [5, 12, 16][index]! }
    controller.execute({ type: 'selection.set', selection: { anchor: at, focus: at } })
  }
  for (let index = 0; index < 30; index++) {
    for (const [person, { controller }] of people.entries()) {
      // The caret is read again before each key, because letters of the others in front of it move
      // it along. A count kept in the test would soon point into a foreign word.
      const at = controller.getSelection()!.focus
      const key = keys[person]![index]
      if (key === '<') {
        // Covers the one letter before the caret, as the backspace key does.
        const range = { anchor: { ...at, offset: at.offset - 1 }, focus: at }
        controller.execute({ type: 'text.delete', range })
      } else if (key === '\r') controller.execute({ type: 'paragraph.split', at })
      else if (key) controller.execute({ type: 'text.insert', at, text: key })
    }
    for (let moves = pick(8); moves > 0; moves--) {
      service.step()
      await Promise.resolve()
    }
  }
  await service.settle(...people)
  for (const { controller } of people) {
    const texts = paragraphsOf(controller.getDocument()).map(paragraphText)
    // The first person types 'seels the sheep', takes back 'eep' with three '<' and types it
    // again. The second adds ' settler' behind 'middle', and the return moves all that follows
    // down, so the third one's ' needs eels' ends in the second paragraph.
    expect(texts).toEqual(['startseels the sheep middle settler', 'rested end needs eels'])
  }
  // Sharing a paragraph must not cost anyone their words, not even for a moment: no rollback may
  // be reported.
  expect(told).toEqual([])
})

/**
 * The row goes behind the first one, so in a table of two rows it lands between them.
 */
const newRow = ({ id, rows }: TableBlock): DocxCommand => ({
  type: 'table.row.insert',
  tableId: id,
  afterRowId: rows[0]!.id,
})
/**
 * In a table of two columns the new one stands in the middle; in a table of one column index 1
 * puts it at the end.
 */
const newColumn = ({ id }: TableBlock): DocxCommand => ({ type: 'table.column.insert', tableId: id, columnIndex: 1 })

const firstRowGone = ({ id, rows }: TableBlock): DocxCommand => ({
  type: 'table.row.delete',
  tableId: id,
  rowIds: [rows[0]!.id],
})
/**
 * The last column is taken from the first row of the table that is passed in, so the command has
 * to be built from the author's current document.
 */
const lastColumnGone = ({ id, rows }: TableBlock): DocxCommand => ({
  type: 'table.column.delete',
  tableId: id,
  columnIndexes: [rows[0]!.cells.length - 1],
})

const centred = ({ id }: TableBlock): DocxCommand => ({
  type: 'table.format',
  tableId: id,
  format: { alignment: 'center' },
})

/**
 * Joins the whole first row into one cell; a table measured by its first row is then one cell
 * wide.
 */
const merged = ({ id, rows }: TableBlock): DocxCommand => ({
  type: 'table.cells.merge',
  tableId: id,
  cellIds: rows[0]!.cells.map((cell) => cell.id),
})

/** What somebody does to a table, or had done and takes back. */
type TableChange = ((table: TableBlock) => DocxCommand) | { readonly undone: (table: TableBlock) => DocxCommand }
/**
 * The wrapper marks a change that is made and shared beforehand and then undone when the changes
 * cross; the key `undone` tells it from a plain command.
 */
const stepBack = (undone: (table: TableBlock) => DocxCommand) => ({ undone })
/**
 * Writes at the start of the first cell. The text depends on whether something stands there
 * already: the first to write leaves 'ann' and the next one 'bob', whoever they are, so the two
 * texts can be told apart.
 */
const writing = ({ rows }: TableBlock): DocxCommand => {
  const { id: blockId, children } = rows[0]!.cells[0]!.blocks[0] as ParagraphBlock
  return { type: 'text.insert', at: { blockId, offset: 0 }, text: children.length > 0 ? 'bob' : 'ann' }
}

/** A table of two rows and two columns, which the first one changes while the second one has no line. */
async function changeTable(first: TableChange, second: TableChange, isTakenBack = false) {
  // Goes through three stages. First, changes that are to be undone later are made and shared.
  // Then the second person loses the line and changes the table, and the first one does so and
  // settles before the second returns. With `isTakenBack`, both finally step back from what they
  // did.
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const cell = '<w:tc><w:tcPr><w:tcW w:w="3000" w:type="dxa"/></w:tcPr><w:p/></w:tc>'
  const row = `<w:tr>${cell}${cell}</w:tr>`
  const grid = '<w:tblGrid><w:gridCol w:w="3000"/><w:gridCol w:w="3000"/></w:tblGrid>'
  const source = openDocument(`<w:tbl>${grid}${row}${row}</w:tbl><w:p/>`).save()
  const [ann, bob] = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
  const tableOf = (controller: WordEditorController) => controller.getDocument().blocks[0] as TableBlock
  // Rows first, then the cells of the first row; other rows may be wider once cells are merged.
  const sizeOf = ({ rows }: TableBlock) => [rows.length, rows[0]!.cells.length]
  // The command is built at the moment of the change from the author's own table, so row and cell
  // ids are current there.
  const change = ({ controller }: typeof ann & {}, by: TableChange) => {
    if ('undone' in by) controller.undo()
    else controller.execute(by(tableOf(controller)))
  }
  // Each one settles before the next begins, so the second person's command already sees the first
  // one's result. Plain changes are passed over here, as their turn comes below.
  for (const [{ controller }, by] of [
    [ann!, first],
    [bob!, second],
  ] as const) {
    if ('undone' in by) controller.execute(by.undone(tableOf(controller)))
    await service.settle(ann!, bob!)
  }
  service.disconnect('bob')
  // The second person changes the table first but is heard last, as their change waits for the
  // line.
  change(bob!, second)
  if (isTakenBack) {
    const table = tableOf(bob!.controller)
    // `writing` uses the first row it is given, so a table cut down to its last row puts the words
    // there.
    bob!.controller.execute(writing({ ...table, rows: table.rows.slice(-1) }))
  }
  // Taken before anything of the first person has arrived, this is the size that the second one's
  // change alone produces.
  const changed = sizeOf(tableOf(bob!.controller))
  change(ann!, first)
  // Settles the first person alone, which puts their change ahead of the one that still waits.
  await service.settle(ann!)
  service.reconnect('bob')
  await service.settle(ann!, bob!)
  // The first person takes the table change back, and the second takes back the words and then the
  // table change, each step settled by itself. Without `isTakenBack` the list is empty and nothing
  // is undone.
  for (const { controller } of isTakenBack ? [ann!, bob!, bob!] : []) {
    controller.undo()
    await service.settle(ann!, bob!)
  }
  const tables = [ann!, bob!].map(({ controller }) => tableOf(controller))
  // `paragraphsOf` reads the blocks of what it is given, so the table is wrapped as the one block
  // of a small document.
  const textOf = (table: TableBlock) =>
    paragraphsOf({ blocks: [table] })
      .map(paragraphText)
      .join('')
  // Sizes and texts come in pairs, one for each person, so a caller sees both a wrong result and a
  // difference between the two.
  return { changed, sizes: tables.map(sizeOf), texts: tables.map(textOf) }
}

// The flag tells whether the table change takes effect. It does unless it would remove the row
// that holds the new word; then the row stays.
test.each<[string, boolean, (table: TableBlock) => DocxCommand]>([
  ['new row', true, newRow],
  ['new column', true, newColumn],
  ['column that goes', true, lastColumnGone],
  ['row that goes', true, firstRowGone],
  ['row with new text', false, ({ id, rows }) => ({ type: 'table.row.delete', tableId: id, rowIds: [rows[1]!.id] })],
])('one changes a table while another writes in it: %s (%s)', async (_, isMade, command) => {
  // The word goes into the second row and first column, which neither deleting the first row nor
  // deleting the last column touches.
  const write = ({ rows }: TableBlock): DocxCommand => {
    const blockId = rows[1]!.cells[0]!.blocks[0]!.id
    return { type: 'text.insert', at: { blockId, offset: 0 }, text: 'new' }
  }
  const { changed, sizes, texts } = await changeTable(write, command)
  // With a new row, for example, the second person had 3 rows of 2 cells, and both must end with
  // [3, 2]; where the deletion gives way, the table keeps its [2, 2].
  const size = isMade ? changed : [2, 2]
  expect({ sizes, texts }).toEqual({ sizes: [size, size], texts: ['new', 'new'] })
})

// The last entry is the expected size, rows before cells of the first row. Starting from [2, 2], a
// new column and a deleted one give [2, 2], and a new column with a deleted row gives [1, 3].
// Merged cells live on beside a new row, [3, 1], but a new column inside them leaves the first row
// with 3 cells.
test.each<[string, TableChange, TableChange, readonly number[]]>([
  ['a row each', newRow, newRow, [4, 2]],
  ['a column each', newColumn, newColumn, [2, 4]],
  ['a column and a row', newColumn, newRow, [3, 3]],
  ['a row and a column', newRow, newColumn, [3, 3]],
  ['a column and a look', newColumn, centred, [2, 3]],
  ['a look and a column', centred, newColumn, [2, 3]],
  ['a step back and a row', stepBack(writing), newRow, [3, 2]],
  ['a step back and a column', stepBack(writing), newColumn, [2, 3]],
  ['a row and a step back', newRow, stepBack(writing), [3, 2]],
  ['a column and a step back', newColumn, stepBack(writing), [2, 3]],
  ['a step back each', stepBack(writing), stepBack(writing), [2, 2]],
  ['a column and a row that is taken back', newColumn, stepBack(newRow), [2, 3]],
  ['a row that is taken back and a column', stepBack(newRow), newColumn, [2, 3]],
  ['a row and a column that is taken back', newRow, stepBack(newColumn), [3, 2]],
  ['a column that is taken back and a row', stepBack(newColumn), newRow, [3, 2]],
  ['a row and a column that are taken back', stepBack(newRow), stepBack(newColumn), [2, 2]],
  ['two columns that are taken back', stepBack(newColumn), stepBack(newColumn), [2, 2]],
  ['a row and a column that goes', newRow, lastColumnGone, [3, 1]],
  ['a column that goes and a row', lastColumnGone, newRow, [3, 1]],
  ['a column and one that goes', newColumn, lastColumnGone, [2, 2]],
  ['a column and a row that goes', newColumn, firstRowGone, [1, 3]],
  ['a row that goes and a column', firstRowGone, newColumn, [1, 3]],
  ['a row and merged cells', newRow, merged, [3, 1]],
  ['a column and merged cells', newColumn, merged, [2, 3]],
])('two change a table at the same time: %s', async (_, first, second, size) => {
  // The empty texts show that words which were undone while the table changed are gone for both.
  // `changed` plays no part here.
  expect(await changeTable(first, second)).toMatchObject({ sizes: [size, size], texts: ['', ''] })
})

// The words belong to cells of a row that the service doesn't know when the column is deleted, so
// they can't be placed by counting the columns that are left.
test('words of a new row stay in their columns, also in one that somebody else deletes meanwhile', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const cells = ['Year', 'Who', 'Done'].map((text) => `<w:tc><w:p><w:r><w:t>${text}</w:t></w:r></w:p></w:tc>`)
  const grid = '<w:tblGrid><w:gridCol/><w:gridCol/><w:gridCol/></w:tblGrid>'
  const source = openDocument(`<w:tbl>${grid}<w:tr>${cells.join('')}</w:tr></w:tbl><w:p/>`).save()
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
  const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
  const tableOf = (one: WordEditorController) => one.getDocument().blocks[0] as TableBlock
  service.disconnect('ann')
  // Without `afterRowId` the row goes to the end, which is index 1 in this table of one row.
  ann.execute({ type: 'table.row.insert', tableId: tableOf(ann).id })
  for (const [index, text] of ['2020', 'Odd Lunde', 'no'].entries()) {
    const blockId = tableOf(ann).rows[1]!.cells[index]!.blocks[0]!.id
    ann.execute({ type: 'text.insert', at: { blockId, offset: 0 }, text })
  }
  // The middle column is deleted and settled while the new row is still unknown to the service, so
  // the words arrive after the deletion.
  bob.execute({ type: 'table.column.delete', tableId: tableOf(bob).id, columnIndexes: [1] })
  await service.settle(people[1]!)
  service.reconnect('ann')
  await service.settle(...people)
  for (const one of [ann, bob]) {
    // A cell's paragraphs are joined with commas, so a paragraph too many would show in the text.
    const texts = tableOf(one).rows.map(({ cells }) =>
      cells.map((cell) => paragraphsOf(cell).map(paragraphText).join()),
    )
    // The middle column is back with its heading as well, since 'Odd Lunde' stands in it; had it
    // stayed away, that name would be lost or slip under 'Done'.
    expect(texts).toEqual([
      ['Year', 'Who', 'Done'],
      ['2020', 'Odd Lunde', 'no'],
    ])
  }
})

test('a new row with words can be taken back after others have added a column and removed it again', async () => {
  // The row goes to the end, where `changeTable` then writes its words. With the first person's
  // column the table reaches 3 rows of 3 cells; undoing the column, the words and the row leads
  // back to [2, 2].
  const lastRow = ({ id }: TableBlock): DocxCommand => ({ type: 'table.row.insert', tableId: id })
  expect(await changeTable(newColumn, lastRow, true)).toMatchObject({
    sizes: [
      [2, 2],
      [2, 2],
    ],
  })
})

// The pair of numbers is the row and column of a cell in the new part, for one of the writers. The
// other writes at [1, 1], which belongs to the new row as well as to the new column.
test.each([
  ['row', newRow, [1, 0]],
  ['column', newColumn, [0, 1]],
] as const)(
  'words stay that two people write in a new %s while it is taken back',
  async (_, command, [row, column]) => {
    const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
    const line = '<w:tr><w:tc><w:p/></w:tc><w:tc><w:p/></w:tc></w:tr>'
    const source = openDocument(
      `<w:tbl><w:tblGrid><w:gridCol/><w:gridCol/></w:tblGrid>${line}${line}</w:tbl><w:p/>`,
    ).save()
    const people = await Promise.all(['ann', 'bob', 'cid'].map((name) => join(service, source, name)))
    const [ann, bob, cid] = people.map(({ controller }) => controller) as [
      WordEditorController,
      WordEditorController,
      WordEditorController,
    ]
    ann.execute(command(ann.getDocument().blocks[0] as TableBlock))
    await service.settle(...people)
    // Holds the ids of the new cells, which the writers need, and the shape that the table must
    // have in the end.
    const made = ann.getDocument().blocks[0] as TableBlock
    const write = (
      one: WordEditorController,
      { blocks }: TableBlock['rows'][number]['cells'][number],
      text: string,
    ) => {
      // One command for each letter, as in real typing, so the words consist of several changes
      // that must all find their cell again.
      for (const [offset, letter] of [...text].entries())
        one.execute({ type: 'text.insert', at: { blockId: blocks[0]!.id, offset }, text: letter })
    }
    // Both writers know the new part but don't hear that it is taken back while they write.
    for (const name of ['bob', 'cid']) service.disconnect(name)
    write(bob, made.rows[1]!.cells[1]!, 'words')
    write(cid, made.rows[row]!.cells[column]!, 'more')
    // The undo is settled before the words arrive, so at the service the cells are gone by the
    // time they are needed.
    ann.undo()
    await service.settle(people[0]!)
    for (const name of ['bob', 'cid']) service.reconnect(name)
    await service.settle(...people)
    for (const one of [ann, bob, cid]) {
      const { rows } = one.getDocument().blocks[0] as TableBlock
      // The words keep the row or column alive: the table has the shape it had before the undo.
      expect(rows.map(({ cells }) => cells.length)).toEqual(made.rows.map(({ cells }) => cells.length))
      const textAt = (at: number, cell: number) => paragraphText(rows[at]!.cells[cell]!.blocks[0] as ParagraphBlock)
      expect([textAt(1, 1), textAt(row, column)]).toEqual(['words', 'more'])
    }
  },
)

// Starts from a single cell and lets the table grow in random places while people write, undo and
// lose their line, one of them at a time. It checks that each word is there once, not where it
// stands.
test.each([1, 2, 3, 4])('three people fill and enlarge one table, and step back in it (%i)', async (seed) => {
  const pick = random(seed * 9277 + 5)
  const service = new TestService({
    format: 'docx',
    capabilities: ['docx-replay:8'],
    random: () => pick(2 ** 30) / 2 ** 30,
  })
  const cell = '<w:tc><w:p/></w:tc>'
  const source = openDocument(`<w:tbl><w:tblGrid><w:gridCol/></w:tblGrid><w:tr>${cell}</w:tr></w:tbl><w:p/>`).save()
  const people = await Promise.all(['ann', 'bob', 'cid'].map((name) => join(service, source, name)))
  const tableOf = (controller: WordEditorController) => controller.getDocument().blocks[0] as TableBlock
  /** The sign that each has written last, and can take back. */
  const latest = new Map<string, string>()
  // The letters that must stand in the final document: added when written, removed when undone.
  const signs = new Set<string>()
  let away: string | undefined
  for (let step = 0; step < 60; step++) {
    const { name, controller } = people[pick(3)]!
    const table = tableOf(controller)
    const { id, cells } = table.rows[pick(table.rows.length)]!
    const choice = pick(10)
    const sign = latest.get(name)
    // The sign is cleared on each turn, so an undo happens only directly after the same person's
    // own writing. After a new row or column it would take back that instead, and `signs` would no
    // longer fit.
    latest.delete(name)
    // Of ten draws, 0 and 1 add a row and 2 adds a column. 3 and 4 step back if there is something
    // to take back; in all other cases the person writes.
    if (choice < 2) controller.execute({ type: 'table.row.insert', tableId: table.id, afterRowId: id })
    else if (choice === 2) controller.execute({ type: 'table.column.insert', tableId: table.id, columnIndex: pick(2) })
    else if (choice < 5 && sign) {
      controller.undo()
      signs.delete(sign)
    } else {
      // Each step has a character of its own, from 0x400 for step 0 to 0x43b for step 59, so a
      // letter that is lost or doubled can be named.
      const text = String.fromCodePoint(0x400 + step)
      const blockId = cells[pick(cells.length)]!.blocks[0]!.id
      controller.execute({ type: 'text.insert', at: { blockId, offset: 0 }, text })
      latest.set(name, text)
      signs.add(text)
    }
    for (let moves = pick(8); moves > 0; moves--) {
      service.step()
      await Promise.resolve()
    }
    // Whoever is away returns with a chance of one in four after each step; as long as all are
    // there, the one who has just acted leaves with a chance of one in eight.
    if (away && pick(4) === 0) {
      service.reconnect(away)
      away = undefined
    } else if (!away && pick(8) === 0) service.disconnect((away = name))
    if (pick(3) === 0) await new Promise((resolve) => setTimeout(resolve))
  }
  if (away) service.reconnect(away)
  await service.settle(...people)
  const [first, ...others] = people.map(({ controller }) => contentOf(controller.getDocument()))
  // Comparing all with the first person is enough, since equality carries over to the other two.
  expect(others).toEqual([first, first])
  const { rows } = tableOf(people[0]!.controller)
  const written = paragraphsOf(people[0]!.controller.getDocument()).map(paragraphText).join('')
  // Sorted, because the place of a letter depends on the course of events. A missing letter, a
  // doubled one and one that came back after its undo would each make the lists differ.
  expect([...written].toSorted()).toEqual([...signs].toSorted())
  // Rows and cells that several people add at once must still get different ids, as later commands
  // address them by id.
  const ids = rows.flatMap((row) => [row.id, ...row.cells.map(({ id }) => id)])
  expect(new Set(ids).size).toBe(ids.length)
})

// The second person types ' n', makes 'two' bold, undoes the bold and types 'ew'. The caret has to
// stay behind the 'n', although the undone change lies elsewhere in the text.
test.each<[string, boolean, (blockId: string) => DocxCommand, readonly string[]]>([
  [
    'heard of a word before it',
    true,
    (blockId) => ({ type: 'text.insert', at: { blockId, offset: 0 }, text: 'See ' }),
    ['See One two new'],
  ],
  [
    'not heard of a new paragraph',
    false,
    (blockId) => ({ type: 'paragraph.split', at: { blockId, offset: 4 } }),
    ['One ', 'two new'],
  ],
])('whoever steps back having %s goes on where they were', async (_, hasHeard, command, expected) => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const source = openDocument(body('One two')).save()
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
  const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
  const [{ id: blockId }] = paragraphsOf(bob.getDocument()) as [ParagraphBlock]
  // In 'One two' the word 'two' lies between the offsets 4 and 7.
  const [word, end] = [4, 7].map((offset) => ({ blockId, offset })) as [WordPosition, WordPosition]
  const write = (text: string) => bob.execute({ type: 'text.insert', at: bob.getSelection()!.focus, text })
  // The undo takes back the bold alone, and the next letters go wherever the caret stands after
  // it.
  const stepBack = () => {
    bob.undo()
    write('ew')
  }
  service.disconnect('bob')
  bob.execute({ type: 'selection.set', selection: { anchor: end, focus: end } })
  write(' n')
  bob.execute({ type: 'text.format', range: { anchor: word, focus: end }, format: { bold: true } })
  // In this case the step back is made without knowing that the paragraph was split; in the other
  // one it follows on the word put in front, which moves the caret from 9 to 13.
  if (!hasHeard) stepBack()
  ann.execute(command(blockId))
  await service.settle(people[0]!)
  service.reconnect('bob')
  await service.settle(...people)
  if (hasHeard) stepBack()
  await service.settle(...people)
  for (const one of [ann, bob]) expect(paragraphsOf(one.getDocument()).map(paragraphText)).toEqual(expected)
})

// One person is in the middle of a sentence when another puts the caret at its present end. What
// the second writes must come behind the whole sentence, though the first has not finished it yet.
test.each([
  [' We', true, ['See machine is old. We']],
  [' We', false, ['See machine is old. We']],
  ['\rWe', true, ['See machine is old.', 'We']],
  ['\rWe', false, ['See machine is old.', 'We']],
])('no sentence is torn by who begins to write %j behind it, without a line: %s', async (text, isAway, expected) => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const source = openDocument(body('See')).save()
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
  const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
  const goToEnd = (one: WordEditorController) => {
    const [{ id: blockId, children }] = paragraphsOf(one.getDocument()) as [ParagraphBlock]
    // `inlineLength` gives the end as an offset in the person's own copy.
    const end = { blockId, offset: inlineLength(children) }
    one.execute({ type: 'selection.set', selection: { anchor: end, focus: end } })
  }
  const write = (one: WordEditorController, keys: string) => {
    for (const key of keys) {
      const at = one.getSelection()!.focus
      one.execute(key === '\r' ? { type: 'paragraph.split', at } : { type: 'text.insert', at, text: key })
    }
  }
  goToEnd(ann)
  write(ann, ' mac')
  await service.settle(...people)
  // At this moment the text is 'See mac', so the caret stands at offset 7, inside a word that is
  // still being written.
  goToEnd(bob)
  // Without a line, the text is written before the rest of the word is known; with one, it is
  // written after 'hine is' has arrived.
  if (isAway) {
    service.disconnect('bob')
    write(bob, text)
  }
  write(ann, 'hine is')
  await service.settle(people[0]!)
  if (isAway) service.reconnect('bob')
  else write(bob, text)
  await service.settle(...people)
  // By now the other's text stands directly behind the first one's caret, and the sentence must
  // still go on in front of it.
  write(ann, ' old.')
  await service.settle(...people)
  for (const one of [ann, bob]) {
    expect(paragraphsOf(one.getDocument()).map(paragraphText)).toEqual(expected)
  }
})

// The column is made while a row is still a suggestion, and the decision about that row falls
// without knowledge of the column.
test.each(['revision.accept', 'revision.reject'] as const)(
  'a tracked column stays, with its mark, when others decide about rows meanwhile (%s)',
  async (type) => {
    const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
    const row = '<w:tr><w:tc><w:p/></w:tc></w:tr>'
    const source = openDocument(`<w:tbl><w:tblGrid><w:gridCol w:w="3000"/></w:tblGrid>${row}${row}</w:tbl><w:p/>`)
    const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source.save(), name)))
    const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
    const tableOf = (one: WordEditorController) => one.getDocument().blocks[0] as TableBlock
    ann.execute({ type: 'tracking.set', enabled: true })
    ann.execute(newRow(tableOf(ann)))
    await service.settle(...people)
    service.disconnect('ann')
    // Tracking is on, so this column is a suggestion too, made against a table that still has the
    // undecided row.
    ann.execute(newColumn(tableOf(ann)))
    const { id: blockId } = tableOf(ann).rows[0]!.cells[1]!.blocks[0]!
    ann.execute({ type: 'text.insert', at: { blockId, offset: 0 }, text: 'Due' })
    // At this point the second person's document has one suggestion, the row.
    bob.execute({ type, revisionIds: [bob.getDocument().revisions[0]!.id] })
    await service.settle(people[1]!)
    service.reconnect('ann')
    await service.settle(...people)
    // Accepted, the row stays and each of 3 rows has 2 cells; rejected, 2 rows are left. The
    // column is there either way.
    const columns = type === 'revision.accept' ? [2, 2, 2] : [2, 2]
    for (const one of [ann, bob]) expect(tableOf(one).rows.map(({ cells }) => cells.length)).toEqual(columns)
    // Without ids the rejection takes in what is still open. That the first row falls back to one
    // cell proves that the column had kept its mark as a suggestion.
    bob.execute({ type: 'revision.reject' })
    await service.settle(...people)
    for (const one of [ann, bob]) expect(tableOf(one).rows[0]!.cells).toHaveLength(1)
  },
)

// A rejection removes a row from a table in which somebody else is busy. Both must succeed, and
// neither person may have anything taken back.
test.each<[string, (table: TableBlock) => DocxCommand]>([
  ['writes in another row', ({ rows }) => writing({ rows: rows.slice(-1) } as unknown as TableBlock)],
  ['makes another row', newRow],
  ['makes a column', newColumn],
  ['changes its looks', centred],
])('a new row can be rejected while somebody else %s', async (_, command) => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const row = '<w:tr><w:tc><w:p/></w:tc></w:tr>'
  const source = openDocument(`<w:tbl><w:tblGrid><w:gridCol w:w="3000"/></w:tblGrid>${row}${row}</w:tbl><w:p/>`).save()
  const told: unknown[] = []
  const options = { leases: { onRollback: (rollback: LeaseRollback) => void told.push(rollback) } }
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name, options)))
  const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
  const tableOf = (one: WordEditorController) => one.getDocument().blocks[0] as TableBlock
  ann.execute({ type: 'tracking.set', enabled: true })
  ann.execute(newRow(tableOf(ann)))
  await service.settle(...people)
  const [change] = ann.getDocument().revisions
  ann.execute({ type: 'revision.reject', revisionIds: [change!.id] })
  // Made without settling after the rejection, so both changes start from the table that still
  // contains the rejected row.
  bob.execute(command(tableOf(bob)))
  await service.settle(...people)
  // Compares by id, because the other's change may have brought suggestions of its own, as a new
  // row does.
  for (const one of [ann, bob]) expect(one.getDocument().revisions.map(({ id }) => id)).not.toContain(change!.id)
  expect(told).toEqual([])
})

// Typing is joined on its way to the service and also joined into undo steps, and both must agree
// about where a step begins.
test('tracked typing that went together can be undone', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'], random: () => 0 })
  const source = openDocument(body('One')).save()
  const [ann, bob] = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
  const { controller } = ann!
  controller.execute({ type: 'tracking.set', enabled: true })
  const [{ id: blockId }] = paragraphsOf(controller.getDocument()) as [ParagraphBlock]
  // Milliseconds after a fixed start. The letters 'a' and 'b' follow each other closely in place
  // and time; 'c' is close in time but stands elsewhere, and the last two come much later.
  const times = [0, 100, 200, 5000, 5100].map((time) => Date.UTC(2026, 0, 1) + time)
  const at = (offset: number) => ({ blockId, offset })
  controller.execute({ type: 'text.insert', at: at(3), text: 'a' }, { timestamp: times[0]! })
  controller.execute({ type: 'text.insert', at: at(4), text: 'b' }, { timestamp: times[1]! })
  controller.execute({ type: 'text.insert', at: at(0), text: 'c' }, { timestamp: times[2]! })
  // The text is 'cOneab' by now, so 6 is its end and the new paragraph begins empty.
  controller.execute({ type: 'paragraph.split', at: at(6) }, { timestamp: times[3]! })
  const last = paragraphsOf(controller.getDocument()).at(-1)!.id
  controller.execute({ type: 'text.insert', at: { blockId: last, offset: 0 }, text: 'd' }, { timestamp: times[4]! })
  await service.settle(ann!)
  // The three steps take back 'd', the split and 'c', in this order. 'ab' is a single older step,
  // so 'Oneab' remains.
  for (let steps = 0; steps < 3; steps++) {
    attempt(controller, () => controller.undo())
    await service.settle(ann!)
  }
  expect(paragraphsOf(controller.getDocument()).map(paragraphText)).toEqual(['Oneab'])
  expect(contentOf(bob!.controller.getDocument())).toEqual(contentOf(controller.getDocument()))
})

// A bold letter takes two commands, inserting and formatting, which must not keep letters from
// being joined as plain ones are.
test.each([false, true])(
  'letters that are typed in bold travel together as others do, tracked: %s',
  async (enabled) => {
    const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
    const source = openDocument(body('One')).save()
    const [ann, bob] = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
    const { controller } = ann!
    controller.execute({ type: 'tracking.set', enabled })
    // Settled before the count begins, so that switching tracking doesn't add to the revisions of
    // the typing.
    await service.settle(ann!)
    const before = service.revision
    const [{ id: blockId }] = paragraphsOf(controller.getDocument()) as [ParagraphBlock]
    for (const [index, text] of [...' in a thousand'].entries()) {
      const range = { anchor: { blockId, offset: 3 + index }, focus: { blockId, offset: 4 + index } }
      // Both commands go in one transaction; the range covers just the new letter, from 3 to 4 for
      // the first one.
      controller.transact([
        { type: 'text.insert', at: range.anchor, text },
        { type: 'text.format', range, format: { bold: true } },
      ])
    }
    await service.settle(ann!)
    // Fourteen letters may take two revisions at most.
    expect(service.revision - before).toBeLessThan(3)
    expect(contentOf(bob!.controller.getDocument())).toEqual(contentOf(controller.getDocument()))
    // One undo has to remove all fourteen letters, for the other person too.
    controller.undo()
    await service.settle(ann!)
    expect(paragraphsOf(bob!.controller.getDocument()).map(paragraphText)).toEqual(['One'])
  },
)

test.each([false, true])(
  'steps are made at once and go together with what others write, without a line: %s',
  async (isAway) => {
    const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
    const source = openDocument(body('One', 'Two')).save()
    const told: unknown[] = []
    const options = { leases: { onRollback: (rollback: LeaseRollback) => void told.push(rollback) } }
    const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name, options)))
    const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
    const textsOf = (one: WordEditorController) => paragraphsOf(one.getDocument()).map(paragraphText)
    const [{ id: blockId }] = paragraphsOf(ann.getDocument()) as [ParagraphBlock]
    ann.execute({ type: 'text.insert', at: { blockId, offset: 3 }, text: ' day' })
    await service.settle(...people)
    if (isAway) service.disconnect('ann')
    ann.undo()
    // Checked before anything settles: an undo shows at once, with or without a line.
    expect(textsOf(ann)).toEqual(['One', 'Two'])
    // The other person hasn't heard of the undo yet and still has 'One day' when writing at its
    // beginning.
    bob.execute({ type: 'text.insert', at: { blockId, offset: 0 }, text: 'No ' })
    ann.execute({ type: 'text.insert', at: { blockId, offset: 3 }, text: ' night' })
    // 'One night' has 9 letters, so the split at its end adds an empty paragraph, which is then
    // undone and redone.
    ann.execute({ type: 'paragraph.split', at: { blockId, offset: 9 } })
    ann.undo()
    ann.redo()
    if (isAway) service.reconnect('ann')
    await service.settle(...people)
    expect([textsOf(ann), textsOf(bob), told]).toEqual([['No One night', '', 'Two'], ['No One night', '', 'Two'], []])
  },
)

// The second undo removes a paragraph whose text the first one has just taken away, and the two
// redos bring both back. Calls of earlier steps may still be under way each time.
test.each([1, 2, 3, 4, 5])(
  'a paragraph that is made again has its text again, in whatever order calls arrive (%i)',
  async (seed) => {
    const pick = random(seed)
    const service = new TestService({
      format: 'docx',
      capabilities: ['docx-replay:8'],
      random: () => pick(2 ** 30) / 2 ** 30,
    })
    const source = openDocument(body('One')).save()
    const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
    const { controller } = people[0]!
    const paragraphs = () => paragraphsOf(controller.getDocument())
    controller.execute({ type: 'paragraph.split', at: { blockId: paragraphs()[0]!.id, offset: 3 } })
    controller.execute({ type: 'text.insert', at: { blockId: paragraphs()[1]!.id, offset: 0 }, text: 'Two' })
    for (const direction of ['undo', 'undo', 'redo', 'redo'] as const) {
      // Up to 11 moves before each step, so an undo may find its change unsent, on its way or
      // already accepted.
      for (let moves = pick(12); moves > 0; moves--) {
        service.step()
        await Promise.resolve()
      }
      controller[direction]()
    }
    await service.settle(...people)
    for (const one of people) {
      expect(paragraphsOf(one.controller.getDocument()).map(paragraphText)).toEqual(['One', 'Two'])
    }
  },
)

// Somebody who holds a paragraph blocks its text but not the things around it: comments, settings
// and other paragraphs stay open to others.
test('while somebody writes, others answer comments on the same text, switch tracking on and protect it', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const source = openDocument(body('One', 'Two')).save()
  // A long idle time keeps the paragraph with its holder for the whole test.
  const options = { leases: { idleReleaseMs: 60_000 } }
  const [ann, bob] = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name, options)))
  const [first, second] = paragraphsOf(ann!.controller.getDocument()).map(({ id }) => id)
  const range = { anchor: { blockId: first!, offset: 0 }, focus: { blockId: first!, offset: 3 } }
  ann!.controller.execute({ type: 'comment.add', range, text: 'Why?' })
  await service.settle(ann!)
  // Shows that the paragraph is really held; without that, the reply below would prove nothing.
  expect(bob!.client.canEdit(first!)).toBe(false)
  const { id: commentId } = bob!.controller.getDocument().comments[0]!
  bob!.controller.execute({ type: 'comment.reply', commentId, text: 'Because.' })
  bob!.controller.execute({ type: 'tracking.set', enabled: true })
  bob!.controller.execute({ type: 'text.insert', at: { blockId: second!, offset: 3 }, text: '!' })
  // Comes last, because under this protection Word allows comments but no changes to the text,
  // such as the '!' before it.
  bob!.controller.execute({ type: 'document.protection.set', protection: { mode: 'comments', enforcement: true } })
  await service.settle(bob!)
  const { comments, revisions, trackChanges, documentProtection } = ann!.controller.getDocument()
  expect(comments[0]!.replies?.map(({ initials }) => initials)).toEqual(['b'])
  // The one suggestion is the '!', which was typed after tracking was switched on.
  expect([revisions.length, trackChanges, documentProtection?.mode]).toEqual([1, true, 'comments'])
  expect(contentOf(bob!.controller.getDocument())).toEqual(contentOf(ann!.controller.getDocument()))
})

// The text and the number give the outcome for both people. A decision is carried out when the
// other writes beside the suggestion, and one suggestion is left; when the other writes inside it,
// both suggestions stay.
test.each([
  ['accepts a deletion', 'beside it', 'revision.accept', 'delete', 'Old new!', 1],
  ['rejects an insertion', 'beside it', 'revision.reject', 'insert', 'Old !', 1],
  ['rejects an insertion', 'in it', 'revision.reject', 'insert', 'Old ne!w', 2],
] as const)('somebody %s while another writes %s', async (_, place, type, changeType, text, left) => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'], random: () => 0 })
  const source = openDocument(body('Old words')).save()
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
  const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
  const [{ id: blockId }] = paragraphsOf(ann.getDocument()) as [ParagraphBlock]
  // Covers 'words' in 'Old words'. After the next commands 'new' is suggested in its place, from 4
  // to 7.
  const range = { anchor: { blockId, offset: 4 }, focus: { blockId, offset: 9 } }
  ann.execute({ type: 'tracking.set', enabled: true })
  ann.execute({ type: 'text.delete', range })
  ann.execute({ type: 'text.insert', at: range.anchor, text: 'new' })
  // Tracking goes off before the '!' is typed, so it doesn't count as a suggestion of its own.
  ann.execute({ type: 'tracking.set', enabled: false })
  await service.settle(...people)
  const { id } = ann.getDocument().revisions.find((one) => one.type === changeType)!
  service.disconnect('ann')
  // Offset 7 is directly behind 'new', and 6 falls between 'ne' and 'w'.
  bob.execute({ type: 'text.insert', at: { blockId, offset: place === 'in it' ? 6 : 7 }, text: '!' })
  ann.execute({ type, revisionIds: [id] })
  await service.settle(people[1]!)
  service.reconnect('ann')
  await service.settle(...people)
  for (const one of [ann, bob]) {
    const { revisions } = one.getDocument()
    expect([paragraphsOf(one.getDocument()).map(paragraphText), revisions.length]).toEqual([[text], left])
  }
})

// The paragraph is removed while somebody adds tracked words to it. Only those words come back, in
// a paragraph that each editor has to make by itself.
test('tracked words get a paragraph of the same name everywhere when somebody removes theirs', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const source = openDocument(body('One', 'Two', 'Three')).save()
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
  const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
  const { id: blockId } = paragraphsOf(ann.getDocument())[1]!
  ann.execute({ type: 'tracking.set', enabled: true })
  await service.settle(...people)
  service.disconnect('ann')
  ann.execute({ type: 'text.insert', at: { blockId, offset: 3 }, text: ' and a half' })
  // `untracked` makes this a real deletion even though tracking is on; otherwise the paragraph
  // would merely be marked.
  bob.execute({ type: 'paragraph.delete', blockIds: [blockId] }, { untracked: true })
  await service.settle(people[1]!)
  service.reconnect('ann')
  await service.settle(...people)
  expect(paragraphsOf(bob.getDocument()).map(paragraphText)).toEqual(['One', ' and a half', 'Three'])
  // The comparison includes block ids, so the paragraph that is made anew must get the same id on
  // both sides.
  expect(contentOf(bob.getDocument())).toEqual(contentOf(ann.getDocument()))
})

test('a paragraph that was split and joined again stays whole while another steps back in it', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const source = openDocument(body('One two')).save()
  const told: unknown[] = []
  const options = { leases: { onRollback: (rollback: LeaseRollback) => void told.push(rollback) } }
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name, options)))
  const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
  const [{ id: blockId }] = paragraphsOf(bob.getDocument()) as [ParagraphBlock]
  service.disconnect('bob')
  bob.execute({ type: 'paragraph.split', at: { blockId, offset: 4 } })
  const { id: secondBlockId } = paragraphsOf(bob.getDocument())[1]!
  // Split and join cancel each other out in the text, but both are sent and have to be placed
  // among the changes of the other person.
  bob.execute({ type: 'paragraph.merge', firstBlockId: blockId, secondBlockId })
  bob.execute({ type: 'text.insert', at: { blockId, offset: 4 }, text: 'and ' })
  ann.execute({ type: 'text.insert', at: { blockId, offset: 0 }, text: 'Not ' })
  await service.settle(people[0]!)
  // The other's 'Not ' has come and gone at the service before the line is back, so the waiting
  // changes must end at their old offsets.
  ann.undo()
  await service.settle(people[0]!)
  service.reconnect('bob')
  await service.settle(...people)
  for (const one of [ann, bob]) expect(paragraphsOf(one.getDocument()).map(paragraphText)).toEqual(['One and two'])
  expect(told).toEqual([])
})

/** Two people in a document of two paragraphs, who keep what they have written in. */
async function twoAtWork() {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const source = openDocument(body('One', 'Two')).save()
  const options = { leases: { idleReleaseMs: 60_000 } }
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name, options)))
  const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
  // The ids are read from one document and used for both people, which works because both loaded
  // the same file.
  const [first, second] = paragraphsOf(bob.getDocument()).map(({ id }) => id) as [string, string]
  return { service, people, ann, bob, first, second }
}

// A note has its place in one person's paragraph; writing elsewhere must not keep its author from
// filling it in later.
test('a footnote is written while somebody else writes in another paragraph', async () => {
  const { service, people, ann, bob, first, second } = await twoAtWork()
  bob.execute({ type: 'footnote.add', at: { blockId: first, offset: 3 }, body: [{ runs: [] }] })
  await service.settle(...people)
  ann.execute({ type: 'text.insert', at: { blockId: second, offset: 3 }, text: '!' })
  await service.settle(...people)
  const { id: footnoteId } = bob.getDocument().footnotes[0]!
  bob.execute({ type: 'footnote.edit', footnoteId, body: [{ runs: [{ text: 'Why' }] }] })
  await service.settle(...people)
  expect(ann.getDocument().footnotes[0]!.body?.[0]!.runs[0]).toMatchObject({ text: 'Why' })
})

// A step back over a note removes it, and a step forward puts it in again, while the other's new
// note is still unknown to the person who steps.
test.each([
  ['back', ['Bob']],
  ['forward', ['Ann', 'Bob']],
])('a step %s over a note is made while somebody else adds one', async (direction, expected) => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const source = openDocument(body('One', 'Two')).save()
  const told: unknown[] = []
  // Errors and rollbacks go into one list, as neither may occur.
  const tell = (what: unknown) => void told.push(what)
  const options = { onError: tell, leases: { onRollback: tell } }
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name, options)))
  const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
  const [first, second] = paragraphsOf(ann.getDocument()).map(({ id }) => id) as [string, string]
  ann.execute({ type: 'footnote.add', at: { blockId: first, offset: 3 }, text: 'Ann' })
  await service.settle(...people)
  // The way forward needs an undone note, so it is taken back and settled first.
  if (direction === 'forward') {
    ann.undo()
    await service.settle(...people)
  }
  bob.execute({ type: 'footnote.add', at: { blockId: second, offset: 3 }, text: 'Bob' })
  if (direction === 'forward') ann.redo()
  else ann.undo()
  await service.settle(...people)
  for (const one of [ann, bob]) {
    const { footnotes, styles } = one.getDocument()
    // Both documents must have 2 styles in either direction, so adding, removing and restoring
    // notes must neither double nor lose any.
    expect([footnotes.map(({ text }) => text), styles.length]).toEqual([expected, 2])
  }
  expect(told).toEqual([])
})

// What is inserted gets its place from a paragraph that its author removes right afterwards. The
// others must put it in the same spot, although the paragraph is gone in the end.
test.each<DocxCommand>([
  { type: 'toc.insert', title: 'Contents' },
  { type: 'index.insert' },
  { type: 'horizontalLine.insert' },
])('$type comes before the line behind which it goes is removed', async (command) => {
  const pick = random(3)
  const service = new TestService({
    format: 'docx',
    capabilities: ['docx-replay:8'],
    random: () => pick(2 ** 30) / 2 ** 30,
  })
  const source = openDocument(body('One', 'Two')).save()
  const [ann, bob] = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
  const [first, before] = paragraphsOf(ann!.controller.getDocument()).map(({ id }) => id) as [string, string]
  // A change by somebody else in the same document, so that the commands below don't meet an
  // unchanged one.
  bob!.controller.execute({ type: 'text.insert', at: { blockId: first, offset: 0 }, text: 'a' })
  // The id is given here, so the next two commands can name the paragraph.
  ann!.controller.execute({ type: 'paragraph.insert', id: 'line', before })
  ann!.controller.execute({ ...command, afterBlockId: 'line' } as DocxCommand)
  ann!.controller.execute({ type: 'paragraph.delete', blockIds: ['line'] })
  // The author's order of blocks before anything settles is the measure for both, ids included.
  const made = ann!.controller.getDocument().blocks.map(({ id }) => id)
  await service.settle(ann!, bob!)
  for (const { controller } of [ann!, bob!]) expect(controller.getDocument().blocks.map(({ id }) => id)).toEqual(made)
})

test('two people step back and forward over lists of theirs at the same time', async () => {
  const pick = random(7878)
  const service = new TestService({
    format: 'docx',
    capabilities: ['docx-replay:8'],
    random: () => pick(2 ** 30) / 2 ** 30,
  })
  const source = openDocument(body('One', 'Two')).save()
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
  const controllers = people.map(({ controller }) => controller)
  const labels = () =>
    controllers.map((one) => paragraphsOf(one.getDocument()).map(({ numbering }) => numbering?.marker))
  for (const [index, one] of controllers.entries()) {
    const blockIds = [paragraphsOf(one.getDocument())[index]!.id]
    // Each person takes another paragraph and another preset, so the labels show whose list is
    // meant.
    one.execute({ type: 'paragraph.list', blockIds, action: 'apply', definition: numberingPresets()[index + 1]! })
    await service.settle(...people)
  }
  const made = labels()
  // Both paragraphs carry a label, so the later comparison with undefined shows a real change.
  expect(made[0]).not.toContain(undefined)
  // Both step back without settling in between, so each undo meets the other's on the way.
  for (const one of controllers) one.undo()
  await service.settle(...people)
  expect(labels().flat()).toEqual(made.flat().map(() => undefined))
  for (const one of controllers) one.redo()
  await service.settle(...people)
  expect(labels()).toEqual(made)
})

// Lists refer to numbering definitions shared by the whole document, so two lists begun at once
// touch the same place even though their paragraphs differ.
test('lists begin and are undone while others write or begin lists elsewhere', async () => {
  const { service, people, ann, bob, first, second } = await twoAtWork()
  const definition = (wanted: string) => numberingPresets().find(({ id }) => id === wanted)!
  const list = (blockId: string, preset: string): DocxCommand => ({
    type: 'paragraph.list',
    blockIds: [blockId],
    action: 'apply',
    definition: definition(preset),
  })
  const labels = () =>
    [ann, bob].map((one) => paragraphsOf(one.getDocument()).map(({ numbering }) => numbering?.marker ?? ''))
  ann.execute({ type: 'text.insert', at: { blockId: first, offset: 3 }, text: '!' })
  await service.settle(...people)
  // Neither knows of the other's list yet. Both labels must come out right, 'A.' and '1.', and not
  // both from one definition.
  ann.execute(list(first, 'preset-number-upper-letter'))
  bob.execute(list(second, 'preset-number-decimal-dot'))
  await service.settle(...people)
  expect(labels()).toEqual([
    ['A.', '1.'],
    ['A.', '1.'],
  ])
  ann.undo()
  bob.execute({ type: 'text.insert', at: { blockId: second, offset: 3 }, text: '?' })
  await service.settle(...people)
  expect(labels()).toEqual([
    ['', '1.'],
    ['', '1.'],
  ])
  // One of two lists with the same number got another.
  bob.undo()
  // The first step took back the '?', and this one takes back the list.
  bob.undo()
  await service.settle(...people)
  expect(labels()).toEqual([
    ['', ''],
    ['', ''],
  ])
  // The list was undone last, so the first redo brings it back, without the '?'.
  bob.redo()
  await service.settle(...people)
  expect(labels()[0]).toEqual(['', '1.'])
})

test.each<[string, (blockId: string, noteId: string) => DocxCommand]>([
  [
    'writes another one',
    (_, footnoteId) => ({ type: 'footnote.edit', footnoteId, body: [{ runs: [{ text: 'Who' }] }] }),
  ],
  [
    'adds one',
    (blockId) => ({ type: 'footnote.add', at: { blockId, offset: 1 }, body: [{ runs: [{ text: 'Who' }] }] }),
  ],
])('a footnote is written while somebody else %s in the same paragraph', async (_, command) => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const source = openDocument(body('One')).save()
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
  const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
  const [{ id: blockId }] = paragraphsOf(bob.getDocument()) as [ParagraphBlock]
  // The later offset comes first, so the first note doesn't shift the place of the second.
  for (const offset of [3, 1]) bob.execute({ type: 'footnote.add', at: { blockId, offset }, body: [{ runs: [] }] })
  await service.settle(...people)
  const [first, second] = bob.getDocument().footnotes.map(({ id }) => id) as [string, string]
  service.disconnect('bob')
  // Written without a line, while the other person changes or adds a note in the same paragraph
  // and is heard first.
  bob.execute({ type: 'footnote.edit', footnoteId: second, body: [{ runs: [{ text: 'Why' }] }] })
  ann.execute(command(blockId, first))
  await service.settle(people[0]!)
  service.reconnect('bob')
  await service.settle(...people)
  for (const one of [ann, bob]) {
    // Empty runs are dropped and the rest is sorted, so the check is that both texts are there
    // once, in whatever order the notes stand.
    const texts = one.getDocument().footnotes.flatMap(({ body }) => body?.[0]!.runs.map((run) => run.text) ?? [])
    expect(texts.filter(Boolean).toSorted()).toEqual(['Who', 'Why'])
  }
})

/**
 * The shortest form of a line: text without any format, and no run at all for an empty one.
 */
const line = (text: string) => ({ runs: text ? [{ text }] : [] })
/** As editors write it. */
const typedLine = (text: string) => ({ runs: text ? [{ text, format: {} }] : [], format: {} })

// Each entry has a builder that hands over the complete text of the place, not just the
// difference, and a reader that returns it with line breaks. Two such commands must therefore be
// merged by comparing their texts.
test.each<
  [string, (texts: readonly string[], id: string, of?: typeof line) => DocxCommand, (document: WordDocument) => string]
>([
  [
    'note',
    (texts, footnoteId, of = typedLine) => ({ type: 'footnote.edit', footnoteId, body: texts.map(of) }),
    ({ footnotes }) => footnotes[0]!.text,
  ],
  [
    'text box',
    (texts, drawingId) => {
      // The ids follow the position: once 'and' is put in, 'Ships' moves from `box-text-1` to
      // `box-text-2`. The id alone doesn't tell which line is which.
      const textBlocks = texts.map((text, index): ParagraphBlock => ({
        id: `box-text-${index}`,
        type: 'paragraph',
        format: {},
        children: [{ id: `box-text-${index}-run`, type: 'text', text, format: {} }],
      }))
      return { type: 'drawing.element.update', drawingId, elementId: 'box', changes: { textBlocks } }
    },
    ({ blocks }) => {
      const [drawing] = paragraphsOf({ blocks }).flatMap(({ children }) =>
        children.filter((node) => node.type === 'inlineDrawing'),
      )
      return drawing!.elements[0]!.textBlocks!.map((block) => paragraphText(block as ParagraphBlock)).join('\n')
    },
  ],
  [
    'header',
    (texts, sectionId, of = typedLine) => ({
      type: 'headerFooter.set',
      sectionId,
      kind: 'header',
      content: texts.map((text) => ({
        ...of(text),
        alignment: 'center',
        ...(of === line && { format: { alignment: 'center' } }),
      })),
    }),
    ({ sections }) => sections[0]!.header!.text!,
  ],
])('two people write in one %s', async (kind, write, textIn) => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const source = openDocument(body('One')).save()
  const told: unknown[] = []
  const options = { leases: { onRollback: (rollback: unknown) => void told.push(rollback) } }
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name, options)))
  const [ann, bob] = people.map(({ controller }) => controller) as [WordEditorController, WordEditorController]
  const [{ id: blockId }] = paragraphsOf(bob.getDocument()) as [ParagraphBlock]
  const at = { blockId, offset: 3 }
  if (kind === 'note') bob.execute({ type: 'footnote.add', at, text: '' })
  if (kind === 'text box') {
    const box = { id: 'box', type: 'shape', x: 0, y: 0, width: 90, height: 40, text: 'A quay\nShips' } as const
    // The box brings the two lines along, so it is left out when the others get theirs below.
    bob.execute({ type: 'drawing.insert', at, drawing: { widthPx: 90, heightPx: 40, elements: [box] } } as never)
  }
  const { footnotes, blocks, sections } = bob.getDocument()
  const drawing = (blocks[0] as ParagraphBlock).children.find((one) => one.type === 'inlineDrawing')
  // The document has at most a note or a drawing, so the first one found is the right one; for a
  // header the section is named.
  const { id } = footnotes[0] ?? drawing ?? sections[0]!
  // Passing `line` stores the starting text without formats, while later commands write it with
  // empty ones, which must not count as a change.
  if (kind !== 'text box') bob.execute(write(['A quay', 'Ships'], id, line))
  await service.settle(...people)
  service.disconnect('bob')
  bob.execute(write(['A quay of stone', 'Ships'], id))
  // The second command builds on the first, and both wait for the line; each has to be merged with
  // what the other person wrote.
  bob.execute(write(['A quay of stone', 'and', 'Ships'], id))
  ann.execute(write(['A long quay', 'Old ships'], id))
  await service.settle(people[0]!)
  service.reconnect('bob')
  await service.settle(...people)
  const texts = () => [ann, bob].map((one) => textIn(one.getDocument()))
  // Both changes to each line are kept: 'long' and 'of stone' in the first, the new line 'and',
  // and 'Old ships' for 'Ships'.
  const both = 'A long quay of stone\nand\nOld ships'
  expect(texts()).toEqual([both, both])
  expect(told).toEqual([])
  if (kind !== 'note') return
  ann.undo()
  await service.settle(...people)
  // The undo removes 'long' and 'Old' but leaves what the other person added, although both stand
  // in the same lines.
  const left = 'A quay of stone\nand\nShips'
  expect(texts()).toEqual([left, left])
})

// There is no header to merge with at the start, so both people create one. They must end with a
// single text that holds both words.
test('two people give a document its first header at the same time', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const source = openDocument(body('One')).save()
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
  service.disconnect('bob')
  for (const [index, { controller }] of people.entries()) {
    const content = [line(['Quay', 'Ships'][index]!)]
    const sectionId = controller.getDocument().sections[0]!.id
    controller.execute({ type: 'headerFooter.set', sectionId, kind: 'header', content })
  }
  await service.settle(people[0]!)
  service.reconnect('bob')
  await service.settle(...people)
  const texts = people.map(({ controller }) => controller.getDocument().sections[0]!.header!.text!)
  expect(texts[1]).toBe(texts[0])
  // The order of the words is left open, but `match` with the g flag finds each occurrence, so a
  // doubled word would fail.
  expect(texts[0]!.match(/Quay|Ships/g)!.toSorted()).toEqual(['Quay', 'Ships'])
})

test('typing without a line where somebody else is at work is told as kept, other changes as taken back', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const source = openDocument(body('One', 'Two')).save()
  const told: (boolean | undefined)[] = []
  // A rollback tells with `isKept` whether the words were saved. The long idle time keeps the
  // paragraphs with those who wrote in them meanwhile.
  const leases = { idleReleaseMs: 60_000, onRollback: ({ isKept }: LeaseRollback) => void told.push(isKept) }
  const people = await Promise.all(['ann', 'bob', 'cid'].map((name) => join(service, source, name, { leases })))
  const [ann, bob, cid] = people.map(({ controller }) => controller)
  const [first, second] = paragraphsOf(ann!.getDocument()).map(({ id }) => id)
  const at = (blockId: string | undefined, offset: number) => ({ blockId: blockId!, offset })
  service.disconnect('bob')
  const typed = { anchor: at(first, 3), focus: at(first, 4) }
  // Typing in bold is an insertion with a format on the same letter, and still counts as typing.
  bob!.transact([
    { type: 'text.insert', at: at(first, 3), text: '!' },
    { type: 'text.format', range: typed, format: { bold: true } },
  ])
  const range = { anchor: at(second, 0), focus: at(second, 1) }
  // This formats text that was there before, so there are no new words to keep.
  bob!.execute({ type: 'text.format', range, format: { bold: true } })
  ann!.execute({ type: 'text.insert', at: at(first, 0), text: '+' })
  cid!.execute({ type: 'text.insert', at: at(second, 0), text: '+' })
  // The other two settle first, so each holds one of the paragraphs when the line comes back.
  await service.settle(people[0]!, people[2]!)
  service.reconnect('bob')
  // In the order of the edits: the bold '!' is kept, and the format on the second paragraph is
  // taken back.
  await expect.poll(() => told).toEqual([true, undefined])
})

test('everything that connected applications can change is changed for everybody', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const errors: unknown[] = []
  const onError = (error: unknown) => errors.push(error)
  // Saved and read back as bytes, because `join` loads each person from a file.
  const source = new Uint8Array(await (await (await openTexts(TEXTS)).save()).arrayBuffer())
  const [ann, bob] = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name, { onError })))
  // Registered before the examples are made, as those with a picture need the id of an asset.
  const { id: assetId } = await ann!.controller.registerMediaAsset(new Blob([PIXEL], { type: 'image/png' }))
  const application = withAi(ann!.controller)
  await application.read({ type: 'document.text.get' })
  const { examples } = await examplesOf(application, (number) => `p${number}`, assetId)
  for (const command of examples) {
    await application.write(command).catch((error: WordEditorError) => {
      // Some have nothing to do any more after others.
      if (error.code === 'InvalidLeaseScope') errors.push([command.type, error])
    })
    // Waits after each command until it is sent and the other person has caught up, so each
    // example is carried over by itself. While something is pending, that number is compared;
    // after that, the distance in revisions.
    await expect.poll(() => ann!.client.pending || service.revision - bob!.client.revision).toBe(0)
  }
  // More than 90 revisions show that most of the work was really done and not refused.
  expect([errors, service.revision > 90]).toEqual([[], true])
  expect(contentOf(bob!.controller.getDocument())).toEqual(contentOf(ann!.controller.getDocument()))
})

test('a paragraph that only the two edits together make necessary is the same everywhere', async () => {
  const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
  const source = openDocument(start).save()
  const people = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
  // Each leaves one paragraph behind the table, where there has to be one.
  const behind = people[0]!.controller.getDocument().blocks.slice(-2)
  // Each deletion is allowed by itself. Together they would leave nothing behind the table, so a
  // paragraph has to be added that nobody asked for.
  for (const [index, { controller }] of people.entries()) {
    controller.execute({ type: 'paragraph.delete', blockIds: [behind[index]!.id] })
  }
  // Both deletions must be accepted, so each person ends at revision 2 with nothing left to send.
  await expect
    .poll(() => people.map(({ client }) => [client.pending, client.revision]))
    .toEqual([
      [0, 2],
      [0, 2],
    ])
  const [ann, bob] = people.map(({ controller }) => contentOf(controller.getDocument()))
  // The added paragraph comes from no command, yet its id has to agree as well.
  expect(bob).toEqual(ann)
  expect(
    people[0]!.controller
      .getDocument()
      .blocks.slice(-2)
      .map(({ type }) => type),
  ).toEqual(['table', 'paragraph'])
})

test.each([
  // The media stand in the transaction, or in the asset channel, where documents go too.
  ['docx-replay:5', 0],
  ['docx-replay:6', 1],
  ['docx-replay:8', 2],
])('pictures and inserted documents reach the others with %s', async (capability, stored) => {
  // The service offers just this capability, which decides how the clients send media.
  const service = new TestService({ format: 'docx', capabilities: [capability] })
  const source = openDocument(body('One', 'Two')).save()
  const errors: unknown[] = []
  const onError = (error: unknown) => errors.push(error)
  const [ann, bob] = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name, { onError })))
  const [first, second] = paragraphsOf(ann!.controller.getDocument())
  const picture = await ann!.controller.registerMediaAsset(new Blob([PIXEL], { type: 'image/png' }))
  ann!.controller.execute({ type: 'picture.insert', at: { blockId: first!.id, offset: 3 }, assetId: picture.id })
  await ann!.controller.insertDocument(openDocument(body('Three')).save(), {
    at: { blockId: second!.id, offset: 3 },
  })
  await expect.poll(() => [ann!.client.pending, bob!.client.revision]).toEqual([0, 2])
  expect(errors).toEqual([])
  // With the three capabilities in turn, nothing, the picture alone, or the picture and the
  // inserted document are in the store.
  expect(service.assets.size).toBe(stored)
  expect(contentOf(bob!.controller.getDocument())).toEqual(contentOf(ann!.controller.getDocument()))
  expect(bob!.controller.getPlainText()).toContain('Three')
  const reopened = createWordEditorController()
  // Saving and reopening the receiver's document shows that the picture is part of the file and
  // not merely named in the model.
  await reopened.loadView(await bob!.controller.save())
  const [image] = paragraphsOf(reopened.getDocument())[0]!.children.filter(({ type }) => type === 'inlinePicture')
  expect(image).toBeDefined()
})

// A list that is no list, one with null and one with an empty object: each fails at a different
// depth when it is read.
test.each([['no list'], [[null]], [[{}]]])(
  'a change that can’t be read, %j, is left out, and all goes on',
  async (intents) => {
    const service = new TestService({ format: 'docx', capabilities: ['docx-replay:8'] })
    const source = openDocument(start).save()
    const [ann, bob] = await Promise.all(['ann', 'bob'].map((name) => join(service, source, name)))
    const transaction = { id: 'damaged', intents, baseRevision: 0 }
    const submission = { transaction, transactionId: 'damaged', scopes: [], blockIds: [], exclusive: false }
    // Sent over a bare connection without an editor, since an editor wouldn't produce such a
    // change. `as never` gets it past the type check.
    await service.join('eve', { baseRevision: 0 }).submit({ ...submission, baseRevision: 0 } as never)
    const [paragraph] = paragraphsOf(ann!.controller.getDocument())
    // The editors have to pass the damaged change before this one can arrive, so its arrival
    // proves that they didn't get stuck.
    ann!.controller.execute({ type: 'text.insert', at: { blockId: paragraph!.id, offset: 0 }, text: 'after it' })
    await expect.poll(() => JSON.stringify(contentOf(bob!.controller.getDocument()))).toContain('after it')
    expect(contentOf(bob!.controller.getDocument())).toEqual(contentOf(ann!.controller.getDocument()))
  },
)
