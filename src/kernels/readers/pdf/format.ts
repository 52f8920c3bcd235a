import { KernelFailure } from '../../frame'
import { assertAllowed, PdfFile, readPages, writeWhole } from '../../pdf-core'
import type { FormatDocument } from '../format'
import { changePages, type PageOperation } from './page-operations'
import { pdfOfImage, pdfOfPages } from './image-pages'
import { drawSignature, type SignaturePlace } from './signature'

export interface PdfConfiguration {
  /** Opening takes a container of pictures, and makes a page of each. */
  readonly imagePages?: boolean
  /** Opening takes one picture. */
  readonly imageMime?: string
  /** With which the file can be read. */
  readonly password?: string
}

/** Pages of a PDF, or a PDF made of pictures. */
export function pdfFormat({ imagePages, imageMime, password }: PdfConfiguration): FormatDocument {
  let file: PdfFile | undefined
  let picture: Uint8Array | undefined
  const document: FormatDocument = {
    open(bytes) {
      const source = imagePages ? pdfOfPages(bytes) : imageMime === undefined ? bytes : pdfOfImage(bytes)
      take(source)
      return { pageCount: readPages(file!).length }
    },
    upload(bytes) {
      picture = bytes
      return {}
    },
    requests: {
      pageOperation: ({ operation }: { readonly operation: PageOperation }) => take(changePages(opened(), operation)),
      /** For a printer, which can't be told the password. */
      unlock() {
        assertAllowed(opened(), 'printing')
        return take(writeWhole(opened(), Date.now(), true))
      },
      preparePdfImage: () => ({ extensionVersion: 1 }),
      signature(place: SignaturePlace) {
        if (!picture) throw new KernelFailure('InvalidState', 'No signature picture was given.')
        return take(drawSignature(opened(), picture, place))
      },
    },
  }
  const take = (bytes: Uint8Array) => {
    file = new PdfFile(bytes, password)
    document.prepared = bytes
    return { pageCount: readPages(file).length }
  }
  const opened = () => {
    if (!file) throw new KernelFailure('InvalidState', 'No PDF document is open.')
    return file
  }
  return document
}
