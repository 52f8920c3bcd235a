/*
 * Opens Word documents without a screen and presents each as an artifact that a host can command,
 * save, clone and close. Opening creates a controller, loads the source or waits for a blank
 * document, and then restores the kept session state, if there is any. The artifact works on that
 * one controller, which it owns from then on. The commands for connected applications are added
 * when a factory for them was given. Other output formats are refused here and left to the
 * registered converters.
 */
import {
  type ArtifactCapabilities,
  ArtifactConversionError,
  type ArtifactFormatManifest,
  type ArtifactPlugin,
  type OpenArtifact,
  executeWithoutScreen,
} from '@/core/artifacts'
import type { AiCommandService, AiContentTransferStore, AiResourceOptions } from '@/core/ai'
import { readSourceBytes } from '@/core/host'
import { OFFICE_MACRO_ENABLED_MIME_TYPES, OpenXmlPackage } from '@/ooxml'
import { WordEditorError } from '@/word/model'
import { WordEditorController, type WordEditorOptions } from './controller'
import type { SessionIdentity } from './identity'
import { DOCX_MIME_TYPE, type PackageSecurity } from './output/word-output'

const capabilities: ArtifactCapabilities = {
  edit: true,
  'undo-redo': true,
  comments: true,
  'version-history': true,
  search: true,
  clipboard: true,
  'pdf-export': true,
  'ai-read': true,
  'ai-write': true,
}

export const DOCX_FORMAT: ArtifactFormatManifest = {
  id: 'docx',
  label: 'Word document',
  extensions: ['docx', 'docm', 'dotx', 'dotm'],
  mimeTypes: [
    DOCX_MIME_TYPE,
    OFFICE_MACRO_ENABLED_MIME_TYPES.docm,
    'application/vnd.openxmlformats-officedocument.wordprocessingml.template',
    OFFICE_MACRO_ENABLED_MIME_TYPES.dotm,
  ],
  capabilities,
}

interface DocxArtifactRequest {
  readonly fileName?: string
  readonly artifactId?: string
  readonly access?: unknown
  readonly source?: Blob | ArrayBuffer | Uint8Array | string
  /** The session goes on from what was kept, with the file that was saved then. */
  readonly sessionState?: unknown
}

/** What a host keeps of a session that it puts aside, beside its saved file. Plain JSON data. */
export interface DocxSessionState extends SessionIdentity {
  /**
   * Revision, dirty flag and mode as the controller's snapshot gave them when the state was
   * serialized.
   */
  readonly revision: number
  readonly dirty: boolean
  readonly mode: 'edit' | 'readonly'
  /** Of the commands for connected applications. */
  readonly aiState?: unknown
}

/** An open document without a screen. */
export interface DocxArtifact extends OpenArtifact {
  serializeState(): DocxSessionState
  /** Takes a picture that commands can then name. */
  registerMedia(
    picture: Blob,
    options?: { readonly fileName?: string; readonly mimeType?: string },
  ): Promise<{
    readonly assetId: string
    readonly mime: string
    readonly fileName?: string
    readonly widthPx?: number
    readonly heightPx?: number
  }>
}

/** The bytes of an artifact's source; a text is an address. */
async function sourceBytes(source: NonNullable<DocxArtifactRequest['source']>): Promise<Uint8Array> {
  if (typeof source !== 'string') return readSourceBytes(source)
  const response = await fetch(source)
  // `fetch` also resolves for answers such as 404, so the status is checked before the body is
  // taken for a document.
  if (!response.ok) throw new Error(`Unable to load artifact source: ${response.status}.`)
  return new Uint8Array(await response.arrayBuffer())
}

/** Where the host keeps what answers bring along, and what one document takes from another. */
interface HostServices {
  readonly resourceOptions?: AiResourceOptions
  readonly contentTransfer?: AiContentTransferStore
}

/** Makes the commands by which connected applications work on an open document. */
export type CreateDocxAi = (
  options: {
    readonly controller: WordEditorController
    /**
     * A function and not a flag, so that the mode is read from the controller at the time of
     * asking.
     */
    readonly isReadOnly: () => boolean
  } & HostServices,
) => Pick<AiCommandService, 'getCommandManifest' | 'executeCommands' | 'close'> & {
  serializeState(): unknown
  /**
   * The `never` parameter lets a service declare its own state type here; whoever calls it with
   * kept data has to cast.
   */
  restoreState(state: never): void
}

/** An open document without a screen. The controller belongs to it. */
function createDocxArtifact(
  controller: WordEditorController,
  artifactId: string,
  createAi: CreateDocxAi | undefined,
  host: HostServices,
  kept: Partial<DocxSessionState> | undefined,
): DocxArtifact {
  // The identity is restored before the command service is made, so the service meets a controller
  // that already has it.
  if (kept) controller.restoreSessionIdentity(kept)
  const ai = createAi?.({ ...host, controller, isReadOnly: () => controller.getSnapshot().mode === 'readonly' })
  if (kept?.aiState !== undefined) ai?.restoreState(kept.aiState as never)
  // Reads a fresh snapshot on each call; the view subscription below sends its listeners the same
  // shape.
  const getState = () => {
    const { revision, dirty, mode } = controller.getSnapshot()
    return { revision, dirty, readonly: mode === 'readonly' }
  }
  return {
    format: DOCX_FORMAT.id,
    artifactId,
    capabilities,
    supportsExecutionIdentity: true,
    getState,
    subscribe: (listener) => controller.subscribeView(() => listener(getState())),
    ...(ai && {
      // Without a command service, `getCommandManifest` and `execute` are absent from the artifact
      // altogether, not present and failing.
      getCommandManifest: () => ai.getCommandManifest(),
      async execute(request, options) {
        const done = await executeWithoutScreen(request, options, controller, ai)
        // Lifts `resourceEffects` out of the command result to stand beside it, and leaves the key
        // out when there are none.
        const { resourceEffects, ...result } = done.result as Readonly<Record<string, unknown>>
        return { ...done, result, ...(resourceEffects !== undefined && { resourceEffects }) }
      },
    }),
    undo: () => controller.undo(),
    redo: () => controller.redo(),
    serializeState() {
      const { revision, dirty, mode } = controller.getSnapshot()
      const aiState = ai?.serializeState()
      // The identity fields are spread in beside the snapshot's. `aiState` is left out when
      // undefined, so the state has no key that JSON would drop.
      return { revision, dirty, mode, ...controller.serializeIdentity(), ...(aiState !== undefined && { aiState }) }
    },
    async registerMedia(picture, options) {
      const asset = await controller.registerMediaAsset(picture, options)
      // Renames the controller's asset fields to those of the artifact's interface. Optional
      // fields are then added just when they are known.
      const { id: assetId, mimeType: mime, fileName, intrinsicWidthPx: widthPx, intrinsicHeightPx: heightPx } = asset
      return {
        assetId,
        mime,
        ...(fileName !== undefined && { fileName }),
        ...(widthPx !== undefined && { widthPx }),
        ...(heightPx !== undefined && { heightPx }),
      }
    },
    // An undefined revision must stay undefined. `Number(undefined)` is NaN, which differs from
    // every revision and would make each such clone a conflict.
    prepareClone: (revision) => prepareDocxClone(controller, revision === undefined ? undefined : Number(revision)),
    async export({ format, signal } = {}) {
      // A missing or blank format means the native one, and " DOCX " is read as `docx`.
      const requested = format?.trim().toLowerCase() || DOCX_FORMAT.id
      if (requested === DOCX_FORMAT.id) return controller.preview(signal ? { signal } : {})
      // A request for `html`, for instance, is answered with an error that names `docx-to-html`.
      throw new ArtifactConversionError(
        'conversion-unsupported',
        `The DOCX session exports only its native format; convert through a registered docx-to-${requested} converter instead.`,
      )
    },
    close() {
      // The command service works on the controller, so it is closed before the controller is
      // disposed.
      ai?.close()
      controller.dispose()
    },
  }
}

/** A copy of the document as a file. Refuses when the document has moved on from the revision that is asked for. */
export async function prepareDocxClone(controller: WordEditorController, revision?: number): Promise<Blob> {
  const current = controller.getRevision()
  // Without a revision the current state is copied. With one, a caller who read revision 4 is
  // refused once the document stands at 5, and the error carries both numbers.
  if (revision !== undefined && revision !== current) {
    throw new WordEditorError('RevisionConflict', 'The document changed after the caller read it.', {
      expected: revision,
      actual: current,
    })
  }
  return controller.preview()
}

interface OpenContext {
  readonly signal?: AbortSignal
  readonly services?: {
    readonly packageSecurity?: PackageSecurity
    readonly aiResourceOptions?: AiResourceOptions
    readonly aiContentTransfer?: AiContentTransferStore
  }
}

/** Opens Word documents without a screen. */
export function createDocxFormatPlugin(options: WordEditorOptions = {}, createAi?: CreateDocxAi): ArtifactPlugin {
  // Shared by `create` and `open`. The controller is owned here until the artifact is returned, so
  // any failure before that must dispose it.
  const openArtifact = async (request: DocxArtifactRequest, context: OpenContext | undefined, isNew: boolean) => {
    const { fileName, source, access, sessionState } = request
    // Falls back from the given id to the file name, and then to one made from the current time in
    // base 36. The same id becomes the controller's `documentId`.
    const artifactId = request.artifactId ?? fileName ?? `docx-${Date.now().toString(36)}`
    const { packageSecurity, aiResourceOptions, aiContentTransfer } = context?.services ?? {}
    // The plugin's general options come first, so the id, name, mode and package security of this
    // request override them. Access other than `read` opens the document for editing.
    const controller = new WordEditorController({
      ...options,
      documentId: artifactId,
      ...(fileName !== undefined && { documentName: fileName }),
      mode: access === 'read' ? 'readonly' : 'edit',
      ...(packageSecurity && { packageSecurity }),
    })
    try {
      if (isNew) await controller.ready()
      else {
        if (source === undefined) throw new TypeError('DOCX source is required.')
        // The source is loaded before the kept state is applied, so the restored identity belongs
        // to a document that is already there.
        await controller.loadView(await sourceBytes(source), {
          ...(fileName !== undefined && { documentName: fileName }),
          ...(context?.signal && { signal: context.signal }),
        })
      }
      // `access` is passed to the resource options just for `read`; otherwise whatever the host's
      // options say stays in force.
      const host = {
        resourceOptions: { ...aiResourceOptions, ...(access === 'read' && { access }) },
        ...(aiContentTransfer && { contentTransfer: aiContentTransfer }),
      }
      // Null from a host counts as no kept state, so nothing is restored.
      const kept = (sessionState ?? undefined) as Partial<DocxSessionState> | undefined
      return createDocxArtifact(controller, artifactId, createAi, host, kept)
    } catch (error) {
      controller.dispose()
      throw error
    }
  }
  return {
    manifest: DOCX_FORMAT,
    async canOpen({ source }) {
      if (source === undefined) return false
      try {
        // Testing a source reads all of it, and fetches it when it is an address. A failed
        // download gives `false` like an unreadable package, not an error.
        const file = new OpenXmlPackage(await sourceBytes(source))
        // Some programs give the main part another name.
        return file.get('word/document.xml') !== undefined || /word/.test(file.contentType(file.mainPart ?? ''))
      } catch {
        // Whatever can't be read is no Word document.
        return false
      }
    },
    create: (request, context) => openArtifact(request, context as OpenContext, true),
    open: (request, context) => openArtifact(request, context as OpenContext, false),
  }
}
