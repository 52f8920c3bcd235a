import {
  isTouching,
  pageWithBackgrounds,
  type Point,
  type VsdxAction,
  type VsdxElement,
  type VsdxPage,
  withMembers,
} from '../../model'
import { vsdxPaintBounds } from '../../render'
import { boxWithNames, PAGE_STEP } from '../stage/page-growth'
import { freePlaceNear } from './free-place'

type Box = Pick<VsdxElement, 'x' | 'y' | 'width' | 'height'>

/** Shapes keep this far from the page's edges, */
const EDGE = 20
/** from what stays where it is, such as titles and footers, */
const BESIDE = 12
/** and from one another where they have to move together. */
const BETWEEN = 16

const AXES = [
  ['y', 'height'],
  ['x', 'width'],
] as const
type Axis = (typeof AXES)[number]

const startOf = (boxes: readonly Box[], [at]: Axis) => Math.min(...boxes.map((one) => one[at]))
const endOf = (boxes: readonly Box[], [at, side]: Axis) => Math.max(...boxes.map((one) => one[at] + one[side]))

/** What is painted on the page and beneath it beside those elements. Title blocks are often one group as large as the page. */
function stayingParts(pages: readonly VsdxPage[], page: VsdxPage, moved: ReadonlySet<string>): readonly Box[] {
  const around = pageWithBackgrounds(pages, page).flatMap((layer) =>
    layer.elements.filter(({ id, kind }) => layer !== page || (kind !== 'connector' && !moved.has(id))),
  )
  return withMembers(around).flatMap((one) => {
    const isWhole = one.kind === 'image' || !one.children?.length
    return (isWhole && vsdxPaintBounds(one)) || []
  })
}

/** How places are moved along an axis, so that the boxes lie in the room. */
function placing(boxes: readonly Box[], axis: Axis, [from, to]: readonly [number, number], mayTighten: boolean) {
  const [at, side] = axis
  const [start, end] = [startOf(boxes, axis), endOf(boxes, axis)]
  const shift = Math.max(from - start, Math.min(0, to - end))
  const moved = (place: number) => place + shift
  if (end - start <= to - from || !mayTighten) return moved
  const middles = boxes.map((one) => one[at] + one[side] / 2)
  const [first, last] = [Math.min(...middles), Math.max(...middles)]
  const ratio = (to - from - (first - start) - (end - last)) / (last - first)
  const tightened = (place: number) => from + (first - start) + (place - first) * ratio
  const placed = boxes.map((one, i) => ({ ...one, [at]: tightened(middles[i]!) - one[side] / 2 }))
  return areApart(placed) ? tightened : moved
}

const areApart = (boxes: readonly Box[]): boolean =>
  boxes.every((a, index) =>
    boxes
      .slice(index + 1)
      .every((b) =>
        AXES.some(([at, side]) => a[at] + a[side] + BETWEEN <= b[at] || b[at] + b[side] + BETWEEN <= a[at]),
      ),
  )

/** How far the boxes have to go together where they would cover others that stand among them and stay. */
function besideOthers(
  boxes: readonly Box[],
  before: readonly Box[],
  { among, around }: Readonly<Record<'among' | 'around', readonly Box[]>>,
  page: Pick<VsdxPage, 'width' | 'height'>,
): Point {
  // What they stood on already is their ground.
  const isOther = (one: Box) => !before.some((box) => isTouching(box, one))
  const others = among.filter(isOther)
  if (!boxes.some((box) => others.some((one) => isTouching(box, one)))) return { x: 0, y: 0 }
  const [x, y] = [startOf(boxes, ['x', 'width']), startOf(boxes, ['y', 'height'])]
  const whole = { x, y, width: endOf(boxes, ['x', 'width']) - x, height: endOf(boxes, ['y', 'height']) - y }
  const free = freePlaceNear(whole, { page, obstacles: around.filter(isOther), floors: [] })
  return { x: free.x - x, y: free.y - y }
}

/**
 * Laid out elements where the page has room for them: what stood above, below or beside them does so still. They move
 * together where there is less room than they take; what is too large even so begins where the room does.
 */
export function inRoomOf(
  pages: readonly VsdxPage[],
  page: VsdxPage,
  elements: readonly VsdxElement[],
): readonly VsdxElement[] {
  const moved = elements.filter(({ kind }) => kind !== 'connector')
  const ids = new Set(moved.map(({ id }) => id))
  const before = page.elements.filter(({ id }) => ids.has(id))
  const around = stayingParts(pages, page, ids)
  let staying = around
  const place: Record<'x' | 'y', (place: number) => number> = { x: Number, y: Number }
  for (const axis of AXES) {
    const [at, side] = axis
    const [start, end] = [startOf(before, axis), endOf(before, axis)]
    const ahead = staying.filter((one) => one[at] + one[side] <= start)
    const behind = staying.filter((one) => one[at] >= end)
    const room = [
      ahead.length ? Math.max(EDGE, endOf(ahead, axis) + BESIDE) : EDGE,
      Math.min(page[side] - EDGE, ...behind.map((one) => one[at] - BESIDE)),
    ] as const
    place[at] = placing(moved, axis, room, ahead.length + behind.length > 0)
    // What lies above isn't in the way sideways.
    staying = staying.filter((one) => !ahead.includes(one) && !behind.includes(one))
  }
  const inRoom = ({ x, y }: Point): Point => ({ x: place.x(x), y: place.y(y) })
  const boxes = moved.map(({ x, y, width, height }) => {
    const middle = inRoom({ x: x + width / 2, y: y + height / 2 })
    return { x: middle.x - width / 2, y: middle.y - height / 2, width, height }
  })
  const aside = besideOthers(boxes, before, { among: staying, around }, page)
  const placed = (point: Point): Point => {
    const { x, y } = inRoom(point)
    return { x: x + aside.x, y: y + aside.y }
  }
  return elements.map((one): VsdxElement => {
    const { width, height } = one
    if (one.kind !== 'connector') {
      const middle = placed({ x: one.x + width / 2, y: one.y + height / 2 })
      return { ...one, x: middle.x - width / 2, y: middle.y - height / 2 }
    }
    if (!one.routePoints) return one
    const [from, to] = [placed(one), placed({ x: one.x + width, y: one.y + height })]
    return { ...one, ...from, width: to.x - from.x, height: to.y - from.y, routePoints: one.routePoints.map(placed) }
  })
}

/**
 * Where laid out elements run over what stood below them, that goes down, to where the page will grow. A frame around
 * them with a footer of its own gets longer instead.
 */
export function makeRoomBelow(
  page: VsdxPage,
  elements: readonly VsdxElement[],
): { readonly elementIds: readonly string[]; readonly actions: readonly VsdxAction[] } {
  const moved = elements.filter(({ kind }) => kind !== 'connector')
  const ids = new Set(moved.map(({ id }) => id))
  const before = page.elements.filter(({ id }) => ids.has(id))
  const [start, end] = [startOf(before, ['y', 'height']), endOf(before, ['y', 'height'])]
  const others = page.elements.filter(({ id, kind }) => !ids.has(id) && kind !== 'connector')
  const isBelow = (one: VsdxElement) => one.y >= end
  const footersIn = (one: VsdxElement) => (one.kind === 'shape' && one.children?.filter(isBelow)) || []
  const footers = others.filter(isBelow)
  const frames = others.filter((one) => one.y <= start && one.y + one.height >= end && footersIn(one).length > 0)
  const below = [...footers, ...frames.flatMap(footersIn)]
  const missing = endOf(moved.map(boxWithNames), ['y', 'height']) + BESIDE - startOf(below, ['y', 'height'])
  if (below.length === 0 || missing <= 0) return { elementIds: [], actions: [] }
  const [pageId, dy] = [page.id, PAGE_STEP * Math.ceil(missing / PAGE_STEP)]
  const elementIds = footers.map(({ id }) => id)
  return {
    elementIds: [...elementIds, ...frames.map(({ id }) => id)],
    actions: [
      ...(elementIds.length > 0 ? [{ type: 'elements.move', pageId, elementIds, dx: 0, dy } as const] : []),
      ...frames.map(({ id, height }): VsdxAction => {
        return { type: 'element.update', pageId, elementId: id, changes: { height: height + dy } }
      }),
    ],
  }
}
