/*
 * Works out the outline that clips a picture. Its own geometry comes first, then the outline of
 * its preset shape, and either is stretched from its own coordinates to the width and height of
 * the element.
 */
import { canvasGeometryOf } from './custom-geometry'
import type { DrawingElement } from './drawing-element'
import { formatPathData, multiply, parsePathData, parseSvgTransform, transformPath } from './path-data'
import { presetOutline } from './preset-outline'

/** Path data of the outline that a picture is cut to, within its box; nothing for one that fills it. */
export function cutOutline({
  geometry: own,
  shapeType = 'rect',
  width,
  height,
}: Pick<DrawingElement, 'geometry' | 'shapeType' | 'width' | 'height'>): string | undefined {
  const isPlain = /^(?:rect|rectangle|textBox)$/.test(shapeType)
  const preset = own?.paths.length || isPlain ? undefined : presetOutline(shapeType, width, height)
  const geometry = preset ? canvasGeometryOf(preset) : own
  if (!geometry?.paths.length) return undefined
  const { minX = 0, minY = 0 } = geometry
  const [across, down] = [width / geometry.width, height / geometry.height]
  // Takes x to (x - minX) * across: with a `minX` of 10, a geometry 100 wide and a box 200 wide,
  // 60 lands on 100.
  const place = [across, 0, 0, down, -minX * across, -minY * down] as const
  const paths = geometry.paths.filter(({ noFill }) => !noFill)
  return paths
    .map(({ d, transform }) => {
      // Joined into one matrix, so the points are transformed only once.
      const matrix = transform ? multiply(place, parseSvgTransform(transform)) : place
      return formatPathData(transformPath(parsePathData(d), matrix))
    })
    .join(' ')
}
