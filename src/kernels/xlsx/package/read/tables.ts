/*
 * Parses the XML of one table part into the table itself and the filter that lies on it, kept
 * apart because the caller applies filters to the sheet later. The differential formats passed in
 * go straight to the filter reader.
 */
import type { CellStyle, TableStyle } from '@/spreadsheet/session/model'
import type { SheetTable } from '../../store'
import { type FileFilter, readAutoFilter } from './auto-filter'
import { parseArea } from '../references'
import { childOf, childrenOf, isOn, numberOf, parseXmlTree } from '../xml-tree'

export interface TableReading {
  readonly table: SheetTable
  readonly filter: FileFilter | undefined
}

/** Reads a table part; undefined when its range is none. */
export function readTable(source: string, patches: readonly CellStyle[]): TableReading | undefined {
  const root = parseXmlTree(source)
  // `displayName` falls back on `name`, then on the id, as in Table3.
  const {
    id = '0',
    name,
    displayName = name ?? `Table${id}`,
    ref = '',
    headerRowCount,
    totalsRowCount,
  } = root.attributes
  const area = parseArea(ref)
  if (!area) return undefined
  // Header codes are four hexadecimal digits: `Unit_x000a_price` gets a line feed between its
  // words. A totals function of "none" is treated like a missing one.
  const columns = childrenOf(childOf(root, 'tableColumns'), 'tableColumn').map((column) => {
    const { name: header = '', totalsRowFunction, totalsRowLabel } = column.attributes
    const calculated = childOf(column, 'calculatedColumnFormula')?.text
    return {
      // Line breaks in headers stand as character codes.
      name: header.replace(/_x([0-9a-fA-F]{4})_/g, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16))),
      ...(totalsRowFunction && totalsRowFunction !== 'none' ? { totalsFunction: totalsRowFunction } : {}),
      ...(totalsRowLabel ? { totalsLabel: totalsRowLabel } : {}),
      ...(calculated ? { calculatedFormula: calculated } : {}),
    }
  })
  const info = childOf(root, 'tableStyleInfo')?.attributes
  // Without style information the name is absent and the stripes and highlights are off.
  const style: TableStyle = {
    ...(info?.name ? { name: info.name } : {}),
    showRowStripes: isOn(info?.showRowStripes),
    showColumnStripes: isOn(info?.showColumnStripes),
    showFirstColumn: isOn(info?.showFirstColumn),
    showLastColumn: isOn(info?.showLastColumn),
  }
  // A header count of 0 is kept; only a missing one becomes 1. A table without a filter element
  // hides its filter.
  return {
    table: {
      id: `table-${id}`,
      name: displayName,
      area,
      headerRows: numberOf(headerRowCount) ?? 1,
      totalsRows: numberOf(totalsRowCount) ?? 0,
      columns,
      style,
      ...(childOf(root, 'autoFilter') ? {} : { hidesFilter: true }),
    },
    filter: readAutoFilter(childOf(root, 'autoFilter'), patches),
  }
}
