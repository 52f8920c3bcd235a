import type { CoauthoringClient } from '@/core/collaboration'
import { mergeTexts } from '@/text/differences'
import { type TypedTexts, useTypedTexts } from '@/ui/document'
import { actionScopes } from '../../../collaboration/action-scopes'
import {
  cellAt,
  type CellInput,
  type CellPosition,
  type CellRecord,
  cellStyleAt,
  type FollowCells,
  formatCellAddress,
  parseCellAddress,
  type SpreadsheetAction,
  type WorkbookState,
  type WorksheetState,
} from '../../../session'
import { cellFromText, editableText, parseCellInput } from '../../formula/cell-input'
import { isAmongCodes } from '../../formula/codes'
import { followFormula, followNames, sortedBy } from '../../formula/move-references'
import type { WorkbookBinding } from '../../workbook-binding'

export interface CellPlace {
  readonly sheet: string
  readonly row: number
  readonly column: number
}

interface EntryOptions {
  /** Enters the text otherwise than by setting the cell. False when that was refused. */
  readonly enter?: () => boolean
}

/** An entry had to wait, and somebody else has filled or deleted the cell meanwhile. */
export type OvertakenListener = (address: string, text: string, isDeleted?: boolean) => void

/** What is typed into cells, until the workbook has it. */
export interface CellEntries extends TypedTexts<CellPlace, EntryOptions> {
  /** The cell was deleted before its entry could get there. */
  tellLost(place: CellPlace, text: string): void
}

/** Where a cell stands after cells have moved, or its row was sorted. */
export function followCell(follow: FollowCells, { sheet, row, column }: CellPlace): CellPlace | undefined {
  const place = follow({ sheetId: sheet, range: formatCellAddress({ row, column }) }, { isSorted: true })
  return place && { sheet: place.sheetId, ...parseCellAddress(place.range) }
}

type Sharing = Pick<CoauthoringClient<object, unknown>, 'isPreparing' | 'tellRollbacks' | 'latestEdit' | 'holderOf'>

const isWords = (text: string) => typeof parseCellInput(text).value === 'string' && !text.startsWith("'")

/** Whether an entry has nothing of the one in whose place it was typed. */
function isNewEntry(from: string, text: string): boolean {
  if (text.includes(from) || from.includes(text)) return false
  const words = new Set(text.match(/[\p{L}\p{N}]+/gu))
  return !from.match(/[\p{L}\p{N}]+/gu)?.some((word) => words.has(word))
}

/** Two people may change one longer text; numbers and formulas only hold together as one of them has typed them. */
export const mergedEntry = (from: string, to: string, now: string): string | undefined => {
  if (now === from || now === to) return to
  if (![from, to, now].every(isWords)) return undefined
  return [to, now].every((text) => isNewEntry(from, text)) ? `${now} ${to}` : mergeTexts(from, to, now)
}

/** The cell as typing finds it: one without content looks like its row or column. */
export function cellForTyping(workbook: WorkbookState, sheet: WorksheetState, at: CellPosition): CellRecord {
  const style = cellStyleAt(workbook, sheet, at.row, at.column)
  return cellAt(sheet.cells, at.row, at.column) ?? (style ? { style } : {})
}

/** What typing a text into a cell writes. */
export function typedContent(
  { locale = {} }: WorkbookState,
  { cells }: WorksheetState,
  at: CellPosition,
  cell: CellRecord,
  text: string,
): CellInput {
  return cellFromText(cell, text, { locale, isAmongCodes: /^\s*\d/.test(text) && isAmongCodes(cells, at, cell) })
}

export function useCellEntries(
  workbook: WorkbookBinding,
  sharing: () => Sharing | undefined,
  onOvertaken: OvertakenListener,
): CellEntries {
  const sheetOf = ({ sheet }: CellPlace) => workbook.snapshot.value.workbook.worksheets.find(({ id }) => id === sheet)
  const setting = (place: CellPlace, text: string): SpreadsheetAction => {
    const { workbook: state } = workbook.snapshot.value
    const sheet = sheetOf(place)
    return {
      type: 'cell.set',
      sheet: place.sheet,
      address: formatCellAddress(place),
      cell: sheet ? typedContent(state, sheet, place, cellForTyping(state, sheet, place), text) : {},
      validateInput: true,
    }
  }

  const tellLost = (place: CellPlace, text: string) => onOvertaken(formatCellAddress(place), text, true)

  const typed = useTypedTexts<CellPlace, EntryOptions>({
    sharing,
    isTaken: (place) => sharing()?.holderOf(actionScopes([setting(place, '')])) !== undefined,
    textAt(place) {
      const sheet = sheetOf(place)
      const { locale } = workbook.snapshot.value.workbook
      return sheet && editableText(cellAt(sheet.cells, place.row, place.column) ?? {}, locale)
    },
    put(place, text, { enter = () => workbook.apply([setting(place, text)]) !== undefined } = {}) {
      const before = sharing()?.latestEdit
      if (!enter()) return undefined
      const latest = sharing()?.latestEdit
      return latest === before ? '' : latest
    },
    merge({ place, from, to }, now) {
      const text = mergedEntry(from, to, now)
      if (text === undefined) onOvertaken(formatCellAddress(place), to)
      return text
    },
    onGone: ({ place, to }) => tellLost(place, to),
  })
  workbook.onCellsMoved((follow) => {
    const sheets = workbook.snapshot.value.workbook.worksheets
    typed.relocate(
      (one) => followCell(follow, one),
      // Formulas stay with the cells that they name.
      (text, from, to) => {
        const rows = sortedBy(follow, { sheetId: from.sheet, range: formatCellAddress(from) })
        return followFormula(text, follow, { from: from.sheet, to: to.sheet, sheets, rows }).text
      },
    )
  })
  workbook.onChange((before) => {
    const follow = followNames(before, workbook.snapshot.value.workbook)
    if (!follow) return
    typed.relocate(
      (one) => one,
      (text) => follow(text).text,
    )
  })
  return Object.assign(typed, { tellLost })
}
