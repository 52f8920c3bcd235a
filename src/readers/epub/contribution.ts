/*
 * Connects the EPUB plugin to the workspace: a source and file name become props of the Vue
 * reader, and what that component exposes is wrapped as a read-only viewer.
 */
import { createEditorAdapter, type FormatContribution } from '@/core/artifacts'
import OfficeEpubReader from './OfficeEpubReader.vue'
import { EPUB_FORMAT_MANIFEST, epubFormatPlugin } from './plugin'

/** Books in the workspace: they are read only. */
export const epubContribution: FormatContribution = {
  plugin: epubFormatPlugin,
  createBinding: ({ source, fileName }) => ({ component: OfficeEpubReader, props: { source, fileName } }),
  adaptExposed: (exposed) =>
    createEditorAdapter(EPUB_FORMAT_MANIFEST, exposed, { nativeExportFormat: 'epub', role: 'viewer', readonly: true }),
}
