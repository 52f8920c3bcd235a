import { computed } from 'vue'
import { failureText, useEditorI18n, type TextIn } from '@/ui/base'
import { useWorkbookEditor } from '../editor-context'
import { ribbonTexts } from './texts'

/** What every tab of the ribbon needs. */
export function useRibbonActions() {
  const { workbook, editing } = useWorkbookEditor('XLSX editor ribbon')
  const i18n = useEditorI18n(ribbonTexts)
  const t = (key: TextIn<'xlsx'>, parameters?: Readonly<Record<string, unknown>>) =>
    i18n.value.t(`xlsx.${key}`, parameters)
  return {
    t,
    /** For readers, and while a chart sheet hides the cells. */
    isOff: computed(() => !workbook.isEditable.value || workbook.chartSheet.value !== undefined),
    /** Commands give the keyboard back to the cells. */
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
