export * from './chapter'
export * from './inline-control'
export * from './table-grid'
