/*
 * Takes batches of commands for open documents, decides whether each may run, runs it and keeps a
 * record of it. A request first passes through accept, which settles session, identity, operation
 * id, effect and revision without waiting; then runOperation calls the session, at once for a read
 * and through a chain of promises for each document otherwise. The map of operations is the shared
 * state: a change of status replaces a record there and is told to the listeners, and a repeated
 * id is answered from it. Finished operations can be saved and restored, so repeats are still
 * recognised by their digest after a reload. Undo and redo join the same chain but leave no
 * record.
 */
import { markUnchanged, redactSecrets, sha256Sync, suggestAiCommandTypes } from '@/core/ai'
import { readCommandEffects, type CommandEffect } from './command-effects'
import type { ArtifactEngine } from './engine'
import { validateExecutionIdentity } from './execution-identity'
import { ArtifactValueError, assertArtifactJsonValue } from './json-value'
import {
  ArtifactOperationError,
  isOperationErrorCode,
  toHarnessError,
  type OperationRecord,
  type OperationRequest,
  type SavedOperation,
} from './operations'
import type {
  ArtifactCapabilities,
  ArtifactCommand,
  ArtifactExportOptions,
  ArtifactState,
  ExecuteResult,
  ExecutionIdentity,
  OpenArtifact,
} from './session'

/**
 * Asked anew for each request. The answer is unknown because it is validated before use; undefined
 * or null means that nobody in particular acts.
 */
export type ExecutionIdentityProvider = (artifactId: string, request: OperationRequest) => unknown

export type OperationListener = (record: OperationRecord) => void

export interface ArtifactDescription {
  readonly artifactId: string
  readonly format: string
  readonly capabilities: ArtifactCapabilities
  readonly state: ArtifactState
}

/**
 * The record is replaced as the operation moves on, while promise and fingerprint stay the same
 * for as long as it is remembered.
 */
interface RememberedOperation {
  readonly record: OperationRecord
  readonly promise: Promise<ExecuteResult>
  readonly fingerprint: string
}

/**
 * Counted over all documents together, not for each one.
 */
const maxRememberedOperations = 100

/**
 * The one door by which AI applications act on open documents. Who acts is said by the host alone; a repeated
 * operation id gets the first answer; writes to a document run one after another.
 */
export class ArtifactHarness {
  private readonly engine: ArtifactEngine
  private readonly maxRemembered: number
  /** Oldest first. */
  private readonly operations = new Map<string, RememberedOperation>()
  /** What settles once a document's last queued write has. */
  private readonly writes = new Map<string, Promise<void>>()
  private readonly listeners = new Set<OperationListener>()
  private identityProvider: ExecutionIdentityProvider | undefined
  /**
   * The last number tried for a generated id. It only rises, so an id generated once isn't
   * generated again even after its operation was forgotten.
   */
  private generatedIds = 0

  constructor(engine: ArtifactEngine, maxRemembered = maxRememberedOperations) {
    this.engine = engine
    this.maxRemembered = maxRemembered
  }

  /**
   * Takes effect with the next request; operations already accepted keep the identity they were
   * accepted with.
   */
  setExecutionIdentityProvider(provider: ExecutionIdentityProvider | undefined): void {
    this.identityProvider = provider
  }

  listArtifacts(): ArtifactDescription[] {
    return this.engine.listSessions().map(describeSession)
  }

  getArtifact(artifactId: string): ArtifactDescription {
    return describeSession(this.requireSession(artifactId))
  }

  getManifest(artifactId: string): unknown {
    const session = this.requireSession(artifactId)
    if (!session.getCommandManifest) throw unsupported(artifactId, 'does not expose AI commands')
    return session.getCommandManifest()
  }

  subscribe(artifactId: string, listener: (state: ArtifactState) => void): () => void {
    const session = this.requireSession(artifactId)
    if (!session.subscribe) throw unsupported(artifactId, 'does not expose state subscriptions')
    return session.subscribe(listener)
  }

  /**
   * Runs a batch. A refused request throws at once and leaves no record; whatever was accepted is answered by the
   * promise. Reads run at once, writes and host commands in the document's queue.
   */
  execute(artifactId: string, request: OperationRequest): Promise<ExecuteResult> {
    try {
      return this.accept(artifactId, request)
    } catch (refusal) {
      // Whatever is thrown here was thrown before the session got the batch, so the error can say
      // that the document is unchanged. Failures while running arrive as rejections, which this
      // catch doesn't see.
      markUnchanged(refusal)
      throw refusal
    }
  }

  private accept(artifactId: string, request: OperationRequest): Promise<ExecuteResult> {
    const session = this.requireSession(artifactId)
    if (!session.execute) throw unsupported(artifactId, 'does not expose AI commands')
    // Answered by a rejection, and before the id is looked up: even the repeat of a completed
    // operation counts as cancelled if its signal has already fired.
    if (request.signal?.aborted) return Promise.reject(cancelled())
    // The mere presence of the key is refused, even with the value undefined, so a caller can't
    // name the actor in any form.
    if ('executionIdentity' in request || 'actorId' in request) {
      throw new ArtifactOperationError('InvalidRequest', 'Execution identity is Host-controlled.')
    }
    // Needed before the lookup, because the identity is part of the fingerprint: the same request
    // under another actor is a different one.
    const identity = this.resolveExecutionIdentity(session, request)
    // An id that is empty after trimming counts as none and gets a generated one.
    const operationId = request.operationId?.trim() || this.nextOperationId()
    const key = operationKey(artifactId, operationId)
    const fingerprint = fingerprintOperationRequest(request, identity)
    const known = this.operations.get(key)
    // Comes before the checks of effect, revision and read-only state, so a repeat still gets its
    // first answer when the document has meanwhile become read-only or its manifest has changed.
    if (known) {
      if (known.fingerprint === fingerprint) return known.promise
      throw new ArtifactOperationError(
        'OperationIdConflict',
        `Operation ${operationId} was already used for a different request. Operation ids must be unique per request: reuse an id only to retry the identical request, and append a suffix for a new request (for example \`${operationId}-2\`).`,
      )
    }
    const effect = acceptedEffect(session, request)
    const { commands, baseRevision } = request
    const state = session.getState()
    // Only the presence of baseRevision is checked here; its value goes on to the session with the
    // request. Host commands need neither a revision nor a writable document.
    if (effect === 'write') {
      if (state.readonly) throw unsupported(artifactId, 'is read-only')
      if (baseRevision === undefined) {
        throw new ArtifactOperationError(
          'RevisionRequired',
          `A write operation requires baseRevision; the current revision is ${state.revision}.`,
        )
      }
    }
    const summary = request.summary?.trim()
    // The base for each later state of the record. beforeRevision is the revision at acceptance,
    // so two writes sent together at revision 0 both say 0, although the second may start at 1.
    const record: OperationRecord = {
      operationId,
      artifactId,
      status: effect === 'read' ? 'running' : 'queued',
      effect,
      ...(summary && { summary }),
      commandCount: commands.length,
      commandTypes: commands.map((command) => command.type),
      startedAt: new Date().toISOString(),
      beforeRevision: state.revision,
      ...(identity && { executionIdentity: identity }),
    }
    // The session gets the id in its trimmed or generated form, the one under which the operation
    // is kept.
    const run = () => this.runOperation(session, key, record, { ...request, operationId }, identity)
    // A read starts inside this call, so its first change of status finds no entry yet and is
    // dropped; remembering it below announces it as running. A write starts later at the earliest,
    // so it is first announced as queued.
    const promise = effect === 'read' ? run() : this.enqueueWrite(artifactId, run)
    this.rememberOperation(key, { record, promise, fingerprint })
    return promise
  }

  getOperation(artifactId: string, operationId: string): OperationRecord | null {
    return this.operations.get(operationKey(artifactId, operationId))?.record ?? null
  }

  /** Oldest first, of one document or of all. */
  listOperations(artifactId?: string): OperationRecord[] {
    return [...this.operations.values()]
      .map(({ record }) => record)
      .filter((record) => artifactId === undefined || record.artifactId === artifactId)
  }

  subscribeOperations(listener: OperationListener): () => void {
    // A set, so a listener added twice is called once, and taking it back once removes it.
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  /** The finished operations of a document, to be given to `restoreOperations` after a reload. */
  serializeOperations(artifactId: string): SavedOperation[] {
    // Pending operations are left out, since their promises can't be saved and their outcome is
    // still open.
    return [...this.operations.values()]
      .filter(({ record }) => record.artifactId === artifactId && isFinished(record))
      .map(({ record, fingerprint }) => ({ record, fingerprint }))
  }

  /** From then on a repeated request gets the answer that it got before the reload. */
  restoreOperations(saved: readonly SavedOperation[]): void {
    for (const { record, fingerprint } of saved) {
      const key = operationKey(record.artifactId, record.operationId)
      // An entry that this harness already has wins over the saved one, so a running operation
      // isn't replaced by an older state.
      if (!isFinished(record) || this.operations.has(key)) continue
      // The answer comes from the record and is therefore the redacted one; a secret that the
      // first caller saw may be missing. Without a stored result the repeat is rejected with the
      // recorded error.
      const promise =
        record.status === 'completed' && record.result
          ? Promise.resolve(record.result)
          : Promise.reject(errorOfRecord(record))
      promise.catch(() => {}) // Nobody may ever ask again.
      // Listeners hear of restored operations too, and the limit applies: beyond it the oldest
      // finished ones drop out.
      this.rememberOperation(key, { record, promise, fingerprint })
    }
  }

  undo(artifactId: string): Promise<ArtifactState> {
    return this.step(artifactId, 'undo')
  }

  redo(artifactId: string): Promise<ArtifactState> {
    return this.step(artifactId, 'redo')
  }

  /**
   * Doesn't enter the queue, so an export may run while writes are still waiting. A document that
   * isn't open throws at once, an aborted signal rejects.
   */
  export(artifactId: string, options: ArtifactExportOptions = {}): Promise<Blob> {
    const session = this.requireSession(artifactId)
    return options.signal?.aborted ? Promise.reject(cancelled()) : session.export(options)
  }

  private step(artifactId: string, direction: 'undo' | 'redo'): Promise<ArtifactState> {
    const session = this.requireSession(artifactId)
    // Checked before queueing, so a session that lacks the step is refused at once and not after
    // the waiting writes.
    if (!session[direction]) throw unsupported(artifactId, `cannot ${direction}`)
    return this.enqueueWrite(artifactId, async () => {
      await session[direction]!()
      // Read after the step has ended, so the caller gets the state that the step led to.
      return session.getState()
    })
  }

  private requireSession(artifactId: string): OpenArtifact {
    const session = this.engine.getSession(artifactId)
    if (!session) throw new ArtifactOperationError('ArtifactNotOpen', `Artifact ${artifactId} is not open.`)
    return session
  }

  private resolveExecutionIdentity(session: OpenArtifact, request: OperationRequest): ExecutionIdentity | undefined {
    const { artifactId } = session
    const identity = this.identityProvider?.(artifactId, request)
    // Comes before the check for support, so sessions without it can still be used as long as the
    // provider names nobody.
    if (identity === undefined || identity === null) return undefined
    // An identity the session can't take refuses the request; going on without it would leave the
    // actor out unnoticed.
    if (session.supportsExecutionIdentity !== true) throw unsupported(artifactId, 'lacks execution identity support')
    try {
      return validateExecutionIdentity(identity)
    } catch (error) {
      const message = error instanceof Error ? error.message : 'Invalid execution identity.'
      throw new ArtifactOperationError('InvalidRequest', message)
    }
  }

  private nextOperationId(): string {
    const taken = new Set(this.listOperations().map((record) => record.operationId))
    let id: string
    // Numbers are written in base 36, so operation-9 is followed by operation-a, and the 36th is
    // operation-10. The loop matters after a restore, when the counter starts at 0 but operation-1
    // may already be known.
    do id = `operation-${(++this.generatedIds).toString(36)}`
    while (taken.has(id))
    return id
  }

  /** Starts the task once the document's queued writes have settled, whatever became of them. */
  private enqueueWrite<T>(artifactId: string, task: () => Promise<T>): Promise<T> {
    // The stored promise never rejects, so a single handler is enough to go on after a failure.
    // Even with nothing waiting, the task starts only after this method has returned.
    const run = (this.writes.get(artifactId) ?? Promise.resolve()).then(task)
    // Hides the outcome from the next write in line, while the caller still gets the result or
    // error through run.
    const settled = run.then(
      () => {},
      () => {},
    )
    this.writes.set(artifactId, settled)
    void settled.then(() => {
      // If a later write has joined the queue, the map holds that write's promise. Deleting it
      // would let the next write start beside one that is still running.
      if (this.writes.get(artifactId) === settled) this.writes.delete(artifactId)
    })
    return run
  }

  private async runOperation(
    session: OpenArtifact,
    key: string,
    record: OperationRecord,
    request: OperationRequest,
    executionIdentity: ExecutionIdentity | undefined,
  ): Promise<ExecuteResult> {
    this.replaceRecord(key, { ...record, status: 'running' })
    try {
      // The signal may have fired while the operation waited. Once the session has been called,
      // cancelling is up to the session, which gets the signal with the request.
      if (request.signal?.aborted) throw cancelled()
      this.assertStillOpen(session)
      const answer = await session.execute!(request, executionIdentity && { executionIdentity })
      // Checked before the record is completed, because a completed record must be able to go
      // through JSON and back. A batch with a bad answer counts as failed even if its write
      // stands, which the error then says.
      assertJsonAnswer(answer, request.commands)
      // Stores the redacted answer, while the caller below gets the answer itself.
      this.replaceRecord(key, {
        ...record,
        status: 'completed',
        completedAt: new Date().toISOString(),
        afterRevision: answer.revision,
        result: redactSecrets(answer),
      })
      return answer
    } catch (thrown) {
      const error = toHarnessError(thrown)
      const { code, message, details } = error
      // The record gets the same code and message that the caller gets. Cancelled is told from
      // failed by the code alone, so an AbortError from the session counts as cancelled once it is
      // converted.
      this.replaceRecord(key, {
        ...record,
        status: code === 'OperationCancelled' ? 'cancelled' : 'failed',
        completedAt: new Date().toISOString(),
        error: { code, message, ...(details !== undefined && { details }) },
      })
      throw error
    }
  }

  /** A write that waited must not go into an editor that has been closed or replaced: it would be lost. */
  private assertStillOpen(session: OpenArtifact): void {
    const { artifactId } = session
    // A closed document already throws in requireSession, with ArtifactNotOpen. The comparison is
    // by object, so a new session under the same id is recognised as another one.
    if (this.requireSession(artifactId) === session) return
    throw new ArtifactOperationError(
      'SessionEpochMismatch',
      `Artifact ${artifactId} was opened anew while the operation waited. Re-read the document and send the request again.`,
    )
  }

  private rememberOperation(key: string, operation: RememberedOperation): void {
    this.operations.set(key, operation)
    this.forgetOldOperations()
    this.emit(operation.record)
  }

  private replaceRecord(key: string, record: OperationRecord): void {
    const operation = this.operations.get(key)
    if (!operation) return
    // Setting a key that exists keeps its place in the map, so the order stays that of acceptance,
    // whatever finishes first.
    this.operations.set(key, { ...operation, record })
    this.forgetOldOperations()
    this.emit(record)
  }

  /** Only finished operations go: a pending one that is sent again would otherwise run twice. */
  private forgetOldOperations(): void {
    // May stay above zero while operations are pending. With 150 pending and a limit of 100 the
    // excess is 50 and nothing goes; then each of the first fifty to finish makes room for one,
    // until 100 are left.
    let excess = this.operations.size - this.maxRemembered
    if (excess <= 0) return
    for (const [key, { record }] of this.operations) {
      if (!isFinished(record)) continue
      this.operations.delete(key)
      if (--excess <= 0) return
    }
  }

  private emit(record: OperationRecord): void {
    for (const listener of this.listeners) {
      try {
        listener(record)
      } catch (error) {
        // A list of activity that fails must not fail the operation.
        console.error(error)
      }
    }
  }
}

function describeSession(session: OpenArtifact): ArtifactDescription {
  const { artifactId, format, capabilities } = session
  return { artifactId, format, capabilities, state: session.getState() }
}

function operationKey(artifactId: string, operationId: string): string {
  // The separator keeps pairs apart that would otherwise run together, such as a with bc and ab
  // with c.
  return `${artifactId}\0${operationId}`
}

function isFinished({ status }: OperationRecord): boolean {
  return status === 'completed' || status === 'failed' || status === 'cancelled'
}

function cancelled(): ArtifactOperationError {
  return new ArtifactOperationError('OperationCancelled', 'The operation was cancelled.')
}

function unsupported(artifactId: string, what: string): ArtifactOperationError {
  return new ArtifactOperationError('UnsupportedCapability', `Artifact ${artifactId} ${what}.`)
}

function errorOfRecord({ error }: OperationRecord): ArtifactOperationError {
  // A saved code that isn't known becomes OperationFailed. If the record has no details, the whole
  // recorded error takes their place, so the original code can still be read there.
  const code = isOperationErrorCode(error?.code) ? error.code : 'OperationFailed'
  return new ArtifactOperationError(code, error?.message ?? 'Operation failed', error?.details ?? error)
}

const READING_HINT =
  'The document is open for reading only. Its manifest offers commands that change it while people can edit it.'

/** What a batch does, once it is known that it does one thing and that the manifest offers all of it. */
function acceptedEffect(session: OpenArtifact, request: OperationRequest): Exclude<CommandEffect, 'unknown'> {
  const { commands, baseRevision } = request
  const table = readCommandEffects(session.getCommandManifest?.())
  // An entry that is null or has no type counts as unknown instead of breaking the check.
  const effects = new Set(commands.map((command) => table.get(command?.type) ?? 'unknown'))
  // Tested before unknown commands, so a batch of a read, a write and an unlisted command is
  // refused as mixed.
  if (effects.has('read') && effects.has('write')) {
    throw new ArtifactOperationError(
      'MixedCommandEffects',
      'Read and write commands must be executed in separate calls.',
    )
  }
  if (effects.has('unknown')) {
    // Points to the first command that isn't listed: for text.get followed by text.gett the index
    // is 1.
    const commandIndex = commands.findIndex((command) => (table.get(command?.type) ?? 'unknown') === 'unknown')
    const type: unknown = commands[commandIndex]?.type
    const suggestions = typeof type === 'string' ? suggestAiCommandTypes(type, [...table.keys()].map(String)) : []
    throw new ArtifactOperationError(
      'InvalidRequest',
      'Every artifact command must be advertised by the current command manifest.',
      // Manifests of documents that are only read offer no writes, whose names are right all the same.
      { commandIndex, type, suggestions, ...(session.getState().readonly && { hint: READING_HINT }) },
    )
  }
  if (effects.has('host')) {
    // Counts commands, not effects, so even the same host command given twice is refused.
    if (commands.length === 1) return 'host'
    throw new ArtifactOperationError(
      'MixedCommandEffects',
      'A command that the host carries out must be the only one in its call.',
    )
  }
  if (effects.has('write')) return 'write'
  // Reached without a read only by an empty batch: with a baseRevision it counts as a write and is
  // queued, without one as a read. A batch of reads stays a read even if it names a revision.
  return !effects.has('read') && baseRevision !== undefined ? 'write' : 'read'
}

/** A digest by which a repeated request is recognised. The request itself, which may hold passwords, isn't kept. */
export function fingerprintOperationRequest(request: OperationRequest, executionIdentity?: ExecutionIdentity): string {
  // Operation id and signal are left out, so a retry may bring a new signal. The order of keys
  // inside a command does count, because the digest is taken from the JSON text.
  const { commands, baseRevision, summary, diagnostics, aliasScope } = request
  try {
    // Everything after the fingerprint relies on commands being an array, so anything else has to
    // be refused here.
    if (!Array.isArray(commands)) throw new ArtifactValueError('$.commands', 'a list of commands is required')
    const value = { commands, baseRevision, summary, diagnostics, aliasScope, executionIdentity }
    assertArtifactJsonValue(value)
    return `sha256-${sha256Sync(JSON.stringify(value))}`
  } catch (error) {
    let detail = ''
    if (error instanceof ArtifactValueError) detail = ` at ${error.path}: ${error.reason}`
    else if (error instanceof Error) detail = `: ${error.message}`
    throw new ArtifactOperationError('InvalidRequest', `Artifact command requests must be JSON-serializable${detail}.`)
  }
}

function assertJsonAnswer({ result, wrote, revision }: ExecuteResult, commands: readonly ArtifactCommand[]): void {
  try {
    // Only result is examined; wrote and revision are used below to tell whether the write stands.
    assertArtifactJsonValue(result)
  } catch (error) {
    const subject = describeCommandSubject(error, commands)
    const reason = error instanceof Error ? error.message : String(error)
    const committed = wrote ? ' The write was committed: do not repeat it.' : ''
    throw new ArtifactOperationError(
      'OperationFailed',
      `${subject} answered with a value that is not JSON (${reason}).${committed}`,
      {
        commitState: wrote ? 'committed' : 'unchanged',
        revision,
      },
    )
  }
}

/** Names the command whose answer failed, as far as the place of the failure tells. */
function describeCommandSubject(failure: unknown, commands: readonly ArtifactCommand[]): string {
  // Takes the index from a path such as $.values[1].size, which gives 1. A path of another shape
  // tells nothing, unless the batch has a single command, which must then be the one.
  const place = failure instanceof ArtifactValueError ? /^\$\.values\[(\d+)\](?=[.[]|$)/.exec(failure.path) : null
  const index = place ? Number(place[1]) : commands.length === 1 ? 0 : undefined
  if (index !== undefined) {
    const type = commands[index]?.type
    return typeof type === 'string' ? `Artifact command \`${type}\`` : `Artifact command at index ${index}`
  }
  // Without an index the message lists the types of the batch and skips entries whose type isn't a
  // string.
  const types = commands.filter((command) => typeof command?.type === 'string').map((command) => `\`${command.type}\``)
  return types.length ? `Artifact command batch (${types.join(', ')})` : 'Artifact command batch'
}
