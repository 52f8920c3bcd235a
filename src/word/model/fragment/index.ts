export * from './edit-selection'
export * from './fragment'
