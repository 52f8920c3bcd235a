import { OfficeKernelError } from './error'
import { runOffPage } from './off-page'
import type { SavedPackage } from './saved-package-check'

/** Larger files are shown and handed on, but never written by an editor. */
const LARGEST = 2 ** 28

const loadCheck = () => import('./saved-package-check')

/** Brings the check to the page, so that files can still be saved when the network has gone. */
export async function fetchSavedPackageCheck(): Promise<void> {
  try {
    await loadCheck()
  } catch {
    globalThis.addEventListener?.('online', () => void fetchSavedPackageCheck(), { once: true })
  }
}

/**
 * Refuses an office file that other programs couldn't open, before anybody gets it. What was wrong with the opened file
 * already doesn't count. Files of other kinds pass.
 */
export async function checkSavedPackage(file: Blob, fileName: string, opened: Blob | undefined): Promise<void> {
  if (file === opened || file.size > LARGEST || !/\.(?:docx|docm|pptx|pptm|xlsx|xlsm|vsdx)$/i.test(fileName)) return
  const startWorker = () =>
    new Worker(new URL('./saved-package-worker.ts', import.meta.url), { type: 'module', name: 'saved-package' })
  const check = async (request: SavedPackage) => (await loadCheck()).newFaultOf(request)
  const request: SavedPackage = { file, fileName, ...(opened && { opened }) }
  const fault = await runOffPage(startWorker, check, request)
  if (fault !== undefined) throw new OfficeKernelError('UnsoundFile', fault)
}
