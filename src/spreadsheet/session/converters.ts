/*
 * Converts between XLSX and other formats in two ways. Exports open the package in a kernel of
 * their own, ask it for the target format and close it again; delimited text is turned into a
 * package by a worker that runs `packDelimitedText`. Both take raw bytes alone, heed the caller's
 * abort signal and are declared lossy.
 */
import {
  throwIfEditorTaskAborted,
  withEditorTaskAbort,
  type ArtifactConverter,
  type ConverterEndpoint,
} from '@/core/artifacts'
import { readSourceBytes } from '@/core/host'
import { runOffPage } from '@/core/kernels'
import { XLSX_FILES, XLSX_MIME_TYPE } from './file-kinds'
import { packDelimitedText } from './delimited-text'
import { loadXlsxKernelModule, openAbortableKernel } from './kernel-module'
import { readersRegion, sheetNameOf } from './opening'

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
        // `getTimezoneOffset` is UTC minus local time in minutes: at UTC+2 it is -120, so
        // `localNow` lies 7,200,000 ms after `now`.
        const localNow = now - 60_000 * new Date(now).getTimezoneOffset()
        // A caller that passes a seed can repeat a conversion's random numbers; otherwise a whole
        // number from 0 to 4,294,967,295 is drawn.
        const randomSeed =
          typeof options?.randomSeed === 'number' ? options.randomSeed : Math.floor(Math.random() * 2 ** 32)
        // The clock is set before the package is opened, so that whatever is calculated from then
        // on uses this time and seed.
        kernel.request({ op: 'clock', now, localNow, randomSeed })
        kernel.open(await withEditorTaskAbort(readSourceBytes(input.blob), signal))
        const { bytes } = kernel.request<{ bytes: readonly number[] }>({ op: 'export', format: target.format })
        // The kernel's request runs synchronously and can't be interrupted, so an abort is looked
        // for once more before the result is handed out.
        throwIfEditorTaskAborted(signal)
        return new Blob([Uint8Array.from(bytes)], { type: mimeType })
      } finally {
        // Runs after success, failure and abort alike, so the kernel opened for this conversion
        // isn't left behind.
        kernel.close()
      }
    },
  }
}

const MOST_TEXT_BYTES = 64 * 2 ** 20

/** Makes a workbook of text whose columns are parted by a character. */
function createDelimitedConverter(source: ConverterEndpoint, delimiter: string): ArtifactConverter {
  const id = `${source.format}-to-xlsx`
  const name = source.format.toUpperCase()
  return {
    manifest: {
      id,
      label: `${name} data as Excel workbook`,
      source,
      target: XLSX_FILES,
      accepts: 'bytes',
      environment: 'headless',
      lossiness: 'lossy',
    },
    async convert(input, { signal }) {
      if (input.kind !== 'bytes') throw new TypeError(`${id} converts raw ${name} bytes.`)
      const { blob, fileName = '' } = input
      // The size is known without reading the blob, so too large a file is refused before a kernel
      // module or worker is started. Exactly 67,108,864 bytes still pass.
      if (blob.size > MOST_TEXT_BYTES) {
        const failure = new RangeError(`${name} source exceeds the 64 MiB import budget.`)
        throw Object.assign(failure, { code: 'tableTooLarge' })
      }
      // Only the last extension goes: 'sales.north.csv' becomes 'sales.north'. A name such as
      // '.csv' leaves nothing and gives 'Imported'.
      const sheetName = sheetNameOf(fileName.replace(/\.[^.]*$/, '')) || 'Imported'
      const module = await withEditorTaskAbort(loadXlsxKernelModule(), signal)
      const bytes = await runOffPage(
        () => new Worker(new URL('./text-worker.ts', import.meta.url), { type: 'module', name: 'text-to-workbook' }),
        packDelimitedText,
        { module, blob, delimiter, sheetName, locale: readersRegion() },
        signal,
      )
      return new Blob([bytes], { type: XLSX_MIME_TYPE })
    },
  }
}

/**
 * The delimiter is fixed here, so commas and semicolons inside a field don't part columns.
 */
export const TSV_TO_XLSX_CONVERTER: ArtifactConverter = createDelimitedConverter(
  { format: 'tsv', extensions: ['tsv', 'tab'], mimeTypes: ['text/tab-separated-values'] },
  '\t',
)

/** The character is found out: many programs take a semicolon. */
export const CSV_TO_XLSX_CONVERTER: ArtifactConverter = createDelimitedConverter(
  { format: 'csv', extensions: ['csv'], mimeTypes: ['text/csv'] },
  'auto',
)
