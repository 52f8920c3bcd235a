/*
 * Connects the shared AI command service to one open Word document, translating between the
 * caller's ids and the document's own on the way in and out. A call enters through
 * executeCommands, which notes the batch size and may move the base revision forward; the service
 * then runs reads through the wrapper made by bounded and hands writes to executeWrites. Facts
 * about a call travel beside the service in weak maps keyed by the command objects, so those same
 * objects have to pass through it. A 'loaded' or 'system' view event drops the handles, snapshots
 * and identities gathered so far, and close ends the subscription.
 */
import {
  type AiCommand,
  type AiCommandInput,
  AiCommandService,
  type AiContentTransferStore,
  type AiExecuteOptions,
  type AiManifest,
  type AiManifestRequest,
  type AiReadCall,
  type AiResourceOptions,
  type AiSchema,
  assertAiDeliveryBudget,
} from '@/core/ai'
import type { FontLineMetrics } from '../layout'
import type { WordDocument, WordPosition } from '../model'
import type { WordEditorController, WordTransaction } from '../session'
import { withAllowedValues } from './allowed-values'
import { objectDefinitions, unsupportedCommands, wordWriteCommands } from './commands'
import type { WordAiContext } from './context'
import { invalid, placeError, wordAiError } from './errors'
import { documentNodeIndex } from './handles/document-ids'
import { type IdCodec, IdHandleCodec, type IdHandleState } from './handles/id-handles'
import { RequestIds } from './handles/request-ids'
import type { RenderFigurePng } from './host/figure-output'
import type { WordAiHostOptions } from './host/host-options'
import { HostResourceCommands } from './host/resource-commands'
import { ContentControlIdentities, type ResourceEffectsReport } from './identities/identity-policy'
import type { IdentityState } from './identities/identity-store'
import { type RevealAnswer, type RevealRequest, wordReadCommands } from './read-commands'
import { GeneratedListWatch, renewedLists } from './reading/list-watch'
import { boundReadValue, type StoredAnswer } from './reading/response-budget'
import { DocumentSnapshotStore, type SnapshotState } from './reading/snapshots'
import { wordSchemaDialect } from './schema-messages'
import { definitions } from './definitions'
import { semanticPlanners } from './semantic-writes'
import { createTableSourceStorage } from './tables/source-transfer'
import { tableDefinitions } from './tables/steps'
import { revisionRebaseOf } from './writing/revision-rebase'
import { executeWrites } from './writing/write-execution'
import { zoneCommandRows } from './zones/zone-commands'
import { ZoneCommandService, type ZonePorts, type ZoneStore } from './zones/zone-service'

/**
 * The text names commands, answer fields such as nextCursor and the include argument literally, so
 * renaming any of those needs a change here too.
 */
const readingStrategy =
  'document.text.get is the command for "read the document": it returns the body, a block range, or one heading\'s section as blocks of text, and reports a nextCursor to continue from. document.structure.get gives the logical outline when you need the shape before the words, and block.get reads named blocks by blockId. text.find locates wording across the body, headers and footers without reading all of it; a body match carries the blockId block.get accepts, and a header or footer match carries the part headerFooter.text.replace takes. Commands marked paged answer one page at a time: when an answer reports truncated, continue from the nextCursor or nextFrom it returns instead of assuming you have seen the whole document. context.get answers about the document rather than reading it — revision, access, outline, layout — and returns further structures only when you name them in include.'

/**
 * On a shared name the later spread wins: a table definition replaces an object definition, which
 * replaces a general one.
 */
const defs = Object.fromEntries(
  Object.entries({ ...definitions, ...objectDefinitions, ...tableDefinitions }).map(([name, schema]) => [
    name,
    withAllowedValues<AiSchema>(schema),
  ]),
)

/**
 * Given to the service twice, as the standing notice and as the refusal text, so both tell the
 * caller the same thing.
 */
const READ_ONLY =
  'This editor session is read-only for AI; write commands are not available. Read `access` in context.get before planning a write.'
const USUAL_RESPONSE_BYTES = 32_768
const USUAL_INSERTED_LENGTH = 100_000
const USUAL_MEMORY = 200 * 2 ** 20
/** What the answer of a call needs beside the values of its reads. */
const ENVELOPE_BYTES = 256
/**
 * Floor for one read's share, so that a large batch doesn't divide the budget into pieces too
 * small to hold an answer.
 */
const LEAST_SHARE = 1024

/** What the editor or the session without a screen lends to the commands. Hooks are read when they are needed. */
export interface DocxAiAdapterOptions {
  readonly controller: WordEditorController
  /**
   * Asked again on each getAccess call, so a document may turn read-only or writable while the
   * adapter lives.
   */
  readonly isReadOnly: () => boolean
  /** As the workspace passes them on; hosts of Word documents may add those of `WordAiHostOptions`. */
  readonly resourceOptions?: AiResourceOptions
  /**
   * Also serves as the store for table sources; without it the constructor tries to make one from
   * the host's resourceHost.
   */
  readonly contentTransfer?: AiContentTransferStore
  /** Shows a place on screen. */
  readonly reveal?: (request: RevealRequest) => Promise<RevealAnswer>
  readonly fontLineMetrics?: () => FontLineMetrics | undefined
  /** Where a person is writing now. */
  readonly personWrites?: () => WordPosition | undefined
  /** Likewise the others in a shared document. */
  readonly othersWrite?: () => readonly WordPosition[]
  /**
   * What a state of the document says where a person has a text open beside the body, such as a note. Nothing while there
   * is none.
   */
  readonly personHolds?: (document: WordDocument) => unknown
  /** Writes the pages of entries into generated lists, which only layout knows: as part of the step that left a revision. */
  readonly numberLists?: (listIds: readonly string[], made?: number) => Promise<unknown>
  /** Where the host keeps zones now; nothing while there are none. */
  readonly zones?: () => ZoneStore | undefined
  /** Draws a figure as the page shows it. */
  readonly renderFigurePng?: RenderFigurePng
}

/** What hosts hear of commands that they run themselves. */
export interface AppliedCommands {
  /** Nothing when the commands changed nothing. */
  readonly transaction?: WordTransaction
  readonly snapshot: ReturnType<WordEditorController['getSnapshot']>
  readonly resourceEffects?: ResourceEffectsReport
}

/**
 * What serializeState hands out and restoreState takes back. The two optional parts are left out
 * when their owners have nothing to serialize, while snapshots are present in each state.
 */
export interface DocxAiState {
  /** Nothing where ids go as they are. */
  readonly handles?: IdHandleState
  readonly snapshots: SnapshotState
  readonly contentControlIdentities?: IdentityState
}

/**
 * The commands by which connected applications read and change one open Word document. Ids that leave it are short
 * handles, and answers keep within the caller's budget.
 */
export class DocxAiAdapter {
  /**
   * Translates ids in both directions. It must be the one codec shared by reads, writes, the
   * permission hook and errors, or a handle given out by one would mean nothing to another.
   */
  private readonly handles: IdCodec
  private readonly identities: ContentControlIdentities
  /**
   * Tells whether generated lists have fallen behind the document, which answers report as
   * tocStale. It is restarted with the current document at construction and after each load.
   */
  private readonly lists = new GeneratedListWatch()
  private readonly documentSnapshots = new DocumentSnapshotStore()
  private readonly service: AiCommandService<WordAiContext>
  private readonly unsubscribe: () => void
  private readonly maxResponseBytes: number
  /** What writes did to the host's records, by their first commands: told in full, however long the answer is. */
  private readonly effects = new WeakMap<object, ResourceEffectsReport>()
  /** What writes were made of, by their first commands. */
  private readonly transactions = new WeakMap<object, WordTransaction>()
  /**
   * Types that have a planner. The write commands are built with this set, and apply refuses the
   * types in it.
   */
  private readonly semanticTypes: ReadonlySet<string>
  /**
   * What the host asked for, not what is in force: getAccess combines it with isReadOnly.
   */
  private requestedAccess: WordAiContext['access']
  /** How many reads share an answer. */
  private readonly batchSizes = new WeakMap<object, number>()

  constructor(private readonly options: DocxAiAdapterOptions) {
    const { controller, contentTransfer } = options
    const resourceOptions = (options.resourceOptions ?? {}) as WordAiHostOptions
    const { maxInsertedTextLength = USUAL_INSERTED_LENGTH, resolveResource, permission, tagCodec } = resourceOptions
    this.requestedAccess = resourceOptions.access ?? 'readWrite'
    // The resolved number, default included, is what the service receives further down, so the
    // limit it states and the shares computed here come from the same figure.
    this.maxResponseBytes = resourceOptions.maxResponseBytes ?? USUAL_RESPONSE_BYTES
    // Checked before the codec, the commands and the subscription exist, so a rejected budget
    // leaves nothing behind to close.
    assertAiDeliveryBudget(this.maxResponseBytes)
    // A function and not a stored index, because the codec must look ids up in the document as it
    // is at that moment, not as it was at construction.
    const documentIds = () => documentNodeIndex(controller.getDocument())
    // Handles are the default: an absent idAliases gives them too, and just a literal false
    // selects RequestIds.
    this.handles = resourceOptions.idAliases === false ? new RequestIds(documentIds) : new IdHandleCodec(documentIds)
    this.identities = new ContentControlIdentities(controller, resourceOptions)
    const hostPorts = {
      controller,
      ...(resolveResource && { resolveResource }),
      ...(contentTransfer && { contentTransfer }),
      getContext: () => this.getContext(),
      budget: resourceOptions.resourceMemoryBudgetBytes ?? USUAL_MEMORY,
    }
    // A zones hook from the options takes the place of resourceOptions.zones entirely. When the
    // hook returns nothing there are no zones, and the resource option isn't consulted.
    const zonePorts: ZonePorts = {
      ...hostPorts,
      zones: options.zones ?? (() => resourceOptions.zones),
      ...(resourceOptions.zoneReferences && { zoneReferences: resourceOptions.zoneReferences }),
      mayWrite: () => this.requestedAccess !== 'read',
    }
    const zones = new ZoneCommandService(zonePorts)
    // Reads and planners are given the same store. If neither source yields one, the key is left
    // out for both.
    const tableSources = contentTransfer ?? createTableSourceStorage(resourceOptions.resourceHost)
    const planners = semanticPlanners({ ...(tableSources && { tableSources }), getContext: () => this.getContext() })
    // Has to be filled before wordWriteCommands is called below, which takes it as plannedTypes.
    this.semanticTypes = new Set(Object.keys(planners))
    const reads = wordReadCommands({
      ...hostPorts,
      ...(tableSources && { tableSources }),
      snapshots: this.documentSnapshots,
      // Must stay a deferred call: the service that answers it is built from these very reads and
      // doesn't exist yet.
      getManifest: (request) => this.getCommandManifest(request),
      showControl: (item, control) => this.identities.shown(item, control),
      // Receives the decoded command, not the caller's object, which is why bounded copies the
      // batch size over to it.
      room: (command) => this.shareOf(command),
      ...(options.reveal && { reveal: options.reveal }),
      ...(options.renderFigurePng && { renderFigurePng: options.renderFigurePng }),
      fontLineMetrics: () => options.fontLineMetrics?.(),
    })
    // Paths and transfers are switched on by what the host itself supplied; a table store made as
    // a fallback above doesn't count as transfer support.
    const writes = wordWriteCommands({
      resolvesPaths: Boolean(resolveResource),
      transfers: Boolean(contentTransfer),
      plannedTypes: this.semanticTypes,
      ...(tagCodec?.schema && { tagSchema: tagCodec.schema }),
    })
    this.service = new AiCommandService<WordAiContext>({
      version: 4,
      label: 'Word',
      editorKind: 'docx',
      readingStrategy,
      facts: { unsupported: unsupportedCommands },
      defs,
      dialect: wordSchemaDialect,
      commands: [
        ...reads.map((command) => ({ ...command, schema: withAllowedValues(command.schema) })),
        ...zoneCommandRows(zones, zonePorts),
        ...writes,
      ].map((command) => this.bounded(command)),
      statedLimits: { maxInsertedTextLength, maxResponseBytes: this.maxResponseBytes },
      limits: { maxCommands: 100, maxWriteCommands: 100, maxRequestBytes: 4 * 2 ** 20 },
      error: wordAiError,
      descriptions: {
        'resource.get': "Read metadata for a temporary resource: a rendered figure PNG or a read's `fullContent` JSON.",
        'resource.materialize':
          'Ask the Host to materialize a temporary resource (figure PNG, `fullContent` JSON) at a Host-controlled temporary path.',
        'resource.release': 'Release a temporary resource handle.',
      },
      diagnosticsHint: 'Read complete diagnostics using resource.materialize with fullContent.handle in this Host.',
      readOnlyNotice: READ_ONLY,
      texts: {
        denied: (type) => `AI action was denied: ${type}`,
        movedRead: 'The read revision changed; reread context and restart pagination.',
        readOnly: READ_ONLY,
      },
      ...(permission && {
        // The host judges the decoded command, so its rule sees the document's ids and not the
        // short handles.
        permission: (command: AiCommandInput, context: WordAiContext) =>
          permission(this.handles.decodeRead(command), context),
      }),
      isReadOnly: () => this.getAccess() === 'read',
      getRevision: () => controller.getRevision(),
      getContext: () => this.getContext(),
      // Runs one batch of writes. The maps are keyed by its first command, under which
      // executeCommands and apply look up the effects and the transaction afterwards.
      write: async (commands, execution) => {
        // Filled by renewLists while executeWrites runs and read again after it, so that lists
        // just renewed are taken into account when staleness is judged. It stays empty if the
        // callback isn't reached.
        let renewed: readonly string[] = []
        const receipt = await executeWrites(
          {
            controller,
            handles: this.handles,
            planners,
            resources: new HostResourceCommands(hostPorts),
            zones,
            identities: this.identities,
            maxInsertedTextLength,
            personWrites: () => options.personWrites?.(),
            othersWrite: () => options.othersWrite?.() ?? [],
            personHolds: (document) => options.personHolds?.(document),
            onTransaction: (transaction) => this.transactions.set(commands[0]!, transaction),
            renewLists: async (before, written) => {
              const document = controller.getDocument()
              renewed = renewedLists(before, document, written)
              // Names the revision that the writes left, so that page numbers can join that step.
              // Going from revision 7 to 8 gives 8; if the document is still at 7 there is no step
              // to join, and the value is undefined.
              const made = document.revision === before.revision ? undefined : document.revision
              if (renewed.length > 0) await options.numberLists?.(renewed, made)
              return renewed
            },
          },
          commands,
          execution,
        )
        // Read after executeWrites has finished, so the reported revision includes whatever
        // numbering the lists added.
        const after = controller.getDocument()
        // Effects are taken out of the receipt here and put back by executeCommands, past the
        // point where the service handles the answer.
        const { resourceEffects, ...told } = receipt
        if (resourceEffects) this.effects.set(commands[0]!, resourceEffects as ResourceEffectsReport)
        return {
          ...told,
          revision: after.revision,
          ...(this.lists.isStale(after, renewed) && { tocStale: true }),
        }
      },
      resourceOptions: { ...resourceOptions, maxResponseBytes: this.maxResponseBytes },
    })
    this.lists.restart(controller.getDocument())
    // Ordinary edits return early, so handles and snapshots outlive them. After a load or a system
    // change they could point into a document that is no longer there, so all of them go together.
    this.unsubscribe = controller.subscribeView(({ type }) => {
      if (type !== 'loaded' && type !== 'system') return
      this.lists.restart(controller.getDocument())
      this.handles.invalidateHandles()
      this.documentSnapshots.clear()
      this.identities.clear()
    })
  }

  /**
   * Optional facts are left out instead of being sent as false or zero: no tocStale while lists
   * are current, no repairsAppliedCount for an empty list, no documentName for an empty name.
   */
  getContext(): WordAiContext {
    const { controller } = this.options
    const { revision, mode, dirty, document, repairsApplied } = controller.getSnapshot()
    const { documentName } = document.metadata
    return {
      version: 3,
      format: 'docx',
      editorKind: 'docx',
      revision,
      mode,
      access: this.getAccess(),
      dirty,
      ...(this.lists.isStale(document) && { tocStale: true as const }),
      ...(repairsApplied?.length && { repairsAppliedCount: repairsApplied.length }),
      ...(documentName && { documentName }),
    }
  }

  /**
   * The stricter side wins: a host grant of readWrite on a read-only session gives 'read', and so
   * does a grant of 'read' on a writable one.
   */
  getAccess(): WordAiContext['access'] {
    return this.requestedAccess === 'read' || this.options.isReadOnly() ? 'read' : 'readWrite'
  }

  /** What the host grants from now on; a document that can't be changed stays so. */
  setAccess(access: WordAiContext['access']): WordAiContext['access'] {
    // The returned access can differ from the one passed in, so callers should go by the result.
    this.requestedAccess = access
    return this.getAccess()
  }

  getCommandManifest(request?: AiManifestRequest): AiManifest {
    return this.service.getCommandManifest(request)
  }

  async executeCommands(
    input: AiCommandInput | readonly AiCommandInput[],
    options: AiExecuteOptions = {},
  ): Promise<unknown> {
    const commands = Array.isArray(input) ? (input as readonly AiCommandInput[]) : [input as AiCommandInput]
    for (const command of commands) {
      // Weak map keys must be objects, so a malformed entry such as null or a string is passed
      // over here and still goes on to the service.
      if (typeof command === 'object' && command !== null) this.batchSizes.set(command, commands.length)
    }
    try {
      // The rebased revision is spread last to replace the caller's. Decoding happens inside the
      // try, so an unknown handle is also reported through encodeError.
      const answer = await this.service.executeCommands(commands, { ...options, ...this.rebased(commands, options) })
      // An empty batch has no first command, and the answer then goes back as it came.
      const resourceEffects = commands[0] && this.effects.get(commands[0])
      return resourceEffects ? { ...(answer as object), resourceEffects } : answer
    } catch (error) {
      // Errors raised inside may carry document ids; they are encoded so that the caller reads the
      // handles it knows.
      throw this.handles.encodeError(error)
    }
  }

  /** For hosts, which want the transaction itself and the document after it. */
  async apply(
    input: AiCommandInput | readonly AiCommandInput[],
    options: AiExecuteOptions = {},
  ): Promise<AppliedCommands> {
    const commands = Array.isArray(input) ? (input as readonly AiCommandInput[]) : [input as AiCommandInput]
    const [first] = commands
    if (!first) throw invalid('AI transactions require at least one action.')
    if (commands.some(({ type }) => this.semanticTypes.has(type))) {
      throw invalid('Use executeCommands for semantic writes so schema, planning, limits and receipts are applied.')
    }
    // Without a base revision the commands count for the document as it stands now.
    const baseRevision = options.baseRevision ?? this.options.controller.getRevision()
    await this.executeCommands(commands, { ...options, baseRevision })
    const transaction = this.transactions.get(first)
    const resourceEffects = this.effects.get(first)
    return {
      ...(transaction && { transaction }),
      snapshot: this.options.controller.getSnapshot(),
      ...(resourceEffects && { resourceEffects }),
    }
  }

  /** The same without changing anything. */
  preview(input: AiCommandInput | readonly AiCommandInput[], options: AiExecuteOptions = {}): Promise<AppliedCommands> {
    // dryRun comes after the spread, so a caller's own dryRun: false can't turn a preview into a
    // change.
    return this.apply(input, { ...options, dryRun: true })
  }

  /** A plain change of text counts for the current revision when nobody else has touched what it speaks of. */
  private rebased(commands: readonly AiCommandInput[], { baseRevision }: AiExecuteOptions): AiExecuteOptions {
    const { controller } = this.options
    // A missing or malformed revision yields an empty object, which leaves the caller's options
    // untouched for the service to judge.
    if (!Number.isInteger(baseRevision)) return {}
    const document = controller.getDocument()
    const tracker = revisionRebaseOf(controller)
    // The tracker gets decoded commands, because it has to compare them with a document that knows
    // nothing of handles.
    return { baseRevision: tracker.resolve(baseRevision as number, document, this.handles.decodeRead(commands)) }
  }

  serializeState(): DocxAiState {
    const contentControlIdentities = this.identities.serialize()
    const handles = this.handles.serializeState()
    return {
      ...(handles && { handles }),
      snapshots: this.documentSnapshots.serialize(),
      ...(contentControlIdentities && { contentControlIdentities }),
    }
  }

  /**
   * Call this after the document is loaded, since a later 'loaded' event clears all three parts
   * again. Missing handles leave the current codec as it is, whereas snapshots and identities are
   * passed on in any case.
   */
  restoreState({ handles, snapshots, contentControlIdentities }: DocxAiState): void {
    if (handles) this.handles.restoreState(handles)
    this.documentSnapshots.restore(snapshots)
    this.identities.restore(contentControlIdentities)
  }

  close(): void {
    this.unsubscribe()
    this.service.close()
  }

  /**
   * Splits the budget evenly after setting the envelope aside. With 32,768 bytes, one read gets
   * 32,512 and each of four gets 8,128; for forty the result of 812 is raised to 1,024. A command
   * without a noted batch size counts as alone.
   */
  private shareOf(command: object): number {
    const share = Math.floor((this.maxResponseBytes - ENVELOPE_BYTES) / (this.batchSizes.get(command) ?? 1))
    return Math.max(LEAST_SHARE, share)
  }

  /** A read whose arguments and answer speak in handles, and whose answer keeps to its share of the budget. */
  private bounded(command: AiCommand<WordAiContext>): AiCommand<WordAiContext> {
    const { run, effect } = command
    // Writes keep their own path through executeWrites, which is given the codec itself; wrapping
    // them here would decode their ids at a second place.
    if (!run || effect !== 'read') return command
    const bound = async (input: AiCommandInput, call: AiReadCall<WordAiContext>) => {
      const { controller } = this.options
      const { resources, commandIndex } = call
      // Done before the read runs, so the tracker has seen the revision the caller may later name
      // as the base of a write.
      revisionRebaseOf(controller).observe(controller.getDocument())
      try {
        const decoded = this.handles.decodeRead(input)
        // Decoding may give a new object, which the weak map wouldn't know. Without this copy,
        // shareOf would treat a read from a large batch as if it had the whole answer to itself.
        this.batchSizes.set(decoded, this.batchSizes.get(input) ?? 1)
        const value = await run(decoded, call)
        // The share is looked up by the caller's object, and the encoder is passed along because
        // the answer leaves with handles in place of ids.
        return await boundReadValue(value, input, this.shareOf(input), {
          encode: (answer) => this.handles.encode(answer),
          ...(resources.canDeliver() && {
            // Offered when the host can deliver resources: the answer is kept whole as a JSON
            // resource, and without such delivery boundReadValue has to manage with the share
            // alone.
            store: (answer: unknown): Promise<StoredAnswer> =>
              resources.create(new Blob([JSON.stringify(answer)], { type: 'application/json' }), { extension: 'json' }),
          }),
        })
      } catch (error) {
        // Marks which command of the batch failed, before executeCommands encodes the ids in the
        // error.
        throw placeError(error, commandIndex)
      }
    }
    return { ...command, run: bound }
  }
}

export const createWordAi = (options: DocxAiAdapterOptions) => new DocxAiAdapter(options)
