import { OfficeKernelInstance } from './instance'
import type { KernelModule } from './module'

export interface LegacyFile {
  readonly module: KernelModule
  readonly blob: Blob
  readonly fileName: string
  readonly format: string
  readonly targetFormat: string
}

/** An older file as one of the newer format, and what that lacks. */
export async function convertLegacyFile({ module, blob, fileName, format, targetFormat }: LegacyFile): Promise<{
  readonly bytes: Uint8Array<ArrayBuffer>
  readonly losses: readonly string[]
}> {
  const kernel = await OfficeKernelInstance.create(module)
  try {
    kernel.request({ op: 'configure', fileName })
    const source = new Uint8Array(await blob.arrayBuffer())
    const answer = kernel.open<{ targetFormat: string; warnings?: readonly string[] } | null>(source)
    if (!answer) throw new TypeError(`The source is not a ${format} file.`)
    if (answer.targetFormat !== targetFormat) throw new TypeError('Unexpected conversion target')
    return { bytes: kernel.save(), losses: answer.warnings ?? [] }
  } finally {
    kernel.close()
  }
}
