import { createEditorAdapter, type EditorBindingContext, type FormatContribution } from '@/core/artifacts'
import {
  createJmpArtifactPlugin,
  createXlsxArtifactPlugin,
  createXlsxExportConverter,
  CSV_TO_XLSX_CONVERTER,
  JMP_FORMAT,
  JMP_TO_XLSX_CONVERTER,
  TSV_TO_XLSX_CONVERTER,
  XLS_TO_XLSX_CONVERTER,
  XLSX_FORMAT,
} from '../session'
import type { XlsxEditorProps } from './editor-props'
import JmpViewer from './JmpViewer.vue'
import XlsxEditor from './XlsxEditor.vue'
import XlsxViewer from './XlsxViewer.vue'

const isRead = ({ readonly, role }: EditorBindingContext) => readonly || role === 'viewer'

/** Workbooks in the workspace. */
export const workbookContribution: FormatContribution = {
  plugin: createXlsxArtifactPlugin(),
  converters: [
    CSV_TO_XLSX_CONVERTER,
    TSV_TO_XLSX_CONVERTER,
    XLS_TO_XLSX_CONVERTER,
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
    const { source, fileName, fontResolver, headerMode, ribbonMode, services } = context
    const props: XlsxEditorProps & Readonly<Record<string, unknown>> = {
      source: source ?? null,
      fileName,
      headerMode,
      ribbonMode,
      readonly: isRead(context),
      // The phone's workspace keeps drafts by itself, and nobody wants to be asked twice.
      recoveryEnabled: context.role === 'editor' && ribbonMode === 'desktop',
      aiAutoScroll: false,
      ...(fontResolver ? { fontResolver } : {}),
      ...(services.actor ? { currentUser: services.actor as XlsxEditorProps['currentUser'] } : {}),
      ...(services.aiResourceOptions ? { aiOptions: services.aiResourceOptions } : {}),
      ...(services.aiContentTransfer ? { aiContentTransfer: services.aiContentTransfer } : {}),
      ...(services.recoveryStore ? { recoveryStore: services.recoveryStore } : {}),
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

/** Data tables of JMP, which are only read. They can be turned into workbooks. */
export const jmpContribution: FormatContribution = {
  plugin: createJmpArtifactPlugin(),
  converters: [JMP_TO_XLSX_CONVERTER],
  createBinding({ source, fileName, fontResolver, headerMode, ribbonMode, services }) {
    const props: Omit<XlsxEditorProps, 'readonly'> & Readonly<Record<string, unknown>> = {
      source: source ?? null,
      fileName,
      headerMode,
      ribbonMode,
      aiAutoScroll: false,
      ...(fontResolver ? { fontResolver } : {}),
      ...(services.aiResourceOptions ? { aiOptions: services.aiResourceOptions } : {}),
      ...(services.aiContentTransfer ? { aiContentTransfer: services.aiContentTransfer } : {}),
    }
    return { component: JmpViewer, props }
  },
  adaptExposed: (exposed) => createEditorAdapter(JMP_FORMAT, exposed, { role: 'viewer', readonly: true }),
}
