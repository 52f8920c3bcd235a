/*
 * Keeps a clip in two forms within the renderer's state: a list of operations that each narrow the
 * surface, and, while `clipReplayable` holds, a plain set of rectangles. applyClipCommand maps a
 * command's shape to the surface and picks a route. Rectangles are first combined exactly with the
 * present set under the command's mode. When that can't be done, or the shape is a path, an
 * operation is appended to the list instead. clipPath then turns one operation into a path and
 * fill rule.
 */
import type { ClipCommand, CommandOf } from '../command'
import { combineRectangleSets, normalizeRects, type Rect } from '../geometry'
import type { ClipOperation } from './graphics-state'
import { rectanglesPath, vectorOutline } from './outline'
import type { MetafileCanvasRenderer } from './renderer'

const EXCLUDE = 4
/**
 * Has no entry in RULES, since the old clip plays no part: combineClip just normalizes the new
 * rectangles.
 */
const REPLACE = 5

/** Whether a place stays drawable, by whether it was so before and lies in the new shape. */
const RULES: Readonly<Record<number, (old: boolean, given: boolean) => boolean>> = {
  1: (old, given) => old && given,
  2: (old, given) => old || given,
  3: (old, given) => old !== given,
  4: (old, given) => old && !given,
  6: (old, given) => given && !old,
}

/** Modes in which places outside the present clip may become drawable. */
const startsAnew = (mode: number): boolean => mode === REPLACE || mode === 2 || mode === 3

/**
 * A difference passes the surface along and takes the even-odd rule, under which a place enclosed
 * twice counts as outside.
 */
export function clipPath(operation: ClipOperation, surface: Rect): [path: Path2D, rule: CanvasFillRule] {
  if ('path' in operation) return [operation.path, operation.rule]
  return operation.difference
    ? [rectanglesPath(operation.rects, surface), 'evenodd']
    : [rectanglesPath(operation.rects), 'nonzero']
}

function resetClip({ state, surfaceRect }: MetafileCanvasRenderer): void {
  state.clipOperations = []
  state.clipReplayable = true
  state.clipRectangles = [surfaceRect]
}

/** Gives false when the rectangles are too many to be combined. */
function combineClip({ state }: MetafileCanvasRenderer, rects: readonly Rect[], mode: number): boolean {
  // A mode that is neither REPLACE nor in RULES keeps no place, so the clip becomes empty.
  const combined =
    mode === REPLACE
      ? normalizeRects(rects)
      : combineRectangleSets(state.clipRectangles, rects, RULES[mode] ?? (() => false))
  // Nothing has been written yet, so the caller can still append to the former clip.
  if (!combined) return false
  state.clipRectangles = combined
  state.clipOperations = [{ rects: combined, difference: false }]
  return true
}

function narrowClip({ state }: MetafileCanvasRenderer, operation: ClipOperation): void {
  // Makes a new list in place of a push, because a saved state may hold the same array.
  state.clipOperations = [...state.clipOperations, operation]
}

function clipToRects(renderer: MetafileCanvasRenderer, rects: readonly Rect[], mode: number): void {
  const { state } = renderer
  if (state.clipReplayable && combineClip(renderer, rects, mode)) return
  // Appended operations can't enlarge a clip, so these modes begin again from the whole surface.
  // The flag is cleared afterwards because resetClip sets it.
  if (startsAnew(mode) || mode === 6) resetClip(renderer)
  state.clipReplayable = false
  narrowClip(renderer, { rects, difference: mode === EXCLUDE })
}

function clipToPath(renderer: MetafileCanvasRenderer, path: Path2D, mode: number, rule: CanvasFillRule): void {
  if (startsAnew(mode)) resetClip(renderer)
  renderer.state.clipReplayable = false
  if (mode !== EXCLUDE) return narrowClip(renderer, { path, rule })
  // Under even-odd, a place in the surface alone is enclosed once and stays, while one that the
  // path encloses too is enclosed twice and drops out.
  const outside = rectanglesPath([renderer.surfaceRect])
  outside.addPath(path)
  narrowClip(renderer, { path: outside, rule: 'evenodd' })
}

/** Moves a clip that consists of rectangles. */
function offsetClip(renderer: MetafileCanvasRenderer, { point }: CommandOf<'offset-clip'>): void {
  const { state } = renderer
  if (!state.clipReplayable) return
  // Subtracting the mapped origin takes the translation out of the offset. With a scale of 2 and a
  // shift of 10, x = 3 maps to 16 and the origin to 10, so dx is 6.
  const origin = renderer.map({ x: 0, y: 0 })
  const moved = renderer.map(point)
  const [dx, dy] = [moved.x - origin.x, moved.y - origin.y]
  const move = ({ left, top, right, bottom }: Rect): Rect => ({
    left: left + dx,
    top: top + dy,
    right: right + dx,
    bottom: bottom + dy,
  })
  state.clipRectangles = state.clipRectangles.map(move)
  state.clipOperations = state.clipOperations.map((operation) =>
    'rects' in operation ? { ...operation, rects: operation.rects.map(move) } : operation,
  )
}

export function applyClipCommand(renderer: MetafileCanvasRenderer, command: ClipCommand): void {
  switch (command.kind) {
    case 'reset-clip':
      return resetClip(renderer)
    case 'intersect-clip-rect':
      return narrowByRect(renderer, renderer.mapRect(command.rect), 1)
    case 'exclude-clip-rect':
      return narrowByRect(renderer, renderer.mapRect(command.rect), EXCLUDE)
    case 'offset-clip':
      return offsetClip(renderer, command)
    case 'select-clip-region': {
      const isOnDevice = command.coordinateSpace === 'device'
      const rects = command.rects.map((rect) => (isOnDevice ? renderer.mapDeviceRect(rect) : renderer.mapRect(rect)))
      return clipToRects(renderer, rects, command.mode)
    }
    case 'select-clip-object': {
      const region = renderer.objects.get(command.handle)
      if (region?.kind !== 'region') return
      // If the region has too many rectangles to combine, this reset stands and the whole surface
      // stays drawable.
      resetClip(renderer)
      combineClip(renderer, region.rects.map(renderer.mapRect), REPLACE)
      return
    }
    case 'select-clip-vector-path':
      return clipToPath(renderer, vectorOutline(command.path, renderer.map), command.mode, 'nonzero')
    case 'select-clip-path': {
      const path = renderer.path.take()
      if (path) clipToPath(renderer, path, command.mode, renderer.fillRule)
    }
  }
}

/**
 * Both modes just take places away, so an operation can be appended without a reset.
 */
function narrowByRect(renderer: MetafileCanvasRenderer, rect: Rect, mode: 1 | 4): void {
  if (renderer.state.clipReplayable && combineClip(renderer, [rect], mode)) return
  narrowClip(renderer, { rects: [rect], difference: mode === EXCLUDE })
}
