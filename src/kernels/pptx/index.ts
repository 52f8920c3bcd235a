/*
 * Joins `PptxKernel` to the kernel frame; each call of the factory makes a new kernel.
 */
import { defineKernel } from '@/kernels/frame'
import { PptxKernel } from './pptx-kernel'

export const createKernel = defineKernel(() => {
  const kernel = new PptxKernel()
  return { requests: kernel.requests, open: (bytes) => kernel.openInSteps(bytes), save: () => kernel.save() }
})
