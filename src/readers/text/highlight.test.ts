/*
 * Tests the language lookup by file name, the highlighter's output and its limits, and the way
 * back from its HTML to positions in the text.
 */
import { expect, test } from 'vitest'
import { highlightCode, highlightedRanges } from './highlight'
import { EXTENSION_LANGUAGES, languageForFileName } from './languages'

// The names cover upper case, both path separators and missing endings. A lookup in a plain object
// would find "toString" on its prototype.
test.each([
  ['report.JSONC', 'json'],
  ['src\\Makefile', 'makefile'],
  ['/a/Dockerfile', 'plaintext'],
  ['build.gradle', 'plaintext'],
  ['README', 'plaintext'],
  ['go', 'go'],
  ['paper.tex', 'latex'],
  ['toString', 'plaintext'],
])('%s is %s', (fileName, language) => {
  expect(languageForFileName(fileName)).toBe(language)
})

test('every language of the table but groovy has its grammar', () => {
  // An extension whose lookup does not give the table's language is taken as lacking a grammar.
  // The set counts a language once, however many extensions it has.
  const missing = [...EXTENSION_LANGUAGES]
    .filter(([extension, language]) => languageForFileName(`a.${extension}`) !== language)
    .map(([, language]) => language)
  expect(new Set(missing)).toEqual(new Set(['groovy']))
})

test('code is highlighted up to a length, and escaped beyond it', () => {
  expect(highlightCode('let a', { fileName: 'a.js' })).toEqual({
    html: '<span class="hljs-keyword">let</span> a',
    language: 'javascript',
    highlighted: true,
  })
  // Five special characters and six letters make 11 units, one more than the limit of 10 below.
  const long = `'<&>"${'x'.repeat(6)}`
  expect(highlightCode(long, { language: 'JavaScript', maxHighlightLength: 10 })).toEqual({
    html: '&#x27;&lt;&amp;&gt;&quot;xxxxxx',
    language: 'javascript',
    highlighted: false,
  })
  expect(highlightCode('a', { language: 'klingon' }).language).toBe('plaintext')
  expect(() => highlightCode('', { maxHighlightLength: 1.5 })).toThrow(
    'maxHighlightLength must be a non-negative safe integer.',
  )
})

test('ranges lie on the text as it is, with the outer class first', () => {
  // Each entity in the HTML stands for one unit here, so counting its letters would shift every
  // later slice. The brackets carry no class and give no range.
  const code = 'f(`a ${"<&"} b`) // done'
  const { html } = highlightCode(code, { language: 'javascript' })
  expect(highlightedRanges(html).map(({ from, to, className }) => [code.slice(from, to), className])).toEqual([
    ['f', 'hljs-title function_'],
    ['`a ', 'hljs-string'],
    ['${', 'hljs-string hljs-subst'],
    ['"<&"', 'hljs-string hljs-subst hljs-string'],
    ['}', 'hljs-string hljs-subst'],
    [' b`', 'hljs-string'],
    ['// done', 'hljs-comment'],
  ])
})
