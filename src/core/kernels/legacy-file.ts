import { OfficeKernelInstance } from './instance'
import type { KernelModule } from './module'

export interface LegacyFile {
  readonly module: KernelModule
  readonly blob: Blob
  readonly fileName: string
  readonly format: string
  readonly targetFormat: string
  /** One part of the file in place of the whole. */
  readonly part?: LegacyFilePart
}

export interface LegacyFilePart {
  /** A range of a workbook, such as "Sheet1!A1:C9". */
  readonly tableSource?: string
  /** A section of rich text, counted from 0. */
  readonly rtfUnitIndex?: number
  /** With its own pages, headers and footers. */
  readonly rtfSourceLayout?: boolean
}

interface Answer {
  readonly targetFormat: string
  readonly sourceFormat: string
  readonly sourceLayout?: boolean
  readonly warnings?: readonly string[]
}

/** An older file as one of the newer format, and what that lacks. */
export async function convertLegacyFile({
  module,
  blob,
  fileName,
  format,
  targetFormat,
  part = {},
}: LegacyFile): Promise<{
  readonly bytes: Uint8Array<ArrayBuffer>
  readonly losses: readonly string[]
}> {
  const kernel = await OfficeKernelInstance.create(module)
  try {
    kernel.request({ op: 'configure', fileName, ...part })
    const source = new Uint8Array(await blob.arrayBuffer())
    const answer = kernel.open<Answer | null>(source)
    if (!answer) throw Object.assign(new TypeError(`The source is not a ${format} file.`), { code: 'foreign' })
    // Who asks for a part must not get the whole.
    if (part.tableSource !== undefined && answer.sourceFormat !== 'spreadsheet-table') {
      throw new TypeError('The Quarnel kernel did not render the selected spreadsheet range.')
    }
    if (part.rtfSourceLayout && !answer.sourceLayout) {
      throw new TypeError('The Quarnel kernel did not preserve the selected RTF unit layout.')
    }
    if (answer.targetFormat !== targetFormat) throw new TypeError('Unexpected conversion target')
    return { bytes: kernel.save(), losses: answer.warnings ?? [] }
  } finally {
    kernel.close()
  }
}
