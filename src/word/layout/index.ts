export type * from './font-line-metrics'
export type * from './page'
export type * from './piece'
