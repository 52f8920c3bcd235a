import type { Matrix, VsdxShadow } from '../model'
import type { FillPattern } from './fill-pattern'

/**
 * What a page is painted on: a canvas or an SVG document. Both get the same calls, so both show the same picture.
 * Coordinates are the page's, or those of the group that is being drawn.
 */
export interface PageSurface {
  /** Draws a group, turned or moved by the matrix. `marks` are data attributes for those who read the SVG. */
  group(options: GroupOptions, draw: () => void): void
  /** `place` is applied to the path's points, not to its line. */
  path(d: string, paint: PathPaint, place?: Matrix): void
  text(piece: PlacedText): void
  image(picture: PlacedPicture): void
}

export interface GroupOptions {
  readonly matrix?: Matrix
  readonly marks?: Readonly<Record<string, string>>
}

export interface GradientFill {
  readonly kind: 'gradient'
  readonly x1: number
  readonly y1: number
  readonly x2: number
  readonly y2: number
  readonly stops: readonly { readonly position: number; readonly color: string; readonly opacity: number }[]
}

export interface PatternFill {
  readonly kind: 'pattern'
  readonly pattern: FillPattern
  readonly color: string
  readonly opacity: number
  readonly background: string
  readonly backgroundOpacity: number
}

export type FillPaint = string | GradientFill | PatternFill

export interface StrokePaint {
  readonly color: string
  readonly width: number
  readonly opacity: number
  readonly dash: readonly number[]
  readonly cap: CanvasLineCap
  readonly join: CanvasLineJoin
}

export interface PathPaint {
  readonly fill?: FillPaint
  readonly fillOpacity?: number
  readonly stroke?: StrokePaint
  readonly shadow?: VsdxShadow
  readonly marks?: Readonly<Record<string, string>>
}

/** A font as canvases and SVG take it. */
export interface TextStyle {
  /** A CSS family list. */
  readonly family: string
  readonly size: number
  readonly isBold: boolean
  readonly isItalic: boolean
  readonly isSmallCaps: boolean
  readonly stretch: 'condensed' | 'normal' | 'expanded'
  readonly color: string
  readonly opacity: number
  /** How far the baseline lies above that of the line. */
  readonly rise: number
  readonly underline: 'none' | 'single' | 'double'
  readonly isStruck: boolean
  readonly isOverlined: boolean
}

export interface PlacedText {
  readonly text: string
  /** Of the text's left end, middle or right end, as `anchor` says. */
  readonly x: number
  readonly baseline: number
  readonly anchor: 'start' | 'middle' | 'end'
  readonly width: number
  readonly style: TextStyle
  /** The way of its paragraph, which marks between letters of two ways follow. */
  readonly isRightToLeft?: boolean
}

export interface PlacedPicture {
  readonly src: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly fit: 'fill' | 'contain' | 'cover'
  readonly opacity: number
  readonly shadow?: VsdxShadow
  readonly marks?: Readonly<Record<string, string>>
}

/** The offset of a shadow in pixels, with what shadows look like where they don't say. */
export function shadowLook({ angle = 45, distancePx = 3, blurPx = 4, color = '#000000', opacity = 0.35 }: VsdxShadow) {
  const radians = (angle * Math.PI) / 180
  return {
    dx: Math.cos(radians) * distancePx,
    dy: Math.sin(radians) * distancePx,
    blur: Math.max(0, blurPx),
    color,
    opacity,
  }
}
