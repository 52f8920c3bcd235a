/*
 * Turns the page, the selection and trouble with sharing into a computed list for the status bar,
 * worked out again when a ref that it read changes.
 */
import type { TextIn } from '@/ui/base'
import { computed, type ComputedRef } from 'vue'
import type { StatusBarItem } from '@/ui/shell'
import type { DiagramEditor } from './editor-context'

/** What the status bar says: the page, what is selected, and what is wrong with sharing. */
export function useStatusItems({
  drawing,
  i18n,
  presence,
  selection,
  view,
}: Pick<DiagramEditor, 'drawing' | 'i18n' | 'presence' | 'selection' | 'view'>): ComputedRef<readonly StatusBarItem[]> {
  const t = (key: TextIn<'vsdx'>, values?: Readonly<Record<string, unknown>>) => i18n.value.t(`vsdx.${key}`, values)
  const sharing = () => {
    const { value: trouble } = presence.trouble
    // An empty list lets the spread below add no item at all, while the other two items stay with
    // an empty label.
    if (!trouble) return []
    const name = trouble.name ?? t('collab.service')
    return [{ id: 'collaboration', label: t(`collab.${trouble.kind}`, { name }), tone: 'warning' as const }]
  }
  return computed(() => {
    const { value: page } = selection.page
    const foreground = drawing.pages.value.filter(({ isBackground }) => !isBackground)
    // With foreground pages 4, 7 and 9, page 7 is number 2; findIndex gives -1 for a background
    // page, which makes 0, and that text doesn't use the number.
    const number = foreground.findIndex(({ id }) => id === page?.id) + 1
    const { length: count } = foreground
    const position = page?.isBackground
      ? t('status.background', { name: page.name })
      : t(view.mode.value === 'gallery' ? 'status.pages' : 'status.page', { number, count })
    const { length } = selection.elementIds.value
    return [
      { id: 'page', label: page ? position : '', isSpoken: true },
      { id: 'selection', label: length ? t('status.selected', { count: length }) : '' },
      ...sharing(),
    ]
  })
}
