import { createEditorAdapter, type FormatContribution } from '@/core/artifacts'
import { createPdfFormatPlugin, PDF_FORMAT_MANIFEST } from './plugin'
import PdfViewer from './viewer/PdfViewer.vue'

/** PDF documents in the workspace, to be read. */
export const pdfContribution: FormatContribution = {
  plugin: createPdfFormatPlugin(),
  createBinding: ({ source, fileName, headerMode, ribbonMode }) => ({
    component: PdfViewer,
    props: { source, fileName, headerMode, ribbonMode },
  }),
  adaptExposed: (exposed) =>
    createEditorAdapter(PDF_FORMAT_MANIFEST, exposed, { nativeExportFormat: 'pdf', role: 'viewer', readonly: true }),
}
