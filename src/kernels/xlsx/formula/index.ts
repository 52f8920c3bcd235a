export { createFormulaEngine } from './engine'
export { changedArea } from './adjust'
