/*
 * Carries out the commands that insert, fill, change, unwrap and delete content controls and check
 * boxes. A control lives in two places, an entry in the edit's `contentControls` list and the
 * blocks, table rows or inline group it covers, and the code changes both in step. Entries are
 * replaced, not altered, so a helper that stores a new entry leaves older copies stale. Filling
 * goes from `setData` through `contentOf`, which turns values into paragraphs, to an inline, row
 * or block writer. Most handlers also steer `edit.isTracked`, switching it off while they build
 * content and leaving it on only if the result holds tracked marks.
 */
import { KernelFailure } from '@/kernels/frame'
import { isWingdingsFamily } from '@/text/fonts'
import {
  type CheckBoxSymbol,
  childrenOf,
  collectTextSpans,
  type ContentControl,
  contentControlText,
  type ControlValue,
  createParagraph,
  type DocxCommand,
  findInlineControl,
  findInlineNode,
  hasLockedContents,
  type InlineNode,
  inlineLength,
  isControlInBody,
  isDeletion,
  isFormOnly,
  isTypedIn,
  type ParagraphBlock,
  type Patch,
  type PictureNode,
  PROMPT_COLOR,
  promptOf,
  type TableRow,
  type TextFormat,
  tickedBy,
  typedControlDay,
  type WordBlock,
  type WordDocument,
  walkBlocks,
} from '@/word/model'
import { answerFormat } from '../edit/answered-prompts'
import { type DocumentEdit, typingFormat } from '../edit/document-edit'
import { patchFormat, patchTextFormat } from '../edit/inline-edit'
import { findNode, replaceNode, wrapRange } from '../edit/inline-nodes'
import { deleteTracked } from '../track/changes'
import { changeSign } from '../track/ticks'
import { copyBlocks } from './copy-blocks'
import type { CommandFamily } from './family'
import { pictureSizeAt } from './objects'
import { whereControlStands } from './side-text'
import { richBlocks } from './text'

/**
 * The signs for boxes that name none of their own: new boxes get both, and an update falls back on
 * them when neither the command nor the control supplies a symbol.
 */
const CHECKED: CheckBoxSymbol = { char: '☒', font: 'MS Gothic' }
const UNCHECKED: CheckBoxSymbol = { char: '☐', font: 'MS Gothic' }

/**
 * The result is the entry as it stands at the time of the call. After a step that stores a new
 * entry it has to be fetched again, as `setData` does before it writes the flags.
 */
function controlOf(edit: DocumentEdit, id: string): ContentControl {
  const control = edit.get('contentControls').find((one) => one.id === id)
  if (!control) throw new KernelFailure('NotFound', `Content control ${id} not found.`)
  return control
}

/**
 * The entry keeps its position in the list. An id that no entry has adds nothing, so this can't
 * serve to insert a control.
 */
function replaceControl(edit: DocumentEdit, next: ContentControl): void {
  edit.affected.add(next.id)
  edit.set(
    'contentControls',
    edit.get('contentControls').map((one) => (one.id === next.id ? next : one)),
  )
}

/** Takes the control away; what it holds stays, and inner controls belong to the one around it. */
function unwrapControl(edit: DocumentEdit, control: ContentControl): void {
  // Asked before the first change below, so that a refusal leaves the control and its content
  // untouched.
  edit.checkRemoval(control)
  edit.affected.add(control.id)
  const { parentId } = control
  // Inner controls move up one level: with A around B around C, unwrapping B gives C the parent A.
  // If B had no parent, C loses the `parentId` key altogether instead of keeping one that points
  // to nothing.
  const controls = edit.get('contentControls').flatMap((one): ContentControl[] => {
    if (one.id === control.id) return []
    if (one.parentId !== control.id) return [one]
    const { parentId: _, ...rest } = one
    return [parentId === undefined ? rest : { ...rest, parentId }]
  })
  // An inline control has a group node of its own in the text, and its children take its place.
  // Controls round blocks have no such node, so for them only the list changes.
  if (control.inlineNodeId !== undefined) {
    const found = findNode(edit, control.inlineNodeId, 'Content control', 'inlineGroup')
    replaceNode(edit, found, found.node.children)
  }
  // Worked out before the group was replaced and stored after it, so this list is the one that
  // stands.
  edit.set('contentControls', controls)
}

const idsInside = (blocks: readonly WordBlock[]): string[] => {
  const ids: string[] = []
  // `push` returns a number; `void` keeps it from becoming the result of the callback.
  walkBlocks(blocks, (block) => void ids.push(block.id))
  return ids
}

type Fields = Pick<ContentControl, 'tag' | 'title' | 'lock' | 'placeholder' | 'binding'>

/**
 * Keeps only what has a value: null, undefined and empty text leave the key out. The lock
 * `unlocked` is left out too, so an unlocked control is one without a `lock` key.
 */
function fieldsOf({ tag, title, lock, placeholder, binding }: Patch<Fields>): Fields {
  return {
    ...(tag && { tag }),
    ...(title && { title }),
    ...(lock && lock !== 'unlocked' && { lock }),
    ...(placeholder && { placeholder }),
    ...(binding && { binding }),
  }
}

/**
 * Without an id there is nothing to compare, and `edit.ids` supplies one later.
 */
function checkNewId(edit: DocumentEdit, id: string | undefined): void {
  if (id !== undefined && edit.get('contentControls').some((control) => control.id === id)) {
    throw new KernelFailure('InvalidArgument', `A content control with the id ${id} exists already.`)
  }
}

function insertControl(edit: DocumentEdit, command: DocxCommand<'contentControl.insert'>): void {
  edit.isTracked = false
  const { blockIds, range, takeoverControlIds = [] } = command
  checkNewId(edit, command.id)
  // Has to come before the overlap test below. A control that is taken over would otherwise still
  // count as covered, as a parent, or as covered in part, which throws.
  for (const id of takeoverControlIds) unwrapControl(edit, controlOf(edit, id))
  const id = edit.ids.control(command.id)
  const base: ContentControl = { id, ...fieldsOf(command) }
  edit.affected.add(id)
  // A range wins over block ids if the command names both.
  if (range) return wrapInline(edit, range, base)
  if (!blockIds?.length) throw new KernelFailure('InvalidArgument', 'Name the blocks or the range of the control.')
  const blocks = blockIds.map((one) => edit.block(one))
  const list = edit.listOf(blockIds[0]!)
  const first = list.findIndex((block) => block.id === blockIds[0])
  // The named blocks must be neighbours in one list and in its order. In a list a, b, c the ids a,
  // c fail, because the second is compared with b; b, a and a repeated id fail as well.
  if (blocks.some((block, index) => list[first + index]?.id !== block.id)) {
    throw new KernelFailure('InvalidArgument', 'The blocks of a content control must follow each other.')
  }
  // Overlap is judged by the ids of all blocks that the walk reaches, not just by those that the
  // command names.
  const covered = new Set(idsInside(blocks))
  let parentId: string | undefined
  const inner = new Set<string>()
  // Sorts the other block controls by how they overlap. For a new control over p2 and p3, one over
  // p3 is inside, one over p1 to p4 is around, and one over p1 and p2 is refused. Inline controls
  // and those that share no block are passed over.
  for (const other of edit.get('contentControls')) {
    if (other.inlineNodeId !== undefined || !other.blockIds?.some((one) => covered.has(one))) continue
    const isInside = other.blockIds.every((one) => covered.has(one))
    const isAround = [...covered].every((one) => other.blockIds!.includes(one))
    if (!isInside && !isAround) {
      throw new KernelFailure('InvalidArgument', `Content control ${other.id} would be covered in part.`)
    }
    // A control over exactly the same blocks is both inside and around. It counts as around, so
    // the new control becomes its child and no two controls are each other's parent.
    if (isInside && !isAround) inner.add(other.id)
    else parentId = other.id
  }
  // `blockIds` lists everything covered, `rootBlockIds` only the blocks that were named. Filling
  // and deleting work on the roots and fall back on `blockIds` where there are none.
  const control = {
    ...base,
    ...(parentId !== undefined && { parentId }),
    blockIds: [...covered],
    rootBlockIds: blockIds,
  }
  // Only inner controls that had the same parent as the new one move under it. With X around Y,
  // both inside the new control, X moves and Y keeps X as its parent.
  const others = edit
    .get('contentControls')
    .map((one) => (inner.has(one.id) && one.parentId === parentId ? { ...one, parentId: id } : one))
  edit.set('contentControls', [...others, control])
}

function wrapInline(
  edit: DocumentEdit,
  range: NonNullable<DocxCommand<'contentControl.insert'>['range']>,
  base: ContentControl,
): void {
  const { anchor, focus } = range
  if (anchor.blockId !== focus.blockId) {
    throw new KernelFailure('InvalidArgument', 'A content control within the text lies in one paragraph.')
  }
  // Kept here and put back after the wrapping, so that the command leaves the selection as it was.
  const { selection } = edit
  const before = new Set(edit.get('contentControls').map(({ id }) => id))
  const pieces: string[] = []
  // The callback runs once for each piece that gets wrapped and notes the id of its group. The
  // number of pieces then shows whether the range could be wrapped as a whole.
  wrapRange(edit, range, (children) => {
    const nodeId = edit.ids.next('group')
    pieces.push(nodeId)
    return { id: nodeId, type: 'inlineGroup', contentControlId: base.id, children }
  })
  // A control has a single `inlineNodeId`, so it can't stand for several groups, nor for none when
  // nothing was wrapped.
  if (pieces.length !== 1 || before.has(base.id)) {
    throw new KernelFailure('InvalidArgument', 'The range cuts through another element of the text.')
  }
  edit.selection = selection
  edit.set('contentControls', [
    ...edit.get('contentControls'),
    { ...base, inlineNodeId: pieces[0]!, blockIds: [anchor.blockId] },
  ])
}

/**
 * Text and sizes are tested against undefined, so an empty alternative text or a size of 0 is
 * passed on and only missing ones are left out.
 */
function picture(edit: DocumentEdit, value: ControlValue & { readonly kind: 'image' }): PictureNode {
  const { assetId, altText, widthPx, heightPx } = value
  return {
    id: edit.ids.next('insert'),
    type: 'inlinePicture',
    src: '',
    assetId,
    ...(altText !== undefined && { altText }),
    ...(widthPx !== undefined && { widthPx }),
    ...(heightPx !== undefined && { heightPx }),
  }
}

/** A value as the content of paragraphs that look like the one that holds it now. */
function contentOf(
  edit: DocumentEdit,
  value: ControlValue,
  like: ParagraphBlock,
  placeholder: string,
  /** The control whose question it answers. */
  asking?: ContentControl,
): ParagraphBlock[] {
  // The copies take over every property of `like` but its children, and each gets a new id. The
  // children still matter: the format of the new text is read from their start, which is why
  // callers choose with care what they put there.
  const { children: _, ...looks } = like
  const shown = typingFormat(like, 0)
  const format = asking ? answerFormat(shown, asking) : shown
  const plain = (lines: readonly (readonly InlineNode[])[]): ParagraphBlock[] =>
    lines.map((children) => ({ ...looks, id: edit.ids.paragraph(), children }))
  switch (value.kind) {
    case 'empty':
      // The prompt is written in a color of its own, by which `withoutGray` later recognizes a
      // format that came from a prompt.
      return plain([edit.textNodes(placeholder, { ...format, color: PROMPT_COLOR })])
    case 'text':
      // The pair `\r\n` is tried first, so "a\r\nb" gives two paragraphs and not three. Empty text
      // still gives one paragraph, which `fillBlocks` needs as its head.
      return plain(value.text.split(/\r\n|\r|\n/).map((line) => edit.textNodes(line, withoutGray(format))))
    case 'richText':
      return richBlocks(edit, value.paragraphs, withoutGray(format)).map((block) =>
        block.id === '' ? { ...block, id: edit.ids.paragraph() } : block,
      )
    case 'image':
      return plain([[picture(edit, value)]])
  }
}

/**
 * An answer takes its format from the text it replaces. If that was the prompt, the answer would
 * go on looking like one.
 */
const withoutGray = (format: ReturnType<typeof typingFormat>) =>
  format.color === PROMPT_COLOR ? patchTextFormat(format, { color: null }) : format

const EMPTY = { kind: 'empty' } as const

/** Lists of older forms are fields, which show one of their choices. */
function chooseInField(edit: DocumentEdit, id: string, [value]: readonly ControlValue[]): boolean {
  // False means that the id belongs to no such list, and `setData` goes on to the content
  // controls; true means that the work is done. Only the first value counts. A missing value or
  // one that isn't text is treated as empty text, which has to be among the choices like any
  // other.
  const { node } = findInlineNode(edit.document, id) ?? {}
  if (node?.type !== 'field' || !node.formField?.choices) return false
  const choice = value?.kind === 'text' ? value.text : ''
  if (!node.formField.choices.includes(choice)) {
    throw new KernelFailure('InvalidArgument', `"${choice}" is none of the choices.`)
  }
  const { selection } = edit
  const place = findNode(edit, id, 'List', 'field')
  replaceNode(edit, place, [{ ...place.node, formField: { ...node.formField, choice } }])
  edit.selection = selection
  return true
}

/** Pictures with the size that they have in their control. */
function withPictureSizes(
  edit: DocumentEdit,
  { inlineNodeId, blockIds = [] }: ContentControl,
  command: DocxCommand<'contentControl.data.set'>,
): readonly ControlValue[] {
  // The paragraph by which pictures are measured: the one that holds the inline group, or else the
  // first paragraph among the blocks. A control without any, such as one round a table alone,
  // passes its pictures on with the sizes they came with.
  const place =
    inlineNodeId === undefined
      ? blockIds.find((one) => edit.block(one).type === 'paragraph')
      : findNode(edit, inlineNodeId, 'Content control', 'inlineGroup').paragraph.id
  return command.values.map((value) =>
    value.kind === 'image' && place !== undefined ? { ...value, ...pictureSizeAt(edit, place, command, value) } : value,
  )
}

function setData(edit: DocumentEdit, command: DocxCommand<'contentControl.data.set'>): void {
  // The wish to track is remembered and the edit switched to untracked, because the tracked marks
  // are put together by hand in `written`. The last line of this function sets the flag anew.
  const { isTracked } = edit
  edit.isTracked = false
  const { id } = command
  // These lists are field nodes in the text with no need of an entry among the content controls,
  // so looking for one first could end in NotFound.
  if (chooseInField(edit, id, command.values)) return
  const control = controlOf(edit, id)
  const values = withPictureSizes(edit, control, command)
  const placeholder = promptOf(control)
  // No values at all means the same as one empty value: the control asks its question again.
  const [given = EMPTY, ...more] = values
  // Many lists begin with their question: whoever chooses that has chosen nothing.
  const isQuestion = control.type === 'dropDownList' && given.kind === 'text' && given.text === placeholder
  const first = isQuestion ? EMPTY : given
  // Set only when an answer replaces a prompt that is showing. The answer then gets its format
  // from `answerFormat`, and `written` doesn't mark the prompt as deleted text.
  const asking = control.importedShowingPlaceholder && first.kind !== 'empty' ? control : undefined
  // More letters are typed behind them, and all are accepted or rejected together.
  const isWritten =
    isTracked && first.kind === 'text' && (isChosen(control) || (asking !== undefined && isTypedIn(control)))
  /** What is chosen takes the place of the answer before, which stays until that is accepted. */
  const written = ({ id: blockId, children: old }: ParagraphBlock, children: readonly InlineNode[]) => {
    if (!isWritten) return children
    // With "Red" as the old answer and "Blue" as the new one, the content becomes "Red" marked as
    // deleted, followed by "Blue" marked as inserted. A prompt was nobody's answer, so it goes
    // without a mark.
    const gone = asking ? [] : deleteTracked(old, 0, inlineLength(old), edit.changeAuthor)
    return [...gone, ...edit.asInsertedIn(blockId, children)]
  }
  if (control.inlineNodeId !== undefined) {
    const { node, paragraph } = findNode(edit, control.inlineNodeId, 'Content control', 'inlineGroup')
    // With the children of the group in place of the paragraph's, the format is read from the
    // start of the control and not from the words before it.
    const like = { ...paragraph, children: node.children }
    // An inline control can't hold paragraphs, so all lines of all values are joined with line
    // breaks.
    const children = inLines(
      edit,
      [first, ...more].flatMap((value) => contentOf(edit, value, like, placeholder, asking)),
    )
    setInlineContent(edit, node.id, written(like, children))
  } else if (control.rowIds?.length) repeatRows(edit, control, values, placeholder)
  else {
    const roots = (control.rootBlockIds ?? control.blockIds ?? []).map((one) => edit.block(one))
    // A control that holds no paragraph of its own, only a table for instance, takes a blank one
    // as the model.
    const like = roots.find((block) => block.type === 'paragraph') ?? createParagraph('')
    const paragraphs = [first, ...more].flatMap((value) => contentOf(edit, value, like, placeholder, asking))
    // Who fills in a form gets new lines, no paragraphs.
    const isAnswer = first.kind === 'text' && more.length === 0 && isFormOnly(edit.document)
    // In a form, the answer "a\nb" becomes one paragraph with a line break in it; elsewhere it
    // becomes two paragraphs.
    const blocks = (isAnswer ? [{ ...paragraphs[0]!, children: inLines(edit, paragraphs) }] : paragraphs).map(
      (one) => ({
        ...one,
        children: written({ ...like, id: one.id }, one.children),
      }),
    )
    fillBlocks(edit, control, roots, blocks)
  }
  // Fetched again because `fillBlocks` and `repeatRows` have stored an entry with new block or row
  // ids. Building on `control` would bring the old ids back.
  const { importedShowingPlaceholder: _, date: old, ...rest } = controlOf(edit, id)
  const { value: __, ...looks } = old ?? {}
  // A day that comes with the value goes before one read from its text. If neither gives a day,
  // the stored date is dropped, so that it can't contradict the text now shown.
  const day = old && first.kind === 'text' ? (first.day ?? typedControlDay(first.text, old)) : undefined
  const date = old && { date: { ...looks, ...(day !== undefined && { value: `${day}T00:00:00Z` }) } }
  replaceControl(edit, { ...rest, ...date, ...(first.kind === 'empty' && { importedShowingPlaceholder: true }) })
  // On only if the new content carries tracked marks; otherwise the edit ends as untracked, even
  // if it began as tracked.
  edit.isTracked = isWritten
}

/** Whether a control's answers are chosen from a list or a calendar. */
const isChosen = (control: ContentControl) =>
  (control.type === 'dropDownList' || control.type === 'comboBox' || control.type === 'date') &&
  !hasLockedContents(control)

/**
 * A break goes before every paragraph but the first, so three paragraphs give two breaks. Only the
 * children survive; the properties of the paragraphs are lost.
 */
const inLines = (edit: DocumentEdit, paragraphs: readonly ParagraphBlock[]): InlineNode[] =>
  paragraphs.flatMap(({ children }, index) => [
    ...(index > 0 ? [{ id: edit.ids.next('insert'), type: 'break', breakType: 'line' } as const] : []),
    ...children,
  ])

/** Fields that a decision about tracked changes has emptied ask again what they asked before. */
export function askAgain(edit: DocumentEdit, before: WordDocument): void {
  const { document } = edit
  // A control must have had text before and have none now, so fields that were empty all along
  // aren't touched. Filling in an empty value is never tracked, which leaves `edit.isTracked` off
  // after each control that asks again.
  for (const control of document.contentControls)
    if (
      control.placeholder !== undefined &&
      (isTypedIn(control) || isChosen(control)) &&
      isControlInBody(document, control) &&
      contentControlText(document, control) === '' &&
      contentControlText(before, control) !== ''
    )
      setData(edit, { type: 'contentControl.data.set', id: control.id, values: [{ kind: 'empty' }] })
}

/** The content of a control is replaced although it's locked: that's what a form is for. */
function setInlineContent(edit: DocumentEdit, nodeId: string, children: readonly InlineNode[]): void {
  const { paragraph } = findNode(edit, nodeId, 'Content control', 'inlineGroup')
  // Nodes are copied on the way down and the group gets its new children wherever it is nested.
  // The old content of the group isn't searched, since it is replaced as a whole.
  const visit = (nodes: readonly InlineNode[]): InlineNode[] =>
    nodes.map((node) => {
      if (node.id === nodeId) return { ...node, children } as InlineNode
      const inner = childrenOf(node)
      return inner ? ({ ...node, children: visit(inner) } as InlineNode) : node
    })
  edit.affected.add(nodeId)
  edit.setContent(paragraph, visit(paragraph.children))
}

function fillBlocks(
  edit: DocumentEdit,
  control: ContentControl,
  roots: readonly WordBlock[],
  blocks: readonly ParagraphBlock[],
): void {
  const [old] = roots
  // Without a block to stand on there is no place for the new content, and the list of controls
  // stays as it is too.
  if (!old) return
  // The first paragraph keeps its identity, so that nothing that points to it is lost.
  const head: ParagraphBlock = { ...blocks[0]!, id: old.id }
  const isKept = old.type === 'paragraph'
  // Only a paragraph hands its id on to the first new one. If the control began with a table, the
  // new paragraphs keep their own ids and the table's id disappears.
  const next = isKept ? [head, ...blocks.slice(1)] : blocks
  edit.blocks.splice(old.id, 0, 1, next)
  for (const block of roots.slice(1)) edit.blocks.splice(block.id, 0, 1, [])
  for (const block of next) edit.affected.add(block.id)
  const gone = new Set(idsInside(roots))
  const ids = next.map(({ id }) => id)
  // Repairs the block lists of other controls by putting the new ids where the first vanished one
  // stood. With a, b, c, d in the list, b and c gone and b, x new, the result is a, b, x, d. Lists
  // that held none of the vanished blocks come back unchanged.
  const refit = (list: readonly string[] | undefined): readonly string[] | undefined => {
    const at = list?.findIndex((one) => gone.has(one)) ?? -1
    if (!list || at < 0) return list
    return [...list.slice(0, at), ...ids, ...list.slice(at).filter((one) => !gone.has(one))]
  }
  edit.set(
    'contentControls',
    edit.get('contentControls').flatMap((one): ContentControl[] => {
      if (one.id === control.id) return [{ ...one, blockIds: ids, rootBlockIds: ids }]
      // Controls nested in the filled one are dropped once all their blocks are gone. The walk up
      // the parents is needed because a control around the filled one may cover exactly the same
      // blocks, and that one has to stay.
      const isInside = one.blockIds?.every((id) => gone.has(id)) && one.parentId !== undefined
      if (isInside && isWithin(edit, one, control.id)) return []
      const blockIds = refit(one.blockIds)
      const rootBlockIds = refit(one.rootBlockIds)
      return [{ ...one, ...(blockIds && { blockIds }), ...(rootBlockIds && { rootBlockIds }) }]
    }),
  )
}

/**
 * Climbs from parent to parent until it meets the id or the chain ends, so a control isn't within
 * itself. A parent that isn't in the list ends the climb with false. It relies on chains without
 * loops.
 */
function isWithin(edit: DocumentEdit, { parentId }: ContentControl, id: string): boolean {
  if (parentId === undefined || parentId === id) return parentId === id
  const parent = edit.get('contentControls').find((one) => one.id === parentId)
  return parent !== undefined && isWithin(edit, parent, id)
}

/** A control round table rows repeats its first row for each value. */
function repeatRows(
  edit: DocumentEdit,
  control: ContentControl,
  values: readonly ControlValue[],
  placeholder: string,
): void {
  const rowIds = new Set(control.rowIds)
  // For a control round rows, the first block id has to be that of the table.
  const table = edit.table(control.blockIds![0]!)
  const at = table.rows.findIndex((row) => rowIds.has(row.id))
  const model = table.rows[at]
  if (!model) return
  // The control never loses its last row: with no values, one row remains and shows the prompt.
  const lines = values.length > 0 ? values : [{ kind: 'empty' as const }]
  const rows = lines.map((value, index): TableRow => {
    // The first value reuses the model row and its id; further values get copies. The row travels
    // in a table of its own because `copyBlocks` takes blocks, not rows.
    const [copy] = index === 0 ? [{ ...table, rows: [model] }] : copyBlocks(edit, [{ ...table, rows: [model] }])
    const row = (copy as typeof table).rows[0]!
    const [cell, ...others] = row.cells
    const like = cell!.blocks.find((block) => block.type === 'paragraph') ?? createParagraph('')
    // Only the first cell receives the value. The other cells stay as they are in the model row.
    return { ...row, cells: [{ ...cell!, blocks: contentOf(edit, value, like, placeholder) }, ...others] }
  })
  const kept = table.rows.filter((row) => !rowIds.has(row.id))
  // `at` was found in the full table but fits the kept rows too, since no row before it belongs to
  // the control. With rows h, r1, r2, f, a control over r1 and r2 and three values, the table
  // becomes h, r1, two copies, f.
  edit.replace({ ...table, rows: kept.toSpliced(at, 0, ...rows) })
  // The control now covers all the new rows, so the next filling replaces them together instead of
  // adding to them.
  replaceControl(edit, { ...control, rowIds: rows.map(({ id }) => id) })
}

function deleteControl(edit: DocumentEdit, id: string): void {
  const control = controlOf(edit, id)
  edit.checkRemoval(control)
  edit.affected.add(id)
  if (control.inlineNodeId !== undefined) {
    const { node, paragraph, offset } = findNode(edit, control.inlineNodeId, 'Content control', 'inlineGroup')
    const length = inlineLength(node.children)
    // The offsets count from the start of the paragraph, and an empty group has no length to
    // delete.
    if (length > 0) edit.deleteInlines(paragraph.id, offset, offset + length, id)
    // Deleting the content may leave the empty group behind, so it is looked for again and
    // removed. When tracked it stays, because the deleted text still stands in it.
    if (!edit.isTracked) {
      const left = findLeft(edit, control.inlineNodeId)
      if (left) replaceNode(edit, left, [])
    }
    return edit.select(paragraph.id, offset)
  }
  if (control.rowIds?.length) {
    const table = edit.table(control.blockIds![0]!)
    const rows = table.rows.filter((row) => !control.rowIds!.includes(row.id))
    // If every row belonged to the control, the whole table goes, as it would be left without
    // rows.
    if (rows.length === 0) edit.deleteBlocks([table.id])
    else edit.replace({ ...table, rows })
  } else edit.deleteBlocks(control.rootBlockIds ?? control.blockIds ?? [])
  // A tracked deletion can still be rejected, so the control keeps its entry in the list.
  if (edit.isTracked) return
  edit.set(
    'contentControls',
    edit.get('contentControls').filter((one) => one.id !== id),
  )
}

function findLeft(edit: DocumentEdit, id: string) {
  // `findNode` throws when the node is missing. Here that is an expected outcome, as the group may
  // have vanished along with its content.
  try {
    return findNode(edit, id, 'Content control', 'inlineGroup')
  } catch {
    return undefined
  }
}

// Check boxes

function insertCheckBox(edit: DocumentEdit, command: DocxCommand<'checkBox.insert'>): void {
  const { at, kind, checked = false, title, tag } = command
  const format = edit.typingFormat(edit.paragraph(at.blockId), at.offset)
  const symbol = checked ? CHECKED : UNCHECKED
  // A function, because the form field draws no sign in the text and so needs no nodes made for
  // it.
  const box = () => edit.textNodes(symbol.char, patchTextFormat(format, { fontFamily: symbol.font! }))
  if (kind === 'symbol') return edit.insertInlines(at, box())
  if (kind === 'formField') {
    return edit.insertInlines(at, [
      {
        id: command.id ?? edit.ids.next('insert'),
        type: 'field',
        fieldType: 'FORMCHECKBOX',
        instruction: 'FORMCHECKBOX',
        syntax: 'complex',
        children: [],
        formField: { enabled: true, ...(title && { name: title }), checkBox: { checked } },
      },
    ])
  }
  // What remains is a content control, made of two halves that name each other: the group holds
  // the control's id, and the entry holds the group's id. Both ids are therefore fixed before
  // either half is written.
  checkNewId(edit, command.id)
  const id = edit.ids.control(command.id)
  const inlineNodeId = edit.ids.next('group')
  edit.insertInlines(at, [{ id: inlineNodeId, type: 'inlineGroup', contentControlId: id, children: box() }])
  const control: ContentControl = {
    id,
    ...(tag && { tag }),
    ...(title && { title }),
    type: 'checkBox',
    checkBox: { checked, checkedSymbol: CHECKED, uncheckedSymbol: UNCHECKED },
    inlineNodeId,
    blockIds: [at.blockId],
  }
  edit.set('contentControls', [...edit.get('contentControls'), control])
}

/** The sign of a box. Programs without its font know a symbol by its code, but would show a letter as such. */
function signNodes(edit: DocumentEdit, { char, font }: CheckBoxSymbol, format: TextFormat): readonly InlineNode[] {
  const nodes = edit.textNodes(char, font ? patchTextFormat(format, { fontFamily: font }) : format)
  // Moves a one-byte code into the range from F000: `þ`, code FE, becomes F0FE. A character that
  // is there already stays the same. `☒`, code 2612, would turn into F612, so it fails the next
  // test and remains plain text.
  const code = char.charCodeAt(0) | 0xf000
  if (!font || !isWingdingsFamily(font) || (char > '\u00ff' && code !== char.charCodeAt(0))) return nodes
  const symbol = { font, char: code.toString(16).toUpperCase() }
  return nodes.map((node) =>
    node.type === 'text' ? { ...node, sourceType: 'symbol', __wordSymbolSource: symbol } : node,
  )
}

/** Another sign in a box, with the words that somebody wrote beside it. Nothing where it shows none. */
function withSign(
  nodes: readonly InlineNode[],
  sign: readonly InlineNode[],
  box: ContentControl,
): InlineNode[] | undefined {
  // Searches depth first and changes the first text that begins with one of the box's signs. The
  // nodes above it are copied on the way back, and everything beside it is kept.
  for (const [index, node] of nodes.entries()) {
    // Destructuring takes a whole character, even one of two code units, and `shown.length` below
    // then cuts off exactly that. From "☐ Yes" the rest is " Yes".
    const [shown = ''] = node.type === 'text' ? node.text : ''
    if (node.type === 'text' && tickedBy(shown, box) !== undefined) {
      const rest = node.text.slice(shown.length)
      return nodes.toSpliced(index, 1, ...sign, ...(rest ? [{ ...node, text: rest }] : []))
    }
    // A sign in deleted text is no longer the one that the box shows, so the search passes it by.
    const inner = isDeletion(node) ? undefined : withSign(childrenOf(node) ?? [], sign, box)
    if (inner) return nodes.with(index, { ...node, children: inner } as InlineNode)
  }
  return undefined
}

function updateCheckBox(edit: DocumentEdit, command: DocxCommand<'checkBox.update'>): void {
  const { target, checked, checkedSymbol, uncheckedSymbol, defaultChecked, sizeHalfPoints, enabled } = command
  const found = findInlineControl(edit.document, target)
  if (!found) throw new KernelFailure('NotFound', 'Check box not found.')
  const { selection } = edit
  // A command without `checked` keeps the present state, so symbols or sizes can change on their
  // own.
  const isChecked = checked ?? found.checked
  if (found.kind === 'formField') {
    edit.isTracked = false
    const place = findNode(edit, found.nodeId, 'Check box', 'field')
    const { formField = {} } = place.node
    const box = patchFormat({ ...formField.checkBox, checked: isChecked }, {
      ...(defaultChecked !== undefined && { defaultChecked }),
      ...(sizeHalfPoints !== undefined && { sizeHalfPoints }),
    } as object)
    const next = { ...formField, checkBox: box, ...(enabled !== undefined && { enabled }) }
    replaceNode(edit, place, [{ ...place.node, formField: next }])
  } else if (found.kind === 'contentControl') {
    // Only a change of state is tracked. New symbols for the same state are written straight in.
    const isTracked = edit.isTracked && isChecked !== found.checked
    edit.isTracked = false
    const control = controlOf(edit, target.id!)
    const box = {
      ...control.checkBox,
      checked: isChecked,
      ...(checkedSymbol && { checkedSymbol }),
      ...(uncheckedSymbol && { uncheckedSymbol }),
    }
    replaceControl(edit, { ...control, checkBox: box })
    const symbol = isChecked ? (box.checkedSymbol ?? CHECKED) : (box.uncheckedSymbol ?? UNCHECKED)
    // The same id for node and block means that the control stands round the paragraph itself,
    // which has no inline group to look up.
    const isParagraph = found.nodeId === found.blockId
    const node = isParagraph
      ? edit.paragraph(found.blockId)
      : findNode(edit, found.nodeId, 'Check box', 'inlineGroup').node
    const format = collectTextSpans(node.children)[0]?.format ?? {}
    const text = signNodes(edit, symbol, format)
    const ticked = { ...control, checkBox: box }
    const content = isTracked
      ? changeSign(node.children, text, ticked, edit.changeAuthor)
      : withSign(node.children, text, ticked)
    // Where no sign was found to exchange, the new sign becomes the whole content.
    if (isParagraph) edit.setContent(edit.paragraph(node.id), content ?? text)
    else setInlineContent(edit, node.id, content ?? text)
    edit.isTracked = isTracked && content !== undefined
  } else {
    const { blockId, offset, length } = found
    // A bare symbol has no entry that could remember its signs, so they come from the command or
    // the defaults.
    const symbol = isChecked ? (checkedSymbol ?? CHECKED) : (uncheckedSymbol ?? UNCHECKED)
    edit.checkBlocks([blockId])
    edit.replaceText(blockId, offset, offset + length, symbol.char)
    if (symbol.font) {
      const fontFamily = symbol.font
      // The text is already replaced, so the range is measured by the new sign and not by
      // `length`, which belongs to the old one.
      edit.changeInlines(blockId, offset, offset + symbol.char.length, (node) =>
        node.type === 'text' ? { ...node, format: patchTextFormat(node.format, { fontFamily }) } : node,
      )
    }
  }
  edit.selection = selection
}

export const controlCommands = {
  'contentControl.insert': insertControl,
  'contentControl.update'(edit, command) {
    // `type` and `id` are taken out, so that the patch holds only properties of the control and
    // can't give it another id.
    const { type: _, id, ...patch } = command
    edit.isTracked = false
    replaceControl(edit, patchFormat<ContentControl>(controlOf(edit, id), patch as Patch<ContentControl>))
  },
  'contentControl.data.set': (edit, command) => whereControlStands(edit, command.id, (at) => setData(at, command)),
  'contentControl.delete': (edit, { id }) => whereControlStands(edit, id, (at) => deleteControl(at, id)),
  'contentControl.unwrap'(edit, { id }) {
    // Set before the place of the control is looked up. The handlers work on the `at` they are
    // handed, not on `edit`, because the control may stand in a side text.
    edit.isTracked = false
    whereControlStands(edit, id, (at) => unwrapControl(at, controlOf(at, id)))
  },
  'checkBox.insert': insertCheckBox,
  'checkBox.update': (edit, command) =>
    whereControlStands(edit, command.target.id ?? '', (at) => updateCheckBox(at, command)),
} satisfies CommandFamily
