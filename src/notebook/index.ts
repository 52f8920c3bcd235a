import {
  notebookTexts,
  NOTEBOOK_MIME_TYPE,
  type NotebookDocument,
  readNotebookArchive,
  writeNotebookArchive,
} from './model'

export { NOTES_FORMAT_CONTRIBUTION } from './contribution'
export { createNotebook } from './model'
export { captureNotesBoardPreview, captureNotesPreview } from './render'

/** A file that holds the notebook, without undo states. */
export const writeNotebook = (notebook: NotebookDocument): Blob =>
  new Blob([writeNotebookArchive(notebookTexts(notebook))], { type: NOTEBOOK_MIME_TYPE })

/** The notebook in a file of any kind that the editor opens. */
export const readNotebook = (bytes: Uint8Array): NotebookDocument => readNotebookArchive(bytes).document
