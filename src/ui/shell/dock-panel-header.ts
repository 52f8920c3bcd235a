export interface DockPanelHeaderProps {
  title?: string
  subtitle?: string
  closed?: boolean
  /** A button that closes the panel and opens it again. */
  showToggle?: boolean
  closeLabel?: string
  openLabel?: string
  disabled?: boolean
}
