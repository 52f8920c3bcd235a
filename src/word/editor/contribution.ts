import { createEditorAdapter, type EditorBindingContext, type FormatContribution } from '@/core/artifacts'
import { createWordAi } from '@/word/ai'
import { createDocxFormatPlugin, docxConverters } from '@/word/session'
import DocxEditor from './DocxEditor.vue'
import type { DocxEditorProps } from './editor-props'
import DocxViewer from './viewer/DocxViewer.vue'

const isRead = ({ readonly, role }: EditorBindingContext) => readonly || role === 'viewer'
const plugin = createDocxFormatPlugin({}, createWordAi)

/** Word documents in the workspace. */
export const docxContribution: FormatContribution = {
  plugin,
  converters: docxConverters,
  createBinding(context) {
    const { source, fileName, fontResolver, headerMode, ribbonMode, services } = context
    const props: DocxEditorProps & Readonly<Record<string, unknown>> = {
      modelValue: source ?? null,
      fileName,
      headerMode,
      ribbonMode,
      readonly: isRead(context),
      // The phone's workspace keeps drafts by itself, and nobody wants to be asked twice.
      recoveryEnabled: context.role === 'editor' && ribbonMode === 'desktop',
      aiAutoScroll: false,
      ...(fontResolver ? { fontResolver } : {}),
      ...(services.loadEditor ? { embeddedEditors: services.loadEditor } : {}),
      ...(services.actor ? { currentUser: services.actor as DocxEditorProps['currentUser'] } : {}),
      ...(services.aiResourceOptions ? { aiOptions: services.aiResourceOptions } : {}),
      ...(services.recoveryStore ? { recoveryStore: services.recoveryStore } : {}),
      ...(services.aiContentTransfer ? { aiContentTransfer: services.aiContentTransfer } : {}),
      ...(services.resetFileIdentity && !isRead(context) ? { onNewFile: services.resetFileIdentity } : {}),
    }
    if (context.role !== 'viewer') return { component: DocxEditor, props }
    const { modelValue, ...rest } = props
    return { component: DocxViewer, props: { ...rest, source: modelValue ?? null } }
  },
  adaptExposed: (exposed, context) =>
    createEditorAdapter(plugin.manifest, exposed, {
      nativeExportFormat: 'docx',
      role: context.role,
      readonly: isRead(context),
      supportsExecutionIdentity: true,
    }),
}
