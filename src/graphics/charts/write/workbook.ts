/*
 * Translates between formulas and stretches of cells, and writes values into workbooks.
 * `parseRange` and `levelRanges` turn a formula into ranges, and `formulaOf` and `formulaOfLevels`
 * turn them back. `changeWorkbook` takes such ranges with their values, edits the sheets of an
 * existing package in place, and then brings table headers and the calculation chain in line.
 * `createWorkbook` builds a new package with a single sheet instead.
 */
import {
  attributeText,
  createOfficePackage,
  type EditableElement,
  EditablePart,
  escapeXml10Text,
  newEditableElement,
  officeNamespace,
  OpenXmlPackage,
  PackageEditor,
  parseXmlElement,
  xmlChild,
  xmlChildren,
} from '@/ooxml'

/**
 * Null leaves a cell without content, whereas an empty string is still written as text.
 */
type CellValue = string | number | null

/** A stretch of cells in one row or column. */
export interface CellRange {
  readonly sheet: string
  /**
   * Column and row count from 1, as in cell references, and name the first cell of the stretch.
   */
  readonly column: number
  readonly row: number
  readonly count: number
  readonly isAcross: boolean
}

/**
 * A sheet name is required, either in quotes with inner quotes doubled, or plain. The anchors
 * refuse anything around the one area, such as a function or a list of areas.
 */
const FORMULA = /^(?:'((?:[^']|'')+)'|([^'!]+))!\$?([A-Z]{1,3})\$?(\d+)(?::\$?([A-Z]{1,3})\$?(\d+))?$/i

/**
 * Letters are digits from 1 to 26 in base 26, without a zero: "AB" gives 1 * 26 + 2 = 28.
 */
const columnNumber = (letters: string) =>
  [...letters.toUpperCase()].reduce((sum, letter) => sum * 26 + letter.charCodeAt(0) - 64, 0)

export function columnName(column: number): string {
  // One is taken off first because the letters have no zero. For 28 the rest is 27, which gives
  // "A" for the 1 in front and "B" for the remainder 1.
  const rest = column - 1
  return (rest >= 26 ? columnName(Math.floor(rest / 26)) : '') + String.fromCharCode(65 + (rest % 26))
}

function areaOf(formula: string | undefined) {
  const match = FORMULA.exec(formula?.trim() ?? '')
  if (!match) return undefined
  // A single cell has no second half, so it ends where it starts.
  const [, quoted, plain, column, row, lastColumn = column, lastRow = row] = match
  const [left, right] = [columnNumber(column!), columnNumber(lastColumn!)]
  return { sheet: quoted?.replaceAll("''", "'") ?? plain!, left, right, top: Number(row), bottom: Number(lastRow) }
}

/** The cells that a formula such as "Sheet1!$B$2:$B$5" names; nothing for areas and for anything that is worked out. */
export function parseRange(formula: string | undefined): CellRange | undefined {
  const area = areaOf(formula)
  if (!area) return undefined
  const { sheet, left, right, top, bottom } = area
  // An area such as B2:C5 is more than one row and more than one column, which a range can't hold.
  if (left !== right && top !== bottom) return undefined
  return {
    sheet,
    column: left,
    row: top,
    count: Math.max(right - left, bottom - top) + 1,
    isAcross: left !== right,
  }
}

export function formulaOf({ sheet, column, row, count, isAcross }: CellRange): string {
  // Names that don't start with a letter or underscore, or that hold spaces or other signs, need
  // quotes: O'Neil becomes 'O''Neil', which `areaOf` undoes.
  const name = /^[\p{L}_][\p{L}\d_.]*$/u.test(sheet) ? sheet : `'${sheet.replaceAll("'", "''")}'`
  const cell = (right: number, down: number) => `$${columnName(column + right)}$${row + down}`
  const last = count - 1
  // A count of 4 down from B2 gives $B$2:$B$5; a count of 1 gives the cell alone.
  return `${name}!${cell(0, 0)}${last > 0 ? `:${isAcross ? cell(last, 0) : cell(0, last)}` : ''}`
}

/** The cells of categories in several levels, from the names next to the values outwards. Nothing for other areas. */
export function levelRanges(formula: string | undefined, levels: number): readonly CellRange[] {
  const area = areaOf(formula)
  if (!area) return []
  const { sheet, left, right, top, bottom } = area
  const [columns, rows] = [right - left + 1, bottom - top + 1]
  // The side that is as long as the number of levels tells the direction. With 2 levels, A2:B5 is
  // read downwards, first column B and then column A. A square area, which fits both ways, is read
  // downwards too.
  const isAcross = columns !== levels
  if (isAcross && rows !== levels) return []
  return Array.from({ length: levels }, (_, level) => ({
    sheet,
    column: isAcross ? left : right - level,
    row: isAcross ? bottom - level : top,
    count: isAcross ? columns : rows,
    isAcross,
  }))
}

/** The formula of such levels. */
export function formulaOfLevels(ranges: readonly CellRange[]): string {
  // The outermost level comes last and holds the first corner, the innermost comes first and holds
  // the last one: B2:B5 and A2:A5 give A2:B5. The list must not be empty.
  const [start] = formulaOf(ranges.at(-1)!).split(':')
  return `${start}:${formulaOf(ranges[0]!).split(/[!:]/).at(-1)}`
}

export interface CellChange {
  readonly range: CellRange
  readonly values: readonly CellValue[]
}

const MAIN = officeNamespace('x')
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006'

/** A child found by its number; a missing one is made at its place. */
function numbered(
  parent: EditableElement,
  name: string,
  reference: string,
  numberOf: (reference: string) => number,
): EditableElement {
  const wanted = numberOf(reference)
  const { children } = parent
  // Relies on children in ascending order, and keeps it. With rows 1 and 3, asking for 2 stops at
  // 3 and inserts before it; when no number is as high, the new child goes to the end.
  const next = children.findIndex((child) => child.name === name && numberOf(child.attributes.r ?? '') >= wanted)
  const found = children[next]
  if (found && numberOf(found.attributes.r ?? '') === wanted) return found
  const made = newEditableElement(name, { r: reference })
  parent.setChildren(children.toSpliced(next < 0 ? children.length : next, 0, made))
  return made
}

function writeCell(cell: EditableElement, value: CellValue): void {
  const isText = typeof value === 'string'
  const text = isText ? newEditableElement('t', {}, [], value) : undefined
  const content = text ? [newEditableElement('is', {}, [text])] : []
  if (typeof value === 'number') content.push(newEditableElement('v', {}, [], String(value)))
  // Replacing all children also removes a formula the cell had. Text is kept inline, so the
  // workbook's shared strings needn't change. Only the type attribute is touched, and the others,
  // such as the style, stay.
  cell.set('t', isText ? 'inlineStr' : undefined).setChildren(content)
}

/** The workbook with other values in some cells; nothing when it lacks one of the sheets. */
export function changeWorkbook(bytes: Uint8Array, changes: readonly CellChange[]): Uint8Array | undefined {
  const file = new OpenXmlPackage(bytes)
  const editor = new PackageEditor(file, undefined)
  const book = file.mainPart
  const source = book === undefined ? undefined : file.load(book)
  if (book === undefined || source === undefined) return undefined
  const sheets = new Map(
    xmlChildren(xmlChild(parseXmlElement(source), 'sheets'), 'sheet').map(({ attributes }) => [
      attributes.name,
      attributes['r:id'],
    ]),
  )
  // Changes are grouped by sheet so that each sheet is parsed and written once. A missing sheet
  // ends the whole call before `finish`, so no half-changed workbook is returned.
  for (const name of new Set(changes.map(({ range }) => range.sheet))) {
    const list = changes.filter(({ range }) => range.sheet === name)
    const id = sheets.get(name)
    const path = file.loadRelationships(book).find((one) => one.id === id)?.partPath
    const text = path === undefined ? undefined : file.load(path)
    if (path === undefined || text === undefined) return undefined
    const sheet = new EditablePart(text)
    const data = sheet.root.child('sheetData')
    if (!data) return undefined
    const headers = new Map<string, string>()
    for (const { range, values } of list) {
      for (const [index, value] of values.entries()) {
        const row = range.row + (range.isAcross ? 0 : index)
        const reference = `${columnName(range.column + (range.isAcross ? index : 0))}${row}`
        const line = numbered(data, 'row', String(row), Number)
        // Columns are compared as numbers, since as text "AA" would come before "B".
        writeCell(
          numbered(line, 'c', reference, (one) => columnNumber(one.replace(/\d/g, ''))),
          value,
        )
        // Keeps what was written by cell reference, for tables whose header may be among these
        // cells. An emptied cell isn't noted, so its column keeps its name.
        if (value !== null) headers.set(reference, String(value))
      }
    }
    editor.write(path, sheet.write())
    renameColumns(file, editor, path, headers)
  }
  // It lists cells with formulas, of which some are gone now. Every program makes it anew.
  for (const [id, chain] of editor.relationshipsOf(book, 'calcChain')) {
    editor.unrelate(book, id)
    editor.remove(chain)
  }
  return editor.finish()
}

/** A table's columns are named like its first cells, or the workbook counts as damaged. */
function renameColumns(
  file: OpenXmlPackage,
  editor: PackageEditor,
  sheet: string,
  headers: ReadonlyMap<string, string>,
): void {
  for (const [, path] of editor.relationshipsOf(sheet, 'table')) {
    const table = new EditablePart(file.load(path) ?? '<table/>')
    const { ref = '', headerRowCount } = table.root.attributes
    const corner = /^([A-Z]+)(\d+)/.exec(ref)
    // Tables without a header row have no cells to follow.
    if (!corner || headerRowCount === '0') continue
    for (const [index, column] of (table.root.child('tableColumns')?.all('tableColumn') ?? []).entries()) {
      // The header cell is counted from the table's corner: in a table at B3:D9 the second column
      // is named by C3. Headers that weren't written this time keep their names.
      const name = headers.get(`${columnName(columnNumber(corner[1]!) + index)}${corner[2]}`)
      if (name !== undefined) column.set('name', name)
    }
    editor.write(path, table.write())
  }
}

/** A workbook with one sheet. */
export function createWorkbook(rows: readonly (readonly CellValue[])[], sheet = 'Sheet1'): Uint8Array<ArrayBuffer> {
  const cell = (value: CellValue, column: number, row: number) => {
    // A gap needs no cell of its own, because the cells after it carry their own references.
    if (value === null) return ''
    const reference = `${columnName(column + 1)}${row + 1}`
    return typeof value === 'number'
      ? `<c r="${reference}"><v>${value}</v></c>`
      : `<c r="${reference}" t="inlineStr"><is><t>${escapeXml10Text(value)}</t></is></c>`
  }
  const data = rows
    .map(
      (row, index) => `<row r="${index + 1}">${row.map((value, column) => cell(value, column, index)).join('')}</row>`,
    )
    .join('')
  const type = 'application/vnd.openxmlformats-officedocument.spreadsheetml'
  const sheets = `<sheets><sheet name="${attributeText(sheet)}" sheetId="1" r:id="rId1"/></sheets>`
  return createOfficePackage(
    {
      path: 'xl/workbook.xml',
      type: `${type}.sheet.main+xml`,
      text: `<workbook xmlns="${MAIN}" xmlns:r="${OFFICE}/relationships">${sheets}</workbook>`,
    },
    [
      {
        path: 'xl/worksheets/sheet1.xml',
        kind: 'worksheet',
        type: `${type}.worksheet+xml`,
        text: `<worksheet xmlns="${MAIN}"><sheetData>${data}</sheetData></worksheet>`,
      },
    ],
  )
}
