import { editorTaskAbortError, throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import { loadKernel, OfficeKernelInstance, type KernelModule } from '@/core/kernels'

export interface MarkdownKernelOptions {
  /** A module that was loaded before. */
  readonly kernelModule?: KernelModule
  /** Address of the kernel file, instead of where the page keeps its kernels. */
  readonly kernelUrl?: string
  readonly signal?: AbortSignal
}

/** A kernel that holds a text which is already decoded. */
export async function openMarkdownKernel(
  { kernelModule, kernelUrl, signal }: MarkdownKernelOptions,
  content: Uint8Array,
  configuration: { readonly documentId: string; readonly readonly: boolean },
): Promise<OfficeKernelInstance> {
  const kernel = await createMarkdownKernel({ kernelModule, kernelUrl, signal })
  try {
    kernel.request({ op: 'configure', ...configuration, decodedContent: true })
    kernel.open(content)
    return kernel
  } catch (error) {
    kernel.close()
    throw error
  }
}

async function createMarkdownKernel({ kernelModule, kernelUrl, signal }: MarkdownKernelOptions) {
  throwIfEditorTaskAborted(signal)
  try {
    const module =
      kernelModule ?? (await withEditorTaskAbort(loadKernel('markdown-kernel', { moduleUrl: kernelUrl }), signal))
    const creation = OfficeKernelInstance.create(module)
    // An instance that arrives after the abort is nobody's.
    void creation.then((instance) => signal?.aborted && instance.close()).catch(() => {})
    return await withEditorTaskAbort(creation, signal)
  } catch (error) {
    throw signal?.aborted ? editorTaskAbortError(signal) : error
  }
}
