import type { KernelModule } from '@/core/kernels'
import {
  diffAuthorIdentities,
  type DocxCommand,
  normalizeParaId,
  type ParaIdSource,
  type WordDocument,
} from '@/word/model'
import type { ExecutedIntent, ExecuteMembers, ExecutionReceipt, StyleSourceFacts, WordKernelRequest } from '../model'
import type { WordMediaAsset } from '../media/media-asset'
import { CompactWordSession, errorOf } from './compact-session'
import { DetachedReplay } from './detached-replay'

/** What a run of commands gave. */
export interface Execution {
  readonly document: WordDocument
  readonly receipt: ExecutionReceipt
  readonly intents: readonly ExecutedIntent[]
}

const MOST_SPARE_IDS = 2 ** 20

/** The editor's hold on the kernel that has its document. */
export class WordModelSession {
  private isHolding = false
  private spareIds: readonly string[] = []
  private spareIdSource: ParaIdSource | undefined
  private readonly registered = new Set<string>()
  private styleFacts: { readonly document: WordDocument; readonly facts: StyleSourceFacts | null } | undefined

  constructor(readonly session: CompactWordSession) {}

  static async create(module: KernelModule, document?: WordDocument): Promise<WordModelSession> {
    const client = new WordModelSession(await CompactWordSession.create(module))
    if (document) client.adopt(document)
    return client
  }

  /** Makes the kernel hold a document that no package stands for yet. */
  adopt(document: WordDocument): void {
    this.session.request<'openModelPackage'>({ op: 'openModelPackage', model: document })
  }

  get active(): boolean {
    return !this.session.isClosed
  }

  /** The document as the kernel has it. The same record until something changes. */
  get document(): WordDocument {
    return this.session.document
  }

  /** The number last used for a new id. */
  get sequence(): number {
    return this.session.request<'status'>({ op: 'status' }).sequence
  }

  /** Runs all commands or none. With `hold`, the change waits for `commitHeld` or `abortHeld`. */
  execute(
    commands: readonly DocxCommand[],
    options: Omit<ExecuteMembers, 'commands' | 'paragraphIds'>,
    paraIds?: ParaIdSource,
  ): Execution {
    const { receipt, intents } = this.withParaIds(paraIds, (paragraphIds) => {
      const members = { ...options, commands, ...(paragraphIds && { paragraphIds }) }
      return this.session.request<'execute'>({ op: 'execute', ...members })
    })
    this.isHolding = options.hold === true
    return { document: this.document, receipt, intents }
  }

  /** Runs one transaction of another participant while accepted work is replayed. */
  replayAccepted(members: ExecuteMembers, paraIds?: ParaIdSource): ExecutionReceipt {
    return this.withParaIds(paraIds, (paragraphIds) => {
      const request = { op: 'replayAccepted', ...members, ...(paragraphIds && { paragraphIds }) } as const
      return this.session.request<'replayAccepted'>(request)
    }).receipt
  }

  /**
   * Gives the kernel as many identifiers of new paragraphs as it turns out to need: it refuses before it changes anything
   * when they run out. Unused ones stay for the next run.
   */
  private withParaIds<Answer extends { readonly receipt: ExecutionReceipt; readonly paragraphIds?: readonly string[] }>(
    source: ParaIdSource | undefined,
    run: (paragraphIds: readonly string[] | undefined) => Answer,
  ): Answer {
    if (source !== this.spareIdSource) this.spareIds = []
    this.spareIdSource = source
    let failure: unknown
    for (let attempt = 0; ; attempt++) {
      const answer = run(source && this.spareIds)
      const { error } = answer.receipt
      if (!error) {
        if (source) this.spareIds = answer.paragraphIds ?? []
        return answer
      }
      if (!source || error.code !== 'ParaIdExhausted') throw errorOf(error)
      if (failure) throw failure
      if (this.spareIds.length >= MOST_SPARE_IDS) throw errorOf(error)
      failure = this.takeParaIds(source, Math.min(2 ** attempt, MOST_SPARE_IDS - this.spareIds.length))
    }
  }

  /** A failure after at least one identifier is only told when those don't suffice. */
  private takeParaIds(source: ParaIdSource, count: number): unknown {
    const taken: string[] = []
    try {
      while (taken.length < count) {
        const id = normalizeParaId(source.next())
        if (!id) throw new Error('A paraId source returned a value Word does not accept.')
        taken.push(id)
      }
      return undefined
    } catch (error) {
      if (taken.length === 0) throw error
      return error
    } finally {
      this.spareIds = [...this.spareIds, ...taken]
    }
  }

  commitHeld(): void {
    if (this.isHolding) this.session.request<'commit'>({ op: 'commit' })
    this.isHolding = false
  }

  abortHeld(): void {
    if (this.isHolding && this.active) this.session.request<'abort'>({ op: 'abort' })
    this.isHolding = false
  }

  /** Runs more commands as part of the held change. */
  amend(commands: readonly DocxCommand[]): WordDocument {
    this.session.request<'amend'>({ op: 'amend', commands, projectionDelta: true })
    return this.document
  }

  /** Puts a version of the document that was made outside in place of the one that the kernel has. */
  replace(before: WordDocument, after: WordDocument): void {
    const changed = changedBlockIds(before, after)
    const plan = new DetachedReplay(this.session).plan(after, before, changed)
    const authorIdentities = diffAuthorIdentities(before.authorIdentities, after.authorIdentities)
    this.execute([{ type: 'document.restore', plan: { ...plan, ...(authorIdentities && { authorIdentities }) } }], {
      intents: [{ tracked: false }],
      remote: true,
      baseRevision: before.revision,
      keepRevision: before.revision === after.revision,
    })
  }

  /** Compresses the document as it was opened for about so long. True once a save costs only what has changed. */
  prepareSave(milliseconds: number): boolean {
    return this.session.request<'prepareSave'>({ op: 'prepareSave', milliseconds }).isReady
  }

  /** Goes that many of the kernel's own steps back or forward. */
  navigate(undo: boolean, count: number): WordDocument {
    this.session.request<'navigate'>({ op: 'navigate', undo, count, projection: true, projectionDelta: true })
    return this.document
  }

  /** Drops all but the newest steps. */
  trimHistory(count: number): void {
    this.session.request<'trimHistory'>({ op: 'trimHistory', count })
  }

  /** Gives the kernel the bytes of media that commands will name. */
  registerMedia(assets: Iterable<WordMediaAsset>): void {
    for (const asset of assets) {
      if (this.registered.has(asset.id)) continue
      this.session.registerMedia(asset)
      this.registered.add(asset.id)
    }
  }

  forgetMediaBytes(ids: readonly string[]): void {
    this.session.request<'forgetMediaBytes'>({ op: 'forgetMediaBytes', ids })
    for (const id of ids) this.registered.delete(id)
  }

  /** Facts on styles that layout asks for. Nothing where the kernel has none. */
  sourceStyleLayout(): StyleSourceFacts | undefined {
    const { document } = this
    if (this.styleFacts?.document !== document) {
      const facts = this.attempt<'layoutStyleSource'>({ op: 'layoutStyleSource', includeParagraphs: true })
      this.styleFacts = { document, facts: facts ?? null }
    }
    return this.styleFacts.facts ?? undefined
  }

  /** Marker texts by paragraph id, counted without the excluded paragraphs. */
  reviewNumbering(
    query: Omit<WordKernelRequest<'projectReviewNumbering'>, 'op'>,
  ): Readonly<Record<string, string>> | undefined {
    return this.attempt<'projectReviewNumbering'>({ op: 'projectReviewNumbering', ...query }) ?? undefined
  }

  /** Those of the paragraphs whose own restart only repeats what their list would count anyway. */
  reviewAutomaticListStarts(ids: readonly string[]): readonly string[] {
    return this.attempt<'layoutAutomaticListStarts'>({ op: 'layoutAutomaticListStarts', ids }) ?? []
  }

  /** Layout does without facts that can't be had. */
  private attempt<Op extends 'layoutStyleSource' | 'projectReviewNumbering' | 'layoutAutomaticListStarts'>(
    request: WordKernelRequest<Op>,
  ) {
    try {
      return this.active ? this.session.request<Op>(request) : undefined
    } catch {
      return undefined
    }
  }

  close(): void {
    this.session.close()
    this.registered.clear()
    this.spareIds = []
    this.spareIdSource = undefined
    this.styleFacts = undefined
  }
}

/** Blocks of the body that are new, gone or another record. */
export function changedBlockIds(before: WordDocument, after: WordDocument): readonly string[] {
  const old = new Map(before.blocks.map((block) => [block.id, block]))
  const now = new Set(after.blocks.map((block) => block.id))
  const changed = after.blocks.filter((block) => old.get(block.id) !== block).map((block) => block.id)
  return [...changed, ...[...old.keys()].filter((id) => !now.has(id))]
}
