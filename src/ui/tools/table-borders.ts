import type { MenuItem } from '@/ui/base'

/** Entries of the menu of border styles. */
export const tableBorderStyleItems = (): MenuItem[] => [
  { id: 'single', label: 'Solid' },
  { id: 'dashed', label: 'Dashed' },
  { id: 'dotted', label: 'Dotted' },
  { id: 'double', label: 'Double' },
]

/** Entries of the menu of border widths; an id is the width in points. */
export const tableBorderWidthItems = (): MenuItem[] =>
  [0.5, 0.75, 1, 1.5, 2.25, 3, 4.5].map((width) => ({ id: String(width), label: `${width} pt` }))

const borders = [
  ['bottom', 'Bottom Border'],
  ['top', 'Top Border'],
  ['left', 'Left Border'],
  ['right', 'Right Border'],
  ['none', 'No Border'],
  ['all', 'All Borders'],
  ['outside', 'Outside Borders'],
  ['inside', 'Inside Borders'],
  ['inside-horizontal', 'Inside Horizontal Border'],
  ['inside-vertical', 'Inside Vertical Border'],
] as const
export type TableBorderId = (typeof borders)[number][0]

/** Entries of the menu that sets and removes the borders of cells. */
export const tableBorderMenuItems = (isChecked: (id: TableBorderId) => boolean): MenuItem[] =>
  borders.map(([id, label]) => ({
    id,
    label,
    icon: `border-${id}`,
    ...(id !== 'none' && { checked: isChecked(id) }),
    ...((id === 'none' || id === 'inside-horizontal') && { separatorBefore: true }),
  }))
