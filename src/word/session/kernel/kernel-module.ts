import { compileCompactSourceKernel, type KernelLocation, type KernelModule } from '@/core/kernels'

/** The Word kernel, fetched and checked once for the whole page. */
export function compileCompactWordKernel(location?: KernelLocation): Promise<KernelModule> {
  return compileCompactSourceKernel(location)
}
