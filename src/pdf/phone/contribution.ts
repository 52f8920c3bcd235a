import { createSurfaceAdapter, type FormatContribution } from '@/core/artifacts'
import { createPdfFormatPlugin, PDF_FORMAT_MANIFEST } from '../plugin'
import MobilePdf from './MobilePdf.vue'

const manifest = {
  ...PDF_FORMAT_MANIFEST,
  capabilities: { edit: true, search: true, 'undo-redo': true, 'ai-read': true, 'ai-write': true },
}

/** PDFs that a phone can change. */
export const MOBILE_PDF_CONTRIBUTION: FormatContribution = {
  plugin: { ...createPdfFormatPlugin(), manifest },
  createBinding: ({ source, fileName, readonly, services: { aiResourceOptions: aiOptions, aiContentTransfer } }) => ({
    component: MobilePdf,
    props: { source, fileName, readonly, aiOptions, aiContentTransfer },
  }),
  adaptExposed: (exposed, context) => createSurfaceAdapter(manifest, exposed, context, 'pdf'),
}
