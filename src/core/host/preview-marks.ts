/**
 * Marks by which the workspace finds what the start page shows of a document. An editor binds them to its elements:
 * `<div v-bind="previewMarks.page">`.
 */
export const previewMarks = {
  /** A page, which is taken whole. */
  page: { 'data-preview': 'page' },
  /** A surface without pages, of which the upper part is taken. */
  surface: { 'data-preview': 'surface' },
  /** A canvas with everything on it that the page shows; `data-rendered` says when it is drawn. */
  canvas: { 'data-preview-canvas': '' },
  /** What only people at work need, such as the frame of the selection. */
  leftOut: { 'data-preview-left-out': '' },
} as const
