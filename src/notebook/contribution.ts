import { createEditorAdapter, type FormatContribution } from '@/core/artifacts'
import OfficeNotesEditor from './editor/OfficeNotesEditor.vue'
import { notebookFormatOf, NOTES_ARTIFACT_PLUGIN, NOTES_FORMAT_MANIFEST } from './session'

/** Notebooks in the workspace. */
export const NOTES_FORMAT_CONTRIBUTION: FormatContribution = {
  plugin: NOTES_ARTIFACT_PLUGIN,
  createBinding: ({ source, fileName, readonly, role, ribbonMode }) => ({
    component: OfficeNotesEditor,
    props: { source, fileName, readonly: readonly || role === 'viewer', compact: ribbonMode === 'mobile' },
  }),
  adaptExposed: (exposed, { fileName, role, readonly }) =>
    createEditorAdapter(NOTES_FORMAT_MANIFEST, exposed, {
      nativeExportFormat: notebookFormatOf(fileName),
      role,
      readonly,
    }),
}
