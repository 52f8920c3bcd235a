export type { EditHook } from './edit-hook'
export { beginSession, beginSessionInSteps, KernelSession, readably, readablyInSteps } from './kernel-session'
