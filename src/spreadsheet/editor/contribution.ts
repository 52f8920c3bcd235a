/*
 * Describes two formats to the workspace: workbooks, which open in an editor or a viewer, and JMP
 * tables, which open in a viewer only. Each contribution joins a plugin, its converters, the
 * component with its props, and an adapter over what the mounted component exposes.
 */
import { createEditorAdapter, type EditorBindingContext, type FormatContribution } from '@/core/artifacts'
import { workspaceProps } from '@/ui/document'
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
import JmpViewer from './JmpViewer.vue'
import XlsxEditor from './XlsxEditor.vue'
import XlsxViewer from './XlsxViewer.vue'

/**
 * Either one is enough: a viewer only reads even if the flag is unset.
 */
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
  // Only the role picks the component. An editor with the read-only flag still gets XlsxEditor,
  // and the flag reaches it through the props.
  createBinding: (context) => ({
    component: context.role === 'viewer' ? XlsxViewer : XlsxEditor,
    props: { ...workspaceProps(context) },
  }),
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
  createBinding(context) {
    // Takes the read-only flag out, so that JmpViewer gets only the other props.
    const { readonly: _, ...props } = workspaceProps(context)
    return { component: JmpViewer, props }
  },
  adaptExposed: (exposed) => createEditorAdapter(JMP_FORMAT, exposed, { role: 'viewer', readonly: true }),
}
