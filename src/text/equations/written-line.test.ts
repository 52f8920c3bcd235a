/*
 * Reads LaTeX and compares its one-line plain form. The last row shows '·' after a fraction and
 * after a root, where a following letter would seem to belong to them.
 */
import { expect, test } from 'vitest'
import { parseMathLinear } from './linear-parser'
import { mathWrittenLine } from './written-line'

test.each([
  ['A=\\pi r^{2}\\space', 'A=πr²'],
  ['f=a_{0}+\\sum_{n=1}^{\\infty}{a_{n}\\cos{\\frac{n\\pi x}{L}}}', 'f=a₀+∑_(n=1)^∞ a_n cos nπx/L'],
  ['\\frac{-b\\pm\\sqrt{b^{2}-4ac}}{2a}', '(-b±√(b²-4ac))/2a'],
  ['\\binom{n}{k}x^{k}a', '(n¦k)x^k a'],
  ['\\bar{x}+\\hat{y}', 'x\u0305+y\u0302'],
  ['\\left[x+1\\right]^{n-k}', '[x+1]^(n-k)'],
  ['Q=\\frac{2}{3}b\\sqrt{2g}h^{3/2}', 'Q=2/3·b√2g·h^(3/2)'],
])('%s', (text, line) => {
  expect(mathWrittenLine(parseMathLinear({ text, syntax: 'latex' }).root)).toBe(line)
})
