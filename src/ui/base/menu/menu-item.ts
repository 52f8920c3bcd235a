import type { StyleValue } from 'vue'
import type { IconName } from '../icons/icon-name'

/** One entry of a dropdown, a phone sheet or a context menu. */
export interface MenuItem {
  /** Handed back when the item is chosen, and compared with the selected id. */
  id: string
  /** Shown text; typing its first letters finds the item. */
  label: string
  icon?: IconName
  disabled?: boolean
  /** Without it, the item whose id is the selected id counts as checked. */
  checked?: boolean
  /** A submenu: one level in a dropdown with the look of a context menu, any depth in context menus and sheets. */
  children?: readonly MenuItem[]
  separatorBefore?: boolean
  /** A heading above the item. */
  sectionLabel?: string
  /** Sample drawn in the item's own style. */
  previewText?: string
  /** Style of the sample or label; its mask image also shows in a ribbon trigger. */
  previewStyle?: PreviewStyle
  /** Draws the label or sample in this font. */
  fontFamily?: string
  /** Colour of a square after the label. */
  swatch?: string
  layoutPreview?: LayoutPreview
  /** On a child: the submenu is a grid of samples. */
  previewOnly?: boolean
  /** Columns of that grid; 6 unless given. */
  childColumns?: number
  /** Second line, such as a shortcut or an explanation. */
  description?: string
  danger?: boolean
}

export type PreviewStyle = Exclude<StyleValue, string | false | null | undefined | unknown[]>

/** Live content, shown as a scaled copy. Its size is in CSS pixels. */
export interface LayoutPreview {
  element: Element
  width: number
  height: number
}
