import { lazyPart } from '@/ui/base'
import './menu.css'

/* Loaded with the first menu that opens: a ribbon holds dozens of triggers, and most are never pressed. */

const loadMenu = () => import('./DropdownMenu.vue')
const loadContextMenu = () => import('./ContextMenuPanel.vue')
/** For whoever fetches them while the page has nothing else to do. */
export const menuLoaders = [loadMenu, loadContextMenu] as const

/** The menu of a button that its owner draws itself: `trigger` is that button. */
export const UiMenu = lazyPart(loadMenu)
export const ContextMenuPanel = lazyPart(loadContextMenu)
export const MenuSheetDialog = lazyPart(() => import('./MenuSheetDialog.vue'))
