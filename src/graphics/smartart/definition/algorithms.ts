import { type Box, fitted } from '../placement/scene'
import { lengthOf, POINT, scaleItem, solveConstraints } from './constraints'
import { fittingExtent, measureHierarchy } from './hierarchy'
import type { Item } from './items'
import type { PlacingContext, Size } from './placing'
import { paragraphHeights, paragraphsOf, textArea } from './text-area'

const isConnector = ({ algorithm }: Item) => algorithm.type === 'conn'
const isSpace = ({ algorithm, shape }: Item) => algorithm.type === 'sp' && (!shape?.type || shape.isHidden)
const known = (value: number | undefined) => (value !== undefined && Number.isFinite(value) ? value : undefined)

/** How large an item wants to be in a place of that size. Its values say so afterwards. */
export function wantedSize(item: Item, room: Size, context: PlacingContext): Size {
  const { values, constraints, algorithm, custom } = item
  let [w, h] = [known(lengthOf(item, 'w')), known(lengthOf(item, 'h'))]
  const isLine = algorithm.type === 'lin' && (w === undefined || h === undefined)
  const empty = isSpace(item) || isConnector(item)
  if (w === undefined && !isLine) w = empty ? 0 : room.width
  if (w !== undefined) values.w = w
  if (h !== undefined) values.h = h
  for (const { type, target, reference, refType, factor, operator } of constraints) {
    const isOwn = target.reach === 'self' && reference.reach === 'self' && !operator
    if (!isOwn || (type !== 'w' && type !== 'h') || (refType !== 'w' && refType !== 'h')) continue
    const from = known(values[refType])
    if (from !== undefined && refType !== type) values[type] = from * factor
  }
  ;[w, h] = [known(values.w), known(values.h)]
  // What is as deep as its content knows already that people changed that.
  if (isLine && (isDown(item) ? w : h) === undefined) item.depth ??= 1
  if (isLine) {
    const content = lineSize(item, { width: w ?? room.width, height: h ?? room.height }, context)
    w ??= content.width
    h ??= content.height
  }
  h ??= empty ? 0 : room.height
  w ??= room.width
  if (context.isLetterDriven && algorithm.type === 'tx') h = Math.max(h, grownHeight(item, w, h, context))
  // People may have made single shapes larger or smaller.
  if (custom?.customScaleX && !values.scaledX) [w, values.scaledX] = [w * custom.customScaleX, 1]
  if (custom?.customScaleY && !values.scaledY) [h, values.scaledY] = [h * custom.customScaleY, 1]
  if (item.depth === undefined) {
    item.depth = customDepth(item, { width: w, height: h }, context)
    if (isDown(item)) w *= item.depth
    else h *= item.depth
  }
  values.w = w
  values.h = h
  return { width: w, height: h }
}

/** A row that isn't drawn itself is as deep as what stands in it. */
function customDepth(item: Item, size: Size, context: PlacingContext): number {
  const { children, values, algorithm, shape } = item
  const [scale, side] = isDown(item) ? (['customScaleX', 'width'] as const) : (['customScaleY', 'height'] as const)
  const isDrawn = shape?.type && !shape.isHidden
  if (algorithm.type !== 'lin' || isDrawn || !children.some(({ custom }) => custom?.[scale])) return 1
  const before = children.map((child) => ({ ...child.values }))
  Object.assign(values, { w: size.width, h: size.height })
  solveConstraints(item, context)
  const depths = children.map((child) => wantedSize(child, size, context)[side])
  const usual = children.map(({ custom }, i) => depths[i]! / (custom?.[scale] || 1))
  for (const [i, child] of children.entries()) child.values = before[i]!
  return Math.max(...depths) / Math.max(...usual) || 1
}

/** The height that an item's text needs, for items that may grow. */
function grownHeight(item: Item, width: number, height: number, context: PlacingContext): number {
  const { letters, keepsOwnLetters } = context
  const grows = item.rules.some(
    ({ type, value, target }) => type === 'h' && value === Infinity && target.reach === 'self',
  )
  const paragraphs = grows ? paragraphsOf(item) : []
  if (paragraphs.length === 0) return 0
  // Round corners take the same from high and low boxes.
  const shape = item.shape && { ...item.shape, type: 'rect' }
  const probe = { ...item, ...(shape && { shape }), box: { x: 0, y: 0, width, height: 10_000 } }
  const area = textArea(probe, letters)
  const own = keepsOwnLetters && paragraphs[0]!.point.node?.fontSize
  const lines = paragraphHeights(item, paragraphs, own ? own / POINT : letters, area.width, {})
  return lines ? lines.reduce((sum, one) => sum + one, 0) + 10_000 - area.height : height
}

const isDown = ({ algorithm }: Item) => /^from[TB]$/.test(algorithm.parameters.linDir ?? '')

/** The room that the items of a line take together. */
function lineSize(item: Item, room: Size, context: PlacingContext): Size {
  if (item.values.w === undefined) item.values.w = room.width
  solveConstraints(item, context)
  const sizes = item.children.map((child) => wantedSize(child, room, context))
  const [sum, most] = [
    (key: keyof Size) => sizes.reduce((total, size) => total + size[key], 0),
    (key: keyof Size) => Math.max(0, ...sizes.map((size) => size[key])),
  ]
  return isDown(item)
    ? { width: most('width'), height: sum('height') }
    : { width: Math.min(room.width, sum('width')), height: most('height') }
}

/** Gives an item its place, and then all in it. */
export function placeItem(item: Item, given: Box, context: PlacingContext): void {
  const { algorithm, values } = item
  const ratio = Number(algorithm.parameters.ar)
  const box = algorithm.type === 'composite' && ratio > 0 ? fitted(given, ratio) : given
  item.box = box
  const { depth = 1 } = item
  values.w = box.width / (isDown(item) ? depth : 1)
  values.h = box.height / (isDown(item) ? 1 : depth)
  if (item.children.length === 0 && item.constraints.length === 0) return
  solveConstraints(item, context)
  // What an item says about its own size was heard before it got its place.
  values.w = box.width
  values.h = box.height
  switch (algorithm.type) {
    case 'lin':
      return placeLine(item, box, context)
    case 'snake':
      return placeSnake(item, box, context)
    case 'cycle':
      return placeCycle(item, box, context)
    case 'pyra':
      return placePyramid(item, box, context)
    case 'hierRoot':
    case 'hierChild':
      return placeHierarchy(item, box, context)
    default:
      return placeComposite(item, box, context)
  }
}

const EDGES: Readonly<Record<string, number>> = { l: 0, t: 0, r: 1, b: 1 }
const share = (alignment: string | undefined) => EDGES[alignment ?? ''] ?? 0.5

function placeLine(item: Item, box: Box, context: PlacingContext): void {
  const { parameters } = item.algorithm
  const direction = parameters.linDir ?? 'fromL'
  const isVertical = isDown(item)
  const [main, cross] = isVertical ? (['height', 'width'] as const) : (['width', 'height'] as const)
  const { children } = item
  const measure = (using: PlacingContext) => children.map((child) => wantedSize(child, box, using))
  let sizes = measure(context)
  const total = () => sizes.reduce((sum, size) => sum + size[main], 0)
  const shrink = (factor: number, isBoth: boolean) => {
    for (const child of children)
      scaleItem(child, isBoth || !isVertical ? factor : 1, isBoth || isVertical ? factor : 1)
    // What has been made smaller doesn't grow with its text again.
    sizes = measure({ ...context, isLetterDriven: false })
  }
  if (total() > box[main] * 1.0001) {
    context.overflows = true
    shrink(box[main] / total(), parameters.fallback === '2D')
  }
  const deepest = Math.max(0, ...sizes.map((size) => size[cross]))
  if (deepest > box[cross] * 1.0001) shrink(box[cross] / deepest, true)
  const length = total()
  const room = box[main] - length
  const aligned = share(isVertical ? parameters.vertAlign : parameters.horzAlign)
  const isBackwards = direction === 'fromR' || direction === 'fromB'
  let at = room * aligned
  const aside = share(isVertical ? parameters.nodeHorzAlign : parameters.nodeVertAlign)
  for (const child of isBackwards ? children.toReversed() : children) {
    const { width, height } = sizes[children.indexOf(child)]!
    placeItem(
      child,
      isVertical
        ? { x: box.x + (box.width - width) * aside, y: box.y + at, width, height }
        : { x: box.x + at, y: box.y + (box.height - height) * aside, width, height },
      context,
    )
    at += isVertical ? height : width
  }
}

function placeComposite(item: Item, box: Box, context: PlacingContext): void {
  for (const child of item.children) {
    const { values } = child
    const [wide, high] = [lengthOf(child, 'w'), lengthOf(child, 'h')]
    const size = wantedSize(child, { width: wide ?? box.width, height: high ?? box.height }, context)
    const x = (lengthOf(child, 'l') ?? 0) + (values.lOff ?? 0) + (values.ctrXOff ?? 0) + (values.rOff ?? 0)
    const y = (lengthOf(child, 't') ?? 0) + (values.tOff ?? 0) + (values.ctrYOff ?? 0) + (values.bOff ?? 0)
    placeItem(child, { x: box.x + x, y: box.y + y, ...size }, context)
  }
}

function placeSnake(item: Item, box: Box, context: PlacingContext): void {
  const { parameters } = item.algorithm
  const { children, values } = item
  const cells = children.filter((child) => !isConnector(child) && !isSpace(child))
  if (cells.length === 0) return
  const inColumns = parameters.flowDir === 'col'
  const first = children.indexOf(cells[0]!)
  const second = cells[1] ? children.indexOf(cells[1]) : children.length
  const between = children.slice(first + 1, second)
  const size = wantedSize(cells[0]!, box, context)
  const gaps = between.map((one) => wantedSize(one, box, context))
  const gap = gaps.reduce((sum, one) => sum + (inColumns ? one.height : one.width), 0)
  const space = values.sp ?? gap
  const offset = (values.alignOff ?? 0) * size.width
  const count = cells.length
  const [gapX, gapY] = inColumns ? [space, gap] : [gap, space]
  const scaleFor = (perLine: number) => {
    const lines = Math.ceil(count / perLine)
    const [columns, rows] = inColumns ? [lines, perLine] : [perLine, lines]
    return Math.min(
      box.width / (columns * size.width + (columns - 1) * gapX + (rows - 1) * offset),
      box.height / (rows * size.height + (rows - 1) * gapY),
    )
  }
  let perLine = 1
  if (parameters.bkpt === 'fixed')
    perLine = Math.min(count, Math.max(1, Math.round(Number(parameters.bkPtFixedVal) || 1)))
  else if (parameters.bkpt === 'bal') perLine = Math.ceil(Math.sqrt(count))
  else for (let next = 2; next <= count; next++) if (scaleFor(next) > scaleFor(perLine) * 1.001) perLine = next
  const lines = Math.ceil(count / perLine)
  const [columns, rows] = inColumns ? [lines, perLine] : [perLine, lines]
  const scale = Math.min(1, scaleFor(perLine))
  const [w, h, dx, dy] = [size.width, size.height, size.width + gapX, size.height + gapY].map((one) => one * scale) as [
    number,
    number,
    number,
    number,
  ]
  const left = box.x + (box.width - dx * (columns - 1) - w) / 2
  const top = box.y + (box.height - dy * (rows - 1) - h) / 2
  const turns = parameters.contDir === 'revDir'
  const { grDir = 'tL' } = parameters
  const [fromRight, fromBottom] = [grDir.endsWith('R'), grDir.startsWith('b')]
  for (const child of children) scaleItem(child, scale, scale)
  for (const [i, cell] of cells.entries()) {
    const line = Math.floor(i / perLine)
    const inLine = Math.min(perLine, count - line * perLine)
    const shift = parameters.off !== 'off' && !turns ? (perLine - inLine) / 2 : 0
    const place = (turns && line % 2 === 1 ? perLine - 1 - (i % perLine) : i % perLine) + shift
    let [column, row] = inColumns ? [line, place] : [place, line]
    if (fromRight) column = columns - 1 - column
    if (fromBottom) row = rows - 1 - row
    const own = wantedSize(cell, { width: w, height: h }, context)
    placeItem(
      cell,
      { x: left + column * dx + (w - own.width) / 2, y: top + row * dy + (h - own.height) / 2, ...own },
      context,
    )
  }
}

const DEGREE = Math.PI / 180

/** How far it is from the middle of a box to its edge, in a direction. */
export function reachOf({ width, height }: Size, dx: number, dy: number, isRound: boolean): number {
  const [a, b] = [Math.max(0.5, width / 2), Math.max(0.5, height / 2)]
  if (isRound) return 1 / Math.hypot(dx / a, dy / b)
  return Math.min(a / Math.max(0.0001, Math.abs(dx)), b / Math.max(0.0001, Math.abs(dy)))
}

export const isRoundShape = ({ shape, children }: Item): boolean =>
  shape?.type === 'ellipse' || (!shape?.type && children.some((child) => child.shape?.type === 'ellipse'))

function placeCycle(item: Item, box: Box, context: PlacingContext): void {
  const { parameters } = item.algorithm
  const { values } = item
  const all = item.children.filter((child) => !isConnector(child) && !isSpace(child))
  const hub = parameters.ctrShpMap === 'fNode' ? all[0] : undefined
  const ring = hub ? all.slice(1) : all
  const [start, span] = [Number(parameters.stAng ?? 0), Number(parameters.spanAng ?? 360)]
  const steps = Math.abs(span) >= 360 || ring.length === 1 ? ring.length : ring.length - 1
  const angles = ring.map((_, i) => start + (span * i) / Math.max(1, steps))
  const sizes = ring.map((child) => wantedSize(child, box, context))
  const hubSize = hub && wantedSize(hub, box, context)
  const places = angles.map((angle) => ({ x: Math.sin(angle * DEGREE), y: -Math.cos(angle * DEGREE) }))
  const gap = values.sibSp ?? 0
  let radius = (values.diam ?? 0) / 2
  for (const [i, place] of places.entries()) {
    const next = places[i + 1] ?? (Math.abs(span) >= 360 ? places[0]! : place)
    const [dx, dy] = [next.x - place.x, next.y - place.y]
    const apart = Math.hypot(dx, dy)
    if (apart > 0.001) {
      const reach = (at: number) => reachOf(sizes[at]!, dx / apart, dy / apart, isRoundShape(ring[at]!))
      radius = Math.max(radius, (reach(i) + reach((i + 1) % ring.length) + gap) / apart)
    }
    if (hub) {
      const between =
        reachOf(hubSize!, place.x, place.y, isRoundShape(hub)) +
        reachOf(sizes[i]!, place.x, place.y, isRoundShape(ring[i]!))
      radius = Math.max(radius, between + (values.sp ?? 0))
    }
  }
  if (ring.length === 1 && !hub) radius = 0
  const boxes = places.map(({ x, y }, i) => centred(x * radius, y * radius, sizes[i]!))
  if (hubSize) boxes.push(centred(0, 0, hubSize))
  const { scale, move } = fittingExtent(boxes, box)
  for (const child of item.children) scaleItem(child, scale, scale)
  const rotates = parameters.rotPath === 'alongPath'
  for (const [i, child] of [...ring, ...(hub ? [hub] : [])].entries()) {
    if (rotates && i < ring.length) child.turn = angles[i]!
    placeItem(child, move(boxes[i]!), context)
  }
}

const centred = (x: number, y: number, { width, height }: Size): Box => ({
  x: x - width / 2,
  y: y - height / 2,
  width,
  height,
})

/** Levels of a triangle, which is as wide as the box. */
function placePyramid(item: Item, box: Box, context: PlacingContext): void {
  const levels = item.children.filter((child) => !isConnector(child) && !isSpace(child))
  const isInverted = item.algorithm.parameters.linDir === 'fromT'
  const height = box.height / Math.max(1, levels.length)
  for (const [i, level] of levels.entries()) {
    const top = i / levels.length
    const bottom = (i + 1) / levels.length
    const widest = isInverted ? 1 - top : bottom
    const narrow = isInverted ? 1 - bottom : top
    const width = box.width * widest
    for (const one of [level, ...level.children]) one.slope = isInverted ? [1, narrow / widest] : [narrow / widest, 1]
    placeItem(level, { x: box.x + (box.width - width) / 2, y: box.y + i * height, width, height }, context)
  }
}

/** Levels stand farther apart than they must where a flat tree would leave most of its frame free. */
function levelSpread(item: Item, parts: readonly (Box & { readonly item: Item })[], box: Box, scale: number) {
  const isAcross = parts.some(({ item: { parent } }) => /^[lr]/.test(parent?.algorithm.parameters.hierAlign ?? ''))
  const [axis, side] = isAcross ? (['x', 'width'] as const) : (['y', 'height'] as const)
  const size = parts[0]![side] * scale
  const starts = [...new Set(parts.map((part) => Math.round(part[axis] * scale)))].toSorted((a, b) => a - b)
  const step = starts.length > 1 ? starts[1]! - starts[0]! : size
  const levels = Math.round((starts.at(-1)! - starts[0]!) / step) + 1
  const widest = item.parent ? Infinity : size * 2.1
  const pitch = Math.min(box[side] / levels, Math.max(step, widest))
  const isEven = starts.every((start, i) => Math.abs(start - starts[0]! - i * step) < 2)
  if (!isEven || levels < 2 || pitch < step) return () => ({})
  const first = box[axis] + (box[side] - pitch * levels) / 2 + (pitch - size) / 2
  const from = Math.min(...parts.map((part) => part[axis] * scale))
  const origin = box[axis] + (box[side] - (step * (levels - 1) + size)) / 2
  return (place: Box) => ({ [axis]: first + ((place[axis] - origin - from) / step) * pitch }) as Partial<Box>
}

function placeHierarchy(item: Item, box: Box, context: PlacingContext): void {
  const { parts, width, height } = measureHierarchy(item, (one) => wantedSize(one, box, context), context)
  if (parts.length === 0) return
  const scale = Math.min(box.width / Math.max(1, width), box.height / Math.max(1, height))
  const [left, top] = [box.x + (box.width - width * scale) / 2, box.y + (box.height - height * scale) / 2]
  const spread = levelSpread(item, parts, box, scale)
  for (const { item: part, x, y, width: w, height: h } of parts) {
    scaleItem(part, scale, scale)
    const place = { x: left + x * scale, y: top + y * scale, width: w * scale, height: h * scale }
    placeItem(part, { ...place, ...spread(place) }, context)
  }
}
