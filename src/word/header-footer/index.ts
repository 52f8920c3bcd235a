/** The dialog for headers and footers. It loads when it is first opened. */
export const DocxHeaderFooterToolbar = () => import('./DocxHeaderFooterToolbar.vue')
