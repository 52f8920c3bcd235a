/** Functions that a kernel may call, by module and name. */
export type KernelModuleImports = Readonly<Record<string, Readonly<Record<string, (...values: never[]) => unknown>>>>

/** What a kernel module exports as `createKernel`: gives the exports of one new instance. */
export type KernelModuleFactory = (imports: KernelModuleImports) => Readonly<Record<string, unknown>>

/**
 * A kernel file whose bytes had the pinned digest. Plain data: it can be posted to a worker, which
 * awaits `evaluateKernelModule` once and can then make instances at any time.
 */
export interface KernelModule {
  readonly digest: string
  readonly bytes: Uint8Array<ArrayBuffer>
}
