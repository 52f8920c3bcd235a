/*
 * Opens text files in a kernel and checks that saving gives back the bytes that were read. The
 * format is configured before the bytes are opened, and both the check and `save` go through the
 * same chunked encoding.
 */
import { OfficeKernelInstance } from '@/core/kernels'
import type { DocumentKind } from '../../../tools/documents/kind'
import { createKernel } from './index'

/** Text files: unchanged ones keep every byte, an edit and its undoing as well. */
export const documents: DocumentKind<OfficeKernelInstance> = {
  extensions: ['csv', 'tsv', 'txt', 'md'],
  open(bytes) {
    const kernel = OfficeKernelInstance.from(createKernel)
    kernel.request({ op: 'configure', format: 'text' })
    kernel.open(bytes)
    return kernel
  },
  describe: (kernel) => kernel.request({ op: 'text' }),
  save: encode,
  checks: {
    async 'same bytes, also after an undone edit'(kernel, file) {
      const before = Buffer.from(await file.read(file.name))
      if (!before.equals(encode(kernel))) throw new Error('saving changed the bytes')
      const { text } = kernel.request<{ text: string }>({ op: 'text' })
      // Replaces the second half of the text: with 10 characters, 5 to 10 become `!` and a line
      // break. An empty file gets a plain insertion at 0.
      kernel.request({ op: 'changes', changes: [{ from: text.length >> 1, to: text.length, insert: '!\n' }] })
      kernel.request({ op: 'undo' })
      if (!before.equals(encode(kernel))) throw new Error('an undone edit changed the bytes')
    },
  },
}

function encode(kernel: OfficeKernelInstance): Uint8Array {
  const { token } = kernel.request<{ token: number }>({ op: 'snapshot' })
  const chunks: Uint8Array[] = []
  // Each `encodeChunk` is followed by `save`, which hands over that chunk; `next` is where the
  // following one starts. The last chunk is collected too, since `done` is tested only afterwards.
  for (let from = 0, done = false; !done;) {
    const progress = kernel.request<{ done: boolean; next: number }>({ op: 'encodeChunk', token, from })
    chunks.push(kernel.save())
    ;({ done, next: from } = progress)
  }
  return Buffer.concat(chunks)
}
