import arimo from '@fontsource/arimo/unicode.json'
import caladea from '@fontsource/caladea/unicode.json'
import carlito from '@fontsource/carlito/unicode.json'
import cousine from '@fontsource/cousine/unicode.json'
import notoSans from '@fontsource/noto-sans/unicode.json'
import notoSansSc from '@fontsource/noto-sans-sc/unicode.json'
import notoSansSymbols from '@fontsource/noto-sans-symbols/unicode.json'
import notoSansSymbols2 from '@fontsource/noto-sans-symbols-2/unicode.json'
import notoSerif from '@fontsource/noto-serif/unicode.json'
import notoSerifSc from '@fontsource/noto-serif-sc/unicode.json'
import tinos from '@fontsource/tinos/unicode.json'

/** A file with some of a family's characters in one style. */
export interface OpenFontSlice {
  readonly family: string
  readonly weight: 400 | 700
  readonly style: 'normal' | 'italic'
  readonly unicodeRange: string
  readonly url: string
}

const families: readonly (readonly [family: string, folder: string, ranges: Readonly<Record<string, string>>])[] = [
  ['Arimo', 'arimo', arimo],
  ['Tinos', 'tinos', tinos],
  ['Cousine', 'cousine', cousine],
  ['Carlito', 'carlito', carlito],
  ['Caladea', 'caladea', caladea],
  ['Noto Sans', 'noto-sans', notoSans],
  ['Noto Serif', 'noto-serif', notoSerif],
  ['Noto Sans SC', 'noto-sans-sc', notoSansSc],
  ['Noto Serif SC', 'noto-serif-sc', notoSerifSc],
  ['Noto Sans Symbols', 'noto-sans-symbols', notoSansSymbols],
  ['Noto Sans Symbols 2', 'noto-sans-symbols-2', notoSansSymbols2],
  // Its one file holds far more than the package tells.
  ['Noto Sans Math', 'noto-sans-math', { latin: 'U+20-7E,U+A0-2BFF,U+1D400-1D7FF,U+1EE00-1EEFF' }],
]

const urls = import.meta.glob<string>(
  '/node_modules/@fontsource/{arimo,tinos,cousine,carlito,caladea,noto-sans,noto-serif,noto-sans-sc,noto-serif-sc,noto-sans-symbols,noto-sans-symbols-2,noto-sans-math}/files/*-{400,700}-{normal,italic}.woff',
  { eager: true, query: '?url&no-inline', import: 'default' },
)

/** The fonts that come with the application. The Chinese ones have no italics. */
export const openFontSlices: readonly OpenFontSlice[] = families.flatMap(([family, folder, ranges]) =>
  // The slice named last wins where two share a character, as in style sheets; the common letters come last.
  Object.entries(ranges).flatMap(([name, unicodeRange]) =>
    ([400, 700] as const).flatMap((weight) =>
      (['normal', 'italic'] as const).flatMap((style) => {
        const file = `${folder}-${name.replace(/[[\]]/g, '')}-${weight}-${style}.woff`
        const url = urls[`/node_modules/@fontsource/${folder}/files/${file}`]
        return url === undefined ? [] : [{ family, weight, style, unicodeRange, url }]
      }),
    ),
  ),
)
