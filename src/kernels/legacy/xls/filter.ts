/*
 * Turns a sheet's filter records into criteria by column and sorts out which hidden rows belong to
 * the filter. `read` gathers the criteria, and `finish` must come after the last record, because
 * criteria that can't be expressed receive their hidden rows only there. Without a filter info
 * record, `finish` ignores the gathered criteria and returns the hidden rows unchanged.
 */
import {
  type AutoFilter,
  type CellValue,
  type FilterCondition,
  type FilterCriteria,
  parseRangeAddress,
} from '@/spreadsheet/session/model'
import { type BiffRecord, R, RecordReader } from './record'
import { booleanOrError, packedNumber, type XlsGlobals } from './sheet'

/**
 * Indexed by the operator byte. Numbers without an entry are treated as 'equal' by `operand`.
 */
const OPERATORS: readonly (FilterCondition['operator'] | undefined)[] = [
  undefined,
  'lessThan',
  'equal',
  'lessThanOrEqual',
  'greaterThan',
  'notEqual',
  'greaterThanOrEqual',
]

interface Operand {
  readonly kind: number
  readonly operator: FilterCondition['operator']
  readonly value: CellValue
  /** Length of its text, which follows both operands. */
  readonly length: number
}

/** The criteria of a sheet's filter. */
export class XlsFilter {
  private readonly columns: Record<string, FilterCriteria> = {}
  private isOn = false

  constructor(private readonly globals: XlsGlobals) {}

  read({ type, data, joints }: BiffRecord): boolean {
    if (type === R.filterInfo) this.isOn = true
    else if (type === R.filter) this.column(new RecordReader(data, joints))
    else if (type === R.filterNewer) this.newer(new RecordReader(data, joints))
    else return false
    return true
  }

  /** Criteria that came later: colours, icons, periods, longer lists. The rows that they hide are known. */
  private newer(reader: RecordReader): void {
    reader.skip(12)
    // Criteria already read for the column are kept. The empty list is only a mark, which `finish`
    // replaces with the real rows.
    this.columns[reader.u16()] ??= { foreign: { hiddenRows: [] } }
    this.globals.warnings.add('Filters by colour or by lists of values can only be cleared')
  }

  private column(reader: RecordReader): void {
    const column = reader.u16()
    const flags = reader.u16()
    // The count lies above the lowest seven bits: 0x0530 asks for the top 10 items, not percent.
    if (flags & 16) {
      this.columns[column] = {
        top: {
          count: flags >> 7,
          ...(flags & 64 ? { percent: true } : {}),
          direction: flags & 32 ? 'top' : 'bottom',
        },
      }
      return
    }
    // Both operands are read before any text, because the texts follow the pair in the same order.
    const operands = [this.operand(reader), this.operand(reader)]
    const conditions: FilterCondition[] = []
    for (const { kind, operator, value, length } of operands) {
      if (kind === 12) this.columns[column] = { values: [], includeBlanks: true }
      else if (kind === 14) conditions.push({ operator: 'notEqual', value: '' })
      else if (kind === 6) conditions.push({ operator, value: reader.textOf(length, this.globals.links.coding) })
      else if (kind) conditions.push({ operator, value })
    }
    // A column that asks only for blanks has been stored in the loop already and stays so.
    if (!conditions.length) return
    const isList = conditions.length === 1 && conditions[0]!.operator === 'equal'
    const [only] = conditions
    // A text with marks stands for others. One with digits is how a number or a date looks, which only conditions compare.
    const isPattern = typeof only!.value === 'string' && /[*?\d]/.test(only!.value)
    // A single plain 'equal' becomes a list of one value. Two conditions are joined by 'or' if
    // either of the lowest two flags is set.
    this.columns[column] =
      isList && !isPattern
        ? { values: [only!.value] }
        : { conditions, ...(conditions.length > 1 ? { conjunction: flags & 3 ? 'or' : 'and' } : {}) }
  }

  private operand(reader: RecordReader): Operand {
    const kind = reader.u8()
    const operator = OPERATORS[reader.u8()] ?? 'equal'
    // Every operand takes eight bytes of content whatever its kind, so the next one starts in the
    // right place.
    const content = new RecordReader(reader.bytes(8))
    const value =
      kind === 2 ? packedNumber(content) : kind === 4 ? content.f64() : kind === 8 ? booleanOrError(content) : null
    return { kind, operator, value, length: kind === 6 ? content.data[4]! : 0 }
  }

  /** The filter, and the rows that are hidden without it. */
  finish(
    range: string,
    hiddenRows: readonly number[],
  ): { readonly autoFilter?: AutoFilter; readonly hiddenRows: readonly number[] } {
    if (!this.isOn) return { hiddenRows }
    const columns = Object.entries(this.columns)
    // A filter that is on without criteria hides nothing itself, so all hidden rows stay as they
    // are.
    if (!columns.length) return { autoFilter: { range, columns: {} }, hiddenRows }
    const { start, end } = parseRangeAddress(range)
    // The first row of the range holds the headings and is never filtered: for A1:A9 only rows 2
    // to 9 count.
    const isFiltered = (row: number) => row > start.row && row <= end.row
    const own = { foreign: { hiddenRows: hiddenRows.filter(isFiltered) } }
    return {
      autoFilter: {
        range,
        columns: Object.fromEntries(columns.map(([offset, one]) => [offset, one.foreign ? own : one])),
      },
      hiddenRows: hiddenRows.filter((row) => !isFiltered(row)),
    }
  }
}
