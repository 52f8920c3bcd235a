import type { WorkbookState } from '../session'
import { readReferenceTarget } from './formula/tokens'

/** A place in a workbook as callers name it: "Sheet1!B2:C3", or its parts. */
export type WorkbookLocator =
  | string
  | {
      /** A sheet's id, or its name. */
      readonly sheet?: string
      readonly range?: string
      readonly address?: string
    }

/** Nothing when the workbook has no such place. Without a sheet the active one is meant. */
export function resolveLocator(
  locator: WorkbookLocator | undefined,
  { worksheets }: Pick<WorkbookState, 'worksheets'>,
): { readonly sheetId?: string; readonly range: string } | undefined {
  const { sheet, range, address } = typeof locator === 'string' ? { range: locator } : { ...locator }
  const target = readReferenceTarget(range ?? address ?? (sheet === undefined ? '' : 'A1'))
  if (!target) return undefined
  const name = (sheet ?? target.sheet)?.toLowerCase()
  if (name === undefined) return { range: target.range }
  const found = worksheets.find((one) => one.id.toLowerCase() === name || one.name.toLowerCase() === name)
  return found && { sheetId: found.id, range: target.range }
}
