/*
 * Describes how Markdown and plain text files are opened, summed up and saved through a real
 * kernel, with a check that edits which cancel out leave the saved bytes as they were.
 */
import { OfficeKernelInstance } from '@/core/kernels'
import type { MarkdownSnapshot } from '@/markdown/model'
import type { DocumentKind } from '../../../tools/documents/kind'
import { createKernel } from './index'

/** Sets `count` letters all over the text and takes them out again. */
function editAllOver(kernel: OfficeKernelInstance, length: number, count: number): void {
  // At least 1, or the loop would stand still in a text shorter than `count`. A length of 1000
  // with a count of 200 gives offsets 0, 5 and so on up to 1000, which makes 201 pairs of edits.
  const step = Math.max(1, Math.floor(length / count))
  for (let offset = 0; offset <= length; offset += step) {
    kernel.request({ op: 'apply', actions: [{ type: 'insertText', offset, text: 'x' }], options: {} })
    kernel.request({
      op: 'apply',
      actions: [{ type: 'deleteText', range: { start: offset, end: offset + 1 } }],
      options: {},
    })
  }
}

export const documents: DocumentKind<{ kernel: OfficeKernelInstance; snapshot: MarkdownSnapshot; bytes: Uint8Array }> =
  {
    extensions: ['md', 'txt'],
    open(bytes) {
      const kernel = OfficeKernelInstance.from(createKernel)
      // The copy is made before the kernel gets the array, so the later comparison doesn't depend
      // on what becomes of it.
      return { kernel, bytes: bytes.slice(), snapshot: kernel.open<MarkdownSnapshot>(bytes) }
    },
    describe: ({ kernel, snapshot }) => [
      snapshot.content,
      kernel.request({ op: 'read', command: { type: 'outline.list', limit: 200 } }),
    ],
    save: ({ kernel }) => kernel.save(),
    checks: {
      'same bytes after edits'({ kernel, snapshot, bytes }) {
        editAllOver(kernel, snapshot.length, 200)
        const saved = kernel.save()
        if (saved.length !== bytes.length || saved.some((byte, index) => byte !== bytes[index])) {
          throw new Error('An edit that was taken back left other bytes.')
        }
      },
    },
  }
