/*
 * Builds the converters that turn Word packages into web pages, plain text or Markdown, and lists
 * them with two that bring older formats to DOCX. An export compiles the kernel module and reads
 * the blob side by side, opens the bytes in a session, asks it for one export and wraps the answer
 * in a Blob. The abort signal is checked between these steps, and a session that was created is
 * closed however the conversion ends.
 */
import {
  type ArtifactConverter,
  type ConverterEndpoint,
  throwIfEditorTaskAborted,
  withEditorTaskAbort,
} from '@/core/artifacts'
import { readSourceBytes } from '@/core/host'
import { createLegacyImportConverter } from '@/core/kernels'
import { DOCX_FORMAT } from './format'
import { CompactWordSession } from './kernel/compact-session'
import { compileCompactWordKernel } from './kernel/kernel-module'
import { withShownPictures } from './media/picture-preview'
import type { WordKernelRequest } from './model'

const docxFiles: ConverterEndpoint = {
  format: DOCX_FORMAT.id,
  extensions: DOCX_FORMAT.extensions,
  mimeTypes: DOCX_FORMAT.mimeTypes,
}

/** Writes a package as another format, in a kernel instance of its own. */
export function createDocxExportConverter(
  target: ConverterEndpoint,
  kernelFormat: WordKernelRequest<'export'>['format'],
  label: string,
): ArtifactConverter {
  const id = `docx-to-${target.format}`
  return {
    manifest: { id, label, source: docxFiles, target, accepts: 'bytes', environment: 'headless', lossiness: 'lossy' },
    async convert(input, { signal }) {
      if (input.kind !== 'bytes') throw new TypeError(`${id} converts raw DOCX bytes.`)
      throwIfEditorTaskAborted(signal)
      // No session exists yet during this wait, so an abort or a failed read here leaves nothing
      // to close.
      const [module, bytes] = await withEditorTaskAbort(
        Promise.all([compileCompactWordKernel(), readSourceBytes(input.blob)]),
        signal,
      )
      const session = await CompactWordSession.create(module)
      try {
        // Creating the session is awaited as well, so the signal may have been aborted meanwhile.
        // The check stands inside the `try` so that the session is still closed.
        throwIfEditorTaskAborted(signal)
        session.open(bytes, { documentName: input.fileName ?? '' })
        const answer = session.request<'export'>({ op: 'export', format: kernelFormat })
        throwIfEditorTaskAborted(signal)
        // The first MIME type is used, so the `html` target gives `text/html;charset=utf-8`; a
        // target without types gives a Blob with an empty type.
        const file = new Blob([Uint8Array.from(answer.bytes)], { type: target.mimeTypes?.[0] ?? '' })
        // Plain text skips the picture step. The `await` keeps `finally` from closing the session
        // before that step has settled.
        return kernelFormat === 'text' ? file : await withShownPictures(file)
      } finally {
        session.close()
      }
    },
  }
}

/** What Word documents can be turned into, and what becomes one. */
export const docxConverters: readonly ArtifactConverter[] = [
  createDocxExportConverter(
    { format: 'html', extensions: ['html'], mimeTypes: ['text/html;charset=utf-8'] },
    'html',
    'Word document as web page',
  ),
  createDocxExportConverter(
    { format: 'text', extensions: ['txt'], mimeTypes: ['text/plain;charset=utf-8'] },
    'text',
    'Word document as plain text',
  ),
  createDocxExportConverter(
    { format: 'markdown', extensions: ['md'], mimeTypes: ['text/markdown;charset=utf-8'] },
    'markdown',
    'Word document as Markdown',
  ),
  createLegacyImportConverter({
    label: 'Word 97–2003 document as Word document',
    source: { format: 'doc', extensions: ['doc', 'dot'], mimeTypes: ['application/msword'] },
    target: docxFiles,
  }),
  createLegacyImportConverter({
    label: 'Rich text as Word document',
    source: { format: 'rtf', extensions: ['rtf'], mimeTypes: ['application/rtf', 'text/rtf'] },
    target: docxFiles,
  }),
]
