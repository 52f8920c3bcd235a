import type { WorkbookState } from '../../session'
import { readReferenceTarget } from './tokens'

/** Where a link inside the workbook leads: a cell, a range or a defined name. Nothing when its sheet is gone. */
export function readHyperlinkPlace(
  location: string,
  { worksheets, definedNames }: WorkbookState,
): { readonly sheetId?: string; readonly range: string } | undefined {
  const text = location.replace(/^#/, '').trim()
  const name = definedNames.find((known) => known.name.toLowerCase() === text.toLowerCase())
  const target = readReferenceTarget(name ? name.formula.replace(/^=/, '') : text) ?? readBareSheet(text)
  if (!target) return undefined
  if (target.sheet === undefined) return { range: target.range }
  const wanted = target.sheet.toLowerCase()
  const sheet = worksheets.find((other) => other.name.toLowerCase() === wanted)
  return sheet && { sheetId: sheet.id, range: target.range }
}

/** Files write sheet names with blanks also without quotes. */
function readBareSheet(text: string) {
  const mark = text.lastIndexOf('!')
  const target = mark > 0 ? readReferenceTarget(text.slice(mark + 1)) : undefined
  return target && { sheet: text.slice(0, mark).replace(/^'|'$/g, '').replaceAll("''", "'"), range: target.range }
}
