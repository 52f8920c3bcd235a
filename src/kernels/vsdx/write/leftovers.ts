/*
 * Collects keys for what is gone between the pages as read and the pages to write: a page id alone
 * for a deleted page, and `page/shape` for a deleted shape and each shape nested in it. Entries of
 * the validation and recordsets parts whose PageID and ShapeID match such a key are then cut from
 * the part's text. A part is written back only when its text changed.
 */
import type { VsdxPage } from '@/diagram/model'
import type { PackageEditor } from '@/ooxml'
import type { ReadPage } from '../read/page'
import type { ShapeSheet } from '../sheet/sheet'

/** Findings of checks and rows of data that belong to deleted pages and shapes go with them. */
export function forgetDeleted(
  editor: PackageEditor,
  mainPart: string,
  before: readonly ReadPage[],
  pages: readonly VsdxPage[],
): void {
  const gone = new Set<string>()
  for (const { page, sheets } of before) {
    const now = pages.find(({ id }) => id === page.id)
    // Unchanged pages share one `elements` array, so identity is enough to skip them; a deleted
    // page yields undefined here and goes on.
    if (now?.elements === page.elements) continue
    const kept = new Set(now?.elements.map(({ sourceShapeId }) => sourceShapeId))
    const shown = new Set(page.elements.map(({ sourceShapeId }) => sourceShapeId))
    if (!now) gone.add(`${page.id}`)
    const forget = (sheet: ShapeSheet) => {
      gone.add(`${page.id}/${sheet.id}`)
      sheet.shapes.forEach(forget)
    }
    // On a page that stays, a sheet that no element stood for isn't in `shown` and is left alone:
    // its absence now says nothing about deletion.
    for (const sheet of sheets) if (!now || (shown.has(sheet.id) && !kept.has(sheet.id))) forget(sheet)
  }
  if (!gone.size) return
  // An entry without a ShapeID asks for `3/undefined`, which matches no key, so it goes only with
  // its whole page.
  const isGone = (element: string) => {
    const number = (name: string) => new RegExp(`\\s${name}\\s*=\\s*["'](\\d+)["']`).exec(element)?.[1]
    const page = number('PageID')
    return page !== undefined && (gone.has(page) || gone.has(`${page}/${number('ShapeID')}`))
  }
  const lists = {
    validation: /<Issue\b[^>]*>[^]*?<\/Issue>/g,
    recordsets: /<(?:RowMap|RefreshConflict)\b[^>]*(?:\/>|>\s*<\/(?:RowMap|RefreshConflict)>)/g,
  }
  for (const [kind, entries] of Object.entries(lists)) {
    const part = editor.relatedPart(mainPart, kind)
    const text = part && editor.text(part)
    if (!text) continue
    const next = text.replace(entries, (entry) => (isGone(entry) ? '' : entry))
    if (next !== text) editor.write(part, next)
  }
}
