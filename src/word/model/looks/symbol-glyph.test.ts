/*
 * Checks how a single character in a symbol font becomes an ordinary one with a font to draw it,
 * first with the font taken from the effective format, then from the symbol run itself.
 */
import { expect, test } from 'vitest'
import type { TextFormat } from '../records/format'
import { resolveSymbolCharacter } from './symbol-glyph'

const all = (font: string) => ({ ascii: font, hAnsi: font, eastAsia: font, cs: font })

test.each<[string, TextFormat, string, [string, string] | undefined]>([
  ['a check mark', { fontSlots: all('Wingdings') }, '\uf0fc', ['✓', 'Noto Sans Symbols 2']],
  ['the same code in an ordinary font', { fontSlots: all('Arial') }, '\uf0fc', undefined],
  [
    'a symbol font in the East Asian slot only',
    { fontSlots: { ascii: 'Calibri', eastAsia: 'Wingdings 2' } },
    '\uf0a3',
    ['□', 'Noto Sans Symbols 2'],
  ],
  ['Greek by the font Symbol', { fontFamily: 'Symbol' }, 'a', ['α', 'Times New Roman']],
  ['an empty box', { fontFamily: 'Wingdings 2' }, '□', ['□', 'Noto Sans Symbols 2']],
  ['a space', { fontFamily: 'Wingdings' }, ' ', undefined],
  ['two characters', { fontFamily: 'Wingdings' }, 'll', undefined],
])('%s', (_, format, text, expected) => {
  const glyph = resolveSymbolCharacter({ format: {} }, format, text)
  // A missing glyph stays undefined here, so one comparison serves both outcomes.
  expect(glyph && [glyph.text, glyph.format.fontFamily]).toEqual(expected)
  // Slots left in the format would compete with the new `fontFamily`, as font lookup asks them
  // first.
  expect(glyph?.format.fontSlots).toBeUndefined()
})

test.each([
  ['Wingdings', '\uf0fc', '✓'],
  ['Symbol', '\uf073', 'σ'],
])('a symbol run names its font %s itself', (font, text, shown) => {
  // For this `sourceType` the run's own font is returned before the format is looked at, so Arial
  // below has no say.
  const run = { sourceType: 'symbol' as const, format: {}, __wordSymbolSource: { font, char: '' } }
  expect(resolveSymbolCharacter(run, { fontFamily: 'Arial' }, text)?.text).toBe(shown)
})
