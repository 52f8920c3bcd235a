/*
 * Computes the entries of the status bar from the deck, the selection, the current tool, running
 * imports, the search and the state of sharing. Everything is read inside one computed, by way of
 * two helpers for the selection and for sharing, so the entries follow whatever reactive state
 * those reads touch. Without slides there is a single entry; otherwise the same ids come in the
 * same order, and one with nothing to say has an empty label.
 */
import type { TextIn } from '@/ui/base'
import { computed, type ComputedRef, watch } from 'vue'
import type { StatusBarItem } from '@/ui/shell'
import { isInheritedProjection } from '../../model'
import { isOneCell } from '../cell-range'
import type { PresentationEditor } from '../editor-context'
import type { SyncProblem } from '../presence/editor-sync'
import { stageTexts } from '../stage/stage-texts'

/** What the status bar says about the slide and about what is selected. */
export function useStatusItems(
  {
    deck,
    selection,
    gestures,
    imports,
    i18n,
  }: Pick<PresentationEditor, 'deck' | 'selection' | 'gestures' | 'imports' | 'i18n'>,
  findStatus: () => string,
  /** How many others are in the presentation; nothing while nobody shares it. */
  others: () => number | undefined,
  syncProblem: () => SyncProblem | undefined,
): ComputedRef<StatusBarItem[]> {
  // Catalogs have to be there before a label is translated. Immediate and synchronous, the watcher
  // registers them at once, and again as soon as `i18n` gives another object.
  watch(i18n, (now) => now.registerCatalogs(stageTexts), { immediate: true, flush: 'sync' })
  const t = (key: TextIn<'pptx.status'>, values?: Readonly<Record<string, unknown>>) =>
    i18n.value.t(`pptx.status.${key}`, values)
  // The narrowest selection wins: several cells, then elements, then slides. Both ends of a cell
  // range count, so rows 1 to 3 are 3 rows. A single chosen slide reads as nothing selected.
  const selected = () => {
    const { table, cells } = selection
    const { length: elements } = selection.elementIds.value
    const { length: slides } = selection.slideIds.value
    if (table.value && cells.value && !isOneCell(table.value, cells.value)) {
      const { startRow, startColumn, endRow, endColumn } = cells.value
      return t('cells', { rows: endRow - startRow + 1, columns: endColumn - startColumn + 1 })
    }
    if (elements > 0) return t('selected', { count: elements })
    return slides > 1 ? t('slides', { count: slides }) : t('nothing')
  }
  const shared = (): StatusBarItem => {
    const problem = syncProblem()
    // This has to be sorted out first, as it is a plain word, while the other problem carries the
    // number of errors.
    if (problem === 'unavailable') return { id: 'sync', label: t('syncUnavailable'), tone: 'warning' }
    if (problem) return { id: 'sync', label: t('syncErrors', { count: problem.errors }), tone: 'danger' }
    const count = others()
    // Undefined and 0 differ here: undefined leaves the label empty, 0 says that the presentation
    // is shared, and 1 has wording of its own.
    const label =
      count === undefined ? '' : count ? t(count === 1 ? 'sharedWithOne' : 'sharedWith', { count }) : t('shared')
    return { id: 'sync', label, tone: 'success' }
  }
  return computed(() => {
    const count = deck.document.value?.slides.length ?? 0
    if (!count) return [{ id: 'slide', label: deck.loading.value ? '' : t('noDeck') }]
    const objects = selection.slide.value?.elements.filter((one) => !isInheritedProjection(one)).length ?? 0
    const { value: tool } = gestures.tool
    const hasSelection = selection.elementIds.value.length > 0 || selection.slideIds.value.length > 1
    return [
      { id: 'slide', label: t('position', { number: selection.slideIndex.value + 1, count }), isSpoken: true },
      { id: 'objects', label: objects === 1 ? t('object') : t('objects', { count: objects }) },
      { id: 'selection', label: selected(), tone: hasSelection ? 'accent' : 'default' },
      {
        id: 'formatPainter',
        label: tool?.kind === 'painter' ? t(tool.isKept ? 'painterLocked' : 'painter') : '',
        tone: 'accent',
      },
      { id: 'import', label: imports.status.value, isSpoken: true },
      { id: 'search', label: findStatus(), tone: 'accent' },
      shared(),
    ]
  })
}
