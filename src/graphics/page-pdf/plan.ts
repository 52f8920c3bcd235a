/*
 * Pages as lists of what is drawn on them, in painting order. Lengths are points, counted from the page's top left
 * corner; y grows downwards. Colours are written as "#rrggbb".
 */

/** a, b, c, d, e, f: x' = a·x + c·y + e and y' = b·x + d·y + f. */
export type Matrix = readonly [number, number, number, number, number, number]

export interface Rectangle {
  readonly x: number
  readonly top: number
  readonly width: number
  readonly height: number
}

export interface TextItem {
  readonly kind: 'text'
  readonly text: string
  /** What searching and copying find, where other characters are drawn. */
  readonly actualText?: string
  readonly x: number
  readonly baseline: number
  /** The room that the text takes on the page; its letters are stretched to it. */
  readonly width: number
  /** Where the letters stand in their room when they keep their shape instead. */
  readonly place?: 'start' | 'middle' | 'end'
  /** A sign of a formula that has grown to this height, or to this width. */
  readonly grown?: Rectangle & { readonly isAcross?: boolean }
  readonly fontFamily: string
  /** The whole list of families, for drawing it on a canvas. */
  readonly cssFontFamily?: string
  readonly fontSize: number
  readonly fontWeight: number
  readonly fontStyle: 'normal' | 'italic'
  readonly color: string
  readonly opacity: number
  readonly letterSpacing?: number
  /** Whether letters such as "AV" are drawn closer together. */
  readonly isKerned?: boolean
  /** A line around the letters, which lies beneath them. */
  readonly outline?: { readonly color: string; readonly width: number }
  /** How far lines under and through the text reach. */
  readonly underline?: number
  readonly strikethrough?: number
}

export interface RectangleItem extends Rectangle {
  readonly kind: 'rectangle'
  readonly fill: string
  readonly opacity: number
}

export interface LineItem {
  readonly kind: 'line'
  readonly x1: number
  readonly top1: number
  readonly x2: number
  readonly top2: number
  readonly thickness: number
  readonly color: string
  readonly opacity: number
  readonly dashArray?: readonly number[]
}

export interface GradientStop {
  readonly offset: number
  readonly color: string
  readonly opacity: number
}

/** Colours that run along a line, or outwards from a circle. The first and the last go on beyond their ends. */
export interface GradientPaint {
  readonly kind: 'linear' | 'radial'
  /** Two points, or two circles: x, y and radius of the inner one, then of the outer one. */
  readonly coordinates: readonly number[]
  /** From the gradient's coordinates to those of the path. */
  readonly transform: Matrix
  readonly stops: readonly GradientStop[]
}

export interface PathItem {
  readonly kind: 'path'
  /** SVG path data, in coordinates that `transform` maps to the page. */
  readonly path: string
  readonly transform: Matrix
  readonly fill?: string | GradientPaint
  readonly isEvenOdd?: boolean
  readonly fillOpacity: number
  readonly stroke?: string
  readonly strokeWidth: number
  readonly strokeOpacity: number
  readonly dashArray?: readonly number[]
  /** As SVG names them; "butt" and "miter" unless given. */
  readonly lineCap?: 'round' | 'square'
  readonly lineJoin?: 'round' | 'bevel'
}

/** Pixels in the form in which a PDF holds them. */
export interface PackedPixels {
  readonly width: number
  readonly height: number
  readonly colors: Uint8Array
  /** Nothing for what is wholly opaque. */
  readonly alpha?: Uint8Array
}

export interface ImageItem extends Rectangle {
  readonly kind: 'image'
  /** A file; empty for what was painted for the page. */
  readonly bytes: Uint8Array
  readonly mimeType: 'image/png' | 'image/jpeg'
  /** What was painted. It is large, and packed once nothing more is painted with it. */
  readonly canvas?: HTMLCanvasElement
  readonly packed?: PackedPixels
  readonly opacity: number
}

export interface GroupItem {
  readonly kind: 'group'
  readonly transform?: Matrix
  /** In the group's own coordinates. */
  readonly clip?: Rectangle
  /** Path data in these coordinates, where that is no rectangle. */
  readonly outline?: string
  readonly isEvenOdd?: boolean
  /** How the group's colours are mixed with those below. */
  readonly blend?: 'Multiply' | 'Screen' | 'Darken' | 'Lighten' | 'Overlay'
  readonly items: readonly PageItem[]
}

export type PageItem = TextItem | RectangleItem | LineItem | PathItem | ImageItem | GroupItem

/** A part of a page that leads elsewhere. */
export interface LinkArea extends Rectangle {
  /** An address, or "#" and the name of a place. */
  readonly target: string
}

/** A point of a page that links may lead to. */
export interface NamedPlace {
  readonly name: string
  readonly x: number
  readonly top: number
}

export interface PlanPage {
  readonly width: number
  readonly height: number
  readonly background?: string
  readonly items: readonly PageItem[]
  readonly links?: readonly LinkArea[]
  readonly places?: readonly NamedPlace[]
}

export interface PagePlan {
  readonly title?: string
  readonly pages: readonly PlanPage[]
}
