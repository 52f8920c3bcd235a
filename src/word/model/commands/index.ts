export * from './capability'
export type * from './command'
export * from './schema'
export * from './write-port'
