import { presetShapePath } from '@/graphics/shapes'
import type { VsdxShape } from './element'
import { formatPathData, parsePathData, roundLength, transformPath } from '@/graphics/shapes'

const ROUNDED = new Set(['roundedRectangle', 'roundRect', 'flowChartAlternateProcess'])
const RECTANGLE = presetShapePath('rect')

/** Some rectangles have round corners by their name, all others when they say how round. */
const hasRoundCorners = ({ shapeType, cornerRadius }: Pick<VsdxShape, 'shapeType' | 'cornerRadius'>): boolean =>
  ROUNDED.has(shapeType) || (cornerRadius !== undefined && presetShapePath(shapeType) === RECTANGLE)

/** Corners are rounded by a share of the shorter side unless the shape says how much. */
export function vsdxCornerRadius({
  width,
  height,
  cornerRadius,
}: Pick<VsdxShape, 'width' | 'height' | 'cornerRadius'>) {
  const side = Math.min(Math.abs(width), Math.abs(height))
  const radius = cornerRadius !== undefined && Number.isFinite(cornerRadius) ? cornerRadius : Math.max(8, side / 6)
  return Math.min(Math.max(0, radius), side / 2)
}

/** SVG path data of a shape that has no outline of its own, in pixels from the corner of its box. */
export function presetOutline(shape: Pick<VsdxShape, 'shapeType' | 'width' | 'height' | 'cornerRadius'>): string {
  const { shapeType, width: w, height: h } = shape
  if (!hasRoundCorners(shape)) {
    // Outlines by name run from 1 to 99, so that a line isn't cut off on a small preview.
    const path = parsePathData(presetShapePath(shapeType))
    return formatPathData(transformPath(path, [w / 98, 0, 0, h / 98, -w / 98, -h / 98]))
  }
  const r = roundLength(vsdxCornerRadius(shape))
  const arc = (x: number, y: number) => `A ${r} ${r} 0 0 1 ${x} ${y}`
  return r
    ? `M ${r} 0 L ${w - r} 0 ${arc(w, r)} L ${w} ${h - r} ${arc(w - r, h)} L ${r} ${h} ${arc(0, h - r)} L 0 ${r} ${arc(r, 0)} Z`
    : `M 0 0 L ${w} 0 L ${w} ${h} L 0 ${h} Z`
}

/** A group that shows its members only: it has no outline that could be painted. */
export const isBareGroup = ({ children, geometry, path, fill, stroke }: VsdxShape): boolean =>
  Boolean(children?.length) && !geometry && !path && fill === 'none' && stroke === 'none'

export const isRoundedRectangle = (shape: VsdxShape): boolean =>
  hasRoundCorners(shape) && !shape.geometry?.paths.length && !shape.path
