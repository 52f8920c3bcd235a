/*
 * Opens a drawing without a screen and offers it as an artifact that a program can read, edit,
 * undo, save and export. Bytes come from a source or from a new blank drawing, become one editing
 * session, and every call on the returned object goes to that session or to the AI interface built
 * upon it. The provider holds one kernel choice and passes it to each session and probe that it
 * starts. Whoever opens an artifact has to close it, which ends both the interface and the
 * session.
 */
import type { AiResourceOptions } from '@/core/ai'
import type { ArtifactFormatManifest, ArtifactPlugin, OpenArtifact } from '@/core/artifacts'
import { ArtifactConversionError, executeWithoutScreen } from '@/core/artifacts'
import { readSourceBytes } from '@/core/host'
import type { VsdxPage } from '../model'
import { createVsdxAiApi } from './ai'
import { VSDX_MIME_TYPE } from './document'
import { type KernelChoice, openVsdxKernel } from './kernel'
import { createVsdx, exportVsdxSession, openVsdxEditing } from './opening'

export const VSDX_FORMAT_MANIFEST: ArtifactFormatManifest = {
  id: 'vsdx',
  label: 'Visio drawing',
  extensions: ['vsdx', 'vsdm'],
  mimeTypes: [VSDX_MIME_TYPE, 'application/vnd.ms-visio.drawing.macroenabled.12'],
  capabilities: {
    edit: true,
    'undo-redo': true,
    search: true,
    clipboard: true,
    'ai-read': true,
    'ai-write': true,
  },
}

/** What a session is opened with beside its file. */
interface DrawingInput {
  readonly fileName?: string
  readonly artifactId?: string
  readonly access?: unknown
  /** What an earlier session's `serializeState` gave; its pages take the place of the file's. */
  readonly sessionState?: unknown
}

/** An open drawing without a screen. */
export async function createVsdxArtifactSession(
  { fileName, artifactId, access, sessionState }: DrawingInput,
  bytes: Uint8Array,
  choice: KernelChoice = {},
  context?: unknown,
): Promise<OpenArtifact & { serializeState(): unknown }> {
  // Stored state is of unknown type, so only an array of pages is taken over, without a look at
  // the pages themselves. With anything else `initialPages` stays out of the options, and the
  // file's own pages are used.
  const stored = (sessionState as { pages?: unknown } | undefined)?.pages
  const initialPages = Array.isArray(stored) ? (stored as VsdxPage[]) : undefined
  const { session } = await openVsdxEditing(bytes, { ...choice, ...(initialPages && { initialPages }) })
  // Only the exact value 'read' makes the session read-only. That takes away `undo` and `redo`,
  // turns off `edit` and 'ai-write' in the capabilities, and opens the AI interface with 'read'
  // access.
  const readonly = access === 'read'
  const { aiResourceOptions } =
    (context as { services?: { aiResourceOptions?: AiResourceOptions } } | undefined)?.services ?? {}
  const ai = createVsdxAiApi(session, { access: readonly ? 'read' : 'readWrite', resourceOptions: aiResourceOptions })
  // Computed anew at each call, so that listeners get the state after a change and not the one at
  // subscription.
  const getState = () => {
    const revision = session.getRevision()
    return { revision, dirty: revision > 0, readonly }
  }
  const { id: format, capabilities } = VSDX_FORMAT_MANIFEST
  return {
    format,
    artifactId: artifactId ?? fileName ?? `vsdx-${Date.now().toString(36)}`,
    capabilities: readonly ? { ...capabilities, edit: false, 'ai-write': false } : capabilities,
    supportsExecutionIdentity: true,
    getState,
    getCommandManifest: () => ai.getCommandManifest(),
    subscribe: (listener) => session.subscribe(() => listener(getState())),
    execute: (request, options) => executeWithoutScreen(request, options, session, ai),
    ...(readonly
      ? {}
      : {
          undo: () => void session.undo(),
          redo: () => void session.redo(),
        }),
    // A deep copy: the caller may keep or change it without touching the session. Given back as
    // `sessionState`, its `pages` are what the next session starts with.
    serializeState: () => structuredClone(session.getSnapshot()),
    async export({ format: requested } = {}) {
      // No format, or an empty one, means the native one. Case and outer spaces don't count: '
      // VSDX ' passes, while 'pdf' throws before anything is exported.
      if (requested && requested.trim().toLowerCase() !== format) {
        throw new ArtifactConversionError(
          'conversion-unsupported',
          'The VSDX session exports only its native format; convert through a registered converter instead.',
        )
      }
      return (await exportVsdxSession(session)).data
    },
    // The AI interface works on the session, so it is closed before the session is disposed.
    close() {
      ai.close()
      session.dispose()
    },
  }
}

/** Opens drawings without a screen. */
export function createVsdxFormatProvider(choice: KernelChoice = {}): ArtifactPlugin {
  return {
    manifest: VSDX_FORMAT_MANIFEST,
    async canOpen({ source }) {
      if (source === undefined) return false
      try {
        const bytes = await loadArtifactSource(source)
        const kernel = await openVsdxKernel(choice)
        // The probe has a kernel of its own, which is closed whether the bytes open or throw.
        try {
          kernel.request({ op: 'probeVsdx' })
          return kernel.open<{ supported: boolean }>(bytes).supported
        } finally {
          kernel.close()
        }
      } catch {
        // Whatever can't be read is no drawing.
        return false
      }
    },
    create: async (request, context) => createVsdxArtifactSession(request, await createVsdx(), choice, context),
    async open(request, context) {
      if (request.source === undefined) throw new TypeError('VSDX source is required.')
      return createVsdxArtifactSession(request, await loadArtifactSource(request.source), choice, context)
    },
  }
}

/** The bytes of an artifact's source; a text is an address. */
async function loadArtifactSource(source: Blob | ArrayBuffer | Uint8Array | string): Promise<Uint8Array> {
  if (typeof source !== 'string') return readSourceBytes(source)
  if (typeof fetch === 'undefined') {
    throw new Error('String artifact sources require a Host fetch implementation.')
  }
  const response = await fetch(source)
  // `fetch` also resolves for answers such as 404, whose body would otherwise be taken for a
  // drawing.
  if (!response.ok) throw new Error(`Unable to load artifact source: ${response.status}.`)
  return new Uint8Array(await response.arrayBuffer())
}
