/*
 * Exercises font lookup from single resolvers up to a whole editor session. Small fake hosts and
 * resolvers stand in for real font sources: they answer from a table, give a fixed answer or
 * throw, and the host also records which families it was asked for. Fonts are built in memory from
 * the characters they should hold, so coverage can be checked without font files. The last test
 * collects requirements from a document model and needs no resolver.
 */
import { describe, expect, it, vi } from 'vitest'
import { embeddingRights, fontOf, fontWith } from './font.fixture'
import { createLocalFontResolver, fontWeightFromStyleName, localFontEmbeddingPermission } from './local-fonts'
import { OfficeFontResolver } from './office-resolver'
import { createEmbeddedFontResolver, type EmbeddedFont } from './presentation-fonts'
import { collectFontRequirements } from './requirements'
import type { FontResolution, FontResolver, FontResolveRequest } from './resolution'
import { chainFontResolvers } from './resolver-chain'
import { EditorFontSession } from './session'

/** A host with these fonts; a name may end in the weight of a face, as "Arial 700". */
function hostWith(fonts: Readonly<Record<string, string>>): FontResolver & { readonly asked: string[] } {
  // Filled in the order of the calls, so tests can check how often a family was looked up.
  const asked: string[] = []
  return {
    asked,
    resolve: async ({ family, weight = 400 }: FontResolveRequest) => {
      asked.push(family)
      // Weight 400 is looked up by the bare name, any other with the weight behind it: Carlito at
      // 700 needs the entry "Carlito 700".
      const characters = fonts[weight === 400 ? family : `${family} ${weight}`]
      if (characters === undefined) return { requestedFamily: family, missing: true }
      return { requestedFamily: family, resolvedFamily: family, source: fontWith(characters), weight }
    },
  }
}

/**
 * The given fields come last and can override the requested family.
 */
const answer = (resolution: Partial<FontResolution>): FontResolver => ({
  resolve: async ({ family }) => ({ requestedFamily: family, ...resolution }),
})
const failing = (error: unknown): FontResolver => ({
  resolve: async () => {
    throw error
  },
})
const request = { format: 'docx', family: 'Calibri' } as const

describe('office fonts', () => {
  // Each call makes a new resolver and host, so no answer carries over between cases.
  const resolve = (fonts: Record<string, string>, more: Partial<FontResolveRequest> = {}) =>
    new OfficeFontResolver({ provider: hostWith(fonts) }).resolve({ ...request, ...more })

  it('prefers the family itself to its replacement', async () => {
    expect(await resolve({ Calibri: 'a', Carlito: 'a' })).toMatchObject({
      resolvedFamily: 'Calibri',
      substituted: false,
    })
    expect(await resolve({ Carlito: 'a' })).toMatchObject({
      resolvedFamily: 'Carlito',
      substituted: true,
      compatibility: 'EXACT_METRIC',
      coverage: 'known',
    })
    // Arial is on the host but must not be passed off as Calibri.
    expect(await resolve({ Arial: 'a' })).toMatchObject({ requestedFamily: 'Calibri', missing: true })
  })

  it('takes a font of the script for a family that nobody knows', async () => {
    const fonts = { 'Noto Sans': 'a', 'Noto Sans SC': 'a中文' }
    const family = async (characters: string) => (await resolve(fonts, { family: 'Brand', characters })).resolvedFamily
    // Both fonts have "a", so Latin text alone gets Noto Sans; the Chinese characters tip the
    // choice to Noto Sans SC.
    expect([await family('ab'), await family('a中文')]).toEqual(['Noto Sans', 'Noto Sans SC'])
  })

  it('draws the regular face bold rather than another font', async () => {
    // The host has Calibri only at 400 and Carlito only at 700. The family wins over the weight,
    // and the flag in the answer says that bold must be drawn synthetically.
    const bold = await resolve({ Calibri: 'a', 'Carlito 700': 'a' }, { weight: 700 })
    expect(bold).toMatchObject({ resolvedFamily: 'Calibri', weight: 400, originalStyleUnavailable: true })
  })

  it('finds faces for the characters that a font lacks', async () => {
    const { fallbackFonts } = await resolve(
      { Calibri: 'ab', 'Noto Sans SC': '中文', 'Noto Sans': 'ab文' },
      { characters: 'a 中文' },
    )
    // Calibri covers "a", and the space calls for no face. 中 is U+4E2D and 文 is U+6587; Noto Sans
    // SC has both, so Noto Sans isn't listed although it has 文 as well. The match also fixes the
    // length of the list at one.
    expect(fallbackFonts).toMatchObject([
      { resolvedFamily: 'Noto Sans SC', reason: 'GLYPH_FALLBACK', unicodeRange: 'U+4E2D,U+6587' },
    ])
  })

  it('never replaces symbol fonts', async () => {
    // The offered font does have the character "a", so only the rule for symbol fonts can explain
    // a missing answer.
    const symbols = await resolve({ 'Noto Sans Symbols': 'a' }, { family: 'Wingdings', characters: 'a' })
    expect(symbols).toMatchObject({ missing: true })
    expect(symbols.fallbackFonts).toBeUndefined()
  })

  it("uses the document's other names of a font, in exports only when allowed", async () => {
    // The key is "Brand" while the request says "brand", so the lookup has to ignore case.
    const previewAlternates = new Map([['Brand', ['Brand Sans']]])
    const ask = (allowExportAlternates: boolean) =>
      new OfficeFontResolver({
        provider: hostWith({ 'Brand Sans': 'a' }),
        previewAlternates,
        allowExportAlternates,
      }).resolve({ ...request, family: 'brand', purpose: 'export' })
    expect(await ask(true)).toMatchObject({ resolvedFamily: 'Brand Sans', substituted: true })
    expect(await ask(false)).toMatchObject({ missing: true })
  })

  it('cuts a text into what each face draws', async () => {
    const resolver = new OfficeFontResolver({ provider: hostWith({ Calibri: 'ab', 'Noto Sans SC': '中' }) })
    // Each space stays with the piece before it, which gives "a ", "中 " and "b" rather than pieces
    // of their own for the spaces.
    const pieces = await resolver.resolveText(request, 'a 中 b')
    expect(pieces.map(({ text, resolution }) => [text, resolution.resolvedFamily])).toEqual([
      ['a ', 'Calibri'],
      ['中 ', 'Noto Sans SC'],
      ['b', 'Calibri'],
    ])
  })

  it('asks the host once for the same font', async () => {
    const provider = hostWith({ Calibri: 'a' })
    const resolver = new OfficeFontResolver({ provider })
    await resolver.resolve(request)
    // The second spelling differs in case alone and must be answered without another call to the
    // host.
    await resolver.resolve({ ...request, family: 'CALIBRI' })
    expect(provider.asked).toEqual(['Calibri'])
  })
})

describe('chains', () => {
  // Differs from the requested Calibri in case, yet has to count as the family itself and beat a
  // substitute that was found earlier.
  const exact = answer({ resolvedFamily: 'calibri' })
  const substitute = answer({ resolvedFamily: 'Carlito' })
  const abort = new DOMException('stopped', 'AbortError')
  // The empty answer has neither a source nor a family, so normalizing marks it as missing. An
  // undefined member is filtered out, which leaves a chain with nobody to ask and its default
  // message.
  it.each([
    ['a later exact answer', [substitute, exact], { resolvedFamily: 'calibri' }],
    ['the first substitute', [substitute, answer({ resolvedFamily: 'Arimo' })], { resolvedFamily: 'Carlito' }],
    [
      'the last failure',
      [failing(new Error('first')), answer({ missing: true, message: 'last' })],
      { message: 'last' },
    ],
    ['a failure for an empty answer', [answer({})], { missing: true }],
    ['a failure without members', [undefined], { message: 'No font resolver could resolve Calibri.' }],
  ])('give %s', async (_, members, expected) => {
    expect(await chainFontResolvers(...members).resolve(request)).toMatchObject(expected)
  })

  it('end with an abort', async () => {
    // No signal is involved here: the error's name alone ends the chain, although the next member
    // has an exact answer.
    await expect(chainFontResolvers(failing(abort), exact).resolve(request)).rejects.toBe(abort)
    const signal = AbortSignal.abort()
    // The signal is aborted beforehand, so its own reason comes back before any member is asked.
    await expect(chainFontResolvers(exact).resolve({ ...request, signal })).rejects.toBe(signal.reason)
  })
})

describe('fonts of presentations', () => {
  const font = fontWith('a')
  // Forty zero bytes match no font container and lack the marker bytes of an EOT, so "odd" reaches
  // the last refusal.
  const parts: Record<string, Uint8Array> = { bold: font, odd: new Uint8Array(40), packed: new Uint8Array(90) }
  // Sets just the two bytes at offsets 34 and 35 that make the resolver try the EOT decoder. The
  // rest stays zero, so decoding fails.
  parts.packed!.set([0x4c, 0x50], 34)
  // The typeface has spaces around it, so each case also relies on names being trimmed before they
  // are compared. There is no host, so the deck's fonts answer alone.
  const ask = (faces: EmbeddedFont, more: Partial<FontResolveRequest> = {}) =>
    createEmbeddedFontResolver({
      properties: { presentation: { embeddedFonts: [{ typeface: ' Calibri ', ...faces }] } },
      // Answers without a promise, which the source allows; an unknown path gives undefined.
      loadPartBytes: (path) => parts[path],
    }).resolve({ ...request, ...more })

  it('take the nearest face of the family', async () => {
    const faces = { bold: { target: 'bold' }, italic: { target: 'odd' } }
    expect(await ask(faces)).toMatchObject({ source: font, format: 'ttf', fingerprint: 'pptx:bold' })
    // Bold italic is absent too; bold is tried next, so the italic face isn't reached.
    expect(await ask(faces, { weight: 700, style: 'italic' })).toMatchObject({ fingerprint: 'pptx:bold' })
  })

  // The external face points to a part that does exist, so the refusal must come from its target
  // mode. The path "none" has no part at all.
  it.each([
    [{ bold: { target: 'bold', targetMode: 'External' } }, 'The embedded font part is unavailable.'],
    [{ bold: { target: 'none' } }, 'The embedded font part is missing.'],
    [{ bold: { target: 'odd' } }, 'The embedded font uses a container the browser cannot load directly.'],
    [{ bold: { target: 'packed' } }, 'The embedded EOT could not be decoded.'],
  ])('%j: %s', async (faces, message) => {
    expect(await ask(faces)).toMatchObject({ missing: true, message })
  })
})

describe('fonts of the device', () => {
  // Names that contain a shorter one must not stop at it: "SemiBold" is 600 rather than 700, and
  // "UltraLight" 200 rather than 300. A name that gives no weight, such as "Italic", counts as
  // 400.
  it.each([
    ['SemiBold Italic', 600],
    ['Extra-Bold', 800],
    ['UltraLight', 200],
    ['Light', 300],
    ['Bold Condensed', 700],
    ['Medium', 500],
    ['Italic', 400],
  ])('%s weighs %d', (style, weight) => expect(fontWeightFromStyleName(style)).toBe(weight))

  it('are matched by slant and weight, read once, and heed their rights', async () => {
    // A mock, so that the number of reads can be counted.
    const bytes = vi.fn(async () => fontOf({ 'OS/2': embeddingRights(0x0302) }))
    const face = (style: string) => ({ family: 'Calibri', postscriptName: `Calibri-${style}`, style, bytes })
    const resolver = createLocalFontResolver([face('Bold Italic'), face('Bold'), face('Light')])
    // Bold Italic comes first in the list but has the wrong slant. Of the upright faces, Bold at
    // 700 is nearer to 600 than Light at 300.
    const ask = () => resolver.resolve({ ...request, weight: 600 })
    expect(await ask()).toMatchObject({
      postScriptName: 'Calibri-Bold',
      embeddingAllowed: false,
      message: 'The local font marks embedding as restricted.',
    })
    await ask()
    // Two requests were made, so the second must have used the bytes read for the first.
    expect(bytes).toHaveBeenCalledTimes(1)
    expect(localFontEmbeddingPermission(fontOf({ 'OS/2': embeddingRights(8) }))).toEqual({ allowed: true })
    // Without an OS/2 table nothing is known about the rights, so the result neither allows nor
    // forbids embedding.
    expect(localFontEmbeddingPermission(fontOf({ name: [0] }))).toEqual({})
  })
})

describe('a session', () => {
  it('resolves and registers each font once, and releases it in the end', async () => {
    const provider = hostWith({ Calibri: 'a' })
    const dispose = vi.fn()
    // Has no way to look up local fonts, so only the provider can supply faces.
    const registry = { register: vi.fn(async () => ({ family: 'Calibri', dispose })) }
    const session = new EditorFontSession({ format: 'pptx', resolver: provider, registry })
    // Four requirements make two fonts: the blank name is dropped, and "Calibri " is trimmed to
    // the first one.
    const fonts = [{ family: 'Calibri' }, { family: ' ' }, { family: 'Calibri ' }, { family: 'Foo' }]
    const [found, missing, ...rest] = await session.resolve(fonts)
    await session.resolve(fonts)
    expect([found?.registeredFamily, missing?.resolution.missing, rest]).toEqual(['Calibri', true, []])
    // The filter leaves out whatever was asked on behalf of Foo.
    expect(provider.asked.filter((family) => family === 'Calibri')).toHaveLength(1)
    // Foo has no face to register, and the second call reuses the entries of the first.
    expect(registry.register).toHaveBeenCalledTimes(1)
    session.dispose()
    // The session releases a handle in a promise callback, so the call comes shortly after dispose
    // returns.
    await vi.waitFor(() => expect(dispose).toHaveBeenCalledTimes(1))
    await expect(session.resolve(fonts)).rejects.toThrow('EditorFontSession has been disposed')
  })

  it('turns failures into missing fonts, and forgets what was aborted', async () => {
    // Borrows the throwing function of a failing resolver as a registry method; the cast is needed
    // because the types differ.
    const registry = { register: failing(new Error('refused')).resolve as never }
    const session = new EditorFontSession({ format: 'pptx', resolver: hostWith({ Calibri: 'a' }), registry })
    // The font itself was found; the refused registration is what makes it missing.
    expect(await session.resolve([{ family: 'Calibri' }])).toMatchObject([
      { resolution: { missing: true, message: 'refused' } },
    ])
    const signal = AbortSignal.abort()
    await expect(session.resolve([{ family: 'Arial' }], { signal })).rejects.toBe(signal.reason)
    // The abort is noticed before an entry is made, so there is nothing to find.
    expect(session.get({ family: 'Arial' })).toBeUndefined()
  })
})

it('collects the fonts of a document with their characters', () => {
  const shared = { fontFamily: 'Arial', text: 'a b' }
  const deck: Record<string, unknown> = {
    runs: [shared, { ...shared, bold: true, text: 'cd' }, { fontFamily: 'Wingdings', text: '\uF0FC' }],
    cell: { value: 'x', font: { family: 'Tinos', italic: true } },
  }
  // Makes the model contain itself; the walk has to end all the same.
  deck.self = deck
  const fonts = collectFontRequirements(deck, { defaultFamily: 'Calibri', maxCharactersPerFont: 1 })
  // With a limit of one, "a b" leaves "a" and "cd" leaves "c". The Wingdings character is listed
  // both as it stands and as the readable ✓ of another family. Tinos takes its "x" from the value
  // of the cell around it, and the default family comes last without characters.
  expect(fonts.map(({ family, weight, style, characters }) => [family, weight, style, characters])).toEqual([
    ['Arial', 400, 'normal', 'a'],
    ['Arial', 700, 'normal', 'c'],
    ['Wingdings', 400, 'normal', '\uF0FC'],
    ['Noto Sans Symbols 2', 400, 'normal', '✓'],
    ['Tinos', 400, 'italic', 'x'],
    ['Calibri', 400, 'normal', undefined],
  ])
})
