/*
 * Pins how font names are read, from catalog lookups and CSS stacks to symbol codes, theme slots
 * and line heights. The cases run against the real tables and compare whole results, so a changed
 * row or a new fallback shows up here as a changed string.
 */
import { describe, expect, it } from 'vitest'
import { findFontCatalogRow, FontCompatibilityCatalog } from './catalog'
import { normalizeFontFamilyKey } from './family-key'
import { fontLineHeightRatios } from './line-heights'
import { standInFor } from './stand-ins'
import { expandFontFamilyStack, officeFontCustomProperties, resolveRunFontsByScript, sharedFontFamily } from './stacks'
import {
  isSymbolFontFamily,
  isWingdingsFamily,
  mapSymbolFontText,
  mapWingdingsCodePoint,
  readableSymbol,
  wingdingsFallbackFamily,
  writtenSymbols,
} from './symbol-fonts'
import { resolveThemeFontSlot } from './theme-slots'

describe('the catalog', () => {
  it('finds a family by every spelling of its names', () => {
    // Case, padding, quotes and doubled spaces don't matter, and aliases count. A style word is
    // not stripped, so "Arial Bold" finds nothing.
    const names = ['arialMT', " 'Times New Roman' ", 'Courier  New', '微软雅黑', 'Arial Bold']
    expect(names.map((name) => findFontCatalogRow(name)?.family)).toEqual([
      'Arial',
      'Times New Roman',
      'Courier New',
      'Microsoft YaHei',
      undefined,
    ])
  })

  it('knows what tables say of a family by each of its names', () => {
    expect(['Gulim', '굴림', ' "굴림" ', 'Arial'].map((name) => standInFor(name)?.family)).toEqual([
      'Noto Sans KR',
      'Noto Sans KR',
      'Noto Sans KR',
      undefined,
    ])
  })

  it('gives every name to one family', () => {
    // The set gets smaller than the list as soon as two rows claim one name, or a row repeats its
    // own in another spelling; a lookup by key could then mean either.
    const keys = FontCompatibilityCatalog.flatMap(({ family, aliases = [] }) => [family, ...aliases])
    expect(new Set(keys.map(normalizeFontFamilyKey)).size).toBe(keys.length)
  })
})

describe('font stacks', () => {
  // "Exo 2" needs quotes because a CSS identifier can't start with a digit. A generic family is
  // added only where the list has none.
  it.each([
    ['Exo 2', "'Exo 2', sans-serif"],
    ["'Exo 2', Open Sans", "'Exo 2', Open Sans, sans-serif"],
    ['Times New Roman', 'Times New Roman, serif'],
    ['Arial, sans-serif', 'Arial, sans-serif'],
  ])('other programs get %s as %s', (families, shared) => expect(sharedFontFamily(families)).toBe(shared))

  // Each family is followed by its own fallbacks, then come those of the script, and the generic
  // family moves to the end, as "serif, Georgia" shows. Lists with a symbol font get no fallbacks,
  // since its codes would show as letters there. Signs such as `;` and `(` are escaped inside the
  // quotes, so a name can't end the declaration, while a plain `var(--font)` or `inherit` passes
  // unchanged.
  it.each([
    ['Calibri', 'latin', '"Calibri", "Carlito", "Noto Sans", "Further Letters", sans-serif'],
    [
      'Consolas, monospace',
      'latin',
      '"Consolas", "Cousine", "Liberation Mono", "Noto Sans Mono", "Further Letters", monospace',
    ],
    ['SimSun', 'hans', '"SimSun", "Noto Serif SC", "Further Letters", serif'],
    ['SimSun', 'latin', '"SimSun", "Noto Serif SC", "Noto Serif", "Further Letters", serif'],
    // A word of simplified and traditional letters has one look.
    [
      'Calibri, PMingLiU',
      'hant',
      '"Calibri", "Carlito", "PMingLiU", "Noto Serif TC", "Noto Serif SC", "Noto Sans TC", "Noto Sans SC", "Further Letters", sans-serif',
    ],
    ['Helvetica', 'latin', '"Helvetica", "Arial", "Liberation Sans", "Noto Sans", "Further Letters", sans-serif'],
    ['Foo', 'arab', '"Foo", "Noto Sans Arabic", "Further Letters", sans-serif'],
    ['Foo', 'unknown', '"Foo", "Further Letters", sans-serif'],
    ['Foo', 'math', '"Foo", "Noto Sans", "STIX Two Math", "Noto Sans Math", "Further Letters", sans-serif'],
    ['serif, Georgia', 'latin', '"Georgia", "Gelasio", "Noto Serif", "Further Letters", serif'],
    ['"A, B", -apple-system', 'unknown', '"A, B", -apple-system, "Further Letters", sans-serif'],
    ['Arial, "Wingdings 2"', 'latin', '"Arial", "Wingdings 2"'],
    [
      'x;background:url(//a.b)',
      'unknown',
      String.raw`"x\3b background\3a url\28 \2f \2f a.b\29 ", "Further Letters", sans-serif`,
    ],
    ["Wingdings, x';color:red", 'latin', String.raw`"Wingdings", "x\27 \3b color\3a red"`],
    ['var(--a);color:red', 'unknown', String.raw`"var\28 --a\29 \3b color\3a red", "Further Letters", sans-serif`],
    [String.raw`"A\26 B"`, 'unknown', String.raw`"A\26 B", "Further Letters", sans-serif`],
    ['var(--font)', 'latin', 'var(--font)'],
    ['inherit', 'latin', 'inherit'],
  ] as const)('%s for %s', (families, script, stack) => expect(expandFontFamilyStack(families, script)).toBe(stack))

  it('passes slots on as custom properties, and looks for missing ones there', () => {
    // The empty `ascii` slot gives no property at all, so a `var()` that refers to it goes on to
    // its fallback.
    expect(officeFontCustomProperties({ eastAsia: 'SimSun', ascii: '' })).toEqual({
      '--office-font-eastAsia': '"SimSun", "Noto Serif SC", "Noto Serif", "Further Letters", serif',
    })
    // Each `var()` holds the next slot as its fallback, beginning with the one for East Asian text
    // because the character is Chinese.
    const chain =
      'var(--office-font-eastAsia, var(--office-font-ascii, var(--office-font-hAnsi, var(--office-font-cs, inherit))))'
    const families = (...fonts: Parameters<typeof resolveRunFontsByScript>) =>
      resolveRunFontsByScript(...fonts).map((run) => run.family)
    expect(families('中')).toEqual([chain])
    // A font for `ascii` alone doesn't serve a Chinese character, so the chain stays; the family
    // in the third argument below does replace it.
    expect(families('中', { ascii: 'Arial' })).toEqual([chain])
    expect(families('中', undefined, 'SimSun')).toEqual(['"SimSun", "Noto Serif SC", "Further Letters", serif'])
  })
})

it('reads symbol fonts as Unicode', () => {
  // Plain characters and codes from U+F000 on are both mapped. What has no counterpart stays as it
  // is, here 中, U+F080 and U+F0F0.
  expect(mapSymbolFontText('a中0-\uF0B7\uF080\uF0F0\uF0FE')).toBe('α中0−•\uF080\uF0F0⎭')
  expect(mapWingdingsCodePoint("'Wingdings'", 0xf0fc)).toBe(0x2713)
  expect(mapWingdingsCodePoint('Arial', 0xfc)).toBeUndefined()
  expect(wingdingsFallbackFamily(0x271d)).toBe('Noto Sans Symbols')
  // Names match as a whole, not by their beginning: "Wingdings 4" is refused here, and "Symbola"
  // in the next line.
  expect(['Wingdings 2', 'webdings', 'Wingdings 4'].map(isWingdingsFamily)).toEqual([true, true, false])
  expect([undefined, 'SymbolMT', 'Symbola'].map(isSymbolFontFamily)).toEqual([false, true, false])
})

// The second value is the family that draws the character, chosen for each one: σ goes to Times
// New Roman, ℜ to Noto Sans Math. Nothing comes back for an unmapped code or an ordinary font.
it.each([
  ['Webdings', '4', ['⏵', 'Noto Sans Symbols 2']],
  ['Wingdings 2', '\uf050', ['🗸', 'Noto Sans Symbols 2']],
  ['Wingdings 3', '\uf07d', ['🞂', 'Noto Sans Symbols 2']],
  ['Wingdings', 'J', ['☺', 'Noto Sans Symbols']],
  ['Symbol', '\uf073', ['σ', 'Times New Roman']],
  ['Symbol', 'Â', ['ℜ', 'Noto Sans Math']],
  ['Symbol', '中', undefined],
  ['Symbol', '\uf080', undefined],
  ['Arial', 'a', undefined],
])('%s shows %j by %j', (family, character, shown) => {
  const symbol = readableSymbol(family, character)
  expect(symbol && [symbol.text, symbol.family]).toEqual(shown)
})

it('writes symbols in characters that most fonts have', () => {
  // The first two texts use different codes, 0xDF to 0xE2 and 0xE7 to 0xEA, yet end in the same
  // four plain arrows.
  const written = ['\uF0DF\uF0E0 \uF0E1\uF0E2', 'çèéê', '\uF0FC\uF0FE\uF0FD', 'l n'].map((text) =>
    writtenSymbols('Wingdings', text),
  )
  expect(written).toEqual(['←→ ↑↓', '←→↑↓', '✓☑☒', '● ■'])
  expect([writtenSymbols('Symbol', 'Þ m'), writtenSymbols('Arial', 'l')]).toEqual(['⇒ μ', undefined])
})

it('looks theme fonts up for a script', () => {
  // The minor fonts have no East Asian entry, so Japanese takes "Mincho" from the supplemental
  // ones, and simplified Chinese, which has none there, falls back to the Latin "Body".
  const theme = {
    major: { latin: 'Head' },
    minor: { latin: 'Body', complexScript: 'Complex', supplemental: { Jpan: 'Mincho', Arab: 'Naskh' } },
  }
  const family = (value: string, script?: 'jpan' | 'arab' | 'hans') => resolveThemeFontSlot(value, theme, script)
  expect([family('+mj-lt'), family('+MN-EA', 'jpan'), family('minorEastAsia', 'hans')]).toEqual([
    'Head',
    'Mincho',
    'Body',
  ])
  // The theme's own complex script font goes before the supplemental "Naskh". Unknown slots and
  // ordinary families come back unchanged.
  expect([family('minorBidi', 'arab'), family('+mn-xx'), family('Calibri')]).toEqual(['Complex', '+mn-xx', 'Calibri'])
  // `OfficeFontResolver` relies on this: a slot without a theme is nothing, which it answers as a
  // missing font.
  expect(resolveThemeFontSlot('+mn-lt', undefined)).toBeUndefined()
})

it('keeps each line height in one table', () => {
  const { primary, secondary } = fontLineHeightRatios
  // A key in both tables would have two heights.
  expect([...secondary.keys()].filter((key) => primary.has(key))).toEqual([])
  // Lookups use normalized keys, so a row written as "Arial" would never be found.
  expect([...primary.keys(), ...secondary.keys()].filter((key) => key !== normalizeFontFamilyKey(key))).toEqual([])
  expect(primary.get('宋体')).toBe(1.2972)
})
