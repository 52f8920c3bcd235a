/*
 * Draws the texts of a metafile on a canvas: those that use the selected font and text state
 * through `drawText`, and those that bring a font and paint of their own through `drawString` and
 * `drawDriverString`. Places and sizes pass through the renderer from logical units to canvas
 * pixels. `drawText` sets the canvas font before it calls `placeGlyphs`, whose places may rest on
 * `measureText`. It also moves the current position when the alignment flags ask for it, so the
 * order of such texts matters.
 */
import { expandFontFamilyStack } from '@/text/fonts'
import type { DriverStringCommand, StringCommand, TextCommand } from '../command'
import { type Matrix, multiplyMatrix, type Point } from '../geometry'
import type { MetafileCanvasRenderer } from './renderer'

/**
 * Both strings are paired by index and must stay equally long: A gives Α, C gives Χ and J gives ϑ.
 */
const GREEK = 'ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖαβχδεφγηιϕκλμνοπθρστυϖωξψζ'
const LATIN = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz'
/** What letters stand for in fonts that have signs in their places. The second one is that of old equation editors. */
const SIGNS: Readonly<Record<string, ReadonlyMap<string, string>>> = {
  symbol: new Map([...LATIN].map((letter, index) => [letter, GREEK[index]!])),
  'mt extra': new Map(Object.entries({ '&': '˙', K: '…', L: '⋯', M: '⋮', O: '⋱', h: 'ℏ', l: 'ℓ' })),
}

interface FontRequest {
  readonly family: string
  readonly bold?: boolean
  readonly italic?: boolean
}

/** As a canvas takes it, with the fonts that stand in for one that the device lacks. */
export function metafileFontSpec({ family, bold, italic }: FontRequest, pixels: number): string {
  // Machines without letters for East Asian texts get them from an open font.
  const stack = `${expandFontFamilyStack(JSON.stringify(family || 'sans-serif'))}, "Noto Sans SC"`
  // Quoting by `JSON.stringify` keeps a name with spaces or commas one family. An italic, bold
  // request at 12 pixels starts with `italic bold 12px`; styles not asked for are dropped by the
  // filter.
  return [italic && 'italic', bold && 'bold', `${pixels}px`, stack].filter(Boolean).join(' ')
}

/**
 * The advances, order, reading, filling and clipping flags are tested against the options of a
 * command, but `UPDATE_POSITION` and `ALIGNED_FROM_RIGHT` against `state.textAlign`. The two sets
 * are separate, so don't test one against the other's field.
 */
const OPAQUE = 2
const CLIPPED = 4
const PAIRED_ADVANCES = 0x2000
const UPDATE_POSITION = 1
/** The characters stand in the order in which they are seen. */
const IN_VISUAL_ORDER = 0x1000
const READ_FROM_RIGHT = 0x80
const ALIGNED_FROM_RIGHT = 0x100
/** Letters that are read from right to left; many of them are joined with those beside them. */
const FROM_RIGHT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/

type Alignment = 'left' | 'center' | 'right'

/** How much of the text lies before the place that it's aligned to. */
const SHARE: Readonly<Record<Alignment, number>> = { left: 0, center: 0.5, right: 1 }

function alignmentOf({ state }: MetafileCanvasRenderer): Alignment {
  const bits = state.textAlign & 6
  if (bits === 6) return 'center'
  // A layout from the right swaps the sides: bits 0 give left in a plain layout and right in a
  // mirrored one, and bits 2 the reverse. The centre has returned before.
  return (bits === 2) === ((state.layoutMode & 1) === 0) ? 'right' : 'left'
}

/**
 * Each sign put in is one UTF-16 unit, like the letter it replaces, so the indexes into the list
 * of advances still fit the result.
 */
function drawnCharacters({ state }: MetafileCanvasRenderer, text: string): string {
  const signs = SIGNS[state.font.faceName.trim().toLowerCase()]
  const shown = signs ? Array.from(text, (letter) => signs.get(letter) ?? letter).join('') : text
  return shown.replaceAll('\u0088', 'ˆ')
}

export function metafileTextFont({ state }: MetafileCanvasRenderer): FontRequest {
  const { faceName, weight, italic } = state.font
  return { family: faceName, bold: weight >= 600, italic }
}

/**
 * Moves the origin to the anchor, so that escapement and the turn of the world rotate glyphs,
 * background and lines together. The rectangle of the record is filled and clipped before that
 * move, because its corners are already canvas coordinates.
 */
export function drawText(renderer: MetafileCanvasRenderer, command: TextCommand): void {
  const { state, context } = renderer
  const { font } = state
  const text = drawnCharacters(renderer, command.text)
  const updatesPosition = (state.textAlign & UPDATE_POSITION) !== 0
  const anchor = renderer.map(updatesPosition ? state.current : command.point)
  const scale = renderer.logicalScale()
  // The sign of the height plays no part in the size, and 0 counts as 12: a height of -30 at a
  // scale of 2 gives 60 pixels.
  const size = Math.max(1, Math.abs(font.height || 12) * scale.height)
  const alignment = alignmentOf(renderer)
  const bounds = command.bounds && renderer.mapRect(command.bounds)
  context.save()
  context.font = metafileFontSpec(metafileTextFont(renderer), size)
  const measured = context.measureText(text).width

  const fillsBounds = (command.options & OPAQUE) !== 0 && bounds !== undefined
  if (fillsBounds) {
    context.fillStyle = state.backgroundColor
    context.fillRect(bounds.left, bounds.top, bounds.right - bounds.left, bounds.bottom - bounds.top)
  }
  if (command.options & CLIPPED && bounds) {
    context.beginPath()
    context.rect(bounds.left, bounds.top, bounds.right - bounds.left, bounds.bottom - bounds.top)
    context.clip()
  }
  const escapement = (-font.escapement / 10) * (Math.PI / 180)
  const turn = worldAngle(renderer)
  context.translate(anchor.x, anchor.y)
  context.rotate(escapement + turn)
  const vertical = state.textAlign & 24
  context.textBaseline = vertical === 24 ? 'alphabetic' : vertical === 8 ? 'bottom' : 'top'

  const placed = placeGlyphs(renderer, command, text, turn)
  // Without places for single glyphs the canvas's own width holds. It's in pixels, so the advance
  // is divided by the scale to get back to logical units.
  const { width, advance } = placed ?? { width: measured, advance: { x: measured / (scale.width || 1), y: 0 } }
  if (state.backgroundMode === 2 && !fillsBounds) {
    // The box is 1.2 times the size high and starts where the baseline mode requires: at size 20
    // with an alphabetic baseline it reaches from -19 to 5.
    const top = { alphabetic: -0.95 * size, bottom: -1.2 * size, top: 0 }[context.textBaseline as 'top']
    context.fillStyle = state.backgroundColor
    context.fillRect(-SHARE[alignment] * width, top, width, 1.2 * size)
  }
  context.fillStyle = state.textColor
  // Joined letters would lose their shapes if drawn one by one, so such a text is drawn whole and
  // the canvas orders it. Text that already stands in visual order must not be turned again and
  // goes to the glyph loop.
  if (placed && FROM_RIGHT.test(text) && !(command.options & IN_VISUAL_ORDER)) {
    const isSaid = (command.options & READ_FROM_RIGHT) !== 0 || (state.textAlign & ALIGNED_FROM_RIGHT) !== 0
    // Without a flag, the first letter decides the direction; digits and punctuation before it
    // don't count.
    const isFromRight = isSaid || FROM_RIGHT.test(/\p{L}/u.exec(text)?.[0] ?? '')
    context.save()
    context.textAlign = 'left'
    context.direction = isFromRight ? 'rtl' : 'ltr'
    context.translate(-SHARE[alignment] * width, -SHARE[alignment] * placed.rise)
    // Fits the whole text to the sum of its advances: one measured at 60 pixels with advances of
    // 85 is stretched by 85/60.
    if (measured > 0 && width > 0) context.scale(width / measured, 1)
    context.fillText(text, 0, 0)
    context.restore()
  } else if (placed) {
    context.textAlign = 'left'
    for (const { character, x, y } of placed.glyphs) {
      context.fillText(character, x - SHARE[alignment] * width, y - SHARE[alignment] * placed.rise)
    }
  } else {
    context.textAlign = alignment
    context.fillText(text, 0, 0)
  }
  drawTextLines(renderer, -SHARE[alignment] * width, width, size)
  context.restore()
  if (!updatesPosition) return
  // Only the escapement is applied, since the position is in logical units and gets the turn of
  // the world when it's mapped. With an escapement of 900 the angle is -90 degrees, and an advance
  // of 30 lowers y by 30.
  const [cos, sin] = [Math.cos(escapement), Math.sin(escapement)]
  state.current = {
    x: state.current.x + advance.x * cos - advance.y * sin,
    y: state.current.y + advance.x * sin + advance.y * cos,
  }
}

/** How far the transform of the file turns what's level. */
function worldAngle(renderer: MetafileCanvasRenderer): number {
  const { m12, m21 } = renderer.state.world
  // A world without these parts gives 0 at once, so one that merely mirrors doesn't turn the text
  // by half a circle.
  if (Math.abs(m12) < 1e-9 && Math.abs(m21) < 1e-9) return 0
  const across = renderer.mappedVector(1, 0)
  return Math.hypot(across.x, across.y) < 1e-9 ? 0 : Math.atan2(across.y, across.x)
}

interface PlacedGlyphs {
  readonly glyphs: readonly { readonly character: string; readonly x: number; readonly y: number }[]
  readonly width: number
  readonly rise: number
  /** In logical units. */
  readonly advance: Point
}

/**
 * Splits a text into what is set by itself, each with its place in the list of advances. What doesn't advance belongs to the
 * character before it: accents, and letters that are joined with it in one sign.
 */
function setPieces(text: string, advances: readonly Point[]): { readonly piece: string; readonly start: number }[] {
  const pieces: { piece: string; start: number }[] = []
  let start = 0
  for (const character of text) {
    const { x, y } = advances[start] ?? { x: 1, y: 0 }
    const last = pieces.at(-1)
    if (last && x === 0 && y === 0) last.piece += character
    else pieces.push({ piece: character, start })
    // Advances are counted by UTF-16 unit, so a character outside the basic plane moves the index
    // by 2.
    start += character.length
  }
  return pieces
}

/** Sets each character by itself where the file says how far apart they are. */
function placeGlyphs(
  renderer: MetafileCanvasRenderer,
  { dx, options }: TextCommand,
  text: string,
  turn: number,
): PlacedGlyphs | undefined {
  const { state, context } = renderer
  let characters = [...text]
  // Widths are divided by this, so it must not be 0.
  const unit = renderer.logicalScale().width || Number.EPSILON
  const measure = (character: string): number => context.measureText(character).width
  const hasSpacing = state.textCharacterExtra !== 0 || (state.textBreakExtra !== 0 && state.textBreakCount > 0)
  let steps: Point[]
  const advance = { x: 0, y: 0 }
  if (dx?.length) {
    const isPaired = (options & PAIRED_ADVANCES) !== 0
    const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
    // Paired lists alternate x and y: 10, 0, 12, 3 become (10, 0) and (12, 3).
    const advances = isPaired
      ? Array.from({ length: dx.length >> 1 }, (_, index) => ({ x: dx[index * 2]!, y: dx[index * 2 + 1]! }))
      : dx.map((x) => ({ x, y: 0 }))
    const pieces = setPieces(text, advances)
    characters = pieces.map(({ piece }) => piece)
    steps = pieces.map(({ piece, start }) => {
      const { x, y } = advances[start] ?? { x: measure(piece) / unit, y: 0 }
      advance.x += x
      advance.y += y
      const mapped = renderer.mappedVector(x, y)
      // The canvas is already rotated by `turn`, so the mapped step is rotated back or it would be
      // turned twice. At a quarter turn, a mapped (0, 10) becomes (10, 0).
      return { x: mapped.x * cos + mapped.y * sin, y: mapped.y * cos - mapped.x * sin }
    })
  } else if (hasSpacing && text) {
    let breaks = state.textBreakCount
    steps = characters.map((character, index) => {
      const gap = index < characters.length - 1 ? state.textCharacterExtra * unit : 0
      // Only the first `textBreakCount` spaces are widened, each by an equal share: an extra of 12
      // over 3 breaks adds 4 logical units to each. The counter goes down at spaces alone.
      const isBreak = character === ' ' && breaks-- > 0
      const stretch = isBreak ? (state.textBreakExtra / state.textBreakCount) * unit : 0
      return { x: measure(character) + gap + stretch, y: 0 }
    })
  } else return undefined
  let x = 0
  let y = 0
  const glyphs = characters.map((character, index) => {
    const glyph = { character, x, y }
    x += steps[index]!.x
    y += steps[index]!.y
    return glyph
  })
  // With a list, the loop above has already summed the advance in logical units; here it's derived
  // from the pixels.
  if (!dx?.length) advance.x = x / unit
  return { glyphs, width: x, rise: y, advance }
}

function drawTextLines({ context, state }: MetafileCanvasRenderer, x: number, width: number, size: number): void {
  const { underline, strikeOut } = state.font
  const thickness = Math.max(1, size / 16)
  // Where the lines stand depends on what of the text the place belongs to.
  const baseline = { alphabetic: 0, bottom: -0.2 * size, top: 0.85 * size }[context.textBaseline as 'top'] ?? 0
  if (underline) context.fillRect(x, baseline + 0.12 * size - thickness / 2, width, thickness)
  if (strikeOut) context.fillRect(x, baseline - 0.3 * size - thickness / 2, width, thickness)
}

type Frame = readonly [number, number, number, number]

/** The turn and slant of the transform, without its scale, which texts get by the size of their font. */
function mappedTextOrientation(renderer: MetafileCanvasRenderer, world: Matrix): Frame | undefined {
  const across = renderer.mappedVector(1, 0, world)
  const down = renderer.mappedVector(0, 1, world)
  const [width, height] = [Math.hypot(across.x, across.y), Math.hypot(down.x, down.y)]
  // An axis that collapses to nothing has no direction, and dividing by its length would give NaN.
  if (width < 1e-9 || height < 1e-9) return undefined
  const frame: Frame = [across.x / width, across.y / width, down.x / height, down.y / height]
  // A pure scale, say 2 by 3, normalizes to 1, 0, 0, 1 and needs no transform. A mirroring one
  // keeps its -1 and is returned.
  const isUpright = frame.every((value, index) => Math.abs(value - [1, 0, 0, 1][index]!) < 1e-6)
  return isUpright ? undefined : frame
}

/**
 * Works in a frame whose origin is the mapped corner of the rectangle. A rectangle without width
 * or height sets no clip and no limit to the line width. The paint is applied after the save, so
 * that the restore undoes it, also when nothing is drawn.
 */
export function drawString(renderer: MetafileCanvasRenderer, command: StringCommand): void {
  const { context, state, paints } = renderer
  const { font, rect, alignment = 0, lineAlignment = 0 } = command
  const scale = renderer.logicalScale()
  const corner = renderer.map({ x: Math.min(rect.left, rect.right), y: Math.min(rect.top, rect.bottom) })
  const width = Math.abs(rect.right - rect.left) * scale.width
  const height = Math.abs(rect.bottom - rect.top) * scale.height
  const hasArea = width > 0 && height > 0
  const size = Math.max(1, font.size * scale.height)
  const lineHeight = 1.2 * size
  const lines = command.text.split(/\r\n|[\r\n]/)
  context.save()
  if (paints.applyPaint(command.paint)) {
    const frame = mappedTextOrientation(renderer, state.world)
    context.translate(corner.x, corner.y)
    if (frame) context.transform(...frame, 0, 0)
    if (hasArea) {
      context.beginPath()
      context.rect(0, 0, width, height)
      context.clip()
    }
    context.font = metafileFontSpec(font, size)
    context.textAlign = alignment === 1 ? 'center' : alignment === 2 ? 'right' : 'left'
    context.textBaseline = lineAlignment === 1 ? 'middle' : lineAlignment === 2 ? 'bottom' : 'top'
    const share = [0, 0.5, 1][alignment] ?? 0
    const x = width * share
    const block = (lines.length - 1) * lineHeight
    // Centres the lines as a block: at height 100 and size 20, three lines take a block of 48 and
    // stand at 26, 50 and 74. Aligned to the bottom they stand at 52, 76 and 100.
    const first = lineAlignment === 1 ? (height - block) / 2 : lineAlignment === 2 ? height - block : 0
    const topOfLine = [0, -size / 2, -size][lineAlignment] ?? 0
    const thickness = Math.max(1, size / 16)
    lines.forEach((line, index) => {
      const y = first + index * lineHeight
      const lineWidth = Math.min(context.measureText(line).width, hasArea ? width : Infinity)
      // The last argument makes the canvas condense a line that's wider than the area, which is
      // why `lineWidth` is capped likewise.
      context.fillText(line, x, y, hasArea ? width : undefined)
      const start = x - lineWidth * share
      if (font.underline) context.fillRect(start, y + topOfLine + size - thickness / 2, lineWidth, thickness)
      if (font.strikeOut) context.fillRect(start, y + topOfLine + (size - thickness) / 2, lineWidth, thickness)
    })
  }
  context.restore()
}

export function drawDriverString(renderer: MetafileCanvasRenderer, command: DriverStringCommand): void {
  const { context, state, paints } = renderer
  const { font, positions, transform, realizedAdvance, vertical, text } = command
  if (positions.length === 0 || !paints.applyPaint(command.paint)) return
  // A transform of the command's own is combined with that of the state for size, direction and
  // places alike.
  const world = transform ? multiplyMatrix(state.world, transform) : state.world
  const frame = mappedTextOrientation(renderer, world)
  context.save()
  context.font = metafileFontSpec(font, Math.max(1, font.size * renderer.logicalScale(world).height))
  context.textAlign = 'left'
  context.textBaseline = 'alphabetic'
  // With `realizedAdvance` the text is drawn as one run from the first position; otherwise each
  // character takes the position of its index, and those beyond the list are left out.
  const parts = realizedAdvance ? [text] : [...text]
  parts.slice(0, positions.length).forEach((part, index) => {
    const { x, y } = renderer.mapWithWorld(positions[index]!, world)
    // Upright text needs no frame of its own and skips the save and restore for each part.
    if (!frame && !vertical) return context.fillText(part, x, y)
    context.save()
    context.translate(x, y)
    if (frame) context.transform(...frame, 0, 0)
    if (vertical) context.rotate(Math.PI / 2)
    context.fillText(part, 0, 0)
    context.restore()
  })
  context.restore()
}
