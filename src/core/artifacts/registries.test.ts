/*
 * Pins down which format or converter is chosen for an input, when the choice is refused, and
 * which registrations clash. Two factories build plugins and converters from little more than an
 * id. The tests of a block share its registry, so a plugin or converter that one of them registers
 * stays there for the tests after it.
 */
import { describe, expect, it } from 'vitest'
import { ConverterRegistry, toBytesConversionInput, type ArtifactConverter } from './converter-registry'
import { ArtifactFormatRegistry, type ArtifactPlugin } from './format-registry'
import type { ArtifactSession } from './session'

const plugin = (id: string, extensions: string[], options: Partial<ArtifactPlugin> = {}): ArtifactPlugin => ({
  manifest: { id, label: id, extensions, mimeTypes: [`application/${id.trim()}`], capabilities: {} },
  // The tests choose plugins without opening anything, so an empty object is enough.
  open: async () => ({}) as never,
  ...options,
})

/**
 * Derives both formats from the id: "tsv-to-xlsx" reads tsv and writes xlsx. The `extensions`
 * option replaces those of the source only, and the remaining options override the manifest.
 */
const converter = (
  id: string,
  options: Partial<ArtifactConverter['manifest']> & { canConvert?: boolean; extensions?: string[] } = {},
): ArtifactConverter => {
  const [source, target] = id.trim().split('-to-') as [string, string]
  const { canConvert, extensions = [source], ...manifest } = options
  return {
    manifest: {
      id,
      label: id,
      source: { format: source, extensions, mimeTypes: [] },
      target: { format: target, extensions: [target], mimeTypes: [] },
      accepts: 'bytes',
      environment: 'headless',
      lossiness: 'lossy',
      ...manifest,
    },
    // The blob spells out the converter's id and the kind of input it got, as in "tsv-to-xlsx
    // bytes", so a test can read from the output what ran.
    convert: async (input) => new Blob([`${id} ${input.kind}`]),
    ...(canConvert !== undefined && { canConvert: () => canConvert }),
  }
}

const bytes = (fileName: string, more = {}) => ({ kind: 'bytes' as const, blob: new Blob(['x']), fileName, ...more })

describe('formats', () => {
  // The padded, upper-case id and the extension with a dot must come out normalized: the tests
  // below expect "docx". For the source "both", the plugins a and c each say yes.
  const formats = new ArtifactFormatRegistry([
    plugin(' DOCX ', ['.Docx']),
    plugin('a', ['a', 'b'], { canOpen: ({ source }) => source === 'both' || source === 'a' }),
    plugin('c', ['c'], { canOpen: ({ source }) => source === 'both' }),
  ])

  // In the third row no plugin claims .zip, so `canOpen` decides. In the last row the extension .c
  // wins, although plugin a would accept the source.
  it.each([
    [{ fileName: 'Report.DOCX' }, 'docx'],
    [{ mimeType: 'application/DOCX; charset=utf-8' }, 'docx'],
    [{ fileName: 'unknown.zip', source: 'a' }, 'a'],
    [{ fileName: 'x.c', source: 'a' }, 'c'],
  ])('opens %j as %s', async (request, id) => expect((await formats.resolve(request)).manifest.id).toBe(id))

  // In the second row the extension speaks for a and the MIME type for c; neither outranks the
  // other, so the request is refused.
  it.each([
    [{ source: 'both' }, 'Artifact format is ambiguous between: a, c.'],
    [{ fileName: 'x.a', mimeType: 'application/c' }, 'Artifact format is ambiguous between: a, c.'],
    [{ fileName: 'x.zip' }, 'No registered artifact format can open x.zip.'],
    [{}, 'No registered artifact format can open this input.'],
  ])('refuses %j', async (request, message) => expect(formats.resolve(request)).rejects.toThrow(message))

  it('keeps ids and extensions apart, and takes formats back once', () => {
    expect(() => formats.register(plugin('Docx', []))).toThrow('Artifact format docx is already registered.')
    // "B" clashes with the "b" of plugin a, because case does not count in extensions.
    expect(() => formats.register(plugin('d', ['B']))).toThrow('Artifact formats a and d claim the same extension.')
    const unregister = formats.register(plugin('e', ['e']))
    unregister()
    formats.register(plugin('e', ['e']))
    // Called a second time, the old function must leave alone the plugin that has since been
    // registered under the same id.
    unregister()
    expect(formats.get(' E ')?.manifest.extensions).toEqual(['e'])
  })
})

describe('converters', () => {
  // Two converters claim .pic, and only their `canConvert` answers tell them apart.
  const converters = new ConverterRegistry([
    converter('tsv-to-xlsx', { extensions: ['tsv', 'tab'] }),
    converter('bmp-to-image', { extensions: ['pic'], canConvert: false }),
    converter('gif-to-image', { extensions: ['pic'], canConvert: true }),
    converter('docx-to-pdf', { accepts: 'session', environment: 'dom' }),
  ])

  it('finds the import for a file', async () => {
    const idFor = async (fileName: string, openable?: (format: string) => boolean) =>
      (await converters.resolveImport({ source: new Uint8Array(1), fileName }, { openable }))?.manifest.id
    expect(await idFor('Data.TSV')).toBe('tsv-to-xlsx')
    expect(await idFor('a.pic')).toBe('gif-to-image')
    // No converter claims .zip, so the answer is undefined rather than an error, even though xlsx
    // could be opened.
    expect(await idFor('a.zip', (format) => format === 'xlsx')).toBeUndefined()
    // One refusal does not settle the choice: b-to-y has no `canConvert`, so no converter has said
    // yes and both are named as candidates.
    const undecided = new ConverterRegistry([
      converter('a-to-x', { extensions: ['z'], canConvert: false }),
      converter('b-to-y', { extensions: ['z'] }),
    ])
    await expect(undecided.resolveImport({ source: new Blob(), fileName: 'f.z' })).rejects.toThrow(
      'Import conversion is ambiguous between: a-to-x, b-to-y.',
    )
  })

  it('converts files and sessions', async () => {
    const text = async (blob: Promise<Blob>) => (await blob).text()
    const session = (format: string) =>
      ({ format, export: async () => new Blob(['own']) }) as unknown as ArtifactSession
    expect(await text(converters.convert(bytes('d.tab'), ' XLSX '))).toBe('tsv-to-xlsx bytes')
    // This converter accepts bytes, so the session reaches it as bytes. The docx converter below
    // accepts sessions and receives one.
    expect(await text(converters.convert({ kind: 'session', session: session('tsv') }, 'xlsx'))).toBe(
      'tsv-to-xlsx bytes',
    )
    expect(await text(converters.convert({ kind: 'session', session: session('docx') }, 'pdf'))).toBe(
      'docx-to-pdf session',
    )
    await expect(converters.convert({ kind: 'session', session: session('epub') }, 'pdf')).rejects.toThrow(
      'No registered converter turns epub into pdf.',
    )
  })

  // In the last row the given source format takes the place of the file name in the message, in
  // lower case.
  it.each([
    [bytes('a.docx'), 'pdf', 'Converter docx-to-pdf requires an open artifact session.'],
    [bytes('a.zip'), 'xlsx', 'No registered converter turns a.zip into xlsx.'],
    [bytes('a.zip', { sourceFormat: 'Epub' }), 'xlsx', 'No registered converter turns epub into xlsx.'],
  ])('refuses %#', async (input, target, message) => expect(converters.convert(input, target)).rejects.toThrow(message))

  it('offers without a page only what runs without one', async () => {
    // The environment given here is the registry's default; a single call can ask for another, as
    // the one with "dom" does.
    const headless = new ConverterRegistry(converters.list(), { environment: 'headless' })
    expect(headless.listTargets('docx')).toEqual([])
    expect(headless.listTargets('DOCX', { environment: 'dom' })).toHaveLength(1)
    // Bytes would be refused by this converter too, but the environment is what gets reported.
    await expect(headless.convert(bytes('a.docx'), 'pdf')).rejects.toThrow(
      'Converter docx-to-pdf requires a browser Host.',
    )
  })

  it('keeps one converter for each pair', () => {
    expect(() => converters.register(converter('TSV-to-xlsx'))).toThrow('Converter tsv-to-xlsx is already registered.')
    // A new id does not help when the pair of source and target is already taken.
    expect(() => converters.register({ ...converter('tsv-to-xlsx', { id: 'other' }) })).toThrow(
      'Converters tsv-to-xlsx and other both convert tsv to xlsx.',
    )
    expect(toBytesConversionInput({ source: 'text' })).toBeUndefined()
  })
})
