import type { PackageEditor } from './package-editor'

/**
 * Elements that do nothing but name another part by its relationship. Other programs refuse a text or workbook in which
 * one leads nowhere; pictures that lead nowhere are only shown as missing.
 */
const ENTRY =
  /<(?:[\w.-]+:)?(headerReference|footerReference|sheet|drawing|legacyDrawing|legacyDrawingHF|tablePart)\s(?:[^<>]*\s)?[\w.-]+:id\s*=\s*["']([^"']*)["'][^<>]*\/>/g

/** Takes out what names a part that is gone, as a lost header or sheet. */
export function forgetLostEntries(editor: PackageEditor): void {
  forgetLooklessRules(editor)
  for (const path of editor.paths(/(?<!\[Content_Types\])\.xml$/i)) {
    const text = editor.text(path)!
    const entries = [...text.matchAll(ENTRY)]
    if (entries.length === 0) continue
    const known = new Set(editor.relationships(path).map(({ id }) => id))
    const areKept = entries.filter(([, name]) => name === 'sheet').map(([, , id]) => known.has(id!))
    // Without any sheet there would be no workbook.
    if (entries.every(([, , id]) => known.has(id!)) || (areKept.length > 0 && !areKept.includes(true))) continue
    const kept = text.replace(ENTRY, (entry, _name, id: string) => (known.has(id) ? entry : ''))
    editor.write(path, withPlaces(kept, areKept))
  }
}

const isSheet = /^\/?xl\/worksheets\/[^/]+\.xml$/i
const isStyles = /^\/?xl\/styles\.xml$/i
const RULE = /<((?:\w+:)?cfRule)\s([^<>]*?)(?:\/>|>.*?<\/\1>)/gs
const EMPTY_RULES = /<((?:\w+:)?conditionalFormatting)\s[^<>]*>\s*<\/\1>/g

/** Rules for the look of cells show nothing without that look, but other programs can end at them. */
function forgetLooklessRules(editor: PackageEditor): void {
  const styles = editor.paths(isStyles).map((path) => editor.text(path)!)
  const looks = styles.join('').match(/<(?:\w+:)?dxf[\s/>]/g)?.length ?? 0
  for (const path of editor.paths(isSheet)) {
    const text = editor.text(path)!
    const kept = text.replace(RULE, (rule: string, _name, attributes: string) => {
      const look = /\bdxfId\s*=\s*["'](\d+)/.exec(attributes)?.[1]
      return look === undefined || Number(look) < looks || /\bstopIfTrue\b/.test(attributes) ? rule : ''
    })
    if (kept !== text) editor.write(path, kept.replace(EMPTY_RULES, ''))
  }
}

/** Names and the view count sheets by their places, which change with the lost ones. */
function withPlaces(text: string, areKept: readonly boolean[]): string {
  if (!areKept.includes(false)) return text
  const placeOf = (sheet: string) => areKept.slice(0, Number(sheet)).filter(Boolean).length
  return text
    .replace(
      /(<(?:[\w.-]+:)?definedName\s[^<>]*\blocalSheetId\s*=\s*["'])(\d+)(["'][^<>]*>[^<]*<\/[^<>]*>)/g,
      (_, before: string, sheet: string, after: string) =>
        areKept[Number(sheet)] ? before + placeOf(sheet) + after : '',
    )
    .replace(
      /(\s(?:activeTab|firstSheet)\s*=\s*["'])(\d+)/g,
      (_, before: string, sheet: string) => before + (areKept[Number(sheet)] ? placeOf(sheet) : 0),
    )
}
