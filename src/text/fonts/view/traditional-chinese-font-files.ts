/*
 * Joins the character ranges of two Traditional Chinese families with the addresses of their
 * regular and bold WOFF files into one list of slices.
 */
import notoSans from '@fontsource/noto-sans-tc/unicode.json'
import notoSerif from '@fontsource/noto-serif-tc/unicode.json'
import { fontSlices } from './font-slices'

const urls = import.meta.glob<string>('/node_modules/@fontsource/noto-{sans,serif}-tc/files/*-{400,700}-normal.woff', {
  eager: true,
  query: '?url&no-inline',
  import: 'default',
})

export const openFontSlices = fontSlices(
  [
    ['Noto Sans TC', 'noto-sans-tc', notoSans],
    ['Noto Serif TC', 'noto-serif-tc', notoSerif],
  ],
  urls,
)
