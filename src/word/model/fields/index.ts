export * from './index-field'
export * from './instruction'
export * from './sequence'
export * from './toc'
