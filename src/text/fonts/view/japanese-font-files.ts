/*
 * Builds the slices of a sans-serif and a serif Japanese family. Weight 900 exists for the
 * sans-serif alone, as the second pattern of the glob matches no serif file.
 */
import notoSans from '@fontsource/noto-sans-jp/unicode.json'
import notoSerif from '@fontsource/noto-serif-jp/unicode.json'
import { fontSlices } from './font-slices'

/** Titles often stand in a heavy sans-serif face. */
const urls = import.meta.glob<string>(
  [
    '/node_modules/@fontsource/noto-{sans,serif}-jp/files/*-{400,700}-normal.woff',
    '/node_modules/@fontsource/noto-sans-jp/files/*-900-normal.woff',
  ],
  { eager: true, query: '?url&no-inline', import: 'default' },
)

export const openFontSlices = fontSlices(
  [
    ['Noto Sans JP', 'noto-sans-jp', notoSans],
    ['Noto Serif JP', 'noto-serif-jp', notoSerif],
  ],
  urls,
)
