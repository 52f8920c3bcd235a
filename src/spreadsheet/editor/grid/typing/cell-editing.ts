import {
  computed,
  type ComputedRef,
  nextTick,
  onScopeDispose,
  ref,
  type Ref,
  type ShallowRef,
  shallowRef,
  watch,
} from 'vue'
import { workInSlices } from '@/core/artifacts'
import { isEqual } from '@/schema'
import { normalizeLocaleSettings } from '@/text/numbers'
import { phoneLayouts } from '@/ui/base'
import { collectLateLetters } from '@/ui/document'
import {
  type Axis,
  columnIndexToName,
  type CellFont,
  type CellInput,
  type CellPosition,
  type CellRange,
  type CellRecord,
  formatCellAddress,
  formatRangeAddress,
  formatRuns,
  type FollowCells,
  type FunctionEntry,
  functionCatalog,
  isForbidden,
  parseRangeAddress,
  plainCellValue,
  rangeOf,
  sheetPrefixText,
  sliceRuns,
  type SpreadsheetAction,
  type TransactionResult,
  withWholeFonts,
  type WorkbookSelection,
} from '../../../session'
import { stepFrom } from '../../../session/render'
import { editableText } from '../../formula/cell-input'
import { withPlainSigns } from '../../formula/regional-formula'
import { rowFitActions } from '../headers/dimension-ranges'
import {
  coveredCells,
  cycleReferenceAnchoring,
  formulaArgumentTip,
  formulaPointingSlot,
  formulaReferenceColors,
  functionQueryAtCaret,
  tokenizeFormula,
} from '../../formula/tokens'
import type { WorkbookBinding } from '../../workbook-binding'
import { type CellEntries, cellForTyping, type CellPlace, followCell, mergedEntry, typedContent } from './cell-entries'
import { ruleAt } from './cell-choices'
import { followedSelection, type GridSelection } from '../grid-selection'
import { findDataEdge, isInRange } from '../sheet-areas'
import type { GridView } from '../grid-view'
import {
  type FollowedFormula,
  followFormula,
  followNames,
  movableFormula,
  sortedBy,
} from '../../formula/move-references'

/** A cell's text can be typed in the cell or in the formula bar. */
export type EditingPlace = 'cell' | 'bar'

interface PointedReference {
  readonly start: number
  readonly end: number
  readonly anchor: CellPosition
  readonly cell: CellPosition
}

export interface ArgumentTip {
  readonly entry: FunctionEntry
  /** The argument in which the caret stands, counted from 0. */
  readonly current: number
}

export interface EditingReference {
  readonly key: string
  readonly color: number
  readonly range: CellRange
}

export interface CellEditing {
  /** The cell that is being edited. */
  readonly cell: ShallowRef<CellPosition | undefined>
  /** The same with its sheet, once something was typed. */
  typedCell(): CellPlace | undefined
  /** Its formula points at cells of the sheet that is shown, which isn't the cell's own. */
  readonly isAway: ComputedRef<boolean>
  readonly place: Ref<EditingPlace>
  readonly text: Ref<string>
  /** What the formula bar shows for the active cell. */
  readonly shownText: ComputedRef<string>
  readonly suggestions: ComputedRef<readonly FunctionEntry[]>
  readonly activeSuggestion: Ref<number>
  /** The letters that the suggestions begin with. */
  readonly query: ComputedRef<string>
  readonly argumentTip: ComputedRef<ArgumentTip | undefined>
  readonly references: ComputedRef<readonly EditingReference[]>
  /** Tells where the texts are typed. */
  setInput(place: EditingPlace, element: HTMLTextAreaElement | null): void
  focus(): void
  /** Answers false, with the reason as message, where the cell can't be written. A text given replaces what the cell holds. */
  start(position?: CellPosition, text?: string, place?: EditingPlace): boolean
  /** False when there is nothing to commit, or the workbook refused it: then the edit goes on. */
  commit(): boolean
  /** The cell takes what was typed until now, and the edit goes on. */
  commitSoFar(): void
  cancel(): void
  readonly notice: ShallowRef<InputNotice | undefined>
  /** What entering the typed text would do now; nothing as long as it is what the cell holds. */
  pendingActions(): readonly SpreadsheetAction[]
  input(place: EditingPlace, isComposing: boolean): void
  /** What an input method has written is ready. */
  endComposition(): void
  trackCaret(): void
  /** Marking a part of a formula in the bar begins to edit it: what is pointed at then takes its place. */
  endMarking(place: EditingPlace): void
  /** Begins to edit the active cell in the formula bar, where its caret stands; not in a cell that can't be changed. */
  takeUpBar(): boolean
  onKeydown(event: KeyboardEvent): void
  acceptSuggestion(index?: number): void
  canPoint(): boolean
  /** Puts the reference to a cell, or to all between it and the anchor, into the formula. */
  point(cell: CellPosition, anchor?: CellPosition): void
  /** The same for whole rows or columns. */
  pointAcross(axis: Axis, from: number, to: number): void
  /** What is pointed at on this sheet is meant on all up to another one, too. False when nothing can be pointed at. */
  pointThrough(sheetId: string): boolean
  readonly pointed: Readonly<ShallowRef<PointedReference | undefined>>
  insertText(text: string): void
  /** Whether a part of a text is marked, which may get letters of its own. */
  hasMarkedPart(): boolean
  /** Enters the text, and changes the letters of its marked part; false when none is marked. `own` are the cell's. */
  formatMarkedPart(font: CellFont, own: CellFont): boolean
}

/** What there is to say about an entry, shown at its cell. */
export interface InputNotice {
  readonly cell: CellPosition
  readonly title?: string
  readonly text: string
  /** The cell has taken the entry, though it shouldn't. */
  readonly isEntered?: boolean
}

export interface CellEditingPorts {
  /** What to say about a cell that can't be written. */
  readonly refusal: (reason: string | undefined) => string
  /** Whether a chart, picture or shape has the keys: letters then leave the cells behind it alone. */
  readonly isObjectSelected?: () => boolean
}

const MOST_SUGGESTIONS = 8
/** Offered before all others, in this order. */
const FAVOURITES = [
  'SUM',
  'AVERAGE',
  'IF',
  'XLOOKUP',
  'VLOOKUP',
  'COUNT',
  'MAX',
  'MIN',
  'ROUND',
  'TODAY',
  'TEXT',
  'LEFT',
]

const ARROWS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowUp: [-1, 0],
  ArrowDown: [1, 0],
  ArrowLeft: [0, -1],
  ArrowRight: [0, 1],
}
export const arrowStep = (key: string) => ARROWS[key]

/** Entries so many rows away are offered for completing a text. */
const MOST_NEIGHBOURS = 1000

export function useCellEditing(
  workbook: WorkbookBinding,
  view: GridView,
  selection: GridSelection,
  entries: CellEntries,
  ports: CellEditingPorts,
): CellEditing {
  const { session, snapshot, sheet } = workbook
  const cell = shallowRef<CellPosition>()
  const homeId = shallowRef(sheet.value.id)
  /** The sheet of the cell that is edited; nothing once it is deleted. */
  const home = computed(() => snapshot.value.workbook.worksheets.find(({ id }) => id === homeId.value))
  const isAway = computed(() => cell.value !== undefined && sheet.value.id !== homeId.value)
  const place = ref<EditingPlace>('cell')
  const text = ref('')
  const caret = ref(0)
  /** While a new content is typed, arrows leave the cell; in a text that was there they move the caret. */
  const isEntering = ref(false)
  /** Another content is typed in place of the cell's, which takes the looks of its parts along. */
  let isReplaced = false
  const pointed = shallowRef<PointedReference>()
  const isDismissed = ref(false)
  const activeSuggestion = ref(0)
  const inputs = new Map<EditingPlace, HTMLTextAreaElement>()
  const notice = shallowRef<InputNotice>()
  // The status bar goes on saying it: who types and presses Enter has moved on before it could be read.
  watch([() => sheet.value.id, selection.activeAddress], () => (notice.value = undefined))
  watch(text, () => {
    if (notice.value?.text === workbook.message.value) workbook.message.value = ''
    notice.value = undefined
  })
  // Whoever did something else since has done with what was refused.
  watch(workbook.message, (message) => {
    if (notice.value && !notice.value.isEntered && notice.value.text !== message) notice.value = undefined
  })
  let original = ''

  const locale = computed(() => normalizeLocaleSettings(snapshot.value.workbook.locale))
  const recordAt = (position: CellPosition): CellRecord =>
    home.value ? cellForTyping(snapshot.value.workbook, home.value, position) : {}
  const shownText = computed(() => editableText(selection.activeCell.value, locale.value))

  const functionQuery = computed(() =>
    cell.value && !isDismissed.value ? functionQueryAtCaret(text.value, caret.value) : undefined,
  )
  /** A formula that was only begun, where nobody points at cells yet, as those do who go to another sheet. */
  const isBarEmpty = computed(
    () => functionQuery.value !== undefined && place.value === 'bar' && !isAway.value && text.value === '=',
  )
  const suggestions = computed(() => {
    const { query = '' } = functionQuery.value ?? {}
    if (!query) return isBarEmpty.value ? FAVOURITES.slice(0, 8).map((name) => functionCatalog().get(name)!) : []
    // Who types a whole name of the workbook, such as "Rate", means that, and Tab goes on to the next cell.
    if (snapshot.value.workbook.definedNames.some(({ name }) => name.toUpperCase() === query)) return []
    const found: FunctionEntry[] = []
    for (const entry of functionCatalog().values()) if (entry.name.startsWith(query)) found.push(entry)
    const rank = ({ name }: FunctionEntry) => (name === query ? -1 : FAVOURITES.indexOf(name) >>> 0)
    return found.toSorted((one, other) => rank(one) - rank(other)).slice(0, MOST_SUGGESTIONS)
  })
  const argumentTip = computed((): ArgumentTip | undefined => {
    const position = cell.value && !suggestions.value.length && formulaArgumentTip(text.value, caret.value)
    const entry = position && functionCatalog().get(position.name)
    if (!entry) return undefined
    const last = entry.arguments.length - 1
    const repeats = entry.arguments[last]?.repeats === true
    return { entry, current: repeats ? Math.min(position.argument, last) : position.argument }
  })
  const references = computed(() => {
    if (!cell.value) return []
    const name = sheet.value.name.toLowerCase()
    const own = home.value?.name.toLowerCase()
    return formulaReferenceColors(text.value)
      .filter((reference) => (reference.sheet?.toLowerCase() ?? own) === name)
      .map(({ start, text: typed, range, color }) => ({
        key: `${start}-${typed}`,
        color,
        range: coveredCells(range, sheet.value),
      }))
  })

  function focus() {
    const input = inputs.get(cell.value ? place.value : 'cell')
    if (!input || input === document.activeElement) return
    // A phone's keyboard covers half of the sheet: it comes up to change a cell, and stays as it is for all else.
    if (input.closest(phoneLayouts)) input.inputMode = cell.value || isKeyboardUp() ? '' : 'none'
    input.focus({ preventScroll: true })
  }
  /** The keyboard comes up only with the focus. */
  function raiseKeyboard(where: EditingPlace) {
    const input = inputs.get(where)
    if (input?.inputMode !== 'none') return
    input.blur()
    input.inputMode = ''
  }

  /** Set while a text that the editor wrote itself waits to be shown. */
  let wantedCaret: readonly [number, number] | undefined

  function setText(next: string, at = next.length, end = at) {
    text.value = next
    caret.value = at
    wantedCaret = [at, end]
    void nextTick(() => {
      const input = inputs.get(place.value)
      input?.focus({ preventScroll: true })
      // The browser may have taken away what is written again, so that nothing seems to have changed.
      if (input && input.value !== text.value) input.value = text.value
      if (wantedCaret) input?.setSelectionRange(...wantedCaret)
      wantedCaret = undefined
    })
  }

  function close() {
    cell.value = undefined
    pointed.value = undefined
    through = undefined
    text.value = ''
    void nextTick(focus)
  }

  /** What was in view of that sheet, and selected, when another one was shown. */
  let left: { left: number; top: number; selection?: WorkbookSelection } = { left: 0, top: 0 }
  watch(
    selection.selection,
    ({ sheetId }, before) => {
      if (!cell.value || sheetId === before.sheetId || before.sheetId !== homeId.value) return
      left = { left: view.scroll.left, top: view.scroll.top, selection: before }
    },
    { flush: 'sync' },
  )

  /** Shows the sheet of the edited cell again, as it was. */
  function returnHome() {
    const { value: position } = cell
    if (!position || !isAway.value || !home.value) return
    const activeCell = formatCellAddress(position)
    workbook.select({ sheetId: homeId.value, range: activeCell })
    selection.moveTo(position)
    // What is typed may be for all cells that were selected.
    const { range, ranges = [range] } = left.selection ?? { range: activeCell }
    if (ranges.some((one) => isInRange(parseRangeAddress(one), position))) selection.selectRanges(ranges, position)
    view.returnTo(left)
  }

  function cancel() {
    workbook.message.value = ''
    returnHome()
    close()
  }

  /** The active cell while a cell is edited: another one when that is a further cell of the selection. */
  let activeAddress = ''
  // Whatever selects another cell ends the edit, as a click on a cell does.
  watch([() => sheet.value.id, selection.activeAddress, () => home.value !== undefined], () => {
    const { value: position } = cell
    if (!position || (!isAway.value && selection.activeAddress.value === activeAddress)) return
    const free = slot()
    if (!home.value) lose(position)
    else if (free && !isAway.value) selection.moveTo(position)
    else if (free) {
      // A formula that waits for a reference to another sheet goes on in the formula bar.
      if (inputs.has('bar')) place.value = 'bar'
      if (pointed.value) setText(text.value, caret.value)
      else setText(text.value, free.start, free.end)
    } else if (!enterFromHome(position)) {
      const [refusal, message] = [notice.value, workbook.message.value]
      if (isAway.value) returnHome()
      else selection.moveTo(position)
      void nextTick(() => {
        notice.value = refusal
        workbook.message.value = message
      })
    }
  })

  /** Enters what is typed as if its cell were still selected: undoing leads there. */
  function enterFromHome(position: CellPosition): boolean {
    const { selection: there } = snapshot.value
    workbook.select({ sheetId: homeId.value, range: formatCellAddress(position) })
    const isEntered = enter()
    workbook.select(there)
    return isEntered
  }

  workbook.onCellsMoved((follow) => {
    const { value: position } = cell
    if (!position) return
    const place = { sheet: homeId.value, ...position }
    const next = followCell(follow, place)
    if (next) {
      const { sheet: sheetId, row, column } = next
      followReferences(follow, sheetId, sortedBy(follow, { sheetId: homeId.value, range: formatCellAddress(position) }))
      const active = follow({ sheetId: homeId.value, range: activeAddress }, { isSorted: true })
      if (left.selection) left = { ...left, selection: followedSelection(left.selection, follow) }
      homeId.value = sheetId
      cell.value = { row, column }
      activeAddress = active?.range ?? activeAddress
    } else {
      lose(position)
    }
  })

  let dropLetters = () => {}
  onScopeDispose(() => dropLetters())
  /** The cell was deleted, perhaps with its sheet. What the person goes on typing belongs to its text. */
  function lose(position: CellPosition) {
    if (text.value !== original) {
      const lost = { sheet: homeId.value, ...position }
      const [before, behind] = [text.value.slice(0, caret.value), text.value.slice(caret.value)]
      dropLetters = collectLateLetters((letters) => entries.tellLost(lost, (before + letters + behind).trimEnd()))
    }
    close()
  }

  /** What is typed refers to the same cells as before, as entered formulas do. */
  function followReferences(follow: FollowCells, to: string, rows: number) {
    const where = { from: homeId.value, to, rows, sheets: snapshot.value.workbook.worksheets }
    original = followFormula(original, follow, where).text
    writeFollowed(followFormula(text.value, follow, where), (one) =>
      followCell(follow, { sheet: sheet.value.id, ...one }),
    )
  }

  /** Takes over what others have changed in the text, which leaves the caret and a reference that is being pointed. */
  function writeFollowed(
    { text: next, at }: FollowedFormula,
    cellNow: (cell: CellPosition) => CellPosition | undefined = (one) => one,
  ) {
    if (next === text.value) return
    const { value: pointing } = pointed
    const input = inputs.get(place.value)
    setText(next, at(input?.selectionStart ?? caret.value), at(input?.selectionEnd ?? caret.value))
    if (!pointing) return
    const [target, anchor] = [pointing.cell, pointing.anchor].map(cellNow)
    const stretch = { start: at(pointing.start), end: at(pointing.end) }
    pointed.value = target && anchor ? { ...stretch, cell: target, anchor } : undefined
  }

  workbook.onChange((before) => {
    const follow = cell.value && followNames(before, snapshot.value.workbook)
    if (!follow) return
    original = follow(original).text
    writeFollowed(follow(text.value))
  })

  function start(position = selection.active.value, initial?: string, where: EditingPlace = 'cell'): boolean {
    const address = formatCellAddress(position)
    const editability = workbook.isEditable.value
      ? session.value!.view.getCellEditability(sheet.value.id, address)
      : { writable: false }
    if (!editability.writable) {
      workbook.message.value = ports.refusal(editability.reason)
      if (workbook.isEditable.value) notice.value = { cell: position, text: workbook.message.value }
      return false
    }
    workbook.message.value = ''
    homeId.value = sheet.value.id
    if (!selection.ranges.value.some((range) => isInRange(range, position))) selection.moveTo(position)
    activeAddress = selection.activeAddress.value
    original = editableText(recordAt(position), locale.value)
    isEntering.value = initial !== undefined && where === 'cell'
    isReplaced = isEntering.value
    pointed.value = undefined
    isDismissed.value = false
    activeSuggestion.value = 0
    place.value = where
    cell.value = position
    if (initial === undefined) raiseKeyboard(where)
    view.reveal(position)
    setText(initial ?? original)
    return true
  }

  const contentOf = (position: CellPosition, typed: string) =>
    contentIn(position, recordAt(position), typed, !isReplaced)
  function contentIn(
    position: CellPosition,
    { richText, ...record }: CellRecord,
    typed: string,
    keepsLook: boolean,
  ): CellInput {
    if (!home.value) return {}
    const kept = richText && keepsLook ? { richText } : {}
    return typedContent(snapshot.value.workbook, home.value, position, { ...record, ...kept }, typed)
  }

  function commitActions(position: CellPosition, typed: string): SpreadsheetAction[] {
    const address = formatCellAddress(position)
    const target = { sheet: homeId.value }
    const content = contentOf(position, typed)
    // A text that had several lines before keeps its cell's look and its row's height.
    const { value: own } = home
    const getsLines = own && typed.includes('\n') && !original.includes('\n')
    // Who may write there but not format sets the lines with the text.
    const isFixed = getsLines && isForbidden(own.protection, 'formatCells')
    const entered = isFixed ? { ...content, style: { ...content.style, wrapText: true } } : content
    return [
      { type: 'cell.set', ...target, address, cell: entered, validateInput: true },
      ...(getsLines && !isFixed
        ? [{ type: 'range.format', ...target, range: address, style: { wrapText: true } } as const]
        : []),
      ...(getsLines ? rowFitActions(own, [{ start: position, end: position }]) : []),
    ]
  }

  function commit(): boolean {
    returnHome()
    return enter()
  }

  function enter(): boolean {
    const { value: position } = cell
    if (!position) return false
    if (text.value !== original) {
      const at = { sheet: homeId.value, ...position }
      const typed = balanced(text.value)
      // Somebody else may have changed the same text meanwhile.
      const entry = mergedEntry(original, typed, entries.current(at) ?? original) ?? typed
      let result: TransactionResult | undefined
      entries.write(at, entry, { enter: () => (result = workbook.apply(commitActions(position, entry))) !== undefined })
      const rule = home.value && ruleAt(home.value, position)
      const title = rule?.errorTitle
      const about = { cell: position, ...(title ? { title } : {}) }
      if (!result && !rule && !entry.startsWith('=') && !entries.isFree(at)) {
        // Nothing but others keeps it out, and it follows when they pause: whoever types on at once would replace it here.
        entries.keep([{ place: at, from: original, to: entry }])
        workbook.message.value = ''
      } else if (!result) {
        notice.value = { ...about, text: workbook.message.value }
        // Another value is typed anew; a formula is mended where it stands.
        if (entry.startsWith('=')) setText(text.value, caret.value)
        else void nextTick(() => inputs.get(place.value)?.select())
        return false
      }
      const warning = result?.effects[0]?.result?.inputWarning as { style: string; message: string } | undefined
      // The selection moves on first.
      if (warning) {
        const text = workbook.describe(new Error(warning.message))
        void nextTick(() => (notice.value = { ...about, text, isEntered: true }))
      }
    }
    close()
    return true
  }

  function commitSoFar() {
    const { value: position } = cell
    const { value: where } = place
    const { value: typed } = text
    const { value: wasEntering } = isEntering
    const at = inputs.get(where)?.selectionEnd ?? caret.value
    if (!position || !commit() || !start(position, typed, where)) return
    original = typed
    isEntering.value = wasEntering
    isReplaced = false
    setText(typed, at)
  }

  /** What is typed for one cell, put into others. Formulas of one look differ in their references only. */
  function contentsFor(typed: string, from: CellPosition): (position: CellPosition, record: CellRecord) => CellInput {
    const keepsLook = !isReplaced
    if (!typed.startsWith('=')) return (position, record) => contentIn(position, record, typed, keepsLook)
    const textAt = movableFormula(typed)
    const byStyle = new Map<CellRecord['style'], { sample: CellInput; formulaAt?: typeof textAt }>()
    return (position, record) => {
      const { style } = record
      let known = byStyle.get(style)
      if (!known) {
        const sample = contentIn(position, record, typed, keepsLook)
        known = { sample, ...(sample.formula && { formulaAt: movableFormula(sample.formula) }) }
        byStyle.set(style, known)
      }
      const [rows, columns] = [position.row - from.row, position.column - from.column]
      const { sample, formulaAt } = known
      return formulaAt
        ? { ...sample, formula: formulaAt(rows, columns) }
        : contentIn(position, record, textAt(rows, columns), keepsLook)
    }
  }

  /** The text into every selected cell that no filter hides; references move along with it. */
  async function commitToSelection(): Promise<void> {
    returnHome()
    const { value: from } = cell
    if (!from) return
    const typed = balanced(text.value)
    const { value: where } = place
    const { id } = sheet.value
    const contentAt = contentsFor(typed, from)
    const { value: ranges } = selection.ranges
    // What is typed from now on is the next entry.
    close()
    const refusal = await workbook.attemptInSteps(({ signal }) => actionsFor(id, ranges, contentAt, signal))
    if (!refusal || cell.value || !start(from, typed, where)) return
    workbook.message.value = refusal
  }

  async function actionsFor(
    sheetId: string,
    ranges: readonly CellRange[],
    contentAt: ReturnType<typeof contentsFor>,
    signal: AbortSignal,
  ): Promise<readonly SpreadsheetAction[]> {
    const actions: SpreadsheetAction[] = []
    const { workbook: state } = snapshot.value
    const target = state.worksheets.find((one) => one.id === sheetId)
    if (!target) return actions
    const hidden = new Set(workbook.session.value?.view.getFilteredOutRows(sheetId))
    for (const { start: first, end } of ranges) {
      let { row } = first
      await workInSlices(() => {
        for (let column = first.column; column <= end.column && !hidden.has(row); column++) {
          const position = { row, column }
          const content = contentAt(position, cellForTyping(state, target, position))
          const address = formatCellAddress(position)
          actions.push({ type: 'cell.set', sheet: sheetId, address, cell: content, validateInput: true })
        }
        return ++row <= end.row
      }, signal)
    }
    return actions
  }

  function insertText(added: string) {
    const input = inputs.get(place.value)
    const from = input?.selectionStart ?? caret.value
    const to = input?.selectionEnd ?? from
    setText(text.value.slice(0, from) + added + text.value.slice(to), from + added.length)
  }

  function acceptSuggestion(index = activeSuggestion.value) {
    const { value: query } = functionQuery
    const entry = suggestions.value[index]
    if (!entry || !query) return
    const rest = text.value.slice(caret.value)
    const opening = rest.startsWith('(') ? '' : '('
    activeSuggestion.value = 0
    setText(text.value.slice(0, query.start) + entry.name + opening + rest, query.start + entry.name.length + 1)
  }

  function cycleReference(): boolean {
    const token = tokenizeFormula(text.value).findLast(
      ({ kind, start: first, end }) => kind === 'reference' && first <= caret.value && end >= caret.value,
    )
    if (!token || !text.value.startsWith('=')) return false
    const next = cycleReferenceAnchoring(token.text)
    setText(text.value.slice(0, token.start) + next + text.value.slice(token.end), token.start + next.length)
    return true
  }

  const slotAtCaret = () => (cell.value ? formulaPointingSlot(text.value, caret.value, pointed.value) : undefined)
  /** The same, or what is marked. */
  function slot() {
    const input = cell.value && !wantedCaret ? inputs.get(place.value) : undefined
    return input && input.selectionStart < input.selectionEnd
      ? formulaPointingSlot(text.value, input.selectionEnd, undefined, input.selectionStart)
      : slotAtCaret()
  }

  const point = (target: CellPosition, anchor = target) =>
    putReference(formatRangeAddress(rangeOf(anchor, target)), target, anchor)

  function pointAcross(axis: Axis, from: number, to: number) {
    const nameOf = (index: number) => (axis === 'row' ? String(index + 1) : columnIndexToName(index))
    const [first, last] = [Math.min(from, to), Math.max(from, to)]
    const cellOf = (index: number) => ({ row: 0, column: 0, [axis]: index })
    putReference(`${nameOf(first)}:${nameOf(last)}`, cellOf(to), cellOf(from))
  }

  /** A reference that begins at this place of the text goes from the one sheet to the other. */
  let through: { readonly start: number; readonly from: string; readonly to: string } | undefined

  function prefixAt(start: number): string {
    const { id, name } = sheet.value
    const ids = through?.start === start && through.from === id ? [id, through.to] : []
    const [first, last] = snapshot.value.workbook.worksheets.filter((one) => ids.includes(one.id))
    if (first && last) return sheetPrefixText(first.name, last.name)
    return isAway.value ? sheetPrefixText(name) : ''
  }

  function pointThrough(sheetId: string): boolean {
    const free = slot()
    if (!free) return false
    through = { start: free.start, from: sheet.value.id, to: sheetId }
    const { value: present } = pointed
    const address = text.value.slice(free.start, free.end)
    if (present) putReference(address.slice(address.lastIndexOf('!') + 1), present.cell, present.anchor)
    else setText(text.value, free.start, free.end)
    return true
  }

  function putReference(address: string, target: CellPosition, anchor: CellPosition) {
    const { value } = text
    const free = slot()
    if (!free) return
    const prefix = prefixAt(free.start)
    const reference = prefix + address
    const end = free.start + reference.length
    setText(value.slice(0, free.start) + reference + value.slice(free.end), end)
    pointed.value = { start: free.start, end, anchor, cell: target }
  }

  const neighbour = ({ row, column }: CellPosition, [down, right]: readonly [number, number]): CellPosition => {
    const { rows, columns } = view.geometry.value
    return { row: stepFrom(rows, row, down), column: stepFrom(columns, column, right) }
  }

  /** Completes a text that one entry of the column begins with. */
  /** How many characters at the end were offered, not typed. */
  let completed = 0

  function completeFromColumn() {
    const { value: position } = cell
    const typed = text.value
    if (!position || !isEntering.value || caret.value !== typed.length || !/^[^\s=+\-\d]/.test(typed)) return
    const found = new Map<string, string>()
    for (const step of [-1, 1]) {
      const last = position.row + step * MOST_NEIGHBOURS
      for (let row = position.row + step; row >= 0 && row !== last; row += step) {
        const value = plainCellValue(recordAt({ row, column: position.column }))
        if (value === null || value === '') break
        if (typeof value === 'string' && value.toLowerCase().startsWith(typed.toLowerCase())) {
          found.set(value.toLowerCase(), value)
        }
      }
    }
    const [only] = found.values()
    if (found.size !== 1 || only!.length <= typed.length) return
    setText(typed + only!.slice(typed.length), typed.length, only!.length)
    completed = only!.length - typed.length
  }

  function onKeydown(event: KeyboardEvent) {
    const { value: position } = cell
    if (!position || event.isComposing || event.keyCode === 229) return
    const { key, shiftKey, altKey } = event
    const isCommand = event.ctrlKey || event.metaKey
    const arrow = arrowStep(key)
    // The last key may still be down, whose end tells where it took the caret.
    if (!wantedCaret) trackCaret()
    const take = () => {
      event.preventDefault()
      event.stopPropagation()
    }
    if (key === 'Enter' && altKey) {
      take()
      insertText('\n')
    } else if (key === 'Escape') {
      take()
      cancel()
    } else if (suggestions.value.length && (key === 'ArrowDown' || key === 'ArrowUp')) {
      take()
      const { length } = suggestions.value
      activeSuggestion.value = (activeSuggestion.value + (key === 'ArrowDown' ? 1 : -1) + length) % length
    } else if (suggestions.value.length && key === 'Tab') {
      take()
      acceptSuggestion()
    } else if (key === 'F4') {
      if (cycleReference()) take()
    } else if (key === 'F2') {
      take()
      isEntering.value = !isEntering.value
    } else if (key === 'Enter' && isCommand) {
      take()
      // With Shift it is one formula, which fills as many cells as it needs by itself.
      if (shiftKey && text.value.startsWith('=')) commit()
      else void commitToSelection()
    } else if (key === 'Enter' || key === 'Tab') {
      take()
      if (commit()) selection.advance(key, shiftKey)
    } else if (arrow && isEntering.value && !altKey && (!isCommand || slotAtCaret())) {
      if (slotAtCaret()) {
        take()
        const from = pointed.value?.cell ?? position
        const target = isCommand
          ? findDataEdge(sheet.value, view.geometry.value, from, ...arrow)
          : neighbour(from, arrow)
        point(target, shiftKey ? pointed.value?.anchor : undefined)
        view.reveal(target)
      } else if (!shiftKey) {
        take()
        if (!commit()) return
        const target = neighbour(position, arrow)
        selection.moveTo(target)
        view.reveal(target)
      }
    }
  }

  function markedPart(): readonly [number, number] | undefined {
    const input = inputs.get(place.value)
    if (!cell.value || !input || text.value.startsWith('=')) return undefined
    const { selectionStart: from, selectionEnd: to } = input
    return from < to && to - from < text.value.length ? [from, to] : undefined
  }

  function formatMarkedPart(font: CellFont, own: CellFont): boolean {
    const { value: position } = cell
    const part = markedPart()
    if (!position || !part) return false
    const { value: typed } = text
    if (!commit()) return true
    const record = recordAt(position)
    // Numbers have no parts.
    if (plainCellValue(record) !== typed) return false
    const runs = record.richText?.length ? record.richText : [{ text: typed }]
    // A second time takes it away.
    const isThere = sliceRuns(runs, ...part).every((run) => {
      const look = { ...own, ...run.font }
      return isEqual({ ...look, ...font }, look)
    })
    const change = Object.entries(font).map(([name, value]) => [name, isThere && value === true ? false : value])
    const changed = withWholeFonts(formatRuns(runs, ...part, Object.fromEntries(change)), own)
    const target = { sheet: homeId.value, address: formatCellAddress(position) }
    workbook.apply([{ type: 'cell.richText.set', ...target, runs: changed }])
    return true
  }

  /** An input method types a wide one. */
  function takeWideEqualSign() {
    const { value: position } = cell
    const input = inputs.get(place.value)
    if (!position || !input || !text.value.startsWith('＝')) return
    if (recordAt(position).style?.numberFormat?.trim() === '@') return
    setText(`=${text.value.slice(1)}`, input.selectionStart, input.selectionEnd)
  }

  function trackCaret() {
    const input = inputs.get(place.value)
    if (!input || !cell.value) return
    caret.value = input.selectionEnd
    if (pointed.value && pointed.value.end !== caret.value) pointed.value = undefined
    activeSuggestion.value = Math.max(0, Math.min(activeSuggestion.value, suggestions.value.length - 1))
  }

  function takeUpBar(): boolean {
    const input = inputs.get('bar')
    if (!input || !workbook.isEditable.value) return false
    const { selectionStart: from, selectionEnd: to } = input
    const { writable } = session.value!.view.getCellEditability(sheet.value.id, selection.activeAddress.value)
    if (!writable || !start(undefined, undefined, 'bar')) return false
    setText(text.value, from, to)
    return true
  }

  function endMarking(where: EditingPlace) {
    const input = inputs.get(where)
    const isMarked = input?.value.startsWith('=') && input.selectionStart < input.selectionEnd
    if (!cell.value && where === 'bar' && isMarked) takeUpBar()
    trackCaret()
  }

  return {
    cell,
    typedCell: () => (cell.value && text.value !== original ? { sheet: homeId.value, ...cell.value } : undefined),
    isAway,
    place,
    text,
    shownText,
    suggestions,
    activeSuggestion,
    query: computed(() => functionQuery.value?.query ?? ''),
    argumentTip,
    references,
    setInput(where, element) {
      if (element) inputs.set(where, element)
      else inputs.delete(where)
    },
    focus,
    start,
    commit,
    commitSoFar,
    cancel,
    notice,
    pendingActions() {
      const { value: position } = cell
      if (!position || text.value === original) return []
      const content = contentOf(position, balanced(text.value))
      return [{ type: 'cell.set', sheet: homeId.value, address: formatCellAddress(position), cell: content }]
    },
    endComposition: takeWideEqualSign,
    input(where, isComposing) {
      const input = inputs.get(where)!
      if (!cell.value && where === 'cell' && ports.isObjectSelected?.()) {
        input.value = ''
        return
      }
      const isAdding = input.value.length > text.value.length - completed
      completed = 0
      if (!cell.value && !start(undefined, input.value, where)) {
        input.value = where === 'bar' ? shownText.value : ''
        return
      }
      place.value = where
      text.value = input.value
      caret.value = input.selectionEnd
      wantedCaret = undefined
      pointed.value = undefined
      isDismissed.value = false
      activeSuggestion.value = 0
      // An input method still changes its word, and would begin behind what was put in.
      if (isComposing) return
      if (isAdding) completeFromColumn()
      takeWideEqualSign()
    },
    trackCaret,
    takeUpBar,
    endMarking,
    onKeydown,
    acceptSuggestion,
    canPoint: () => slot() !== undefined,
    point,
    pointAcross,
    pointThrough,
    pointed,
    insertText,
    hasMarkedPart: () => markedPart() !== undefined,
    formatMarkedPart,
  }
}

/** As far as a page can tell: a field that takes letters has the focus. */
function isKeyboardUp(): boolean {
  const { activeElement: field } = document
  const takesText = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
  return takesText ? !field.readOnly && field.inputMode !== 'none' : !!(field as HTMLElement | null)?.isContentEditable
}

/** Closes the parentheses that were left open, as everybody expects after =SUM(A1:A3. */
function balanced(text: string): string {
  if (!text.startsWith('=')) return text
  const tokens = tokenizeFormula(withPlainSigns(text))
  const isOpenString = tokens.some(({ kind, text: part }) => kind === 'string' && !/^"(?:[^"]|"")*"$/.test(part))
  const count = (wanted: string) => tokens.filter(({ kind }) => kind === wanted).length
  return isOpenString ? text : text + ')'.repeat(Math.max(0, count('open') - count('close')))
}
