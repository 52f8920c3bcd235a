/*
 * Renders small plans to PDF, loads the result again and checks what stands in it. Most checks
 * search the unpacked streams as text, so they depend on how operators, character maps and
 * metadata are spelled, while the links are read as objects. Real font files are read once, when
 * the module loads, and a resolver hands them out by family name. Any other family counts as
 * missing, which one of the tests makes use of.
 */
import { PDFDict, PDFDocument, PDFName, PDFRawStream, PDFString } from '@cantoo/pdf-lib'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { inflateSync } from 'node:zlib'
import { expect, it } from 'vitest'
import { type FontResolver, woffToSfnt } from '@/text/fonts'
import type { PageItem } from '../plan'
import { renderPagesToPdf } from './render-pages'

const fileOf = (name: string) => createRequire(import.meta.url).resolve(`@fontsource/${name}-400-normal.woff`)
const sources = new Map(
  Object.entries({
    Carlito: 'carlito/files/carlito-latin',
    'Noto Sans Arabic': 'noto-sans-arabic/files/noto-sans-arabic-arabic',
  }).map(([family, name]) => [family, woffToSfnt(readFileSync(fileOf(name)))]),
)
const fontResolver: FontResolver = {
  resolve: async ({ family }) => {
    const source = sources.get(family)
    return { requestedFamily: family, ...(source ? { source, embeddingAllowed: true } : { missing: true }) }
  },
}

const text = (value: string, more = {}): PageItem => ({
  kind: 'text',
  text: value,
  x: 40,
  baseline: 60,
  width: 100,
  fontFamily: 'Carlito',
  fontSize: 12,
  fontWeight: 400,
  fontStyle: 'normal',
  color: '#102030',
  opacity: 1,
  ...more,
})
/**
 * The ampersand in the title is there on purpose: the archive test looks for its escaped form in
 * the metadata.
 */
const planOf = (...items: PageItem[]) => ({ title: 'Quay & ships', pages: [{ width: 300, height: 200, items }] })

/** What is drawn on all pages, as the file has it. */
async function drawnIn(blob: Blob): Promise<string> {
  const file = await PDFDocument.load(await blob.arrayBuffer(), { updateMetadata: false })
  const streams = file.context.enumerateIndirectObjects().flatMap(([, object]) => {
    // Skips embedded font programs, which carry `/Length1`. The plain `/Length` of other streams
    // has a space before its number and doesn't match.
    if (!(object instanceof PDFRawStream) || object.dict.toString().includes('/Length1')) return []
    const isPacked = object.dict.toString().includes('/FlateDecode')
    // Latin-1 turns every byte into one character, so binary data can't upset the searches.
    return [Buffer.from(isPacked ? inflateSync(object.contents) : object.contents).toString('latin1')]
  })
  return streams.join('\n')
}

it('says what drawn letters stand for, and draws boxes to tick', async () => {
  const { blob, diagnostics } = await renderPagesToPdf(planOf(text('five\u{2011}six ☑')), { fontResolver })
  const drawn = await drawnIn(blob)
  // U+2011 is the hyphen that doesn't break, written as UTF-16 with its byte order mark FEFF. The
  // box to tick shows as a rectangle that is stroked.
  expect(drawn).toMatch(/\/ActualText <FEFF2011>/)
  expect(drawn).toMatch(/ re\nS\n/)
  expect(diagnostics).toEqual([])
})

it.each([
  ['dots', 'بيت', ['062A', '064A', '0628']],
  ['vowels', 'مجانًا', ['0627', '064B0646', '0627', '062C', '0645']],
])('writes Arabic words as letters that follow one another, their %s beside them', async (_, word, letters) => {
  const { blob } = await renderPagesToPdf(planOf(text(word, { fontFamily: 'Noto Sans Arabic' })), { fontResolver })
  const drawn = await drawnIn(blob)
  // Reads the character maps of the fonts, from glyph code to Unicode. The expected letters stand
  // in reverse, because Arabic glyphs are written from left to right: the last letter of the word
  // comes first. `064B0646` is a single glyph code that stands for a vowel sign and its letter.
  const meanings = new Map(Array.from(drawn.matchAll(/^<(\w{4})> <(\w+)>$/gm), ([, code, meaning]) => [code, meaning]))
  const [words, behind] = drawn.match(/BT([^]*?)ET([^]*)/)!.slice(1) as [string, string]
  expect(Array.from(words.matchAll(/<(\w{4})> Tj/g), ([, code]) => meanings.get(code))).toEqual(letters)
  expect(words).not.toContain('BDC')
  // The marks follow after the text object, as outlines with a state and matrix of their own, and
  // so don't part the letters.
  expect(behind).toMatch(/^\s*q\n.* cm\n.* m\n/)
})

it('rather fails than replaces letters in files for archives', async () => {
  const archive = { fontResolver, conformance: 'pdfa-2b' } as const
  const { blob } = await renderPagesToPdf(planOf(text('Quay')), archive)
  expect(await drawnIn(blob)).toContain('Quay &amp; ships')
  await expect(renderPagesToPdf(planOf(text('港')), archive)).rejects.toThrow(
    'PDF/A-2b: Carlito has no glyph for U+6E2F.',
  )
  await expect(renderPagesToPdf(planOf(text('Quay', { fontFamily: 'Gone' })), archive)).rejects.toThrow('PDF/A-2b')
  // Nine zero bytes are no PNG. The archive export has to reject them, while the ordinary one goes
  // on and reports the image.
  const broken: PageItem = {
    kind: 'image',
    x: 0,
    top: 0,
    width: 9,
    height: 9,
    opacity: 1,
    mimeType: 'image/png',
    bytes: new Uint8Array(9),
  }
  await expect(renderPagesToPdf(planOf(broken), archive)).rejects.toThrow()
  expect((await renderPagesToPdf(planOf(broken), { fontResolver })).diagnostics).toMatchObject([{ kind: 'image' }])
})

it('writes the addresses of links as they are, whatever brackets they have', async () => {
  const addresses = [
    'https://example.org/x)/S/JavaScript/JS(app.alert(1)',
    'https://example.org/a_(b',
    String.raw`mailto:a\b)@example.org`,
  ]
  const links = addresses.map((target) => ({ x: 0, top: 0, width: 9, height: 9, target }))
  const plan = { title: '', pages: [{ width: 300, height: 200, items: [], links }] }
  const { blob } = await renderPagesToPdf(plan, { fontResolver })
  const file = await PDFDocument.load(await blob.arrayBuffer())
  const actions = file.getPage(0).node.Annots()!.asArray()
  const written = actions.map((entry) => file.context.lookup(entry, PDFDict).lookup(PDFName.of('A'), PDFDict))
  expect(written.map((action) => action.lookup(PDFName.of('URI'), PDFString).decodeText())).toEqual(addresses)
  // The three keys are Type, S and URI. If a bracket ended the text early, the rest of the first
  // address would be read as further entries.
  expect(written.map((action) => action.keys().length)).toEqual([3, 3, 3])
})
