/*
 * Carries out the commands that insert, split, join, delete, format, move and copy paragraphs and
 * other blocks, and gives other code the means to place blocks and to apply paragraph formats. A
 * format patch passes through withFormat, which settles style, list, measures and direction in
 * that order and returns a new paragraph; paragraph.format then hands it to changeProperties. New,
 * moved and copied blocks go in through insertBlocks or appendBlocks, mostly by way of placeAfter.
 * Section breaks are parted from other blocks before a deletion or move, because they are handled
 * without tracking. Handlers that switch edit.isTracked for one step set it back where later steps
 * depend on it.
 */
import { KernelFailure } from '@/kernels/frame'
import {
  type DocxCommand,
  inlineLength,
  lineAcross,
  type ParagraphBlock,
  type ParagraphFormat,
  type Patch,
  resolveParagraphFormats,
  resolveStyle,
  type WordBlock,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { patchFormat } from '../edit/inline-edit'
import { assignParagraphIds } from '../edit/rekey'
import { orderSections, removeSectionBreak } from '../edit/section-breaks'
import { moveTracked } from '../track/moves'
import { changeProperties } from '../track/properties'
import { copyBlocks } from './copy-blocks'
import type { CommandFamily } from './family'
import { partTables } from './insert-blocks'
import { bindToList, blockAbove, joinListOfType, leaveList, listBeside, withListIndents } from './lists'

/** A new paragraph that looks like its neighbour; beside a heading, caption or the like it is one of the text after those. */
function like(edit: DocumentEdit, neighbour: ParagraphBlock | undefined, named: string | undefined, text: string) {
  const id = edit.ids.paragraph(named)
  if (!neighbour) return { id, type: 'paragraph', format: {}, children: edit.textNodes(text, {}) } as const
  const { format, styleId, __paragraphMarkFormat } = neighbour
  // A page break before the neighbour would otherwise be repeated before each new line, and list
  // type and level mean nothing without the list itself.
  const { pageBreakBefore: _, listType: __, listLevel: ___, ...kept } = format
  const styles = edit.get('styles')
  const nextId = styleId === undefined ? undefined : resolveStyle(styles, styleId)?.nextStyleId
  const isFollowed = nextId !== undefined && nextId !== styleId && styles.some((style) => style.id === nextId)
  // The new paragraph breaks with its neighbour's look if the style names another existing style
  // to follow it, or if the neighbour is a heading or title. A style that names itself as the next
  // one goes on.
  const isAlone = isFollowed || neighbour.outlineLevel !== undefined || /^heading|^title/i.test(styleId ?? '')
  // A heading followed by "BodyText" gives that style; one followed by "Normal", or by a style
  // that the document lacks, gives a paragraph without a styleId.
  const newStyleId = isAlone ? (nextId === 'Normal' || !isFollowed ? undefined : nextId) : styleId
  const textFormat = isAlone ? {} : edit.typingFormat(neighbour, Infinity)
  const paragraph: ParagraphBlock = {
    id,
    type: 'paragraph',
    format: isAlone || neighbour.listId !== undefined ? {} : kept,
    children: edit.textNodes(text, textFormat),
    ...(newStyleId !== undefined && { styleId: newStyleId }),
    ...(__paragraphMarkFormat && !isAlone && { __paragraphMarkFormat }),
  }
  return paragraph
}

/** Section breaks, and all other blocks. */
function partedBreaks(edit: DocumentEdit, blockIds: readonly string[]): readonly [string[], string[]] {
  // Both lists keep the order in which the ids were given.
  const isBreak = (id: string) => edit.block(id).type === 'sectionBreak'
  return [blockIds.filter(isBreak), blockIds.filter((id) => !isBreak(id))]
}

const paragraphOf = (block: WordBlock | undefined) => (block?.type === 'paragraph' ? block : undefined)

/** Puts blocks behind another, or at the end of the body. */
export function placeAfter(
  edit: DocumentEdit,
  afterBlockId: string | null | undefined,
  blocks: readonly WordBlock[],
): void {
  // The two empty values differ: undefined means the end of the body, null means its very start.
  // In a body without blocks, null also comes down to appending.
  if (afterBlockId === undefined) return edit.appendBlocks(blocks)
  if (afterBlockId === null) {
    const first = edit.blocks.at(0)
    return first ? edit.insertBlocks(first.id, 'before', blocks, true) : edit.appendBlocks(blocks)
  }
  edit.block(afterBlockId)
  edit.insertBlocks(afterBlockId, 'after', blocks)
}

/** Indents and spaces in points, and what stands for them in characters, in lines or by itself, which would win. */
export const MEASURES = [
  ['leftIndentPt', { __leftIndentChars: 0 }],
  ['rightIndentPt', { __rightIndentChars: 0 }],
  ['firstLineIndentPt', { __firstLineIndentChars: 0 }],
  ['spaceBeforePt', { __spaceBeforeLines: 0, autoSpaceBefore: false }],
  ['spaceAfterPt', { __spaceAfterLines: 0, autoSpaceAfter: false }],
] as const satisfies readonly (readonly [keyof ParagraphFormat, ParagraphFormat])[]

/** A patch whose indents and spaces hold, whatever the paragraph or its style has in other measures. */
function withHoldingMeasures(edit: DocumentEdit, paragraph: ParagraphBlock, patch: Patch<ParagraphFormat>) {
  // A patch that touches no indent or space goes through as the same object.
  if (!MEASURES.some(([points]) => patch[points] !== undefined)) return patch
  const styles = edit.get('styles')
  const style = resolveStyle(styles, paragraph.styleId ?? 'Normal')?.paragraphFormat
  const { paragraphFormat: seen } = resolveParagraphFormats(styles, paragraph)
  const ended = MEASURES.flatMap(([points, others]) => {
    // Dialogs tell all that they show: automatic space stays if it is the same.
    const isSame = points.startsWith('space') && patch[points] === seen[points]
    if (typeof patch[points] !== 'number' || isSame) return []
    // Only a value that is in force, in the paragraph or else in its style, needs to be ended, and
    // one that the patch names itself is left to the patch. With __leftIndentChars at 200, a
    // leftIndentPt of 36 adds __leftIndentChars: 0; without it, nothing is added.
    return Object.entries(others).filter(
      ([other]) => patch[other] === undefined && (paragraph.format[other] ?? style?.[other]),
    )
  })
  return { ...patch, ...Object.fromEntries(ended) }
}

/**
 * Centred and justified text has no entry here and so stays as it is when the direction turns.
 */
const OTHER_SIDE: Readonly<Record<string, string>> = { left: 'right', right: 'left' }

/** A paragraph that is turned round keeps to the side where its lines begin, or end. */
function withMirroredSide({ format }: ParagraphBlock, patch: Patch<ParagraphFormat>): Patch<ParagraphFormat> {
  const { rightToLeft, alignment } = patch
  const side = format.alignment === undefined ? undefined : OTHER_SIDE[format.alignment]
  // Null and a missing value both count as left to right, so clearing a direction that was never
  // set turns nothing. A right-aligned paragraph that becomes right to left gets "left", unless
  // the patch names an alignment itself.
  const isTurned = rightToLeft !== undefined && (rightToLeft ?? false) !== (format.rightToLeft ?? false)
  return isTurned && side !== undefined && alignment === undefined ? { ...patch, alignment: side } : patch
}

/**
 * The format as callers write it, with the two members that the model keeps on the paragraph and
 * not in its format.
 */
type WrittenFormat = ParagraphFormat & Pick<ParagraphBlock, 'outlineLevel' | 'lineHeightRule'>

/** A paragraph with what a patch says of it, be it kept in its format or beside it. A list goes on with the block above. */
export function withFormat(
  edit: DocumentEdit,
  paragraph: ParagraphBlock,
  patch: DocxCommand<'paragraph.format'>['format'],
  above = () => blockAbove(edit, paragraph.id),
): ParagraphBlock {
  // The members taken out here need more than a plain patch. Their order below matters: the style
  // comes first since it clears list and direct formats, which would otherwise wipe what the same
  // patch sets.
  const { styleId, outlineLevel, lineHeightRule, listType, listLevel, ...rest } = patch
  // A style takes away the list that the paragraph had, not the one that comes with it.
  let next = styleId === undefined ? paragraph : withStyle(edit, paragraph, styleId)
  if (listType !== undefined)
    next = listType === null ? leaveList(edit, next) : joinListOfType(edit, next, listType, above())
  // This follows the list type, so that the level is bound to the list just joined and not to the
  // one before.
  if (typeof listLevel === 'number') next = bindToList(edit, next, next.listId, listLevel)
  // Measures are worked out against next, whose style and list are already the new ones.
  const indented = withListIndents(edit, next, withHoldingMeasures(edit, next, rest))
  let format = patchFormat<ParagraphFormat>(next.format, withMirroredSide(next, indented))
  // A number and a rule for the line height exclude each other. A new number drops the old rule,
  // and a rule drops the number; if a patch brings both, the rule stays.
  if (rest.lineSpacing !== undefined) next = without(next, 'lineHeightRule')
  if (lineHeightRule) {
    const { lineSpacing: _, ...others } = format
    format = others
  }
  next = { ...next, format }
  if (outlineLevel !== undefined) next = patchFormat<ParagraphBlock>(next, { outlineLevel })
  if (lineHeightRule !== undefined) next = patchFormat<ParagraphBlock>(next, { lineHeightRule })
  // Borders kept beside the format would stand next to the preset, so a patch that names a preset,
  // even to clear it, removes them.
  return rest.borderPreset === undefined ? next : without(next, '__paragraphBorders')
}

/**
 * For paragraphs that are written one below the other: whose list and level a new one goes on with. One that names no level
 * is beside the last one that named none, not beside the deeper entries below that.
 */
export function listLeader(above?: WordBlock) {
  type Named = { readonly listLevel?: number | null }
  let last = above
  let plain = above
  const listOf = (block: WordBlock | undefined) => (block?.type === 'paragraph' ? block.listId : undefined)
  return {
    // After entries A without a level, B at level 1 and then C without one, C goes on with A as
    // long as A and B share a list. If another list or plain text came between, it goes on with
    // the last block.
    for: ({ listLevel }: Named) =>
      typeof listLevel !== 'number' && listOf(plain) !== undefined && listOf(plain) === listOf(last) ? plain : last,
    follow(made: WordBlock, { listLevel }: Named) {
      last = made
      if (typeof listLevel !== 'number') plain = made
    },
  }
}

/** Paragraphs as callers write them: their formats also say what the document keeps beside them. */
export function withWrittenFormats(edit: DocumentEdit, blocks: readonly WordBlock[]): WordBlock[] {
  // Each call has its own leader, and cells are handled by a call of their own, so a list in a
  // cell does not go on with one outside it.
  const leader = listLeader()
  return blocks.map((block) => {
    let next = block
    let named: { listLevel?: number } = {}
    if (block.type === 'table') {
      const rows = block.rows.map((row) => ({
        ...row,
        cells: row.cells.map((cell) => ({ ...cell, blocks: withWrittenFormats(edit, cell.blocks) })),
      }))
      next = { ...block, rows }
    } else if (block.type === 'paragraph' && block.listId === undefined) {
      // A paragraph that already has a listId skips this and is taken as it stands.
      const { listType, listLevel, outlineLevel, lineHeightRule, ...format } = block.format as WrittenFormat
      const written = {
        ...(listType && { listType }),
        ...(listType && listLevel !== undefined && { listLevel }),
        ...(outlineLevel !== undefined && { outlineLevel }),
        ...(lineHeightRule && { lineHeightRule }),
      }
      named = written
      // The format passed on is stripped of the written members, and withFormat puts them where
      // the model keeps them. The leader stands in for blockAbove, since the block above is found
      // among those being written, not in the document.
      if (Object.keys(written).length > 0) {
        next = withFormat(edit, { ...block, format }, written, () => leader.for(written))
      }
    }
    // This must come after the block is made: the leader answers for the blocks before it, and the
    // next one needs the listId that this one has now.
    leader.follow(next, named)
    return next
  })
}

export const paragraphCommands = {
  'paragraph.assignParaIds'(edit, { previousBlockIds, paraIds }) {
    edit.isTracked = false
    assignParagraphIds(edit, previousBlockIds, paraIds)
  },

  'paragraph.insert'(edit, command): DocxCommand | void {
    const { id, after, before, text = '', inheritTypography = true, comment } = command
    const near = after ?? before
    // Blocks beside a value, or by request, go outside the content control; the check of the
    // neighbour is then left out.
    const isOutside = command.outsideContentControl || edit.isValue(near)
    if (id !== undefined && edit.blocks.find(id)) {
      throw new KernelFailure('InvalidArgument', `A block with the id ${id} exists already.`)
    }
    const neighbour = near === undefined ? edit.blocks.at(edit.blocks.length - 1) : edit.block(near)
    if (near !== undefined && !isOutside) edit.checkBlocks([near])
    // A Windows line end is tried first and counts as one break. "a\r\nb\n" gives three
    // paragraphs, the last one empty, and an empty text still gives one.
    const lines = text.split(/\r\n|\r|\n/)
    const model = inheritTypography ? paragraphOf(neighbour) : undefined
    // Only the first paragraph takes the id asked for, as ids must not repeat.
    const blocks = lines.map((line, index) => like(edit, model, index === 0 ? id : undefined, line))
    if (near === undefined) edit.appendBlocks(blocks)
    else edit.insertBlocks(near, after !== undefined ? 'after' : 'before', blocks, isOutside)
    const last = blocks.at(-1)!
    const length = inlineLength(last.children)
    edit.select(last.id, length)
    // The comment is not added here but returned as a command of its own, over all new paragraphs
    // from the start of the first to the end of the last. It can only be built now that their ids
    // are known.
    if (comment === undefined || comment === null) return
    const record = typeof comment === 'string' ? { text: comment } : (comment as object)
    const range = { anchor: { blockId: blocks[0]!.id, offset: 0 }, focus: { blockId: last.id, offset: length } }
    return { type: 'comment.add', range, ...record } as DocxCommand
  },

  'paragraph.split'(edit, { at }) {
    // An offset beyond the text is drawn back to its end: 99 in a paragraph of length 5 splits at
    // 5 and leaves an empty one behind.
    edit.splitParagraph({ ...at, offset: Math.min(at.offset, inlineLength(edit.paragraph(at.blockId).children)) })
  },

  'paragraph.merge'(edit, { firstBlockId, secondBlockId }) {
    edit.checkBlocks([firstBlockId, secondBlockId])
    // A cell whose only paragraph went into another one would be left without any, and so would the text.
    const isBody = edit.blocks.isTopLevel(firstBlockId) && edit.blocks.isTopLevel(secondBlockId)
    // For a cell, the second paragraph must be in the same list of blocks as the first. Being next
    // to each other is not asked for.
    const areBeside = isBody || edit.listOf(firstBlockId).some(({ id }) => id === secondBlockId)
    if (firstBlockId === secondBlockId || !areBeside) {
      throw new KernelFailure('InvalidArgument', 'Only two paragraphs of the body or of one cell can be joined.')
    }
    edit.mergeParagraphs(firstBlockId, secondBlockId)
  },

  'paragraph.delete'(edit, { blockIds }) {
    edit.checkBlocks(blockIds)
    const [first] = blockIds
    // The position is read before anything goes, since the id can't be looked up afterwards to
    // place the caret.
    const position = first === undefined ? undefined : edit.blocks.positionOf(first)
    const { isTracked } = edit
    const [breaks, others] = partedBreaks(edit, blockIds)
    for (const id of breaks) removeSectionBreak(edit, id)
    // The other blocks are deleted as the caller chose, whatever the removal of the breaks did to
    // the switch.
    edit.isTracked = isTracked
    if (isTracked) for (const id of others) edit.keepSectionEnd(id)
    edit.deleteBlocks(others)
    if (position === undefined) return
    // The caret goes to the end of the paragraph before the gap, or else to the start of the one
    // now at that position. If neither is a paragraph, the selection is left alone.
    const near = paragraphOf(edit.blocks.at(position - 1)) ?? paragraphOf(edit.blocks.at(position))
    if (near) edit.select(near.id, edit.blocks.at(position - 1) === near ? inlineLength(near.children) : 0)
  },

  'paragraph.format'(edit, { blockIds, format }) {
    edit.checkBlocks(blockIds)
    let last: ParagraphBlock | undefined
    for (const blockId of blockIds) {
      // One list for all of them, whatever stands between.
      const above = () => last ?? listBeside(edit, blockIds, format.listType)
      // Each paragraph is written before the next is formed, and last is read back from the
      // document, so the next one can join the list that this one has just got.
      changeProperties(edit, withFormat(edit, edit.paragraph(blockId), format, above))
      last = edit.paragraph(blockId)
    }
  },

  'document.blocks.move'(edit, { blockIds, afterBlockId }) {
    // Blocks can't be put behind one of themselves: once lifted out, it would no longer be there
    // to mark the place.
    if (afterBlockId && blockIds.includes(afterBlockId)) return
    edit.checkBlocks(blockIds)
    if (typeof afterBlockId === 'string') edit.block(afterBlockId)
    const [breaks, others] = partedBreaks(edit, blockIds)
    if (breaks.length > 0 && typeof afterBlockId === 'string' && !edit.blocks.isTopLevel(afterBlockId)) {
      throw new KernelFailure('InvalidArgument', 'A section can begin only between blocks of the body.')
    }
    // Moves of sections can't be tracked: they stay when their text goes.
    if (edit.isTracked && others.length > 0) {
      for (const id of others) edit.keepSectionEnd(id)
      const copies = moveTracked(edit, others)
      // The copies go in with tracking off, so their placing is not recorded once more as an
      // insertion; tracking is on again before tables are parted.
      edit.isTracked = false
      placeAfter(edit, afterBlockId, copies)
      edit.isTracked = true
      partTables(edit, copies)
    } else {
      // Breaks alone come here even while changes are tracked. Sections are put in order only if a
      // break was among the blocks moved.
      edit.isTracked = false
      const lifted = edit.liftBlocks(blockIds)
      placeAfter(edit, afterBlockId, lifted)
      partTables(edit, lifted)
      if (breaks.length > 0) orderSections(edit)
    }
  },

  'document.blocks.copy'(edit, { blockIds, afterBlockId }) {
    // The originals stay where they are, and the copies are placed by the same rules as moved
    // blocks: undefined for the end, null for the start.
    const copies = copyBlocks(
      edit,
      blockIds.map((id) => edit.block(id)),
    )
    placeAfter(edit, afterBlockId, copies)
    partTables(edit, copies)
  },

  'horizontalLine.insert'(edit, { afterBlockId }) {
    // The line is an empty paragraph whose look comes from lineAcross, so it can be moved and
    // deleted like other paragraphs.
    const line: ParagraphBlock = {
      id: edit.ids.paragraph(),
      type: 'paragraph',
      ...lineAcross,
      children: [],
    }
    placeAfter(edit, afterBlockId, [line])
    edit.select(line.id, 0)
  },
} satisfies CommandFamily

/** The paragraph without one of its members. */
function without<Key extends keyof ParagraphBlock>(paragraph: ParagraphBlock, key: Key): ParagraphBlock {
  const { [key]: _, ...rest } = paragraph
  return rest as ParagraphBlock
}

/** Another style drops the list and the direct formats that the style sets anew. */
function withStyle(edit: DocumentEdit, paragraph: ParagraphBlock, styleId: string | null): ParagraphBlock {
  const style = edit.get('styles').find((one) => one.id === (styleId ?? 'Normal'))
  // Files without it still have plain paragraphs, which go by this name.
  const isPlain = styleId === null || (!style && styleId === 'Normal')
  if (!style && !isPlain) throw new KernelFailure('NotFound', `Style ${styleId} not found.`)
  const { styleId: _, listId, listLevel: __, outlineLevel: ___, lineHeightRule, ...rest } = paragraph
  const sets = style?.paragraphFormat ?? {}
  // Direct formats that the style also sets would hide it, so they go. With a style that sets
  // spaceAfterPt, a paragraph loses its own spaceAfterPt but keeps its rightIndentPt.
  const dropped = new Set([...Object.keys(sets), 'listType', 'listLevel'])
  // These indents belonged to the list that is dropped here, and would leave the text shifted
  // without it.
  if (listId !== undefined) for (const key of ['leftIndentPt', 'firstLineIndentPt']) dropped.add(key)
  const format = Object.fromEntries(Object.entries(paragraph.format).filter(([key]) => !dropped.has(key)))
  // The old rule stays only if the style says nothing of line height, neither as a number nor as a
  // rule.
  const keepsRule = lineHeightRule && sets.lineSpacing === undefined && sets.__docxStyleLineHeightRule === undefined
  return {
    ...rest,
    format,
    ...(!isPlain && { styleId }),
    ...(keepsRule && { lineHeightRule }),
  }
}
