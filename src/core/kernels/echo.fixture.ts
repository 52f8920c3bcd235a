import { defineKernel } from '@/kernels/frame'

/** The smallest kernel that does everything: it keeps bytes and gives them back. */
export const createKernel = defineKernel(() => {
  let held: Uint8Array = new Uint8Array()
  return {
    open(bytes) {
      held = bytes
      return { length: bytes.length }
    },
    save: () => held,
    requests: { echo: (request: { value: unknown }) => ({ value: request.value }) },
  }
})
