/*
 * Models drawing as readonly data: a union of small objects told apart by `kind`, so that a switch
 * on it narrows to the right fields. A record of a document holds at most one command, and a group
 * stands in where several are needed. Many commands only change state or fill the table of
 * objects, and later shapes and texts depend on them, so the order is part of the meaning. Vector
 * and string commands carry their own paints instead.
 */
import type { ColorText } from './color'
import type { MetafileDocument } from './document'
import type {
  ImageAttributes,
  MetafileFont,
  MetafileImageEffect,
  MetafileObject,
  MetafilePaint,
  MetafileStroke,
  VectorPath,
} from './drawing-objects'
import type { Matrix, Point, Rect, Size } from './geometry'

/** What one record asks for. Players do the commands in order; a kind that they don't know does nothing. */
export type MetafileCommand =
  | GroupCommand
  /** Understood, with nothing to draw. */
  | { readonly kind: 'noop'; readonly reason: string }
  /** Kept only for callers that ask for it. */
  | { readonly kind: 'unsupported'; readonly type: number; readonly data: Uint8Array }
  | MappingCommand
  | StateCommand
  | ObjectCommand
  | ShapeCommand
  | ClipCommand
  | RegionCommand
  | TextCommand
  | StringCommand
  | DriverStringCommand
  | BitmapCommand
  | EncodedBitmapCommand
  | EmbeddedMetafileCommand
  | NestedMetafileCommand
  | VectorCommand

export interface GroupCommand {
  readonly kind: 'group'
  readonly commands: readonly MetafileCommand[]
  /** The commands have transforms of their own, which last from one such group to the next. */
  readonly graphicsMode?: 'emf-plus'
}

/**
 * Fractions by which the present extents are multiplied: an extent of 1000 with `xNum` 3 and
 * `xDenom` 4 becomes 750. The type doesn't exclude a denominator of zero.
 */
export interface ScaleFields {
  readonly xNum: number
  readonly xDenom: number
  readonly yNum: number
  readonly yDenom: number
}

/**
 * In GDI the window is the logical side and the viewport the device side: with window origin 100
 * and extent 1000, viewport origin 20 and extent 500, x = 300 lands on (300 - 100) * 500 / 1000 +
 * 20 = 120.
 */
export type MappingCommand =
  | { readonly kind: 'set-map-mode'; readonly mode: number }
  | {
      readonly kind: 'set-window-origin' | 'set-viewport-origin' | 'offset-window-origin' | 'offset-viewport-origin'
      /**
       * A new origin for the two "set" kinds, a distance from the present one for the two "offset"
       * kinds.
       */
      readonly point: Point
    }
  | { readonly kind: 'set-window-extent' | 'set-viewport-extent'; readonly size: Size }
  | ({ readonly kind: 'scale-window-extent' | 'scale-viewport-extent' } & ScaleFields)
  | { readonly kind: 'set-world-transform'; readonly matrix: Matrix }
  /** 1 none at all, 2 the matrix before the present one, 3 after it, 4 in its place */
  | { readonly kind: 'modify-world-transform'; readonly matrix: Matrix; readonly mode: number }
  | { readonly kind: 'set-page-transform'; readonly scale: Size }

export interface ColorAdjustment {
  readonly flags: number
  readonly illuminant: number
  readonly redGamma: number
  readonly greenGamma: number
  readonly blueGamma: number
  readonly referenceBlack: number
  readonly referenceWhite: number
  readonly contrast: number
  readonly brightness: number
  readonly colorfulness: number
  readonly redGreenTint: number
}

/**
 * Nothing here draws. After three "save" commands, "restore" with -1 goes back to the third saved
 * state and with 1 to the first, which in GDI also drops the states saved after it.
 */
export type StateCommand =
  | { readonly kind: 'save' }
  /** Negative: so many saved states; positive: the saved state of that number, from the first. */
  | { readonly kind: 'restore'; readonly relative: number }
  | { readonly kind: 'set-background-color' | 'set-text-color'; readonly color: ColorText }
  | {
      /**
       * These kinds share one member, so `Extract` by a single kind would find nothing;
       * `CommandOf` finds it, as it asks whether the wanted kind is among the member's kinds.
       */
      readonly kind:
        | 'set-background-mode'
        | 'set-poly-fill-mode'
        | 'set-rop2'
        | 'set-stretch-mode'
        | 'set-layout'
        | 'set-image-smoothing'
        | 'set-compositing-mode'
      readonly mode: number
    }
  | { readonly kind: 'set-text-align'; readonly align: number }
  | { readonly kind: 'set-text-character-extra'; readonly extra: number }
  | { readonly kind: 'set-text-justification'; readonly breakExtra: number; readonly breakCount: number }
  | { readonly kind: 'set-color-adjustment'; readonly adjustment: ColorAdjustment }
  | { readonly kind: 'set-arc-direction'; readonly direction: number }
  | { readonly kind: 'set-miter-limit'; readonly limit: number }
  | { readonly kind: 'set-line-cap'; readonly cap: number }
  | { readonly kind: 'set-line-join'; readonly join: number }
  | { readonly kind: 'set-brush-origin'; readonly point: Point }

/**
 * Creating an object doesn't select it. A handle alone doesn't tell a pen from a font; the stored
 * object's `kind` does. Handles from 0x80000000 on can name stock objects that need no creating:
 * 0x80000007 is the black pen of `metafileStockObject`.
 */
export type ObjectCommand =
  | { readonly kind: 'create-object'; readonly handle: number; readonly object: MetafileObject }
  | { readonly kind: 'select-object' | 'delete-object'; readonly handle: number }
  | {
      readonly kind: 'set-palette-entries'
      /** The selected palette when absent. */
      readonly handle?: number
      readonly start: number
      readonly entries: readonly ColorText[]
      readonly size?: number
    }

/**
 * In GDI "chord" joins the ends by a straight line, "pie" joins both to the centre, and "arc-to"
 * first draws a line from the current position to the start.
 */
export type ArcMode = 'arc' | 'chord' | 'pie' | 'arc-to'

/**
 * With `to` the current position serves as the first point, as in GDI: two Bézier curves then take
 * six points, otherwise seven.
 */
export type ShapeCommand =
  | { readonly kind: 'move-to' | 'line-to'; readonly point: Point }
  | { readonly kind: 'polyline' | 'bezier'; readonly points: readonly Point[]; readonly to?: boolean }
  | { readonly kind: 'polygon'; readonly points: readonly Point[] }
  | { readonly kind: 'poly-polygon'; readonly polygons: readonly (readonly Point[])[] }
  /** Types: 6 move, 2 line, 4 curve (three points); 1 closes the figure. */
  | { readonly kind: 'poly-draw'; readonly points: readonly Point[]; readonly pointTypes: readonly number[] }
  | { readonly kind: 'rectangle' | 'ellipse'; readonly rect: Rect }
  | { readonly kind: 'round-rectangle'; readonly rect: Rect; readonly corner: Size }
  | { readonly kind: 'arc'; readonly rect: Rect; readonly start: Point; readonly end: Point; readonly mode: ArcMode }
  | {
      readonly kind: 'angle-arc'
      readonly center: Point
      readonly radius: number
      readonly startAngle: number
      readonly sweepAngle: number
    }
  | { readonly kind: 'set-pixel'; readonly point: Point; readonly color: ColorText }
  /** 1 fills the area of the colour, other modes fill up to it. */
  | { readonly kind: 'flood-fill'; readonly point: Point; readonly color: ColorText; readonly mode: number }
  | PathCommand
  | { readonly kind: 'pat-blt'; readonly rop: number; readonly destination: Rect }
  | {
      readonly kind: 'gradient-fill'
      readonly vertices: readonly { readonly point: Point; readonly color: ColorText }[]
      readonly mode: 'horizontal' | 'vertical' | 'triangle'
      /**
       * Places in `vertices`: two for opposite corners of a rectangle, three for a triangle. [0,
       * 1] spans the rectangle between the first two vertices.
       */
      readonly meshes: readonly (readonly number[])[]
    }

/**
 * In GDI, shapes between "begin-path" and "end-path" are collected instead of drawn, and the
 * filling, stroking or clipping that follows uses up that path.
 */
export interface PathCommand {
  readonly kind:
    | 'begin-path'
    | 'end-path'
    | 'close-path'
    | 'abort-path'
    | 'fill-path'
    | 'stroke-path'
    | 'stroke-fill-path'
    | 'flatten-path'
    | 'widen-path'
}

/** Modes: 1 intersect, 2 union, 3 either but not both, 4 exclude, 5 replace, 6 the new without the old. */
export type ClipCommand =
  | { readonly kind: 'reset-clip' }
  | { readonly kind: 'intersect-clip-rect' | 'exclude-clip-rect'; readonly rect: Rect }
  | { readonly kind: 'offset-clip'; readonly point: Point }
  | {
      readonly kind: 'select-clip-region'
      readonly rects: readonly Rect[]
      readonly mode: number
      readonly coordinateSpace?: 'device'
    }
  | { readonly kind: 'select-clip-path'; readonly mode: number }
  | { readonly kind: 'select-clip-object'; readonly handle: number }
  | { readonly kind: 'select-clip-vector-path'; readonly path: VectorPath; readonly mode: number }

/**
 * In GDI "fill" and "frame" are given a brush, "paint" takes the selected one and "invert" needs
 * none, so `brushHandle` has to be optional.
 */
export type RegionOperation = 'fill' | 'frame' | 'invert' | 'paint'

export type RegionCommand =
  | {
      readonly kind: 'paint-region'
      readonly rects: readonly Rect[]
      readonly operation: RegionOperation
      readonly brushHandle?: number
      readonly frame?: Size
    }
  | {
      readonly kind: 'paint-region-object'
      readonly regionHandle: number
      readonly operation: RegionOperation
      readonly brushHandle?: number
      readonly frame?: Size
    }

/**
 * Has no font or colour of its own; those come from the state set before. The bits of `options`
 * add up: 6 fills the bounds and also cuts at them.
 */
export interface TextCommand {
  readonly kind: 'text'
  readonly point: Point
  readonly text: string
  /** 2 fills the bounds, 4 cuts at them, 0x2000 gives two advances for each character. */
  readonly options: number
  readonly bounds?: Rect
  readonly dx?: readonly number[]
}

/**
 * Brings its font and paint along, so it needs no selected font and no "set-text-color" before it.
 */
export interface StringCommand {
  readonly kind: 'draw-string'
  readonly text: string
  readonly rect: Rect
  readonly font: MetafileFont
  readonly paint: MetafilePaint
  readonly alignment?: number
  readonly lineAlignment?: number
}

/**
 * Each character has its own place in `positions`, unless `realizedAdvance` is set: then the
 * font's advances have to give the places after the first.
 */
export interface DriverStringCommand {
  readonly kind: 'draw-driver-string'
  readonly text: string
  readonly font: MetafileFont
  readonly paint: MetafilePaint
  readonly positions: readonly Point[]
  readonly transform?: Matrix
  /** Only the first place is given. */
  readonly realizedAdvance?: boolean
  readonly vertical?: boolean
}

/** The plain copy among the raster operations. */
export const SOURCE_COPY = 0xcc0020

export interface BitmapCommand {
  readonly kind: 'bitmap'
  readonly source: Rect
  readonly destination: Rect
  /** The upper left, upper right and lower left corner. */
  readonly destinationPoints?: readonly Point[]
  /** Empty when the source is the picture itself. */
  readonly dib: Uint8Array
  readonly bitsOffset?: number
  /** 1: the colour table holds places in the palette; 2: the pixels do. */
  readonly colorUsage?: number
  /**
   * The third byte is a truth table, indexed by pattern * 4 + source * 2 + destination. 0xcc is
   * 11001100 in binary, set at 2, 3, 6 and 7, just where the source is 1, hence a plain copy.
   */
  readonly rop: number
  readonly flipX?: boolean
  readonly flipY?: boolean
  readonly colorAdjustable?: boolean
  readonly deviceSource?: boolean
  readonly sourceTransform?: Matrix
  readonly maskDib?: Uint8Array
  readonly maskBitsOffset?: number
  readonly maskColorUsage?: number
  readonly maskOrigin?: Point
  readonly maskMode?: 'rop4' | 'transparent'
  /** Nothing is drawn. */
  readonly compatibilityNoop?: boolean
  readonly scanStart?: number
  readonly scanCount?: number
  readonly opacity?: number
  readonly sourceAlpha?: boolean
  /**
   * Tells whether the colours are already multiplied by alpha: red at half strength is (128, 0, 0,
   * 128) if so and (255, 0, 0, 128) if not.
   */
  readonly premultipliedAlpha?: boolean
  readonly transparentColor?: ColorText
  readonly imageAttributes?: ImageAttributes
  readonly imageEffect?: MetafileImageEffect
}

/**
 * `data` is in the format that `mimeType` names and not a bare DIB, so there are no fields for a
 * pixel offset, a colour table or a raster operation.
 */
export interface EncodedBitmapCommand {
  readonly kind: 'encoded-bitmap'
  readonly source: Rect
  readonly destination: Rect
  readonly destinationPoints?: readonly Point[]
  readonly data: Uint8Array
  readonly mimeType: string
  readonly imageAttributes?: ImageAttributes
  readonly imageEffect?: MetafileImageEffect
}

/** Drawn over the whole picture. */
export interface EmbeddedMetafileCommand {
  readonly kind: 'embedded-metafile'
  readonly data: Uint8Array
  readonly resolvedDocument?: MetafileDocument
}

/**
 * Three corners allow turning and skewing; the fourth follows as upper right + lower left - upper
 * left. (0, 0), (10, 0) and (2, 5) give (12, 5).
 */
export interface NestedMetafileCommand {
  readonly kind: 'nested-metafile'
  readonly data: Uint8Array
  readonly source: Rect
  /** The upper left, upper right and lower left corner. */
  readonly destination: readonly Point[]
  readonly resolvedDocument?: MetafileDocument
}

/**
 * These bring their paints along, where the shape commands rely on selected pens and brushes.
 * `fill` and `stroke` are optional apart from each other, so a shape can have one without the
 * other.
 */
export type VectorCommand =
  | {
      readonly kind: 'draw-vector-path'
      readonly path: VectorPath
      readonly fill?: MetafilePaint
      readonly stroke?: MetafileStroke
      readonly fillRule?: 'nonzero' | 'evenodd'
    }
  | {
      readonly kind: 'paint-ellipse'
      readonly rect: Rect
      readonly fill?: MetafilePaint
      readonly stroke?: MetafileStroke
    }
  | {
      readonly kind: 'paint-angle-arc'
      readonly rect: Rect
      readonly startAngle: number
      readonly sweepAngle: number
      readonly mode: 'arc' | 'pie'
      readonly fill?: MetafilePaint
      readonly stroke?: MetafileStroke
    }
  | { readonly kind: 'fill-rects'; readonly rects: readonly Rect[]; readonly paint: MetafilePaint }
  | { readonly kind: 'clear'; readonly color: ColorText }

/** The command of a kind, also where several kinds share their fields. */
export type CommandOf<Kind extends MetafileCommand['kind']> = MetafileCommand extends infer Command
  ? Command extends { readonly kind: infer Kinds }
    ? Kind extends Kinds
      ? Command
      : never
    : never
  : never
