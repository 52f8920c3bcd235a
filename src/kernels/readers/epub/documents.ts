/*
 * Opens a book in a kernel and keeps the record that opening returns, since the checks compare
 * that record with what the kernel can deliver. Files named by the manifest are looked up first;
 * only if all are found are the chapters of the spine read as text.
 */
import { OfficeKernelInstance } from '@/core/kernels'
import type { DocumentKind } from '../../../../tools/documents/kind'
import { createKernel } from '../index'
import type { BookRecord } from './package-document'

interface Opened {
  readonly kernel: OfficeKernelInstance
  readonly book: BookRecord
}

/** Books are read: every chapter, picture and style that they name is there. */
export const documents: DocumentKind<Opened> = {
  extensions: ['epub'],
  open(bytes) {
    const kernel = OfficeKernelInstance.from(createKernel)
    kernel.request({ op: 'configure', format: 'epub' })
    return { kernel, book: kernel.open<BookRecord>(bytes) }
  },
  describe: ({ book }) => book,
  checks: {
    'all files are there': async ({ kernel, book }) => {
      const missing = book.manifest.filter(
        ({ href }) => !kernel.request<{ found: boolean }>({ op: 'resource', path: href, deobfuscate: true }).found,
      )
      if (missing.length > 0) throw new Error(`missing: ${missing.map(({ href }) => href).join(', ')}`)
      // Absent text counts as blank as well: the optional chain then gives `undefined`, which the
      // negation turns into a match.
      const blank = book.spine.filter(
        ({ href }) => !kernel.request<{ text?: string }>({ op: 'resourceText', path: href }).text?.includes('<'),
      )
      if (blank.length > 0) throw new Error(`no chapter: ${blank.map(({ href }) => href).join(', ')}`)
    },
  },
}
