import { defineAsyncComponent } from 'vue'
import './menu.css'

/* Loaded with the first menu that opens: a ribbon holds dozens of triggers, and most are never pressed. */

/** The menu of a button that its owner draws itself: `trigger` is that button. */
export const UiMenu = defineAsyncComponent(() => import('./DropdownMenu.vue'))
export const ContextMenuPanel = defineAsyncComponent(() => import('./ContextMenuPanel.vue'))
export const MenuSheetDialog = defineAsyncComponent(() => import('./MenuSheetDialog.vue'))
