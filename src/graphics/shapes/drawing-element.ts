import type { MathAst } from '@/text/equations'

/**
 * What the drawing canvas draws: plain, read-only records owned by the host editor.
 *
 * Coordinates are canvas units; angles are degrees, clockwise about the centre of the element's box; text sizes are
 * points; margins, indents, shadow distances and outline widths are canvas units. Colours are CSS colour texts, and a
 * missing or unusable one falls back to the default named for its use.
 */

export interface Point {
  readonly x: number
  readonly y: number
}

/** A style name such as "single" or "none" (no underline), or a plain switch. */
export type TextDecoration = string | boolean

export interface DrawingTextFormat {
  readonly fontFamily?: string
  readonly fontSizePt?: number
  readonly bold?: boolean
  readonly italic?: boolean
  readonly underline?: TextDecoration
  readonly strikethrough?: TextDecoration
  readonly overline?: TextDecoration
  readonly smallCaps?: boolean
  readonly color?: string
  readonly highlight?: string
  /** 0 to 1. */
  readonly opacity?: number
}

export interface DrawingParagraphFormat {
  readonly indentLeftPx?: number
  readonly indentRightPx?: number
  readonly indentFirstPx?: number
  /** The bullet's own text, drawn before the paragraph. */
  readonly bullet?: string
}

export type TextAlignment = 'left' | 'center' | 'right'

export interface DrawingTextRun {
  /** May hold line breaks. */
  readonly text: string
  readonly format?: DrawingTextFormat
  readonly paragraphIndex?: number
  readonly paragraphFormat?: DrawingParagraphFormat
  readonly textAlignment?: TextAlignment
  /** An address on the web or for mail. */
  readonly hyperlink?: string
  /** What the text writes in a line, for editors that have equations. */
  readonly equation?: MathAst
}

export interface GradientStop {
  /** 0 to 1 along the gradient. */
  readonly offset: number
  readonly color: string
  readonly opacity?: number
}

export interface DrawingGradient {
  readonly type?: 'linear' | 'radial'
  /** Degrees, clockwise from left to right; linear gradients only. */
  readonly angle?: number
  readonly stops: readonly GradientStop[]
}

export interface GeometryPath {
  /** SVG path data in the geometry's own coordinates. */
  readonly d: string
  readonly transform?: string
  readonly fill?: string
  readonly noFill?: boolean
  readonly fillOpacity?: number
  readonly stroke?: string
  readonly noLine?: boolean
  readonly strokeOpacity?: number
  readonly strokeWidth?: number
}

/** A box of text inside a geometry, in the geometry's coordinates. */
export interface GeometryTextSlot {
  readonly id: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly text?: string
}

export interface DrawingGeometry {
  readonly width: number
  readonly height: number
  readonly minX?: number
  readonly minY?: number
  readonly paths: readonly GeometryPath[]
  readonly textSlots?: readonly GeometryTextSlot[]
}

export interface DrawingShadow {
  readonly angle?: number
  readonly distancePx?: number
  readonly blurPx?: number
  readonly color?: string
  readonly opacity?: number
}

export interface DrawingGlow {
  readonly color?: string
  readonly radiusPx?: number
  readonly opacity?: number
}

export interface DataGraphic {
  /** "icon", or another kind of badge. */
  readonly type: string
  readonly label?: string
  readonly value?: string | number
}

export interface ConnectorTextBox {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly rotation?: number
  readonly background?: string
  readonly backgroundOpacity?: number
}

export interface TextMargins {
  readonly top?: number
  readonly right?: number
  readonly bottom?: number
  readonly left?: number
}

/** Lines by the names that office files have for them. */
export const LINE_DASHES = [
  'solid',
  'dot',
  'dash',
  'lgDash',
  'dashDot',
  'lgDashDot',
  'lgDashDotDot',
  'sysDash',
  'sysDot',
  'sysDashDot',
  'sysDashDotDot',
] as const

export interface DrawingElement {
  readonly id: string
  readonly kind: 'shape' | 'connector' | 'image'
  /**
   * The box of a shape or image. A connector runs from (`x`, `y`) to (`x + width`, `y + height`), so its width and
   * height may be negative.
   */
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  /** Shapes and images; connectors are never rotated. */
  readonly rotation?: number
  /** A picture seen in a mirror. Outlines are mirrored themselves, and lines run the other way. */
  readonly flipH?: boolean
  readonly flipV?: boolean
  readonly hidden?: boolean
  /** May be selected, but not moved, resized, rotated, nudged or deleted. */
  readonly locked?: boolean
  /** What a screen reader says when the element has no text. */
  readonly name?: string
  readonly groupId?: string
  /** Of the whole element: an address on the web or for mail. */
  readonly hyperlink?: string
  readonly zIndex?: number
  readonly opacity?: number
  readonly shadow?: DrawingShadow
  readonly glow?: DrawingGlow

  readonly text?: string
  /** Drawn instead of `text` when there are any. */
  readonly textRuns?: readonly DrawingTextRun[]
  readonly textFormat?: DrawingTextFormat
  readonly textMargins?: TextMargins
  readonly textAlignment?: TextAlignment
  readonly verticalAlignment?: 'top' | 'middle' | 'bottom'
  /** How far the lines of a text stand apart, as a share of what its font has; 1 unless given. */
  readonly lineSpacing?: number
  /** "horizontal" (default), "vertical270"; any other value is vertical text. */
  readonly textDirection?: string
  readonly textFit?: 'shrink'
  readonly defaultTabStopPx?: number
  readonly dataGraphic?: DataGraphic

  /** A preset outline's name, as `presetShapePath` takes it. */
  readonly shapeType?: string
  readonly cornerRadius?: number
  readonly fill?: string
  readonly fillOpacity?: number
  readonly fillGradient?: DrawingGradient
  readonly stroke?: string
  readonly strokeOpacity?: number
  /** Screen pixels: a line keeps its width while its shape is stretched. */
  readonly strokeWidth?: number
  readonly bevel?: boolean
  /** Replaces the preset outline when it has paths. */
  readonly geometry?: DrawingGeometry
  /** Where connectors can be glued, in fractions of the box. */
  readonly connectionPoints?: readonly Point[]

  readonly connectorType?: 'straight' | 'elbow' | 'curved'
  /** Bends of an elbow route from the start's side to the end's, both ends left out. */
  readonly routePoints?: readonly Point[]
  readonly fromElementId?: string
  readonly toElementId?: string
  /** An index into `connectionPoints`, else a side: top, right, bottom, left. */
  readonly fromConnectionSite?: number
  readonly toConnectionSite?: number
  /** In fractions of the glued shape's box; wins over the site. */
  readonly fromConnectionPosition?: Point
  readonly toConnectionPosition?: Point
  /** In which the line leaves a glued end, away from the shape; set by routing where nothing else tells. */
  readonly startDirection?: Point
  readonly endDirection?: Point
  readonly startArrow?: string
  readonly endArrow?: string
  readonly dashPattern?: 'solid' | 'dash' | 'dot'
  readonly textBox?: ConnectorTextBox
  /** Each wins over the matching member of `textBox`. */
  readonly textBackground?: string
  readonly textBackgroundOpacity?: number

  /** A data or object address. */
  readonly src?: string
  readonly altText?: string
  readonly imageFit?: 'fill' | 'contain' | 'cover'
  /** `color` is six hexadecimal digits without "#". */
  readonly pictureOutline?: { readonly widthPx: number; readonly color: string }
}

/** Nothing but its outline is seen of it, so that people who press within mean what lies below. */
export const isEmptyFrame = ({ kind, fill, fillGradient, geometry, text, textRuns }: DrawingElement): boolean =>
  kind === 'shape' &&
  fill === 'none' &&
  !fillGradient &&
  !geometry?.paths.some((path) => path.fill && path.fill !== 'none') &&
  !text?.trim() &&
  !textRuns?.length
