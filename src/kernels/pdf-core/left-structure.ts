/*
 * Prunes the structure tree down to what still belongs to the file's pages, which must be gone
 * from the page tree by then. The walk goes depth first from the root's K, handing each element's
 * page down to its parts, and collects the kept elements by object number. Only after it can the
 * parent and ID trees be rebuilt, since they are filtered by that collection. Changed elements
 * keep their references, so whatever points to them stays valid.
 */
import { treeEntries } from './destinations'
import type { PdfFile } from './file'
import { isDict, isList, PdfDict, PdfName, PdfRef, type PdfValue } from './objects'
import { readPages } from './pages'

/** What could tell of the content that an element has lost. */
const descriptions = { Alt: null, ActualText: null, E: null, Ref: null }

/**
 * Takes what belonged to pages that are gone out of the structure by which screen readers know headings, tables and
 * pictures. False when nothing of it is left.
 */
export function leaveStructure(file: PdfFile): boolean {
  const place = file.catalog.raw('StructTreeRoot')
  const root = file.dict(place)
  if (!root || !(place instanceof PdfRef)) return false
  const pages = readPages(file)
  const numbersOf = (refs: readonly PdfValue[]) => refs.flatMap((ref) => (ref instanceof PdfRef ? [ref.number] : []))
  const leftPages = new Set(numbersOf(pages.map(({ ref }) => ref ?? null)))
  const leftNotes = new Set(pages.flatMap(({ dict }) => numbersOf(file.list(dict.raw('Annots')))))
  const isLeft = (page: PdfValue) => page instanceof PdfRef && leftPages.has(page.number)
  const elements = new Set<number>()
  /** Elements that have lost something. */
  const lessened = new Set<number>()
  const seen = new Set<number>()

  /** What is left of a part: itself, something less, or nothing. */
  const left = (part: PdfValue, page: PdfValue): PdfValue => {
    const dict = file.dict(part)
    // A bare number is marked content on the page handed down; it is kept only with that page.
    if (!dict) return typeof part === 'number' && isLeft(page) ? part : null
    const own = dict.has('Pg') ? dict.raw('Pg') : page
    // Without S this is no element but a pointer to marked content or an object. An annotation
    // must also still be listed by a page that is left.
    if (!dict.has('S')) {
      const target = dict.raw('Obj')
      const isNote = isDict(file.get(target)) && file.dict(target)!.has('Rect')
      const isThere = !isNote || (target instanceof PdfRef && leftNotes.has(target.number))
      return isLeft(own) && isThere ? part : null
    }
    if (part instanceof PdfRef) {
      // An element met again while its own parts are being walked isn't in the set yet and gives
      // null, which ends a cycle.
      if (seen.has(part.number)) return elements.has(part.number) ? part : null
      seen.add(part.number)
    }
    const parts = partsOf(dict)
    const kept = parts.map((one) => left(one, own)).filter((one) => one !== null)
    // An element with parts goes when none is left; one that was empty goes only with its page.
    if (parts.length ? !kept.length : own !== null && !isLeft(own)) return null
    // A lessened child keeps its reference, so only the set shows that its parents have lost
    // something too.
    const isLess = kept.length < parts.length || kept.some((one) => one instanceof PdfRef && lessened.has(one.number))
    if (part instanceof PdfRef) {
      elements.add(part.number)
      if (isLess) lessened.add(part.number)
    }
    if (!isLess && kept.every((one, index) => one === parts[index])) return part
    // Parts that name no page of their own are on that of their element.
    const changed = dict.copy({ ...descriptions, K: kept, ...(!isLeft(own) && { Pg: null }) })
    if (!(part instanceof PdfRef)) return changed
    file.set(part, changed)
    return part
  }
  const partsOf = (dict: PdfDict): readonly PdfValue[] => {
    const parts = file.get(dict.raw('K'))
    return isList(parts) ? parts : parts === null ? [] : [dict.raw('K')]
  }

  const K = partsOf(root)
    .map((part) => left(part, null))
    .filter((part) => part !== null)
  if (!K.length) return false
  const isElement = (value: PdfValue) => value instanceof PdfRef && elements.has(value.number)
  const entries = (key: 'Nums' | 'Names', from: string) =>
    treeEntries(file, root.raw(from), key).flatMap(([at, value]) => {
      const list = file.get(value)
      if (!isList(list)) return isElement(value) ? [at, value] : []
      // The place in the list is the marked content's number, so lost elements leave null behind:
      // of [5 0 R, 6 0 R] without 5 stays [null, 6 0 R].
      const found = list.map((one) => (isElement(one) ? one : null))
      return found.some((one) => one !== null) ? [at, found] : []
    })
  const names = entries('Names', 'IDTree')
  file.set(
    place,
    root.copy({
      Type: PdfName.of('StructTreeRoot'),
      K,
      ParentTree: PdfDict.of({ Nums: entries('Nums', 'ParentTree') }),
      IDTree: names.length ? PdfDict.of({ Names: names }) : null,
    }),
  )
  return true
}
