/*
 * Puts a changed sheet's part together from the opened text and whatever was written anew. New
 * elements are gathered by name first, from other writers, from `sheetElementWriters`, and from
 * the columns and links. A walk over the root's children then copies, replaces or inserts, and
 * splits the result at `sheetData` into a head and a tail. The rows go between them as pieces of
 * their own, and are written last because their writer reads the finished head.
 */
import type { CellHyperlink } from '@/spreadsheet/session/model'
import { attributeText, type DeflatedPiece, deflatePiece, type PackageEditor } from '@/ooxml'
import type { RowFormatTable, Sheet } from '../../store'
import type { FileIndices } from '../bytes/file-indices'
import { areaName } from '../references'
import type { SheetDataWriter } from './sheet-data-writer'
import {
  linksOf,
  SHEET_ELEMENT_ORDER,
  type SheetElementContext,
  sheetElementWriters,
  writeColumns,
} from './sheet-elements'
import type { SheetSource } from '../read/sheet-reader'
import { parseXmlTree } from '../xml-tree'

const encoder = new TextEncoder()

export interface SheetWriting {
  readonly editor: PackageEditor
  readonly source: SheetSource
  readonly sheet: Sheet
  readonly rowFormats: RowFormatTable
  /**
   * Keeps packed rows between saves, so passing the same writer again spares unchanged stretches.
   */
  readonly rows: SheetDataWriter
  readonly styles: FileIndices
  /** Pixels of a digit in the default font. */
  readonly digitWidth: number
  /** Elements that other writers made, by name: empty ones are left out. */
  readonly elements: ReadonlyMap<string, string>
}

/**
 * Writes a changed sheet element by element: what changed anew, in the order of the schema, and all else as the file
 * has it.
 */
export function writeSheetPart(writing: SheetWriting): DeflatedPiece[] {
  const { editor, source, sheet, rows, styles, rowFormats, digitWidth } = writing
  const { text, prefix, sheet: before } = source
  const root = parseXmlTree(text)
  const context: SheetElementContext = { text, root, prefix, sheet, before, rowFormats, digitWidth }
  // The rows and columns take the prefix with its colon, while the context holds it bare.
  const tag = prefix && `${prefix}:`
  // A copy, so the caller's map stays as it is. What is set below wins over an element of the same
  // name.
  const replaced = new Map<string, string>(writing.elements)
  for (const [name, write] of Object.entries(sheetElementWriters)) {
    const xml = write(context)
    if (xml !== undefined) replaced.set(name, xml)
  }
  if (sheet.columns !== before.columns) replaced.set('cols', writeColumns(sheet, tag, styles, digitWidth))
  const links = writeHyperlinks(editor, source, sheet)
  if (links !== undefined) replaced.set('hyperlinks', links)

  // Walks the file's elements and puts new ones where the order wants them.
  const order: readonly string[] = SHEET_ELEMENT_ORDER
  // Elements that the file lacks have no place yet; sorted by the schema's order, they can be
  // taken from the front during the walk.
  const added = [...replaced].filter(([name]) => !root.children.some((child) => child.name === name))
  added.sort(([one], [other]) => order.indexOf(one) - order.indexOf(other))
  let head = text.slice(0, root.contentStart)
  // A root closed in its own tag has to be opened to take content. Its end tag is then added to
  // the tail.
  if (root.contentStart === root.contentEnd && head.endsWith('/>')) head = `${head.slice(0, -2)}>`
  let tail = ''
  let isBehindRows = false
  const put = (xml: string) => {
    if (isBehindRows) tail += xml
    else head += xml
  }
  const written = new Set<string>()
  let at = root.contentStart
  // Names outside the order get -1: they are copied where they stand, and nothing is inserted on
  // their account.
  for (const child of root.children) {
    const rank = order.indexOf(child.name)
    // With `sheetData` and `pageMargins` in the file, a new `cols` goes before the rows and a new
    // `mergeCells` before the margins.
    while (added.length && rank >= 0 && order.indexOf(added[0]![0]) < rank) put(added.shift()![1])
    if (child.name === 'sheetData') {
      // Only the text ahead of the element is copied; `at` then moves past its end, so the old
      // rows are left behind.
      head += `${text.slice(at, child.start)}<${tag}sheetData>`
      tail += `</${tag}sheetData>`
      isBehindRows = true
    } else if (!replaced.has(child.name)) put(text.slice(at, child.end))
    else if (!written.has(child.name)) {
      // An element that occurs several times is replaced as a whole: the first takes the new text,
      // the later ones are dropped.
      put(text.slice(at, child.start) + replaced.get(child.name)!)
      written.add(child.name)
    }
    at = child.end
  }
  // What ranks behind the file's last element is still waiting here.
  for (const [, xml] of added) put(xml)
  tail += text.slice(at, root.contentEnd) + (text.slice(root.contentEnd) || `</${tag}worksheet>`)
  return [deflatePiece(encoder.encode(head)), ...rows.write(sheet, tag, head), deflatePiece(encoder.encode(tail))]
}

/** The `hyperlinks` element; undefined when all links are those of the file. */
function writeHyperlinks(
  editor: PackageEditor,
  { path, prefix, sheet: before, hyperlinks }: SheetSource,
  sheet: Sheet,
): string | undefined {
  const links = linksOf(sheet)
  const old = linksOf(before)
  // Both lists are sorted alike, so comparing by position is enough. Links count as the same only
  // if they are the same object.
  const isSame =
    links.length === old.length &&
    links.every(({ row, column, link }, index) => {
      const other = old[index]!
      return other.row === row && other.column === column && other.link === link
    })
  if (isSame) return undefined
  // Cells that share a link lie in one rectangle.
  const areas = new Map<CellHyperlink, { top: number; left: number; bottom: number; right: number; count: number }[]>()
  for (const { row, column, link } of links) {
    const list = areas.get(link) ?? []
    if (!areas.has(link)) areas.set(link, list)
    const last = list.at(-1)
    // An area grows to the right while it is one row high, or down while it is one column wide.
    // A1, B1, C1 become A1:C1, while a block of two by two cells gives A1:B1 and A2:B2.
    if (last && column === last.right + 1 && row === last.bottom && last.top === last.bottom) last.right = column
    else if (last && row === last.bottom + 1 && column === last.left && last.left === last.right) last.bottom = row
    else list.push({ top: row, left: column, bottom: row, right: column, count: 1 })
  }
  const tag = prefix && `${prefix}:`
  const items: string[] = []
  for (const [link, list] of areas) {
    const source = hyperlinks.get(link)
    // Made once for each link, ahead of the loop, so that all its areas share one relationship.
    const id = !source && link.target ? editor.relate(path, 'hyperlink', link.target, true) : undefined
    for (const area of list) {
      const ref = areaName(area)
      if (source) {
        // A link from the file keeps its markup, including its relationship id; only the area in
        // `ref` is exchanged.
        items.push(source.replace(/(\sref\s*=\s*["'])[^"']*/, (_, start) => start + ref))
        continue
      }
      const attribute = (name: string, value: string | undefined) => (value ? ` ${name}="${attributeText(value)}"` : '')
      // The namespace is declared on the element itself, so the id works whatever the root
      // declares. A location of '#Sheet2!A1' loses its '#'.
      items.push(
        `<${tag}hyperlink ref="${ref}"` +
          (id ? ` xmlns:r="${editor.relationshipBase}" r:id="${id}"` : '') +
          attribute('location', link.location?.replace(/^#/, '')) +
          // Other programs refuse longer ones.
          attribute('tooltip', link.tooltip?.slice(0, 255)) +
          attribute('display', link.display) +
          '/>',
      )
    }
  }
  // An empty string removes the element along with the last link.
  return items.length ? `<${tag}hyperlinks>${items.join('')}</${tag}hyperlinks>` : ''
}
