import type { BinaryReader } from '../binary-reader'
import type { ColorText } from '../color'
import type { MetafileCommand } from '../command'
import type { MetafileFont, MetafileImageEffect, MetafilePaint, MetafileStroke, VectorPath } from '../drawing-objects'
import type { Rect } from '../geometry'
import type { MetafileLimits } from '../limits'

/** What lasts from one comment with drawing records to the next while a file is parsed. */
export interface EmfPlusParseState {
  readonly objects: Map<number, EmfPlusObjectEntry>
  /** Objects too large for one record, as far as they have come. */
  readonly pendingObjects: Map<number, PendingEmfPlusObject>
  readonly limits: MetafileLimits
  readonly graphicsStack: { readonly id: number; readonly kind: 'save' | 'container' }[]
  dpiX: number
  dpiY: number
  imageEffect: MetafileImageEffect | undefined
  tsGraphicsUnsupported: boolean
  /** The file holds its picture twice: as these records and as older ones. */
  isDual: boolean
  /** The older records that follow belong to both pictures. */
  sharesDeviceContext: boolean
}

export interface PendingEmfPlusObject {
  readonly objectType: number
  readonly totalSize: number
  readonly chunks: Uint8Array[]
  received: number
}

export type EmfPlusRegionShape =
  | { readonly kind: 'rects'; readonly rects: readonly Rect[] }
  | { readonly kind: 'path'; readonly path: VectorPath }
  | { readonly kind: 'empty' | 'infinite' }

export type EmfPlusObjectEntry =
  | { readonly kind: 'brush'; readonly paint: MetafilePaint }
  | { readonly kind: 'pen'; readonly stroke: MetafileStroke }
  | { readonly kind: 'path'; readonly path: VectorPath }
  | { readonly kind: 'region'; readonly shape: EmfPlusRegionShape }
  | { readonly kind: 'bitmap'; readonly dib: Uint8Array; readonly width: number; readonly height: number }
  | {
      readonly kind: 'compressed-image'
      readonly data: Uint8Array
      readonly mimeType: string
      readonly width: number
      readonly height: number
    }
  | { readonly kind: 'metafile'; readonly data: Uint8Array }
  | { readonly kind: 'unsupported-image' }
  | { readonly kind: 'font'; readonly font: MetafileFont }
  | { readonly kind: 'string-format'; readonly alignment: number; readonly lineAlignment: number }
  | {
      readonly kind: 'image-attributes'
      readonly wrapMode: number
      readonly clampColor: ColorText
      readonly objectClamp: number
    }

export function createEmfPlusParseState(limits: MetafileLimits): EmfPlusParseState {
  return {
    objects: new Map(),
    pendingObjects: new Map(),
    limits,
    graphicsStack: [],
    dpiX: 96,
    dpiY: 96,
    imageEffect: undefined,
    tsGraphicsUnsupported: false,
    isDual: false,
    sharesDeviceContext: false,
  }
}

/** One record: its flags, and a reader over its data alone. */
export interface EmfPlusRecord {
  readonly type: number
  readonly flags: number
  readonly data: BinaryReader
}

/** Gives the commands of a record; nothing when the record can't be understood. */
export type EmfPlusDecoder = (
  record: EmfPlusRecord,
  state: EmfPlusParseState,
) => MetafileCommand | readonly MetafileCommand[] | undefined
