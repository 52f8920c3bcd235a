/*
 * Opens a picture as an editing session without a screen. The bytes are read and their type is
 * recognised from the content, then a kernel is opened that holds the edit state and its history.
 * State, undo, commands and export all go through that one kernel, while the session itself keeps
 * only the listeners and the last revision told to them. A session must be closed to release the
 * kernel.
 */
import {
  throwIfEditorTaskAborted,
  withEditorTaskAbort,
  type ArtifactFormatManifest,
  type ArtifactOpenRequest,
  type ArtifactPlugin,
  type OpenArtifact,
  executeWithoutScreen,
} from '@/core/artifacts'
import { readSourceBytes } from '@/core/host'
import {
  defaultImageState,
  imageOutputSize,
  imageStateHasEdits,
  imageStateKey,
  isVectorImageType,
  sniffEditableImageType,
  type ImageEditState,
  type ImageSize,
  type PartialImageState,
} from './model'
import { createImageAiApi, type ImageAiOptions } from './session/ai-api'
import { exportImage, normalizeImageFormat } from './session/export'
import { openImageKernel } from './session/open-kernel'

export const IMAGE_FORMAT_MANIFEST: ArtifactFormatManifest = {
  id: 'image',
  label: 'Image',
  extensions: ['png', 'jpg', 'jpeg', 'webp', 'emf', 'wmf'],
  mimeTypes: [
    'image/png',
    'image/jpeg',
    'image/webp',
    'image/emf',
    'image/wmf',
    'application/emf',
    'application/wmf',
    'application/x-emf',
    'application/x-wmf',
    'application/x-msmetafile',
  ],
  capabilities: { edit: true, 'undo-redo': true, 'ai-read': true, 'ai-write': true },
}

export type ImagePluginOptions = Omit<ImageAiOptions, 'source'>

/**
 * What `serializeState` returns can be passed as `sessionState` when the same picture is opened
 * again.
 */
export interface ImageArtifactSession extends OpenArtifact {
  serializeState(): { readonly state: ImageEditState }
}

/** Opens pictures without any editor on screen. */
export function createImageArtifactPlugin(options: ImagePluginOptions = {}): ArtifactPlugin {
  return {
    manifest: IMAGE_FORMAT_MANIFEST,
    async canOpen({ source }) {
      if (source === undefined || source === null) return false
      try {
        // The content decides, not the file name or the declared type; a source that can't be read
        // counts as one that can't be opened.
        return !!sniffEditableImageType(await readSourceBytes(source as Blob))
      } catch {
        return false
      }
    },
    open(request, context) {
      // A signal from the caller's context takes precedence over the one given when the plugin was
      // created.
      const { signal = options.signal } = context as { readonly signal?: AbortSignal }
      return openImageArtifactSession(request, { ...options, ...(signal && { signal }) })
    },
  }
}

export const IMAGE_ARTIFACT_PLUGIN: ArtifactPlugin = /* @__PURE__ */ createImageArtifactPlugin()

/**
 * Rejects when the source is missing, the content is no supported picture or the signal has been
 * aborted. The type is checked before the kernel opens, so an unsupported file never gets that
 * far.
 */
export async function openImageArtifactSession(
  request: ArtifactOpenRequest,
  options: ImagePluginOptions = {},
): Promise<ImageArtifactSession> {
  const { source, fileName = 'Image', access, artifactId = 'image', sessionState } = request
  const { signal } = options
  if (source === undefined || source === null) throw new TypeError('Image source is required.')
  throwIfEditorTaskAborted(signal)
  const bytes = await withEditorTaskAbort(readSourceBytes(source as Blob), signal)
  const type = sniffEditableImageType(bytes)
  if (!type) throw new Error('Only PNG, JPEG, WebP, EMF, and WMF images can be edited.')
  // Carries the recognised type, whatever the source said of itself; exports with edits start from
  // this blob.
  const blob = new Blob([bytes as BlobPart], { type })

  const readonly = access === 'read'
  const kernel = await openImageKernel(options, bytes, { name: fileName, readonly })
  const sourceSize = kernel.request<ImageSize>({ op: 'sourceSize' })
  // Dirty means different from a picture without edits, not from the restored state: a session
  // restored with edits is dirty at once, and undoing everything makes it unchanged again.
  const cleanKey = imageStateKey(defaultImageState())
  const restored = (sessionState as { readonly state?: PartialImageState } | undefined)?.state
  if (restored) kernel.request({ op: 'restoreSession', state: defaultImageState(restored) })

  const listeners = new Set<(state: ReturnType<typeof getState>) => void>()
  let revision = 0
  const currentState = () => kernel.request<{ state: ImageEditState }>({ op: 'state' }).state
  const status = () => kernel.request<{ revision: number; canUndo: boolean; canRedo: boolean }>({ op: 'status' })
  const getState = () => ({ revision, dirty: imageStateKey(currentState()) !== cleanKey, readonly })
  // The revision is fetched before anybody is told, so listeners get a state that already carries
  // the new number.
  const changed = () => {
    revision = status().revision
    for (const listener of listeners) listener(getState())
  }
  const step = (op: 'undo' | 'redo') => {
    const isTaken = kernel.request<boolean>({ op })
    // With nothing to undo or redo, listeners hear nothing and the caller gets false.
    if (isTaken) changed()
    return isTaken
  }
  const api = createImageAiApi(
    {
      kernel,
      getSnapshot() {
        const { canUndo, canRedo } = status()
        const state = currentState()
        return {
          revision,
          readonly,
          documentName: fileName,
          mimeType: type,
          sourceSize,
          state,
          outputSize: imageOutputSize(sourceSize, state),
          history: {
            canUndo,
            canRedo,
          },
          vectorMode: isVectorImageType(type),
          textRunCount: 0,
        }
      },
      // No view has to be redrawn or fitted here; changes reach the listeners through
      // `kernelChanged`.
      applyState() {},
      fitView() {},
      kernelChanged: changed,
    },
    options,
  )

  return {
    format: 'image',
    artifactId,
    capabilities: IMAGE_FORMAT_MANIFEST.capabilities,
    getState,
    getCommandManifest: () => api.getManifest(),
    subscribe(listener) {
      // Listeners form a set: the same function subscribed twice is called once, and either of the
      // returned functions removes it.
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    // The revision is passed as a function because it changes during the session; a plain number
    // would stay at its value from this moment.
    execute: (request) => executeWithoutScreen(request, undefined, { getRevision: () => revision }, api),
    undo: () => step('undo'),
    redo: () => step('redo'),
    serializeState: () => ({ state: currentState() }),
    async export({ format, signal: exportSignal } = {}) {
      throwIfEditorTaskAborted(exportSignal)
      const state = currentState()
      // Without edits and without a request for another format, the kernel's bytes go out directly
      // and nothing is rendered. Naming a format such as 'png' takes the longer way even for an
      // unedited PNG.
      if (!imageStateHasEdits(state) && ['', 'image', 'original'].includes(normalizeImageFormat(format))) {
        return new Blob([kernel.save() as BlobPart], { type })
      }
      return exportImage(blob, state, { fileName, format, signal: exportSignal })
    },
    close() {
      listeners.clear()
      // The command interface works on the kernel, so it is let go before the kernel closes.
      api.dispose()
      kernel.close()
    },
  }
}
