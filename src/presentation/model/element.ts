import type { RenderChart } from '@/graphics/charts'
import type { DrawingmlCustomGeometry } from '@/graphics/shapes'
import type { DrawingmlDiagramData, DrawingmlLayoutDefinition, DrawingmlSmartArtAppearance } from '@/graphics/smartart'
import type {
  Inheriting,
  PptxEffects,
  PptxFillImage,
  PptxFillPattern,
  PptxGradient,
  PptxLine,
  PptxPictureEffects,
  PptxRect,
  PptxThreeD,
} from './paint'
import type { PptxTable } from './table'
import type { PptxAdjustment, PptxLinks, PptxTextBody } from './text'

export interface PptxPlaceholder {
  /** "title", "body", "dt" and so on; content placeholders have "obj". */
  readonly type: string
  readonly idx?: number
  readonly orient?: string
  readonly size?: string
  readonly hasCustomPrompt?: boolean
}

export type PptxLockName =
  | 'noGrouping'
  | 'noSelection'
  | 'noRotation'
  | 'noChangeAspect'
  | 'noMove'
  | 'noResize'
  | 'noEditPoints'
  | 'noAdjustHandles'
  | 'noChangeArrowheads'
  | 'noChangeShapeType'
  | 'noTextEdit'
  | 'noCrop'
  | 'noDrilldown'

export type PptxLockKind = 'shape' | 'connector' | 'picture' | 'graphic-frame'

export interface PptxElementBase extends Inheriting, PptxLinks, PptxEffects {
  /** Unique on its slide. */
  readonly id: string
  readonly sourceElementId?: string
  readonly sourcePath?: string
  /** The element's name in the file: "sp", "pic", "cxnSp", "graphicFrame" and so on. */
  readonly sourceShapeOwner?: string
  readonly creationId?: string
  /** Of the shapes that a diagram is drawn with: by which animations find them. */
  readonly diagramShapeId?: string
  readonly name?: string
  readonly title?: string
  readonly description?: string
  /** Says nothing to those who can't see it, so that nobody misses a text for it. */
  readonly decorative?: boolean
  /** The box on the slide before rotation; transforms of groups are applied. */
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  /** Degrees, clockwise. */
  readonly rotation?: number
  readonly flipH?: boolean
  readonly flipV?: boolean
  readonly opacity?: number
  readonly hidden?: boolean
  readonly inheritedHidden?: boolean
  readonly locks?: Readonly<Partial<Record<PptxLockName, boolean>>>
  readonly lockKind?: PptxLockKind
  readonly placeholder?: PptxPlaceholder
  readonly sourceTransform?: {
    /** Shows through from layout or master, and can't be edited here. */
    readonly inheritedProjection?: boolean
    /** The placeholder takes its box from the layout. */
    readonly inherited?: boolean
  }
  /** `editorGroupId` names the outermost group. */
  readonly tags?: Readonly<Record<string, string>>
  /** Shape ids of all groups around the element, outermost first. */
  readonly groupPath?: readonly string[]
  readonly threeD?: PptxThreeD
  readonly userDrawn?: boolean
  readonly useBackgroundFill?: boolean
}

/** The line around shapes, pictures and media. */
export interface PptxOutlined {
  readonly border?: string
  readonly borderWidth?: number
  readonly line?: PptxLine
}

/** An outline of its own; arcs are evaluated. */
export interface PptxCustomGeometry extends DrawingmlCustomGeometry {
  readonly pathCount?: number
  readonly textRect?: { readonly left: number; readonly top: number; readonly right: number; readonly bottom: number }
}

export interface PptxPaint extends PptxOutlined {
  /** A preset name; absent for rectangles. */
  readonly shapeType?: string
  readonly shapeAdjustments?: readonly PptxAdjustment[]
  readonly customGeometry?: PptxCustomGeometry
  /** A CSS colour; with a gradient, the gradient in its CSS form. */
  readonly fill?: string
  readonly fillGradient?: PptxGradient
  readonly fillImage?: PptxFillImage
  readonly fillImageCrop?: PptxRect
  /** Read only: what "fill" stands for, as long as it is the pattern's mean. */
  readonly fillPattern?: PptxFillPattern
}

export interface PptxConnectorEnd {
  readonly x: number
  readonly y: number
  /** What the end is glued to. */
  readonly elementId?: string
  readonly side?: 'top' | 'right' | 'bottom' | 'left'
  /** 0 to 3: top, right, bottom, left. */
  readonly connectionIndex?: number
  /** The connection site's number in the file, until the end is glued anew. */
  readonly site?: number
}

export interface PptxConnector {
  readonly type: 'straight' | 'elbow' | 'curved'
  /** The preset with another number of bends than usual, such as "bentConnector2", until an end moves. */
  readonly preset?: string
  readonly start: PptxConnectorEnd
  readonly end: PptxConnectorEnd
}

export interface PptxTextElement extends PptxElementBase, PptxPaint, PptxTextBody {
  readonly type: 'text'
}

/** A shape without text, a line or a connector. */
export interface PptxShapeElement extends PptxElementBase, PptxPaint {
  readonly type: 'shape'
  readonly connector?: PptxConnector
}

export interface PptxImageElement extends PptxElementBase, PptxOutlined {
  readonly type: 'image'
  readonly shapeType?: string
  readonly shapeAdjustments?: readonly PptxAdjustment[]
  readonly customGeometry?: PptxCustomGeometry
  readonly fill?: string
  readonly src?: string
  readonly relId?: string
  readonly sourceMode?: 'embed' | 'link'
  readonly linkTarget?: string
  readonly mediaPath?: string
  readonly crop?: PptxRect
  readonly fillRect?: PptxRect
  readonly imageEffects?: PptxPictureEffects
  readonly svgRelId?: string
  readonly svgSourceMode?: 'embed' | 'link'
  readonly svgPath?: string
  readonly imageLayerRelId?: string
  readonly imageLayerSourceMode?: 'embed' | 'link'
  readonly imageLayerPath?: string
  readonly imageLayerRelType?: string
}

export interface PptxMediaElement extends PptxElementBase, PptxOutlined {
  readonly type: 'media'
  readonly kind: 'audio' | 'video'
  readonly src?: string
  readonly relId?: string
  readonly sourceMode?: 'embed' | 'link'
  readonly fallbackRelId?: string
  readonly fallbackSourceMode?: 'embed' | 'link'
  readonly mediaPath?: string
  readonly mediaType?: string
  readonly posterSrc?: string
  readonly posterRelId?: string
  readonly posterSourcePath?: string
  readonly showControls?: boolean
  readonly autoplay?: boolean
  readonly loop?: boolean
  readonly muted?: boolean
  /** 0 to 1. */
  readonly volume?: number
  readonly trimStartMs?: number
  readonly trimEndMs?: number
  readonly crop?: PptxRect
  readonly fillRect?: PptxRect
  readonly imageEffects?: PptxPictureEffects
}

export interface PptxTableElement extends PptxElementBase, PptxTable {
  readonly type: 'table'
}

export interface PptxChartElement extends PptxElementBase {
  readonly type: 'chart'
  readonly chart?: RenderChart
  readonly chartPath?: string
  readonly relId?: string
  readonly chartLoadError?: string
  /** The chart part of a chart that was made or changed here. */
  readonly chartXml?: string
  /** What programs show that don't know the kind of chart. */
  readonly posterSrc?: string
  readonly posterRelId?: string
}

export interface PptxDiagramElement extends PptxElementBase {
  readonly type: 'diagram'
  readonly diagram?: DrawingmlDiagramData
  readonly diagramPath?: string
  /** The data part of a diagram that comes from another presentation. */
  readonly diagramXml?: string
  readonly relId?: string
  readonly diagramLoadError?: string
  readonly diagramLayout?: DrawingmlLayoutDefinition
  readonly layoutPath?: string
  readonly layoutRelId?: string
  readonly diagramLayoutLoadError?: string
  readonly quickStylePath?: string
  readonly quickStyleRelId?: string
  readonly colorPath?: string
  readonly colorRelId?: string
  readonly diagramDrawingPath?: string
  readonly diagramDrawingRelId?: string
  readonly diagramDrawingLoadError?: string
  /** What is drawn; boxes relative to the frame. */
  readonly diagramDrawingElements?: readonly PptxElement[]
  readonly appearance?: DrawingmlSmartArtAppearance
}

export interface PptxObjectElement extends PptxElementBase {
  readonly type: 'object'
  readonly relId?: string
  readonly objectPath?: string
  readonly linkTarget?: string
  readonly objectType?: string
  readonly progId?: string
  readonly relType?: string
  readonly targetMode?: string
  readonly iconRelId?: string
  readonly iconPath?: string
  readonly iconSourceMode?: 'embed' | 'link'
  readonly iconRelType?: string
  readonly imageWidth?: number
  readonly imageHeight?: number
  readonly isLink?: boolean
  readonly showAsIcon?: boolean
}

export interface PptxControlElement extends PptxElementBase {
  readonly type: 'control'
  readonly relId?: string
  readonly controlPath?: string
  readonly shapeId?: string
  readonly controlName?: string
  readonly controlType?: string
  readonly relType?: string
  readonly iconRelId?: string
  readonly iconPath?: string
}

/** Ink and other content that the slide only refers to. */
export interface PptxContentPartElement extends PptxElementBase {
  readonly type: 'contentPart'
  readonly relId?: string
  readonly contentPath?: string
  readonly contentType?: string
  readonly relType?: string
  /** The picture that stands for it. */
  readonly iconRelId?: string
  readonly iconPath?: string
}

export type PptxElement =
  | PptxTextElement
  | PptxShapeElement
  | PptxImageElement
  | PptxMediaElement
  | PptxTableElement
  | PptxChartElement
  | PptxDiagramElement
  | PptxObjectElement
  | PptxControlElement
  | PptxContentPartElement

export type PptxElementType = PptxElement['type']
