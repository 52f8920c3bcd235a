/*
 * Runs mendXml over damaged documents and compares the whole result, so a wrong end tag or a lost
 * attribute shows. The table covers the default mode, the last test `untilBroken`.
 */
import { expect, test } from 'vitest'
import { mendXml } from './mend'

// A sound document must come back unchanged; undefined is the result when no root element was
// found.
test.each<[what: string, damaged: string, mended: string | undefined]>([
  [
    'a sound document',
    '<?xml version="1.0"?><a b="1"><c/>T &amp; t<!-- x --></a>',
    '<?xml version="1.0"?><a b="1"><c/>T &amp; t<!-- x --></a>',
  ],
  ['an end that is missing', '<a><b><c>text', '<a><b><c>text</c></b></a>'],
  ['an element that nothing closes', '<a><b><c></b><d/></a>', '<a><b><c></c></b><d/></a>'],
  ['an end without a beginning', '<a>xb>text</b></a>', '<a>xb>text</a>'],
  ['a broken attribute', '<a><b c=x1" d="2"/><e f="1" f="2"/></a>', '<a><b d="2"/><e f="1"/></a>'],
  ['a tag that is cut off', '<a><b/><c d="1', '<a><b/><c></c></a>'],
  ['characters that XML forbids', '<a>1\u00002 & 3 &lt; 4</a>', '<a>12 &amp; 3 &lt; 4</a>'],
  ['names with a wrong letter', '<a><b$c d="1"/><b $d="1" e="2"/>f</b$c></a>', '<a><b e="2"/>f</a>'],
  ['a name that is cut off', '<a><b/><m:', '<a><b/></a>'],
  ['a document type', '<!DOCTYPE a [<!ENTITY b "c">]><a>&b;</a>', '<a>&amp;b;</a>'],
  ['nothing', 'text only', undefined],
])('of %s what can be read is kept', (_, damaged, mended) => {
  expect(mendXml(damaged)).toBe(mended)
})

test('what follows the first broken tag can be left out', () => {
  // Three ways to be broken: a name that NAME refuses, an end that doesn't match the innermost
  // open element, and a tag that TOKEN can't match. The open `a` is still closed.
  for (const broken of ['<b$c/>', '</x>', '<c d=1"/>'])
    expect(mendXml(`<a><b>text</b>${broken}<b>other</b></a>`, { untilBroken: true })).toBe('<a><b>text</b></a>')
})
