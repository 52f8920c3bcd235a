/*
 * Offers OFD documents as read-only sessions that can be exported. Opening loads the bytes,
 * unpacks them once to see that OFD.xml is there, and keeps a blob of them from which each export
 * starts. Nothing in a session changes but whether it is closed, so its state is one constant and
 * subscribers are never called.
 */
import { throwIfEditorTaskAborted, type ArtifactFormatManifest, type ArtifactPlugin } from '@/core/artifacts'
import { convertOfdBytes } from './export/converters'
import { OFD_EXPORT_FORMATS, OFD_EXPORT_MIME_TYPES, type OfdExportFormat } from './export/export'
import { OfdArchive } from './package/archive'
import { loadOfdSource, type OfdSource } from './package/source'

export const OFD_FORMAT_MANIFEST: ArtifactFormatManifest = {
  id: 'ofd',
  label: 'OFD document',
  extensions: ['ofd'],
  mimeTypes: [OFD_EXPORT_MIME_TYPES.ofd],
  capabilities: { search: true },
}

const unchanging = { revision: 0, dirty: false, readonly: true } as const

/** Opens documents without a viewer on screen. */
export const ofdFormatPlugin: ArtifactPlugin = {
  manifest: OFD_FORMAT_MANIFEST,
  async canOpen({ source }) {
    if (source === undefined || source === null) return false
    // A failure to load or unpack counts as "no" and doesn't reach the caller.
    try {
      const archive = await OfdArchive.open(source as OfdSource)
      archive.close()
      return archive.has('OFD.xml')
    } catch {
      return false
    }
  },
  async open({ source, artifactId, fileName }, context) {
    if (source === undefined || source === null) throw new Error('A document source is required.')
    const { signal } = context as { readonly signal?: AbortSignal }
    // Loading comes first so that the archive and the blob get the same bytes, and an address is
    // fetched only once.
    const bytes = await loadOfdSource(source as OfdSource, signal && { signal })
    const archive = await OfdArchive.open(bytes, signal && { signal })
    archive.close()
    if (!archive.has('OFD.xml')) throw new Error('The document content does not match the selected format.')
    throwIfEditorTaskAborted(signal)
    const blob = new Blob([bytes as BlobPart], { type: OFD_EXPORT_MIME_TYPES.ofd })
    // Read only when an export begins: one that is already running when the session closes still
    // finishes.
    let isClosed = false
    return {
      format: 'ofd',
      artifactId: artifactId ?? fileName ?? crypto.randomUUID(),
      capabilities: OFD_FORMAT_MANIFEST.capabilities,
      getState: () => unchanging,
      subscribe: () => () => {},
      async export({ format, signal: exportSignal } = {}) {
        if (isClosed) throw new Error('The document session is closed.')
        // Without a format the caller gets the stored blob itself, with no conversion.
        if (!format || format === 'ofd') return blob
        if (!OFD_EXPORT_FORMATS.includes(format as OfdExportFormat))
          throw new Error(`Unsupported conversion: ofd → ${format}.`)
        const { files } = await convertOfdBytes(blob, format as OfdExportFormat, {
          ...(fileName && { fileName }),
          ...(exportSignal && { signal: exportSignal }),
        })
        // A session export returns a single blob, so a conversion that gives several files, or
        // none, is refused.
        if (files.length !== 1) throw new Error('Use exportDocument for a multi-file export.')
        return files[0]!.blob
      },
      close() {
        isClosed = true
      },
    }
  },
}
