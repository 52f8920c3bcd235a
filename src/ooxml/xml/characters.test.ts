/*
 * Checks which characters XML 1.0 allows, how values are escaped for attributes and texts, and
 * that decoding gives the original back. Forbidden characters are tested both ways: one function
 * throws, the others drop them.
 */
import { describe, expect, it, test } from 'vitest'
import {
  attributeText,
  decodeXmlEntities,
  escapeXml10Attribute,
  escapeXml10Text,
  isValidXml10String,
} from './characters'

test.each([
  ['\0', false],
  ['a\u0001', false],
  ['\ufffe', false],
  ['\uffff', false],
  ['\ud83d', false],
  ['x\ude00y', false],
  ['\t\n\r\ud7ff\ue000\ufffd😀', true],
])('XML 1.0 allows %j: %s', (text, valid) => {
  expect(isValidXml10String(text)).toBe(valid)
})

describe('escaping', () => {
  it('writes only the delimiting quote as a reference', () => {
    expect(escapeXml10Attribute(`"it's" <&>\t\r\n`)).toBe(`&quot;it's&quot; &lt;&amp;&gt;&#x9;&#xD;&#xA;`)
    expect(escapeXml10Attribute(`"it's"`, "'")).toBe(`"it&apos;s"`)
  })

  it('refuses what no document can hold', () => {
    expect(() => escapeXml10Attribute('\u0001')).toThrow(
      'XML attribute value contains a character forbidden by XML 1.0',
    )
  })

  it('leaves out of texts what no document can hold', () => {
    expect(escapeXml10Text('two\u0001 <end>\u000C\ud83d 😀\uffff')).toBe('two &lt;end&gt; 😀')
    expect(attributeText('two\u0001 "end"\ud83d 😀\uffff')).toBe('two &quot;end&quot; 😀')
  })

  it('is undone by decoding', () => {
    // Holds text that already looks like references, so it comes back whole only if ampersands are
    // escaped and decoded exactly once.
    const text = `a < b && c > d]]> "q" 'r'\r\n\t&amp; &#x41;`
    expect(decodeXmlEntities(escapeXml10Text(text))).toBe(text)
    expect(decodeXmlEntities(escapeXml10Attribute(text))).toBe(text)
  })
})

it('leaves references as written that it may not replace', () => {
  // `&#X42;` stays because the `x` must be lower case, and `&amp;lt;` becomes `&lt;` because the
  // result isn't decoded again.
  expect(decodeXmlEntities('a&#x41;&#66;&#X42;&#0;&#xD800;&nbsp;&b & &amp;lt;')).toBe(
    'aAB&#X42;&#0;&#xD800;&nbsp;&b & &lt;',
  )
})
