/*
 * Runs whole calls against a service built from a small made-up table and checks its answers,
 * refusals and manifest. `revision` and `readonly` play the document: each service reads them
 * through callbacks, so a test, a command or a host callback can change them in the middle of a
 * call. `serviceWith` builds a service, `failure` turns its rejection into a value, and `applied`
 * records what reached the document. These shared variables are set back before each test.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { aiReadCommand, aiWriteCommand } from './commands/command'
import { AiCommandService, type AiCommandServiceOptions } from './command-service'
import type { AiError } from './answers/error'

let revision: number
let readonly: boolean
const applied = vi.fn()

const text = { title: '', description: '' }
const commands = [
  aiReadCommand('item.get', {
    ...text,
    required: { id: { type: 'integer' } },
    run: ({ id }) => ({ id, blob: new Uint8Array(3) }),
  }),
  aiReadCommand('item.fail', { ...text, run: () => Promise.reject(new Error('This revision was accepted before.')) }),
  aiReadCommand('item.race', { ...text, run: () => ++revision }),
  aiReadCommand('view.reveal', {
    ...text,
    group: 'view',
    batchable: false,
    // Never reached, since `unavailable` gives a reason and the command is refused first.
    run: () => 1,
    unavailable: () => 'No view.',
  }),
  aiReadCommand('page.capture', { ...text, batchable: false, run: () => 1 }),
  aiWriteCommand('item.set', { ...text, group: 'items' }),
]

const serviceWith = (options: Partial<AiCommandServiceOptions<unknown>> = {}) =>
  new AiCommandService({
    label: 'DEMO',
    editorKind: 'demo',
    version: 2,
    readingStrategy: 'Read.',
    limits: { maxCommands: 4, maxWriteCommands: 2 },
    commands,
    isReadOnly: () => readonly,
    getRevision: () => revision,
    getContext: () => ({ revision }),
    // Notes the batch size, then moves the revision on, so a write planned at 5 leaves 6.
    write: (list) => (applied(list.length), { revision: ++revision, createdIds: ['a'] }),
    ...options,
  })

/**
 * A call that succeeds against expectation gives its answer here, which then lacks the expected
 * code.
 */
const failure = async (input: unknown, options = {}, service = serviceWith()) =>
  (await service.executeCommands(input as never, options).catch((error: unknown) => error)) as AiError

beforeEach(() => {
  revision = 5
  readonly = false
  applied.mockClear()
})

it('reads what somebody has typed so far', async () => {
  // The base of 5 is checked before the typing is taken in, so it is accepted although the answer
  // is already from revision 6.
  const service = serviceWith({ takeInTyping: () => void (revision = 6) })
  expect(await service.executeCommands({ type: 'context.get' }, { baseRevision: 5 })).toMatchObject({
    revision: 6,
    values: [{ revision: 6 }],
  })
  // The first call left 6, which would refuse a base of 5 before the command ran.
  revision = 5
  const refused = await failure({ type: 'item.fail' }, { baseRevision: 5 }, service)
  // The typing moved the revision from 5 to 6, so comparing revisions can't show that nothing was
  // written; the read path marks its failures itself.
  expect(refused).toMatchObject({ commitState: 'unchanged' })
})

it('answers reads in order, without their bytes', async () => {
  const batch = [{ type: 'item.get', id: 1 }, { type: 'context.get' }]
  expect(await serviceWith().executeCommands(batch)).toEqual({
    success: true,
    revision: 5,
    noop: true,
    values: [
      { id: 1, withheldBinary: true, withheldBinaryCount: 1 },
      { revision: 5, manifestHash: expect.any(String) },
    ],
  })
})

describe('a call fails before anything is written', () => {
  // The options carry no base revision, and yet three writes are refused for their number, as that
  // is checked first. `item.fail` speaks of a revision but gets the general code, because codes
  // aren't guessed from words. `item.race` raises 5 to 6 while it is read, and the check after the
  // reads refuses it.
  it.each([
    [[{ type: 4 }], 'InvalidArgument', 'commands[0].type must be a non-empty string.'],
    [
      { type: 'item.gett' },
      'InvalidArgument',
      'Unknown DEMO command type: item.gett. Did you mean item.get, item.set, item.fail?',
    ],
    [
      { type: 'xyz' },
      'InvalidArgument',
      'Unknown DEMO command type: xyz. Query manifest.get with groups to discover valid command types.',
    ],
    [{ type: 'view.reveal' }, 'NotSupported', 'No view.'],
    [{ type: 'item.get' }, 'InvalidArgument', 'commands[0].id is required'],
    [[{ type: 'context.get' }, { type: 'page.capture' }], 'InvalidArgument', 'page.capture must be called alone.'],
    [
      [{ type: 'context.get' }, { type: 'item.set' }],
      'InvalidArgument',
      'Read and write commands must be executed in separate calls.',
    ],
    [Array(3).fill({ type: 'item.set' }), 'LimitExceeded', 'A call is limited to 2 write commands; received 3.'],
    [{ type: 'item.set' }, 'InvalidArgument', 'baseRevision is required for a write; the editor is at revision 5.'],
    [{ type: 'item.fail' }, 'ActionFailed', 'This revision was accepted before.'],
    [
      { type: 'item.race' },
      'RevisionConflict',
      'Expected revision 5 but the editor is at 6. Re-read the document and reapply the change.',
    ],
    [{ type: 'document.save' }, 'NotSupported', 'document.save is not enabled: the host did not provide persistence.'],
    [
      { type: 'content.transfer.capture', baseRevision: 5 },
      'NotSupported',
      'This command requires a Host capability that is not configured.',
    ],
  ])('%j', async (input, code, message) => {
    expect(await failure(input)).toMatchObject({ code, message })
    expect(applied).not.toHaveBeenCalled()
  })

  it('when the document is read-only, the host denies it, or another change came first', async () => {
    const write = [{ type: 'item.set' }]
    const denying = (permission: () => boolean | Promise<boolean>) =>
      failure(write, { baseRevision: 5 }, serviceWith({ permission }))
    expect(await denying(() => false)).toMatchObject({ code: 'PermissionDenied', message: 'The host denied item.set.' })
    expect(await denying(() => Promise.reject(new Error('offline')))).toMatchObject({ code: 'PermissionDenied' })
    const lent = { resourceOptions: { permission: () => false } }
    expect(await failure(write, { baseRevision: 5 }, serviceWith(lent))).toMatchObject({ code: 'PermissionDenied' })
    // `!!++revision` grants the write but moves 5 to 6, like a change made while the host decided.
    // The base is checked again after the permission for this reason.
    expect(await denying(async () => !!++revision)).toMatchObject({ code: 'RevisionConflict' })
    readonly = true
    expect(await failure(write, { baseRevision: 6 })).toMatchObject({ code: 'ReadOnly' })
    expect(applied).not.toHaveBeenCalled()
  })
})

it('writes a batch as one transaction and has the host store it', async () => {
  const persist = vi.fn(async () => ({ persisted: true }))
  const service = serviceWith({ resourceOptions: { persist } })
  const write = { type: 'item.set' }
  const answer = await service.executeCommands([write, write], { baseRevision: 5, summary: 'Two.' })
  expect(answer).toEqual({ success: true, revision: 6, createdIds: ['a'], persistence: { persisted: true } })
  // One call with the number 2, not two calls with 1.
  expect(applied.mock.calls).toEqual([[2]])
  const request = { revision: 6, trigger: 'write', summary: 'Two.', createdIds: ['a'], affectedIds: [], deletedIds: [] }
  // The context is taken after the write, so it tells of revision 6 and not 5.
  expect(persist).toHaveBeenCalledWith(request, { revision: 6, manifestHash: expect.any(String) })
})

describe('the manifest', () => {
  it('lists what this session offers, in short or with schemas', () => {
    const service = serviceWith()
    const all = service.getCommandManifest()
    const types = all.commands.map(({ type }) => type)
    // The family's rows come before those of the service. `view.reveal` has a reason to be
    // missing, and saving and transfer aren't configured.
    expect(types).toEqual([
      'item.get',
      'item.fail',
      'item.race',
      'page.capture',
      'item.set',
      'context.get',
      'manifest.get',
    ])
    expect(all.commands.some((command) => 'schema' in command || 'run' in command)).toBe(false)
    // One type on offer, one refused and one that doesn't exist: each is reported in another
    // place. The hash covers all that is offered, not just what was asked for.
    const asked = service.getCommandManifest({ types: ['item.get', 'view.reveal', 'none'] })
    expect(asked.commands).toMatchObject([{ type: 'item.get', schema: { required: ['type', 'id'] } }])
    expect(asked).toMatchObject({
      manifestHash: all.manifestHash,
      unknown: { types: ['none'], groups: [], availableGroups: ['read', 'view', 'items', 'document', 'transfer'] },
      unavailable: { types: ['view.reveal'], groups: [] },
    })
    const [signed] = service.getCommandManifest({ types: ['item.get'], format: 'signature' }).commands
    expect(signed).toMatchObject({ signature: 'item.get: {\n  id: integer;\n}' })
    // The same service asks anew whether it may write; without `item.set` the offer, and so the
    // hash, is another.
    readonly = true
    const reading = service.getCommandManifest({ groups: ['items'] })
    expect(reading).toMatchObject({ access: 'read', commands: [], unavailable: { groups: ['items'] } })
    expect(reading.manifestHash).not.toBe(all.manifestHash)
  })

  it("includes the host's own reads, which can use resources", async () => {
    const { run: _, ...descriptor } = aiReadCommand('host.read', { ...text, run: () => 0 })
    const execute = vi.fn((_command, _context, { readResource }) => readResource('resource-none'))
    const service = serviceWith({ hostCommands: [{ descriptor, execute }] })
    expect(service.getCommandManifest().commands.at(-1)?.type).toBe('host.read')
    // The resource's error keeps its own code, as only failures without one get `ActionFailed`.
    expect(await failure({ type: 'host.read' }, {}, service)).toMatchObject({ code: 'ResourceNotFound' })
    // The constructor registers host commands, so a type that the family has taken fails there and
    // not at the first call.
    expect(() => serviceWith({ hostCommands: [{ descriptor: { ...descriptor, type: 'item.get' }, execute }] })).toThrow(
      'Host command type is already registered: item.get',
    )
  })
})
