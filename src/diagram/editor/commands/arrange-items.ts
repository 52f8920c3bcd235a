/*
 * Builds the menu commands that align, space and turn the selection of the drawing editor. Each
 * builder reads labels and, where it matters, the size of the selection at the moment it is
 * called, so a list has to be built again to reflect a later change. The commands hold on to the
 * editor and act on it only when run. arrangeItems nests these lists as submenus below the order
 * and group commands.
 */
import type { IconName, TextIn } from '@/ui/base'
import type { VsdxAlignment } from '../../model'
import type { DiagramEditor } from '../editor-context'
import { align, autoAlignAndSpace, flipSelection, rotateSelection, space } from './arrange'
import { groupItems, type MenuCommand, orderItems } from './menus'

/**
 * The order here is the order in the menu. The name serves as command id, as label key and as the
 * argument to align.
 */
export const ALIGNMENTS: readonly (readonly [VsdxAlignment & TextIn<'drawing.align'>, IconName])[] = [
  ['left', 'position-left'],
  ['center', 'position-center'],
  ['right', 'position-right'],
  ['top', 'align-top'],
  ['middle', 'align-middle'],
  ['bottom', 'align-bottom'],
]

export const alignItems = (editor: DiagramEditor): MenuCommand[] =>
  ALIGNMENTS.map(([alignment, icon]) => ({
    id: alignment,
    icon,
    label: editor.i18n.value.t(`drawing.align.${alignment}`),
    disabled: editor.selection.elements.value.length < 2,
    run: () => align(editor, alignment),
  }))

/** The same distances, also with everything brought into a row or column. */
export function spaceItems(editor: DiagramEditor): MenuCommand[] {
  const t = (key: TextIn<'drawing.space'>) => editor.i18n.value.t(`drawing.space.${key}`)
  // Two elements have a single gap between them, so there is nothing to even out below three.
  const disabled = editor.selection.elements.value.length < 3
  // The shared disabled flag is added to all four at the end.
  return [
    { id: 'space-h', icon: 'distribute-horizontal', label: t('horizontal'), run: () => space(editor, 'horizontal') },
    { id: 'space-v', icon: 'distribute-vertical', label: t('vertical'), run: () => space(editor, 'vertical') },
    { id: 'row', icon: 'align-middle', label: t('row'), run: () => autoAlignAndSpace(editor, 'horizontal') },
    { id: 'column', icon: 'position-center', label: t('column'), run: () => autoAlignAndSpace(editor, 'vertical') },
  ].map((item) => ({ ...item, disabled })) as MenuCommand[]
}

export function turnItems(editor: DiagramEditor): MenuCommand[] {
  const t = (key: TextIn<'drawing.turn'>) => editor.i18n.value.t(`drawing.turn.${key}`)
  // Positive degrees turn to the right, negative ones to the left.
  return [
    { id: 'right', icon: 'rotate-right', label: t('right'), run: () => rotateSelection(editor, 90) },
    { id: 'left', icon: 'rotate-left', label: t('left'), run: () => rotateSelection(editor, -90) },
    {
      id: 'flip-h',
      icon: 'flip-horizontal',
      label: t('horizontal'),
      separatorBefore: true,
      run: () => flipSelection(editor, 'horizontal'),
    },
    { id: 'flip-v', icon: 'flip-vertical', label: t('vertical'), run: () => flipSelection(editor, 'vertical') },
  ]
}

/** All of it in one menu. */
export function arrangeItems(editor: DiagramEditor): MenuCommand[] {
  const t = (key: TextIn<'drawing'>) => editor.i18n.value.t(`drawing.${key}`)
  // Only the first group command gets a separator, which sets the group commands off from the
  // order commands. The ids of the turn commands get a prefix because "left" and "right" are also
  // ids of alignments: here they become "turn-left" and "turn-right".
  return [
    ...orderItems(editor),
    ...groupItems(editor).map((item, index) => ({ ...item, separatorBefore: index === 0 })),
    {
      id: 'align-all',
      icon: 'position-left',
      label: t('align.label'),
      separatorBefore: true,
      children: alignItems(editor),
    },
    { id: 'space-all', icon: 'distribute-horizontal', label: t('space.label'), children: spaceItems(editor) },
    {
      id: 'turn-all',
      icon: 'rotate-right',
      label: t('turn.label'),
      children: turnItems(editor).map((item) => ({ ...item, id: `turn-${item.id}` })),
    },
  ]
}
