/*
 * Runs joinDocxSession against real editor controllers, with the test itself in the place of the
 * co-authoring service. The join helper loads the document, joins it, and collects in arrays
 * whatever the binding reports, so the tests can assert on them. Edits go in through write, and
 * what comes out is carried by hand to the other editor, acknowledged or rejected. A transaction
 * is handed over only once the promise of its lease has resolved, so the tests poll for it.
 */
import { expect, test } from 'vitest'
import { body, openDocument } from '../../kernels/docx/document.fixture'
import { paragraphsOf, paraIdOfBlockId } from '@/word/model'
import { createWordEditorController, type LeaseRollback, type RemoteTransaction } from '@/word/session'
import { type DocxJoinOptions, joinDocxSession } from './index'

/**
 * Each editor loads these same bytes, so a paragraph id read in one names the same paragraph in
 * another.
 */
const source = openDocument(body('The harbour', 'The ships')).save()

/** An editor whose transactions the test carries. */
async function join(participantId: string, paraIds: DocxJoinOptions['paraIds'] = {}) {
  const controller = createWordEditorController()
  await controller.loadView(source.slice())
  const sent: RemoteTransaction[] = []
  const rollbacks: LeaseRollback[] = []
  const released: string[] = []
  const people: unknown[] = []
  const leases: DocxJoinOptions['leases'] = {
    adapter: {
      // Grants at once exactly what was asked for, and Infinity keeps the lease from running out
      // during a test.
      acquire: (wanted) => Promise.resolve({ leaseId: `${participantId}-lease`, ...wanted, expiresAt: Infinity }),
      renew: () => Promise.resolve(undefined),
      release: (id) => Promise.resolve(released.push(id)),
    },
    onTransactionReady: ({ transaction }) => sent.push(transaction),
    onRollback: (rollback) => rollbacks.push(rollback),
  }
  const options = { siteId: `${participantId}-site`, participantId, paraIds, leases }
  // Each report is appended, not put in place of the last, so the list also shows how often the
  // binding reported.
  const binding = joinDocxSession(controller, options, (list) => people.push(...list))
  const write = (paragraph: number, text: string) => {
    const { id } = paragraphsOf(controller.getDocument())[paragraph]!
    controller.execute({ type: 'text.insert', at: { blockId: id, offset: 0 }, text })
  }
  return { controller, binding, sent, rollbacks, released, people, write }
}

test('a host carries transactions between editors by itself', async () => {
  const [ann, bob] = [await join('ann'), await join('bob')]
  ann.write(0, 'In ')
  // The edit is in the document already, but its lease is still being answered: nothing sent, one
  // change pending.
  expect([ann.sent.length, ann.binding.hasPendingTransactions]).toEqual([0, true])
  await expect.poll(() => ann.sent.length).toBe(1)
  const [transaction] = ann.sent
  // The round trip through JSON shows that a transaction survives being sent as text.
  bob.binding.applyRemoteTransaction(JSON.parse(JSON.stringify(transaction)) as RemoteTransaction)
  ann.binding.acknowledge(transaction!.id, { actorName: 'Ann' })
  expect(ann.binding.hasPendingTransactions).toBe(false)
  expect(bob.controller.getPlainText()).toBe(ann.controller.getPlainText())
  expect(bob.controller.getPlainText()).toContain('In The harbour')

  // Whatever others hold can't be changed, and what the service refuses is taken back.
  const [first, second] = paragraphsOf(bob.controller.getDocument())
  // Only a scope is given; the binding derives the held block id from it.
  bob.binding.setPresence([{ participantId: 'ann', displayName: 'Ann', heldScopes: [`doc/block:${first!.id}`] }])
  expect([first, second].map((paragraph) => bob.binding.canEdit(paragraph!.id))).toEqual([false, true])
  expect(() => bob.write(0, 'No ')).toThrow('Another participant is editing this paragraph.')
  expect(bob.people).toMatchObject([{ participantId: 'ann', heldBlockIds: [first!.id] }])
  bob.write(1, 'All ')
  await expect.poll(() => bob.sent.length).toBe(1)
  bob.binding.reject(bob.sent[0]!.id, { refusal: 'out-of-range' })
  expect([bob.controller.getPlainText().includes('All'), bob.rollbacks[0]?.refusal]).toEqual([false, 'out-of-range'])
})

test('who leaves gives the leases back, and nothing more can be done', async () => {
  const [ann, bob] = [await join('ann'), await join('bob')]
  for (const one of [ann, bob]) {
    // Neither change is acknowledged, which is what makes the two ways of ending differ: leave
    // keeps the text and releases the lease, abandon does the reverse.
    one.write(0, 'In ')
    await expect.poll(() => one.sent.length).toBe(1)
  }
  await ann.binding.leave()
  await bob.binding.abandon()
  expect([ann.released, bob.released]).toEqual([['ann-lease'], []])
  expect([ann, bob].map(({ controller }) => controller.getPlainText().includes('In The'))).toEqual([true, false])
  expect(() => ann.binding.endHistory()).toThrow('The co-authoring session has ended.')
  // Unlike endHistory, canEdit answers after the end instead of throwing.
  expect(ann.binding.canEdit('none')).toBe(false)
})

test('new paragraphs never take an identifier that one of the document has', async () => {
  const [first, second] = paragraphsOf((await join('ann')).controller.getDocument())
  // The segment begins at the second paragraph's own number, so the first identifier on offer is
  // already taken.
  const segments = [{ start: parseInt(paraIdOfBlockId(second!.id)!, 16), count: 9 }]
  const { controller } = await join('bob', { segments })
  controller.execute({ type: 'paragraph.split', at: { blockId: first!.id, offset: 3 } })
  // Splitting makes three paragraphs; a reused identifier would leave only two in the set.
  expect(new Set(paragraphsOf(controller.getDocument()).map(({ id }) => id)).size).toBe(3)
})
