export { unspacedWordClicks } from './word-clicks'
export { unspacedWordKeys } from './word-keys'
