/*
 * Checks that matches in Markdown source fall on words that people can read. `findRanges` is tried
 * on picture data and link addresses, `withMarks` on the marks directly around a word. Results are
 * offsets into the source, so most checks cut or rebuild that source to show what a range covers.
 */
import { expect, it } from 'vitest'
import { findRanges } from '../model'
import { withMarks } from './find-source'

it.each([
  ['a **sea** b', '**sea**'],
  ['| ***sea*** |', '***sea***'],
  ['a `sea` b', '`sea`'],
  ['**the sea**', 'sea'],
  ['\\*sea\\*', 'sea'],
  ['* sea*', 'sea'],
])('in %s the word goes with the marks about it alone', (content, removed) => {
  const start = content.indexOf('sea')
  const range = withMarks(content, { start, end: start + 3 })
  expect(content.slice(range.start, range.end)).toBe(removed)
})

it('finds no words in what the letters of a picture happen to spell', () => {
  const picture = `![pond](data:image/png;base64,${'iVBOR'.repeat(50)}poNd${'AAAA'.repeat(50)})`
  // Offset 7 is the alt text: five characters of `Pond ` and two of `![`. The `poNd` inside the
  // data must give no start of its own.
  const starts = findRanges(`Pond ${picture} pond`, 'pond').map(({ start }) => start)
  expect(starts).toEqual([0, 7, picture.length + 6])
})

it('passes over a photo of many megabytes', () => {
  const photo = `![](data:image/png;base64,${'iVBORw0K'.repeat(2_000_000)})`
  for (const asRead of [false, true]) {
    expect(findRanges(`${photo} pond`, 'pond', { asRead })).toEqual([
      { start: photo.length + 1, end: photo.length + 5 },
    ])
  }
})

it.each([
  [
    'sea [the sea](https://sea.example/sea_(big) "Sea") ![sea](sea.png) sea',
    'SEA [the SEA](https://sea.example/sea_(big) "SEA") ![SEA](sea.png) SEA',
  ],
  [
    '`[a](sea)` [b](sea)\n```\n[a](sea)\n```\n[c]: <sea b> sea\n[c](sea',
    '`[a](SEA)` [b](sea)\n```\n[a](SEA)\n```\n[c]: <sea b> SEA\n[c](sea',
  ],
])('addresses are not found in the text as it reads: %s', (source, expected) => {
  const found = findRanges(source, 'sea', { asRead: true })
  // Replacing from the last range to the first keeps the offsets of the earlier ones valid.
  expect(found.reduceRight((text, { start, end }) => `${text.slice(0, start)}SEA${text.slice(end)}`, source)).toBe(
    expected,
  )
})
