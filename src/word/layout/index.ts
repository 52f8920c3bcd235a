export type * from './font-line-metrics'
export type * from './page'
export { bodySize, pagesOfFootnotes } from './page'
export type * from './piece'
export { floatExclusion, floatStart, floatTop, HAIR, movedExclusions, textSides } from './lines/exclusions'
export type { Exclusion } from './piece'
export { formatFont, markerFont } from './lines/line-heights'
export { firstLineStart, MARKER_OVERHANG, markerTextFormat } from './lines/list-marker'
export { withFramesBeside } from './blocks/framed-paragraph'
export { sourceOf, withSpacing } from './blocks/paragraph-piece'
export { type LineRoom, lineRoom } from './blocks/paragraph-lines'
export { isMarkGone, isParagraphHidden } from './blocks/visibility'
export { beginsLine } from './lines/tab-measure'
export { autoHyphenationText } from './measure/hyphenation'
export {
  noteBlocksOf,
  noteParagraphs,
  noteSeparatorParagraphs,
  type SeparatorPart,
  separatorsOf,
} from './notes/note-paragraphs'
export { expandAll, paragraphsJoinedWith, shownParagraphs } from './blocks/joined-paragraphs'
export { type AsyncPaginationOptions, WordPaginator } from './pages/paginator'
export { drawingAsShown, textFitAfter, withGrownBoxes, withRoomForTexts } from './pages/grown-boxes'
export { paragraphInFlow, type TextFlow } from './pages/paragraph-in-flow'
export { heightWithout, withoutObjects } from './pages/section-without'
export { textColumnWidth } from './pages/page-geometry'
export {
  type FieldText,
  runningBlocks,
  runningContent,
  type RunningPart,
  storedFieldText,
} from './pages/running-content'
export { arrangedRunningBlocks } from './pages/arranged-running-blocks'
export { cssLengthPx } from './rules/lengths'
export {
  kerningMode,
  lineHeightFactor,
  NOTE_MARK_SCALE,
  scriptScaleFactor,
  withFontLineMetrics,
  withHiddenText,
} from './rules/line-metrics'
export {
  isBand,
  isInline,
  isPageRelative,
  isPlacedByPage,
  isSkipped,
  isWrapped,
  objectExtents,
  outlineReach,
  turnedReach,
} from './rules/objects'
export * from './rules/paragraph-borders'
export { pairSpacingSuppression } from './rules/spacing'
export { marginsOfNewShape, sidesAroundText, type Sides, textMarginsOf } from './rules/text-room'
export { type BulletGlyph, bulletMarkerGlyph, splitSymbolRuns } from './rules/symbols'
export { tabStopAfter } from './rules/tabs'
export { inlineOffsetText, loneBreaks, splitInlinesAt } from './rules/offset-text'
export { fontRuns, namedFontRuns, resolveFontSlots } from './rules/text-runs'
export { drawnSettings } from './drawn-settings'
export { ideographLanguage, layoutSettings, withLayoutSettings } from './settings'
export { borderWidthPx, parseCssBorder, type ResolvedTableBorders, resolveTableBorders } from './tables/borders'
export { cellMarginPx, horizontalMargins } from './tables/cell-margins'
export { isFixedLayout } from './tables/column-widths'
export { tableColumnBounds } from './tables/content-bounds'
export { isContentSized } from './tables/column-widths'
export { columnsWithWords, resolveTableGeometry, type TableGeometry } from './tables/geometry'
export { estimateBlockHeight, hiddenMarksPadding, isVertical, tableRowHeights } from './tables/row-heights'
export { sourceRow } from './tables/source-row'
export { currentFontEpoch, forgetMeasurements, onFontsLoaded } from './measure/measurement-state'
export { equationSize } from './measure/equation-size'
export { measuringContext } from './measure/text-width'
export { drawnExtent, fontReach, heightOf, type LineReach, LineSpacing, type SizedFont } from './measure/line-reach'
export { projectTableRevisions } from './tables/revisions-projection'
export { isJustified } from './rules/punctuation'
export { keepsWordsWhole } from './rules/line-units'
export { lineUnits } from './measure/drawn-breaks'
