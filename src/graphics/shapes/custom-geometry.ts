/*
 * Converts outlines between three forms: the paths that canvases draw, commands with whole-number
 * points, and the `a:custGeom` XML of files. Canvas outlines are scaled up into commands, which
 * are then written as XML; on the way back, XML is parsed into commands, and these become SVG path
 * data. Reading and writing share one rounding function and the same limits. Both give nothing at
 * all, rather than part of an outline, when a command can't be expressed.
 */
import { attributeText, xmlChild, xmlChildren, type XmlElement } from '@/ooxml'
import type { DrawingGeometry } from './drawing-element'
import { parsePathData, parseSvgTransform, transformPath } from './path-data'

/** Points are whole numbers in the geometry's own coordinates. */
export type CustomGeometryCommand =
  | { readonly type: 'move' | 'line'; readonly x: number; readonly y: number }
  | { readonly type: 'quad'; readonly x1: number; readonly y1: number; readonly x: number; readonly y: number }
  | {
      readonly type: 'cubic'
      readonly x1: number
      readonly y1: number
      readonly x2: number
      readonly y2: number
      readonly x: number
      readonly y: number
    }
  /** Drawn, but neither read from nor written to files. */
  | {
      readonly type: 'arc'
      readonly rx: number
      readonly ry: number
      readonly largeArc: boolean
      readonly sweep: boolean
      readonly x: number
      readonly y: number
    }
  | { readonly type: 'close' }

/**
 * One of the outlines that make up a shape. It has no size of its own, as all paths share the
 * width and height of the geometry.
 */
export interface CustomGeometryPath {
  /** The fill mode as the file names it, such as "none". */
  readonly fill?: string
  /** False when the path has no outline. */
  readonly stroke?: boolean
  /**
   * Carried from reading to writing only; `canvasGeometryOf` passes over it.
   */
  readonly extrusionOk?: boolean
  readonly commands: readonly CustomGeometryCommand[]
}

/** A shape's own outline, in a coordinate space that is stretched over the shape. */
export interface DrawingmlCustomGeometry {
  readonly width: number
  readonly height: number
  /** Those of the first path. */
  readonly commands: readonly CustomGeometryCommand[]
  /** All paths, when there are several or one has settings. */
  readonly paths?: readonly CustomGeometryPath[]
}

/** Finer than any screen: files keep whole numbers. */
const UNITS = 100

/** The outline of a canvas element, as files have it; nothing when it has none. */
export function customGeometryOf(
  geometry: DrawingGeometry | undefined,
): (DrawingmlCustomGeometry & Required<Pick<DrawingmlCustomGeometry, 'paths'>>) | undefined {
  if (!geometry?.paths.length) return undefined
  const { minX = 0, minY = 0 } = geometry
  // Shifts the least coordinate to 0, then scales: with a `minX` of -5, x = 2.5 becomes (2.5 + 5)
  // * 100 = 750.
  const at = (value: number, least: number) => Math.round((value - least) * UNITS)
  const paths = geometry.paths.map(({ d, transform, noFill, noLine }) => {
    // Commands have no place for a transform, so it is worked into the points before they are
    // rounded.
    const segments = transform ? transformPath(parsePathData(d), parseSvgTransform(transform)) : parsePathData(d)
    const commands = segments.map(({ type, points }): CustomGeometryCommand => {
      // The points are a flat list of x and y in turn, so even indexes are measured from `minX`
      // and odd ones from `minY`. The defaults cover segments with fewer than three points.
      const [a = 0, b = 0, c = 0, e = 0, f = 0, g = 0] = points.map((value, i) => at(value, i % 2 ? minY : minX))
      if (type === 'Z') return { type: 'close' }
      if (type === 'C') return { type: 'cubic', x1: a, y1: b, x2: c, y2: e, x: f, y: g }
      return { type: type === 'M' ? 'move' : 'line', x: a, y: b }
    })
    // Spreading false or undefined adds no key, so a path without settings holds `commands` alone.
    return { commands, ...(noFill && { fill: 'none' }), ...(noLine && { stroke: false }) }
  })
  // A very small size can round to 0, as 0.004 * 100 does; `drawingmlCustomGeometryXml` then
  // writes nothing.
  const size = { width: Math.round(geometry.width * UNITS), height: Math.round(geometry.height * UNITS) }
  // `paths` is set even for one plain path, unlike after parsing. The first path exists because of
  // the check at the top.
  return { ...size, commands: paths[0]!.commands, paths }
}

/** The other way round: what canvases draw of an outline in a file. */
export function canvasGeometryOf({ width, height, commands, paths }: DrawingmlCustomGeometry): DrawingGeometry {
  // Sizes and points stay in the geometry's own units, so whoever draws must scale by this width
  // and height, as `cutOutline` does.
  return {
    width,
    height,
    paths: (paths ?? [{ commands }]).map((path: CustomGeometryPath) => ({
      d: drawingmlCustomGeometrySvgPath(path.commands),
      ...(path.fill === 'none' && { noFill: true }),
      ...(path.stroke === false && { noLine: true }),
    })),
  }
}

/**
 * Paths beyond this number are dropped, while a path with more than MOST_COMMANDS commands makes
 * the whole geometry fail.
 */
const MOST_PATHS = 64
const MOST_COMMANDS = 4096
/**
 * The largest signed 32-bit integer, 2147483647; `coordinate` clamps to this range.
 */
const LARGEST = 2 ** 31 - 1

/** Reads an `a:custGeom` element. Nothing when it holds arcs or points that are calculated. */
export function parseDrawingmlCustomGeometry(element: XmlElement): DrawingmlCustomGeometry | undefined {
  if (element.name !== 'a:custGeom') return undefined
  const elements = xmlChildren(xmlChild(element, 'a:pathLst'), 'a:path').slice(0, MOST_PATHS)
  const width = coordinate(elements[0]?.attributes.w)
  const height = coordinate(elements[0]?.attributes.h)
  // Covers a list without paths too, where both are undefined. A size of 0 would leave nothing to
  // scale by.
  if (!width || !height) return undefined
  const paths: CustomGeometryPath[] = []
  for (const path of elements) {
    const commands = readCommands(path)
    const { w, h, fill, stroke, extrusionOk } = path.attributes
    // The result has room for one size, so every path must have that of the first. Sizes are
    // compared after rounding: "9" and "9.2" fit together.
    const fits = coordinate(w) === width && coordinate(h) === height
    if (!fits || !commands) return undefined
    // Settings become keys only when they say something, because the test for a plain geometry
    // below counts keys.
    paths.push({
      ...(fill === undefined ? {} : { fill }),
      ...(stroke === '0' ? { stroke: false } : {}),
      ...(extrusionOk === '0' ? { extrusionOk: false } : {}),
      commands,
    })
  }
  const commands = paths[0]!.commands
  // A path with only `commands` has one key; `fill="none"` makes it two, and `paths` is then
  // needed to keep the setting.
  const isPlain = paths.length === 1 && Object.keys(paths[0]!).length === 1
  return isPlain ? { width, height, commands } : { width, height, commands, paths }
}

/** The `a:custGeom` element, or nothing for a geometry that a file can't hold. The caller declares the prefix. */
export function drawingmlCustomGeometryXml(geometry: DrawingmlCustomGeometry): string | undefined {
  const width = coordinate(geometry.width)
  const height = coordinate(geometry.height)
  // A size that isn't finite is undefined here, and comparing undefined with 0 gives false, so it
  // is refused along with zero and negative sizes.
  if (!(width! > 0 && height! > 0)) return undefined
  const paths = geometry.paths?.length ? geometry.paths.slice(0, MOST_PATHS) : [{ commands: geometry.commands }]
  let list = ''
  for (const { fill, stroke, extrusionOk, commands } of paths as readonly CustomGeometryPath[]) {
    // Too many commands give the same empty list as none, so the next check refuses both.
    const content = commands.length <= MOST_COMMANDS ? commands.map(commandXml) : []
    if (content.length === 0 || content.includes(undefined)) return undefined
    list += `<a:path w="${width}" h="${height}"`
    // The fill is text taken over from a file, so it has to go through `attributeText` to be put
    // into markup.
    if (fill) list += ` fill="${attributeText(fill)}"`
    if (stroke === false) list += ' stroke="0"'
    if (extrusionOk === false) list += ' extrusionOk="0"'
    list += `>${content.join('')}</a:path>`
  }
  // The schema fixes the order of these elements. The rectangle is the area for text: its guides
  // `l`, `t`, `r` and `b` are the edges of the shape.
  return (
    '<a:custGeom><a:avLst/><a:gdLst/><a:ahLst/><a:cxnLst/><a:rect l="0" t="0" r="r" b="b"/>' +
    `<a:pathLst>${list}</a:pathLst></a:custGeom>`
  )
}

/** SVG path data in the geometry's own coordinates. */
export function drawingmlCustomGeometrySvgPath(commands: readonly CustomGeometryCommand[]): string {
  return commands
    .map((command) => {
      switch (command.type) {
        case 'move':
          return `M ${command.x} ${command.y}`
        case 'line':
          return `L ${command.x} ${command.y}`
        case 'quad':
          return `Q ${command.x1} ${command.y1} ${command.x} ${command.y}`
        case 'cubic':
          return `C ${command.x1} ${command.y1} ${command.x2} ${command.y2} ${command.x} ${command.y}`
        case 'arc': {
          const { rx, ry, largeArc, sweep, x, y } = command
          // The 0 is the rotation of the ellipse, for which commands have no field. SVG wants the
          // flags as 0 or 1, not as true or false.
          return `A ${rx} ${ry} 0 ${largeArc ? 1 : 0} ${sweep ? 1 : 0} ${x} ${y}`
        }
        case 'close':
          return 'Z'
      }
    })
    .join(' ')
}

function readCommands(path: XmlElement): CustomGeometryCommand[] | undefined {
  const commands: CustomGeometryCommand[] = []
  for (const element of path.children) {
    // Checked before adding, so exactly 4096 commands pass and one more fails.
    if (commands.length === MOST_COMMANDS) return undefined
    const command = readCommand(element)
    if (!command) return undefined
    commands.push(command)
  }
  // Path data has to begin with a move; an empty path fails here as well.
  return commands[0]?.type === 'move' ? commands : undefined
}

function readCommand(element: XmlElement): CustomGeometryCommand | undefined {
  const numbers: number[] = []
  for (const point of xmlChildren(element, 'a:pt')) {
    const x = coordinate(point.attributes.x)
    const y = coordinate(point.attributes.y)
    // Points may name a guide such as `hc` instead of a number, and guides aren't worked out here.
    if (x === undefined || y === undefined) return undefined
    numbers.push(x, y)
  }
  const [a = 0, b = 0, c = 0, d = 0, e = 0, f = 0] = numbers
  // Name and number of points are matched together: a curve with two points gives "a:cubicBezTo
  // 2", which no case takes, so missing or extra points are never filled in or ignored.
  switch (`${element.name} ${numbers.length / 2}`) {
    case 'a:moveTo 1':
      return { type: 'move', x: a, y: b }
    case 'a:lnTo 1':
      return { type: 'line', x: a, y: b }
    case 'a:quadBezTo 2':
      return { type: 'quad', x1: a, y1: b, x: c, y: d }
    case 'a:cubicBezTo 3':
      return { type: 'cubic', x1: a, y1: b, x2: c, y2: d, x: e, y: f }
    default:
      // Closing needs no points, so their number doesn't matter. Everything else, arcs included,
      // ends the reading.
      return element.name === 'a:close' ? { type: 'close' } : undefined
  }
}

function commandXml(command: CustomGeometryCommand): string | undefined {
  switch (command.type) {
    case 'move':
      return pointsXml('moveTo', command.x, command.y)
    case 'line':
      return pointsXml('lnTo', command.x, command.y)
    case 'quad':
      return pointsXml('quadBezTo', command.x1, command.y1, command.x, command.y)
    case 'cubic':
      return pointsXml('cubicBezTo', command.x1, command.y1, command.x2, command.y2, command.x, command.y)
    case 'close':
      return '<a:close/>'
    case 'arc':
      // The caller gives up the whole geometry on this, so no outline is written with a piece left
      // out.
      return undefined
  }
}

function pointsXml(name: string, ...numbers: number[]): string | undefined {
  const whole = numbers.map(coordinate)
  if (whole.includes(undefined)) return undefined
  let points = ''
  // Numbers come in pairs of x and y, so the callers must pass an even count.
  for (let i = 0; i < whole.length; i += 2) points += `<a:pt x="${whole[i]}" y="${whole[i + 1]}"/>`
  return `<a:${name}>${points}</a:${name}>`
}

function coordinate(value: string | number | undefined): number | undefined {
  // A blank string stays a string and fails the next check; `Number` would have made it 0.
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  if (typeof number !== 'number' || !Number.isFinite(number)) return undefined
  // Rounds first, then clamps: 3000000000 becomes 2147483647.
  return Math.min(Math.max(Math.round(number), -LARGEST - 1), LARGEST)
}
