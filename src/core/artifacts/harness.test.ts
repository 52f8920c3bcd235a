/*
 * Drives the harness against an engine whose documents are small hand-made sessions. A session
 * made by open counts its text.set batches as revisions, logs what reaches it and lets answer
 * decide the outcome, so a test steers the editor by assigning answer or readonly before it sends
 * a request. The hook before each test replaces engine, harness and log and opens document a, so
 * no operation or revision passes from one test to the next. Much here depends on timing: what
 * execute throws at once, what waits in the queue, and what a test changes in between.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { ArtifactEngine } from './engine'
import { createLocalIdentityProvider } from './execution-identity'
import { ArtifactHarness } from './harness'
import { ArtifactOperationError, toHarnessError, type OperationRecord } from './operations'
import type { ExecuteRequest, ExecuteResult, OpenArtifact } from './session'

/**
 * The entry under actions names no effect yet counts as a write, as the RevisionRequired case
 * shows. The entry odd under commands names none either and is refused as unknown.
 */
const manifest = {
  actions: [{ type: 'old.write' }],
  commands: [
    { type: 'text.set', effect: 'write' },
    { type: 'text.get', effect: 'read' },
    { type: 'document.save', effect: 'host' },
    { type: 'odd' },
  ],
}

let engine: ArtifactEngine
let harness: ArtifactHarness
let log: string[]
/**
 * Read anew for each batch, so a test can assign it after the document was opened. It may return a
 * value or a promise, or throw, and what it yields becomes the result field of the answer.
 */
let answer: (request: ExecuteRequest) => unknown
/**
 * Shared by the sessions that open makes: setting it changes what their getState reports from then
 * on.
 */
let readonly: boolean

/**
 * Each call has a revision of its own that starts at 0. The extra members are spread last, so a
 * test can replace execute or declare support for identities.
 */
function open(artifactId: string, more: Partial<OpenArtifact> = {}): OpenArtifact {
  let revision = 0
  return engine.attach({
    artifactId,
    format: 'demo',
    capabilities: {},
    getState: () => ({ revision, dirty: revision > 0, readonly }),
    export: async () => new Blob(),
    getCommandManifest: () => manifest,
    async execute(request): Promise<ExecuteResult> {
      // Logged before anything is awaited, so the log shows the order in which batches start, not
      // the order in which they end. An empty batch logs an empty string.
      log.push(request.commands.map((command) => command.type).join())
      const result = await answer(request)
      // Comes after the await, so an answer that throws leaves the revision as it was. Only
      // text.set counts as writing here.
      const wrote = request.commands.some((command) => command.type === 'text.set')
      if (wrote) revision++
      return { result, revision, wrote, noop: !wrote }
    },
    undo: () => log.push('undo'),
    close: () => {},
    ...more,
  })
}

const command = (type: string, more = {}) => ({ type, ...more })
const write = (baseRevision: number, more = {}) => ({ commands: [command('text.set')], baseRevision, ...more })
/**
 * Takes a function instead of a promise, so that an error thrown at once and a rejection both end
 * in the catch. The function starts within the call, so its request is already queued when codeOf
 * hands back its promise. Success gives undefined.
 */
const codeOf = async (run: () => Promise<unknown>) => {
  try {
    await run()
  } catch (error) {
    return (error as ArtifactOperationError).code
  }
}

beforeEach(() => {
  engine = new ArtifactEngine()
  harness = new ArtifactHarness(engine)
  log = []
  answer = () => ({ ok: true })
  readonly = false
  open('a')
})

describe('a request is refused at once', () => {
  it.each([
    ['for a document that is not open', 'b', write(0), 'ArtifactNotOpen'],
    ['with an identity of its own', 'a', { ...write(0), executionIdentity: undefined }, 'InvalidRequest'],
    [
      'when it mixes reading and writing',
      'a',
      { commands: [command('text.get'), command('text.set')] },
      'MixedCommandEffects',
    ],
    [
      'when a host command has company',
      'a',
      { commands: [command('document.save'), command('text.get')] },
      'MixedCommandEffects',
    ],
    ['when the manifest lacks a command', 'a', { commands: [command('nothing')] }, 'InvalidRequest'],
    ['when a command has no known effect', 'a', { commands: [command('odd')] }, 'InvalidRequest'],
    ['when a write names no revision', 'a', { commands: [command('old.write')] }, 'RevisionRequired'],
    ['when it is not JSON', 'a', { commands: [command('text.get', { at: new Date() })] }, 'InvalidRequest'],
  ])('%s', (_, id, request, code) => {
    // The function given to expect isn't awaited, so this passes only if execute throws; a
    // rejected promise would fail it.
    expect(() => harness.execute(id, request)).toThrow(expect.objectContaining({ code }))
    expect(harness.listOperations()).toEqual([])
  })

  it('and names the command that was probably meant', () => {
    const details = { commandIndex: 0, type: 'text.gett', suggestions: ['text.get', 'text.set'] }
    const request = { commands: [command('text.gett')] }
    expect(() => harness.execute('a', request)).toThrow(expect.objectContaining({ details }))
  })

  it('when it writes to a read-only document, except to have it saved', async () => {
    readonly = true
    expect(() => harness.execute('a', write(0))).toThrow('Artifact a is read-only.')
    // An empty batch that names a revision counts as a write and is refused here. The empty batch
    // below names none, counts as a read and gets through.
    expect(() => harness.execute('a', { commands: [], baseRevision: 0 })).toThrow('Artifact a is read-only.')
    const details = expect.objectContaining({ hint: expect.stringContaining('reading only') })
    const unlisted = { commands: [command('text.format')] }
    expect(() => harness.execute('a', unlisted)).toThrow(expect.objectContaining({ details }))
    await harness.execute('a', { commands: [command('document.save')] })
    await harness.execute('a', { commands: [] })
    expect(log).toEqual(['document.save', ''])
  })
})

describe('a repeated operation id', () => {
  it('gets the first answer, and only for the same request', async () => {
    const first = harness.execute('a', write(0, { operationId: ' x ' }))
    // The ids match once trimmed, and the signal takes no part in the comparison. The very same
    // promise must come back, not merely an equal answer.
    expect(harness.execute('a', write(0, { operationId: 'x', signal: new AbortController().signal }))).toBe(first)
    // The summary does take part, so changing it makes this a different request under a used id.
    expect(() => harness.execute('a', write(0, { operationId: 'x', summary: 'other' }))).toThrow(
      /^Operation x was already/,
    )
    await first
    expect(log).toEqual(['text.set'])
  })

  it('gets it also after a reload, without the request having been kept', async () => {
    // Revision 0 succeeds and revision 1 fails, so the saved list holds one completed and one
    // failed operation.
    answer = ({ baseRevision }) => {
      if (baseRevision === 1) throw new Error('The disk is full.')
      return { id: 7 }
    }
    const protect = write(0, { operationId: 'x', commands: [command('text.set', { password: 'swordfish' })] })
    await harness.execute('a', protect)
    await codeOf(() => harness.execute('a', write(1, { operationId: 'y' })))
    const saved = JSON.stringify(harness.serializeOperations('a'))
    expect(saved).not.toContain('swordfish')

    // A new harness over the same engine stands for the reload: document a is still open, but the
    // operations are known only from the saved text. The log is emptied so that any batch run
    // again would show.
    harness = new ArtifactHarness(engine)
    harness.restoreOperations(JSON.parse(saved))
    log = []
    expect(await harness.execute('a', protect)).toMatchObject({ result: { id: 7 }, revision: 1 })
    await expect(harness.execute('a', write(1, { operationId: 'y' }))).rejects.toThrow('The disk is full.')
    expect(log).toEqual([])
  })
})

describe('the queue', () => {
  it('runs the writes of one document in order and lets reads pass', async () => {
    // The promise constructor calls its function at once, so release is the real one before the
    // gate is used.
    let release = () => {}
    const gate = new Promise<void>((resolve) => (release = resolve))
    // The first write of document a hangs at the gate and then fails, which shows both that later
    // writes wait for it and that its failure doesn't stop them.
    answer = ({ baseRevision }) => (baseRevision === 0 ? gate.then(() => Promise.reject(new Error('no'))) : {})
    open('b')
    const failing = codeOf(() => harness.execute('a', write(0)))
    const next = harness.execute('a', write(1))
    const undone = harness.undo('a')
    await harness.execute('a', { commands: [command('text.get')] })
    await harness.execute('b', write(9))
    // The read logs first because it starts inside execute, while even the first write of a queue
    // starts a step later. The two writes are the held one of a and the one of b; the second write
    // of a and its undo have not begun.
    expect(log).toEqual(['text.get', 'text.set', 'text.set'])
    release()
    await Promise.all([failing, next, undone])
    expect(log.slice(-2)).toEqual(['text.set', 'undo'])
  })

  it('loses no write into an editor that was closed or replaced meanwhile', async () => {
    const replaced = codeOf(() => harness.execute('a', write(0)))
    // Runs before the queued write gets its turn, so the write still holds the session that is
    // being replaced.
    engine.detach('a')
    open('a')
    expect(await replaced).toBe('SessionEpochMismatch')
    const closed = codeOf(() => harness.execute('a', write(0)))
    engine.detach('a')
    expect(await closed).toBe('ArtifactNotOpen')
    expect(log).toEqual([])
  })

  it('keeps pending operations, however many, and then the last hundred', async () => {
    const all = Array.from({ length: 150 }, (_, index) => write(index, { operationId: `w${index}` }))
    const promises = all.map((request) => harness.execute('a', request))
    // With 150 operations pending and room for 100, the oldest is still known, since nothing
    // unfinished is dropped.
    expect(harness.execute('a', all[0]!)).toBe(promises[0])
    await Promise.all(promises)
    expect(log).toHaveLength(150)
    expect(harness.listOperations()).toHaveLength(100)
    // Of w0 to w149 the first fifty go, so w49 is the last one forgotten and w50 the oldest one
    // kept.
    expect([harness.getOperation('a', 'w49'), harness.getOperation('a', 'w50')?.status]).toEqual([null, 'completed'])
  })
})

describe('records', () => {
  it('follow an operation, and a failing listener is no matter', async () => {
    const quiet = vi.spyOn(console, 'error').mockImplementation(() => {})
    const seen: OperationRecord[] = []
    // Subscribed before the listener that collects, so the records seen below prove that the loop
    // goes on after an error.
    harness.subscribeOperations(() => {
      throw new Error('broken list')
    })
    harness.subscribeOperations((record) => seen.push(record))
    await harness.execute('a', write(0, { summary: ' Change it ' }))
    await harness.execute('a', { commands: [command('text.get')] })
    quiet.mockRestore()
    // The write is announced as queued first. The read never waits, so its first announcement is
    // running.
    expect(seen.map(({ operationId, status }) => `${operationId} ${status}`)).toEqual([
      'operation-1 queued',
      'operation-1 running',
      'operation-1 completed',
      'operation-2 running',
      'operation-2 completed',
    ])
    expect(seen[2]).toMatchObject({
      summary: 'Change it',
      beforeRevision: 0,
      afterRevision: 1,
      commandTypes: ['text.set'],
    })
  })

  it('tell no secrets', async () => {
    answer = () => ({ apiKey: 'swordfish', id: 1 })
    // The caller gets the answer in full; only the record is redacted.
    expect((await harness.execute('a', write(0))).result).toEqual({ apiKey: 'swordfish', id: 1 })
    answer = () => Promise.reject(Object.assign(new Error('Refused.'), { code: 'X', details: { secret: 'swordfish' } }))
    const error: unknown = await harness.execute('a', write(1)).catch((reason: unknown) => reason)
    expect(error).toMatchObject({ code: 'OperationFailed', details: { code: 'X', secret: '[redacted]' } })
    expect(JSON.stringify(harness.listOperations())).not.toContain('swordfish')
  })

  it('say which answer was no JSON, and that its write stands', async () => {
    answer = () => ({ values: [1, { size: NaN }] })
    const commands = [command('text.set'), command('old.write')]
    const error: unknown = await harness.execute('a', { commands, baseRevision: 0 }).catch((reason: unknown) => reason)
    // The bad number lies under the second entry of values, so the error names the second command,
    // old.write.
    expect(String(error)).toContain('Artifact command `old.write` answered with a value that is not JSON')
    // The batch also holds text.set, so the session reports a write and revision 1 although the
    // operation counts as failed.
    expect(error).toMatchObject({ details: { commitState: 'committed', revision: 1 } })
  })
})

describe('failures', () => {
  const coded = (code: string, message: string) => Object.assign(new Error(message), { code })
  // TrackedChange isn't a code of the harness, so it becomes OperationFailed although its message
  // speaks of a revision. Without a code the message decides: "Stale document." becomes
  // RevisionConflict.
  it.each([
    [coded('LimitExceeded', 'Too many revisions.'), 'LimitExceeded'],
    [coded('TrackedChange', 'This revision was already accepted.'), 'OperationFailed'],
    [coded('NotReady', 'Loading.'), 'ArtifactNotReady'],
    [new Error('Stale document.'), 'RevisionConflict'],
    [new Error('Still preparing.'), 'ArtifactNotReady'],
    [new DOMException('gone', 'AbortError'), 'OperationCancelled'],
    ['plain text', 'OperationFailed'],
  ])('keep their own code, and are guessed at only without one: %s', (thrown, code) => {
    expect(toHarnessError(thrown).code).toBe(code)
  })

  it('end a cancelled operation', async () => {
    const controller = new AbortController()
    const waiting = codeOf(() => harness.execute('a', write(0, { signal: controller.signal, operationId: 'x' })))
    // The signal fires after the request was accepted but before its turn, so the operation leaves
    // a cancelled record.
    controller.abort()
    expect(await waiting).toBe('OperationCancelled')
    expect(harness.getOperation('a', 'x')?.status).toBe('cancelled')
    // Here the signal has fired before the call, and the answer is a rejection, not an error
    // thrown at once.
    expect(await codeOf(() => harness.execute('a', write(0, { signal: controller.signal })))).toBe('OperationCancelled')
  })
})

describe('who acts', () => {
  it.each([
    [{ actorId: ' ' }, 'Execution identity actorId must contain 1–256 characters.'],
    [{ actorId: 'a', role: 'x' }, 'Unsupported execution identity field: role'],
    [{ actorId: 'a', provenance: ['x'] }, 'Execution identity provenance must map strings.'],
    [{ actorId: 'a', provenance: { app: 3 } }, 'Execution identity provenance.app must contain 1–256 characters.'],
    [['a'], 'Invalid execution identity.'],
  ])('is checked: %j', (identity, message) => {
    // Support has to be declared, or the request would be refused for lacking it before the
    // identity is looked at.
    open('b', { supportsExecutionIdentity: true })
    harness.setExecutionIdentityProvider(() => identity)
    expect(() => harness.execute('b', write(0))).toThrow(message)
  })

  it('reaches the editor and the record', async () => {
    const execute = vi.fn(async () => ({ result: null, revision: 1, wrote: true, noop: false }))
    open('b', { supportsExecutionIdentity: true, execute })
    const identity = { actorId: 'ada', provenance: { app: 'Pen' } }
    harness.setExecutionIdentityProvider((artifactId) => (artifactId === 'b' ? identity : { actorId: 'x' }))
    await harness.execute('b', write(0, { operationId: 'x' }))
    expect(execute).toHaveBeenCalledWith(expect.anything(), { executionIdentity: identity })
    expect(harness.getOperation('b', 'x')?.executionIdentity).toEqual(identity)
    // The provider names an actor for document a as well, whose session declares no support, so
    // the request is refused.
    expect(() => harness.execute('a', write(0))).toThrow('Artifact a lacks execution identity support.')
  })

  it('is, without a native host, whoever this page connects', async () => {
    open('b', { supportsExecutionIdentity: true })
    harness.setExecutionIdentityProvider(createLocalIdentityProvider(engine))
    // Both documents use the id x without conflict, because operations are kept by document and id
    // together.
    await Promise.all(['a', 'b'].map((id) => harness.execute(id, write(0, { operationId: 'x' }))))
    const actors = ['a', 'b'].map((id) => harness.getOperation(id, 'x')?.executionIdentity?.actorId)
    expect(actors).toEqual([undefined, 'AI Assistant'])
  })
})
