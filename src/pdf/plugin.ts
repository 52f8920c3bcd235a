/*
 * Gives other code a read-only way into a PDF, with no viewer involved. `canOpen` looks at the
 * first bytes; `open` reads the source, opens the document and puts the AI commands on top of it.
 * The returned artifact holds document, commands and bytes together until `close`, and since its
 * commands report no writing, its revision stays 0.
 */
import {
  throwIfEditorTaskAborted,
  withEditorTaskAbort,
  type ArtifactFormatManifest,
  type ArtifactPlugin,
} from '@/core/artifacts'
import type { AiCommandInput, AiResourceOptions } from '@/core/ai'
import { readSourceBytes } from '@/core/host'
import { createPdfAiApi } from './ai/api'
import { openPdfDocument, type OpenPdfOptions } from './document/open-document'

export const PDF_FORMAT_MANIFEST: ArtifactFormatManifest = {
  id: 'pdf',
  label: 'PDF document',
  extensions: ['pdf'],
  mimeTypes: ['application/pdf', 'application/x-pdf'],
  capabilities: { search: true, clipboard: true, 'ai-read': true },
}

const unchanging = { revision: 0, dirty: false, readonly: true } as const

/** Opens PDFs without a viewer on screen. */
export function createPdfFormatPlugin(options: OpenPdfOptions = {}): ArtifactPlugin {
  return {
    manifest: PDF_FORMAT_MANIFEST,
    async canOpen({ source }) {
      if (source === undefined || source === null) return false
      try {
        const bytes = await readSourceBytes(source as Blob)
        // The mark must stand at the very start; a shorter file gives a shorter string and so
        // false.
        return String.fromCharCode(...bytes.subarray(0, 5)) === '%PDF-'
      } catch {
        // A source that can't be read counts as no PDF.
        return false
      }
    },
    async open({ source, artifactId }, context) {
      if (source === undefined || source === null) throw new TypeError('PDF source is required.')
      throwIfEditorTaskAborted(options.signal)
      const bytes = await withEditorTaskAbort(readSourceBytes(source as Blob), options.signal)
      const document = await openPdfDocument(bytes, options)
      const { aiResourceOptions } = (context ?? {}) as { readonly aiResourceOptions?: AiResourceOptions }
      const ai = createPdfAiApi(document, { ...(aiResourceOptions && { resourceOptions: aiResourceOptions }) })
      return {
        format: 'pdf',
        artifactId: artifactId ?? document.documentId,
        capabilities: PDF_FORMAT_MANIFEST.capabilities,
        getState: () => unchanging,
        // The state is constant, so listeners are never called.
        subscribe: () => () => {},
        export: async () => new Blob([bytes as BlobPart], { type: 'application/pdf' }),
        getCommandManifest: () => ai.getManifest(),
        async execute({ commands, signal }) {
          throwIfEditorTaskAborted(signal)
          // The signal doesn't reach the commands: an abort while they run lets them finish, and
          // the check after them drops their result.
          const result = await ai.execute(commands as AiCommandInput[])
          throwIfEditorTaskAborted(signal)
          return { result, revision: 0, wrote: false, noop: true }
        },
        async close() {
          // The commands work on the document, so they are closed before it is destroyed.
          ai.close()
          await document.destroy()
        },
      }
    },
  }
}
