export { KernelFailure, kernelErrorRecord, type KernelErrorRecord } from './failure'
export { KernelFrame, type KernelImports } from './frame'
export {
  defineKernel,
  officeExportNames,
  type KernelExportNames,
  type KernelExports,
  type KernelFactory,
  type KernelOperations,
  type KernelRequest,
} from './kernel'
export type { KernelMemory } from './memory'
