export { createFormulaEngine } from './engine'
