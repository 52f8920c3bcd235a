/*
 * Checks that typing over formatted runs keeps the formats of what stays, and that the new runs
 * read exactly as the typed text.
 */
import { expect, test } from 'vitest'
import type { DrawingTextRun } from './drawing-element'
import { replaceRunsText, runsText } from './run-text'

const bold = { bold: true }
/**
 * The paragraph number of the last run differs, so it reads as a new line without holding a line
 * break.
 */
const runs: DrawingTextRun[] = [{ text: 'plain ' }, { text: 'bold', format: bold }, { text: 'next', paragraphIndex: 1 }]

test.each([
  ['plain bold\nnext', 'plain |*bold|\nnext'],
  ['plain bolder\nnext', 'plain |*bolder|\nnext'],
  ['plain thin\nnext', 'plain |*thin|\nnext'],
  ['plainer bold\nnext', 'plainer |*bold|\nnext'],
  ['plain bold', 'plain |*bold'],
  ['plain\nnext', 'plain|\nnext'],
  ['plain. bold\nnext.', 'plain. |*bold|\nnext.'],
  ['new', 'new'],
  ['', ''],
  ['plain bold\nnext!', 'plain |*bold|\nnext!'],
])('reads "%s"', (text, expected) => {
  const replaced = replaceRunsText(runs, text)
  // An asterisk marks bold runs.
  expect(replaced.map((run) => (run.format?.bold ? '*' : '') + run.text).join('|')).toBe(expected)
  expect(runsText(replaced)).toBe(text)
})
