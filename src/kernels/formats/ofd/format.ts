/*
 * Collects the parts of a package in memory and decodes TIFF pages from them. `initParts` comes
 * first; then `preparePart` announces a path and the following `upload` stores its bytes there.
 * `decodeTiffPage` answers with the page record and leaves the picture itself in
 * `document.prepared`.
 */
import { KernelFailure } from '../../frame'
import type { FormatDocument } from '../format'
import { decodeTiffPage } from '../images/tiff'

interface PartRequest {
  readonly path: string
}

/** A package that takes parts one by one and makes pictures of them. */
export function ofdFormat(): FormatDocument {
  let parts: Map<string, Uint8Array> | undefined
  let announced: string | undefined

  const opened = () => {
    if (!parts) throw new KernelFailure('InvalidState', 'The package is not open.')
    return parts
  }
  const part = (path: string) => {
    const bytes = opened().get(path)
    if (!bytes) throw new KernelFailure('NotFound', `The package has no entry ${path}.`)
    return bytes
  }

  const document: FormatDocument = {
    upload(bytes) {
      if (announced === undefined) throw new KernelFailure('InvalidState', 'No upload was announced.')
      opened().set(announced, bytes)
      // Each announcement serves one upload; another without a new `preparePart` fails with
      // InvalidState.
      announced = undefined
      return {}
    },
    requests: {
      initParts() {
        parts = new Map()
      },
      preparePart({ path }: PartRequest) {
        // Called only for its check, so announcing before `initParts` fails at once.
        opened()
        announced = path
        return { extensionVersion: 1 }
      },
      decodeTiffPage({ path, page = 0 }: PartRequest & { readonly page?: number }) {
        const decoded = decodeTiffPage(part(path), page)
        document.prepared = decoded.png
        return decoded.page
      },
    },
  }
  return document
}
