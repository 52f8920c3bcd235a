/**
 * For `initialFocus`: the field with which a dialog of several controls begins where people type on a keyboard. On tablets
 * and phones it would bring up theirs, which covers the others.
 */
export const firstField = (selector = 'input'): string | undefined =>
  matchMedia('(pointer: coarse)').matches ? undefined : selector
