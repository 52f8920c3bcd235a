import type { KernelModule } from '@/core/kernels'
import { openDelimitedWorkbookSession } from './opening'

export interface DelimitedText {
  readonly module: KernelModule
  readonly blob: Blob
  readonly delimiter: string
  readonly sheetName: string
  /** Language tag of the reader's region. */
  readonly locale: string
}

/** Text whose columns are parted by a character, as a workbook's package. */
export async function packDelimitedText({ module, blob, ...options }: DelimitedText): Promise<ArrayBuffer> {
  const session = await openDelimitedWorkbookSession(
    blob,
    { ...options, allowFormulas: false },
    { kernelModule: module },
  )
  try {
    // The same file makes the same workbook: work that is kept for it is known by that.
    return await session.exportXlsx([], blob instanceof File ? blob.lastModified : undefined)
  } finally {
    session.dispose()
  }
}
