import { KernelFailure } from '@/kernels/frame'
import {
  type FieldNode,
  type GeneratedList,
  type InlineNode,
  inlineLength,
  inlinePlainText,
  paraIdOfBlockId,
  type ParagraphBlock,
  type ParagraphFormat,
  parseTocInstruction,
  type TabStop,
  type TocInstruction,
  walkInlineNodes,
  withContentsLook,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { deleteList, listOf, markList, placeList, replaceEntries, styleNamed } from '../edit/generated-list'
import { textWidthAt } from '../edit/text-width'
import { collectContents, type ContentsEntry, contentsInstruction } from '../lists/contents'
import type { CommandFamily } from './family'
import { addBookmark } from './links'

type Options = Readonly<Record<string, unknown>>

function tocOf({ id, instruction }: GeneratedList): TocInstruction {
  const toc = parseTocInstruction(instruction)
  if (!toc) throw new KernelFailure('InvalidArgument', `Generated list ${id} is no table of contents.`)
  return toc
}

const entryStyle = (edit: DocumentEdit, level: number): string =>
  styleNamed(edit, `toc ${level}`, { paragraphFormat: { spaceAfterPt: 5, leftIndentPt: 11 * (level - 1) } })

/** The hidden bookmark that entries lead to. `targets` are those of other paragraphs, which may hold pieces of it. */
function targetOf(edit: DocumentEdit, { id }: ParagraphBlock, targets: Map<string, string>): string {
  const known = targets.get(id)
  if (known !== undefined) return known
  const name = ownTarget(edit, id, new Set(targets.values()))
  targets.set(id, name)
  return name
}

function ownTarget(edit: DocumentEdit, id: string, taken: ReadonlySet<string>): string {
  const paragraph = edit.paragraph(id)
  let name: string | undefined
  walkInlineNodes([paragraph], (node) => {
    if (node.type === 'bookmark' && node.name.startsWith('_Toc') && !taken.has(node.name)) name ??= node.name
  })
  if (name !== undefined) return name
  const number = parseInt(paraIdOfBlockId(id) ?? edit.ids.next('data').replace(/\D/g, ''), 16)
  const made = `_Toc${String(number % 1_000_000_000).padStart(9, '0')}`
  const end = { blockId: id, offset: inlineLength(paragraph.children) }
  addBookmark(edit, { anchor: { blockId: id, offset: 0 }, focus: end }, made)
  return made
}

/** The pages that the entries show now, by their targets. */
function knownPages(blocks: readonly ParagraphBlock[]): ReadonlyMap<string, string> {
  const pages = new Map<string, string>()
  walkInlineNodes(blocks, (node) => {
    if (node.type === 'field' && node.fieldType === 'PAGEREF' && node.target !== undefined) {
      pages.set(node.target, inlinePlainText(node.children))
    }
  })
  return pages
}

type Layout = Pick<ParagraphFormat, 'tabStops'>

/** Page numbers stand at the end of the line, after dots unless something else is wanted. */
function layoutOf(edit: DocumentEdit, blockId: string | undefined, options: Options): Layout {
  const { rightAlignPageNumbers, tabLeader = 'dot', pageNumbers } = options
  if (rightAlignPageNumbers === false || pageNumbers === false) return {}
  const stop: TabStop = {
    positionPt: textWidthAt(edit, blockId) / 20,
    alignment: 'right',
    ...(tabLeader !== 'none' && { leader: String(tabLeader) }),
  }
  return { tabStops: [stop] }
}

function entryParagraph(
  edit: DocumentEdit,
  { paragraph, text, level }: ContentsEntry,
  toc: TocInstruction,
  layout: Layout,
  pages: ReadonlyMap<string, string>,
  targets: Map<string, string>,
): ParagraphBlock {
  const target = targetOf(edit, paragraph, targets)
  const marker = toc.captionLabel === undefined ? paragraph.numbering?.marker : undefined
  const { omitPageNumberLevels: without } = toc
  const hasPage = !without || level < without.startLevel || level > without.endLevel
  const page: FieldNode = {
    id: edit.ids.next('insert'),
    type: 'field',
    fieldType: 'PAGEREF',
    instruction: `PAGEREF ${target} \\h`,
    syntax: 'complex',
    target,
    children: edit.textNodes(pages.get(target) ?? '1', {}),
  }
  const content: InlineNode[] = [
    ...edit.textNodes(marker ? `${marker}\t${text}` : text, {}),
    ...(hasPage ? [...edit.textNodes(toc.pageSeparator, {}), page] : []),
  ]
  const link = toc.hyperlink
    ? [{ id: edit.ids.next('insert'), type: 'hyperlink', anchor: target, children: content } as const]
    : content
  return {
    id: edit.ids.paragraph(),
    type: 'paragraph',
    styleId: entryStyle(edit, level),
    format: layout,
    children: link,
  }
}

/** Changes how the entries of all tables of contents are written, when a ready look is asked for. */
function applyLook(edit: DocumentEdit, { formatPreset, maxLevel }: Options): void {
  if (typeof formatPreset !== 'string' || formatPreset === 'template') return
  for (let level = 1; level <= Number(maxLevel ?? 3); level++) entryStyle(edit, level)
  edit.set('styles', withContentsLook(edit.get('styles'), formatPreset))
}

const nothingFound = ({ kind }: TocInstruction) =>
  `No table of ${kind === 'tableOfContents' ? 'contents' : 'figures'} entries found.`

function makeEntries(
  edit: DocumentEdit,
  instruction: string,
  layout: Layout,
  pages: ReadonlyMap<string, string> = new Map(),
): ParagraphBlock[] {
  const toc = parseTocInstruction(instruction)!
  const targets = new Map<string, string>()
  const entries = collectContents(edit.document, toc).map((entry) =>
    entryParagraph(edit, entry, toc, layout, pages, targets),
  )
  if (entries.length > 0) return entries
  const children = edit.textNodes(nothingFound(toc), {})
  return [{ id: edit.ids.paragraph(), type: 'paragraph', styleId: entryStyle(edit, 1), format: {}, children }]
}

/** Makes the entries anew. Their tab stops stay unless others are given. */
function rebuild(
  edit: DocumentEdit,
  list: GeneratedList,
  instruction: string,
  layout?: Layout,
  isDirty?: boolean,
): void {
  const old = list.blockIds.map((id) => edit.paragraph(id))
  const kept = old[0]!.format.tabStops
  const entries = makeEntries(edit, instruction, layout ?? (kept ? { tabStops: kept } : {}), knownPages(old))
  replaceEntries(edit, list, instruction, entries, isDirty)
}

export const updateContents = (edit: DocumentEdit, list: GeneratedList, isDirty?: boolean): void =>
  rebuild(edit, list, list.instruction, undefined, isDirty)

function insertContents(edit: DocumentEdit, options: Options, afterBlockId: string | null | undefined): void {
  const layout = layoutOf(edit, afterBlockId ?? edit.blocks.at(0)!.id, options)
  const instruction = contentsInstruction(options)
  const { kind } = parseTocInstruction(instruction)!
  const blockIds =
    options.manual === true
      ? placeList(edit, afterBlockId, options.title, manualEntries(edit, layout))
      : placeList(edit, afterBlockId, options.title, makeEntries(edit, instruction, layout), { kind, instruction })
  if (options.contentControl !== true) return
  const control = { id: edit.ids.control(), type: 'docPartObj', blockIds, rootBlockIds: blockIds }
  edit.set('contentControls', [...edit.get('contentControls'), control])
}

/** Lines to be filled in by hand. */
const manualEntries = (edit: DocumentEdit, layout: Layout): ParagraphBlock[] =>
  [1, 2, 3].map((level) => ({
    id: edit.ids.paragraph(),
    type: 'paragraph',
    styleId: entryStyle(edit, level),
    format: layout,
    children: edit.textNodes(`Type chapter title (level ${level})\t${level}`, {}),
  }))

/** Writes page numbers that layout has found. */
function writePages(edit: DocumentEdit, list: GeneratedList, labels: ReadonlyMap<string, string>): void {
  const visit = (nodes: readonly InlineNode[]): InlineNode[] =>
    nodes.map((node) => {
      const label = labels.get(node.id)
      if (node.type === 'field' && label !== undefined) {
        const isSame = inlinePlainText(node.children) === label
        return isSame ? node : { ...node, children: edit.textNodes(label, {}) }
      }
      if (!('children' in node)) return node
      const children = visit(node.children)
      return children.every((child, index) => child === node.children[index])
        ? node
        : ({ ...node, children } as InlineNode)
    })
  for (const id of list.blockIds) {
    const paragraph = edit.paragraph(id)
    const children = visit(paragraph.children)
    if (children.some((child, index) => child !== paragraph.children[index])) edit.replace({ ...paragraph, children })
  }
}

export const contentsCommands = {
  'toc.insert'(edit, command) {
    edit.isTracked = false
    const { type: _, afterBlockId, ...options } = command
    applyLook(edit, options)
    insertContents(edit, options, afterBlockId)
  },
  'toc.options'(edit, command) {
    edit.isTracked = false
    const { type: _, listId, ...options } = command
    const list = listOf(edit, listId)
    tocOf(list)
    const { title } = options as Options
    const heading = list.titleBlockId === undefined ? undefined : edit.blocks.find(list.titleBlockId)
    if (typeof title === 'string' && heading?.type === 'paragraph') {
      edit.replace({ ...heading, children: edit.textNodes(title, {}) })
    }
    applyLook(edit, options)
    rebuild(edit, list, contentsInstruction(options), layoutOf(edit, list.blockIds[0], options))
  },
  'toc.update'(edit, { listId, mode, markDirty, resolvedPages = [] }) {
    edit.isTracked = false
    const list = listOf(edit, listId)
    tocOf(list)
    if (mode === 'entire') return updateContents(edit, list, markDirty ?? false)
    writePages(edit, list, new Map(resolvedPages.map(({ fieldId, pageLabel }) => [fieldId, pageLabel])))
    if (markDirty) markList(edit, list)
  },
  'toc.delete': deleteList,
} satisfies CommandFamily
