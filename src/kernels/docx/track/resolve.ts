import {
  blockText,
  changesOfMark,
  childrenOf,
  type DrawingNode,
  finalMarkupRuns,
  hasVisibleContent,
  type HeaderFooter,
  type HeaderFooterMarkup,
  type HeaderFooterRun,
  holdsPageNumber,
  idsOfParagraphChanges,
  type InlineNode,
  isDeletion,
  isEmptyInlines,
  type MarkRevision,
  type MarkupRevision,
  type ParagraphBlock,
  paragraphsOf,
  type RevisionNode,
  type RichTextParagraph,
  type TableBlock,
  type TableCell,
  tableCellGrid,
  TableDraft,
  type TablePart,
  type TableRow,
  walkInlineNodes,
  walkNodes,
  withoutGoneColumns,
  withoutTableLooks,
  withPreviousFormats,
  withPreviousProperties,
  withSameReferences,
  type WordBlock,
  type WordDocument,
  type WordNote,
  type WordSection,
  writtenIntoStruck,
} from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { joinCuts, joinTexts } from '../edit/inline-edit'
import { unwrapNodes } from '../edit/inline-nodes'
import { settleMovedBookmarks } from '../edit/moved-bookmarks'
import { dropSectionBefore, setSections } from '../edit/section-breaks'
import { holdsBoxes } from '../lists/labels'
import { isPartOf } from '../read/context'
import type { MarkerNode } from '../read/inline'
import { richTextOf, richTextParagraph } from '../read/rich-text'
import { markupOf, templateText } from '../read/section'
import { headerBlock } from '../write/header-footer'
import { richTextBlocks } from '../write/rich-text'
import { isControlRange } from './changes'
import { keepMovedComments } from './moved-comments'
import { changesOfFields, withoutGoneFields } from './open-fields'
import { withPreviousSetup } from './properties'
import { settleTicks } from './ticks'

/** Whether a pending change is to be decided now. */
type IsMeant = (revisionId: string) => boolean

interface Decision {
  readonly accepts: boolean
  readonly isMeant: IsMeant
  /** Whether a mark belongs to the range of a move that is decided. */
  readonly endsWithMove: (node: InlineNode) => boolean
  /** Sections that begin where a section's end has gone with the paragraph that it stood in. */
  readonly joined: Set<string>
}

/** The marks round moved text: only a range's beginning names the move, its end has the same number. */
function movedRanges(document: WordDocument, isMeant: IsMeant): Decision['endsWithMove'] {
  const names = new Set(document.revisions.flatMap(({ id, move }) => (move && isMeant(id) ? [move.name] : [])))
  if (names.size === 0) return () => false
  const numbers = new Set<string>()
  walkInlineNodes(document.blocks, (node) => {
    const { name, sourceId } = node as MarkerNode
    if (node.sourceType === 'moveRange' && name !== undefined && names.has(name) && sourceId) numbers.add(sourceId)
  })
  return (node) => node.sourceType === 'moveRange' && node.sourceId !== undefined && numbers.has(node.sourceId)
}

/** Whether content stays once its change is decided. */
const stays = ({ accepts }: Decision, type: string) => (accepts ? type !== 'delete' : type !== 'insert')

interface DecidedMark {
  /** What the changes are about goes. */
  readonly goes: boolean
  /** The changes that are decided now. */
  readonly decided: readonly MarkRevision[]
  /** What is still pending. */
  readonly left?: MarkRevision
}

/** Decides the changes of a paragraph mark, row or cell. */
function decideMark(mark: MarkRevision | undefined, decision: Decision): DecidedMark {
  const changes = changesOfMark(mark)
  const decided = changes.filter(({ id }) => decision.isMeant(id))
  if (decided.length === 0) return { goes: false, decided, ...(mark && { left: mark }) }
  if (decided.some(({ type }) => !stays(decision, type))) return { goes: true, decided }
  const left = changes.find((change) => !decided.includes(change))
  return { goes: false, decided, ...(left && { left }) }
}

const isRangeEnd = (node: InlineNode) =>
  node.type === 'inlineGroup' && node.children.length === 0 && node.sourceType !== undefined

function decideRevision(node: RevisionNode, decision: Decision): readonly InlineNode[] {
  if (node.changeType === 'format') {
    return decideInlines(decision.accepts ? node.children : withPreviousFormats(node), decision)
  }
  if (stays(decision, node.changeType)) return decideInlines(node.children, decision)
  return node.children.filter((child) => isRangeEnd(child) && !decision.endsWithMove(child))
}

/** The texts of boxes are lists of blocks like the body. */
function decideBoxes(drawing: DrawingNode, decision: Decision): DrawingNode {
  const elements = drawing.elements.map((element) => {
    const textBlocks = element.textBlocks && decideBlocks(element.textBlocks, decision)
    if (!textBlocks || textBlocks === element.textBlocks) return element
    return { ...element, textBlocks, text: textBlocks.map(blockText).join('\n') }
  })
  return elements.every((element, index) => element === drawing.elements[index]) ? drawing : { ...drawing, elements }
}

function decideInlines(nodes: readonly InlineNode[], decision: Decision): readonly InlineNode[] {
  let isChanged = false
  const out = nodes.flatMap((node): readonly InlineNode[] => {
    if (holdsBoxes(node)) {
      const next = decideBoxes(node, decision)
      if (next !== node) isChanged = true
      return [next]
    }
    const children = childrenOf(node)
    if (!children) return [node]
    if (decision.endsWithMove(node)) {
      isChanged = true
      return []
    }
    if (node.type === 'revision' && decision.isMeant(node.revisionId)) {
      isChanged = true
      return decideRevision(node, decision)
    }
    const next = decideInlines(children, decision)
    if (next === children) return [node]
    isChanged = true
    // Marks of comments alone are no link: what is written there next would become one.
    if (node.type === 'hyperlink' && hasVisibleContent(children) && !hasVisibleContent(next)) return next
    const isGone = next.length === 0 && (node.type === 'hyperlink' || node.type === 'revision' || node.type === 'field')
    return isGone ? [] : [{ ...node, children: next } as InlineNode]
  })
  return isChanged ? joinCuts(out) : nodes
}

function decideMarkFormat(paragraph: ParagraphBlock, decision: Decision): ParagraphBlock {
  const { markFormatRevision: change, ...decided } = paragraph
  if (!change || !decision.isMeant(change.id)) return paragraph
  if (decision.accepts) return decided
  const { __paragraphMarkFormat: _, ...rest } = decided
  const { previousFormat = {} } = change
  return Object.keys(previousFormat).length > 0 ? { ...rest, __paragraphMarkFormat: previousFormat } : rest
}

const holds = (nodes: readonly InlineNode[], isWanted: (node: InlineNode) => boolean): boolean =>
  nodes.some((node) => isWanted(node) || holds(childrenOf(node) ?? [], isWanted))

const isRevision = ({ type }: InlineNode): boolean => type === 'revision'

/** The marks of the controls whose own text has no changes any more, but had some. */
function settledMarks(nodes: readonly InlineNode[], before: readonly InlineNode[]): ReadonlySet<string | undefined> {
  const marks = new Set<string | undefined>()
  walkNodes(nodes, (node) => {
    const children = childrenOf(node) ?? []
    const own = children.filter(isControlRange)
    const wasOpen = (one: InlineNode) => one.id === node.id && holds(childrenOf(one) ?? [], isRevision)
    if (own.length === 0 || holds(children, isRevision) || !holds(before, wasOpen)) return
    for (const { sourceId } of own) marks.add(sourceId)
  })
  return marks
}

/** A control that came or went with its text: the marks of that go with the last change of that, and so does an empty one. */
function settleControls(nodes: readonly InlineNode[], before: readonly InlineNode[]): readonly InlineNode[] {
  if (!holds(nodes, isControlRange)) return nodes
  const settled = holds(nodes, isRevision) ? settledMarks(nodes, before) : undefined
  const goes = (node: InlineNode) => isControlRange(node) && (settled?.has(node.sourceId) ?? true)
  const settle = (list: readonly InlineNode[]): readonly InlineNode[] =>
    list.flatMap((node) => {
      const inner = childrenOf(node)
      if (goes(node) || !inner?.some(goes)) return goes(node) ? [] : [node]
      const children = settle(inner)
      return children.length > 0 ? [{ ...node, children } as InlineNode] : []
    })
  return settled?.size === 0 ? nodes : settle(nodes)
}

function decideParagraph(paragraph: ParagraphBlock, decision: Decision): ParagraphBlock {
  const goes = ({ revisionId, changeType }: RevisionNode) =>
    decision.isMeant(revisionId) && !stays(decision, changeType)
  const settled = decideInlines(paragraph.children, decision)
  const decided = settled === paragraph.children ? settled : withoutGoneFields(settled, paragraph.children, goes)
  const children = decided === paragraph.children ? decided : settleControls(decided, paragraph.children)
  const next = decideMarkFormat(children === paragraph.children ? paragraph : { ...paragraph, children }, decision)
  const change = paragraph.propertyRevision
  if (!change || !decision.isMeant(change.id)) return next
  if (!decision.accepts) return withPreviousProperties(next)
  const { propertyRevision: _, ...accepted } = next
  return accepted
}

/** Whether there is more than what is struck. */
const hasUnstruckContent = (nodes: readonly InlineNode[]): boolean =>
  nodes.some((node) => {
    const children = childrenOf(node)
    return !isDeletion(node) && (children ? hasUnstruckContent(children) : hasVisibleContent([node]))
  })

/**
 * A paragraph whose end goes. Bookmarks and comments of one that goes whole aren't about the next one, also where words
 * are left that somebody else has struck.
 */
function withoutPlaces(before: ParagraphBlock, decided: ParagraphBlock): ParagraphBlock {
  if (hasUnstruckContent(decided.children) || !hasVisibleContent(before.children)) return decided
  const isOwn = (node: InlineNode) =>
    (node.type === 'bookmark' || node.type === 'commentAnchor') && (node.rangeRole ?? 'single') === 'single'
  return { ...decided, children: unwrapNodes(decided.children, isOwn) }
}

const isPending = (node: InlineNode, type: RevisionNode['changeType']) =>
  node.type === 'revision' && node.changeType === type

/** Whether there is more than what is only proposed. */
const hasSettledContent = (nodes: readonly InlineNode[]): boolean =>
  nodes.some((node) => !isPending(node, 'insert') && hasVisibleContent([node]))

/** A paragraph of which only somebody's insertion is left: it comes or goes with that. */
function asWrittenBy({ revisionId: id, author, date }: RevisionNode, paragraph: ParagraphBlock): ParagraphBlock {
  const { markRevision: _, ...plain } = paragraph
  const isOpen = holds(plain.children, (node) => node.type === 'revision' && node.revisionId === id)
  return isOpen ? { ...plain, markRevision: { id, type: 'insert', author, date } } : plain
}

/**
 * Words that somebody wrote into a struck paragraph are accepted, and what was struck is decided later: the paragraph's end
 * is theirs from now on.
 */
function withEndKept(before: ParagraphBlock, decided: ParagraphBlock, { accepts, isMeant }: Decision): ParagraphBlock {
  const { markRevision: mark, ...plain } = decided
  const written = accepts && before !== decided ? writtenIntoStruck(before) : undefined
  if (!written || !isMeant(written.revisionId) || mark?.type !== 'delete') return decided
  const isStruckToo = (node: InlineNode) => node.type === 'revision' && node.revisionId === mark.id
  if (!holds(plain.children, isStruckToo)) return decided
  return mark.insertion ? { ...plain, markRevision: mark.insertion } : plain
}

/** What somebody else has written into a new paragraph whose own text is rejected: it stays a paragraph of its own. */
function writtenIntoRejected(
  before: ParagraphBlock,
  decided: ParagraphBlock,
  { accepts, isMeant }: Decision,
): RevisionNode | undefined {
  if (accepts || before === decided || hasSettledContent(before.children)) return undefined
  const isInsertion = (node: InlineNode): node is RevisionNode => isPending(node, 'insert') && hasVisibleContent([node])
  const own = before.children.filter(isInsertion).find(({ revisionId }) => isMeant(revisionId))
  const left = decided.children.find(isInsertion)
  return own && left?.author !== own.author ? left : undefined
}

/**
 * Whether words stood there before somebody cut their paragraph in two: others are written into the new one afterwards.
 * Where both have the same time, whoever wrote them wrote on the other side of the cut, too.
 */
function wasCut({ date }: RevisionNode, cut: MarkRevision | undefined, goesOn: () => boolean): boolean {
  return date !== undefined && cut?.date !== undefined && date !== cut.date ? date < cut.date : goesOn()
}

const isInsertionBy = (author: string | undefined, node: InlineNode | undefined) =>
  node?.type === 'revision' && node.changeType === 'insert' && node.author === author

/** Whether what is left behind a cut, text or the end of a paragraph, is by the same person. */
function goesOnIn(blocks: readonly WordBlock[], author: string | undefined, decision: Decision): boolean {
  for (const block of blocks) {
    if (block.type !== 'paragraph') return false
    const next = decideParagraph(block, decision).children.find((node) => hasVisibleContent([node]))
    if (next) return isInsertionBy(author, next)
    const { goes, left } = decideMark(block.markRevision, decision)
    if (!goes) return left?.type === 'insert' && left.author === author
  }
  return false
}

/** A paragraph that was cut in two ends again as it did: with the look that its number has from there. */
function withOwnEnd(paragraph: ParagraphBlock, last: ParagraphBlock): ParagraphBlock {
  const { __paragraphMarkFormat: _, markFormatRevision: __, ...rest } = paragraph
  const { __paragraphMarkFormat: look, markFormatRevision: change } = last
  return { ...rest, ...(look && { __paragraphMarkFormat: look }), ...(change && { markFormatRevision: change }) }
}

/** A paragraph whose end has gone, with nothing behind it to go on in. What is left of it takes the end along once it goes, too. */
function withPendingEnd(paragraph: ParagraphBlock): ParagraphBlock {
  const left = paragraph.children.filter((node) => hasVisibleContent([node]))
  const last = left.at(-1)
  if (last?.type !== 'revision' || last.move || last.changeType === 'format') return paragraph
  const { revisionId: id, changeType: type, author, date } = last
  return left.every((node) => isPending(node, type))
    ? { ...paragraph, markRevision: { id, type, author, date } }
    : paragraph
}

/** The first row of a table that goes whole once its own changes are decided alike. */
function pendingRow({ rows }: TableBlock, accepts: boolean): MarkRevision | undefined {
  const changes = rows.map((row) =>
    changesOfMark(row.revision).find(({ type }) => type === (accepts ? 'delete' : 'insert')),
  )
  return changes.every(Boolean) ? changes[0] : undefined
}

/** The blocks of one list, with paragraphs joined whose mark goes. */
function decideBlocks(blocks: readonly WordBlock[], decision: Decision): readonly WordBlock[] {
  const out: WordBlock[] = []
  let isChanged = false
  /** Paragraphs whose mark is gone: their content goes on in the next one. */
  let open: ParagraphBlock | undefined
  let cut: MarkRevision | undefined
  const close = () => {
    const before = out.at(-1)
    if (open && hasVisibleContent(open.children)) out.push(withPendingEnd(open))
    // The ends of bookmarks and comments that began further up stay.
    else if (open?.children.length && before?.type === 'paragraph') {
      out[out.length - 1] = { ...before, children: [...before.children, ...open.children] }
    }
    open = undefined
  }
  for (const [index, block] of blocks.entries()) {
    if (block.type === 'table') {
      const table = decideTable(block, decision)
      if (table !== block) isChanged = true
      const [above, before] = [blocks[index - 2], blocks[index - 1]]
      const isApart = before?.type === 'paragraph' && isEmptyInlines(before.children) && above?.type !== 'table'
      // A table that stood amid a paragraph leaves it whole, and so do two. An empty paragraph above the first one says that
      // the text had ended.
      const row = table && !isApart ? pendingRow(table, decision.accepts) : undefined
      if (row && open && hasVisibleContent(open.children)) {
        // What is above goes on below as soon as the table has gone, too.
        const { id, type, author, date } = row
        out.push({ ...open, markRevision: { id, type, author, date } })
        open = undefined
      } else if (table || isApart) close()
      if (table) out.push(table)
      continue
    }
    if (block.type === 'sectionBreak' && open) {
      decision.joined.add(block.section.id)
      isChanged = true
      continue
    }
    if (block.type !== 'paragraph') {
      close()
      out.push(block)
      continue
    }
    let next = decideParagraph(block, decision)
    const mark = decideMark(block.markRevision, decision)
    if (mark.left !== block.markRevision) {
      const { markRevision: _, ...rest } = next
      next = { ...rest, ...(mark.left && { markRevision: mark.left }) }
    }
    if (!mark.goes) next = withEndKept(block, next, decision)
    const left = writtenIntoRejected(block, next, decision)
    const lastOpen = open?.children.findLast((node) => hasVisibleContent([node]))
    const joins = left && open && wasCut(left, cut, () => isInsertionBy(left.author, lastOpen))
    if (open && left && !joins && hasSettledContent(open.children)) {
      const { revisionId: id, author, date } = left
      out.push({ ...open, markRevision: { id, type: 'insert', author, date } })
      open = undefined
    }
    if (open) {
      const children = isEmptyInlines(open.children) ? next.children : joinTexts(open.children, next.children)
      // Ends of bookmarks and comments alone don't make another paragraph look like theirs, nor do words still pending.
      const isOwn = hasSettledContent(open.children) || !hasSettledContent(next.children)
      next =
        isOwn && hasVisibleContent(open.children)
          ? {
              ...(decision.accepts ? open : withOwnEnd(open, next)),
              children,
              ...(next.markRevision && { markRevision: next.markRevision }),
            }
          : { ...next, children }
      open = undefined
    }
    if (next !== block) isChanged = true
    const written = mark.goes && decision.accepts ? writtenIntoStruck(block) : left
    const isPart = () => goesOnIn(blocks.slice(index + 1), left?.author, decision)
    const isApart = written && !(written === left && wasCut(left, block.markRevision, isPart))
    if (isApart && mark.goes) out.push(asWrittenBy(written, next))
    else if (mark.goes) {
      open = withoutPlaces(block, next)
      cut = block.markRevision
    } else out.push(next)
  }
  const last = open
  close()
  if (last && !out.some((block) => block.type === 'paragraph')) out.push({ ...last, children: [] })
  return isChanged ? out : blocks
}

/** The rest has the width of the table again once an insertion is rejected. Earlier looks have the widths of that time. */
const withoutColumns = (table: TableBlock, decision: Decision): TableBlock | undefined =>
  withoutGoneColumns(table, {
    isGone: ({ revision }) => decideMark(revision, decision).goes,
    keepsWidth: !decision.accepts,
    settle: (cell) => decideProperties(cell, decision),
  })

/** Cells that are merged now become one with the cell above, which takes over their text. */
function withMerges(table: TableBlock, decision: Decision): TableBlock {
  const isMeant = ({ pendingMerge, propertyRevision }: TableCell) =>
    pendingMerge === 'continue' && propertyRevision !== undefined && decision.isMeant(propertyRevision.id)
  if (!decision.accepts || !table.rows.some(({ cells }) => cells.some(isMeant))) return table
  const grid = tableCellGrid(table)
  const merged = new Map<TableCell, TableCell | undefined>()
  const owners = new Map<TableCell, TableCell>()
  for (const { cell, rowIndex, columnStart, columnEnd } of grid) {
    if (!isMeant(cell)) continue
    const above = grid.find(
      (one) => one.rowEndIndex === rowIndex - 1 && one.columnStart === columnStart && one.columnEnd === columnEnd,
    )
    if (!above) continue
    const owner = owners.get(above.cell) ?? above.cell
    owners.set(cell, owner)
    const { blocks, rowSpan = 1, ...rest } = merged.get(owner) ?? owner
    const text = cell.blocks.some((block) => block.type !== 'paragraph' || !isEmptyInlines(block.children))
    merged.set(owner, {
      ...rest,
      blocks: text ? [...blocks, ...cell.blocks] : blocks,
      rowSpan: rowSpan + (cell.rowSpan ?? 1),
    })
    merged.set(cell, undefined)
  }
  const cellsOf = (cells: readonly TableCell[]) =>
    cells.flatMap((cell) => (merged.has(cell) ? (merged.get(cell) ?? []) : cell))
  return { ...table, rows: table.rows.map((row) => ({ ...row, cells: cellsOf(row.cells) })) }
}

/** Merged cells that reach over rows which go become shorter, and those that begin there go on in the next row. */
function withoutMergedRows(table: TableBlock, decision: Decision): TableBlock {
  const isMerged = table.rows.some(({ cells }) => cells.some(({ rowSpan = 1 }) => rowSpan > 1))
  const gone = isMerged ? table.rows.flatMap((row, at) => (decideMark(row.revision, decision).goes ? [at] : [])) : []
  if (gone.length === 0 || gone.length === table.rows.length) return table
  const draft = new TableDraft(table, 0)
  for (const row of gone.toReversed()) draft.removeRow(row)
  return draft.toTable()
}

const isNew = ({ revision }: TableRow | TableCell) => changesOfMark(revision).some(({ type }) => type === 'insert')

/** An accepted row comes or goes from now on with the columns that are still pending, like the rows around it. */
function withColumnMarks(table: TableBlock, decision: Decision): TableBlock {
  const isAccepted = (row: TableRow) =>
    decision.accepts && isNew(row) && decideMark(row.revision, decision).decided.length > 0
  if (!table.rows.some(isAccepted)) return table
  const marks = new Map<string, MarkRevision | undefined>()
  const accepted = new Map<TableCell, string>()
  for (const { cell, rowIndex, columnStart, columnEnd } of tableCellGrid(table)) {
    const [row, columns] = [table.rows[rowIndex]!, `${columnStart}-${columnEnd}`]
    if (isAccepted(row)) accepted.set(cell, columns)
    else if (!isNew(row))
      marks.set(columns, isNew(cell) && (!marks.has(columns) || marks.get(columns)) ? cell.revision : undefined)
  }
  const cellsOf = ({ cells }: TableRow) =>
    cells.map((cell) => {
      const revision = isNew(cell) ? undefined : marks.get(accepted.get(cell) ?? '')
      return revision ? { ...cell, revision } : cell
    })
  return { ...table, rows: table.rows.map((row) => (isAccepted(row) ? { ...row, cells: cellsOf(row) } : row)) }
}

function decideTable(pending: TableBlock, decision: Decision): TableBlock | undefined {
  const own = withColumnMarks(decideProperties(pending, decision), decision)
  const whole = withoutColumns(withMerges(own, decision), decision)
  if (!whole) return undefined
  const table = withoutMergedRows(whole, decision)
  let isChanged = table !== pending
  const rows = table.rows.flatMap((row): TableRow[] => {
    const next = decideRow(row, decision)
    if (next !== row) isChanged = true
    return next ? [next] : []
  })
  if (rows.length === 0) return undefined
  return isChanged ? withSameReferences(pending, { ...table, rows }) : pending
}

function decideProperties<Holder extends TablePart>(holder: Holder, decision: Decision): Holder {
  const change = holder.propertyRevision
  if (!change || !decision.isMeant(change.id)) return holder
  const { propertyRevision: _, pendingMerge: __, ...rest } = holder as Holder & Pick<TableCell, 'pendingMerge'>
  if (decision.accepts) return rest as unknown as Holder
  return { ...withoutTableLooks(rest), ...(change.previous as object) } as Holder
}

/** Text that the same person put into a new row, or deleted together with a row, is decided with the row; so with cells. */
function withOwnText(changes: readonly MarkRevision[], cells: readonly TableCell[], decision: Decision): Decision {
  const ids = new Set<string>()
  const add = (id: string, type: MarkupRevision['type'], by: Pick<MarkupRevision, 'author' | 'date'>) => {
    if (changes.some((change) => isPartOf(change, type, by))) ids.add(id)
  }
  for (const { markRevision: mark, children } of cells.flatMap(paragraphsOf)) {
    for (const own of changesOfMark(mark)) add(own.id, own.type, own)
    walkNodes(children, (node) => node.type === 'revision' && add(node.revisionId, node.changeType, node))
  }
  return ids.size > 0 ? { ...decision, isMeant: (id) => ids.has(id) || decision.isMeant(id) } : decision
}

function decideRow(row: TableRow, decision: Decision): TableRow | undefined {
  let next = decideProperties(row, decision)
  const change = decideMark(row.revision, decision)
  if (change.goes) return undefined
  let inRow = decision
  if (change.decided.length > 0) {
    const { revision: _, ...rest } = next
    next = { ...rest, ...(change.left && { revision: change.left }) }
    inRow = withOwnText(change.decided, next.cells, decision)
  }
  let isChanged = false
  const cells = next.cells.flatMap((cell) => {
    let one = decideProperties(cell, decision)
    const own = decideMark(cell.revision, decision)
    let inCell = inRow
    if (own.decided.length > 0) {
      if (own.goes && next.cells.length > 1) {
        isChanged = true
        return []
      }
      const { revision: _, ...rest } = one
      one = { ...rest, ...(own.left && { revision: own.left }) }
      inCell = withOwnText(own.decided, [cell], inRow)
    }
    const blocks = decideBlocks(cell.blocks, inCell)
    if (blocks !== cell.blocks) one = { ...one, blocks }
    if (one !== cell) isChanged = true
    return [one]
  })
  return isChanged ? { ...next, cells } : next
}

/** Runs of notes, headers and footers name their change one by one. */
function decideRuns<Run extends { readonly revision?: MarkupRevision }>(
  runs: readonly Run[],
  decision: Decision,
): readonly Run[] {
  if (!runs.some((run) => run.revision && decision.isMeant(run.revision.id))) return runs
  return runs.flatMap((run) => {
    if (!run.revision || !decision.isMeant(run.revision.id)) return [run]
    const { revision, ...rest } = run
    return stays(decision, revision.type) ? [rest as unknown as Run] : []
  })
}

type MarkedLine = Pick<HeaderFooterMarkup, 'changes'> & {
  readonly runs: readonly { readonly revision?: MarkupRevision }[]
  readonly markup?: readonly { readonly revision?: MarkupRevision }[]
}

/** Whether more than pieces of text is decided: what paragraphs look like, or where they end. */
const isParagraphMeant = ({ changes = {}, runs, markup = runs }: MarkedLine, { isMeant }: Decision): boolean =>
  idsOfParagraphChanges(changes).some(isMeant) ||
  markup.some(({ revision }) => revision?.type === 'format' && isMeant(revision.id))

/** Decides lines as the blocks that they stand for. Those that stay the same keep all that blocks don't say. */
function decideAsBlocks<Line extends { readonly controls?: readonly string[] }>(
  lines: readonly Line[],
  decision: Decision,
  blocks: readonly WordBlock[],
  lineOf: (block: WordBlock, line: Line) => Line | undefined,
): readonly Line[] {
  return decideBlocks(blocks, decision).flatMap((block): Line[] => {
    const at = blocks.findIndex(({ id }) => id === block.id)
    const line = lines[at]!
    const next = block === blocks[at] ? line : lineOf(block, line)
    return next ? [{ ...next, ...(line.controls && { controls: line.controls }) }] : []
  })
}

function decideNotes(notes: readonly WordNote[], decision: Decision): readonly WordNote[] {
  let isChanged = false
  const out = notes.map((note) => {
    const known = note.body?.some((paragraph) => isParagraphMeant(paragraph, decision))
      ? decideAsBlocks(note.body, decision, richTextBlocks(note.body, note.id), (block, { cells }) =>
          block.type === 'paragraph' ? { ...richTextParagraph(block), ...(cells && { cells }) } : undefined,
        )
      : note.body
    const decided = known?.map((paragraph): RichTextParagraph => {
      const runs = decideRuns(paragraph.runs, decision)
      return runs === paragraph.runs ? paragraph : { ...paragraph, runs }
    })
    if (!decided || isSameList(decided, note.body!)) return note
    isChanged = true
    const body = withoutEmptied(decided, known!, (one) => one.runs.length === 0)
    return { ...note, body, text: richTextOf(body) }
  })
  return isChanged ? out : notes
}

/** Paragraphs whose end has no mark of its own go with their text. */
function withoutEmptied<Line>(
  decided: readonly Line[],
  before: readonly Line[],
  isEmpty: (line: Line) => boolean,
): readonly Line[] {
  const left = decided.filter((line, index) => line === before[index] || !isEmpty(line))
  return left.length > 0 ? left : decided.slice(0, 1)
}

/** Text boxes in a line of a header or footer. */
function decideBoxesIn(line: HeaderFooterMarkup, decision: Decision): HeaderFooterMarkup {
  const decideIn = (runs: readonly HeaderFooterRun[]): readonly HeaderFooterRun[] => {
    const next = runs.map((run) => {
      if (run.type !== 'object' || !holdsBoxes(run.node)) return run
      const node = decideBoxes(run.node, decision)
      return node === run.node ? run : { ...run, node }
    })
    return isSameList(next, runs) ? runs : next
  }
  const [runs, markup] = [decideIn(line.runs), line.markup && decideIn(line.markup)]
  return runs === line.runs && markup === line.markup ? line : { ...line, runs, ...(markup && { markup }) }
}

function decideMarkup(content: readonly HeaderFooterMarkup[] | undefined, decision: Decision) {
  const known = content?.some((line) => isParagraphMeant(line, decision))
    ? decideAsBlocks(
        content,
        decision,
        content.map((line, index) => headerBlock(line, `line ${index}`)),
        (block, { partPath = '' }) => markupOf([block], partPath, new Map())[0],
      )
    : content
  const decided = known?.map((line): HeaderFooterMarkup => {
    if (line.table) {
      const table = decideTable(line.table, decision)
      return table && table !== line.table ? { ...line, table } : line
    }
    const one = decideBoxesIn(line, decision)
    const runs = one.markup && decideRuns(one.markup, decision)
    if (!runs || runs === one.markup) return one
    const { markup: _, ...rest } = one
    const left = runs.some((run) => run.revision)
    return { ...rest, runs: finalMarkupRuns(runs), ...(left && { markup: runs }) }
  })
  if (!decided || isSameList(decided, content!)) return content
  return withoutEmptied(decided, known!, ({ runs, markup, table }) => !table && !markup && runs.length === 0)
}

const isSameList = <One>(now: readonly One[], before: readonly One[]): boolean =>
  now.length === before.length && now.every((one, index) => one === before[index])

const CONTENTS = { content: 'text', firstPageContent: 'firstPageText', evenPageContent: 'evenPageText' } as const

function decideSections(sections: readonly WordSection[], decision: Decision): readonly WordSection[] {
  let isChanged = false
  const side = (record: HeaderFooter | undefined): HeaderFooter | undefined => {
    let next = record
    for (const [key, text] of Object.entries(CONTENTS) as [keyof typeof CONTENTS, string][]) {
      const after = decideMarkup(record?.[key], decision)
      if (after !== record?.[key]) next = { ...next, [key]: after, [text]: after!.map(templateText).join('\n') }
    }
    if (!next || next === record) return record
    // A page number may have come or gone.
    const lines = [next.content, next.firstPageContent, next.evenPageContent]
    return { ...next, includePageNumber: lines.some((one) => one && holdsPageNumber(one)) }
  }
  const out = sections.map((known) => {
    let section = known
    if (known.propertyRevision && decision.isMeant(known.propertyRevision.id)) {
      isChanged = true
      const { propertyRevision: _, ...rest } = known
      section = decision.accepts ? rest : withPreviousSetup(known)
    }
    const [header, footer] = [side(section.header), side(section.footer)]
    if (header === section.header && footer === section.footer) return section
    isChanged = true
    return { ...section, ...(header && { header }), ...(footer && { footer }) }
  })
  return isChanged ? out : sections
}

/**
 * Accepts or rejects pending changes, all of them when no ids are given. Both halves of a move go together, and so does the
 * code of a field.
 */
export function decideRevisions(edit: DocumentEdit, ids: readonly string[] | undefined, accepts: boolean): void {
  const { document } = edit
  const pending = document.revisions.filter((one) => one.status === 'pending')
  const chosen = ids && new Set(ids)
  if (chosen) {
    const moves = new Set(pending.flatMap((one) => (chosen.has(one.id) && one.move ? [one.move.name] : [])))
    for (const one of pending) if (one.move && moves.has(one.move.name)) chosen.add(one.id)
    for (const { id, blockId } of pending) {
      const block = chosen.has(id) && blockId !== undefined ? edit.blocks.find(blockId) : undefined
      const fields = block?.type === 'paragraph' ? changesOfFields(block.children) : []
      for (const ids of fields) if (ids.includes(id)) for (const one of ids) chosen.add(one)
    }
  }
  const isMeant: IsMeant = chosen ? (id) => chosen.has(id) : () => true
  const decision: Decision = { accepts, isMeant, endsWithMove: movedRanges(document, isMeant), joined: new Set() }
  edit.isTracked = false
  keepMovedComments(edit, ({ revisionId, changeType }) => isMeant(revisionId) && !stays(decision, changeType))
  const present = edit.document.blocks
  const blocks = decideBlocks(present, decision)
  if (blocks !== present) {
    const before = new Set(present)
    const changed = blocks.filter((block) => !before.has(block))
    for (const { id } of changed) edit.affected.add(id)
    edit.blocks.replaceAll(blocks.length > 0 ? blocks : present.slice(0, 1))
    settleTicks(edit, changed)
  }
  settleMovedBookmarks(edit)
  setSections(edit, decideSections(document.sections, decision))
  for (const id of decision.joined) dropSectionBefore(edit, id)
  edit.set('footnotes', decideNotes(document.footnotes, decision))
  edit.set('endnotes', decideNotes(document.endnotes, decision))
  edit.set(
    'revisions',
    document.revisions.filter((one) => !isMeant(one.id)),
  )
  for (const one of pending) if (isMeant(one.id)) edit.affected.add(one.id)
}
