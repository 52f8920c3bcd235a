/** The kinds of files that people choose from. */
export const exportItems = (text: (key: string) => string) => [
  { id: 'pdf', label: 'PDF' },
  { id: 'png', label: text('exportPng') },
  { id: 'png-zip', label: text('exportPngZip') },
  { id: 'svg', label: text('exportSvg') },
  { id: 'xopp', label: 'Xournal++ (.xopp)' },
  { id: 'vornpad', label: text('exportNotebook') },
]
