import type { MetafileCommand } from './command'
import type { Rect, Size } from './geometry'
import type { MetafileLimits } from './limits'
import type { MetafileErrorCode } from './parse-error'

/** A parsed picture. Plain data that nobody changes; it may share memory with the input. */
export type MetafileDocument = EmfDocument | WmfDocument

interface DocumentFields {
  /** Where the file draws, in units of its device. */
  readonly bounds: Rect
  /** Natural size in pixels, 96 per inch. */
  readonly size: Size
  readonly intrinsicDpi?: Size
  readonly records: readonly MetafileRecord[]
  readonly warnings: readonly MetafileWarning[]
}

export interface EmfDocument extends DocumentFields {
  readonly format: 'emf'
  /** Hundredths of a millimetre. */
  readonly frame: Rect
  readonly header: EmfHeader
}

export interface WmfDocument extends DocumentFields {
  readonly format: 'wmf'
  readonly frame?: undefined
  readonly header: WmfHeader
}

export interface EmfHeader {
  readonly version: number
  readonly declaredBytes: number
  readonly declaredRecords: number
  readonly handleCount: number
  readonly paletteEntries: number
  readonly description: string
  /** The device for which the file was made, in pixels and in millimetres. */
  readonly device: Size
  readonly millimetres: Size
}

export interface WmfHeader {
  readonly placeable: boolean
  readonly fileType: number
  readonly version: number
  readonly declaredBytes: number
  readonly objectCount: number
  readonly maxRecordBytes: number
  readonly unitsPerInch: number
}

export interface MetafileRecord {
  readonly type: number
  readonly name: string
  readonly offset: number
  readonly size: number
  readonly command?: MetafileCommand
}

export interface MetafileWarning {
  readonly code: MetafileErrorCode | 'unsupported-record'
  readonly message: string
  readonly offset: number
  readonly recordType?: number
}

export interface MetafileParseOptions {
  readonly limits?: Partial<MetafileLimits>
  /** "warn" reads on after faults and lists them. */
  readonly errorMode?: 'strict' | 'warn'
  /** The encoding of 8-bit text. */
  readonly charset?: string
  readonly keepUnsupportedRecords?: boolean
}
