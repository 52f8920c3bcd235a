/*
 * Turns delimited text into a table of named columns and typed values. The delimiter is picked
 * from the first line, the text is split into records with it, and the first record that isn't
 * blank gives the column names. Each later record becomes an object keyed by those names, its
 * fields read as booleans, numbers or trimmed texts.
 */
import type { ShapeDataValue } from '../../model'
import type { DataTable } from '../../session'

function readRecords(text: string, delimiter: string): string[][] {
  const records: string[][] = []
  let record: string[] = []
  let field = ''
  let isQuoted = false
  for (let at = 0; at < text.length; at++) {
    const character = text[at]!
    if (isQuoted) {
      // Within quotes, delimiters and line breaks belong to the field, and a doubled quote stands
      // for one: "a ""b""" gives a "b".
      if (character !== '"') field += character
      else if (text[at + 1] === '"') field += text[++at]!
      else isQuoted = false
    } else if (character === '"' && !field) isQuoted = true
    else if (character === delimiter) {
      record.push(field)
      field = ''
    } else if (character === '\n' || character === '\r') {
      if (character === '\r' && text[at + 1] === '\n') at++
      records.push([...record, field])
      record = []
      field = ''
    } else field += character
  }
  // The last record may end without a line break.
  if (field || record.length) records.push([...record, field])
  return records.filter((one) => one.some((value) => value.trim()))
}

/** Numbers with leading zeros are numbers of parts or telephones, and stay texts. */
function valueOf(field: string): ShapeDataValue {
  const text = field.trim()
  if (/^(true|false)$/i.test(text)) return text.toLowerCase() === 'true'
  // At most 15 digits before the point, as longer whole numbers could lose digits: 1.50 becomes
  // 1.5, 007 stays text.
  return /^-?(0|[1-9]\d{0,14})(\.\d+)?$/.test(text) ? Number(text) : text
}

/** A table from text whose first line names the columns. Commas, semicolons or tabs part the fields. */
export function parseVsdxCsv(source: string): DataTable {
  const text = source.replace(/^\uFEFF/, '')
  const [firstLine = ''] = text.split(/\r?\n/, 1)
  const count = (delimiter: string) => firstLine.split(delimiter).length
  // A tie keeps the earlier one, so a single column counts as comma-separated.
  const delimiter = [',', ';', '\t'].reduce((best, one) => (count(one) > count(best) ? one : best))
  const [head = [], ...rows] = readRecords(text, delimiter)
  const columns = head.map((name, index) => name.trim() || `Column ${index + 1}`)
  return {
    columns,
    rows: rows.map((row) => Object.fromEntries(columns.map((column, index) => [column, valueOf(row[index] ?? '')]))),
  }
}
