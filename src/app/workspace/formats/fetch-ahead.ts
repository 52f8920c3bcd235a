import { fetchSavedPackageCheck, type KernelAssetName, loadKernel, loadKernelBesideScript } from '@/core/kernels'
import { fetchStylesAhead } from '@/text/fonts/view'
import { fetchPartsAhead, loadIcons } from '@/ui/base'
import { loadDialogFrame } from '@/ui/controls'
import { menuLoaders } from '@/ui/menu'
import { type LoaderKey, loaderKeyOf } from './format-loaders'
import type { AppFormat } from './format-table'
import { HOME, type Workspace } from '../workspace'

/** What an editor asks for with its first document, besides its own modules. */
const kernels: Partial<Record<LoaderKey, () => Promise<unknown>>> = {
  docx: () =>
    Promise.all([loadKernel('compact-kernel'), import('@/word/editor').then((word) => word.loadCommentMargin())]),
  xlsx: kernel('xlsx-kernel'),
  pptx: kernel('pptx-kernel'),
  vsdx: kernel('vsdx-kernel'),
  markdown: kernel('markdown-kernel'),
  image: kernel('image-kernel'),
  notes: () => loadKernelBesideScript('notes-kernel'),
  pdf: () => Promise.all([loadKernelBesideScript('pdf-kernel'), import('@/pdf').then((pdf) => pdf.preparePdfWorker())]),
}

function kernel(name: KernelAssetName) {
  return () => loadKernel(name)
}

/** What people open most, whatever the recent list says. */
const USUAL: readonly LoaderKey[] = ['docx', 'xlsx', 'pptx', 'pdf', 'vsdx']

/**
 * Fetches editors while the start page has nothing to do, so that the first document needn't wait for them: those of the
 * recent list, the latest first, then the usual ones. It ends when a document is opened. What can't be fetched is left to
 * opening, which tries again and says what is wrong.
 */
export async function fetchEditorsAhead(workspace: Workspace): Promise<void> {
  const { loaders, platform, state } = workspace
  // There, documents open in windows of their own, and each fetches its editor.
  if (platform.session || savesData()) return
  const latest = state.records.toSorted((a, b) => b.savedAt - a.savedAt)
  const keys = new Set([...latest.map(({ format }) => loaderKeyOf(format as AppFormat)), ...USUAL])
  for (const key of keys) {
    const load = loaders[key]
    if (!load) continue
    await idle()
    if (state.opening || state.activeId !== HOME) return
    // Before the first number of a page, the browser looks through all languages, which takes tens of milliseconds.
    Intl.NumberFormat.supportedLocalesOf('en')
    await Promise.allSettled([
      load(),
      kernels[key]?.(),
      import('../editor-services'),
      loadIcons(),
      fetchSavedPackageCheck(),
      // The first question may be about work that a crash has left.
      loadDialogFrame(),
      ...menuLoaders.map((load) => load()),
    ])
  }
}

/** In milliseconds. The document itself goes first. */
const PAUSE = 2000

/**
 * Fetches what open editors have shown nothing of yet, as tabs of their ribbons, dialogs and bold letters, so that people can go on
 * when the connection is gone. The phone apps have everything on the device.
 */
export async function fetchEditorPartsAhead({ platform }: Workspace): Promise<void> {
  if (platform.session || platform.mobile || savesData()) return
  await new Promise((resolve) => setTimeout(resolve, PAUSE))
  await fetchPartsAhead(idle)
  await idle()
  await fetchStylesAhead()
}

function savesData(): boolean {
  const { connection } = navigator as { readonly connection?: { readonly saveData?: boolean } }
  return connection?.saveData ?? false
}

function idle(): Promise<unknown> {
  return new Promise((resolve) => {
    if (typeof requestIdleCallback === 'function') requestIdleCallback(resolve)
    else setTimeout(resolve, 500)
  })
}
