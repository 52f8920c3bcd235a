export { unspacedWordKeys } from './word-keys'
