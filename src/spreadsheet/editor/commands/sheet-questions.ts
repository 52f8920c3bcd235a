/*
 * Asks the questions that the sheet commands put, plus two about merging and replacing, through
 * the dialogs of the editor. Confirmations answer yes or no, and prompts give the typed text or
 * null. Texts and language are looked up at the time of asking, so a change of language applies to
 * the next dialog.
 */
import type { EditorI18nHolder, TextIn } from '@/ui/base'
import { useEditorDialogs } from '@/ui/controls'
import type { SheetQuestions } from './sheet-commands'

/** What people are asked when they change sheets, in dialogs. */
export function useSheetQuestions(
  i18n: EditorI18nHolder,
  isShared: () => boolean,
): SheetQuestions & {
  readonly confirmMerge: () => Promise<boolean>
  readonly confirmReplace: () => Promise<boolean>
} {
  const dialogs = useEditorDialogs(() => ({ locale: i18n.value.locale, theme: 'excel' }))
  const t = (key: TextIn<'xlsx.dialog'>, parameters?: Readonly<Record<string, unknown>>) =>
    i18n.value.t(`xlsx.dialog.${key}`, parameters)
  return {
    // Whether the workbook is shared is asked anew each time, as it picks the wording.
    confirmDelete: (name) =>
      dialogs.confirm(i18n.value.t(`xlsx.ui.delete${isShared() ? 'Shared' : ''}WorksheetConfirm`, { name }), {
        title: t('deleteSheetTitle'),
        confirmLabel: t('deleteSheetTitle'),
        destructive: true,
      }),
    confirmMerge: () => dialogs.confirm(t('mergeLoses'), { title: t('mergeTitle'), confirmLabel: t('mergeConfirm') }),
    confirmReplace: () =>
      dialogs.confirm(t('replaceLoses'), { title: t('replaceTitle'), confirmLabel: t('replaceConfirm') }),
    rename: ({ name }) =>
      dialogs.prompt(t('renameSheet'), {
        title: t('renameSheetTitle'),
        value: name,
        confirmLabel: t('rename'),
        required: true,
      }),
    size(axis, current) {
      const most = axis === 'row' ? 409 : 255
      const name = axis === 'row' ? 'rowHeight' : 'columnWidth'
      return dialogs.prompt(t(name), {
        title: t(`${name}Title`),
        value: String(current),
        confirmLabel: t('apply'),
        // The blank test is needed because Number turns blank text into 0, which would pass.
        // Letters become NaN and fail both comparisons. For rows 0 and 409 are accepted, 410 is
        // not.
        validate: (text) =>
          text.trim() && Number(text) >= 0 && Number(text) <= most ? undefined : t('invalidSize', { most }),
      })
    },
  }
}
