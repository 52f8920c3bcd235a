import type { Component } from 'vue'
import type { FormatContribution } from '@/core/artifacts'

/** What a host mounts: an editor, and the properties that only this kind needs. */
export interface Editor {
  readonly component: Component
  readonly props?: Readonly<Record<string, unknown>>
}

/** Formats whose folder exports no component offer the one of the workspace. */
function contributed({ createBinding }: FormatContribution, fileName: string, source?: File): Editor {
  return createBinding({
    artifactId: fileName,
    fileName,
    ...(source && { source }),
    role: 'editor',
    readonly: false,
    headerMode: 'full',
    ribbonMode: 'desktop',
    services: {},
  })
}

/** An editor for each kind of file, by the ending of its name. It loads when the first such file is opened. */
export const editors: Readonly<Record<string, (fileName: string, source?: File) => Promise<Editor>>> = {
  docx: async () => ({ component: (await import('@/word/editor')).DocxEditor }),
  xlsx: async () => ({ component: (await import('@/spreadsheet/editor')).XlsxEditor }),
  pptx: async () => ({ component: (await import('@/presentation/editor')).PptxEditor }),
  vsdx: async () => ({ component: (await import('@/diagram/editor')).VsdxEditor }),
  md: async () => ({ component: (await import('@/markdown')).MarkdownEditor }),
  pdf: async () => ({ component: (await import('@/pdf')).PdfViewer }),
  png: async () => ({ component: (await import('@/image')).ImageEditor }),
  txt: async (...file) => contributed((await import('@/readers/text')).textContribution, ...file),
  vornpad: async (...file) => contributed((await import('@/notebook')).NOTES_FORMAT_CONTRIBUTION, ...file),
  epub: async (...file) => contributed((await import('@/readers/epub')).epubContribution, ...file),
  ofd: async (...file) => contributed((await import('@/readers/ofd')).ofdContribution, ...file),
}
