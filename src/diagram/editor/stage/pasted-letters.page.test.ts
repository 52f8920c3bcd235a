/*
 * Checks that emphasis from a copy's HTML lands on the right letters of its plain text, by slicing
 * that text with each part's range and listing the keys of its format.
 */
import { expect, test } from 'vitest'
import { pastedLetters } from './pasted-letters'

test.each([
  ['Load the ship', '<p>Load <b>the</b> ship</p>', ['the: bold']],
  [
    'One\r\n\r\nTwo three',
    '<p><i>One</i></p>\n<p>Two <u>th<s>ree</s></u></p>',
    ['One: italic', 'th: underline', 'ree: underline strikethrough'],
  ],
  ['Red', '<span style="color: red">Red</span>', []],
  ['• One', '<ul><li><b>One</b></li></ul>', []],
])('pasted letters keep their emphasis: %j', (plain, html, emphasised) => {
  const { text, parts } = pastedLetters(plain, html)
  expect(parts.map(({ from, to, format }) => `${text.slice(from, to)}: ${Object.keys(format).join(' ')}`)).toEqual(
    emphasised,
  )
})
