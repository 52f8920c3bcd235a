export interface StatusBarItem {
  id: string
  /** An item with an empty text keeps its place and shows nothing. */
  label: string
  tone?: 'default' | 'accent' | 'success' | 'warning' | 'danger'
  /** Read out whenever it changes, as warnings and errors are. Most items change with every key. */
  isSpoken?: boolean
}
