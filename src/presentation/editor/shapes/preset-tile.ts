import { drawingmlCustomGeometrySvgPath, presetGeometry } from '@/graphics/shapes'

/** One choice in a gallery of outlines. */
export interface PresetTile {
  readonly id: string
  readonly label: string
  /** SVG path data in a box of `TILE`; the outline of the preset named by the id unless given. */
  readonly path?: string
}

/** Pixels. */
export const TILE = { width: 22, height: 18 }

const drawn = new Map<string, string>()

export function tilePath({ id, path }: PresetTile): string {
  if (path !== undefined) return path
  let found = drawn.get(id)
  if (found === undefined) {
    const geometry = presetGeometry(id, TILE.width, TILE.height)
    // Parts that are only shaded would draw the same lines twice.
    const lines = geometry?.paths.filter(({ stroke }) => stroke !== false) ?? []
    found = lines.map(({ commands }) => drawingmlCustomGeometrySvgPath(commands)).join(' ')
    drawn.set(id, found)
  }
  return found
}
