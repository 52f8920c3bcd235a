import type { NameRecord, Sheet, SheetTable, Workbook } from '../../store'

export interface PlacedTable {
  readonly table: SheetTable
  readonly sheet: number
}

/** Sheets, names and tables of a workbook by what formulas call them, in any letter case. */
export class WorkbookNames {
  private readonly sheetKeys = new Map<string, number>()
  private readonly names = new Map<string, NameRecord>()
  private readonly tables = new Map<string, PlacedTable>()

  constructor(readonly workbook: Workbook) {
    const { sheets, names } = workbook.content
    for (const sheet of sheets) {
      this.sheetKeys.set(sheet.name.toLowerCase(), sheet.key)
      for (const table of sheet.tables) this.tables.set(table.name.toLowerCase(), { table, sheet: sheet.key })
    }
    for (const name of names) this.names.set(nameKey(name.name, name.sheet), name)
  }

  sheetKey(name: string): number | undefined {
    return this.sheetKeys.get(name.toLowerCase())
  }

  /** The sheets from one to another in the order of their tabs. */
  sheetSpan(first: string, last: string): readonly Sheet[] {
    const { sheets } = this.workbook.content
    const [from, to] = [first, last].map((name) => sheets.findIndex((sheet) => sheet.key === this.sheetKey(name)))
    return from! < 0 || to! < 0 ? [] : sheets.slice(Math.min(from!, to!), Math.max(from!, to!) + 1)
  }

  /** A name as formulas on a sheet see it: that of the sheet, of the workbook, or a table's for its data. */
  name(name: string, sheet: number): NameRecord | undefined {
    const defined = this.names.get(nameKey(name, sheet)) ?? this.names.get(nameKey(name))
    const table = defined ? undefined : this.table(name)?.table.name
    return table === undefined ? defined : { name: table, source: `${table}[]` }
  }

  table(name: string): PlacedTable | undefined {
    return this.tables.get(name.toLowerCase())
  }

  /** The table that a cell lies in. */
  tableAt(sheet: number, row: number, column: number): PlacedTable | undefined {
    const table = this.workbook
      .sheet(sheet)
      ?.tables.find(({ area }) => row >= area.top && row <= area.bottom && column >= area.left && column <= area.right)
    return table && { table, sheet }
  }
}

const nameKey = (name: string, sheet?: number) => `${sheet ?? ''}!${name.toLowerCase()}`
