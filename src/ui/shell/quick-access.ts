import type { Ref } from 'vue'
import type { IconName } from '@/ui/base'

export interface QuickAccessItem {
  id: string
  label: string
  icon: IconName
  /** Tooltip; the label unless given. */
  title?: string
  disabled?: boolean
  active?: boolean
  hidden?: boolean
  kind?: 'ghost' | 'default' | 'primary' | 'danger'
}

/** Undo and redo of an editor, as buttons. */
export interface HistoryMenu {
  readonly items: Readonly<Ref<readonly QuickAccessItem[]>>
  select(item: QuickAccessItem): void
}
