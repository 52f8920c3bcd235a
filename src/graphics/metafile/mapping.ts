/*
 * Turns coordinates of a metafile into places on the device, and those into pixels of the output.
 * A player creates one state per document, offers it each command through
 * `applyMetafileMappingCommand` and maps points with `mapMetafilePoint`. The output size is chosen
 * separately, and `metafileDeviceProjection` then gives the origin and scale for that size. Older
 * and newer drawing records share the state, but `withMetafileGraphicsMapping` swaps the world and
 * page transforms while the newer ones run.
 */
import type { MetafileCommand } from './command'
import type { MetafileDocument } from './document'
import { IDENTITY_MATRIX, type Matrix, multiplyMatrix, type Point, type Size, transformPoint } from './geometry'

/** How coordinates become places on the device. Players change it in place. */
export interface MetafileMappingState {
  windowOrigin: Point
  windowExtent: Size
  viewportOrigin: Point
  viewportExtent: Size
  /**
   * Set by the first command that gives a viewport extent; after that, a window extent no longer
   * changes the viewport.
   */
  viewportExtentExplicit: boolean
  world: Matrix
  pageScale: Size
  /** 1: logical units are those of the device, only the origins count */
  mapMode: number
}

/**
 * A side of zero becomes 1, as it serves as a divisor later. Swapped edges keep their negative
 * sign.
 */
const boundsSize = ({ bounds }: MetafileDocument): Size => ({
  width: bounds.right - bounds.left || 1,
  height: bounds.bottom - bounds.top || 1,
})

export function createMetafileMappingState(document: MetafileDocument): MetafileMappingState {
  // A WMF starts with window and viewport both equal to its bounds, so points map to themselves
  // until a command changes one of the two. An EMF starts in mode 1, where the extents don't
  // matter. Both pairs share their objects here, so changes must replace a point or size, not
  // write into it.
  const isEmf = document.format === 'emf'
  const origin = isEmf ? { x: 0, y: 0 } : { x: document.bounds.left, y: document.bounds.top }
  const extent = boundsSize(document)
  return {
    windowOrigin: origin,
    windowExtent: extent,
    viewportOrigin: origin,
    viewportExtent: extent,
    viewportExtentExplicit: false,
    world: IDENTITY_MATRIX,
    pageScale: { width: 1, height: 1 },
    mapMode: isEmf ? 1 : 8,
  }
}

/**
 * Width and height are judged one by one: a zero keeps the old value of that side, while negative
 * values pass and mirror the picture.
 */
const withoutZeros = (given: Size, old: Size): Size => ({
  width: given.width || old.width,
  height: given.height || old.height,
})

const offset = (point: Point, by: Point): Point => ({ x: point.x + by.x, y: point.y + by.y })

/** Whether the command was one that changes the mapping; it's then done. */
export function applyMetafileMappingCommand(
  state: MetafileMappingState,
  command: MetafileCommand,
  document: MetafileDocument,
): boolean {
  switch (command.kind) {
    case 'set-map-mode':
      state.mapMode = command.mode
      return true
    case 'set-window-origin':
      state.windowOrigin = command.point
      return true
    case 'set-viewport-origin':
      state.viewportOrigin = command.point
      return true
    case 'offset-window-origin':
      state.windowOrigin = offset(state.windowOrigin, command.point)
      return true
    case 'offset-viewport-origin':
      state.viewportOrigin = offset(state.viewportOrigin, command.point)
      return true
    case 'set-window-extent': {
      state.windowExtent = withoutZeros(command.size, state.windowExtent)
      // Without a placeable header or an explicit viewport, the viewport follows the window and
      // the scale stays 1. If a side isn't positive the viewport remains as it was, so a negative
      // height still flips the picture.
      const isFree = document.format === 'wmf' && !document.header.placeable && !state.viewportExtentExplicit
      if (isFree && command.size.width > 0 && command.size.height > 0) state.viewportExtent = command.size
      return true
    }
    case 'set-viewport-extent':
      state.viewportExtent = withoutZeros(command.size, state.viewportExtent)
      state.viewportExtentExplicit = true
      return true
    case 'scale-window-extent':
    case 'scale-viewport-extent': {
      const key = command.kind === 'scale-window-extent' ? 'windowExtent' : 'viewportExtent'
      const { xNum, xDenom, yNum, yDenom } = command
      const { width, height } = state[key]
      // Multiplies before it divides; a side whose denominator is zero stays as it is. A width of
      // 300 with 1 and 3 becomes 100.
      state[key] = {
        width: xDenom ? (width * xNum) / xDenom : width,
        height: yDenom ? (height * yNum) / yDenom : height,
      }
      return true
    }
    case 'set-world-transform':
      state.world = command.matrix
      return true
    case 'modify-world-transform':
      state.world = modifyWorld(state.world, command.matrix, command.mode)
      return true
    case 'set-page-transform':
      state.pageScale = command.scale
      return true
    default:
      return false
  }
}

function modifyWorld(world: Matrix, matrix: Matrix, mode: number): Matrix {
  // Mode 1 resets, mode 2 applies the new matrix before the current world, mode 3 after it, and
  // mode 4 replaces the world. Other modes change nothing. The order of the arguments matters, as
  // `multiplyMatrix` applies its second one first.
  if (mode === 1) return IDENTITY_MATRIX
  if (mode === 2) return multiplyMatrix(world, matrix)
  if (mode === 3) return multiplyMatrix(matrix, world)
  return mode === 4 ? matrix : world
}

export type MetafileGraphicsMode = 'gdi' | 'emf-plus'

/** Gives the place on the device. The newer drawing records don't pass through window and viewport. */
export function mapMetafilePoint(
  state: MetafileMappingState,
  point: Point,
  world: Matrix = state.world,
  graphicsMode: MetafileGraphicsMode = 'gdi',
): Point {
  // The order is world, page scale, then window to viewport. With origins at 0, a window 100 wide
  // and a viewport 200 wide, x = 10 lands at 20 outside mode 1.
  const moved = transformPoint(world, point)
  const x = moved.x * state.pageScale.width
  const y = moved.y * state.pageScale.height
  if (graphicsMode === 'emf-plus') return { x, y }
  const { windowOrigin, windowExtent, viewportOrigin, viewportExtent } = state
  const isPlain = state.mapMode === 1
  // Scaling a window extent by a zero numerator leaves it at 0, so the divisor falls back to 1.
  const scaleX = isPlain ? 1 : viewportExtent.width / (windowExtent.width || 1)
  const scaleY = isPlain ? 1 : viewportExtent.height / (windowExtent.height || 1)
  return {
    x: viewportOrigin.x + (x - windowOrigin.x) * scaleX,
    y: viewportOrigin.y + (y - windowOrigin.y) * scaleY,
  }
}

export function metafileIntrinsicSize(document: MetafileDocument): Size {
  if (document.format === 'wmf') return document.size
  const { width, height } = boundsSize(document)
  return { width: Math.max(1, Math.abs(width)), height: Math.max(1, Math.abs(height)) }
}

export interface MetafileSizeOptions {
  readonly scale?: number
  readonly width?: number
  readonly height?: number
  readonly dpi?: number
}

/** How many pixels a picture gets. */
export function metafileOutputSize(document: MetafileDocument, options: MetafileSizeOptions = {}): Size {
  const { scale = 1, width, height, dpi } = options
  // Checks the given options even where a stronger one makes them irrelevant; written so that NaN
  // fails too.
  for (const [name, value] of Object.entries({ scale, width, height })) {
    if (value !== undefined && !(Number.isFinite(value) && value > 0)) {
      throw new RangeError(`${name} must be a positive finite number`)
    }
  }
  if (dpi !== undefined && !(dpi >= 1 && dpi <= 4800)) {
    throw new RangeError('dpi must be a finite number between 1 and 4800')
  }
  const { size } = document
  const wanted = ((): Size => {
    // Width and height win over `dpi`, and `dpi` over `scale`. One side alone keeps the
    // proportions: width 50 for a picture of 200 by 100 gives 50 by 25. Both together may distort
    // it.
    if (width !== undefined) return { width, height: height ?? (width * size.height) / size.width }
    if (height !== undefined) return { width: (height * size.width) / size.height, height }
    if (dpi === undefined) return { width: size.width * scale, height: size.height * scale }
    const extent = metafileIntrinsicSize(document)
    const own = document.intrinsicDpi ?? { width: 96, height: 96 }
    return { width: (extent.width * dpi) / own.width, height: (extent.height * dpi) / own.height }
  })()
  // Rounding could give 0 for tiny results, so a side has at least one pixel.
  return { width: Math.max(1, Math.round(wanted.width)), height: Math.max(1, Math.round(wanted.height)) }
}

/** Places on the device become pixels of the output: less the origin, times the scale. */
export function metafileDeviceProjection(document: MetafileDocument, output: Size): { origin: Point; scale: Size } {
  if (document.format === 'emf') {
    const { device, millimetres } = document.header
    const isKnown = [device, millimetres].every(({ width, height }) => width > 0 && height > 0)
    // The frame counts hundredths of a millimetre, so it's turned into device pixels for the
    // origin. The scale first makes a device pixel as large as it is at 96 per inch: 9600 pixels
    // on 2540 mm give 96·2540 / (25.4·9600) = 1. Then it stretches `size` to the output. Without
    // usable device sizes, the bounds serve instead.
    if (isKnown) {
      const { frame, size } = document
      return {
        origin: {
          x: ((frame.left / 100) * device.width) / millimetres.width,
          y: ((frame.top / 100) * device.height) / millimetres.height,
        },
        scale: {
          width: ((96 * millimetres.width) / (25.4 * device.width)) * (output.width / size.width),
          height: ((96 * millimetres.height) / (25.4 * device.height)) * (output.height / size.height),
        },
      }
    }
  }
  const extent = boundsSize(document)
  return {
    origin: { x: document.bounds.left, y: document.bounds.top },
    scale: { width: output.width / extent.width, height: output.height / extent.height },
  }
}

/** The transforms of the newer drawing records, between one group of them and the next. */
export interface EmfPlusScope {
  active: boolean
  world: Matrix
  pageScale: Size
}

/** Runs `body` with the transforms of the scope in place of the state's. */
export function withMetafileGraphicsMapping(
  getState: () => MetafileMappingState,
  scope: EmfPlusScope,
  body: () => void,
): void {
  // A nested call finds the transforms already swapped; swapping again would save the scope's own
  // values as those of the state.
  if (scope.active) return body()
  const { world, pageScale } = getState()
  Object.assign(getState(), { world: scope.world, pageScale: scope.pageScale })
  scope.active = true
  try {
    body()
  } finally {
    // Asked for again, because `body` may have led to another state object. What it left behind
    // goes to the scope for the next group, and the older transforms return even if it throws.
    const state = getState()
    scope.world = state.world
    scope.pageScale = state.pageScale
    Object.assign(state, { world, pageScale })
    scope.active = false
  }
}

/** How many saved states a restore takes back. */
export function metafileRestoreCount(relative: number, depth: number): number {
  if (!Number.isInteger(relative) || !Number.isInteger(depth) || depth < 0) return 0
  // Negative numbers count back from the newest state, but no further than there are states.
  // Positive ones name a state from the bottom: 2 of 5 takes back 5 - 2 + 1 = 4, that state
  // included. Zero or a number above the depth takes none.
  if (relative < 0) return Math.min(-relative, depth)
  return relative > 0 && relative <= depth ? depth - relative + 1 : 0
}
