/*
 * Checks that several people can edit one vsdx drawing at once and end with the same content, each
 * with an undo history of their own. Tests open equal kernel sessions, join them to an in-process
 * TestService through DrawingCoauthoringSession, edit, and then compare what the sessions show. An
 * edit changes the author's own session first and reaches the others through the service, so tests
 * settle or poll before they look at somebody else's copy. Disconnecting a person, editing on both
 * sides and reconnecting is how conflicts are made. Helpers at the top build the drawing and the
 * people, and a seeded generator drives the random test.
 */
import { expect, test } from 'vitest'
import { CoauthoringRefusedError } from '../../core/collaboration'
import { TestService } from '../../core/collaboration/service.fixture'
import { OfficeKernelError, OfficeKernelInstance } from '../../core/kernels'
import { createKernel } from '../../kernels/vsdx'
import type {
  VsdxAction,
  VsdxConnector,
  VsdxElement,
  VsdxElementChanges,
  VsdxImage,
  VsdxPage,
  VsdxShape,
} from '../model'
import { VsdxKernelEditorSession } from '../session'
import {
  connectionOf,
  type DrawingCoauthoringOptions,
  DrawingCoauthoringSession,
  type DrawingTransaction,
} from './index'

/**
 * A linear congruential generator, so that a seed which fails can be run again with the same
 * rolls. The `>>> 0` keeps the state within 0 to 2^32 - 1, and so the result is a whole number
 * from 0 up to, but not including, `below`. With seed 1 the first state is 1103527590, about 0.257
 * of the range, so `roll(10)` gives 2 and `roll(3)` gives 0.
 */
function dice(seed: number): (below: number) => number {
  let state = seed
  return (below) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0
    return Math.floor((state / 2 ** 32) * below)
  }
}

/**
 * The number sets id, source id and x together, so expected positions can be worked out from it:
 * shape 1 stands at x 50, shape 2 at x 100, all at y 100. `fields` is spread last and wins over
 * these defaults.
 */
const shape = (number: number, fields: Partial<VsdxShape> = {}): VsdxShape => ({
  id: `shape-${number}`,
  sourceShapeId: number,
  kind: 'shape',
  shapeType: 'rect',
  x: number * 50,
  y: 100,
  width: 100,
  height: 50,
  zIndex: 0,
  ...fields,
})

const comment = { id: 'comment-1', author: 'Ann', createdAt: '2026-01-01T00:00:00Z', text: 'Why?' }
/**
 * Source ids 1 to 6 are used once each over both pages, since connectors name their ends by source
 * id. Shape 2 has the comment and shape 3 is the group with members 4 and 5; many tests rely on
 * these places in the list, such as `elements[1]` for shape 2.
 */
const base: readonly VsdxPage[] = [
  {
    id: 0,
    name: 'One',
    width: 1000,
    height: 800,
    elements: [
      shape(1),
      { ...shape(2, { comments: [comment] }), zIndex: 1 },
      { ...shape(3, { children: [shape(4), shape(5)] }), zIndex: 2 },
    ],
  },
  { id: 1, name: 'Two', width: 1000, height: 800, elements: [shape(6)] },
]

/**
 * Each call makes a kernel and session of its own, with the same blank bytes and the same `base`
 * pages. People must start from equal content, because only changes travel between them.
 */
function open() {
  const kernel = OfficeKernelInstance.from(createKernel)
  const { bytes } = kernel.request<{ bytes: number[] }>({ op: 'createBlank' })
  return VsdxKernelEditorSession.open(kernel, Uint8Array.from(bytes), base)
}

/**
 * Joins at revision 0, so somebody who joins after others have worked still has to take in all
 * that the service has logged. Options that are given replace the default as a whole: `{}` or `{
 * onError }` no longer contains `leaseIdleMs: 0` and leaves the idle time to the session.
 */
function join(service: TestService, name: string, options: DrawingCoauthoringOptions = { leaseIdleMs: 0 }) {
  const { session } = open()
  const client = new DrawingCoauthoringSession(session, service.join(name, { baseRevision: 0 }), options)
  return { name, session, client }
}

/**
 * The trip through JSON gives a snapshot that later edits can't change, and drops properties that
 * are undefined, so that a missing field and an undefined one compare as equal.
 */
const contentOf = (session: VsdxKernelEditorSession) => JSON.parse(JSON.stringify(session.peekPages())) as VsdxPage[]

/**
 * Makes one random action from what the session shows at this moment. The rolls inside the list
 * are made for all choices before one is taken, so how many numbers are used up depends on the
 * drawing and not on the choice.
 */
function randomActions(session: VsdxKernelEditorSession, roll: (below: number) => number): readonly VsdxAction[] {
  const pages = session.peekPages()
  const page = pages[roll(pages.length)]!
  const pageId = page.id
  const { elements } = page
  const some = elements.filter(() => roll(3) === 0).map(({ id }) => id)
  // When the dice leave out everything, the first element is taken. On an empty page the list
  // stays empty and `elementId` becomes 'none', which gives an action that can be refused; the
  // caller has to expect that.
  const elementIds = some.length > 0 ? some : elements.slice(0, 1).map(({ id }) => id)
  const elementId = elementIds[0] ?? 'none'
  const sourceShapeId = session.nextSourceShapeId()
  const added = shape(0, { id: `shape-new${sourceShapeId}`, sourceShapeId, x: roll(500) })
  const target = pages[roll(pages.length)]!.id
  // An action listed twice comes up twice as often: adding has 2 chances in 14, or 2 in 15 once
  // `page.delete` is there too. Deleting is offered only with more than two pages, so that a
  // person never removes the last ones from their own copy.
  const choices: readonly VsdxAction[] = [
    { type: 'element.add', pageId, element: added },
    { type: 'element.add', pageId, element: added },
    { type: 'element.update', pageId, elementId, changes: { text: `Text ${roll(50)}` } },
    { type: 'element.update', pageId, elementId, changes: { fill: '#ff0000' } },
    { type: 'elements.move', pageId, elementIds, dx: roll(20) - 10, dy: 5 },
    { type: 'elements.arrange', pageId, elementIds, mode: roll(2) ? 'bringToFront' : 'sendBackward' },
    { type: 'elements.group', pageId, elementIds },
    { type: 'elements.ungroup', pageId, elementIds },
    { type: 'elements.duplicate', pageId, elementIds },
    { type: 'elements.delete', pageId, elementIds },
    { type: 'elements.move-to-page', pageId, elementIds, targetPageId: target },
    { type: 'page.update', pageId, changes: { name: `Name ${roll(1000)}` } },
    { type: 'page.move', pageId, index: roll(pages.length) },
    {
      type: 'page.add',
      page: { id: session.nextPageId(), name: `New ${roll(1000)}`, width: 9, height: 9, elements: [] },
    },
    ...(pages.length > 2 ? [{ type: 'page.delete', pageId } as const] : []),
  ]
  return [choices[roll(choices.length)]!]
}

test('a drawing that was shared before takes new things, though another service counts from the same number', async () => {
  // The session is replaced at the end of each round by one opened from its saved bytes. The
  // second round thus brings a drawing with the ids of the first to a new service that knows
  // nothing of them.
  let { session } = open()
  for (const day of [1, 2]) {
    const client = new DrawingCoauthoringSession(session, new TestService({ format: 'vsdx' }).join('ann'))
    const element = shape(day * 10, { sourceShapeId: session.nextSourceShapeId() })
    const page = { id: session.nextPageId(), name: `Day ${day}`, width: 9, height: 9, elements: [] }
    // Both edits are made before either is answered, so the second must also be fine while the
    // first is still on its way.
    const made = [client.edit([{ type: 'element.add', pageId: 0, element }]), client.edit([{ type: 'page.add', page }])]
    expect(await Promise.all(made.map(({ done }) => done))).toMatchObject(Array(2).fill({ status: 'acknowledged' }))
    ;({ session } = VsdxKernelEditorSession.open(OfficeKernelInstance.from(createKernel), session.saveBytes()))
  }
})

// Every row is an argument list, so the outer brackets are taken off: the values of `intents` are
// a plain string, a list with null, and a list with an action that lacks its page and element.
test.each([['no list'], [[null]], [[{ type: 'element.add' }]]])(
  'a change that can’t be read, %j, is left out, and all goes on',
  async (intents) => {
    const service = new TestService({ format: 'vsdx' })
    const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
    const transaction = { id: 'damaged', intents, baseRevision: 0 }
    const submission = { transaction, transactionId: 'damaged', scopes: [], blockIds: [], exclusive: false }
    // Eve submits straight through the adapter, without a session that would build a proper
    // transaction. This puts the damaged one into the service as it stands, and `as never` gets it
    // past the types.
    await service.join('eve', { baseRevision: 0 }).submit({ ...submission, baseRevision: 0 } as never)
    // This edit comes after the damaged one. Its name can reach Bob only if his session went on
    // past what it could not read.
    await ann.client.edit([{ type: 'page.update', pageId: 0, changes: { name: 'after it' } }]).done
    // Awaiting `done` tells only that Ann's edit was answered, not that Bob has received it, hence
    // the polling.
    await expect.poll(() => contentOf(bob.session)).toEqual(contentOf(ann.session))
    expect(contentOf(bob.session)[0]!.name).toBe('after it')
  },
)

test.each<VsdxAction>([
  { type: 'element.update', pageId: 0, elementId: 'shape-2', changes: { text: 'Theirs' } },
  { type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx: 300, dy: 0 },
  { type: 'elements.delete', pageId: 0, elementIds: ['shape-2'] },
])('a copy of a shape has what was to be copied, also with another one’s $type meanwhile', async (theirs) => {
  const service = new TestService({ format: 'vsdx' })
  const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
  await service.settle(ann, bob)
  // Ann makes her copy while she is cut off, so the service hears of it only after Bob has
  // changed, moved or deleted the original.
  service.disconnect('ann')
  void ann.client.edit([{ type: 'elements.duplicate', pageId: 0, elementIds: ['shape-2'] }])
  // The copy is the topmost element and so the last in the list. Its id and x are kept from Ann's
  // own view, to find it at Bob's and to see that it did not shift.
  const { id: elementId, x } = contentOf(ann.session)[0]!.elements.at(-1)!
  void ann.client.edit([{ type: 'element.update', pageId: 0, elementId, changes: { fill: '#ff0000' } }])
  await bob.client.edit([theirs]).done
  service.reconnect('ann')
  await service.settle(ann, bob)
  const copy = contentOf(bob.session)[0]!.elements.find(({ id }) => id === elementId)
  // Bob's move takes the original from x 100 to 400, yet the copy must stay where Ann saw it. Its
  // comment must be there even when the original is gone.
  expect(copy).toMatchObject({ x, fill: '#ff0000', comments: [{ text: 'Why?' }] })
  // Shape 2 had no text when it was copied, so Bob's 'Theirs' must not show up in the copy.
  expect(copy).not.toHaveProperty('text')
  expect(contentOf(ann.session)).toEqual(contentOf(bob.session))
})

// Three people edit, undo, lose the line and come back in an order that the seed decides. What
// counts is not which drawing comes out but that all get the same one, somebody who joins at the
// end included.
test.each([1, 2, 3, 4, 5, 6])('three people end with the same drawing (%i)', async (seed) => {
  const roll = dice(seed)
  const service = new TestService({
    format: 'vsdx',
    // What somebody held who lost the line keeps the others waiting for so long.
    leaseMs: 2000,
    // The service draws from the same dice, as a fraction from 0 up to but not including 1, so the
    // seed governs its choices as well.
    random: () => roll(2 ** 30) / 2 ** 30,
  })
  const errors: unknown[] = []
  const onError = (error: unknown) => errors.push(error)
  // Odd seeds run with `leaseIdleMs: 0` and even ones with the session's own idle time. For an
  // even seed `seed % 2 && …` is 0, and spreading 0 adds nothing.
  const people = ['ann', 'bob', 'cid'].map((name) =>
    join(service, name, { onError, ...(seed % 2 && { leaseIdleMs: 0 }) }),
  )
  const away = new Set<string>()
  // Counts only undos and redos that went through. In `(session.undo(), 1)` a throw leaves before
  // the addition happens.
  let steps = 0
  for (let step = 0; step < 150; step++) {
    const { name, session } = people[roll(3)]!
    try {
      if (roll(6) === 0 && session.canUndo) steps += (session.undo(), 1)
      else if (roll(6) === 0 && session.canRedo) steps += (session.redo(), 1)
      else if (roll(3) > 0) session.transact(randomActions(session, roll))
    } catch (error) {
      // Some pages have nothing that could be changed.
      if (!(error instanceof CoauthoringRefusedError || error instanceof OfficeKernelError)) throw error
    }
    // Between two edits the service moves on by 0 to 5 steps, so that edits meet messages that are
    // half delivered. The awaited promise lets handlers run after each step.
    for (let moves = roll(6); moves > 0; moves--) {
      service.step()
      await Promise.resolve()
    }
    // A person goes away with 1 chance in 20. In half of these cases their leases run out at once,
    // so others may take over what they held before they return.
    if (roll(20) === 0 && !away.has(name)) {
      service.disconnect(name)
      away.add(name)
      if (roll(2)) service.expireLeases()
    } else if (away.has(name) && roll(3) === 0) {
      service.reconnect(name)
      away.delete(name)
    }
    // Now and then a real timer turn is given, since awaiting a resolved promise lets no
    // `setTimeout` callback run.
    if (roll(4) === 0) await new Promise((resolve) => setTimeout(resolve))
  }
  // Everybody must be back before settling, or those still away could not send what they have
  // waiting nor hear of the rest.
  for (const name of away) service.reconnect(name)
  await service.settle(...people)
  // Somebody who took no part builds the drawing from the service's log alone. Comparing the
  // others with this one shows that editing live, with all its conflicts and returns, comes to the
  // same as replaying.
  const late = join(service, 'late')
  await service.settle()
  for (const { session, client } of people) {
    expect([client.pending, client.revision]).toEqual([0, service.revision])
    expect(contentOf(session)).toEqual(contentOf(late.session))
  }
  // Without this a run in which nearly everything was refused would pass, as untouched drawings
  // are equal too.
  expect([service.revision > 10, steps > 0]).toEqual([true, true])
  // A copy of something that somebody deletes meanwhile is left out by everybody.
  expect(errors.filter((error) => (error as OfficeKernelError).code !== 'UnknownElement')).toEqual([])
})

// The moved shapes are the two ends of one connector, so edits to different shapes still meet in
// the line between them.
test('people who draw on one page at the same time are all heard, also when an answer gets lost', async () => {
  const service = new TestService({ format: 'vsdx' })
  const people = ['ann', 'bob', 'cid'].map((name) => {
    const { session } = open()
    const adapter = service.join<DrawingTransaction>(name, { baseRevision: 0 })
    let isFirst = name === 'ann'
    // The real service answers first and the error is thrown afterwards. The service therefore
    // believes that Ann holds the lease while her session was told that the request failed.
    const acquire: typeof adapter.leases.acquire = async (request) => {
      const answer = await adapter.leases.acquire(request)
      // The comma expression clears the flag before the error is thrown, so only Ann's first
      // request fails and the next one gets its answer.
      if (isFirst) throw ((isFirst = false), new Error('The answer was lost'))
      return answer
    }
    const client = new DrawingCoauthoringSession(session, { ...adapter, leases: { ...adapter.leases, acquire } })
    return { name, session, client }
  })
  const [ann, bob, cid] = people
  const line = { id: 'line', sourceShapeId: -3, kind: 'connector', connectorType: 'straight', path: '' }
  const element = { ...line, x: 0, y: 0, width: 9, height: 9, zIndex: 9, fromShapeId: 1, toShapeId: 2 } as VsdxElement
  await ann!.client.edit([{ type: 'element.add', pageId: 0, element }]).done
  await service.settle(...people)
  const move = (id: string): VsdxAction => ({ type: 'elements.move', pageId: 0, elementIds: [id], dx: 10, dy: 30 })
  const outcomes = await Promise.all([
    ann!.client.edit([move('shape-1')]).done,
    bob!.client.edit([move('shape-2')]).done,
    cid!.client.edit([{ type: 'element.add', pageId: 0, element: shape(90, { sourceShapeId: -90 }) }]).done,
    cid!.client.edit([{ type: 'element.update', pageId: 0, elementId: 'shape-3', changes: { text: 'Harbour' } }]).done,
  ])
  expect(outcomes.map(({ status }) => status)).toEqual(Array(4).fill('acknowledged'))
  await service.settle(...people)
  const [first] = contentOf(bob!.session)
  const heights = new Map(first!.elements.map(({ id, y }) => [id, y]))
  // Both moves go 30 down from y 100, which gives 130 for shapes 1 and 2. Shape 3 only got a text
  // and stays at 100.
  expect(['shape-1', 'shape-2', 'shape-3'].map((id) => heights.get(id))).toEqual([130, 130, 100])
  // Comparing the whole page includes the connector, whose way depends on both moves.
  for (const { session } of people) expect(contentOf(session)[0]).toEqual(first)
  // The lease whose answer was lost must be given back too, or it would keep others out of that
  // part of the drawing.
  await expect.poll(() => service.leaseCount).toBe(0)
})

test('letters of a shape are typed and formatted by several people at once', async () => {
  // Nothing is on its way until the test says so.
  const service = new TestService({ format: 'vsdx', random: () => 0 })
  const [ann, bob, cid] = ['ann', 'bob', 'cid'].map((name) => join(service, name, {}))
  // `typeof ann & object` takes undefined out of the type, because names destructured from a
  // mapped array may be undefined for the compiler.
  const update = ({ client }: typeof ann & object, changes: VsdxElementChanges) =>
    client.edit([{ type: 'element.update', pageId: 0, elementId: 'shape-1', changes }]).done
  void update(ann!, { text: 'Old ships' })
  await service.settle()
  // All three start from 'Old ships' and know nothing of each other: Ann adds letters at the end,
  // Bob makes 'ships' bold and Cid makes 'Old' italic. Neither Bob's nor Cid's runs contain Ann's
  // new words, so taking their text as a whole would lose them.
  const outcomes = [
    update(ann!, { text: 'Old ships from here' }),
    update(bob!, { textRuns: [{ text: 'Old ' }, { text: 'ships', format: { bold: true } }] }),
    update(cid!, { textRuns: [{ text: 'Old', format: { italic: true } }, { text: ' ships' }] }),
  ]
  await service.settle()
  expect((await Promise.all(outcomes)).map(({ status }) => status)).toEqual(outcomes.map(() => 'acknowledged'))
  for (const { session } of [ann!, bob!, cid!]) {
    const { text, textRuns } = session.peekPages()[0]!.elements[0] as VsdxShape
    // Writes the formatted runs as one string, so that the check does not depend on where runs are
    // split: two neighbouring bold runs would still differ from one, but plain runs join without a
    // trace. A run that is bold and italic shows as bold.
    const marked = textRuns!.map((run) =>
      run.format?.bold ? `*${run.text}*` : run.format?.italic ? `_${run.text}_` : run.text,
    )
    expect([text, marked.join('')]).toEqual(['Old ships from here', '_Old_ *ships* from here'])
  }
})

test('two people comment on one shape, and fill in its data, at the same time', async () => {
  const service = new TestService({ format: 'vsdx' })
  const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
  const at = { pageId: 0, elementId: 'shape-2' }
  const results = [ann, bob].flatMap(({ name, client }) => {
    const field = { name, label: name, type: 'string', value: 'yes' } as const
    // Both comments carry the id 'comment-2', as two people who count on from the same drawing
    // would have it. Neither may replace the other.
    return [
      client.edit([{ type: 'comment.add', ...at, comment: { ...comment, id: 'comment-2', text: name } }]).done,
      client.edit([{ type: 'shape-data.set', ...at, field }]).done,
    ]
  })
  await service.settle(ann, bob)
  expect((await Promise.all(results)).map(({ status }) => status)).toEqual(Array(4).fill('acknowledged'))
  for (const { session } of [ann, bob]) {
    const { comments, shapeData } = contentOf(session)[0]!.elements[1] as VsdxShape
    // The order counts here: the older comment first, then Ann's and Bob's, and the same at both.
    expect(comments!.map(({ text }) => text)).toEqual(['Why?', 'ann', 'bob'])
    expect(Object.keys(shapeData!)).toEqual(['ann', 'bob'])
  }
})

// An update of a group carries its whole list of children, so each of the three sends the other
// member as they last saw it. Only what a person really changed may win.
test('people change different members of one group at once', async () => {
  const service = new TestService({ format: 'vsdx', random: () => 0 })
  const people = ['ann', 'bob', 'cid'].map((name) => join(service, name, {}))
  const outcomes = people.map(({ session, client }, index) => {
    const { children } = session.peekPages()[0]!.elements[2] as VsdxShape
    const [id, changes] = [
      ['shape-4', { text: 'Chair' }],
      ['shape-5', { text: 'Treasurer' }],
      ['shape-5', { fill: '#ff0000' }],
    ][index] as [string, object]
    // For Bob and Cid this gives two versions of shape 5, one with a new text and one with a new
    // fill. The shape must end with both.
    const next = children!.map((child) => (child.id === id ? ({ ...child, ...changes } as VsdxElement) : child))
    return client.edit([{ type: 'element.update', pageId: 0, elementId: 'shape-3', changes: { children: next } }]).done
  })
  await service.settle()
  expect((await Promise.all(outcomes)).map(({ status }) => status)).toEqual(outcomes.map(() => 'acknowledged'))
  for (const { session } of people) {
    const [chair, treasurer] = (session.peekPages()[0]!.elements[2] as VsdxShape).children as VsdxShape[]
    expect([chair!.text, treasurer!.text, treasurer!.fill]).toEqual(['Chair', 'Treasurer', '#ff0000'])
  }
})

// Moves are kept as distances here, not as places: shape 2 begins at (100, 100), goes 200 down
// with Ann's move and by (30, 10) with Bob's, and ends at (130, 310).
test('a shape that somebody moves while another one moves all around it goes both ways', async () => {
  const service = new TestService({ format: 'vsdx', random: () => 0 })
  const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
  const move = ({ client }: typeof ann, elementIds: readonly string[], dx: number, dy: number) =>
    client.edit([{ type: 'elements.move', pageId: 0, elementIds, dx, dy }]).done
  const placeOf = ({ session }: typeof ann) => contentOf(session)[0]!.elements.map(({ x, y }) => [x, y])
  const both = [move(ann, ['shape-1', 'shape-2'], 0, 200), move(bob, ['shape-2'], 30, 10)]
  await service.settle(ann, bob)
  expect((await Promise.all(both)).map(({ status }) => status)).toEqual(['acknowledged', 'acknowledged'])
  for (const person of [ann, bob])
    expect(placeOf(person).slice(0, 2)).toEqual([
      [50, 300],
      [130, 310],
    ])

  // What both wanted elsewhere goes where one of them has put it.
  const same = [move(ann, ['shape-1'], 0, -50), move(bob, ['shape-1'], 0, -50)]
  await service.settle(ann, bob)
  // One move is enough, from y 300 to 250; adding both up would give 200. The statuses are sorted
  // because the test leaves open whose move is the one that counts.
  expect((await Promise.all(same)).map(({ status }) => status).toSorted()).toEqual(['acknowledged', 'rejected'])
  for (const person of [ann, bob]) expect(placeOf(person)[0]).toEqual([50, 250])

  // Each takes back their own move, and leaves the other's.
  const around = { type: 'elements.move', pageId: 0, elementIds: ['shape-1', 'shape-2'], dx: 0, dy: 100 } as const
  // Shape 2 goes from (130, 310) by Ann's 100 down and Bob's 7 to the right to (137, 410). Ann's
  // undo takes off only her 100, which leaves (137, 310), and shape 1 returns to (50, 250).
  ann.session.transact([around])
  bob.session.transact([{ ...around, elementIds: ['shape-2'], dx: 7, dy: 0 }])
  await service.settle(ann, bob)
  ann.session.undo()
  await service.settle(ann, bob)
  for (const person of [ann, bob]) expect(placeOf(person).slice(0, 2).flat()).toEqual([50, 250, 137, 310])

  // A move goes on without what somebody else has deleted.
  service.disconnect('ann')
  const rest = move(ann, ['shape-1', 'shape-2'], 10, 0)
  bob.session.transact([{ type: 'elements.delete', pageId: 0, elementIds: ['shape-2'] }])
  await service.settle(bob)
  service.reconnect('ann')
  await service.settle(ann, bob)
  // The move was made for two shapes, of which one is gone by the time it arrives. It is still
  // accepted, and shape 1 goes from x 50 to 60.
  expect((await rest).status).toBe('acknowledged')
  for (const person of [ann, bob]) expect(placeOf(person)[0]).toEqual([60, 250])
})

// Sending and undoing are counted separately: several edits may share one revision at the service
// and still be taken back one at a time.
test('edits that wait for the answer to an earlier one travel together, and stay steps of their own', async () => {
  const service = new TestService({ format: 'vsdx', random: () => 0 })
  const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
  const write = (elementId: string, text: string) =>
    ann.session.transact([{ type: 'element.update', pageId: 0, elementId, changes: { text } }])
  const texts = () => contentOf(bob.session)[0]!.elements.map((element) => (element as VsdxShape).text ?? '')
  for (const text of ['H', 'Ha', 'Harb', 'Harbour']) write('shape-1', text)
  for (const text of ['M', 'Mill']) write('shape-2', text)
  await service.settle(ann)
  // Six writes were made, yet the service has counted a single revision. Bob sees the last text of
  // each shape and none of those in between.
  expect([service.revision, texts()]).toEqual([1, ['Harbour', 'Mill', '']])
  ann.session.undo()
  await service.settle(ann)
  // One undo goes from 'Mill' to 'M', the write before it, and not back to the empty shape that
  // the service knew before.
  expect(texts()).toEqual(['Harbour', 'M', ''])
  expect(contentOf(ann.session)).toEqual(contentOf(bob.session))
})

test('a line follows its shape that was moved, put back and moved again while there was no connection', async () => {
  const service = new TestService({ format: 'vsdx', random: () => 0 })
  const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
  const line = { id: 'line', sourceShapeId: -3, kind: 'connector', connectorType: 'straight', path: '' }
  const element = { ...line, x: 0, y: 0, width: 9, height: 9, zIndex: 9, fromShapeId: 1, toShapeId: 2 } as VsdxElement
  void bob.client.edit([{ type: 'element.add', pageId: 0, element }])
  await service.settle(ann, bob)
  service.disconnect('ann')
  // Moved, put back and moved again, shape 2 ends 200 to the right and 90 down, at (300, 190), as
  // after a single move.
  const move = () =>
    ann.session.transact([{ type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx: 200, dy: 90 }])
  move()
  ann.session.undo()
  move()
  // Taken while Ann is still cut off. What she sees must not change on reconnecting, so the line
  // must get the same way at Bob's as it had at hers.
  const wanted = contentOf(ann.session)
  service.reconnect('ann')
  await service.settle(ann, bob)
  expect(contentOf(ann.session)).toEqual(wanted)
  expect(contentOf(bob.session)).toEqual(wanted)
})

test('what is written in several shapes at once is one step, without those in which somebody else writes', async () => {
  const service = new TestService({ format: 'vsdx' })
  const [ann, bob] = [join(service, 'ann', {}), join(service, 'bob', {})]
  // `continuesStep` joins a write to the step before it, so that Ann's three writes are undone and
  // redone together.
  const write = ({ session }: typeof ann, elementId: string, text: string, continuesStep = false) =>
    session.transact([{ type: 'element.update', pageId: 0, elementId, changes: { text } }], { continuesStep })
  const texts = () => contentOf(bob.session)[0]!.elements.map((element) => (element as VsdxShape).text)
  service.disconnect('ann')
  write(ann, 'shape-1', 'Quay')
  write(ann, 'shape-2', 'Quay', true)
  write(ann, 'shape-3', 'Quay', true)
  // Bob's text for shape 1 reaches the service while Ann is away, so hers comes too late there.
  // The other two shapes of her step must go through all the same.
  write(bob, 'shape-1', 'Harbour')
  await service.settle(bob)
  service.reconnect('ann')
  await service.settle(ann, bob)
  expect(texts()).toEqual(['Harbour', 'Quay', 'Quay'])
  const steps = [() => ann.session.undo(), () => ann.session.redo()]
  // The first round undoes and expects no text, the second redoes and expects 'Quay'. Shape 1
  // keeps 'Harbour' both times, because Ann's part there never took effect and is not in her step
  // any more.
  for (const [index, text] of [undefined, 'Quay'].entries()) {
    steps[index]!()
    await service.settle(ann, bob)
    expect(texts()).toEqual(['Harbour', text, text])
  }
})

test('people take back their own steps, unless somebody else has changed the same since', async () => {
  const service = new TestService({ format: 'vsdx' })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  const paint = (session: VsdxKernelEditorSession, pageId: number, elementId: string) =>
    session.transact([{ type: 'element.update', pageId, elementId, changes: { fill: '#00ff00' } }])
  // Counts the green elements on each page, so `[2, 1]` means two on the first page and one on the
  // second.
  const fills = ({ session }: typeof ann) =>
    session.peekPages().map(({ elements }) => elements.filter(({ fill }) => fill === '#00ff00').length)

  paint(ann.session, 0, 'shape-1')
  await service.settle()
  paint(bob.session, 1, 'shape-6')
  await service.settle()
  expect([fills(ann), bob.session.canUndo]).toEqual([[1, 1], true])
  // Bob painted last, but Ann's undo looks for her own last step. Shape 1 loses its colour and
  // Bob's shape 6 stays green.
  ann.session.undo()
  await service.settle()
  expect([fills(bob), ann.session.canUndo, ann.session.canRedo]).toEqual([[0, 1], false, true])
  ann.session.redo()
  await service.settle()
  paint(bob.session, 0, 'shape-2')
  await service.settle()
  expect([fills(ann), ann.session.canUndo]).toEqual([[2, 1], true])
  ann.session.undo()
  await service.settle()
  // The green one left on the first page is Bob's shape 2, painted after Ann's redo.
  expect([fills(bob), bob.session.canUndo]).toEqual([[1, 1], true])

  // What was deleted comes back to its place below and above the others, also when they have more by now.
  ann.session.transact([{ type: 'elements.delete', pageId: 0, elementIds: ['shape-2'] }])
  await service.settle()
  bob.session.transact([{ type: 'element.add', pageId: 0, element: shape(90, { sourceShapeId: -90, zIndex: 9 }) }])
  await service.settle()
  ann.session.undo()
  await service.settle()
  const ids = contentOf(bob.session)[0]!.elements.map(({ id }) => id)
  // Shape 2 must come back between 1 and 3 and not on top. Bob's new shape is only counted, so its
  // id is not relied upon.
  expect([ids.slice(0, 3), ids.length]).toEqual([['shape-1', 'shape-2', 'shape-3'], 4])
  paint(ann.session, 0, 'shape-3')
  await service.settle()
  const change = (elementId: string, changes: object) =>
    bob.session.transact([{ type: 'element.update', pageId: 0, elementId, changes }])
  change('shape-3', { fill: '#ff0000' })
  await service.settle()
  // Ann's earlier steps have all been undone by now, and Bob has painted over the only one left,
  // so there is nothing that she could take back.
  expect(ann.session.canUndo).toBe(false)

  // Steps before one that can't be taken back are in reach, also where others have changed something else of a shape.
  paint(ann.session, 0, 'shape-1')
  paint(ann.session, 0, 'shape-3')
  await service.settle()
  change('shape-1', { text: 'Quay' })
  change('shape-3', { fill: '#ff0000' })
  await service.settle()
  // The undo that is refused also gives up its step, so the next call reaches the one before it.
  // Shape 3 keeps Bob's red, while shape 1 loses Ann's green and keeps the text that Bob wrote.
  expect(() => ann.session.undo()).toThrow(CoauthoringRefusedError)
  ann.session.undo()
  await service.settle()
  const { elements } = contentOf(bob.session)[0]!
  expect(elements).toMatchObject([{ text: 'Quay' }, {}, { fill: '#ff0000' }, {}])
  expect(elements[0]!.fill).not.toBe('#00ff00')
})

test('lines that others have joined to a shape go back with it', async () => {
  const service = new TestService({ format: 'vsdx' })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  // Takes the position and size of a shape for a connector, leaving out `shapeType`, which belongs
  // to shapes only.
  const { shapeType: _, ...place } = shape(90, { sourceShapeId: -90 })
  // Reads the y at which the connector begins from the first command of its path: 'M 170 666 L 400
  // 666' gives 666.
  const start = () => {
    const { path } = contentOf(bob.session)[0]!.elements.find(({ kind }) => kind === 'connector') as VsdxConnector
    return Number(/^M ?[\d.]+[ ,]([\d.]+)/.exec(path)![1])
  }
  ann.session.transact([{ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { y: 500 } }])
  await service.settle()
  const ends = { connectorType: 'straight', fromShapeId: 1, toShapeId: 3 } as const
  const element: VsdxConnector = { ...place, ...ends, kind: 'connector', path: '' }
  bob.session.transact([{ type: 'element.add', pageId: 0, element }])
  await service.settle()
  expect(start()).toBeGreaterThanOrEqual(500)
  ann.session.undo()
  await service.settle()
  // Shape 1 is back at y 100 with a height of 50, so a line that begins at it can't start below
  // 150. Ann's step was made before the line existed, and still the line has to follow.
  expect(start()).toBeLessThanOrEqual(150)
  ann.session.redo()
  await service.settle()
  expect(start()).toBeGreaterThanOrEqual(500)
  // Also when the shape at the other end was moved since.
  ann.session.transact([{ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { y: 900 } }])
  await service.settle()
  expect(start()).toBeGreaterThanOrEqual(900)
  // Since Ann's last step Bob has changed the same connector by moving its other end. Her undo may
  // not be refused for that, nor put back an old way that misses the new place of shape 3.
  bob.session.transact([{ type: 'element.update', pageId: 0, elementId: 'shape-3', changes: { x: 700 } }])
  await service.settle()
  ann.session.undo()
  await service.settle()
  expect(start()).toBeLessThan(900)
  expect(contentOf(ann.session)).toEqual(contentOf(bob.session))
})

// Ann's 'Quay' loses against Bob's 'Port', which came first, and she writes 'Port Quay' later to
// make up for it. With `isLate` that write does not count as her latest step.
test('undoing takes back what was done last, not what had to be written again since', async () => {
  const service = new TestService({ format: 'vsdx' })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  const write = ({ session }: typeof ann, text: string, isLate = false) =>
    session.transact([{ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { text } }], { isLate })
  service.disconnect('ann')
  write(ann, 'Quay')
  ann.session.transact([{ type: 'elements.delete', pageId: 1, elementIds: ['shape-6'] }])
  write(bob, 'Port')
  await service.settle(bob)
  service.reconnect('ann')
  await service.settle(ann, bob)
  write(ann, 'Port Quay', true)
  // Takes back the deletion on the second page, so shape 6 is there again, and leaves 'Port Quay'
  // alone.
  ann.session.undo()
  await service.settle(ann, bob)
  const [one, two] = contentOf(bob.session)
  expect([(one!.elements[0] as VsdxShape).text, two!.elements.length]).toEqual(['Port Quay', 1])
})

test('a deleted shape comes back with the line that it held, on the way that this had', async () => {
  const service = new TestService({ format: 'vsdx' })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  // The sizes fit the way of the line below. The first box, at (50, 630), has the middle of its
  // right side at (170, 666), and the second, at (340, 414), has the middle of its lower side at
  // (400, 486); these are where the path begins and ends.
  const box = { width: 120, height: 72 }
  const ends = { fromShapeId: -1, toShapeId: -2 }
  // It keeps its way without the shape, and would find another one when it holds it again.
  const way = { x: 170, y: 666, width: 230, height: -180, path: 'M 170 666 L 400 666 L 400 486' }
  const line = { id: 'line', sourceShapeId: -3, kind: 'connector', connectorType: 'elbow', zIndex: 0, ...ends, ...way }
  ann.session.transact([
    { type: 'element.add', pageId: 1, element: shape(0, { ...box, id: 'a', sourceShapeId: -1, x: 50, y: 630 }) },
    { type: 'element.add', pageId: 1, element: shape(0, { ...box, id: 'b', sourceShapeId: -2, x: 340, y: 414 }) },
    { type: 'element.add', pageId: 1, element: line as VsdxElement },
  ])
  await service.settle()
  const drawn = contentOf(bob.session)
  // The box is found by its x, since it need not be called 'a' any more once the drawing is
  // shared.
  const elementIds = drawn[1]!.elements.filter(({ x }) => x === 50).map(({ id }) => id)
  // Deletion and undo follow each other before the service has answered, so the undo has to work
  // on an edit that is still on its way.
  ann.session.transact([{ type: 'elements.delete', pageId: 1, elementIds }])
  ann.session.undo()
  await service.settle()
  expect(contentOf(bob.session)).toEqual(drawn)
})

test('taking back a page leaves those alone that somebody else has put upon it', async () => {
  const service = new TestService({ format: 'vsdx' })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  const page = { id: ann.session.nextPageId(), name: 'Frame', width: 9, height: 9, elements: [], isBackground: true }
  ann.session.transact([{ type: 'page.add', page }])
  await service.settle()
  // Bob reads the page's id from his own copy, because the one that Ann proposed need not be the
  // one it got.
  const { id: backgroundPageId } = bob.session.peekPages().at(-1)!
  bob.session.transact([{ type: 'page.update', pageId: 1, changes: { backgroundPageId } }])
  await service.settle()
  expect(ann.session.canUndo).toBe(true)
  // `canUndo` is still true, and the refusal comes only from the attempt itself. Removing the page
  // would leave the second page with a background that no longer exists.
  expect(() => ann.session.undo()).toThrow(CoauthoringRefusedError)
  await service.settle()
  expect(contentOf(bob.session)).toMatchObject([{}, { backgroundPageId }, { name: 'Frame' }])
})

// Ann's ids are only proposals, negative source ids among them. Connector ends, group ids, members
// and comments must all follow the new names, also for things that are added and copied in one
// transaction.
test('new things are called the same everywhere, and what refers to them follows', async () => {
  const service = new TestService({ format: 'vsdx' })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  const ends = { fromShapeId: -1, toShapeId: -2 }
  const line = {
    id: 'line',
    sourceShapeId: -3,
    kind: 'connector',
    x: 0,
    y: 0,
    width: 9,
    height: 9,
    path: '',
    zIndex: 0,
  }
  const connector = { ...line, connectorType: 'straight', ...ends } as VsdxElement
  const [a, b] = [-1, -2].map((sourceShapeId) =>
    shape(0, { id: `pasted${sourceShapeId}`, sourceShapeId, groupId: 'g' }),
  )
  // The connector comes before the two shapes that it names, so its ends can't be matched by
  // looking only at what was added earlier.
  ann.session.transact([
    { type: 'element.add', pageId: 1, element: connector },
    { type: 'element.add', pageId: 1, element: a! },
    { type: 'element.add', pageId: 1, element: b! },
    { type: 'elements.duplicate', pageId: 1, elementIds: [a!.id, b!.id, 'line'] },
    { type: 'elements.duplicate', pageId: 0, elementIds: ['shape-2', 'shape-3'] },
    { type: 'element.update', pageId: 1, elementId: 'shape-6', changes: { groupId: 'g' } },
  ])
  await service.settle()
  const pages = contentOf(bob.session)
  expect(pages).toEqual(contentOf(ann.session))
  const [one, two] = pages.map(({ elements }) => elements)
  // The second page holds shape 6, the three new things and their three copies, which makes 7.
  // Each id must be built from the final source id.
  expect(two!.map(({ id, sourceShapeId }) => id === `shape-${Math.abs(sourceShapeId)}`)).toEqual(Array(7).fill(true))
  const lines = two!.filter((element) => element.kind === 'connector')
  const glued = lines.map(({ fromShapeId, toShapeId }) => [fromShapeId, toShapeId])
  const others = two!.filter((element) => element.kind === 'shape' && element.groupId)
  // The shapes with a group are, in order, shape 6, the two pasted ones and their copies. After
  // the 6, their source ids must equal the ends of the two lines, so the copied line holds the
  // copies and not the originals.
  expect([6, ...glued.flat()]).toEqual(others.map(({ sourceShapeId }) => sourceShapeId))
  // Shape 6 and the pasted shapes share one group, and the copies have another, which makes two.
  expect(new Set(others.map(({ groupId }) => groupId)).size).toBe(2)
  const members = one!.flatMap((element) => (element.kind === 'shape' && element.children) || [])
  // The group and its copy have two members each, and no id may occur twice. The same goes for the
  // comment on shape 2 and its copy.
  expect(new Set(members.map(({ id }) => id)).size).toBe(4)
  expect(new Set(one!.flatMap(({ comments = [] }) => comments.map(({ id }) => id))).size).toBe(2)
})

test('two people put shapes at the edge of a page, which grows for both', async () => {
  const service = new TestService({ format: 'vsdx', random: () => 0 })
  const people = [join(service, 'ann', {}), join(service, 'bob', {})]
  for (const [index, { session }] of people.entries()) {
    // Both call their shape 'new' and take the next source id from equal drawings, so the names
    // clash unless they are changed.
    const element = { ...shape(0), id: 'new', sourceShapeId: session.nextSourceShapeId(), x: 1100 - index * 100 }
    const changes = { width: 1192 - index * 96, height: 800 }
    session.transact([
      { type: 'element.add', pageId: 0, element },
      { type: 'page.update', pageId: 0, changes },
    ])
  }
  await service.settle(...people)
  for (const { session } of people) {
    const [page] = session.peekPages()
    // Ann asks for a width of 1192 and Bob for 1096. The larger one must remain whoever is heard
    // first, and both new shapes join the three that were there.
    expect([page!.width, page!.elements.length]).toEqual([1192, 5])
  }
})

test('pages that two people add at once both get in, under names of their own', async () => {
  const service = new TestService({ format: 'vsdx' })
  const people = ['ann', 'bob'].map((name) => join(service, name))
  // Both add the very same page, id and name included. The one that comes second gets in as 'Page
  // 4' instead of being refused.
  const page = { id: 9, name: 'Page 3', width: 100, height: 100, elements: [] }
  const added = await Promise.all(people.map(({ client }) => client.edit([{ type: 'page.add', page }]).done))
  expect(added.map(({ status }) => status)).toEqual(['acknowledged', 'acknowledged'])
  await service.settle(...people)
  for (const { session } of people) {
    expect(session.peekPages().map(({ name }) => name)).toEqual(['One', 'Two', 'Page 3', 'Page 4'])
  }
})

test('pictures travel by the asset channel', async () => {
  const service = new TestService({ format: 'vsdx', capabilities: ['vsdx-replay:2'] })
  const [ann, bob] = [join(service, 'ann'), join(service, 'bob')]
  const src = `data:image/png;base64,${'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='}`
  // Keeps the common fields of a shape and drops `kind` and `shapeType`, which an image does not
  // share.
  const { id, sourceShapeId, kind: _, shapeType: _type, ...place } = shape(-9)
  const image: VsdxImage = { ...place, id, sourceShapeId, kind: 'image', src }
  const before = contentOf(ann.session)
  ann.session.transact([{ type: 'image.insert', pageId: 1, image }])
  // Inserting a picture is not finished when `transact` returns; `delayedEdit` is the promise that
  // tells how it went.
  expect(await ann.client.delayedEdit).toMatchObject({ status: 'acknowledged' })
  await service.settle()
  // The log brings Bob the image without its data, so he has to wait for the asset before the
  // drawings can be equal.
  await bob.client.assetsReady()
  // The picture's data begins with 'iVBOR' in base64. It must be stored once as an asset and
  // appear nowhere in the log.
  expect([service.assets.size, JSON.stringify(service.log).includes('iVBOR')]).toEqual([1, false])
  expect(contentOf(bob.session)).toEqual(contentOf(ann.session))
  const kernel = OfficeKernelInstance.from(createKernel)
  const saved = VsdxKernelEditorSession.open(kernel, bob.session.saveBytes()).session
  expect(saved.peekPages()[1]!.elements.at(-1)).toMatchObject({ kind: 'image', src })
  ann.session.undo()
  // Compared without settling, as an undo shows at once in the session of the person who makes it.
  expect(contentOf(ann.session)).toEqual(before)
})

test('a drawing is shared as it was opened, or as it was shared last', async () => {
  const service = new TestService({ format: 'vsdx' })
  const ann = join(service, 'ann')
  const rename = (name: string) => ann.session.transact([{ type: 'page.update', pageId: 0, changes: { name } }])
  // A function, so that the constructor runs inside `expect` and its error can be caught there.
  const again = () => new DrawingCoauthoringSession(ann.session, service.join('ann'))
  rename('Shared')
  await service.settle()
  expect(again).toThrow('already connected')
  await ann.client.leave()
  // Joining again works because nothing was edited since the drawing was last shared. The rename
  // to 'Alone' happens without a connection, so the service could never hear of it, and the next
  // attempt is refused.
  const client = again()
  await client.leave()
  rename('Alone')
  expect(again).toThrow('Connect collaboration before editing')
})

test('hosts read what the service has confirmed, and hear of refusals', async () => {
  const service = new TestService({ format: 'vsdx', refuses: () => 'not-allowed' })
  const { session, client } = join(service, 'ann')
  const heard: unknown[] = []
  client.subscribe((status) => heard.push(status))
  const confirmed = contentOf(session)
  session.transact([{ type: 'elements.delete', pageId: 0, elementIds: ['shape-1'] }])
  const kernel = OfficeKernelInstance.from(createKernel)
  // The shadow is saved before the service can have answered, so it still has all three shapes,
  // while the session already shows two.
  const shadow = VsdxKernelEditorSession.open(kernel, client.saveShadow()).session
  expect(shadow.peekPages()[0]!.elements).toHaveLength(confirmed[0]!.elements.length)
  expect(session.peekPages()[0]!.elements).toHaveLength(confirmed[0]!.elements.length - 1)
  await service.settle()
  await client.leave()
  // The refusal has put the deleted shape back, so the session shows again what was confirmed.
  expect(contentOf(session)).toEqual(confirmed)
  expect(heard[0]).toEqual({ type: 'remapped', remap: { elements: {}, pages: {} } })
  expect(heard).toContainEqual({ type: 'refused', reason: 'submission-rejected', droppedIds: [expect.any(String)] })
  expect(heard.at(-1)).toEqual({ type: 'ended', reason: 'left' })
})

/**
 * Ten ids from `start` on: from 1 that is 1 to 10 and from 5 it is 5 to 14, which overlap from 5
 * to 10.
 */
const segment = (space: string, start: number) => ({ space, start, count: 10 })

test.each([
  ['Expected a VSDX collaboration adapter', { format: 'pptx' }],
  ['Invalid VSDX id segment', { idSegments: [segment('slideId', 1)] }],
  ['Invalid VSDX id segment', { idSegments: [segment('pageId', 0)] }],
  ['Overlapping VSDX id segments', { idSegments: [segment('pageId', 1), segment('pageId', 5)] }],
  ['sends pictures through the asset channel', { capabilities: ['vsdx-replay:2'], assets: undefined }],
])('hosts are told what is wrong with their service: %s', (message, given) => {
  const { session } = open()
  // What is wrong is laid over a working adapter, so that each row fails for its own reason.
  // `assets: undefined` takes the channel away, since a spread copies undefined values too.
  const adapter = { ...new TestService({ format: 'vsdx' }).join<DrawingTransaction>('ann'), ...given }
  expect(() => new DrawingCoauthoringSession(session, adapter as typeof adapter)).toThrow(message)
})

test('hosts hold a shared drawing by the names that they know', async () => {
  const service = new TestService({ format: 'vsdx', capabilities: ['vsdx-replay:3'] })
  const { session } = open()
  const heard: string[] = []
  // A fixed clock and transaction id make the logged transaction predictable. With an idle time of
  // Infinity the lease is never given back for idleness, which the lease count of 1 below depends
  // on.
  const options = { clock: () => 5, idleReleaseMs: Infinity, transactionId: () => 'mine' }
  const client = new DrawingCoauthoringSession(session, service.join('ann'), {
    ...options,
    onStatus: ({ type }) => heard.push(type),
  })
  const shared = connectionOf(client)
  session.transact([{ type: 'elements.delete', pageId: 0, elementIds: ['shape-1'] }])
  await service.settle()
  // Has the service store a version. Only with that can the connection report the drawing as
  // checkpointed, with a base version that reaches up to revision 1.
  service.store()
  await service.settle()
  expect([shared.replayProtocol, shared.revision(), shared.checkpointed(), shared.participants()]).toEqual([
    1,
    1,
    true,
    [],
  ])
  expect([shared.baseVersion(), service.leaseCount]).toEqual([{ versionId: 'version-1', throughRevision: 1 }, 1])
  expect(service.log[0]!.transaction).toMatchObject({ id: 'mine', timestamp: 5 })
  await shared.leave()
  session.transact([{ type: 'elements.delete', pageId: 0, elementIds: ['shape-2'] }])
  const kernel = OfficeKernelInstance.from(createKernel)
  const shadow = VsdxKernelEditorSession.open(kernel, shared.saveShadow()).session
  // One of three shapes was deleted while connected and another after leaving. The shadow holds
  // only what was shared, so it has two shapes where the session has one.
  expect(shadow.peekPages()[0]!.elements).toHaveLength(2)
  expect(heard).toEqual(expect.arrayContaining(['remapped', 'presence', 'ended']))
})

test('hosts hear who holds what was to be changed', async () => {
  const service = new TestService({ format: 'vsdx' })
  // Ann's lease stays for a minute after her edit is done, so she still holds shape 1 when Bob
  // tries to delete it.
  const [ann, bob] = [join(service, 'ann', { leaseIdleMs: 60_000 }), join(service, 'bob')]
  const heard: unknown[] = []
  bob.client.subscribe((status) => heard.push(status))
  const remove = ({ session }: typeof bob) =>
    session.transact([{ type: 'elements.delete', pageId: 0, elementIds: ['shape-1'] }])
  ann.session.transact([{ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { fill: '#ff0000' } }])
  await service.settle()
  // Bob's edit is refused on the spot, not by a later answer, so his session must know of Ann's
  // lease by now; the settling before gives it the chance to hear of it.
  expect(() => remove(bob)).toThrow(CoauthoringRefusedError)
  const holder = { participantId: 'ann', displayName: 'ann' }
  expect(heard).toContainEqual({ type: 'refused', reason: 'Edit held by ann', holder })
  await ann.client.leave()
})
