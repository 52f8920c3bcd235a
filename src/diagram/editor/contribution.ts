/*
 * Registers diagrams with the workspace by joining the format provider, the converters and the
 * editor component, and by wrapping what the component exposes in an adapter that knows its role
 * and whether it is read-only.
 */
import { createEditorAdapter, type FormatContribution } from '@/core/artifacts'
import { tellingFailures, workspaceProps } from '@/ui/document'
import { createVsdxFormatProvider, VSDX_FORMAT_MANIFEST } from '../session'
import { VSDX_ARTIFACT_CONVERTERS } from './converters'
import VsdxEditor from './VsdxEditor.vue'

export const VSDX_ARTIFACT_PLUGIN = createVsdxFormatProvider()

/** Diagrams in the workspace. */
export const vsdxContribution: FormatContribution = {
  plugin: VSDX_ARTIFACT_PLUGIN,
  converters: VSDX_ARTIFACT_CONVERTERS,
  createBinding(context) {
    // On equal names the props of `tellingFailures` win, as they are spread last.
    return { component: VsdxEditor, props: { ...workspaceProps(context), ...tellingFailures(context) } }
  },
  adaptExposed: (exposed, { role, readonly }) =>
    createEditorAdapter(VSDX_FORMAT_MANIFEST, exposed, {
      role,
      readonly,
      nativeExportFormat: 'vsdx',
      supportsExecutionIdentity: true,
    }),
}
