import { KernelFailure } from '@/kernels/frame'
import {
  collectGeneratedLists,
  createParagraph,
  type GeneratedList,
  type InlineNode,
  type ParagraphBlock,
  parseFieldInstruction,
  walkInlineNodes,
  type WordBlock,
  type WordStyle,
} from '@/word/model'
import { beginsRightToLeft } from '@/text/scripts'
import type { DocumentEdit } from './document-edit'
import { pageNumberAlignment } from '../read/generated-lists'
import type { MarkerNode } from '../read/inline'
import { displayStyleName } from '../read/styles'

/*
 * Lists that a field generates: its code stands in the first paragraph, its end in the last one or just behind it.
 */

export function listOf(edit: DocumentEdit, id: string): GeneratedList {
  const list = collectGeneratedLists(edit.document).find((one) => one.id === id)
  if (!list) throw new KernelFailure('NotFound', `Generated list ${id} not found.`)
  return list
}

/** The style that a document calls so, made where it is missing. */
export function styleNamed(edit: DocumentEdit, builtInName: string, made: Partial<WordStyle>): string {
  const name = displayStyleName(builtInName, false)
  const styles = edit.get('styles')
  const known = styles.find((style) => style.name.toLowerCase() === name.toLowerCase())
  if (known) return known.id
  const id = name.replace(/\s/g, '')
  // Documents in other languages call it by a letter.
  const normal = styles.find((style) => style.id === 'Normal' || style.name.toLowerCase() === 'normal')
  const base = normal ? { basedOn: normal.id } : {}
  edit.set('styles', [...styles, { id, name, builtIn: true, ...base, ...made }])
  return id
}

/** The usual style of titles, which no table of contents lists. */
const titleStyle = (edit: DocumentEdit): string =>
  styleNamed(edit, 'TOC Heading', { textFormat: { fontSizePt: 16 }, paragraphFormat: { spaceAfterPt: 6 } })

function titleBlock(edit: DocumentEdit, title: string, styleId = titleStyle(edit)): ParagraphBlock {
  const children = edit.textNodes(title, {})
  const format = beginsRightToLeft(title) ? { rightToLeft: true } : {}
  return { id: edit.ids.paragraph(), type: 'paragraph', styleId, format, children }
}

const marker = (edit: DocumentEdit, facts: Partial<MarkerNode>): InlineNode =>
  ({ id: edit.ids.next('insert'), type: 'inlineGroup', children: [], ...facts }) as unknown as InlineNode

const fieldChar = (edit: DocumentEdit, fieldCharType: string, isDirty = false) =>
  marker(edit, { sourceType: 'complexField', fieldCharType, ...(isDirty && { dirty: true }) })

/** Puts the field round its entries. `endsInside` is false when it ends in the paragraph behind them. */
function withField(
  edit: DocumentEdit,
  entries: readonly ParagraphBlock[],
  instruction: string,
  endsInside: boolean,
  isDirty = false,
): ParagraphBlock[] {
  const [only] = entries
  if (entries.length === 1 && endsInside) {
    const id = edit.ids.next('insert')
    const field = {
      id,
      type: 'field',
      fieldType: parseFieldInstruction(instruction).fieldType,
      instruction,
      syntax: 'complex',
      ...(isDirty && { dirty: true }),
    } as const
    return [{ ...only!, children: [{ ...field, children: only!.children }] }]
  }
  const start = [
    fieldChar(edit, 'begin', isDirty),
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

/** Blocks with a field round each generated list in them, for lists that came without the marks of theirs. */
export function withListFields(edit: DocumentEdit, blocks: readonly WordBlock[]): readonly WordBlock[] {
  const entries = new Map<string, ParagraphBlock[]>()
  for (const block of blocks) {
    const id = block.type === 'paragraph' ? block.generatedList?.id : undefined
    if (id !== undefined) entries.set(id, [...(entries.get(id) ?? []), block as ParagraphBlock])
  }
  if (entries.size === 0) return blocks
  const made = new Map<string, WordBlock>()
  for (const list of entries.values()) {
    const { instruction } = list[0]!.generatedList!
    const [only] = list[0]!.children
    const hasField = list.length === 1 && only?.type === 'field' && only.instruction === instruction
    for (const entry of hasField ? list : withField(edit, list, instruction, true)) made.set(entry.id, entry)
  }
  return blocks.map((block) => made.get(block.id) ?? block)
}

/** Notes behind a generated list where it ends. */
export function closeList(edit: DocumentEdit, id: string): void {
  const last = edit.blocks.blocks.findLast((block) => block.type === 'paragraph' && block.generatedList?.id === id)
  const following = last && edit.blocks.at(edit.blocks.positionOf(last.id)! + 1)
  if (following) edit.replace({ ...following, generatedListEnd: id })
}

/** Puts new entries in the place of the old ones. `isDirty` lets other programs make them anew on opening. */
export function replaceEntries(
  edit: DocumentEdit,
  list: GeneratedList,
  instruction: string,
  entries: readonly ParagraphBlock[],
  isDirty = false,
): void {
  const old = list.blockIds.map((id) => edit.paragraph(id))
  const { id, kind, titleBlockId } = list
  const generatedList = {
    id,
    kind,
    instruction,
    ...(titleBlockId !== undefined && { titleBlockId }),
    ...pageNumberAlignment(entries[0]!, edit.get('styles')),
  }
  const blocks = withField(edit, entries, instruction, endsInside(old), isDirty).map((entry) => ({
    ...entry,
    generatedList,
  }))
  edit.insertBlocks(old[0]!.id, 'before', blocks)
  edit.dropBlocks(list.blockIds)
}

/** Indexes end a document unless another place is asked for. */
export const lastBlockId = (edit: DocumentEdit): string => edit.blocks.at(edit.blocks.length - 1)!.id

/** Puts a list into the text: behind a block, or at the beginning. Gives all blocks that were made. */
export function placeList(
  edit: DocumentEdit,
  afterBlockId: string | null | undefined,
  title: unknown,
  entries: readonly ParagraphBlock[],
  field?: Pick<GeneratedList, 'kind' | 'instruction'>,
  titleStyleId?: string,
): string[] {
  const head = typeof title === 'string' && title !== '' ? [titleBlock(edit, title, titleStyleId)] : []
  const id = `word-list-${entries[0]!.id}`
  const generatedList = field && {
    id,
    ...field,
    ...(head[0] && { titleBlockId: head[0].id }),
    ...pageNumberAlignment(entries[0]!, edit.get('styles')),
  }
  const list = generatedList
    ? withField(edit, entries, generatedList.instruction, true).map((entry) => ({ ...entry, generatedList }))
    : entries
  const blocks = [...head, ...list]
  if (typeof afterBlockId === 'string') edit.insertBlocks(placeBehind(edit, afterBlockId), 'after', blocks)
  else edit.insertBlocks(edit.blocks.at(0)!.id, 'before', blocks)
  const following = paragraphBehind(edit, blocks.at(-1)!.id)
  if (generatedList) edit.replace({ ...following, generatedListEnd: id })
  edit.select(following.id, 0)
  return blocks.map((block) => block.id)
}

/** Lists stand in the body, each by itself: one asked for in a table or in another list comes behind that. */
function placeBehind(edit: DocumentEdit, id: string): string {
  let position = edit.blocks.positionOf(id)
  if (position === undefined) return id
  const listAt = (at: number) => {
    const block = edit.blocks.at(at)
    return block?.type === 'paragraph' ? block.generatedList?.id : undefined
  }
  const list = listAt(position)
  while (list !== undefined && listAt(position + 1) === list) position++
  return edit.blocks.at(position)!.id
}

/**
 * The paragraph behind a list, in which people write on; made unless there is one. What stands in the list itself goes with
 * its next update, and other programs lose a section break that its last entry holds.
 */
function paragraphBehind(edit: DocumentEdit, lastId: string): ParagraphBlock {
  const following = edit.blocks.at(edit.blocks.positionOf(lastId)! + 1)
  // Nobody sees a line that only holds a section's end.
  const isLine = following?.type === 'paragraph' && !following.generatedList && !following.sectionBreakCarrier
  if (isLine) return following
  const made = createParagraph(edit.ids.paragraph())
  edit.insertBlocks(lastId, 'after', [made])
  return made
}

/** The next block with content: a section may end in between. */
function blockBehind(edit: DocumentEdit, id: string): WordBlock | undefined {
  let position = edit.blocks.positionOf(id)! + 1
  while (edit.blocks.at(position)?.type === 'sectionBreak') position++
  return edit.blocks.at(position)
}

export function deleteList(edit: DocumentEdit, { listId, keepTitle }: { listId: string; keepTitle?: boolean }): void {
  edit.isTracked = false
  const { blockIds, titleBlockId } = listOf(edit, listId)
  const isOpen = !endsInside(blockIds.map((id) => edit.paragraph(id)))
  const following = blockBehind(edit, blockIds.at(-1)!)
  if (following?.generatedListEnd === listId) {
    const { generatedListEnd: _, ...rest } = following
    const end = rest.type === 'paragraph' && isOpen ? rest.children.findIndex(isFieldEnd) : -1
    edit.replace(
      (end >= 0 ? { ...rest, children: (rest as ParagraphBlock).children.toSpliced(end, 1) } : rest) as WordBlock,
    )
  }
  const title = keepTitle || titleBlockId === undefined || !edit.blocks.find(titleBlockId) ? [] : [titleBlockId]
  edit.dropBlocks([...title, ...blockIds])
}

const isFieldEnd = (node: InlineNode) => (node as MarkerNode).fieldCharType === 'end'

/** Its entries become ordinary text, which nothing updates any more. */
export function unlinkList(edit: DocumentEdit, { id, blockIds }: GeneratedList): void {
  edit.isTracked = false
  let depth = 0
  /** Without the marks of the list's own field; those of fields in its entries stay. */
  const unwrap = (nodes: readonly InlineNode[]): readonly InlineNode[] =>
    nodes.flatMap((node): readonly InlineNode[] => {
      const { fieldCharType, sourceType } = node as MarkerNode
      if (fieldCharType === 'begin') return depth++ === 0 ? [] : [node]
      if (fieldCharType === 'end') return --depth === 0 ? [] : [node]
      if (depth === 1 && (fieldCharType === 'separate' || sourceType === 'instruction')) return []
      return [node]
    })
  for (const blockId of blockIds) {
    const { generatedList, ...rest } = edit.paragraph(blockId)
    const [only] = rest.children
    const isWhole =
      rest.children.length === 1 && only?.type === 'field' && only.instruction === generatedList?.instruction
    edit.replace({ ...rest, children: isWhole ? only.children : unwrap(rest.children) })
  }
  const following = blockBehind(edit, blockIds.at(-1)!)
  if (following?.generatedListEnd !== id) return
  const { generatedListEnd: _, ...rest } = following
  edit.replace(
    (rest.type === 'paragraph' && depth > 0 ? { ...rest, children: unwrap(rest.children) } : rest) as WordBlock,
  )
}

/** Lets other programs make a list anew when they open the document. */
export function markList(edit: DocumentEdit, { blockIds }: GeneratedList): void {
  const first = edit.paragraph(blockIds[0]!)
  const at = first.children.findIndex((node) => node.type === 'field' || (node as MarkerNode).fieldCharType === 'begin')
  const begin = first.children[at]
  if (!begin) return
  const dirty = { ...begin, dirty: true } as InlineNode
  edit.replace({ ...first, children: first.children.with(at, dirty) })
}
