/*
 * Moves, resizes, turns, stacks, groups and deletes the elements of a slide. Geometry actions read
 * the elements and mostly check their locks, work out a map from each old element to its new
 * state, and pass it to `update`, which rebuilds resized diagrams and lets connectors follow.
 * Changes of depth go through `reorder`, one move at a time. Ungrouping and deleting note which
 * ids can be animated before they change anything, because `dropAnimations` compares that with
 * what is left afterwards.
 */
import { withoutHeldLines } from '@/graphics/shapes'
import { isEqual } from '@/schema'
import { KernelFailure } from '@/kernels/frame'
import { isInheritedProjection, type PptxElement, type PptxSlide } from '@/presentation/model'
import { updateWithConnectors } from '../edit/connectors'
import { shifted } from '../edit/copies'
import { type DeckEdit, GivenIds, highestShapeNumber, shapeNumberOf } from '../edit/deck-edit'
import { fittedTable } from '../edit/scaled'
import { arranged, placedAt, ungrouped } from '../edit/stacking'
import { resizedDiagram } from '../smart-art/slide-diagram'
import { animatedIds } from '../edit/timeline'
import { withFields } from '../edit/themed'
import type { ActionTable } from './action'

interface Area {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

const right = ({ x, width }: Area) => x + width
const bottom = ({ y, height }: Area) => y + height

/** The upright box around a turned element. */
export function outline({ x, y, width, height, rotation = 0 }: PptxElement): Area {
  // A box that is 100 wide and 20 high, turned by 90 degrees, gives one that is 20 wide and 100
  // high. Its x grows by 40 and its y shrinks by 40, so the middle stays where it was.
  if (!rotation) return { x, y, width, height }
  const radians = (rotation / 180) * Math.PI
  const [sine, cosine] = [Math.abs(Math.sin(radians)), Math.abs(Math.cos(radians))]
  const [w, h] = [width * cosine + height * sine, width * sine + height * cosine]
  return { x: x + (width - w) / 2, y: y + (height - h) / 2, width: w, height: h }
}

/**
 * Needs at least one area: the minimum of nothing is Infinity, which is no usable box.
 */
function around(areas: readonly Area[]): Area {
  const x = Math.min(...areas.map((one) => one.x))
  const y = Math.min(...areas.map((one) => one.y))
  return { x, y, width: Math.max(...areas.map(right)) - x, height: Math.max(...areas.map(bottom)) - y }
}

/**
 * The box of a unit encloses the outlines of its members, so turned elements count with the room
 * that they really take up.
 */
interface Unit extends Area {
  readonly elements: readonly PptxElement[]
}

/** Elements of one group move as one. */
function unitsOf(elements: readonly PptxElement[]): Unit[] {
  const units = new Map<string, PptxElement[]>()
  for (const element of elements) {
    // The prefix keeps a lone element apart from a group whose id is the same as the element's.
    // Since a Map keeps the order of insertion, units come in the order of their first members,
    // and the grid and the stack rely on that.
    const key = element.tags?.editorGroupId ?? `element ${element.id}`
    units.set(key, [...(units.get(key) ?? []), element])
  }
  return [...units.values()].map((members) => ({ ...around(members.map(outline)), elements: members }))
}

/** What is lined up: connectors follow the shapes that they are glued to. */
const placesOf = (elements: readonly PptxElement[]): Unit[] =>
  unitsOf(
    withoutHeldLines(
      elements,
      (element) =>
        element.type === 'shape' &&
        (element.connector?.start.elementId ?? element.connector?.end.elementId) !== undefined,
    ),
  )

/**
 * From an element as the slide holds it now to what it shall become. Keys are compared as objects,
 * so they must be the ones read from the slide, not copies.
 */
type Changes = Map<PptxElement, PptxElement>

function update(edit: DeckEdit, slideId: string, changes: Changes): void {
  // Setting a key that the map has already adds no entry, so it can be changed while it is walked
  // through. Diagrams need both states, the new box and the element before it; other elements pass
  // as they are.
  for (const [element, next] of changes) {
    if (element.type !== 'diagram' || next.type !== 'diagram') continue
    changes.set(element, resizedDiagram(edit.deck, edit.slide(slideId), next, element))
  }
  // All changes are handed over together, so that connectors can be adjusted to the new places of
  // both shapes that they join.
  updateWithConnectors(edit, slideId, changes)
}

function moveUnits(edit: DeckEdit, slideId: string, moves: readonly (readonly [Unit, number, number])[]): void {
  const changes: Changes = new Map()
  for (const [unit, dx, dy] of moves) {
    // Sums of fractions leave tiny remainders. Without this limit, units that stand right already
    // would be written again.
    if (Math.abs(dx) < 1e-9 && Math.abs(dy) < 1e-9) continue
    for (const element of unit.elements) changes.set(element, shifted(element, dx, dy))
  }
  update(edit, slideId, changes)
}

const resized = (element: PptxElement, box: Partial<Area> & { readonly rotation?: number }): PptxElement => {
  const next = { ...element, ...box }
  const isFlat = element.type === 'shape' && element.shapeType === 'line'
  // Lines may be flat, as a level line has no height. Other elements keep at least one pixel each
  // way, so a width of -5 becomes 1.
  const least = isFlat ? 0 : 1
  const sized = { ...next, width: Math.max(least, next.width), height: Math.max(least, next.height) }
  // The rotation is touched only if the box names one, so a plain change of size keeps the angle.
  // An angle that comes to 0 is stored as null. Tables get their new size by way of `fittedTable`,
  // which also sees the old one.
  return withFields(
    element.type === 'table' && sized.type === 'table' ? fittedTable(sized, element) : sized,
    {
      sourceTransform: null,
      ...('rotation' in box && { rotation: turnedTo(box.rotation!) || null }),
    },
    undefined,
  )
}

const middleOf = ({ x, y, width, height }: Area) => ({ x: x + width / 2, y: y + height / 2 })

/** Elements of another size that keep their places to one another, around a new middle. */
function scaledAround(
  elements: readonly PptxElement[],
  scale: number,
  middle: { readonly x: number; readonly y: number },
): (readonly [PptxElement, PptxElement])[] {
  const before = middleOf(around(elements.map(outline)))
  return elements.map((element) => {
    // Turning doesn't move the middle of an element, so its plain box serves here, while the
    // common middle has to come from the outlines.
    const own = middleOf(element)
    const [width, height] = [element.width * scale, element.height * scale]
    // Distances between middles shrink or grow with the sizes. At scale 0.5, an element 100 wide
    // whose middle was 60 left of the common one ends 50 wide and 30 left of the new middle.
    const x = middle.x + (own.x - before.x) * scale - width / 2
    const y = middle.y + (own.y - before.y) * scale - height / 2
    return [element, resized(element, { x, y, width, height })]
  })
}

const turnedTo = (degrees: number) => {
  // The remainder of a negative number is negative in JavaScript, hence the second step: -90 gives
  // 270, and 450 gives 90.
  const value = ((degrees % 360) + 360) % 360
  // Angles are compared in steps of 1/60000 degree. One that would round up to a full turn, such
  // as 359.999999, counts as 0.
  return Math.round(value * 60_000) / 60_000 === 360 ? 0 : value
}

/** Keeps the order in which an action names the elements. */
function ordered(edit: DeckEdit, slideId: string, ids: readonly string[]): PptxElement[] {
  return edit.elements(slideId, ids)
}

/**
 * Leaves a margin of a twentieth on every side: a slide of 1280 by 720 gives a box at 64, 36 that
 * is 1152 by 648.
 */
const safeArea = ({ deck: { slideSize } }: DeckEdit): Area => ({
  x: slideSize.width * 0.05,
  y: slideSize.height * 0.05,
  width: slideSize.width * 0.9,
  height: slideSize.height * 0.9,
})

/** Between objects that are put side by side, in pixels. */
const GAP = 16

/**
 * Place and size are paired in the type, so that x can't be combined with a height.
 */
type Axis = readonly ['x', 'width'] | readonly ['y', 'height']

/** Where units stand along an axis, as long as they need with gaps between them, if the slide has room. */
function roomAlong([place, size]: Axis, units: readonly Unit[], needed: number, count: number, edit: DeckEdit) {
  const [present, safe] = [around(units), safeArea(edit)]
  const loose = needed + GAP * (count - 1)
  // As long as the units are now, or as they need with gaps, but not beyond the safe area unless
  // they can't do with less. Three units that need 400 and now span 300 get 432 where the safe
  // area has 1152.
  const length = Math.min(Math.max(present[size], loose), Math.max(safe[size], needed))
  const middle = present[place] + present[size] / 2 - length / 2
  const last = safe[place] + safe[size] - length
  // Stays centred on the present place as far as the safe area allows. If the length is greater
  // than the safe area, it begins at the near edge and reaches over the far one.
  return { start: Math.max(safe[place], Math.min(middle, last)), length }
}

/** Where the units stand, with a cell of a grid for each. */
function roomFor(units: readonly Unit[], across: number, down: number, edit: DeckEdit): Area {
  // Each cell is as long as the largest unit, so whichever unit lands in it fits.
  const along = (axis: Axis, count: number) =>
    roomAlong(axis, units, Math.max(...units.map((one) => one[axis[1]])) * count, count, edit)
  const [x, y] = [along(['x', 'width'], across), along(['y', 'height'], down)]
  return { x: x.start, y: y.start, width: x.length, height: y.length }
}

/**
 * Boxes that merely share an edge don't overlap.
 */
const overlaps = (one: Area, other: Area) =>
  one.x < right(other) && other.x < right(one) && one.y < bottom(other) && other.y < bottom(one)

/** What shows through from the layout lies behind everything of the slide. */
function layersOf({ elements }: PptxSlide) {
  // Relies on the inherited elements standing at the beginning of the list, which is the back of
  // the slide.
  const first = elements.findIndex((one) => !isInheritedProjection(one))
  return { behind: elements.slice(0, first), own: elements.slice(first) }
}

/** Puts chosen elements of a slide where they stand in `order`; the others follow one another there as before. */
function reorder(edit: DeckEdit, slideId: string, order: readonly PptxElement[], chosen: ReadonlySet<string>): void {
  // Goes from back to front, so the predecessor of an element has its final place before the
  // element is put after it. The slide is read again each time because every move changes it.
  for (const [place, { id }] of order.entries()) {
    if (!chosen.has(id)) continue
    const { elements } = edit.slide(slideId)
    const others = elements.filter((one) => one.id !== id)
    // The index counts without the element itself. To turn A, B, C into B, C, A, the others are B
    // and C; A follows C, which stands at 1, so it goes to 2.
    const index = place === 0 ? 0 : others.findIndex((one) => one.id === order[place - 1]!.id) + 1
    if (elements[index]?.id !== id) edit.run({ type: 'moveElement', slideId, elementId: id, index })
  }
}

/**
 * How far a unit has to go, across and down. The modes for distributing are missing here on
 * purpose of the lookup in `alignElements`, which takes a missing entry as the sign to distribute.
 */
const EDGES: Readonly<Record<string, (unit: Area, area: Area) => readonly [number, number]>> = {
  left: (unit, area) => [area.x - unit.x, 0],
  center: (unit, area) => [area.x + area.width / 2 - unit.x - unit.width / 2, 0],
  right: (unit, area) => [right(area) - right(unit), 0],
  top: (unit, area) => [0, area.y - unit.y],
  middle: (unit, area) => [0, area.y + area.height / 2 - unit.y - unit.height / 2],
  bottom: (unit, area) => [0, bottom(area) - bottom(unit)],
}

function distribute(units: readonly Unit[], area: Area, isAcross: boolean): (readonly [Unit, number, number])[] {
  const [place, size] = isAcross ? (['x', 'width'] as const) : (['y', 'height'] as const)
  // Sorted by middles, not by the order in the action, so units keep their sequence on the slide.
  const sorted = units.toSorted((a, b) => a[place] + a[size] / 2 - b[place] - b[size] / 2)
  // The space left over is shared equally. Units of 20, 30 and 50 in an area of 160 get gaps of 30
  // and start at 0, 50 and 110. If they don't fit, the gap is negative and they overlap evenly.
  // The lower limit of 1 avoids dividing by zero for a single unit.
  const gap = (area[size] - units.reduce((sum, one) => sum + one[size], 0)) / Math.max(1, units.length - 1)
  let at = area[place]
  return sorted.map((unit) => {
    const shift = at - unit[place]
    at += unit[size] + gap
    return isAcross ? [unit, shift, 0] : [unit, 0, shift]
  })
}

export const arrangeActions: ActionTable = {
  updateElementGeometry(edit, { slideId, elements }) {
    const changes: Changes = new Map()
    for (const { elementId, ...box } of elements) {
      const element = edit.element(slideId, elementId)
      // Only the locks for what the entry really changes are asked, so an element that can't be
      // moved can still be turned.
      if (box.x !== undefined || box.y !== undefined) edit.checkLocks([element], 'noMove')
      if (box.width !== undefined || box.height !== undefined) edit.checkLocks([element], 'noResize')
      if (box.rotation !== undefined) edit.checkLocks([element], 'noRotation')
      // If an element is named twice, the second box is applied to the result of the first.
      // Nothing is written until all entries have been checked.
      changes.set(element, resized(changes.get(element) ?? element, box))
    }
    update(edit, slideId, changes)
  },

  nudgeSelection(edit, { slideId, elementIds, dx, dy }) {
    const elements = ordered(edit, slideId, elementIds)
    edit.checkLocks(elements, 'noMove')
    update(edit, slideId, new Map(elements.map((one) => [one, shifted(one, dx, dy)])))
  },

  transformSelection(edit, { slideId, elementIds, scaleX, scaleY, origin }) {
    const elements = ordered(edit, slideId, elementIds)
    edit.checkLocks(elements, 'noMove', 'noResize')
    const bounds = around(elements.map(outline))
    // Without an origin, the upper left corner of the common box stays fixed.
    const at = origin ?? { x: bounds.x, y: bounds.y }
    const scaled = (element: PptxElement): PptxElement => {
      const { x, y, width, height, rotation = 0 } = element
      // Between 45 and 135 degrees, and likewise on the other side, the element's own width runs
      // more down the slide than across it, so the factors change places. A box of 100 by 20
      // turned by 90 degrees and stretched to double across becomes 100 by 40.
      const isLying = Math.abs(Math.sin((rotation / 180) * Math.PI)) > Math.SQRT1_2
      const [w, h] = isLying ? [width * scaleY, height * scaleX] : [width * scaleX, height * scaleY]
      // Scales the distance of the middle from the origin and not that of the corner, because the
      // corner of a turned element isn't where it appears.
      const cx = at.x + (x + width / 2 - at.x) * scaleX
      const cy = at.y + (y + height / 2 - at.y) * scaleY
      return resized(element, { x: cx - w / 2, y: cy - h / 2, width: w, height: h })
    }
    update(edit, slideId, new Map(elements.map((one) => [one, scaled(one)])))
  },

  rotateSelection(edit, { slideId, elementIds, delta }) {
    const elements = ordered(edit, slideId, elementIds)
    edit.checkLocks(elements, 'noRotation')
    const radians = (delta / 180) * Math.PI
    const [sine, cosine] = [Math.sin(radians), Math.cos(radians)]
    const changes: Changes = new Map()
    // Each group turns around its own middle and a lone element around its own, so separate units
    // don't circle one another.
    for (const unit of unitsOf(elements)) {
      const [cx, cy] = [unit.x + unit.width / 2, unit.y + unit.height / 2]
      for (const element of unit.elements) {
        // The offset from the unit's middle is turned by the same angle as the element itself.
        // With y growing downwards, a member 50 to the right ends 50 below after 90 degrees.
        const [dx, dy] = [element.x + element.width / 2 - cx, element.y + element.height / 2 - cy]
        changes.set(
          element,
          resized(element, {
            x: cx + dx * cosine - dy * sine - element.width / 2,
            y: cy + dx * sine + dy * cosine - element.height / 2,
            rotation: (element.rotation ?? 0) + delta,
          }),
        )
      }
    }
    update(edit, slideId, changes)
  },

  matchElementSize(edit, { slideId, elementIds, mode, referenceElementId }) {
    const elements = ordered(edit, slideId, elementIds)
    edit.checkLocks(elements, 'noResize')
    // The first element that the action names is the model, unless it gives another one.
    const reference = referenceElementId === undefined ? elements[0]! : edit.element(slideId, referenceElementId)
    const size = {
      ...(mode !== 'height' && { width: reference.width }),
      ...(mode !== 'width' && { height: reference.height }),
    }
    const matched = (element: PptxElement): PptxElement => {
      if (!element.locks?.noChangeAspect) return resized(element, size)
      const { width, height } = element
      // Keeps the proportions and fits inside the wanted size: 200 by 100 matched to 100 by 100
      // becomes 100 by 50. A side that isn't matched counts as Infinity and so drops out of the
      // minimum.
      const factor = Math.min((size.width ?? Infinity) / (width || 1), (size.height ?? Infinity) / (height || 1))
      return resized(element, { width: width * factor, height: height * factor })
    }
    update(edit, slideId, new Map(elements.map((one) => [one, matched(one)])))
  },

  alignElements(edit, { slideId, elementIds, mode, relativeTo = 'selection' }) {
    const elements = ordered(edit, slideId, elementIds)
    edit.checkLocks(elements, 'noMove')
    // Locks are checked for all the named elements, but connectors held by a shape aren't units of
    // their own here: they follow when `update` moves their shapes.
    const units = placesOf(elements)
    const { width, height } = edit.deck.slideSize
    // Aligning to the selection uses the common box of the units, so the outermost unit on that
    // side stays where it is.
    const area = relativeTo === 'slide' ? { x: 0, y: 0, width, height } : around(units)
    const align = EDGES[mode]
    moveUnits(
      edit,
      slideId,
      align
        ? units.map((unit) => [unit, ...align(unit, area)] as const)
        : distribute(units, area, mode === 'distributeHorizontal'),
    )
  },

  distributeInGrid(edit, { slideId, elementIds, columns, area }) {
    const elements = ordered(edit, slideId, elementIds)
    edit.checkLocks(elements, 'noMove')
    const units = placesOf(elements)
    // Without a number of columns the grid is nearly square: five units give three across and two
    // down. They fill it row by row in the order of the units, so the fourth begins the second
    // row.
    const across = columns ?? Math.ceil(Math.sqrt(units.length))
    const down = Math.ceil(units.length / across)
    const whole = area ?? roomFor(units, across, down, edit)
    const cell = { width: whole.width / across, height: whole.height / down }
    const moves = units.map((unit, index) => {
      // Units are centred in their cells and keep their size, so in a small given area they can
      // reach over the edges.
      const x = whole.x + ((index % across) + 0.5) * cell.width - unit.width / 2
      const y = whole.y + (Math.floor(index / across) + 0.5) * cell.height - unit.height / 2
      return [unit, x - unit.x, y - unit.y] as const
    })
    moveUnits(edit, slideId, moves)
  },

  stackElements(edit, { slideId, elementIds, direction, area }) {
    const elements = ordered(edit, slideId, elementIds)
    edit.checkLocks(elements, 'noMove')
    const units = placesOf(elements)
    const isAcross = direction === 'horizontal'
    const axis: Axis = isAcross ? ['x', 'width'] : ['y', 'height']
    const [place, size] = axis
    const needed = units.reduce((sum, one) => sum + one[size], 0)
    const whole = area ?? around(units)
    // Only a selection that is too short for its units is given more room. A given area is kept as
    // it is, even if the units then overlap.
    const isTight = !area && whole[size] < needed
    const { start, length } = isTight
      ? roomAlong(axis, units, needed, units.length, edit)
      : { start: whole[place], length: whole[size] }
    // Three units of 100 that now span 250 need 300; with room on the slide they get 332, which
    // makes gaps of 16.
    const gap = (length - needed) / Math.max(1, units.length - 1)
    let at = start
    const moves = units.map((unit) => {
      const along = at - unit[place]
      at += unit[size] + gap
      // Along the direction the units follow one another in their given order; the other way each
      // is centred in the area.
      return isAcross
        ? ([unit, along, whole.y + (whole.height - unit.height) / 2 - unit.y] as const)
        : ([unit, whole.x + (whole.width - unit.width) / 2 - unit.x, along] as const)
    })
    moveUnits(edit, slideId, moves)
  },

  placeRelative(edit, { slideId, elementId, relativeTo, edge }) {
    const element = edit.element(slideId, elementId)
    edit.checkLocks([element], 'noMove')
    // Both boxes are outlines, so the gap is measured from what is seen of turned elements. The
    // element is then shifted by the difference, because its own x and y can differ from its
    // outline's.
    const [own, other] = [outline(element), outline(edit.element(slideId, relativeTo))]
    const middle = {
      x: other.x + (other.width - own.width) / 2,
      y: other.y + (other.height - own.height) / 2,
    }
    const place = {
      right: { x: right(other) + GAP, y: middle.y },
      left: { x: other.x - GAP - own.width, y: middle.y },
      bottom: { x: middle.x, y: bottom(other) + GAP },
      top: { x: middle.x, y: other.y - GAP - own.height },
    }[edge]
    update(edit, slideId, new Map([[element, shifted(element, place.x - own.x, place.y - own.y)]]))
  },

  fitElementToArea(edit, { slideId, elementIds, area = 'safe' }) {
    const elements = ordered(edit, slideId, elementIds)
    edit.checkLocks(elements, 'noMove', 'noResize')
    const into = area === 'safe' ? safeArea(edit) : area
    const own = around(elements.map(outline))
    // One factor for both directions keeps the proportions, and it may enlarge: 400 by 100 in a
    // safe area of 1152 by 648 grows by 2.88, not by 6.48.
    const scale = Math.min(into.width / (own.width || 1), into.height / (own.height || 1))
    update(edit, slideId, new Map(scaledAround(elements, scale, middleOf(into))))
  },

  applySlideMargins(edit, { slideId }) {
    const area = safeArea(edit)
    const isFixed = ({ locks }: PptxElement) => locks?.noMove || locks?.noResize
    const units = unitsOf(edit.slide(slideId).elements.filter((one) => !isInheritedProjection(one)))
    const changes = units.flatMap((unit) => {
      const [only, another] = unit.elements
      // One locked member keeps its whole group in place, since moving the rest would pull the
      // group apart. Connectors that stand alone are left out too.
      if (unit.elements.some(isFixed) || (!another && only!.type === 'shape' && only!.connector)) return []
      // Units are made smaller where they must be, but not larger.
      const scale = Math.min(1, area.width / (unit.width || 1), area.height / (unit.height || 1))
      const [width, height] = [unit.width * scale, unit.height * scale]
      // Moves no further than needed. In a safe area from 64 to 1216, a unit 100 wide at 1200 goes
      // to 1116, and one that is inside already stays.
      const x = Math.min(Math.max(unit.x, area.x), right(area) - width)
      const y = Math.min(Math.max(unit.y, area.y), bottom(area) - height)
      if (scale === 1 && x === unit.x && y === unit.y) return []
      return scaledAround(unit.elements, scale, middleOf({ x, y, width, height }))
    })
    update(edit, slideId, new Map(changes))
  },

  arrangeElements(edit, { slideId, elementIds, mode }) {
    const chosen = new Set(edit.elements(slideId, elementIds).map(({ id }) => id))
    const touches = (one: PptxElement, other: PptxElement) => overlaps(outline(one), outline(other))
    const { behind, own } = layersOf(edit.slide(slideId))
    // Only the slide's own elements are arranged, so none can end up behind what comes from the
    // layout. Whether two of them touch is judged by their outlines.
    const order = arranged(own, ({ id }) => chosen.has(id), mode, touches)
    reorder(edit, slideId, [...behind, ...order], chosen)
  },

  reorderElement(edit, { slideId, elementId, index }) {
    const { behind, own } = layersOf(edit.slide(slideId))
    // The index counts all elements of the slide, the place only its own. With two inherited
    // elements behind, index 3 means place 1, and index 0 is held at place 0.
    const place = Math.min(own.length - 1, Math.max(0, index - behind.length))
    const { order, moved } = placedAt(own, edit.element(slideId, elementId), place)
    // Other elements may have to move along with the named one, so the ids come from `moved`.
    reorder(edit, slideId, [...behind, ...order], new Set(moved.map(({ id }) => id)))
  },

  groupElements(edit, { slideId, elementIds, id }) {
    const named = edit.elements(slideId, elementIds)
    const groups = new Set(named.map(({ tags }) => tags?.editorGroupId))
    // With one shared group id there is nothing to join. Elements of several groups, or of a group
    // and none, go on.
    if (groups.size === 1 && !groups.has(undefined)) {
      throw new KernelFailure('InvalidAction', 'These elements are in one group already.')
    }
    // Groups come as a whole: files have no element in two of them that cross.
    const isMeant = (one: PptxElement) => one.tags?.editorGroupId !== undefined && groups.has(one.tags.editorGroupId)
    // Filtering the slide's list, not the named elements, gives the members in their order of
    // depth and each just once.
    const chosen = edit.slide(slideId).elements.filter((one) => named.includes(one) || isMeant(one))
    edit.checkLocks(chosen, 'noGrouping')
    const refused = chosen.find(({ placeholder, type }) => placeholder !== undefined || type === 'table')
    if (refused) {
      throw new KernelFailure(
        'InvalidAction',
        `"${refused.name ?? refused.id}" can't be part of a group: placeholders and tables stand alone.`,
      )
    }
    if (chosen.length < 2) throw new KernelFailure('InvalidAction', 'A group needs at least two elements.')
    const groupId = id ?? `${slideId}.${highestShapeNumber(edit.slide(slideId)) + 1}`
    // The number comes from the group's id. If that gives none, as a caller's own id may, the next
    // free number of the slide is used.
    const number = String(shapeNumberOf(groupId) || highestShapeNumber(edit.slide(slideId)) + 1)
    const ids = new Set(chosen.map((one) => one.id))
    const { elements } = edit.slide(slideId)
    // Members gather at the place of the frontmost one. With A and C chosen from A, B, C, D the
    // order becomes B, A, C, D, so what lay in front of the whole selection still does.
    const front = elements.findLastIndex((one) => ids.has(one.id))
    const members = elements.filter((one) => ids.has(one.id))
    const order = [
      ...elements.slice(0, front).filter((one) => !ids.has(one.id)),
      ...members,
      ...elements.slice(front + 1),
    ]
    reorder(edit, slideId, order, ids)
    // The new group is put before the older steps of the path, so paths run from the outermost
    // group inwards, and groups inside it can come back when it is dissolved.
    edit.updateElements(slideId, [...ids], (element) => ({
      ...element,
      tags: { ...element.tags, editorGroupId: groupId },
      groupPath: [number, ...(element.groupPath ?? [])],
    }))
  },

  ungroupElements(edit, { slideId, elementIds, newGroupIds }) {
    const given = new GivenIds(newGroupIds)
    const chosen = edit.elements(slideId, elementIds)
    const outer = new Set(chosen.flatMap(({ tags }) => tags?.editorGroupId ?? []))
    const inner = new Map<string, string>()
    // Has to be taken before the loop, which removes the groups that animations may be aimed at.
    const before = animatedIds(edit.slide(slideId))
    for (const element of edit.slide(slideId).elements) {
      const group = element.tags?.editorGroupId
      if (group === undefined || !outer.has(group) || isInheritedProjection(element)) continue
      // Removes only the outermost step: a path of 7, 4 becomes 4, and the element then belongs to
      // the group that was inside.
      const [, ...rest] = element.groupPath ?? []
      const { editorGroupId: _, ...tags } = element.tags ?? {}
      const next = rest[0]
      // The first member of an inner group fixes its id, and later members find it in the map.
      // Given ids are used up in that order, then one is made from the slide's id and the number.
      if (next !== undefined && !inner.has(next)) inner.set(next, given.take() ?? `${slideId}.${next}`)
      const nextTags = next === undefined ? tags : { ...tags, editorGroupId: inner.get(next)! }
      edit.updateElement(
        slideId,
        element,
        withFields(
          element,
          {
            tags: Object.keys(nextTags).length > 0 ? nextTags : null,
            groupPath: rest.length > 0 ? rest : null,
          },
          undefined,
        ),
      )
    }
    dropAnimations(edit, slideId, before)
  },

  deleteSelection(edit, { slideId, elementIds }) {
    deleteElements(edit, slideId, elementIds)
  },
}

/** Deletes elements with everything that names them; a group with one member left is none. */
export function deleteElements(edit: DeckEdit, slideId: string, elementIds: readonly string[]): void {
  // The Set makes sure that an element named twice is removed once.
  const gone = new Set(edit.elements(slideId, elementIds).map(({ id }) => id))
  const before = animatedIds(edit.slide(slideId))
  for (const elementId of gone) edit.run({ type: 'removeElement', slideId, elementId })
  const slide = edit.slide(slideId)
  const isAbout = (id: string | undefined) => id !== undefined && gone.has(id)
  const sizes = new Map<string, number>()
  // Counted after the removal, so a size of 1 means that the group has just one member left.
  for (const { tags } of slide.elements) {
    const group = tags?.editorGroupId
    if (group !== undefined) sizes.set(group, (sizes.get(group) ?? 0) + 1)
  }
  const heirs = new Map<string, string>()
  for (const element of edit.slide(slideId).elements) {
    if (isInheritedProjection(element)) continue
    let next: PptxElement = element
    if (element.type === 'shape' && element.connector) {
      const { start, end } = element.connector
      // An end that was glued to a deleted element keeps its point and loses the tie, so the line
      // stays where it was drawn.
      const free = (one: typeof start) => (isAbout(one.elementId) ? { x: one.x, y: one.y } : one)
      if (isAbout(start.elementId) || isAbout(end.elementId)) {
        next = { ...element, connector: { ...element.connector, start: free(start), end: free(end) } }
      }
    }
    const group = element.tags?.editorGroupId
    if (group !== undefined && sizes.get(group) === 1) {
      // The last member takes over the animations aimed at its group, which ends here.
      heirs.set(group, element.id)
      // Starts from `next`, not from `element`, so that ends freed just above aren't lost.
      next = ungrouped(next)
    }
    edit.updateElement(slideId, element, next)
  }
  dropAnimations(edit, slideId, before, heirs)
}

/** Animations go with what they were aimed at, unless that has an heir. What nobody knew before stays. */
function dropAnimations(
  edit: DeckEdit,
  slideId: string,
  before: ReadonlySet<string>,
  heirs: ReadonlyMap<string, string> = new Map(),
): void {
  const slide = edit.slide(slideId)
  const now = animatedIds(slide)
  // Lost means known before and gone now. An id that was unknown before the change isn't judged,
  // so its animation stays.
  const isLost = (id: string | undefined) => id !== undefined && before.has(id) && !now.has(id)
  const left = slide.animations
    ?.map((one) => {
      // Heirs are put in before the filter; otherwise animations of a dissolved group would be
      // dropped although its last member can carry them.
      const heir = heirs.get(one.targetElementId ?? '')
      return heir === undefined ? one : { ...one, targetElementId: heir }
    })
    .filter(
      ({ targetElementId, triggerTargetElementId }) => !isLost(targetElementId) && !isLost(triggerTargetElementId),
    )
  // Without a timeline, or with one that came out the same, the slide isn't written.
  if (!left || isEqual(left, slide.animations)) return
  edit.updateSlide(slideId, { animations: left.length > 0 ? left : null })
}
