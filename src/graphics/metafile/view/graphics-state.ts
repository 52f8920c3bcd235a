import type { ColorText } from '../color'
import type { ColorAdjustment } from '../command'
import type { MetafileDocument } from '../document'
import {
  type BrushObject,
  DEFAULT_METAFILE_FONT,
  type FontObject,
  type PatternBrushObject,
  type PenObject,
} from '../drawing-objects'
import type { Point, Rect } from '../geometry'
import { createMetafileMappingState, type MetafileMappingState } from '../mapping'

/** Cuts what's drawn to a shape, or to all but some rectangles. */
export type ClipOperation =
  | { readonly rects: readonly Rect[]; readonly difference: boolean }
  | { readonly path: Path2D; readonly rule: CanvasFillRule }

/** Colours that records may change while they're selected. */
export interface Palette {
  entries: readonly ColorText[]
}

/** All that "save" keeps. Values in it are replaced, never changed, except the palette. */
export interface MetafileGraphicsState extends MetafileMappingState {
  pen: PenObject
  brush: BrushObject | PatternBrushObject
  font: FontObject
  palette: Palette
  backgroundColor: ColorText
  /** 1 transparent, 2 opaque */
  backgroundMode: number
  textColor: ColorText
  textAlign: number
  textCharacterExtra: number
  textBreakExtra: number
  textBreakCount: number
  polyFillMode: number
  rop2: number
  stretchMode: number
  layoutMode: number
  /** 2 draws arcs with the clock, others against it. */
  arcDirection: number
  miterLimit: number
  lineCap: number
  lineJoin: number
  brushOrigin: Point
  /** Where lines go on. */
  current: Point
  compositingMode: GlobalCompositeOperation
  smoothing: { readonly enabled: boolean; readonly quality: ImageSmoothingQuality }
  colorAdjustment: ColorAdjustment | undefined
  clipOperations: readonly ClipOperation[]
  /** The clip consists of rectangles alone, and `clipRectangles` says which. */
  clipReplayable: boolean
  clipRectangles: readonly Rect[]
}

export const COPY_PEN = 13
export const HALFTONE = 4

export function createGraphicsState(document: MetafileDocument, surface: Rect): MetafileGraphicsState {
  return {
    ...createMetafileMappingState(document),
    pen: { kind: 'pen', style: 0, width: 1, color: 'rgb(0, 0, 0)' },
    brush: { kind: 'brush', style: 0, color: 'rgb(255, 255, 255)', hatch: 0 },
    font: DEFAULT_METAFILE_FONT,
    palette: { entries: Array.from({ length: 256 }, (_, gray) => `rgb(${gray}, ${gray}, ${gray})`) },
    backgroundColor: 'rgb(255, 255, 255)',
    backgroundMode: 1,
    textColor: 'rgb(0, 0, 0)',
    textAlign: 0,
    textCharacterExtra: 0,
    textBreakExtra: 0,
    textBreakCount: 0,
    polyFillMode: 1,
    rop2: COPY_PEN,
    stretchMode: 1,
    layoutMode: 0,
    arcDirection: 1,
    miterLimit: 10,
    lineCap: 0,
    lineJoin: 0,
    brushOrigin: { x: 0, y: 0 },
    current: { x: 0, y: 0 },
    compositingMode: 'source-over',
    smoothing: { enabled: false, quality: 'low' },
    colorAdjustment: undefined,
    clipOperations: [],
    clipReplayable: true,
    clipRectangles: [surface],
  }
}
