import { createEditorAdapter, type EditorBindingContext, type FormatContribution } from '@/core/artifacts'
import { createXlsxArtifactPlugin, createXlsxExportConverter, TSV_TO_XLSX_CONVERTER, XLSX_FORMAT } from '../session'
import type { XlsxEditorProps } from './editor-props'
import XlsxEditor from './XlsxEditor.vue'
import XlsxViewer from './XlsxViewer.vue'

const isRead = ({ readonly, role }: EditorBindingContext) => readonly || role === 'viewer'

/** Workbooks in the workspace. */
export const workbookContribution: FormatContribution = {
  plugin: createXlsxArtifactPlugin(),
  converters: [
    TSV_TO_XLSX_CONVERTER,
    createXlsxExportConverter(
      { format: 'csv', extensions: ['csv'], mimeTypes: ['text/csv'] },
      'text/csv;charset=utf-8',
      'Excel workbook as CSV',
    ),
    createXlsxExportConverter(
      { format: 'tsv', extensions: ['tsv'], mimeTypes: ['text/tab-separated-values'] },
      'text/tab-separated-values;charset=utf-8',
      'Excel workbook as TSV',
    ),
  ],
  createBinding(context) {
    const { source, fileName, fontResolver, headerMode, services } = context
    const props: XlsxEditorProps & Readonly<Record<string, unknown>> = {
      source: source ?? null,
      fileName,
      headerMode,
      readonly: isRead(context),
      // The phone's workspace keeps drafts by itself, and nobody wants to be asked twice.
      recoveryEnabled: context.role === 'editor' && context.ribbonMode === 'desktop',
      ...(fontResolver ? { fontResolver } : {}),
      ...(services.actor ? { currentUser: services.actor as XlsxEditorProps['currentUser'] } : {}),
      ...(services.aiResourceOptions ? { aiOptions: services.aiResourceOptions } : {}),
      ...(services.aiContentTransfer ? { aiContentTransfer: services.aiContentTransfer } : {}),
      ...(services.resetFileIdentity && !isRead(context) ? { onNewFile: services.resetFileIdentity } : {}),
    }
    return { component: context.role === 'viewer' ? XlsxViewer : XlsxEditor, props }
  },
  adaptExposed: (exposed, context) =>
    createEditorAdapter(XLSX_FORMAT, exposed, {
      role: context.role,
      readonly: isRead(context),
      supportsExecutionIdentity: true,
    }),
}
