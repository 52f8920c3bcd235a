import { changePdf } from '@/core/kernels'
import type { PdfBox } from '../document/box'

export type PdfPageOperation =
  | { readonly type: 'delete' | 'duplicate'; readonly pages: readonly number[] }
  | { readonly type: 'move'; readonly pages: readonly number[]; readonly before: number }
  | { readonly type: 'rotate'; readonly pages: readonly number[]; readonly degrees: 90 | 180 | 270 | -90 }
  | { readonly type: 'insertBlank'; readonly before: number }

/** With what a protected file was opened. */
interface Access {
  readonly password?: string
}

/** The file with its pages turned, moved, copied, removed or joined by an empty one. */
export const changePdfPages = (bytes: Uint8Array, operation: PdfPageOperation, access: Access = {}) =>
  changePdf({ bytes, configuration: access, request: { op: 'pageOperation', operation } })

/** The file as a printer needs it: without its password. Fails where its owner allows no printing. */
export const unlockPdf = (bytes: Uint8Array, access: Access) =>
  changePdf({ bytes, configuration: access, request: { op: 'unlock' } })

/** The file with a picture drawn into a box of a page. */
export const addPdfSignature = (
  bytes: Uint8Array,
  picture: Uint8Array,
  page: number,
  box: PdfBox,
  access: Access = {},
) => changePdf({ bytes, configuration: access, picture, request: { op: 'signature', page, box } })
