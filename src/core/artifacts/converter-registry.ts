/*
 * Keeps the converters between document formats and runs the right one for a file or an open
 * document. Converters go in through `register`, which stores a wrapper with a normalized manifest
 * in two maps, by id and by pair of formats; the lookups normalize what they are asked for in the
 * same way. A file without a stated format is matched against the candidates' source endpoints and
 * their `canConvert`, and a tie is an error, not a guess. An open document goes straight to a
 * converter that takes sessions, or is exported first and converted as bytes. The registry's
 * environment limits what may run, not what may be registered.
 */
import { chooseForFile, matchesFile, normalizeFileKinds, normalizeId, type Choice } from './file-match'
import type { ArtifactServices } from './host-services'
import type { ArtifactSession } from './session'

export interface ConverterEndpoint {
  readonly format: string
  readonly extensions: readonly string[]
  readonly mimeTypes: readonly string[]
}

/** "dom" needs a browser page with drawing surfaces; "headless" runs anywhere. */
export type ConverterEnvironment = 'dom' | 'headless'

export interface ConverterManifest {
  /** The source format, "-to-" and the target format, such as "tsv-to-xlsx". */
  readonly id: string
  readonly label: string
  readonly source: ConverterEndpoint
  readonly target: ConverterEndpoint
  /** "bytes" reads a file; "session" needs an open document. */
  readonly accepts: 'bytes' | 'session'
  readonly environment: ConverterEnvironment
  /** Such as "lossy". */
  readonly lossiness: string
}

export interface BytesConversionInput {
  readonly kind: 'bytes'
  readonly blob: Blob
  readonly fileName?: string
  readonly mimeType?: string
  readonly sourceFormat?: string
}

export interface SessionConversionInput {
  readonly kind: 'session'
  readonly session: ArtifactSession
}

export type ConversionInput = BytesConversionInput | SessionConversionInput

export interface ConversionOptions {
  readonly signal?: AbortSignal
  /** Settings of the converter, such as a page number or limits. */
  readonly options?: Readonly<Record<string, unknown>>
  readonly services?: ArtifactServices
  /** Told of each thing that the result lacks, in a short English sentence. */
  readonly onLoss?: (what: string) => void
}

/**
 * The registry asks `canConvert` about bytes only. For an open session the pair of formats decides
 * alone.
 */
export interface ArtifactConverter {
  readonly manifest: ConverterManifest
  convert(input: ConversionInput, options: ConversionOptions): Promise<Blob>
  canConvert?(input: ConversionInput): boolean | Promise<boolean>
}

export type ArtifactConversionErrorCode =
  | 'duplicate-conversion'
  | 'ambiguous-conversion'
  | 'conversion-not-found'
  | 'conversion-unsupported'

/** Also what an editor throws when it is asked for a format that it can't write ("conversion-unsupported"). */
export class ArtifactConversionError extends Error {
  override readonly name = 'ArtifactConversionError'

  constructor(
    readonly code: ArtifactConversionErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

export interface ImportRequest {
  readonly source?: unknown
  readonly fileName?: string
  readonly mimeType?: string
}

/** A file as converters take it; nothing for a source that holds no bytes. */
export function toBytesConversionInput(request: ImportRequest): BytesConversionInput | undefined {
  const { source, fileName, mimeType } = request
  let blob: Blob
  // A blob is used as it is. A view gives just its own part: a Uint8Array over 4 bytes of a larger
  // buffer becomes a blob of 4 bytes.
  if (source instanceof Blob) blob = source
  else if (source instanceof ArrayBuffer || ArrayBuffer.isView(source)) blob = new Blob([source as BlobPart])
  else return undefined
  // An empty name or type is left out, so these fields are either absent or usable. The type
  // travels beside the blob and isn't written into it.
  return { kind: 'bytes', blob, ...(fileName && { fileName }), ...(mimeType && { mimeType }) }
}

/** The ways from one format to another: at most one for each pair. */
export class ConverterRegistry {
  readonly environment: ConverterEnvironment
  /**
   * By normalized id, in the order of registration, which `list` and the candidates for a file
   * keep.
   */
  private readonly converters = new Map<string, ArtifactConverter>()
  /**
   * Holds the same objects under `pairKey`. The maps must change together, or `find` and `list`
   * would disagree.
   */
  private readonly pairs = new Map<string, ArtifactConverter>()

  constructor(
    converters: Iterable<ArtifactConverter> = [],
    options: { readonly environment?: ConverterEnvironment } = {},
  ) {
    this.environment = options.environment ?? 'dom'
    // Goes through the same checks as later additions, so a duplicate in the list makes the
    // constructor throw.
    for (const converter of converters) this.register(converter)
  }

  /** Answers the function that takes the converter back. */
  register(converter: ArtifactConverter): () => void {
    // Calls go on to the original object, so methods that use `this` keep working. The manifest is
    // a frozen copy: later changes to the original's id or formats can't put it at odds with the
    // map keys.
    const stored: ArtifactConverter = {
      manifest: normalizeManifest(converter.manifest),
      convert: (input, options) => converter.convert(input, options),
      ...(converter.canConvert && { canConvert: (input) => converter.canConvert!(input) }),
    }
    const { id, source, target } = stored.manifest
    if (this.converters.has(id)) {
      throw new ArtifactConversionError('duplicate-conversion', `Converter ${id} is already registered.`)
    }
    // Both checks come before either map is written, so a refused converter leaves the registry as
    // it was.
    const pair = pairKey(source.format, target.format)
    const other = this.pairs.get(pair)
    if (other) {
      throw new ArtifactConversionError(
        'duplicate-conversion',
        `Converters ${other.manifest.id} and ${id} both convert ${source.format} to ${target.format}.`,
      )
    }
    this.converters.set(id, stored)
    this.pairs.set(pair, stored)
    // Compares by identity, so a late or repeated call can't remove a successor. If A is taken
    // back and B registers the same pair, calling A's function again leaves B in place.
    return () => {
      if (this.converters.get(id) === stored) this.converters.delete(id)
      if (this.pairs.get(pair) === stored) this.pairs.delete(pair)
    }
  }

  get(id: string): ArtifactConverter | undefined {
    return this.converters.get(normalizeId(id))
  }

  list(): ArtifactConverter[] {
    return [...this.converters.values()]
  }

  /**
   * Goes by the pair alone and may answer a converter that can't run here; `convert` checks that
   * separately.
   */
  find(sourceFormat: string, targetFormat: string): ArtifactConverter | undefined {
    return this.pairs.get(pairKey(normalizeId(sourceFormat), normalizeId(targetFormat)))
  }

  /** What documents of a format can be turned into here. */
  listTargets(
    sourceFormat: string,
    options: { readonly environment?: ConverterEnvironment } = {},
  ): ConverterManifest[] {
    const source = normalizeId(sourceFormat)
    // The caller may ask for another environment than the registry's own: with "headless", a "dom"
    // registry lists just the converters that need no page.
    const environment = options.environment ?? this.environment
    return this.list()
      .map((converter) => converter.manifest)
      .filter((manifest) => manifest.source.format === source && runsIn(manifest, environment))
  }

  /** The converter that makes an unknown kind of file into one that can be opened; nothing when there is none. */
  async resolveImport(
    request: ImportRequest,
    options: { readonly openable?: (format: string) => boolean } = {},
  ): Promise<ArtifactConverter | undefined> {
    // Converters that can't run here, or that lead to a format that can't be opened, are dropped
    // before the choice, so they can't make a file ambiguous.
    const candidates = this.list().filter(
      ({ manifest }) =>
        runsIn(manifest, this.environment) && (!options.openable || options.openable(manifest.target.format)),
    )
    // For a source without bytes the third argument is undefined; `chooseConverter` then answers
    // false in place of asking `canConvert`.
    const { chosen, rivals } = await chooseConverter(candidates, request, toBytesConversionInput(request))
    if (!chosen && rivals.length) {
      throw new ArtifactConversionError(
        'ambiguous-conversion',
        `Import conversion is ambiguous between: ${idsOf(rivals)}.`,
      )
    }
    return chosen
  }

  async convert(input: ConversionInput, targetFormat: string, options: ConversionOptions = {}): Promise<Blob> {
    const target = normalizeId(targetFormat)
    if (input.kind === 'bytes') {
      const converter = await this.resolveBytesConverter(input, target)
      // The candidates for bytes aren't filtered by environment, so this has to come before the
      // converter is called. The caller learns "conversion-unsupported" instead of
      // "conversion-not-found".
      this.assertRunnable(converter)
      if (converter.manifest.accepts === 'session') {
        throw new ArtifactConversionError(
          'conversion-unsupported',
          `Converter ${converter.manifest.id} requires an open artifact session.`,
        )
      }
      return converter.convert(input, options)
    }
    const { session } = input
    const converter = this.find(session.format, target)
    if (!converter) throw notFound(session.format, target)
    this.assertRunnable(converter)
    if (converter.manifest.accepts === 'session') return converter.convert(input, options)
    // This converter wants a file, so the document is exported first, with no format named. The
    // abort signal reaches both steps, the second one through `options`.
    const blob = await session.export(options.signal && { signal: options.signal })
    return converter.convert({ kind: 'bytes', blob }, options)
  }

  assertRunnable({ manifest }: ArtifactConverter): void {
    if (!runsIn(manifest, this.environment)) {
      throw new ArtifactConversionError('conversion-unsupported', `Converter ${manifest.id} requires a browser Host.`)
    }
  }

  async resolveBytesConverter(input: BytesConversionInput, targetFormat: string): Promise<ArtifactConverter> {
    const target = normalizeId(targetFormat)
    // A stated format settles the choice by its pair, without a look at name or content. An empty
    // one counts as not stated.
    if (input.sourceFormat) {
      const converter = this.find(input.sourceFormat, target)
      if (!converter) throw notFound(normalizeId(input.sourceFormat), target)
      return converter
    }
    const candidates = this.list().filter(({ manifest }) => manifest.target.format === target)
    // The input serves twice: its name and MIME type are matched against the source endpoint, and
    // the whole of it goes to `canConvert`.
    const { chosen, rivals } = await chooseConverter(candidates, input, input)
    if (chosen) return chosen
    if (rivals.length) {
      throw new ArtifactConversionError(
        'ambiguous-conversion',
        `Conversion to ${target} is ambiguous between: ${idsOf(rivals)}.`,
      )
    }
    throw notFound(input.fileName || 'this input', target)
  }
}

function chooseConverter(
  candidates: readonly ArtifactConverter[],
  file: ImportRequest,
  input: BytesConversionInput | undefined,
): Promise<Choice<ArtifactConverter>> {
  return chooseForFile(
    candidates,
    (converter) => matchesFile(converter.manifest.source, file),
    (converter) => (input ? converter.canConvert?.(input) : false),
  )
}

/**
 * "dom" runs both kinds; "headless" refuses converters marked "dom".
 */
function runsIn(manifest: ConverterManifest, environment: ConverterEnvironment): boolean {
  return environment === 'dom' || manifest.environment === 'headless'
}

function notFound(source: string, target: string): ArtifactConversionError {
  return new ArtifactConversionError('conversion-not-found', `No registered converter turns ${source} into ${target}.`)
}

function idsOf(converters: readonly ArtifactConverter[]): string {
  return converters.map((converter) => converter.manifest.id).join(', ')
}

/**
 * The NUL character keeps pairs apart that would otherwise join to the same text: "ab" with "c"
 * and "a" with "bc" would both be "abc".
 */
function pairKey(source: string, target: string): string {
  return `${source}\0${target}`
}

function normalizeManifest(manifest: ConverterManifest): ConverterManifest {
  const source = normalizeEndpoint(manifest.source)
  const target = normalizeEndpoint(manifest.target)
  const id = normalizeId(manifest.id)
  // Checked after normalizing, because the normalized text becomes the key. This is a plain
  // TypeError without a conversion `code`.
  if (!id || !source.format || !target.format) {
    throw new TypeError('A converter needs an id, a source format and a target format.')
  }
  // The given manifest is spread first, so that the normalized fields replace its own. Freezing is
  // shallow; `normalizeEndpoint` freezes the endpoints.
  return Object.freeze({ ...manifest, id, source, target })
}

function normalizeEndpoint(endpoint: ConverterEndpoint): ConverterEndpoint {
  return Object.freeze({ format: normalizeId(endpoint.format), ...normalizeFileKinds(endpoint) })
}
