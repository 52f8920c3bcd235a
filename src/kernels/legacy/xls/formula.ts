/*
 * Turns the token bytes of a formula into its text. Tokens come operands first: each operand
 * pushes a piece of text on a stack, operators and functions pop theirs and push the joined text,
 * and exactly one piece must be left at the end. The contents of arrays are taken from a second
 * reader that moves on with each array token. Names and sheets are looked up by number through an
 * interface. What can't be said in text throws, and a formula kept at another cell throws its own
 * error class with that cell.
 */
import { columnIndexToName } from '@/spreadsheet/session/model'
import { FUNCTIONS, NAMED_FUNCTION } from './functions'
import { RecordReader, type TextCoding } from './record'

/** What formulas refer to by number. */
export interface FormulaNames {
  /**
   * Decides more than letters: `isUnicode` also picks the widths of columns in tokens, the place
   * of the relative flags and the number of rows.
   */
  readonly coding: TextCoding
  /** The text before "!" for a reference to other sheets, with the "!"; undefined when they are gone. */
  sheets(number: number): string | undefined
  /** The same for the older version, which names first and last sheet itself. */
  olderSheets(book: number, first: number, last: number): string | undefined
  name(number: number): string | undefined
  /** A name of another workbook, or of an add-in function. */
  externalName(sheets: number, number: number): string | undefined
}

/** The cell for which a formula is read: relative references count from it. */
export interface FormulaPlace {
  /**
   * Both count from 0, like the numbers in tokens; 1 is added to a row only when it is written
   * out.
   */
  readonly row: number
  readonly column: number
}

/** Another formula holds the text: that of a shared one, an array or a what-if table at that cell. */
export class SharedFormula extends Error {
  /**
   * Thrown as soon as such a token is read, so that a caller can find the real tokens by this cell
   * and read them for its own place.
   */
  constructor(
    readonly row: number,
    readonly column: number,
  ) {
    super('The formula stands elsewhere')
  }
}

/**
 * Operators that take two operands. The space stands for the intersection of ranges, the comma for
 * their union.
 */
const OPERATORS: Readonly<Record<number, string>> = {
  0x03: '+',
  0x04: '-',
  0x05: '*',
  0x06: '/',
  0x07: '^',
  0x08: '&',
  0x09: '<',
  0x0a: '<=',
  0x0b: '=',
  0x0c: '>=',
  0x0d: '>',
  0x0e: '<>',
  0x0f: ' ',
  0x10: ',',
  0x11: ':',
}

/**
 * Also used for cached values of other workbooks. Both places turn a code that isn't listed into
 * #VALUE!.
 */
export const ERRORS: Readonly<Record<number, string>> = {
  0x00: '#NULL!',
  0x07: '#DIV/0!',
  0x0f: '#VALUE!',
  0x17: '#REF!',
  0x1d: '#NAME?',
  0x24: '#NUM!',
  0x2a: '#N/A',
}

/**
 * The text of a formula from its tokens, without "=". `extra` is what follows the tokens: the contents of arrays. Fails
 * for what can't be said in text.
 */
export function formulaText(tokens: Uint8Array, extra: Uint8Array, place: FormulaPlace, names: FormulaNames): string {
  return new Tokens(tokens, extra, place, names).text()
}

class Tokens {
  private readonly reader: RecordReader
  private readonly extra: RecordReader
  /**
   * Finished pieces of text. No parentheses are added for precedence, as they have a token of
   * their own: A1, B1, +, ( ), 2, * gives "(A1+B1)*2".
   */
  private readonly stack: string[] = []

  constructor(
    tokens: Uint8Array,
    extra: Uint8Array,
    private readonly place: FormulaPlace,
    private readonly names: FormulaNames,
  ) {
    this.reader = new RecordReader(tokens)
    this.extra = new RecordReader(extra)
  }

  text(): string {
    while (this.reader.left > 0) this.token()
    // No piece means there were no tokens that yield text; several mean that an operator or
    // function to join them is lacking.
    if (this.stack.length !== 1) throw new Error('The formula is incomplete')
    return this.stack[0]!
  }

  private pop(): string {
    const part = this.stack.pop()
    // Compared with undefined because an empty piece is valid: it stands for an argument left out.
    if (part === undefined) throw new Error('The formula is incomplete')
    return part
  }

  private token(): void {
    const { reader, stack, names } = this
    const isNewer = names.coding.isUnicode
    const code = reader.u8()
    // From 0x20 on, the higher bits only tell variants of the same token apart, so they are folded
    // away: 0x24, 0x44 and 0x64 all become 0x24.
    const kind = code >= 0x20 ? 0x20 | (code & 0x1f) : code
    const operator = OPERATORS[kind]
    if (operator !== undefined) {
      // The right operand was pushed last and must come off first: with "5" and "3" on the stack,
      // minus gives "5-3".
      const right = this.pop()
      stack.push(this.pop() + operator + right)
      return
    }
    switch (kind) {
      case 0x01:
      case 0x02: {
        const row = reader.u16()
        throw new SharedFormula(row, isNewer ? reader.u16() : reader.u8())
      }
      case 0x12:
      case 0x13:
        stack.push((kind === 0x12 ? '+' : '-') + this.pop())
        return
      case 0x14:
        stack.push(`${this.pop()}%`)
        return
      case 0x15:
        stack.push(`(${this.pop()})`)
        return
      case 0x16:
        // Keeps the place of an omitted argument, so that IF(A1,,2) doesn't lose a comma.
        stack.push('')
        return
      case 0x17:
        stack.push(`"${reader.text(names.coding, true).replaceAll('"', '""')}"`)
        return
      case 0x19:
        return this.attribute()
      case 0x1c:
        stack.push(ERRORS[reader.u8()] ?? '#VALUE!')
        return
      case 0x1d:
        stack.push(reader.u8() ? 'TRUE' : 'FALSE')
        return
      case 0x1e:
        stack.push(String(reader.u16()))
        return
      case 0x1f:
        stack.push(numberText(reader.f64()))
        return
      case 0x20:
        // The token itself holds only filler here; the items are read from `extra`.
        reader.skip(7)
        stack.push(this.arrayText())
        return
      case 0x21: {
        const number = reader.u16()
        const { name, count } = FUNCTIONS.get(number) ?? {}
        // A function without a fixed count can't be called by this token, since nothing would say
        // how many pieces to pop.
        if (name === undefined || count === undefined) throw new Error(`Unknown function ${number}`)
        return this.call(name, count)
      }
      case 0x22:
        return this.callWithCount()
      case 0x23: {
        const number = reader.u16()
        // Unused bytes must still be passed over, or the next token would be read from the middle
        // of this one.
        reader.skip(isNewer ? 2 : 12)
        stack.push(this.named(names.name(number)))
        return
      }
      case 0x24:
        stack.push(this.cell(false))
        return
      case 0x25:
        stack.push(this.area(false))
        return
      case 0x26:
      case 0x27:
      case 0x28:
        // Pushes nothing: the tokens that follow are read as usual and yield the text.
        reader.skip(6)
        return
      case 0x29:
      case 0x2e:
      case 0x2f:
        reader.skip(2)
        return
      case 0x2a:
        // As many bytes as a live reference has: two for the row, then two or, in older files, one
        // for the column.
        reader.skip(isNewer ? 4 : 3)
        stack.push('#REF!')
        return
      case 0x2b:
        reader.skip(isNewer ? 8 : 6)
        stack.push('#REF!')
        return
      case 0x2c:
        stack.push(this.cell(true))
        return
      case 0x2d:
        stack.push(this.area(true))
        return
      case 0x39:
        return this.externalName()
      case 0x3a:
      case 0x3b:
      case 0x3c:
      case 0x3d: {
        // The sheets stand before the reference in the bytes, so they are read first. The
        // reference is read even when the result is #REF!, to bring the reader to the next token.
        const sheets = this.sheets()
        const isCell = kind === 0x3a || kind === 0x3c
        const reference = isCell ? this.cell(false) : this.area(false)
        stack.push(sheets === undefined || kind >= 0x3c ? '#REF!' : sheets + reference)
        return
      }
      default:
        throw new Error(`Unknown token ${code}`)
    }
  }

  private named(name: string | undefined): string {
    if (name === undefined) throw new Error('Unknown name')
    return name
  }

  /** Hints for calculation and white space; only sums and choices mean something. */
  private attribute(): void {
    const { reader } = this
    const flags = reader.u8()
    const data = reader.u16()
    // A table of jumps follows, with one more entry of two bytes than `data` says: 3 means 8
    // bytes. It has to be skipped, as its bytes aren't tokens.
    if (flags & 0x04) reader.skip((data + 1) * 2)
    else if (flags & 0x10) this.call('SUM', 1)
  }

  private call(name: string, count: number): void {
    // Arguments come off the stack last one first, hence the reversal. A count of 0 pops nothing
    // and gives "PI()".
    const values = Array.from({ length: count }, () => this.pop()).reverse()
    this.stack.push(`${name}(${values.join(',')})`)
  }

  private callWithCount(): void {
    const count = this.reader.u8() & 0x7f
    const number = this.reader.u16() & 0x7fff
    if (number !== NAMED_FUNCTION) {
      const known = FUNCTIONS.get(number)
      if (!known) throw new Error(`Unknown function ${number}`)
      return this.call(known.name, count)
    }
    // The name was pushed before the arguments and is included in the count: with 3, two arguments
    // are popped and then the name. Prefixes for newer functions are dropped, so "_xlfn.CONCAT"
    // becomes "CONCAT".
    const values = Array.from({ length: count - 1 }, () => this.pop()).reverse()
    const name = this.pop().replace(/^_xlfn\.(?:_xlws\.)?/i, '')
    this.stack.push(`${name}(${values.join(',')})`)
  }

  private externalName(): void {
    const { reader, names } = this
    if (names.coding.isUnicode) {
      const sheets = reader.u16()
      const number = reader.u16()
      reader.skip(2)
      this.stack.push(this.named(names.externalName(sheets, number)))
      return
    }
    // Signed in older files; the lookup has to cope with negative numbers.
    const sheets = reader.i16()
    reader.skip(8)
    const number = reader.u16()
    reader.skip(12)
    this.stack.push(this.named(names.externalName(sheets, number)))
  }

  private sheets(): string | undefined {
    const { reader, names } = this
    if (names.coding.isUnicode) return names.sheets(reader.u16())
    const book = reader.i16()
    reader.skip(8)
    return names.olderSheets(book, reader.u16(), reader.u16())
  }

  private cell(isOffset: boolean): string {
    const { reader } = this
    const row = reader.u16()
    const column = this.names.coding.isUnicode ? reader.u16() : reader.u8()
    return this.cellText(row, column, isOffset)
  }

  private area(isOffset: boolean): string {
    const { reader } = this
    const isNewer = this.names.coding.isUnicode
    // Both rows stand before both columns, so the order of these reads matters.
    const rows = [reader.u16(), reader.u16()] as const
    const columns = isNewer ? ([reader.u16(), reader.u16()] as const) : ([reader.u8(), reader.u8()] as const)
    const lastRow = isNewer ? 0xffff : 0x3fff
    const [top, bottom] = isNewer ? rows : [rows[0] & 0x3fff, rows[1] & 0x3fff]
    const [left, right] = [columns[0] & 0xff, columns[1] & 0xff]
    // Rows 0 to the last mean whole columns, written "A:C". Offsets are left out because their
    // numbers are distances, not places. A whole sheet passes this test first and becomes "A:IV".
    if (!isOffset && top === 0 && bottom === lastRow) {
      return `${this.columnText(rows[0], columns[0], left)}:${this.columnText(rows[1], columns[1], right)}`
    }
    if (!isOffset && left === 0 && right === 255) {
      // Whole rows, written "1:3", with a "$" for each end that is absolute.
      const line = (row: number, column: number, index: number) =>
        (this.isRelative(row, column).row ? '' : '$') + (index + 1)
      return `${line(rows[0], columns[0], top)}:${line(rows[1], columns[1], bottom)}`
    }
    return `${this.cellText(rows[0], columns[0], isOffset)}:${this.cellText(rows[1], columns[1], isOffset)}`
  }

  /** The flags stand with the column, or in older files with the row. */
  private isRelative(row: number, column: number): { readonly row: boolean; readonly column: boolean } {
    // A set bit means relative, without "$". In a newer file, row 4 with the column word 0x4002
    // gives "C$5".
    const flags = this.names.coding.isUnicode ? column : row
    return { row: (flags & 0x8000) !== 0, column: (flags & 0x4000) !== 0 }
  }

  private columnText(row: number, column: number, index: number): string {
    return (this.isRelative(row, column).column ? '' : '$') + columnIndexToName(index)
  }

  private cellText(rowWord: number, columnWord: number, isOffset: boolean): string {
    const relative = this.isRelative(rowWord, columnWord)
    const isNewer = this.names.coding.isUnicode
    let row = isNewer ? rowWord : rowWord & 0x3fff
    let column = columnWord & 0xff
    const rows = isNewer ? 0x10000 : 0x4000
    // Wraps around the sheet, which is how negative distances are kept: from row 10, 0xffff leads
    // to (10 + 65535) % 65536 = 9, one row up. Absolute parts are left as they are.
    if (isOffset && relative.row) row = (this.place.row + row) % rows
    if (isOffset && relative.column) column = (this.place.column + column) & 0xff
    return `${relative.column ? '' : '$'}${columnIndexToName(column)}${relative.row ? '' : '$'}${row + 1}`
  }

  /** Arrays stand behind all tokens, in the order of their tokens. */
  private arrayText(): string {
    const { extra, names } = this
    const isNewer = names.coding.isUnicode
    // Newer files store both sizes less one. Older ones store them as they are, with 0 for 256
    // columns, which don't fit a byte.
    const columns = isNewer ? extra.u8() + 1 : extra.u8() || 256
    const rows = isNewer ? extra.u16() + 1 : extra.u16()
    const lines: string[] = []
    for (let row = 0; row < rows; row++) {
      const line: string[] = []
      // Items come row by row: commas part the columns and semicolons the rows, as in {1,2;3,4}.
      for (let column = 0; column < columns; column++) line.push(this.arrayItem())
      lines.push(line.join(','))
    }
    return `{${lines.join(';')}}`
  }

  private arrayItem(): string {
    const { extra, names } = this
    switch (extra.u8()) {
      case 0x01:
        return numberText(extra.f64())
      case 0x02:
        return `"${extra.text(names.coding, !names.coding.isUnicode).replaceAll('"', '""')}"`
      case 0x04: {
        const value = extra.u8()
        // Items other than texts take eight bytes after their kind, however few are used.
        extra.skip(7)
        return value ? 'TRUE' : 'FALSE'
      }
      case 0x10: {
        const value = extra.u8()
        extra.skip(7)
        return ERRORS[value] ?? '#VALUE!'
      }
      default:
        extra.skip(8)
        return '""'
    }
  }
}

/** All digits, in the form that formulas take. */
function numberText(value: number): string {
  // JavaScript gives the shortest digits that lead back to the same number; only the exponent
  // changes, from "1e-7" to "1E-7".
  return String(value).replace('e+', 'E+').replace('e-', 'E-')
}
