export type * from './kernel-requests'
export type * from './snapshot'
export type * from './transaction'
