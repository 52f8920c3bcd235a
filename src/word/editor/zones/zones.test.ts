/*
 * Checks the calculations behind zones without mounting an editor: nesting depth, the placing and
 * look of bands, the blocks of a section, and access by heading. Documents and zones are built by
 * hand with only the fields that these functions read. Ids are short and the expected values are
 * spelled out, so that a failure shows which rule broke.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type ParagraphBlock, type WordBlock } from '@/word/model'
import { separateZoneBands, zoneBandStyle } from './zone-bands'
import { accessByHeading, accessText } from './heading-access'
import { sectionBlockIds, zoneNestingDepths } from './zone-config'

test('zones within zones are one level deeper; equal ones aren’t', () => {
  const zone = (id: string, blockIds: readonly string[], span?: readonly [number, number]) => ({
    id,
    access: 'edit' as const,
    blockIds,
    ...(span && { textRange: { blockId: blockIds[0]!, start: span[0], end: span[1] } }),
  })
  const zones = [
    zone('all', ['a', 'b', 'c']),
    zone('same', ['a', 'b', 'c']),
    zone('part', ['b']),
    zone('words', ['b'], [2, 9]),
    zone('word', ['b'], [2, 5]),
    zone('across', ['c', 'd']),
  ]
  // "all" and "same" contain each other, so neither counts as lying around the other. A zone of
  // whole blocks spans its paragraph from 0 to infinity, which puts "words" inside "part";
  // "across" reaches into "d", which no other zone covers.
  expect([...zoneNestingDepths(zones)].map(([id, depth]) => `${id} ${depth}`)).toEqual([
    'all 0',
    'same 0',
    'part 1',
    'words 2',
    'word 3',
    'across 0',
  ])
})

// Numbers are top and bottom of the first band, then of the second. In the touching case the
// middle is 20.5 and the gap 2, which gives 18.5 and 22.5 instead of the padded 25 and 16.
test.each([
  ['far apart', [0, 20, 60, 80], [-5, 25, 55, 85]],
  ['close neighbours keep a gap between them', [0, 20, 24, 44], [-5, 20, 24, 49]],
  ['touching ones too', [0, 20, 21, 41], [-5, 18.5, 22.5, 46]],
  ['overlapping ones stay', [0, 20, 10, 30], [-5, 25, 5, 35]],
])('bands: %s', (_name, [a, b, c, d], expected) => {
  // The lower band goes in first, so the expected order also proves the sorting.
  const bands = separateZoneBands([
    { top: c!, bottom: d!, padding: 5 },
    { top: a!, bottom: b!, padding: 5 },
  ])
  expect(bands.flatMap(({ top, bottom }) => [top, bottom])).toEqual(expected)
})

test('the look of a zone follows the host, but for lengths that are none', () => {
  // At depth 1 the nested padding of 7 replaces the built-in 10, the negative radius becomes 0,
  // and the border width, which the theme leaves out, stays at 2.
  const theme = { base: { borderRadius: -3 }, access: { edit: { background: 'red' } }, nested: [{ padding: 7 }] }
  expect(zoneBandStyle('edit', 1, false, theme)).toMatchObject({
    background: 'red',
    borderRadius: 0,
    padding: 7,
    borderWidth: 2,
  })
})

test('a heading’s section takes tables whole', () => {
  const paragraph = (id: string) => ({ id, type: 'paragraph', format: {}, children: [] }) as unknown as ParagraphBlock
  const table = (id: string, ...ids: readonly string[]) =>
    ({
      id,
      type: 'table',
      rows: [{ id: `${id}r`, cells: [{ id: `${id}c`, blocks: ids.map(paragraph) }] }],
    }) as unknown as WordBlock
  // The heading "h2" stands in the middle of the table, between "x" and "y", so the table is where
  // one section ends and the next begins.
  const blocks = [paragraph('h1'), paragraph('p1'), table('t', 'x', 'h2', 'y'), paragraph('p2'), paragraph('h3')]
  const heading = (id: string, level = 0) => ({ id: `o-${id}`, blockId: id, level, text: id })
  const outline = [heading('h1'), heading('h2'), heading('h3', 1)]
  // Both sections therefore list "x", "h2" and "y". "h3" is one level deeper than "h2" and so
  // stays in its section.
  expect(sectionBlockIds({ blocks }, outline, 'o-h1')).toEqual(['h1', 'p1', 'x', 'h2', 'y'])
  expect(sectionBlockIds({ blocks }, outline, 'o-h2')).toEqual(['x', 'h2', 'y', 'p2', 'h3'])
  expect(sectionBlockIds({ blocks }, outline, 'o-none')).toEqual([])
})

test('headings say what a review allows below them', () => {
  const document = { ...createBlankDocument(''), blocks: ['a', 'b', 'c', 'd'].map((id) => createParagraph(id, 'text')) }
  const headings = [
    { id: 'A', blockId: 'a', level: 0 },
    { id: 'B', blockId: 'b', level: 1 },
    { id: 'D', blockId: 'd', level: 0 },
  ]
  // The ranges overlap on "b" and "c", where "suggest" outranks "comment"; "d" is in neither and
  // may only be read.
  const ranges = [
    { id: '1', access: 'comment', blockIds: ['a', 'b', 'c'] },
    { id: '2', access: 'suggest', blockIds: ['b', 'c'] },
  ] as const
  const found = accessByHeading(document, headings, { ranges, commentDeletion: 'reject' })
  // Stands in for the translations: it cuts the prefix off the key and appends the count, so the
  // result shows which keys were asked for.
  const tr = (key: string, { count = '' }: { count?: unknown } = {}) => `${key.slice('docx.zones.'.length)}${count}`
  expect([...found.values()].map((access) => accessText(access, tr as never))).toEqual([
    'mixed：edit · paragraphs2；comment · paragraph1',
    'edit',
    'readonly',
  ])
})
