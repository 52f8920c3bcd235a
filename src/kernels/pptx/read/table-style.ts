/*
 * Finds the table style that an id names and tells which of its regions and border lines count for
 * a cell. A style comes from the file's own ones first, then from those parsed before, and else
 * from markup built here, which is parsed once and kept for the whole module. With the style at
 * hand, the regions of a cell are listed strongest first, and for each region the line of an edge
 * can be asked. Cells are given by zero-based row and column together with the size of the table.
 */
import { officeNamespace } from '@/ooxml'
import type { PptxTableFlags } from '@/presentation/model'
import { childOf, findIn, parseElement, type XmlElement } from '../xml/element'

/** Regions of a table that a style paints, from the weakest to the strongest. */
const REGIONS = [
  'wholeTbl',
  'band1V',
  'band2V',
  'band1H',
  'band2H',
  'firstCol',
  'lastCol',
  'firstRow',
  'lastRow',
  'nwCell',
  'neCell',
  'swCell',
  'seCell',
] as const
/**
 * Taken from the list, so that the record of conditions below must name each region.
 */
type Region = (typeof REGIONS)[number]

export interface CellPlace {
  readonly row: number
  readonly column: number
  readonly rows: number
  readonly columns: number
}

/** The parts of a style that count for a cell, the strongest first. */
export function regionsOf(style: XmlElement | undefined, flags: PptxTableFlags, place: CellPlace): XmlElement[] {
  // A table without a style has no regions, whatever its flags say.
  if (!style) return []
  const { row, column, rows, columns } = place
  const isFirstRow = flags.firstRow === true && row === 0
  const isLastRow = flags.lastRow === true && row === rows - 1
  const isFirstColumn = flags.firstColumn === true && column === 0
  const isLastColumn = flags.lastColumn === true && column === columns - 1
  // Bands are counted after the heading. With a first row set apart, row 1 gives (1 - 1) % 2 = 0
  // and is in the first band, row 2 in the second; without one, row 0 is in the first.
  const band = (index: number, hasHead: boolean | undefined) => (index - (hasHead ? 1 : 0)) % 2 === 0
  // Rows set apart as first or last belong to no band, so a band's fill can't reach them. The same
  // holds for columns.
  const inRows = flags.bandedRows && !isFirstRow && !isLastRow
  const inColumns = flags.bandedColumns && !isFirstColumn && !isLastColumn
  // A corner counts when both its row and its column are set apart: the cell at 0, 0 is nwCell if
  // the flags for first row and first column are both on.
  const counts: Readonly<Record<Region, boolean | undefined>> = {
    wholeTbl: true,
    band1V: inColumns && band(column, flags.firstColumn),
    band2V: inColumns && !band(column, flags.firstColumn),
    band1H: inRows && band(row, flags.firstRow),
    band2H: inRows && !band(row, flags.firstRow),
    firstCol: isFirstColumn,
    lastCol: isLastColumn,
    firstRow: isFirstRow,
    lastRow: isLastRow,
    nwCell: isFirstRow && isFirstColumn,
    neCell: isFirstRow && isLastColumn,
    swCell: isLastRow && isFirstColumn,
    seCell: isLastRow && isLastColumn,
  }
  // Filtering keeps the order from weakest to strongest, which is then reversed. A header cell in
  // a table with a first row gives firstRow before wholeTbl. Regions that the style doesn't hold
  // drop out at the end.
  return REGIONS.filter((region) => counts[region])
    .toReversed()
    .map((region) => childOf(style, `a:${region}`))
    .filter((one) => one !== undefined)
}

/** The line of a cell's edge in one region of a style; inside the region other lines count than around it. */
export function regionBorder(
  region: XmlElement,
  edge: 'left' | 'right' | 'top' | 'bottom',
  place: CellPlace,
): XmlElement | undefined {
  const borders = findIn(region, 'a:tcStyle', 'a:tcBdr')
  if (!borders) return undefined
  const { row, column, rows, columns } = place
  // Drops the prefix a: from the name, so that a:firstRow is compared as firstRow.
  const local = region.name.slice(2)
  // Bands and single rows are regions of one row.
  const isRow = /Row$|H$/.test(local)
  const isColumn = /Col$|V$/.test(local)
  const isCell = local.endsWith('Cell')
  // An edge is outer if it lies on the rim of the table or the region is just one cell thick that
  // way. In row 2 of 5, the top edge takes a:top from band1H but a:insideH from wholeTbl; the left
  // edge in column 1 of 4 takes a:insideV from both.
  const isOuter = {
    left: column === 0 || isColumn || isCell,
    right: column === columns - 1 || isColumn || isCell,
    top: row === 0 || isRow || isCell,
    bottom: row === rows - 1 || isRow || isCell,
  }[edge]
  const inner = edge === 'left' || edge === 'right' ? 'a:insideV' : 'a:insideH'
  return childOf(borders, isOuter ? `a:${edge}` : inner)
}

/** Styles that every program knows, and files therefore may only name: the accent that each is made of. */
const MEDIUM: Readonly<Record<string, string>> = {
  '{073A0DAA-6AF3-43AB-8588-CEC1D06C72B9}': 'dk1',
  '{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}': 'accent1',
  '{21E4AEA4-8DFA-4A89-87EB-49C32662AFE0}': 'accent2',
  '{F5AB1C69-6EDB-4FF4-983F-18BD219EF322}': 'accent3',
  '{00A15C55-8517-42AA-B614-E9B94910E393}': 'accent4',
  '{7DF18680-E054-41AD-8BC1-D1AEF772440D}': 'accent5',
  '{93296810-A885-4BE3-A3E7-6D5BEEA58F35}': 'accent6',
}
/** The same for tables on one coloured ground. */
const THEMED: Readonly<Record<string, string>> = {
  '{D113A9D2-9D6B-4929-AA2D-F23B5EE8CBE7}': 'accent1',
  '{18603FDC-E32A-4AB5-989C-0864C3EAD2B8}': 'accent2',
  '{306799F8-075E-4A3A-A7F6-7FBC6576F1A4}': 'accent3',
  '{E269D01E-BC32-4049-B463-5C60D7B0CCD2}': 'accent4',
  '{327F97BB-C833-4FB7-BDE5-3F7075034690}': 'accent5',
  '{638B1855-1B75-4FBE-930C-398BA8C253C6}': 'accent6',
}
const GRID = '{5940675A-B579-460E-94D1-54222C63F5DA}'
/**
 * The same id as that of accent1 among the medium styles, so it can be built without the file
 * holding it.
 */
export const DEFAULT_TABLE_STYLE = '{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}'

/**
 * Widths are in EMU, 12700 to a point: the 38100 used below is a line of 3 points.
 */
const ln = (width: number, color: string) =>
  `<a:ln w="${width}" cmpd="sng"><a:solidFill><a:schemeClr val="${color}"/></a:solidFill></a:ln>`
/**
 * Gives the same line to each edge named, with the names parted by single spaces.
 */
const borders = (names: string, line: string) =>
  `<a:tcBdr>${names
    .split(' ')
    .map((name) => `<a:${name}>${line}</a:${name}>`)
    .join('')}</a:tcBdr>`
const ALL = 'left right top bottom insideH insideV'
/**
 * The second argument is raw attribute markup and has to bring its own leading space.
 */
const text = (color: string, bold = '') =>
  `<a:tcTxStyle${bold}><a:fontRef idx="minor"><a:prstClr val="black"/></a:fontRef><a:schemeClr val="${color}"/></a:tcTxStyle>`

function mediumStyle(id: string, accent: string): string {
  // Without a tint the accent is used at full strength, as in the first and last rows and columns.
  const fill = (tint = '') =>
    `<a:fill><a:solidFill><a:schemeClr val="${accent}">${tint}</a:schemeClr></a:solidFill></a:fill>`
  const band = `<a:tcStyle><a:tcBdr/>${fill('<a:tint val="40000"/>')}</a:tcStyle>`
  const strong = (line: string) => `${text('lt1', ' b="on"')}<a:tcStyle><a:tcBdr>${line}</a:tcBdr>${fill()}</a:tcStyle>`
  // The number is the last character of the accent, so accent3 gives Medium Style 2 - Accent 3,
  // while dk1 gets no suffix.
  const name = `Medium Style 2${accent === 'dk1' ? '' : ` - Accent ${accent.slice(-1)}`}`
  // The second bands are written without fill or lines of their own, which leaves their cells to
  // the lighter tint of the whole table.
  return (
    `<a:tblStyle styleId="${id}" styleName="${name}">` +
    `<a:wholeTbl>${text('dk1')}<a:tcStyle>${borders(ALL, ln(12_700, 'lt1'))}${fill('<a:tint val="20000"/>')}</a:tcStyle></a:wholeTbl>` +
    `<a:band1H>${band}</a:band1H><a:band2H><a:tcStyle><a:tcBdr/></a:tcStyle></a:band2H>` +
    `<a:band1V>${band}</a:band1V><a:band2V><a:tcStyle><a:tcBdr/></a:tcStyle></a:band2V>` +
    `<a:lastCol>${strong('')}</a:lastCol><a:firstCol>${strong('')}</a:firstCol>` +
    `<a:lastRow>${strong(`<a:top>${ln(38_100, 'lt1')}</a:top>`)}</a:lastRow>` +
    `<a:firstRow>${strong(`<a:bottom>${ln(38_100, 'lt1')}</a:bottom>`)}</a:firstRow></a:tblStyle>`
  )
}

function themedStyle(id: string, accent: string): string {
  // Lines refer to the theme's line styles by index and bring just the colour along.
  const lineOf = (index: number, color: string) => `<a:lnRef idx="${index}">${color}</a:lnRef>`
  const [ground, light] = [`<a:schemeClr val="${accent}"/>`, '<a:schemeClr val="lt1"/>']
  const around = lineOf(1, `<a:schemeClr val="${accent}"><a:tint val="50000"/></a:schemeClr>`)
  const [none, noLine] = ['<a:fill><a:noFill/></a:fill>', '<a:ln><a:noFill/></a:ln>']
  // The wrapper is taken off so that two sets of edges fit into one border element: lines around
  // the table, and none inside.
  const edges = (names: string, line: string) => borders(names, line).replace(/<\/?a:tcBdr>/g, '')
  const band =
    '<a:tcStyle><a:tcBdr/><a:fill><a:solidFill><a:schemeClr val="lt1"><a:alpha val="20000"/></a:schemeClr></a:solidFill></a:fill></a:tcStyle>'
  // The edge named is the one that faces the rest of the table: the last column has its line on
  // the left, the first row at the bottom.
  const strong = (edge: string, index: number, fill = '') =>
    `<a:tcTxStyle b="on"/><a:tcStyle>${borders(edge, lineOf(index, light))}${fill}</a:tcStyle>`
  return (
    `<a:tblStyle styleId="${id}" styleName="Themed Style 2 - Accent ${accent.slice(-1)}">` +
    `<a:tblBg><a:fillRef idx="3">${ground}</a:fillRef><a:effectRef idx="3">${ground}</a:effectRef></a:tblBg>` +
    `<a:wholeTbl>${text('lt1')}<a:tcStyle><a:tcBdr>${edges('left right top bottom', around)}${edges('insideH insideV', noLine)}</a:tcBdr>${none}</a:tcStyle></a:wholeTbl>` +
    `<a:band1H>${band}</a:band1H><a:band1V>${band}</a:band1V>` +
    `<a:lastCol>${strong('left', 2)}</a:lastCol><a:firstCol>${strong('right', 2)}</a:firstCol>` +
    `<a:lastRow>${strong('top', 2, none)}</a:lastRow><a:firstRow>${strong('bottom', 3, none)}</a:firstRow></a:tblStyle>`
  )
}

const gridStyle =
  `<a:tblStyle styleId="${GRID}" styleName="No Style, Table Grid"><a:wholeTbl>${text('tx1')}` +
  `<a:tcStyle>${borders(ALL, ln(12_700, 'tx1'))}<a:fill><a:noFill/></a:fill></a:tcStyle></a:wholeTbl></a:tblStyle>`

/** What can be said of styles that files only name: their texts are in the theme's font. */
const otherStyle = `<a:tblStyle><a:wholeTbl>${text('tx1')}<a:tcStyle><a:tcBdr/></a:tcStyle></a:wholeTbl></a:tblStyle>`

/** The markup of a style that a file needn't hold, for files that are to hold it. */
export function builtInTableStyle(id: string): string | undefined {
  // An id in neither record and other than the grid's gives undefined, by which callers can tell
  // that the style isn't built in.
  const [medium, themed] = [MEDIUM[id], THEMED[id]]
  if (medium) return mediumStyle(id, medium)
  return themed ? themedStyle(id, themed) : id === GRID ? gridStyle : undefined
}

/**
 * Shared by all presentations, which works because it holds just styles made from the markup here.
 * The elements are handed out again and again, so whoever gets one mustn't change it.
 */
const parsed = new Map<string, XmlElement>()

export function tableStyleOf(styles: ReadonlyMap<string, XmlElement>, id: string | undefined): XmlElement | undefined {
  if (id === undefined) return undefined
  // The file's own style goes first, so a file can define a known id differently without touching
  // the shared map.
  const own = styles.get(id) ?? parsed.get(id)
  if (own) return own
  const markup = builtInTableStyle(id) ?? otherStyle
  // The markup above has no namespace declaration, so it is put into the root before parsing.
  // Replacing a plain string changes the first match alone, which is the opening tag.
  const style = parseElement(markup.replace('<a:tblStyle', `<a:tblStyle xmlns:a="${DRAWING}"`))
  parsed.set(id, style)
  return style
}

/**
 * Standing below its use is fine, because it is read when tableStyleOf is called. Code that runs
 * while the module loads couldn't use it further up.
 */
const DRAWING = officeNamespace('a')
