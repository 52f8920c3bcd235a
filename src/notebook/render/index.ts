export { exportNotebookPdf, exportNotebookPngArchive, renderNotebookPagePng } from './exports'
export {
  colorOfChannels,
  drawNotebookStroke,
  InkCache,
  isDark,
  type PageDrawing,
  PagePainter,
  rulingPitch,
} from './painter'
export { captureNotesBoardPreview, captureNotesPreview, type PaperCanvas } from './previews'
export { pageToSvg, strokeToSvg } from './svg'
export { breakLines, joinLines, letterAt, textSize } from './text-lines'
