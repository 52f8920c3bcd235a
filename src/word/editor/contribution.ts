/*
 * Plugs Word documents into the workspace: `createBinding` picks the component and props for a
 * context, and `adaptExposed` wraps what that component exposes, using the manifest of the one
 * `plugin` built when the module loads.
 */
import { createEditorAdapter, type EditorBindingContext, type FormatContribution } from '@/core/artifacts'
import { workspaceProps } from '@/ui/document'
import { createWordAi } from '@/word/ai'
import { createDocxFormatPlugin, docxConverters } from '@/word/session'
import DocxEditor from './DocxEditor.vue'
import DocxViewer from './viewer/DocxViewer.vue'

const isRead = ({ readonly, role }: EditorBindingContext) => readonly || role === 'viewer'
const plugin = createDocxFormatPlugin({}, createWordAi)

/** Word documents in the workspace. */
export const docxContribution: FormatContribution = {
  plugin,
  converters: docxConverters,
  createBinding(context) {
    const { source, ...props } = workspaceProps(context)
    // Only the role decides here. A read-only context with another role still gets the editor, and
    // `isRead` then marks its adapter read-only.
    if (context.role === 'viewer') return { component: DocxViewer, props: { ...props, source, comments: true } }
    const { loadEditor } = context.services
    return {
      component: DocxEditor,
      props: {
        ...props,
        modelValue: source,
        comments: true,
        compareDocuments: true,
        ...(loadEditor && { embeddedEditors: loadEditor }),
      },
    }
  },
  adaptExposed: (exposed, context) =>
    createEditorAdapter(plugin.manifest, exposed, {
      nativeExportFormat: 'docx',
      role: context.role,
      readonly: isRead(context),
      supportsExecutionIdentity: true,
    }),
}
