import { createEditorAdapter, type EditorBindingContext, type FormatContribution } from '@/core/artifacts'
import { preparePdfWorker } from './document/renderer'
import { MOBILE_PDF_CONTRIBUTION } from './phone/contribution'
import { createPdfFormatPlugin, PDF_FORMAT_MANIFEST } from './plugin'
import PdfViewer from './viewer/PdfViewer.vue'

/** Phones and tablets change PDFs in their apps. */
const isMobile = ({ role, ribbonMode }: EditorBindingContext) => role === 'editor' || ribbonMode === 'mobile'

/** PDF documents in the workspace: to be read, and in the apps of phones and tablets to be changed. */
export const pdfContribution: FormatContribution = {
  plugin: createPdfFormatPlugin(),
  createBinding(context) {
    // The viewer, which comes next, reports a failure.
    preparePdfWorker().catch(() => {})
    const { source, fileName, fontResolver, headerMode, ribbonMode, services } = context
    if (isMobile(context)) return MOBILE_PDF_CONTRIBUTION.createBinding(context)
    const { actor: currentUser, aiResourceOptions: aiOptions, aiContentTransfer } = services
    const props = {
      source,
      fileName,
      fontResolver,
      headerMode,
      ribbonMode,
      currentUser,
      aiOptions,
      aiContentTransfer,
      aiAutoScroll: false,
    }
    return { component: PdfViewer, props }
  },
  adaptExposed: (exposed, context) =>
    isMobile(context)
      ? MOBILE_PDF_CONTRIBUTION.adaptExposed(exposed, context)
      : createEditorAdapter(PDF_FORMAT_MANIFEST, exposed, {
          nativeExportFormat: 'pdf',
          role: 'viewer',
          readonly: true,
        }),
}
