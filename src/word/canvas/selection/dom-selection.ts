import { nextTick } from 'vue'
import { changesBetween, placeAfter } from '@/text/differences'
import { RIGHT_TO_LEFT } from '@/text/scripts'
import {
  findParagraph,
  keptInField,
  paragraphText,
  type TextRange,
  type WordDocument,
  type WordPosition,
  type WordSelection,
  writingOffset,
} from '@/word/model'
import { wordAttributes as marks, wordClasses as classes } from '@/word/render'
import { applySelectionToDom, domPointToPosition } from '../mapping/dom-positions'
import { elementOf, numberMark } from '../mapping/inline-places'
import { cellBesideTable, positionAboveBlank, positionBeside } from '../mapping/hit-mapping'
import type { CanvasPorts } from '../canvas-props'
import { caretAt, isCollapsed, isSamePosition, isTextSelection } from './document-ranges'
import { findTableContaining, tableRangeCellIds } from './table-range'

export interface DomSelection {
  /** Takes over what the browser selected, if that isn't what it was given. */
  read(): void
  /** Gives the browser the model's selection while the pages have the keyboard. */
  write(): void
  /** What the browser has selected at this moment is nobody's choice. */
  disown(): void
  /** Where the browser puts the caret next is a person's choice, even if it stood there before. */
  expect(): void
  /** What the browser does until then isn't what the person means. */
  suppress(milliseconds?: number): void
  /** The click under way chose something else than what the browser selects by it, however late that is heard of. */
  overrule(): void
  /** While a pointer selects, the browser keeps its own selection, also where it means cells. */
  setDragging(dragging: boolean): void
  /**
   * Right beside a table, a drag out of one of its cells still means cells, though the browser selects into the text there.
   * `startOf` finds the place where the pointer was pressed, should the browser have lost it; `isFar` from there is no click.
   */
  dragTo(x: number, y: number, startOf: () => WordPosition | undefined, isFar: boolean): void
  /** The places behind the tabs where a drag began and where it is: browsers select from or to before these. */
  dragOverTabs(from: WordPosition | undefined, to: WordPosition | undefined): void
  /**
   * The pointer was pressed where the browser selects nothing, or beside a line, where it puts the caret at the beginning
   * of a paragraph. From here it selects; from nowhere, where the press is the second of a double click and means a word.
   */
  dragFrom(position: WordPosition | undefined, isBesideLine?: boolean): void
  /** The pages are about to show this document, which may not be the latest. */
  beforeDrawing(document: WordDocument | undefined): void
  /** Puts the selection back whenever drawing the pages takes its place away. Returns what ends that. */
  outlastDrawing(pages: Node): () => void
}

type Points = readonly [Node | null, number, Node | null, number]

const pointsOf = ({ anchorNode, anchorOffset, focusNode, focusOffset }: Selection): Points => [
  anchorNode,
  anchorOffset,
  focusNode,
  focusOffset,
]
/** Whether a change of the pages was one around this node: the browser has moved what was selected in it. */
const isAround = ({ target, removedNodes }: MutationRecord, node: Node | null) =>
  target === node || Array.from(removedNodes).some((removed) => removed.contains(node))
const isSame = (a: Points | undefined, b: Points) => a !== undefined && a.every((one, index) => one === b[index])

/** Beside the number of a list item browsers put the caret before it, where nobody writes. */
function isBeforeNumber({ anchorNode, anchorOffset, isCollapsed }: Selection): boolean {
  if (!isCollapsed || !(anchorNode instanceof Element) || !anchorNode.classList.contains(classes.paragraph))
    return false
  const number = anchorNode.querySelector(`:scope > [contenteditable="false"]:not([${marks.inlineOffsetStart}])`)
  return number !== null && [...anchorNode.childNodes].indexOf(number) >= anchorOffset
}

const EQUATION = `.${classes.math}[${marks.inlineOffsetStart}]`
const SEALED = `[contenteditable="false"][${marks.inlineOffsetStart}]`

/** Beside a note's number or an equation that ends a line browsers put the caret into it, where they take no letters. */
const isInSealed = ({ anchorNode, isCollapsed }: Selection): boolean =>
  isCollapsed && elementOf(anchorNode)?.closest(SEALED) != null

/** Whoever selects into an equation from outside means all of it. */
function withWholeEquations({ anchorNode, focusNode }: Selection, range: TextRange): TextRange {
  const outerEnd = (position: WordPosition, node: Node | null, other: Node | null): WordPosition => {
    const equation = elementOf(node)?.closest(EQUATION)
    if (!equation || !other || equation.contains(other)) return position
    const isBehind = (equation.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_PRECEDING) !== 0
    const offset = numberMark(equation, isBehind ? marks.inlineOffsetEnd : marks.inlineOffsetStart)
    return offset === undefined ? position : { blockId: position.blockId, offset }
  }
  return {
    anchor: outerEnd(range.anchor, anchorNode, focusNode),
    focus: outerEnd(range.focus, focusNode, anchorNode),
  }
}

/**
 * Keeps the browser's selection and the model's in step. Drawing pages moves the browser's selection as well; what counts
 * as a person's choice is only a selection other than the one that it was given last.
 */
export function createDomSelection({ props, host, emit }: CanvasPorts, isBusy: () => boolean): DomSelection {
  let given: Points | undefined
  /** The document that it was last given a selection in. */
  let givenIn: WordDocument | null | undefined
  let quietUntil = 0
  let isDragging = false
  let isOverruled = false
  let isWriting = false
  /** What the pages show: somebody else may have written since. */
  let drawn: WordDocument | undefined
  /** What a pointer had selected before others' changes were drawn, which take its place away. */
  let dragged: TextRange | undefined
  /**
   * Where the pointer was pressed, in the drawn text. As long as nothing is selected, the browser begins anew from that
   * point of the screen, where other letters may stand by now.
   */
  let pressed: WordPosition | undefined
  let isBesideLine = false
  /** Behind which tabs a drag began and is now. */
  let behindTabs: readonly (WordPosition | undefined)[] = []
  /** The cell next to the pointer, where that is right outside the table that it was pressed in. */
  let cellBeside: string | undefined
  /** Where the pointer drags, and whether that is in the blank between two paragraphs. */
  let pointer: readonly [x: number, y: number] | undefined
  let isInBlank = false
  /** Until the browser has put the caret where the pointer is, it still has what was selected before. */
  let isPlaced = false
  let beforePress: Points | undefined
  let placing: ReturnType<typeof setTimeout> | undefined
  /** Where the browser has put it, and how to find the place of the press once the pointer is away from it. */
  let placed: WordPosition | undefined
  let startOf: (() => WordPosition | undefined) | undefined

  /** Where a place of the pages stands in a later document. */
  function placeIn(document: WordDocument | null | undefined, position: WordPosition | undefined) {
    if (!position || !drawn || !document || drawn === document) return position
    const [before, after] = [drawn, document].map((one) => findParagraph(one, position.blockId))
    if (!before || !after || before === after) return position
    const offset = placeAfter(position.offset, changesBetween(paragraphText(before), paragraphText(after)))
    return offset === position.offset ? position : { ...position, offset }
  }
  function selected(native: Selection, document = props.document): TextRange | undefined {
    const pages = host()
    if (!pages) return undefined
    const anchor = placeIn(document, domPointToPosition(pages, native.anchorNode, native.anchorOffset))
    const focus = placeIn(document, domPointToPosition(pages, native.focusNode, native.focusOffset))
    if (anchor && focus) return { anchor, focus }
    // Some browsers let a drag begin and end in the blank part of a page, at no place of the text.
    if (!isDragging || native.isCollapsed) return undefined
    const start = anchor ?? (isTextSelection(props.selection) ? props.selection.anchor : undefined)
    const end = focus ?? positionBeside(pages, native.focusNode)
    return start && end && { anchor: start, focus: end }
  }
  const isModels = (range: TextRange | undefined) =>
    range !== undefined &&
    isTextSelection(props.selection) &&
    isSamePosition(range.anchor, props.selection.anchor) &&
    isSamePosition(range.focus, props.selection.focus)

  /** Struck text has no length: drawing what was just struck can leave some of it selected around the caret. */
  const isLeftOver = (native: Selection) =>
    !native.isCollapsed &&
    !isSame(given, pointsOf(native)) &&
    isTextSelection(props.selection) &&
    isCollapsed(props.selection)

  /**
   * Struck text has no length either, so that all places in and around it mean the same. What was written there stands on
   * one side of it, and the caret behind that.
   */
  const isBesideStruck = ({ isCollapsed, focusNode }: Selection) =>
    isCollapsed &&
    props.document !== givenIn &&
    !!elementOf(focusNode)?.closest(`.${classes.paragraph}`)?.querySelector(`.${classes.revisionDelete}`)

  /** From one cell into another, cells are selected and not their letters. */
  function cellSelection({ anchor, focus }: TextRange): WordSelection | undefined {
    const { document } = props
    if (!document || anchor.blockId === focus.blockId) return undefined
    const [from, to] = [anchor, focus].map(({ blockId }) => findTableContaining(document.blocks, blockId))
    const focusCellId = cellBeside ?? (from?.table === to?.table ? to?.cellId : undefined)
    if (!from?.cellId || !focusCellId || from.cellId === focusCellId) return undefined
    const ends = { anchorCellId: from.cellId, focusCellId }
    return tableRangeCellIds(document, { tableId: from.table.id, kind: 'cell', ...ends })
  }
  const isShown = ({ objectIds = [] }: WordSelection) =>
    props.selection?.objectIds?.length === objectIds.length &&
    objectIds.every((id, index) => id === props.selection!.objectIds![index])

  /** Between two objects with handles browsers find no place for the caret, and put it at the beginning of the pages. */
  function besideObjects(position: WordPosition): WordPosition {
    const { document } = props
    const paragraph = document && findParagraph(document, position.blockId)
    return paragraph ? { ...position, offset: writingOffset(paragraph, position.offset) } : position
  }

  function give() {
    const pages = host()
    const native = getSelection()
    if (!pages || !native || isBusy() || !pages.contains(document.activeElement)) return
    // A selection that means the same place stays, so that a drag with the pointer isn't disturbed.
    const isElsewhere = isBeforeNumber(native) || isInSealed(native) || isLeftOver(native) || isBesideStruck(native)
    if (isElsewhere || !isModels(selected(native))) {
      const { selection } = props
      const shown = selection && !isTextSelection(selection) ? caretAt(besideObjects(selection.anchor)) : selection
      if (!applySelectionToDom(pages, shown)) {
        // Its page is still laid out. Until then the browser's own stands anywhere.
        given = pointsOf(native)
        return
      }
    }
    givenIn = props.document
    // A place beside an object takes the keyboard for itself; letters elsewhere are the pages' own.
    const focused = document.activeElement
    if (focused !== pages && focused?.hasAttribute(marks.caretOffset) && !focused.contains(native.focusNode)) {
      pages.focus({ preventScroll: true })
    }
    given = pointsOf(native)
  }

  /** The pointer goes on from where it was pressed. */
  function giveBack() {
    const [pages, native, range] = [host(), getSelection(), dragged]
    dragged = undefined
    if (!pages || !native || !range) return
    const now = selected(native, drawn)
    if (now && isSamePosition(now.anchor, range.anchor) && isSamePosition(now.focus, range.focus)) return
    applySelectionToDom(pages, { kind: 'text', ...range })
  }
  /** The browser's selection, from the letter where the pointer was pressed. */
  function fromPressed(native: Selection, document = props.document): TextRange | undefined {
    const range = selected(native, document)
    if (!range || !pressed) return range
    const anchor = placeIn(document, pressed)!
    // From between two paragraphs the browser takes its caret along, wherever it had put it.
    const isLeftThere = isBesideLine && native.isCollapsed && (!placed || isSamePosition(range.focus, placed))
    return { anchor, focus: isLeftThere ? anchor : range.focus }
  }

  function runsBothWays(blockId: string): boolean {
    const paragraph = props.document && findParagraph(props.document, blockId)
    return !!paragraph && RIGHT_TO_LEFT.test(paragraphText(paragraph))
  }

  /** Where it was pressed on a letter's very middle, the browser takes the caret along instead of selecting. */
  function findLostStart(native: Selection): boolean {
    if (pressed || !startOf || !native.isCollapsed) return false
    const caret = selected(native, drawn)?.focus
    const start = caret && startOf()
    if (!start) return false
    // Half a letter's width may lie between two ways to find it, and a whole name where that meets Arabic words.
    const isNear =
      caret.blockId === start.blockId && (Math.abs(caret.offset - start.offset) < 2 || runsBothWays(caret.blockId))
    if (isNear && isSamePosition(caret, placed ?? caret)) return false
    pressed = start
    given = undefined
    return true
  }

  /** What the browser has selected, from or to behind the tabs whose farther halves the pointer has passed. */
  function withTabs({ anchor, focus }: TextRange): TextRange {
    const [from, to] = behindTabs
    if (from && to && isSamePosition(from, to)) return { anchor, focus }
    const isBefore = (position: WordPosition, tab: WordPosition | undefined) =>
      tab?.blockId === position.blockId && tab.offset === position.offset + 1
    const paragraph = from && props.document && findParagraph(props.document, from.blockId)
    // Who begins on a blank of several tabs means it from there on; before a word, the tab stays.
    const isWithinBlank = paragraph && paragraphText(paragraph)[from.offset] === '\t'
    const isBackwards = anchor.blockId === focus.blockId && focus.offset <= anchor.offset
    return {
      anchor: isBefore(anchor, from) && (isBackwards || !isWithinBlank) ? from! : anchor,
      focus: isBefore(focus, to) ? to! : focus,
    }
  }

  function write() {
    if (isDragging) return giveBack()
    // A selection that is set may move the focus, which asks for the selection again.
    if (isWriting) return
    isWriting = true
    try {
      give()
    } finally {
      isWriting = false
    }
  }

  return {
    setDragging(dragging) {
      isDragging = dragging
      dragged = undefined
      clearTimeout(placing)
      if (dragging) {
        // Whatever the last press silenced, this one is meant.
        quietUntil = 0
        isOverruled = false
        const native = getSelection()
        beforePress = native ? pointsOf(native) : undefined
        pressed = undefined
        isBesideLine = false
        cellBeside = pointer = undefined
        isInBlank = false
        behindTabs = []
        isPlaced = false
        placed = startOf = undefined
        placing = setTimeout(() => {
          isPlaced = true
          const now = getSelection()
          if (now?.isCollapsed && performance.now() >= quietUntil) placed = selected(now, drawn)?.focus
        })
        return
      }
      // The last step of a gesture may not have been heard of yet.
      const native = getSelection()
      if (native) findLostStart(native)
      this.read()
      pressed = undefined
      cellBeside = pointer = undefined
      isInBlank = false
      behindTabs = []
      void nextTick(() => {
        isOverruled = false
        this.write()
      })
    },
    dragTo(x, y, findStart, isFar) {
      const [pages, native] = [host(), getSelection()]
      const cell = pages && native ? cellBesideTable(pages, native, x, y) : undefined
      pointer = [x, y]
      startOf = isFar ? findStart : undefined
      if (native && findLostStart(native)) return this.read()
      // The browser's own selection stays the same all over the blank.
      if (cell === cellBeside && !isInBlank) return
      cellBeside = cell
      // What the browser has selected may stay the same, and mean something else.
      if (!native || native.isCollapsed) return
      given = undefined
      this.read()
    },
    dragOverTabs(...tabs) {
      const isSameTab = (one: WordPosition | undefined, other: WordPosition | undefined) =>
        one === other || (!!one && !!other && isSamePosition(one, other))
      if (tabs.every((tab, index) => isSameTab(tab, behindTabs[index]))) return
      behindTabs = tabs
      // The browser's own selection stays the same on all of a tab.
      given = undefined
      this.read()
    },
    dragFrom(position, isBeside = false) {
      pressed = position
      isBesideLine = isBeside
    },
    beforeDrawing(document) {
      const native = isDragging ? getSelection() : null
      if (native) {
        isPlaced ||= !isSame(beforePress, pointsOf(native))
        dragged = isPlaced ? fromPressed(native, document) : undefined
        if (pressed || native.isCollapsed) pressed = dragged?.anchor
      }
      drawn = document
    },
    disown() {
      const native = getSelection()
      if (native) given = pointsOf(native)
    },
    overrule() {
      this.disown()
      this.suppress()
      isOverruled = isDragging
    },
    expect: () => (given = undefined),
    suppress: (milliseconds = 300) => (quietUntil = performance.now() + milliseconds),
    read() {
      const native = getSelection()
      if (!native?.anchorNode || isBusy() || isOverruled || performance.now() < quietUntil) return
      const points = pointsOf(native)
      if (isSame(given, points)) return
      if (pressed) {
        dragged = fromPressed(native, drawn)
        giveBack()
      }
      const drawnRange = selected(native)
      if (!drawnRange) return
      const pages = host()
      const above = pages && pointer && positionAboveBlank(pages, native, ...pointer)
      isInBlank = above !== undefined
      // By now the browser has selected as far as the pointer is.
      if (pages && pointer) cellBeside = cellBesideTable(pages, native, ...pointer)
      const meant = withTabs(drawnRange)
      const focus = placeIn(props.document, above) ?? meant.focus
      const whole = withWholeEquations(native, { ...meant, focus })
      const range = props.document ? keptInField(props.document, whole) : whole
      given = pointsOf(native)
      const cells = cellSelection(range)
      if (cells) return isShown(cells) || emit('selectionChange', cells)
      if (!isModels(range)) emit('selectionChange', { kind: 'text', ...range })
    },
    write,
    outlastDrawing(pages) {
      const drawing = new MutationObserver((changes) => {
        const [anchor, , focus] = given ?? []
        if (anchor && changes.some((change) => isAround(change, anchor) || isAround(change, focus!))) write()
      })
      drawing.observe(pages, { childList: true, characterData: true, subtree: true })
      return () => drawing.disconnect()
    },
  }
}
