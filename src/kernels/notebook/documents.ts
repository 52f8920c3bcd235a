/*
 * Connects the notebook kernel to a document tool that opens a file, describes what it holds and
 * saves it again. An import that stops for a known reason becomes a refusal, which then stands for
 * the content; other errors go on to the caller.
 */
import { OfficeKernelInstance } from '@/core/kernels'
import type { NotebookDocument } from '@/notebook/model'
import type { DocumentFile, DocumentKind } from '../../../tools/documents/kind'
import { createKernel } from './index'

/** A notebook can't hold these, so the import stops and says so. */
const stops = /^(Unsupported Xournal|Xournal PDF|Custom Xournal|Translucent|Variable-width)/

interface Opened {
  readonly kernel: OfficeKernelInstance
  readonly bytes: Uint8Array
  readonly refusal?: string
  readonly document?: NotebookDocument
}

/**
 * Ids are left out at each depth, so equal content compares equal whatever ids it got. Without a
 * document the result is null.
 */
const contentOf = (value: unknown): unknown =>
  JSON.parse(JSON.stringify(value, (key, member: unknown) => (key === 'id' ? undefined : member)) ?? 'null')

const open = (bytes: Uint8Array, { name }: Pick<DocumentFile, 'name'>): Opened => {
  const kernel = OfficeKernelInstance.from(createKernel)
  // The name must be set before opening, because the kernel reads it there; "a/b/trip.xopp" gives
  // "trip.xopp".
  kernel.request({ op: 'configure', fileName: name.replace(/^.*\//, '') })
  try {
    return { kernel, bytes, document: kernel.open<{ document: NotebookDocument }>(bytes.slice()).document }
  } catch (error) {
    const { message } = error as Error
    if (stops.test(message)) return { kernel, bytes, refusal: message }
    throw error
  }
}

export const documents: DocumentKind<Opened> = {
  extensions: ['xopp', 'xoj'],
  open,
  describe: ({ document, refusal }) => refusal ?? contentOf(document),
  save({ kernel, document, bytes }) {
    if (!document) return bytes
    kernel.request({ op: 'initSave', document })
    return kernel.save()
  },
}
