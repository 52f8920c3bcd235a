export type { RibbonTabItem } from './fit-ribbon-tabs'
export { useRegionAttachments } from './region-attachments'
export type { RegionAttach } from './region-attachments'
export type { StatusBarItem } from './status-bar-item'
