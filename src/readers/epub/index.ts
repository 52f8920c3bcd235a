export { epubContribution } from './contribution'
