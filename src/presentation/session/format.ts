/*
 * Makes presentations available as artifacts that are opened, edited by commands and exported
 * without a screen. The plugin turns bytes or kept state into a session, and the artifact wraps
 * it: commands, the AI layer, undo and export all work on that one session, while the selection is
 * held beside it. Kept state leads back in two ways, as steps restored over the original file or
 * as a complete file in Base64. The artifact has to be closed at the end, because that disposes
 * the session.
 */
import {
  ArtifactConversionError,
  type ArtifactFormatManifest,
  type ArtifactOpenRequest,
  type ArtifactPlugin,
  type OpenArtifact,
  executeWithoutScreen,
} from '@/core/artifacts'
import type { AiResourceOptions } from '@/core/ai'
import { readSourceBytes } from '@/core/host'
import { decodeBase64, encodeBase64, officePackageBytesMimeType } from '@/ooxml'
import { createPresentationAi } from '../ai'
import { normalizeDeckSelection, type PptxDeckSelection, type PptxFileMutation, type PptxPictureSource } from '../model'
import { type KernelChoice, openPptxKernel } from './kernel'
import { createPptx, openPptxEditing } from './opening'
import { applyEditorActions, type PptxKernelSession } from './session'
import { validateEditorSessionSnapshot } from './snapshot'
import type { EditorSessionSnapshot } from './saved-session'
import { measureText } from './text-layout'

const OPEN_XML = 'application/vnd.openxmlformats-officedocument.presentationml'
const MACROS = 'application/vnd.ms-powerpoint'
export const PPTX_MIME_TYPE = `${OPEN_XML}.presentation`

export const PPTX_FORMAT: ArtifactFormatManifest = {
  id: 'pptx',
  label: 'PowerPoint presentation',
  extensions: ['pptx', 'pptm', 'ppsx', 'ppsm', 'potx', 'potm'],
  mimeTypes: [
    PPTX_MIME_TYPE,
    `${OPEN_XML}.slideshow`,
    `${OPEN_XML}.template`,
    `${MACROS}.presentation.macroenabled.12`,
    `${MACROS}.slideshow.macroenabled.12`,
    `${MACROS}.template.macroenabled.12`,
  ],
  capabilities: {
    edit: true,
    'undo-redo': true,
    search: true,
    clipboard: true,
    comments: true,
    'ai-read': true,
    'ai-write': true,
  },
}

/** The file with the type of its package: presentations with macros have their own. */
export const pptxBlob = (bytes: Uint8Array<ArrayBuffer>): Blob =>
  new Blob([bytes], { type: officePackageBytesMimeType(bytes, PPTX_MIME_TYPE) })

/** What is kept of a session that ends before its file is saved. It is plain JSON data. */
export interface PptxSessionState {
  /**
   * Where the kept presentation is opened, storedPresentation refuses other numbers; the way over
   * the steps doesn't look at it.
   */
  readonly version: 1
  /** The deck and its steps, to go on over the file that the session began with. */
  readonly editor: EditorSessionSnapshot
  /** The presentation with all changes, as a file in Base64, for those who haven't that file any more. */
  readonly presentation: string
  readonly selection: PptxDeckSelection
  /** Nothing in a presentation without slides. */
  readonly activeSlideIndex?: number
}

/** Editors keep a session as its deck and steps, over the file that it began with. */
function storedSnapshot(state: unknown): EditorSessionSnapshot | undefined {
  // A state that is null or undefined counts as an empty one and gives no snapshot.
  const { editor } = (state ?? {}) as { readonly editor?: unknown }
  if (typeof editor !== 'object' || editor === null) return undefined
  // A malformed snapshot throws here, so open rejects and doesn't try the presentation in the same
  // state.
  validateEditorSessionSnapshot(editor)
  return editor
}

function storedPresentation(state: unknown): Uint8Array<ArrayBuffer> | undefined {
  if (typeof state !== 'object' || state === null) return undefined
  const { version, presentation, editor } = state as Partial<PptxSessionState>
  // Steps without a presentation are no file to open. The caller then turns to request.source, and
  // throws if there is none.
  if (editor && presentation === undefined) return undefined
  // A state that is given but empty ends here as well: {} has no version, so opening fails even if
  // the request has a source.
  if (version !== 1 || typeof presentation !== 'string') throw new TypeError('The stored session is no presentation’s.')
  return decodeBase64(presentation)
}

/** What connected applications read besides the records. */
export const aiSourcesOf = (session: PptxKernelSession) => ({
  getHistory: () => ({ canUndo: session.canUndo, canRedo: session.canRedo }),
  getBytes: () => session.saveBytes().bytes,
  readPart: (source: PptxPictureSource) => session.readPart(source),
  changeFile: (mutation: PptxFileMutation, options: { readonly actorId?: string }) =>
    session.changeFiles([mutation], { ...options, origin: 'ai' }),
})

/** An open presentation without a screen. It owns the session. */
export function createPptxArtifact(
  session: PptxKernelSession,
  {
    artifactId,
    fileName,
    access,
    sessionState,
  }: Pick<ArtifactOpenRequest, 'artifactId' | 'fileName'> & {
    readonly access?: unknown
    /** The session goes on from what was kept, which no file has yet. */
    readonly sessionState?: unknown
  },
  resourceOptions?: AiResourceOptions,
): OpenArtifact & { serializeState(): PptxSessionState } {
  // Just the exact value 'read' locks the artifact; undefined and other values leave it editable.
  const readonly = access === 'read'
  // The kept selection comes from outside and may not suit this deck, so it is normalized against
  // the deck before use. Without kept state it starts from an empty one.
  let selection = normalizeDeckSelection(
    session.peekDocument(),
    (sessionState as Partial<PptxSessionState>)?.selection ?? {},
  )
  // The kernel can't measure text. Without a measurer, actions that fit text to boxes or boxes to
  // text would have no sizes to go by.
  session.setTextMeasurer((_deck, _slide, element) => measureText(element))
  const getState = () => {
    const revision = session.getRevision()
    // A file just opened is at revision 0 and clean. With kept state the same revision is dirty,
    // since those changes are in no saved file yet. A state of null counts as none.
    return { revision, dirty: revision > 0 || (sessionState ?? undefined) !== undefined, readonly }
  }
  const ai = createPresentationAi(
    {
      getDocument: () => session.peekDocument(),
      getRevision: () => session.getRevision(),
      // The origin is written after the spread options, so a caller can't replace it.
      apply: (actions, options) => applyEditorActions(session, actions, { ...options, origin: 'ai' }),
      ...aiSourcesOf(session),
    },
    {
      isReadOnly: () => readonly,
      measure: (_deck, _slide, element) => measureText(element),
      // The selection is normalized on reading, too, because the deck may have changed since it
      // was stored.
      getSelection: () => normalizeDeckSelection(session.peekDocument(), selection),
      select: (wanted) => void (selection = normalizeDeckSelection(session.peekDocument(), wanted)),
      getDocumentName: () => (typeof fileName === 'string' ? fileName : undefined),
      ...(resourceOptions && { resourceOptions }),
    },
  )
  const { id: format, capabilities } = PPTX_FORMAT
  return {
    format,
    artifactId: artifactId ?? fileName ?? `pptx-${Date.now().toString(36)}`,
    capabilities: readonly ? { ...capabilities, edit: false, 'ai-write': false } : capabilities,
    supportsExecutionIdentity: true,
    getState,
    getCommandManifest: () => ai.getCommandManifest(),
    execute: (request, options) => executeWithoutScreen(request, options, session, ai),
    // Listeners get the state as it is when the session reports a change, not the session's own
    // event.
    subscribe: (listener) => session.subscribe(() => listener(getState())),
    ...(!readonly && { undo: () => void session.undo(), redo: () => void session.redo() }),
    // The wanted format is trimmed and lowercased, so ' PPTX ' is taken as 'pptx'; no format at
    // all means the native one. Others reject.
    async export({ format: requested = format } = {}) {
      const wanted = requested.trim().toLowerCase()
      if (wanted === format) return pptxBlob(session.saveBytes().bytes)
      throw new ArtifactConversionError(
        'conversion-unsupported',
        `The PPTX session exports only its native format; convert through a registered pptx-to-${wanted} converter instead.`,
      )
    },
    serializeState() {
      const { slides } = session.peekDocument()
      const kept = normalizeDeckSelection(session.peekDocument(), selection)
      // This is -1 if the selected slide isn't found, as in a deck without slides. The index is
      // then left out rather than kept as -1.
      const activeSlideIndex = slides.findIndex(({ id }) => id === kept.slideId)
      return {
        version: 1,
        editor: session.snapshot(),
        presentation: encodeBase64(session.saveBytes().bytes),
        selection: kept,
        ...(activeSlideIndex >= 0 && { activeSlideIndex }),
      }
    },
    // The AI layer is closed first, because its callbacks still reach into the session that is
    // disposed next.
    close() {
      ai.close()
      session.dispose()
    },
  }
}

/**
 * The context comes untyped, and whichever link of the chain is missing, the result is undefined;
 * the AI layer is then made without these options.
 */
const resourcesOf = (context: unknown) =>
  (context as { services?: { aiResourceOptions?: AiResourceOptions } } | undefined)?.services?.aiResourceOptions

/** Opens presentations without a screen. */
export function createPptxArtifactPlugin(choice: KernelChoice = {}): ArtifactPlugin {
  // A string is fetched as an address, and other sources are read by readSourceBytes. fetch
  // resolves for answers such as 404, too, hence the check of the status.
  const load = async (source: NonNullable<ArtifactOpenRequest['source']>) => {
    if (typeof source !== 'string') return readSourceBytes(source)
    const response = await fetch(source)
    if (!response.ok) throw new Error(`Unable to load artifact source: ${response.status}.`)
    return new Uint8Array(await response.arrayBuffer())
  }
  // Gives the id of the deck within the session. The artifact has its own fallback: without
  // artifactId and fileName, createPptxArtifact makes an id from the time.
  const named = ({ artifactId, fileName }: { readonly artifactId?: string; readonly fileName?: unknown }) =>
    artifactId ?? (typeof fileName === 'string' ? fileName : 'presentation.pptx')
  return {
    manifest: PPTX_FORMAT,
    async canOpen({ source }) {
      // The content of the source decides, not its name or MIME type, so without a source the
      // answer is false.
      if (source === undefined) return false
      try {
        const [kernel, bytes] = await Promise.all([openPptxKernel(choice), load(source)])
        try {
          // This has to be set before open, which then answers with a boolean. The kernel serves
          // this one question and is closed whatever the answer.
          kernel.request({ op: 'configurePackageDetection' })
          return kernel.open<boolean>(bytes)
        } finally {
          kernel.close()
        }
      } catch {
        // Whatever can't be read is no presentation.
        return false
      }
    },
    async create(request, context) {
      // A new presentation is first made as a file and then opened like an existing one, so both
      // take the same path into a session.
      const session = await openPptxEditing(await createPptx(choice), { ...choice, id: named(request) })
      return createPptxArtifact(session, request, resourcesOf(context))
    },
    async open(request, context) {
      const { sessionState } = request as { readonly sessionState?: unknown }
      // A caller can name the file that the earlier session began with apart from the current
      // source; otherwise source stands for both.
      const { originalSource = request.source } = request as Pick<ArtifactOpenRequest, 'source'> & {
        readonly originalSource?: ArtifactOpenRequest['source']
      }
      // What was kept of an earlier session is newer than the file.
      const snapshot = originalSource === undefined ? undefined : storedSnapshot(sessionState)
      const stored = snapshot ? undefined : storedPresentation(sessionState)
      if (!stored && request.source === undefined) throw new TypeError('PPTX source is required.')
      // The kept file comes first; steps need the file they were recorded over; with neither, the
      // requested source is opened.
      const bytes = stored ?? (await load((snapshot ? originalSource : request.source)!))
      // With a snapshot, the session takes the id of its base deck, which the log of steps refers
      // to as well.
      const session = await openPptxEditing(bytes, { ...choice, id: snapshot?.baseDocument.id ?? named(request) })
      // The steps go over the opened deck, so this follows opening. It precedes
      // createPptxArtifact, which normalizes the kept selection against the restored deck.
      if (snapshot) session.restore(snapshot)
      return createPptxArtifact(session, request, resourcesOf(context))
    },
  }
}
