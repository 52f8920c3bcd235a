/** One tab of a ribbon, in display order. */
export interface RibbonTabItem {
  id: string
  label: string
  /** Tooltip; the label unless given. */
  title?: string
  /** Not shown, can't be chosen. */
  hidden?: boolean
  /** Shown, can't be chosen. */
  disabled?: boolean
  /** What the tab belongs to (`picture`, `table`): such tabs go last when the strip gets short. */
  context?: string
  /** Left out on phones. */
  mobileHidden?: boolean
}
