import { type ShallowRef, shallowRef } from 'vue'
import {
  aiError,
  type AiReadIndicator,
  createAiReadActivity,
  findAiResultLocator,
  hasAiReadCommand,
  personDecidingConflict,
  personWritingConflict,
} from '@/core/ai'
import { useEditorI18n } from '@/ui/base'
import type { DocumentProps } from './document-props'
import { documentTexts } from './texts'
import { unlessSomebodyTypes } from './undisturbed-typing'

interface AiInterface {
  executeCommands: (...values: never[]) => unknown
  getCommandManifest(): { readonly commands: Parameters<typeof hasAiReadCommand>[1] }
}

/** What people see of connected applications that work on their document. */
export interface ApplicationReads {
  /** For the status bar: shown while one reads, and shortly after. */
  readonly reading: Readonly<ShallowRef<AiReadIndicator | undefined>>
  /** Watches an interface. With `aiAutoScroll`, `follow` shows what was read: the place that an answer names, or the last question. */
  showReads<Api extends AiInterface>(api: Api, follow: (place: never, highlights: never) => void): Api
}

/** Whether a command deletes one of some comments. */
function deletesComment(command: unknown, ids: readonly string[]): boolean {
  const { type } = (command ?? {}) as { readonly type?: unknown }
  if (type === 'comment.deleteAll') return ids.length > 0
  return type === 'comment.delete' && Object.values(command as object).some((value) => ids.includes(value as string))
}

/**
 * Nobody but people changes the document while `isUndecided`: they may still put their unsaved work in its place. The
 * comments that they are answering or changing stay, or what they type next would go into the document.
 */
export function useApplicationReads(
  props: Readonly<Pick<DocumentProps, 'aiAutoScroll'>>,
  isUndecided: () => boolean,
  answered: () => readonly string[] = () => [],
): ApplicationReads {
  const i18n = useEditorI18n(documentTexts)
  const reading = shallowRef<AiReadIndicator>()
  const activity = createAiReadActivity({
    label: (state) => i18n.value.t(`document.ai.${state}`),
    onChange: (indicator) => (reading.value = indicator),
  })
  /** What applications know was read before people decided: the revisions of what these restored may be the same. */
  let isReadBefore = false
  return {
    reading,
    showReads(api, follow) {
      const show = unlessSomebodyTypes(follow)
      const execute = api.executeCommands.bind(api) as (...values: unknown[]) => unknown
      // Only once somebody asks: listing all commands is work, and it would be done while the document opens.
      let known: ReturnType<AiInterface['getCommandManifest']>['commands'] | undefined
      const executeCommands = async (input: unknown, ...options: unknown[]) => {
        const commands = (known ??= api.getCommandManifest().commands)
        const asked = [input].flat()
        const reads = asked.filter((one) => hasAiReadCommand(one, commands))
        if (reads.length === 0 && (isUndecided() || isReadBefore)) throw personDecidingConflict(aiError, !isUndecided())
        if (asked.some((one) => deletesComment(one, answered()))) throw personWritingConflict(aiError, { isOpen: true })
        if (reads.length > 0) isReadBefore = isUndecided()
        // People go on where they are while an application writes.
        const showRead = (answer: unknown) => {
          const { locator = reads.at(-1), highlights } = findAiResultLocator(answer) ?? {}
          if (props.aiAutoScroll && locator) show(locator as never, highlights as never)
        }
        return activity.run(reads.length > 0, () => execute(input, ...options), showRead)
      }
      return Object.assign(api, { executeCommands })
    },
  }
}
