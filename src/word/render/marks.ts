/*
 * By these marks the canvas, the pages and the editor around them find each other's elements. Offsets are those of the
 * model, in the paragraph that the element belongs to.
 */

export const wordClasses = {
  canvas: 'qrn-kit-docx-word-canvas',
  canvasViewport: 'qrn-kit-docx-word-canvas__viewport',
  canvasDocument: 'qrn-kit-docx-word-canvas__document',
  page: 'qrn-kit-docx-word-page',
  pageContent: 'qrn-kit-docx-word-page__content',
  pagePlaceholder: 'qrn-kit-docx-word-page__virtual-placeholder',
  headerFooterParagraph: 'qrn-kit-docx-word-page__header-footer-paragraph',
  headerFooterSegment: 'qrn-kit-docx-word-page__header-footer-segment',
  footnotes: 'qrn-kit-docx-word-page__footnotes',
  footnote: 'qrn-kit-docx-word-page__footnote',
  endnote: 'qrn-kit-docx-word-page__endnote',
  revisionBalloons: 'qrn-kit-docx-word-page__revision-balloons',
  /** Any rendered block, and the kinds among them. */
  block: 'qrn-kit-docx-word-block',
  paragraph: 'qrn-kit-docx-word-paragraph',
  /** The number or sign of a list's item. */
  marker: 'qrn-kit-docx-word-paragraph__marker',
  table: 'qrn-kit-docx-word-table',
  /** Objects in a line. */
  picture: 'qrn-kit-docx-word-inline--picture',
  shape: 'qrn-kit-docx-word-inline--shape',
  math: 'qrn-kit-docx-word-inline--math',
  drawing: 'qrn-kit-docx-word-inline--drawing',
  /** The box of a shape without its margins, and the text in it. */
  textRoom: 'qrn-kit-docx-word-text-room',
  textBox: 'qrn-kit-docx-word-text-box',
  break: 'qrn-kit-docx-word-inline--break',
  pictureFrame: 'qrn-kit-docx-word-picture-frame',
  objectCaretAnchor: 'qrn-kit-docx-word-object-caret-anchor',
  revision: 'qrn-kit-docx-word-inline--revision',
  revisionAnchor: 'qrn-kit-docx-word-inline--revision-anchor',
  revisionDelete: 'qrn-kit-docx-word-inline--revision-delete',
  comment: 'qrn-kit-docx-word-inline--comment',
  reviewFocus: 'qrn-kit-docx-review-focus',
} as const

export const wordAttributes = {
  /** On a page; its index counts from 0. */
  pageIndex: 'data-page-index',
  pageId: 'data-word-page-id',
  /** On the regions of a page: "header" or "footer", and their section. */
  headerFooter: 'data-word-header-footer',
  sectionId: 'data-word-section-id',
  /** On every piece of a block. The last piece may lack its end. */
  blockId: 'data-word-block-id',
  offsetStart: 'data-word-offset-start',
  offsetEnd: 'data-word-offset-end',
  /** On pieces that go on elsewhere: how many of the page breaks at their end stand before it. */
  breaksBeforeEnd: 'data-word-breaks-before-end',
  /** On every run, field and object in a line. */
  inlineOffsetStart: 'data-word-inline-offset-start',
  inlineOffsetEnd: 'data-word-inline-offset-end',
  /** One symbol that is shown as another text. */
  expandedSymbol: 'data-word-expanded-symbol',
  fieldType: 'data-word-field-type',
  /** On elements without width that only hold a place for the caret; the affinity is "before" or "after". */
  caretOffset: 'data-word-caret-offset',
  caretAffinity: 'data-word-caret-affinity',
  fieldCaretAnchor: 'data-word-field-caret-anchor',
  compositionAnchor: 'data-word-composition-anchor',
  nodeId: 'data-word-node-id',
  embeddedObject: 'data-word-embedded-object',
  embeddedOpen: 'data-word-embedded-open',
  mathRunId: 'data-qrn-kit-docx-math-run-id',
  mathPath: 'data-qrn-kit-docx-math-path',
  drawingElementId: 'data-ui-drawing-element-id',
  /** "content-control" or "form-field". */
  checkBox: 'data-word-check-box',
  contentControlId: 'data-content-control-id',
  /** "contentLocked" or "sdtContentLocked". */
  contentControlLock: 'data-content-control-lock',
  rowId: 'data-word-row-id',
  cellId: 'data-word-cell-id',
  /** On the handles of a table: "table", "row" or "column". */
  tableSelect: 'data-word-table-select',
  columnIndex: 'data-column-index',
  revisionId: 'data-revision-id',
  revisionIds: 'data-revision-ids',
  revisionDecisionIds: 'data-revision-decision-ids',
  revisionAnchorId: 'data-revision-anchor-id',
  revisionBalloonId: 'data-revision-balloon-id',
  /** On runs of headers and footers. */
  revision: 'data-revision',
  /** The side of a change bar: none when absent or "none". Its scope is "paragraph" when it spans the whole one. */
  revisionBar: 'data-revision-bar',
  revisionBarScope: 'data-revision-bar-scope',
  revisionMark: 'data-revision-mark',
  commentId: 'data-comment-id',
  generatedListId: 'data-word-generated-list-id',
  /** Pixels above a paragraph's text, from where the heights of its objects count. */
  spaceAbove: 'data-word-space-above',
  altChunk: 'data-word-altchunk',
  /** Boxes of headers and footers that text flows around. */
  wrapExclusion: 'data-word-wrap-exclusion',
} as const

/** Custom properties that one side sets and the other reads. */
export const wordProperties = {
  zoom: '--qrn-kit-docx-word-zoom',
  pageHeight: '--qrn-kit-docx-word-page-height',
  footerInset: '--qrn-kit-docx-word-footer-inset',
  contentLeft: '--qrn-kit-docx-word-content-left',
  contentRight: '--qrn-kit-docx-word-content-right',
  contentBottom: '--qrn-kit-docx-word-content-bottom',
  pageAnchorX: '--qrn-kit-docx-word-page-anchor-x',
  pageAnchorY: '--qrn-kit-docx-word-page-anchor-y',
  bandGap: '--qrn-kit-docx-word-band-gap',
  /** Of an object, so that it can give way to a narrow window. */
  objectWidth: '--qrn-kit-docx-word-object-width',
  /** Of a selected object's content among the others. */
  stackHeight: '--qrn-kit-docx-word-stack-height',
  revisionBarColor: '--qrn-kit-docx-revision-bar-color',
} as const
