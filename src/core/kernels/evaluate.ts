import { verifySha256 } from './digest'
import type { KernelModule, KernelModuleFactory } from './module'
import { isNode } from './platform'
import { kernelRealm } from './realm'

const pending = new Map<string, Promise<KernelModuleFactory>>()

/**
 * Runs the module's code in this realm, once, and keeps its factory. Its bytes are checked first,
 * wherever they came from: code runs only when its digest is the one it claims.
 */
export function evaluateKernelModule(module: KernelModule): Promise<KernelModuleFactory> {
  let evaluation = pending.get(module.digest)
  if (!evaluation) {
    evaluation = evaluate(module)
    pending.set(module.digest, evaluation)
    evaluation.catch(() => pending.delete(module.digest))
  }
  return evaluation
}

/** The factory of a module that was evaluated before. */
export function evaluatedKernel(module: KernelModule): KernelModuleFactory {
  const factory = kernelRealm().factories.get(module.digest)
  if (!factory) throw new Error('The kernel module has not been evaluated in this realm')
  return factory
}

async function evaluate(module: KernelModule): Promise<KernelModuleFactory> {
  const { factories } = kernelRealm()
  const known = factories.get(module.digest)
  if (known) return known
  const { createKernel } = await importModule(await verifySha256(module.bytes, module.digest))
  if (typeof createKernel !== 'function') throw new Error('The kernel module exports no createKernel')
  factories.set(module.digest, createKernel as KernelModuleFactory)
  return createKernel as KernelModuleFactory
}

/** Imports exactly these bytes, never an address that could meanwhile give others. */
async function importModule(bytes: Uint8Array<ArrayBuffer>): Promise<{ createKernel?: unknown }> {
  if (isNode()) {
    const source = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')
    return import(/* @vite-ignore */ `data:text/javascript;base64,${source}`)
  }
  const url = URL.createObjectURL(new Blob([bytes], { type: 'text/javascript' }))
  try {
    return await import(/* @vite-ignore */ url)
  } finally {
    URL.revokeObjectURL(url)
  }
}
