/*
 * Gives the protection check its view of a workbook, once from the live store and once from a
 * plain record. Both look a sheet up by reference and return an object whose `isUnlocked` does its
 * work only when asked, taking the whole sheet if no area is given. The live view also weighs row
 * and column formats for blank cells, whereas the record view counts the cells that it is given.
 */
import { cellAt, cellsIn, isLockedAt, type WorkbookState } from '@/spreadsheet/session/model'
import { bandStyle } from '../actions/cell-input'
import { findSheet } from '../actions/context'
import { parseArea } from '../package/references'
import type { StyleRecords } from '../records/style-records'
import { type Area, contains, PAGE_ROWS, type Sheet, WHOLE_SHEET, type Workbook } from '../store'
import { isLockedStyle, type ProtectedWorkbook } from './check-action'

/** The live workbook, as the check of protection looks at it. */
export function protectedWorkbook(workbook: Workbook, looks: StyleRecords): ProtectedWorkbook {
  // Style numbers are one higher than their record, and 0 means no style of its own: 3 reads
  // record 2, while 0 falls back to record 0.
  const isLocked = (style: number) => isLockedStyle(looks.full(style ? style - 1 : 0))
  const isUnlocked = (sheet: Sheet, area: Area): boolean => {
    const open = (sheet.settings.openAreas ?? []).flatMap((text) => parseArea(text) ?? [])
    // Areas are rectangles, so one that holds both opposite corners holds everything between them.
    // Several open areas that cover the range only jointly are handled cell by cell below.
    if (open.some((one) => contains(one, area.top, area.left) && contains(one, area.bottom, area.right))) return true
    const isOpen = (row: number, column: number) => open.some((one) => contains(one, row, column))
    const size = (area.bottom - area.top + 1) * (area.right - area.left + 1)
    let unlocked = 0
    let locked = false
    sheet.cells.forEachIn(area, (row, column) => {
      if (isLocked(sheet.cells.style(row, column)) && !isOpen(row, column)) locked = true
      else unlocked++
    })
    // If every cell of the area was counted as unlocked, no blank ones are left to look at: B2:C3
    // is settled once four are counted.
    if (locked || unlocked === size) return !locked
    // Cells without a record look like their row, else like their column.
    const lockedRows: number[] = []
    // Stopping at the stored blocks keeps a check of the whole sheet from walking through every
    // possible row.
    for (let row = area.top; row <= Math.min(area.bottom, sheet.cells.blocks.length * PAGE_ROWS); row++) {
      const { style } = workbook.rowFormats.get(sheet.cells.rowFormat(row))
      if (style !== undefined && isLocked(style)) lockedRows.push(row)
    }
    for (let column = area.left; column <= area.right; column++) {
      // A blank cell that its row or column format locks and that no open area frees.
      const isKept = (row: number) =>
        !sheet.cells.isPopulated(row, column) &&
        isLocked(bandStyle({ workbook }, sheet, row, column)) &&
        !isOpen(row, column)
      // Locked rows are tried before the column's format, because a row can lock a blank cell in a
      // column that is itself unlocked.
      if (lockedRows.some(isKept)) return false
      const format = sheet.columns.find(({ first, last }) => column >= first && column <= last)
      if (!isLocked(format?.style ?? 0)) continue
      // Under a locked column every row counts, formatted or not; the loop ends at the first blank
      // cell that stays locked.
      for (let row = area.top; row <= area.bottom; row++) if (isKept(row)) return false
    }
    return true
  }
  return {
    ...(workbook.content.protection ? { protection: workbook.content.protection } : {}),
    ...(workbook.content.solverModels ? { solverModels: workbook.content.solverModels } : {}),
    sheets: workbook.content.sheets,
    sheet(reference) {
      const sheet = findSheet(workbook, reference)
      return (
        sheet && {
          name: sheet.name,
          ...(sheet.settings.protection ? { protection: sheet.settings.protection } : {}),
          ...(sheet.settings.scenarios ? { scenarios: sheet.settings.scenarios } : {}),
          isUnlocked: (area = WHOLE_SHEET) => isUnlocked(sheet, area),
        }
      )
    },
  }
}

/** A record that a caller sends; it may be cut down to names, protection and the cells' styles. */
export function protectedRecord(state: WorkbookState): ProtectedWorkbook {
  return {
    ...(state.protection ? { protection: state.protection } : {}),
    ...(state.solverModels ? { solverModels: state.solverModels } : {}),
    sheets: state.worksheets,
    sheet(reference) {
      // A number is a position in `worksheets`; text is an id, or a name regardless of case.
      const sheet =
        typeof reference === 'number'
          ? state.worksheets[reference]
          : state.worksheets.find(({ id, name }) => id === reference || name.toLowerCase() === reference.toLowerCase())
      return (
        sheet && {
          name: sheet.name,
          ...(sheet.protection ? { protection: sheet.protection } : {}),
          ...(sheet.scenarios ? { scenarios: sheet.scenarios } : {}),
          isUnlocked(area = WHOLE_SHEET) {
            const size = (area.bottom - area.top + 1) * (area.right - area.left + 1)
            const range = { start: { row: area.top, column: area.left }, end: { row: area.bottom, column: area.right } }
            // A single cell may be missing from the record: it is then judged without a style of
            // its own.
            if (size === 1) return !isLockedAt(sheet, cellAt(sheet.cells, area.top, area.left)?.style, range.start)
            let unlocked = 0
            for (const { cell, ...place } of cellsIn(sheet.cells, range)) {
              if (isLockedAt(sheet, cell.style, place)) return false
              unlocked++
            }
            // Cells that the record doesn't list leave the count short, so the area counts as
            // locked: three unlocked cells listed in B2:C3 are not the four needed.
            return unlocked === size
          },
        }
      )
    },
  }
}
