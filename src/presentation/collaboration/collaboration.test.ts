/*
 * These tests run several people against one in-memory TestService and check that their
 * presentations end up alike. Each person has a kernel session opened from deck bytes and a
 * CoauthoringSession around it, so an edit changes that person's own document first and reaches
 * the others through the service. An edit returns at once, and its done promise tells later
 * whether the service took it. Tests therefore make edits without awaiting them, or while somebody
 * is disconnected, to have them overlap, then let the service settle and compare statuses and
 * documents. Shared state lives in the service alone, which is why each test makes its own.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { TestService } from '../../core/collaboration/service.fixture'
import type { EditOutcome } from '@/core/collaboration'
import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel } from '@/kernels/pptx'
import { Deck } from '../../kernels/pptx/kernel.fixture'
import { dice, randomAction } from '../../kernels/pptx/random-action.fixture'
import {
  type CellPlace,
  type EditorAction,
  paragraphText,
  type PptxDiagramElement,
  type PptxDocument,
  type PptxTableElement,
  type PptxTextElement,
} from '../model'
import { applyEditorActions, PptxKernelSession } from '../session'
import { CoauthoringSession, type DeckCoauthoringOptions } from './index'

/**
 * Each call builds and saves a new deck. Tests that call this once per person count on two new
 * decks having the same slide and element ids, since an id read from one person's document is then
 * used in the other's.
 */
const bytes = () => Deck.create().kernel.save()

/**
 * Several people open the same source array, so each session gets its own slice of it rather than
 * the array the others hold.
 */
function openDeck(source: Uint8Array) {
  return PptxKernelSession.open(OfficeKernelInstance.from(createKernel), source.slice(), 'shared')
}

/**
 * Passing leaseIdleMs is what sets this apart from share. Two people who joined this way and
 * change one slide at the same moment get one acknowledgement and one rejection, whereas with
 * share both changes can get in. The options are spread last, so a test can replace the 0 by a
 * longer time.
 */
function join(service: TestService, source: Uint8Array, name: string, options: DeckCoauthoringOptions = {}) {
  const session = openDeck(source)
  const client = new CoauthoringSession(session, service.join(name, { baseRevision: 0 }), {
    leaseIdleMs: 0,
    ...options,
  })
  // All actions of one call form one edit with one outcome. Calls that follow each other are
  // separate edits, each with its own done promise, even when they end up in the same transaction.
  const run = (...actions: EditorAction[]) => client.edit(actions)
  return { name, session, client, run }
}

/** Slides are held for single changes only. */
function share(service: TestService, source: Uint8Array, name: string, options: DeckCoauthoringOptions = {}) {
  const session = openDeck(source)
  const client = new CoauthoringSession(session, service.join(name, { baseRevision: 0 }), options)
  return { session, client, run: (...actions: EditorAction[]) => client.edit(actions) }
}

/**
 * The round trip through JSON leaves plain data: keys set to undefined disappear, and so do
 * prototypes. Two documents then compare by what they hold and not by how each session came to
 * build them.
 */
const contentOf = (document: PptxDocument) => JSON.parse(JSON.stringify(document)) as unknown

// The seeded test below installs fake timers and doesn't put the real ones back itself. Without
// this, a later test that waits on setInterval would stand still, because nothing there advances
// the clock. It runs after a failed test too.
afterEach(() => void vi.useRealTimers())

// Each row is a seed and the time a lease lasts. Eight seeds run with leases far longer than a
// turn, and three more runs have leases short enough to end in the middle of things.
test.each([
  ...[1, 2, 3, 4, 5, 6, 7, 8].map((seed) => [seed, 2000] as const),
  // Leases end while their holders still send.
  [8, 50] as const,
  [77, 100] as const,
  [184, 100] as const,
])('three people end with the same presentation (%i, leases of %i ms)', async (seed, leaseMs) => {
  // Turns take as long on any machine.
  vi.useFakeTimers()
  // One turn moves the fake clock by 5 ms and lets waiting promises run. A lease of 50 ms thus
  // spans ten turns, and one of 2000 ms four hundred.
  const nextTurn = () => vi.advanceTimersByTimeAsync(5)
  // All chance in this test comes from this one roll: who acts, what they do, and when lines drop.
  // Adding, removing or reordering a roll changes what a seed plays out, so the seeds listed above
  // would then stand for other runs.
  const roll = dice(seed)
  const service = new TestService({
    format: 'pptx',
    // What somebody held who lost the line keeps the others waiting for so long.
    leaseMs,
    nextTurn,
    // The service draws its chance from the same dice, scaled to a fraction from 0 up to but not
    // including 1. A seed that fails can therefore be run again with the same course of events on
    // both sides.
    random: () => roll(2 ** 30) / 2 ** 30,
  })
  const source = bytes()
  const errors: unknown[] = []
  const people = ['ann', 'bob', 'cid'].map((name) =>
    join(service, source, name, { onError: (error) => errors.push(error) }),
  )
  // Outcomes are collected and awaited after the loop. Awaiting them here would keep edits from
  // overlapping, and an edit by somebody who is away may have no outcome until they are back.
  const outcomes: Promise<EditOutcome>[] = []
  const away = new Set<string>()
  for (let step = 0; step < 120; step++) {
    const { name, session, run } = people[roll(3)]!
    // Two steps in three make an edit. The action is chosen from the person's own document, which
    // may lag behind what others have already got into the service, and that is where the
    // conflicts come from.
    if (roll(3) > 0) outcomes.push(run(randomAction(session.peekDocument(), roll)).done)
    // Between edits the service makes from zero to five steps, so messages are usually still under
    // way when the next person acts. The await gives promise callbacks a chance to run between two
    // steps.
    for (let moves = roll(6); moves > 0; moves--) {
      service.step()
      await Promise.resolve()
    }
    // The roll of 20 comes before the check on away, so it is drawn in every step whoever acts. A
    // person who loses the line stays away until they are drawn again and a roll of 3 gives 0;
    // until then they go on editing offline.
    if (roll(20) === 0 && !away.has(name)) {
      service.disconnect(name)
      away.add(name)
      if (roll(2)) service.expireLeases()
    } else if (away.has(name) && roll(3) === 0) {
      service.reconnect(name)
      away.delete(name)
    }
    if (roll(4) === 0) await nextTurn()
  }
  // Everybody has to be connected before settling. Somebody still away would keep edits pending
  // and stay at an older revision, and the checks on pending and revision below would fail for
  // that reason alone.
  for (const name of away) service.reconnect(name)
  await service.settle(...people)
  // The late person starts from the original bytes and makes no edits, so this document comes
  // wholly from what the service recorded. Comparing the three with it shows that they agree with
  // the record, and not merely with each other.
  const replica = join(service, source, 'late')
  await service.settle()
  for (const { session, client } of people) {
    expect(client.pending).toBe(0)
    expect(client.revision).toBe(service.revision)
    expect(contentOf(session.peekDocument())).toEqual(contentOf(replica.session.peekDocument()))
  }
  const settled = await Promise.all(outcomes)
  // Edits that travelled as one share a transaction.
  const recorded = settled.flatMap((outcome) => (outcome.status === 'acknowledged' ? [outcome.transactionId] : []))
  // Each revision must belong to exactly one transaction that somebody was told of. A transaction
  // that got in without an acknowledgement, or an acknowledgement without a revision, would make
  // the two numbers differ.
  expect(new Set(recorded).size).toBe(service.revision)
  // This guards the test itself: if nearly all edits were refused or did nothing, the documents
  // would agree without having proved much.
  expect(service.revision).toBeGreaterThan(15)
  expect(errors).toEqual([])
})

/**
 * The helpers take the first slide, and textBox below writes to the slide with id 256. Both mean
 * the same slide as long as a new deck begins with that id.
 */
const slide = (document: PptxDocument) => document.slides[0]!
const slidesOf = ({ session }: { readonly session: PptxKernelSession }) => session.peekDocument().slides
const textBox = (text: string): EditorAction => ({ type: 'addTextBox', slideId: '256', text })

test('edits made at the same moment are joined, unless they set the same', async () => {
  // Nothing is on its way until the test says so.
  const service = new TestService({ format: 'pptx', random: () => 0 })
  const source = bytes()
  const [ann, bob] = [join(service, source, 'ann'), join(service, source, 'bob')]
  ann.run(textBox('Hello'))
  await service.settle()
  const elementIds = [slide(ann.session.peekDocument()).elements.at(-1)!.id]
  const change = { slideId: '256', elementIds }
  // Neither edit has seen the other, because the service isn't stepped between them. They touch
  // the same box on the same slide, one its place and the other its fill.
  const first = ann.run({ type: 'nudgeSelection', ...change, dx: 10, dy: 0 })
  const other = bob.run({ type: 'updateElementStyle', ...change, fill: '#ff0000' })
  await service.settle()
  const outcomes = await Promise.all([first.done, other.done])
  // One of them got the slide first; the other one had to give it back.
  expect(outcomes.map(({ status }) => status).toSorted()).toEqual(['acknowledged', 'rejected'])
  // Equal documents also show that the refused edit was undone for the person who made it, as it
  // had been applied there before the answer came.
  expect(contentOf(ann.session.peekDocument())).toEqual(contentOf(bob.session.peekDocument()))
})

test('steps by arrow keys, and cells that are filled one after another, travel together', async () => {
  const service = new TestService({ format: 'pptx' })
  const [ann, bob] = ['ann', 'bob'].map((name) => join(service, bytes(), name)) as [
    ReturnType<typeof join>,
    ReturnType<typeof join>,
  ]
  await ann.run({ type: 'addTable', slideId: '256', values: [['', '']] }).done
  await service.settle(ann, bob)
  const before = slide(bob.session.peekDocument()).elements.at(-1)!
  const at = { slideId: '256', elementId: before.id }
  service.disconnect('ann')
  const { revision } = service
  // While ann is offline she makes 29 edits: 20 steps of 1 to the right here, then 4 for the
  // letters of oars and 5 for those of sails.
  for (let step = 0; step < 20; step++) {
    ann.run({ type: 'nudgeSelection', slideId: '256', elementIds: [before.id], dx: 1, dy: 0 })
  }
  for (const [columnIndex, word] of ['oars', 'sails'].entries()) {
    for (let end = 1; end <= word.length; end++) {
      // Each keystroke sends the whole text of the cell so far, so oars goes out as o, oa, oar and
      // oars, with the caret at the end of each.
      const typed = { rowIndex: 0, columnIndex, text: word.slice(0, end), caret: end }
      ann.run({ type: 'updateTableCell', ...at, ...typed })
    }
  }
  service.reconnect('ann')
  await service.settle(ann, bob)
  // The 29 edits have to reach the service as two transactions. The next check makes sure that
  // joining them lost nothing: bob sees the table 20 further right, and both words complete.
  expect(service.revision - revision).toBe(2)
  const after = slide(bob.session.peekDocument()).elements.at(-1)!
  const texts = after.type === 'table' ? after.rows[0]!.cells.map(({ text }) => text.map(paragraphText).join()) : []
  expect([after.x - before.x, texts]).toEqual([20, ['oars', 'sails']])
})

test('a text that fits its box already is fitted again without a complaint', async () => {
  const { session, run } = join(new TestService({ format: 'pptx' }), bytes(), 'ann')
  await run(textBox('Sails')).done
  const elementIds = [slide(session.peekDocument()).elements.at(-1)!.id]
  // The second fitting is made without waiting for the first. Since the first one already leaves
  // the box at its fitted size, the second changes nothing and must end as a noop instead of a
  // rejection.
  const outcomes = ['first', 'again'].map(() => run({ type: 'autoFitBoxToText', slideId: '256', elementIds }).done)
  expect((await Promise.all(outcomes)).at(-1)).toEqual({ status: 'noop' })
})

test('a deck that was shared before takes new things, though another service counts from the same number', async () => {
  // Each round opens what the round before it saved, but with a new service whose revisions start
  // from the beginning again. Ids made from such a count alone would meet the ones already in the
  // file.
  let source = bytes()
  for (const note of ['Monday', 'Tuesday']) {
    const { session, run } = join(new TestService({ format: 'pptx' }), source, 'ann')
    const made = [
      run(textBox(note)),
      run({ type: 'addSlideComment', slideId: '256', text: note, authorName: 'Ann' }),
      run({ type: 'duplicateSlide', slideId: '256' }),
    ]
    expect(await Promise.all(made.map(({ done }) => done))).toMatchObject(Array(3).fill({ status: 'acknowledged' }))
    source = session.saveBytes().bytes
  }
  const [first] = openDeck(source).peekDocument().slides
  // The first slide now has one comment from Monday and one from Tuesday, so two different ids are
  // expected. A repeated id would leave a set of one.
  expect(new Set(first!.comments!.map(({ id }) => id)).size).toBe(2)

  // So does a new deck that gets a slide of it.
  const { session, run } = join(new TestService({ format: 'pptx' }), bytes(), 'ann')
  await run({ type: 'pasteSlides', slides: [first!] }).done
  const { id: slideId, elements } = session.peekDocument().slides.at(-1)!
  // As many text boxes are added as the pasted slide has elements. The slide brought its ids along
  // from another deck, and with this many additions a new id that repeats one of them would show
  // as a refusal.
  const added = await Promise.all(elements.map(() => run({ ...textBox('Wednesday'), slideId } as EditorAction).done))
  expect(added).toEqual(elements.map(() => expect.objectContaining({ status: 'acknowledged' }) as unknown))
})

test.each([['no list'], [[null]], [[{ type: 'addTextBox' }]]])(
  'a change that can’t be read, %j, is left out, and all goes on',
  async (intents) => {
    const service = new TestService({ format: 'pptx' })
    const source = bytes()
    const [ann, bob] = [join(service, source, 'ann'), join(service, source, 'bob')]
    const transaction = { id: 'damaged', intents, baseRevision: 0 }
    const submission = { transaction, transactionId: 'damaged', scopes: [], blockIds: [], exclusive: false }
    // Submitting straight to the service, without a CoauthoringSession for eve, gets round the
    // checks that a client makes before it sends. The cast is needed because the intents are
    // deliberately of the wrong shape.
    await service.join('eve', { baseRevision: 0 }).submit({ ...submission, baseRevision: 0 } as never)
    await ann.run(textBox('after it')).done
    await expect.poll(() => contentOf(bob.session.peekDocument())).toEqual(contentOf(ann.session.peekDocument()))
    // Two documents that both lack ann's text would be equal as well, so its presence is checked
    // separately.
    expect(JSON.stringify(contentOf(bob.session.peekDocument()))).toContain('after it')
  },
)

/**
 * These two name the same cell in the two forms that the actions use: a place by row and column,
 * and a range whose end row and column are included, so that 0 to 0 is one cell.
 */
const cell = { rowIndex: 0, columnIndex: 0 }
const inCell = { range: { startRow: 0, endRow: 0, startColumn: 0, endColumn: 0 } }

// The rows hold partial actions. The slide id is added when the thing is made, and change fills in
// slide and element for typing and formatting. That lets one test body serve a text box and a
// table cell, which take different actions for the same work.
test.each<[kind: string, made: object, typed: object, format: (ranges: object) => object]>([
  [
    'text box',
    { type: 'addTextBox', text: 'Ships\nand tea' },
    { type: 'rewriteSlideText' },
    (ranges) => ({ type: 'updateTextRangeStyle', ...ranges, italic: true }),
  ],
  [
    'table',
    { type: 'addTable', values: [['Ships\nand tea']] },
    { type: 'updateTableCell', ...cell },
    (ranges) => ({ type: 'updateTableCellStyle', ...inCell, ...ranges, textStyle: { italic: true } }),
  ],
])('letters of a %s are typed and formatted by several people at once', async (_, made, typed, format) => {
  // Nothing is on its way until the test says so.
  const service = new TestService({ format: 'pptx', random: () => 0 })
  const source = bytes()
  const [ann, bob, cid] = [share(service, source, 'ann'), share(service, source, 'bob'), share(service, source, 'cid')]
  ann.run({ ...made, slideId: '256' } as EditorAction)
  await service.settle()
  const elementId = slide(ann.session.peekDocument()).elements.at(-1)!.id
  const change = (action: object) => ({ slideId: '256', elementId, ...action }) as EditorAction
  // Offsets count from the start of the paragraph, and the end is not included. In the second
  // paragraph, and tea, the letters from 4 up to 7 are tea, while cid's range from 0 up to 3 is
  // and.
  const tea = { ranges: [{ paragraphIndex: 1, startOffset: 4, endOffset: 7 }] }
  // Bob puts a new paragraph between the two, with the caret at 19, right after from here: 9
  // letters, a line break and 9 more. The paragraph that ann and cid format by index 1 thereby
  // becomes index 2, and their ranges have to follow it.
  const edits = [
    bob.run(change({ ...typed, text: 'Old ships\nfrom here\nand tea', caret: 19 })),
    ann.run(change(format(tea))),
    cid.run(change(format({ ranges: [{ paragraphIndex: 1, startOffset: 0, endOffset: 3 }] }))),
  ]
  await service.settle()
  expect((await Promise.all(edits.map(({ done }) => done))).map(({ status }) => status)).toEqual(
    edits.map(() => 'acknowledged'),
  )
  for (const { session } of [ann, bob, cid]) {
    const element = slide(session.peekDocument()).elements.at(-1)!
    const paragraphs =
      element.type === 'table' ? element.rows[0]!.cells[0]!.text : (element as PptxTextElement).paragraphs
    // Italic runs are put between asterisks so that text and format can be compared as one string.
    // The space between the two words stays plain, because neither range covers it.
    const marked = paragraphs.map(({ runs }) => runs.map(({ text, italic }) => (italic ? `*${text}*` : text)).join(''))
    expect(marked).toEqual(['Old ships', 'from here', '*and* *tea*'])
  }
})

test('several people write in cells of a table while somebody adds a row and deletes another', async () => {
  // Nothing is on its way until the test says so.
  const service = new TestService({ format: 'pptx', random: () => 0 })
  const source = bytes()
  const [ann, bob, cid] = [share(service, source, 'ann'), share(service, source, 'bob'), share(service, source, 'cid')]
  const values = [
    ['', ''],
    ['', ''],
    ['Old', ''],
  ]
  ann.run({ type: 'addTable', slideId: '256', values })
  await service.settle()
  const table = { slideId: '256', elementId: slide(ann.session.peekDocument()).elements.at(-1)!.id }
  const write = (rowIndex: number, columnIndex: number, text: string): EditorAction => ({
    type: 'updateTableCell',
    ...table,
    rowIndex,
    columnIndex,
    text,
    caret: text.length,
  })
  // Cid changes the rows offline, and the others' writing is settled before cid returns. The row
  // changes therefore meet a table that has new text in it.
  service.disconnect('cid')
  // After cid's insertion at 2, the row with Old has moved from index 2 to 3, so the deletion at 3
  // takes that one and leaves the new empty row. That gives the expected rows: Fees and 4,120,
  // then Hire, then an empty one.
  const edits = [
    cid.run({ type: 'insertTableRows', ...table, index: 2 }),
    cid.run({ type: 'deleteTableRows', ...table, index: 3 }),
    ann.run(write(0, 0, 'Fees')),
    bob.run(write(1, 0, 'Hire')),
    ann.run(write(0, 1, '4,120')),
  ]
  await service.settle(ann, bob)
  service.reconnect('cid')
  await service.settle(ann, bob, cid)
  expect((await Promise.all(edits.map(({ done }) => done))).map(({ status }) => status)).toEqual(
    edits.map(() => 'acknowledged'),
  )
  for (const { session } of [ann, bob, cid]) {
    const element = slide(session.peekDocument()).elements.at(-1) as PptxTableElement
    const texts = element.rows.map(({ cells }) => cells.map(({ text }) => text.map(paragraphText).join()).join('|'))
    expect(texts).toEqual(['Fees|4,120', 'Hire|', '|'])
  }
})

test('several people write in a diagram while somebody adds nodes and writes in them', async () => {
  // Nothing is on its way until the test says so.
  const service = new TestService({ format: 'pptx', random: () => 0 })
  const source = bytes()
  const [ann, bob, cid] = [share(service, source, 'ann'), share(service, source, 'bob'), share(service, source, 'cid')]
  const items = [{ text: 'One' }, { text: 'Two' }]
  ann.run({ type: 'addSmartArt', slideId: '256', layout: 'default', items })
  await service.settle()
  const diagramIn = ({ session }: typeof ann) =>
    slide(session.peekDocument()).elements.find((one) => one.type === 'diagram') as PptxDiagramElement
  const { id: elementId } = diagramIn(ann)
  const nodesOf = (person: typeof ann) => (diagramIn(person).diagram!.nodes ?? []).filter(({ type }) => type === 'node')
  const change = (operation: object) =>
    ({ type: 'updateSmartArt', slideId: '256', elementId, operation }) as unknown as EditorAction
  const write = (nodeId: string | undefined, text: string) => change({ type: 'node.update', nodeId, text })
  const [one, two] = nodesOf(ann)
  service.disconnect('cid')
  const edits = [cid.run(change({ type: 'node.add', text: '', position: 'after', referenceNodeId: one!.id }))]
  // Cid finds the new node by its empty text in cid's own document, before the service has heard
  // of it. The id read here is used for the next edit, so it has to stay valid once both edits are
  // replayed for the others.
  const added = nodesOf(cid).find(({ text }) => text === '')
  edits.push(cid.run(write(added!.id, 'Flat')))
  edits.push(ann.run(write(one!.id, 'First')), bob.run(write(two!.id, 'Last')))
  edits.push(bob.run(change({ type: 'node.add', text: 'More', position: 'after', referenceNodeId: two!.id })))
  await service.settle(ann, bob)
  service.reconnect('cid')
  await service.settle(ann, bob, cid)
  const outcomes = await Promise.all(edits.map(({ done }) => done))
  expect(outcomes.map(({ status }) => status)).toEqual(edits.map(() => 'acknowledged'))
  // Each new node stays behind the node it was added after, although that one has been rewritten
  // meanwhile: Flat follows First, which was One, and More follows Last, which was Two.
  for (const person of [ann, bob, cid])
    expect(nodesOf(person).map(({ text }) => text)).toEqual(['First', 'Flat', 'Last', 'More'])
})

test('rows and columns that several people add to a table at once all stay, with what is written there at once', async () => {
  // Nothing is on its way until the test says so.
  const service = new TestService({ format: 'pptx', random: () => 0 })
  const source = bytes()
  // The caret stands for where ann is writing. Row 1 is the row that she is going to insert, not
  // the one with Hire that has this index at first.
  let caret: CellPlace | undefined = { row: 1, column: 0 }
  // The callback names table, which is declared further down. That works as long as no cells move
  // before that declaration has run, so changes of rows must stay below it. Once the caret is
  // undefined it stays so, because cellNow is then no longer asked.
  const ann = share(service, source, 'ann', { onCellsMoved: (cellNow) => (caret = caret && cellNow(table, caret)) })
  const [bob, cid] = [share(service, source, 'bob'), share(service, source, 'cid')]
  ann.run({ type: 'addTable', slideId: '256', values: [['Fees'], ['Hire'], ['Sum']] })
  await service.settle()
  const table = { slideId: '256', elementId: slide(ann.session.peekDocument()).elements.at(-1)!.id }
  const write = (rowIndex: number, text: string): EditorAction => ({
    type: 'updateTableCell',
    ...table,
    rowIndex,
    columnIndex: 0,
    text,
    caret: text.length,
  })
  // Every index counts in the writer's own table. For ann, row 1 is her new one and row 3 is Sum,
  // which becomes Costs. For bob, with two new rows above Hire, row 2 is the second of them, and
  // row 5 is the one he adds at the end.
  const edits = [
    ann.run({ type: 'insertTableRows', ...table, index: 1 }),
    bob.run({ type: 'insertTableRows', ...table, index: 1, count: 2 }),
    cid.run({ type: 'insertTableColumns', ...table, index: 0 }),
    ann.run(write(1, 'Fuel')),
    bob.run(write(2, 'Tea')),
    ann.run(write(3, 'Costs')),
    bob.run({ type: 'insertTableRows', ...table, index: 5 }),
    bob.run(write(5, 'Paid')),
  ]
  await service.settle()
  expect((await Promise.all(edits.map(({ done }) => done))).map(({ status }) => status)).toEqual(
    edits.map(() => 'acknowledged'),
  )
  for (const { session } of [ann, bob, cid]) {
    const element = slide(session.peekDocument()).elements.at(-1) as PptxTableElement
    const texts = element.rows.map(({ cells }) => cells.map(({ text }) => text.map(paragraphText).join()).join('|'))
    expect(texts).toEqual(['|Fees', '|', '|Tea', '|Fuel', '|Hire', '|Costs', '|Paid'])
    // Bob's two rows end up above ann's, so her caret must go from row 1 to row 3, where Fuel is.
    // If the caret were lost, the fallback to row 0 would find Fees and fail.
    expect(texts[caret?.row ?? 0]).toBe('|Fuel')
  }
})

test.each(['others merge cells below', 'sharing ends'])(
  'who writes in a new row is in no other once %s',
  async (end) => {
    const service = new TestService({ format: 'pptx' })
    const source = bytes()
    let caret: CellPlace | undefined = { row: 1, column: 0 }
    const ann = share(service, source, 'ann', { onCellsMoved: (cellNow) => (caret = caret && cellNow(table, caret)) })
    const bob = share(service, source, 'bob')
    const values = [
      ['Fees', ''],
      ['Hire', ''],
    ]
    await ann.run({ type: 'addTable', slideId: '256', values }).done
    await service.settle()
    const table = { slideId: '256', elementId: slide(ann.session.peekDocument()).elements.at(-1)!.id }
    service.disconnect('ann')
    const inserted = ann.run({ type: 'insertTableRows', ...table, index: 1 })
    // There are two ways for the insertion to fail while ann is offline: she leaves before it is
    // sent, or bob merges the cells of the Hire row first and her insertion at that row is refused
    // on her return.
    if (end === 'sharing ends') await ann.client.leave()
    else {
      const range = { startRow: 1, endRow: 1, startColumn: 0, endColumn: 1 }
      await bob.run({ type: 'mergeTableCells', ...table, range }).done
      service.reconnect('ann')
      await service.settle()
    }
    // The row that the caret was in never came to be in the shared table. The caret must become
    // undefined then; keeping row 1 would put ann into the Hire row without her noticing.
    expect([(await inserted.done).status, caret]).toEqual(['rejected', undefined])
  },
)

test('a new look of all slides goes together with what others do at the same moment', async () => {
  const service = new TestService({ format: 'pptx', random: () => 0 })
  const source = bytes()
  const [ann, bob] = [share(service, source, 'ann'), share(service, source, 'bob')]
  ann.run(textBox('Hello'))
  await service.settle()
  const { id, x } = slide(ann.session.peekDocument()).elements.at(-1)!
  // Ann's two actions are one edit that reaches across the whole deck, while bob moves one box on
  // a slide it touches. Neither has seen the other's change, and both are expected to get in.
  const edits = [
    bob.run({ type: 'nudgeSelection', slideId: '256', elementIds: [id], dx: 10, dy: 0 }),
    ann.run(
      { type: 'updateSlideBackground', slideId: '256', background: null, keepLegible: true },
      { type: 'restyleDeck', theme: { colors: { bg1: '102030', lt1: '102030', dk1: 'FFFFFF' } }, keepLegible: true },
    ),
  ]
  await service.settle(ann, bob)
  expect(await Promise.all(edits.map(({ done }) => done))).toMatchObject(edits.map(() => ({ status: 'acknowledged' })))
  expect(contentOf(ann.session.peekDocument())).toEqual(contentOf(bob.session.peekDocument()))
  expect(slide(ann.session.peekDocument()).elements.at(-1)).toMatchObject({ id, x: x + 10 })
})

/**
 * These ids are given to the shape, table and chart when the test below makes them, so the two
 * places must agree. The id 256.2 in the rows is of an element that a new deck already has.
 */
const onShape = { slideId: '256', elementIds: ['256.7'] }
const onTable = { slideId: '256', elementId: '256.8' }
const onChart = { slideId: '256', elementId: '256.9' }
const series = [{ name: 'Sales', values: [7, 8] }]
// Each row has words for the title and two actions that touch the same slide or element, or the
// deck as a whole, but different properties of it. Such pairs must not shut each other out.
test.each<[one: string, other: string, first: EditorAction, second: EditorAction]>([
  [
    'sets a slide size',
    'writes',
    { type: 'updateSlideSize', width: 960, height: 720 },
    { type: 'updateTableCell', ...onTable, rowIndex: 0, columnIndex: 0, text: 'Tea' },
  ],
  [
    'gives a table a style',
    'adds a row',
    { type: 'updateTableStyle', ...onTable, bandedRows: false },
    { type: 'insertTableRows', ...onTable, index: 1 },
  ],
  [
    'chooses a layout',
    'makes a title bold',
    { type: 'applySlideLayout', slideId: '256', layout: 'twoContent' },
    { type: 'updateTextStyle', slideId: '256', elementIds: ['256.2'], bold: true },
  ],
  [
    'moves a legend',
    'types numbers',
    { type: 'updateChartFormat', ...onChart, legendPosition: 't' },
    { type: 'replaceChartData', ...onChart, categories: ['Q1', 'Q2'], series },
  ],
  [
    'comments on a slide',
    'copies it',
    { type: 'addSlideComment', slideId: '256', text: 'Why?', authorName: 'Ann' },
    { type: 'duplicateSlide', slideId: '256' },
  ],
  [
    'fills a shape',
    'draws its outline',
    { type: 'updateElementFill', ...onShape, fill: { type: 'solid', color: '#ff0000' } },
    { type: 'updateElementStyle', ...onShape, border: '#00ff00' },
  ],
])('both get in when one %s while another %s', async (_one, _other, first, second) => {
  const deck = Deck.create()
  deck.run({ type: 'addShape', slideId: '256', id: '256.7', shapeType: 'rect' })
  deck.run({
    type: 'addTable',
    slideId: '256',
    id: '256.8',
    values: [
      ['a', 'b'],
      ['c', 'd'],
    ],
  })
  deck.run({
    type: 'addChart',
    slideId: '256',
    id: '256.9',
    categories: ['Q1', 'Q2'],
    series: [{ name: 'Sales', values: [1, 2] }],
  })
  const source = Uint8Array.from(deck.kernel.save())
  // Each pair is tried both ways round, since a change may bear being replayed after another but
  // not before it. Every round has a new service and new sessions from the same source, so the
  // first leaves nothing behind for the second.
  for (const actions of [
    [first, second],
    [second, first],
  ] as const) {
    const service = new TestService({ format: 'pptx', random: () => 0 })
    const people = [share(service, source, 'ann'), share(service, source, 'bob')]
    const edits = people.map(({ run }, index) => run(actions[index]!).done)
    await service.settle(...people)
    expect((await Promise.all(edits)).map(({ status }) => status)).toEqual(['acknowledged', 'acknowledged'])
    const [ann, bob] = people.map(({ session }) => contentOf(session.peekDocument()))
    expect(ann).toEqual(bob)
  }
})

test('several people move things at once that are joined, or that somebody else moves with others', async () => {
  const service = new TestService({ format: 'pptx', random: () => 0 })
  const source = bytes()
  const [ann, bob] = [share(service, source, 'ann'), share(service, source, 'bob')]
  const box = { type: 'addShape', slideId: '256', shapeType: 'rect', width: 100, height: 50 } as const
  ann.run({ ...box, x: 100, y: 100 }, { ...box, x: 500, y: 100 })
  // The ids are read before anything is settled, and the line added next refers to them. Its ends
  // fit the boxes: 200, 125 is the middle of the right side of the first, and 500, 125 the middle
  // of the left side of the second.
  const [one, two] = slide(ann.session.peekDocument())
    .elements.slice(-2)
    .map(({ id }) => id) as [string, string]
  const anchors = {
    startAnchor: { elementId: one, side: 'right' },
    endAnchor: { elementId: two, side: 'left' },
  } as const
  ann.run({ type: 'addLine', slideId: '256', x1: 200, y1: 125, x2: 500, y2: 125, ...anchors })
  await service.settle()
  const move = (elementIds: readonly string[], dx: number, dy: number) =>
    ({ type: 'nudgeSelection', slideId: '256', elementIds, dx, dy }) as const
  // Both edits are made before the service settles, so the second is never based on the first.
  // Calling this twice in a row gives two separate rounds, the later one starting from a settled
  // deck.
  const both = async (first: EditorAction, second: EditorAction) => {
    const outcomes = [ann.run(first).done, bob.run(second).done]
    await service.settle()
    return (await Promise.all(outcomes)).map(({ status }) => status)
  }
  expect(await both(move([one], 0, 50), move([two], 0, 80))).toEqual(['acknowledged', 'acknowledged'])
  // The second box is moved by both people here, and the two moves have to add up instead of one
  // replacing the other.
  expect(await both(move([one, two], 0, 100), move([two], 10, 10))).toEqual(['acknowledged', 'acknowledged'])
  for (const { session } of [ann, bob]) {
    const [first, second, line] = slide(session.peekDocument()).elements.slice(-3)
    // The first box goes from y 100 by 50 and 100 to 250. The second goes from 100 by 80, 100 and
    // 10 to 290, and from x 500 to 510. The line joins the middles of their sides, at 275 and 315,
    // which makes it 40 high.
    expect([first!.y, second!.x, second!.y, line!.y, line!.height]).toEqual([250, 510, 290, 275, 40])
  }

  // A move goes on without what somebody else has deleted.
  service.disconnect('ann')
  // Ann's move names both boxes, and one of them is gone by the time she is back. It must still be
  // acknowledged for the other box, and both documents must agree afterwards.
  const rest = ann.run(move([one, two], 5, 0)).done
  bob.run({ type: 'deleteSelection', slideId: '256', elementIds: [two] })
  await service.settle()
  service.reconnect('ann')
  await service.settle()
  expect((await rest).status).toBe('acknowledged')
  expect(contentOf(ann.session.peekDocument())).toEqual(contentOf(bob.session.peekDocument()))
})

test('several people animate different things of a slide at once', async () => {
  // Nothing is on its way until the test says so.
  const service = new TestService({ format: 'pptx', random: () => 0 })
  const source = bytes()
  const people = ['ann', 'bob', 'cid'].map((name) => share(service, source, name))
  people[0]!.run(textBox('One'), textBox('Two'), textBox('Three'))
  await service.settle()
  const ids = slide(people[0]!.session.peekDocument())
    .elements.slice(-3)
    .map(({ id }) => id)
  const edits = people.map(({ run }, index) =>
    run({ type: 'addElementAnimation', slideId: '256', elementIds: [ids[index]!], preset: 'fade' }),
  )
  await service.settle()
  expect(await Promise.all(edits.map(({ done }) => done))).toMatchObject(edits.map(() => ({ status: 'acknowledged' })))
  for (const { session } of people) {
    // The animations are read from saved and reopened bytes, so they have to survive in the file
    // as well as in memory. Ids are sorted because the order in which the three get in doesn't
    // matter here.
    const { animations } = slide(openDeck(session.saveBytes().bytes).peekDocument())
    expect(animations!.map(({ targetElementId }) => targetElementId).toSorted()).toEqual(ids.toSorted())
  }
})

test('edits of a shared deck go through co-authoring until it ends', async () => {
  const service = new TestService({ format: 'pptx' })
  const source = bytes()
  const refused: string[] = []
  // With an idle time of 1000 ms ann keeps her hold on the slide after her first edit, long enough
  // for bob to run into it below.
  const ann = join(service, source, 'ann', { leaseIdleMs: 1000, onRefused: (error) => refused.push(error.code) })
  const bob = join(service, source, 'bob')
  // The edit goes through the plain session function, not through the client. That it reaches bob
  // shows that the session hands its edits on while it is attached.
  expect(applyEditorActions(ann.session, [textBox('One')])?.document).toBe(ann.session.peekDocument())
  await service.settle()
  expect(slide(bob.session.peekDocument()).elements).toHaveLength(slide(ann.session.peekDocument()).elements.length)
  expect(bob.client.participants).toMatchObject([{ participantId: 'ann', heldScopes: ['doc/slide:256'] }])
  expect(ann.session.canUndo).toBe(false)

  // The document is compared by identity right after the edit: since ann is known to hold the
  // slide, bob's edit is turned down before it touches his document, and there is nothing to roll
  // back.
  const before = bob.session.peekDocument()
  const contested = bob.run(textBox('Two'))
  expect(bob.session.peekDocument()).toBe(before)
  expect(await contested.done).toMatchObject({ reason: 'contested', holder: { participantId: 'ann' } })
  expect(() => new CoauthoringSession(ann.session, service.join('eve'))).toThrow('already co-authoring')

  // What the service hasn't taken is not in the document at the end.
  service.disconnect('ann')
  applyEditorActions(ann.session, [textBox('Lost')])
  await ann.client.leave()
  expect(contentOf(ann.session.peekDocument())).toEqual(contentOf(bob.session.peekDocument()))
  // Ann's callback hears of the one edit that was dropped when she left. Bob's contested edit
  // isn't in the list, because he joined without such a callback.
  expect([refused, service.closed]).toEqual([['ended'], ['ann: left']])
  expect(applyEditorActions(ann.session, [textBox('Alone')])).toBeDefined()
  // Undo was off while the deck was shared. It works again for edits made after leaving, which
  // stay in ann's own session.
  expect(ann.session.canUndo).toBe(true)
})

test('whoever has written without a connection can keep a copy when the service ends the session', async () => {
  const service = new TestService({ format: 'pptx' })
  const source = bytes()
  const textsOf = ({ session }: { readonly session: PptxKernelSession }) =>
    JSON.stringify(contentOf(session.peekDocument()))
  const copies: string[] = []
  const reasons: string[] = []
  // The callback reads ann's document at the moment it is called. For the copy to be of use, it
  // has to run while the unsent text is still there, which is before the session goes back to what
  // the service has.
  const ann = share(service, source, 'ann', {
    onUnshared: async () => copies.push(textsOf(ann)),
    onEnded: (reason) => reasons.push(reason),
  })
  service.disconnect('ann')
  ann.run(textBox('Written in the train'))
  await service.settle()
  service.reconnect('ann')
  // The service ends the session directly after the reconnection, before the test lets anything
  // settle, so the text written offline has not been taken.
  service.tell('ann', { type: 'rejoin-required' })
  await expect.poll(() => reasons).toEqual(['rejoin-required'])
  expect(copies).toEqual([expect.stringContaining('Written in the train')])
  // The text now survives in the copy alone: the document itself is back to the shared state.
  expect(textsOf(ann)).not.toContain('Written in the train')
})

test('nobody waits for a slide that its owner has left, or for the list of slides', async () => {
  const service = new TestService({ format: 'pptx' })
  const source = bytes()
  const [ann, bob] = ['ann', 'bob'].map((name) => join(service, source, name, { leaseIdleMs: 200 }))
  // Both people add a slide at the same moment, and neither may be refused. Had the list of slides
  // been held like a slide is, one of them would have lost.
  const created = [ann, bob].map((person) => person!.run({ type: 'createSlide' }).done)
  expect(await Promise.all(created)).toMatchObject([{ status: 'acknowledged' }, { status: 'acknowledged' }])
  expect(slidesOf(ann!)).toHaveLength(slidesOf(bob!).length)
  await ann!.run(textBox('Done here')).done
  const [, second] = slidesOf(ann!)
  // Ann goes on writing on the second slide every 20 ms, well within the idle time of 200 ms. Bob
  // can get the first slide only if idleness is counted for each slide and not for the person.
  const writesOn = setInterval(() => ann!.run({ type: 'addTextBox', slideId: second!.id, text: 'On' }), 20)
  // Each attempt makes a new edit. Refusals are expected while ann's hold lasts, and the poll ends
  // with the first one that is acknowledged.
  await expect.poll(async () => (await bob!.run(textBox('Mine')).done).status).toBe('acknowledged')
  clearInterval(writesOn)
})

/**
 * The picture test expects 70 bytes when it reads this back from a saved deck, so another picture
 * here needs another number there.
 */
const PIXEL = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

test('a new slide stays behind the one that it was made behind, wherever others move that', async () => {
  const service = new TestService({ format: 'pptx' })
  const [ann, bob] = ['ann', 'bob'].map((name) => join(service, bytes(), name)) as [
    ReturnType<typeof join>,
    ReturnType<typeof join>,
  ]
  for (let count = 0; count < 2; count++) await ann.run({ type: 'createSlide' }).done
  await service.settle(ann, bob)
  const old = slidesOf(ann).map(({ id }) => id)
  service.disconnect('bob')
  // At index 2 the new slide stands right behind the second of the old ones. It is that neighbour
  // which has to count after ann's move, because the number 2 would then mean a different place.
  bob.run({ type: 'createSlide', index: 2 })
  await ann.run({ type: 'moveSlide', slideId: old.at(-1)!, index: 0 }).done
  service.reconnect('bob')
  await service.settle(ann, bob)
  const places = slidesOf(ann).map(({ id }) => old.indexOf(id))
  // Slides are written as their places in the old order, and the new one, which isn't in it, as
  // -1. With four old slides the result is 3, 0, 1, -1, 2: the last came to the front, and the new
  // slide is still behind the old second one.
  expect(places).toEqual([old.length - 1, 0, 1, -1, ...old.slice(2, -1).map((_, index) => index + 2)])
})

test('a slide that is cut and pasted while somebody else writes on it stands once, with what they wrote', async () => {
  const service = new TestService({ format: 'pptx' })
  const [ann, bob] = ['ann', 'bob'].map((name) => share(service, bytes(), name)) as [
    ReturnType<typeof share>,
    ReturnType<typeof share>,
  ]
  for (let count = 0; count < 2; count++) await ann.run({ type: 'createSlide' }).done
  await service.settle(ann, bob)
  const [first, ...others] = slidesOf(ann)
  service.disconnect('ann')
  ann.run({ type: 'deleteSlide', slideId: first!.id })
  // The slide has already been cut, so the deck is one shorter and others.length is its end.
  // Marking it as coming from this deck goes with the expectation below that it returns under its
  // old id.
  ann.run({ type: 'pasteSlides', slides: [first!], index: others.length, fromThisDeck: true })
  await bob.run({ type: 'addTextBox', slideId: first!.id, text: 'Mine' }).done
  service.reconnect('ann')
  await service.settle(ann, bob)
  for (const one of [ann, bob]) {
    // Comparing the full list of ids rules out a second copy of the slide as well as a lost one.
    // Bob's text must be on it although ann pasted the slide as it was before he wrote.
    expect(slidesOf(one).map(({ id }) => id)).toEqual([...others, first!].map(({ id }) => id))
    expect(paragraphText((slidesOf(one).at(-1)!.elements.at(-1) as PptxTextElement).paragraphs[0]!)).toBe('Mine')
  }
})

test.each<[string, (slideId: string) => EditorAction]>([
  ['writes on', (slideId) => ({ type: 'addTextBox', slideId, text: 'Later' })],
  ['deletes', (slideId) => ({ type: 'deleteSlide', slideId })],
])('a copy of a slide that somebody else %s meanwhile has what was to be copied', async (_, theirs) => {
  const service = new TestService({ format: 'pptx' })
  const [ann, bob] = ['ann', 'bob'].map((name) => share(service, bytes(), name)) as [
    ReturnType<typeof share>,
    ReturnType<typeof share>,
  ]
  const slideId = slidesOf(ann)[0]!.id
  await ann.run({ type: 'addTextBox', slideId, text: 'First' }).done
  await service.settle(ann, bob)
  service.disconnect('ann')
  ann.run({ type: 'duplicateSlide', slideId })
  // The copy stands directly behind its original. Ann writes on it before the service knows of it,
  // so its id must be the same after the replay, and it is looked up by that id in both documents
  // below.
  const copy = slidesOf(ann)[1]!
  ann.run({ type: 'addTextBox', slideId: copy.id, text: 'Second' })
  await bob.run(theirs(slideId)).done
  service.reconnect('ann')
  await service.settle(ann, bob)
  for (const one of [ann, bob]) {
    const texts = slidesOf(one)
      .find(({ id }) => id === copy.id)!
      .elements.flatMap((element) => (element.type === 'text' ? element.paragraphs.map(paragraphText) : []))
    // The copy has what ann saw when she made it, followed by what she added. If bob's Later had
    // been copied along, it would stand between the two and push First out of the last two.
    expect(texts.slice(-2)).toEqual(['First', 'Second'])
  }
  expect(contentOf(ann.session.peekDocument())).toEqual(contentOf(bob.session.peekDocument()))
})

test.each<[string, (place: { slideId: string; elementIds: string[] }) => EditorAction]>([
  ['moves', (place) => ({ type: 'nudgeSelection', ...place, dx: 300, dy: 0 })],
  ['deletes', (place) => ({ type: 'deleteSelection', ...place })],
])('a copy of a text box that somebody else %s meanwhile stays where it was put', async (_, theirs) => {
  const service = new TestService({ format: 'pptx' })
  const [ann, bob] = ['ann', 'bob'].map((name) => share(service, bytes(), name)) as [
    ReturnType<typeof share>,
    ReturnType<typeof share>,
  ]
  await ann.run(textBox('First')).done
  await service.settle(ann, bob)
  const lastOf = (one: typeof ann) => slidesOf(one)[0]!.elements.at(-1)!
  const place = { slideId: '256', elementIds: [lastOf(ann).id] }
  service.disconnect('ann')
  ann.run({ type: 'duplicateElements', ...place })
  // The copy is the last element on ann's slide. Its place is remembered now, before bob's change
  // to the original is known to her.
  const copy = lastOf(ann) as PptxTextElement
  await bob.run(theirs(place)).done
  service.reconnect('ann')
  await service.settle(ann, bob)
  // If the copy were made again from the original as bob left it, it would be 300 further right,
  // or missing after a deletion. It has to have the x and the text that ann saw.
  expect(lastOf(bob)).toMatchObject({ id: copy.id, x: copy.x, paragraphs: [{ runs: [{ text: 'First' }] }] })
  expect(contentOf(ann.session.peekDocument())).toEqual(contentOf(bob.session.peekDocument()))
})

test('a host hears that the service speaks another way', () => {
  // The picture tests below join a service that names pptx-replay:2 without trouble. With 3 the
  // constructor itself throws, so a host learns of it before any edit is made.
  const service = new TestService({ format: 'pptx', capabilities: ['pptx-replay:3'] })
  expect(() => join(service, bytes(), 'ann')).toThrow(expect.objectContaining({ code: 'NotSupported' }))
})

test('pictures travel by the asset channel, and are saved by everybody', async () => {
  const service = new TestService({ format: 'pptx', capabilities: ['pptx-replay:2'] })
  const source = bytes()
  const [ann, bob] = [join(service, source, 'ann'), join(service, source, 'bob')]
  const edits = [
    ann.run({ type: 'addImage', slideId: '256', src: `data:image/png;base64,${PIXEL}` }),
    // Made while the picture is still being prepared, and in its place behind it.
    ann.run(textBox('Behind')),
  ]
  // Neither edit shows in the document yet. The text box needs no preparation itself, but it waits
  // so that it doesn't overtake the picture made before it.
  expect(edits.map(({ applied }) => applied)).toEqual([false, false])
  expect((await Promise.all(edits.map(({ done }) => done))).map(({ status }) => status)).toEqual([
    'acknowledged',
    'acknowledged',
  ])
  await service.settle()
  // Bob's document may name a picture before its bytes have arrived. Saving has to wait for them,
  // or the file could lack the picture.
  await bob.client.assetsReady()
  // The picture's data must not be in the log that everybody replays; it is kept once among the
  // assets.
  expect([JSON.stringify(service.log).includes(PIXEL), service.assets.size]).toEqual([false, 1])
  expect(contentOf(ann.session.peekDocument())).toEqual(contentOf(bob.session.peekDocument()))
  for (const { session } of [ann, bob]) {
    const reopened = openDeck(session.saveBytes().bytes)
    const picture = slide(reopened.peekDocument()).elements.find(({ type }) => type === 'image')
    // The element merely names a path in the file, so the bytes behind it are read as well.
    // Without a picture the expression isn't an array of bytes, and the check fails.
    expect(picture?.type === 'image' && reopened.readResource({ path: picture.mediaPath! })?.bytes).toHaveLength(70)
  }
})

test('slides that two people copy at once have comments with ids of their own', async () => {
  const service = new TestService({ format: 'pptx' })
  const source = Deck.open(bytes())
  for (const slideId of ['256', '257'])
    source.run({ type: 'addSlideComment', slideId, text: slideId, authorName: 'Cid' })
  const saved = source.kernel.save()
  const [ann, bob] = [join(service, saved, 'ann'), join(service, saved, 'bob')]
  ann.run({ type: 'duplicateSlide', slideId: '256' })
  await service.settle()
  bob.run({ type: 'duplicateSlide', slideId: '257' })
  await service.settle()
  const ids = slidesOf(bob).flatMap(({ comments = [] }) => comments.map(({ id }) => id))
  // Two slides with one comment each are both copied, which makes four comments. Four different
  // ids mean that the copies neither kept the ids of their originals nor took each other's.
  expect([ids.length, new Set(ids).size]).toEqual([4, 4])
  expect(contentOf(ann.session.peekDocument())).toEqual(contentOf(bob.session.peekDocument()))
})

test('a box that grows with its text is as large for everybody, wherever the text stands in it', async () => {
  const service = new TestService({ format: 'pptx' })
  const source = bytes()
  const [ann, bob] = [join(service, source, 'ann'), join(service, source, 'bob')]
  // These made-up measures are given to ann's session and not to bob's. He can therefore arrive at
  // the same size only if the result travels with the edit instead of being measured again.
  const sizes = { requiredHeight: 90, shownHeight: 90, availableHeight: 40, requiredWidth: 50, availableWidth: 90 }
  ann.session.setTextMeasurer(() => ({ ...sizes, suggestedHeight: 100, overflowsY: true, suggestedFontScale: 50 }))
  ann.run({ ...textBox('Long'), id: '256.70', x: 100, y: 100, width: 200, height: 50 } as EditorAction)
  const target = { slideId: '256', elementIds: ['256.70'] }
  ann.run({ type: 'updateTextBoxFormat', ...target, verticalAlign: 'mid', wrap: 'none', anchorCenter: true })
  const { done } = ann.run({ type: 'autoFitBoxToText', ...target })
  expect(await done).toMatchObject({ status: 'acknowledged' })
  await service.settle()
  // The height becomes the suggested 100, and the width loses the 40 that the text doesn't need:
  // 200 - (90 - 50) = 160. The text is centred both ways, so the box keeps its middle at 200, 125,
  // which puts its corner at 120, 75.
  expect(slide(bob.session.peekDocument()).elements.at(-1)).toMatchObject({ x: 120, y: 75, width: 160, height: 100 })
})

test('applications name what they make as they like', async () => {
  const service = new TestService({ format: 'pptx' })
  const source = bytes()
  const [ann, bob] = [join(service, source, 'ann'), join(service, source, 'bob')]
  const run = async (...actions: object[]) => {
    expect(await ann.run(...(actions as EditorAction[])).done).toMatchObject({ status: 'acknowledged' })
  }
  // The text box is put on a slide that is made in the same edit, by the name just given to it.
  // The next call uses both names again from a later edit, so they must go on working after the
  // first one has been taken.
  await run({ type: 'createSlide', id: 'quay' }, { type: 'addTextBox', slideId: 'quay', id: 'title', text: 'One' })
  await run(
    { type: 'rewriteSlideText', slideId: 'quay', elementId: 'title', text: 'Two' },
    { type: 'addSlideComment', slideId: 'quay', id: 'c', text: 'Why?' },
    { type: 'addSlideComment', slideId: 'quay', text: 'So', parentId: 'c' },
    { type: 'createSection', id: 'part', name: 'Part', slideIds: ['quay'] },
    { type: 'renameSection', sectionId: 'part', name: 'Quays' },
  )
  await service.settle()
  const { slides, sections } = bob.session.peekDocument()
  const { elements, comments } = slides.at(-1)!
  expect(elements).toMatchObject([{ type: 'text', paragraphs: [{ runs: [{ text: 'Two' }] }] }])
  // The reply is compared with the id that the first comment really has, not with the name c, so
  // the test holds whether or not the chosen name is kept as the id.
  expect(comments![1]!.parentId).toBe(comments![0]!.id)
  expect(sections!.at(-1)!.name).toBe('Quays')
  expect(contentOf(ann.session.peekDocument())).toEqual(contentOf(bob.session.peekDocument()))
})

test('what becomes of a comment that waits behind a picture is known', async () => {
  const refuses = ({ commentSubmissions }: { readonly commentSubmissions?: unknown }) =>
    commentSubmissions ? 'permission-denied' : undefined
  const service = new TestService({ format: 'pptx', capabilities: ['pptx-replay:2'], refuses })
  const { client, run } = join(service, bytes(), 'ann')
  run({ type: 'addImage', slideId: '256', src: `data:image/png;base64,${PIXEL}` })
  // This has to be read before the next edit, because delayedEdit then gives the outcome of the
  // comment instead. The refusal below must reach the comment alone and leave the picture in.
  const picture = client.delayedEdit
  run({ type: 'addSlideComment', slideId: '256', text: 'Nice', x: 0, y: 0 })
  expect(await Promise.all([picture, client.delayedEdit])).toMatchObject([
    { status: 'acknowledged' },
    { status: 'rejected', refusal: 'permission-denied' },
  ])
})

test('the service hears of comments with the edit that adds them', async () => {
  const heard: unknown[] = []
  // The void matters: push returns a number, while this function is meant to refuse nothing and
  // just to listen.
  const refuses = ({ commentSubmissions }: { readonly commentSubmissions?: unknown }) =>
    void heard.push(commentSubmissions)
  const service = new TestService({ format: 'pptx', refuses })
  const { session, client } = join(service, bytes(), 'ann', { actorName: 'Ann' })
  const slideId = session.peekDocument().slides[0]!.id
  const comment = { type: 'addSlideComment', slideId, text: 'Ask Bob', x: 0, y: 0 } as const
  // Mentions come in through the session here, and through the client for the last edit below, so
  // both ways for a host to speak of a comment are covered.
  applyEditorActions(session, [comment], { mentions: [{ id: 'bob' }] })
  applyEditorActions(session, [{ type: 'updateSlideVisibility', slideId, hidden: true }])
  client.edit({ ...comment, text: 'Done' }, { commentSource: 'review' })
  await service.settle()
  const actor = { id: 'ann', name: 'Ann' }
  // The three edits must arrive one by one, as the list has to match in length and order. An edit
  // without a comment brings undefined, and a comment without a named source is given as composer.
  expect(heard).toMatchObject([
    [{ kind: 'thread', text: 'Ask Bob', mentions: [{ id: 'bob' }], source: 'composer', actor }],
    undefined,
    [{ text: 'Done', source: 'review' }],
  ])
})

test('below a row that is still on its way, people write in a table as ever', async () => {
  const service = new TestService({ format: 'pptx', random: () => 0 })
  const source = bytes()
  const [ann, bob] = [share(service, source, 'ann'), share(service, source, 'bob')]
  ann.run({ type: 'addTable', slideId: '256', values: [['Fees'], ['Hire'], ['Sum']] })
  await service.settle()
  const table = { slideId: '256', elementId: slide(ann.session.peekDocument()).elements.at(-1)!.id }
  const write = (rowIndex: number, text: string): EditorAction => ({
    type: 'updateTableCell',
    ...table,
    rowIndex,
    columnIndex: 0,
    text,
  })
  service.disconnect('bob')
  // Bob's new row at the top shifts his table by one, so his row 2 is Hire and his row 3 is Sum.
  // Ann's row 2 is Sum as well, and her write is settled before bob is back.
  const edits = [
    ann.run(write(2, 'Total')),
    bob.run({ type: 'insertTableRows', ...table, index: 0 }),
    bob.run(write(2, 'Rent')),
    bob.run(write(3, 'All')),
  ]
  await service.settle(ann)
  service.reconnect('bob')
  await service.settle(ann, bob)
  const outcomes = await Promise.all(edits.map(({ done }) => done))
  // Just the last edit is refused, since All and ann's Total are for the same cell. Rent goes in
  // although its row number had to be read against a row the service didn't have yet.
  expect(outcomes.map(({ status }) => status)).toEqual(['acknowledged', 'acknowledged', 'acknowledged', 'rejected'])
  for (const { session } of [ann, bob]) {
    const element = slide(session.peekDocument()).elements.at(-1) as PptxTableElement
    const texts = element.rows.map(({ cells }) => cells[0]!.text.map(paragraphText).join())
    expect(texts).toEqual(['', 'Fees', 'Rent', 'Total'])
  }
})
