import {
  boxedCaptionsOf,
  childrenOf,
  type FieldNode,
  fieldNumberText,
  fieldTypeOf,
  type InlineNode,
  inlinePlainText,
  parseFieldInstruction,
  parseIndexEntryInstruction,
  rangeMarkerOf,
  walkInlineNodes,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import type { LayoutPage } from '../../layout'

interface BlockFacts {
  readonly bookmarks: readonly string[]
  readonly fields: readonly FieldNode[]
}

const SHOWN: ReadonlySet<string> = new Set(['PAGE', 'NUMPAGES', 'PAGEREF'])

/** Blocks keep their identity while they stay the same, so that a key looks at one paragraph only. */
const facts = new WeakMap<WordBlock, BlockFacts>()
const NONE: BlockFacts = { bookmarks: [], fields: [] }

function factsOf(block: WordBlock): BlockFacts {
  const known = facts.get(block)
  if (known) return known
  const found = { bookmarks: [] as string[], fields: [] as FieldNode[] }
  if (block.type === 'paragraph') {
    collect(block.children, found)
    walkInlineNodes(boxedCaptionsOf(block), (node) => node.type === 'bookmark' && found.bookmarks.push(node.name))
  }
  if (block.type === 'table') {
    for (const inner of block.rows.flatMap(({ cells }) => cells).flatMap(({ blocks }) => blocks)) {
      const { bookmarks, fields } = factsOf(inner)
      found.bookmarks.push(...bookmarks)
      found.fields.push(...fields)
    }
  }
  const kept = found.bookmarks.length + found.fields.length > 0 ? found : NONE
  facts.set(block, kept)
  return kept
}

const beginningBookmark = (node: InlineNode): string | undefined =>
  node.type === 'bookmark' ? node.name : rangeMarkerOf(node)?.name

function collect(nodes: readonly InlineNode[], found: { bookmarks: string[]; fields: FieldNode[] }): void {
  for (const node of nodes) {
    const name = beginningBookmark(node)
    if (name !== undefined) found.bookmarks.push(name)
    if (node.type === 'field' && SHOWN.has(fieldTypeOf(node))) found.fields.push(node)
    collect(childrenOf(node) ?? [], found)
  }
}

export interface PagesOfFields {
  readonly pages: readonly Pick<LayoutPage, 'index' | 'blocks'>[]
  /** What each page is called, by its index. */
  readonly labels: ReadonlyMap<number, string>
  /** All pages are there; until then their count and places further on aren't known. */
  readonly isComplete?: boolean
}

/** What the fields of the body show that depends on pages, by field. `previous` comes back when nothing changed. */
export function fieldPageTexts(
  { pages, labels, isComplete = true }: PagesOfFields,
  previous?: ReadonlyMap<string, string>,
): ReadonlyMap<string, string> {
  const labelOf = ({ index }: { readonly index: number }) => labels.get(index) ?? '?'
  const places = new Map<string, string>()
  for (const page of pages) {
    for (const name of page.blocks.flatMap((block) => factsOf(block).bookmarks)) {
      if (!places.has(name.toLowerCase())) places.set(name.toLowerCase(), labelOf(page))
    }
  }
  const texts = new Map<string, string>()
  for (const page of pages) {
    for (const field of page.blocks.flatMap((block) => factsOf(block).fields)) {
      const text = textOf(field, labelOf(page), places, isComplete ? String(pages.length) : undefined)
      if (text !== undefined) texts.set(field.id, text)
    }
  }
  const isSame = previous?.size === texts.size && [...texts].every(([id, text]) => previous.get(id) === text)
  return isSame ? previous : texts
}

function textOf(
  field: FieldNode,
  own: string,
  places: ReadonlyMap<string, string>,
  pageCount: string | undefined,
): string | undefined {
  const type = fieldTypeOf(field)
  if (type === 'PAGE') return fieldNumberText(own, field.instruction)
  if (type === 'NUMPAGES') return fieldNumberText(pageCount ?? '?', field.instruction)
  const { target, relativePosition } = parseFieldInstruction(field.instruction)
  const place = places.get((field.target ?? target ?? '').toLowerCase())
  if (relativePosition) return place !== undefined && place !== own ? `on page ${place}` : undefined
  return place ?? (pageCount === undefined ? '?' : undefined)
}

/** The first and the last page of every bookmark. */
function pagesOfBookmarks({ pages, labels }: Omit<PagesOfFields, 'isComplete'>) {
  const found = new Map<string, readonly [first: string, last: string]>()
  const ranges = new Map<string, string>()
  for (const page of pages) {
    const label = labels.get(page.index)
    if (label === undefined) continue
    walkInlineNodes(page.blocks, (node) => {
      const marker = rangeMarkerOf(node)
      if (marker?.name !== undefined) ranges.set(marker.rangeId, marker.name)
      const name = beginningBookmark(node) ?? (marker && ranges.get(marker.rangeId))
      if (name !== undefined) found.set(name.toLowerCase(), [found.get(name.toLowerCase())?.[0] ?? label, label])
    })
  }
  return found
}

/**
 * The page of every field of the given types in the body, which indexes and such lists name. An index entry that leads to
 * a bookmark has the first page of that and then the last.
 */
export function pagesOfFields(
  { pages, labels }: Omit<PagesOfFields, 'isComplete'>,
  types: ReadonlySet<string>,
): readonly { readonly fieldId: string; readonly pageLabel: string }[] {
  const found = new Map<string, readonly string[]>()
  let bookmarks: ReturnType<typeof pagesOfBookmarks> | undefined
  for (const page of pages) {
    const pageLabel = labels.get(page.index)
    walkInlineNodes(page.blocks, (node) => {
      if (node.type !== 'field' || !types.has(fieldTypeOf(node)) || pageLabel === undefined || found.has(node.id))
        return
      const { pageRangeBookmark: name } = parseIndexEntryInstruction(node.instruction) ?? {}
      if (name !== undefined) bookmarks ??= pagesOfBookmarks({ pages, labels })
      found.set(node.id, (name !== undefined && bookmarks?.get(name.toLowerCase())) || [pageLabel])
    })
  }
  return [...found].flatMap(([fieldId, its]) => its.map((pageLabel) => ({ fieldId, pageLabel })))
}

export interface TocPageNumber {
  readonly fieldId: string
  readonly target: string
  readonly pageLabel: string
}

/** Their entries refer to pages. Others name pages as text. */
const WITH_PAGES: ReadonlySet<string> = new Set(['tableOfContents', 'listOfFigures', 'listOfTables'])

/** The page numbers that tables of contents, figures and tables should show, by list: what an update of them writes into the document. */
export function tocPageNumbers(
  layout: PagesOfFields & { readonly document: WordDocument },
  listIds: ReadonlySet<string>,
): ReadonlyMap<string, readonly TocPageNumber[]> {
  const texts = fieldPageTexts({ ...layout, isComplete: true })
  const lists = new Map<string, Map<string, TocPageNumber>>()
  walkInlineNodes(layout.document.blocks, (node, paragraph) => {
    const list = paragraph.generatedList
    if (node.type !== 'field' || !list || !WITH_PAGES.has(list.kind) || !listIds.has(list.id)) return
    if (fieldTypeOf(node) !== 'PAGEREF') return
    const { target = node.target, relativePosition } = parseFieldInstruction(node.instruction)
    const pageLabel = texts.get(node.id)
    if (!target || relativePosition || pageLabel === undefined) return
    const entries = lists.get(list.id) ?? new Map<string, TocPageNumber>()
    // A line has one page number: the last.
    entries.set(paragraph.id, { fieldId: node.id, target, pageLabel })
    lists.set(list.id, entries)
  })
  return new Map([...lists].map(([id, entries]) => [id, [...entries.values()]]))
}

/** References to pages whose stored number isn't the one on the screen, with that one. Lists have theirs. */
export function referencePageNumbers(
  layout: PagesOfFields & { readonly document: WordDocument },
): readonly { readonly fieldId: string; readonly pageLabel: string }[] {
  const texts = fieldPageTexts({ ...layout, isComplete: true })
  const found: { readonly fieldId: string; readonly pageLabel: string }[] = []
  walkInlineNodes(layout.document.blocks, (node, paragraph) => {
    if (node.type !== 'field' || node.locked || paragraph.generatedList || fieldTypeOf(node) !== 'PAGEREF') return
    const pageLabel = texts.get(node.id)
    if (pageLabel !== undefined && pageLabel !== inlinePlainText(node.children)) {
      found.push({ fieldId: node.id, pageLabel })
    }
  })
  return found
}
