/*
 * Lets a host store the document, either on a `document.save` command or after a committed write.
 * `createAiSaveGate` wraps the host's hook once in `createAiPersistenceGate`, so both routes share
 * one memory of the last stored revision. `run` picks out a save, throws when its conditions
 * aren't met, and otherwise asks the hook, whose own errors come back as `persisted: false`.
 * Callers therefore have to handle both kinds of failure.
 */
import { assertAiBaseRevision } from './batch'
import { aiCommandSchema } from './commands/command-schema'
import { aiError, type AiErrorFactory } from './answers/error'
import { AI_HOST_COMMAND_EFFECT, type AiCommandDescriptor } from './commands/manifest'

/**
 * Only `revision` decides whether the host is asked again; a new summary or other ids for the
 * revision stored last don't reach it.
 */
export interface AiPersistenceRequest {
  readonly revision: number
  /** "save" for `document.save`, "write" after a committed write. */
  readonly trigger: 'save' | 'write'
  readonly summary?: string
  readonly createdIds?: readonly string[]
  readonly affectedIds?: readonly string[]
  readonly deletedIds?: readonly string[]
}

export interface AiPersistenceResult {
  /** False means that nothing was stored and the user should save by hand. */
  readonly persisted: boolean
  readonly reason?: string
  /** This revision was stored before. */
  readonly unchanged?: boolean
}

/** How the host stores a document. Gets the record that the family answers `context.get` with. */
export type AiPersistHook = (
  request: AiPersistenceRequest,
  context: unknown,
) => AiPersistenceResult | Promise<AiPersistenceResult>

export type AiPersistenceGate = (request: AiPersistenceRequest, context: unknown) => Promise<AiPersistenceResult>

/** Asks the host only for revisions that it hasn't stored, and turns its failures into answers. */
export function createAiPersistenceGate(persist: AiPersistHook): AiPersistenceGate {
  // Holds the latest stored revision alone. After 1 and then 2 are stored, a request for 1 would
  // go to the host again.
  let stored: { readonly revision: number; readonly result: AiPersistenceResult } | undefined
  return async (request, context) => {
    // Copies the result, so that `unchanged` marks the repeat and not the remembered answer.
    if (stored?.revision === request.revision) return { ...stored.result, unchanged: true }
    let result: AiPersistenceResult
    try {
      result = await persist(request, context)
    } catch (error) {
      const message = error instanceof Error ? `: ${error.message}` : ''
      return { persisted: false, reason: `Host persistence failed${message}` }
    }
    // Recorded only on an explicit `true`, so a refusal or a failure can be tried again at the
    // same revision.
    if (result.persisted === true) stored = { revision: request.revision, result }
    return result
  }
}

export const AI_SAVE_COMMAND_TYPE = 'document.save'
export const AI_SAVE_COMMAND_TITLE = 'Save document'
export const AI_SAVE_COMMAND_DESCRIPTION =
  'Ask the host to persist the current document state. Takes no arguments: the destination, file name, format, and version identity belong to the host. Requires the latest baseRevision and must be the only command in the call. Read `persistence` in the result: `persisted: false` means nothing was stored and the user should be told to save manually.'

export const aiSaveCommandSchema = /* @__PURE__ */ aiCommandSchema(AI_SAVE_COMMAND_TYPE)

/**
 * `batchable` and `requiresRevision` tell callers what `run` enforces, so they have to change
 * together.
 */
export function aiSaveCommandDescriptor(group: string): AiCommandDescriptor {
  return {
    type: AI_SAVE_COMMAND_TYPE,
    title: AI_SAVE_COMMAND_TITLE,
    description: AI_SAVE_COMMAND_DESCRIPTION,
    group,
    effect: AI_HOST_COMMAND_EFFECT,
    schema: aiSaveCommandSchema,
    batchable: false,
    requiresRevision: true,
  }
}

/**
 * `success` means that the command ran, not that anything was stored: it is true even when
 * `persistence.persisted` is false.
 */
export interface AiSaveResult {
  readonly success: true
  readonly revision: number
  readonly noop: true
  readonly persistence: AiPersistenceResult
}

export interface AiSaveGateOptions<Result> {
  readonly persist?: AiPersistHook
  readonly isReadOnly: () => boolean
  readonly error?: AiErrorFactory
  /** Opens the read-only message. */
  readonly editorLabel: string
  /** What callers are told where the host stores nothing. */
  readonly notEnabled?: string | undefined
  readonly getRevision: () => number
  readonly getContext: () => unknown
  /** Gives the answer the family's form. */
  readonly buildResult?: (result: AiSaveResult) => Result
}

export interface AiSaveGate<Result = AiSaveResult> {
  available(): boolean
  /** The answer to a batch with `document.save`; nothing when there is none in it. */
  run(
    commands: readonly unknown[],
    options?: { readonly baseRevision?: unknown; readonly summary?: string },
  ): Promise<Result | undefined>
  /** Offers a committed write to the host; nothing without persistence. */
  persistWrite(request: AiPersistenceRequest): Promise<AiPersistenceResult | undefined>
}

export function createAiSaveGate<Result = AiSaveResult>(options: AiSaveGateOptions<Result>): AiSaveGate<Result> {
  const { isReadOnly, editorLabel, getRevision, getContext, buildResult, error = aiError } = options
  const { notEnabled = 'document.save is not enabled: the host did not provide persistence.' } = options
  const persist = options.persist && createAiPersistenceGate(options.persist)
  return {
    available: () => persist !== undefined && !isReadOnly(),
    async run(commands, { baseRevision, summary } = {}) {
      // Entries are unvalidated here; the optional chaining lets null and undefined pass as no
      // match.
      const commandIndex = commands.findIndex(
        (command) => (command as { type?: unknown } | null)?.type === AI_SAVE_COMMAND_TYPE,
      )
      if (commandIndex < 0) return undefined
      if (commands.length > 1) {
        throw error(
          'InvalidArgument',
          'document.save must be the only command in a call: saving is not part of a write transaction and cannot be rolled back with one.',
          { commandIndex, path: `commands[${commandIndex}]` },
        )
      }
      if (isReadOnly()) {
        throw error('ReadOnly', `${editorLabel} is read-only: document.save is not available.`, { commandIndex })
      }
      if (!persist) {
        throw error('NotSupported', notEnabled, { commandIndex })
      }
      // Read once, before the wait, so the revision that is checked, sent to the host and answered
      // is the same even if an edit lands meanwhile.
      const revision = getRevision()
      assertAiBaseRevision(baseRevision, revision, { error, commandIndex, commandType: AI_SAVE_COMMAND_TYPE })
      // An absent or empty summary leaves the key out.
      const request: AiPersistenceRequest = { revision, trigger: 'save', ...(summary && { summary }) }
      const result: AiSaveResult = {
        success: true,
        revision,
        noop: true,
        persistence: await persist(request, getContext()),
      }
      return buildResult ? buildResult(result) : (result as Result)
    },
    // Without a hook, `getContext` isn't called either. Read-only state and base revision aren't
    // checked here: the caller passes a write that is already committed.
    persistWrite: async (request) => persist?.(request, getContext()),
  }
}
