/*
 * Holds one presentation and answers named requests about it, while bytes come in through opening
 * and go out through saving. Some requests only prepare the next opening or the next save, so they
 * have to come before it. Opening a deck starts an edit session, on whose deck planning, applying
 * and undoing work. Saving writes that deck over the opened package, or generates a new package
 * when the deck came as a model. Lookups of parts and resources go to the same package, with the
 * files that were written into it.
 */
import { isEqual } from '@/schema'
import { presetGeometry } from '@/graphics/shapes'
import { finish, isSteps, KernelFailure, type Steps } from '@/kernels/frame'
import { mendAfter, type OpenXmlPackage } from '@/ooxml'
import {
  type EditorAction,
  type PptxAdjustment,
  type PptxChangeAnswer,
  type PptxDocument,
  type PptxFileMutation,
  type PptxPackageFiles,
  type PptxPictureSource,
  type PptxTransaction,
  type PptxTransactionLog,
  type SemanticIntentLog,
} from '@/presentation/model'
import { checkAction } from './check-action'
import { checkSnapshot, type SnapshotRequest } from './check-snapshot'
import { checkCodec, readState, writeState } from './collaboration-state'
import { planActions, type PlanOptions } from './actions/plan'
import { type DeckRequest, DetachedDecks } from './detached'
import { type ApplyOptions, EditSession } from './edit/session'
import { type GeneratedProperties } from './generate/blank-package'
import { generateDeck } from './generate/generate-deck'
import { highestIds } from './highest-ids'
import { openFile, openInSteps, type OpenedPackage, openPresentation } from './open-package'
import { presentationMime, runPackageOperation, type WorkspaceRequest } from './package-operations'
import { rangesIn, readResource, type ResourceRequest } from './resources'
import { SeenPictures } from './seen-pictures'
import { renderAnswer } from './snapshot'
import { stagedAssets } from './write/media'
import type { SaveDiagnostic } from './write/part-writer'
import { withNumberedSlides } from './write/numbered-slides'
import { replacedParts, type SavedDeck, saveDeck, type SaveOptions } from './write/save-deck'
import { planFiles, withFiles } from './written-files'

interface Configuration {
  readonly id?: string
  /**
   * The session starts from this deck instead of the one read from the bytes. Its id also serves
   * when no id is given.
   */
  readonly document?: PptxDocument
  readonly generatedDocument?: boolean
  readonly renderSnapshot?: {
    readonly paragraphAnchorAttributes?: readonly string[]
    readonly referencedLayoutsOnly?: boolean
    /**
     * Only the directory is opened; a session that is already there stays.
     */
    readonly resourcesOnly?: boolean
  }
}

type GeometryRequest = {
  readonly shapeType: string
  readonly width: number
  readonly height: number
  readonly adjustments?: readonly PptxAdjustment[]
}

/** What the next opening does, and only that one. */
type Mode = (bytes: Uint8Array) => unknown

/** One presentation, its history and its package. */
export class PptxKernel {
  private mode: Mode | undefined
  private session: EditSession | undefined
  /**
   * Undefined for a deck that came as a model; saving then generates a package.
   */
  private opened: OpenedPackage | undefined
  /** For resources: set also where nothing else is opened. */
  private file: OpenXmlPackage | undefined
  private source: Uint8Array | undefined
  /**
   * Handed to every save until they are replaced or cleared.
   */
  private assets: ReadonlyMap<string, Uint8Array> = new Map()
  private modified: string | undefined
  /** Others may go on from the saved file, with changes that name its parts as they are here. */
  private keepsNames = false
  private properties: GeneratedProperties = {}
  /**
   * From the latest save; emptied when the next one starts.
   */
  private diagnostics: readonly SaveDiagnostic[] = []
  /** Whether the next save answers the state of a shared deck. */
  private exportsState = false
  private readonly detached = new DetachedDecks()
  /** The package with files that were written in it, and the record in the deck that says so. */
  private written: { readonly files: PptxPackageFiles; readonly opened: OpenedPackage } | undefined
  /**
   * Asks for the package at each call, so that it follows a new opening and files written since.
   */
  private readonly loadPart = (path: string) => this.package.file?.load(path)
  private readonly tones = new SeenPictures()
  private readonly tonesOf = (picture: PptxPictureSource) => this.tones.of(picture, this.package.file)

  /** Over which the deck is saved. */
  private get current(): OpenedPackage | undefined {
    const { opened, session } = this
    const files = session?.deck.packageFiles
    if (!opened || !files) return opened
    // Compared by identity, so the files are put into the package once for each record of them.
    // Saving relies on this, too: it recognizes an unchanged package by getting the same byte
    // array again.
    if (this.written?.files !== files) this.written = { files, opened: withFiles(opened, files) }
    return this.written.opened
  }

  /** In which parts are looked up. */
  private get package(): { readonly file: OpenXmlPackage | undefined; readonly bytes: Uint8Array | undefined } {
    const { file, source, opened } = this
    // If the file belongs to the opened deck, lookups also see the written files. After an opening
    // for resources only it is another file, which is answered with its own bytes.
    return (file === opened?.file && this.current) || { file, bytes: source }
  }

  /**
   * Runs the steps to their end if the mode answers with steps; other modes answer directly.
   */
  open(bytes: Uint8Array): unknown {
    const answer = this.openInSteps(bytes)
    return isSteps(answer) ? finish(answer) : answer
  }

  /** The answer, or the steps to it. */
  openInSteps(bytes: Uint8Array): unknown {
    const mode = this.mode ?? ((source) => this.openDeck(source, {}))
    // Cleared before the mode runs, so that an opening that fails uses it up as well.
    this.mode = undefined
    return mode(bytes)
  }

  private *openDeck(bytes: Uint8Array, configuration: Configuration): Steps<unknown> {
    const { id, document, renderSnapshot } = configuration
    if (renderSnapshot?.resourcesOnly) {
      this.file = openFile(bytes)
      this.source = bytes
      return {}
    }
    const opened = yield* openInSteps(
      bytes,
      id ?? document?.id,
      renderSnapshot && {
        anchorAttributes: renderSnapshot.paragraphAnchorAttributes ?? [],
        ...(renderSnapshot.referencedLayoutsOnly && { referencedLayoutsOnly: true }),
      },
    )
    const session = new EditSession(document ?? opened.deck)
    // Set together and only after the reading has succeeded, so that a file that can't be read
    // leaves the former presentation open.
    Object.assign(this, { session, opened, file: opened.file, source: bytes })
    // The answer describes the deck that was read, even if the session started from a given
    // document.
    if (renderSnapshot) return renderAnswer(opened.deck, opened.reader)
    return { model: session.deck, state: session.history }
  }

  private get editing(): EditSession {
    if (!this.session) throw new KernelFailure('NotOpen', 'No presentation is open. Open one first.')
    return this.session
  }

  /** What changes between the steps isn't in the file. */
  *save(): Steps<Uint8Array> {
    if (this.exportsState) {
      // Reset before anything can fail, so that the save after this one gives a package again.
      this.exportsState = false
      const { deck, log, semanticLog } = this.editing
      // The state is written against the deck of the package, or the session's base when there is
      // none. restoreState picks its deck by the same rule, and the two have to agree.
      return writeState({ deck, log, semanticLog }, this.opened?.deck ?? this.editing.base)
    }
    const bytes = yield* this.saveDeck()
    // Names of parts stay if others rely on them, and an unchanged package goes out byte for byte.
    // Only newly written bytes get their slides numbered.
    return this.keepsNames || bytes === this.current?.bytes ? bytes : withNumberedSlides(bytes)
  }

  private restoreState(bytes: Uint8Array, byteLength: number): unknown {
    // The length was announced by the request before the bytes came, so a state that arrived
    // incomplete is refused before it is read.
    if (bytes.length !== byteLength) {
      throw new KernelFailure('InvalidRequest', `The shared state has ${bytes.length} bytes instead of ${byteLength}.`)
    }
    const { deck, log, semanticLog } = readState(bytes, this.opened?.deck ?? this.editing.base)
    this.editing.restore(deck, log, semanticLog)
    return { model: deck, state: this.editing.history }
  }

  private *saveDeck(): Steps<Uint8Array> {
    // Taken before the first step; reading these fields again later would let changes made between
    // the steps into the file.
    const { current: opened, assets, modified } = this
    // The written files are already in the current package, so their record is kept out of both
    // the comparison and the writing.
    const { packageFiles: _, ...deck } = this.editing.deck
    this.diagnostics = []
    // Identity spares the deep comparison when nothing was edited. The ids are evened out because
    // an opening can give the same content another id, which is no change to the file.
    if (opened && (this.editing.deck === opened.deck || isEqual({ ...deck, id: '' }, { ...opened.deck, id: '' })))
      return opened.bytes
    const options = { assets, ...(modified !== undefined && { modified }) }
    const saved = yield* opened ? this.saveOpened(opened, deck, options) : generateDeck(deck, this.properties, options)
    this.diagnostics = saved.diagnostics
    return saved.bytes
  }

  /** A damaged part that has to be written, too, is replaced by what can be read of it. */
  private *saveOpened(opened: OpenedPackage, deck: PptxDocument, options: SaveOptions): Steps<SavedDeck> {
    try {
      return yield* saveDeck(opened, deck, options)
    } catch (error) {
      const { bytes, parts } = mendAfter(error, opened.bytes)
      // The mended bytes are opened anew under the same id, at once and not in steps, and the deck
      // is saved over them. A second failure isn't caught.
      const saved = yield* saveDeck(openPresentation(bytes, opened.deck.id), deck, options)
      return { ...saved, diagnostics: [...saved.diagnostics, replacedParts(parts)] }
    }
  }

  /**
   * The handlers are arrow functions, so they keep their kernel even when taken from this record
   * and called alone.
   */
  readonly requests = {
    configure: (configuration: Configuration) => {
      // Nothing is opened yet. The configuration waits for the bytes, and a later request that
      // sets a mode replaces it.
      this.mode = (bytes) => this.openDeck(bytes, configuration)
    },
    configurePackageWorkspace: (request: WorkspaceRequest & { readonly mutations?: readonly PptxFileMutation[] }) => {
      this.mode = (bytes) => runPackageOperation(bytes, request)
    },
    configurePackageMime: ({ fallback }: { readonly fallback?: string }) => {
      this.mode = (bytes) => presentationMime(bytes) ?? fallback ?? 'application/octet-stream'
    },
    configurePackageDetection: () => {
      this.mode = (bytes) => presentationMime(bytes) !== undefined
    },
    openModel: ({ document }: { readonly document: PptxDocument }) => {
      // Without the former package and file, the next save generates everything from the model
      // instead of writing over another presentation.
      Object.assign(this, { session: new EditSession(document), opened: undefined, file: undefined })
      return { model: document, state: this.editing.history }
    },
    restore: (request: {
      readonly document: PptxDocument
      readonly log?: PptxTransactionLog
      readonly semanticLog?: SemanticIntentLog
    }): PptxChangeAnswer => this.editing.restore(request.document, request.log, request.semanticLog),
    state: () => this.editing.whole(),
    planActions: ({
      actions,
      options,
    }: {
      readonly actions: readonly EditorAction[]
      readonly options?: PlanOptions
    }) => ({
      plan: planActions(this.editing.deck, actions, options, this.loadPart, this.tonesOf),
    }),
    // Passes on the session's deck only if there is one, so this doesn't fail here when no
    // presentation is open.
    planDetachedActions: (
      request: DeckRequest & { readonly actions: readonly EditorAction[]; readonly options?: PlanOptions },
    ) => ({
      plan: planActions(
        this.detached.deckOf(request, this.session?.deck),
        request.actions,
        request.options,
        this.loadPart,
        this.tonesOf,
      ),
    }),
    planPackageFiles: (request: {
      readonly mutations: readonly PptxFileMutation[]
      readonly options?: PlanOptions
    }) => {
      if (!this.opened) throw new KernelFailure('NotOpen', 'The presentation has no package yet. Save it first.')
      const { mutations, options } = request
      // Files are planned against the deck as it would be saved now, with edits that aren't saved
      // yet. The save runs to its end because this handler answers at once, and it renews the
      // diagnostics.
      return { transaction: planFiles(this.opened, this.editing.deck, finish(this.saveDeck()), mutations, options) }
    },
    evaluateTransaction: (request: DeckRequest & { readonly transaction: PptxTransaction; readonly keep?: boolean }) =>
      this.detached.evaluate(
        this.detached.deckOf(request, this.session?.deck),
        request.transaction,
        request.keep === true,
      ),
    apply: ({ transaction, options }: { readonly transaction: PptxTransaction; readonly options?: ApplyOptions }) =>
      this.editing.apply(transaction, options),
    undo: ({ actorId }: { readonly actorId?: string }) => this.editing.undo(actorId),
    redo: ({ actorId }: { readonly actorId?: string }) => this.editing.redo(actorId),
    checkpoint: () => this.editing.checkpoint(),
    restoreCheckpoint: ({ handle }: { readonly handle?: number }) => this.editing.restoreCheckpoint(handle),
    dropCheckpoint: ({ handle }: { readonly handle: number }) => this.editing.dropCheckpoint(handle),
    logs: () => ({
      baseDocument: this.editing.base,
      log: this.editing.log,
      semanticLog: this.editing.semanticLog,
    }),
    setGeneratedProperties: ({ properties }: { readonly properties: GeneratedProperties }) => {
      this.properties = properties
    },
    // Both values hold for all later saves, unlike the export of a state. Leaving out keepsNames
    // sets it back to false.
    setSaveTime: ({ modified, keepsNames = false }: { readonly modified: string; readonly keepsNames?: boolean }) => {
      this.modified = modified
      this.keepsNames = keepsNames
    },
    stageAssets: ({ assets }: { readonly assets: Readonly<Record<string, string>> }) => {
      // Replaces the assets staged before; the two sets aren't merged.
      this.assets = stagedAssets(assets)
    },
    clearAssets: () => {
      this.assets = new Map()
    },
    saveDiagnostics: () => ({ diagnostics: this.diagnostics }),
    validateSemanticSnapshot: (request: SnapshotRequest) => checkSnapshot(request, this.loadPart),
    exportCollaborationState: ({ codec }: { readonly codec: string }) => {
      // Checked first, so that a refused codec leaves the next save as it was.
      checkCodec(codec)
      this.exportsState = true
    },
    restoreCollaborationState: ({ codec, byteLength }: { readonly codec: string; readonly byteLength: number }) => {
      checkCodec(codec)
      // The state itself comes with the next opening, which changes the session instead of
      // replacing it.
      this.mode = (bytes) => this.restoreState(bytes, byteLength)
    },
    // An id that is gone from the current deck can still occur in the base or in the package, so
    // all of them count.
    highestIds: () => highestIds(this.editing.deck, this.editing.base, ...(this.opened ? [this.opened.deck] : [])),
    validateAction: ({ action }: { readonly action: Readonly<Record<string, unknown>> }) => checkAction(action),
    presetGeometry: ({ shapeType, width, height, adjustments }: GeometryRequest) =>
      presetGeometry(shapeType, width, height, adjustments) ?? null,
    readResource: (request: ResourceRequest) => {
      // File and bytes come from one lookup, so that the ranges fit the file that is read. Without
      // bytes there are no ranges.
      const { file, bytes } = this.package
      if (!file) throw new KernelFailure('NotOpen', 'No package is open. Open one first.')
      return readResource(file, request, bytes ? rangesIn(bytes) : () => undefined)
    },
  }
}
