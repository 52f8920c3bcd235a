import type { DrawingGeometry, Point } from './drawing-element'

/** Whether a shape is seen in a mirror: left and right, or top and bottom, change places. Its text stays as it is. */
export interface Mirroring {
  readonly flipH?: boolean | undefined
  readonly flipV?: boolean | undefined
}

export function mirroredGeometry(geometry: DrawingGeometry, { flipH, flipV }: Mirroring): DrawingGeometry {
  if (!flipH && !flipV) return geometry
  const { minX = 0, minY = 0, width, height } = geometry
  const corner = `translate(${flipH ? 2 * minX + width : 0} ${flipV ? 2 * minY + height : 0})`
  const mirror = `${corner} scale(${flipH ? -1 : 1} ${flipV ? -1 : 1})`
  const paths = geometry.paths.map((path) => ({
    ...path,
    transform: path.transform ? `${mirror} ${path.transform}` : mirror,
  }))
  return { ...geometry, paths }
}

/** A place in a shape's box, in fractions of it. */
export const mirroredPlace = ({ x, y }: Point, { flipH, flipV }: Mirroring): Point => ({
  x: flipH ? 1 - x : x,
  y: flipV ? 1 - y : y,
})
