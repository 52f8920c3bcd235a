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
}

export interface ArtifactConverter {
  readonly manifest: ConverterManifest
  convert(input: ConversionInput, options: ConversionOptions): Promise<Blob>
  canConvert?(input: ConversionInput): boolean | Promise<boolean>
}
