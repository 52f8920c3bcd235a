import { evaluateKernelModule } from './evaluate'
import { FormatsKernelDocument } from './formats-document'
import type { OfficeKernelRequest } from './instance'
import type { KernelModule } from './module'

/** A PDF that the formats kernel changes, or makes of pictures. */
export interface PdfChange {
  /** The file, or what its configuration asks for. */
  readonly bytes: Uint8Array
  readonly configuration?: {
    readonly imagePages?: boolean
    readonly imageMime?: string
    readonly password?: string
  }
  /** To be drawn by the request. */
  readonly picture?: Uint8Array
  readonly request?: OfficeKernelRequest
}

export interface LoadedPdfChange extends PdfChange {
  readonly module: KernelModule
}

export async function writeChangedPdf({ module, bytes, configuration, picture, request }: LoadedPdfChange) {
  const document = new FormatsKernelDocument('pdf', undefined, { ...configuration }, await evaluateKernelModule(module))
  try {
    document.open(bytes)
    if (picture) document.setPdfImage(picture)
    if (request) document.request(request)
    return document.save()
  } finally {
    document.close()
  }
}
