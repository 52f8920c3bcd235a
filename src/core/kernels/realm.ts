import type { KernelModule, KernelModuleFactory } from './module'

/** Where the host page serves kernels from, when not beside the scripts. */
export interface KernelAssetRegistry {
  /** Address by asset name, such as "xlsx-kernel.js". */
  readonly urls?: Readonly<Record<string, string>>
  /** Below it lies every kernel under its asset name. */
  readonly baseUrl?: string
}

interface KernelRealm {
  /** For each compiler, its modules (also pending ones) by address and digest, oldest first. */
  readonly modules: WeakMap<object, Map<string, Promise<KernelModule>>>
  /** Factories of evaluated modules, by digest. */
  readonly factories: Map<string, KernelModuleFactory>
}

const registryKey = Symbol.for('@pemlo/quarnel/kernel-assets')
const realmKey = Symbol.for('@pemlo/quarnel/kernel-modules/v1')

type KernelGlobal = { [registryKey]?: KernelAssetRegistry; [realmKey]?: KernelRealm }

/** Read at every use, so that a host can set it at any time before a kernel first loads. */
export function kernelAssetRegistry(): KernelAssetRegistry | undefined {
  return (globalThis as KernelGlobal)[registryKey]
}

/** Shared by all scripts of the page, or of one worker. */
export function kernelRealm(): KernelRealm {
  return ((globalThis as KernelGlobal)[realmKey] ??= { modules: new WeakMap(), factories: new Map() })
}
