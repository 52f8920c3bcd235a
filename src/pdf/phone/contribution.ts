/*
 * Joins the PDF plugin, the `MobilePdf` component and an adapter for what it exposes into one
 * format contribution that can edit, with one manifest shared by plugin and adapter.
 */
import { createSurfaceAdapter, type FormatContribution } from '@/core/artifacts'
import { emptyPdf } from '../editing/empty-document'
import { createPdfFormatPlugin, PDF_FORMAT_MANIFEST } from '../plugin'
import MobilePdf from './MobilePdf.vue'

/**
 * The capabilities replace the spread ones whole, so `clipboard` is not carried over.
 */
const manifest = {
  ...PDF_FORMAT_MANIFEST,
  capabilities: { edit: true, search: true, 'undo-redo': true, 'ai-read': true, 'ai-write': true },
}

/** PDFs that a phone or a tablet can change. */
export const MOBILE_PDF_CONTRIBUTION: FormatContribution = {
  plugin: { ...createPdfFormatPlugin(), manifest },
  // The default steps in for an undefined source, not for null.
  createBinding({ source = emptyPdf, fileName, readonly, ribbonMode, services }) {
    const { aiResourceOptions: aiOptions, aiContentTransfer } = services
    return { component: MobilePdf, props: { source, fileName, readonly, ribbonMode, aiOptions, aiContentTransfer } }
  },
  adaptExposed: (exposed, context) => createSurfaceAdapter(manifest, exposed, context, 'pdf'),
}
