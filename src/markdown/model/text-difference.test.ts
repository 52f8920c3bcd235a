/*
 * Checks the offset that a step leads to in the text after it. The `^` marks the caret and is
 * removed before the call.
 */
import { expect, it } from 'vitest'
import { placeOfStep } from './text-difference'

it.each([
  ['to the caret, where a line break came or went', '> a\n> \n\nb', '> a^\n\nb', 3],
  ['to the caret, before the line break that came back', 'a\n\nb', 'a^\n\n\nb', 1],
  ['to words far below', 'a\n\nb', 'a^\n\nb c', 4],
  ['to words above', 'a b\n\nc', 'a\n\nc^', 1],
])('a step leads %s', (_, before, after, place) => {
  expect(placeOfStep(before, after.replace('^', ''), after.indexOf('^'))).toBe(place)
})
