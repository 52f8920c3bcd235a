import type { CellHyperlink, CellStyle } from '@/spreadsheet/session/model'
import { decodeXmlBytes, type OpenXmlPackage, type PackageRelationship, withoutOtherEncoding } from '@/ooxml'
import { MEASURED_CELLS } from '../../actions/automatic-heights'
import type { ColumnFormat, Sheet, Workbook } from '../../store'
import type { Palette } from '../../styles/color'
import { digitWidthOf } from '../../styles/digit-width'
import { type FileFilter, readAutoFilter } from './auto-filter'
import { ByteWindow } from '../bytes/byte-window'
import { readConditionalFormats } from './conditional-formats'
import { readDataValidations } from './data-validations'
import { readPartInSteps, requirePart } from '../damaged-part'
import { keepsUsualHeight } from '../needed-heights'
import { parseArea } from '../references'
import { type MissingEnds, readSheetData } from './sheet-data-reader'
import { readColumns, readSheetSettings } from './sheet-settings'
import type { Steps } from '@/kernels/frame'
import { childOf, childrenOf, parseXmlTree, type XmlNode } from '../xml-tree'

/** What stays of a sheet's part for saving. */
export interface SheetSource {
  readonly path: string
  /** The part's text, but with an empty `sheetData`. */
  readonly text: string
  /** The prefix of the spreadsheet namespace, often "". */
  readonly prefix: string
  /** The sheet as it was read: what is still the same needs no writing. */
  readonly sheet: Sheet
  /** The file's element for each link, which cells share. */
  readonly hyperlinks: ReadonlyMap<CellHyperlink, string>
}

export interface SheetReading {
  readonly root: XmlNode
  readonly text: string
  readonly prefix: string
  readonly count: number
  /** Whether the grid measures rows whose height is no more than what their texts need. */
  readonly isMeasured: boolean
  /** Whether some of its tags made no sense, or characters that no file may hold stand in it. */
  readonly isDoubtful: boolean
  readonly missingEnds: MissingEnds
  readonly filter: FileFilter | undefined
  readonly hyperlinks: ReadonlyMap<CellHyperlink, string>
}

export interface SheetReadingOptions {
  readonly palette: Palette
  readonly patches: readonly CellStyle[]
  readonly dynamicArrays: ReadonlySet<number>
  readonly budget: number
  readonly anchorAttributes: readonly string[]
  readonly texts: number
  readonly formats: number
}

/** Reads a sheet's part, without the parts that it refers to, into an empty sheet. */
export const readSheetPart = (
  file: OpenXmlPackage,
  path: string,
  workbook: Workbook,
  sheet: Sheet,
  options: SheetReadingOptions,
): Steps<SheetReading> => readPartInSteps(path, readSheet(file, path, workbook, sheet, options))

function* readSheet(
  file: OpenXmlPackage,
  path: string,
  workbook: Workbook,
  sheet: Sheet,
  options: SheetReadingOptions,
): Steps<SheetReading> {
  const entry = requirePart(file, path)
  let holdsControl = false
  const window = new ByteWindow(watchControl(asUtf8(entry.pieces()), () => (holdsControl = true)))
  const { head, prefix, isEmpty, isDoubtful = false, tail } = readHead(window)
  const tag = prefix && `${prefix}:`
  const digit = digitWidthOf(workbook.styles.get(0).font)
  const data = isEmpty
    ? { arrays: new Map(), count: 0, isDoubtful: false, missingEnds: { texts: 0, formats: 0 } }
    : yield* readSheetData(window, prefix, {
        ...options,
        workbook,
        sheet: sheet.key,
        cells: sheet.cells,
        columns: head.includes('style=') ? readColumns(parseXmlTree(`${head}</${tag}worksheet>`), digit) : [],
      })
  const text = `${head}<${tag}sheetData/>${tail ?? window.rest()}`
  const root = parseXmlTree(text)
  sheet.arrays = data.arrays
  const columns = readColumns(root, digit)
  const isLost = ({ style = 0 }: ColumnFormat) => style > options.formats
  sheet.columns = columns.map((column) => (isLost(column) ? { ...column, style: 1 } : column))
  sheet.merges = childrenOf(childOf(root, 'mergeCells'), 'mergeCell').flatMap(({ attributes }) => {
    const area = parseArea(attributes.ref ?? '')
    return area ? [area] : []
  })
  sheet.settings = {
    ...sheet.settings,
    ...readSheetSettings(root, options.palette, digit),
    dataValidations: readDataValidations(root),
    conditionalFormatting: readConditionalFormats(root, options.patches, options.palette),
  }
  const isMeasured = data.count <= MEASURED_CELLS && keepsUsualHeight(text)
  const filter = readAutoFilter(childOf(root, 'autoFilter'), options.patches)
  const hyperlinks = readHyperlinks(root, text, file.loadRelationships(path), sheet)
  const { count } = data
  const missingFormats = columns.flatMap((column) => (isLost(column) ? column.style! : []))
  const missingEnds = { ...data.missingEnds, formats: Math.max(data.missingEnds.formats, ...missingFormats) }
  const makesNoSense = isDoubtful || data.isDoubtful || holdsControl
  return { root, text, prefix, count, isMeasured, isDoubtful: makesNoSense, missingEnds, filter, hyperlinks }
}

const SHEET_DATA = new TextEncoder().encode('sheetData')

/** Reads up to the first row. */
function readHead(window: ByteWindow): {
  head: string
  prefix: string
  isEmpty: boolean
  /** Whether the tag has run over its end, and over the first row. */
  isDoubtful?: boolean
  tail?: string
} {
  for (;;) {
    const { bytes, position, end } = window
    for (
      let at = bytes.indexOf(SHEET_DATA[0]!, position);
      at >= 0 && at < end;
      at = bytes.indexOf(SHEET_DATA[0]!, at + 1)
    ) {
      if (!SHEET_DATA.every((byte, index) => bytes[at + index] === byte)) continue
      const start = bytes.lastIndexOf(60, at)
      const close = bytes.indexOf(62, at)
      if (close < 0 || close >= end) break
      const decoder = new TextDecoder()
      const prefix = decoder.decode(bytes.subarray(start + 1, at)).replace(/:$/, '')
      if (!/^[\w.-]*$/.test(prefix)) continue
      const head = withoutOtherEncoding(decoder.decode(bytes.subarray(position, start)))
      window.position = close + 1
      const isDoubtful = !/^(?:\s[^<]*)?\/?$/.test(decoder.decode(bytes.subarray(at + SHEET_DATA.length, close)))
      return { head, prefix, isEmpty: bytes[close - 1] === 47, isDoubtful }
    }
    if (window.more()) continue
    // A sheet without rows may leave the element out.
    const text = window.rest()
    const close = text.lastIndexOf('</')
    if (close < 0) throw new Error('the sheet is incomplete')
    return { head: text.slice(0, close), prefix: '', isEmpty: true, tail: text.slice(close) }
  }
}

/** The pieces as they are, or transcoded when the part is written in UTF-16. */
function* asUtf8(pieces: Iterable<Uint8Array>): Generator<Uint8Array, void> {
  let isFirst = true
  const wide: Uint8Array[] = []
  for (const piece of pieces) {
    if (isFirst && (piece[0] === 0xff || piece[0] === 0xfe || piece[0] === 0 || piece[1] === 0)) wide.push(piece)
    else if (wide.length) wide.push(piece)
    else yield piece
    isFirst = false
  }
  if (!wide.length) return
  const bytes = new Uint8Array(wide.reduce((length, piece) => length + piece.length, 0))
  let at = 0
  for (const piece of wide) {
    bytes.set(piece, at)
    at += piece.length
  }
  yield new TextEncoder().encode(decodeXmlBytes(bytes))
}

/** Tells of control characters, for which other programs refuse a sheet that is copied with them. */
function* watchControl(pieces: Iterable<Uint8Array>, tell: () => void): Generator<Uint8Array, void> {
  for (const piece of pieces) {
    for (let at = 0, { length } = piece; at < length; at++) {
      const byte = piece[at]!
      if (byte < 32 && byte !== 10 && byte !== 13 && byte !== 9) {
        tell()
        break
      }
    }
    yield piece
  }
}

/** So many cells at most take the link of one range. */
const MOST_LINKED_CELLS = 10_000

function readHyperlinks(
  root: XmlNode,
  text: string,
  relationships: readonly PackageRelationship[],
  sheet: Sheet,
): Map<CellHyperlink, string> {
  const links = new Map<CellHyperlink, string>()
  for (const node of childrenOf(childOf(root, 'hyperlinks'), 'hyperlink')) {
    const { ref = '', location, tooltip, display, 'r:id': id } = node.attributes
    const area = parseArea(ref)
    const target = relationships.find((one) => one.id === id)?.target
    if (!area) continue
    const link: CellHyperlink = {
      ...(target ? { target } : {}),
      ...(location ? { location } : {}),
      ...(tooltip ? { tooltip } : {}),
      ...(display ? { display } : {}),
    }
    links.set(link, text.slice(node.start, node.end))
    const isLarge = (area.bottom - area.top + 1) * (area.right - area.left + 1) > MOST_LINKED_CELLS
    const { bottom, right } = isLarge ? { bottom: area.top, right: area.left } : area
    for (let row = area.top; row <= bottom; row++) {
      for (let column = area.left; column <= right; column++) {
        sheet.cells.setExtras(row, column, { ...sheet.cells.extras(row, column), hyperlink: link })
      }
    }
  }
  return links
}
