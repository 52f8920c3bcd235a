import { expect, it } from 'vitest'
import { withMarks } from './find-source'

it.each([
  ['a **sea** b', '**sea**'],
  ['| ***sea*** |', '***sea***'],
  ['a `sea` b', '`sea`'],
  ['**the sea**', 'sea'],
  ['\\*sea\\*', 'sea'],
  ['* sea*', 'sea'],
])('in %s the word goes with the marks about it alone', (content, removed) => {
  const start = content.indexOf('sea')
  const range = withMarks(content, { start, end: start + 3 })
  expect(content.slice(range.start, range.end)).toBe(removed)
})
