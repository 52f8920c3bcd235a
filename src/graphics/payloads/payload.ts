import type { DrawingElement } from '@/graphics/shapes'

/**
 * The portable records in which editors hand drawings, pictures and tables to one another, through the clipboard or
 * through a connected application. Each travels as JSON text under a format of its own, beside plain text and HTML.
 *
 * Lengths are CSS pixels (`Px`), font sizes and border widths points (`Pt`).
 */

export const OFFICE_DRAWING_MIME_TYPE = 'application/x-vornhall-office-drawing'
/** A drawing, too: the objects that stand among copied text. The HTML has words in their places, marked by `TEXT_OBJECT`. */
export const TEXT_OBJECTS_MIME_TYPE = 'application/x-vornhall-text-objects'
export const TEXT_OBJECT = 'data-vornhall-object'
export const OFFICE_IMAGES_MIME_TYPE = 'application/x-vornhall-office-images'
export const OFFICE_TABLE_MIME_TYPE = 'application/x-vornhall-office-table'
export const OFFICE_DRAWING_VERSION = 1
export const OFFICE_IMAGES_VERSION = 1
export const OFFICE_TABLE_VERSION = 1

/** The formats whose editors write these records. */
export const OFFICE_PAYLOAD_SOURCES = ['docx', 'pptx', 'xlsx', 'vsdx'] as const
export type OfficePayloadSource = (typeof OFFICE_PAYLOAD_SOURCES)[number]

export interface OfficeDrawingPayload {
  readonly kind: 'office-drawing'
  readonly version: 1
  readonly source?: OfficePayloadSource
  /** Size of the surface that the selection was copied from. */
  readonly canvasWidthPx?: number
  readonly canvasHeightPx?: number
  readonly elements: readonly DrawingElement[]
  readonly diagrams?: readonly OfficeDiagram[]
  /** At least one element, diagram or chart is there. */
  readonly charts?: readonly OfficeChart[]
}

/** A chart with its looks and numbers. */
export interface OfficeChart {
  readonly id: string
  readonly name?: string
  readonly altText?: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  /** So many of the drawing's elements lie under it; all of them when it isn't said. */
  readonly elementsBelow?: number
  /** Its part as office files have it, without anything that it would need from its package. */
  readonly markup: string
  /** Of the document that it was copied from, as `dk1`: a picture of it looks as it did there. */
  readonly themeColors?: Readonly<Record<string, string>>
}

export const OFFICE_DIAGRAM_LAYOUTS = [
  'list',
  'process',
  'hierarchy',
  'cycle',
  'radial',
  'relationship',
  'matrix',
  'pyramid',
  'venn',
  'target',
  'stack',
  'picture',
  'segmented',
] as const
export type OfficeDiagramLayout = (typeof OFFICE_DIAGRAM_LAYOUTS)[number]

/** A SmartArt diagram. */
export interface OfficeDiagram {
  readonly id: string
  readonly name?: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  /** As for charts. */
  readonly elementsBelow?: number
  readonly layout: OfficeDiagramLayout
  /** The layout itself, such as "orgChart1", when it is a built-in one. */
  readonly layoutId?: string
  /** From right to left. */
  readonly isReversed?: boolean
  readonly nodes: readonly OfficeDiagramNode[]
  /** From a node to its child. */
  readonly connections?: readonly { readonly sourceId: string; readonly targetId: string }[]
  readonly appearance?: OfficeDiagramAppearance
  /** What it looks like where it was copied, from the upper left corner of its frame on. */
  readonly shapes?: readonly DrawingElement[]
}

export interface OfficeDiagramNode {
  readonly id: string
  readonly text: string
  readonly parentId?: string
  readonly picture?: { readonly altText?: string; readonly source?: string }
}

export interface OfficeDiagramAppearance {
  readonly variant?: 'filled' | 'subtle' | 'outline'
  readonly fillMode?: 'solid' | 'gradient'
  readonly effect?: 'none' | 'subtle' | 'moderate' | 'intense'
  readonly colors?: readonly string[]
  readonly textColor?: string
  readonly connectionColor?: string
  readonly fontFamily?: string
  readonly fontSize?: number
  readonly minimumFontSize?: number
  readonly lineWidth?: number
  readonly transparency?: number
  readonly textAutoFit?: boolean
  readonly shadow?: boolean
}

export interface OfficeImagesPayload {
  readonly kind: 'office-images'
  readonly version: 1
  readonly source?: OfficePayloadSource
  readonly images: readonly OfficeImage[]
}

export interface OfficeImage {
  /** A data or object address. */
  readonly src: string
  readonly altText?: string
  readonly mimeType?: string
  readonly widthPx?: number
  readonly heightPx?: number
  /** Degrees, clockwise. */
  readonly rotation?: number
}

export interface OfficeTablePayload {
  readonly kind: 'office-table'
  readonly version: 1
  readonly source?: OfficePayloadSource
  /** The first column stands on the right. */
  readonly isRightToLeft?: boolean
  /** A full grid: the cells below a merged one are there, with `covered`. */
  readonly rows: readonly (readonly OfficeTableCell[])[]
  readonly columnWidthsPx?: readonly number[]
  readonly rowHeightsPx?: readonly number[]
}

export interface OfficeTableCell {
  /** As displayed. */
  readonly text: string
  readonly rowSpan?: number
  readonly columnSpan?: number
  /** Lies under a merged cell. */
  readonly covered?: boolean
  readonly value?: string | number | boolean
  readonly valueType?: 'blank' | 'string' | 'number' | 'boolean' | 'date' | 'error'
  readonly formula?: string
  readonly format?: OfficeTableCellFormat
  /** Replaces `text` on screen; a line feed breaks the line. */
  readonly richText?: readonly OfficeTableRun[]
  /** Lines of the text that are items of lists. */
  readonly items?: readonly OfficeTableItem[]
  /** Lines that run from right to left. Without this their first letters tell. */
  readonly rightToLeftLines?: readonly number[]
}

export interface OfficeTableRun {
  readonly text: string
  /** As `portableLink` allows it. */
  readonly hyperlink?: string
  readonly format?: OfficeTableCellFormat
}

export interface OfficeTableItem {
  readonly line: number
  /** With this the line begins, for editors whose cells have no lists. */
  readonly mark: string
  readonly level?: number
  readonly isNumbered?: boolean
}

export interface OfficeTableCellFormat {
  readonly fontFamily?: string
  readonly color?: string
  readonly fill?: string
  /** A spreadsheet's number-format code. */
  readonly numberFormat?: string
  readonly fontSizePt?: number
  readonly bold?: boolean
  readonly italic?: boolean
  readonly underline?: boolean
  readonly strike?: boolean
  readonly wrapText?: boolean
  readonly horizontalAlign?: 'left' | 'center' | 'right' | 'justify'
  readonly verticalAlign?: 'top' | 'middle' | 'bottom'
  readonly borders?: OfficeTableBorders
  /** With what its table draws around it. Slides and drawings have looks of their own for whole tables. */
  readonly seenBorders?: OfficeTableBorders
}

export type OfficeTableBorders = Readonly<Partial<Record<'top' | 'right' | 'bottom' | 'left', OfficeTableBorder>>>

export interface OfficeTableBorder {
  readonly style?: 'none' | 'solid' | 'dashed' | 'dotted' | 'double'
  readonly widthPt?: number
  readonly color?: string
}
