export * from './markup-options'
export * from './review-display'
