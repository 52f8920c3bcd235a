/*
 * Works out and changes the rounding of corners, held between zero and half the shorter side: a
 * box of 100 by 50 takes at most 25.
 */
import type { DrawingElement } from '@/graphics/shapes'

const ROUND = new Set(['roundRect', 'roundedRectangle', 'flowChartAlternateProcess'])

/**
 * A shape with paths of its own in `geometry` has none, whatever its type.
 */
export const hasCornerRadius = ({ kind, shapeType = '', geometry }: DrawingElement): boolean =>
  kind === 'shape' && ROUND.has(shapeType) && !geometry?.paths.length

const mostOf = ({ width, height }: DrawingElement) => Math.min(Math.abs(width), Math.abs(height)) / 2

/** As drawn: a shape that names none has a sixth of its shorter side. */
export const cornerRadiusOf = (element: DrawingElement): number =>
  Math.min(mostOf(element), Math.max(0, element.cornerRadius ?? mostOf(element) / 3))

export const changeCornerRadius = (element: DrawingElement, by: number): DrawingElement => ({
  ...element,
  cornerRadius: Math.min(mostOf(element), Math.max(0, cornerRadiusOf(element) + by)),
})
