/*
 * Builds and maintains an index as a generated list of paragraphs, driven by an instruction string
 * that is stored with the list. Inserting or changing options writes a new instruction, while
 * updating reuses the stored one. Either way the instruction is parsed again, the entry fields in
 * the text are collected, and the resulting rows become paragraphs. Page labels come from resolved
 * pages if given, otherwise from the entries shown so far. Section columns are set only after the
 * entries stand in the document, because they are located through the list's blocks.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  buildIndexEntries,
  buildIndexInstruction,
  type DocxCommand,
  type GeneratedList,
  type IndexInstruction,
  type IndexOccurrence,
  type IndexOptions,
  type IndexRow,
  type InlineNode,
  parseIndexEntryInstruction,
  parseIndexInstruction,
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphText,
  walkInlineNodes,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { deleteList, lastBlockId, listOf, placeList, replaceEntries, styleNamed } from '../edit/generated-list'
import { textWidthAt } from '../edit/text-width'
import { paragraphsInBookmark } from '../lists/contents'
import type { CommandFamily } from './family'
import { indexSectionRemoval, setIndexColumns } from './index-columns'

type Options = Readonly<Record<string, unknown>>

const NOTHING_FOUND = 'No index entries found.'

/** Pages of fields, by their ids: the first and the last of those that lead to several. */
type Pages = ReadonlyMap<string, readonly string[]>

/**
 * Labels of the same field are gathered in the order they arrive: f1 with "3" and then f1 with "5"
 * gives f1 → ["3", "5"].
 */
function pagesByField(resolved: NonNullable<DocxCommand<'index.update'>['resolvedPages']>): Pages {
  const pages = new Map<string, string[]>()
  for (const { fieldId, pageLabel } of resolved) pages.set(fieldId, [...(pages.get(fieldId) ?? []), pageLabel])
  return pages
}

/** Pages in letters and Roman numerals stand before the numbered text. */
const rankOf = (label: string, place: number) => (/^\d+$/.test(label) ? Number(label) : place - Number.MAX_SAFE_INTEGER)

/** All entries of the text. Only layout knows their pages. */
function occurrences(
  edit: DocumentEdit,
  { bookmark, pageRangeSeparator }: IndexInstruction,
  pages?: Pages,
): IndexOccurrence[] {
  const found: IndexOccurrence[] = []
  // Without a bookmark everything is in scope. With one, entries outside it are still passed on,
  // marked as out of scope.
  const within = bookmark === undefined ? undefined : paragraphsInBookmark(edit.document, bookmark)
  walkInlineNodes(edit.blocks.blocks, (node, paragraph) => {
    // Fields inside generated lists are skipped, so an index doesn't collect from its own output.
    if (node.type !== 'field' || paragraph.generatedList) return
    const entry = parseIndexEntryInstruction(node.instruction)
    if (!entry) return
    // The set folds equal labels, so a range that starts and ends on page 4 shows "4" once. A
    // field without a known page counts as page 1.
    const labels = new Set(pages?.get(node.id) ?? ['1'])
    found.push({
      entry,
      page: rankOf([...labels][0]!, found.length),
      pageLabel: [...labels].join(pageRangeSeparator),
      inScope: !within || within.has(paragraph.id),
    })
  })
  return found
}

/**
 * The negative first line makes a hanging indent: level 2 is indented by 22 pt and its first line
 * starts at 11 pt.
 */
const styleOf = (edit: DocumentEdit, { heading, level }: IndexRow): string =>
  heading
    ? styleNamed(edit, 'index heading', { textFormat: { bold: true } })
    : styleNamed(edit, `index ${level}`, {
        paragraphFormat: { leftIndentPt: 11 * level, firstLineIndentPt: -11, spaceAfterPt: 0 },
      })

type Layout = Pick<ParagraphFormat, 'tabStops'>

function makeEntries(
  edit: DocumentEdit,
  instruction: string,
  layout: Layout,
  /** The pages that entries show now, by style and text. */
  pages: ReadonlyMap<string, string> = new Map(),
  resolved?: Pages,
): ParagraphBlock[] {
  const options = parseIndexInstruction(instruction)!
  const { runIn, entryPageSeparator, crossReferenceSeparator } = options
  const rows = buildIndexEntries(occurrences(edit, options, resolved), options)
  const paragraph = (children: readonly InlineNode[], styleId: string, isLetter = false): ParagraphBlock => ({
    id: edit.ids.paragraph(),
    type: 'paragraph',
    styleId,
    // A letter never stands at the end of a column, away from its entries.
    format: isLetter ? { ...layout, keepWithNext: true } : layout,
    children,
  })
  // The result is never empty, so the list keeps a block by which it can be found and rebuilt
  // later.
  if (rows.length === 0) return [paragraph(edit.textNodes(NOTHING_FOUND, {}), styleNamed(edit, 'index 1', {}))]
  // Between words that go on there is no room for a tab.
  const pageSeparator = runIn && entryPageSeparator === '\t' ? ', ' : entryPageSeparator
  const textOf = (row: IndexRow, styleId: string) => {
    const { text, hasPages, boldPages, italicPages } = row
    // Pages already shown win over the computed ones, but only for rows with page numbers; cross
    // references always come from the row.
    const known = (hasPages && pages.get(`${styleId} ${text}`)) || row.pages
    if (!known) return edit.textNodes(text, {})
    if (!hasPages) return edit.textNodes(text + crossReferenceSeparator + known, {})
    if (!boldPages && !italicPages) return edit.textNodes(text + pageSeparator + known, {})
    const format = { ...(boldPages && { bold: true }), ...(italicPages && { italic: true }) }
    // Only the pages take bold or italic; the entry text and separator stay plain.
    return [...edit.textNodes(text + pageSeparator, {}), ...edit.textNodes(known, format)]
  }
  const entries: ParagraphBlock[] = []
  let hasSubentry = false
  for (const row of rows) {
    const before = entries.at(-1)
    // In run-in form a subentry continues the paragraph before it. The first row has none before
    // it and so always starts its own.
    const goesOn = runIn && row.level > 1 && before
    const styleId = goesOn ? before.styleId! : styleOf(edit, row)
    if (goesOn) {
      // A colon introduces the first subentry and semicolons part the others, as in "Fruit: apple,
      // 3; pear, 5".
      const children = [...before.children, ...edit.textNodes(hasSubentry ? '; ' : ': ', {}), ...textOf(row, styleId)]
      entries.splice(-1, 1, { ...before, children })
    } else entries.push(paragraph(textOf(row, styleId), styleId, row.heading))
    // Falls back to false at each new paragraph, so the next main entry gets its colon again.
    hasSubentry = Boolean(goesOn)
  }
  return entries
}

/**
 * Reads the pages back out of the old entries. With a tab as separator, "Apple\t3, 5" is stored
 * under its style and "Apple" with the value "3, 5". The style in the key keeps equal texts of
 * different levels apart, and paragraphs without the separator are left out.
 */
function knownPages(blocks: readonly ParagraphBlock[], separator: string): Map<string, string> {
  const pages = new Map<string, string>()
  for (const block of blocks) {
    const text = paragraphText(block)
    const at = text.lastIndexOf(separator)
    if (at > 0) pages.set(`${block.styleId} ${text.slice(0, at)}`, text.slice(at + separator.length))
  }
  return pages
}

function layoutOf(edit: DocumentEdit, blockId: string, { tabLeader, columns = 1 }: Options): Layout {
  if (typeof tabLeader !== 'string') return {}
  // Dividing by 20 gives points: a width of 9360 puts the tab stop at 468 pt.
  const positionPt = Math.round(textWidthAt(edit, blockId, Number(columns)) / 20)
  return { tabStops: [{ positionPt, alignment: 'right', ...(tabLeader !== 'none' && { leader: tabLeader }) }] }
}

function rebuild(
  edit: DocumentEdit,
  list: GeneratedList,
  instruction: string,
  layout?: Layout,
  isDirty?: boolean,
  resolved?: Pages,
): void {
  // The old paragraphs must be read before replaceEntries puts others in their place.
  const old = list.blockIds.map((id) => edit.paragraph(id))
  const before = parseIndexInstruction(list.instruction)
  if (!before) throw new KernelFailure('InvalidArgument', `Generated list ${list.id} is no index.`)
  // Applies only if no layout is passed, as in an update. An empty layout counts as passed and
  // drops the tab stops.
  const kept = old.at(-1)!.format.tabStops
  // Resolved pages make the old ones obsolete. Otherwise the old text is split by the separator of
  // the old instruction, which it was written with.
  const pages = resolved ? new Map() : knownPages(old, before.entryPageSeparator)
  const entries = makeEntries(edit, instruction, layout ?? (kept ? { tabStops: kept } : {}), pages, resolved)
  replaceEntries(edit, list, instruction, entries, isDirty)
}

const columnsOf = (instruction: string) => parseIndexInstruction(instruction)?.columns ?? 1

export const updateIndex = (edit: DocumentEdit, list: GeneratedList, isDirty?: boolean, resolved?: Pages): void =>
  rebuild(edit, list, list.instruction, undefined, isDirty, resolved)

export const indexCommands = {
  'index.insert'(edit, command) {
    edit.isTracked = false
    const { type: _, afterBlockId = lastBlockId(edit), title, ...options } = command
    const instruction = buildIndexInstruction(options as IndexOptions).trim()
    const layout = layoutOf(edit, afterBlockId ?? edit.blocks.at(0)!.id, options)
    const entries = makeEntries(edit, instruction, layout)
    const placed = placeList(edit, afterBlockId, title, entries, { kind: 'index', instruction })
    // The last placed block is an entry even when a title comes first, so the new list's id is
    // read from there.
    const { generatedList } = edit.paragraph(placed.at(-1)!)
    setIndexColumns(edit, generatedList!.id, columnsOf(instruction))
  },
  'index.options'(edit, command) {
    edit.isTracked = false
    const { type: _, listId, ...options } = command
    const list = listOf(edit, listId)
    const instruction = buildIndexInstruction(options as IndexOptions).trim()
    rebuild(edit, list, instruction, layoutOf(edit, list.blockIds[0]!, options))
    // The list was fetched before the rebuild, so its instruction still tells the former column
    // count.
    if (columnsOf(instruction) !== columnsOf(list.instruction)) setIndexColumns(edit, listId, columnsOf(instruction))
  },
  'index.update'(edit, { listId, markDirty, resolvedPages }) {
    edit.isTracked = false
    const resolved = resolvedPages && pagesByField(resolvedPages)
    updateIndex(edit, listOf(edit, listId), markDirty, resolved)
  },
  'index.delete'(edit, command) {
    // The surrounding section breaks are found through the list's blocks, so this has to run
    // before the deletion; the returned function joins the text afterwards.
    const joinText = indexSectionRemoval(edit, command.listId)
    deleteList(edit, command)
    joinText?.()
  },
} satisfies CommandFamily
