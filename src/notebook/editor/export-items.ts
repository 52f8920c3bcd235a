/** The kinds of files that people choose from. */
export const exportItems = (text: (key: string) => string) => [
  { id: 'pdf', label: 'PDF' },
  { id: 'png', label: text('exportPng') },
  { id: 'png-zip', label: text('exportPngZip') },
  { id: 'svg', label: text('exportSvg') },
  { id: 'xopp', label: 'Xournal++ (.xopp)' },
  { id: 'vornpad', label: text('exportNotebook') },
]

/** What applications around the editor offer by ending; pictures are of the open page. */
export const EXPORT_FORMATS = ['vornpad', 'pdf', 'png', 'svg', 'xopp'] as const
