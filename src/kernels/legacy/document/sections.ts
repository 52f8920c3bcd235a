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
  kind: string
  columns: number
  columnSpace: number
  hasColumnLine: boolean
  hasTitlePage: boolean
  firstPage: number | undefined
  pageNumbers: string | undefined
  align: string | undefined
}

/**
 * Lengths are in 1440ths of an inch, so the page is 8.5 by 11 inches with side margins of 1.25.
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

/** `references` name its headers and footers. */
export function sectionElement(format: SectionFormat, references: string): string {
  const { isLandscape, columns, firstPage, pageNumbers, align } = format
  // Keeps page sides between 0.1 and 22 inches: a width of 100 becomes 144.
  const size = (length: number) => Math.min(Math.max(Math.round(length), 144), 31_680)
  // Landscape only adds the mark; width and height are not swapped, so they must already be those
  // of the turned page.
  const page = `w:w="${size(format.width)}" w:h="${size(format.height)}"${isLandscape ? ' w:orient="landscape"' : ''}`
  const margins = (['top', 'right', 'bottom', 'left', 'header', 'footer', 'gutter'] as const).map((name) => {
    // Only top and bottom may be negative, which in the format fixes the margin whatever the
    // height of header or footer.
    const length = name === 'top' || name === 'bottom' ? format[name] : Math.max(0, format[name])
    return `w:${name}="${length}"`
  })
  // A first page of 0 is valid, hence the comparison with undefined; without it numbering runs on
  // from the section before.
  const numbers =
    firstPage === undefined && !pageNumbers
      ? ''
      : `<w:pgNumType${pageNumbers ? ` w:fmt="${pageNumbers}"` : ''}${firstPage === undefined ? '' : ` w:start="${firstPage}"`}/>`
  const line = format.hasColumnLine ? ' w:sep="1"' : ''
  // The children follow the schema's order, with references first.
  return (
    `<w:sectPr>${references}<w:type w:val="${format.kind}"/><w:pgSz ${page}/><w:pgMar ${margins.join(' ')}/>${numbers}` +
    `<w:cols${columns > 1 ? ` w:num="${Math.min(columns, 45)}"` : ''}${line} w:space="${format.columnSpace}"/>` +
    `${align ? `<w:vAlign w:val="${align}"/>` : ''}${format.hasTitlePage ? '<w:titlePg/>' : ''}</w:sectPr>`
  )
}
