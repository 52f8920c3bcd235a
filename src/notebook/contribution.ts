import { createEditorAdapter, type FormatContribution } from '@/core/artifacts'
import { decodeImageNatively } from '@/core/host'
import OfficeNotesEditor from './editor/OfficeNotesEditor.vue'
import { NOTES_ARTIFACT_PLUGIN, NOTES_FORMAT_MANIFEST } from './session'

/** Photographs that web views don't show: the phone may know them, else the picture editor does. */
const decodeImage = async (picture: Blob) =>
  (await decodeImageNatively(picture)) ?? (await import('@/image')).shownPicture(picture)

/** Notebooks in the workspace. */
export const NOTES_FORMAT_CONTRIBUTION: FormatContribution = {
  plugin: NOTES_ARTIFACT_PLUGIN,
  createBinding: ({ source, fileName, readonly, role, ribbonMode, services: { recoveryStore } }) => ({
    component: OfficeNotesEditor,
    props: {
      source,
      fileName,
      readonly: readonly || role === 'viewer',
      compact: ribbonMode === 'mobile',
      decodeImage,
      recoveryStore,
    },
  }),
  adaptExposed: (exposed, { role, readonly }) =>
    createEditorAdapter(NOTES_FORMAT_MANIFEST, exposed, {
      // The editor knows the file's present name, and so its kind.
      nativeExportFormat: 'notes',
      role,
      readonly,
    }),
}
