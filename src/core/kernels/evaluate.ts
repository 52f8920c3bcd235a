import { verifySha256 } from './digest'
import type { KernelModule, KernelModuleFactory } from './module'

/** Factories of the modules that this realm has evaluated, by digest. */
const factories = new Map<string, KernelModuleFactory>()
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

export function evaluatedKernel(module: KernelModule): KernelModuleFactory {
  const factory = factories.get(module.digest)
  if (!factory) throw new Error('The kernel module has not been evaluated in this realm')
  return factory
}

async function evaluate(module: KernelModule): Promise<KernelModuleFactory> {
  const { createKernel } = await importModule(await verifySha256(module.bytes, module.digest))
  if (typeof createKernel !== 'function') throw new Error('The kernel module exports no createKernel')
  factories.set(module.digest, createKernel as KernelModuleFactory)
  return createKernel as KernelModuleFactory
}

/** Imports exactly these bytes, never an address that could meanwhile give others. */
async function importModule(bytes: Uint8Array<ArrayBuffer>): Promise<{ createKernel?: unknown }> {
  if (isNode()) {
    const { Buffer } = globalThis as unknown as { Buffer: typeof import('node:buffer').Buffer }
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

/** Node imports no blob addresses, web views no long data addresses. */
export function isNode(): boolean {
  const { process } = globalThis as { process?: { versions?: { node?: string } } }
  return process?.versions?.node !== undefined
}
