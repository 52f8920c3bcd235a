/*
 * Checks the way from characters to fonts: a text is split into graphemes, each gets a script, and
 * neighbours with the same script and font family become one run. The quick split is compared with
 * the platform's own segmenter.
 */
import { expect, it } from 'vitest'
import { splitGraphemes } from './graphemes'
import { splitScriptRuns } from './runs'
import { classifyScript } from './script'

// A language must match as a whole subtag: "jav" isn't "ja", so the default "hans" serves. The
// hint matters only for shared signs: "×" is math without it and takes the language's script with
// it, while "א" stays Hebrew.
it.each([
  ['あ', 'zh-CN', undefined, 'jpan'],
  ['한', '', undefined, 'kore'],
  ['中', 'zh_TW', undefined, 'hant'],
  ['中', 'zh-CN', undefined, 'hans'],
  ['中', 'en-US', undefined, 'hans'],
  ['中', 'ja', undefined, 'jpan'],
  ['中', 'jav', undefined, 'hans'],
  ['，', '', undefined, 'hans'],
  ['・', 'ja-JP', undefined, 'jpan'],
  ['ー', '', undefined, 'jpan'],
  ['×', '', undefined, 'math'],
  ['×', 'ko-KR', 'eastAsia', 'kore'],
  ['ع', '', undefined, 'arab'],
  ['؛', '', undefined, 'arab'],
  ['א', '', 'eastAsia', 'hebr'],
  ['हि', '', undefined, 'deva'],
  ['é', '', undefined, 'latin'],
  ['😀', '', undefined, 'emoji'],
  ['1️⃣', '', undefined, 'emoji'],
  ['❤️', '', undefined, 'emoji'],
  ['⚓︎', '', undefined, 'symbol'],
  ['✔', '', undefined, 'symbol'],
  ['∑', '', undefined, 'math'],
  ['-', '', undefined, 'latin'],
  [' ́', '', undefined, 'unknown'],
])('%s under "%s" with hint %s is %s', (text, language, hint, script) =>
  expect(classifyScript(text, language, 'hans', hint)).toBe(script),
)

const slots = { ascii: 'A', hAnsi: 'H', eastAsia: 'E', cs: 'C' }

// A missing slot falls back to the ascii font, as for "中" with "A" alone. A grapheme of unknown
// script, such as a blank with an accent, joins the run before it.
it.each([
  ['Hello, World.', slots, [['Hello, World.', 'A', 'latin']]],
  [
    'ab中文c',
    slots,
    [
      ['ab', 'A', 'latin'],
      ['中文', 'E', 'hans'],
      ['c', 'A', 'latin'],
    ],
  ],
  [
    'aé',
    slots,
    [
      ['a', 'A', 'latin'],
      ['é', 'H', 'latin'],
    ],
  ],
  [
    'a中',
    { ascii: 'A' },
    [
      ['a', 'A', 'latin'],
      ['中', 'A', 'hans'],
    ],
  ],
  ['中 ́', { eastAsia: 'E' }, [['中 ́', 'E', 'hans']]],
  ['', slots, []],
])('cuts "%s" where font or script change', (text, fonts, expected) => {
  const runs = splitScriptRuns(text, fonts)
  expect(runs.map((run) => [run.text, run.family, run.script])).toEqual(expected)
  // The offsets must cover the text without gaps or overlaps.
  expect(runs.map((run) => text.slice(run.start, run.end)).join('')).toBe(text)
})

it('finds the same characters the quick way as the platform does', () => {
  const segmenter = new Intl.Segmenter(undefined, { granularity: 'grapheme' })
  const wrong: string[] = []
  for (let code = 1; code < 0x10000; code += code > 0x3100 && code < 0xf000 ? 97 : 1) {
    // The "a" in front is needed: a text of one unit returns early, and a mark shows only by
    // joining a letter.
    const text = `a${String.fromCharCode(code)}`
    const expected = Array.from(segmenter.segment(text), ({ segment }) => segment)
    if (splitGraphemes(text).length !== expected.length) wrong.push(code.toString(16))
  }
  expect(wrong).toEqual([])
  expect(splitGraphemes('👨‍👩‍👧e\u0301\r\n')).toEqual(['👨‍👩‍👧', 'e\u0301', '\r\n'])
})
