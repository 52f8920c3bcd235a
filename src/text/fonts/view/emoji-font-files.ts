/*
 * Turns the subset files of the emoji family, in weight 400 alone, into slices.
 */
import emoji from '@fontsource/noto-color-emoji/unicode.json'
import { fontSlices } from './font-slices'

/**
 * With the second pattern's file left out, a range named `emoji` would find no address and yield
 * no slice.
 */
const urls = import.meta.glob<string>(
  [
    '/node_modules/@fontsource/noto-color-emoji/files/*-400-normal.woff',
    '!/node_modules/@fontsource/noto-color-emoji/files/noto-color-emoji-emoji-400-normal.woff',
  ],
  { eager: true, query: '?url&no-inline', import: 'default' },
)

export const openFontSlices = fontSlices([['Noto Color Emoji', 'noto-color-emoji', emoji]], urls)
