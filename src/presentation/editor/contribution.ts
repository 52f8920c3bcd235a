import { createEditorAdapter, type FormatContribution } from '@/core/artifacts'
import type { PresentationHost } from '../player'
import { createPptxArtifactPlugin, PPTX_FORMAT } from '../session'
import type { PptxEditorProps } from './editor-props'
import PptxEditor from './PptxEditor.vue'
import PptxViewer from './PptxViewer.vue'

/** Presentations in the workspace. */
export const pptxContribution: FormatContribution = {
  plugin: createPptxArtifactPlugin(),
  createBinding({ source, fileName, fontResolver, headerMode, ribbonMode, role, readonly, services }) {
    const props: PptxEditorProps & Readonly<Record<string, unknown>> = {
      source: source ?? null,
      fileName,
      headerMode,
      ribbonMode,
      readonly: readonly || role === 'viewer',
      // The phone's workspace keeps drafts by itself, and nobody wants to be asked twice.
      recoveryEnabled: role === 'editor' && ribbonMode === 'desktop',
      aiAutoScroll: false,
      ...(fontResolver && { fontResolver }),
      ...(services.actor ? { currentUser: services.actor as PptxEditorProps['currentUser'] } : {}),
      ...(services.presentationHost ? { presentationHost: services.presentationHost as PresentationHost } : {}),
      ...(services.aiResourceOptions ? { aiOptions: services.aiResourceOptions } : {}),
      ...(services.recoveryStore ? { recoveryStore: services.recoveryStore } : {}),
      ...(services.aiContentTransfer ? { aiContentTransfer: services.aiContentTransfer } : {}),
      ...(services.reportError && { onError: services.reportError }),
      ...(services.resetFileIdentity && role !== 'viewer' && { onNewFile: services.resetFileIdentity }),
    }
    return { component: role === 'viewer' ? PptxViewer : PptxEditor, props }
  },
  adaptExposed: (exposed, { role, readonly }) =>
    createEditorAdapter(PPTX_FORMAT, exposed, {
      role,
      readonly,
      nativeExportFormat: 'pptx',
      supportsExecutionIdentity: true,
    }),
}
