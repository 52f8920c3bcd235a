export { epubContribution } from './contribution'
export { forgetBook } from './reader/book-state'
