import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type ParagraphBlock, type TextFormat } from '@/word/model'
import { createWordEmbeddedFontResolver } from './embedded-fonts'
import { WordFontUsage } from './font-usage'

const paragraph = (id: string, text: string, format: TextFormat): ParagraphBlock => ({
  ...createParagraph(id),
  children: [{ id: `${id}-t`, type: 'text', text, format }],
})

test('each face is asked for once, with the characters of its scripts', () => {
  const fontSlots = { ascii: 'Arial', hAnsi: 'Arial', eastAsia: 'SimSun' }
  const first = paragraph('a', 'aab 中文', { fontSlots })
  const document = {
    ...createBlankDocument('x'),
    blocks: [first, paragraph('b', 'b', { fontFamily: 'ARIAL', bold: true })],
  }
  const usage = new WordFontUsage()
  const faces = () =>
    usage
      .collect(document)
      .flatMap(({ family, weight, characters }) => (characters ? [`${family} ${weight} ${characters}`] : []))
  expect(faces().slice(0, 3)).toEqual(['Arial 400 ab', 'ARIAL 700 b', 'SimSun 400 中文'])
  expect([usage.hasNewCharacters('ab 中'), usage.hasNewCharacters('c')]).toEqual([false, true])
})

test.each([
  [400, 'normal', 'plain'],
  [700, 'italic', 'both'],
  [700, 'normal', 'plain'],
] as const)('an embedded font answers for %i %s with its %s face', async (weight, style, id) => {
  const fonts = [
    {
      name: 'Own',
      embedFontRefs: [
        { type: 'regular', id: 'plain', partPath: 'plain' },
        { type: 'boldItalic', id: 'both', partPath: 'both' },
      ],
    },
  ] as const
  const resolver = createWordEmbeddedFontResolver({ fonts, readFont: () => new Uint8Array(4) })
  const request = { format: 'docx', weight, style } as const
  expect(await resolver.resolve({ ...request, family: 'own' })).toMatchObject({ fingerprint: `word-embedded:${id}:` })
  expect(await resolver.resolve({ ...request, family: 'Other' })).toMatchObject({ missing: true })
})
