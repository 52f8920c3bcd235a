/*
 * Checks which style text and data attributes a run gets, every case under one id and path.
 */
import { expect, test } from 'vitest'
import { mathRunAttributes } from './equation-run'

const styleOf = (run: Partial<Parameters<typeof mathRunAttributes>[0]>, leavesOutFontSize?: boolean) =>
  mathRunAttributes({ id: 'r', ...run }, [0, 'base'], leavesOutFontSize)

// Declarations come out in the order of the permitted list, not the run's, so color precedes
// font-size.
test.each([
  ['', { text: 'word' }],
  ['white-space:pre', { text: 'two words' }],
  ['white-space:pre', { text: '  ' }],
  ['', { text: 'two words', props: { normalText: true } }],
  ['color:#ff0000;font-size:12pt', { style: { 'font-size': '12pt', color: '#ff0000' } }],
  ['', { style: { color: 'red;background:url(//a.example)', position: 'fixed' } }],
])('style "%s"', (style, run) => {
  expect(styleOf(run).style ?? '').toBe(style)
})

test('a run knows its place', () => {
  // Dropping the only style leaves no style entry; the path's joining slash becomes %2F.
  expect(styleOf({ style: { 'font-size': '12pt' } }, true)).toEqual({
    'data-qrn-kit-docx-math-run-id': 'r',
    'data-qrn-kit-docx-math-path': '0%2Fbase',
  })
})
