import type { ComputedRef, ShallowRef } from 'vue'
import { type CollaborationAdapter, type ParticipantPresence } from '@/core/collaboration'
import { resolveDocumentSource } from '@/core/host'
import { type DocumentFrameState, useSharedDocument } from '@/ui/document'
import type { PresenceParticipant } from '@/ui/tools'
import type { WorkbookCoauthoringOptions, WorkbookCoauthoringSession, WorkbookTransaction } from '../collaboration'
import { openWorkbookSession } from '../session'
import { type GridParticipant, sheetNumberOf } from './grid/presence'
import { type CellEntries, type OvertakenListener, useCellEntries } from './grid/typing/cell-entries'
import type { OpenableWorkbook, WorkbookBinding } from './workbook-binding'

export interface JoinOptions extends WorkbookCoauthoringOptions {
  /** The package that all participants begin with; the one that the editor shows unless given. */
  readonly source?: Blob | ArrayBuffer | Uint8Array
  /** What somebody else has exported, to be put over that package. */
  readonly state?: Uint8Array
  /** Where this person is at work, for others to see. Told at once, and whenever it changes. */
  readonly onSelection?: (place: GridParticipant['selection']) => void
}

export interface WorkbookCoauthoring {
  readonly participants: Readonly<ShallowRef<readonly GridParticipant[]>>
  readonly people: ComputedRef<readonly PresenceParticipant[]>
  /** This person, as the service knows them. */
  readonly own: Readonly<ShallowRef<ParticipantPresence | undefined>>
  isShared(): boolean
  /** What is typed into cells. */
  readonly entries: CellEntries
  join(adapter: CollaborationAdapter<WorkbookTransaction>, options?: JoinOptions): Promise<WorkbookCoauthoringSession>
  /** Where they are at work. */
  placeOf(participantId: string): { readonly sheetNumber: number; readonly range: string } | undefined
}

interface CoauthoringPorts {
  readonly workbook: WorkbookBinding
  readonly frame: () => DocumentFrameState
  readonly source: () => OpenableWorkbook | null | undefined
  /** What others have made of that source. */
  readonly state: () => Uint8Array | undefined
  readonly onRefused: (error: Error) => void
  readonly onOvertaken: OvertakenListener
  /** What others should see as this person's place. */
  readonly onPlace: (place: GridParticipant['selection']) => void
}

const isFile = (source: unknown): source is Blob | ArrayBuffer | Uint8Array =>
  source instanceof Blob || source instanceof ArrayBuffer || source instanceof Uint8Array

/** Shares the workbook that is open. It is opened anew, since shared ones calculate the same on every machine. */
export function useWorkbookCoauthoring(ports: CoauthoringPorts): WorkbookCoauthoring {
  const { workbook, frame, onRefused, onPlace } = ports
  const { session, participants, own, people, share, takeBack } = useSharedDocument<
    WorkbookCoauthoringSession,
    GridParticipant,
    NonNullable<GridParticipant['selection']>
  >({
    frame,
    onRefused,
    onPlace,
    place() {
      const { sheetId, range, ranges = [] } = workbook.snapshot.value.selection
      const sheet = workbook.snapshot.value.workbook.worksheets.find(({ id }) => id === sheetId)
      const number = sheet && sheetNumberOf(sheet)
      return number === undefined ? undefined : { sheetId: number, ranges, active: range }
    },
    hasComment: (id) =>
      workbook.snapshot.value.workbook.worksheets.some(({ threadedComments }) =>
        threadedComments.some((comment) => comment.id === id),
      ),
  })

  const entries = useCellEntries(workbook, () => session.value, ports.onOvertaken)

  return {
    participants,
    own,
    people,
    isShared: () => session.value !== undefined,
    entries,
    join: (adapter, { source: given, state = given ? undefined : ports.state(), ...options } = {}) =>
      share(options, async (heard) => {
        const source = await resolveDocumentSource(given ?? ports.source())
        if (!isFile(source)) throw new Error('Only a saved workbook can be shared')
        const { WorkbookCoauthoringSession: Session } = await import('../collaboration')
        const { kernelModuleUrl } = frame().props
        const shared = await openWorkbookSession(source, {
          collaboration: true,
          ...(state && { collaborationState: state }),
          ...(kernelModuleUrl !== undefined && { kernelModuleUrl }),
        })
        await workbook.open(shared)
        return new Session(shared, adapter, {
          ...heard,
          onCellsLost(address, text) {
            ports.onOvertaken(address, text, true)
            options.onCellsLost?.(address, text)
          },
          onRollback(transactionId, outcome) {
            takeBack(transactionId, outcome, entries)
            options.onRollback?.(transactionId, outcome)
          },
        })
      }),
    placeOf(participantId) {
      const { selection } = participants.value.find((one) => one.participantId === participantId) ?? {}
      const range = selection?.active ?? selection?.ranges?.[0]
      return selection && range !== undefined ? { sheetNumber: selection.sheetId, range } : undefined
    },
  }
}
