import {
  containerOf,
  isList,
  membersOfList,
  type Point,
  type VsdxAction,
  type VsdxElement,
  type VsdxPage,
} from '../../model'
import { roomBelowRow, rowsOf, withLaneContents } from './lanes'
import { growthActions } from './page-growth'

/** Pixels by which things that stand on each other may be apart. */
const NEAR = 2

const middleOf = ({ y, height }: VsdxElement): number => y + height / 2

/** The class among whose attributes an element lies. */
function listAround(elements: readonly VsdxElement[], row: VsdxElement): VsdxElement | undefined {
  const list = containerOf([...elements, row], row)
  const hasRows = list && isList(list) && !list.rotation && !list.locked && rowsOf(elements, list).length > 0
  return hasRows ? list : undefined
}

/**
 * Attributes that are dragged take their place among the others of their class, or go over to another class, which makes
 * room. What they leave closes up. Nothing for anything else.
 */
export function rowMoveActions(
  page: VsdxPage,
  dragged: readonly VsdxElement[],
  way: Point,
  growsPage: boolean,
): VsdxAction[] | undefined {
  if (!dragged.length || !page.elements.some(isList)) return undefined
  const { id: pageId } = page
  const going = dragged.toSorted((a, b) => a.y - b.y)
  const elements = page.elements.filter((one) => !going.includes(one))
  const holderOf = (row: VsdxElement) => {
    const holder = containerOf(page.elements, row)
    return holder && isList(holder) && rowsOf(page.elements, holder).includes(row) ? holder : undefined
  }
  const from = holderOf(going[0]!)
  if (going.some((row) => holderOf(row) !== from)) return undefined
  const moved = going.map((row) => ({ ...row, x: row.x + way.x, y: row.y + way.y }))
  const to = listAround(elements, moved[0]!)
  const rows = to ? rowsOf(elements, to) : []
  const isAlike = (row: VsdxElement) =>
    rows.some((one) => Math.abs(one.width - row.width) <= NEAR && Math.abs(one.height - row.height) <= NEAR)
  if (from ? from.rotation : !going.every(isAlike)) return undefined

  const shifts = new Map<VsdxElement, number>()
  const heights = new Map<VsdxElement, number>()
  const makeRoom = (list: VsdxElement, edge: number, by: number) => {
    heights.set(list, (heights.get(list) ?? list.height) + by)
    for (const one of membersOfList(elements, list)) {
      if (one.y > edge - NEAR) shifts.set(one, (shifts.get(one) ?? 0) + by)
    }
  }
  if (from) for (const row of going) makeRoom(from, row.y + row.height, -row.height)
  // On their way down the last of them passes the others first.
  const ahead = to === from && way.y > 0 ? moved.at(-1)! : moved[0]!
  const above = rows.findLast((one) => middleOf(one) < middleOf(ahead))
  const next = above ?? rows[0]
  const edge = next && next.y + (above ? next.height : 0)
  let top = next && edge! + (shifts.get(next) ?? 0)
  const places = moved.map(({ x, y, height }) => {
    if (!next) return { x, y }
    top! += height
    return { x: next.x, y: top! - height }
  })
  const total = going.reduce((sum, { height }) => sum + height, 0)
  if (to) makeRoom(to, edge!, total)

  const move = (one: VsdxElement, dx: number, dy: number): VsdxAction[] => {
    const elementIds = withLaneContents(page, [one]).map(({ id }) => id)
    return dx || dy ? [{ type: 'elements.move', pageId, elementIds, dx, dy }] : []
  }
  const update = (elementId: string, changes: Partial<VsdxElement>): VsdxAction => {
    return { type: 'element.update', pageId, elementId, changes }
  }
  return [
    ...Array.from(shifts).flatMap(([one, dy]) => move(one, 0, dy)),
    ...going.flatMap((row, i) => move(row, places[i]!.x - row.x, places[i]!.y - row.y)),
    ...Array.from(heights).flatMap(([{ id, height }, next]) => (next === height ? [] : update(id, { height: next }))),
    // Until now they may have lain beneath that class.
    ...(to && to !== from
      ? [
          ...going.map(({ id }) => update(id, { width: next!.width })),
          { type: 'elements.arrange', pageId, elementIds: going.map(({ id }) => id), mode: 'bringToFront' } as const,
        ]
      : []),
    ...(growsPage ? growthActions(page, to ? [{ ...to, height: heights.get(to)! }] : moved) : []),
  ]
}

/** A place for another attribute of a class right below one, and what makes room there. */
export interface RowPlace extends Point {
  readonly width: number
  readonly actions: readonly VsdxAction[]
}

/** Below the chosen attribute, or the last one of the chosen class. Nothing for what doesn't look like an attribute there. */
export function placeForRow(
  page: VsdxPage,
  row: VsdxElement,
  chosen: VsdxElement | undefined,
  growsPage: boolean,
): RowPlace | undefined {
  const above = chosen && isList(chosen) ? rowsOf(page.elements, chosen).at(-1) : chosen
  if (!above || row.kind !== 'shape' || Math.abs(above.height - row.height) > NEAR) return undefined
  const actions = roomBelowRow(page, above, row.height, growsPage)
  return actions && { x: above.x, y: above.y + above.height, width: above.width, actions }
}

/** The copy of an attribute that is dragged into a class. Nothing for anything else. */
export function rowDropActions(
  page: VsdxPage,
  row: VsdxElement,
  way: Point,
  identity: { readonly id: string; readonly sourceShapeId: number },
  growsPage: boolean,
): VsdxAction[] | undefined {
  const moved = { ...row, x: row.x + way.x, y: row.y + way.y }
  const to = page.elements.some(isList) ? listAround(page.elements, moved) : undefined
  const rows = to ? rowsOf(page.elements, to) : []
  const above = rows.findLast((one) => middleOf(one) < middleOf(moved)) ?? rows[0]
  const place = placeForRow(page, row, above, growsPage)
  if (!place) return undefined
  const { id: pageId } = page
  const offset = { offsetX: place.x - row.x, offsetY: place.y - row.y }
  return [
    { type: 'elements.duplicate', pageId, elementIds: [row.id], ...offset, identities: [identity] },
    { type: 'element.update', pageId, elementId: identity.id, changes: { width: place.width } },
    ...place.actions,
  ]
}
