/*
 * Opens drawings for editing, exports them again, and reads or makes stencil files, with a kernel
 * doing the work on the bytes. Opening reads the source, lets openWithMending hand over readable
 * bytes, and pairs a document with a session on one kernel. Exporting waits for the assets and
 * previews of the pages before it asks the session for bytes. The functions for blank drawings and
 * stencils open a kernel for a single job and close it in a finally block, whereas the kernel of
 * an editing session stays open.
 */
import { throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import { sharedAssets } from '@/core/collaboration'
import { readSourceBytes } from '@/core/host'
import { openWithMending } from '@/ooxml'
import { copyVsdxPages, referencedVsdxAssets, type VsdxPage, type VsdxStencil } from '../model'
import { VSDX_MIME_TYPE, VsdxDocument } from './document'
import { type KernelChoice, openVsdxKernel } from './kernel'
import { preparePictures } from './picture-previews'
import { VsdxKernelEditorSession, type VsdxPackageMutation } from './session'

export interface BlankDrawingOptions {
  readonly pageName?: string
  readonly widthInches?: number
  readonly heightInches?: number
}

/** The bytes of a drawing with one empty page. */
export async function createVsdx(options: BlankDrawingOptions = {}): Promise<Uint8Array<ArrayBuffer>> {
  const kernel = await openVsdxKernel()
  try {
    // The reply holds a plain list of numbers, which is copied into an array with its own buffer.
    return Uint8Array.from(kernel.request<{ bytes: readonly number[] }>({ op: 'createBlank', ...options }).bytes)
  } finally {
    kernel.close()
  }
}

export interface OpenVsdxOptions extends KernelChoice {
  /** Pages to begin with instead of the file's own. */
  readonly initialPages?: readonly VsdxPage[]
  /** Of a shared drawing, as `exportCollaborationState` gives it. */
  readonly state?: Uint8Array
}

export interface VsdxEditing {
  readonly document: VsdxDocument
  readonly session: VsdxKernelEditorSession
}

export async function openVsdxEditing(
  source: Blob | ArrayBuffer | Uint8Array,
  { initialPages, state, ...choice }: OpenVsdxOptions = {},
): Promise<VsdxEditing> {
  const { signal } = choice
  throwIfEditorTaskAborted(signal)
  // Copied before the first await, so that the list handed over is the one from the moment of the
  // call.
  const pages = initialPages && copyVsdxPages(initialPages)
  const bytes = await withEditorTaskAbort(readSourceBytes(source), signal)
  const { opened: editing, mendedParts } = await openWithMending(bytes, async (readable): Promise<VsdxEditing> => {
    // The kernel is opened inside the callback, so each run of it begins with a kernel of its own.
    const { session, opened } = await VsdxKernelEditorSession.openInSteps(await openVsdxKernel(choice), readable, {
      ...(pages && { pages }),
      ...(state && { state }),
      ...(signal && { signal }),
    })
    session.mendedParts = opened.damagedParts
    return { document: VsdxDocument.fromKernel(readable, opened), session }
  })
  // Only a non-empty list replaces what the kernel reported as damaged above; otherwise that
  // report stays.
  if (mendedParts.length) editing.session.mendedParts = mendedParts
  return editing
}

interface Exports {
  readonly uint8array: Uint8Array<ArrayBuffer>
  readonly blob: Blob
}

export interface ExportedDrawing<T extends keyof Exports> {
  readonly data: Exports[T]
  readonly mutations: readonly VsdxPackageMutation[]
}

/** The session's drawing as a file, or that of the given pages. Edits made meanwhile aren't in it. */
export async function exportVsdxSession<T extends keyof Exports = 'blob'>(
  session: VsdxKernelEditorSession,
  { type, pages = session.peekPages() }: { readonly type?: T; readonly pages?: readonly VsdxPage[] } = {},
): Promise<ExportedDrawing<T>> {
  await sharedAssets.settled([...referencedVsdxAssets(pages).keys()])
  await preparePictures(pages)
  // A page that nobody sees may end at any time.
  const isHidden = globalThis.document?.visibilityState === 'hidden'
  // Timers of a hidden page may be held back, so the bytes are made there in one go. In a visible
  // one a timeout between steps lets the browser draw and react.
  const bytes = isHidden
    ? session.saveBytes(pages)
    : await session.saveInSteps(pages, () => new Promise((resolve) => setTimeout(resolve)))
  const data = type === 'uint8array' ? bytes : new Blob([bytes], { type: VSDX_MIME_TYPE })
  return { data: data as Exports[T], mutations: session.saveMutations() }
}

/** The shapes of a stencil file. Where somebody hears of it, those that are left in a damaged one, too. */
export async function loadVssx(
  source: Blob | ArrayBuffer | Uint8Array,
  fileName?: string,
  onDamage?: () => void,
): Promise<VsdxStencil> {
  const bytes = await readSourceBytes(source)
  if (!onDamage) return readStencil(bytes, fileName)
  const { opened, mendedParts } = await openWithMending(bytes, (readable) => readStencil(readable, fileName))
  if (mendedParts.length) onDamage()
  return opened
}

async function readStencil(bytes: Uint8Array, fileName?: string): Promise<VsdxStencil> {
  const kernel = await openVsdxKernel()
  try {
    kernel.request({ op: 'openStencil', ...(fileName !== undefined && { fileName }) })
    // The await must stay inside the try: if the promise were returned as it is, finally would
    // close the kernel while steps were still running.
    return (await kernel.inSteps<{ stencil: VsdxStencil }>(() => kernel.open(bytes))).stencil
  } finally {
    kernel.close()
  }
}

/** The bytes of a stencil file with these shapes. */
export async function createVssx(stencil: VsdxStencil): Promise<Uint8Array<ArrayBuffer>> {
  const kernel = await openVsdxKernel()
  try {
    kernel.request({ op: 'createStencil', stencil })
    // The bytes are taken before finally closes the kernel.
    return kernel.save()
  } finally {
    kernel.close()
  }
}
