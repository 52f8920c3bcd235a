import type { TextIn } from '@/ui/base'
import type { MenuItem } from '@/ui/menu'
import type { VsdxArrangement } from '../../model'
import type { DiagramEditor } from '../editor-context'
import { shapeEditing } from '../geometry/shape-editing'
import type { PastePlace } from '../transfer/clipboard'
import { addToGroup, arrange, canUngroup, group, ungroup } from './arrange'
import { startComment } from './comments'
import { describeElement, openDialog, startRenamePage } from './dialogs'
import { duplicateSelection } from './duplicate'
import { addPage, deletePage, duplicatePage, foregroundPages } from './pages'
import { followPrimaryLink, linkedPageId } from './subprocess'

/** An entry of a menu with what it does. */
export interface MenuCommand extends MenuItem {
  readonly run?: () => unknown
  readonly children?: readonly MenuCommand[]
}

function find(commands: readonly MenuCommand[], id: string): MenuCommand | undefined {
  for (const command of commands) {
    const found = command.id === id ? command : find(command.children ?? [], id)
    if (found) return found
  }
  return undefined
}

export const runMenuCommand = (commands: readonly MenuCommand[], id: string): unknown => {
  const command = find(commands, id)
  return command?.disabled ? undefined : command?.run?.()
}

const ORDERS = [
  ['bringToFront', 'bring-front'],
  ['bringForward', 'bring-forward'],
  ['sendBackward', 'send-backward'],
  ['sendToBack', 'send-back'],
] as const

export const orderItems = (editor: DiagramEditor): MenuCommand[] =>
  ORDERS.map(([mode, icon]) => ({
    id: mode,
    icon,
    label: editor.i18n.value.t(`drawing.order.${mode}`),
    run: () => arrange(editor, mode satisfies VsdxArrangement),
  }))

export function groupItems(editor: DiagramEditor): MenuCommand[] {
  const t = (key: TextIn<'drawing.group'>) => editor.i18n.value.t(`drawing.group.${key}`)
  const { value: elements } = editor.selection.elements
  const groups = new Set(elements.map(({ groupId }) => groupId))
  return [
    { id: 'group', icon: 'group', label: t('group'), disabled: elements.length < 2, run: () => group(editor) },
    { id: 'ungroup', icon: 'ungroup', label: t('ungroup'), disabled: !canUngroup(editor), run: () => ungroup(editor) },
    {
      id: 'add-to-group',
      label: t('add'),
      disabled: elements.length < 2 || !canUngroup(editor) || groups.size < 2,
      run: () => addToGroup(editor),
    },
  ]
}

/**
 * For a click with the right button on the page. What was hit is selected, unless it is already.
 * @param place Of the click: what is pasted goes there.
 */
export function canvasMenuItems(editor: DiagramEditor, elementId?: string, place?: PastePlace): MenuCommand[] {
  const { selection, page, clipboard, dock, i18n } = editor
  const t = (key: TextIn<'drawing'>) => i18n.value.t(`drawing.${key}`)
  if (elementId !== undefined && !selection.elementIds.value.includes(elementId)) selection.select([elementId])
  const { value: elements } = selection.elements
  const subject = elements.find(({ id }) => id === elementId) ?? elements[0]
  const isReadOnly = editor.isReadOnly.value
  const isLocked = elements.some(({ locked }) => locked)
  const isFixed = isReadOnly || isLocked

  const transfer: MenuCommand[] = [
    ...(isReadOnly
      ? []
      : [
          {
            id: 'cut',
            icon: 'cut',
            label: t('command.cut'),
            disabled: !subject || isLocked,
            run: () => clipboard.run('cut'),
          } as const,
        ]),
    { id: 'copy', icon: 'copy', label: t('command.copy'), disabled: !subject, run: () => clipboard.run('copy') },
    ...(isReadOnly
      ? []
      : [{ id: 'paste', icon: 'paste', label: t('command.paste'), run: () => clipboard.run('paste', place) } as const]),
  ]
  const comment: MenuCommand = {
    id: 'comment',
    icon: 'comment-add',
    label: t('comment.add'),
    separatorBefore: true,
    run: () => startComment(editor),
  }
  if (!subject) {
    return [
      ...transfer,
      {
        id: 'select-all',
        icon: 'check',
        label: t('command.selectAll'),
        disabled: !page.value?.elements.length,
        separatorBefore: true,
        run: selection.selectAll,
      },
      ...(isReadOnly ? [] : [{ ...comment, separatorBefore: false }]),
    ]
  }
  const grouping = groupItems(editor).filter(({ disabled }) => !disabled)
  const duplicate: MenuCommand = {
    id: 'duplicate',
    icon: 'duplicate',
    label: t('command.duplicate'),
    disabled: isLocked,
    separatorBefore: true,
    run: () => duplicateSelection(editor),
  }
  const changes: MenuCommand[] = isFixed
    ? []
    : [
        ...(grouping.length
          ? [{ id: 'group-actions', label: t('group.label'), icon: 'group', children: grouping } as const]
          : []),
        { id: 'arrange-actions', icon: 'bring-front', label: t('order.label'), children: orderItems(editor) },
        ...(subject.kind === 'shape' && elements.length === 1
          ? [
              {
                id: 'edit-geometry',
                icon: 'shape',
                label: i18n.value.t('vsdx.geometry.edit'),
                run: () => shapeEditing(editor).editShape(subject),
              } as const,
            ]
          : []),
      ]
  const link: MenuCommand[] = [
    ...(linkedPageId(editor) === undefined
      ? []
      : [
          {
            id: 'follow-link',
            icon: 'slide-next',
            label: t('link.follow'),
            run: () => followPrimaryLink(editor),
          } as const,
        ]),
    ...(isReadOnly
      ? []
      : [
          {
            id: 'link',
            icon: 'link-action',
            label: t('link.edit'),
            run: () => (openDialog(editor).value = 'link'),
          } as const,
          {
            id: 'alt-text',
            icon: 'accessibility',
            label: t('altText.title'),
            run: () => describeElement(editor),
          } as const,
        ]),
  ].map((item, index) => ({ ...item, separatorBefore: index === 0 }))
  return [
    ...transfer,
    ...(isReadOnly ? [] : [duplicate]),
    ...changes,
    ...link,
    ...(isReadOnly ? [] : [comment]),
    {
      id: 'format',
      icon: 'panel',
      label: t(subject.kind === 'connector' ? 'format.connector' : 'format.shape'),
      separatorBefore: isReadOnly,
      run: () => (dock.right.value = 'format'),
    },
    ...(isReadOnly
      ? []
      : [
          {
            id: 'delete',
            icon: 'trash',
            label: t('command.delete'),
            danger: true,
            disabled: isLocked,
            separatorBefore: true,
            run: clipboard.remove,
          } as const,
        ]),
  ]
}

/** For a foreground page, in whatever list it stands. */
export function pageMenuItems(editor: DiagramEditor, pageId: number): MenuCommand[] {
  const t = (key: TextIn<'drawing.page'>) => editor.i18n.value.t(`drawing.page.${key}`)
  const pages = foregroundPages(editor)
  if (editor.isReadOnly.value || !pages.some(({ id }) => id === pageId)) return []
  const isOnly = pages.length < 2
  const open = (dialog: 'page-order' | 'page-description') => () => {
    if (editor.page.value?.id !== pageId) editor.openPage(pageId)
    openDialog(editor).value = dialog
  }
  return [
    { id: 'insert', icon: 'plus', label: t('insert'), run: () => addPage(editor, pageId) },
    { id: 'duplicate', icon: 'duplicate', label: t('duplicate'), run: () => duplicatePage(editor, pageId) },
    { id: 'rename', icon: 'data-edit', label: t('rename'), run: () => startRenamePage(editor, pageId) },
    {
      id: 'reorder',
      icon: 'sort',
      label: t('reorder'),
      disabled: isOnly,
      separatorBefore: true,
      run: open('page-order'),
    },
    { id: 'alt-text', icon: 'accessibility', label: t('description'), run: open('page-description') },
    {
      id: 'delete',
      icon: 'trash',
      label: t('delete'),
      danger: true,
      disabled: isOnly,
      separatorBefore: true,
      run: () => deletePage(editor, pageId),
    },
  ]
}
