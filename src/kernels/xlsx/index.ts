import type { WorkbookSelection, WorkbookState } from '@/spreadsheet/session/model'
import { defineKernel, KernelFailure } from '@/kernels/frame'
import { type ApplyRequest, OpenWorkbook } from './open-workbook'
import type { Clock } from './store'

/** Replies that may tell of changed sheets in parts. */
interface ReplyOptions {
  readonly patches?: boolean
}

/** The time that the host gives; members that it leaves out follow from the others. */
interface ClockRequest {
  readonly now?: number
  readonly localNow?: number
  readonly randomSeed?: number
}

export const createKernel = defineKernel(() => {
  let current: OpenWorkbook | undefined
  let clock: Clock = clockOf({ now: Date.now() })

  /** Adopts the time of a request. */
  const setClock = (request: ClockRequest): Clock => {
    clock = clockOf(request, clock)
    if (current) current.workbook.clock = clock
    return clock
  }

  const open = (): OpenWorkbook => {
    if (!current) throw new KernelFailure('Error', 'No workbook is open')
    return current
  }

  return {
    open(bytes) {
      current = OpenWorkbook.open(bytes, clock)
      return current.introduce()
    },
    save: () => open().save(),
    requests: {
      clock(request: ClockRequest) {
        setClock(request)
      },
      openModel({ workbook, ...request }: ClockRequest & { workbook: WorkbookState }) {
        current = OpenWorkbook.create(workbook, setClock(request))
        return current.introduce()
      },
      state: ({ patches }: ReplyOptions) => open().reply(patches),
      select({ selection, patches }: ReplyOptions & { selection: WorkbookSelection }) {
        open().select(selection)
        return open().reply(patches)
      },
      apply: (request: ApplyRequest) => open().apply(request),
      undo({ patches }: ReplyOptions) {
        open().undo()
        return open().reply(patches)
      },
      redo({ patches }: ReplyOptions) {
        open().redo()
        return open().reply(patches)
      },
    },
  }
})

/** Without a local time the time zone of the host, or of the clock before, holds. */
function clockOf({ now, localNow, randomSeed }: ClockRequest, before?: Clock): Clock {
  const time = now ?? before?.now ?? 0
  const shift = before ? before.localNow - before.now : -new Date(time).getTimezoneOffset() * 60_000
  return { now: time, localNow: localNow ?? time + shift, randomSeed: randomSeed ?? before?.randomSeed ?? time }
}
