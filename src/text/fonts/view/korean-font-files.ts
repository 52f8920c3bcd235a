/*
 * Builds the slices of a sans-serif and a serif Korean family in weights 400 and 700; no file of
 * weight 900 is matched.
 */
import notoSans from '@fontsource/noto-sans-kr/unicode.json'
import notoSerif from '@fontsource/noto-serif-kr/unicode.json'
import { fontSlices } from './font-slices'

const urls = import.meta.glob<string>('/node_modules/@fontsource/noto-{sans,serif}-kr/files/*-{400,700}-normal.woff', {
  eager: true,
  query: '?url&no-inline',
  import: 'default',
})

export const openFontSlices = fontSlices(
  [
    ['Noto Sans KR', 'noto-sans-kr', notoSans],
    ['Noto Serif KR', 'noto-serif-kr', notoSerif],
  ],
  urls,
)
