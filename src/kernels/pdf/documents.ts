/*
 * Describes to the document tools how PDFs are opened, summed up and saved, and adds two checks.
 * The first expects an unedited kernel to give back the file's bytes; the second adds a comment in
 * a kernel of its own, saves, and opens the result again to compare it with the state before.
 */
import { OfficeKernelInstance } from '@/core/kernels'
import type { DocumentKind } from '../../../tools/documents/kind'
import { createKernel } from './index'

interface Snapshot {
  readonly fields: readonly object[]
  readonly annotations: readonly { readonly contents: string; readonly date: string }[]
}

function openKernel(bytes: Uint8Array, password?: string): OfficeKernelInstance {
  const kernel = OfficeKernelInstance.from(createKernel)
  if (password !== undefined) kernel.request({ op: 'configure', password })
  kernel.open(bytes)
  return kernel
}

/** PDFs keep their bytes until they are changed, and take comments without losing anything. */
export const documents: DocumentKind<OfficeKernelInstance> = {
  extensions: ['pdf'],
  open: (bytes, { password }) => openKernel(bytes, password),
  describe: (kernel) => kernel.request<{ pages: unknown }>({ op: 'snapshot' }).pages,
  save: (kernel) => kernel.save(),
  checks: {
    async 'same bytes'(kernel, file) {
      const before = Buffer.from(await file.read(file.name))
      if (!before.equals(kernel.save())) throw new Error('saving changed the bytes')
    },
    async 'a comment is added behind the untouched file'(_, file) {
      const before = await file.read(file.name)
      // The kernel gets a copy, so `before` keeps the bytes for the comparison below.
      const kernel = openKernel(before.slice(), file.password)
      const { repaired } = kernel.request<{ repaired: boolean }>({ op: 'snapshot' })
      const old = kernel.request<Snapshot>({ op: 'editingSnapshot' })
      const rect = { x: 0.1, y: 0.1, width: 0.2, height: 0.05 }
      const added = { operation: 'add', type: 'Text', pageNumber: 1, rect, contents: 'Read it' }
      kernel.request({ op: 'edit', edits: { annotations: [added] }, now: Date.now() })
      const after = kernel.save()
      // A repaired file is written anew as a whole, so its beginning may differ; for others the
      // old bytes must come first, unchanged.
      if (!repaired && !Buffer.from(before).equals(after.subarray(0, before.length))) {
        throw new Error('the edit changed what was there')
      }
      const { fields, annotations } = openKernel(after, file.password).request<Snapshot>({ op: 'editingSnapshot' })
      // Counted in the reopened file, so this covers what was written and not just what the kernel
      // held in memory.
      const isWhole = fields.length === old.fields.length && annotations.length === old.annotations.length + 1
      if (!isWhole || !annotations.some(({ contents }) => contents === 'Read it')) throw new Error('something is lost')
    },
  },
}
