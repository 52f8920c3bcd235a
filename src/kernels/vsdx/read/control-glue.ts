import { inverse, type Point, transformPoint, type VsdxElement, vsdxLooksEqual, type VsdxShape } from '@/diagram/model'
import type { Connect } from '../sheet/sheet'
import type { ShapeCells } from '../sheet/shape-cells'
import { placeShape } from './frame'
import { pointOn, positionOn, type ReadPage, topLevelOwners } from './page'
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

/**
 * The cells of a bus whose control points are where its shapes stand now; nothing while all are where the file has them,
 * or when the bus itself was resized or turned.
 */
export function cellsWithControls(
  page: ReadPage,
  bus: VsdxElement,
  elements: readonly VsdxElement[],
): ShapeCells | undefined {
  const connects = heldControls(page).get(bus.sourceShapeId)
  const old = page.page.elements.find(({ id }) => id === bus.id)
  const cells = page.cells.get(bus.sourceShapeId)
  if (!connects || !old || !cells) return undefined
  if (old.width !== bus.width || old.height !== bus.height || old.rotation !== bus.rotation) return undefined
  const { toPage } = placeShape(cells, page.frame)
  const toShape = inverse(toPage)
  const owners = topLevelOwners(page.sheets)
  const points = new Map<string, Point>()
  for (const { fromCell, toSheet } of connects) {
    const row = controlRow(cells, fromCell)
    const [then, now] = [page.page.elements, elements].map((list) => numbered(list, owners.get(toSheet)))
    if (row === undefined || !then || !now || !toShape) continue
    const [x, y] = [cells.rowNumber('Control', row, 'X') ?? 0, cells.rowNumber('Control', row, 'Y') ?? 0]
    const [atX, atY] = transformPoint(toPage, x, y)
    const held = pointOn(now, positionOn(then, { x: atX, y: atY }))
    const [nextX, nextY] = transformPoint(toShape, held.x - (bus.x - old.x), held.y - (bus.y - old.y))
    if (Math.hypot(nextX - x, nextY - y) > 0.0005) points.set(row, { x: nextX, y: nextY })
  }
  return points.size ? cells.withControls(points) : undefined
}

/** The buses whose lines have to reach further after a change, or less far. */
export function followedBuses(
  page: ReadPage,
  before: readonly VsdxElement[],
  after: readonly VsdxElement[],
): VsdxShape[] {
  const outlineOf = (bus: VsdxElement, elements: readonly VsdxElement[]) =>
    layoutOf(cellsWithControls(page, bus, elements) ?? page.cells.get(bus.sourceShapeId)!, page.frame).geometry
  return [...heldControls(page).keys()].flatMap((number) => {
    const [was, bus] = [numbered(before, number), numbered(after, number)]
    if (was?.kind !== 'shape' || bus?.kind !== 'shape' || was.geometry !== bus.geometry) return []
    const geometry = outlineOf(bus, after)
    // An outline that somebody drew anew stays.
    const isOwn = !vsdxLooksEqual(outlineOf(was, before), was.geometry, 0.5)
    return !geometry || isOwn || vsdxLooksEqual(geometry, bus.geometry, 0.01) ? [] : [{ ...bus, geometry }]
  })
}
