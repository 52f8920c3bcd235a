import {
  inverse,
  type Point,
  pointOn,
  positionOn,
  transformPoint,
  type VsdxElement,
  vsdxLooksEqual,
  type VsdxShape,
} from '@/diagram/model'
import type { Connect } from '../sheet/sheet'
import type { ShapeCells } from '../sheet/shape-cells'
import type { DrawingFile } from './drawing'
import { type Box, type Frame, placeShape } from './frame'
import { type ReadPage, topLevelOwners } from './page'
import { isLaidOutAs, shapeOfCells, withLayoutOf } from './resized-element'
import { layoutOf } from './shape'

/** Bus lines reach their shapes by control points: each ends where the file's list says that it holds on. */

/** By the number of the bus. */
function heldControls({ connects }: ReadPage): ReadonlyMap<number, readonly Connect[]> {
  const held = new Map<number, Connect[]>()
  for (const connect of connects) {
    if (!connect.fromCell.startsWith('Controls.')) continue
    held.set(connect.fromSheet, [...(held.get(connect.fromSheet) ?? []), connect])
  }
  return held
}

/** The row of a control point that is named like "Controls.Row_3" or "Controls.X3". */
function controlRow(cells: ShapeCells, cell: string): string | undefined {
  const name = cell.split('.')[1] ?? ''
  const rows = cells.rows('Control')
  return (rows.find(({ key }) => key === name) ?? rows[Number(/^[XY](\d+)$/.exec(name)?.[1]) - 1])?.key
}

const numbered = (elements: readonly VsdxElement[], number: number | undefined) =>
  elements.find(({ sourceShapeId }) => sourceShapeId === number)

/** The cells of a bus in the size that it has now. */
function cellsInSize({ page, cells, frame }: ReadPage, bus: VsdxElement): ShapeCells {
  const own = cells.get(bus.sourceShapeId)!
  const old = page.elements.find(({ id }) => id === bus.id)
  if (old?.width === bus.width && old.height === bus.height) return own
  const scale = Math.abs(frame.scaleX)
  const size = [bus.width / scale, bus.height / scale] as const
  return own.sheet.shapes.length ? own.withMembersResized(...size) : own.resized(...size)
}

const middleOf = ({ x, y, width, height }: Omit<Box, 'rotation'>): Point => ({ x: x + width / 2, y: y + height / 2 })

/** From the page to the own inches of a shape that was moved or turned since it was read. */
function toOwnInches(cells: ShapeCells, frame: Frame, now: VsdxElement): ((point: Point) => Point) | undefined {
  const { box, toPage } = placeShape(cells, frame)
  const toShape = inverse(toPage)
  const [from, to] = [middleOf(now), middleOf(box)]
  const turn = ((box.rotation - (now.rotation ?? 0)) * Math.PI) / 180
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
  return (
    toShape &&
    (({ x, y }) => {
      const [dx, dy] = [x - from.x, y - from.y]
      const [ownX, ownY] = transformPoint(toShape, to.x + dx * cos - dy * sin, to.y + dx * sin + dy * cos)
      return { x: ownX, y: ownY }
    })
  )
}

/** The cells of a bus whose control points are where its shapes stand now; nothing while all are where they were. */
export function cellsWithControls(
  page: ReadPage,
  bus: VsdxElement,
  elements: readonly VsdxElement[],
): ShapeCells | undefined {
  const connects = heldControls(page).get(bus.sourceShapeId)
  const cells = page.cells.get(bus.sourceShapeId)
  if (!connects || !cells || !page.page.elements.some(({ id }) => id === bus.id)) return undefined
  const sized = cellsInSize(page, bus)
  const { toPage } = placeShape(cells, page.frame)
  const toOwn = toOwnInches(sized, page.frame, bus)
  const owners = topLevelOwners(page.sheets)
  const points = new Map<string, Point>()
  for (const { fromCell, toSheet } of connects) {
    const row = controlRow(cells, fromCell)
    const [then, now] = [page.page.elements, elements].map((list) => numbered(list, owners.get(toSheet)))
    if (row === undefined || !then || !now || !toOwn) continue
    const place = (own: ShapeCells) =>
      [own.rowNumber('Control', row, 'X') ?? 0, own.rowNumber('Control', row, 'Y') ?? 0] as const
    const [atX, atY] = transformPoint(toPage, ...place(cells))
    const next = toOwn(pointOn(now, positionOn(then, { x: atX, y: atY })))
    const [x, y] = place(sized)
    if (Math.hypot(next.x - x, next.y - y) > 0.0005) points.set(row, next)
  }
  return points.size ? sized.withControls(points) : undefined
}

/** The buses whose lines have to reach further after a change, or less far. */
export function followedBuses(
  drawing: DrawingFile,
  page: ReadPage,
  before: readonly VsdxElement[],
  after: readonly VsdxElement[],
): VsdxShape[] {
  const cellsAmong = (bus: VsdxElement, elements: readonly VsdxElement[]) =>
    cellsWithControls(page, bus, elements) ?? cellsInSize(page, bus)
  const outlineOf = (bus: VsdxElement, elements: readonly VsdxElement[]) =>
    layoutOf(cellsAmong(bus, elements), page.frame).geometry

  function withOwnLines(was: VsdxShape, bus: VsdxShape): VsdxShape {
    // An outline that somebody drew anew stays.
    const isDrawnNow =
      was.geometry !== bus.geometry &&
      !vsdxLooksEqual(layoutOf(cellsInSize(page, bus), page.frame).geometry, bus.geometry, 0.5)
    if (isDrawnNow || !vsdxLooksEqual(outlineOf(was, before), was.geometry, 0.5)) return bus
    const geometry = outlineOf(bus, after)
    return !geometry || vsdxLooksEqual(geometry, bus.geometry, 0.01) ? bus : { ...bus, geometry }
  }

  /** In some buses a member draws the lines, by the control points of the whole. */
  function withLinesOfMembers(was: VsdxShape, bus: VsdxShape): VsdxShape {
    if (!was.children?.length || was.children.length !== bus.children?.length) return bus
    const then = shapeOfCells(drawing, page, cellsAmong(was, before), was)
    const now = shapeOfCells(drawing, page, cellsAmong(bus, after), bus)
    if (then?.children?.length !== was.children.length || now?.children?.length !== was.children.length) return bus
    const children = bus.children.map((member, i) => {
      const isLawful = isLaidOutAs(was.children![i]!, then.children![i]!)
      return isLawful && !isLaidOutAs(member, now.children![i]!) ? withLayoutOf(member, now.children![i]!) : member
    })
    return children.some((member, i) => member !== bus.children![i]) ? { ...bus, children } : bus
  }

  return [...heldControls(page).keys()].flatMap((number) => {
    const [was, bus] = [numbered(before, number), numbered(after, number)]
    if (was?.kind !== 'shape' || bus?.kind !== 'shape') return []
    const followed = withLinesOfMembers(was, withOwnLines(was, bus))
    return followed === bus ? [] : [followed]
  })
}
