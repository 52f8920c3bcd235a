import { createEditorAdapter, type FormatContribution } from '@/core/artifacts'
import { createVsdxFormatProvider, VSDX_FORMAT_MANIFEST } from '../session'
import { VSDX_ARTIFACT_CONVERTERS } from './converters'
import type { VsdxEditorProps } from './editor-props'
import VsdxEditor from './VsdxEditor.vue'

export const VSDX_ARTIFACT_PLUGIN = createVsdxFormatProvider()

/** Diagrams in the workspace. */
export const vsdxContribution: FormatContribution = {
  plugin: VSDX_ARTIFACT_PLUGIN,
  converters: VSDX_ARTIFACT_CONVERTERS,
  createBinding({ source, fileName, fontResolver, headerMode, ribbonMode, role, readonly, services }) {
    const props: VsdxEditorProps & Readonly<Record<string, unknown>> = {
      source: source ?? null,
      fileName,
      headerMode,
      ribbonMode,
      readonly: readonly || role === 'viewer',
      // The phone's workspace keeps drafts by itself, and nobody wants to be asked twice.
      recoveryEnabled: role === 'editor' && ribbonMode === 'desktop',
      aiAutoScroll: false,
      ...(fontResolver && { fontResolver }),
      ...(services.actor ? { currentUser: services.actor as VsdxEditorProps['currentUser'] } : {}),
      ...(services.aiResourceOptions ? { aiOptions: services.aiResourceOptions } : {}),
      ...(services.recoveryStore ? { recoveryStore: services.recoveryStore } : {}),
      ...(services.aiContentTransfer ? { aiContentTransfer: services.aiContentTransfer } : {}),
      ...(services.reportError && { onError: services.reportError }),
      ...(services.resetFileIdentity && role !== 'viewer' && { onNewFile: services.resetFileIdentity }),
    }
    return { component: VsdxEditor, props }
  },
  adaptExposed: (exposed, { role, readonly }) =>
    createEditorAdapter(VSDX_FORMAT_MANIFEST, exposed, {
      role,
      readonly,
      nativeExportFormat: 'vsdx',
      supportsExecutionIdentity: true,
    }),
}
