import type { DropdownVariant, MenuItem } from './menu-item'

/** A menu whose trigger stands elsewhere. */
export interface MenuPanelProps {
  open: boolean
  items: readonly MenuItem[]
  label?: string
  variant?: DropdownVariant
  density?: string
  currentId?: string
  trigger: HTMLElement
  /** Opened from the keyboard: the first item takes the focus. */
  byKeyboard?: boolean
  align?: 'start' | 'end'
  side?: 'top' | 'right' | 'bottom' | 'left'
}
