/*
 * Reads SVG path data into a single editable line, changes it and writes it back. Parsing reduces
 * all notations to absolute commands of five types, so the editing functions need not know
 * relative, shorthand or smooth forms. A node is the end point of the command with the same index,
 * and the segment at an index runs from the node before it to its own. Edits return a new path, or
 * the given one when there is nothing to do, and leave their input untouched. Control indexes from
 * the handles are what moving a control expects back.
 */
import { roundLength } from '../../model'

/** A piece of an outline as people edit it: all points absolute, the end point last. */
export interface PathCommand {
  readonly type: 'M' | 'L' | 'C' | 'Q' | 'A'
  /** As in SVG path data. */
  readonly values: readonly number[]
}

/** One line with its curves. The first command, and only it, is an "M". */
export interface EditPath {
  readonly commands: readonly PathCommand[]
  /**
   * The closing line is not a command, so it has no index and cannot be converted.
   */
  readonly closed: boolean
}

export type SegmentType = Exclude<PathCommand['type'], 'M'>

export interface Place {
  readonly x: number
  readonly y: number
}

/** A point that bends a segment. */
export interface ControlHandle extends Place {
  readonly commandIndex: number
  /**
   * For curves the position of the point among the controls; for arcs 0 and 1 are the radii and 2
   * is the direction.
   */
  readonly controlIndex: number
  /** The points that it hangs on. */
  readonly anchors: readonly Place[]
  readonly kind: 'bezier' | 'arc-radius' | 'arc-rotation'
}

/**
 * How many numbers each letter takes; a letter that is missing here makes the data unreadable.
 */
const COUNTS: Readonly<Record<string, number>> = { M: 2, L: 2, H: 1, V: 1, C: 6, S: 4, Q: 4, T: 2, A: 7, Z: 0 }
/**
 * Keeps an arc from collapsing to a straight line while a radius is dragged.
 */
const SMALLEST_RADIUS = 0.1

const endOf = ({ values }: PathCommand): Place => ({ x: values.at(-2)!, y: values.at(-1)! })
export const nodesOf = ({ commands }: EditPath): readonly Place[] => commands.map(endOf)
const between = (a: Place, b: Place, share = 0.5): Place => ({
  x: a.x + (b.x - a.x) * share,
  y: a.y + (b.y - a.y) * share,
})
const pairs = (...places: readonly Place[]): number[] => places.flatMap(({ x, y }) => [x, y])

/** Nothing for data with mistakes, or with more than one line. */
export function parseEditPath(data: string): EditPath | undefined {
  // Numbers may touch, as in "5-5" or ".5.5", since a sign or a second point starts a new one.
  // Commas and blanks fall away.
  const tokens = data.match(/[a-zA-Z]|[-+]?(?:\d+\.?\d*|\.\d+)(?:[eE][-+]?\d+)?/g) ?? []
  if (!tokens.length || !/^m$/i.test(tokens[0]!)) return undefined
  const commands: PathCommand[] = []
  let closed = false
  let letter = ''
  let [here, start]: [Place, Place] = [
    { x: 0, y: 0 },
    { x: 0, y: 0 },
  ]
  /** What a smooth curve mirrors. */
  let last: { readonly type: 'C' | 'Q'; readonly control: Place } | undefined
  for (let at = 0; at < tokens.length;) {
    // Nothing may follow the "Z". As that takes no numbers, a number after it would otherwise be
    // looked at forever.
    if (closed) return undefined
    // Without a new letter the last one is repeated, except that further pairs after a move are
    // lines.
    if (/[a-zA-Z]/.test(tokens[at]!)) letter = tokens[at++]!
    else if (letter === 'M' || letter === 'm') letter = letter === 'M' ? 'L' : 'l'
    const name = letter.toUpperCase()
    const count = COUNTS[name]
    // A repeated "M" would start a second line, which this form cannot hold.
    if (count === undefined || (name === 'M' && commands.length)) return undefined
    // The flags of an arc may stand without a gap before what follows.
    for (const flag of name === 'A' ? [at + 3, at + 4] : []) {
      const token = tokens[flag]
      // Splits off one digit and puts the rest back as a token of its own. "0110" gives "0" and
      // "110", then the second round gives "1" and "10".
      if (token && token.length > 1) tokens.splice(flag, 1, token[0]!, token.slice(1))
    }
    const values = tokens.slice(at, at + count).map(Number)
    // A letter among the expected numbers becomes NaN, so a command that is cut short is refused
    // too.
    if (values.length < count || values.some(Number.isNaN)) return undefined
    at += count
    const isRelative = letter !== name
    // All points of a relative command count from where the command began, so the current place
    // moves on only after the whole command is read.
    const point = (i: number): Place => ({
      x: values[i]! + (isRelative ? here.x : 0),
      y: values[i + 1]! + (isRelative ? here.y : 0),
    })
    // The last control reflected at the current place. After a segment of another type there is
    // nothing to mirror, and the control falls on the current place.
    const mirrored = (type: 'C' | 'Q'): Place =>
      last?.type === type ? { x: 2 * here.x - last.control.x, y: 2 * here.y - last.control.y } : here
    // Stays undefined for all but curves, which makes the next smooth curve forget older controls.
    let next: typeof last
    if (name === 'Z') {
      closed = true
      here = start
      continue
    } else if (name === 'H' || name === 'V') {
      const way = values[0]! + (isRelative ? (name === 'H' ? here.x : here.y) : 0)
      commands.push({ type: 'L', values: name === 'H' ? [way, here.y] : [here.x, way] })
    } else if (name === 'M' || name === 'L') {
      commands.push({ type: name, values: pairs(point(0)) })
      if (name === 'M') start = point(0)
    } else if (name === 'C' || name === 'S') {
      // The smooth form leaves out the first control, so its second control and its end stand two
      // numbers earlier.
      const second = point(name === 'C' ? 2 : 0)
      commands.push({
        type: 'C',
        values: pairs(name === 'C' ? point(0) : mirrored('C'), second, point(name === 'C' ? 4 : 2)),
      })
      next = { type: 'C', control: second }
    } else if (name === 'Q' || name === 'T') {
      const control = name === 'Q' ? point(0) : mirrored('Q')
      commands.push({ type: 'Q', values: pairs(control, point(name === 'Q' ? 2 : 0)) })
      next = { type: 'Q', control }
    } else commands.push({ type: 'A', values: [...values.slice(0, 5), ...pairs(point(5))] })
    here = endOf(commands.at(-1)!)
    last = next
  }
  return { commands, closed }
}

export const formatEditPath = ({ commands, closed }: EditPath): string =>
  [...commands.map(({ type, values }) => [type, ...values.map(roundLength)].join(' ')), ...(closed ? ['Z'] : [])].join(
    ' ',
  )

/** The handles that belong to a node: those of the segments before and after it. */
export function controlHandles({ commands }: EditPath, node: number): ControlHandle[] {
  return commands.flatMap(({ type, values }, commandIndex): ControlHandle[] => {
    // The first command has no segment. The others belong to the node they end at and to the one
    // before it.
    if (!commandIndex || (node !== commandIndex && node !== commandIndex - 1)) return []
    const [start, end] = [endOf(commands[commandIndex - 1]!), endOf(commands[commandIndex]!)]
    const handle = (controlIndex: number, x: number, y: number, kind: ControlHandle['kind'], ...anchors: Place[]) => ({
      commandIndex,
      controlIndex,
      x,
      y,
      kind,
      anchors,
    })
    // Each control of a cubic curve bends it near one end, so a node shows just the one on its
    // side. The single control of a quadratic curve is shown at both ends.
    if (type === 'C') {
      return node === commandIndex
        ? [handle(1, values[2]!, values[3]!, 'bezier', end)]
        : [handle(0, values[0]!, values[1]!, 'bezier', start)]
    }
    if (type === 'Q') return [handle(0, values[0]!, values[1]!, 'bezier', start, end)]
    if (type !== 'A') return []
    const [rx, ry, degrees] = values as [number, number, number]
    const angle = (degrees * Math.PI) / 180
    const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
    const [across, down] = [Math.max(SMALLEST_RADIUS, rx), Math.max(SMALLEST_RADIUS, ry)]
    // Lies on the same ray as the first radius handle but always further out, so the two do not
    // cover each other. Radii of 5 put them at 5 and 14.25 from the end point.
    const far = 1.25 * Math.max(rx, ry) + 8
    return [
      handle(0, end.x + across * cos, end.y + across * sin, 'arc-radius', end),
      handle(1, end.x - down * sin, end.y + down * cos, 'arc-radius', end),
      handle(2, end.x + far * cos, end.y + far * sin, 'arc-rotation', end),
    ]
  })
}

/**
 * Puts any number of commands in place of one, which serves both changing and splitting a segment.
 */
const withCommand = (path: EditPath, index: number, ...commands: readonly PathCommand[]): EditPath => ({
  ...path,
  commands: path.commands.toSpliced(index, 1, ...commands),
})

/** `step` is that of the angles to which an arc's direction comes, in degrees. */
export function moveControl(path: EditPath, index: number, control: number, { x, y }: Place, step = 0): EditPath {
  const command = path.commands[index]
  if (!command) return path
  const values = [...command.values]
  if (command.type === 'C' || command.type === 'Q') values.splice(2 * control, 2, x, y)
  else if (command.type === 'A') {
    const end = endOf(command)
    // Measured from the end point, not from the ellipse's centre, because that is where the
    // handles are drawn.
    const [dx, dy] = [x - end.x, y - end.y]
    if (control === 2) {
      const degrees = (Math.atan2(dy, dx) * 180) / Math.PI
      // With a step of 15, a pointer at (10, 9) from the end gives about 42 degrees and comes to
      // 45.
      values[2] = step > 0 ? Math.round(degrees / step) * step : degrees
    } else {
      const angle = (values[2]! * Math.PI) / 180
      // The pointer's share along the turned axis of that radius; what lies across it is ignored.
      // The absolute value below lets the handle pass over the end point without a negative
      // radius.
      const along =
        control === 0 ? dx * Math.cos(angle) + dy * Math.sin(angle) : dy * Math.cos(angle) - dx * Math.sin(angle)
      values[control] = Math.max(SMALLEST_RADIUS, Math.abs(along))
    }
  } else return path
  return withCommand(path, index, { ...command, values })
}

/** The controls beside a node go with it, so that curves keep their bend there. */
export function moveNode(path: EditPath, node: number, { x, y }: Place): EditPath {
  // The node must exist; unlike moving a control, this does not check it.
  const { x: oldX, y: oldY } = endOf(path.commands[node]!)
  const [dx, dy] = [x - oldX, y - oldY]
  return {
    ...path,
    commands: path.commands.map((command, index) => {
      const values = [...command.values]
      const shift = (at: number) => values.splice(at, 2, values[at]! + dx, values[at + 1]! + dy)
      if (index === node) {
        // The node's own curve has its second control beside the node, and a cubic curve that
        // follows has its first one there. Controls of quadratic curves stay, as they belong to
        // both ends.
        if (command.type === 'C') shift(2)
        shift(values.length - 2)
      } else if (index === node + 1 && command.type === 'C') shift(0)
      else return command
      return { ...command, values }
    }),
  }
}

export function translatePath(path: EditPath, dx: number, dy: number): EditPath {
  return {
    ...path,
    commands: path.commands.map(({ type, values }) => ({
      type,
      values: values.map((value, index) => {
        // Radii, angle and flags do not depend on the place. The end point starts at 5, so x and y
        // alternate from there.
        if (type === 'A' && index < 5) return value
        return value + ((type === 'A' ? index - 5 : index) % 2 ? dy : dx)
      }),
    })),
  }
}

export function convertSegment(path: EditPath, index: number, type: SegmentType): EditPath {
  const [before, command] = [path.commands[index - 1], path.commands[index]]
  if (!before || !command || command.type === 'M' || command.type === type) return path
  const [start, end] = [endOf(before), endOf(command)]
  // At least 1, so that a segment whose ends coincide does not divide by zero below.
  const length = Math.max(1, Math.hypot(end.x - start.x, end.y - start.y))
  const bulge = Math.max(1, 0.2 * length)
  // Moves a point at a right angle to the segment. From 0 0 to 30 0 the bulge is 6, so the middle
  // 15 0 becomes 15 6 and a straight line gets a visible bend.
  const beside = ({ x, y }: Place): Place => ({
    x: x - ((end.y - start.y) / length) * bulge,
    y: y + ((end.x - start.x) / length) * bulge,
  })
  const { values } = command
  const at = (i: number): Place => ({ x: values[i]!, y: values[i + 1]! })
  const made = (): number[] => {
    if (type === 'L') return pairs(end)
    if (type === 'A') return [Math.max(1, length / 2), Math.max(1, length / 3), 0, 0, 1, ...pairs(end)]
    if (type === 'Q') {
      if (command.type !== 'C') return pairs(beside(between(start, end)), end)
      const [a, b] = [at(0), at(2)]
      // Exact if the cubic curve was made from a quadratic one, else an approximation. Controls 2
      // 2 and 4 2 between 0 0 and 6 0 give 3 3.
      return pairs({ x: (3 * (a.x + b.x) - start.x - end.x) / 4, y: (3 * (a.y + b.y) - start.y - end.y) / 4 }, end)
    }
    if (command.type !== 'Q') return pairs(beside(between(start, end, 1 / 3)), beside(between(start, end, 2 / 3)), end)
    // Both controls lie two thirds of the way from their end to the old one, which keeps the shape
    // exactly.
    return pairs(between(start, at(0), 2 / 3), between(end, at(0), 2 / 3), end)
  }
  return withCommand(path, index, { type, values: made() })
}

/** A further node behind the given one; the outline looks as before, unless a line is led through `through`. */
export function insertNode(path: EditPath, node: number, through?: Place): EditPath {
  const { commands, closed } = path
  // An index outside of the path is taken as the nearest node.
  const index = Math.min(commands.length - 1, Math.max(0, node))
  const start = endOf(commands[index]!)
  const next = commands[index + 1]
  if (!next) {
    // Behind the last node, a closed path is split in its closing line. An open one has no segment
    // there, so an imagined end gives it a new piece.
    const end = closed ? endOf(commands[0]!) : { x: start.x + 12, y: start.y + 12 }
    const line: PathCommand = { type: 'L', values: pairs(through ?? between(start, end)) }
    return { ...path, commands: [...commands, line] }
  }
  return withCommand(path, index + 1, ...splitSegment(start, next, through))
}

function splitSegment(start: Place, command: PathCommand, through: Place | undefined): PathCommand[] {
  const end = endOf(command)
  const at = (i: number): Place => ({ x: command.values[i]!, y: command.values[i + 1]! })
  if (command.type === 'C') {
    // Halving the lines between the points three times splits the curve exactly. For 0 0 C 0 4 4 4
    // 4 0 the new node is 2 3, with the controls 0 2 and 1 3 before it and 3 3 and 4 2 after it.
    const [a, b, c] = [between(start, at(0)), between(at(0), at(2)), between(at(2), end)]
    const [d, e] = [between(a, b), between(b, c)]
    return [
      { type: 'C', values: pairs(a, d, between(d, e)) },
      { type: 'C', values: pairs(e, c, end) },
    ]
  }
  if (command.type === 'Q') {
    const [a, b] = [between(start, at(0)), between(at(0), end)]
    return [
      { type: 'Q', values: pairs(a, between(a, b)) },
      { type: 'Q', values: pairs(b, end) },
    ]
  }
  if (command.type === 'A') {
    const [rx, ry, degrees, , sweep] = command.values as [number, number, number, number, number]
    // Half of an arc is never more than half a turn, so the large flag is 0 whatever it was
    // before.
    const half = (place: Place): PathCommand => ({ type: 'A', values: [rx, ry, degrees, 0, sweep, ...pairs(place)] })
    return [half(middleOfArc(start, command)), half(end)]
  }
  return [
    { type: 'L', values: pairs(through ?? between(start, end)) },
    { type: 'L', values: pairs(end) },
  ]
}

/** Where an arc has half of its angle behind it. */
function middleOfArc(start: Place, command: PathCommand): Place {
  const [width, height, degrees, large, sweep] = command.values as [number, number, number, number, number]
  const end = endOf(command)
  let [rx, ry] = [Math.abs(width), Math.abs(height)]
  // Without a radius an arc is drawn as a straight line, and equal ends leave no direction to
  // compute with.
  if (!rx || !ry || (start.x === end.x && start.y === end.y)) return between(start, end)
  const angle = (degrees * Math.PI) / 180
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  // In the ellipse's own frame, where it is a circle of radius 1.
  const [dx, dy] = [(start.x - end.x) / 2, (start.y - end.y) / 2]
  // Half of the chord, seen from its middle: the start is at u and the end at -u.
  let [ux, uy] = [(cos * dx + sin * dy) / rx, (cos * dy - sin * dx) / ry]
  const stretch = Math.hypot(ux, uy)
  // The radii are too small to reach both ends. As SVG asks, they grow evenly until the chord is a
  // diameter.
  if (stretch > 1) {
    ;[rx, ry] = [rx * stretch, ry * stretch]
    ;[ux, uy] = [ux / stretch, uy / stretch]
  }
  // How far the centre is from the chord's middle, as a multiple of u turned by a right angle. The
  // flags choose between the two possible centres, and rounding below zero is cut off before the
  // root.
  const offset = Math.sqrt(Math.max(0, 1 / (ux * ux + uy * uy) - 1)) * (large === sweep ? -1 : 1)
  const [cx, cy] = [uy * offset, -ux * offset]
  const from = Math.atan2(uy - cy, ux - cx)
  let turn = Math.atan2(-uy - cy, -ux - cx) - from
  // The difference of two angles may go the wrong way round. A set sweep flag needs a positive
  // turn, an unset one a negative turn.
  if (sweep && turn < 0) turn += 2 * Math.PI
  if (!sweep && turn > 0) turn -= 2 * Math.PI
  // For a half circle of radius 5 from 0 0 to 10 0 the start angle is 180 degrees and half of the
  // turn 90, which gives 0 -5 here and 5 -5 on the page.
  const [x, y] = [(cx + Math.cos(from + turn / 2)) * rx, (cy + Math.sin(from + turn / 2)) * ry]
  return { x: (start.x + end.x) / 2 + cos * x - sin * y, y: (start.y + end.y) / 2 + sin * x + cos * y }
}

/** Without the node; a line keeps at least two. */
export function removeNode(path: EditPath, node: number): EditPath {
  const { commands } = path
  if (commands.length <= 2 || !commands[node]) return path
  // The segment that led to the node goes. The next one now starts at the node before, with its
  // own controls unchanged.
  if (node > 0) return { ...path, commands: commands.toSpliced(node, 1) }
  // The second node becomes the start, so the first segment and its bend are lost and the path
  // still begins with its "M".
  return { ...path, commands: [{ type: 'M', values: pairs(endOf(commands[1]!)) }, ...commands.slice(2)] }
}
