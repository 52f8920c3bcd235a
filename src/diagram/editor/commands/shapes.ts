/*
 * Puts new shapes on the page, whether picked from a panel or dropped there, and declares the
 * commands for text boxes and outlines. An insertion first works out everything against the
 * current page: colours, place, lane, stacking and page growth. Only then does it run the
 * collected actions in one call and select what was created. Drags carry the preset as JSON under
 * a type of their own, which is checked again on arrival.
 */
import {
  beneathShapes,
  isBareGroup,
  isDivider,
  isFloor,
  type Point,
  shapeFromPreset,
  shiftElement,
  type ShapePreset,
  type VsdxAction,
  type VsdxShape,
} from '../../model'
import type { DiagramEditor } from '../editor-context'
import { shapeEditing } from '../geometry/shape-editing'
import { laneBefore, laneBesideActions, laneBesideDropped, throughLanes } from '../stage/lanes'
import { growthActions } from '../stage/page-growth'
import { drawingCommands, isUnlocked, isWritable } from './conditions'
import { freeMiddle, placeAmongOthers } from './free-place'
import { stepOnLane } from './steps-on-lanes'
import { dressed } from './themes'

export interface ElementIdentity {
  readonly id: string
  readonly sourceShapeId: number
}

/**
 * Adds the shape and selects it. The page makes room for one that is dropped past its edge, and lanes for one that is
 * dropped among them.
 */
export function insertShapePreset(
  editor: DiagramEditor,
  preset: ShapePreset,
  at?: Partial<Point>,
  /** Nobody chose the place: a lane follows the others. */
  isAnywhere = at === undefined,
): void {
  const { value: page } = editor.page
  if (!page || editor.isReadOnly.value) return
  const identity = editor.nextIdentity('shape')
  const wanted = dressed(editor, shapeFromPreset(preset, page, identity, at))
  // Lanes and dividers are structure, not steps: they are neither fitted onto a swimlane nor moved
  // to a free place.
  const isStep = !isFloor(wanted) && !isDivider(wanted)
  const growsPage = editor.view.autoSizePage.value
  const { elements: chosen } = editor.selection
  // Tries actions out on the session to see the resulting page, without running them on the
  // drawing.
  const after = (actions: readonly VsdxAction[]) =>
    editor.session.value!.probe(actions).pages.find(({ id }) => id === page.id)!
  // The selection steers the place only when nobody chose one. For a drop it stays undefined, so
  // stepOnLane keeps to the drop point along the lane.
  const follows = isAnywhere ? chosen.value : undefined
  const onLane = isStep ? stepOnLane({ page, step: wanted, follows, growsPage, after }) : undefined
  // A place on a lane wins. Otherwise a step without a chosen place goes to a free one, and
  // everything else stays where the preset put it.
  const { x, y } = onLane?.place ?? (isAnywhere && isStep ? placeAmongOthers(wanted, page) : wanted)
  const shape = shiftElement(wanted, x - wanted.x, y - wanted.y)
  const beneath = isAnywhere ? laneBefore(page, shape, chosen.value) : laneBesideDropped(page, shape)
  const lane = beneath && laneBesideActions({ page, ...beneath, identity, text: preset.defaultText ?? '', growsPage })
  const through = throughLanes(page, shape)
  // The stacking is worked out with the changes from throughLanes applied, although the element is
  // added without them and gets them in the update that follows.
  const { zIndex } = beneathShapes(page.elements, { ...shape, ...through })
  const element = { ...shape, zIndex }
  const { id: pageId } = page
  // Its words go along with its end.
  const room = onLane?.room ?? []
  const added: VsdxAction[] = [
    ...room,
    { type: 'element.add', pageId, element },
    ...(through ? [{ type: 'element.update', pageId, elementId: element.id, changes: through } as const] : []),
  ]
  // Compares by reference: whatever isn't the same object as before was touched by making room,
  // and the page may have to grow for it as well as for the new shape.
  const moved = room.length ? after(room).elements.filter((one) => !page.elements.includes(one)) : []
  const growth = growsPage ? growthActions(page, [element, ...moved]) : []
  // Actions for a lane replace the whole list, including the plain add, the room and the growth.
  // That is why laneBesideActions gets the identity, text and growsPage itself.
  const result = editor.run(lane ?? [...added, ...growth])
  if (result && !result.noop) editor.selection.select(result.createdIds)
}

const SHAPE_DRAG_TYPE = 'application/x-qrn-kit-vsdx-shape'

/** A shape on its way from a panel to the page. */
export function startShapeDrag({ dataTransfer }: DragEvent, preset: ShapePreset): void {
  if (!dataTransfer) return
  dataTransfer.setData(SHAPE_DRAG_TYPE, JSON.stringify(preset))
  dataTransfer.effectAllowed = 'copy'
}

/**
 * Looks at the types alone, since browsers withhold the data itself until the drop.
 */
export const carriesShape = ({ dataTransfer }: DragEvent): boolean =>
  dataTransfer?.types.includes(SHAPE_DRAG_TYPE) === true

/** The shape that was dropped; nothing when the drag brings something else. */
export function droppedShape({ dataTransfer }: DragEvent): ShapePreset | undefined {
  const text = dataTransfer?.getData(SHAPE_DRAG_TYPE)
  if (!text) return undefined
  try {
    const { label, shapeType, width, height, ...rest } = JSON.parse(text) as ShapePreset
    // Number.isFinite converts nothing, so a width of "100", null or a missing one is refused, as
    // are zero and negative lengths.
    const isSized = [width, height].every((length) => Number.isFinite(length) && length > 0)
    return label && shapeType && isSized ? { ...rest, label, shapeType, width, height } : undefined
  } catch {
    // Another page may write what it likes under this type.
    return undefined
  }
}

/** The selected shape, if it has an outline of its own. */
const onlyShape = ({ selection }: DiagramEditor): VsdxShape | undefined => {
  // Taking a second element tells a single selection from a larger one without counting.
  const [only, another] = selection.elements.value
  return only?.kind === 'shape' && !another && !isBareGroup(only) ? only : undefined
}

export const shapeCommands = drawingCommands(
  {
    'edit.outline': {
      text: 'drawing.shape.editOutline',
      icon: 'data-edit',
      can: [isWritable, (editor) => onlyShape(editor) !== undefined || 'drawing.cannot.selectOnly', isUnlocked],
      // The assertion leans on the condition above, which asks onlyShape the same question.
      run: (editor) => shapeEditing(editor).editShape(onlyShape(editor)!),
    },
    'insert.textBox': {
      text: 'drawing.shape.textBox',
      icon: 'text-box',
      can: [isWritable],
      run(editor) {
        const id = editor.insertTextBox({
          text: editor.i18n.value.t('drawing.shape.textBox'),
          middle: freeMiddle(editor),
        })
        if (id !== undefined) editor.editText(id)
      },
    },
  },
  { isUnlisted: true },
)
