/*
 * Gives the formula code a single entrance, re-exporting the engine's creator and helpers from
 * their own modules.
 */
import { SPECIAL_FORMS } from './compile/special-forms'
import { FUNCTIONS } from './functions'

export { createFormulaEngine } from './engine'
export { changedArea } from './adjust'
export { columnIndex } from './compile/resolve'
export { release } from './calculation/spill'
export { fixToSheet } from './syntax/rewrite'
export { WIDEST_GAP } from './joined-lists'
export { lookOfSum, sumFormatOf } from './result-format'

/** All functions that formulas may use. */
export function functionNames(): string[] {
  // Not sorted; a name that stood in both tables would appear twice.
  return [...Object.keys(FUNCTIONS), ...Object.keys(SPECIAL_FORMS)]
}
