export * from './edit-selection'
export * from './fragment'
export * from './office-payload'
export * from './parse-fragment'
