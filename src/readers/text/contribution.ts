/*
 * Connects the text format to the workspace and picks a component by the size of the source: the
 * editor, or the paged viewer above the editing budget. The same size test decides canEdit, the
 * binding and the adapter, so the three must keep agreeing.
 */
import { createEditorAdapter, type EditorBindingContext, type FormatContribution } from '@/core/artifacts'
import { recoveryUseOf } from '@/ui/versions'
import { isLargeTextSource, TEXT_FORMAT_MANIFEST, textFormatPlugin } from './format'
import OfficeTextEditor from './OfficeTextEditor.vue'
import PagedTextViewer from './PagedTextViewer.vue'

const isRead = ({ readonly, role }: EditorBindingContext) => readonly || role === 'viewer'

/** Text and source files in the workspace: the editor, or for files too large for it the viewer by pages. */
export const textContribution: FormatContribution = {
  plugin: textFormatPlugin,
  canEdit: (source) => !isLargeTextSource(source),
  createBinding(context) {
    const { source, fileName, ribbonMode } = context
    if (isLargeTextSource(source)) return { component: PagedTextViewer, props: { source, fileName } }
    const props = {
      source,
      fileName,
      readonly: isRead(context),
      ribbonMode,
      recoveryEnabled: recoveryUseOf(context),
      recoveryStore: context.services.recoveryStore,
    }
    return { component: OfficeTextEditor, props }
  },
  adaptExposed(exposed, context) {
    // Size alone makes the adapter a viewer, even where the context would allow editing, because
    // the paged viewer is what gets bound then.
    const readonly = isRead(context) || isLargeTextSource(context.source)
    return createEditorAdapter(TEXT_FORMAT_MANIFEST, exposed, {
      nativeExportFormat: 'text',
      role: readonly ? 'viewer' : 'editor',
      readonly,
    })
  },
}
