import { nextTick } from 'vue'
import { hasMathPlaceholder } from '@/text/equations'
import { holdComposed } from '@/ui/base'
import {
  beforeObjects,
  controlAt,
  type DocxCommand,
  fieldAround,
  fieldBeside,
  findInlineNode,
  findParagraph,
  findTopLevelBlock,
  hasLockedContents,
  inlineLength,
  isBesideText,
  isFormOnly,
  openTextAt,
  paragraphsOf,
  paragraphText,
  pastObjects,
  placeBehindControl,
  promptAt,
  takesLines,
  takesWordsOnly,
  type TextRange,
  type WordDocument,
  type WordPosition,
  type WordSelection,
} from '@/word/model'
import { arrowStep, sendRequest, wordAttributes as marks } from '@/word/render'
import type { CanvasPorts, MathOperation } from '../canvas-props'
import { elementOf } from '../mapping/inline-places'
import { domPointToPosition } from '../mapping/dom-positions'
import type { ChosenParagraph } from '../selection/chosen-paragraph'
import {
  caretAt,
  type DocumentRanges,
  isCollapsed,
  isSamePosition,
  isTextSelection,
} from '../selection/document-ranges'
import type { DomSelection } from '../selection/dom-selection'
import type { KeyboardNavigation } from '../selection/keyboard-navigation'
import { areCellsLeft, selectionDeleteCommands, toggledInlineFormat } from '../selection/selection-edits'
import { findTableContaining, firstCellText, selectedCells } from '../selection/table-range'
import { type CompositionController, createCompositionController } from './composition'
import { captureRangeAcrossEdits } from './text-difference'
import { withDirection } from './first-letter'
import { createTyping, type DeletionUnit, type Typing } from './typing'

export interface SurfacePorts extends CanvasPorts {
  readonly ranges: DocumentRanges
  readonly domSelection: DomSelection
  readonly navigation: KeyboardNavigation
  readonly chosenParagraph: ChosenParagraph
  readonly write: (commands: readonly DocxCommand[]) => void
  readonly select: (selection: WordSelection) => void
  /** Pages that the browser writes into aren't drawn again. */
  readonly setNativeInputActive: (active: boolean) => void
  /** Ticks the check box that is selected. Answers whether there was one. */
  readonly toggleSelectedCheckBox: () => boolean
  readonly placeBehindCheckBox: () => WordPosition | undefined
}

export interface EditingSurface {
  readonly typing: Typing
  readonly composition: CompositionController
  editingRange(): TextRange | undefined
  onKeydown(event: KeyboardEvent): void
  onBeforeInput(event: InputEvent): void
  onInput(event: InputEvent): void
}

const INSERTIONS = ['insertText', 'insertReplacementText', 'insertFromComposition']
const DELETIONS: Readonly<Record<string, readonly ['deleteBackward' | 'deleteForward', DeletionUnit]>> = {
  deleteContentBackward: ['deleteBackward', 'character'],
  deleteContentForward: ['deleteForward', 'character'],
  deleteWordBackward: ['deleteBackward', 'word'],
  deleteWordForward: ['deleteForward', 'word'],
  deleteSoftLineBackward: ['deleteBackward', 'paragraph'],
  deleteSoftLineForward: ['deleteForward', 'paragraph'],
  deleteHardLineBackward: ['deleteBackward', 'paragraph'],
  deleteHardLineForward: ['deleteForward', 'paragraph'],
}
const LOCKED = `[${marks.contentControlLock}="contentLocked"],[${marks.contentControlLock}="sdtContentLocked"]`

/**
 * Whether a new paragraph there would part a field for plain text, or take away what a field asks. Texts of several lines go
 * on also at their end, and fields that are a paragraph of their own have no place beside them there.
 */
function isWithinField(document: WordDocument, selection: WordSelection): boolean {
  const field =
    takesWordsOnly(document, selection) || promptAt(document, selection) ? fieldAround(document, selection) : undefined
  if (!field) return false
  const { focus } = selection
  const isAtEdge =
    isCollapsed(selection) && [field.anchor, field.focus].some((edge) => isSamePosition(edge, selection.focus))
  if (!isAtEdge || controlAt(document, selection)?.inlineNodeId === undefined) return true
  return isSamePosition(field.focus, focus) && !focus.isBehindControl && takesLines(document, selection)
}

/** Keys that go on in the text of a selected box, as letters do. */
export const goesOnInBox = ({ key, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean =>
  (key === 'End' || key === 'Enter') && !shiftKey && !ctrlKey && !metaKey && !altKey

/** Turns keys and the browser's input events into edits of the model. The browser itself never edits the pages. */
export function createEditingSurface(ports: SurfacePorts): EditingSurface {
  const { props, emit, host, ranges, domSelection, navigation, write, select } = ports

  const isReadonly = () => props.mode === 'readonly' || props.bodyInputReadonly === true
  const editingRange = (): TextRange | undefined => {
    const { selection } = props
    if (isTextSelection(selection)) return { anchor: selection.anchor, focus: selection.focus }
    // Beside a picture that was just put in, one writes on.
    return selection?.kind === 'object' ? { anchor: selection.focus, focus: selection.focus } : undefined
  }
  /** Whoever ticks a box and types on doesn't mean to write over it. */
  const writingRange = (): TextRange | undefined => {
    const behind = ports.placeBehindCheckBox()
    if (behind) return caretAt(behind)
    const { document, selection } = props
    return document && selection?.kind === 'table' ? firstCellText(document, selection) : editingRange()
  }
  function selectedMathId(): string | undefined {
    const { selection, document } = props
    const [id, ...more] = selection?.kind === 'object' ? (selection.objectIds ?? []) : []
    return id !== undefined && more.length === 0 && document && findInlineNode(document, id)?.node.type === 'math'
      ? id
      : undefined
  }

  const typing = createTyping({
    props,
    ranges,
    editingRange: writingRange,
    isAll: navigation.isAll,
    write: (commands) => write(withDirection(props.document, commands)),
  })

  /**
   * What is shown of another format takes nothing in: what one writes there begins on a line below. Answers whether the caret
   * was there.
   */
  function writeBelow(text = ''): boolean {
    const { document, selection } = props
    const block = document && selection && findTopLevelBlock(document, selection.focus.blockId)
    if (block?.type !== 'opaque') return false
    write([{ type: 'paragraph.insert', after: block.id, text, inheritTypography: false }])
    return true
  }

  function insertBreak(isLineBreak: boolean) {
    if (isLocked() || writeBelow()) return
    const { document, selection } = props
    const isField =
      document !== undefined && (isFormOnly(document) || (selection && isWithinField(document, selection)))
    // The fields of a form get new lines, no paragraphs.
    if (isField && (!selection || !takesLines(document, selection) || promptAt(document, selection))) return
    if (!typing.insertEditingBreak(isLineBreak || isField === true)) return
    // The page around keeps its room for the soft keyboard.
    host()?.dispatchEvent(new Event('quarnel-editor-keep-ime', { bubbles: true }))
  }

  function targetRange(event: InputEvent): TextRange | undefined {
    const pages = host()
    const [range] = event.getTargetRanges()
    const anchor = pages && range && domPointToPosition(pages, range.startContainer, range.startOffset)
    const focus = pages && range && domPointToPosition(pages, range.endContainer, range.endOffset)
    return anchor && focus ? { anchor, focus } : undefined
  }
  const composition = createCompositionController({
    isReadonly,
    editingRange: writingRange,
    selectedMathId,
    replaceSelection: (text, range) =>
      holdComposed(text) || writeIntoObject(text) || typing.replaceSelection(text, false, range),
    insertIntoMath: (mathId, text) => emit('mathEdit', mathId, { type: 'insert', text }),
    setNativeInputActive: ports.setNativeInputActive,
    restoreSelection: () => void nextTick(domSelection.write),
    positionAt: (node, offset) => {
      const pages = host()
      return pages && domPointToPosition(pages, node, offset)
    },
    select: (range) => select({ kind: 'text', ...range }),
    onDomRestored: domSelection.disown,
    // The paragraph changed under the hand of somebody else: the text goes where the caret stands now.
    onConflict: (text) => isReadonly() || typing.replaceSelection(text),
    nativeInputRoots: () => [host()].filter((element) => element !== undefined),
    nativeInputRange: targetRange,
    captureRange: (range) =>
      captureRangeAcrossEdits(
        range,
        (blockId) => {
          const paragraph = props.document && findParagraph(props.document, blockId)
          return paragraph && paragraphText(paragraph)
        },
        ({ anchor, focus }) => [anchor.blockId, focus.blockId].join(),
      ),
  })

  /** Content that mustn't change is said to be so, instead of an edit that is refused. */
  /** The labels of a group are locked, its fields aren't. */
  function isFilledInGroup(id: string): boolean {
    const { document, selection } = props
    if (!document || document.contentControls.find((one) => one.id === id)?.type !== 'group') return false
    const field = selection && controlAt(document, selection)
    return !!field && field.type !== 'group' && !hasLockedContents(field)
  }

  function isLocked(): boolean {
    const native = getSelection()
    const element = native && host()?.contains(native.focusNode) ? elementOf(native.focusNode) : undefined
    const id = element?.closest(LOCKED)?.getAttribute(marks.contentControlId)
    if (!id || isFilledInGroup(id)) return false
    emit('lockedEdit', id)
    return true
  }

  /** Whether a caret stands where the text of a content control ends in the direction of a deletion. */
  function isAtFieldEnd(range: TextRange, action: 'deleteBackward' | 'deleteForward'): boolean {
    const { focus } = range
    if (!isCollapsed(range)) return false
    if (action === 'deleteBackward') return focus.isInControl === true
    return !focus.isBehindControl && placeBehindControl(props.document!, focus) !== undefined
  }

  function remove(action: 'deleteBackward' | 'deleteForward', unit: DeletionUnit, isHeld = false) {
    const { selection, document } = props
    if (!selection || !document) return
    if (!isTextSelection(selection)) {
      const key = action === 'deleteBackward' ? 'Backspace' : 'Delete'
      const commands = selectionDeleteCommands(document, selection, key)
      if (!commands?.length) return
      const areLeft = areCellsLeft(selection, commands)
      return write(areLeft ? [...commands, { type: 'selection.set', selection }] : commands)
    }
    const range = editingRange()
    // A key that is held for an answer stops before its label.
    if (!range || isLocked() || (isHeld && isAtFieldEnd(range, action))) return
    const whole = ports.chosenParagraph.struckAtTable(document, range)
    if (whole) write(whole)
    else typing[action](ports.chosenParagraph.struck(document, range), unit)
  }

  /** Letters with keys of their own have opened its text before. */
  function writeIntoObject(text: string): boolean {
    if (!props.objectTakesText) return false
    emit('objectText', text)
    return true
  }

  function insert(text: string, isTyped: boolean) {
    if (isLocked() || writeIntoObject(text) || writeBelow(text)) return
    const isSpace = text === ' ' || text === '\u3000'
    if (isSpace && (ports.toggleSelectedCheckBox() || typing.convertTypedMarkerToList(text))) return
    typing.replaceSelection(text, isTyped)
  }

  function insertTab({ shiftKey }: KeyboardEvent) {
    const range = editingRange()
    if (!range || isLocked()) return
    const listIds = ranges.selectedListParagraphIds(range)
    const { blockId, offset } = props.document ? beforeObjects(props.document, range.anchor) : range.anchor
    const isAtStart = isCollapsed(range) && offset === 0 && (ranges.joinedWith(blockId)[0]?.id ?? blockId) === blockId
    if (listIds.length > 0 && (shiftKey || isAtStart || !isCollapsed(range))) {
      write([{ type: 'paragraph.list', blockIds: listIds, action: shiftKey ? 'promote' : 'demote' }])
    } else if (!shiftKey) typing.replaceSelection('\t')
  }

  /** Whether a field is selected as a whole, as it is once Tab has led there. */
  function isFieldChosen(document: WordDocument, selection: WordSelection): boolean {
    const field = isCollapsed(selection) ? undefined : fieldAround(document, selection)
    return !!field && isSamePosition(field.anchor, selection.anchor) && isSamePosition(field.focus, selection.focus)
  }

  /**
   * From a field that takes no tab, or that is to stay as it is, to the next one: people fill them in one after the other.
   * Answers whether there is one.
   */
  function leadsToField({ shiftKey }: KeyboardEvent, selection: WordSelection): boolean {
    const { document } = props
    const isInField =
      document &&
      !openTextAt(document, selection) &&
      (takesWordsOnly(document, selection) || isFieldChosen(document, selection) || ports.placeBehindCheckBox())
    if (!isInField) return false
    const step = shiftKey ? -1 : 1
    const within = fieldBeside(document, selection, step, false)
    if (!within && props.leaveFields?.(step)) return true
    const field = within ?? fieldBeside(document, selection, step)
    if (field?.box) emit('boxFieldSelect', field)
    else if (field) select({ kind: 'text', ...field })
    return field !== undefined
  }

  function editMath(mathId: string, event: InputEvent): boolean {
    const { inputType, data } = event
    if (INSERTIONS.includes(inputType)) {
      if (data) emit('mathEdit', mathId, { type: 'insert', text: data })
    } else if (inputType === 'deleteContentBackward') emit('mathEdit', mathId, { type: 'backspace' })
    else if (inputType === 'deleteContentForward') emit('mathEdit', mathId, { type: 'deleteForward' })
    else return false
    return true
  }

  function takesMathKey(mathId: string, { key, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
    if (ctrlKey || metaKey || altKey) return false
    const operations: Readonly<Record<string, MathOperation>> = {
      ArrowLeft: { type: 'move', delta: -1 },
      ArrowRight: { type: 'move', delta: 1 },
      ArrowUp: { type: 'moveLine', delta: -1 },
      ArrowDown: { type: 'moveLine', delta: 1 },
      Home: { type: 'moveEnd', delta: -1 },
      End: { type: 'moveEnd', delta: 1 },
      Tab: { type: 'moveSlot', delta: shiftKey ? -1 : 1 },
      Backspace: { type: 'backspace' },
      Delete: { type: 'deleteForward' },
      Escape: { type: 'leave' },
      Enter: { type: 'enter' },
    }
    const operation = operations[key]
    if (operation) emit('mathEdit', mathId, operation)
    return operation !== undefined
  }

  /** From an equation in a cell, in which nothing is left to be filled in, Tab leads to the next cell. */
  function leavesMathForCell(mathId: string, event: KeyboardEvent, selection: WordSelection): boolean {
    const { document } = props
    if (event.key !== 'Tab' || event.ctrlKey || event.metaKey || event.altKey || !document) return false
    const node = findInlineNode(document, mathId)?.node
    if (node?.type !== 'math' || !node.ast || hasMathPlaceholder(node.ast)) return false
    if (!findTableContaining(document.blocks, selection.anchor.blockId)?.cellId) return false
    emit('mathEdit', mathId, { type: 'leave' })
    return navigation.moveAcrossTableCell(event, selection)
  }

  /** Where a caret goes on before or behind the object or cells that are selected. */
  function besideSelected(selection: WordSelection, isBefore: boolean) {
    const { kind, anchor, focus } = selection
    if (kind === 'object') return isBefore ? anchor : focus
    const cells = props.document ? selectedCells(props.document, selection) : []
    const paragraphs = cells.flatMap((cell) => paragraphsOf(cell))
    const paragraph = isBefore ? paragraphs[0] : paragraphs.at(-1)
    return paragraph && { blockId: paragraph.id, offset: isBefore ? 0 : inlineLength(paragraph.children) }
  }

  /** Keys that move a caret leave an object or cells; those for lines, pages and the whole text lead on from there. */
  function leaveSelected(event: KeyboardEvent, selection: WordSelection): boolean {
    const isArrow = event.key.startsWith('Arrow')
    if (!isArrow && !/^(?:Home|End|PageUp|PageDown)$/.test(event.key)) return false
    const place = besideSelected(selection, /Left|Up|Home/.test(event.key))
    if (!place) return false
    if (!isArrow) return navigation.navigate(event, caretAt(place))
    select({ kind: 'text', ...caretAt(place) })
    return true
  }

  /** Objects that stand apart from the lines go where the arrows point: a pixel, with Shift ten. */
  function nudges(event: KeyboardEvent, { kind, objectIds = [] }: WordSelection): boolean {
    const arrow = arrowStep(event, true)
    const isOther = event.ctrlKey || event.metaKey || event.altKey || isReadonly()
    const { document } = props
    if (!arrow || kind !== 'object' || isOther || !document) return false
    // All that are selected go along.
    const node = objectIds.map((id) => findInlineNode(document, id)?.node).find((one) => one && isBesideText(one))
    if (!node || !isBesideText(node)) return false
    const { id: nodeId } = node
    const element = host()?.querySelector(`[${marks.nodeId}="${CSS.escape(nodeId)}"][${marks.inlineOffsetStart}]`)
    if (!element) return false
    const { x: clientX, y: clientY } = element.getBoundingClientRect()
    const [deltaX, deltaY] = arrow.map((step) => step * (event.shiftKey ? 10 : 1)) as [number, number]
    const request = { nodeId, wrap: node.wrap, clientX, clientY, deltaX, deltaY, isAhead: true }
    sendRequest(element, 'word-object-move', request)
    return true
  }

  /** Makes the line below for a key that writes, with its first letter. Answers whether that was all. */
  function opensLineBelow({ key, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
    const isCommand = ctrlKey || metaKey || altKey
    const isWriting = isCommand ? key.toLowerCase() === 'v' : key.length === 1 || key === 'Enter' || key === 'Process'
    if (!isWriting || isReadonly() || !writeBelow()) return false
    const isLetter = key.length === 1 && !isCommand
    // Browsers write nothing before the line is drawn.
    if (isLetter) void nextTick(() => typing.replaceSelection(key, true))
    return isLetter || key === 'Enter'
  }

  function takesKey(event: KeyboardEvent, selection: WordSelection): boolean {
    if (props.equationCaret && !isReadonly()) {
      const { mathId } = props.equationCaret
      if (leavesMathForCell(mathId, event, selection) || takesMathKey(mathId, event)) return true
      // Those for pages and the whole text lead out of it.
      if (!/^(?:Home|End|PageUp|PageDown)$/.test(event.key)) return false
    }
    const { key, shiftKey, altKey } = event
    const isCommand = (event.ctrlKey || event.metaKey) && !altKey
    if (selection.kind === 'object' && props.objectTakesText && goesOnInBox(event) && !isReadonly()) return false
    if (
      isTextSelection(selection)
        ? navigation.navigate(event, selection)
        : navigation.extendTableSelection(event, selection) ||
          nudges(event, selection) ||
          leaveSelected(event, selection)
    ) {
      return true
    }
    if (isReadonly()) return false
    if (key === 'Backspace' || key === 'Delete') {
      const unit = event.ctrlKey || altKey ? 'word' : event.metaKey ? 'paragraph' : 'character'
      remove(key === 'Backspace' ? 'deleteBackward' : 'deleteForward', unit, event.repeat)
    } else if (key === 'Enter' && !isCommand && !altKey) {
      if (editingRange()) insertBreak(shiftKey)
    } else if (key === 'Tab' && !isCommand && !altKey && props.document && isFormOnly(props.document)) {
      if (!leadsToField(event, selection) && isTextSelection(selection)) insertTab(event)
    } else if (key === 'Tab' && !isCommand && !altKey && isTextSelection(selection)) {
      if (!navigation.moveAcrossTableCell(event, selection) && !leadsToField(event, selection)) insertTab(event)
    } else if (key === 'Tab' && !isCommand && !altKey && selection.kind === 'object') {
      // Elsewhere than in a cell, it leads to the object's handles.
      return navigation.moveAcrossTableCell(event, selection)
    } else if (
      isCommand &&
      !shiftKey &&
      'biu'.includes(key.toLowerCase()) &&
      isTextSelection(selection) &&
      props.document
    ) {
      // A caret has no text to format: what is typed next is the host's matter.
      if (isCollapsed(selection)) return false
      const format = toggledInlineFormat(props.document, selection, key.toLowerCase() as 'b' | 'i' | 'u')
      write([{ type: 'text.format', range: { anchor: selection.anchor, focus: selection.focus }, format }])
    } else if (key === 'Escape' && !isTextSelection(selection)) {
      // Text that is typed instead stands behind the object, too. Between two beside the text, browsers have no caret.
      const { blockId, offset } = selection.focus
      const paragraph = selection.kind === 'object' && props.document && findParagraph(props.document, blockId)
      if (paragraph) select({ kind: 'text', ...caretAt({ blockId, offset: pastObjects(paragraph, offset, 1) }) })
    } else if (key.length === 1 && !isCommand && !altKey && isTextSelection(selection)) {
      // Of letters that locked contents don't take, the browser says nothing more.
      return isLocked()
    } else return false
    return true
  }

  /** Does what the browser would have done. */
  function takeInput(event: InputEvent) {
    const { inputType, data } = event
    domSelection.read()
    const mathId = selectedMathId()
    if (mathId !== undefined && editMath(mathId, event)) return
    const deletion = DELETIONS[inputType]
    if (deletion) remove(...deletion)
    else if (inputType === 'insertParagraph' || inputType === 'insertLineBreak' || /^[\r\n]+$/.test(data ?? '')) {
      insertBreak(inputType === 'insertLineBreak')
    } else if (INSERTIONS.includes(inputType)) {
      // A correction names the word that it is for.
      const range = inputType === 'insertReplacementText' ? targetRange(event) : undefined
      const text = data ?? event.dataTransfer?.getData('text/plain') ?? ''
      if (range) typing.replaceSelection(text, false, range)
      else insert(text, true)
    } else if (inputType === 'historyUndo') write([{ type: 'history.undo' }])
    else if (inputType === 'historyRedo') write([{ type: 'history.redo' }])
  }

  return {
    typing,
    composition,
    editingRange,

    onKeydown(event) {
      if (event.defaultPrevented || event.isComposing) return
      // Beside a picture the caret stands in an element of its own.
      const { target } = event
      if (!(target instanceof Element) || (target !== host() && !target.hasAttribute(marks.caretOffset))) return
      if (opensLineBelow(event)) return event.preventDefault()
      if (event.keyCode === 229) return
      composition.finishAbandoned()
      composition.finishForUserInput()
      domSelection.read()
      const isCommand = (event.ctrlKey || event.metaKey) && !event.altKey
      if (isCommand && !event.shiftKey && event.key.toLowerCase() === 'a') {
        if (navigation.selectAllDocument()) event.preventDefault()
        return
      }
      // What can't be edited is read with the browser's own keys.
      if (props.mode === 'readonly' || !props.selection) return
      if (takesKey(event, props.selection)) event.preventDefault()
    },

    onBeforeInput(event) {
      if (isReadonly()) return event.preventDefault()
      const wasComposing = composition.isComposing()
      if (composition.handleBeforeInput(event)) return
      // Whatever isn't known here mustn't change the pages behind the model's back.
      event.preventDefault()
      // Some keyboards end the line before they end its last word. That is in the text now, and the caret still before it.
      if (wasComposing) void nextTick(() => takeInput(event))
      else takeInput(event)
    },

    onInput: (event) => composition.onInput(event),
  }
}
