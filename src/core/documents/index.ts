export type { EditHook } from './edit-hook'
export { beginSession, beginSessionInSteps, KernelSession, readably } from './kernel-session'
