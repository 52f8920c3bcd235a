import { expect, test } from 'vitest'
import { readSfntCmapCoverage } from '@/text/fonts'
import { mobileGlyphFont } from './glyph-font'

test.each(['Ada 王小明', 'Łódź, Αθήνα, İstanbul', '王小明 Łódź Москва'])('one font writes all of %s', async (text) => {
  const { source } = await mobileGlyphFont.resolve({ format: 'pdf', family: 'Noto Sans', characters: text })
  const isShown = readSfntCmapCoverage(source as Uint8Array)!
  expect([...text].filter((character) => !isShown(character.codePointAt(0)!))).toEqual([])
})
