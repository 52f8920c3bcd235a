import { editorTaskAbortError, throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import { loadKernel, OfficeKernelInstance, type KernelModule } from '@/core/kernels'

export interface ImageKernelOptions {
  /** A module that was loaded before. */
  readonly kernelModule?: KernelModule
  /** Address of the kernel file, instead of where the page keeps its kernels. */
  readonly kernelUrl?: string
  readonly signal?: AbortSignal
}

export interface ImageKernelConfiguration {
  readonly name: string
  readonly readonly: boolean
}

export const loadImageKernelModule = (kernelUrl?: string): Promise<KernelModule> =>
  loadKernel('image-kernel', { moduleUrl: kernelUrl })

/** A kernel that holds a picture. Whoever opens it closes it. */
export async function openImageKernel(
  { kernelModule, kernelUrl, signal }: ImageKernelOptions,
  source: Uint8Array,
  configuration: ImageKernelConfiguration,
): Promise<OfficeKernelInstance> {
  throwIfEditorTaskAborted(signal)
  const module = kernelModule ?? (await withEditorTaskAbort(loadImageKernelModule(kernelUrl), signal))
  const kernel = await OfficeKernelInstance.create(module)
  try {
    if (signal?.aborted) throw editorTaskAbortError(signal)
    kernel.request({ op: 'configure', ...configuration })
    kernel.open(source)
    return kernel
  } catch (error) {
    kernel.close()
    throw error
  }
}
