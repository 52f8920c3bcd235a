/** Rows of fields, as spreadsheets put them on the clipboard. A field in quotes may hold tabs and line ends. */
export function parseTabSeparatedText(text: string): string[][] {
  const rows: string[][] = [[]]
  let field = ''
  let isQuoted = false
  let isStart = true
  const endField = () => {
    rows.at(-1)!.push(field)
    field = ''
    isStart = true
  }
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!
    if (isQuoted) {
      if (character !== '"') field += character
      else if (text[index + 1] === '"') {
        field += '"'
        index++
      } else isQuoted = false
    } else if (character === '\t') endField()
    else if (character === '\n' || character === '\r') {
      if (character === '\r' && text[index + 1] === '\n') index++
      endField()
      rows.push([])
    } else if (character === '"' && isStart) {
      isQuoted = true
      isStart = false
    } else {
      field += character
      isStart = false
    }
  }
  endField()
  const last = rows.at(-1)!
  if (rows.length > 1 && last.length === 1 && last[0] === '') rows.pop()
  return rows
}

/** A field as it stands between tabs. */
export const tabSeparatedField = (text: string): string =>
  /["\t\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
