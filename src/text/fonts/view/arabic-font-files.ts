/*
 * Gives the slices of two Arabic families in weights 400 and 700. Only each package's `arabic`
 * range is passed on, matching the one subset that the glob takes in.
 */
import naskh from '@fontsource/noto-naskh-arabic/unicode.json'
import sans from '@fontsource/noto-sans-arabic/unicode.json'
import { fontSlices } from './font-slices'

const urls = import.meta.glob<string>(
  '/node_modules/@fontsource/noto-{sans,naskh}-arabic/files/*-arabic-arabic-{400,700}-normal.woff',
  { eager: true, query: '?url&no-inline', import: 'default' },
)

export const openFontSlices = fontSlices(
  [
    ['Noto Sans Arabic', 'noto-sans-arabic', { arabic: sans.arabic }],
    ['Noto Naskh Arabic', 'noto-naskh-arabic', { arabic: naskh.arabic }],
  ],
  urls,
)
