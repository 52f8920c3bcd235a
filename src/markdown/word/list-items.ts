import {
  builtInNumberingDefinition,
  type DocxCommand,
  findParagraph,
  isEmptyInlines,
  type NumberingDefinition,
  type ParagraphBlock,
  paragraphsOf,
  paragraphText,
  type WordBlock,
  type WordDocument,
  type WordPosition,
} from '@/word/model'
import { checkBoxes } from './inline-nodes'
import { itemTextFormat, levelIndent, markdownStyleIds } from './styles'

export const isListItem = (block: WordBlock | undefined): block is ParagraphBlock =>
  block?.type === 'paragraph' && !!block.format.listType

/** Of the paragraph with an item's bullet or number, where the item begins with a block that can't have it. */
export const itemMarkId = ({ id }: WordBlock): string => `${id}-mark`

/** Whether a block is the item that another one began, and holds its bullet or number now. */
export const marksItemOf = (block: WordBlock | undefined, next: WordBlock | undefined): block is ParagraphBlock =>
  isListItem(block) && !!next && block.id === itemMarkId(next)

/** Without such paragraphs that the source doesn't have, as nobody has written in them. */
export const withoutItemMarks = (
  blocks: readonly WordBlock[],
  isWritten: (id: string) => boolean = () => false,
): readonly WordBlock[] =>
  blocks.filter(
    (block, index) => !marksItemOf(block, blocks[index + 1]) || !isEmptyInlines(block.children) || isWritten(block.id),
  )

/** The level of the item above that a paragraph or code belongs to; nothing for other blocks. */
export function outerLevelOf(block: WordBlock | undefined): number | undefined {
  if (block?.type !== 'paragraph' || block.format.listType) return undefined
  const { sourceType, format } = block
  const isWithin = sourceType === 'markdown:code-block' && format.leftIndentPt !== undefined
  if (sourceType !== 'markdown:list-text' && !isWithin) return undefined
  return Math.max(0, Math.round((format.leftIndentPt ?? levelIndent) / levelIndent) - 1)
}

export const isListText = (block: WordBlock | undefined): boolean => outerLevelOf(block) !== undefined

/** A line that nobody has written on yet: the source doesn't have it, and lists go on behind it. */
export const isOpenLine = (block: WordBlock | undefined): boolean =>
  block?.type === 'paragraph' &&
  block.styleId === markdownStyleIds.normal &&
  !block.format.listType &&
  !isListText(block) &&
  isEmptyInlines(block.children)

export const levelOf = ({ listLevel, format }: ParagraphBlock): number =>
  Math.max(0, listLevel ?? format.listLevel ?? 0)

export const listTypeOf = ({ format }: ParagraphBlock) => (format.listType === 'bullet' ? 'bullet' : 'decimal')

/** Whether an item has a check box. */
export const isTask = (item: ParagraphBlock): boolean => {
  const [first] = paragraphText(item)
  return first === checkBoxes[' '] || first === checkBoxes.x
}

/** A box goes with the blank behind it, as one letter would, and stays behind when the words join others. */
export function leaveBoxes(document: WordDocument, commands: readonly DocxCommand[]): readonly DocxCommand[] {
  const deletion = (blockId: string): readonly DocxCommand[] => {
    const item = findParagraph(document, blockId)
    if (!isListItem(item) || !isTask(item) || !/^.\s/.test(paragraphText(item))) return []
    return [{ type: 'text.delete', range: { anchor: { blockId, offset: 0 }, focus: { blockId, offset: 2 } } }]
  }
  return commands.flatMap((command): DocxCommand[] => {
    if (command.type === 'text.delete' && commands.length === 1) {
      const { anchor, focus } = command.range
      const isBlank = anchor.blockId === focus.blockId && `${[anchor.offset, focus.offset].toSorted()}` === '1,2'
      const [box] = isBlank ? deletion(anchor.blockId) : []
      return [box ?? command]
    }
    if (command.type === 'paragraph.merge') {
      const above = findParagraph(document, command.firstBlockId)
      return [...(above && !isEmptyInlines(above.children) ? deletion(command.secondBlockId) : []), command]
    }
    return [command]
  })
}

/** What is typed at the beginning of a task goes behind its box: a letter before it would leave no task. */
export function typeBehindBox(document: WordDocument, commands: readonly DocxCommand[]): readonly DocxCommand[] {
  const typed = commands.find(({ type }) => type === 'text.insert') as DocxCommand<'text.insert'> | undefined
  const item = typed && findParagraph(document, typed.at.blockId)
  const width = isListItem(item) && isTask(item) && /^.\s/.test(paragraphText(item)) ? 2 : 0
  if (!typed || typed.at.offset >= width) return commands
  const isBefore = ({ blockId, offset }: WordPosition) => blockId === typed.at.blockId && offset < width
  const behind = (place: WordPosition) => (isBefore(place) ? { ...place, offset: width } : place)
  const moved = (place: WordPosition) => ({ ...place, offset: place.offset + width - typed.at.offset })
  return commands.flatMap((command): DocxCommand[] => {
    if (command.type === 'text.insert') return [{ ...command, at: moved(command.at) }]
    if (command.type === 'text.delete') {
      const [anchor, focus] = [behind(command.range.anchor), behind(command.range.focus)]
      const isEmpty = anchor.blockId === focus.blockId && anchor.offset === focus.offset
      return isEmpty ? [] : [{ ...command, range: { anchor, focus } }]
    }
    // One goes on behind what was typed, and has the look chosen for it.
    if (command.type === 'text.format') {
      const { anchor, focus } = command.range
      return [{ ...command, range: { anchor: moved(anchor), focus: moved(focus) } }]
    }
    if (command.type !== 'selection.set') return [command]
    const { anchor, focus } = command.selection
    return [{ ...command, selection: { ...command.selection, anchor: moved(anchor), focus: moved(focus) } }]
  })
}

/** A list with these items. Where all of a level are tasks, their boxes stand in the place of the bullets. */
export function withBoxes(list: NumberingDefinition, items: readonly ParagraphBlock[]): NumberingDefinition {
  if (list.kind !== 'bullet' || !items.length) return list
  const usual = builtInNumberingDefinition(list.id, 'bullet', '').levels
  const levels = list.levels.map((level) => {
    const own = items.filter((item) => levelOf(item) === level.level)
    const isBoxed = own.length > 0 && own.every(isTask)
    if (isBoxed === !level.levelText) return level
    const { levelText, suffix = 'tab' } = usual[level.level]!
    return { ...level, ...(isBoxed ? ({ levelText: '', suffix: 'nothing' } as const) : { levelText, suffix }) }
  })
  return levels.every((level, index) => level === list.levels[index]) ? list : { ...list, levels }
}

/** The items of each list, by its id. */
export function itemsOfLists(blocks: readonly WordBlock[]): ReadonlyMap<string, readonly ParagraphBlock[]> {
  const items = new Map<string, ParagraphBlock[]>()
  for (const paragraph of paragraphsOf({ blocks })) {
    const { listId } = paragraph
    if (listId === undefined || !isListItem(paragraph)) continue
    const own = items.get(listId)
    if (own) own.push(paragraph)
    else items.set(listId, [paragraph])
  }
  return items
}

/** The list blocks around one, and that one; if asked for, also those beyond lines that nobody has written on. */
export function listAround(blocks: readonly WordBlock[], blockId: string, passesLines = false): readonly WordBlock[] {
  const isWithin = (block: WordBlock | undefined) =>
    isListItem(block) || isListText(block) || (passesLines && isOpenLine(block))
  let start = blocks.findIndex(({ id }) => id === blockId)
  if (start < 0) return []
  let end = start + 1
  while (isWithin(blocks[start - 1])) start--
  while (isWithin(blocks[end])) end++
  return blocks.slice(start, end)
}

/** The further words of items that move in go with them. */
function furtherWords(blocks: readonly WordBlock[], itemIds: readonly string[]): DocxCommand[] {
  let item: ParagraphBlock | undefined
  return blocks.flatMap((block): DocxCommand[] => {
    if (!isListText(block)) item = isListItem(block) && itemIds.includes(block.id) ? block : undefined
    if (!item || block === item || outerLevelOf(block) !== levelOf(item)) return []
    return [{ type: 'paragraph.format', blockIds: [block.id], format: itemTextFormat(levelOf(item) + 1) }]
  })
}

/** Whoever moves out joins the items there, whatever their marks are. Nobody moves in without an item to stand below. */
export function moveItems(
  { blocks }: Pick<WordDocument, 'blocks'>,
  command: DocxCommand<'paragraph.list'>,
): DocxCommand[] {
  const { action, blockIds } = command
  if (action !== 'promote' && action !== 'demote') return [command]
  const items = listAround(blocks, blockIds[0] ?? '').filter(isListItem)
  const first = items.findIndex(({ id }) => id === blockIds[0])
  if (first < 0) return [command]
  if (action === 'demote') {
    const above = items[first - 1]
    // Below an item of a quote it would be quoted, too.
    const isBeside = (above?.styleId === markdownStyleIds.quote) === (items[first]!.styleId === markdownStyleIds.quote)
    const isMoving = above && isBeside && levelOf(above) >= levelOf(items[first]!)
    const [own, others] = [true, false].map((isOwn) =>
      blockIds.filter((id) => items.some((item) => item.id === id) === isOwn),
    )
    return [
      ...(isMoving ? [{ ...command, blockIds: own! }, ...furtherWords(blocks, own!)] : []),
      // Other lists have their own first item.
      ...(others!.length ? moveItems({ blocks }, { ...command, blockIds: others! }) : []),
    ]
  }
  return blockIds.map((id) => {
    const index = items.findIndex((item) => item.id === id)
    const level = index < 0 ? -1 : levelOf(items[index]!) - 1
    const beside = items.slice(0, Math.max(0, index)).findLast((item) => levelOf(item) <= level)
    return beside?.listId !== undefined && levelOf(beside) === level
      ? { type: 'paragraph.list', action: 'apply', blockIds: [id], listId: beside.listId, level }
      : { ...command, blockIds: [id] }
  })
}

/**
 * What makes the lists around a block those that Markdown has: items side by side are one list, each list within an item
 * is one of its own, and none stands further in than right below the item above. Has to be asked again until there is
 * nothing left.
 */
export function settleItems({ blocks }: WordDocument, blockId: string): DocxCommand[] {
  const around = listAround(blocks, blockId, true)
  const moved = moveBelowItems(around)
  if (moved.length) return moved
  const followed = followItems(around)
  if (followed.length) return followed
  const commands: DocxCommand[] = []
  /** The level of each list so far, and those that end with the item around them. */
  const levels = new Map<string, number>()
  const ended = new Set<string>()
  /** The lists that an item can go on with, from the outermost. */
  let open: { readonly type: string; readonly listId: string; readonly isOver?: boolean }[] = []
  for (const item of around) {
    if (!isListItem(item) || item.listId === undefined) {
      if (isOpenLine(item)) open = open.map((list) => ({ ...list, isOver: true }))
      else if (!isListText(item)) open = []
      continue
    }
    const [blockIds, type, level] = [[item.id], listTypeOf(item), levelOf(item)]
    const beside = open[level]
    const isNext = beside?.type === type && !beside.isOver
    const listId = isNext ? beside.listId : item.listId
    open = [...open.slice(0, level), { type, listId }]
    if (listId !== item.listId) commands.push({ type: 'paragraph.list', action: 'apply', blockIds, listId, level })
    for (const [id, inner] of levels) if (inner > level) ended.add(id)
    // Levels of one list begin anew by themselves.
    if (!isNext && ended.has(listId) && !open.slice(0, level).some((outer) => outer.listId === listId)) {
      return [...commands, { type: 'paragraph.list', action: 'startNew', blockIds, startAt: 1 }]
    }
    levels.set(listId, level)
  }
  return commands
}

/** Further words of an item that has moved out stay in it. */
function followItems(around: readonly WordBlock[]): DocxCommand[] {
  const commands: DocxCommand[] = []
  let level: number | undefined
  for (const block of around) {
    const outerLevel = outerLevelOf(block)
    if (isListItem(block)) level = levelOf(block)
    else if (outerLevel === undefined) level = isOpenLine(block) ? level : undefined
    else if (level !== undefined && outerLevel > level) {
      commands.push({ type: 'paragraph.format', blockIds: [block.id], format: itemTextFormat(level) })
    }
  }
  return commands
}

/** Items whose own one is gone move out together, so that they stay beside each other. */
function moveBelowItems(around: readonly WordBlock[]): DocxCommand[] {
  const commands: DocxCommand[] = []
  /** The levels of the items around the next one, from the outermost, and whether they are quoted. */
  let outer: (readonly [level: number, isQuoted: boolean])[] = []
  for (const item of around) {
    if (!isListItem(item) || item.listId === undefined) {
      if (!isListText(item) && !isOpenLine(item)) outer = []
      continue
    }
    const { id, listId } = item
    const isQuoted = item.styleId === markdownStyleIds.quote
    // Within a quoted item all is quoted.
    outer = outer.filter(([level, isAroundQuoted]) => level < levelOf(item) && (isQuoted || !isAroundQuoted))
    const level = outer.length
    if (level < levelOf(item)) commands.push({ type: 'paragraph.list', action: 'apply', blockIds: [id], listId, level })
    outer.push([levelOf(item), isQuoted])
  }
  return commands
}
