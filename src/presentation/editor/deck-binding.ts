import { ref, type Ref, type ShallowRef, shallowRef } from 'vue'
import type { DocumentSource, DownloadProgress, OpeningWatch } from '@/core/host'
import { type OpenDocument, useOpenDocument } from '@/ui/document'
import { type EditorAction, fittingMoves, type PptxDocument } from '../model'
import { createPartSource, PartCache } from '../render'
import {
  applyEditorActions,
  createPptx,
  type GiantDeck,
  type KernelChoice,
  LARGEST_HELD,
  openGiantDeck,
  openPptxEditing,
  type PptxKernelSession,
  type PptxSessionChange,
} from '../session'

export type DeckSource = DocumentSource

/** Files from this size on are tried as giants when they can't be opened whole. */
const LARGE = 2 ** 28

/** For editing, or only for reading where a file is too large for that. */
async function openFitting(
  source: Exclude<DeckSource, string>,
  id: string,
  choice: KernelChoice & OpeningWatch,
  state: Uint8Array | undefined,
) {
  const isBlob = source instanceof Blob
  if (isBlob && source.size > LARGEST_HELD) return openGiantDeck(source, id, choice)
  try {
    return await openPptxEditing(source, { ...choice, id, ...(state && { state }) })
  } catch (error) {
    if (!isBlob || source.size < LARGE || choice.signal?.aborted) throw error
    return openGiantDeck(source, id, choice).catch(() => {
      throw error
    })
  }
}

/** The presentation that the editor shows, and the only way in which it is changed. */
export interface DeckBinding extends Omit<OpenDocument<DeckSource>, 'attempt'> {
  readonly session: Readonly<ShallowRef<PptxKernelSession | undefined>>
  /** Plain records that nobody changes; nothing until a presentation is open. */
  readonly document: Readonly<ShallowRef<PptxDocument | undefined>>
  /** The pictures and films of the package. */
  readonly parts: Readonly<ShallowRef<PartCache | undefined>>
  /** Rises with every change. */
  readonly revision: Readonly<Ref<number>>
  /** What was opened, as it was. */
  readonly original: Readonly<ShallowRef<OriginalDeck | undefined>>
  /** The file of a presentation that is too large to be changed. */
  readonly giantFile: Readonly<ShallowRef<Blob | undefined>>
  /**
   * One step to undo, or together with the one before it when it continues that. Nothing when it was refused: the reason
   * is then in `message`.
   */
  run(
    actions: readonly EditorAction[],
    options?: {
      readonly continuesStep?: boolean
      /** Whom a new comment mentions, for the service of a shared presentation. */
      readonly mentions?: readonly object[]
    },
  ): PptxSessionChange | undefined
  /** Media that slides only name have come. */
  showMedia(): void
  undo(): PptxSessionChange | undefined
  redo(): PptxSessionChange | undefined
  /** Rises with each of these. */
  ownSteps(): number
}

export interface OriginalDeck {
  /** Nothing for a new presentation. */
  readonly source: Exclude<DeckSource, string> | undefined
  readonly document: PptxDocument
}

export interface DeckBindingOptions {
  readonly isReadOnly: () => boolean
  readonly fileName: () => string
  /** Of the person: new presentations are begun in it. */
  readonly locale?: () => string
  readonly kernelModuleUrl: () => string | undefined
  /** Of a shared presentation, for the first one that is opened. */
  readonly collaborationState: () => Uint8Array | undefined
  readonly actorId: () => string | undefined
  readonly describeFailure: (error: unknown) => string
  /** Before anything else is done with the deck: what is being typed belongs into it. */
  readonly beforeChange: () => void
  readonly onLoaded: (deck: PptxDocument) => void
  readonly onChange: (change: PptxSessionChange) => void
  readonly onError: (error: Error) => void
  readonly onProgress: (progress: DownloadProgress) => void
}

/** A part as the deck has it: pictures can be replaced everywhere at once. */
function readReplaced(session: PptxKernelSession, request: Parameters<PptxKernelSession['readResource']>[0]) {
  const resource = session.readResource(request)
  const { pictureMediaReplacements = [] } = session.peekDocument()
  const path = resource?.info.path
  const replaced = path && pictureMediaReplacements.find(({ mediaPath }) => mediaPath.replace(/^\//, '') === path)
  if (!resource || !replaced) return resource
  const { path: _, ...info } = resource.info
  return { info: { ...info, url: replaced.src, browserSupportedImage: true } }
}

const MOVES: ReadonlySet<EditorAction['type']> = new Set([
  'nudgeSelection',
  'updateElementGeometry',
  'alignElements',
  'distributeInGrid',
  'stackElements',
  'placeRelative',
  'applySlideMargins',
])

/** With what has texts fit that these actions move over an edge of their slide or back. */
function withFittedMoves(session: PptxKernelSession, actions: readonly EditorAction[]): readonly EditorAction[] {
  const slideIds = new Set(actions.flatMap((one) => (MOVES.has(one.type) && 'slideId' in one && one.slideId) || []))
  if (slideIds.size === 0) return actions
  const before = session.peekDocument()
  return [...actions, ...fittingMoves(before, session.planActionsOnDocument(before, actions).document, slideIds)]
}

export function useDeckBinding(options: DeckBindingOptions): DeckBinding {
  const session = shallowRef<PptxKernelSession>()
  const document = shallowRef<PptxDocument>()
  const parts = shallowRef<PartCache>()
  const revision = ref(0)
  const giantFile = shallowRef<Blob>()
  const original = shallowRef<OriginalDeck>()
  const sources = new WeakMap<object, Exclude<DeckSource, string>>()
  let release = () => {}
  let ownSteps = 0

  /** A presentation that stays in its file, and can only be read. */
  function bindGiant(next: GiantDeck) {
    release()
    const source = createPartSource((request) => next.readResource(request), next.file)
    release = () => {
      source.dispose()
      next.dispose()
    }
    parts.value = new PartCache(source, { date: new Date(), locale: options.locale?.() })
    document.value = next.document
    revision.value = 0
    session.value = undefined
    giantFile.value = next.file
  }

  function bind(next: PptxKernelSession) {
    release()
    giantFile.value = undefined
    const source = createPartSource((request) => readReplaced(next, request))
    const unsubscribe = next.subscribe((change) => {
      const { pictureMediaReplacements, packageFiles } = document.value ?? {}
      const deck = (document.value = change.document)
      if (deck.pictureMediaReplacements !== pictureMediaReplacements || deck.packageFiles !== packageFiles) showMedia()
      revision.value = next.getRevision()
      options.onChange(change)
    })
    release = () => {
      unsubscribe()
      source.dispose()
      next.dispose()
    }
    parts.value = new PartCache(source, { date: new Date(), locale: options.locale?.() })
    document.value = next.peekDocument()
    revision.value = next.getRevision()
    session.value = next
  }

  const opening = useOpenDocument<DeckSource, PptxKernelSession | GiantDeck>({
    ...options,
    isOpen: () => session.value !== undefined || giantFile.value !== undefined,
    isReadOnly: () => options.isReadOnly() || session.value === undefined,
    async load(source, watch) {
      const kernelModuleUrl = options.kernelModuleUrl()
      const choice = { ...watch, ...(kernelModuleUrl && { kernelModuleUrl }) }
      const state = session.value ? undefined : options.collaborationState()
      const opened = await openFitting(
        source ?? (await createPptx(choice, options.locale?.())),
        options.fileName(),
        choice,
        state,
      )
      if (source) sources.set(opened, source)
      return opened
    },
    discard: (opened) => opened.dispose(),
    close() {
      release()
      release = () => {}
      session.value = document.value = parts.value = giantFile.value = original.value = undefined
    },
    show(opened) {
      if ('file' in opened) bindGiant(opened)
      else bind(opened)
      original.value = { source: sources.get(opened), document: document.value! }
    },
    onLoaded: () => options.onLoaded(document.value!),
  })
  const showMedia = () => void (parts.value &&= new PartCache(parts.value.source, parts.value.today))
  const attempt = (change: (live: PptxKernelSession) => PptxSessionChange | undefined) =>
    opening.attempt(() => {
      // What had to be written before this belongs to the step before.
      ownSteps++
      return change(session.value!)
    })

  return {
    ...opening,
    session,
    document,
    parts,
    revision,
    giantFile,
    original,
    showMedia,
    run(given, { continuesStep = false, mentions } = {}) {
      // A dialog or panel may outlive the selection that it was opened for.
      const actions = given.filter((action) => !('elementIds' in action && action.elementIds?.length === 0))
      const actorId = options.actorId()
      if (!actions.length) return undefined
      const facts = { continuesStep, ...(actorId && { actorId }), ...(mentions && { mentions }) }
      return attempt((live) => applyEditorActions(live, withFittedMoves(live, actions), facts))
    },
    undo: () => attempt((live) => live.undo(options.actorId())),
    redo: () => attempt((live) => live.redo(options.actorId())),
    ownSteps: () => ownSteps,
  }
}
