import { createEditorAdapter, type FormatContribution } from '@/core/artifacts'
import OfficeNotesEditor from './editor/OfficeNotesEditor.vue'
import { NOTES_ARTIFACT_PLUGIN, NOTES_FORMAT_MANIFEST } from './session'

/** Notebooks in the workspace. */
export const NOTES_FORMAT_CONTRIBUTION: FormatContribution = {
  plugin: NOTES_ARTIFACT_PLUGIN,
  createBinding: ({ source, fileName, readonly, role, ribbonMode }) => ({
    component: OfficeNotesEditor,
    props: { source, fileName, readonly: readonly || role === 'viewer', compact: ribbonMode === 'mobile' },
  }),
  adaptExposed: (exposed, { role, readonly }) =>
    createEditorAdapter(NOTES_FORMAT_MANIFEST, exposed, {
      // The editor knows the file's present name, and so its kind.
      nativeExportFormat: 'notes',
      role,
      readonly,
    }),
}
