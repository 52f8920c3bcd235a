/*
 * Checks how a document's fonts are collected, found among embedded ones and replaced for single
 * ideographs. Documents are built in memory and resolvers are stubs that answer at once, so no
 * font file is loaded. The last test runs the whole way from a resolver's answer through the
 * lookup to the runs that layout makes.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type ParagraphBlock, type TextFormat } from '@/word/model'
import type { FontResolution } from '@/text/fonts'
import { fontRuns, withFontLineMetrics } from '@/word/layout'
import { alternateLookup, findAlternates } from './alternate-faces'
import { createWordEmbeddedFontResolver } from './embedded-fonts'
import { WordFontUsage } from './font-usage'

const paragraph = (id: string, text: string, format: TextFormat): ParagraphBlock => ({
  ...createParagraph(id),
  children: [{ id: `${id}-t`, type: 'text', text, format }],
})

test('each face is asked for once, with the characters of its scripts', () => {
  // One run names two fonts by script, so its text has to be split between Arial and SimSun.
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
  // The repeated "a" and the space are gone. Families are compared without case, but weight is
  // part of the key, so the bold "ARIAL" stays a face of its own and keeps its spelling.
  expect(faces().slice(0, 3)).toEqual(['Arial 400 ab', 'ARIAL 700 b', 'SimSun 400 中文'])
  // This has to follow a collection, which stores the characters to compare with. The space
  // doesn't count as new.
  expect([usage.hasNewCharacters('ab 中'), usage.hasNewCharacters('c')]).toEqual([false, true])
})

test('fonts are asked for what charts and symbols show in them', () => {
  const series = [{ name: 'Märkte', values: [1], dataLabels: { textStyle: { fontFamily: 'Georgia' } } }]
  // The chart brings no theme fonts of its own, so "+mj-lt" stays as it is until the document's
  // major font, Cambria, takes its place.
  const data = { drawing: { title: 'Überblick', titleStyle: { fontFamily: '+mj-lt', bold: true }, series } }
  const chart = { id: 'c', type: 'inlineDrawing', elements: [], advancedObject: { kind: 'chart', data } } as const
  const style = { title: { fontFamily: 'Verdana' } }
  const extendedChart = { layout: 'funnel', categories: ['Köln'], style }
  const picture = { id: 'p', type: 'inlinePicture', extendedChart } as const
  // Both codes lie in the private use area, where the font alone decides what they show; readable
  // signs are expected in their place.
  const signs = paragraph('a', '\uf0fc \uf0fb', { fontFamily: 'Wingdings' })
  const document = {
    ...createBlankDocument('x'),
    themeFonts: { major: 'Cambria' },
    blocks: [{ ...signs, children: [...signs.children, chart, picture] }],
  }
  const fonts = new WordFontUsage().collect(document)
  const shows = (family: string, weight: number, characters: string) =>
    fonts.some((one) => one.family === family && one.weight === weight && one.characters?.includes(characters))
  // Each of a chart's fonts is asked for all of its texts: Georgia is named for data labels only,
  // yet must have the "ä" of the series name.
  expect([shows('Cambria', 700, 'Ü'), shows('Georgia', 400, 'ä'), shows('Verdana', 400, 'ö')]).not.toContain(false)
  expect(fonts.find(({ characters }) => characters?.includes('✓'))?.characters).toBe('✓🗶')
  expect(fonts.filter(({ family }) => family.startsWith('+'))).toEqual([])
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
  // The third case has no bold face to find and falls back to the regular one.
  const resolver = createWordEmbeddedFontResolver({ fonts, readFont: () => new Uint8Array(4) })
  const request = { format: 'docx', weight, style } as const
  // "own" finds "Own", and the fingerprint ends in a colon because the references have no key.
  expect(await resolver.resolve({ ...request, family: 'own' })).toMatchObject({ fingerprint: `word-embedded:${id}:` })
  expect(await resolver.resolve({ ...request, family: 'Other' })).toMatchObject({ missing: true })
})

/**
 * By default an answer that passes as an exact face at weight 400, upright; each case spoils one
 * thing through `more`.
 */
const faceWith = (resolvedFamily: string, characters: string, more?: Partial<FontResolution>): FontResolution => ({
  requestedFamily: 'MS Gothic',
  resolvedFamily,
  source: new Uint8Array(4),
  fingerprint: resolvedFamily,
  substituted: false,
  coverage: 'known',
  reason: 'GLYPH_FALLBACK',
  // Glyphs are known for certain: true for the listed characters, false for any other.
  hasGlyph: (codePoint) => characters.includes(String.fromCodePoint(codePoint)),
  ...more,
})

// An alternate needs exactly one candidate. Batang denies having 门 and drops out, which leaves
// SimSun; with KaiTi claiming it too, nothing is chosen. In the last case SimSun has the glyph,
// but 门 is U+95E8, far outside U+20-7F.
test.each<[name: string, others: readonly FontResolution[], families: readonly string[]]>([
  ['of the one face that has them', [faceWith('SimSun', '门'), faceWith('Batang', '國')], ['MS Gothic', 'SimSun']],
  ['of none when two have them', [faceWith('SimSun', '门'), faceWith('KaiTi', '门')], ['MS Gothic']],
  ['of none when it is only like another', [faceWith('SimSun', '门', { substituted: true })], ['MS Gothic']],
  ['of none outside its range', [faceWith('SimSun', '门', { unicodeRange: 'U+20-7F' })], ['MS Gothic']],
])('ideographs that a face lacks take the font %s', async (_, fallbackFonts, families) => {
  const asked: unknown[] = []
  const face = { family: 'MS Gothic', weight: 400, style: 'normal', purpose: 'measure', characters: '日门' } as const
  const resolve = async (request: { readonly purpose?: string }) => {
    asked.push(request.purpose)
    // The font asked for has only 日, so 门 is the one to look for. Without the reason "EXACT" the
    // search would end before any fallback is looked at.
    return faceWith('MS Gothic', '日', { reason: 'EXACT', fallbackFonts })
  }
  const alternate = alternateLookup(await findAlternates({ resolve }, face))
  // Without alternates the lookup is undefined and the property is left out. The function itself
  // gives no line heights, as only the choice of family matters here.
  const metrics = Object.assign(() => undefined, alternate && { alternate })
  const runs = withFontLineMetrics(metrics, () => fontRuns('日门', { fontFamily: 'MS Gothic', language: 'ja' }, {}))
  expect(runs.map(({ family }) => family)).toEqual(families)
  // Splitting runs must lose no text, and one request, with the face's own purpose, serves both
  // characters.
  expect([runs.map(({ text }) => text).join(''), asked]).toEqual(['日门', ['measure']])
})
