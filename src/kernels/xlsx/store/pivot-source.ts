import type { PivotColumn } from '@/spreadsheet/session/model'
import type { Scalar } from './value'

/**
 * The source of a pivot table as it stood when it was read. Two of them count as the same content when their marks are
 * equal; the values themselves aren't compared.
 */
export class PivotSource {
  readonly mark: string
  private readonly ownHeaders: readonly string[]
  private readonly ownColumns: readonly (readonly Scalar[])[]
  private readonly formats: readonly (string | undefined)[]

  constructor(
    headers: readonly string[],
    columns: readonly (readonly Scalar[])[],
    formats: readonly (string | undefined)[] = [],
  ) {
    this.ownHeaders = headers
    this.ownColumns = columns
    this.formats = formats
    let mark = 0
    for (const column of [headers, ...columns]) {
      for (const value of column) {
        const text = typeof value === 'string' ? value : String(value)
        for (let index = 0; index < text.length; index++) mark = (Math.imul(mark, 31) + text.charCodeAt(index)) | 0
        mark = Math.imul(mark ^ text.length, 0x9e3779b1)
      }
    }
    this.mark = `${columns.length} ${columns[0]?.length ?? 0} ${mark}`
  }

  get headers(): readonly string[] {
    return this.ownHeaders
  }

  /** By column, each with one value for every record. */
  get columns(): readonly (readonly Scalar[])[] {
    return this.ownColumns
  }

  /** The number format of a column's first value. */
  format(column: number): string | undefined {
    return this.formats[column]
  }

  get recordCount(): number {
    return this.ownColumns[0]?.length ?? 0
  }

  /** The position of a column: a text is a header in any letter case, else a position in digits. */
  position(column: PivotColumn): number | undefined {
    const headers = this.ownHeaders
    const find = (text: string) => {
      const wanted = text.trim().toLowerCase()
      const at = headers.findIndex((header) => header.trim().toLowerCase() === wanted)
      return at < 0 ? undefined : at
    }
    if (typeof column === 'string') {
      const found = find(column)
      if (found !== undefined || !/^\d+$/.test(column.trim())) return found
      return Number(column) < headers.length ? Number(column) : undefined
    }
    // Numbers beyond the last column are headers, such as years.
    return Number.isInteger(column) && column >= 0 && column < headers.length ? column : find(String(column))
  }

  /** How records name a column: by its header, unless that is empty, stands there twice or can't be listed. */
  name(position: number): PivotColumn {
    const header = this.ownHeaders[position] ?? ''
    const isPlain = header.trim() !== '' && !/[:,]/.test(header) && this.position(header) === position
    const isTwice = this.ownHeaders.some((other, at) => at !== position && other.toLowerCase() === header.toLowerCase())
    return isPlain && !isTwice ? header : position
  }
}
