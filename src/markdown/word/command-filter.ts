import { serializeMathLinear } from '@/text/equations'
import { writtenSymbols } from '@/text/fonts'
import {
  builtInNumberingDefinition,
  childrenOf,
  commandRow,
  createParagraph,
  type DocxCommand,
  type EquationNode,
  findParagraph,
  findTopLevelBlock,
  type InlineNode,
  inlineLength,
  isDeletion,
  isEmptyInlines,
  mapNodes,
  type NumberingDefinition,
  OBJECT_CHARACTER,
  orderSelection,
  type ParagraphBlock,
  type ParagraphFormat,
  paragraphsOf,
  paragraphText,
  type TableBlock,
  type TableCell,
  tableCellGrid,
  type TextFormat,
  type WordBlock,
  type WordDocument,
  type WordPosition,
  withWrittenSymbols,
} from '@/word/model'
import { writeMath } from '../model'
import { moveItems, outerLevelOf } from './list-items'
import { pasteIntoTable } from './pasted-cells'
import {
  cellFormat,
  codeFont,
  diagramFormat,
  headerShading,
  headingLevel,
  isLooseItem,
  isMarkdownStyle,
  itemFormat,
  itemLevels,
  itemTextFormat,
  linkLook,
  looseItem,
  markdownStyleIds,
  ruleFormat,
  tableLook,
  tightItem,
} from './styles'
import { blockToMarkdown, isDiagram, isRule } from './to-markdown'

const deepestLevel = 5

/** Only what Markdown has marks for. */
function textFormat(format: Readonly<Record<string, unknown>> | undefined): TextFormat {
  const kept: Record<string, unknown> = {}
  for (const name of ['bold', 'italic', 'strikethrough']) {
    const value = format?.[name]
    if (typeof value === 'boolean' || value === null) kept[name] = value ?? false
  }
  if (format?.fontFamily === codeFont || format?.fontFamily === null) kept.fontFamily = format.fontFamily
  return kept
}

const isListType = (type: unknown): type is ParagraphFormat['listType'] =>
  type === 'bullet' || type === 'decimal' || type === 'multilevel'

const clampLevel = (level: unknown) => Math.min(deepestLevel, Math.max(0, Number(level) || 0))

/** What of a command Markdown can carry; nothing where that is nothing at all. */
export function filterMarkdownCanvasCommand(command: DocxCommand): DocxCommand | undefined {
  if (commandRow(command).markdown) return command
  switch (command.type) {
    case 'break.insert':
      return command.breakType === 'line' ? command : undefined
    case 'text.format': {
      const format = textFormat(command.format)
      return Object.keys(format).length ? { ...command, format } : undefined
    }
    case 'paragraph.format': {
      const { styleId, listType, listLevel, rightToLeft } = command.format
      const format = {
        // Markdown tells it by the first letter.
        ...(rightToLeft !== undefined && { rightToLeft }),
        ...(isMarkdownStyle(styleId) && { styleId }),
        ...((isListType(listType) || listType === null) && { listType }),
        ...(listLevel !== undefined && listLevel !== null && { listLevel: clampLevel(listLevel) }),
      }
      return Object.keys(format).length ? { ...command, format } : undefined
    }
    case 'text.insertRich':
      return {
        ...command,
        paragraphs: command.paragraphs.map(({ runs, styleId, format, list }) => ({
          runs: runs.map(({ text, format: own, hyperlink }) => ({
            text: writtenSymbols(own?.fontFamily ?? '', text) ?? text,
            format: { ...textFormat(own), ...(hyperlink && linkLook) },
            ...(hyperlink && { hyperlink }),
          })),
          ...(isMarkdownStyle(styleId) && { styleId }),
          ...(isListType(format?.listType) && {
            format: { listType: format!.listType!, listLevel: clampLevel(format!.listLevel) },
          }),
          ...(list !== undefined && { list }),
        })),
      }
    case 'fragment.insert': {
      const { blocks: given, part, styles, numberingDefinitions = [] } = command.fragment
      // Empty lines stand around what was copied of a table.
      const isMeant = (block: WordBlock) => block.type !== 'paragraph' || !!paragraphText(block).trim()
      const inner = part ? given.slice(Math.max(0, given.findIndex(isMeant)), given.findLastIndex(isMeant) + 1) : given
      // The source has no empty lines. Those of other documents only part lists, which would be one without them.
      const listOf = (block: WordBlock | undefined) => (block?.type === 'paragraph' && block.listId) || undefined
      const blocks = inner.filter((block, index) => {
        if (!styles || isMeant(block) || index === 0 || index === inner.length - 1) return true
        const above = listOf(inner.slice(0, index).findLast(isMeant))
        const below = listOf(inner.slice(index + 1).find(isMeant))
        return above !== undefined && below !== undefined && above !== below && isMeant(inner[index - 1]!)
      })
      // From another document come the lists, too.
      const elsewhere = styles && { styles: [], numberingDefinitions: numberingDefinitions.map(plainList) }
      return { ...command, fragment: { version: 1, blocks: plainBlocks(blocks), ...elsewhere } }
    }
    default:
      return undefined
  }
}

/** Markdown says of a list only where it begins, and which items have numbers: they have the usual marks. */
function plainList(list: NumberingDefinition): NumberingDefinition {
  const kindOf = ({ format }: NumberingDefinition['levels'][number]) => (format === 'bullet' ? 'bullet' : 'numbering')
  const levels = list.levels.map((level) => {
    const usual = builtInNumberingDefinition(list.id, kindOf(level), '').levels[level.level]
    // Boxes of tasks stand in the place of bullets.
    return usual && level.levelText ? { ...usual, start: level.start } : level
  })
  const kind = levels[0] ? kindOf(levels[0]) : list.kind
  return { ...list, kind, multiLevelType: 'hybridMultilevel', levels: itemLevels(levels) }
}

/** Blocks from elsewhere, reduced to what Markdown can carry. */
export function plainBlocks(blocks: readonly WordBlock[]): WordBlock[] {
  return blocks.flatMap((given): WordBlock[] => {
    if (given.type === 'paragraph') return [plainParagraph(given)]
    if (given.type === 'opaque' && given.sourceType === 'markdown:html') return [given]
    if (given.type !== 'table') return []
    const block = withoutMerges(given)
    const isFrontMatter = block.sourceType === 'markdown:frontmatter'
    const sides = sidesOf(block)
    const rows = block.rows.map((row, index) => {
      const isHeader = !isFrontMatter && index === 0
      const look = { style: {}, ...(isHeader && { shading: headerShading }) }
      return {
        ...row,
        isHeader,
        cells: row.cells.map(({ id, blocks: inner }, column) => {
          const own = plainBlocks(inner.map((one) => withWrittenMark(one)))
          const alignment = sides[column]
          const format = { ...cellFormat, ...(alignment && { alignment }) }
          const blocks = (own.length ? own : inner.slice(-1)).map((one) =>
            one.type === 'paragraph' ? { ...one, format: { ...one.format, ...format } } : one,
          )
          return { id, blocks, columnSpan: 1, rowSpan: 1, ...look }
        }),
      }
    })
    const { id, columns, sourceType, sourcePath } = block
    const marks = { ...(sourceType && { sourceType }), ...(sourcePath !== undefined && { sourcePath }) }
    return [
      {
        id,
        type: 'table',
        rows,
        ...(columns && { columns: isFrontMatter ? columns : columns.map(() => ({})) }),
        ...marks,
        ...tableLook,
        styleOptions: { headerRow: !isFrontMatter },
        ...(!isFrontMatter && { width: '100%' }),
      },
    ]
  })
}

/** Cells hold no lists: the number of an item, or its bullet, stands there as text. */
function withWrittenMark(block: WordBlock, usual?: string): WordBlock {
  const marker = block.type === 'paragraph' && (block.numbering?.marker.trim() || usual)
  if (block.type !== 'paragraph' || !marker) return block
  const { numbering: _, listId: __, listLevel: ___, ...paragraph } = block
  const { listType: ____, listLevel: _____, ...format } = block.format
  const mark = /[\p{L}\p{N}]/u.test(marker) ? marker : '•'
  const text = isEmptyInlines(block.children) ? mark : `${mark} `
  return {
    ...paragraph,
    format,
    children: [{ id: `${block.id}-mark`, type: 'text', text, format: {} }, ...block.children],
  }
}

/** So it does where a list is pasted into a cell. One that was read from Markdown has no numbers yet. */
function listsInCell(document: WordDocument, command: DocxCommand): DocxCommand {
  if (command.type !== 'fragment.insert' && command.type !== 'text.insertRich') return command
  const { at } = command
  if (findTopLevelBlock(document, at.blockId)?.type !== 'table') return command
  const counts: number[] = []
  const markOf = ({ listType, listLevel }: ParagraphFormat, index: number): string | undefined => {
    const level = clampLevel(listLevel)
    counts.length = listType ? level + 1 : 0
    if (!listType) return undefined
    counts[level] = (counts[level] ?? 0) + 1
    // The first one goes on with the words that stand there.
    if (!index && at.offset > 0) return undefined
    return listType === 'bullet' ? '•' : `${counts[level]}.`
  }
  if (command.type === 'text.insertRich') {
    const paragraphs = command.paragraphs.map(({ format: { listType, listLevel, ...format } = {}, ...own }, index) => {
      const mark = markOf({ listType, listLevel } as ParagraphFormat, index)
      const runs = mark ? [{ text: `${mark} ` }, ...own.runs] : own.runs
      return { ...own, format, runs }
    })
    return { ...command, paragraphs }
  }
  const { blocks } = command.fragment
  // Below the table it stays a list.
  if (!blocks.every((block) => block.type === 'paragraph' && !isDiagram(block))) return command
  const written = blocks.map((block, index) => {
    if (block.type !== 'paragraph') return block
    const mark = markOf({ ...block.format }, index)
    // Nor are there headings, quotes and code.
    const plain = { ...block, styleId: markdownStyleIds.normal }
    if (mark) return withWrittenMark(plain, mark)
    const { numbering: _, listId: __, listLevel: ___, sourceType: ____, ...paragraph } = plain
    const { listType: _____, listLevel: ______, ...format } = block.format
    return { ...paragraph, format }
  })
  return { ...command, fragment: { ...command.fragment, blocks: written } }
}

/** Markdown merges no cells: what follows a merged one stays in its column behind empty ones. */
function withoutMerges(table: TableBlock): TableBlock {
  const isMerged = ({ columnSpan = 1, rowSpan = 1 }: TableCell) => columnSpan > 1 || rowSpan > 1
  if (!table.rows.some(({ cells }) => cells.some(isMerged))) return table
  const rows: TableCell[][] = table.rows.map(() => [])
  for (const { cell, rowIndex, rowEndIndex, columnStart, columnEnd } of tableCellGrid(table)) {
    for (let row = rowIndex; row <= Math.min(rowEndIndex, rows.length - 1); row++) {
      for (let column = columnStart; column <= columnEnd; column++) {
        const id = `${cell.id}-${row}-${column}`
        const isFirst = row === rowIndex && column === columnStart
        rows[row]![column] = isFirst ? cell : { id, blocks: [createParagraph(`${id}-text`)] }
      }
    }
  }
  return { ...table, rows: table.rows.map((row, index) => ({ ...row, cells: rows[index]!.filter(Boolean) })) }
}

/** To which side each column keeps, if all of its cells below the first row agree: Markdown says it of whole columns. */
function sidesOf({ rows: [head, ...body] }: TableBlock): readonly ParagraphFormat['alignment'][] {
  if (!head) return []
  const rows = body.length ? body : [head]
  return head.cells.map((_, column) => {
    const cells = rows.flatMap(({ cells }) => cells[column]?.blocks[0] ?? [])
    // Empty cells keep to no side.
    const filled = cells.filter((one) => one.type !== 'paragraph' || !isEmptyInlines(one.children))
    const sides = new Set(filled.map((one) => (one.type === 'paragraph' ? one.format.alignment : undefined)))
    const [side] = sides
    return sides.size === 1 && side !== 'justify' ? side : undefined
  })
}

function plainParagraph(given: ParagraphBlock): ParagraphBlock {
  // Of all borders Markdown has only the line without words.
  const { __paragraphBorders: _, ...borderless } = given
  const isLine = isRule(given)
  const block = isLine ? given : borderless
  const { numbering: ofStyle } = block
  // The bullets of some paragraphs come with their style, which stays behind.
  const isStyled = !block.format.listType && !!ofStyle?.marker && headingLevel(block.styleId) === undefined
  const own = isStyled
    ? ({ listType: ofStyle.format === 'bullet' ? 'bullet' : 'decimal', listLevel: ofStyle.level } as const)
    : {}
  const { listType, listLevel = block.listLevel, rightToLeft } = { ...block.format, ...own }
  const outerLevel = outerLevelOf(block)
  const format: ParagraphFormat = {
    ...(rightToLeft && { rightToLeft }),
    ...(outerLevel !== undefined && itemTextFormat(outerLevel)),
    ...(isListType(listType) && {
      listType,
      listLevel: clampLevel(listLevel),
      ...itemFormat(clampLevel(listLevel)),
      ...(isLooseItem(block.format) ? looseItem : tightItem),
    }),
    ...(isLine && ruleFormat),
    ...(isDiagram(block) && diagramFormat),
  }
  const styleId = isMarkdownStyle(block.styleId) ? block.styleId : markdownStyleIds.normal
  const list = isStyled ? { listId: ofStyle.id, listLevel: clampLevel(listLevel) } : {}
  return { ...block, ...list, styleId, format, children: plainInlines(block.children) }
}

/** Equations are written as their source. Those of other documents have none yet. */
function plainEquation(node: EquationNode): InlineNode {
  const { id, ast, display, textFallback, sourcePath } = node
  if (sourcePath?.startsWith('$')) return node
  if (!ast) return { id, type: 'text', text: textFallback, format: {} }
  return { ...node, sourcePath: writeMath(serializeMathLinear(ast, 'latex'), display === true) }
}

function plainInlines(nodes: readonly InlineNode[]): InlineNode[] {
  return nodes.flatMap((node): InlineNode[] => {
    switch (node.type) {
      case 'text':
        return [{ ...node, text: withWrittenSymbols(node).text, format: textFormat(node.format) }]
      case 'break':
        return node.breakType === 'line' ? [node] : []
      case 'hyperlink':
        return [
          {
            ...node,
            children: plainInlines(node.children).map((child) =>
              child.type === 'text' ? { ...child, format: { ...child.format, ...linkLook } } : child,
            ),
          },
        ]
      case 'inlinePicture':
        return node.src ? [node] : []
      case 'math':
        return [plainEquation(node)]
      case 'tab':
        return [{ id: node.id, type: 'text', text: ' ', format: {} }]
      default:
        // What fields, controls and the like hold is text.
        return isDeletion(node) ? [] : plainInlines(childrenOf(node) ?? [])
    }
  })
}

/** Code and settings are one paragraph of several lines: Enter begins a new line there. */
export const isLines = (paragraph: ParagraphBlock | undefined) =>
  paragraph?.styleId === markdownStyleIds.code || paragraph?.styleId === markdownStyleIds.frontMatter

/** Whether a line stands below a paragraph, perhaps with words on it by now. */
const isLineAcross = (block: WordBlock | undefined): boolean =>
  block?.type === 'paragraph' &&
  (block.sourceType === 'markdown:horizontal-rule' || block.format.borderPreset === 'bottom')

/** Whether Enter at the block's end doesn't simply go on with text below it. */
export const isClosed = (block: WordBlock): boolean =>
  block.type !== 'paragraph' || isLines(block) || isDiagram(block) || block.sourceType === 'markdown:horizontal-rule'

/** The text of cells is only lines: no headings, lists, quotes or blocks of code. Diagrams are neither headings nor code. */
function formatLines(document: WordDocument, command: DocxCommand<'paragraph.format'>): DocxCommand[] {
  const { styleId, listType } = command.format
  const isBlock = !!listType || (!!styleId && styleId !== markdownStyleIds.normal)
  const isText = headingLevel(styleId ?? '') !== undefined || styleId === markdownStyleIds.code
  const blockIds = command.blockIds.filter((id) => {
    const block = isBlock ? findTopLevelBlock(document, id) : undefined
    return !block || (block.type !== 'table' && !(isText && isDiagram(block)))
  })
  const kept = blockIds.length ? filterMarkdownCanvasCommand({ ...command, blockIds }) : undefined
  return kept ? [kept] : []
}

/** Letters of code and of settings have no looks of their own. */
function formatWords(document: WordDocument, command: DocxCommand<'text.format'>): DocxCommand[] {
  const kept = filterMarkdownCanvasCommand(command)
  const { anchor, focus } = command.range
  const ends = [anchor, focus].map(({ blockId }) => findParagraph(document, blockId))
  // A paragraph that the same step makes is no code yet.
  if (!kept || !ends.every(Boolean)) return kept ? [kept] : []
  const isPlain = (paragraph: ParagraphBlock | undefined) => isLines(paragraph) || isSettings(document, paragraph?.id)
  if (anchor.blockId === focus.blockId) return isPlain(ends[0]) ? [] : [kept]
  const { start, end, paragraphs, startIndex, endIndex } = orderSelection(document, command.range)
  const chosen = paragraphs.slice(startIndex, endIndex + 1)
  if (!chosen.some(isPlain)) return [kept]
  return chosen
    .filter((paragraph) => !isPlain(paragraph))
    .map(({ id: blockId, children }): DocxCommand => {
      const from = start.blockId === blockId ? start : { blockId, offset: 0 }
      const to = end.blockId === blockId ? end : { blockId, offset: inlineLength(children) }
      return { ...command, ...kept, range: { anchor: from, focus: to } } as DocxCommand
    })
}

/**
 * A list that begins with a typed mark looks as all lists do. Letters and Roman numbers begin none, and stay text, and so does
 * a mark in a cell, in code, in settings or on a line across the page, which hold no lists.
 */
function typedList(document: WordDocument, commands: readonly DocxCommand[]): readonly DocxCommand[] {
  const list = commands.find((command) => command.type === 'paragraph.list')
  if (list?.action !== 'apply') return commands
  const holdsNone = (id: string) => {
    const block = findTopLevelBlock(document, id)
    return block?.type === 'table' || isLines(findParagraph(document, id)) || isLineAcross(block)
  }
  if (list.blockIds.some(holdsNone)) return []
  if (!list.definition) return commands
  const { id, kind, name = '', levels } = list.definition
  if (kind !== 'bullet' && levels[0]?.format !== 'decimal') return []
  const own = builtInNumberingDefinition(id, kind, name)
  const definition = { ...own, levels: itemLevels(own.levels) }
  return commands.map((command) => (command === list ? { ...list, definition } : command))
}

/** A diagram stands alone in Markdown: what is written or pasted beside it gets a line of its own, above or below. */
function besideDiagram(document: WordDocument, commands: readonly DocxCommand[]): readonly DocxCommand[] {
  const [command] = commands
  if (command?.type !== 'text.insert' && command?.type !== 'text.insertRich' && command?.type !== 'fragment.insert') {
    return commands
  }
  const { blockId, offset } = command.at
  const paragraph = findParagraph(document, blockId)
  if (!paragraph || !isDiagram(paragraph)) return commands
  const id = `markdown-beside-${blockId}-${Date.now().toString(36)}`
  const place = offset === 0 ? { before: blockId } : { after: blockId }
  const onLine = (_: string, value: unknown) => {
    const { blockId: block, offset: at = 0 } = (value ?? {}) as Partial<WordPosition>
    return block === blockId ? { ...(value as WordPosition), blockId: id, offset: at - offset } : value
  }
  const moved = JSON.parse(JSON.stringify(commands), onLine) as readonly DocxCommand[]
  return [{ type: 'paragraph.insert', id, ...place, inheritTypography: false }, ...moved]
}

/** Nor does a pasted one join the words that it comes to, which would make a picture of it. */
function apartFromWords(document: WordDocument, command: DocxCommand): DocxCommand {
  const paragraph = command.type === 'fragment.insert' && findParagraph(document, command.at.blockId)
  if (!paragraph || findTopLevelBlock(document, paragraph.id)?.type === 'table') return command
  const { at, fragment } = command
  const [first, last] = [fragment.blocks[0], fragment.blocks.at(-1)]
  const line = (end: string) => createParagraph(`markdown-${end}-${fragment.blocks[0]!.id}`)
  const above = first && isDiagram(first) && at.offset > 0 ? [line('above')] : []
  const below = last && isDiagram(last) && at.offset < inlineLength(paragraph.children) ? [line('below')] : []
  return { ...command, fragment: { ...fragment, blocks: [...above, ...fragment.blocks, ...below] } }
}

/** What is left of words, or what is written in their place, doesn't become one paragraph with a diagram. */
function leaveApart(document: WordDocument, command: DocxCommand<'text.delete'>, isReplaced: boolean): DocxCommand {
  const { start, end } = orderSelection(document, command.range)
  const [first, last] = [start, end].map(({ blockId }) => findParagraph(document, blockId))
  const isBeside = first && last && first !== last && end.offset < inlineLength(last.children)
  const isLeft = isBeside && (start.offset > 0 || isReplaced)
  return isLeft && (isDiagram(first) || isDiagram(last)) ? { ...command, allowParagraphMerge: false } : command
}

const isWriting = ({ type }: DocxCommand): boolean =>
  type === 'text.insert' || type === 'text.insertRich' || type === 'fragment.insert'

const isSettings = (document: WordDocument, id: string | undefined) =>
  id !== undefined && findTopLevelBlock(document, id)?.sourceType === 'markdown:frontmatter'

/**
 * Settings are some only where a text begins. Below anything else Markdown reads a line and a heading there: what is pasted
 * becomes a table, or code.
 */
function settingsElsewhere(document: WordDocument, command: DocxCommand, isReplacing: boolean): DocxCommand {
  if (command.type !== 'fragment.insert') return command
  const { at, fragment } = command
  const [first] = document.blocks
  const isFree = first?.type === 'paragraph' || isReplacing
  const isBeginning = isFree && at.offset === 0 && findTopLevelBlock(document, at.blockId) === first
  const blocks = fragment.blocks.map((block, index): WordBlock => {
    if (block.sourceType !== 'markdown:frontmatter' || (isBeginning && index === 0)) return block
    const { sourceType: _, sourcePath: __, ...content } = block
    return content.type === 'paragraph' ? { ...content, styleId: markdownStyleIds.code } : (content as WordBlock)
  })
  return { ...command, fragment: { ...fragment, blocks } }
}

/** The commands that the canvas writes, as a Markdown document takes them. */
export function filterCanvasCommands(document: WordDocument, commands: readonly DocxCommand[]): DocxCommand[] {
  const isReplacing = commands.some(({ type }) => type === 'text.delete')
  return besideDiagram(document, typedList(document, commands)).flatMap((one): DocxCommand[] => {
    const given = settingsElsewhere(document, one, isReplacing)
    const command = listsInCell(document, apartFromWords(document, given))
    if (command.type === 'paragraph.format') return formatLines(document, command)
    if (command.type === 'text.format') return formatWords(document, command)
    if (command.type === 'paragraph.list') return moveItems(document, command)
    if (command.type === 'text.delete') return [leaveApart(document, command, commands.some(isWriting))]
    if (command.type === 'link.add') {
      const { paragraphs, startIndex, endIndex } = orderSelection(document, command.range)
      const holdsNone = (one: ParagraphBlock) => isDiagram(one) || isLines(one) || isSettings(document, one.id)
      return paragraphs.slice(startIndex, endIndex + 1).some(holdsNone) ? [] : [command]
    }
    const inSettings = settingsCommand(document, command)
    if (inSettings) return inSettings
    // Below anything else they would be no settings.
    if (command.type === 'paragraph.insert' && isSettings(document, command.before)) return []
    if (command.type === 'paragraph.split') {
      const paragraph = findParagraph(document, command.at.blockId)
      if (!paragraph || !isLines(paragraph)) return [command]
      return leavesCode(paragraph, command.at.offset) ?? [{ type: 'break.insert', at: command.at, breakType: 'line' }]
    }
    if (command.type === 'paragraph.merge') {
      const pair = [command.firstBlockId, command.secondBlockId].map((id) => findParagraph(document, id))
      // What stands after the settings can't become one of them.
      if (pair.some((paragraph) => paragraph?.sourceType === 'markdown:frontmatter')) return []
      const [lines, text] = pair
      // Words beside a diagram would make a picture of it.
      const isFilled = pair.every((paragraph) => paragraph && !isEmptyInlines(paragraph.children))
      if (isFilled && pair.some((paragraph) => isDiagram(paragraph!))) return []
      if (lines && text && isLines(lines) && !isLines(text)) return joinedToCode(lines, text) ?? [command]
    }
    const kept = linesInCode(document, command) ?? filterMarkdownCanvasCommand(command)
    if (!kept || Array.isArray(kept)) return kept ?? []
    const isFragment = kept.type === 'fragment.insert' && command.type === 'fragment.insert'
    return (isFragment && pasteIntoTable(document, kept, command.fragment.part)) || [kept]
  })
}

/** A paragraph as code says it: equations by their source. */
const sourceText = (paragraph: ParagraphBlock): string =>
  paragraphText({
    ...paragraph,
    children: mapNodes(paragraph.children, (node) => {
      const equation = node.type === 'math' ? plainEquation(node) : node
      if (equation.type !== 'math') return node.type === 'text' ? withWrittenSymbols(node) : equation
      return { id: node.id, type: 'text', text: equation.sourcePath!, format: {} }
    }),
  })

/** The text of several lines or paragraphs that a command puts into a place. */
function insertedText(command: DocxCommand): { readonly at: WordPosition; readonly text: string } | undefined {
  switch (command.type) {
    case 'text.insert':
      return command.text.includes('\n') ? command : undefined
    case 'text.insertRich':
      return {
        at: command.at,
        text: command.paragraphs.map(({ runs }) => runs.map(({ text }) => text).join('')).join('\n'),
      }
    case 'fragment.insert':
      return { at: command.at, text: paragraphsOf(command.fragment).map(sourceText).join('\n') }
    default:
      return undefined
  }
}

/** Settings are names with values of one line: Enter goes on with the next one. Nothing for what stands elsewhere, or may. */
function settingsCommand(document: WordDocument, command: DocxCommand): DocxCommand[] | undefined {
  if (command.type === 'table.column.insert' || command.type === 'table.column.delete') {
    return isSettings(document, command.tableId) ? [] : undefined
  }
  const { at } = command as Partial<DocxCommand<'text.insert'>>
  const table = at ? findTopLevelBlock(document, at.blockId) : undefined
  if (table?.type !== 'table' || table.sourceType !== 'markdown:frontmatter') return undefined
  if (command.type === 'break.insert') return []
  if (command.type === 'paragraph.split') {
    const row = table.rows.find(({ cells }) =>
      paragraphsOf({ blocks: cells.flatMap(({ blocks }) => blocks) }).some(({ id }) => id === at?.blockId),
    )
    return row ? [{ type: 'table.row.insert', tableId: table.id, afterRowId: row.id }] : []
  }
  const hasTable =
    command.type === 'fragment.insert' && command.fragment.blocks.some(({ type }) => type !== 'paragraph')
  const inserted = hasTable ? undefined : insertedText(command)
  if (!inserted) return undefined
  const { blockId, offset } = inserted.at
  const text = inserted.text.trim().replaceAll(/\s*\n\s*/g, ' ')
  const end = { blockId, offset: offset + text.length }
  return [
    { type: 'text.insert', at: inserted.at, text },
    { type: 'selection.set', selection: { anchor: end, focus: end } },
  ]
}

/** Whatever is pasted into code becomes lines of it. */
function linesInCode(document: WordDocument, command: DocxCommand): DocxCommand[] | undefined {
  const inserted = insertedText(command)
  if (!inserted || !isLines(findParagraph(document, inserted.at.blockId))) return undefined
  const { blockId } = inserted.at
  let { offset } = inserted.at
  const commands = inserted.text
    .replace(/\n$/, '')
    .split(/(\n)/)
    .filter(Boolean)
    .map((part): DocxCommand => {
      const at = { blockId, offset }
      offset += part.length
      return part === '\n' ? { type: 'break.insert', at, breakType: 'line' } : { type: 'text.insert', at, text: part }
    })
  const end = { blockId, offset }
  return [...commands, { type: 'selection.set', selection: { anchor: end, focus: end } }]
}

/** Code is only letters: a paragraph with formulas or pictures comes into it as its source says them. */
function joinedToCode(code: ParagraphBlock, paragraph: ParagraphBlock): DocxCommand[] | undefined {
  if (!paragraphText(paragraph).includes(OBJECT_CHARACTER)) return undefined
  const at = { blockId: code.id, offset: inlineLength(code.children) }
  return [
    { type: 'text.insert', at, text: blockToMarkdown(paragraph) },
    { type: 'paragraph.delete', blockIds: [paragraph.id] },
    { type: 'selection.set', selection: { anchor: at, focus: at } },
  ]
}

/** Enter after two empty lines goes on below the code. One stands between its parts. */
function leavesCode(paragraph: ParagraphBlock, offset: number): DocxCommand[] | undefined {
  const breaks = paragraph.children.slice(-2).filter(({ type }) => type === 'break')
  const isEnd = breaks.length === 2 && offset === inlineLength(paragraph.children)
  if (!isEnd || paragraph.styleId !== markdownStyleIds.code) return undefined
  const id = `markdown-after-${paragraph.id}-${Date.now().toString(36)}`
  const place = { blockId: id, offset: 0 }
  return [
    ...breaks.map(({ id: breakId }): DocxCommand => ({ type: 'break.delete', breakId })),
    { type: 'paragraph.insert', id, after: paragraph.id, text: '' },
    { type: 'paragraph.format', blockIds: [id], format: { styleId: markdownStyleIds.normal } },
    { type: 'selection.set', selection: { anchor: place, focus: place } },
  ]
}
