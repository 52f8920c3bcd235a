import { type Command, commandKeys, runCommand, whyNot } from '@/ui/commands'
import { paragraphText, type PptxElement, type PptxSlide } from '../../model'
import { areaAt } from '../cell-range'
import { groupOf, isSelectable } from '../deck-selection'
import type { PresentationEditor } from '../editor-context'
import { alignCommands, distributeCommands } from './arrange-commands'
import { DECK_COMMANDS } from './index'
import { lookCommands } from './looks'
import { showCommands } from './show'
import { paragraphCommands } from './text'

export interface KeyPorts {
  readonly editor: PresentationEditor
  readonly openMenu: () => void
  /** Slides are selected, not what stands on one. */
  readonly isInRail: (target: Element) => boolean
}

const commandOf = commandKeys(DECK_COMMANDS)
/** What the keys of these commands mean while slides are selected, or a text is typed in. */
const AMONG_SLIDES: Readonly<Record<string, Command<PresentationEditor>>> = {
  'arrange.all': DECK_COMMANDS['slides.selectAll'],
  'edit.duplicate': DECK_COMMANDS['slides.duplicate'],
}
const WHILE_TYPING: Readonly<Record<string, Command<PresentationEditor>>> = {
  'arrange.bringForward': DECK_COMMANDS['format.larger'],
  'arrange.bringToFront': DECK_COMMANDS['format.larger'],
  'arrange.sendBackward': DECK_COMMANDS['format.smaller'],
  'arrange.sendToBack': DECK_COMMANDS['format.smaller'],
}
/** A text has keys of its own, which the browser knows. */
const leavesKeyToText = (id: string) =>
  id === 'arrange.all' || id in lookCommands || id in alignCommands || id in distributeCommands
/** Nobody has to hear that there is nothing to undo, unless others keep it from being possible. */
const isStep = (id: string) => id === 'edit.undo' || id === 'edit.redo'
/** With these keys the browser does something useful when there is nothing to do here, such as loading the page anew. */
const leavesKeyToBrowser = (id: string) => id === 'edit.link' || id in lookCommands || id in paragraphCommands
/** Nobody who presses these keys amid notes or a comment means the browser's own search, or its print of the page. */
const isForDocument = (id: string) => id === 'edit.find' || id === 'file.print'
const isInNotes = (target: Element) => target.closest('.qrn-kit-pptx-notes textarea') !== null
const isMeantInField = ({ deck }: PresentationEditor, id: string, field: Element) =>
  id === 'file.save' ||
  ((isForDocument(id) || id in showCommands) && !field.closest('[role="dialog"]')) ||
  // A shared presentation has no steps: the field has its own then.
  ((id === 'slides.new' || (isStep(id) && !deck.session.value?.coauthoring)) && isInNotes(field))

/** Letters and numbers, and nothing that stands for a command. */
const isLetter = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  key.length === 1 && key !== ' ' && !ctrlKey && !metaKey && !altKey

const isSpace = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) => key === ' ' && !ctrlKey && !metaKey && !altKey

const ARROWS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

const isField = (target: Element) =>
  target.closest(
    'input, textarea, select, .qrn-kit-pptx-node-typing, [role="dialog"], [role="menu"], [role="listbox"]',
  ) !== null

const TEXT_PLACES: ReadonlySet<string | undefined> = new Set(['title', 'ctrTitle', 'subTitle', 'body', 'obj'])
const isTextPlace = (element: PptxElement) =>
  element.type === 'text' && TEXT_PLACES.has(element.placeholder?.type) && isSelectable(element)
/** Where letters go while nothing is selected, as on a new slide: the title, else the first place that waits for text. */
export function waitingPlace(slide: PptxSlide | undefined): PptxElement | undefined {
  const waiting = slide?.elements.filter(
    (element) =>
      isTextPlace(element) &&
      element.type === 'text' &&
      element.paragraphs.every((paragraph) => paragraphText(paragraph) === ''),
  )
  return waiting?.find(({ placeholder }) => /^(?:title|ctrTitle)$/.test(placeholder!.type)) ?? waiting?.[0]
}

/** Into the only selected element, or its selected cell. False: it has no text. */
/** What is typed takes the place of the selected text, but goes on with what has just been pasted. */
export function beginTyping(
  { selection, text, typeInDiagram, clipboard }: PresentationEditor,
  caret: 'all' | 'end' = clipboard.isPastedSelected() ? 'end' : 'all',
): boolean {
  const waiting = selection.elementIds.value.length ? undefined : waitingPlace(selection.slide.value)
  if (waiting) selection.select([waiting.id])
  const [element, another] = selection.elements.value
  const slideId = selection.slide.value?.id
  if (!element || another || slideId === undefined) return false
  if (element.type === 'diagram') return typeInDiagram.value?.() ?? false
  if (element.type === 'table') {
    const { value: cells } = selection.cells
    const [atRow, atColumn] = !cells
      ? [0, 0]
      : caret === 'end'
        ? [cells.endRow, cells.endColumn]
        : [cells.startRow, cells.startColumn]
    const { startRow: row, startColumn: column } = areaAt(element, atRow, atColumn)
    // Whoever chose the whole table doesn't mean the words of its first cell.
    return text.begin({ slideId, elementId: element.id, cell: { row, column } }, cells ? caret : 'end')
  }
  return text.begin({ slideId, elementId: element.id }, caret)
}

/** What keys do, wherever in the editor they are pressed. */
export function createEditorKeys({ editor, openMenu, isInRail }: KeyPorts) {
  const { deck, selection, text, formats, slides, arrange, gestures } = editor

  /** Answers whether the key did something, or shall do nothing. */
  function runByKey(found: Command<PresentationEditor>, target: Element): boolean {
    const isTyping = text.place.value !== undefined
    if (isTyping && leavesKeyToText(found.id)) return false
    // All words of the chosen point, not all that stands on the slide.
    if (found.id === 'arrange.all' && selection.diagramNodeId.value !== undefined && editor.typeInDiagram.value?.())
      return true
    const command = (isTyping ? WHILE_TYPING : isInRail(target) ? AMONG_SLIDES : {})[found.id] ?? found
    const reason = whyNot(editor, command)
    if (leavesKeyToBrowser(command.id) && reason !== undefined) return false
    const isSilent = isStep(command.id) && !deck.session.value?.coauthoring
    if (reason !== undefined && !isSilent) deck.message.value = reason
    void runCommand(editor, command)
    return true
  }

  function withControl({ key, altKey }: KeyboardEvent, target: Element): boolean {
    if (altKey) return false
    if (key === 'Enter') return (text.place.value !== undefined || isPlaceChosen(target)) && typeInNextPlace()
    if (key !== ' ' || !isInRail(target) || selection.slide.value === undefined) return false
    selection.selectSlide(slideAt(target) ?? selection.slide.value.id, 'toggle')
    return true
  }

  /** One text of the layout is selected as a box: it is done, and what is typed next is for the one after it. */
  function isPlaceChosen(target: Element): boolean {
    const [only, another] = selection.elements.value
    return only !== undefined && !another && isTextPlace(only) && target.closest('.qrn-kit-pptx-stage') !== null
  }

  function endTyping(): true {
    text.end()
    text.focus()
    return true
  }

  /** From the title to the text below it, and from the slide's last text to a new slide. Other texts just end. */
  function typeInNextPlace(): true {
    const { id: slideId, elements } = selection.slide.value!
    const elementId = text.place.value?.elementId ?? selection.elementIds.value[0]
    const places = elements.filter(isTextPlace)
    const at = places.findIndex(({ id }) => id === elementId)
    if (at < 0) return endTyping()
    const next = places[at + 1]
    text.end()
    if (!next) slides.add()
    else {
      selection.select([next.id])
      text.begin({ slideId, elementId: next.id }, 'end')
    }
    return true
  }

  function whileTyping(event: KeyboardEvent): boolean {
    if (event.key === 'Escape') return endTyping()
    const { value: place } = text.place
    const { value: table } = selection.table
    const isPlain = !event.shiftKey && !event.ctrlKey && !event.metaKey && !event.altKey
    if (isPlain && event.key === 'ArrowUp') return typeInCellBeside(-1)
    if (isPlain && event.key === 'ArrowDown') return typeInCellBeside(1)
    if (event.key !== 'Tab') return false
    if (place?.cell && table) return typeInNextCell(event.shiftKey ? -1 : 1)
    // At the beginning of a line it goes down a level, as several lines do; elsewhere a tab is a letter.
    const { from, to } = text.range.value ?? {}
    const areSeveral = from?.paragraph !== to?.paragraph
    if (event.shiftKey) formats.stepLevel(-1)
    else if (areSeveral || (from?.offset === 0 && formats.hasLevels.value)) formats.stepLevel(1)
    else text.insert('\t')
    return true
  }

  const slideAt = (target: Element) => target.closest<HTMLElement>('[data-slide-id]')?.dataset.slideId

  /** Tab goes through the cells, and adds a row behind the last one. */
  function typeInNextCell(step: 1 | -1): boolean {
    const { cell } = text.place.value ?? {}
    text.end()
    const next = cell && selectNextCell(cell, step)
    const slideId = selection.slide.value?.id
    const { value: table } = selection.table
    if (!next || !table || slideId === undefined) return cell !== undefined
    const type = () => text.begin({ slideId, elementId: table.id, cell: next }, 'all')
    // A new row has to be drawn first. Quick letters have opened its cell by themselves then.
    if (!type()) requestAnimationFrame(() => text.place.value || type())
    return true
  }

  /** Up and Down lead from the first and last line of a cell into the next one. */
  function typeInCellBeside(step: 1 | -1): boolean {
    const { cell, slideId } = text.place.value ?? {}
    const { value: table } = selection.table
    if (!cell || !table || slideId === undefined || !text.isInEndLine(step)) return false
    const area = areaAt(table, cell.row, cell.column)
    const beside = step > 0 ? area.endRow + 1 : area.startRow - 1
    if (!table.rows[beside]) return false
    const { startRow: row, startColumn: column } = areaAt(table, beside, cell.column)
    text.end()
    selection.selectCells(table.id, row, column)
    return text.begin({ slideId, elementId: table.id, cell: { row, column } }, 'end')
  }

  /** Gives the cell that is selected now; nothing before the first one. */
  function selectNextCell(cell: { readonly row: number; readonly column: number }, step: 1 | -1) {
    const { value: table } = selection.table
    const slideId = selection.slide.value?.id
    if (!table || slideId === undefined) return undefined
    const columns = table.colWidths.length
    let at = cell.row * columns + cell.column + step
    while (table.rows[Math.floor(at / columns)]?.cells[at % columns]?.merged) at += step
    if (at < 0) return undefined
    const row = Math.floor(at / columns)
    if (row >= table.rows.length)
      deck.run([{ type: 'insertTableRows', slideId, elementId: table.id, index: table.rows.length }])
    const column = at % columns
    selection.selectCells(table.id, row, column)
    return { row, column }
  }

  function moveCells(event: KeyboardEvent): boolean {
    const { tableCellSelection: cells } = selection.record.value
    const [toRight, down] = ARROWS[event.key] ?? []
    const { value: table } = selection.table
    if (!cells || !table || toRight === undefined) return false
    const across = table.rightToLeft ? -toRight : toRight
    // From the far side of a merged cell on.
    const area = areaAt(table, cells.focusRow, cells.focusColumn)
    const row = down! > 0 ? area.endRow : down! < 0 ? area.startRow : cells.focusRow
    const column = across > 0 ? area.endColumn : across < 0 ? area.startColumn : cells.focusColumn
    const last = { row: table.rows.length - 1, column: table.colWidths.length - 1 }
    selection.selectCells(
      cells.elementId,
      Math.min(last.row, Math.max(0, row + down!)),
      Math.min(last.column, Math.max(0, column + across)),
      { extends: event.shiftKey },
    )
    return true
  }

  /** The texts go, the cells stay. */
  function clearCells(): boolean {
    const { value: cells } = selection.cells
    const { value: table } = selection.table
    const slideId = selection.slide.value?.id
    if (!cells || !table || slideId === undefined) return false
    const width = cells.endColumn - cells.startColumn + 1
    const values = Array.from({ length: cells.endRow - cells.startRow + 1 }, () =>
      Array.from({ length: width }, () => ''),
    )
    const at = { rowIndex: cells.startRow, columnIndex: cells.startColumn }
    deck.run([{ type: 'pasteTableCells', slideId, elementId: table.id, ...at, values }])
    return true
  }

  function removeDiagramNode(): boolean {
    const [{ value: element }, { value: nodeId }, { value: slide }] = [
      selection.diagram,
      selection.diagramNodeId,
      selection.slide,
    ]
    if (!element || nodeId === undefined || !slide) return false
    const operation = { type: 'node.delete', nodeId } as const
    const place = element.diagram?.nodes?.findIndex(({ id }) => id === nodeId) ?? 0
    deck.run([{ type: 'updateSmartArt', slideId: slide.id, elementId: element.id, operation }])
    // Pressed once more, the key is for the next point, not for the whole diagram.
    const left = selection.diagram.value?.diagram?.nodes ?? []
    selection.selectDiagramNode((left[place] ?? left.at(-1))?.id)
    return true
  }

  function onStage(event: KeyboardEvent): boolean {
    const hasElements = selection.elementIds.value.length > 0
    const arrow = ARROWS[event.key]
    if (event.altKey && arrow?.[1]) return (slides.step(arrow[1] < 0 ? -1 : 1), true)
    if (arrow && selection.cells.value) return moveCells(event)
    if (arrow && hasElements) {
      const step = event.shiftKey ? 10 : 1
      arrange.nudge(arrow[0] * step, arrow[1] * step)
      return true
    }
    switch (event.key) {
      case 'Escape':
        if (gestures.tool.value) gestures.cancel()
        else if (editor.cropping.value !== undefined) editor.cropping.value = undefined
        else if (selection.diagramNodeId.value !== undefined) selection.selectDiagramNode(undefined)
        // From the cells to their table, which can be moved and deleted then.
        else if (selection.cells.value) selection.select([selection.table.value!.id])
        else {
          gestures.cancel()
          selection.clear()
        }
        return true
      case 'Delete':
      case 'Backspace':
        if (selection.cells.value) return clearCells()
        if (selection.diagramNodeId.value !== undefined) return removeDiagramNode()
        if (hasElements) arrange.remove()
        return hasElements
      case 'F2':
      case 'Enter':
        if (editor.cropping.value !== undefined) {
          editor.cropping.value = undefined
          return true
        }
        // As a letter would, the key begins a new line in the text.
        if (event.key === 'Enter' && editor.clipboard.isPastedSelected()) return (beginTyping(editor), false)
        return hasElements && beginTyping(editor, 'all')
      case 'Tab': {
        const { tableCellSelection: cells } = selection.record.value
        const step = event.shiftKey ? -1 : 1
        if (editor.stepDiagramLevel.value?.(step)) return true
        if (!cells || !selection.cells.value) return stepElement(step)
        selectNextCell({ row: cells.focusRow, column: cells.focusColumn }, step)
        return true
      }
      case 'ArrowUp':
      case 'ArrowLeft':
      case 'PageUp':
        return (selection.stepSlide(-1), true)
      case 'ArrowDown':
      case 'ArrowRight':
      case 'PageDown':
        return (selection.stepSlide(1), true)
      case 'Home':
        return (selection.stepSlide(-Infinity), true)
      case 'End':
        return (selection.stepSlide(Infinity), true)
      default: {
        // The letter itself is typed into the text, which has the caret by then. What waits to be drawn has none yet.
        if (
          (isLetter(event) || (isSpace(event) && editor.clipboard.isPastedSelected())) &&
          (gestures.tool.value?.kind ?? 'painter') === 'painter' &&
          !editor.typeInDiagram.value?.('')
        )
          beginTyping(editor)
        return false
      }
    }
  }

  /** A group comes as a whole first, then its members, so that each text can be typed into. */
  function stepElement(step: 1 | -1): boolean {
    const selectable = selection.slide.value?.elements.filter(isSelectable) ?? []
    const groups = new Set<string>()
    const stops = selectable.flatMap((element) => {
      const group = groupOf(element)
      const isFirst = group !== undefined && !groups.has(group)
      if (isFirst) groups.add(group)
      return [...(isFirst ? [{ element, isMember: false }] : []), { element, isMember: group !== undefined }]
    })
    if (!stops.length) return false
    const { value: selected } = selection.elementIds
    const last = selectable.find(({ id }) => id === selected.at(-1))
    const group = last && groupOf(last)
    const isWhole = group !== undefined && selected.length > 1
    const at = stops.findIndex(({ element, isMember }) =>
      isWhole ? !isMember && groupOf(element) === group : element === last && isMember === (group !== undefined),
    )
    const next = stops[at < 0 ? (step > 0 ? 0 : stops.length - 1) : (at + step + stops.length) % stops.length]!
    selection.select([next.element.id], { single: next.isMember })
    return true
  }

  const isInRows = () => editor.regions.isSorting.value

  function inRail(event: KeyboardEvent): boolean {
    const toggle = event.shiftKey ? 'range' : 'only'
    const { value: document } = deck.document
    const across = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    const step =
      { ArrowUp: -1, PageUp: -1, ArrowDown: 1, PageDown: 1, Home: -Infinity, End: Infinity }[event.key] ??
      (isInRows() ? across : undefined)
    if (step !== undefined && document) {
      const at = Math.min(document.slides.length - 1, Math.max(0, selection.slideIndex.value + step))
      if (event.ctrlKey || event.metaKey || event.altKey) slides.step(step < 0 ? -1 : 1)
      else selection.selectSlide(document.slides[at]!.id, toggle)
      return true
    }
    if (event.key === 'Delete' || event.key === 'Backspace') return (slides.remove(), true)
    if (event.key === 'Enter') {
      if (isInRows()) editor.regions.isSorting.value = false
      else slides.add()
      return true
    }
    // A new slide leaves the keyboard here, and its title waits for words.
    if (isLetter(event) && !isInRows() && waitingPlace(selection.slide.value)) beginTyping(editor)
    return false
  }

  return (event: KeyboardEvent): void => {
    const target = event.target as Element
    if (event.defaultPrevented || event.isComposing || event.keyCode === 229) return
    const hasControl = event.ctrlKey || event.metaKey
    const isTyping = text.place.value !== undefined && target.closest('[data-editor-editing]') !== null
    const command = commandOf(event)
    if (!isTyping && isField(target) && !(command && isMeantInField(editor, command.id, target))) return
    let isDone = false
    // After the notes for one slide come the words on the next.
    if (command?.id === 'slides.new' && isInNotes(target)) text.focus()
    if (command) isDone = runByKey(command, target)
    else if (event.key === 'ContextMenu' || (event.shiftKey && event.key === 'F10')) {
      openMenu()
      isDone = true
    } else if (hasControl && !ARROWS[event.key]) isDone = withControl(event, target)
    else if (isTyping) isDone = whileTyping(event)
    else if (isInRail(target)) isDone = inRail(event)
    else if (target.closest('.qrn-kit-pptx-stage')) isDone = onStage(event)
    if (isDone) event.preventDefault()
  }
}
