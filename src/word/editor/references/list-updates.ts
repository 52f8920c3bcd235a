/*
 * Prepares and carries out the renewal of generated lists. Opening picks the lists and a suitable
 * mode and stores both in a draft; applying reads that draft, hands the lists to the editor and
 * closes the dialog. The draft keeps ids only, so lists are looked up afresh when it is applied.
 */
import { computed, ref, shallowRef, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import type { DocxEditorController } from '../editor-context'
import { describeLists, isEmptyList, isOutdated, type ListDescription } from './list-descriptions'

export interface ListUpdateDraft {
  readonly listIds: readonly string[]
  readonly mode: 'entire' | 'pageNumbers'
}

/** Which of the lists that a document makes of itself are made anew. */
export interface DocxListUpdates {
  readonly listDescriptions: ComputedRef<readonly ListDescription[]>
  readonly listUpdateOpen: Ref<boolean>
  /**
   * Being shallow, it notifies watchers only when the whole draft is replaced, not when a field is
   * changed.
   */
  readonly listUpdateDraft: ShallowRef<ListUpdateDraft>
  /** With the list at the caret, else with all. */
  openListUpdate(): void
  applyListUpdate(): void
}

export function useDocxListUpdates(editor: DocxEditorController): DocxListUpdates {
  const listUpdateOpen = ref(false)
  const listUpdateDraft = shallowRef<ListUpdateDraft>({ listIds: [], mode: 'pageNumbers' })
  return {
    listDescriptions: computed(() =>
      describeLists(editor.generatedLists.value, editor.analyzedDocument.value, editor.tr),
    ),
    listUpdateOpen,
    listUpdateDraft,
    openListUpdate() {
      const { value: lists } = editor.generatedLists
      if (lists.length === 0 || editor.readonlySurface.value) return
      const { value: active } = editor.activeGeneratedList
      const chosen = active ? [active] : lists
      // One empty or outdated list among those chosen is enough to propose a full renewal for them
      // all.
      const { value: document } = editor.analyzedDocument
      // One that was put in before the chapters has no pages to update.
      const isWrong = chosen.some((list) => isEmptyList(list, document) || isOutdated(list, document))
      listUpdateDraft.value = { listIds: chosen.map(({ id }) => id), mode: isWrong ? 'entire' : 'pageNumbers' }
      listUpdateOpen.value = true
    },
    applyListUpdate() {
      const { listIds, mode } = listUpdateDraft.value
      // Lists that have gone since the dialog opened drop out here; if none is left, the dialog
      // just closes.
      const lists = editor.generatedLists.value.filter(({ id }) => listIds.includes(id))
      if (lists.length) editor.updateGeneratedLists(lists, mode)
      listUpdateOpen.value = false
    },
  }
}
