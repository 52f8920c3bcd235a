import { throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import { type KernelLocation, type KernelModule, loadKernel, OfficeKernelInstance } from '@/core/kernels'

export interface KernelChoice {
  /** A module that the caller holds already; it is used without a check. */
  readonly kernelModule?: KernelModule
  /** Where to load the module from instead. */
  readonly kernelModuleUrl?: string
  readonly signal?: AbortSignal
}

export const loadXlsxKernelModule = (location?: KernelLocation): Promise<KernelModule> =>
  loadKernel('xlsx-kernel', location)

/** A new kernel without a workbook. One that arrives after the signal aborted is closed. */
export async function openAbortableKernel({
  kernelModule,
  kernelModuleUrl,
  signal,
}: KernelChoice = {}): Promise<OfficeKernelInstance> {
  throwIfEditorTaskAborted(signal)
  const location = kernelModuleUrl === undefined ? undefined : { moduleUrl: kernelModuleUrl }
  const module = kernelModule ?? (await withEditorTaskAbort(loadXlsxKernelModule(location), signal))
  const kernel = await OfficeKernelInstance.create(module)
  if (signal?.aborted) kernel.close()
  throwIfEditorTaskAborted(signal)
  return kernel
}
