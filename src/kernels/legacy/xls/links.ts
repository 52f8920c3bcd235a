/*
 * Collects the sheets, names and other workbooks that a file lists, and answers the lookups by
 * number that formulas make. Records must be read in file order: a name or cached cell belongs to
 * the book read last, and cells also to the sheet chosen last. In version 8 a reference number
 * leads to a book and a span of its sheets; older formulas give the book themselves. Lookups that
 * find nothing give undefined, which the reader of formulas turns into #REF! for sheets and into a
 * failure for names.
 */
import type { CellValue, ExternalLink } from '@/spreadsheet/session/model'
import { columnIndexToName } from '@/spreadsheet/session/model'
import { ERRORS, type FormulaNames } from './formula'
import { RecordReader, type TextCoding } from './record'

/**
 * `names` and `values` are filled by the records that follow the one for the book, so each book
 * needs its own.
 */
interface Book {
  readonly kind: 'own' | 'functions' | 'external'
  readonly target: string
  readonly sheets: readonly string[]
  readonly names: string[]
  readonly values: Record<string, Record<string, CellValue>>
  /** Its place among the links that are kept, from 1. */
  readonly number: number
}

/** A name without quotes where formulas allow it. */
export function quoted(sheet: string): string {
  const isPlain = /^[A-Za-z_\u0080-\uffff][\w.\u0080-\uffff]*$/.test(sheet)
  // Names that could be read as a cell need quotes, in both styles of reference: "Q1", "R1C1" and
  // even "R" or "C" alone.
  const isCell = /^[A-Za-z]{1,3}\d+$/.test(sheet) || /^[rc]\d*(?:[rc]\d*)?$/i.test(sheet)
  return isPlain && !isCell ? sheet : `'${sheet.replaceAll("'", "''")}'`
}

/** The sheets, names and other workbooks that formulas refer to by number. */
export class XlsLinks implements FormulaNames {
  /** Names of all sheets in the file's order. */
  readonly sheetNames: string[] = []
  /**
   * Gaps stay as undefined, since formulas count by position.
   */
  readonly definedNames: (string | undefined)[] = []
  private readonly books: Book[] = []
  private readonly references: { readonly book: number; readonly first: number; readonly last: number }[] = []
  private cachedSheet = 0

  constructor(readonly coding: TextCoding) {}

  get externalLinks(): ExternalLink[] {
    // The number in the id is the one that formulas show in brackets, as in "[1]"; books of other
    // kinds aren't counted.
    return this.books
      .filter(({ kind }) => kind === 'external')
      .map(({ target, sheets, values, number }) => ({
        id: `link-${number}`,
        name: target.split(/[\\/]/).at(-1)!,
        target,
        sheetNames: sheets,
        cachedValues: values,
      }))
  }

  readBook(reader: RecordReader): void {
    const count = reader.u16()
    const length = reader.u16()
    const place = { names: [], values: {}, number: this.books.filter(({ kind }) => kind === 'external').length + 1 }
    // Two values in the place of the length are marks instead: one for this workbook, one for
    // add-in functions.
    if (length === 0x0401) this.books.push({ ...place, kind: 'own', target: '', sheets: [] })
    else if (length === 0x3a01) this.books.push({ ...place, kind: 'functions', target: '', sheets: [] })
    else {
      const target = plainPath(reader.formattedText(length).text)
      const sheets: string[] = []
      for (let index = 0; index < count && reader.left > 0; index++) sheets.push(reader.formattedText().text)
      this.books.push({ ...place, kind: 'external', target, sheets })
    }
  }

  /** In version 8 one record holds all references; before, each has its own. */
  readSheets(reader: RecordReader): void {
    if (this.coding.isUnicode) {
      // Each reference takes six bytes; a list that is cut off ends early without failing.
      for (let count = reader.u16(); count > 0 && reader.left >= 6; count--) {
        this.references.push({ book: reader.u16(), first: reader.i16(), last: reader.i16() })
      }
      return
    }
    const length = reader.u8()
    // One byte more than the length says, because the mark for the kind of book isn't counted in
    // it.
    const text = this.coding.decode(reader.bytes(Math.min(length + 1, reader.left)))
    const place = { names: [], values: {}, number: this.books.filter(({ kind }) => kind === 'external').length + 1 }
    if (text.startsWith('\u0002') || text.startsWith('\u0003'))
      this.books.push({ ...place, kind: 'own', target: text.slice(1), sheets: [] })
    else if (text.startsWith(':')) this.books.push({ ...place, kind: 'functions', target: '', sheets: [] })
    else {
      const [, target, sheet] = /^(.*?)(?:\[(.*)\])?$/s.exec(text) ?? []
      this.books.push({ ...place, kind: 'external', target: plainPath(target ?? text), sheets: sheet ? [sheet] : [] })
    }
  }

  readName(reader: RecordReader): void {
    reader.skip(6)
    // The order of reading gives a name its number, from 1.
    this.books.at(-1)?.names.push(reader.text(this.coding, true))
  }

  readCachedSheet(reader: RecordReader): void {
    reader.skip(2)
    this.cachedSheet = reader.left >= 2 ? reader.u16() : 0
  }

  readCachedCells(reader: RecordReader): void {
    const book = this.books.at(-1)
    // Cells for a sheet that the book doesn't list are ignored.
    const name = book?.sheets[this.cachedSheet]
    if (!book || name === undefined) return
    const last = reader.u8()
    const first = reader.u8()
    const row = reader.u16()
    // A sheet's cells are spread over many records, one row in each, so what is there already must
    // be kept.
    const values = (book.values[name] ??= {})
    for (let column = first; column <= last && reader.left > 0; column++) {
      const value = this.cachedValue(reader)
      // Blank cells are left out. Column 2 in row 4 is stored under "C5".
      if (value !== null) values[columnIndexToName(column) + (row + 1)] = value
    }
  }

  private cachedValue(reader: RecordReader): CellValue {
    switch (reader.u8()) {
      case 1:
        return reader.f64()
      case 2:
        return reader.text(this.coding, !this.coding.isUnicode)
      case 4:
        // All eight bytes are taken although one counts, so that the next value begins in the
        // right place.
        return reader.bytes(8)[0] === 1
      case 16:
        return ERRORS[reader.bytes(8)[0]!] ?? '#VALUE!'
      default:
        reader.skip(8)
        return null
    }
  }

  /** The place of the only sheet of this workbook that a number means. */
  ownSheet(number: number): number | undefined {
    const { book, first, last } = this.references[number] ?? {}
    return book !== undefined && this.books[book]?.kind === 'own' && first === last ? first : undefined
  }

  sheets(number: number): string | undefined {
    const reference = this.references[number]
    const book = reference && this.books[reference.book]
    if (!reference || !book) return undefined
    const { first, last } = reference
    return book.kind === 'own'
      ? this.span(this.sheetNames, first, last, '')
      : this.span(book.sheets, first, last, `[${book.number}]`)
  }

  olderSheets(book: number, first: number, last: number): string | undefined {
    // A negative number means this workbook. Positive ones count the books from 1, and each of
    // those has at most one sheet, so the span given isn't used for them.
    if (book < 0) return this.span(this.sheetNames, first, last, '')
    const external = this.books[book - 1]
    if (!external) return undefined
    if (external.kind === 'own') return external.target ? `${quoted(external.target)}!` : undefined
    return this.span(external.sheets, 0, 0, `[${external.number}]`)
  }

  private span(names: readonly string[], first: number, last: number, book: string): string | undefined {
    const [from, to] = [names[first], names[last]]
    // Covers sheets that were deleted as well, since a negative index finds no name.
    if (from === undefined || to === undefined) return undefined
    const text = first === last ? from : `${from}:${to}`
    const isPlain = quoted(from) === from && quoted(to) === to
    // One pair of quotes goes around the book and the whole span: '[1]Data'! or 'Jan 1:Mar 1'!.
    return isPlain && !book ? `${text}!` : `'${book}${text.replaceAll("'", "''")}'!`
  }

  name(number: number): string | undefined {
    return this.definedNames[number - 1]
  }

  externalName(sheets: number, number: number): string | undefined {
    // A missing reference becomes index -1, which finds no book.
    const book = this.coding.isUnicode
      ? this.books[this.references[sheets]?.book ?? -1]
      : this.books[Math.abs(sheets) - 1]
    if (!book) return undefined
    if (book.kind === 'own') return this.name(number)
    const name = book.names[number - 1]
    // An add-in function is called by its bare name; a name in another workbook gets its number,
    // as in "[2]!Rate".
    return book.kind === 'functions' || name === undefined ? name : `[${book.number}]!${name}`
  }
}

/* oxlint-disable no-control-regex -- the marks in paths are control characters */
/** Paths are kept in a form of their own: marks stand for drives and for what lies between folders. */
function plainPath(path: string): string {
  if (!path.startsWith('\u0001')) return path.replaceAll('\u0003', '/')
  return path
    .slice(1)
    .replace(/^\u0001@/, '//')
    .replace(/^\u0001(.)/, '$1:/')
    .replace(/^\u0002/, '/')
    .replaceAll('\u0004', '../')
    .replaceAll('\u0003', '/')
    .replace(/^\u0005(.*)/s, '$1')
}
