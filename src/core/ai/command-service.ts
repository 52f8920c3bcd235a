import {
  AI_BATCH_TEXTS,
  assertAiBaseRevision,
  assertAiBatchShape,
  type AiBatchLimits,
  type AiBatchTexts,
  type AiRevisionTexts,
} from './batch'
import { sanitizeAiBinaryResponse } from './answers/binary-content'
import type { AiCommand } from './commands/command'
import { type AiCommandInput, type AiFieldTexts, describeAiFields } from './commands/command-schema'
import { AI_DEFAULT_MAX_RESPONSE_BYTES, assertAiDeliveryBudget, deliverAiResponse } from './answers/delivery'
import { aiError, type AiErrorFactory } from './answers/error'
import { markUnchanged, projectAiError } from './answers/error-projection'
import { buildAiManifest, type AiFamilyDescription, type AiManifestRequest } from './commands/family-manifest'
import { registerAiHostCommands, type AiHostCommand } from './commands/host-commands'
import { aiResponseByteLength } from './answers/json-size'
import { type AiCommandDescriptor, type AiManifest, aiManifestDigest } from './commands/manifest'
import type { AiResourceDescriptor, AiResourceOptions } from './resources/resource-host'
import { AiOutputResourceManager } from './resources/resources'
import { aiSaveCommandDescriptor, createAiSaveGate, type AiPersistenceResult, type AiSaveGate } from './saving'
import { type AiSchemaDialect, type AiSchemaRecord, validateAiSchemaValue } from './commands/schema'
import { discoveryCommands, resourceCommands, transferCommands } from './commands/shared-commands'
import { aiCommandTypeHint, suggestAiCommandTypes } from './commands/suggestions'
import {
  AI_TRANSFER_CAPTURE_COMMAND_TYPE,
  AI_TRANSFER_INSERT_COMMAND_TYPE,
  runAiTransferCapture,
  runAiTransferInsert,
  type AiContentTransferStore,
  type AiTransferAdapter,
  type AiTransferSource,
} from './transfer'

/** What a caller sends beside the commands. */
export interface AiExecuteOptions {
  readonly baseRevision?: unknown
  readonly summary?: string
  readonly diagnostics?: unknown
  readonly aliasScope?: unknown
  readonly executionIdentity?: { readonly actorId: string }
  readonly [option: string]: unknown
}

/** What one transaction of write commands did. */
export interface AiWriteReceipt {
  /** The revision that it left. */
  readonly revision: number
  readonly noop?: boolean
  readonly createdIds?: readonly string[]
  readonly affectedIds?: readonly string[]
  readonly deletedIds?: readonly string[]
  readonly [field: string]: unknown
}

export interface AiCommandResult extends AiWriteReceipt {
  readonly success: true
  /** One answer for each read command, in order. */
  readonly values?: readonly unknown[]
  readonly persistence?: AiPersistenceResult
}

export interface AiCommandServiceLimits extends AiBatchLimits {
  readonly maxWriteCommands?: number
}

/** The sentences in which families differ. */
export interface AiCommandServiceTexts extends AiBatchTexts {
  readonly readOnly: string
  /** The same of one command, where the family says it with its name. */
  readonly refusedWrite?: (type: string) => string
  readonly separateCalls: string
  /** Why a command is missing that needs something of the host. */
  readonly unavailable: string
  /** The same of one command, where the family says it with its name. */
  readonly refusedMissing?: (type: string) => string
  /** The host refused a change. */
  readonly denied: (type: string) => string
  /** Nothing of that name exists. Names that are close follow. */
  readonly unknown: (type: string) => string
  /** A command without a type. */
  readonly untyped: (commandIndex: number) => string
  /** The host stores nothing. */
  readonly notSaving?: string
  /** A read was meant for another revision, or the document changed while it was read. */
  readonly movedRead?: string
  /** Content was to be taken or inserted at another revision than the document's. */
  readonly transferRevision?: Readonly<Record<'capture' | 'insert', AiRevisionTexts>>
}

export interface AiCommandServiceOptions<Context> extends AiFamilyDescription {
  /** The editor's name in messages, such as "Diagram". */
  readonly label: string
  /** Such as "vsdx". */
  readonly editorKind: string
  /** The family's table. It may replace commands that the service brings itself. */
  readonly commands: readonly AiCommand<Context>[]
  readonly fieldTexts?: AiFieldTexts
  /** What the family says of commands that the service brings itself, by their types. */
  readonly descriptions?: Readonly<Record<string, string>>
  /** How `manifest.get` shows the input of commands unless it is told. */
  readonly manifestFormat?: AiManifestRequest['format']
  readonly dialect?: AiSchemaDialect
  readonly limits: AiCommandServiceLimits
  readonly error?: AiErrorFactory
  readonly texts?: Partial<AiCommandServiceTexts>
  /** The code for commands that don't exist; "InvalidArgument" unless the family has another. */
  readonly unknownCode?: string
  /** The code for failures that have none of their own; "ActionFailed" unless the family has another. */
  readonly failureCode?: string
  /** How callers get at what an error had to leave out. */
  readonly diagnosticsHint?: string
  /** What answers to reads say beside their values. */
  readonly readReceipt?: Readonly<Record<string, unknown>>
  /**
   * The failure for a caller who asks the manifest about types that don't exist, or that are refused with this code.
   * Without it the manifest names such types.
   */
  readonly refuseAsked?: (types: readonly string[], code?: string) => Error
  /** Refuses what the family never takes from callers, before anything else is said of the command. */
  readonly refuseFields?: (command: AiCommandInput, commandIndex: number) => void
  readonly isReadOnly: () => boolean
  readonly getRevision: () => number
  readonly getContext: () => Context
  /** Puts into the document what a person has typed so far: answers tell what the screen shows. */
  readonly takeInTyping?: () => void
  /** Applies the write commands of one call as one transaction, or none of them. */
  readonly write?: (
    commands: readonly AiCommandInput[],
    options: AiExecuteOptions,
  ) => AiWriteReceipt | Promise<AiWriteReceipt>
  /** Asked for each write before any is applied. */
  readonly permission?: (command: AiCommandInput, context: Context) => boolean | Promise<boolean>
  /** What the workspace lends for answers, temporary resources and saving. */
  readonly resourceOptions?: AiResourceOptions
  readonly hostCommands?: readonly AiHostCommand<Context>[]
  readonly transfer?: {
    readonly store: AiContentTransferStore
    /** Its `insert` gets the whole insert command; without one content is only taken from here. */
    readonly adapter: AiTransferSource & Partial<AiTransferAdapter<AiCommandInput>>
    /** Fields of the insert command beside the handle, such as a target page. */
    readonly insertFields?: Readonly<Record<string, AiSchemaRecord>>
    /** What a capture takes here; a sentence for callers. */
    readonly captures?: string
  }
}

/** A command's row, and what callers see of it. */
interface Entry<Context> {
  readonly command: AiCommand<Context>
  readonly descriptor: AiCommandDescriptor
}

const usualDiagnosticsHint = 'Use resource.materialize with fullContent.handle in the same Host.'
const maxInlineIds = 256

/**
 * The AI commands of an open document, made from a family's table. The service brings the rest: the manifest, checks of
 * batches and revisions, saving, transfer between documents, and the delivery of answers and errors of any size.
 */
export class AiCommandService<Context = unknown> {
  /** The session's temporary resources. */
  readonly resources: AiOutputResourceManager
  private readonly options: AiCommandServiceOptions<Context>
  private readonly error: AiErrorFactory
  private readonly texts: AiCommandServiceTexts
  private readonly maxBytes: number
  private readonly saveGate: AiSaveGate
  private readonly entries = new Map<string, Entry<Context>>()
  private knownHash: { readonly key: string; readonly hash: string } | undefined

  constructor(options: AiCommandServiceOptions<Context>) {
    const { label, isReadOnly, getRevision, resourceOptions = {} } = options
    this.options = options
    this.error = options.error ?? aiError
    this.texts = {
      ...AI_BATCH_TEXTS,
      readOnly: `This ${label} session is read-only: write commands are unavailable.`,
      separateCalls: 'Read and write commands must be executed in separate calls.',
      unavailable: 'This command requires a Host capability that is not configured.',
      denied: (type) => `The host denied ${type}.`,
      unknown: (type) => `Unknown ${label} command type: ${type}.`,
      untyped: (commandIndex) => `commands[${commandIndex}].type must be a non-empty string.`,
      ...options.texts,
    }
    this.maxBytes = resourceOptions.maxResponseBytes ?? AI_DEFAULT_MAX_RESPONSE_BYTES
    this.resources = new AiOutputResourceManager({
      error: this.error,
      host: resourceOptions.resourceHost,
      ttlMs: resourceOptions.resourceTtlMs,
      maxResources: resourceOptions.maxResources,
      maxBytes: resourceOptions.maxResourceBytes,
    })
    const { persist } = resourceOptions
    this.saveGate = createAiSaveGate({
      persist,
      error: this.error,
      editorLabel: label,
      notEnabled: this.texts.notSaving,
      isReadOnly,
      getRevision,
      getContext: () => this.getContext(),
    })
    this.addCommands()
  }

  /** What `context.get` answers. */
  getContext(): Context & { readonly manifestHash: string } {
    return { ...this.options.getContext(), manifestHash: this.manifestHash() }
  }

  /** Worked out anew only when other commands are on offer. */
  private manifestHash(): string {
    const offered = [...this.entries.values()].filter(({ command }) => !this.refusal(command))
    const key = offered.map(({ descriptor }) => descriptor.type).join()
    if (this.knownHash?.key !== key) {
      this.knownHash = { key, hash: aiManifestDigest(offered.map(({ descriptor }) => descriptor)) }
    }
    return this.knownHash.hash
  }

  getCommandManifest(request?: AiManifestRequest): AiManifest {
    const { refuseAsked } = this.options
    if (refuseAsked && request?.types) {
      const missing = request.types.filter((type) => !this.entries.has(type))
      if (missing.length > 0) throw refuseAsked(missing)
      const refused = request.types.filter((type) => this.refusal(this.entries.get(type)!.command))
      const [first] = refused
      if (first !== undefined) throw refuseAsked(refused, this.refusal(this.entries.get(first)!.command)!.code)
    }
    const isReadOnly = this.options.isReadOnly()
    const commands = [...this.entries.values()].map(({ command, descriptor }) => ({
      descriptor,
      isAvailable: !this.refusal(command),
    }))
    const reason = isReadOnly ? this.texts.readOnly : this.texts.unavailable
    return buildAiManifest(this.options, commands, isReadOnly ? 'read' : 'readWrite', reason, request)
  }

  /** The answer, or its summary with the place of the whole when it is too large. Fails with the family's errors. */
  async executeCommands(
    input: AiCommandInput | readonly AiCommandInput[],
    options: AiExecuteOptions = {},
  ): Promise<unknown> {
    const maxBytes = this.maxBytes
    assertAiDeliveryBudget(maxBytes, this.error)
    const store = this.resources.canDeliver()
      ? (blob: Blob): Promise<AiResourceDescriptor> => this.resources.create(blob, { extension: 'json' })
      : undefined
    const revision = this.options.getRevision()
    try {
      const result = await this.run(Array.isArray(input) ? input : [input as AiCommandInput], options)
      return await deliverAiResponse(result, {
        maxBytes,
        summary: summarizeAiCommandResult(result),
        committed: result.noop !== true || !result.values,
        store,
        error: this.error,
      })
    } catch (failure) {
      if (this.options.getRevision() === revision) markUnchanged(failure)
      const { diagnosticsHint: readHint = usualDiagnosticsHint } = this.options
      throw await projectAiError(failure, { maxBytes, delivery: store && { store, readHint } })
    }
  }

  /** Releases the session's temporary resources. */
  close(): void {
    this.resources.releaseAll()
  }

  private addCommands(): void {
    const { commands, fieldTexts, descriptions, manifestFormat, transfer, resourceOptions, hostCommands } = this.options
    const unlessHost = (isOffered: unknown) => () => (isOffered ? undefined : this.texts.unavailable)
    const shared: AiCommand<Context>[] = [
      ...discoveryCommands<Context>((request) =>
        this.getCommandManifest({ ...(manifestFormat && { format: manifestFormat }), ...request }),
      ),
      { ...aiSaveCommandDescriptor('document'), unavailable: unlessHost(resourceOptions?.persist) },
      ...transferCommands<Context>(transfer, unlessHost(transfer)),
      ...(resourceOptions?.resourceHost ? resourceCommands<Context>() : []),
    ]
    const add = (command: AiCommand<Context>) => {
      const { run: _run, unavailable: _unavailable, ...descriptor } = command
      this.entries.set(command.type, { command, descriptor })
    }
    for (const command of commands) {
      const schema = fieldTexts
        ? describeAiFields(command.type, command.schema as AiSchemaRecord, fieldTexts)
        : command.schema
      add({ ...command, schema })
    }
    for (const command of shared) {
      const { type, description } = command
      if (!this.entries.has(type)) add({ ...command, description: descriptions?.[type] ?? description })
    }

    const groups = new Set([...this.entries.values()].map(({ command }) => command.group))
    const services = { readResource: (handle: string) => this.resources.read(handle) }
    for (const { descriptor, execute } of registerAiHostCommands(hostCommands, this.entries.keys(), groups).values()) {
      add({ ...descriptor, run: (command, { context }) => execute(command, context, services) })
    }
  }

  /** Why a command of the family can't run now. */
  private refusal({
    type,
    effect,
    unavailable,
    sparesDocument,
  }: AiCommand<Context>): { readonly code: string; readonly message: string } | undefined {
    if (effect !== 'read' && this.options.isReadOnly() && !sparesDocument?.()) {
      const { refusedWrite, readOnly } = this.texts
      return { code: 'ReadOnly', message: refusedWrite?.(type) ?? readOnly }
    }
    const reason = unavailable?.()
    if (reason === undefined) return undefined
    const own = reason === this.texts.unavailable ? this.texts.refusedMissing?.(type) : undefined
    return { code: 'NotSupported', message: own ?? reason }
  }

  private async run(commands: readonly AiCommandInput[], options: AiExecuteOptions): Promise<AiCommandResult> {
    assertAiBatchShape(commands, { error: this.error, limits: this.options.limits, texts: this.texts })
    const saved = await this.saveGate.run(commands, options)
    if (saved) return { ...saved }
    const rows = commands.map((command, commandIndex) => this.resolve(command, commandIndex))
    const alone = rows.findIndex(({ batchable }) => !batchable)
    if (alone >= 0 && rows.length > 1) {
      throw this.error('InvalidArgument', `${rows[alone]!.type} must be called alone.`, {
        commandIndex: alone,
        path: `commands[${alone}]`,
      })
    }
    const [{ type, run }] = rows as [AiCommand<Context>]
    // Families without an adapter answer these commands themselves.
    const isShared = !run && this.options.transfer !== undefined
    if (isShared && type === AI_TRANSFER_CAPTURE_COMMAND_TYPE) return this.capture(commands[0]!)
    if (isShared && type === AI_TRANSFER_INSERT_COMMAND_TYPE) return this.insert(commands[0]!, options)
    const writes = rows.filter(({ effect }) => effect === 'write').length
    if (writes && writes < rows.length) throw this.error('InvalidArgument', this.texts.separateCalls)
    if (writes) return this.write(commands, options)
    return this.read(rows, commands, options.baseRevision).catch((failure: unknown) => {
      // What somebody types may have moved the revision meanwhile.
      markUnchanged(failure)
      throw failure
    })
  }

  /** The row of a command, once it is known to be on offer and well formed. */
  private resolve(command: AiCommandInput, commandIndex: number): AiCommand<Context> {
    const { unknownCode = 'InvalidArgument', defs, dialect } = this.options
    const path = `commands[${commandIndex}]`
    const place = { commandIndex, path: `${path}.type` }
    const type: unknown = command?.type
    if (typeof type !== 'string' || !type) {
      throw this.error('InvalidArgument', this.texts.untyped(commandIndex), place)
    }
    const entry = this.entries.get(type)
    if (!entry) {
      const offered = [...this.entries.values()].filter((other) => !this.refusal(other.command))
      const suggestions = suggestAiCommandTypes(
        type,
        offered.map((other) => other.descriptor.type),
      )
      throw this.error(unknownCode, `${this.texts.unknown(type)}${aiCommandTypeHint(suggestions)}`, {
        ...place,
        details: { type, suggestions },
      })
    }
    const refusal = this.refusal(entry.command)
    if (refusal) throw this.error(refusal.code, refusal.message, { ...place, details: { type } })
    this.options.refuseFields?.(command, commandIndex)
    const violation = validateAiSchemaValue(command, entry.descriptor.schema, path, { defs, dialect })
    if (violation) throw this.error('InvalidArgument', violation.message, { commandIndex, path: violation.path })
    return entry.command
  }

  private async read(
    rows: readonly AiCommand<Context>[],
    commands: readonly AiCommandInput[],
    baseRevision: unknown,
  ): Promise<AiCommandResult> {
    const { getRevision, readReceipt, takeInTyping } = this.options
    // Before the typing: beside somebody who writes on, no revision that callers know would do.
    this.assertReadRevision(baseRevision)
    takeInTyping?.()
    const revision = getRevision()
    const context = this.getContext()
    const values = await Promise.all(
      rows.map(async (row, commandIndex) => {
        const call = { commandIndex, context, resources: this.resources }
        return sanitizeAiBinaryResponse(await this.attempt(commandIndex, () => row.run!(commands[commandIndex]!, call)))
      }),
    )
    // Answers from two revisions together would mislead.
    this.assertReadRevision(revision)
    return { success: true, revision, noop: true, ...readReceipt, values }
  }

  private assertReadRevision(baseRevision: unknown): void {
    const { movedRead } = this.texts
    const revision = this.options.getRevision()
    if (movedRead !== undefined && Number.isInteger(baseRevision) && baseRevision !== revision) {
      throw this.error('RevisionConflict', movedRead, { path: 'baseRevision', details: { baseRevision, revision } })
    }
    this.assertRevision(baseRevision, { required: false })
  }

  private async write(commands: readonly AiCommandInput[], options: AiExecuteOptions): Promise<AiCommandResult> {
    const { limits, write } = this.options
    const { maxWriteCommands = Infinity } = limits
    if (commands.length > maxWriteCommands) {
      throw this.error('LimitExceeded', this.texts.tooManyWrites(maxWriteCommands, commands.length), {
        details: { limit: maxWriteCommands, received: commands.length },
      })
    }
    this.assertRevision(options.baseRevision)
    await this.assertPermitted(commands, options.baseRevision)
    const receipt = await this.attempt(commands.length === 1 ? 0 : undefined, () => write!(commands, options))
    if (receipt.noop) return { success: true, ...receipt }
    const { revision, createdIds = [], affectedIds = [], deletedIds = [] } = receipt
    const { summary } = options
    const persistence = await this.saveGate.persistWrite({
      revision,
      trigger: 'write',
      ...(summary && { summary }),
      createdIds,
      affectedIds,
      deletedIds,
    })
    return { success: true, ...receipt, ...(persistence && { persistence }) }
  }

  private async capture(command: AiCommandInput): Promise<AiCommandResult> {
    const revision = this.options.getRevision()
    const texts = this.texts.transferRevision?.capture
    this.assertRevision(command.baseRevision, { commandType: command.type, ...texts })
    const transfer = this.transferContext()
    const value = await this.attempt(0, () => runAiTransferCapture(transfer, this.getContext(), revision))
    return { success: true, revision, noop: true, values: [value] }
  }

  private async insert(command: AiCommandInput, { baseRevision }: AiExecuteOptions): Promise<AiCommandResult> {
    const { getRevision } = this.options
    const texts = this.texts.transferRevision?.insert
    this.assertRevision(baseRevision, { commandType: command.type, ...texts })
    await this.assertPermitted([command], baseRevision)
    const revision = getRevision()
    const transfer = this.transferContext()
    const value = await this.attempt(0, () =>
      runAiTransferInsert(transfer, this.getContext(), command.handle as string, command),
    )
    return { success: true, revision: getRevision(), noop: getRevision() === revision, values: [value] }
  }

  private transferContext() {
    const { store, adapter } = this.options.transfer!
    // Inserting is only offered where the editor can do it.
    return {
      store,
      adapter: adapter as AiTransferAdapter<AiCommandInput>,
      editorKind: this.options.editorKind,
      error: this.error,
      commandIndex: 0,
    }
  }

  private async assertPermitted(commands: readonly AiCommandInput[], baseRevision: unknown): Promise<void> {
    const { resourceOptions, permission = resourceOptions?.permission } = this.options
    if (!permission) return
    const context = this.getContext()
    for (const [commandIndex, command] of commands.entries()) {
      let isAllowed: boolean
      try {
        isAllowed = await permission(command, context)
      } catch (cause) {
        throw this.error('PermissionDenied', 'Host authorization failed.', { commandIndex, cause })
      }
      if (!isAllowed) {
        throw this.error('PermissionDenied', this.texts.denied(command.type), { commandIndex })
      }
    }
    // The host may have taken a while.
    this.assertRevision(baseRevision)
  }

  private assertRevision(
    baseRevision: unknown,
    options: { readonly required?: boolean; readonly commandType?: string } & AiRevisionTexts = {},
  ): void {
    const place = { error: this.error, commandIndex: 0 }
    assertAiBaseRevision(baseRevision, this.options.getRevision(), { ...place, ...options })
  }

  /** Failures tell which command they are about and have a code, so that nobody has to guess it from their words. */
  private async attempt<T>(commandIndex: number | undefined, work: () => T | Promise<T>): Promise<T> {
    try {
      return await work()
    } catch (cause) {
      const { code, name } = (typeof cause === 'object' && cause !== null ? cause : {}) as Partial<Error> & {
        code?: unknown
      }
      if (typeof code === 'string' || name === 'AbortError') {
        if (commandIndex !== undefined && name !== 'AbortError') Object.assign(cause as object, { commandIndex })
        throw cause
      }
      const message = cause instanceof Error ? cause.message : String(cause)
      throw this.error(this.options.failureCode ?? 'ActionFailed', message, { commandIndex, cause })
    }
  }
}

/** What stands in for an answer that is too large to send: counts, short id lists, and whether the host stored it. */
export function summarizeAiCommandResult(result: AiCommandResult): Readonly<Record<string, unknown>> {
  const { revision, noop, values, persistence } = result
  const summary: Record<string, unknown> = {
    success: true,
    revision,
    noop: noop === true,
    ...(values && { values: [] }),
  }
  for (const kind of ['created', 'affected', 'deleted'] as const) {
    const ids = result[`${kind}Ids`] ?? []
    summary[`${kind}Count`] = ids.length
    if (aiResponseByteLength(ids) <= maxInlineIds) summary[`${kind}Ids`] = ids
  }
  if (persistence) {
    const { persisted, reason } = persistence
    summary.persistence = { persisted, ...(reason && { reason: reason.slice(0, maxInlineIds) }) }
  }
  return summary
}
