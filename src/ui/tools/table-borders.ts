import type { EditorI18n } from '@/ui/base'
import type { MenuItem } from '@/ui/menu'
import { toolTexts } from './texts'

/** The menus of several editors say these, wherever their texts come from. */
function textsOf(i18n: EditorI18n): EditorI18n {
  i18n.registerCatalogs(toolTexts)
  return i18n
}

/** Entries of the menu of border styles. */
export const tableBorderStyleItems = (i18n: EditorI18n): MenuItem[] =>
  (['single', 'dashed', 'dotted', 'double'] as const).map((id) => ({ id, label: textsOf(i18n).t(`borders.${id}`) }))

/** Entries of the menu of border widths; an id is the width in points. */
export const tableBorderWidthItems = (i18n: EditorI18n): MenuItem[] =>
  [0.5, 0.75, 1, 1.5, 2.25, 3, 4.5].map((width) => ({
    id: String(width),
    label: textsOf(i18n).t('borders.width', { width: i18n.number(width) }),
  }))

const borders = [
  'bottom',
  'top',
  'left',
  'right',
  'none',
  'all',
  'outside',
  'inside',
  'inside-horizontal',
  'inside-vertical',
] as const
export type TableBorderId = (typeof borders)[number]

/** Entries of the menu that sets and removes the borders of cells. */
export const tableBorderMenuItems = (i18n: EditorI18n, isChecked: (id: TableBorderId) => boolean): MenuItem[] =>
  borders.map((id) => ({
    id,
    label: textsOf(i18n).t(`borders.${id}`),
    icon: `border-${id}`,
    ...(id !== 'none' && { checked: isChecked(id) }),
    ...((id === 'none' || id === 'inside-horizontal') && { separatorBefore: true }),
  }))
