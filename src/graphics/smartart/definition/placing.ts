import type { FontRules } from './constraints'

export interface PlacingContext {
  readonly letters: number
  readonly fonts: FontRules
  /** Set when a line of items is longer than its place although they can't get smaller. */
  overflows: boolean
  /** Heights follow the letters, so that shapes grow with their texts. */
  readonly isLetterDriven: boolean
  /** Shapes grow around letters whose size people have chosen; else those get smaller with the others. */
  readonly keepsOwnLetters: boolean
}

export interface Size {
  width: number
  height: number
}
