/*
 * Holds one open document as a state that is replaced as a whole, beside the package it belongs
 * to, and answers named requests through the table `operations`. Opening or restoring sets the
 * package and the state. Commands then run through `runTransaction`, whose result becomes the
 * current state unless it was refused or only tried, while the state before goes to the history or
 * waits in `held`. Saving gives the current document to a `DocumentSaver` bound to the package,
 * which is built on first need if opening didn't build it. What touches the document fails with
 * `NotFound` until one is open.
 */
import { finish, KernelFailure, type Steps } from '@/kernels/frame'
import { OpenXmlPackage } from '@/ooxml'
import {
  commandTypesWith,
  customXmlPartKey,
  type DocxCommand,
  paragraphsOf,
  paraIdOfBlockId,
  type WordDocument,
  type WordPosition,
  type WordZone,
} from '@/word/model'
import type {
  ExecuteMembers,
  KernelOpenOptions,
  KernelRefusal,
  ModelChange,
  SavedCommentIdentity,
  WordKernelAnswer,
  WordKernelOperation,
  WordKernelOperations,
} from '@/word/session/model'
import { extendedChartTexts, layoutExtendedChart } from './charts/extended/layout'
import { embeddedChunks, readChunk, withPictureData } from './convert/chunk'
import { documentAsHtml, documentAsText } from './convert/export'
import { documentAsMarkdown } from './convert/markdown-export'
import { markdownDocument } from './convert/markdown-projection'
import { printProjection, withCurrentFields } from './convert/print'
import { Snapshot } from './edit/block-list'
import { BlockPlaces } from './edit/block-store'
import { detachedReplay } from './edit/detached'
import { modelChange } from './edit/difference'
import type { EmbeddedContent } from './edit/document-edit'
import { withoutLostNotes } from './edit/references'
import { adoptIds, renamer } from './edit/rekey'
import { type EditingState, runTransaction, type TransactionResult } from './edit/transaction'
import { maintainZones } from './edit/zones'
import { NativeHistory, withSwitchesOf } from './history'
import { labelBlocks } from './lists/labels'
import { automaticListStarts, layoutStyleSource, reviewNumbering } from './lists/layout-facts'
import { liveBaseResources, readLiveBase, writeLiveBase } from './live-base'
import { checkMediaSize, checkPackageSize, type MediaRecord } from './media'
import { createPackage } from './package/new-package'
import { hasPictures, withoutAnchors } from './projection'
import { ParagraphIds } from './read/context'
import {
  type OpenOptions,
  readDocument,
  type ReadDocument,
  readDocumentInSteps,
  readEmbeddedDocument,
} from './read/document'
import { BodyChildren } from './read/body-source'
import { readEmbeddedFonts } from './read/fonts'
import { parseWordSources } from './read/sources'
import type { LastChange } from './write/properties'
import { withKnownRecords } from './write/known-records'
import { writeCompatibilityMode } from './write/settings'
import { writeDocumentDefaults } from './write/styles'
import { DocumentSaver, isSameBlock, type ReportProgress } from './write/save-document'

/** Answers each request that the kernel knows. */
export type Operations = {
  /**
   * An entry may be missing, and a handler with nothing to tell returns nothing.
   */
  readonly [Op in WordKernelOperation]?: (members: WordKernelOperations[Op]['members']) => WordKernelAnswer<Op> | void
}

/** A step that changes more is told of by a new projection. */
const MANY_BLOCKS = 4096

/** How many blocks callers should ask for at a time. */
const PAGE_SIZE = 256

/**
 * Anchored at both ends, so an id in braces or with anything round it doesn't match; capitals do.
 */
const UUID = /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i

/** No document has more parts; an archive with more wants to exhaust the memory. */
const MOST_ENTRIES = 20_000

/** The package that a document came from. */
interface Source {
  /**
   * Kept as they came, because a live base carries them along and restoring reads the package from
   * them again.
   */
  readonly bytes: Uint8Array
  readonly file: OpenXmlPackage
  /** Whether the package was made for the document, which then was never read from it. */
  readonly isNew: boolean
  /**
   * Present at once after `openInSteps`; for a model or a live base the getter `saver` fills it
   * in.
   */
  saver?: DocumentSaver
}

/** A written package, with the names that its comments have in it. */
interface SavedDocument {
  readonly bytes: Uint8Array<ArrayBuffer>
  readonly commentIdentities: readonly SavedCommentIdentity[]
}

/**
 * The size is checked once the package is written, so one that is too large fails here instead of
 * reaching the caller.
 */
function* savedDocument(
  saver: DocumentSaver,
  document: WordDocument,
  latest: LastChange | undefined,
  options: Parameters<DocumentSaver['save']>[2],
): Steps<SavedDocument> {
  const bytes = yield* saver.save(document, latest, options)
  checkPackageSize(bytes.length)
  return { bytes, commentIdentities: saver.commentIdentities(document) }
}

/** One document with its package, and all that can be asked of it. */
export class WordKernel {
  /** A longer request as JSON is refused. */
  maxRequestBytes: number | undefined
  /**
   * Set by `configure` and read at the next opening; a document that is already open isn't
   * affected.
   */
  private options: OpenOptions = {}
  private convertsChunks = false
  /**
   * Zones for the next document alone: `openInSteps` empties the list once they are adopted.
   */
  private hostZones: readonly WordZone[] = []
  private source: Source | undefined
  /**
   * Each change puts a new object here, so an earlier one still describes the earlier document.
   * Only `paragraphIds` and `places` are carried from one object to the next, which is why `abort`
   * has to give identifiers back by itself.
   */
  private current: EditingState | undefined
  /**
   * Author and time of the last transaction that altered the snapshot, for the saver. One that
   * only moved the selection leaves it alone.
   */
  private latest: LastChange | undefined
  private mayLoseReview = false
  /**
   * Looked up by id at the moment of need, so bytes registered after opening are found too.
   * Opening another document keeps the records, whereas restoring a live base replaces them.
   */
  private readonly media = new Map<string, MediaRecord>()
  private readonly history = new NativeHistory()
  /**
   * Each entry keeps its snapshot in memory until `dropCheckpoint` is called with its handle.
   * Handles count up from 1 and aren't used again.
   */
  private readonly checkpoints = new Map<number, Snapshot>()
  private lastCheckpoint = 0
  /** The state before a transaction that waits for `commit` or `abort`. */
  private held:
    | {
        readonly before: EditingState
        readonly members: ExecuteMembers
        /** How many paragraph identifiers were taken before, and those that it took. */
        readonly takenBefore: number
        readonly paraIds: readonly string[]
      }
    | undefined
  /** While accepted transactions are replayed, nobody looks at the labels of lists. */
  private isReplaying = false

  /** The bytes must not change while the document is open. */
  open(bytes: Uint8Array): void {
    // Runs all the steps in one go, for callers that needn't pause or report.
    finish(this.openInSteps(bytes))
  }

  /**
   * The size is checked before the archive is looked at, and the number of entries is limited
   * while it is read. Nothing of the instance changes before `begin`, so a package that can't be
   * read leaves the former document open.
   */
  *openInSteps(bytes: Uint8Array, report?: ReportProgress): Steps<void> {
    checkPackageSize(bytes.length)
    const file = new OpenXmlPackage(bytes, { limits: { entries: MOST_ENTRIES } })
    report?.('parse', 0, 1, 'bytes')
    const onProgress = report && ((done: number, total: number) => report('parse', done, total, 'bytes'))
    const read = yield* readDocumentInSteps(file, { ...this.options, ...(onProgress && { onProgress }) })
    report?.('parse', 1, 1, 'bytes')
    const total = read.document.blocks.length
    report?.('model', 0, total, 'blocks')
    // The saver takes what was just read, which spares it a second reading of the package.
    this.begin(
      { bytes, file, isNew: false, saver: this.saverFor(file, read) },
      read.document,
      read.context.paragraphIds,
    )
    // Zones and chunks both work on the current state, so they have to come after `begin`.
    // Emptying the host's zones keeps them out of whatever is opened next.
    this.adoptZones(this.hostZones)
    this.hostZones = []
    if (this.convertsChunks) this.convertChunks()
    report?.('model', total, total, 'blocks')
  }

  /** Turns embedded content into blocks; what can't be read stays as it is. */
  private convertChunks(): void {
    // The chunks are those of the document before the loop, but each conversion runs on the state
    // that the one before it left.
    for (const { id } of embeddedChunks(this.document)) {
      const result = runTransaction(this.state, {
        commands: [{ type: 'altChunk.convert', blockId: id }],
        loadTime: true,
      })
      // A refusal is passed over and the next chunk is tried. The result goes straight to `adopt`,
      // not through `execute`, so that a conversion never becomes a step to undo; the selection is
      // reset because nobody has selected anything yet.
      if (!result.isRefused) this.adopt({ ...result, receipt: { ...result.receipt, selection: null } }, {})
    }
  }

  /**
   * An arrow function, since it is handed out in the editing state and must keep its `this`. The
   * id is looked up among the relationships of the main part. A chunk that is itself a document is
   * read into a model here; other kinds, and none at all, are passed on as they are.
   */
  private readonly readChunk = (relationshipId: string): EmbeddedContent | undefined => {
    const { mainPart = null } = this.package
    const path = this.package.loadRelationships(mainPart).find((one) => one.id === relationshipId)?.partPath
    const chunk = readChunk(this.package, path)
    if (chunk?.kind !== 'document') return chunk
    return { kind: 'document', document: readWhole(chunk.bytes) }
  }

  private readonly readPart = (path: string) => this.package.load(path)

  /** Zones that the host knows become part of a document that lacks them. */
  private adoptZones(zones: readonly WordZone[]): void {
    // Ids that aren't UUIDs are left out, and the host's are put in lower case before they are
    // compared with those of the document. If none is missing, the state stays the same object.
    const { document } = this
    const known = new Set(document.zones?.map((zone) => zone.id))
    const missing = zones.filter(({ id }) => UUID.test(id) && !known.has(id.toLowerCase()))
    if (missing.length === 0) return
    const all = { blocks: document.blocks, zones: [...(document.zones ?? []), ...missing] }
    const kept = maintainZones(all, document, [])
    // Blocks that come back are put in place by their id, so the document keeps its order and its
    // number of blocks whatever `maintainZones` returns.
    const changed = new Map(kept.blocks.map((block) => [block.id, block]))
    const blocks = document.blocks.map((block) => changed.get(block.id) ?? block)
    this.replaceState(Snapshot.of({ ...document, blocks, ...(kept.zones && { zones: kept.zones }) }))
  }

  /** Holds a document that no package was made of yet. Its ids stay as they are. */
  openModel(model: WordDocument): void {
    // The package is made from the theme, styles and settings of the model alone. Its blocks
    // aren't in there, which `isNew` records for the saver.
    const styles = writeDocumentDefaults(model.styles)
    // Blanks made of underlined spaces have their line at a paragraph's end, too.
    const settings = `<w:compat><w:ulTrailSpace/>${writeCompatibilityMode(model.settings)}</w:compat>`
    const bytes = createPackage({ theme: model, styles, settings })
    const paragraphIds = new ParagraphIds()
    // Identifiers that the block ids already carry are taken first, so that paragraphs made later
    // don't get the same ones.
    for (const { id } of paragraphsOf(model)) {
      const paraId = paraIdOfBlockId(id)
      if (paraId !== undefined) paragraphIds.take(paraId)
    }
    // Whoever made the document may not have counted its lists.
    const blocks = labelBlocks(model.blocks, model.numberingDefinitions, model.styles)
    // If no label had to change, the list of blocks is the same object and the model is used
    // without a copy.
    const document = blocks === model.blocks ? model : { ...model, blocks }
    this.begin({ bytes, file: new OpenXmlPackage(bytes), isNew: true }, document, paragraphIds)
  }

  /**
   * Starts afresh: no history, no held transaction, no last change, and a sequence of 0.
   * Registered media and checkpoints are left as they are.
   */
  private begin(source: Source, document: WordDocument, paragraphIds: ParagraphIds): void {
    this.source = source
    this.latest = undefined
    this.history.clear()
    this.held = undefined
    this.current = {
      snapshot: Snapshot.of(document),
      places: new BlockPlaces(),
      paragraphIds,
      sequence: 0,
      selection: null,
      // Asks the map at each call, so a size is known as soon as its media is registered.
      mediaSize: (id) => this.media.get(id)?.size,
      readChunk: this.readChunk,
      readPart: this.readPart,
    }
  }

  private saverFor(file: OpenXmlPackage, read: ReadDocument): DocumentSaver {
    return new DocumentSaver(file, read, (id) => this.media.get(id))
  }

  /** Reads the package once more where that wasn't done yet. */
  private get saver(): DocumentSaver {
    const { source } = this
    if (!source) throw noDocument()
    // Reached when the document came from a model or a live base. The result is stored with the
    // source, so the package is read a second time at most once.
    if (!source.saver) {
      const read = readDocument(source.file)
      // For a new package the children and groups of the body are emptied, so that no block is
      // taken for one that was read. For a restored one, `withKnownRecords` brings the fresh
      // reading together with the document as it stands now.
      source.saver = this.saverFor(
        source.file,
        source.isNew
          ? // Nothing of the model was read from a new package, whatever its records say.
            { ...read, body: { ...read.body, children: new BodyChildren(), groups: [] } }
          : { ...read, document: withKnownRecords(read.document, this.document, isSameBlock) },
      )
    }
    return source.saver
  }

  get document(): WordDocument {
    return this.state.snapshot.document
  }

  private get state(): EditingState {
    if (!this.current) throw noDocument()
    return this.current
  }

  get package(): OpenXmlPackage {
    if (!this.source) throw noDocument()
    return this.source.file
  }

  save(report?: ReportProgress): Uint8Array<ArrayBuffer> {
    return finish(this.saveInSteps(report)).bytes
  }

  /** The document as it stands at the call, whatever is changed between the steps. */
  saveInSteps(report?: ReportProgress): Steps<SavedDocument> {
    // Not a generator itself: the saver, the document and the last change are fixed at the call.
    // Written as `*saveInSteps`, it would read them only when the first step is asked for.
    const { mayLoseReview } = this
    return savedDocument(this.saver, this.document, this.latest, { mayLoseReview, ...(report && { report }) })
  }

  /** An estimate of what the instance holds beside its blocks. */
  get heldBytes(): number {
    // Counts the source package and the registered media. Snapshots in the history or in
    // checkpoints aren't part of it, and with no document open the package counts as 0.
    let bytes = this.source?.bytes.length ?? 0
    for (const media of this.media.values()) bytes += media.bytes.length
    return bytes
  }

  /** Keeps bytes that commands will name; an id that is known gets new ones. */
  registerMedia(id: string, media: MediaRecord): void {
    // The check comes before the map is touched, so media that it refuses leaves an earlier record
    // under the same id in place.
    checkMediaSize(media.bytes.length, media.mimeType)
    this.media.set(id, media)
  }

  /** The state for another thread or participant. */
  exportLiveBase(leavesMediaOut = false): Uint8Array<ArrayBuffer> {
    // Reading the state first fails if nothing is open. That makes the `!` below hold, because the
    // source and the state are set together. The history and a held transaction don't travel
    // along.
    const { snapshot, sequence, siteId, selection } = this.state
    const { bytes: source, isNew: isNewPackage } = this.source!
    const site = siteId === undefined ? {} : { siteId }
    return writeLiveBase(
      { snapshot, sequence, ...site, selection, source, isNewPackage, media: this.media },
      leavesMediaOut,
    )
  }

  /** Goes on with the state of another instance, and gives its package and media. */
  restoreLiveBase(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
    // The base is read before any field is replaced, so bytes that can't be read leave the
    // instance as it was.
    const base = readLiveBase(bytes)
    const file = new OpenXmlPackage(base.source)
    const paragraphIds = new ParagraphIds()
    // Identifiers used in the main part must not be given out again; its text is handed over as a
    // function.
    paragraphIds.reserve(() => file.load(file.mainPart ?? '') ?? '')
    // Without a saver, so the first save or preparation reads the package again.
    this.source = { bytes: base.source, file, isNew: base.isNewPackage }
    this.history.clear()
    this.held = undefined
    this.media.clear()
    for (const [id, record] of base.media) this.media.set(id, record)
    const { snapshot, places, sequence, siteId, selection } = base
    this.current = {
      snapshot,
      places,
      paragraphIds,
      sequence,
      ...(siteId !== undefined && { siteId }),
      selection,
      mediaSize: (id) => this.media.get(id)?.size,
      readChunk: this.readChunk,
      readPart: this.readPart,
    }
    return liveBaseResources(base)
  }

  /** A document that waits to be put into this one. */
  private assembly: WordDocument | undefined

  prepareAssembly(bytes: Uint8Array): void {
    // A second call replaces the document that waits. It is kept until an insertion succeeds.
    checkPackageSize(bytes.length)
    this.assembly = readWhole(bytes)
  }

  /** Puts the prepared document behind each anchor, with its styles apart. */
  private assemble(anchors: readonly unknown[]): void {
    const document = this.assembly
    if (!document) throw new KernelFailure('InvalidState', 'No document was prepared for insertion.')
    // All anchors go into one transaction, so one that is refused leaves the others undone as
    // well. The prepared document then stays for another attempt, because it is dropped only after
    // `adopt`.
    const commands = anchors.map((anchor): DocxCommand => ({
      type: 'document.insert',
      at: this.placeOf(anchor),
      document,
    }))
    const result = runTransaction(this.state, { commands, loadTime: true })
    if (result.isRefused) throw failureOf(result.receipt.error!)
    this.adopt(result, {})
    this.assembly = undefined
  }

  /** An anchor is a place in the text, or a block behind which something goes. */
  private placeOf(anchor: unknown): WordPosition {
    // A string names the block itself: `'p1'` becomes block p1 with offset Infinity, thus behind
    // all of its text. `{ blockId: 'p1', offset: 3 }` is kept as it is. A number, null or an
    // object without `blockId` falls through as the block id and is refused below, as it isn't a
    // string.
    const { blockId = anchor, offset } = (typeof anchor === 'object' && anchor ? anchor : {}) as Partial<WordPosition>
    if (typeof blockId !== 'string') throw new KernelFailure('InvalidArgument', 'An anchor must name a block.')
    return { blockId, offset: typeof offset === 'number' ? offset : Infinity }
  }

  /** Runs a transaction and keeps its result unless it was refused or only tried. */
  execute(members: ExecuteMembers): WordKernelAnswer<'execute'> {
    const before = this.state
    // While a transaction is held, only `amend`, `commit` or `abort` may go on with it. Another
    // one in between would make `before` the wrong state to return to.
    if (this.held) throw new KernelFailure('InvalidState', 'Another transaction waits to be committed.')
    // Noted before the run, so that `abort` can set the identifiers back to this point.
    const takenBefore = before.paragraphIds.count
    const result = runTransaction(before, members, this.isReplaying)
    const { receipt, intents, paragraphIds } = result
    const answer = { receipt, intents, ...(paragraphIds && { paragraphIds }) }
    // Leaves before anything is kept: the state, the history and the last change are the same as
    // before the call.
    if (result.isRefused || members.dryRun) return { ...answer, ...(members.dryRun && { dryRun: true }) }
    this.adopt(result, members)
    // Former states must use the new names too, or a step back would bring the blocks under ids
    // that nobody knows any more.
    if (receipt.rekeyed) this.history.change(renamer(new Map(Object.entries(receipt.rekeyed))))
    const { timestamp = Date.now(), actor, actorName } = members
    if (result.snapshot !== before.snapshot) {
      this.latest = { author: actorName ?? actor ?? 'Editor User', time: timestamp }
    }
    const paraIds = intents.flatMap(({ nativeParaIds = [] }) => nativeParaIds)
    // The new state is already current in both cases; holding only puts off the entry in the
    // history.
    if (members.hold) this.held = { before, members, takenBefore, paraIds }
    else this.remember(before, members)
    // During a replay the differences aren't worked out; whoever replays gets the receipt alone.
    if (this.isReplaying) return answer
    return { ...answer, ...modelChange(before.snapshot, result.snapshot, result.body) }
  }

  /**
   * What the result doesn't name is carried over from the current state, and the site changes only
   * if the transaction gives one.
   */
  private adopt(result: TransactionResult, { siteId }: Pick<ExecuteMembers, 'siteId'>): void {
    const { snapshot, sequence, receipt } = result
    this.current = {
      ...this.state,
      snapshot,
      sequence,
      selection: receipt.selection,
      ...(siteId !== undefined && { siteId }),
    }
  }

  private remember(
    { snapshot: before }: EditingState,
    { isSwitch, remote, acceptedReplay, loadTime }: ExecuteMembers,
  ): void {
    const { snapshot } = this.state
    // Only what was done here can be undone here. Transactions from others, replays and changes
    // made while loading get no entry, nor does one that left the snapshot the same.
    const isOwn = !remote && !acceptedReplay && !loadTime && !this.isReplaying
    if (!isOwn || before === snapshot) return
    // A switch isn't a step of its own. Its present value is put into the recorded states instead,
    // so that undoing something else doesn't flip it back.
    if (isSwitch) this.history.change((state) => withSwitchesOf(snapshot, state))
    else this.history.add(before)
  }

  private commit(): void {
    if (!this.held) throw new KernelFailure('InvalidState', 'No transaction waits to be committed.')
    const { before, members } = this.held
    this.held = undefined
    // `before` is the state ahead of the first command, so the transaction and all its amendments
    // are undone as one step.
    this.remember(before, members)
  }

  private abort(): void {
    // Unlike `commit`, this is no error when nothing waits.
    if (!this.held) return
    const { before, takenBefore, paraIds } = this.held
    // Amendments vanish with the transaction, since they were only made on top of it.
    this.current = before
    this.held = undefined
    // What is tried first and then done makes the same paragraphs.
    if (paraIds.length > 0) before.paragraphIds.release(takenBefore, paraIds)
  }

  /** Runs more commands as part of the held transaction. */
  private amend(commands: ExecuteMembers['commands']): ModelChange {
    if (!this.held) throw new KernelFailure('InvalidState', 'No transaction waits to be committed.')
    const { snapshot } = this.state
    const { members } = this.held
    // The held members may name an older base revision, which the transaction itself has since
    // outdated. The present one takes its place, and it is kept so that the amendment doesn't
    // count as a further revision.
    const rules = { baseRevision: snapshot.units.revision, keepRevision: true }
    const result = runTransaction(this.state, { ...members, commands, intents: [], ...rules })
    if (result.isRefused) throw failureOf(result.receipt.error!)
    this.adopt(result, members)
    return modelChange(snapshot, result.snapshot, result.body)
  }

  private navigate(isUndo: boolean, count: number): ModelChange & { projection?: boolean } {
    const { snapshot } = this.state
    const target = this.history.move(snapshot, isUndo, count)
    if (!target) throw new KernelFailure('NotFound', isUndo ? 'There is nothing to undo.' : 'There is nothing to redo.')
    // Revisions only go up, even on the way back: undoing at revision 7 gives the older content as
    // revision 8, so the two can't be confused.
    const next = target.withRevision(snapshot.units.revision + 1)
    this.replaceState(next)
    const change = modelChange(snapshot, next)
    // A change of 4096 blocks is still sent as such; from 4097 on the caller is told to ask for a
    // projection.
    const isLarge = change.model === undefined && (change.blocks?.length ?? 0) > MANY_BLOCKS
    return isLarge ? { projection: true } : change
  }

  private replaceState(snapshot: Snapshot): void {
    this.current = { ...this.state, snapshot }
  }

  /** The command as it will run: with the name that its new node gets. */
  private prepare(command: DocxCommand): WordKernelAnswer<'prepareSemantic'> {
    // A dry run, so nothing is kept. It shows which id the block would get, and giving that id in
    // the command makes the real run use the same one. A command that already has an id, or makes
    // no named block, comes back unchanged.
    const { receipt, intents } = runTransaction(this.state, { commands: [command], dryRun: true })
    if (receipt.error) return { error: receipt.error }
    const created = intents[0]?.createdBlockIds?.[0]
    const isNamed = NAMED_BLOCKS.has(command.type) && created !== undefined && !('id' in command && command.id)
    return { command: isNamed ? ({ ...command, id: created } as DocxCommand) : command }
  }

  /** Takes the current state for the source from now on. */
  private rebase(): void {
    // Opening sets the sequence to 0 and forgets the site and the selection, so they are read
    // beforehand and put back afterwards. The history is lost with it.
    const { sequence, siteId, selection } = this.state
    this.open(this.save())
    this.current = { ...this.state, sequence, ...(siteId !== undefined && { siteId }), selection }
  }

  private finishReplay(): void {
    this.isReplaying = false
    const { snapshot } = this.state
    const { numberingDefinitions, styles } = snapshot.units
    // Transactions skipped the labels during the replay, so they are counted once for the whole
    // document. The same list coming back means that none changed.
    const blocks = labelBlocks(snapshot.blocks.flat, numberingDefinitions, styles)
    if (blocks !== snapshot.blocks.flat) this.replaceState(Snapshot.of({ ...snapshot.units, blocks }))
  }

  readonly operations: Operations = {
    // Without `options` the former ones stay in force, but the limit for requests is replaced at
    // each call, even by nothing.
    configure: ({ options, maxRequestBytes }) => {
      if (options) this.options = openOptions(options)
      if (options) this.hostZones = options.zones ?? []
      if (options) this.convertsChunks = options.autoConvertAltChunks ?? false
      this.maxRequestBytes = maxRequestBytes
    },
    openModelPackage: ({ model }) => this.openModel(model),
    status: () => {
      const { sequence, selection, siteId, snapshot } = this.state
      return { sequence, selection, trackChanges: snapshot.units.trackChanges, ...(siteId !== undefined && { siteId }) }
    },
    // Tells the number of blocks and what belongs to the whole document; the blocks follow through
    // `view`. For 600 blocks that means pages from 0, 256 and 512, the last with 88.
    projection: () => {
      const { units: model, blocks } = this.state.snapshot
      return { total: blocks.length, pageSize: PAGE_SIZE, hasPictures: hasPictures(this.document), model }
    },
    view: ({ from, limit }) => ({ blocks: this.document.blocks.slice(from, from + limit) }),
    model: ({ omitBodySourceAnchors }) =>
      omitBodySourceAnchors ? { ...this.document, blocks: withoutAnchors(this.document.blocks) } : this.document,
    embeddedFonts: () => readEmbeddedFonts(this.package),
    // Without a path the relationships of the main part are given. Paths inside the package lose
    // their leading slash.
    packageRelationships: ({ partPath }) => {
      const { mainPart = null } = this.package
      return this.package
        .loadRelationships(partPath ?? mainPart)
        .map(({ id, target, isExternal, partPath: resolved }) => ({
          id,
          target,
          ...(isExternal && { targetMode: 'External' as const }),
          ...(resolved !== undefined && { resolvedPath: resolved.replace(/^\//, '') }),
        }))
    },
    readCustomXmlPart: (selector) => {
      const content = this.state.snapshot.units.documentProperties?.[customXmlPartKey(selector)]
      return { content: typeof content === 'string' ? content : null }
    },
    hasNativeAssembly: () => ({ supported: true }),

    execute: (members) => this.execute(members),
    commit: () => this.commit(),
    abort: () => this.abort(),
    amend: ({ commands }) => this.amend(commands),
    prepareSemantic: ({ command }) => this.prepare(command),
    navigate: ({ undo, count }) => this.navigate(undo, count),
    trimHistory: ({ count }) => this.history.trim(count),
    // Keeps a reference to the present snapshot, without a copy.
    checkpoint: () => {
      this.checkpoints.set(++this.lastCheckpoint, this.state.snapshot)
      return { handle: this.lastCheckpoint }
    },
    // The content goes back but the revision goes up, as in `navigate`. The history gets no entry,
    // and the checkpoint can be restored again.
    restoreCheckpoint: ({ handle }) => {
      const snapshot = this.checkpoints.get(handle)
      if (!snapshot) throw new KernelFailure('NotFound', `There is no checkpoint ${handle}.`)
      this.replaceState(snapshot.withRevision(this.state.snapshot.units.revision + 1))
    },
    dropCheckpoint: ({ handle }) => void this.checkpoints.delete(handle),
    rekey: ({ model }) => {
      const { document, names } = adoptIds(this.document, model)
      this.replaceState(Snapshot.of(document))
      this.history.change(renamer(names))
    },
    rebase: () => this.rebase(),
    // From here until `finishAcceptedReplay`, `execute` skips labels and differences and records
    // nothing to undo.
    beginAcceptedReplay: () => {
      this.isReplaying = true
      this.history.clear()
    },
    finishAcceptedReplay: () => this.finishReplay(),
    // Both marks come after the members and so override whatever those say.
    replayAccepted: (members) => {
      const { receipt, paragraphIds } = this.execute({ ...members, remote: true, acceptedReplay: true })
      return { receipt, ...(paragraphIds && { paragraphIds }) }
    },
    forgetMediaBytes: ({ ids }) => {
      for (const id of ids) this.media.delete(id)
    },

    layoutStyleSource: () => layoutStyleSource(this.document),
    projectReviewNumbering: ({ definitions, paragraphs, excluded }) =>
      reviewNumbering(definitions, paragraphs, excluded),
    layoutAutomaticListStarts: ({ ids }) => automaticListStarts(this.document, ids),

    // This and `zones` work on what the request brings along and need no open document.
    detachedReplay: (request) => detachedReplay({ op: 'detachedReplay', ...request }),
    zones: ({ before, model, commands }) => maintainZones(before, model, commands),

    export: ({ format }) => {
      const write = EXPORTS[format]
      if (!write) throw new KernelFailure('NotSupported', `Documents can’t be exported as ${format}.`)
      const whole = withPictureData(this.document, this.package, (id) => this.media.get(id))
      // A plain array, which JSON writes as a list of numbers; a typed array would become an
      // object with an entry for each index.
      return { bytes: Array.from(new TextEncoder().encode(write(whole))) }
    },
    // Chunks can be read only from an open package, so without a document no reader is passed.
    projectPrintDocument: ({ model }) => printProjection(model, this.current && this.readChunk),
    projectPrintFields: ({ model }) => withCurrentFields(model),

    insertPreparedAssemblyDocx: ({ anchors }) => this.assemble(anchors),
    markdownProjectionToWord: (request) => markdownDocument(request),
    measureExtendedChart: ({ chart }) => extendedChartTexts(chart),
    layoutExtendedChart: ({ chart, width, height, metrics }) => layoutExtendedChart(chart, width, height, metrics),
    parseWordSources: ({ text }) => ({ sources: parseWordSources(text) }),

    prepareSave: ({ milliseconds }) => ({ isReady: this.saver.prepare(milliseconds) }),
    setSavePurpose: ({ isForOthers }) => void (this.mayLoseReview = !isForOthers),
    setSavedCommentIdentities: ({ identities }) => this.saver.setCommentIdentities(identities),
    // Steps back could return to notes that are taken out here, so the history goes as well. A
    // document that loses nothing stays the same object.
    prepareDetachedExport: () => {
      this.history.clear()
      const { document } = this
      const next = withoutLostNotes(document)
      if (next !== document) this.replaceState(Snapshot.of(next))
    },
  }
}

const EXPORTS: Readonly<Record<string, ((document: WordDocument) => string) | undefined>> = {
  html: documentAsHtml,
  text: documentAsText,
  markdown: documentAsMarkdown,
}

/** Commands whose `id` names the block that they make. */
const NAMED_BLOCKS = commandTypesWith(({ names }) => names === 'block')

/** A document that another one takes in, with its pictures' data. */
function readWhole(bytes: Uint8Array): WordDocument {
  // Each optional part is read directly, with no handling of failures in between.
  return readEmbeddedDocument({ readOptional: (_, read) => read() }, bytes)!
}

/**
 * Made anew for each use, so that the stack tells where the document was missing.
 */
const noDocument = () => new KernelFailure('NotFound', 'No document is open.')
const failureOf = ({ code, message, details }: KernelRefusal) => new KernelFailure(code, message, details)

/**
 * Values that weren't given are left out rather than set to undefined. The remaining options are
 * handled in `configure`.
 */
function openOptions({ documentName, paragraphAnchorAttributes }: KernelOpenOptions): OpenOptions {
  return {
    ...(documentName !== undefined && { documentName }),
    ...(paragraphAnchorAttributes && { anchorAttributes: paragraphAnchorAttributes }),
  }
}
