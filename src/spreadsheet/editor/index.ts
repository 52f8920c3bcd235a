export { workbookContribution } from './contribution'
