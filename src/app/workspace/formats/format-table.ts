/** The ids of the format plugins, which are also the kinds of document that the workspace knows. */
export type AppFormat =
  | 'notes'
  | 'docx'
  | 'pptx'
  | 'xlsx'
  | 'vsdx'
  | 'markdown'
  | 'pdf'
  | 'jmp'
  | 'ofd'
  | 'epub'
  | 'text'
  | 'image'

/** How the workspace presents a kind of document. */
export interface AppFormatEntry {
  readonly format: AppFormat
  /** In lists and menus. */
  readonly label: string
  readonly documentLabel: string
  /** On badges. */
  readonly shortLabel: string
  /** The letters of the kind's drawing. */
  readonly icon: string
  /** Of new and converted files, without a dot. */
  readonly extension: string
  /** Of new documents, in English and in Chinese. */
  readonly baseNames: readonly [english: string, chinese: string]
  /** Opens in an editor, not in a viewer. */
  readonly editable: boolean
  /** Can be opened but isn't offered as a new document. */
  readonly hidden?: boolean
}

/** The table, in the order of lists and menus. PDF documents are edited on phones only. */
export function createFormatTable(platform: { readonly mobile: boolean }): readonly AppFormatEntry[] {
  const row = (
    format: AppFormat,
    [label, documentLabel, shortLabel, icon]: readonly [string, string, string, string],
    [english, chinese, extension]: readonly [string, string, string],
    { editable = true, hidden = false } = {},
  ): AppFormatEntry => ({
    format,
    label,
    documentLabel,
    shortLabel,
    icon,
    extension,
    baseNames: [english, chinese],
    editable,
    hidden,
  })
  const viewer = { editable: false }

  return [
    row('notes', ['手写笔记', '手写笔记本', '笔记', 'N'], ['Notebook', '手写笔记', 'vornpad']),
    row('docx', ['Word', 'Word 文档', 'DOCX', 'W'], ['Document', '文档', 'docx']),
    row('pptx', ['PowerPoint', '演示文稿', 'PPTX', 'P'], ['Presentation', '演示文稿', 'pptx']),
    row('xlsx', ['Excel', 'Excel 工作簿', 'XLSX', 'X'], ['Workbook', '工作簿', 'xlsx']),
    row('vsdx', ['Visio', 'Visio 绘图', 'VSDX', 'V'], ['Drawing', '绘图', 'vsdx']),
    row('markdown', ['Markdown', 'Markdown 文档', 'MD', 'M'], ['Notes', '笔记', 'md']),
    row('pdf', ['PDF', 'PDF 文档', 'PDF', 'PDF'], ['Document', '文档', 'pdf'], { editable: platform.mobile }),
    row('jmp', ['JMP', 'JMP 数据表（只读）', 'JMP', 'JMP'], ['Data Table', '数据表', 'jmp'], viewer),
    row('ofd', ['OFD', 'OFD 文档（只读）', 'OFD', 'OFD'], ['Document', '文档', 'ofd'], { ...viewer, hidden: true }),
    row('epub', ['EPUB', 'EPUB 图书（只读）', 'EPUB', 'EPUB'], ['Book', '图书', 'epub'], { ...viewer, hidden: true }),
    row('text', ['文本与源代码', '文本文档', 'TXT', 'T'], ['Notes', '文本', 'txt'], { hidden: true }),
    row('image', ['图片', '图片', '图片', 'IMG'], ['Image', '图片', 'png']),
  ]
}
