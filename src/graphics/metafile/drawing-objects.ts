import type { ColorText } from './color'
import type { Matrix, Point, Rect } from './geometry'

/** What "create-object" puts into the table from which later records select. */
export type MetafileObject = PenObject | BrushObject | PatternBrushObject | FontObject | PaletteObject | RegionObject

export interface PenObject {
  readonly kind: 'pen'
  /** The low four bits: 0 solid, 1 dash, 2 dot, 3 dash-dot, 4 dash-dot-dot, 5 none, 6 inside, 7 own pattern, 8 alternate. */
  readonly style: number
  readonly width: number
  readonly color: ColorText
  readonly paletteIndex?: number
  readonly brush?: BrushObject | PatternBrushObject
  readonly dashPattern?: readonly number[]
}

export interface BrushObject {
  readonly kind: 'brush'
  /** 0 solid, 1 none, 2 hatched */
  readonly style: number
  readonly color: ColorText
  readonly hatch: number
  readonly paletteIndex?: number
}

export interface PatternBrushObject {
  readonly kind: 'pattern-brush'
  readonly dib: Uint8Array
  readonly bitsOffset?: number
  readonly colorUsage?: number
  /** The colours are those of text and background at the time of drawing. */
  readonly monochrome?: boolean
  /** Set pixels take the background colour and others that of the text. */
  readonly invertMonochrome?: boolean
  /** From a bitmap of an old device: painted as solid black. */
  readonly bitmap16Compatibility?: boolean
}

export interface FontObject {
  readonly kind: 'font'
  readonly height: number
  readonly width: number
  /** Tenths of a degree, against the clock. */
  readonly escapement: number
  readonly orientation: number
  readonly weight: number
  readonly italic: boolean
  readonly underline: boolean
  readonly strikeOut: boolean
  readonly charset: number
  readonly faceName: string
}

export interface PaletteObject {
  readonly kind: 'palette'
  readonly entries: readonly ColorText[]
}

export interface RegionObject {
  readonly kind: 'region'
  readonly rects: readonly Rect[]
}

export const DEFAULT_METAFILE_FONT: FontObject = Object.freeze({
  kind: 'font',
  height: -12,
  width: 0,
  escapement: 0,
  orientation: 0,
  weight: 400,
  italic: false,
  underline: false,
  strikeOut: false,
  charset: 0,
  faceName: 'sans-serif',
})

const brush = (color: ColorText, style = 0): BrushObject => ({ kind: 'brush', style, color, hatch: 0 })
const pen = (color: ColorText, style = 0): PenObject => ({ kind: 'pen', style, width: 1, color })
const font = (): FontObject => ({ ...DEFAULT_METAFILE_FONT })

const STOCK_OBJECTS: Readonly<Record<number, () => MetafileObject>> = {
  0: () => brush('rgb(255, 255, 255)'),
  1: () => brush('rgb(192, 192, 192)'),
  2: () => brush('rgb(128, 128, 128)'),
  3: () => brush('rgb(64, 64, 64)'),
  4: () => brush('rgb(0, 0, 0)'),
  5: () => brush('rgba(0, 0, 0, 0)', 1),
  6: () => pen('rgb(255, 255, 255)'),
  7: () => pen('rgb(0, 0, 0)'),
  8: () => pen('rgba(0, 0, 0, 0)', 5),
  10: font,
  11: font,
  12: font,
  13: font,
  14: font,
  16: font,
  17: font,
}

/** The object that every system provides under a handle whose highest bit is set. */
export function metafileStockObject(handle: number): MetafileObject | undefined {
  return handle >= 0x80000000 ? STOCK_OBJECTS[handle - 0x80000000]?.() : undefined
}

export type MetafilePaint =
  | { readonly kind: 'solid'; readonly color: ColorText }
  | { readonly kind: 'hatch'; readonly hatch: number; readonly foreground: ColorText; readonly background: ColorText }
  | TexturePaint
  | EncodedTexturePaint
  | LinearGradientPaint
  | RadialGradientPaint

export interface TexturePaint {
  readonly kind: 'texture'
  /** 32 bits a pixel, from the top, the pixels from byte 56 on. */
  readonly dib: Uint8Array
  readonly width: number
  readonly height: number
  /** 0 tile, 1 flipped in x, 2 in y, 3 in both, 4 once */
  readonly wrapMode: number
  readonly matrix?: Matrix
}

export interface EncodedTexturePaint {
  readonly kind: 'encoded-texture'
  readonly data: Uint8Array
  readonly mimeType: string
  readonly wrapMode: number
  readonly matrix?: Matrix
}

export interface LinearGradientPaint {
  readonly kind: 'linear-gradient'
  readonly rect: Rect
  readonly startColor: ColorText
  readonly endColor: ColorText
  readonly wrapMode: number
  readonly matrix?: Matrix
}

export interface GradientStop {
  readonly offset: number
  readonly color: ColorText
}

export interface RadialGradientPaint {
  readonly kind: 'radial-gradient'
  readonly center: Point
  readonly radius: number
  /** In the centre. */
  readonly startColor: ColorText
  readonly endColor: ColorText
  readonly stops?: readonly GradientStop[]
  readonly matrix?: Matrix
}

export interface ArrowCap {
  readonly kind: 'arrow'
  readonly width: number
  readonly height: number
  readonly middleInset: number
  readonly filled: boolean
  readonly widthScale: number
}

/** A shape of the file's own; its units are widths of the line, and the line runs towards positive y. */
export interface PathCap {
  readonly kind: 'path'
  readonly path: VectorPath
  readonly filled: boolean
  readonly widthScale: number
}

export interface MetafileStroke {
  readonly paint: MetafilePaint
  readonly width: number
  readonly startCap?: number
  readonly endCap?: number
  readonly join?: number
  readonly miterLimit?: number
  readonly dashStyle?: number
  readonly dashOffset?: number
  readonly dashPattern?: readonly number[]
  readonly customStartCap?: ArrowCap | PathCap
  readonly customEndCap?: ArrowCap | PathCap
}

/** Types: the low four bits are 0 start, 1 line, 3 curve (three points); 0x80 closes the figure. */
export interface VectorPath {
  readonly points: readonly Point[]
  readonly pointTypes: readonly number[]
}

export interface MetafileFont {
  readonly family: string
  /** Pixels at 96 per inch. */
  readonly size: number
  readonly bold?: boolean
  readonly italic?: boolean
  readonly underline?: boolean
  readonly strikeOut?: boolean
}

export interface ImageAttributes {
  readonly wrapMode: number
  readonly clampColor: ColorText
  readonly objectClamp: number
}

export type MetafileImageEffect =
  | { readonly kind: 'blur'; readonly radius: number; readonly expandEdge: boolean }
  | { readonly kind: 'sharpen'; readonly radius: number; readonly amount: number }
  | { readonly kind: 'tint'; readonly hue: number; readonly amount: number }
  | { readonly kind: 'brightness-contrast'; readonly brightness: number; readonly contrast: number }
  | {
      readonly kind: 'color-balance'
      readonly cyanRed: number
      readonly magentaGreen: number
      readonly yellowBlue: number
    }
  | { readonly kind: 'color-curve'; readonly adjustment: number; readonly channel: number; readonly intensity: number }
  | {
      readonly kind: 'color-lookup-table'
      readonly blue: Uint8Array
      readonly green: Uint8Array
      readonly red: Uint8Array
      readonly alpha: Uint8Array
    }
  | { readonly kind: 'color-matrix'; readonly matrix: readonly number[] }
  | {
      readonly kind: 'hue-saturation-lightness'
      readonly hue: number
      readonly saturation: number
      readonly lightness: number
    }
  | { readonly kind: 'levels'; readonly highlight: number; readonly midtone: number; readonly shadow: number }
  | { readonly kind: 'red-eye'; readonly areas: readonly Rect[] }
