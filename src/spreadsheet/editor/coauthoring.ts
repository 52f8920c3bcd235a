import { computed, type ComputedRef, onBeforeUnmount, shallowRef, watch } from 'vue'
import type { CollaborationAdapter, ParticipantPresence } from '@/core/collaboration'
import { resolveDocumentSource } from '@/core/host'
import { until } from '@/ui/base'
import type { PresenceParticipant } from '@/ui/tools'
import type { WorkbookCoauthoringOptions, WorkbookCoauthoringSession, WorkbookTransaction } from '../collaboration'
import { openWorkbookSession, type WorkbookSelection } from '../session'
import { type GridParticipant, sheetNumberOf } from './grid/presence'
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
  readonly participants: ComputedRef<readonly GridParticipant[]>
  readonly people: ComputedRef<readonly PresenceParticipant[]>
  join(adapter: CollaborationAdapter<WorkbookTransaction>, options?: JoinOptions): Promise<WorkbookCoauthoringSession>
  /** Where they are at work. */
  placeOf(participantId: string): { readonly sheetNumber: number; readonly range: string } | undefined
}

interface CoauthoringPorts {
  readonly workbook: WorkbookBinding
  readonly source: () => OpenableWorkbook | null | undefined
  /** What others have made of that source. */
  readonly state: () => Uint8Array | undefined
  readonly kernelModuleUrl: () => string | undefined
  readonly isDirty: () => boolean
  readonly onRefused: (error: Error) => void
  readonly onError: (error: Error) => void
  /** The service has stored all that the document has. */
  readonly onStored: () => void
  /** What others should see as this person's place. */
  readonly onPlace: (place: GridParticipant['selection']) => void
}

const isFile = (source: unknown): source is Blob | ArrayBuffer | Uint8Array =>
  source instanceof Blob || source instanceof ArrayBuffer || source instanceof Uint8Array

/** Shares the workbook that is open. It is opened anew, since shared ones calculate the same on every machine. */
export function useWorkbookCoauthoring(ports: CoauthoringPorts): WorkbookCoauthoring {
  const { workbook } = ports
  const others = shallowRef<readonly ParticipantPresence[]>([])
  const session = shallowRef<WorkbookCoauthoringSession>()

  let onSelection: JoinOptions['onSelection']
  let placeNow: GridParticipant['selection']
  async function join(adapter: CollaborationAdapter<WorkbookTransaction>, options: JoinOptions = {}) {
    if (session.value && !session.value.ended) throw new Error('This editor is already co-authoring')
    await until(() => !workbook.loading.value)
    const { source: given = ports.source(), state = options.source ? undefined : ports.state(), ...rest } = options
    const source = await resolveDocumentSource(given)
    if (!isFile(source)) throw new Error('Only a saved workbook can be shared')
    if (ports.isDirty()) throw new Error('Save the changes of the workbook before it is shared')
    const { WorkbookCoauthoringSession: Session } = await import('../collaboration')
    const kernelModuleUrl = ports.kernelModuleUrl()
    const shared = await openWorkbookSession(source, {
      collaboration: true,
      ...(state && { collaborationState: state }),
      ...(kernelModuleUrl !== undefined && { kernelModuleUrl }),
    })
    await workbook.open(shared)
    const joined = new Session(shared, adapter, {
      ...rest,
      onRefused(error) {
        ports.onRefused(error)
        rest.onRefused?.(error)
      },
      onStored() {
        ports.onStored()
        rest.onStored?.()
      },
      onError(error, message) {
        ports.onError(error instanceof Error ? error : new Error(String(error)))
        rest.onError?.(error, message)
      },
      onEnded(reason) {
        if (session.value === joined) {
          session.value = undefined
          others.value = []
          onSelection = undefined
        }
        rest.onEnded?.(reason)
      },
    })
    session.value = joined
    onSelection = rest.onSelection
    onSelection?.(placeNow)
    joined.subscribeParticipants((participants) => (others.value = participants))
    return joined
  }

  let last = ''
  function publish({ sheetId, range, ranges }: WorkbookSelection) {
    const sheet = workbook.snapshot.value.workbook.worksheets.find(({ id }) => id === sheetId)
    const number = sheet && sheetNumberOf(sheet)
    const place = number === undefined ? undefined : { sheetId: number, ranges: ranges ?? [], active: range }
    const written = JSON.stringify(place) ?? ''
    if (written === last) return
    last = written
    placeNow = place
    ports.onPlace(place)
    onSelection?.(place)
  }
  watch(
    () => workbook.snapshot.value.selection,
    (selection) => publish(selection),
  )
  onBeforeUnmount(() => void session.value?.leave())

  const participants = computed(() => others.value as readonly GridParticipant[])
  return {
    participants,
    people: computed(() => others.value.map((one) => ({ ...one, displayName: one.displayName || one.participantId }))),
    join,
    placeOf(participantId) {
      const { selection } = participants.value.find((one) => one.participantId === participantId) ?? {}
      const range = selection?.active ?? selection?.ranges?.[0]
      return selection && range !== undefined ? { sheetNumber: selection.sheetId, range } : undefined
    },
  }
}
