/*
 * Checks that editors of one document end up alike, and how local edits pass through a gate that
 * needs leases. The editors have no connection of their own: a change reaches another one when the
 * test hands it over, so the order of those calls is the order of arrival. The undo cases look at
 * what somebody can take back after others have written. The gate cases put one editor behind
 * leases that are granted asynchronously, so they wait before they look at the outcome.
 */
import { expect, test } from 'vitest'
import { type DocxCommand, paragraphsOf, resolveWriteCapabilities, type WordDocument } from '@/word/model'
import { createWordEditorController, type WordEditorController } from '../index'
import { at, caret, insert, openTexts, textsOf } from '../session.fixture'
import { EditLeaseGate, type EditLeaseOptions, type LeaseRollback, type ReadyTransaction } from './edit-lease-gate'

/** Another participant with the same document. */
async function join(editor: WordEditorController, siteId: string) {
  const other = createWordEditorController()
  // The base is exported from the running editor, so whoever joins starts with everything done
  // there so far.
  await other.collaboration.loadCollaborationBase(editor.collaboration.exportCollaborationState())
  other.collaboration.setSiteId(siteId)
  other.collaboration.setParticipantId(siteId)
  return other
}

async function openShared(texts: readonly string[]) {
  const ann = await openTexts(texts)
  ann.collaboration.setSiteId('ann')
  ann.collaboration.setParticipantId('ann')
  return { ann, bob: await join(ann, 'bob') }
}

/** In the first paragraph. */
const span = (start: number, end: number) => ({ anchor: at('p1', start), focus: at('p1', end) })

/**
 * Passes on the id, the intents and, if there is one, the participant. Nothing else of the
 * transaction arrives, neither its timestamp nor its replicatedIntents.
 */
const send = (to: WordEditorController, { transaction }: Pick<ReadyTransaction, 'transaction'>) =>
  to.collaboration.applyRemoteTransaction({
    id: transaction.id,
    intents: transaction.intents,
    ...(transaction.participantId !== undefined && { participantId: transaction.participantId }),
  })

/**
 * Leaves out revision and metadata, so editors may differ there and still count as the same. The
 * trip through JSON drops keys that are undefined.
 */
function contentOf(document: WordDocument): unknown {
  const { revision: _, metadata: __, ...rest } = document
  return JSON.parse(JSON.stringify(rest))
}
const expectSame = (a: WordEditorController, b: WordEditorController) =>
  expect(contentOf(b.getDocument())).toEqual(contentOf(a.getDocument()))

test('participants end with the same document, whatever is undone', async () => {
  const { ann, bob } = await openShared(['One', 'Two'])
  bob.execute(caret('p1', 3))
  const run = (command: DocxCommand) => send(bob, { transaction: ann.execute(command) })
  run({ type: 'tracking.set', enabled: true })
  run(insert('p1', 0, 'Number '))
  run({ type: 'paragraph.split', at: at('p2', 1) })
  expectSame(ann, bob)
  expect(bob.getSelection()?.anchor).toEqual(at('p1', 3))
  // Three changes have arrived from Ann, and none of them is Bob's to undo.
  expect(bob.getSnapshot().history.canUndo).toBe(false)

  send(ann, { transaction: bob.execute(insert('p1', 0, '!')) })
  const step = ann.undo()
  // Ann's latest step was the split of p2, so 'Two' is whole again, while the '!' that Bob wrote
  // afterwards stays.
  expect(textsOf(ann)).toEqual(['!Number One', 'Two'])
  // An undo travels as its replicatedIntents. They are put in the place of intents because send
  // reads no other field for them.
  send(bob, { transaction: { ...step, intents: step.replicatedIntents! } })
  expectSame(ann, bob)
  // The next step back is the insertion in p1, where Bob has written since. The refusal must leave
  // the text as it was.
  expect(() => ann.undo()).toThrow(
    expect.objectContaining({ details: expect.objectContaining({ reason: 'historyConflict' }) }),
  )
  expect(textsOf(ann)).toEqual(['!Number One', 'Two'])
})

// Both sides start from 'One two'. In the first case Ann makes it 'One new two' and Bob '!One new
// two?'; her undo gives '!One two?' and her redo '!One new two?'. In the fourth, Bob's '-' lands
// inside '123', giving 'One12-3 two'. Undo leaves the '-' alone, and redo puts '123' back in one
// piece before it.
test.each<[does: string, mine: DocxCommand, theirs: readonly DocxCommand[], undone: string, redone: string]>([
  ['types', insert('p1', 3, ' new'), [insert('p1', 0, '!'), insert('p1', 12, '?')], '!One two?', '!One new two?'],
  ['deletes', { type: 'text.delete', range: span(0, 4) }, [insert('p1', 3, '!')], 'One two!', 'two!'],
  [
    'has a word replaced',
    insert('p1', 3, ' new old'),
    [{ type: 'text.delete', range: span(4, 7) }, insert('p1', 4, 'red')],
    'One red two',
    'One red old two',
  ],
  ['has others within', insert('p1', 3, '123'), [insert('p1', 5, '-')], 'One- two', 'One123- two'],
  [
    'comments',
    { type: 'comment.add', range: span(4, 7), text: 'Why?' },
    [insert('p1', 0, '!')],
    '!One two',
    '!One two',
  ],
  [
    'formats',
    { type: 'text.format', range: span(0, 3), format: { bold: true } },
    [insert('p1', 7, '!')],
    'One two!',
    'One two!',
  ],
])(
  'undo takes back only what one has done where others write in the same paragraph: who %s',
  async (_, mine, theirs, undone, redone) => {
    const { ann, bob } = await openShared(['One two'])
    const before = ann.getDocument()
    send(bob, { transaction: ann.execute(mine) })
    for (const command of theirs) send(ann, { transaction: bob.execute(command) })
    // The second undo shows that a redo leaves a step which can be taken back again. It also ends
    // the loop in the undone state, which the check of the comments needs.
    for (const [direction, text] of [
      ['undo', undone],
      ['redo', redone],
      ['undo', undone],
    ] as const) {
      const step = ann[direction]()
      expect(textsOf(ann)).toEqual([text])
      send(bob, { transaction: { ...step, intents: step.replicatedIntents! } })
      expectSame(ann, bob)
    }
    // Needed for the comment case, whose text is the same after undo and redo and so can't show
    // whether the comment has gone.
    expect(ann.getDocument().comments).toEqual(before.comments)
  },
)

test('what is typed while others write goes back as one, and comes again as one', async () => {
  const { ann, bob } = await openShared(['One', 'Two'])
  const start = Date.UTC(2026, 0, 1)
  const type = (text: string, from: number, time: number) =>
    [...text].forEach((letter, index) => {
      // The letters of a word are 100 ms apart, and Bob writes in p2 after each one. His changes
      // must not break up Ann's step.
      ann.execute(insert('p1', from + index, letter), { timestamp: start + time + index * 100 })
      send(ann, { transaction: bob.execute(insert('p2', 0, '.')) })
    })
  type(' day', 3, 0)
  // Starts 4.7 seconds after the last letter of ' day', which is enough to make ' more' a step of
  // its own.
  type(' more', 7, 5000)
  const texts = ['undo', 'undo', 'redo', 'redo', 'undo'].map((step) => {
    ann[step as 'undo']()
    send(ann, { transaction: bob.execute(insert('p2', 0, '!')) })
    return textsOf(ann)
  })
  // Bob left nine dots while Ann typed, four for ' day' and five for ' more'. He adds one '!'
  // after each undo or redo, so the first result has one and the fifth has five. His writing in
  // between doesn't cost Ann her redo.
  expect(texts).toEqual(
    ['One day', 'One', 'One day', 'One day more', 'One day'].map((text, step) => [
      text,
      `${'!'.repeat(step + 1)}.........Two`,
    ]),
  )
})

test('undo refuses where somebody has replaced what was written, and then goes on to what was done before', async () => {
  const { ann, bob } = await openShared(['One', 'Two'])
  // The oldest step, in another paragraph. Undo has to get to it past the one that is refused.
  send(bob, { transaction: ann.execute(insert('p2', 3, '!')) })
  for (const [offset, text] of [
    [3, ' t'],
    [5, 'wo'],
  ] as const) {
    send(bob, { transaction: ann.execute(insert('p1', offset, text)) })
    send(ann, { transaction: bob.execute(insert('p2', 0, '.')) })
  }
  // Removes 'wo', the latest text that Ann typed in p1, so that there is nothing left to take back
  // in its place.
  send(ann, { transaction: bob.execute({ type: 'text.delete', range: span(5, 7) }) })
  const refused = expect.objectContaining({ details: expect.objectContaining({ reason: 'historyConflict' }) })
  // The first call throws and changes nothing. The second passes over what was refused and takes
  // back the '!' in p2.
  expect(() => ann.undo()).toThrow(refused)
  expect(textsOf(ann)).toEqual(['One t', '..Two!'])
  const step = ann.undo()
  send(bob, { transaction: { ...step, intents: step.replicatedIntents! } })
  for (const one of [ann, bob]) expect(textsOf(one)).toEqual(['One t', '..Two'])
  // Undo now meets the refused change again. This further refusal must not use up the redo, which
  // still brings the '!' back.
  expect(() => ann.undo()).toThrow(refused)
  ann.redo()
  expect(textsOf(ann)).toEqual(['One t', '..Two!'])
})

test('undo leaves alone what others have written in other cells of the table', async () => {
  const { ann } = await openShared(['One'])
  ann.execute({ type: 'table.insert', at: at('p1', 3), rows: 2, columns: 2 })
  // Bob joins after the table is there, so his base contains it and both know the cells by the
  // same identifiers.
  const bob = await join(ann, 'bob')
  // Every paragraph but p1, so index 0 is the first cell and index 3 the last of the two by two
  // table.
  const cells = paragraphsOf(ann.getDocument()).flatMap(({ id }) => (id === 'p1' ? [] : [id]))
  const write = (to: WordEditorController, from: WordEditorController, cell: number, text: string) =>
    send(to, { transaction: from.execute(insert(cells[cell]!, 0, text)) })
  write(ann, bob, 0, 'Mine')
  write(bob, ann, 3, 'Yours')
  const step = bob.undo()
  expect(textsOf(bob).join('|')).toContain('|||Yours')
  send(ann, { transaction: { ...step, intents: step.replicatedIntents! } })
  expectSame(ann, bob)
  bob.redo()
  // The cell now reads 'Not Mine', written by both. Bob's undo takes 'Mine' out of it and leaves
  // 'Not '.
  write(bob, ann, 0, 'Not ')
  bob.undo()
  expect(textsOf(bob).join('|')).toContain('Not |||Yours')
})

test('paragraphs take the identifiers of all participants without a trace in the history', async () => {
  const { ann } = await openShared(['One', 'Two'])
  const assign = { type: 'paragraph.assignParaIds', previousBlockIds: ['p1'], paraIds: ['0000ABCD'] } as const
  // An editor can't give out identifiers by itself; the same command is accepted below when it
  // arrives as a remote transaction.
  expect(() => ann.execute(assign)).toThrow('Paragraph identity assignment is remote-only.')
  ann.execute(insert('p1', 3, '!'))
  // Clears the dirty mark left by the '!', so that a mark found later could come from nothing but
  // the assignment.
  ann.collaboration.noteStored()
  const { revision } = ann.getSnapshot()
  const events: string[] = []
  ann.subscribeView(({ type }) => events.push(type))
  ann.collaboration.applyRemoteTransaction({ id: 'ids', intents: [resolveWriteCapabilities(assign)] })
  const named = 'word-paragraph-0000ABCD'
  // The caret stood at 4, behind the inserted '!'. It keeps its offset and follows the paragraph
  // to its new identifier.
  expect(ann.getSelection()?.anchor).toEqual(at(named, 4))
  expect([ann.getSnapshot().dirty, ann.getRevision(), events]).toEqual([false, revision, ['system']])
  // The insertion was recorded under p1. Undo must still find the paragraph under its new name,
  // and must not bring the old name back.
  ann.undo()
  expect([textsOf(ann), ann.getDocument().blocks[0]!.id]).toEqual([['One', 'Two'], named])
})

/**
 * Gate options that a test may set, without the two that openLeased supplies. Blocks listed in
 * refuses are denied their lease, as if Bob held them.
 */
interface Service extends Omit<EditLeaseOptions, 'adapter' | 'onTransactionReady'> {
  readonly refuses?: readonly string[]
}

/** An editor behind a gate whose leases are granted at once, unless they are refused. */
async function openLeased(texts: readonly string[], { refuses = [], ...options }: Service = {}) {
  const { ann, bob } = await openShared(texts)
  const ready: ReadyTransaction[] = []
  const rollbacks: LeaseRollback[] = []
  const released: string[] = []
  let leases = 0
  const gate = new EditLeaseGate(ann, {
    // Stands before the options, so a test can put its own handler in place of it; rollbacks then
    // stays empty.
    onRollback: (rollback) => rollbacks.push(rollback),
    ...options,
    // Collects what the gate lets through, in order. Nothing is sent on to Bob or acknowledged
    // unless the test does so.
    onTransactionReady: (one) => ready.push(one),
    adapter: {
      acquire: async ({ blockIds, exclusive }) =>
        blockIds.some((id) => refuses.includes(id))
          ? { granted: false, holder: 'Bob', blockIds }
          : { leaseId: `lease-${++leases}`, blockIds, exclusive, expiresAt: Date.now() + 60_000 },
      renew: async () => undefined,
      release: async (leaseId) => void released.push(leaseId),
    },
  })
  return { ann, bob, gate, ready, rollbacks, released }
}

/**
 * A timer fires after the promise callbacks that are already queued, so leases granted or denied
 * at once have taken effect by then.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve))

test('changes are sent in order once they are leased, and taken back when refused', async () => {
  const { ann, gate, ready, rollbacks } = await openLeased(['One', 'Two', 'Three'], { refuses: ['p2'] })
  ann.execute(insert('p1', 0, 'a'))
  ann.execute(insert('p2', 0, 'b'))
  ann.execute(insert('p3', 0, 'c'))
  // Edits show in the editor straight away, but none is ready to send before its lease is granted.
  expect([ready.length, textsOf(ann)]).toEqual([0, ['aOne', 'bTwo', 'cThree']])
  await settle()
  // Only the edit of p2 is taken back. The later one in p3 stays, although it was made on top of
  // it.
  expect(textsOf(ann)).toEqual(['aOne', 'Two', 'cThree'])
  expect(ready.map(({ blockIds }) => blockIds)).toEqual([['p1'], ['p3']])
  expect(rollbacks).toMatchObject([{ reason: 'denied', holder: 'Bob', transactionIds: [expect.any(String)] }])
  // After the refusal the gate knows that p2 is held and stops the edit at once, until the remote
  // holds are cleared.
  expect(() => ann.execute(insert('p2', 0, 'b'))).toThrow('Another participant is editing this paragraph.')
  gate.setRemoteHolds([])
  expect([gate.canEdit('p2'), gate.holderOf('p2')]).toEqual([true, undefined])
  // Two undos are enough for the two edits that remain, so the refused one has left no step
  // behind.
  ann.undo()
  ann.undo()
  expect(textsOf(ann)).toEqual(['One', 'Two', 'Three'])
  await gate.dispose()
})

test('who changes the margins and types on gives the whole document back', async () => {
  const { ann, gate, ready, released } = await openLeased(['One', 'Two'])
  ann.execute({ type: 'section.format', sectionId: ann.getDocument().sections[0]!.id, format: { marginTop: 40 } })
  await settle()
  ann.execute(insert('p1', 0, 'a'))
  const [switched, typed] = ready.map(({ transaction }) => transaction.id)
  gate.acknowledge(switched!)
  // The margin change is acknowledged, but 'a' was typed under the same lease and is still on its
  // way. The lease must stay until that is through as well.
  expect([released, gate.canEdit('p2')]).toEqual([[], true])
  ann.execute(insert('p1', 1, 'b'))
  await settle()
  // The third change is ready, and the gate now holds p1 instead of the whole document.
  expect([ready.length, gate.heldBlockIds]).toEqual([3, ['p1']])
  gate.acknowledge(typed!)
  // With 'a' acknowledged, the first lease goes back. 'b' still waits for its answer, so the gate
  // has something pending.
  expect([released, gate.hasPendingTransactions]).toEqual([['lease-1'], true])
})

test('undoing waits for its lease and then happens by itself', async () => {
  const { ann, gate } = await openLeased(['One', 'Two'])
  ann.execute(insert('p1', 0, 'a'))
  await settle()
  gate.acknowledge(ann.getSnapshot().semanticLog[0]!.transactionId)
  // Gives the lease back now that the insertion is acknowledged. Without this, the undo could go
  // ahead under the old one.
  gate.releaseIdle()
  // The call throws and leaves the text alone, but it also asks for the lease. Once that is
  // granted, the undo runs without a second call.
  expect(() => ann.undo()).toThrow('Undo waits for the lease')
  expect(textsOf(ann)[0]).toBe('aOne')
  await settle()
  expect(textsOf(ann)[0]).toBe('One')
})

test('a change takes the author and time that the service gives it, in every state that can come back', async () => {
  const { ann, gate } = await openLeased(['One'])
  ann.execute({ type: 'tracking.set', enabled: true })
  const typed = ann.execute(insert('p1', 0, 'a'), { timestamp: 1000 })
  // Eight seconds after the first letter, so that it is a step of its own and can be undone while
  // 'a' stays.
  ann.execute(insert('p1', 1, 'b'), { timestamp: 9000 })
  await settle()
  // Replaces the author and the local time 1000 of the first change. The second isn't acknowledged
  // and gets nothing from this.
  gate.acknowledge(typed.id, { actorId: 'server-ann', actorName: 'Ann Lee', timestamp: 5000 })
  const marks = () => ann.getDocument().revisions.map(({ author, date }) => [author, Date.parse(date!)])
  expect(marks()).toContainEqual(['server-ann', 5000])
  expect(ann.getDocument().authorIdentities).toContainEqual({
    actorId: 'server-ann',
    names: [{ name: 'Ann Lee', since: 5000 }],
  })
  // Goes back to the state before 'b', which was recorded before the service answered. The mark of
  // 'a' has to carry the new author and time there too.
  ann.undo()
  expect(marks()).toEqual([['server-ann', 5000]])
})

test('whoever joins late catches up', async () => {
  const { ann } = await openShared(['One'])
  // Taken before the two changes, so that the late editor has to replay both.
  const base = ann.collaboration.exportCollaborationState()
  const accepted = [insert('p1', 3, '!'), { type: 'paragraph.split', at: at('p1', 1) } as const].map((command) =>
    ann.execute(command),
  )
  const late = createWordEditorController()
  await late.collaboration.loadCollaborationBase(base)
  // Order matters: the first change makes 'One!' and the second splits it into 'O' and 'ne!'. The
  // result is the number of changes replayed.
  expect(await late.collaboration.replayAcceptedTransactions(accepted)).toBe(2)
  expectSame(ann, late)
})

test('undo isn’t hindered by what only follows from others’ changes', async () => {
  const { ann, bob } = await openShared(['One', 'Two', 'Three'])
  const format: DocxCommand = {
    type: 'paragraph.format',
    blockIds: ['p1', 'p2', 'p3'],
    format: { listType: 'decimal' },
  }
  send(bob, { transaction: ann.execute(format) })
  send(bob, { transaction: ann.execute(insert('p3', 5, '!')) })
  // Adds a fourth list item, so the marker of p3 goes from '3.' to '4.' though nobody touched that
  // paragraph. Such a derived change must not count as a conflict when Ann takes back her '!'
  // there.
  send(ann, { transaction: bob.execute({ type: 'paragraph.split', at: at('p1', 1) }) })
  const labels = (editor: WordEditorController) =>
    editor.getDocument().blocks.map((block) => (block.type === 'paragraph' ? block.numbering?.marker : undefined))
  expect(labels(ann)).toEqual(['1.', '2.', '3.', '4.'])
  const step = ann.undo()
  send(bob, { transaction: { ...step, intents: step.replicatedIntents! } })
  for (const editor of [ann, bob]) {
    expect(textsOf(editor)).toEqual(['O', 'ne', 'Two', 'Three'])
    expect(labels(editor)).toEqual(['1.', '2.', '3.', '4.'])
  }
})

test('a caret whose paragraph somebody deletes goes to the next one', async () => {
  const { ann, bob } = await openShared(['One', 'Two', 'Three'])
  bob.execute(caret('p2', 1))
  send(bob, { transaction: ann.execute({ type: 'paragraph.delete', blockIds: ['p2'] }) })
  // The old offset 1 is dropped with its paragraph; the caret lands at the start of p3.
  expect(bob.getSelection()?.focus).toEqual(at('p3', 0))
})
