export { kernelAssets, type KernelAssetName } from './asset-table'
export { OfficeKernelError } from './error'
export { evaluateKernelModule } from './evaluate'
export {
  OfficeKernelInstance,
  type KernelInstanceHook,
  type OfficeKernelExports,
  type OfficeKernelRequest,
} from './instance'
export type { KernelModule, KernelModuleFactory, KernelModuleImports } from './module'
