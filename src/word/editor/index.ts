export { docxContribution } from './contribution'
