/*
 * Turns key presses into new selections for a document drawn on pages. navigate first lets a caret
 * at the edge of the document step out of a content control, then works out a target from the
 * model and the drawn lines, and hands a text or cell selection to the select port. Places come
 * from model offsets for sideways steps and from measured line boxes for Up and Down. A few
 * variables in the closure outlive a key press: the column that vertical moves keep to, the place
 * they led to last, the last cell rectangle and the last choice of the whole document. Methods
 * that take an event answer false when the key is left to others.
 */
import { nextTick } from 'vue'
import {
  type DocxCommand,
  fieldAround,
  findParagraph,
  findTable,
  inlineLength,
  inlineNodeLength,
  isFormOnly,
  keptInField,
  OBJECT_CHARACTER,
  type ParagraphBlock,
  paragraphText,
  paragraphsOf,
  pastObjects,
  placeBehindControl,
  placeInControl,
  resolveParagraphFormats,
  tableCellGrid,
  type TableBlock,
  type TableCell,
  type TextRange,
  type WordPosition,
  type WordSelection,
} from '@/word/model'
import type { LayoutPage } from '@/word/layout'
import { wordAttributes as marks } from '@/word/render'
import type { CanvasPorts } from '../canvas-props'
import { caretRectInHost, measuredPositionInBlock, visualLinesForBlock } from '../mapping/caret-geometry'
import { blockFragments } from '../mapping/dom-positions'
import { nextGraphemeBoundary, previousGraphemeBoundary } from '../mapping/character-boundaries'
import { caretAt, type DocumentRanges, isCollapsed, isSamePosition, isTextSelection } from './document-ranges'
import { beforeBreaks, besideBreak } from './page-breaks'
import { placeOnNextPage } from './page-steps'
import { findTableContaining, tableRangeCellIds } from './table-range'
import { verticalNeighbour } from './vertical-neighbour'
import { nextWordBoundary, previousWordBoundary } from './word-range'

export interface NavigationPorts extends Pick<CanvasPorts, 'props' | 'emit' | 'host'> {
  readonly pages: () => readonly LayoutPage[]
  readonly ranges: DocumentRanges
  /**
   * Moves by key go through here, while leaveUnseen and selectAllDocument emit selectionChange
   * themselves.
   */
  readonly select: (selection: WordSelection) => void
  readonly write: (commands: readonly DocxCommand[]) => void
}

export interface KeyboardNavigation {
  /** Each answers whether it took the key. */
  extendTableSelection(event: KeyboardEvent, selection: WordSelection): boolean
  navigate(event: KeyboardEvent, selection: TextRange): boolean
  moveAcrossTableCell(event: KeyboardEvent, selection: TextRange): boolean
  selectAllDocument(): boolean
  /** Whether a range is the whole document, chosen as that: objects beside the text belong to it then. */
  isAll(range: TextRange): boolean
  /** A caret in a paragraph that was hidden goes to the next one. */
  leaveUnseen(): void
  /** Forgets what keys before have led to, such as the column that Up and Down keep to. */
  reset(): void
}

const ARROWS = ['ArrowLeft', 'ArrowRight', 'ArrowUp', 'ArrowDown']
/**
 * targetOf treats each key of this list that it doesn't name as a page key, so a key added here
 * needs a case of its own there.
 */
const KEYS = [...ARROWS, 'Home', 'End', 'PageUp', 'PageDown']
const lengthOf = ({ children }: ParagraphBlock) => inlineLength(children)
/** Where its letters begin and end, inside of objects beside the text. */
const startOf = (paragraph: ParagraphBlock): WordPosition => ({
  blockId: paragraph.id,
  offset: pastObjects(paragraph, 0, 1),
})
/**
 * Where the way back over objects arrives at 0, the start's offset is taken instead, so that the
 * end doesn't come to stand before the start.
 */
const endOf = (paragraph: ParagraphBlock): WordPosition => ({
  blockId: paragraph.id,
  offset: pastObjects(paragraph, lengthOf(paragraph), -1) || startOf(paragraph).offset,
})
/** The same for the words around a place, which an equation above them on a line of its own doesn't belong to. */
function startOfWords(paragraph: ParagraphBlock, place: number): WordPosition {
  // start moves behind each displayed equation that ends at or before the place. With an equation
  // of length 1 followed by "abc", place 3 gives start 1 and end 4, so the words begin at 1; place
  // 0 leaves start at 0, which means the paragraph's own start. An equation with nothing behind it
  // makes start equal to end and falls back to that, too.
  let [start, end] = [0, 0]
  for (const node of paragraph.children) {
    end += inlineNodeLength(node)
    if (node.type === 'math' && node.display && end <= place) start = end
  }
  const isBelow = start > 0 && start < end
  return isBelow ? { blockId: paragraph.id, offset: pastObjects(paragraph, start, 1) } : startOf(paragraph)
}
/**
 * Keeps an offset taken from another paragraph inside this one: offset 12 in a paragraph of length
 * 5 becomes 5.
 */
const withinParagraph = (paragraph: ParagraphBlock, offset: number): WordPosition => ({
  blockId: paragraph.id,
  offset: Math.min(offset, lengthOf(paragraph)),
})

/**
 * All that a cell says, so that a new figure takes the place of the old one instead of standing beside its digits. Pictures
 * would go unseen: there, the caret stands before them.
 */
function wordsOf(cell: TableCell): TextRange | undefined {
  const paragraphs = paragraphsOf(cell)
  // A cell without paragraphs gives undefined; the caller then still takes the key but selects
  // nothing.
  const [first, last] = [paragraphs[0], paragraphs.at(-1)]
  if (!first || !last) return undefined
  const hasObjects = paragraphs.some((one) => paragraphText(one).includes(OBJECT_CHARACTER))
  return hasObjects
    ? caretAt(startOf(first))
    : { anchor: startOf(first), focus: { blockId: last.id, offset: lengthOf(last) } }
}

/** Moves the selection by keys. Where a caret goes follows from the model and from how the lines are drawn. */
export function createKeyboardNavigation(ports: NavigationPorts): KeyboardNavigation {
  const { props, emit, host, ranges, select, write } = ports
  // The horizontal place that a run of Up and Down aims for, kept while the caret passes through
  // shorter lines. Undefined means that the next vertical move takes it from the caret.
  let goalColumn: number | undefined
  /** Where Up or Down led last; from elsewhere, another column counts. */
  let cameTo: WordPosition | undefined
  // Set only when the whole document was chosen, not a single field. navigate and reset clear it,
  // so the same range reached by keys doesn't count as that choice.
  let all: TextRange | undefined
  // The two corner cells of the last rectangle; the anchor stays while the focus moves. reset
  // leaves it alone, so extendTableSelection checks it against the current selection before
  // relying on it.
  let cellRange: { tableId: string; anchor: string; focus: string } | undefined

  const text = (paragraph: ParagraphBlock) => paragraphText(paragraph)

  /** Hidden paragraphs and deleted ones have no box; those of pages that aren't drawn may be seen. */
  function isSeen({ id }: ParagraphBlock): boolean {
    // No host or no drawn fragment counts as seen; only fragments that exist without a box make a
    // paragraph unseen.
    const pages = host()
    const fragments = pages ? blockFragments(pages, id) : []
    const hasBox = (one: Element) => one.getClientRects().length > 0
    // Chromium finds no box in a part that came into the page out of sight, when it is asked for the first time.
    return fragments.length === 0 || fragments.some(hasBox) || fragments.some(hasBox)
  }
  function isInVerticalText({ blockId }: WordPosition): boolean {
    const pages = host()
    const [fragment] = pages ? blockFragments(pages, blockId) : []
    return fragment !== undefined && getComputedStyle(fragment).writingMode.startsWith('vertical')
  }
  // The index itself is left out, so -1 with step 1 finds the first seen paragraph and the list's
  // length with step -1 the last. Running off either end gives undefined.
  function inReadingOrder(index: number, step: 1 | -1): ParagraphBlock | undefined {
    const paragraphs = ranges.documentParagraphs()
    let at = index + step
    while (paragraphs[at] && !isSeen(paragraphs[at]!)) at += step
    return paragraphs[at]
  }
  function neighbourOf(blockId: string, step: 1 | -1): ParagraphBlock | undefined {
    // How far the goal column lies outside a cell, 0 when it is within. For a cell from 100 to
    // 200, goal 250 gives 50 and goal 150 gives 0. A cell that isn't drawn, or a missing goal, has
    // no distance.
    const distanceTo = (cellId: string) => {
      const cell = host()
        ?.querySelector(`[${marks.cellId}="${CSS.escape(cellId)}"]`)
        ?.getBoundingClientRect()
      return cell && goalColumn !== undefined ? Math.max(cell.left - goalColumn, goalColumn - cell.right, 0) : undefined
    }
    const { document } = props
    let next = document && verticalNeighbour(document, blockId, step, distanceTo)
    // Each further search starts from the unseen paragraph just found, so a run of them is passed
    // over in one key press.
    while (next && !isSeen(next)) next = verticalNeighbour(document!, next.id, step, distanceTo)
    return next
  }

  // Undefined means that nothing could be measured or no line lies that way; targetOf then falls
  // back to the paragraph's offset.
  function verticalMove({ focus }: TextRange, step: 1 | -1): WordPosition | undefined {
    const pages = host()
    const caret = pages && caretRectInHost(pages, focus)
    const own = pages ? visualLinesForBlock(pages, focus.blockId) : []
    if (!pages || !caret || own.length === 0) return undefined
    const middle = (line: { top: number; bottom: number }) => (line.top + line.bottom) / 2
    const away = own.map((line) => Math.abs(middle(line) - middle(caret)))
    const current = away.indexOf(Math.min(...away))
    let line = own[current + step]
    // The column holds only while the caret still stands where the last key led. After a click or
    // typing elsewhere it is taken anew from the caret.
    if (!cameTo || !isSamePosition(cameTo, focus)) goalColumn = undefined
    goalColumn ??= caret.left
    // Beyond the block's own lines, the neighbour is entered at its near side: going up at its
    // last line, going down at its first.
    if (!line) {
      const next = neighbourOf(focus.blockId, step)
      const lines = next ? visualLinesForBlock(pages, next.id) : []
      line = step < 0 ? lines.at(-1) : lines[0]
    }
    if (!line) return undefined
    // Half a pixel inside the line, so that the point still hits it. On a line from 100 to 180,
    // goal 300 becomes 179.5 and goal 50 becomes 100.5; goalColumn itself stays as it was.
    const x = Math.max(line.left + 0.5, Math.min(goalColumn, line.right - 0.5))
    const found = measuredPositionInBlock(pages, line.element, x, middle(line))
    const paragraph = props.document && findParagraph(props.document, focus.blockId)
    // If measuring gives back the place the caret came from, one grapheme in the same direction is
    // taken instead, or the key would lead nowhere.
    if (!found || !paragraph || !isSamePosition(found, focus)) return found
    const move = step > 0 ? nextGraphemeBoundary : previousGraphemeBoundary
    return { blockId: focus.blockId, offset: move(text(paragraph), focus.offset) }
  }

  const leavingControl = (place: WordPosition) =>
    props.document && props.mode !== 'readonly' && !place.isBehindControl
      ? placeBehindControl(props.document, place)
      : undefined

  /** Its lines run from right to left, so that the left key leads on. */
  const isTurned = (paragraph: ParagraphBlock) =>
    resolveParagraphFormats(props.document!.styles, paragraph).paragraphFormat.rightToLeft === true

  function sideways(range: TextRange, isForward: boolean, byWords: boolean, extends_: boolean): WordPosition {
    // A plain arrow on a range only collapses it to the edge on that side, without a further step.
    // Moves by word, and those that extend, start from the focus instead.
    if (!byWords && !extends_ && !isCollapsed(range))
      return isForward ? ranges.endOfRange(range) : ranges.startOfRange(range)
    const paragraphs = ranges.documentParagraphs()
    const index = ranges.blockOrder(range.focus.blockId)
    const paragraph = paragraphs[index]!
    const { offset, isBehindControl } = range.focus
    // The end of a content control is a step of its own, so that one can write behind it.
    if (isBehindControl && !isForward) return { blockId: paragraph.id, offset }
    // Leaving a control comes before any step over text and uses up the key press; the next one
    // goes on from there. With Shift this stop is left out.
    const behind = isForward && !extends_ && leavingControl(range.focus)
    if (behind) return behind
    const words = isForward ? nextWordBoundary : previousWordBoundary
    const letters = isForward ? nextGraphemeBoundary : previousGraphemeBoundary
    // A place found beside a page break wins over steps by letter or word; the web view skips
    // these stops.
    const overBreak = props.view === 'web' ? undefined : besideBreak(paragraph, range.focus, isForward ? 1 : -1)
    if (overBreak) return overBreak
    // Objects beside the text are passed first, so that the step is counted from a letter and not
    // from the object.
    const from = pastObjects(paragraph, offset, isForward ? 1 : -1)
    const target = (byWords ? words : letters)(text(paragraph), from)
    // A boundary equal to the starting point means that there is nothing more on this side of the
    // paragraph, so the move goes on to the next seen one. Without one, the focus is returned
    // unchanged and the key still counts as taken.
    if (target !== from) {
      const place = { blockId: paragraph.id, offset: target }
      return isForward && props.view !== 'web' ? beforeBreaks(paragraph, place) : place
    }
    const neighbour = inReadingOrder(index, isForward ? 1 : -1)
    if (!neighbour) return range.focus
    return isForward ? startOf(neighbour) : endOf(neighbour)
  }

  /**
   * Enter makes lines in fields, not paragraphs: Home and End keep to these. Who only fills in a form stays in the field,
   * too, whose label stands in the same line.
   */
  function edgeInField(key: string, paragraph: ParagraphBlock, focus: WordPosition): WordPosition | undefined {
    const { document } = props
    const isHome = key === 'Home'
    const field = document && (isHome || key === 'End') ? fieldAround(document, caretAt(focus)) : undefined
    if (!field) return undefined
    const { id: blockId } = paragraph
    const words = text(paragraph)
    // Takes the rest of the line on the side the key leads to. In "ab\ncd", Home at 4 splits
    // "ab\nc" and gives 4 - 1 = 3, the start of "cd"; End at 1 splits "b\ncd" and gives 1 + 1 = 2,
    // just before the break.
    const lines = (isHome ? words.slice(0, focus.offset) : words.slice(focus.offset)).split('\n')
    const offset = isHome ? focus.offset - lines.at(-1)!.length : focus.offset + lines[0]!.length
    const edge = isHome ? field.anchor : field.focus
    // The break must lie inside the field: one beyond its edge belongs to the text around it and
    // doesn't bound a line of the field. A field whose edge is in another paragraph extends past
    // this one on that side.
    const isWithin = edge.blockId !== blockId || (isHome ? edge.offset < offset : offset < edge.offset)
    if (lines.length > 1 && isWithin) return { blockId, offset }
    // Without a break in the field, only a form holds the caret at the field's edge, and only if
    // the field lies in one paragraph. Otherwise undefined lets targetOf go to the edge of the
    // paragraph.
    if (!isFormOnly(document!) || field.anchor.blockId !== field.focus.blockId) return undefined
    return isHome ? placeInControl(document!, edge) : edge
  }

  // The focus must be in a known paragraph; navigate makes sure of that before it calls. Undefined
  // leaves the key to the browser.
  function targetOf(event: KeyboardEvent, range: TextRange): WordPosition | undefined {
    const paragraphs = ranges.documentParagraphs()
    const index = ranges.blockOrder(range.focus.blockId)
    const paragraph = paragraphs[index]!
    const isFar = event.ctrlKey || event.metaKey
    const inField = isFar ? undefined : edgeInField(event.key, paragraph, range.focus)
    if (inField) return inField
    // Home goes to the first of the joined paragraphs and End to the last, so that both treat them
    // as one.
    const joined = ranges.joinedWith(paragraph.id)
    switch (event.key) {
      case 'Home':
        if (isFar) return startOf(inReadingOrder(-1, 1) ?? paragraph)
        return joined[0] && joined[0] !== paragraph ? startOf(joined[0]) : startOfWords(paragraph, range.focus.offset)
      case 'End': {
        const end = endOf((isFar && inReadingOrder(paragraphs.length, -1)) || joined.at(-1) || paragraph)
        // Pressing End again at the end steps behind a content control, if there is one to leave.
        // Otherwise the focus itself is returned, so that the key still counts as taken.
        if (event.shiftKey || !isSamePosition(end, range.focus)) return end
        return leavingControl(range.focus) ?? range.focus
      }
      case 'ArrowLeft':
      case 'ArrowRight':
        // Both conditions cancel out in right-to-left text: there the right key gives true !==
        // true, a step backwards, and the left key false !== true, a step forwards.
        return sideways(range, (event.key === 'ArrowRight') !== isTurned(paragraph), isFar, event.shiftKey)
      case 'ArrowUp':
      case 'ArrowDown': {
        const step = event.key === 'ArrowDown' ? 1 : -1
        if (isFar) goalColumn = undefined
        // With Ctrl or Meta, Up and Down go by whole paragraphs in reading order and measure
        // nothing. In that case, and where measuring fails, the caret keeps its offset as far as
        // the new paragraph is long enough, or stays in its own if there is no other.
        const found = isFar ? undefined : verticalMove(range, step)
        if (found) return found
        const next = isFar ? inReadingOrder(index, step) : neighbourOf(paragraph.id, step)
        return withinParagraph(next ?? paragraph, range.focus.offset)
      }
      default:
        return placeOnNextPage(ports.pages(), range.focus, event.key === 'PageDown' ? 1 : -1, (id) =>
          props.document ? findParagraph(props.document, id) : undefined,
        )
    }
  }

  /** At the edge of a document that begins or ends with a content control, the arrows make room outside of it. */
  function leaveContentControl(event: KeyboardEvent, range: TextRange): boolean {
    const { document, mode } = props
    if (!document || mode === 'readonly' || event.shiftKey || !isCollapsed(range)) return false
    const { blockId, offset } = range.focus
    const [first, last] = [document.blocks[0], document.blocks.at(-1)]
    // Only controls around whole blocks and not nested in another count, since the new paragraph
    // has to stand outside of them all.
    const controls = document.contentControls.filter(
      (one) => one.inlineNodeId === undefined && one.parentId === undefined,
    )
    // The root blocks give the control's outer edges; without any, its list of blocks has to
    // serve.
    const roots = controls.map(({ rootBlockIds, blockIds }) => (rootBlockIds?.length ? rootBlockIds : (blockIds ?? [])))
    const isBackwards = event.key === 'ArrowLeft' || event.key === 'ArrowUp'
    const isForwards = event.key === 'ArrowRight' || event.key === 'ArrowDown'
    // Three things must meet: the caret at offset 0, in the document's first block, which is also
    // the first block of a control. Elsewhere the arrow has somewhere to go and the normal move
    // follows.
    if (isBackwards && offset === 0 && first?.id === blockId && roots.some((ids) => ids[0] === blockId)) {
      write([{ type: 'paragraph.insert', before: blockId, outsideContentControl: true }])
      return true
    }
    // Last block and full length are asked for, the mirror image of the start. The check for a
    // paragraph comes first because only that has a length here.
    const isAtEnd = last?.type === 'paragraph' && last.id === blockId && offset === lengthOf(last)
    if (!isForwards || !isAtEnd || !roots.some((ids) => ids.at(-1) === blockId)) return false
    write([{ type: 'paragraph.insert', after: blockId, outsideContentControl: true }])
    return true
  }

  // False means that no rectangle could be made; navigate then goes on with a text selection. The
  // corners are remembered only on success.
  function selectCells(table: TableBlock, anchor: string, focus: string): boolean {
    const selection =
      props.document &&
      tableRangeCellIds(props.document, { tableId: table.id, kind: 'cell', anchorCellId: anchor, focusCellId: focus })
    if (!selection) return false
    cellRange = { tableId: table.id, anchor, focus }
    select(selection)
    return true
  }

  return {
    reset() {
      goalColumn = undefined
      all = undefined
    },

    leaveUnseen() {
      const { selection } = props
      // Here document is the browser's, not the model: a local constant taken from props under
      // that name, as the other methods have, would break this check. The caret is moved only
      // while the focus is within the pages.
      if (!isTextSelection(selection) || !isCollapsed(selection) || !host()?.contains(document.activeElement)) return
      const index = ranges.blockOrder(selection.focus.blockId)
      const paragraph = ranges.documentParagraphs()[index]
      if (!paragraph || isSeen(paragraph)) return
      const [next, previous] = [inReadingOrder(index, 1), inReadingOrder(index, -1)]
      // The start of the next seen paragraph is preferred, then the end of the one before. With
      // neither, the selection stays.
      const place = next ? startOf(next) : previous && endOf(previous)
      if (place) emit('selectionChange', { kind: 'text', ...caretAt(place) })
    },

    extendTableSelection(event, selection) {
      const { document } = props
      if (!document || !event.shiftKey || !ARROWS.includes(event.key) || selection.kind !== 'table') return false
      const table = findTable(document, selection.anchor.blockId)
      if (!table) return false
      const rowOf = new Map(table.rows.flatMap((row) => row.cells.map((cell) => [cell.id, row.id])))
      const ids = new Set(selection.objectIds)
      const grid = tableCellGrid(table)
      // The selection may name cells or whole rows; a cell counts as chosen through either id.
      const chosen = grid.filter(({ cell }) => ids.has(cell.id) || ids.has(rowOf.get(cell.id)!))
      if (chosen.length === 0) return false
      // The selection lists its members but not which corner moves. The remembered corners are
      // used only if both are still among the chosen cells of this table; otherwise the first and
      // last chosen cells in the grid stand in.
      const isKnown =
        cellRange?.tableId === table.id &&
        [cellRange.anchor, cellRange.focus].every((id) => chosen.some(({ cell }) => cell.id === id))
      const anchor = isKnown ? cellRange!.anchor : chosen[0]!.cell.id
      const focusId = isKnown ? cellRange!.focus : chosen.at(-1)!.cell.id
      const focus = grid.find(({ cell }) => cell.id === focusId)!
      // Steps start from the outer edge of a merged cell. For a focus that covers rows 1 to 2,
      // Down looks in row 3 and Up in row 0.
      const row =
        event.key === 'ArrowUp'
          ? focus.rowIndex - 1
          : event.key === 'ArrowDown'
            ? focus.rowEndIndex + 1
            : focus.rowIndex
      const column =
        event.key === 'ArrowLeft'
          ? focus.columnStart - 1
          : event.key === 'ArrowRight'
            ? focus.columnEnd + 1
            : focus.columnStart
      // A merged cell is found by any row and column that it covers, not just by its first.
      const target = grid.find(
        (one) => one.rowIndex <= row && row <= one.rowEndIndex && one.columnStart <= column && column <= one.columnEnd,
      )
      // At the edge of the table there is no target, yet the key is taken, so the selection stays
      // as it is.
      event.preventDefault()
      if (target) selectCells(table, anchor, target.cell.id)
      return true
    },

    navigate(event, range) {
      // An unknown block is refused here, since targetOf and sideways read the paragraph at that
      // index without asking again.
      if (!KEYS.includes(event.key) || event.altKey || ranges.blockOrder(range.focus.blockId) < 0) return false
      // Where lines run down the page, the browser knows which way each arrow leads.
      if (ARROWS.includes(event.key) && !event.ctrlKey && !event.metaKey && isInVerticalText(range.focus)) return false
      if (leaveContentControl(event, range)) {
        event.preventDefault()
        return true
      }
      all = undefined
      const isVertical = (event.key === 'ArrowUp' || event.key === 'ArrowDown') && !(event.ctrlKey || event.metaKey)
      if (!isVertical) goalColumn = undefined
      const target = targetOf(event, range)
      if (!target) return false
      event.preventDefault()
      if (event.shiftKey && ARROWS.includes(event.key) && props.document) {
        // When Shift and an arrow lead from one cell into another of the same table, whole cells
        // are selected instead of a text range across them. Within one cell, or across the table's
        // edge, the text range stays.
        const [from, to] = [range.anchor, target].map(({ blockId }) =>
          findTableContaining(props.document!.blocks, blockId),
        )
        const isOneTable = from?.cellId && to?.cellId && from.table === to.table && from.cellId !== to.cellId
        if (isOneTable && selectCells(from.table, from.cellId!, to.cellId!)) return true
      }
      // Held across select, so that a reset set off by the new selection can't lose the column in
      // the middle of a run of Up and Down.
      const goal = goalColumn
      const extended = event.shiftKey && keptInField(props.document!, { anchor: range.anchor, focus: target })
      select({ kind: 'text', ...(extended || caretAt(target)) })
      goalColumn = isVertical ? goal : undefined
      // The target is kept as reckoned. If keptInField stops an extended range short of it, the
      // next vertical move finds another focus and takes its column anew.
      cameTo = target
      return true
    },

    moveAcrossTableCell(event, { focus }) {
      const place = props.document && findTableContaining(props.document.blocks, focus.blockId)
      if (!place?.cellId) return false
      const { table } = place
      // Rows are laid end to end, so going on from a row's last cell leads to the first of the
      // next. With two columns, index 1 leads to index 2, the start of the second row.
      const cells = table.rows.flatMap((row) => row.cells)
      const index = cells.findIndex(({ id }) => id === place.cellId)
      const target = cells[index + (event.shiftKey ? -1 : 1)]
      if (target) {
        event.preventDefault()
        const words = wordsOf(target)
        if (words) select({ kind: 'text', ...words })
        return true
      }
      // Behind the last cell a new row is written. Going back from the first cell, or in a
      // document that is only read, the key is left to others.
      if (event.shiftKey || props.mode === 'readonly') return false
      event.preventDefault()
      write([{ type: 'table.row.insert', tableId: table.id }])
      // The new row can be looked up only once the changed document has come back through props.
      // If the table is still the same object, nothing was inserted and the caret stays.
      void nextTick(() => {
        const grown = props.document && findTable(props.document, table.id)
        const [first] = paragraphsOf(grown?.rows.at(-1)?.cells[0] ?? { blocks: [] })
        if (first && grown !== table) select({ kind: 'text', ...caretAt(startOf(first)) })
      })
      return true
    },

    selectAllDocument() {
      const paragraphs = ranges.documentParagraphs()
      const [first, last] = [paragraphs[0], paragraphs.at(-1)]
      if (!first || !last) return false
      // The view stays where it is. Who only fills in a form means the field.
      const { document, selection } = props
      const field = document && selection && isFormOnly(document) ? fieldAround(document, selection) : undefined
      // Plain offsets from 0 to the full length are used here, not startOf and endOf, so that
      // objects at either edge are included.
      const whole = { anchor: { blockId: first.id, offset: 0 }, focus: { blockId: last.id, offset: lengthOf(last) } }
      all = field ? undefined : whole
      emit('selectionChange', { kind: 'text', ...(field ?? whole) })
      return true
    },
    isAll: ({ anchor, focus }) =>
      all !== undefined && isSamePosition(all.anchor, anchor) && isSamePosition(all.focus, focus),
  }
}
