import type { PptxCustomGeometry, PptxElement } from './element'
import type { PptxFill, PptxFillImage, PptxGradient } from './paint'
import type {
  PptxCommentAuthor,
  PptxCustomShow,
  PptxDocument,
  PptxProperties,
  PptxSection,
  PptxSlideSize,
} from './deck'
import type { PptxLayout, PptxMaster, PptxSlide } from './slide'

/** A shape that stands in the answer's `previewShapes`. */
export interface PptxShapeRef {
  readonly previewShapeRef: number
}

/** A geometry that stands in the answer's `previewGeometry`. */
export interface PptxGeometryRef {
  readonly previewGeometryRef: number
}

/** Backgrounds with everything that is inherited. */
export interface PptxEffectiveBackground {
  readonly background?: string
  readonly backgroundGradient?: PptxGradient
  readonly backgroundImage?: PptxFillImage
  readonly backgroundFill?: PptxFill
}

export type PptxSnapshotSlide = Omit<PptxSlide, 'background' | 'backgroundFill'> & PptxEffectiveBackground

export type PptxSnapshotPart = (PptxLayout | PptxMaster) & PptxEffectiveBackground

/** What the slide renderer walks. */
export interface PptxRenderSnapshot {
  readonly slides: readonly PptxSnapshotSlide[]
  readonly slideSize: PptxSlideSize
  /** By part path, like the three that follow. */
  readonly layouts: Readonly<Record<string, PptxSnapshotPart>>
  readonly masters: Readonly<Record<string, PptxSnapshotPart>>
  readonly notesMasters: Readonly<Record<string, PptxSnapshotPart>>
  readonly handoutMasters: Readonly<Record<string, PptxSnapshotPart>>
  readonly slideRefs: readonly { readonly relId: string }[]
  readonly sections?: readonly PptxSection[]
  readonly customShows?: readonly PptxCustomShow[]
  readonly commentAuthors?: Readonly<Record<string, PptxCommentAuthor>>
  readonly properties?: PptxProperties
  /** The package's root relationships. */
  readonly rels: readonly { readonly type: string; readonly target: string }[]
}

/** The answer to opening a package for display. */
export interface PptxRenderAnswer {
  readonly snapshot: PptxRenderSnapshot
  readonly model: PptxDocument
  readonly previewShapes: readonly PptxElement[]
  readonly previewGeometry: readonly PptxCustomGeometry[]
}

export interface PptxResourceInfo {
  readonly path?: string
  readonly contentType?: string
  readonly targetMode?: string
  /** Only for external targets on the web. */
  readonly url?: string
  readonly browserSupportedImage?: boolean
  readonly browserSupportedMedia?: boolean
  readonly nativeImageFormat?: 'emf' | 'wmf'
  readonly nativeImageWidth?: number
  readonly nativeImageHeight?: number
  readonly nativeImageBounds?: readonly number[]
  readonly nativeImageFrame?: readonly number[]
}

/** A part's content. With `sourceRange` it stands uncompressed in the source file, and no content is sent. */
export interface PptxResource {
  readonly info: PptxResourceInfo
  readonly bytes?: Uint8Array | readonly number[]
  readonly base64?: string
  readonly sourceRange?: { readonly start: number; readonly end: number }
  readonly metadata?: Readonly<Record<string, unknown>>
}
