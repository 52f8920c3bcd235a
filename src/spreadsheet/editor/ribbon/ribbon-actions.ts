import { computed } from 'vue'
import { failureText, useEditorI18n, type TextIn } from '@/ui/base'
import { isForbidden, type ProtectedFeature } from '../../session'
import { hasCells } from '../commands/conditions'
import { useWorkbookEditor } from '../editor-context'
import { ribbonTexts } from './texts'

/** What tabs of the ribbon need beside commands: texts, and how to choose values such as sizes and colours. */
export function useRibbonActions(feature?: ProtectedFeature) {
  const editor = useWorkbookEditor('XLSX editor ribbon')
  const { workbook, editing } = editor
  const i18n = useEditorI18n(ribbonTexts)
  const t = (key: TextIn<'xlsx'>, parameters?: Readonly<Record<string, unknown>>) =>
    i18n.value.t(`xlsx.${key}`, parameters)
  return {
    t,
    /** No values can be chosen: there are no cells to change, or the sheet's protection forbids it. */
    isOff: computed(
      () =>
        hasCells(editor) !== true || (feature !== undefined && isForbidden(workbook.sheet.value.protection, feature)),
    ),
    /** Whoever has chosen a value has the keyboard in the cells again. */
    act(run: () => unknown) {
      void run()
      editing.focus()
    },
    /** For work that takes time; a failure without a text of its own says the given one. */
    async attempt(run: () => Promise<unknown>, fallback: TextIn<'xlsx'>) {
      try {
        await run()
      } catch (error) {
        const hasCode = error instanceof Error && 'code' in error
        workbook.message.value = hasCode ? failureText(i18n.value, error, 'xlsx') : t(fallback)
      }
    },
  }
}
