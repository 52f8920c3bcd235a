import type { StyleValue } from 'vue'
import type { IconName } from '@/ui/base'

/** One entry of a dropdown, a phone sheet or a context menu. */
export interface MenuItem {
  /** Handed back when the item is chosen, and compared with the selected id. */
  id: string
  /** Shown text; typing its first letters finds the item. */
  label: string
  icon?: IconName
  disabled?: boolean
  /** Why it is disabled. */
  reason?: string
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

/**
 * The item that counts as current: the given id, else the one item whose label the trigger shows (a list of
 * sizes whose trigger reads "12" marks the item "12").
 */
export function currentItemId(items: readonly MenuItem[], selectedId?: string, label?: string): string | undefined {
  if (selectedId !== undefined) return selectedId
  const matching = items.filter((item) => item.label === label)
  return matching.length === 1 ? matching[0]!.id : undefined
}

/** Depth first, so that a choice inside a submenu is found as well. */
export function findMenuItem(items: readonly MenuItem[], id: string | undefined): MenuItem | undefined {
  if (id === undefined) return undefined
  for (const item of items) {
    const found = item.id === id ? item : findMenuItem(item.children ?? [], id)
    if (found) return found
  }
  return undefined
}

/** An empty id is that of no item: the menu holds commands, or says by `checked` what is chosen. */
export const isCheckable = (item: MenuItem, currentId: string | undefined) => item.checked !== undefined || !!currentId

export const isChecked = (item: MenuItem, currentId: string | undefined) =>
  item.checked ?? (currentId !== undefined && item.id === currentId)

/** Icons that show what the item makes, and so are drawn large. */
export const isPreviewIcon = (icon: IconName | undefined) =>
  !!icon && /^(shape|line)$|^(shape|layout|transition|line-arrow|chart)-/.test(icon)

/** An icon that every item of a longer menu shares says nothing. */
export function iconsDiffer(items: readonly MenuItem[]): boolean {
  const [first] = items
  return items.length <= 1 || !first?.icon || items.some((item) => item.icon !== first.icon)
}

/** How the sample or label of an item is drawn; nothing when it looks like any other. */
export function itemPreviewStyle(
  item: MenuItem,
  fallbackFonts = 'Aptos, "Segoe UI", sans-serif',
): PreviewStyle | undefined {
  if (!item.fontFamily) return item.previewStyle
  const family = `"${item.fontFamily.replace(/["\\]/g, '\\$&')}"`
  return { fontFamily: fallbackFonts ? `${family}, ${fallbackFonts}` : family, ...item.previewStyle }
}

/**
 * How a dropdown lays out its items: in a column (also of fonts), in two columns with large icons, as many tiles as there are
 * layouts, in tiles of samples, or like a context menu with submenus.
 */
export type DropdownVariant = 'list' | 'font' | 'gallery' | 'layout-gallery' | 'style-gallery' | 'context-menu'
