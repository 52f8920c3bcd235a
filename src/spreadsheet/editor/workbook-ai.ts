import { type Ref, ref, shallowRef, type ShallowRef } from 'vue'
import {
  type AiReadIndicator,
  type AiReadState,
  createAiReadActivity,
  findAiResultLocator,
  hasAiReadCommand,
} from '@/core/ai'
import { createSpreadsheetAi, parseRangeAddress, type SpreadsheetAi, type SpreadsheetAiOptions } from '../session'
import type { GridSelection } from './grid/grid-selection'
import type { GridView } from './grid/grid-view'
import type { WorkbookBinding } from './workbook-binding'

interface CellPlace {
  readonly sheetId?: string
  readonly sheet?: string
  readonly range?: string
  readonly address?: string
}

export interface WorkbookAi {
  readonly api: Readonly<ShallowRef<SpreadsheetAi | undefined>>
  /** For the status bar, from the first time that an application reads. */
  readonly reading: Readonly<Ref<AiReadIndicator | undefined>>
  /** For the workbook that was just opened. */
  open(options: Omit<SpreadsheetAiOptions, 'isReadOnly' | 'reveal'>): void
  close(): void
}

/** The commands by which connected applications work on the open workbook. */
export function useWorkbookAi(
  workbook: WorkbookBinding,
  selection: () => GridSelection,
  view: () => GridView,
  options: {
    readonly describeRead: (state: AiReadState) => string
    /** Whether people are shown what is read and written. */
    readonly isFollowing: () => boolean
  },
): WorkbookAi {
  const api = shallowRef<SpreadsheetAi>()
  const reading = ref<AiReadIndicator>()
  const activity = createAiReadActivity({
    label: options.describeRead,
    onChange: (indicator) => (reading.value = indicator),
  })

  function reveal({ sheetId, range, highlight }: Parameters<NonNullable<SpreadsheetAiOptions['reveal']>>[0]) {
    if (highlight || sheetId !== workbook.sheet.value.id) selection().focusRange(range, sheetId)
    else view().scrollTo(parseRangeAddress(range.replaceAll('$', '')).start)
  }

  function follow(answer: unknown, asked: readonly CellPlace[]) {
    if (!options.isFollowing()) return
    const place = (findAiResultLocator(answer)?.locator ?? asked.at(-1)) as CellPlace | undefined
    const range = place?.range ?? place?.address
    const sheet = workbook.session.value?.view.getWorksheet(place?.sheetId ?? place?.sheet)
    if (range && sheet) reveal({ sheetId: sheet.id, range, highlight: false })
  }

  return {
    api,
    reading,
    open(given) {
      api.value?.close()
      const made = createSpreadsheetAi(workbook.session.value!, {
        ...given,
        isReadOnly: () => !workbook.isEditable.value,
        reveal,
      })
      const execute = made.executeCommands.bind(made)
      const { commands: known } = made.getCommandManifest()
      made.executeCommands = async (input, executing) => {
        const asked = [input].flat() as readonly CellPlace[]
        const isRead = asked.some((one) => hasAiReadCommand(one, known))
        const answer = await activity.run(
          isRead,
          () => execute(input, executing),
          (result) => follow(result, asked),
        )
        if (!isRead) follow(undefined, asked)
        return answer
      }
      api.value = made
    },
    close: () => api.value?.close(),
  }
}
