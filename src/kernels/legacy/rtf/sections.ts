/** The pages of a section. Distances are in twentieths of a point. */
export interface SectionFormat {
  width: number
  height: number
  left: number
  right: number
  top: number
  bottom: number
  gutter: number
  header: number
  footer: number
  isLandscape: boolean
  /**
   * Written unchanged as the w:type of the section, so it has to be one of the names in KINDS.
   */
  kind: string
  columns: number
  columnSpace: number
  hasColumnLine: boolean
  hasTitlePage: boolean
  /**
   * Undefined leaves the start of the numbering unsaid, while 0 is a real first page.
   */
  firstPage: number | undefined
  pageNumbers: string | undefined
  align: string | undefined
}

/**
 * Gives a new object at each call, since changeSection writes into the one it gets. The page is
 * 12,240 by 15,840 twentieths of a point, which is 612 by 792 points or 8.5 by 11 inches.
 */
export const plainSection = (): SectionFormat => ({
  width: 12_240,
  height: 15_840,
  left: 1800,
  right: 1800,
  top: 1440,
  bottom: 1440,
  gutter: 0,
  header: 720,
  footer: 720,
  isLandscape: false,
  kind: 'nextPage',
  columns: 1,
  columnSpace: 720,
  hasColumnLine: false,
  hasTitlePage: false,
  firstPage: undefined,
  pageNumbers: undefined,
  align: undefined,
})

/** Words for the whole document, and those for one section. */
const NUMBERS: Readonly<Record<string, keyof SectionFormat>> = {
  paperw: 'width',
  paperh: 'height',
  margl: 'left',
  margr: 'right',
  margt: 'top',
  margb: 'bottom',
  gutter: 'gutter',
}
const SECTION_NUMBERS: Readonly<Record<string, keyof SectionFormat>> = {
  pgwsxn: 'width',
  pghsxn: 'height',
  marglsxn: 'left',
  margrsxn: 'right',
  margtsxn: 'top',
  margbsxn: 'bottom',
  guttersxn: 'gutter',
  headery: 'header',
  footery: 'footer',
  cols: 'columns',
  colsx: 'columnSpace',
  pgnstarts: 'firstPage',
}
const KINDS: Readonly<Record<string, string>> = {
  sbknone: 'continuous',
  sbkcol: 'nextColumn',
  sbkpage: 'nextPage',
  sbkeven: 'evenPage',
  sbkodd: 'oddPage',
}
const PAGE_NUMBERS: Readonly<Record<string, string>> = {
  pgndec: 'decimal',
  pgnucrm: 'upperRoman',
  pgnlcrm: 'lowerRoman',
  pgnucltr: 'upperLetter',
  pgnlcltr: 'lowerLetter',
}
const ALIGNS: Readonly<Record<string, string>> = { vertalc: 'center', vertalb: 'bottom', vertalj: 'both' }

export function changeSection(
  format: SectionFormat,
  word: string,
  value: number | undefined,
  isDocument = false,
): boolean {
  // The flag picks one table, so a word of the other kind falls through and is refused unless a
  // later branch knows it.
  const name = (isDocument ? NUMBERS : SECTION_NUMBERS)[word]
  if (name) {
    ;(format as unknown as Record<string, number>)[name] = value ?? 0
    return true
  }
  if (isDocument) {
    if (word === 'landscape') format.isLandscape = true
    return word === 'landscape'
  }
  // These words work by being there: their number is ignored, and the last one of a kind wins.
  if (KINDS[word]) format.kind = KINDS[word]!
  else if (PAGE_NUMBERS[word]) format.pageNumbers = PAGE_NUMBERS[word]!
  else if (ALIGNS[word]) format.align = ALIGNS[word]!
  else if (word === 'lndscpsxn') format.isLandscape = true
  else if (word === 'titlepg') format.hasTitlePage = true
  else if (word === 'linebetcol') format.hasColumnLine = true
  else return false
  return true
}

/** `references` name its headers and footers. */
export function sectionElement(format: SectionFormat, references: string): string {
  const { isLandscape, columns, firstPage, pageNumbers, align } = format
  // Rounds first and then keeps the length between 144 and 31,680: a width of 100 becomes 144, one
  // of 40,000 becomes 31,680.
  const size = (length: number) => Math.min(Math.max(Math.round(length), 144), 31_680)
  // Landscape adds the attribute alone; width and height are not swapped, so they must already be
  // those of the turned page.
  const page = `w:w="${size(format.width)}" w:h="${size(format.height)}"${isLandscape ? ' w:orient="landscape"' : ''}`
  // Top and bottom may be negative, which in WordprocessingML keeps the text at that distance even
  // where a header is taller. The other distances may not, so a left margin of -200 is written as
  // 0.
  const margins = (['top', 'right', 'bottom', 'left', 'header', 'footer', 'gutter'] as const).map((name) => {
    const length = name === 'top' || name === 'bottom' ? format[name] : Math.max(0, format[name])
    return `w:${name}="${length}"`
  })
  // firstPage is compared with undefined and not tested for truth, so that a start at 0 is still
  // written.
  const numbers =
    firstPage === undefined && !pageNumbers
      ? ''
      : `<w:pgNumType${pageNumbers ? ` w:fmt="${pageNumbers}"` : ''}${firstPage === undefined ? '' : ` w:start="${firstPage}"`}/>`
  const line = format.hasColumnLine ? ' w:sep="1"' : ''
  // The schema of w:sectPr fixes the order of its children, so new elements must go in at their
  // place and the references stay first. A single column needs no w:num, and 60 columns are
  // written as 45.
  return (
    `<w:sectPr>${references}<w:type w:val="${format.kind}"/><w:pgSz ${page}/><w:pgMar ${margins.join(' ')}/>${numbers}` +
    `<w:cols${columns > 1 ? ` w:num="${Math.min(columns, 45)}"` : ''}${line} w:space="${format.columnSpace}"/>` +
    `${align ? `<w:vAlign w:val="${align}"/>` : ''}${format.hasTitlePage ? '<w:titlePg/>' : ''}</w:sectPr>`
  )
}
