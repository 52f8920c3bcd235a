import {
  throwIfEditorTaskAborted,
  withEditorTaskAbort,
  type ArtifactConverter,
  type ConverterEndpoint,
} from '@/core/artifacts'
import { readSourceBytes } from '@/core/host'
import { XLSX_FILES, XLSX_MIME_TYPE } from './file-kinds'
import { openAbortableKernel } from './kernel-module'
import { openDelimitedWorkbookSession, sheetNameOf } from './opening'

/** Writes the active sheet of a package as another format. */
export function createXlsxExportConverter(
  target: ConverterEndpoint,
  mimeType: string,
  label: string,
): ArtifactConverter {
  const id = `xlsx-to-${target.format}`
  return {
    manifest: { id, label, source: XLSX_FILES, target, accepts: 'bytes', environment: 'headless', lossiness: 'lossy' },
    async convert(input, { signal, options }) {
      if (input.kind !== 'bytes') throw new TypeError(`${id} converts raw XLSX bytes.`)
      const kernel = await openAbortableKernel({ signal })
      try {
        const now = Date.now()
        const localNow = now - 60_000 * new Date(now).getTimezoneOffset()
        const randomSeed =
          typeof options?.randomSeed === 'number' ? options.randomSeed : Math.floor(Math.random() * 2 ** 32)
        kernel.request({ op: 'clock', now, localNow, randomSeed })
        kernel.open(await withEditorTaskAbort(readSourceBytes(input.blob), signal))
        const { bytes } = kernel.request<{ bytes: readonly number[] }>({ op: 'export', format: target.format })
        throwIfEditorTaskAborted(signal)
        return new Blob([Uint8Array.from(bytes)], { type: mimeType })
      } finally {
        kernel.close()
      }
    },
  }
}

const MOST_TSV_BYTES = 64 * 2 ** 20

/** Makes a workbook of tab-separated text. */
export const TSV_TO_XLSX_CONVERTER: ArtifactConverter = {
  manifest: {
    id: 'tsv-to-xlsx',
    label: 'TSV data as Excel workbook',
    source: { format: 'tsv', extensions: ['tsv'], mimeTypes: ['text/tab-separated-values'] },
    target: XLSX_FILES,
    accepts: 'bytes',
    environment: 'headless',
    lossiness: 'lossy',
  },
  async convert(input, { signal }) {
    if (input.kind !== 'bytes') throw new TypeError('tsv-to-xlsx converts raw TSV bytes.')
    const { blob, fileName = '' } = input
    if (blob.size > MOST_TSV_BYTES) throw new RangeError('TSV source exceeds the 64 MiB import budget.')
    const sheetName = sheetNameOf(fileName.replace(/\.[^.]*$/, '')) || 'Imported'
    const session = await openDelimitedWorkbookSession(
      blob,
      { delimiter: '\t', allowFormulas: false, sheetName },
      { signal },
    )
    try {
      const bytes = await session.exportXlsx()
      throwIfEditorTaskAborted(signal)
      return new Blob([bytes], { type: XLSX_MIME_TYPE })
    } finally {
      session.dispose()
    }
  },
}
