/*
 * Describes OFD to the workspace as a read-only format: the plugin, the converters, the viewer
 * component with the props it gets, and the adapter around what that component exposes.
 */
import { createEditorAdapter, type FormatContribution } from '@/core/artifacts'
import { ofdConverters } from './export/converters'
import { OFD_FORMAT_MANIFEST, ofdFormatPlugin } from './plugin'
import OfdViewer from './viewer/OfdViewer.vue'

/** OFD documents in the workspace, to be read and exported. */
export const ofdContribution: FormatContribution = {
  plugin: ofdFormatPlugin,
  converters: ofdConverters,
  createBinding: ({ source, fileName, headerMode, ribbonMode }) => ({
    component: OfdViewer,
    props: { source, fileName, headerMode, ribbonMode },
  }),
  // The adapter has the viewer role, while "ofd" stays the native export format.
  adaptExposed: (exposed) =>
    createEditorAdapter(OFD_FORMAT_MANIFEST, exposed, { nativeExportFormat: 'ofd', role: 'viewer', readonly: true }),
}
