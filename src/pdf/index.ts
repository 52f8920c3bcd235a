export { pdfContribution } from './contribution'
