import { pinnedKernel } from 'virtual:kernels'
import type { KernelAssetName } from './asset-table'
import { digestMismatch } from './digest'
import { evaluateKernelModule } from './evaluate'
import { fetchVerifiedAsset } from './fetch'
import { resolveKernelAssetUrl } from './locate'
import type { KernelModule } from './module'
import { kernelRealm } from './realm'

/** Makes a module of verified bytes. */
export interface KernelCompiler {
  compile(module: KernelModule): Promise<KernelModule>
}

/** Evaluates the module at once, so that instances can be made synchronously. */
const realmCompiler: KernelCompiler = {
  async compile(module) {
    await evaluateKernelModule(module)
    return module
  },
}

const cachedModules = 32

/**
 * The kernel at that address, fetched, checked and compiled once for the whole page however many ask
 * for it. After a failure the next call tries again.
 */
export function compileKernelModule(
  url: string,
  digest: string,
  compiler: KernelCompiler = realmCompiler,
): Promise<KernelModule> {
  const { modules } = kernelRealm()
  let cache = modules.get(compiler)
  if (!cache) modules.set(compiler, (cache = new Map()))
  const key = `${url}\0${digest}`
  const known = cache.get(key)
  if (known) return known
  const compiled = load(url, digest, compiler)
  cache.set(key, compiled)
  if (cache.size > cachedModules) cache.delete(cache.keys().next().value!)
  compiled.catch(() => {
    if (cache.get(key) === compiled) cache.delete(key)
  })
  return compiled
}

async function load(url: string, digest: string, compiler: KernelCompiler): Promise<KernelModule> {
  if (!/^[0-9a-f]{64}$/.test(digest)) throw digestMismatch()
  return compiler.compile({ digest, bytes: await fetchVerifiedAsset(url, digest) })
}

export interface KernelLocation {
  /** Address to load the kernel from, instead of where the page keeps its kernels. */
  readonly moduleUrl?: string
}

/** One of the suite's kernels, as this build made it. */
export async function loadKernel(name: KernelAssetName, { moduleUrl }: KernelLocation = {}): Promise<KernelModule> {
  const { digest, url } = await pinned(name)
  return compileKernelModule(resolveKernelAssetUrl(url, moduleUrl, `${name}.js`), digest)
}

/** A kernel that always lies beside the scripts, wherever the page keeps the others. */
export async function loadKernelBesideScript(name: KernelAssetName): Promise<KernelModule> {
  const { digest, url } = await pinned(name)
  return compileKernelModule(url, digest)
}

export const compileLegacyKernel = (location?: KernelLocation) => loadKernel('legacy-kernel', location)

export const compileCompactSourceKernel = (location?: KernelLocation) => loadKernel('compact-kernel', location)

async function pinned(name: KernelAssetName) {
  const kernel = await pinnedKernel(name)
  if (!kernel) throw new Error(`This build holds no ${name}`)
  return kernel
}
