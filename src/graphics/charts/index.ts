export * from './canvas'
export * from './model'
export * from './slides'
export * from './value-formats'
