/*
 * Checks how a typed equation is judged while a dialog is open: its cleaned text, its first
 * mistake, whether it differs from the equation it began as, and whether it may be submitted. The
 * presets go through the same evaluation.
 */
import { expect, it, test } from 'vitest'
import {
  evaluateMathEquationDraft,
  MATH_EQUATION_PRESETS,
  type MathEquationDraft,
  type MathDraftOptions,
} from './draft'

const initial = { text: 'x^2' }

// A parse error doesn't stop submitting; blank text does, unless it is what the edit began with.
// "x^{2}" isn't dirty against "x^2", as both have the same formula key, while a change of display
// alone is.
test.each<[MathEquationDraft, MathDraftOptions, object]>([
  [{ text: 'x^2' }, { mode: 'insert' }, { dirty: true, canSubmit: true, parseError: undefined, syntax: 'unicodeMath' }],
  [{ text: ' ' }, { mode: 'insert' }, { dirty: true, canSubmit: false }],
  [{ text: 'x ^' }, { mode: 'insert' }, { canSubmit: true }],
  [{ text: 'x^' }, { mode: 'insert' }, { canSubmit: true, parseError: 'Expected superscript.' }],
  [{ text: 'x^2' }, { mode: 'edit', initial }, { dirty: false, canSubmit: true }],
  [{ text: 'x^{2}' }, { mode: 'edit', initial }, { dirty: false }],
  [{ text: 'x^2', display: true }, { mode: 'edit', initial }, { dirty: true }],
  [{ text: 'x^3' }, { mode: 'edit', initial }, { dirty: true, canSubmit: true }],
  [{ text: '' }, { mode: 'edit', initial: { text: '' } }, { dirty: false, canSubmit: true }],
  [{ text: 'a\r\nb' }, { mode: 'insert' }, { text: 'a\nb' }],
  [{ text: 'x^2\n' }, { mode: 'edit', initial }, { text: 'x^2', dirty: false }],
])('%j in %j is %j', (draft, options, expected) => {
  // The evaluation has no parseError key when there is no mistake, and toMatchObject wants the key
  // present even where undefined is expected.
  expect({ parseError: undefined, ...evaluateMathEquationDraft(draft, options) }).toMatchObject(expected)
})

it('offers samples without mistakes', () => {
  expect(MATH_EQUATION_PRESETS).toHaveLength(12)
  for (const { text, syntax, mathMl } of MATH_EQUATION_PRESETS) {
    const evaluation = evaluateMathEquationDraft({ text, syntax }, { mode: 'insert' })
    expect([evaluation.parseError, evaluation.mathMl]).toEqual([undefined, mathMl])
  }
})
