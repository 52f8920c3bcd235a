export {
  historyTexts,
  type HistoryTexts,
  notebookTexts,
  type NotebookTexts,
  readNotebookArchive,
  writeNotebookArchive,
} from './archive'
export type {
  BrushDefinition,
  BrushParameter,
  BrushPass,
  BrushRenderContext,
  BrushRules,
  FindBrush,
  GrainTexture,
} from './brushes/brush'
export type { BrushParameters } from './records'
export {
  defaultBrushSettings,
  getBrushPlugin,
  isValidBrushSettings,
  listBrushPlugins,
  pointWidth,
  registerBrushPlugin,
  subscribeBrushPlugins,
} from './brushes/registry'
export * from './arrange'
export * from './connectors'
export * from './geometry'
export { NotebookHistory, type StoredHistory } from './history'
export { decodeNotebookHistory, encodeNotebookHistory } from './history-record'
export { PathEraser } from './path-eraser'
export * from './records'
export { joinParts, notebookParts, pageText, SharedTexts } from './page-facts'
export { checkPage, isPictureSource, validateNotebook } from './validate'
export { exportXournal, XOURNAL_MIME_TYPE } from './xournal-export'
export { expandGzip, importXournal } from './xournal-import'
