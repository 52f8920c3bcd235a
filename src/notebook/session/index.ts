export {
  createNotesArtifactSession,
  notebookFormatOf,
  NOTES_ARTIFACT_PLUGIN,
  NOTES_FORMAT_MANIFEST,
} from './artifact-session'
export { NotesKernelSession } from './kernel-session'
