import { KernelFailure } from '@/kernels/frame'
import {
  collectGeneratedLists,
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
  type WordBlock,
  type WordStyle,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { textWidthAt } from '../edit/text-width'
import { collectContents, type ContentsEntry, contentsInstruction } from '../lists/contents'
import type { MarkerNode } from '../read/inline'
import type { CommandFamily } from './family'
import { addBookmark } from './links'

type Options = Readonly<Record<string, unknown>>

function listOf(edit: DocumentEdit, id: string): GeneratedList {
  const list = collectGeneratedLists(edit.document).find((one) => one.id === id)
  if (!list) throw new KernelFailure('NotFound', `Generated list ${id} not found.`)
  return list
}

function tocOf({ id, instruction }: GeneratedList): TocInstruction {
  const toc = parseTocInstruction(instruction)
  if (!toc) throw new KernelFailure('InvalidArgument', `Generated list ${id} is no table of contents.`)
  return toc
}

/** The style that a document calls so, made where it is missing. */
function styleNamed(edit: DocumentEdit, name: string, made: Partial<WordStyle>): string {
  const styles = edit.get('styles')
  const known = styles.find((style) => style.name.toLowerCase() === name.toLowerCase())
  if (known) return known.id
  const id = name.replace(/\s/g, '').replace(/^toc/, 'TOC')
  const base = styles.some((style) => style.id === 'Normal') ? { basedOn: 'Normal' } : {}
  edit.set('styles', [...styles, { id, name, builtIn: true, ...base, ...made }])
  return id
}

const entryStyle = (edit: DocumentEdit, level: number): string =>
  styleNamed(edit, `toc ${level}`, { paragraphFormat: { spaceAfterPt: 5, leftIndentPt: 11 * (level - 1) } })

const titleStyle = (edit: DocumentEdit): string =>
  styleNamed(edit, 'TOC Heading', { textFormat: { fontSizePt: 16 }, paragraphFormat: { spaceAfterPt: 6 } })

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

const marker = (edit: DocumentEdit, facts: Partial<MarkerNode>): InlineNode =>
  ({ id: edit.ids.next('insert'), type: 'inlineGroup', children: [], ...facts }) as unknown as InlineNode

const fieldChar = (edit: DocumentEdit, fieldCharType: string) =>
  marker(edit, { sourceType: 'complexField', fieldCharType })

/** Puts the field round its entries. `endsInside` is false when it ends in the paragraph behind them. */
function withField(
  edit: DocumentEdit,
  entries: readonly ParagraphBlock[],
  instruction: string,
  endsInside: boolean,
): ParagraphBlock[] {
  const [only] = entries
  if (entries.length === 1 && endsInside) {
    const id = edit.ids.next('insert')
    const field = { id, type: 'field', fieldType: 'TOC', instruction, syntax: 'complex' } as const
    return [{ ...only!, children: [{ ...field, children: only!.children }] }]
  }
  const start = [
    fieldChar(edit, 'begin'),
    marker(edit, { sourceType: 'instruction', instruction: ` ${instruction} ` }),
    fieldChar(edit, 'separate'),
  ]
  return entries.map((entry, index) => ({
    ...entry,
    children: [
      ...(index === 0 ? start : []),
      ...entry.children,
      ...(index === entries.length - 1 && endsInside ? [fieldChar(edit, 'end')] : []),
    ],
  }))
}

/** Whether a list's field ends in its last paragraph. */
function endsInside(blocks: readonly ParagraphBlock[]): boolean {
  let open = 0
  walkInlineNodes(blocks, (node) => {
    const { fieldCharType } = node as MarkerNode
    if (fieldCharType === 'begin') open++
    else if (fieldCharType === 'end') open--
  })
  return open <= 0
}

const NOTHING_FOUND = 'No table of contents entries found.'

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
  const children = edit.textNodes(NOTHING_FOUND, {})
  return [{ id: edit.ids.paragraph(), type: 'paragraph', styleId: entryStyle(edit, 1), format: {}, children }]
}

/** Puts new entries in the place of the old ones. Their tab stops stay unless others are given. */
function rebuild(edit: DocumentEdit, list: GeneratedList, instruction: string, layout?: Layout): void {
  const old = list.blockIds.map((id) => edit.paragraph(id))
  const { id, kind, titleBlockId } = list
  const kept = old[0]!.format.tabStops
  const entries = makeEntries(edit, instruction, layout ?? (kept ? { tabStops: kept } : {}), knownPages(old))
  const generatedList = { id, kind, instruction, ...(titleBlockId !== undefined && { titleBlockId }) }
  const blocks = withField(edit, entries, instruction, endsInside(old)).map((entry) => ({ ...entry, generatedList }))
  edit.insertBlocks(old[0]!.id, 'before', blocks)
  edit.removeBlocks(list.blockIds)
}

function titleBlock(edit: DocumentEdit, title: string): ParagraphBlock {
  const children = edit.textNodes(title, {})
  return { id: edit.ids.paragraph(), type: 'paragraph', styleId: titleStyle(edit), format: {}, children }
}

function insertContents(edit: DocumentEdit, options: Options, afterBlockId: string | null | undefined): void {
  const near = afterBlockId ?? edit.blocks.at(0)!.id
  const side = afterBlockId === undefined || afterBlockId === null ? 'before' : 'after'
  const layout = layoutOf(edit, near, options)
  const title = typeof options.title === 'string' && options.title !== '' ? titleBlock(edit, options.title) : undefined
  const instruction = contentsInstruction(options)
  let entries: ParagraphBlock[]
  if (options.manual === true) {
    entries = [1, 2, 3].map((level) => ({
      id: edit.ids.paragraph(),
      type: 'paragraph',
      styleId: entryStyle(edit, level),
      format: layout,
      children: edit.textNodes(`Type chapter title (level ${level})\t${level}`, {}),
    }))
  } else {
    const { kind } = parseTocInstruction(instruction)!
    const made = makeEntries(edit, instruction, layout)
    const id = `word-list-${made[0]!.id}`
    const generatedList = { id, kind, instruction, ...(title && { titleBlockId: title.id }) }
    entries = withField(edit, made, instruction, true).map((entry) => ({ ...entry, generatedList }))
  }
  const blocks = title ? [title, ...entries] : entries
  edit.insertBlocks(near, side, blocks)
  const position = edit.blocks.positionOf(blocks.at(-1)!.id)!
  const following = edit.blocks.isTopLevel(blocks[0]!.id) ? edit.blocks.at(position + 1) : undefined
  const list = entries[0]!.generatedList
  if (list && following) edit.replace({ ...following, generatedListEnd: list.id })
  if (options.contentControl === true) {
    const blockIds = blocks.map((block) => block.id)
    const control = { id: edit.ids.control(), type: 'docPartObj', blockIds, rootBlockIds: blockIds }
    edit.set('contentControls', [...edit.get('contentControls'), control])
  }
  edit.select(blocks.at(-1)!.id, 0)
}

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

function deleteList(edit: DocumentEdit, { listId, keepTitle }: { listId: string; keepTitle?: boolean }): void {
  edit.isTracked = false
  const { blockIds, titleBlockId } = listOf(edit, listId)
  const isOpen = !endsInside(blockIds.map((id) => edit.paragraph(id)))
  const following = edit.blocks.at(edit.blocks.positionOf(blockIds.at(-1)!)! + 1)
  if (following?.generatedListEnd === listId) {
    const { generatedListEnd: _, ...rest } = following
    const end = rest.type === 'paragraph' && isOpen ? rest.children.findIndex(isFieldEnd) : -1
    edit.replace(
      (end >= 0 ? { ...rest, children: (rest as ParagraphBlock).children.toSpliced(end, 1) } : rest) as WordBlock,
    )
  }
  const title = keepTitle || titleBlockId === undefined || !edit.blocks.find(titleBlockId) ? [] : [titleBlockId]
  edit.removeBlocks([...title, ...blockIds])
}

const isFieldEnd = (node: InlineNode) => (node as MarkerNode).fieldCharType === 'end'

export const contentsCommands: CommandFamily = {
  'toc.insert'(edit, command) {
    edit.isTracked = false
    const { type: _, afterBlockId, ...options } = command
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
    rebuild(edit, list, contentsInstruction(options), layoutOf(edit, list.blockIds[0], options))
  },
  'toc.update'(edit, { listId, mode, resolvedPages = [] }) {
    edit.isTracked = false
    const list = listOf(edit, listId)
    tocOf(list)
    if (mode === 'entire') return rebuild(edit, list, list.instruction)
    writePages(edit, list, new Map(resolvedPages.map(({ fieldId, pageLabel }) => [fieldId, pageLabel])))
  },
  'toc.delete': deleteList,
  'index.delete': deleteList,
}
