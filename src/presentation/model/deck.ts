import type { PptxCustomXmlPart, PptxLayout, PptxMaster, PptxSlide, PptxTagPart } from './slide'
import type { PptxTheme } from './theme'

export interface PptxSlideSize {
  readonly width: number
  readonly height: number
  /** A size name such as "screen16x9". */
  readonly type?: string
}

export interface PptxSection {
  /** A GUID in braces. */
  readonly id: string
  readonly name: string
  readonly slideIds: readonly string[]
}

export interface PptxCustomShow {
  readonly id: string
  readonly name: string
  readonly slideIds: readonly string[]
  readonly slideRelIds?: readonly string[]
}

export interface PptxCommentAuthor {
  readonly id: string
  readonly name?: string
  readonly initials?: string
}

export interface PptxSlideShow {
  readonly mode?: 'present' | 'browse' | 'kiosk'
  readonly loop?: boolean
  /** False: slides wait for clicks, whatever times they have. */
  readonly useTimings?: boolean
  readonly showSlides?: 'all' | 'range' | 'customShow'
  /** From 1, inclusive. */
  readonly rangeStart?: number
  readonly rangeEnd?: number
  readonly customShowId?: string
  readonly customShowName?: string
  readonly customShowRelId?: string
  readonly customShowTarget?: string
}

export interface PptxView {
  readonly lastView?: string
  readonly showComments?: boolean
  readonly gridSpacing?: { readonly x: number; readonly y: number }
  readonly guides?: readonly { readonly orientation: 'horz' | 'vert'; readonly position: number }[]
}

export interface PptxEmbeddedFontFile {
  readonly relId?: string
  readonly target?: string
  readonly targetMode?: string
  readonly partMissing?: boolean
}

export interface PptxEmbeddedFont {
  readonly typeface: string
  readonly charset?: number
  readonly regular?: PptxEmbeddedFontFile
  readonly bold?: PptxEmbeddedFontFile
  readonly italic?: PptxEmbeddedFontFile
  readonly boldItalic?: PptxEmbeddedFontFile
}

export interface PptxPresentationSettings {
  readonly firstSlideNumber?: number
  readonly rtl?: boolean
  readonly embedTrueTypeFonts?: boolean
  readonly saveSubsetFonts?: boolean
  readonly autoCompressPictures?: boolean
  readonly discardImageEditData?: boolean
  readonly defaultImageDpi?: number
  readonly chartTrackingRefBased?: boolean
  readonly recentColors?: readonly string[]
  readonly slideShow?: PptxSlideShow
  readonly tagParts?: readonly PptxTagPart[]
  readonly customXml?: readonly PptxCustomXmlPart[]
  readonly embeddedFonts?: readonly PptxEmbeddedFont[]
  readonly vbaProject?: { readonly target?: string; readonly partMissing?: boolean }
}

export interface PptxProperties {
  readonly core?: Readonly<Record<string, string>>
  readonly extended?: Readonly<Record<string, string>>
  readonly custom?: readonly { readonly name: string; readonly value: string; readonly type?: string }[]
  readonly view?: PptxView
  readonly presentation?: PptxPresentationSettings
}

/** Files in Base64 by their path in the package; null stands for one that is gone. */
export type PptxPackageFiles = Readonly<Record<string, string | null>>

/** One file of the package to write or to delete. */
export type PptxFileMutation =
  | {
      readonly kind: 'upsert'
      readonly path: string
      /** Fails where the file is there already, or is missing. */
      readonly operation?: 'add' | 'write'
      readonly bytes?: Uint8Array | readonly number[]
      readonly base64?: string
    }
  | {
      readonly kind: 'delete'
      readonly path: string
      /** By default a file that others refer to stays. */
      readonly referencePolicy?: 'require-unreferenced' | 'orphan-cleanup' | 'none'
    }

/** A presentation. */
export interface PptxDocument {
  readonly id: string
  readonly version: 1
  readonly slideSize: PptxSlideSize
  /** In the order of the show. */
  readonly slides: readonly PptxSlide[]
  readonly layouts?: readonly PptxLayout[]
  readonly masters?: readonly PptxMaster[]
  readonly notesMasters?: readonly PptxMaster[]
  readonly handoutMasters?: readonly PptxMaster[]
  readonly theme?: PptxTheme
  /** The markup of the package's table styles by id, from which the look of cells is worked out. */
  readonly tableStyles?: Readonly<Record<string, string>>
  readonly sections?: readonly PptxSection[]
  readonly customShows?: readonly PptxCustomShow[]
  readonly commentAuthors?: Readonly<Record<string, PptxCommentAuthor>>
  readonly slideShow?: PptxSlideShow
  readonly view?: PptxView
  /** New bytes for media parts, for everybody who uses them. */
  readonly pictureMediaReplacements?: readonly { readonly mediaPath: string; readonly src: string }[]
  readonly properties?: PptxProperties
  /** What the package has otherwise than the opened one, since files were written in it. The slides stand over that. */
  readonly packageFiles?: PptxPackageFiles
  readonly metadata?: Readonly<Record<string, unknown>>
}
