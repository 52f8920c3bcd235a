export { KernelFailure, kernelErrorRecord, type KernelErrorRecord } from './failure'
export { type CarriedOn, KernelFrame, type KernelImports } from './frame'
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
export { finish, goOn, isSteps, type Steps } from './steps'
