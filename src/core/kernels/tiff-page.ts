import { loadKernelBesideScript } from './compile'
import { OfficeKernelError } from './error'
import { runOffPage } from './off-page'
import { readTiffPage } from './tiff-file'

export interface TiffPagePicture {
  readonly width: number
  readonly height: number
  /** Number of pages in the file. */
  readonly pages: number
  readonly blob: Blob
}

/** Far more than the largest picture takes. */
const MOST_TIME = 60_000

/** One page of a TIFF file as a PNG. The page lives on meanwhile, and a file that can't be read in time is given up. */
export async function decodeTiffPage(bytes: Uint8Array, page = 0): Promise<TiffPagePicture> {
  const module = await loadKernelBesideScript('formats-kernel')
  const timeout = AbortSignal.timeout(MOST_TIME)
  const startWorker = () =>
    new Worker(new URL('./tiff-worker.ts', import.meta.url), { type: 'module', name: 'tiff-picture' })
  try {
    const { png, ...answer } = await runOffPage(startWorker, readTiffPage, { module, bytes, page }, timeout)
    return { ...answer, blob: new Blob([png], { type: 'image/png' }) }
  } catch (cause) {
    if (!timeout.aborted) throw cause
    throw new OfficeKernelError('InvalidData', 'The TIFF file takes too long to read.', undefined, { cause })
  }
}
