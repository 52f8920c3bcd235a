/*
 * Lets the document tools open, describe, save and check files of this format through the requests
 * of a kernel. open draws all pages at once and keeps the kernel beside the result, because save
 * writes from that same kernel.
 */
import { OfficeKernelInstance } from '@/core/kernels'
import { parseXmlString } from '@/ooxml'
import type { DocumentKind } from '../../../../tools/documents/kind'
import { createKernel } from '../index'
import type { PageRecord } from './document'

interface Opened {
  readonly kernel: OfficeKernelInstance
  readonly document: { readonly pages: readonly PageRecord[]; readonly markdown: string }
}

/** Every page is drawn, and a package that is written again says the same. */
export const documents: DocumentKind<Opened> = {
  extensions: ['ofd'],
  open(bytes) {
    const kernel = OfficeKernelInstance.from(createKernel)
    kernel.request({ op: 'configure', format: 'ofd' })
    kernel.open(bytes)
    // Has to come after opening and before render, as the format refuses both requests otherwise.
    kernel.request({ op: 'renderBegin' })
    return { kernel, document: kernel.request({ op: 'render' }) }
  },
  describe: ({ document }) => document,
  save({ kernel }) {
    kernel.request({ op: 'write' })
    return kernel.save()
  },
  checks: {
    'pages are sound drawings'({ document }) {
      for (const { svg, name } of document.pages) {
        const root = parseXmlString(svg!).documentElement
        // The root of a drawing is there even for a blank page, so only elements inside it count.
        if (!root.getElementsByTagName('*').length) throw new Error(`page ${name} is empty`)
      }
    },
  },
}
