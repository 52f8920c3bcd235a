import type { IconName } from '@/ui/base'

export interface DockTabItem {
  id: string
  label: string
  icon?: IconName
  /** Tooltip; the label unless given. */
  title?: string
  disabled?: boolean
  /** Shown as a small badge. */
  count?: number
}
