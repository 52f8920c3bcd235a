/*
 * Builds the list of bundled faces for common documents. Character ranges and file addresses go
 * through `fontSlices`, and then one symbol family is split in two: its usual characters come from
 * a small file of their own, and the package's slices give those characters up. The large file is
 * thus needed only for rarer symbols. A family must stand both in `families` and in the braces of
 * the glob to get any slices.
 */
import archivoBlack from '@fontsource/archivo-black/unicode.json'
import arimo from '@fontsource/arimo/unicode.json'
import caladea from '@fontsource/caladea/unicode.json'
import carlito from '@fontsource/carlito/unicode.json'
import cousine from '@fontsource/cousine/unicode.json'
import gelasio from '@fontsource/gelasio/unicode.json'
import notoSans from '@fontsource/noto-sans/unicode.json'
import notoSansSc from '@fontsource/noto-sans-sc/unicode.json'
import notoSansSymbols from '@fontsource/noto-sans-symbols/unicode.json'
import notoSansSymbols2 from '@fontsource/noto-sans-symbols-2/unicode.json'
import notoSerif from '@fontsource/noto-serif/unicode.json'
import notoSerifSc from '@fontsource/noto-serif-sc/unicode.json'
import tinos from '@fontsource/tinos/unicode.json'
import { rangeWithout } from '@/text/fonts'
import { fontSlices, type OpenFontSlice } from './font-slices'
import { USUAL_SYMBOLS } from './usual-symbols'
import usualSymbolsUrl from './usual-symbols.woff?url&no-inline'

const families = [
  ['Arimo', 'arimo', arimo],
  ['Tinos', 'tinos', tinos],
  ['Cousine', 'cousine', cousine],
  ['Carlito', 'carlito', carlito],
  ['Caladea', 'caladea', caladea],
  ['Gelasio', 'gelasio', gelasio],
  ['Archivo Black', 'archivo-black', archivoBlack],
  ['Noto Sans', 'noto-sans', notoSans],
  ['Noto Serif', 'noto-serif', notoSerif],
  ['Noto Sans SC', 'noto-sans-sc', notoSansSc],
  ['Noto Serif SC', 'noto-serif-sc', notoSerifSc],
  ['Noto Sans Symbols', 'noto-sans-symbols', notoSansSymbols],
  ['Noto Sans Symbols 2', 'noto-sans-symbols-2', notoSansSymbols2],
  // Their one file holds far more than the package tells.
  ['STIX Two Math', 'stix-two-math', { latin: 'U+20-7E,U+A0-2BFF,U+1D400-1D7FF' }],
  ['Noto Sans Math', 'noto-sans-math', { latin: 'U+20-7E,U+A0-2BFF,U+1D400-1D7FF,U+1EE00-1EEFF' }],
] as const

/**
 * Only weights 400 and 700 are matched, so no slice from here has weight 900.
 */
const urls = import.meta.glob<string>(
  '/node_modules/@fontsource/{arimo,tinos,cousine,carlito,caladea,gelasio,archivo-black,noto-sans,noto-serif,noto-sans-sc,noto-serif-sc,noto-sans-symbols,noto-sans-symbols-2,noto-sans-math,stix-two-math}/files/*-{400,700}-{normal,italic}.woff',
  { eager: true, query: '?url&no-inline', import: 'default' },
)

const symbols = 'Noto Sans Symbols 2'
/**
 * Without this, both files would claim the usual symbols. Taking U+2702 out of U+2700-2704, for
 * example, leaves U+2700-2701,U+2703-2704. The ranges are parsed while the module loads, so a
 * malformed item in either would throw on import.
 */
const allSlices = fontSlices(families, urls).map((slice) =>
  slice.family === symbols ? { ...slice, unicodeRange: rangeWithout(slice.unicodeRange, USUAL_SYMBOLS) } : slice,
)

/** The fonts that most documents need. */
export const openFontSlices: readonly OpenFontSlice[] = [
  // Nearly all symbols stand in one large file, which most lists can do without.
  { family: symbols, weight: 400, style: 'normal', unicodeRange: USUAL_SYMBOLS, url: usualSymbolsUrl },
  ...allSlices,
]
