export { textContribution } from './contribution'
