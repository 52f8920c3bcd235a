/*
 * Builds the bookmark tree of a PDF from a flat list in reading order. A stack of open entries
 * finds the parent of every bookmark by its level, and siblings are chained as they come. A last
 * walk through the tree fills in what depends on the children, and then the root is hung into the
 * catalog.
 */
import { type PDFDocument, PDFHexString, PDFName, PDFNull, PDFNumber, type PDFDict, type PDFRef } from '@cantoo/pdf-lib'

export interface PdfBookmark {
  readonly title: string
  /** 1 for the top level. */
  readonly level: number
  readonly pageIndex: number
  /** Points from the page's top left corner. */
  readonly x: number
  readonly top: number
}

interface Entry {
  readonly level: number
  readonly node: PDFDict
  readonly ref: PDFRef
  readonly children: Entry[]
}

/** Bookmarks that lead into the document, all of them open. */
export function addPdfOutline(document: PDFDocument, bookmarks: readonly PdfBookmark[]): void {
  if (bookmarks.length === 0) return
  const { context, catalog } = document
  const pages = document.getPages()
  const make = (level: number, values: Record<string, unknown>): Entry => {
    const node = context.obj(values as Record<string, string>)
    return { level, node, ref: context.register(node), children: [] }
  }
  const root = make(0, { Type: 'Outlines' })
  const open = [root]
  for (const { title, level, pageIndex, x, top } of bookmarks) {
    const page = pages[pageIndex]
    if (!title.trim() || !page) throw new Error('Invalid PDF bookmark destination or heading.')
    // Closes entries that can't be the parent, but never the root. Levels 1, 3, 2 put both later
    // bookmarks under the first, so a skipped level does no harm.
    while (open.length > 1 && open.at(-1)!.level >= level) open.pop()
    const parent = open.at(-1)!
    // Measured from below in the file: top 30 on a page 200 high becomes 170. The null keeps the
    // reader's zoom.
    const place = [page.ref, PDFName.of('XYZ'), PDFNumber.of(x), PDFNumber.of(page.getHeight() - top), PDFNull]
    const entry = make(level, { Title: PDFHexString.fromText(title), Parent: parent.ref, Dest: place })
    const before = parent.children.at(-1)
    before?.node.set(PDFName.of('Next'), entry.ref)
    if (before) entry.node.set(PDFName.of('Prev'), before.ref)
    parent.children.push(entry)
    open.push(entry)
  }
  // Counts all descendants and writes the links to the children on the way. A positive Count means
  // open: levels 1, 2, 2, 1 give the root 4 and the first entry 2.
  const count = ({ node, children }: Entry): number => {
    const all = children.reduce((sum, child) => sum + 1 + count(child), 0)
    if (all > 0) {
      node.set(PDFName.of('First'), children[0]!.ref)
      node.set(PDFName.of('Last'), children.at(-1)!.ref)
      node.set(PDFName.of('Count'), PDFNumber.of(all))
    }
    return all
  }
  count(root)
  catalog.set(PDFName.of('Outlines'), root.ref)
  catalog.set(PDFName.of('PageMode'), PDFName.of('UseOutlines'))
}
