import { changesBetween, placeAfter, shortestEditScript } from '@/text/differences'
import { beginsRightToLeft, firstLetter } from '@/text/scripts'
import {
  createParagraph,
  type DocxCommand,
  findInlineNode,
  findMatches,
  findParagraph,
  findTopLevelBlock,
  inlineLength,
  inlineOffsetOf,
  type InlineNode,
  linkAt,
  mapParagraphs,
  type OpaqueBlock,
  isEmptyInlines,
  orderSelection,
  paragraphsOf,
  paragraphText,
  type ParagraphBlock,
  type TableBlock,
  type TextFormat,
  type TextRange,
  walkInlineNodes,
  type WordBlock,
  type WordDocument,
  type WordPosition,
} from '@/word/model'
import { createWordEditorController, type WordEditorController, type WordEditorSnapshot } from '@/word/session'
import { htmlToMarkdown } from '../html/markdown'
import { type BlockKind, countLineBreaks, lineOffset, splitLines, type TextMark } from '../model'
import type { ResourceResolver } from '../render/references'
import { filterCanvasCommands, isClosed, isLines } from './command-filter'
import { checkBoxes, type PictureSize } from './inline-nodes'
import {
  isListItem,
  isOpenLine,
  isTask,
  itemsOfLists,
  levelOf,
  listAround,
  settleItems,
  leaveBoxes,
  typeBehindBox,
  withBoxes,
} from './list-items'
import {
  belowList,
  belowTable,
  type MarkdownWordOptions,
  type MarkdownWordProjection,
  projectMarkdownToWord,
  roomAbove,
} from './projection'
import {
  cellFormat,
  codeFont,
  headerShading,
  headingLevel,
  headingStyleId,
  isLooseItem,
  itemLevels,
  levelIndent,
  looseItem,
  markdownStyleIds,
  tightItem,
} from './styles'
import { SourcePlaces } from './source-places'
import { inlineNodesToMarkdown, isDiagram, isRule } from './to-markdown'
import { type SourceEdit, WrittenMarkdown, type WrittenState } from './written-markdown'

export interface WordDocumentOptions {
  readonly documentName: string
  readonly readonly: boolean
  readonly resolveResource?: ResourceResolver | undefined
  readonly showHtml?: MarkdownWordOptions['showHtml'] | undefined
  /** Where somebody wrote in the source until now. */
  readonly caret?: number | undefined
  /** Something else is shown now. */
  onView(snapshot: WordEditorSnapshot): void
  /** The source has to change like this to say the same. */
  onEdit(edit: SourceEdit, step: EditStep): void
}

/** What an edit is in the history: a step of its own, more of the last one, or that one taken back or made again. */
export type EditStep = 'new' | 'continued' | 'undo' | 'redo'

/** A place on the page, by the letters around it. */
interface PageCaret {
  readonly source: string
  /** Where its block begins there. */
  readonly start: number
  /** What the block's paragraphs say, and which of them it is in. */
  readonly paragraphs: readonly string[]
  readonly index: number
  readonly offset: number
}

/** What is selected on the page; the caret alone has both ends in one place. */
export interface PageSelection {
  readonly anchor: PageCaret
  readonly focus: PageCaret
}

export type WordParagraphStyle = 'normal' | 'quote' | 'code' | `heading-${number}`

/** Pictures that take longer to arrive get the usual size. */
const pictureTime = 1500

export function pictureAddress(src: string, resolve: ResourceResolver | undefined): string {
  const resolved = resolve?.(src, { attribute: 'src', kind: 'image', source: 'markdown', tag: 'img' })
  return typeof resolved === 'string' ? resolved : src
}

async function measurePictures(document: WordDocument, resolve: ResourceResolver | undefined) {
  const sources = new Map<string, string>()
  walkInlineNodes(document.blocks, (node) => {
    if (node.type === 'inlinePicture' && node.src && !node.widthPx) sources.set(node.src, node.altText ?? '')
  })
  const sizes = new Map<string, PictureSize>()
  const measured = Array.from(sources, async ([src, words]) => {
    const image = new Image()
    image.src = pictureAddress(src, resolve)
    await image.decode().catch(() => {})
    const { naturalWidth: width, naturalHeight: height } = image
    const scale = Math.min(1, 624 / width)
    if (width) sizes.set(src, { widthPx: Math.round(width * scale), heightPx: Math.round(height * scale) })
    // In the place of one that can't be shown, such as a badge, stand its words.
    else if (words) sizes.set(src, { widthPx: Math.min(624, 16 + 7 * words.length), heightPx: 20 })
  })
  if (measured.length) {
    await Promise.race([Promise.all(measured), new Promise((resolve) => setTimeout(resolve, pictureTime))])
  }
  return sizes
}

/** How large the pictures of a text are shown, which Markdown doesn't say. */
export const pictureSizesIn = (markdown: string, resolve: ResourceResolver | undefined) =>
  measurePictures(projectMarkdownToWord(markdown).document, resolve)

const ownLineId = ({ id }: WordBlock) => `${id}-below`

/** Below a table or code at the end, and between two tables, people write on. Empty lines aren't in the source. */
const withLinesToWriteOn = (document: WordDocument): WordDocument => ({
  ...document,
  blocks: document.blocks.flatMap((block, index, { [index + 1]: next }) => {
    const isTable = block.type === 'table'
    if (next ? !isTable || next.type !== 'table' : !isClosed(block)) return [block]
    const line = createParagraph(ownLineId(block))
    return [block, { ...line, styleId: markdownStyleIds.normal, format: isTable ? belowTable : {} }]
  }),
})

/** Whoever left the source in a blank line writes on in that line. */
function withLineAt(projection: MarkdownWordProjection, source: string, offset = 0): MarkdownWordProjection {
  const { document, pieces } = projection
  const index = pieces.findLastIndex(({ end }) => end < offset) + 1
  const [above, below] = [pieces[index - 1], pieces[index]]
  const isBlank = /\n[ \t]*$/.test(source.slice(0, offset)) && /^[ \t]*(?:\r?\n|$)/.test(source.slice(offset))
  // Within a list or a quote it would part what belongs together.
  if (!isBlank || !above || (below && (below.start <= offset || (above.prefix && below.prefix)))) return projection
  const empty = { ...createParagraph('markdown-caret-line'), styleId: markdownStyleIds.normal }
  const line = { ...empty, format: roomAbove(empty, document.blocks[index - 1]) ?? {} }
  return {
    ...projection,
    document: { ...document, blocks: document.blocks.toSpliced(index, 0, line) },
    pieces: pieces.toSpliced(index, 0, { start: offset, end: offset, prefix: '' }),
  }
}

/** The blank behind the word at which somebody left the source, which ends a line there and says nothing else. */
function withBlankAt(projection: MarkdownWordProjection, source: string, offset = 0): MarkdownWordProjection {
  const { document, pieces } = projection
  const [blank = ''] = /(?<=\S)[ \t]+$/.exec(source.slice(Math.max(0, offset - 80), offset)) ?? []
  const index = pieces.findLastIndex(({ start }) => start < offset)
  const [piece, block] = [pieces[index], document.blocks[index]]
  if (!blank || !piece || !block || !/^[ \t]*(?:\||\r?\n|$)/.test(source.slice(offset))) return projection
  const [end, wordEnd] = [Math.max(piece.end, offset), offset - blank.length]
  const words = source.slice(piece.start, wordEnd) + source.slice(offset, end)
  const place = new SourcePlaces(block, words).toPage(wordEnd - piece.start)
  const paragraph = paragraphsOf({ blocks: [block] }).find(({ id }) => id === place?.blockId)
  const isAtEnd = !!paragraph && !isLines(paragraph) && place!.offset === inlineLength(paragraph.children)
  if (!isAtEnd || !place!.offset || /\s$/.test(paragraphText(paragraph))) return projection
  const last = { id: `${paragraph.id}-blank`, type: 'text', text: blank, format: {} } as const
  const blocks = mapParagraphs(document.blocks, (one) =>
    one === paragraph ? { ...one, children: [...one.children, last] } : one,
  )
  return { ...projection, document: { ...document, blocks }, pieces: pieces.with(index, { ...piece, end }) }
}

/** Whether items may stand beside or below others than before. */
const partsItems = (command: DocxCommand): boolean =>
  command.type === 'paragraph.list' ||
  command.type === 'paragraph.merge' ||
  command.type === 'paragraph.delete' ||
  // An item may become code, which stands in no list.
  (command.type === 'paragraph.format' && ('listType' in command.format || 'styleId' in command.format)) ||
  (command.type === 'text.delete' && command.range.anchor.blockId !== command.range.focus.blockId)

/** Whether whole paragraphs of several kinds are taken away: what is left in their place is of none of these. */
function takesWhole(document: WordDocument, [command]: readonly DocxCommand[]): boolean {
  if (command?.type !== 'text.delete' || command.range.anchor.blockId === command.range.focus.blockId) return false
  const { start, end } = orderSelection(document, command.range)
  const [first, last] = [start, end].map(({ blockId }) => findParagraph(document, blockId))
  if (!first || !last || start.offset > 0 || end.offset < inlineLength(last.children)) return false
  return first.styleId !== last.styleId || first.format.listType !== last.format.listType
}

const placeOfPaste = (commands: readonly DocxCommand[]): string | undefined =>
  commands.flatMap((command) =>
    command.type === 'fragment.insert' || command.type === 'text.insertRich' ? [command.at.blockId] : [],
  )[0]

/** The paragraphs of diagrams that are taken out. */
const diagramsIn = (document: WordDocument, commands: readonly DocxCommand[]): readonly string[] =>
  commands.flatMap((command) => {
    const id = command.type === 'text.delete' ? command.range.anchor.blockId : ''
    const paragraph = findParagraph(document, id)
    return paragraph && isDiagram(paragraph) ? [id] : []
  })

/** The blocks on both sides of what goes away. */
function besideTaken(document: WordDocument, commands: readonly DocxCommand[]): readonly string[] {
  const { blocks } = document
  return commands.flatMap((command): readonly string[] => {
    if (command.type !== 'text.delete' || command.range.anchor.blockId === command.range.focus.blockId) return []
    const { start, end } = orderSelection(document, command.range)
    const [first, last] = [start, end].map(({ blockId }) => blocks.indexOf(findTopLevelBlock(document, blockId)!))
    return [blocks[first! - 1], blocks[last! + 1]].flatMap((block) => (block ? [block.id] : []))
  })
}

/** Which item of a list one is after others came and went. One that was written anew keeps its place among those. */
function indexAfter(index: number, before: readonly string[], after: readonly string[]): number {
  let [old, now] = [0, 0]
  let anew = { old, now }
  for (const { kind } of shortestEditScript(before, after, 200)) {
    if (kind === 'equal') {
      if (old > index) break
      if (old === index) return now
      anew = { old: ++old, now: ++now }
    } else if (kind === 'delete') old++
    else now++
  }
  return Math.max(0, Math.min(anew.now + index - anew.old, now - 1))
}

/** An empty line below a block, with the caret in it. */
const lineBelow = (after: string, id?: string): DocxCommand => ({
  type: 'paragraph.insert',
  after,
  inheritTypography: false,
  ...(id !== undefined && { id }),
})

/** The first row of a table is its head, whichever came, went or was moved, and the first column of settings has their names. */
function shadeHead({ id: tableId, rows, sourceType }: TableBlock): DocxCommand[] {
  const isHead = (row: number, column: number) => (sourceType === 'markdown:frontmatter' ? column : row) === 0
  const looks = [headerShading, null] as const
  return looks.flatMap((shading, index): DocxCommand[] => {
    const cells = rows.flatMap((row, at) => row.cells.filter((_, column) => isHead(at, column) === (index === 0)))
    const cellIds = cells.flatMap((cell) => ((cell.shading ?? null) === shading ? [] : [cell.id]))
    return cellIds.length ? [{ type: 'table.cell.format', tableId, cellIds, format: { shading } }] : []
  })
}

/** A Markdown document while it is edited on the Word canvas. */
export class MarkdownWordDocument {
  /** Until the next letter: what a mark without a selection gives it. */
  typingFormat: TextFormat = {}
  private isClosed = false
  /** The document before the step of which the source has got a part already. */
  private stepStart: WordDocument | undefined
  /** How the documents of the history stand in the source. */
  private readonly states = new WeakMap<WordDocument, WrittenState>()
  private readonly stop: () => void

  private constructor(
    readonly controller: WordEditorController,
    private readonly written: WrittenMarkdown,
    options: WordDocumentOptions,
  ) {
    this.stop = controller.subscribeView(({ type, snapshot, transaction }) => {
      if (this.isClosed) return
      options.onView(snapshot)
      if (type !== 'transaction' && type !== 'history') return
      const { blocks, numberingDefinitions } = snapshot.document
      if (type === 'history') {
        this.stepStart = undefined
        const step = transaction?.commands[0]?.type === 'history.redo' ? 'redo' : 'undo'
        const { before, after } = controller.nextStep(step === 'undo' ? 'redo' : 'undo')!
        if (step === 'undo') this.states.set(after, written.state)
        const state = this.states.get(step === 'undo' ? before : after)
        const edit = state ? written.restore(state, blocks) : written.update(blocks, numberingDefinitions)
        if (edit) options.onEdit(edit, step)
        return
      }
      const start = controller.nextStep('undo')?.before
      if (start && !this.states.has(start)) this.states.set(start, written.state)
      const edit = written.update(blocks, numberingDefinitions)
      if (!edit) return
      const isContinued = start !== undefined && start === this.stepStart
      this.stepStart = start
      options.onEdit(edit, isContinued ? 'continued' : 'new')
    })
  }

  static async open(source: string, options: WordDocumentOptions): Promise<MarkdownWordDocument> {
    const { documentName, resolveResource, readonly, showHtml } = options
    const reading = { documentName, ...(showHtml && { showHtml }) }
    let projection = projectMarkdownToWord(source, reading)
    const pictureSizes = await measurePictures(projection.document, resolveResource)
    if (pictureSizes.size) projection = projectMarkdownToWord(source, { ...reading, pictureSizes })
    if (!readonly) projection = withBlankAt(withLineAt(projection, source, options.caret), source, options.caret)
    const mode = readonly ? 'readonly' : 'edit'
    const document = readonly ? projection.document : withLinesToWriteOn(projection.document)
    const controller = createWordEditorController({ document, documentName, mode })
    try {
      await controller.ready()
    } catch (error) {
      controller.dispose()
      throw error
    }
    // The browser alone may find no place for its caret before the page is drawn, and letters would go nowhere.
    const [first] = paragraphsOf(controller.getDocument())
    const start = first && { blockId: first.id, offset: 0 }
    if (start) controller.transact([{ type: 'selection.set', selection: { anchor: start, focus: start } }])
    const written = new WrittenMarkdown(source, projection, controller.getDocument().blocks)
    return new MarkdownWordDocument(controller, written, options)
  }

  /** What it writes from now on is for a source that isn't there any more. */
  close(): void {
    if (this.isClosed) return
    this.isClosed = true
    this.stop()
    this.controller.dispose()
  }

  private get document(): WordDocument {
    return this.controller.getDocument()
  }

  /** Leaves out what Markdown can't carry. */
  write(commands: readonly DocxCommand[]): void {
    if (this.isClosed) return
    const [typed] = commands
    // Markdown shows no tab among words. Wherever one stands in an item, the key moves that.
    const isTab = typed?.type === 'text.insert' && typed.text === '\t'
    const tabbed = isTab ? findParagraph(this.document, typed.at.blockId) : undefined
    if (isListItem(tabbed) && !isLines(tabbed)) return this.changeListLevel('demote')
    const admitted = filterCanvasCommands(
      this.document,
      typeBehindBox(this.document, leaveBoxes(this.document, commands)),
    )
    const [split] = admitted
    const task = admitted.length === 1 && split?.type === 'paragraph.split' ? this.taskAt(split.at.blockId) : undefined
    // Enter in a task without words ends the list, as in other lists.
    if (task?.isEmpty) return this.endTasks(task.paragraph)
    if (task && split?.type === 'paragraph.split' && split.at.offset <= 2) return this.addTaskAbove(task.paragraph)
    const item = split?.type === 'paragraph.split' ? findParagraph(this.document, split.at.blockId) : undefined
    if (admitted.length) {
      const { at: place } = admitted[0] as Partial<DocxCommand<'text.insert'>>
      // Words on a line amid a list part it.
      const beginsLine = place && isOpenLine(findParagraph(this.document, place.blockId))
      const leavesPlain = takesWhole(this.document, admitted)
      const left = besideTaken(this.document, admitted)
      const pastedAt = this.indexOf(placeOfPaste(admitted))
      const movedDiagrams = pastedAt < 0 ? [] : diagramsIn(this.document, admitted)
      this.controller.transact(admitted)
      this.removeLines(movedDiagrams)
      // What was dragged away leaves a list behind, where the caret isn't any more.
      for (const id of left) if (findTopLevelBlock(this.document, id)) this.settleLists(id)
      if (leavesPlain) this.leavePlain()
      if (isListItem(item)) this.goOnWith(item)
      const isEdit = admitted.some(({ type }) => type !== 'selection.set')
      if (beginsLine || admitted.some(partsItems)) this.settleLists()
      // The selection may end in a table, far from the list that begins or ends with it.
      for (const command of admitted) {
        if (command.type === 'paragraph.format' && command.format.listType) this.settleLists(command.blockIds[0])
      }
      if (isEdit) this.closeUp(split?.type === 'paragraph.split')
      if (isEdit) this.leaveDiagram()
      this.turnParagraph()
      if (isEdit) this.keepLineBelow()
      if (admitted.some(({ type }) => type.startsWith('table.row.'))) this.dressInserted()
      if (admitted.some(({ type }) => type === 'fragment.insert' || type === 'text.insertRich')) {
        this.settleLists()
        this.settleBelow()
        this.settleFrom(pastedAt)
        this.dressInserted()
        this.dressTasks()
      } else if (admitted.some(partsItems)) this.dressTasks()
      if (commands.some((command) => command.type === 'paragraph.list' && command.action === 'apply')) {
        this.dressList(true)
      }
    }
    const at = this.controller.getSelection()?.focus
    if (task && at && at.blockId !== task.paragraph.id) {
      const box = { type: 'text.insert', at: { ...at, offset: 0 }, text: `${checkBoxes[' ']} ` } as const
      this.controller.transact([box], { continuesStep: true })
    }
    if (admitted.some(({ type }) => type !== 'selection.set')) {
      this.boxTyped(admitted)
      this.dressBoxes()
    }
  }

  /** As "- " begins a list, "[ ] " at the beginning of an item makes a task of it. */
  private boxTyped([command]: readonly DocxCommand[]): void {
    if (command?.type !== 'text.insert' || command.at.offset > 3) return
    const { at, text } = command
    const item = findParagraph(this.document, at.blockId)
    const typed = isListItem(item) && !isLines(item) && /^\[([ xX])\] /.exec(paragraphText(item))
    if (!typed || at.offset + text.length < typed[0].length) return
    const [start, end] = [0, 3].map((offset) => ({ blockId: at.blockId, offset }))
    const { offset } = this.controller.getSelection()!.focus
    const caret = { blockId: at.blockId, offset: offset - 2 }
    this.controller.transact([
      { type: 'text.delete', range: { anchor: start!, focus: end! } },
      { type: 'text.insert', at: start!, text: checkBoxes[typed[1] === ' ' ? ' ' : 'x'] },
      { type: 'selection.set', selection: { anchor: caret, focus: caret } },
    ])
  }

  /** Behind a quotation, a heading and code follows plain text, but behind items with one the next item. */
  private goOnWith({ id, styleId, listId, format }: ParagraphBlock): void {
    const next = findParagraph(this.document, this.controller.getSelection()?.focus.blockId ?? '')
    if (!next || next.id === id || next.format.listType || listId === undefined || styleId === undefined) return
    const blockIds = [next.id]
    const { spaceAfterPt = null, listLevel: level = 0 } = format
    const isQuoted = styleId === markdownStyleIds.quote
    this.controller.transact(
      [
        { type: 'paragraph.format', blockIds, format: { ...(isQuoted && { styleId }), spaceAfterPt } },
        { type: 'paragraph.list', blockIds, action: 'apply', listId, level },
      ],
      { continuesStep: true },
    )
  }

  /** A diagram that was dragged elsewhere leaves no empty line, unless two tables would touch. */
  private removeLines(ids: readonly string[]): void {
    const { blocks } = this.document
    const blockIds = ids.filter((id) => {
      const index = this.indexOf(id)
      const [above, line, below] = [blocks[index - 1], blocks[index], blocks[index + 1]]
      const isEmpty = line?.type === 'paragraph' && isEmptyInlines(line.children)
      return isEmpty && !!below && !(above?.type === 'table' && below.type === 'table')
    })
    if (blockIds.length) this.controller.transact([{ type: 'paragraph.delete', blockIds }], { continuesStep: true })
  }

  private settleLists(blockId = this.controller.getSelection()?.focus.blockId ?? ''): void {
    // Each round numbers one list anew.
    for (let round = 0; round < 20; round++) {
      const commands = settleItems(this.document, blockId)
      if (!commands.length) return
      this.controller.transact(commands, { continuesStep: true })
    }
  }

  /**
   * A line doesn't take over the room that the one before it has below a table or a list, or within a list that it has
   * left.
   */
  private closeUp(isNew: boolean): void {
    const paragraph = findParagraph(this.document, this.controller.getSelection()?.focus.blockId ?? '')
    if (!paragraph) return
    const { id, format } = paragraph
    const isNext =
      isNew && (format.spaceBeforePt === belowTable.spaceBeforePt || format.spaceBeforePt === belowList.spaceBeforePt)
    const isOutOfList = !format.listType && format.spaceAfterPt === tightItem.spaceAfterPt
    if (!isNext && !isOutOfList) return
    const { blocks } = this.document
    const room = isOutOfList && roomAbove(paragraph, blocks[blocks.indexOf(paragraph) - 1])
    const usual = { ...(isNext && { spaceBeforePt: null }), ...(isOutOfList && { spaceAfterPt: null, ...room }) }
    this.controller.transact([{ type: 'paragraph.format', blockIds: [id], format: usual }], { continuesStep: true })
  }

  /** An empty line in the place of what was taken away has no bullet, and is no code. */
  private leavePlain(): void {
    const paragraph = findParagraph(this.document, this.controller.getSelection()?.focus.blockId ?? '')
    if (!paragraph || !isEmptyInlines(paragraph.children)) return
    const format = { styleId: markdownStyleIds.normal, listType: null }
    this.controller.transact([{ type: 'paragraph.format', blockIds: [paragraph.id], format }], { continuesStep: true })
  }

  /** What is written in the place of a diagram doesn't stand in the middle as that did. */
  private leaveDiagram(): void {
    const paragraph = findParagraph(this.document, this.controller.getSelection()?.focus.blockId ?? '')
    const isLeft = paragraph?.sourceType === 'markdown:mermaid' && paragraph.format.alignment && !isDiagram(paragraph)
    if (!isLeft) return
    const format = { alignment: null, spaceBeforePt: null, spaceAfterPt: null }
    this.controller.transact([{ type: 'paragraph.format', blockIds: [paragraph.id], format }], { continuesStep: true })
  }

  /** The last line may have become code, or may be gone. */
  private keepLineBelow(): void {
    const last = this.document.blocks.at(-1)
    const selection = this.controller.getSelection()
    if (!last || !selection || !isClosed(last)) return
    const { anchor, focus } = selection
    this.controller.transact(
      [lineBelow(last.id, ownLineId(last)), { type: 'selection.set', selection: { anchor, focus } }],
      {
        continuesStep: true,
      },
    )
  }

  /** Markdown tells by the first letter on which side a paragraph begins, whatever stood there before. */
  private turnParagraph(): void {
    const paragraph = findParagraph(this.document, this.controller.getSelection()?.focus.blockId ?? '')
    const text = paragraph && !isLines(paragraph) ? paragraphText(paragraph) : ''
    const rightToLeft = beginsRightToLeft(text) === true
    if (!paragraph || !firstLetter(text) || rightToLeft === (paragraph.format.rightToLeft ?? false)) return
    this.controller.transact([{ type: 'paragraph.format', blockIds: [paragraph.id], format: { rightToLeft } }], {
      continuesStep: true,
    })
  }

  /** The item of a list of tasks, where the paragraph is one. */
  taskAt(blockId: string) {
    const paragraph = findParagraph(this.document, blockId)
    if (!isListItem(paragraph) || !isTask(paragraph)) return undefined
    return { paragraph, isEmpty: !paragraphText(paragraph).slice(1).trim() }
  }

  /** Ticks a task, or takes the tick back. One writes on behind the box: a letter before it would leave no task. */
  pressBox(blockId: string): void {
    const task = this.taskAt(blockId)
    if (!task) return
    const text = paragraphText(task.paragraph)
    const [start, end, behind] = [0, 1, Math.min(2, text.length)].map((offset) => ({ blockId, offset }))
    this.controller.transact([
      { type: 'text.delete', range: { anchor: start!, focus: end! } },
      { type: 'text.insert', at: start!, text: checkBoxes[text.startsWith(checkBoxes.x) ? ' ' : 'x'] },
      { type: 'selection.set', selection: { anchor: behind!, focus: behind! } },
    ])
  }

  /** Enter before the words of a task pushes it down as it is, done or not. */
  private addTaskAbove({ id }: ParagraphBlock): void {
    const start = { blockId: id, offset: 0 }
    this.controller.transact([{ type: 'paragraph.split', at: start }])
    const below = this.controller.getSelection()!.focus
    this.controller.transact(
      [
        { type: 'text.insert', at: start, text: `${checkBoxes[' ']} ` },
        { type: 'selection.set', selection: { anchor: { ...below, offset: 2 }, focus: { ...below, offset: 2 } } },
      ],
      { continuesStep: true },
    )
  }

  private endTasks({ id, children }: ParagraphBlock): void {
    const range = { anchor: { blockId: id, offset: 0 }, focus: { blockId: id, offset: inlineLength(children) } }
    this.controller.transact([
      { type: 'text.delete', range },
      { type: 'paragraph.format', blockIds: [id], format: { listType: null } },
    ])
    this.closeUp(false)
  }

  step(direction: 'undo' | 'redo'): boolean {
    if (!this.controller.nextStep(direction)) return false
    this.controller[direction]()
    return true
  }

  /** Paragraphs that the selection touches. A line across the page is none that could be a heading or an item. */
  private selected(): readonly ParagraphBlock[] {
    const selection = this.controller.getSelection()
    if (!selection) return []
    const { paragraphs, startIndex, endIndex } = orderSelection(this.document, selection)
    return startIndex < 0 ? [] : paragraphs.slice(startIndex, endIndex + 1).filter((one) => !isRule(one))
  }

  get style(): WordParagraphStyle {
    const paragraph = findParagraph(this.document, this.controller.getSelection()?.focus.blockId ?? '')
    const level = headingLevel(paragraph?.styleId)
    if (level) return `heading-${level}`
    if (paragraph?.styleId === markdownStyleIds.code) return 'code'
    return paragraph?.styleId === markdownStyleIds.quote ? 'quote' : 'normal'
  }

  get listType(): string | undefined {
    const { listType } = this.controller.getSelectionFormat()
    return typeof listType === 'string' ? listType : undefined
  }

  /** The block of shown HTML that the caret is in. */
  get html(): OpaqueBlock | undefined {
    const block = findTopLevelBlock(this.document, this.controller.getSelection()?.focus.blockId ?? '')
    return block?.type === 'opaque' ? block : undefined
  }

  /** It takes nothing in: what one makes there begins on a line below. */
  leaveHtml(): void {
    if (this.html) this.write([lineBelow(this.html.id)])
  }

  setStyle(style: WordParagraphStyle): void {
    this.leaveHtml()
    const level = /^heading-(\d)$/.exec(style)?.[1]
    const styleId = level ? headingStyleId(Number(level)) : markdownStyleIds[style as 'normal' | 'quote' | 'code']
    this.format({ styleId })
    if (style === 'code') this.showSources()
  }

  /** Code has only letters: pictures and formulas that have become code are what its source says of them. */
  private showSources(): void {
    const selection = this.controller.getSelection()
    const commands = this.selected().flatMap((paragraph): DocxCommand[] => {
      const objects: InlineNode[] = []
      walkInlineNodes(isLines(paragraph) ? [paragraph] : [], (node) => {
        if (node.type === 'inlinePicture' || node.type === 'math') objects.unshift(node)
      })
      return objects.flatMap((node): DocxCommand[] => {
        const offset = inlineOffsetOf(paragraph.children, node.id)!
        const [at, end] = [offset, offset + 1].map((place) => ({ blockId: paragraph.id, offset: place }))
        return [
          { type: 'text.delete', range: { anchor: at!, focus: end! } },
          { type: 'text.insert', at: at!, text: inlineNodesToMarkdown([node]) },
        ]
      })
    })
    if (!commands.length || !selection) return
    const { focus } = selection
    this.controller.transact([...commands, { type: 'selection.set', selection: { anchor: focus, focus } }], {
      continuesStep: true,
    })
  }

  private format(format: Extract<DocxCommand, { type: 'paragraph.format' }>['format']): void {
    const blockIds = this.selected().map(({ id }) => id)
    if (blockIds.length) this.write([{ type: 'paragraph.format', blockIds, format }])
  }

  /** The link with the caret, or around the selected text. */
  get link() {
    const selection = this.controller.getSelection()
    return selection ? linkAt(this.document, selection) : undefined
  }

  /** Whether the selection can lead somewhere: diagrams and code can't. */
  get takesLink(): boolean {
    return (
      this.selected().every((one) => !isDiagram(one) && !isLines(one)) || !!this.controller.getSelection()?.isCollapsed
    )
  }

  /** Leaves the words of the link there, which look like others then. */
  removeLink(): void {
    const linkId = this.link?.linkId
    const found = linkId === undefined ? undefined : findInlineNode(this.document, linkId)
    const start = found && inlineOffsetOf(found.paragraph.children, linkId!)
    if (start === undefined) return
    const ends = [start, start + inlineLength([found!.node])]
    const [anchor, focus] = ends.map((offset) => ({ blockId: found!.paragraph.id, offset }))
    this.write([{ type: 'link.remove', linkId: linkId! }])
    const format = { color: null, underline: null }
    const range = { anchor: anchor!, focus: focus! }
    this.controller.transact([{ type: 'text.format', range, format }], { continuesStep: true })
  }

  /**
   * Gives the selected text a mark, or takes it away. Without a selection the next letters get it. A link that stands
   * there already leads elsewhere.
   */
  mark(mark: TextMark, href = 'https://'): void {
    if (mark === 'link') this.leaveHtml()
    const selection = this.controller.getSelection()
    if (!selection) return
    const { anchor, focus, isCollapsed } = selection
    const range = { anchor, focus }
    if (mark === 'link') {
      const linkId = this.link?.linkId
      if (linkId !== undefined) return this.write([{ type: 'link.edit', linkId, url: href }])
      if (!isCollapsed) {
        const { end } = orderSelection(this.document, selection)
        const behind = { type: 'selection.set', selection: { anchor: end, focus: end } } as const
        return this.write([{ type: 'link.add', range, url: href }, behind])
      }
      // Without a text of its own, a link reads as its address.
      this.write([{ type: 'text.insert', at: focus, text: href }])
      // Beside a diagram it went to a line of its own.
      const end = this.controller.getSelection()!.focus
      const start = { ...end, offset: end.offset - href.length }
      const commands = filterCanvasCommands(this.document, [
        { type: 'link.add', range: { anchor: start, focus: end }, url: href },
      ])
      if (commands.length) this.controller.transact(commands, { continuesStep: true })
      return
    }
    const now = { ...this.controller.getSelectionFormat(), ...this.typingFormat }
    const isCode = now.fontFamily === codeFont
    const format = mark === 'code' ? { fontFamily: isCode ? null : codeFont } : { [mark]: now[mark] !== true }
    if (!isCollapsed) this.write([{ type: 'text.format', range, format }])
    else if (!isLines(findParagraph(this.document, focus.blockId)))
      this.typingFormat = { ...this.typingFormat, ...(format as TextFormat) }
  }

  toggleList(listType: 'bullet' | 'decimal'): void {
    this.leaveHtml()
    const { listType: current } = this.controller.getSelectionFormat()
    const isList = current !== listType
    const paragraphs = this.selected()
    // An item stays as far in as it is.
    const levelFor = (one: ParagraphBlock) => (isList && isListItem(one) ? levelOf(one) : 0)
    const commands = Array.from(new Set(paragraphs.map(levelFor)), (listLevel): DocxCommand => {
      const blockIds = paragraphs.filter((one) => levelFor(one) === listLevel).map(({ id }) => id)
      return { type: 'paragraph.format', blockIds, format: isList ? { listType, listLevel } : { listType: null } }
    })
    if (commands.length) this.write(commands)
    if (isList) this.boxWritten()
    if (!current !== !this.listType) this.dressList(isList)
    else this.dressInserted()
    this.dressTasks()
  }

  /** Lines that begin with "[ ] " are tasks as soon as they are items. */
  private boxWritten(): void {
    const commands = this.selected().flatMap((item): DocxCommand[] => {
      const typed = isListItem(item) && !isLines(item) && /^\[([ xX])\] /.exec(paragraphText(item))
      if (!typed) return []
      const [start, end] = [0, 3].map((offset) => ({ blockId: item.id, offset }))
      return [
        { type: 'text.insert', at: end!, text: checkBoxes[typed[1] === ' ' ? ' ' : 'x'] },
        { type: 'text.delete', range: { anchor: start!, focus: end! } },
      ]
    })
    if (commands.length) this.controller.transact(commands, { continuesStep: true })
  }

  /** Tasks that stand alone since others came or went have no bullets beside their boxes. */
  private dressTasks(): void {
    const tasks = paragraphsOf(this.document).filter((one) => isListItem(one) && isTask(one))
    for (const { id, numbering } of tasks) if (numbering?.marker) this.dressBoxes(id)
  }

  /** Boxes take the place of the bullets as soon as all items of a list have one, and give it back. */
  private dressBoxes(itemId = this.controller.getSelection()?.focus.blockId ?? ''): void {
    const { blocks, numberingDefinitions } = this.document
    const item = findParagraph(this.document, itemId)
    const list = isListItem(item) && numberingDefinitions.find(({ id }) => id === item.listId)
    if (!list || isTask(item) === !item.numbering?.marker) return
    const beside = listAround(blocks, item.id).filter(isListItem)
    const own = beside.filter(({ listId }) => listId === list.id)
    if (withBoxes(list, own) === list) return
    // What is typed as a list looks like one further up and counts as the same. That one keeps its bullets.
    const all = itemsOfLists(blocks).get(list.id)!
    const first = all.indexOf(own[0]!)
    const starts = [all[first + own.length], first > 0 ? own[0] : undefined]
    for (const start of starts) {
      if (!start) continue
      this.controller.transact([{ type: 'paragraph.list', blockIds: [start.id], action: 'startNew' }], {
        continuesStep: true,
      })
    }
    this.dressInserted()
  }

  /** Paragraphs that became a list, or are none any more, look as they will when the document is opened. */
  private dressList(isList: boolean): void {
    const blockIds = this.selected().map(({ id }) => id)
    const isAmongLoose = listAround(this.document.blocks, blockIds[0] ?? '').some(
      (block) => isListItem(block) && !blockIds.includes(block.id) && isLooseItem(block.format),
    )
    const format = isList ? { ...(isAmongLoose ? looseItem : tightItem), spaceBeforePt: null } : { spaceAfterPt: null }
    this.controller.transact([{ type: 'paragraph.format', blockIds, format }], { continuesStep: true })
    this.dressInserted()
  }

  /** So do new lists and what stands below them and new tables. */
  private dressInserted(): void {
    const { blocks, numberingDefinitions } = this.document
    const items = itemsOfLists(blocks)
    const commands = numberingDefinitions.flatMap((list): DocxCommand[] => {
      const [item, ...others] = items.get(list.id) ?? []
      if (!item) return []
      const isIndented = list.levels[0]?.leftIndentPt === levelIndent
      const indented = isIndented ? list : { ...list, levels: itemLevels(list.levels) }
      const definition = withBoxes(indented, [item, ...others])
      return definition === list
        ? []
        : [{ type: 'paragraph.list', blockIds: [item.id], action: 'updateDefinition', definition }]
    })
    for (const [index, block] of blocks.entries()) {
      if (block.type === 'table') commands.push(...shadeHead(block))
      const room = roomAbove(block, blocks[index - 1])
      if (room) commands.push({ type: 'paragraph.format', blockIds: [block.id], format: room })
    }
    if (commands.length) this.controller.transact(commands, { continuesStep: true })
  }

  changeListLevel(action: 'promote' | 'demote'): void {
    const blockIds = this.selected().flatMap(({ id, format }) => (format.listType ? [id] : []))
    if (blockIds.length) this.write([{ type: 'paragraph.list', blockIds, action }])
  }

  insertBlock(kind: BlockKind, { level = 2 }: { readonly level?: number | undefined } = {}): void {
    if (kind !== 'horizontal-rule') this.leaveHtml()
    const selection = this.controller.getSelection()
    const at = selection?.focus ?? this.endOf(this.document.blocks.at(-1)?.id)
    const outer = findTopLevelBlock(this.document, at.blockId)
    if (outer?.type === 'table') {
      if (kind === 'horizontal-rule') return this.insertRule(outer.id)
      if (kind === 'code' && !selection?.isCollapsed) return this.mark('code')
      if (kind === 'code' || kind === 'table') return this.insertBelow(outer.id, kind)
    }
    if (kind === 'table') {
      this.write([{ type: 'table.insert', at, rows: 3, columns: 3, trailingParagraph: true }])
      this.settleBelow()
      return this.dressTable()
    }
    if (kind === 'horizontal-rule') return this.insertRule(at.blockId)
    if (kind === 'bullet-list' || kind === 'ordered-list') {
      return this.toggleList(kind === 'bullet-list' ? 'bullet' : 'decimal')
    }
    this.setStyle(
      kind === 'heading' ? `heading-${Math.min(6, Math.max(1, level))}` : kind === 'quote' ? 'quote' : 'code',
    )
  }

  /** What no cell can hold comes below the table. */
  private insertBelow(tableId: string, kind: 'code' | 'table'): void {
    this.write([lineBelow(tableId)])
    const at = this.controller.getSelection()!.focus
    this.controller.transact(
      kind === 'code'
        ? [{ type: 'paragraph.format', blockIds: [at.blockId], format: { styleId: markdownStyleIds.code } }]
        : // With a line between them: side by side, two tables would look like one.
          [lineBelow(tableId), { type: 'table.insert', at, rows: 3, columns: 3 }],
      { continuesStep: true },
    )
    if (kind === 'table') this.dressTable()
  }

  /** A new table, in which the caret is, looks as it will when the document is opened. */
  private dressTable(): void {
    const table = findTopLevelBlock(this.document, this.controller.getSelection()?.focus.blockId ?? '')
    if (table?.type !== 'table') return
    const [header = [], ...others] = table.rows.map(({ cells }) => cells.map(({ id }) => id))
    const blockIds = paragraphsOf({ blocks: [table] }).map(({ id }) => id)
    const { id: tableId, columns = [] } = table
    this.controller.transact(
      [
        { type: 'table.cell.format', tableId, cellIds: header, format: { shading: headerShading, width: null } },
        { type: 'table.cell.format', tableId, cellIds: others.flat(), format: { width: null } },
        { type: 'table.format', tableId, format: { columns: columns.map(() => ({})) } },
        { type: 'paragraph.format', blockIds, format: cellFormat },
      ],
      { continuesStep: true },
    )
    this.dressInserted()
  }

  /** In the place of an empty paragraph, else below. People write on below it. */
  private insertRule(afterBlockId: string): void {
    const above = this.document.blocks.find(({ id }) => id === afterBlockId)
    const isEmpty = above?.type === 'paragraph' && !inlineLength(above.children) && !isRule(above) && !isLines(above)
    this.write([{ type: 'horizontalLine.insert', afterBlockId }])
    const rule = this.controller.getSelection()?.focus.blockId
    if (rule === undefined) return
    const emptied: DocxCommand[] = isEmpty ? [{ type: 'paragraph.delete', blockIds: [afterBlockId] }] : []
    this.controller.transact([...emptied, lineBelow(rule)], { continuesStep: true })
    this.settleBelow()
  }

  /** A table or a line parts a list: what follows, perhaps below an empty line, is one of its own. */
  private settleBelow(): void {
    const { blocks } = this.document
    const own = findTopLevelBlock(this.document, this.controller.getSelection()?.focus.blockId ?? '')
    const at = own ? blocks.indexOf(own) : blocks.length
    for (const { id } of blocks.slice(at + 1, at + 3)) this.settleLists(id)
  }

  /** Lists among what was pasted, from its first block to the caret. */
  private settleFrom(start: number): void {
    const end = this.indexOf(this.controller.getSelection()?.focus.blockId)
    const pasted = start < 0 ? [] : this.document.blocks.slice(start, end + 1)
    for (const [index, block] of pasted.entries()) {
      if (isListItem(block) && !isListItem(pasted[index - 1])) this.settleLists(block.id)
    }
  }

  /** Where the block with a paragraph stands. */
  private indexOf(blockId = ''): number {
    const block = findTopLevelBlock(this.document, blockId)
    return block ? this.document.blocks.indexOf(block) : -1
  }

  /** Whether lists, tables and code can stand where the caret is. */
  get takesBlocks(): boolean {
    const block = findTopLevelBlock(this.document, this.controller.getSelection()?.focus.blockId ?? '')
    return block?.type === 'paragraph' && !isLines(block)
  }

  /** Whether pictures can stand at a place, else where the caret is: code and settings are text. */
  takesPictures(at?: WordPosition): boolean {
    const { blockId = '' } = at ?? this.controller.getSelection()?.focus ?? {}
    return !isLines(findParagraph(this.document, blockId))
  }

  /** Markdown from the clipboard in the place of the selection. */
  insertMarkdown(text: string, pictureSizes: ReadonlyMap<string, PictureSize> = new Map()): void {
    this.leaveHtml()
    const selection = this.controller.getSelection()
    if (!selection) return
    const { blocks, numberingDefinitions } = projectMarkdownToWord(text, { pictureSizes }).document
    const own = Date.now().toString(36)
    const renamed = JSON.parse(JSON.stringify(blocks).replaceAll('"id":"markdown-', `"id":"${own}-`)) as WordBlock[]
    const { start, end } = orderSelection(this.document, selection)
    const next = findParagraph(this.document, end.blockId)
    const isBeforeWords = next && end.offset < inlineLength(next.children)
    const last = blocks.at(-1)
    const isHtml = last?.type === 'paragraph' && last.sourceType === 'markdown:html'
    // Whole paragraphs don't become the beginning of another one, and HTML isn't one.
    if (isHtml || (isBeforeWords && blocks.length > 1)) renamed.push(createParagraph(`${own}-end`))
    const remove: DocxCommand = { type: 'text.delete', range: selection }
    this.write([
      ...(selection.isCollapsed ? [] : [remove]),
      {
        type: 'fragment.insert',
        at: start,
        fragment: { version: 1, blocks: renamed, styles: [], numberingDefinitions },
      },
    ])
  }

  private endOf(blockId = '') {
    const paragraph = findParagraph(this.document, blockId)
    return { blockId, offset: paragraph ? inlineLength(paragraph.children) : 0 }
  }

  /** The paragraph in which the settings are edited first. */
  focusFrontMatter(): string | undefined {
    const block = this.document.blocks.find(({ sourceType }) => sourceType === 'markdown:frontmatter')
    const inner = block?.type === 'table' ? block.rows[0]?.cells[1]?.blocks[0] : block
    if (!inner) return undefined
    const end = this.endOf(inner.id)
    // What is typed belongs to the words between quotation marks.
    const isQuoted = inner.type === 'paragraph' && inner !== block && /^(["']).*\1$/.test(paragraphText(inner))
    const place = { ...end, offset: end.offset - Number(isQuoted) }
    this.write([{ type: 'selection.set', selection: { anchor: place, focus: place } }])
    return inner.id
  }

  /** A heading by its id in the outline, or by its place there. */
  headingBlock(id: string, index: number): string | undefined {
    const headings = this.document.blocks.filter(
      (block): block is ParagraphBlock => block.type === 'paragraph' && headingLevel(block.styleId) !== undefined,
    )
    return (headings.find(({ sourcePath }) => sourcePath === id) ?? headings[index])?.id
  }

  /**
   * The start or end of the caret's line in code, which is one paragraph of several lines, and the start of a task behind
   * its box; nothing elsewhere.
   */
  lineEdge(edge: 'start' | 'end'): WordPosition | undefined {
    const { blockId = '', offset = 0 } = this.controller.getSelection()?.focus ?? {}
    if (edge === 'start' && offset >= 2 && this.taskAt(blockId)) return { blockId, offset: 2 }
    const paragraph = findParagraph(this.document, blockId)
    if (!paragraph || !isLines(paragraph)) return undefined
    const text = paragraphText(paragraph)
    const end = text.indexOf('\n', offset)
    if (edge === 'end') return { blockId, offset: end < 0 ? text.length : end }
    return { blockId, offset: text.slice(0, offset).lastIndexOf('\n') + 1 }
  }

  /** What makes Markdown of a block of raw HTML. */
  conversionOf(blockId: string): SourceEdit | undefined {
    const block = findTopLevelBlock(this.document, blockId)
    return block?.type === 'opaque'
      ? this.written.replacementOf(blockId, htmlToMarkdown(block.textFallback, { plainTables: true }))
      : undefined
  }

  private placesIn(blockId: string) {
    const block = findTopLevelBlock(this.document, blockId)
    const start = block && this.written.offsetOf(block.id)
    if (start === undefined) return undefined
    const end = this.written.pieceAt(start)?.end ?? start
    return { start, places: new SourcePlaces(block!, this.written.text.slice(start, end)) }
  }

  /** Where the block with a paragraph begins in the source. */
  offsetOf(blockId = ''): number | undefined {
    const block = findTopLevelBlock(this.document, blockId)
    return block && this.written.offsetOf(block.id)
  }

  /** Where the caret is in the source, to the letter. */
  caretOffset(): number | undefined {
    const focus = this.controller.getSelection()?.focus
    const found = focus && this.placesIn(focus.blockId)
    if (!found) return undefined
    const offset = found.start + found.places.toSource(focus)
    // Its line is the next one in the source, if there is one.
    const [lineEnd = ''] = this.isOwnLine(focus.blockId)
      ? (/^[ \t]*\r?\n/.exec(this.written.text.slice(offset)) ?? [])
      : []
    return offset + lineEnd.length
  }

  /** Whether a line is just there to be written on, and nobody has. */
  private isOwnLine(id: string): boolean {
    const { blocks } = this.document
    const index = blocks.findIndex((block) => block.id === id)
    const [above, line] = [blocks[index - 1], blocks[index]]
    return !!above && id === ownLineId(above) && line?.type === 'paragraph' && !paragraphText(line)
  }

  /** What puts the empty line that somebody made and stands in into the source. */
  emptyLine(): SourceEdit | undefined {
    const id = this.controller.getSelection()?.focus.blockId
    if (id === undefined || !this.controller.nextStep('undo') || this.isOwnLine(id)) return undefined
    return this.written.lineFor(id)
  }

  /** The letter of the page that a place of the source belongs to. */
  placeAt(offset: number): WordPosition | undefined {
    const piece = this.pieceAt(offset)
    const found = piece && this.placesIn(piece.id)
    return found && (found.places.toPage(offset - found.start) ?? { blockId: piece.id, offset: 0 })
  }

  /** What is typed at the caret looks as if it was typed at this place of the source, on whichever side of a mark. */
  typeAsAt(offset: number): void {
    const piece = this.pieceAt(offset)
    if (!piece || !/[*_~`]/.test(this.written.text[offset - 1] ?? '')) return
    const { text } = this.written
    const letter = '\uE000'
    const source = (text.slice(piece.start, offset) + letter + text.slice(offset, piece.end)).trimStart()
    let before: TextFormat | undefined
    walkInlineNodes(projectMarkdownToWord(source).document.blocks, (node) => {
      if (node.type !== 'text') return
      if (before && node.text.startsWith(letter)) {
        const plain = { bold: false, italic: false, strikethrough: false, fontFamily: null }
        const [now, typed] = [before, node.format]
        const names = Object.keys(plain) as (keyof typeof plain)[]
        const changes = names.filter((name) => (typed[name] ?? plain[name]) !== (now[name] ?? plain[name]))
        this.typingFormat = Object.fromEntries(changes.map((name) => [name, typed[name] ?? plain[name]]))
      }
      before = node.format
    })
  }

  /** The line of the source in which the caret's paragraph or row begins. */
  sourceOffset(): number | undefined {
    const id = this.controller.getSelection()?.focus.blockId
    const block = id === undefined ? undefined : findTopLevelBlock(this.document, id)
    let offset = block && this.written.offsetOf(block.id)
    if (offset === undefined || block?.type !== 'table') return offset
    const row = block.rows.findIndex(({ cells }) => cells.some(({ blocks }) => blocks.some((own) => own.id === id)))
    const { text } = this.written
    // A line of dashes stands below the first row.
    for (let line = row > 0 ? row + 1 : 0; line > 0; line--) offset = text.indexOf('\n', offset) + 1 || offset
    return offset
  }

  /** What is selected, to be found again when the text was changed elsewhere. */
  get selection(): PageSelection | undefined {
    const selection = this.isClosed ? undefined : this.controller.getSelection()
    const focus = selection ? this.caretAt(selection.focus) : undefined
    return focus && { anchor: this.caretAt(selection!.anchor) ?? focus, focus }
  }

  /** The same letters in this text, which was made of that one. */
  rangeOf({ anchor, focus }: PageSelection): TextRange | undefined {
    const place = this.placeOf(focus)
    return place && { anchor: this.placeOf(anchor) ?? place, focus: place }
  }

  /** A place by its letters, for `placeOf` a text that is made of this one. */
  caretAt({ blockId, offset }: WordPosition): PageCaret | undefined {
    if (this.isClosed) return undefined
    const block = findTopLevelBlock(this.document, blockId)
    const start = block && this.written.offsetOf(block.id)
    if (start === undefined) return undefined
    const paragraphs = paragraphsOf({ blocks: [block!] })
    const index = paragraphs.findIndex(({ id }) => id === blockId)
    if (index < 0) return undefined
    return { source: this.written.text, start, paragraphs: paragraphs.map(paragraphText), index, offset }
  }

  placeOf({ source, start, paragraphs, index, offset }: PageCaret): WordPosition | undefined {
    const { text } = this.written
    const line = indexAfter(countLineBreaks(source, start), splitLines(source), splitLines(text))
    // Behind the first letter: what came before the block isn't part of it.
    const piece = this.pieceAt(lineOffset(text, 1 + line) + 1)
    const block = piece && findTopLevelBlock(this.document, piece.id)
    const now = block ? paragraphsOf({ blocks: [block] }) : []
    const paragraph = now[indexAfter(index, paragraphs, now.map(paragraphText))]
    if (!paragraph) return undefined
    const place = placeAfter(offset, changesBetween(paragraphs[index]!, paragraphText(paragraph)))
    return { blockId: paragraph.id, offset: Math.min(place, inlineLength(paragraph.children)) }
  }

  /**
   * Selects what was found in a block, where as many matches stand before it, and answers where that is. Of what the page
   * shows as a drawing, or not at all, that is the whole drawing, or the start of the paragraph.
   */
  selectFound(blockId: string, query: string, before: number): TextRange | undefined {
    const block = findTopLevelBlock(this.document, blockId)
    const { matches } = findMatches({ ...this.document, blocks: block ? [block] : [] }, query)
    const [paragraph] = paragraphsOf({ blocks: block ? [block] : [] })
    const unseen = paragraph && { blockId: paragraph.id, start: 0, end: isDiagram(paragraph) ? 1 : 0 }
    const found = matches[before] ?? matches[0] ?? unseen
    if (!found) return undefined
    const [anchor, focus] = [found.start, found.end].map((offset) => ({ blockId: found.blockId, offset }))
    const range = { anchor: anchor!, focus: focus! }
    this.write([{ type: 'selection.set', selection: range }])
    return range
  }

  /** The block that a place of the source lies in, and how far it reaches there. */
  pieceAt(offset: number) {
    const piece = this.written.pieceAt(offset)
    return piece && findTopLevelBlock(this.document, piece.id) ? piece : undefined
  }
}
