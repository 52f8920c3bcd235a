/*
 * Turns the records of a metafile into a list of the texts it draws, each with a frame in picture
 * pixels. One walk goes through the commands in order and keeps a drawing state of mapping, font,
 * color and alignment, which later texts depend on. When it meets a text, frameOf measures it
 * through toPixels under the state of that moment, so a frame can't be worked out once the walk
 * has moved on. Widths come from the bounds, else from the advances, else from estimateWidth.
 */
import {
  applyMetafileMappingCommand,
  createMetafileMappingState,
  DEFAULT_METAFILE_FONT,
  IDENTITY_MATRIX,
  mapMetafilePoint,
  metafileDeviceProjection,
  metafileRestoreCount,
  metafileStockObject,
  type MetafileObject,
  withMetafileGraphicsMapping,
  type MetafileCommand,
  type MetafileDocument,
  type MetafileMappingState,
} from '@/graphics/metafile'

export interface MetafileTextFrame {
  /** Pixels of the picture. */
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
  /** Degrees clockwise, about the top left corner. */
  readonly rotation: number
  readonly fontFamily: string
  readonly fontSize: number
  readonly fontWeight: number
  readonly fontStyle: 'normal' | 'italic'
  readonly color: string
  readonly textAlign: 'left' | 'center' | 'right'
}

/** A text that a vector picture draws. */
export interface MetafileTextRun {
  /** Number of the record, then of each command inside it, as in "12.3". */
  readonly id: string
  readonly text: string
  readonly kind: 'gdi-text' | 'emf-plus-string'
  readonly frame: MetafileTextFrame
  /** As the picture was loaded. */
  readonly sourceText: string
}

/**
 * The source text is left to the caller, who adds it when a picture is loaded.
 */
type FoundRun = Omit<MetafileTextRun, 'sourceText'>
type Font = typeof DEFAULT_METAFILE_FONT
type Point = { readonly x: number; readonly y: number }

interface WalkState {
  mapping: MetafileMappingState
  font: Font
  color: string
  /**
   * Bit field: the bits of 6 hold the horizontal alignment, those of 24 the vertical one.
   */
  align: number
}

interface FrameRequest {
  readonly point: Point
  readonly text: string
  readonly font: Font
  /**
   * Present only when it encloses an area; without it the width is measured from dx or estimated.
   */
  readonly bounds?: { readonly left: number; readonly top: number; readonly right: number; readonly bottom: number }
  readonly options?: number
  readonly dx?: readonly number[]
  readonly align: number
  readonly color: string
}

/** Advances come in pairs: along the line and across it. */
const pairedAdvances = 0x2000
/**
 * With y growing downwards a positive angle is clockwise: from (0, 0) to (0, 1) gives 90.
 */
const degreesOf = (from: Point, to: Point) => (Math.atan2(to.y - from.y, to.x - from.x) * 180) / Math.PI
const distance = (from: Point, to: Point) => Math.hypot(to.x - from.x, to.y - from.y)

/** All texts of a picture in the order of drawing. */
export function findTextRuns(document: MetafileDocument): readonly FoundRun[] {
  const runs: FoundRun[] = []
  const projection = metafileDeviceProjection(document, document.size)
  let state: WalkState = {
    mapping: createMetafileMappingState(document),
    font: DEFAULT_METAFILE_FONT,
    color: 'rgb(0, 0, 0)',
    align: 0,
  }
  const saved: WalkState[] = []
  const objects = new Map<number, MetafileObject>()
  // toPixels reads the active flag at every call, so this one object has to be shared with
  // withMetafileGraphicsMapping instead of being copied for each group.
  const emfPlus = { active: false, world: IDENTITY_MATRIX, pageScale: { width: 1, height: 1 } }

  const toPixels = (point: Point): Point => {
    const mode = emfPlus.active ? 'emf-plus' : 'gdi'
    const { x, y } = mapMetafilePoint(state.mapping, point, state.mapping.world, mode)
    return {
      x: (x - projection.origin.x) * projection.scale.width,
      y: (y - projection.origin.y) * projection.scale.height,
    }
  }
  // Commands change the state and its mapping in place, so the mapping needs a copy of its own.
  // With a shared one, changes after a save would reach the saved state too.
  const copy = (from: WalkState): WalkState => ({ ...from, mapping: { ...from.mapping } })

  const walk = (command: MetafileCommand, id: string): void => {
    if (command.kind === 'group') {
      const walkAll = () => command.commands.forEach((each, index) => walk(each, `${id}.${index}`))
      // The mapping is handed over as a function because a restore inside the group replaces the
      // whole state object.
      if (command.graphicsMode === 'emf-plus') withMetafileGraphicsMapping(() => state.mapping, emfPlus, walkAll)
      else walkAll()
      return
    }
    if (applyMetafileMappingCommand(state.mapping, command, document)) return
    switch (command.kind) {
      case 'save':
        saved.push(copy(state))
        return
      case 'restore': {
        const count = metafileRestoreCount(command.relative, saved.length)
        // Going back several levels takes the oldest of the removed states. With three saved and a
        // count of 2, splice(1) removes the last two, the first of them becomes the state, and one
        // stays saved. A count of 0 changes nothing.
        const [restored] = count ? saved.splice(saved.length - count) : []
        if (restored) state = restored
        return
      }
      case 'create-object':
        objects.set(command.handle, command.object)
        return
      case 'delete-object':
        objects.delete(command.handle)
        return
      case 'select-object': {
        // Stock objects win over created ones with the same handle. Objects other than fonts leave
        // the state alone, and a selected font stays in use after its handle is deleted, since the
        // state holds the object itself.
        const object = metafileStockObject(command.handle) ?? objects.get(command.handle)
        if (object?.kind === 'font') state.font = object
        return
      }
      case 'set-text-color':
        state.color = command.color
        return
      case 'set-text-align':
        state.align = command.align
        return
      case 'text': {
        const { point, text, bounds, options, dx } = command
        // An empty or inverted rectangle says nothing about the size, so it is dropped and the
        // width comes from the text.
        const isBounded = bounds && bounds.right > bounds.left && bounds.bottom > bounds.top
        const { font, color, align } = state
        const request = { point, text, font, options, dx, color, align, ...(isBounded && { bounds }) }
        runs.push({ id, text, kind: 'gdi-text', frame: frameOf(request, toPixels) })
        return
      }
      case 'draw-string': {
        const { text, rect, font: given, paint, alignment } = command
        const font = {
          ...DEFAULT_METAFILE_FONT,
          height: -given.size,
          weight: given.bold ? 700 : 400,
          italic: !!given.italic,
          faceName: given.family,
        }
        const color = paint.kind === 'solid' ? paint.color : 'rgb(0, 0, 0)'
        // Translated into the bits that frameOf reads: 1 becomes centered, 2 right, anything else
        // left. The vertical bits stay 0, so the text hangs down from its point.
        const align = alignment === 1 ? 6 : alignment === 2 ? 2 : 0
        const request = { point: { x: rect.left, y: rect.top }, text, font, color, align }
        const isBounded = rect.right > rect.left && rect.bottom > rect.top
        const frame = frameOf({ ...request, ...(isBounded && { bounds: rect }) }, toPixels)
        runs.push({ id, text, kind: 'emf-plus-string', frame })
      }
    }
  }
  // Records without a command are skipped but still counted, so an id keeps pointing at the index
  // of its record.
  document.records.forEach(({ command }, index) => command && walk(command, `${index}`))
  return runs
}

function frameOf(
  { point, text, font, bounds, options = 0, dx, align, color }: FrameRequest,
  toPixels: (point: Point) => Point,
): MetafileTextFrame {
  const origin = toPixels(point)
  // One unit along each axis, sent through the mapping, shows scale and rotation together. At two
  // pixels per unit, a font height of 12 becomes 24 pixels.
  const right = toPixels({ x: point.x + 1, y: point.y })
  const unitX = distance(origin, right)
  const unitY = distance(origin, toPixels({ x: point.x, y: point.y + 1 }))
  const fontSize = Math.max(1, Math.abs(font.height || 12) * unitY)
  // The pattern for centered contains the bit for right, so the masked value is compared as a
  // whole; testing bit 2 alone would take centered texts for right-aligned ones.
  const textAlign = (align & 6) === 6 ? 'center' : (align & 6) === 2 ? 'right' : 'left'

  const advance = (): number | undefined => {
    if (!dx?.length) return undefined
    const isPaired = (options & pairedAdvances) !== 0
    let [x, y] = [0, 0]
    // Paired values alternate between x and y: 5, 0, 5, 0 moves 10 along and 0 across. Unpaired,
    // five times 5 gives 25 units, or 50 pixels at two per unit.
    dx.forEach((value, index) => (isPaired && index % 2 ? (y += value) : (x += value)))
    return distance(origin, toPixels({ x: point.x + x, y: point.y + y }))
  }
  const width = Math.max(
    8,
    bounds ? (bounds.right - bounds.left) * unitX : (advance() ?? estimateWidth(text, fontSize)),
  )
  const height = Math.max(fontSize * 1.25, bounds ? (bounds.bottom - bounds.top) * unitY : 0)
  // Escapement counts tenths of a degree counterclockwise, hence the division and the minus: 900
  // turns the text by -90.
  const rotation = degreesOf(origin, right) - (font.escapement ?? 0) / 10

  let corner = bounds && toPixels({ x: bounds.left, y: bounds.top })
  if (!corner) {
    // Without bounds the point is an anchor, and the corner lies off it by these amounts in the
    // text's own, unrotated directions.
    const across = textAlign === 'center' ? -width / 2 : textAlign === 'right' ? -width : 0
    const down = (align & 24) === 24 ? -fontSize : (align & 24) === 8 ? -height : 0
    const angle = (rotation * Math.PI) / 180
    // The offset turns with the text. At 90 degrees a down of -24 moves the corner 24 pixels to
    // the right and leaves its y as it was.
    corner = {
      x: origin.x + across * Math.cos(angle) - down * Math.sin(angle),
      y: origin.y + across * Math.sin(angle) + down * Math.cos(angle),
    }
  }
  return {
    left: corner.x,
    top: corner.y,
    width,
    height,
    rotation,
    fontSize,
    color,
    textAlign,
    fontFamily: font.faceName || 'sans-serif',
    fontWeight: font.weight || 400,
    fontStyle: font.italic ? 'italic' : 'normal',
  }
}

/**
 * Shares of the font size. The first match wins, so the narrow "I" and the wide "M" and "W" have
 * to stand before the general capitals.
 */
const characterWidths: readonly (readonly [RegExp, number])[] = [
  [/\s/, 0.33],
  [/[ilI1|.,'`]/, 0.3],
  [/[MW@#%&]/, 0.9],
  [/[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]/u, 1],
  [/[A-Z]/, 0.65],
]

export function estimateWidth(text: string, fontSize: number): number {
  let sum = 0
  // Iterating by code point counts a character outside the basic plane once, not as two halves.
  // What matches no class gets 0.56.
  for (const character of text) sum += characterWidths.find(([kind]) => kind.test(character))?.[1] ?? 0.56
  return sum * fontSize
}
