import {
  type ArtifactConverter,
  type ConversionInput,
  type ConversionOptions,
  type ConverterManifest,
  throwIfEditorTaskAborted,
  withEditorTaskAbort,
} from '@/core/artifacts'
import { compileLegacyKernel } from './compile'
import { OfficeKernelInstance } from './instance'
import { convertLegacyFile, type LegacyFilePart } from './legacy-file'
import type { KernelModule } from './module'
import { runOffPage } from './off-page'

export interface LegacyConversionOptions extends ConversionOptions {
  /** A module that the caller holds already. */
  readonly kernelModule?: KernelModule
  /** Where to load the module from instead. */
  readonly kernelUrl?: string
}

/** A new kernel for older files. One that arrives after the signal aborted is closed. */
export async function openLegacyKernel({
  signal,
  kernelModule,
  kernelUrl,
}: LegacyConversionOptions): Promise<OfficeKernelInstance> {
  throwIfEditorTaskAborted(signal)
  const location = kernelUrl === undefined ? {} : { moduleUrl: kernelUrl }
  const module = kernelModule ?? (await withEditorTaskAbort(compileLegacyKernel(location), signal))
  const kernel = await OfficeKernelInstance.create(module)
  if (signal?.aborted) kernel.close()
  throwIfEditorTaskAborted(signal)
  return kernel
}

async function withKernel<Answer>(
  options: LegacyConversionOptions,
  blob: Blob,
  work: (kernel: OfficeKernelInstance, bytes: Uint8Array) => Answer,
): Promise<Answer> {
  const kernel = await openLegacyKernel(options)
  try {
    return work(kernel, new Uint8Array(await withEditorTaskAbort(blob.arrayBuffer(), options.signal)))
  } finally {
    kernel.close()
  }
}

/** Which part of the file is asked for, when not the whole. */
function partOf(
  { options: { tableSource, unitIndex, sourceLayout, captionLayout } = {} }: LegacyConversionOptions,
  format: string,
): LegacyFilePart | undefined {
  if (tableSource !== undefined) return { tableSource: String(tableSource) }
  if (unitIndex === undefined || format !== 'rtf') return undefined
  // Rich text doesn't tell captions from other text.
  if (captionLayout) throw new TypeError('The Quarnel kernel did not preserve the selected RTF unit layout.')
  return { rtfUnitIndex: Number(unitIndex), rtfSourceLayout: sourceLayout === true }
}

/** Turns an older file into one of the manifest's target format. */
export async function convertLegacyImport(
  input: ConversionInput,
  options: LegacyConversionOptions,
  { id, source, target }: ConverterManifest,
): Promise<Blob> {
  if (input.kind !== 'bytes') throw new TypeError(`${id} converts raw ${source.format} bytes.`)
  const { signal, kernelModule, kernelUrl, onLoss } = options
  const part = partOf(options, source.format)
  throwIfEditorTaskAborted(signal)
  const location = kernelUrl === undefined ? {} : { moduleUrl: kernelUrl }
  const module = kernelModule ?? (await withEditorTaskAbort(compileLegacyKernel(location), signal))
  const { bytes, losses } = await runOffPage(
    () => new Worker(new URL('./legacy-worker.ts', import.meta.url), { type: 'module', name: 'older-file' }),
    convertLegacyFile,
    {
      module,
      blob: input.blob,
      fileName: input.fileName ?? `import.${source.extensions[0]}`,
      format: source.format,
      targetFormat: target.format,
      ...(part && { part }),
    },
    signal,
  )
  for (const loss of losses) onLoss?.(loss)
  return new Blob([bytes], { type: target.mimeTypes[0] ?? 'application/octet-stream' })
}

/** Whether the bytes are what files of that extension hold. */
export const sniffLegacyImport = (blob: Blob, extension: string, options: LegacyConversionOptions): Promise<boolean> =>
  withKernel(options, blob, (kernel, bytes) => {
    kernel.request({ op: 'configure', fileName: `probe.${extension}`, sniff: true })
    return kernel.open<{ matches: boolean }>(bytes).matches
  })

/** How older files begin: Office documents, rich text, data tables. Others needn't be read to be refused. */
const STARTS = ['d0cf11e0', '7b5c7274', 'ffff0000']

/** Newer documents are packages. */
const PACKAGE = '504b0304'

async function startOf(blob: Blob): Promise<string> {
  const start = new Uint8Array(await blob.slice(0, 4).arrayBuffer())
  return Array.from(start, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

/** A converter of older files; it also finds those that lost their extension. */
export function createLegacyImportConverter(
  details: Pick<ConverterManifest, 'label' | 'source' | 'target'>,
): ArtifactConverter {
  const { source, target } = details
  const manifest: ConverterManifest = {
    ...details,
    id: `${source.format}-to-${target.format}`,
    accepts: 'bytes',
    environment: 'headless',
    lossiness: 'lossy',
  }
  return {
    manifest,
    async convert(input, options) {
      // Many programs give newer documents the older ending.
      const isWhole = !partOf(options, source.format)
      const isNewer = isWhole && input.kind === 'bytes' && (await startOf(input.blob)) === PACKAGE
      if (isNewer) return new Blob([input.blob], { type: target.mimeTypes[0] ?? '' })
      return convertLegacyImport(input, options, manifest)
    },
    canConvert: async (input) =>
      input.kind === 'bytes' &&
      STARTS.includes(await startOf(input.blob)) &&
      sniffLegacyImport(input.blob, source.extensions[0]!, {}),
  }
}
