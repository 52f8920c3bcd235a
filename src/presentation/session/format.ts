import {
  ArtifactConversionError,
  type ArtifactFormatManifest,
  type ArtifactOpenRequest,
  type ArtifactPlugin,
  type OpenArtifact,
} from '@/core/artifacts'
import { readSourceBytes } from '@/core/host'
import { officePackageBytesMimeType } from '@/ooxml'
import { type KernelChoice, openPptxKernel } from './kernel'
import { createPptx, openPptxEditing } from './opening'
import type { PptxKernelSession } from './session'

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
  capabilities: { edit: true, 'undo-redo': true, search: true, clipboard: true, comments: true },
}

/** The file with the type of its package: presentations with macros have their own. */
export const pptxBlob = (bytes: Uint8Array<ArrayBuffer>): Blob =>
  new Blob([bytes], { type: officePackageBytesMimeType(bytes, PPTX_MIME_TYPE) })

/** An open presentation without a screen. It owns the session. */
export function createPptxArtifact(
  session: PptxKernelSession,
  {
    artifactId,
    fileName,
    access,
  }: Pick<ArtifactOpenRequest, 'artifactId' | 'fileName'> & { readonly access?: unknown },
): OpenArtifact {
  const readonly = access === 'read'
  const getState = () => {
    const revision = session.getRevision()
    return { revision, dirty: revision > 0, readonly }
  }
  const { id: format, capabilities } = PPTX_FORMAT
  return {
    format,
    artifactId: artifactId ?? fileName ?? `pptx-${Date.now().toString(36)}`,
    capabilities: readonly ? { ...capabilities, edit: false } : capabilities,
    getState,
    subscribe: (listener) => session.subscribe(() => listener(getState())),
    ...(!readonly && { undo: () => void session.undo(), redo: () => void session.redo() }),
    async export({ format: requested = format } = {}) {
      const wanted = requested.trim().toLowerCase()
      if (wanted === format) return pptxBlob(session.saveBytes().bytes)
      throw new ArtifactConversionError(
        'conversion-unsupported',
        `The PPTX session exports only its native format; convert through a registered pptx-to-${wanted} converter instead.`,
      )
    },
    close: () => session.dispose(),
  }
}

/** Opens presentations without a screen. */
export function createPptxArtifactPlugin(choice: KernelChoice = {}): ArtifactPlugin {
  const load = async (source: NonNullable<ArtifactOpenRequest['source']>) => {
    if (typeof source !== 'string') return readSourceBytes(source)
    const response = await fetch(source)
    if (!response.ok) throw new Error(`Unable to load artifact source: ${response.status}.`)
    return new Uint8Array(await response.arrayBuffer())
  }
  const named = ({ artifactId, fileName }: { readonly artifactId?: string; readonly fileName?: unknown }) =>
    artifactId ?? (typeof fileName === 'string' ? fileName : 'presentation.pptx')
  return {
    manifest: PPTX_FORMAT,
    async canOpen({ source }) {
      if (source === undefined) return false
      try {
        const [kernel, bytes] = await Promise.all([openPptxKernel(choice), load(source)])
        try {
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
    async create(request) {
      return createPptxArtifact(
        await openPptxEditing(await createPptx(choice), { ...choice, id: named(request) }),
        request,
      )
    },
    async open(request) {
      if (request.source === undefined) throw new TypeError('PPTX source is required.')
      const bytes = await load(request.source)
      return createPptxArtifact(await openPptxEditing(bytes, { ...choice, id: named(request) }), request)
    },
  }
}
