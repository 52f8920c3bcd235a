/**
 * Imports the panel dynamically, so that its code can load apart from its callers.
 */
export const loadRibbonPopover = () => import('./RibbonPopoverPanel.vue')
