/*
 * Turns the current selection of a diagram editor into model actions that align, space, turn,
 * stack and group elements, and offers them as commands and menus. A command calls an exported
 * function, which passes through `onSelection`: that checks page, read-only state and count, and
 * then gives the page id and element ids to a callback that builds the actions. Alignment, spacing
 * and turning go on to `placeWithRoom`, while stacking and grouping go to `editor.run`. The least
 * counts stand both in these functions and in the `can` lists of the commands, so the two have to
 * change together.
 */
import type { IconName, TextIn } from '@/ui/base'
import {
  isMadeGroup,
  type VsdxAction,
  type VsdxAlignment,
  type VsdxArrangement,
  type VsdxAxis,
  type VsdxElement,
  withListMembers,
} from '../../model'
import type { DiagramEditor } from '../editor-context'
import { placeWithRoom } from '../stage/moving-room'
import { drawingCommands, type DrawingFacts, isWritable, selects } from './conditions'

/** Runs an action on the selected elements of the page, if there are enough of them. */
function onSelection(
  editor: DiagramEditor,
  least: number,
  make: (target: { readonly pageId: number; readonly elementIds: readonly string[] }) => readonly VsdxAction[],
  run = (actions: readonly VsdxAction[]): unknown => editor.run(actions),
): void {
  const pageId = editor.page.value?.id
  const { value: elementIds } = editor.selection.elementIds
  // Too small a selection ends here without a message, before `make` is called, so the callbacks
  // can rely on an open page and on at least `least` ids.
  if (pageId === undefined || editor.isReadOnly.value || elementIds.length < least) return
  // All actions of one command go into a single call, as with the align and space pair of
  // `autoAlignAndSpace`.
  run(make({ pageId, elementIds }))
}

/** The page makes room for what comes to lie past its edge. */
const placeSelection: typeof onSelection = (editor, least, make) =>
  onSelection(editor, least, make, (actions) => placeWithRoom(editor, actions))

export const align = (editor: DiagramEditor, alignment: VsdxAlignment): void =>
  placeSelection(editor, 2, (target) => [{ type: 'elements.align', ...target, alignment }])

/** The same distance between neighbours: the given one in pixels, or what fits between the outer two. */
export const space = (editor: DiagramEditor, axis: VsdxAxis, spacing?: number): void =>
  placeSelection(editor, 3, (target) => [
    { type: 'elements.space', ...target, axis, ...(spacing !== undefined && { spacing }) },
  ])

/** Makes a row or a column of the selection. */
export const autoAlignAndSpace = (editor: DiagramEditor, axis: VsdxAxis): void =>
  placeSelection(editor, 3, (target) => [
    { type: 'elements.align', ...target, alignment: axis === 'horizontal' ? 'middle' : 'center' },
    { type: 'elements.space', ...target, axis },
  ])

/**
 * The sign gives the direction: `turnCommands` passes 90 for right and -90 for left.
 */
export const rotateSelection = (editor: DiagramEditor, degrees: number): void =>
  placeSelection(editor, 1, (target) => [{ type: 'elements.rotate', ...target, degrees }])

export const flipSelection = (editor: DiagramEditor, axis: VsdxAxis): void =>
  placeSelection(editor, 1, (target) => [{ type: 'elements.flip', ...target, axis }])

/** Lists never cover their own members. */
export const arrange = (editor: DiagramEditor, mode: VsdxArrangement): void =>
  onSelection(editor, 1, ({ pageId }) => {
    // The `!` holds because `onSelection` returns early without a page. The selected elements are
    // widened by list members here, which is why the callback takes just `pageId` from its target
    // and builds the ids itself.
    const elements = withListMembers(editor.page.value!.elements, editor.selection.elements.value)
    return [{ type: 'elements.arrange', pageId, elementIds: elements.map(({ id }) => id), mode }]
  })

export const group = (editor: DiagramEditor): void =>
  onSelection(editor, 2, (target) => [{ type: 'elements.group', ...target }])

/**
 * Has a `run` of its own because the ids of newly created elements are known only from the result
 * of `editor.run`.
 */
export const ungroup = (editor: DiagramEditor): void =>
  onSelection(
    editor,
    1,
    (target) => [{ type: 'elements.ungroup', ...target }],
    (actions) => {
      // The selection is read after the run and extended, not replaced: with `a` selected and `b`
      // and `c` created, all three end up selected. Without a result or new ids it is left alone.
      const done = editor.run(actions)
      // Members of a group that was one shape.
      if (done?.createdIds.length) editor.selection.select([...editor.selection.elementIds.value, ...done.createdIds])
    },
  )

const isGrouped = ({ groupId }: VsdxElement): boolean => groupId !== undefined

/**
 * One element that can be taken apart is enough, whatever else is selected.
 */
export const canUngroup = (editor: DiagramEditor): boolean =>
  editor.selection.elements.value.some((element) => isGrouped(element) || isMadeGroup(element))

/** The whole selection joins the group that its first grouped element is in. */
export function addToGroup(editor: DiagramEditor): void {
  // The order of the selected elements decides: with the groups none, `a`, `b`, everything goes
  // into `a`, also the element from `b`.
  const groupId = editor.selection.elements.value.find((element) => element.groupId)?.groupId
  if (groupId) onSelection(editor, 2, (target) => [{ type: 'elements.group', ...target, groupId }])
}

/**
 * The mode is also the last part of the text key, so a new mode needs a text under
 * `drawing.order`.
 */
const order = (mode: VsdxArrangement, icon: IconName): DrawingFacts => ({
  text: `drawing.order.${mode}`,
  icon,
  run: (editor) => arrange(editor, mode),
})
export const orderCommands = drawingCommands(
  {
    'arrange.bringToFront': order('bringToFront', 'bring-front'),
    'arrange.bringForward': order('bringForward', 'bring-forward'),
    'arrange.sendBackward': order('sendBackward', 'send-backward'),
    'arrange.sendToBack': order('sendToBack', 'send-back'),
  },
  { can: [isWritable, selects(1)], isUnlisted: true },
)

/**
 * Conditions give `true` or the key of a text that tells why not. In `arrange.addToGroup` a
 * missing group counts as a value of the set: one loose element and one in `a` make two values and
 * may be joined, two elements in `a` make one and may not.
 */
export const groupCommands = drawingCommands({
  'arrange.group': {
    text: 'drawing.group.group',
    icon: 'group',
    keys: ['Ctrl+G'],
    can: [isWritable, selects(2)],
    run: group,
  },
  'arrange.ungroup': {
    text: 'drawing.group.ungroup',
    icon: 'ungroup',
    keys: ['Ctrl+Shift+G'],
    can: [isWritable, (editor) => canUngroup(editor) || 'drawing.cannot.noGroup'],
    run: ungroup,
  },
  'arrange.addToGroup': {
    text: 'drawing.group.add',
    icon: 'plus',
    can: [
      isWritable,
      selects(2),
      ({ selection }) => selection.elements.value.some(isGrouped) || 'drawing.cannot.noGroup',
      ({ selection }) =>
        new Set(selection.elements.value.map(({ groupId }) => groupId)).size > 1 || 'drawing.cannot.sameGroup',
    ],
    isUnlisted: true,
    run: addToGroup,
  },
})

/**
 * The intersection type admits only alignments that the model knows and that have a text as well.
 */
const alignment = (to: VsdxAlignment & TextIn<'drawing.align'>, icon: IconName): DrawingFacts => ({
  text: `drawing.align.${to}`,
  icon,
  run: (editor) => align(editor, to),
})
export const alignCommands = drawingCommands(
  {
    'arrange.alignLeft': alignment('left', 'position-left'),
    'arrange.alignCenter': alignment('center', 'position-center'),
    'arrange.alignRight': alignment('right', 'position-right'),
    'arrange.alignTop': alignment('top', 'align-top'),
    'arrange.alignMiddle': alignment('middle', 'align-middle'),
    'arrange.alignBottom': alignment('bottom', 'align-bottom'),
  },
  { can: [isWritable, selects(2)], isUnlisted: true },
)

/** The same distances, also with everything brought into a row or column. */
export const spaceCommands = drawingCommands(
  {
    'arrange.spaceAcross': {
      text: 'drawing.space.horizontal',
      icon: 'distribute-horizontal',
      // No spacing is given here, so the outer two elements determine the distance.
      run: (editor) => space(editor, 'horizontal'),
    },
    'arrange.spaceDown': {
      text: 'drawing.space.vertical',
      icon: 'distribute-vertical',
      run: (editor) => space(editor, 'vertical'),
    },
    'arrange.row': {
      text: 'drawing.space.row',
      icon: 'align-middle',
      // `horizontal` aligns by `middle` before spacing, which gives a row.
      run: (editor) => autoAlignAndSpace(editor, 'horizontal'),
    },
    'arrange.column': {
      text: 'drawing.space.column',
      icon: 'position-center',
      // `vertical` aligns by `center` before spacing, which gives a column.
      run: (editor) => autoAlignAndSpace(editor, 'vertical'),
    },
  },
  { can: [isWritable, selects(3)], isUnlisted: true },
)

/**
 * The order of the entries matters: `arrange.turn` takes the first two as rotations and the rest
 * as flips.
 */
export const turnCommands = drawingCommands(
  {
    'arrange.rotateRight': {
      text: 'drawing.turn.right',
      icon: 'rotate-right',
      run: (editor) => rotateSelection(editor, 90),
    },
    'arrange.rotateLeft': {
      text: 'drawing.turn.left',
      icon: 'rotate-left',
      run: (editor) => rotateSelection(editor, -90),
    },
    'arrange.flipAcross': {
      text: 'drawing.turn.horizontal',
      icon: 'flip-horizontal',
      run: (editor) => flipSelection(editor, 'horizontal'),
    },
    'arrange.flipOver': {
      text: 'drawing.turn.vertical',
      icon: 'flip-vertical',
      run: (editor) => flipSelection(editor, 'vertical'),
    },
  },
  { can: [isWritable, selects(1)], isUnlisted: true },
)

export const arrangeMenus = drawingCommands({
  'arrange.order': {
    text: 'drawing.order.label',
    icon: 'bring-front',
    children: () => [Object.values(orderCommands)],
  },
  'arrange.align': {
    text: 'drawing.align.label',
    icon: 'position-left',
    can: [isWritable, selects(2)],
    children: () => [Object.values(alignCommands)],
  },
  'arrange.space': {
    text: 'drawing.space.label',
    icon: 'distribute-horizontal',
    can: [isWritable, selects(3)],
    children: () => [Object.values(spaceCommands)],
  },
  'arrange.turn': {
    text: 'drawing.turn.label',
    icon: 'rotate-right',
    children: () => {
      // Object values come in the order in which the string keys were written, so this splits by
      // position and not by name.
      const [right, left, ...flips] = Object.values(turnCommands)
      return [[right, left], flips]
    },
  },
})

/** All of it in one menu. */
export const arrangeMenu = drawingCommands({
  'arrange.menu': {
    text: 'drawing.ribbon.arrange',
    icon: 'bring-front',
    can: [isWritable, selects(1)],
    // The order and group commands are listed directly, so `arrange.order` is left out of the
    // submenus here; it would show the same four commands again.
    children: () => [
      Object.values(orderCommands),
      Object.values(groupCommands),
      [arrangeMenus['arrange.align'], arrangeMenus['arrange.space'], arrangeMenus['arrange.turn']],
    ],
  },
})
