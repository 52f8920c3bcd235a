import type { Point } from '@/graphics/shapes'

/**
 * What stands on the pages of a diagram.
 *
 * Positions and lengths are CSS pixels (96 to the inch) from the page's top left corner, text sizes points, angles
 * degrees clockwise about the middle of the box. Opacities, connection points and gradient stops run from 0 to 1.
 * Colours are CSS colour texts; "none" and "transparent" paint nothing. Records are never changed in place.
 */
export type VsdxElement = VsdxShape | VsdxConnector | VsdxImage

export interface VsdxComment {
  readonly id: string
  readonly author: string
  /** ISO 8601. */
  readonly createdAt: string
  readonly text: string
  /** The comment that this one replies to. */
  readonly parentId?: string
  readonly resolved?: boolean
}

/** A link to an address or to a page of the same drawing, never to both. */
export interface VsdxHyperlink {
  readonly address?: string
  readonly targetPageId?: number
  readonly description?: string
}

export interface VsdxShadow {
  readonly angle?: number
  readonly distancePx?: number
  readonly blurPx?: number
  readonly color?: string
  readonly opacity?: number
}

export type VsdxDashPattern = 'solid' | 'dash' | 'dot' | 'dashDot'
export type VsdxLineCap = 'round' | 'square' | 'extended'

interface ElementBase {
  /** Unique among the top-level elements of its page. Those read from a file are "shape-" and their shape's number. */
  readonly id: string
  /** The shape's number in the file; 0 or below while the element has none yet. Connectors name shapes by it. */
  readonly sourceShapeId: number
  /** Given by a connected application that made the element. */
  readonly clientId?: string
  readonly name?: string
  /** A connector runs from (`x`, `y`) to (`x + width`, `y + height`): its width and height may be negative. */
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly rotation?: number
  /** The place in the page's paint order. */
  readonly zIndex: number
  readonly hidden?: boolean
  /** Its layers are seen on the screen only. */
  readonly unprinted?: boolean
  readonly locked?: boolean
  /** Elements with the same one are selected together; groups don't nest. */
  readonly groupId?: string
  readonly comments?: readonly VsdxComment[]
  readonly hyperlink?: VsdxHyperlink
  readonly altText?: string
  readonly shadow?: VsdxShadow
  readonly fill?: string
  readonly stroke?: string
  readonly strokeWidth?: number
  /** Of a connector: of all of it. */
  readonly strokeOpacity?: number
  readonly dashPattern?: VsdxDashPattern
  /** The file's number of the line pattern, when 2 or more. */
  readonly linePatternCode?: number
  readonly lineCap?: VsdxLineCap
}

export interface VsdxTextFormat {
  readonly fontFamily?: string
  readonly fontSizePt?: number
  readonly bold?: boolean
  readonly italic?: boolean
  readonly underline?: 'none' | 'single' | 'double'
  readonly strikethrough?: boolean
  readonly overline?: boolean
  readonly smallCaps?: boolean
  readonly color?: string
  readonly opacity?: number
  /** Below 1 condensed, above 1 expanded. */
  readonly fontScale?: number
  readonly caps?: 'all' | 'initial'
  readonly position?: 'superscript' | 'subscript'
}

export interface VsdxParagraphFormat {
  readonly bullet?: string
  readonly indentLeftPx?: number
  readonly indentRightPx?: number
  readonly indentFirstPx?: number
}

export type VsdxTextAlignment = 'left' | 'center' | 'right'

/** What a text says of its page; on a background, of the page that lies on it. */
export type VsdxPageField = 'number' | 'name' | 'count'

/** A value of shape data that a text shows, or a date of the drawing. */
export interface VsdxDataField {
  /** For a date what gives it, "NOW()" or "DOCLASTSAVE()". */
  readonly name: string
  /** The data is that of a group around the shape. */
  readonly ofGroup?: boolean
  /** How the file formats the value, and its unit there. */
  readonly format?: string
  readonly unit?: string
  /** The date that is shown, as "2026-05-31T18:30:00" where its reader was. */
  readonly date?: string
  /** The text is all of these, one behind the other, and `name` the first value among them. */
  readonly joined?: readonly VsdxJoinedPart[]
}

/** Words, or the value of that name. */
export interface VsdxJoinedPart {
  readonly text?: string
  readonly name?: string
}

export interface VsdxTextRun {
  /** A line break starts a new paragraph. */
  readonly text: string
  readonly format?: VsdxTextFormat
  readonly paragraphFormat?: VsdxParagraphFormat
  readonly textAlignment?: VsdxTextAlignment
  /** The run's text is what it says, but for a background, where it stands for it while that is shown alone. */
  readonly pageField?: VsdxPageField
  /** The run's text is what it says. */
  readonly dataField?: VsdxDataField
}

export interface VsdxTextMargins {
  readonly left?: number
  readonly right?: number
  readonly top?: number
  readonly bottom?: number
}

/** The text of a shape or connector. */
export interface VsdxTextContent {
  readonly text?: string
  /** Drawn instead of `text`; both always say the same. */
  readonly textRuns?: readonly VsdxTextRun[]
  readonly textFormat?: VsdxTextFormat
  readonly textAlignment?: VsdxTextAlignment
  readonly verticalAlignment?: 'top' | 'middle' | 'bottom'
  readonly textMargins?: VsdxTextMargins
  /** Degrees clockwise about the middle of the text's box, as texts of lanes stand; the margins give the unturned box. */
  readonly textRotation?: number
  readonly textBackground?: string
  readonly textBackgroundOpacity?: number
  readonly textDirection?: 'vertical'
  readonly defaultTabStopPx?: number
}

export interface ShapeGeometryPath {
  /** SVG path data in the geometry's own box. */
  readonly d: string
  readonly transform?: string
  /** A path without a paint of its own takes the element's. */
  readonly fill?: string
  readonly noFill?: boolean
  readonly fillOpacity?: number
  readonly stroke?: string
  readonly noLine?: boolean
  readonly strokeOpacity?: number
  readonly strokeWidth?: number
}

export interface ShapeTextSlot {
  readonly id: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly text?: string
}

/** An outline with a box of its own, which is stretched onto the element's box. */
export interface ShapeGeometry {
  readonly width: number
  readonly height: number
  readonly minX?: number
  readonly minY?: number
  readonly paths: readonly ShapeGeometryPath[]
  readonly textSlots?: readonly ShapeTextSlot[]
}

export interface VsdxGradientStop {
  readonly position: number
  readonly color: string
  readonly opacity?: number
}

export interface VsdxGradient {
  readonly angle?: number
  readonly stops: readonly VsdxGradientStop[]
}

export type ShapeDataValue = string | number | boolean

export interface ShapeDataField {
  readonly name: string
  readonly label: string
  readonly type: 'string' | 'number' | 'date' | 'boolean'
  readonly value: ShapeDataValue
  readonly prompt?: string
  readonly format?: string
}

export interface VsdxDataGraphic {
  /** "text", "bar" or "color"; anything else is an icon. */
  readonly type: string
  /** The field of the shape's data that is shown. */
  readonly fieldName: string
  readonly label?: string
  /** Shown when the shape lacks the field. */
  readonly value?: ShapeDataValue
}

export interface VsdxShape extends ElementBase, VsdxTextContent {
  readonly kind: 'shape'
  /** A preset outline's name ("rect", "flowChartProcess"), else the master's own name, else "Shape". */
  readonly shapeType: string
  /** The drawing's own master that the shape is an instance of. */
  readonly masterId?: number
  /** Where the shape was dropped from. */
  readonly sourceStencilId?: string
  readonly sourceMasterId?: number
  readonly sourceMasterGuid?: string
  readonly semanticRole?: string
  readonly cornerRadius?: number
  /** SVG path data in the element's own pixels, drawn at its corner and not stretched. */
  readonly path?: string
  /** Wins over `path`. */
  readonly geometry?: ShapeGeometry
  readonly fillOpacity?: number
  readonly fillGradient?: VsdxGradient
  /** 2 to 24: hatch lines in `fill` over `fillBackground`. */
  readonly fillPatternCode?: number
  readonly fillBackground?: string
  readonly fillBackgroundOpacity?: number
  /** Members, their boxes in page coordinates as if this shape were not turned. */
  readonly children?: readonly VsdxElement[]
  readonly connectionPoints?: readonly Point[]
  /** By field name. */
  readonly shapeData?: Readonly<Record<string, ShapeDataField>>
  readonly dataGraphic?: VsdxDataGraphic
}

/** A line end: a code from 0 to 45, as number or text, or one of seven names. */
export type VsdxArrow = number | string

/** Where the text of a connector stands: its middle, in page coordinates. */
export interface VsdxConnectorTextBox {
  readonly x: number
  readonly y: number
  readonly width?: number
  readonly height?: number
  readonly rotation?: number
  readonly background?: string
  readonly backgroundOpacity?: number
}

export interface VsdxConnector extends ElementBase, VsdxTextContent {
  readonly kind: 'connector'
  /** Plain lines are never routed anew by layouts, and need no ends. */
  readonly edgeKind?: 'connector' | 'line'
  readonly connectorType: 'straight' | 'elbow' | 'curved'
  readonly routeMode?: 'straight' | 'manual' | 'auto'
  /** Bends, both ends left out. */
  readonly routePoints?: readonly Point[]
  /** The drawn line in page coordinates. Given as an empty text, it is made anew. */
  readonly path: string
  /** `sourceShapeId` of the shape that an end is glued to. */
  readonly fromShapeId?: number
  readonly toShapeId?: number
  /** 0 top, 1 right, 2 bottom, 3 left. */
  readonly fromConnectionSite?: number
  readonly toConnectionSite?: number
  /** Fractions of the glued shape's box. */
  readonly fromConnectionPosition?: Point
  readonly toConnectionPosition?: Point
  /** Index into the glued shape's `connectionPoints`. */
  readonly fromConnectionPointIndex?: number
  readonly toConnectionPointIndex?: number
  readonly startArrow?: VsdxArrow
  readonly endArrow?: VsdxArrow
  readonly arrowSize?: 'small' | 'medium' | 'large'
  readonly lineJoin?: 'round' | 'bevel' | 'miter'
  /** Without it the text stands where the route suggests. */
  readonly textBox?: VsdxConnectorTextBox
  /** What stands beside the line, such as how many there are at its ends. It follows the nearer end. */
  readonly children?: readonly VsdxElement[]
}

export interface VsdxImage extends ElementBase {
  readonly kind: 'image'
  /** A data address when embedded. Any other address is an external picture, or one that the host holds. */
  readonly src: string
  readonly imageFit?: 'fill' | 'contain' | 'cover'
  readonly opacity?: number
  readonly relationshipId?: string
}

/** The name of a field of any kind of element. */
export type VsdxElementField = keyof VsdxShape | keyof VsdxConnector | keyof VsdxImage

/** New values of any fields but `id`, `kind` and `sourceShapeId`; a field given as undefined is removed. */
export type VsdxElementChanges = {
  readonly [K in Exclude<VsdxElementField, 'id' | 'kind' | 'sourceShapeId'>]?:
    | (K extends keyof VsdxShape ? VsdxShape[K] : never)
    | (K extends keyof VsdxConnector ? VsdxConnector[K] : never)
    | (K extends keyof VsdxImage ? VsdxImage[K] : never)
}

export type { Point }
