/*
 * Turns the outline of a shape into DrawingML markup, either from drawing commands or from a
 * preset's name and its adjustments. Commands are walked in order while the pen's position is
 * carried along, because an arc can only be worked out from the point where the one before it
 * ended. Arcs come out as cubic curves, and coordinates are rounded only when they are written.
 */
import { tag } from '@/ooxml'
import type { CustomGeometryCommand, CustomGeometryPath } from '@/graphics/shapes'
import type { PptxAdjustment, PptxCustomGeometry } from '@/presentation/model'

const whole = Math.round

const point = (x: number, y: number) => tag('a:pt', { x: whole(x), y: whole(y) })

interface Point {
  readonly x: number
  readonly y: number
}

type Arc = Extract<CustomGeometryCommand, { readonly type: 'arc' }>

/** An arc between two points as curves: the file knows arcs only by their angles. */
function arcCurves(from: Point, { rx, ry, largeArc, sweep, x, y }: Arc): string {
  const [dx, dy] = [(from.x - x) / 2, (from.y - y) / 2]
  // Radii too small to reach both points grow in proportion until they do. From (0, 0) to (100, 0)
  // with radii of 25, `size` is 2 and both become 50. A radius of 0 counts as 1.
  const size = Math.max(1, Math.hypot(dx / (rx || 1), dy / (ry || 1)))
  const [a, b] = [(rx || 1) * size, (ry || 1) * size]
  const square = (a * b) ** 2
  const across = (a * dy) ** 2 + (b * dx) ** 2
  // How far the centre lies from the middle between the points; the sign picks one of two possible
  // centres. Rounding can make the difference slightly negative, hence the 0, and `across` is 0
  // when both points are the same.
  const reach = Math.sqrt(Math.max(0, (square - across) / (across || 1))) * (largeArc === sweep ? -1 : 1)
  const center = { x: (reach * a * dy) / b + (from.x + x) / 2, y: (-reach * b * dx) / a + (from.y + y) / 2 }
  const angleOf = (at: Point) => Math.atan2((at.y - center.y) / b, (at.x - center.x) / a)
  const start = angleOf(from)
  let turn = angleOf({ x, y }) - start
  // The difference of two angles can point the wrong way round. In the example above it goes from
  // π to 0, so -π becomes π when `sweep` is set.
  if (sweep && turn < 0) turn += 2 * Math.PI
  if (!sweep && turn > 0) turn -= 2 * Math.PI
  // A curve covers a quarter turn at most, so half a turn takes two. The tiny subtraction keeps a
  // rounding error from adding another piece.
  const pieces = Math.max(1, Math.ceil(Math.abs(turn) / (Math.PI / 2) - 1e-9))
  const step = turn / pieces
  const handle = (4 / 3) * Math.tan(step / 4)
  let curves = ''
  for (let index = 0; index < pieces; index++) {
    const [one, two] = [start + step * index, start + step * (index + 1)]
    // The point at an angle, moved along the tangent by a share of the radii; with 0 it lies on
    // the ellipse itself.
    const at = (angle: number, along: number) =>
      point(
        center.x + a * (Math.cos(angle) - along * Math.sin(angle)),
        center.y + b * (Math.sin(angle) + along * Math.cos(angle)),
      )
    curves += `<a:cubicBezTo>${at(one, handle)}${at(two, -handle)}${at(two, 0)}</a:cubicBezTo>`
  }
  return curves
}

function pathXml({ fill, stroke, extrusionOk, commands }: CustomGeometryPath, width: number, height: number): string {
  let at: Point = { x: 0, y: 0 }
  const content = commands.map((command) => {
    if (command.type === 'close') return '<a:close/>'
    const from = at
    // Every command except `close` ends at its `x` and `y`, so it can serve as the next starting
    // point.
    at = command
    switch (command.type) {
      case 'move':
        return `<a:moveTo>${point(command.x, command.y)}</a:moveTo>`
      case 'line':
        return `<a:lnTo>${point(command.x, command.y)}</a:lnTo>`
      case 'quad':
        return `<a:quadBezTo>${point(command.x1, command.y1)}${point(command.x, command.y)}</a:quadBezTo>`
      case 'cubic':
        return `<a:cubicBezTo>${point(command.x1, command.y1)}${point(command.x2, command.y2)}${point(command.x, command.y)}</a:cubicBezTo>`
      default:
        return arcCurves(from, command)
    }
  })
  return tag('a:path', { w: whole(width), h: whole(height), fill, stroke, extrusionOk }, content.join(''))
}

export function customGeometryXml({ width, height, commands, paths, textRect }: PptxCustomGeometry): string {
  const list = (paths ?? [{ commands }]).map((path) => pathXml(path, width, height))
  const sides = textRect && [
    ['l', 'w', textRect.left / width] as const,
    ['t', 'h', textRect.top / height] as const,
    ['r', 'w', textRect.right / width] as const,
    ['b', 'h', textRect.bottom / height] as const,
  ]
  // Shares of the shape, so that the text's place grows with it.
  const guides = sides?.map(([side, axis, share]) =>
    tag('a:gd', { name: `text_${side}`, fmla: `*/ ${axis} ${whole(share * 100_000)} 100000` }),
  )
  // Without a text rectangle the text gets the whole shape: `r` and `b` are names the format knows
  // for its right and bottom edges.
  const place = sides
    ? Object.fromEntries(sides.map(([side]) => [side, `text_${side}`]))
    : { l: 0, t: 0, r: 'r', b: 'b' }
  return (
    `<a:custGeom><a:avLst/>${tag('a:gdLst', {}, guides?.join(''))}<a:ahLst/><a:cxnLst/>` +
    `${tag('a:rect', place)}` +
    `<a:pathLst>${list.join('')}</a:pathLst></a:custGeom>`
  )
}

export function presetGeometryXml(shapeType: string, adjustments: readonly PptxAdjustment[] = []): string {
  const list = adjustments.map(({ name, value }) => tag('a:gd', { name, fmla: `val ${whole(value)}` }))
  return `<a:prstGeom prst="${shapeType}"><a:avLst>${list.join('')}</a:avLst></a:prstGeom>`
}
