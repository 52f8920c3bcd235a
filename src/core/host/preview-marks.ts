/**
 * Marks by which the workspace finds what the start page shows of a document. An editor binds them to its elements:
 * `<div v-bind="previewMarks.page">`.
 */
export const previewMarks = {
  /** A page, which is taken whole. */
  page: { 'data-preview': 'page' },
  /** A surface without pages, of which the upper part is taken. */
  surface: { 'data-preview': 'surface' },
  /** A surface of cells, which are read and drawn anew: that is much faster than copying them. */
  cells: { 'data-preview': 'cells' },
  /** A picture that shows itself. */
  picture: { 'data-preview': 'picture' },
  /** What cuts, turns and mirrors that picture. */
  pictureFrame: { 'data-preview-frame': '' },
  /** A reader that hands over its cover (`registerEpubPreview`). */
  book: { 'data-preview': 'book' },
  notes: { 'data-preview': 'notes' },
  /** What stands at the right of a page and belongs to its picture. */
  beside: { 'data-preview-beside': '' },
  /** A canvas with everything on it that the page shows; `data-rendered` says when it is drawn. */
  canvas: { 'data-preview-canvas': '' },
  /** Stands for a picture that is still being read. */
  coming: { 'data-preview-coming': '' },
  /** What only people at work need, such as the frame of the selection. */
  leftOut: { 'data-preview-left-out': '' },
} as const

/** The attributes of elements on a page whose texts its style sheet draws: behind an element, and above it. */
export const drawnTexts = (behind: string, above: string) => ({
  'data-preview-text-behind': behind,
  'data-preview-text-above': above,
})
