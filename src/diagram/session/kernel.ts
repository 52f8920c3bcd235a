import { throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import { type KernelLocation, type KernelModule, loadKernel, OfficeKernelInstance } from '@/core/kernels'
import type { VsdxChanges, VsdxPage, VsdxSource } from '../model'

export interface KernelChoice {
  /** A module that the caller holds already; it is used without a check. */
  readonly kernelModule?: KernelModule | Promise<KernelModule>
  /** Where to load the module from instead. */
  readonly kernelModuleUrl?: string
  readonly signal?: AbortSignal
}

export const loadVsdxKernelModule = (location?: KernelLocation): Promise<KernelModule> =>
  loadKernel('vsdx-kernel', location)

export interface DrawingState {
  readonly revision: number
  /** Names the content: undoing comes back to the one that it had. */
  readonly stateId: number
  readonly canUndo: boolean
  readonly canRedo: boolean
}

/** What the kernel says of a drawing that it opened. */
export interface OpenedDrawing {
  readonly source: VsdxSource
  readonly partPaths: readonly string[]
  readonly model: { readonly pages: readonly VsdxPage[] }
  readonly state: DrawingState
  /** What was lost of the file, whatever becomes of it. */
  readonly damagedParts: readonly string[]
}

export interface DrawingReply {
  readonly state: DrawingState
  readonly changes?: VsdxChanges
}

/** A new kernel without a drawing. One that arrives after the signal aborted is closed. */
export async function openVsdxKernel({
  kernelModule,
  kernelModuleUrl,
  signal,
}: KernelChoice = {}): Promise<OfficeKernelInstance> {
  throwIfEditorTaskAborted(signal)
  const location = kernelModuleUrl === undefined ? undefined : { moduleUrl: kernelModuleUrl }
  const module = await withEditorTaskAbort(Promise.resolve(kernelModule ?? loadVsdxKernelModule(location)), signal)
  const kernel = await OfficeKernelInstance.create(module)
  if (signal?.aborted) kernel.close()
  throwIfEditorTaskAborted(signal)
  return kernel
}
