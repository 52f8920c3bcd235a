/*
 * Turns a pointer drag into a new place, size or rotation for an object over the cells, and into
 * the actions that store it. While the pointer moves, each placement is worked out afresh from the
 * one at the press and published in `current`, without touching the workbook. At the end that last
 * placement becomes cell anchors and is applied as one list of actions. Boxes are in unscaled
 * sheet pixels, so pointer distances are divided by the view's scale first.
 */
import { shallowRef, type ShallowRef } from 'vue'
import type { ObjectAnchor, SpreadsheetAction } from '../../../session'
import { type Box, cellAtPoint, startOf } from '../../../session/render'
import type { WorkbookBinding } from '../../workbook-binding'
import type { GridView } from '../grid-view'
import { dragOverSheet, type DraggedPointer } from '../pointer-drag'
import { groupOf } from './object-group'

export type ObjectKind = 'chart' | 'drawing' | 'slicer'

export interface DraggedObject {
  readonly id: string
  readonly anchor: ObjectAnchor
  readonly groupId?: string
  readonly style?: { readonly rotation?: number }
}

/** "move", "rotate", or the sides that are pulled, such as "ne". */
export type DragMode = string

interface Placement {
  readonly box: Box
  readonly rotation: number
}

/** Moves, sizes and turns the objects over the cells. */
export interface ObjectDragging {
  /** Where the object is while it is dragged. */
  readonly current: Readonly<ShallowRef<(Placement & { readonly id: string }) | undefined>>
  start(kind: ObjectKind, object: DraggedObject, mode: DragMode, event: PointerEvent): void
}

/** Pixels that a press may tremble without moving anything. */
const TREMBLE = 4
/**
 * Least width and height in pixels, so a side pulled past its opposite stops short of it instead
 * of giving a negative size.
 */
const LEAST = 12
/** Pixels by which the sheet goes on below an object that is held beyond its edge. */
const SCROLLED = 40

/**
 * Turns a vector about the origin. As y grows downwards, positive degrees go clockwise on screen:
 * (1, 0) by 90 gives (0, 1).
 */
const turned = (x: number, y: number, degrees: number) => {
  const angle = (degrees * Math.PI) / 180
  return { x: x * Math.cos(angle) - y * Math.sin(angle), y: x * Math.sin(angle) + y * Math.cos(angle) }
}

/** The box after its sides were pulled. What lies opposite stays where it is, also in a turned box. */
export function resizedBox(
  box: Box,
  sides: string,
  dx: number,
  dy: number,
  rotation: number,
  keepsRatio: boolean,
): Box {
  // The pull comes in screen directions and is turned back into the box's own. At 90 degrees, 40
  // down becomes 40 along its width.
  const local = turned(dx, dy, -rotation)
  const across = sides.includes('e') ? 1 : sides.includes('w') ? -1 : 0
  const down = sides.includes('s') ? 1 : sides.includes('n') ? -1 : 0
  let width = Math.max(LEAST, box.width + across * local.x)
  let height = Math.max(LEAST, box.height + down * local.y)
  // Only corners keep the ratio, and the larger scale wins: 200 by 100 pulled to 300 by 100 has
  // scales 1.5 and 1, so it becomes 300 by 150.
  if (keepsRatio && across && down) {
    const scale = Math.max(width / box.width, height / box.height)
    width = box.width * scale
    height = box.height * scale
  }
  // A box turns about its centre, so the centre must move by half the growth, along the turned
  // sides, to hold the opposite side still. Growing from 200 to 240 at 90 degrees moves it 20
  // down.
  const shift = turned((across * (width - box.width)) / 2, (down * (height - box.height)) / 2, rotation)
  return {
    left: box.left + box.width / 2 + shift.x - width / 2,
    top: box.top + box.height / 2 + shift.y - height / 2,
    width,
    height,
  }
}

/** Where objects are, and what moves them. */
export function objectPlaces(workbook: WorkbookBinding, view: GridView) {
  const boxOf = ({ row, column, offsetX = 0, offsetY = 0, width, height }: ObjectAnchor): Box => ({
    left: startOf(view.geometry.value.columns, column) + offsetX,
    top: startOf(view.geometry.value.rows, row) + offsetY,
    width,
    height,
  })
  // The way back from boxOf: the cell at the top left corner becomes the anchor and the rest its
  // offset, in whole pixels. Negative positions are held at 0, while the size is kept.
  function anchorOf({ left, top, width, height }: Box): ObjectAnchor {
    const [x, y] = [Math.max(0, left), Math.max(0, top)]
    const { columns, rows } = view.geometry.value
    const { row, column } = cellAtPoint(view.geometry.value, x, y)
    return {
      row,
      column,
      offsetX: Math.round(x - startOf(columns, column)),
      offsetY: Math.round(y - startOf(rows, row)),
      width: Math.round(width),
      height: Math.round(height),
    }
  }

  // Charts and slicers store only their anchor. A drawing also stores a changed rotation and takes
  // the rest of its group along, by the distance its own top left corner moved.
  function actionsFor(kind: ObjectKind, object: DraggedObject, after: Placement): SpreadsheetAction[] {
    const { id: sheet, drawings } = workbook.sheet.value
    const anchor = anchorOf(after.box)
    if (kind === 'chart') return [{ type: 'chart.update', sheet, chart: object.id, patch: { anchor } }]
    if (kind === 'slicer') return [{ type: 'slicer.update', slicer: object.id, patch: { anchor } }]
    const before = boxOf(object.anchor)
    const isTurned = after.rotation !== (object.style?.rotation ?? 0)
    const others = groupOf(drawings, object).filter(({ id }) => id !== object.id)
    const [dx, dy] = [after.box.left - before.left, after.box.top - before.top]
    return [
      {
        type: 'drawing.update',
        sheet,
        drawing: object.id,
        patch: { anchor, ...(isTurned ? { style: { rotation: after.rotation } } : {}) },
      },
      ...others.map((other) => {
        const box = boxOf(other.anchor)
        const moved = anchorOf({ ...box, left: box.left + dx, top: box.top + dy })
        return { type: 'drawing.update', sheet, drawing: other.id, patch: { anchor: moved } } as const
      }),
    ]
  }

  return { boxOf, actionsFor }
}

export function useObjectDragging(workbook: WorkbookBinding, view: GridView): ObjectDragging {
  const current = shallowRef<Placement & { readonly id: string }>()
  const { boxOf, actionsFor } = objectPlaces(workbook, view)

  /** Scrolls to where an object is pulled beyond the edge. */
  function scrollTowards({ clientX, clientY }: DraggedPointer) {
    const area = view.scroller.value
    if (!area) return
    const { left, right, top, bottom } = area.getBoundingClientRect()
    const step = (at: number, from: number, to: number) => (at < from ? -SCROLLED : at > to ? SCROLLED : 0)
    const [deltaX, deltaY] = [step(clientX, left, right), step(clientY, top, bottom)]
    if (!deltaX && !deltaY) return
    view.growBy({ deltaX, deltaY, shiftKey: false })
    area.scrollBy(deltaX, deltaY)
  }

  function placed(before: Placement, mode: DragMode, start: PointerEvent, event: DraggedPointer, keepsRatio: boolean) {
    const dx = (event.clientX - start.clientX) / view.scale.value
    const dy = (event.clientY - start.clientY) / view.scale.value
    const { box, rotation } = before
    if (mode === 'move') return { ...before, box: { ...box, left: box.left + dx, top: box.top + dy } }
    if (mode !== 'rotate') return { ...before, box: resizedBox(box, mode, dx, dy, rotation, keepsRatio) }
    // The handle is taken as the middle of the top side, seen from the centre. Adding the pull
    // gives the pointer's direction, measured clockwise from straight up: with a height of 100 and
    // no rotation, (0, -50) pulled by (50, 50) becomes (50, 0), which is 90 degrees.
    const handle = turned(0, -box.height / 2, rotation)
    const angle = (Math.atan2(handle.x + dx, -(handle.y + dy)) * 180) / Math.PI
    const step = event.shiftKey ? 15 : 1
    // Brings the result into 0 to 359, so -90 becomes 270. With shift, 52 degrees snaps to 45.
    return { ...before, rotation: (Math.round(angle / step) * step + 360) % 360 }
  }

  return {
    current,
    start(kind, object, mode, start) {
      if (!workbook.isEditable.value || start.button !== 0) return
      // Taken once at the press; measuring every move from here keeps rounding from adding up.
      const before: Placement = { box: boxOf(object.anchor), rotation: object.style?.rotation ?? 0 }
      const isPicture = workbook.sheet.value.drawings.some(({ id, type }) => id === object.id && type === 'image')
      const { scrollLeft = 0, scrollTop = 0 } = view.scroller.value ?? {}
      dragOverSheet(start, view.scroller.value, {
        move(event) {
          const distance = Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY)
          // Once something has moved the threshold no longer counts, so the object can be brought
          // back to exactly where it began.
          if (!current.value && distance < TREMBLE) return
          if (mode !== 'rotate') scrollTowards(event)
          const area = view.scroller.value
          // Scrolling since the press counts as pointer movement, or the object would slide away
          // with the cells. It is read after scrollTowards, so this move's own scrolling is
          // included.
          const overCells = {
            clientX: event.clientX + (area?.scrollLeft ?? 0) - scrollLeft,
            clientY: event.clientY + (area?.scrollTop ?? 0) - scrollTop,
            shiftKey: event.shiftKey,
          }
          // Pictures keep their ratio unless shift is held; other objects keep it only with shift.
          const keepsRatio = isPicture !== event.shiftKey
          current.value = { id: object.id, ...placed(before, mode, start, overCells, keepsRatio) }
        },
        end() {
          // Still undefined if the press never passed the threshold, so a plain click changes
          // nothing in the workbook.
          const { value: after } = current
          if (after) workbook.apply(actionsFor(kind, object, after))
        },
        // Must come after `end` has read the placement; a value left here would also let the next
        // press skip the threshold.
        finally: () => (current.value = undefined),
      })
    },
  }
}
