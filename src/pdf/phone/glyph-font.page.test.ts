/*
 * Checks what is found to write text on a page with: one font from `mobileGlyphFont` where a
 * single one suffices, several from `resolvePdfFonts` where none does, and drawings for emoji.
 * Coverage is mostly read from the character tables of the fonts themselves.
 */
import { expect, test } from 'vitest'
import { readSfntCmapCoverage } from '@/text/fonts'
import { resolvePdfFonts } from '../editing/default-font'
import { drawEmoji } from '../editing/emoji'
import { mobileGlyphFont } from './glyph-font'

test.each(['Ada 王小明', 'Łódź, Αθήνα, İstanbul', '王小明 Łódź Москва'])('one font writes all of %s', async (text) => {
  const { source } = await mobileGlyphFont.resolve({ format: 'pdf', family: 'Noto Sans', characters: text })
  const isShown = readSfntCmapCoverage(source as Uint8Array)!
  expect([...text].filter((character) => !isShown(character.codePointAt(0)!))).toEqual([])
})

test('names of all Europe look like the answers beside them', async () => {
  const answer = await mobileGlyphFont.resolve({ format: 'pdf', family: 'Noto Sans', characters: 'Zoë Brâncuși, Żak' })
  // Arimo comes from `plainFont`, which is asked first; the fetched font would answer as Noto Sans
  // SC.
  expect(answer.resolvedFamily).toBe('Arimo')
})

test('several fonts together write scripts that no single one has', async () => {
  const text = 'Łukasz 田中 שלום Київ สวัสดี सेवा'
  const shown = (await resolvePdfFonts(text, mobileGlyphFont)).map((font) => readSfntCmapCoverage(font)!)
  // Combining signs count as characters of their own, so the vowel signs of Thai and Hindi must be
  // covered as well.
  const lacking = [...text].filter((character) => !shown.some((isShown) => isShown(character.codePointAt(0)!)))
  expect(lacking).toEqual([])
})

test('emoji need no font: each comes as one picture in its colours, whatever is joined to it', async () => {
  const text = 'Thanks 👍🏽 👨‍👩‍👧 ❤️ © 2'
  expect(await resolvePdfFonts(text, mobileGlyphFont)).toEqual([])
  const pictures = await drawEmoji(text)
  // Unicode gives © and 2 the emoji property too, but they must stay ordinary text.
  expect(Object.keys(pictures)).toEqual(['👍🏽', '👨‍👩‍👧', '❤️'])
  const heart = await createImageBitmap(new Blob([pictures['❤️'] as BlobPart]))
  const context = new OffscreenCanvas(heart.width, heart.height).getContext('2d')!
  context.drawImage(heart, 0, 0)
  // A black or grey heart would have equal red and blue.
  const [red, , blue] = context.getImageData(heart.width / 2, heart.height / 2, 1, 1).data
  expect(red! - blue!).toBeGreaterThan(100)
})
