/*
 * Runs pasted HTML through pastedRichRuns and richTextToPlain and compares the plain text: tabs
 * between cells, a new line for each row or block, and white space in preformatted code left as it
 * was.
 */
import { expect, test } from 'vitest'
import { pastedRichRuns, richTextToPlain } from './rich-text'

// Source line breaks between tags must leave no trace.
test.each([
  [
    'cells and rows apart',
    `<table><caption>July</caption>
      <tr><th>Lane</th> <th>Count</th><th></th></tr>
      <tr><td><p>Pound Lane</p><p>upper part</p></td><td><p>1,204</p></td><td>12.5%</td></tr>
    </table>after`,
    'July\nLane\tCount\t\nPound Lane\nupper part\t1,204\t12.5%\nafter',
  ],
  [
    'headings, and lines of its source together',
    '<h2>How\n  to <b>walk</b></h2>\n<h3>Torch</h3>\n',
    'How to walk\nTorch',
  ],
  ['lines of code', '<pre>lane  n\npound 64</pre>', 'lane  n\npound 64'],
])('what is pasted into a comment keeps %s', (_, html, text) => {
  expect(richTextToPlain(pastedRichRuns(html))).toBe(text)
})
