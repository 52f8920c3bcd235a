import { inspectOfficePackageMacros, type OfficeMacroInspection, OpenXmlPackage } from '@/ooxml'
import { learnFontKinds } from '@/text/fonts'
import {
  type AccessibilityIssue,
  assertSemanticWriteIntent,
  blockPlainText,
  checkAccessibility,
  type ContentUnit,
  type ContentUnitOptions,
  createBlankDocument,
  customXmlPartKey,
  type CustomXmlSelector,
  documentContentUnits,
  documentFieldIssues,
  documentOutline,
  type DocxCommand,
  type ExtendedChart,
  type FieldIssue,
  findMatches,
  type FindOptions,
  type FindResult,
  getCapabilities,
  type ListedContentControl,
  type OutlineEntry,
  paragraphsOf,
  publicContentControl,
  type ReviewPolicy,
  resolveWriteCapabilities,
  selectionFormat,
  type SelectionFormat,
  type SelectionSnapshot,
  selectionText,
  type SemanticWriteIntent,
  type TextRange,
  validateReviewPolicy,
  type WordDocument,
  WordEditorError,
  type WordSelection,
} from '@/word/model'
import { WordCollaboration } from './collaboration/collaboration'
import { CommentEditing } from './comments/comment-editing'
import {
  commentIdentities,
  type CommentThreadSnapshot,
  commentThreadSnapshot,
  readComments,
} from './comments/comment-threads'
import { EditorEvents, type WordEditorListener } from './events'
import { isDirty, semanticLogOf } from './history/session-log'
import { WordHistory } from './history/word-history'
import { restoreSessionIdentity, serializeIdentity, type SessionIdentity } from './identity'
import { DetachedReplay } from './kernel/detached-replay'
import { compileCompactWordKernel } from './kernel/kernel-module'
import { WordModelSession } from './kernel/model-session'
import { loadPackage, type LoadedPackage, type LoadOptions } from './load-package'
import type { AuxiliaryOptions, AuxiliarySource } from './insertion/auxiliary-document'
import { type ExecuteCommand, insertDocument, type InsertDocumentOptions } from './insertion/document-insertion'
import { type ImportedStyles, importStyles, type ImportStylesOptions } from './insertion/style-import'
import {
  DocumentObjects,
  type EmbeddedObjectContent,
  type InsertObjectOptions,
  type ObjectPreview,
} from './media/document-objects'
import type { WordMediaAsset } from './media/media-asset'
import { MediaLibrary, type MediaLoadOptions } from './media/media-library'
import { pictureToPng } from './media/picture-preview'
import { type PictureReference, PictureSources } from './media/picture-sources'
import type {
  EmbeddedFontRecord,
  HistoryEntry,
  SavedCommentIdentity,
  TransactionIntent,
  TransactionOptions,
  WordEditorEventType,
  WordEditorSnapshot,
  WordKernelRequest,
  WordTransaction,
} from './model'
import {
  type ContentTarget,
  type ExportContentOptions,
  exportContentSelectionAsDocx,
  exportContentUnits,
  exportDrawing,
  type ExportedUnit,
  type ExportedZone,
  exportSelectionAsDocx,
  type ExportUnitsOptions,
  exportZone,
  type ZoneFormat,
} from './output/content-export'
import type { PartialExportOptions } from './output/partial-export'
import { capturePrintDocument, type PrintDocument } from './output/print-document'
import {
  type OutputOptions,
  type PackageSecurity,
  type SaveOptions,
  type WordExportFormat,
  WordOutput,
} from './output/word-output'
import { combineWithCopy } from './review/combine-documents'
import { compareDocuments, type ComparedDocuments, type CompareOptions } from './review/compare-documents'
import { type PreparedMerge, prepareMerge } from './review/merge-documents'
import { readProvenance } from './review/provenance'
import { createEditingState, type EditingState, requireKernel } from './state'
import { SemanticTransactions } from './transactions/semantic-transactions'

export interface WordEditorOptions {
  /** What is edited; a blank document when absent. */
  readonly document?: WordDocument
  readonly documentName?: string
  /** Stays the same while the document is open, whatever its name. */
  readonly documentId?: string
  readonly mode?: 'edit' | 'readonly'
  readonly packageSecurity?: PackageSecurity
}

/** Fonts inside a package, which `@/word/fonts` makes a resolver of. */
export interface EmbeddedFonts {
  readonly fonts: readonly EmbeddedFontRecord[]
  /** The font itself, its obfuscation undone. Nothing when the package lacks it. */
  readFont(path: string, key: string | undefined): Uint8Array | undefined
}

/**
 * The editing session of one Word document, without any view. Every change goes through it, whoever asks for it, and runs
 * at once: a call gives the transaction or throws a `WordEditorError` and leaves the document as it was.
 */
export class WordEditorController {
  private readonly state: EditingState
  private readonly events = new EditorEvents(() => this.getSnapshot())
  private readonly history: WordHistory
  private readonly transactions: SemanticTransactions
  private readonly output: WordOutput
  /** For documents that several people work on. */
  readonly collaboration: WordCollaboration
  /** Changes that comments propose, and changes of the text that they stand at. */
  readonly comments: CommentEditing
  private readonly pictures: PictureSources
  private readonly media: MediaLibrary
  private readonly objects: DocumentObjects
  private attaching: Promise<void> | undefined
  private documentName: string
  /** The package that the document was read from. */
  private source: Uint8Array | undefined
  private sourcePackage: OpenXmlPackage | undefined

  constructor({ document, documentName = '', documentId, mode = 'edit', packageSecurity }: WordEditorOptions = {}) {
    this.state = createEditingState(document ?? createBlankDocument(documentName))
    this.state.mode = mode
    this.documentName = documentName
    const emit = (type: WordEditorEventType, transaction?: WordTransaction) => {
      this.events.emit(type, transaction)
      if (!this.events.isHeld) this.state.writeGuard?.observe?.(type)
    }
    this.history = new WordHistory(this.state, { emit })
    this.transactions = new SemanticTransactions(this.state, {
      emit,
      undo: (options) => this.history.undo(options),
      redo: (options) => this.history.redo(options),
      registerMedia: (commands) => this.registerMedia(commands),
    })
    this.output = new WordOutput(this.state, {
      emit,
      ...(packageSecurity && { packageSecurity }),
      ...(documentId !== undefined && { documentId }),
      fileName: () => this.documentName,
      provideMedia: (signal) => (this.media.isIncomplete ? this.media.resolve(signal) : undefined),
    })
    this.comments = new CommentEditing({
      document: () => this.state.document,
      undoStack: () => this.state.undoStack,
      transact: (commands, options) => this.transact(commands, options),
      undo: () => this.undo(),
      snapshot: (commentId) => this.getCommentThreadSnapshot(commentId),
    })
    this.media = new MediaLibrary(this.state, () => emit('media'))
    this.collaboration = new WordCollaboration(this.state, {
      emit,
      holdEvents: (run) => this.events.hold(run),
      transactions: this.transactions,
      media: this.media,
      adopt: (loaded, options) => this.adopt(loaded, options),
    })
    this.objects = new DocumentObjects(this.state, this.media, {
      package: () => this.openSourcePackage(),
      execute: (command, options) => this.execute(command, options),
      assertSharesMedia: (operation) => this.assertSharesMedia(operation),
    })
    this.pictures = new PictureSources({
      package: () => this.openSourcePackage(),
      asset: (id) => this.media.get(id),
      // A picture that can't be had leaves its frame empty.
      fetchAsset: (id) => void this.media.resolve(undefined, [id]).catch(() => undefined),
      preview: pictureToPng,
      onReady: () => emit('media'),
    })
  }

  /** Settles when edits are possible. A failed attempt is made again by the next call. */
  async ready(): Promise<void> {
    if (this.state.kernel?.active) return
    this.attaching ??= this.attachKernel().finally(() => (this.attaching = undefined))
    await this.attaching
  }

  private async attachKernel(): Promise<void> {
    const kernel = await WordModelSession.create(await compileCompactWordKernel())
    const { state } = this
    if (state.isDisposed || state.kernel?.active) return kernel.close()
    try {
      kernel.adopt(state.document)
      state.document = kernel.document
      state.kernel = kernel
    } catch (error) {
      kernel.close()
      throw error
    }
  }

  /** Opens a package in place of the current document. */
  async loadView(source: Blob | Uint8Array, options: LoadOptions = {}): Promise<WordEditorSnapshot> {
    const loaded = await loadPackage(source, options)
    this.adopt(loaded, options)
    return this.getSnapshot()
  }

  /** Takes an opened package in place of the current document, and its kernel along. */
  adopt(loaded: LoadedPackage, { documentName, restoreAsDraft }: LoadOptions = {}): void {
    const { state } = this
    if (state.isDisposed) {
      loaded.kernel.close()
      throw new WordEditorError('Aborted', 'DOCX loading was aborted.')
    }
    state.kernel?.close()
    learnFontKinds(loaded.document.__fontKinds)
    this.pictures.clear()
    this.media.clear()
    this.source = loaded.bytes
    this.sourcePackage = undefined
    if (documentName !== undefined) this.documentName = documentName
    Object.assign(state, {
      document: loaded.document,
      kernel: loaded.kernel,
      selection: null,
      undoStack: [],
      redoStack: [],
      isHistoryScoped: false,
      log: [],
      savedEntryKey: '',
      savedEntryKeys: new Set(),
      repairs: loaded.repairs,
      savedComments: readComments(loaded.document),
      hasOtherChanges: restoreAsDraft === true || loaded.repairs.length > 0,
      sequence: Math.max(state.sequence, loaded.kernel.sequence),
      unconfirmed: new Map(),
      openSteps: new Map(),
      isHistoryUnreconciled: false,
    } satisfies Partial<EditingState>)
    this.events.emit('loaded')
  }

  /** The package that the document was opened from; nothing for a new document. */
  get openedFile(): Blob | undefined {
    return this.source && new Blob([this.source as BlobPart])
  }

  /** What a session needs beside its saved file to go on after it was put aside. */
  serializeIdentity = (): SessionIdentity => serializeIdentity(this.state)

  /** Gives the document the ids and the selection that an earlier session had of it. */
  restoreSessionIdentity(identity: Partial<SessionIdentity>): void {
    restoreSessionIdentity(this.state, identity)
    this.events.emit('loaded')
  }

  /** Records are the live ones: read only. Making it copies nothing. */
  getSnapshot(): WordEditorSnapshot {
    const { document, selection, mode, undoStack, redoStack, log, repairs } = this.state
    return {
      revision: document.revision,
      mode,
      document,
      selection,
      history: { canUndo: undoStack.length > 0, canRedo: redoStack.length > 0 },
      get semanticLog() {
        return semanticLogOf(log)
      },
      ...(repairs.length > 0 && { repairsApplied: repairs }),
      dirty: isDirty(this.state),
    }
  }

  /** Calls the listener after every change, when it is complete. Gives the function that ends this. */
  subscribeView(listener: WordEditorListener): () => void {
    return this.events.subscribe(listener)
  }

  /** The document as it stands. The same record until something changes. */
  getDocument(): WordDocument {
    return this.state.document
  }

  getSelection(): SelectionSnapshot | null {
    return this.state.selection
  }

  /** The formats that the selection shares, styles included. */
  getSelectionFormat(): SelectionFormat {
    return selectionFormat(this.state.document, this.state.selection)
  }

  /** The markers of a document's lists, by paragraph, when some paragraphs aren't counted. */
  listMarkers(
    { blocks, numberingDefinitions: definitions }: Pick<WordDocument, 'blocks' | 'numberingDefinitions'>,
    excluded: readonly string[],
  ): Readonly<Record<string, string>> | undefined {
    const paragraphs = paragraphsOf({ blocks }).filter(({ numbering }) => numbering)
    return this.state.kernel?.reviewNumbering({
      definitions,
      excluded,
      paragraphs: paragraphs.map(({ id, listId, listLevel, numbering, format }) => ({
        id,
        format,
        ...(listId !== undefined && { listId }),
        ...(listLevel !== undefined && { listLevel }),
        ...(numbering && { numbering }),
      })),
    })
  }

  getRangeText(range: TextRange): string {
    return selectionText(this.state.document, range)
  }

  getPlainText(): string {
    return this.state.document.blocks.map(blockPlainText).join('\n')
  }

  getOutline(): readonly OutlineEntry[] {
    return documentOutline(this.state.document)
  }

  getFieldIssues(): readonly FieldIssue[] {
    return documentFieldIssues(this.state.document)
  }

  getContentControls(): readonly ListedContentControl[] {
    const { document } = this.state
    return document.contentControls.map((control) => publicContentControl(document, control))
  }

  getContentControl(id: string): ListedContentControl | undefined {
    const { document } = this.state
    const control = document.contentControls.find((one) => one.id === id)
    return control && publicContentControl(document, control)
  }

  /** A Custom XML part's text. */
  readCustomXmlPart(selector: CustomXmlSelector): string | undefined {
    const key = customXmlPartKey(selector)
    const text = this.state.document.documentProperties?.[key]
    return typeof text === 'string' ? text : undefined
  }

  /** The document's parts along its headings, at the revision that is given with them. */
  getContentUnits(options?: ContentUnitOptions): { readonly revision: number; readonly units: readonly ContentUnit[] } {
    const { document } = this.state
    return { revision: document.revision, units: documentContentUnits(document, options) }
  }

  /** One record for each message, with its names in the saved package. */
  getCommentIdentities(): readonly SavedCommentIdentity[] {
    return commentIdentities(this.state.document, this.state.savedComments)
  }

  /** The thread that has this comment, with the text that it stands at. */
  getCommentThreadSnapshot(commentId: string, options?: { readonly contextLength?: number }): CommentThreadSnapshot {
    return commentThreadSnapshot(this.state.document, this.state.savedComments, commentId, options)
  }

  /** Matches in reading order; refuses an empty query and an invalid pattern. */
  findMatches(query: string, options?: FindOptions, limit?: number): FindResult {
    return findMatches(this.state.document, query, options, limit)
  }

  checkAccessibility(): readonly AccessibilityIssue[] {
    return checkAccessibility(this.state.document)
  }

  /** What the host said of the package that it closed last. */
  get packageSecurityStatus(): unknown {
    return this.output.securityStatus
  }

  /** The macros of the opened file; nothing when it has none. */
  inspectMacros(): OfficeMacroInspection | undefined {
    const source = this.openSourcePackage()
    const found = source && inspectOfficePackageMacros(source)
    return found?.hasVbaProject ? found : undefined
  }

  getRevision(): number {
    return this.state.document.revision
  }

  getMode(): 'edit' | 'readonly' {
    return this.state.mode
  }

  setMode(mode: 'edit' | 'readonly'): void {
    if (mode === this.state.mode) return
    this.state.mode = mode
    this.events.emit('mode')
  }

  setDocumentName(name: string): void {
    this.documentName = name
  }

  getCapabilities = getCapabilities

  /** Runs commands as one transaction, and one step of undoing. */
  transact(commands: readonly DocxCommand[], options?: TransactionOptions): WordTransaction {
    return this.transactions.run(
      commands.map((command) => resolveWriteCapabilities(command)),
      options,
    )
  }

  execute(command: DocxCommand, options?: TransactionOptions): WordTransaction {
    return this.transact([command], options)
  }

  dispatchSemanticIntent(intent: SemanticWriteIntent, options?: TransactionOptions): WordTransaction {
    return this.dispatchSemanticIntents([intent], options)
  }

  /** Runs intents that declare exactly what their commands set; other participants would refuse any others. */
  dispatchSemanticIntents(intents: readonly TransactionIntent[], options?: TransactionOptions): WordTransaction {
    for (const intent of intents) assertSemanticWriteIntent(intent)
    return this.transactions.run(intents, options)
  }

  undo(): WordTransaction {
    return this.transact([{ type: 'history.undo' }], { source: 'system' })
  }

  redo(): WordTransaction {
    return this.transact([{ type: 'history.redo' }], { source: 'system' })
  }

  /**
   * What another state of the document would become by commands. Neither that nor the open document changes. What comes from
   * it into the open document needs a `siteId` of its own, by which new nodes are named.
   */
  rehearse(
    document: WordDocument,
    commands: readonly DocxCommand[],
    {
      actorId = this.state.actorId,
      actorName,
      siteId,
    }: Pick<TransactionOptions, 'actorId' | 'actorName'> & { readonly siteId?: string } = {},
  ): WordDocument {
    const { session } = requireKernel(this.state, 'planning DOCX edits')
    const { sequence } = this.state
    const transaction = {
      commands,
      sequence,
      actor: actorId,
      ...(actorName !== undefined && { actorName }),
      ...(siteId !== undefined && { siteId }),
    }
    return new DetachedReplay(session).execute(document, transaction, document.revision)
  }

  /** The step that undoing would take back, or that redoing would bring again. Applications move through their own. */
  nextStep(direction: 'undo' | 'redo', options: TransactionOptions = {}): HistoryEntry | undefined {
    return this.history.nextStep(direction, options)
  }

  /** The command as it will run, with the names of new nodes filled in. Changes nothing. */
  prepareNativeSemantic(command: DocxCommand): DocxCommand {
    const { kernel } = this.state
    if (!kernel?.active) {
      throw new WordEditorError('NotReady', 'Call await controller.ready() before planning DOCX edits.')
    }
    return kernel.session.request<'prepareSemantic'>({ op: 'prepareSemantic', command }).command ?? command
  }

  /** Limits what may be changed, and how; nothing lifts it. An invalid policy leaves the one in force. */
  setReviewPolicy(policy: unknown): void {
    this.state.reviewPolicy = policy === undefined || policy === null ? undefined : validateReviewPolicy(policy)
  }

  getReviewPolicy(): ReviewPolicy | undefined {
    return this.state.reviewPolicy
  }

  /** What the tracked changes of this person are made for, such as a thread of a review. */
  setTrackedChangeProvenance(provenance: unknown): void {
    this.state.provenance = provenance === undefined ? undefined : readProvenance(provenance)
  }

  /** Whether this person's own changes are tracked when the document doesn't track any. */
  setPersonalTracking(isOn: boolean | undefined): void {
    this.state.trackChangesScope = isOn === undefined ? 'document' : 'user'
    this.state.isPersonalTrackingOn = isOn === true
  }

  /** Under whom the person's own changes are recorded. */
  setDefaultActor({
    id,
    name,
    initials,
  }: {
    readonly id?: string
    readonly name?: string
    readonly initials?: string
  }) {
    if (id) this.state.actorId = id
    this.state.actorName = name
    this.state.actorInitials = initials
  }

  save(options?: SaveOptions): Promise<Blob> {
    return this.output.save(options)
  }

  preview(options?: OutputOptions): Promise<Blob> {
    return this.output.preview(options)
  }

  export(format: WordExportFormat, options?: OutputOptions): Promise<Blob> {
    return this.output.export(format, options)
  }

  /** Takes in a picture. Commands name it by its id, such as `picture.insert`. */
  registerMediaAsset(picture: Blob, options?: MediaLoadOptions): Promise<WordMediaAsset> {
    return this.media.register(picture, options)
  }

  /** Whether commands can name a picture by this id. */
  hasMediaAsset(id: string): boolean {
    return this.media.has(id)
  }

  /** Puts another DOCX or HTML file into the document, as one transaction. */
  insertDocument(
    source: AuxiliarySource,
    options?: InsertDocumentOptions,
    execute: ExecuteCommand = (command, settings) => this.execute(command, settings),
  ): Promise<WordTransaction> {
    return insertDocument(this.state, this.media, execute, source, options)
  }

  /** Shows as tracked changes how the document differs from an older file. */
  compareWith(original: AuxiliarySource, options?: CompareOptions): Promise<ComparedDocuments> {
    const execute: ExecuteCommand = (command, settings) => this.execute(command, settings)
    return compareDocuments(this.state, this.media, execute, original, options)
  }

  /** Adds the tracked changes of another copy. Nothing when it has no others. */
  combineWith(copy: AuxiliarySource, options?: CompareOptions): Promise<WordTransaction | undefined> {
    const execute: ExecuteCommand = (command, settings) => this.execute(command, settings)
    return combineWithCopy(this.state, this.media, execute, copy, options)
  }

  /** Tells what another copy of the document has that this one lacks, and where both were changed. */
  prepareMerge(
    copy: AuxiliarySource,
    base: AuxiliarySource | WordDocument,
    options?: AuxiliaryOptions,
  ): Promise<PreparedMerge> {
    const execute: ExecuteCommand = (command, settings) => this.execute(command, settings)
    return prepareMerge(this.state, this.media, execute, copy, base, options)
  }

  /** Takes over the styles of another DOCX file. */
  importStyles(source: AuxiliarySource, options?: ImportStylesOptions): Promise<ImportedStyles> {
    return importStyles(
      () => this.state.document,
      (commands, settings) => this.transact(commands, settings),
      source,
      options,
    )
  }

  readEmbeddedObject(nodeId: string): EmbeddedObjectContent {
    return this.objects.read(nodeId)
  }

  updateEmbeddedObject(
    nodeId: string,
    contents: Blob | Uint8Array | ArrayBuffer,
    options?: TransactionOptions,
    preview?: ObjectPreview,
  ): Promise<WordTransaction> {
    return this.objects.update(nodeId, contents, options, preview)
  }

  insertEmbeddedObject(
    file: Blob,
    settings?: InsertObjectOptions,
    options?: TransactionOptions,
  ): Promise<WordTransaction> {
    return this.objects.insert(file, settings, options)
  }

  replacePictureMedia(pictureId: string, picture: Blob, options?: TransactionOptions): Promise<WordTransaction> {
    return this.objects.replacePicture(pictureId, picture, options)
  }

  /** The pictures that show the same file, the given one among them. */
  picturesSharingMedia(pictureId: string): readonly PictureReference[] {
    return this.objects.picturesSharing(pictureId)
  }

  /** The document as it goes on paper, once all its pictures can be shown. */
  capturePrintDocument(signal?: AbortSignal): Promise<PrintDocument> {
    return capturePrintDocument(this.state, this.pictures, signal)
  }

  /** Each unit as a file of its own. */
  exportContentUnits(units: readonly ContentUnit[], options?: ExportUnitsOptions): Promise<readonly ExportedUnit[]> {
    return exportContentUnits(this.state, units, options)
  }

  /** The selection when no other one is given. */
  exportSelectionAsDocx(selection?: WordSelection | null, options?: PartialExportOptions): Promise<Blob> {
    return exportSelectionAsDocx(this.state, selection ?? undefined, options)
  }

  /** Picked chapters, tables and figures as one file. */
  exportContentSelectionAsDocx(targets: readonly ContentTarget[], options?: ExportContentOptions): Promise<Blob> {
    return exportContentSelectionAsDocx(this.state, targets, options)
  }

  exportDrawing(drawingId: string, options?: PartialExportOptions): Promise<Blob> {
    return exportDrawing(this.state, drawingId, options)
  }

  exportZoneComponent(zone: ExportedZone, format: ZoneFormat, options?: PartialExportOptions): Promise<Blob> {
    return exportZone(this.state, zone, format, options)
  }

  /**
   * An address at which the page finds a picture's bytes: none while they are being fetched, and an empty one while they
   * are converted, which a "media" event ends. `partPath` names the part of a header or footer that the picture stands in.
   */
  pictureUrl(picture: PictureReference, partPath?: string): string | undefined {
    return this.pictures.url(picture, partPath)
  }

  /** What a copy for other editors takes along of the package. */
  readonly copiedParts = {
    text: (path: string) => this.openSourcePackage()?.load(path),
    picture: (picture: PictureReference, partPath?: string) => this.pictures.data(picture, partPath),
  }

  /** The fonts that the document brings along. */
  embeddedFonts(): EmbeddedFonts {
    const { kernel } = this.state
    if (!kernel?.active) return { fonts: [], readFont: () => undefined }
    return {
      fonts: kernel.session.request<'embeddedFonts'>({ op: 'embeddedFonts' }),
      readFont(path, key) {
        try {
          return kernel.active ? kernel.session.readPackagePart(path, key === undefined ? {} : { key }) : undefined
        } catch {
          // A font that the package names but lacks.
          return undefined
        }
      },
    }
  }

  /** Lays out charts of the newer kinds, whose texts the page measures. */
  readonly extendedCharts = {
    texts: (chart: ExtendedChart) =>
      requireKernel(this.state, 'drawing charts').session.request<'measureExtendedChart'>({
        op: 'measureExtendedChart',
        chart,
      }),
    scene: (
      chart: ExtendedChart,
      size: { readonly width: number; readonly height: number },
      metrics: WordKernelRequest<'layoutExtendedChart'>['metrics'],
    ) =>
      requireKernel(this.state, 'drawing charts').session.request<'layoutExtendedChart'>({
        op: 'layoutExtendedChart',
        chart,
        ...size,
        metrics,
      }),
  }

  private openSourcePackage(): OpenXmlPackage | undefined {
    if (this.source) this.sourcePackage ??= new OpenXmlPackage(this.source)
    return this.sourcePackage
  }

  /** Others learn of new files by their content address only. */
  private assertSharesMedia(operation: string): void {
    if (!this.state.writeGuard || this.media.source) return
    const message = `${operation} is not supported while co-authoring without the asset channel: package writes are only shared by reference (docx-replay:6).`
    throw new WordEditorError('NotSupported', message, { reason: 'coauthoring', operation })
  }

  private registerMedia(commands: readonly DocxCommand[]): () => void {
    const forget = this.media.registerInserted(commands)
    this.state.kernel?.registerMedia(this.media.named(commands))
    return forget
  }

  dispose(): void {
    const { state } = this
    state.isDisposed = true
    state.kernel?.close()
    this.pictures.clear()
    this.events.clear()
  }
}

export const createWordEditorController = (options?: WordEditorOptions) => new WordEditorController(options)
