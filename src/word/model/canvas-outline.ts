/*
 * Rewrites a shape's path commands as the geometry that canvases draw, keeping track of the
 * current point, because an arc comes in with a start angle and a turn but goes out with its end
 * point.
 */
import { canvasGeometryOf, type CustomGeometryCommand, type DrawingGeometry } from '@/graphics/shapes'
import type { CustomGeometry, PathCommand } from './records/drawing'

/** A shape's own outline as canvases draw it. */
export const canvasOutline = ({ width, height, paths }: CustomGeometry): DrawingGeometry =>
  canvasGeometryOf({
    width,
    height,
    commands: [],
    paths: paths.map(({ commands, fill, stroke }) => ({
      commands: svgCommands(commands),
      ...((fill === false || fill === 'none') && { fill: 'none' }),
      ...(stroke === false && { stroke }),
    })),
  })

/** Arcs begin where the path stands, at an angle of their ellipse. */
function svgCommands(commands: readonly PathCommand[]): CustomGeometryCommand[] {
  // Each drawing command moves this point, and a later arc starts from it, so the commands must be
  // handled in order.
  let [x, y] = [0, 0]
  return commands.flatMap(([name, ...numbers]): CustomGeometryCommand[] => {
    const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0] = numbers
    switch (name) {
      case 'close':
        return [{ type: 'close' }]
      case 'quad':
        ;[x, y] = [c, d]
        return [{ type: 'quad', x1: a, y1: b, x, y }]
      case 'cubic':
        ;[x, y] = [e, f]
        return [{ type: 'cubic', x1: a, y1: b, x2: c, y2: d, x, y }]
      case 'arc': {
        const radians = (degrees: number) => (degrees * Math.PI) / 180
        // With radii of 50, an arc from (100, 50) at 0 degrees has its centre at (50, 50); a turn
        // of 90 ends at (50, 100).
        const centre = { x: x - a * Math.cos(radians(c)), y: y - b * Math.sin(radians(c)) }
        // A whole turn ends where it began, and would be drawn as nothing.
        const steps = Math.abs(d) >= 360 ? 2 : 1
        return Array.from({ length: steps }, (_, index) => {
          const angle = radians(c + (d * (index + 1)) / steps)
          ;[x, y] = [centre.x + a * Math.cos(angle), centre.y + b * Math.sin(angle)]
          // The flag looks at one step: 270 degrees is a large arc, but each half of 360 is not.
          return { type: 'arc', rx: a, ry: b, largeArc: Math.abs(d / steps) > 180, sweep: d > 0, x, y }
        })
      }
      default:
        ;[x, y] = [a, b]
        return [{ type: name, x, y }]
    }
  })
}
