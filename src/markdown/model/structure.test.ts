/*
 * Compares reading by sections with parsing at once, and reading again after edits with a fresh
 * reading. The texts are joined from random blocks and are several times longer than the part read
 * at a time, so sections have to be cut in many places.
 */
import { expect, it } from 'vitest'
import { splitFrontMatter } from './front-matter'
import { readHeadings } from './headings'
import { createMarkdownParser } from './parser'
import { readMarkdownStructure, StructureReading } from './structure'

const blocks = [
  '# Heading',
  'A paragraph\nof two lines',
  'Title\n===',
  '- one\n\n- two\n  - three',
  '```\n# no heading\n\ncode\n```',
  '| a | b |\n|---|---|\n| 1 | 2 |',
  '[name]: https://example.com "one\ntwo"',
  '> quote\nlazy',
  '<div>\n\nhtml\n\n</div>',
  '    indented',
  '***',
]
const edits = ['', '\n', '```\n', '\n\n', '#', '- ', 'x', '===\n', '[late]: /a\n\n', '    ', '---\na: b\n---\n']

/** The same numbers in each run. */
function randomNumbers(seed: number) {
  // The product stays far below 2^53, so it is exact. Seed 3 first gives 144813, which modulo 11
  // picks block 9.
  return (limit: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % limit
  }
}

/** What is the same however the text is cut into sections. */
function essence({ headings, references, frontMatter }: ReturnType<typeof readMarkdownStructure>) {
  return { headings, names: Object.keys(references ?? {}).toSorted(), frontMatter }
}

it('reads in parts what the parser reads at once', () => {
  const random = randomNumbers(3)
  for (let round = 0; round < 20; round++) {
    let text = Array.from({ length: 900 }, () => blocks[random(blocks.length)]).join('\n\n')
    const start = random(text.length)
    text = text.slice(0, start) + edits[random(edits.length)] + text.slice(start + random(9))
    // The parser gets the body only, so its lines count from there; hence just level and text are
    // compared.
    const whole = readHeadings(createMarkdownParser().parse(splitFrontMatter(text)?.body ?? text, {}))
    const { headings } = readMarkdownStructure(text)
    expect(headings.map(({ text, level }) => `${level} ${text}`)).toEqual(
      whole.map(({ text, level }) => `${level} ${text}`),
    )
  }
})

it('reads the same after an edit as when it reads everything', () => {
  const random = randomNumbers(7)
  for (let round = 0; round < 20; round++) {
    const reading = new StructureReading()
    // Even rounds join with CRLF while the blocks keep their own line feeds, so an edit may also
    // part a pair.
    let text = Array.from({ length: 900 }, () => blocks[random(blocks.length)]).join(round % 2 ? '\n\n' : '\r\n\r\n')
    for (let edit = 0; edit < 12; edit++) {
      const start = random(text.length)
      text = text.slice(0, start) + edits[random(edits.length)] + text.slice(start + random(9))
      // Stops after a section with a chance of 1 in 15; the next loop must then finish the same
      // text from what was kept.
      for (const _ of reading.read(text)) if (random(15) === 0) break
      for (const _ of reading.read(text));
      const structure = reading.getStructure()
      expect(essence(structure)).toEqual(essence(readMarkdownStructure(text)))
      // Sections taken over from behind an edit must have been shifted by the change in length.
      expect(structure.sections.at(-1)?.end).toBe(text.length)
    }
  }
})

it('reads little after a small edit', () => {
  const text = Array.from({ length: 5000 }, (_, index) => `${blocks[index % 6]} ${index}`).join('\n\n')
  const reading = new StructureReading()
  for (const _ of reading.read(text));
  // May be a fraction, but both slices cut it down alike, so no character is lost or doubled.
  const middle = text.length / 2
  // Each yield stands for one section that was parsed; those taken over yield nothing.
  expect([...reading.read(`${text.slice(0, middle)}new${text.slice(middle)}`)].length).toBeLessThan(4)
})
