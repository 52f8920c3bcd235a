import type { WorkbookSelection } from '@/spreadsheet/session/model'
import { defineKernel, KernelFailure } from '@/kernels/frame'
import { type ApplyRequest, OpenWorkbook } from './open-workbook'

/** Replies that may tell of changed sheets in parts. */
interface ReplyOptions {
  readonly patches?: boolean
}

export const createKernel = defineKernel(() => {
  let current: OpenWorkbook | undefined

  const open = (): OpenWorkbook => {
    if (!current) throw new KernelFailure('Error', 'No workbook is open')
    return current
  }

  return {
    open(bytes) {
      current = OpenWorkbook.open(bytes)
      return current.introduce()
    },
    save: () => open().save(),
    requests: {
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
