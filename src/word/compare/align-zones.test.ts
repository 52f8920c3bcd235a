/*
 * Checks that alignZones carries a stretch of an older document to where its text now stands,
 * comparing status, text and paragraphs. The cases share one older document and differ in the zone
 * and the current version.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph } from '@/word/model'
import { alignZones } from './index'

const documentOf = (...texts: string[]) => ({
  ...createBlankDocument(''),
  blocks: texts.map((text, index) => createParagraph(`p${index}`, text)),
})
/**
 * The empty paragraphs count as places too, so 'The seller delivers.' is paragraph 3.
 */
const older = documentOf('Intro', 'The buyer pays within ten days.', '', 'The seller delivers.', '', 'The end')
/**
 * Paragraphs count from 0 and the end offset is exclusive: (1, 4, 1, 9) cuts 'buyer' out of 'The
 * buyer pays within ten days.'
 */
const zone = (paragraph: number, offset: number, last: number, end: number) => [
  { id: 'z', start: { paragraph, offset }, end: { paragraph: last, offset: end } },
]

test.each([
  ['unchanged', zone(1, 4, 1, 9), older, ['kept', 'buyer', 1, 1]],
  [
    'further down',
    zone(3, 0, 3, 20),
    documentOf('New', 'Intro', '', 'The seller delivers.'),
    ['kept', 'The seller delivers.', 3, 3],
  ],
  [
    'reworded',
    zone(1, 4, 1, 14),
    documentOf('Intro', 'The old buyer soon pays within ten days.'),
    ['changed', 'old buyer soon pays', 1, 1],
  ],
  [
    'with more in the middle',
    zone(1, 0, 3, 20),
    documentOf('Intro', 'The buyer pays within ten days.', '', 'Wholly different', 'The seller delivers.'),
    ['changed', 'The buyer pays within ten days.\n\nWholly different\nThe seller delivers.', 1, 4],
  ],
  ['gone', zone(3, 0, 3, 20), documentOf('Intro', 'The end'), ['lost', undefined, undefined, undefined]],
] as const)('a zone that is %s', (_, zones, current, expected) => {
  const [found] = alignZones(older, zones, current)
  expect([found!.status, found!.text, found!.span?.start.paragraph, found!.span?.end.paragraph]).toEqual(expected)
})
