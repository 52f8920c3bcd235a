/*
 * Answers the text functions of formulas: searching, cutting, joining, splitting, formatting, and
 * turning characters into codes and back. The table at the end binds each name to a small
 * function; those that need cells, the locale or conversions get the evaluation `e` as well.
 * Places in formulas count from 1 and are turned into indexes from 0 inside. Bad arguments give a
 * cell error, either returned or thrown from helpers such as `count`.
 */
import { hundredth } from '@/spreadsheet/session/model'
import { formatSpreadsheetValue, neutralFormatCode } from '@/text/numbers'
import { narrow, widen } from '@/text/scripts'
import { CellError, type Scalar } from '../../store'
import { type Evaluation, Matrix, NOT_AVAILABLE, Reference, type Value, VALUE_ERROR } from '../value'
import { hasWildcards, wildcardPattern } from './criterion'
import { type FunctionTable, inCell, plain } from './definition'
import { roundTo } from './rounding'

/** Texts of all values, cells one by one. */
function textsOf(e: Evaluation, values: readonly Value[]): string[] {
  return values.flatMap((value) => {
    if (value instanceof Reference) {
      // Only the part that `e.used` gives is read, so a reference to whole columns doesn't yield a
      // text for each of its rows.
      const read = value.areas.flatMap((area) => e.matrix(e.used(area)).values)
      return read.map((one) => e.text(one))
    }
    return value instanceof Matrix ? value.values.map((one) => e.text(one)) : [e.text(value)]
  })
}

/**
 * Turns a length given by a formula into an integer. The sign is tested before cutting, so -0.5 is
 * an error and not 0, while 2.9 gives 2.
 */
function count(value: number): number {
  if (value < 0) throw VALUE_ERROR
  return Math.trunc(value)
}

function find(text: string, inside: string, start: number): number | CellError {
  const from = Math.trunc(start) - 1
  // The start may lie just behind the last character, where an empty text is still found: in "abc"
  // from 4 the result is 4.
  if (from < 0 || from > inside.length) return VALUE_ERROR
  const place = inside.indexOf(text, from)
  return place < 0 ? VALUE_ERROR : place + 1
}

function search(text: string, inside: string, start: number): number | CellError {
  // Without wildcards, ignoring case comes down to comparing both texts in lower case.
  if (!hasWildcards(text)) return find(text.toLowerCase(), inside.toLowerCase(), start)
  const from = Math.trunc(start) - 1
  if (from < 0 || from > inside.length) return VALUE_ERROR
  const found = wildcardPattern(text, false).exec(inside.slice(from))
  // The match counts from the cut, so the start is added back: "b?d" in "abcbcd" from 3 is found
  // at index 1 of "cbcd", which is place 4.
  return found ? from + found.index + 1 : VALUE_ERROR
}

function substitute(text: string, old: string, next: string, which?: number): string | CellError {
  if (!old) return text
  // Passing a function keeps signs such as "$&" in the new text as they are; in a plain
  // replacement string they would have a meaning.
  if (which === undefined) return text.replaceAll(old, () => next)
  if (which < 1) return VALUE_ERROR
  let at = -1
  for (let i = 0; i < Math.trunc(which); i++) {
    // The search goes on one character behind the last start, so appearances may overlap: in "aaa"
    // the second "aa" starts at index 1.
    at = text.indexOf(old, at + 1)
    // With fewer appearances than asked for, the text stays as it is.
    if (at < 0) return text
  }
  return text.slice(0, at) + next + text.slice(at + old.length)
}

/**
 * Runs of spaces shrink to one first, so removing a single space at each end is then enough. Tabs,
 * line breaks and no-break spaces stay.
 */
const trim = (text: string) => text.replace(/ +/g, ' ').replace(/^ | $/g, '')

/** A capital for each letter that follows none: "O'Hara", "76Budget". */
const proper = (text: string, language: string) =>
  text
    .toLocaleLowerCase(language)
    .replace(
      /(^|[^\p{L}\p{M}])(\p{L})/gu,
      (_, before: string, letter: string) => before + letter.toLocaleUpperCase(language),
    )

/** Turkish has capitals of its own for "i" and "ı"; those of all others are the same everywhere. */
const lettersOf = ({ workbook }: Evaluation) => /^(?:tr|az)\b/.exec(workbook.content.locale.locale)?.[0] ?? 'en'

function join(e: Evaluation, separators: Value, skipsEmpty: boolean, ...values: Value[]): string | CellError {
  // Several separators take turns: "-" and "/" join a, b, c, d as "a-b/c-d".
  const between = textsOf(e, [separators])
  // Empty texts go before the joining, so they use up no separator.
  const texts = textsOf(e, values).filter((text) => !skipsEmpty || text !== '')
  const joined = texts.reduce(
    (all, text, index) => (index === 0 ? text : all + between[(index - 1) % between.length]! + text),
    '',
  )
  // 32,767 characters are the most a cell can hold.
  return joined.length > 32_767 ? VALUE_ERROR : joined
}

/** The place of a delimiter's nth appearance, from the end when below 0, and its length. */
function findDelimiter(
  e: Evaluation,
  text: string,
  delimiters: Value,
  instance: number,
  ignoresCase: boolean,
  countsEnd: boolean,
): { readonly at: number; readonly length: number } | undefined {
  // Delimiters are written by the user and must match literally, so "." may not mean any
  // character.
  const escape = (one: string) => one.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
  const list = textsOf(e, [delimiters])
  // An empty delimiter is found at once at the end where the search begins, whatever the number
  // asked for.
  if (list.includes('')) return instance > 0 ? { at: 0, length: 0 } : { at: text.length, length: 0 }
  // Where several delimiters match at the same place, the earlier in the list wins: "-" before
  // "--" finds two single dashes.
  const pattern = new RegExp(list.map(escape).join('|'), ignoresCase ? 'gi' : 'g')
  const found = Array.from(text.matchAll(pattern), (match) => ({ at: match.index, length: match[0].length }))
  // Lets the far end of the text act as one more delimiter: in "a-b" the second "-" is then at 3,
  // and the text before it is the whole "a-b".
  if (countsEnd) {
    if (instance > 0) found.push({ at: text.length, length: 0 })
    else found.unshift({ at: 0, length: 0 })
  }
  // -1 picks the last appearance. Beyond either end of the list the result is undefined, which
  // callers take as not found.
  return instance > 0 ? found[instance - 1] : found[found.length + instance]
}

/**
 * Makes TEXTBEFORE and TEXTAFTER, which differ only in the side of the delimiter that they keep.
 */
const beside = (side: 'before' | 'after') =>
  inCell(
    'sr|nbbx',
    (e, text: string, delimiters: Value, instance = 1, ignoresCase = false, countsEnd = false, otherwise?: Scalar) => {
      if (instance === 0) return VALUE_ERROR
      const found = findDelimiter(e, text, delimiters, Math.trunc(instance), ignoresCase, countsEnd)
      // Without a fallback value a missing delimiter gives #N/A.
      if (!found) return otherwise ?? NOT_AVAILABLE
      return side === 'before' ? text.slice(0, found.at) : text.slice(found.at + found.length)
    },
  )

function split(
  e: Evaluation,
  text: string,
  columns: Value,
  rows?: Value | null,
  skipsEmpty = false,
  ignoresCase = false,
  padding?: Scalar,
): Value {
  // Cuts one text at each delimiter; with no delimiter given the text stays in one piece, so a
  // split into columns alone has a single row.
  const parts = (whole: string, delimiters: Value | null | undefined) => {
    if (delimiters === null || delimiters === undefined) return [whole]
    // Checked before the loop, since an empty delimiter would be found without moving forward.
    if (textsOf(e, [delimiters]).includes('')) throw VALUE_ERROR
    const found: string[] = []
    let rest = whole
    for (;;) {
      const next = findDelimiter(e, rest, delimiters, 1, ignoresCase, false)
      if (!next || next.length === 0) break
      found.push(rest.slice(0, next.at))
      rest = rest.slice(next.at + next.length)
    }
    // What follows the last delimiter is a part too, even when it is empty.
    const all = [...found, rest]
    return skipsEmpty ? all.filter((one) => one !== '') : all
  }
  // Rows are cut first and columns within each row: "a,b;c" with "," and ";" gives a, b above c.
  const table = parts(text, rows).map((row) => parts(row, columns))
  const width = Math.max(...table.map((row) => row.length))
  // Rows shorter than the widest are filled up, with #N/A when no padding is given.
  return Matrix.fill(table.length, width, (row, column) => table[row]![column] ?? padding ?? NOT_AVAILABLE)
}

/**
 * The characters of Windows-1252 for the codes 0x80 to 0x9F, where it differs from Unicode. Each
 * stands at its code less 0x80, so the control characters must stay to hold the places of those
 * after them.
 */
const CODE_PAGE = '€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008dŽ\u008f\u0090‘’“”•–—˜™š›œ\u009džŸ'

function characterOf(code: number): string | CellError {
  const whole = Math.trunc(code)
  if (whole < 1 || whole > 255) return VALUE_ERROR
  // Outside that range the code is the same as in Unicode: 128 gives "€" and 65 gives "A".
  return whole >= 0x80 && whole <= 0x9f ? CODE_PAGE[whole - 0x80]! : String.fromCharCode(whole)
}

/**
 * Looks at the first character only. "€" is at index 0 and gives 128; a character that the code
 * page lacks gives 63, the code of "?".
 */
function codeOf(text: string): number | CellError {
  if (!text) return VALUE_ERROR
  const special = CODE_PAGE.indexOf(text[0]!)
  const code = text.charCodeAt(0)
  return special >= 0 ? special + 0x80 : code < 256 ? code : 63
}

/**
 * Negative decimals round to the left of the point and show no decimals: 1234.567 with -2 is
 * rounded to 1200 and formatted with "#,##0".
 */
function fixed(e: Evaluation, value: number, decimals = 2, withoutGroups = false): string {
  const places = Math.trunc(decimals)
  const code = `${withoutGroups ? '0' : '#,##0'}${places > 0 ? `.${'0'.repeat(places)}` : ''}`
  return formatSpreadsheetValue(roundTo(value, places), code, e.workbook.content.locale).text
}

/** A value as it would be typed in a formula. */
function literal(e: Evaluation, value: Scalar, isStrict: boolean): string {
  // The strict form doubles the quotes inside a text, as a formula needs it; the other leaves the
  // text bare.
  if (typeof value === 'string') return isStrict ? `"${value.replaceAll('"', '""')}"` : value
  return value instanceof CellError ? value.text : e.text(value)
}

function arrayText(e: Evaluation, list: Value, format = 0): Value {
  if (format !== 0 && format !== 1) return VALUE_ERROR
  const { rows, columns, values } = e.table(list)
  const texts = values.map((value) => literal(e, value, format === 1))
  if (format === 0) return texts.join(', ')
  // `values` holds the rows one after another, so each line is a slice as long as there are
  // columns. The strict form of two rows reads {1,"a";2,"b"}.
  const lines = Array.from({ length: rows }, (_, row) => texts.slice(row * columns, (row + 1) * columns).join(','))
  return `{${lines.join(';')}}`
}

function numberValue(text: string, decimal = '.', group = ','): number | CellError {
  // Only the first character of each separator is used.
  const [point, comma] = [decimal[0] ?? '.', group[0] ?? ',']
  // Groups must go before the decimal sign becomes a point: with "," as decimal and "." as group,
  // "1.234,5" becomes "1234,5" and then 1234.5.
  const plainText = text.replace(/\s+/g, '').replaceAll(comma, '')
  const percents = /%*$/.exec(plainText)![0].length
  const digits = plainText.slice(0, plainText.length - percents).replace(point, '.')
  // Blank text counts as 0, but percent signs without a number are an error.
  if (!digits) return percents ? VALUE_ERROR : 0
  // Parentheses mean a negative number, so "(12)" is -12; a sign inside them isn't accepted.
  const isInParentheses = /^\([^()+-]+\)$/.test(digits)
  const value = isInParentheses ? 0 - Number(digits.slice(1, -1)) : Number(digits)
  if (Number.isNaN(value)) return VALUE_ERROR
  // Each percent sign divides by 100 once more; `hundredth` takes the last of these divisions.
  return percents ? hundredth(value / 100 ** (percents - 1)) : value
}

/** Characters that take two bytes in East Asian settings count twice for the "B" functions. */
const isWide = (letter: string) => /[^\0-\xff\uff61-\uff9f]/.test(letter)

/**
 * Takes the letters that lie entirely within a range of bytes. A wide letter cut by either edge is
 * left out: the first 2 bytes of "aあb" give "a", since "あ" takes bytes 1 and 2.
 */
function bytePart(text: string, from: number, length: number): string {
  let at = 0
  let part = ''
  for (const letter of text) {
    const size = isWide(letter) ? 2 : 1
    if (at >= from && at + size <= from + length) part += letter
    at += size
  }
  return part
}

/**
 * Counts by the same rule as `bytePart`, so RIGHTB can use the total to find where its part
 * starts.
 */
const byteLength = (text: string) => Array.from(text).reduce((sum, letter) => sum + (isWide(letter) ? 2 : 1), 0)

const THAI_DIGITS = ['ศูนย์', 'หนึ่ง', 'สอง', 'สาม', 'สี่', 'ห้า', 'หก', 'เจ็ด', 'แปด', 'เก้า']
/**
 * The index is the power of ten, up to hundred thousands; `thaiNumber` splits off the millions
 * before it looks here.
 */
const THAI_PLACES = ['', 'สิบ', 'ร้อย', 'พัน', 'หมื่น', 'แสน']

/**
 * Expects an integer that isn't negative. 0 gives an empty text, so `bahtText` writes that word
 * itself.
 */
function thaiNumber(value: number): string {
  if (value >= 1e6) {
    const rest = value % 1e6
    // The count of millions is written as a number of its own, so larger values repeat the word
    // for a million.
    return `${thaiNumber(Math.floor(value / 1e6))}ล้าน${rest ? thaiNumber(rest) : ''}`
  }
  const digits = String(value)
  return Array.from(digits, (letter, index) => {
    const [digit, place] = [Number(letter), digits.length - 1 - index]
    if (digit === 0) return ''
    // Ten drops the word for one and twenty has a word of its own for two.
    if (place === 1 && digit <= 2) return (digit === 2 ? 'ยี่' : '') + THAI_PLACES[1]!
    // A final one behind other digits is spoken differently from a one alone, so 21 is
    // "ยี่สิบเอ็ด" and 1 is "หนึ่ง".
    if (place === 0 && digit === 1 && digits.length > 1) return 'เอ็ด'
    return THAI_DIGITS[digit]! + THAI_PLACES[place]!
  }).join('')
}

function bahtText(value: number): string {
  // Rounds to whole satangs before dividing, so that 1.999 becomes 2 baht and not 1 baht with 100
  // satangs.
  const satangs = Math.round(Math.abs(value) * 100)
  const [baht, satang] = [Math.floor(satangs / 100), satangs % 100]
  // The baht are left out when there are only satangs: 0.25 names 25 satangs alone, while 0 still
  // reads as zero baht.
  const whole = baht || !satang ? `${baht ? thaiNumber(baht) : THAI_DIGITS[0]}บาท` : ''
  return (value < 0 ? 'ลบ' : '') + whole + (satang ? `${thaiNumber(satang)}สตางค์` : 'ถ้วน')
}

/**
 * LEFT, MID, LEN and their like count UTF-16 units, so an emoji may count as 2; those ending in
 * "B" that use `bytePart` or `byteLength` go by whole characters and count wide ones as 2.
 */
export const TEXT: FunctionTable = {
  CONCAT: inCell('r||r', (e, ...values: Value[]) => textsOf(e, values).join('')),
  CONCATENATE: plain('s||s', (...texts: string[]) => texts.join('')),
  EXACT: plain('ss', (one: string, other: string) => one === other),
  FIND: plain('ss|n', (text: string, inside: string, start = 1) => find(text, inside, start)),
  SEARCH: plain('ss|n', (text: string, inside: string, start = 1) => search(text, inside, start)),
  LEFT: plain('s|n', (text: string, length = 1) => text.slice(0, count(length))),
  RIGHT: plain('s|n', (text: string, length = 1) => text.slice(Math.max(0, text.length - count(length)))),
  MID: plain('snn', (text: string, start: number, length: number) =>
    start < 1 ? VALUE_ERROR : text.slice(Math.trunc(start) - 1, Math.trunc(start) - 1 + count(length)),
  ),
  LEN: plain('s', (text: string) => text.length),
  LOWER: inCell('s', (e, text: string) => text.toLocaleLowerCase(lettersOf(e))),
  UPPER: inCell('s', (e, text: string) => text.toLocaleUpperCase(lettersOf(e))),
  PROPER: inCell('s', (e, text: string) => proper(text, lettersOf(e))),
  TRIM: plain('s', trim),
  CLEAN: plain('s', (text: string) =>
    Array.from(text)
      .filter((letter) => letter >= ' ')
      .join(''),
  ),
  REPLACE: plain('snns', (text: string, start: number, length: number, next: string) =>
    start < 1
      ? VALUE_ERROR
      : text.slice(0, Math.trunc(start) - 1) + next + text.slice(Math.trunc(start) - 1 + count(length)),
  ),
  REPT: plain('sn', (text: string, times: number) =>
    text.length * count(times) > 32_767 ? VALUE_ERROR : text.repeat(count(times)),
  ),
  SUBSTITUTE: plain('sss|n', substitute),
  T: plain('v', (value: Scalar) => (typeof value === 'string' ? value : '')),
  TEXT: inCell('vs', (e, value: Scalar, code: string) => {
    // A text that reads as a number is formatted as one, other texts go on as texts, and an empty
    // value counts as 0.
    const number = typeof value === 'string' ? (e.coercion.numberOf(value) ?? value) : (value ?? 0)
    if (typeof number === 'boolean') return e.text(number)
    const { locale } = e.workbook.content
    const { text, fill } = formatSpreadsheetValue(
      number as number | string,
      neutralFormatCode(code, locale.locale),
      locale,
    )
    // A format that fills the cell with "#" has no text to give, so the result is an error.
    if (fill?.char === '#') return VALUE_ERROR
    // A cell shows "-0" for what rounds to nothing; a text doesn't.
    return Number(number) < 0 && text.startsWith('-') && !/[1-9]/.test(text) ? text.slice(1) : text
  }),
  VALUE: inCell('v', (e, value: Scalar) => (typeof value === 'boolean' ? VALUE_ERROR : e.number(value))),
  NUMBERVALUE: plain('s|ss', numberValue),
  TEXTJOIN: inCell('rbr||r', join),
  TEXTBEFORE: beside('before'),
  TEXTAFTER: beside('after'),
  TEXTSPLIT: inCell('sr|rbbx', split, { givesArray: true }),
  CHAR: plain('n', characterOf),
  CODE: plain('s', codeOf),
  UNICHAR: plain('n', (code: number) =>
    code < 1 || code > 0x10ffff || (code >= 0xd800 && code <= 0xdfff)
      ? VALUE_ERROR
      : String.fromCodePoint(Math.trunc(code)),
  ),
  UNICODE: plain('s', (text: string) => text.codePointAt(0) ?? VALUE_ERROR),
  FIXED: inCell('n|nb', fixed),
  DOLLAR: inCell('n|n', (e, value: number, decimals = 2) => {
    // The size is formatted alone because a negative amount is shown in parentheses instead of
    // with a minus sign.
    const text = `$${fixed(e, Math.abs(value), decimals)}`
    return value < 0 ? `(${text})` : text
  }),
  ASC: plain('s', narrow),
  DBCS: plain('s', widen),
  PHONETIC: inCell('r', (e, value: Value) => e.text(value)),
  BAHTTEXT: plain('n', bahtText),
  ENCODEURL: plain('s', (text: string) => encodeURIComponent(text)),
  VALUETOTEXT: inCell('x|n', (e, value: Scalar, format = 0) => literal(e, value, format === 1)),
  ARRAYTOTEXT: inCell('r|n', arrayText, { takesArrays: true }),
  LENB: plain('s', byteLength),
  LEFTB: plain('s|n', (text: string, length = 1) => bytePart(text, 0, count(length))),
  RIGHTB: plain('s|n', (text: string, length = 1) => {
    const all = byteLength(text)
    // The length passed is more than enough, as the part simply ends with the text.
    return bytePart(text, Math.max(0, all - count(length)), all)
  }),
  MIDB: plain('snn', (text: string, start: number, length: number) =>
    start < 1 ? VALUE_ERROR : bytePart(text, Math.trunc(start) - 1, count(length)),
  ),
  FINDB: plain('ss|n', (text: string, inside: string, start = 1) => find(text, inside, start)),
  SEARCHB: plain('ss|n', (text: string, inside: string, start = 1) => search(text, inside, start)),
  REPLACEB: plain('snns', (text: string, start: number, length: number, next: string) => {
    const from = Math.trunc(start) - 1
    // Joins what lies before and behind the replaced bytes: "abcdef" from 3 with length 2 keeps
    // "ab" and "ef". A wide letter cut by either edge is dropped.
    return bytePart(text, 0, from) + next + bytePart(text, from + count(length), byteLength(text))
  }),
}
