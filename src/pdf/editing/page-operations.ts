import { FormatsKernelDocument, loadFormatsKernel } from '@/core/kernels'
import type { PdfBox } from '../document/box'

export type PdfPageOperation =
  | { readonly type: 'delete' | 'duplicate'; readonly pages: readonly number[] }
  | { readonly type: 'move'; readonly pages: readonly number[]; readonly before: number }
  | { readonly type: 'rotate'; readonly pages: readonly number[]; readonly degrees: 90 | 180 | 270 | -90 }
  | { readonly type: 'insertBlank'; readonly before: number }

async function withFormats(
  bytes: Uint8Array,
  work: (document: FormatsKernelDocument) => void,
  configuration = {},
): Promise<Uint8Array<ArrayBuffer>> {
  const copy = bytes.slice()
  await loadFormatsKernel()
  const document = new FormatsKernelDocument('pdf', undefined, configuration)
  try {
    document.open(copy)
    work(document)
    return document.save()
  } finally {
    document.close()
  }
}

/** With what a protected file was opened. */
interface Access {
  readonly password?: string
}

/** The file with its pages turned, moved, copied, removed or joined by an empty one. */
export const changePdfPages = (bytes: Uint8Array, operation: PdfPageOperation, access: Access = {}) =>
  withFormats(bytes, (document) => void document.request({ op: 'pageOperation', operation }), access)

/** The file as a printer needs it: without its password. Fails where its owner allows no printing. */
export const unlockPdf = (bytes: Uint8Array, access: Access) =>
  withFormats(bytes, (document) => void document.request({ op: 'unlock' }), access)

/** The file with a picture drawn into a box of a page. */
export const addPdfSignature = (
  bytes: Uint8Array,
  picture: Uint8Array,
  page: number,
  box: PdfBox,
  access: Access = {},
) =>
  withFormats(
    bytes,
    (document) => {
      document.setPdfImage(picture)
      document.request({ op: 'signature', page, box })
    },
    access,
  )

/** One page that shows a picture. */
export async function imageToPdf(image: Blob, imageMime: string): Promise<Blob> {
  const pdf = await withFormats(new Uint8Array(await image.arrayBuffer()), () => {}, { imageMime })
  return new Blob([pdf], { type: 'application/pdf' })
}
