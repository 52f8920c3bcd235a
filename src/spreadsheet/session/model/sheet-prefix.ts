const PLAIN_NAME = /^[\p{L}_][\p{L}\p{N}_.]*$/u
const LOOKS_LIKE_CELL = /^(?:[A-Z]{1,3}\d+|R\d*C\d*|R|C|TRUE|FALSE)$/i

/** A sheet's name, or a span's two, as it stands before "!"; quoted where it must be. */
export function sheetPrefixText(sheet: string, lastSheet?: string, book = ''): string {
  const names = lastSheet === undefined ? sheet : `${sheet}:${lastSheet}`
  const isPlain = [sheet, ...(lastSheet === undefined ? [] : [lastSheet])].every(
    (name) => PLAIN_NAME.test(name) && !LOOKS_LIKE_CELL.test(name),
  )
  const bracketed = book && `[${book}]`
  const isPlainBook = /^[\p{L}\p{N}_.]*$/u.test(book)
  if ((isPlain || names === '') && isPlainBook) return `${bracketed}${names}!`
  return `'${(bracketed + names).replaceAll("'", "''")}'!`
}
