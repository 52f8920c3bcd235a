import { shallowRef, type ShallowRef } from 'vue'
import type { WordEditorEvent } from '@/word/session'

/** What changed since the pages were last laid out, so that only that is laid out again. */
export interface PaginationMarks {
  /** Node ids; nothing when all pages have to be laid out, or none. */
  readonly paginationDirtyNodeIds: Readonly<ShallowRef<readonly string[] | undefined>>
  markEvent(event: WordEditorEvent): void
  /** The pages show the document of this revision. */
  settlePagination(revision: number): void
}

export function useDocxPaginationMarks(): PaginationMarks {
  const paginationDirtyNodeIds = shallowRef<readonly string[]>()
  const changedAt = new Map<string, number>()

  return {
    paginationDirtyNodeIds,
    markEvent({ type, transaction, snapshot }) {
      if ((type === 'transaction' || type === 'history') && transaction) {
        for (const id of transaction.affectedNodeIds) changedAt.set(id, snapshot.revision)
        paginationDirtyNodeIds.value = [...changedAt.keys()]
      } else if (type === 'system' || type === 'loaded' || type === 'saved') {
        changedAt.clear()
        paginationDirtyNodeIds.value = type === 'system' ? [] : undefined
      }
    },
    settlePagination(revision) {
      for (const [id, changed] of changedAt) if (changed <= revision) changedAt.delete(id)
      const { value: before } = paginationDirtyNodeIds
      if (before?.length === changedAt.size && before.every((id) => changedAt.has(id))) return
      paginationDirtyNodeIds.value = changedAt.size ? [...changedAt.keys()] : undefined
    },
  }
}
