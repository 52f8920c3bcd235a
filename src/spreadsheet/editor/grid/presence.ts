import { presenceColor } from '@/ui/tools'
import { type CellRange, parseRangeAddress, type WorkbookState, type WorksheetState } from '../../session'
import { expandForMerges } from './sheet-areas'

/** Somebody who works on the same workbook, as the host reports it. */
export interface GridParticipant {
  readonly participantId: string
  readonly displayName?: string
  readonly color?: string
  readonly selection?: {
    /** The number of the sheet in its file. */
    readonly sheetId: number
    readonly ranges?: readonly string[]
    /** The area with the active cell. */
    readonly active?: string
  }
}

export interface PresenceRange {
  readonly id: string
  readonly name: string
  readonly color: string
  readonly range: CellRange
  /** It shows the name. */
  readonly isActive: boolean
}

/** The number of a sheet in its file. */
export function sheetNumberOf({ id, sourceSheetId }: WorksheetState): number | undefined {
  const number = Number(sourceSheetId ?? /^sheet-(\d+)$/.exec(id)?.[1])
  return Number.isFinite(number) ? number : undefined
}

function readRange(address: string): CellRange | undefined {
  try {
    return parseRangeAddress(address)
  } catch {
    // What a peer sends may be from a newer program.
    return undefined
  }
}

/** What the others have selected on a sheet. */
export function participantPresence(
  participants: readonly GridParticipant[],
  sheet: WorksheetState,
): readonly PresenceRange[] {
  const number = sheetNumberOf(sheet)
  return participants.flatMap(({ participantId, displayName, color, selection }) => {
    if (!selection || number === undefined || selection.sheetId !== number) return []
    const { ranges = [], active } = selection
    return [...ranges, ...(active ? [active] : [])].flatMap((address, index) => {
      const range = readRange(address)
      if (!range) return []
      return {
        id: `${participantId}-${index}`,
        name: displayName || participantId,
        color: presenceColor({ participantId, color }),
        range: expandForMerges(sheet, range),
        isActive: index === ranges.length,
      }
    })
  })
}

/** The same for those whom the workbook itself names. */
export function remotePresence({ collaboration }: WorkbookState, sheet: WorksheetState): readonly PresenceRange[] {
  return (collaboration?.presence ?? []).flatMap(({ participantId, sheetId, status, range, ranges }) => {
    const participant = collaboration!.participants.find(({ id }) => id === participantId)
    if (!participant || sheetId !== sheet.id || status === 'offline') return []
    return (ranges?.length ? ranges : [range]).flatMap((address, index) => {
      const area = readRange(address)
      if (!area) return []
      const { name, color } = participant
      return { id: `${participantId}-${index}`, name, color: color || '#C239B3', range: area, isActive: index === 0 }
    })
  })
}
