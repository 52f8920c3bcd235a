/*
 * Checks a batch of commands against the document and throws at the first that breaks a rule; a
 * batch that passes returns nothing and is left unchanged. The two exported guards don't depend on
 * each other. Both read `origins` in parallel with `commands`: the entry at a command's index is
 * the position that the error reports. Each command is judged against the document as passed in,
 * not as earlier commands of the batch would leave it.
 */
import {
  collectGeneratedLists,
  commandRow,
  type DocxCommand,
  findParagraph,
  findTopLevelBlock,
  hasLockedContents,
  paragraphText,
  type WordDocument,
} from '@/word/model'
import { invalid, placeError, refusal } from '../errors'
import { sectionLayoutSummary, sectionsOfBlocks } from '../reading/section-layout'

/** Forms may be filled although their controls are locked; connected applications keep to the lock. */
export function guardLockedControls(
  { contentControls }: WordDocument,
  commands: readonly DocxCommand[],
  origins: readonly number[],
): void {
  for (const [index, command] of commands.entries()) {
    if (command.type !== 'contentControl.data.set') continue
    const control = contentControls.find(({ id }) => id === command.id)
    // An id that matches no control passes here, as this guard is just about locks.
    if (!control || !hasLockedContents(control)) continue
    throw placeError(refusal('PermissionDenied', `Content control ${control.id} has locked contents.`), origins[index])
  }
}

const REBUILT: ReadonlySet<string> = new Set(['tableOfContents', 'listOfTables', 'listOfFigures'])

/** Refuses changes that would be lost, or look wrong, although the document would take them. */
export function guardGeneratedListsAndDrawings(
  document: WordDocument,
  commands: readonly DocxCommand[],
  origins: readonly number[],
): void {
  const fail = (index: number, message: string, details: Readonly<Record<string, unknown>>) => {
    const commandIndex = origins[index]!
    return placeError(invalid(message, { ...details, commandIndex }), commandIndex)
  }
  const lists = collectGeneratedLists(document)
  for (const [index, command] of commands.entries()) {
    // Commands whose row has no `rewords` name no blocks and pass straight through.
    for (const blockId of commandRow(command).rewords?.(command) ?? []) {
      const list = findParagraph(document, blockId)?.generatedList
      if (!list || !REBUILT.has(list.kind)) continue
      throw fail(
        index,
        `${command.type} targets ${blockId}, an entry of a generated table of contents, list of tables, or list of figures. Entry text is rebuilt from the headings it points at, so an edit here is discarded by the next \`toc.update\`. Edit the heading the entry points at and update the table, or delete the table first. Formatting these paragraphs is allowed.`,
        { blockId },
      )
    }
    if (command.type !== 'paragraph.delete') continue
    for (const { id: listId, blockIds } of lists) {
      // The count is taken per command and list: naming 2 of 5 entries throws, while naming none
      // or all 5 passes.
      const deleted = blockIds.filter((id) => command.blockIds.includes(id)).length
      if (deleted === 0 || deleted === blockIds.length) continue
      throw fail(
        index,
        `paragraph.delete would delete ${deleted} of ${blockIds.length} entries of generated table ${listId} and leave the rest. Delete every entry to remove the table, or leave it alone and run \`toc.update\` after changing the headings it is built from.`,
        { listId },
      )
    }
  }
  // Drawings come in a second pass, so a failure with a generated list anywhere in the batch is
  // reported ahead of one with a drawing.
  for (const [index, command] of commands.entries()) {
    if (command.type === 'drawing.insert') guardDrawing(document, command, (...failure) => fail(index, ...failure))
  }
}

function guardDrawing(
  document: WordDocument,
  { id: drawingId, at: { blockId }, drawing }: DocxCommand<'drawing.insert'>,
  fail: (message: string, details: Readonly<Record<string, unknown>>) => unknown,
): void {
  const { wrap = 'inline', widthPx } = drawing
  const paragraph = findParagraph(document, blockId)
  const needsRoom = wrap === 'inline' || wrap === 'topBottom'
  // Text of nothing but whitespace counts as empty. A block that isn't found as a paragraph skips
  // this check, and other wraps may share a paragraph with text.
  if (paragraph && needsRoom && paragraphText(paragraph).trim() !== '') {
    throw fail(
      'Inline and top/bottom drawings must be inserted into a dedicated empty paragraph. Split or create a paragraph before inserting the drawing.',
      { code: 'DrawingRequiresEmptyParagraph', blockId, drawingId },
    )
  }
  const top = findTopLevelBlock(document, blockId)
  // Sections are looked up by top-level block, so a nested paragraph takes the section of the
  // block around it. Without a match the first section counts.
  const section = (top && sectionsOfBlocks(document).get(top.id)) ?? document.sections[0]
  const { columnWidthPx } = sectionLayoutSummary(section ?? { id: 'word-section-default' })
  // The limit holds for every wrap. With a column of 600px, a width of 600 passes and 601 throws;
  // a drawing without a width isn't measured.
  if (widthPx === undefined || widthPx <= columnWidthPx) return
  throw fail(
    `Drawing width ${widthPx}px exceeds the target section's ${Math.round(columnWidthPx)}px usable column width. Resize or wrap the layout before inserting it.`,
    { code: 'DrawingExceedsContentWidth', drawingId },
  )
}
