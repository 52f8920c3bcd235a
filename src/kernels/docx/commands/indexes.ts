import { KernelFailure } from '@/kernels/frame'
import {
  buildIndexEntries,
  buildIndexInstruction,
  type GeneratedList,
  type IndexOccurrence,
  type IndexOptions,
  type IndexRow,
  parseIndexEntryInstruction,
  parseIndexInstruction,
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphText,
  walkInlineNodes,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { deleteList, listOf, placeList, replaceEntries, styleNamed } from '../edit/generated-list'
import { textWidthAt } from '../edit/text-width'
import { paragraphsInBookmark } from '../lists/contents'
import type { CommandFamily } from './family'
import { indexSectionRemoval, setIndexColumns } from './index-columns'

type Options = Readonly<Record<string, unknown>>

const NOTHING_FOUND = 'No index entries found.'

/** Pages of fields, by their ids. */
type Pages = ReadonlyMap<string, string>

/** All entries of the text. Only layout knows their pages. */
function occurrences(edit: DocumentEdit, bookmark: string | undefined, pages?: Pages): IndexOccurrence[] {
  const found: IndexOccurrence[] = []
  const within = bookmark === undefined ? undefined : paragraphsInBookmark(edit.document, bookmark)
  walkInlineNodes(edit.blocks.blocks, (node, paragraph) => {
    if (node.type !== 'field' || paragraph.generatedList) return
    const entry = parseIndexEntryInstruction(node.instruction)
    if (entry)
      found.push({ entry, page: Number(pages?.get(node.id)) || 1, inScope: !within || within.has(paragraph.id) })
  })
  return found
}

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
  const rows = buildIndexEntries(occurrences(edit, options.bookmark, resolved), options)
  const paragraph = (text: string, styleId: string): ParagraphBlock => ({
    id: edit.ids.paragraph(),
    type: 'paragraph',
    styleId,
    format: layout,
    children: edit.textNodes(text, {}),
  })
  if (rows.length === 0) return [paragraph(NOTHING_FOUND, styleNamed(edit, 'index 1', {}))]
  return rows.map((row) => {
    const styleId = styleOf(edit, row)
    const known = pages.get(`${styleId} ${row.text}`) ?? row.pages
    return paragraph(known ? `${row.text}${options.entryPageSeparator}${known}` : row.text, styleId)
  })
}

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
  const old = list.blockIds.map((id) => edit.paragraph(id))
  const before = parseIndexInstruction(list.instruction)
  if (!before) throw new KernelFailure('InvalidArgument', `Generated list ${list.id} is no index.`)
  const kept = old.at(-1)!.format.tabStops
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
    const { type: _, afterBlockId, title, ...options } = command
    const instruction = buildIndexInstruction(options as IndexOptions).trim()
    const layout = layoutOf(edit, afterBlockId ?? edit.blocks.at(0)!.id, options)
    const entries = makeEntries(edit, instruction, layout)
    const placed = placeList(edit, afterBlockId, title, entries, { kind: 'index', instruction })
    const { generatedList } = edit.paragraph(placed.at(-1)!)
    setIndexColumns(edit, generatedList!.id, columnsOf(instruction))
  },
  'index.options'(edit, command) {
    edit.isTracked = false
    const { type: _, listId, ...options } = command
    const list = listOf(edit, listId)
    const instruction = buildIndexInstruction(options as IndexOptions).trim()
    rebuild(edit, list, instruction, layoutOf(edit, list.blockIds[0]!, options))
    if (columnsOf(instruction) !== columnsOf(list.instruction)) setIndexColumns(edit, listId, columnsOf(instruction))
  },
  'index.update'(edit, { listId, markDirty, resolvedPages }) {
    edit.isTracked = false
    const resolved = resolvedPages && new Map(resolvedPages.map(({ fieldId, pageLabel }) => [fieldId, pageLabel]))
    updateIndex(edit, listOf(edit, listId), markDirty, resolved)
  },
  'index.delete'(edit, command) {
    const joinText = indexSectionRemoval(edit, command.listId)
    deleteList(edit, command)
    joinText?.()
  },
} satisfies CommandFamily
