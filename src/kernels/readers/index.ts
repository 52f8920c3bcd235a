/*
 * Puts the text, OFD, EPUB and PDF readers behind one kernel. The configure request must come
 * first: it makes the document that open, save and the upload export then work on, and they fail
 * with InvalidState before it or where the document lacks the part they need.
 */
import { defineKernel, KernelFailure, type KernelFrame } from '../frame'
import { epubFormat } from './epub/format'
import type { FormatDocument } from './format'
import { ofdFormat } from './ofd/format'
import { pdfFormat } from './pdf/format'
import { textFormat, type TextConfiguration } from './text/format'

/** What the `configure` request may choose. */
const formats: Readonly<Record<string, (configuration: never, frame: KernelFrame) => FormatDocument>> = {
  text: textFormat,
  ofd: ofdFormat,
  epub: epubFormat,
  pdf: pdfFormat,
}

/** One kernel for several simpler formats. Each instance is configured once, for one document. */
export const createKernel = defineKernel((frame) => {
  let document: FormatDocument | undefined

  const configured = () => {
    if (!document) throw new KernelFailure('InvalidState', 'The document is not configured.')
    return document
  }
  const configure = (request: TextConfiguration & { format: string }) => {
    // Without the check for own keys, a name such as toString would find a function of the
    // prototype.
    const make = Object.hasOwn(formats, request.format) ? formats[request.format] : undefined
    if (!make) throw new KernelFailure('NotSupported', `The format ${request.format} is not supported.`)
    document = make({ ...request, encoding: request.encoding ?? 'utf-8' } as never, frame)
  }

  return {
    open(bytes) {
      const { open } = configured()
      if (!open) throw new KernelFailure('InvalidState', 'This document opens no file.')
      return open(bytes)
    },
    save() {
      const { prepared } = configured()
      if (!prepared) throw new KernelFailure('InvalidState', 'No bytes are prepared.')
      return prepared
    },
    // Read anew each time, so the document's own requests appear once it is configured; configure
    // stands last and can't be replaced by one of them.
    get requests() {
      return { ...document?.requests, configure }
    },
    exports: {
      vornhall_formats_upload: frame.bytesCall((bytes) => {
        const { upload } = configured()
        if (!upload) throw new KernelFailure('InvalidState', 'No upload was announced.')
        // The copy keeps the upload independent of what later happens to the bytes of the call.
        return upload(bytes.slice())
      }),
    },
  }
})
