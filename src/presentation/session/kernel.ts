import { throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import { type KernelLocation, type KernelModule, loadKernel, OfficeKernelInstance } from '@/core/kernels'

export interface KernelChoice {
  /** Where to load the module from instead. */
  readonly kernelModuleUrl?: string
  readonly signal?: AbortSignal
}

export const loadPptxKernel = (location?: KernelLocation): Promise<KernelModule> => loadKernel('pptx-kernel', location)

/** A new kernel without a deck. One that arrives after the signal aborted is closed. */
export async function openPptxKernel({ kernelModuleUrl, signal }: KernelChoice = {}): Promise<OfficeKernelInstance> {
  throwIfEditorTaskAborted(signal)
  const location = kernelModuleUrl === undefined ? undefined : { moduleUrl: kernelModuleUrl }
  const module = await withEditorTaskAbort(loadPptxKernel(location), signal)
  const kernel = await OfficeKernelInstance.create(module)
  if (signal?.aborted) kernel.close()
  throwIfEditorTaskAborted(signal)
  return kernel
}
