/** What a row has of its own. Records never change and are shared by all rows that have the same. */
export interface RowFormat {
  /** Points. */
  readonly height?: number
  /** Whether the height was set by hand; else it follows the content. */
  readonly customHeight?: boolean
  readonly hidden?: boolean
  /** Hidden by the filter, which `hidden` doesn't tell. */
  readonly filtered?: boolean
  /** Index of the format of the row's cells plus one. */
  readonly style?: number
  /** 1 to 7. */
  readonly outline?: number
  readonly collapsed?: boolean
  /** Attributes of the file's row that are only kept, as XML text. */
  readonly attributes?: string
}

/** What the columns from `first` to `last` have of their own. */
export interface ColumnFormat {
  readonly first: number
  readonly last: number
  /** Characters, as the file counts them. */
  readonly width?: number
  readonly customWidth?: boolean
  readonly hidden?: boolean
  readonly style?: number
  readonly outline?: number
  readonly collapsed?: boolean
  readonly attributes?: string
}

/** The different row formats of a workbook by number, from 1. */
export class RowFormatTable {
  private readonly formats: RowFormat[] = [{}]
  private readonly numbers = new Map<string, number>()

  /** The empty record for 0. */
  get(number: number): RowFormat {
    return this.formats[number]!
  }

  add(format: RowFormat): number {
    const { height, customHeight, hidden, filtered, style, outline, collapsed, attributes } = format
    const key = [height, customHeight, hidden, filtered, style, outline, collapsed, attributes].join('\t')
    if (key === '\t\t\t\t\t\t\t') return 0
    let number = this.numbers.get(key)
    if (number === undefined) this.numbers.set(key, (number = this.formats.push(format) - 1))
    return number
  }
}
