import { type Box, divided, fitted } from './scene'

/** Gives each of so many items its box in a frame. */
export type Arrangement = (count: number, frame: Box) => Box[]

interface LineOptions {
  /** Width to height of an item; without it, items fill the frame across. */
  readonly ratio?: number
  /** Between two items, as a share of an item; below zero they overlap. */
  readonly gap?: number
}

/** Items that follow each other; shrunk until all fit, and centred. */
const line =
  (axis: 'x' | 'y') =>
  ({ ratio, gap = 0.1 }: LineOptions = {}): Arrangement =>
  (count, frame) => {
    const steps = count + gap * (count - 1)
    const [length, cross] = axis === 'x' ? [frame.width, frame.height] : [frame.height, frame.width]
    const crossRatio = ratio === undefined ? undefined : axis === 'x' ? 1 / ratio : ratio
    const size = crossRatio === undefined ? length / steps : Math.min(length / steps, cross / crossRatio)
    const depth = crossRatio === undefined ? cross : size * crossRatio
    const start = (length - size * steps) / 2
    return Array.from({ length: count }, (_, i) => {
      const at = start + i * size * (1 + gap)
      const aside = (cross - depth) / 2
      return axis === 'x'
        ? { x: frame.x + at, y: frame.y + aside, width: size, height: depth }
        : { x: frame.x + aside, y: frame.y + at, width: depth, height: size }
    })
  }

export const row = line('x')
export const column = line('y')

/** Rows of equal boxes, as large as they can be. A short last row is centred. */
export const grid =
  ({
    ratio = 5 / 3,
    gap = 0.1,
    columns: wanted,
    isSnake = false,
  }: LineOptions & { readonly columns?: number; readonly isSnake?: boolean } = {}): Arrangement =>
  (count, frame) => {
    const aspect = 1 / ratio
    const widthFor = (columns: number) => {
      const rows = Math.ceil(count / columns)
      return Math.min(frame.width / (columns + gap * (columns - 1)), frame.height / (aspect * rows + gap * (rows - 1)))
    }
    let columns = Math.min(count, wanted ?? 1)
    if (!wanted) for (let next = 2; next <= count; next++) if (widthFor(next) > widthFor(columns)) columns = next
    const width = widthFor(columns)
    const [height, space] = [width * aspect, width * gap]
    const rows = Math.ceil(count / columns)
    const top = frame.y + (frame.height - rows * height - (rows - 1) * space) / 2
    return Array.from({ length: count }, (_, i) => {
      const line = Math.floor(i / columns)
      const inLine = Math.min(columns, count - line * columns)
      const at = isSnake && line % 2 === 1 ? columns - 1 - (i % columns) : i % columns
      const shown = isSnake ? columns : inLine
      const left = frame.x + (frame.width - shown * width - (shown - 1) * space) / 2
      return { x: left + at * (width + space), y: top + line * (height + space), width, height }
    })
  }

interface RingOptions {
  readonly ratio?: number
  /** Height of a box as a share of the frame, by the number of boxes. */
  readonly size?: (count: number) => number
  /** Degrees that everything is turned by, clockwise. */
  readonly turn?: number
}

/** Boxes on a circle, clockwise from the top, that fill the frame. */
export const ring =
  ({
    ratio = 2,
    size = (count) => Math.max(0.12, 0.395 - 0.0465 * Math.max(3, count)),
    turn = 0,
  }: RingOptions = {}): Arrangement =>
  (count, frame) => {
    if (count === 1) return [fitted({ ...frame }, ratio)].map((box) => shrunk(box, 0.6))
    const angles = Array.from({ length: count }, (_, i) => (2 * Math.PI * i) / count + (turn * Math.PI) / 180)
    const [xs, ys] = [angles.map(Math.sin), angles.map((angle) => -Math.cos(angle))]
    const [left, right, top, bottom] = [Math.min(...xs), Math.max(...xs), Math.min(...ys), Math.max(...ys)]
    const height = Math.min(frame.height * size(count), frame.width / ratio / 1.5)
    const width = height * ratio
    const radius = Math.min(
      (frame.height - height) / Math.max(0.01, bottom - top),
      (frame.width - width) / Math.max(0.01, right - left),
    )
    const centre = {
      x: frame.x + frame.width / 2 - (radius * (left + right)) / 2,
      y: frame.y + frame.height / 2 - (radius * (top + bottom)) / 2,
    }
    return xs.map((x, i) => ({
      x: centre.x + radius * x - width / 2,
      y: centre.y + radius * ys[i]! - height / 2,
      width,
      height,
    }))
  }

export const shrunk = (box: Box, share: number): Box => ({
  x: box.x + (box.width * (1 - share)) / 2,
  y: box.y + (box.height * (1 - share)) / 2,
  width: box.width * share,
  height: box.height * share,
})

/** Steps that rise or fall from left to right. */
export const stairs =
  (direction: 'up' | 'down', { overlap = 0.25, depth = 1.6 } = {}): Arrangement =>
  (count, frame) => {
    const width = frame.width / (1 + (count - 1) * (1 - overlap))
    const height = Math.min(frame.height / (1 + (count - 1) / depth), width)
    const rise = (frame.height - height) / Math.max(1, count - 1)
    const step = Math.min(rise, height * 1.1)
    const top = frame.y + (frame.height - height - step * (count - 1)) / 2
    return Array.from({ length: count }, (_, i) => ({
      x: frame.x + i * width * (1 - overlap),
      y: top + step * (direction === 'down' ? i : count - 1 - i),
      width,
      height,
    }))
  }

/** Each box lies in the one before it, all with the same lower edge or centre. */
export const nested =
  ({ anchor = 'bottom' }: { readonly anchor?: 'bottom' | 'centre' } = {}): Arrangement =>
  (count, frame) => {
    const whole = fitted(frame, 1)
    return Array.from({ length: count }, (_, i) => {
      const size = whole.width * (1 - i / (count + 0.35))
      const x = whole.x + (whole.width - size) / 2
      const y = whole.y + (whole.height - size) / (anchor === 'bottom' ? 1 : 2)
      return { x, y, width: size, height: size }
    })
  }

/** Each at its own place, given in shares of the frame; items beyond them get no box. */
export const places =
  (...boxes: readonly (readonly [x: number, y: number, width: number, height: number])[]): Arrangement =>
  (count, frame) =>
    boxes.slice(0, count).map(([x, y, width, height]) => ({
      x: frame.x + x * frame.width,
      y: frame.y + y * frame.height,
      width: width * frame.width,
      height: height * frame.height,
    }))

/** Rows across the whole frame. */
export const bands =
  (gap = 0.1): Arrangement =>
  (count, frame) =>
    divided(frame, count, 'y', (frame.height / Math.max(1, count)) * gap)
