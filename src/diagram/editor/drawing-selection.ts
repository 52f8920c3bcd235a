/*
 * Keeps one record of the open page and the chosen elements, from which the public values are
 * computed. Every new record goes through `set`, which also remembers the choice before it and
 * reports to `onChange`. A watcher on the drawing's pages repairs the record when a change removes
 * something from it. It runs synchronously, so code that comes after the replacement of the pages
 * doesn't meet ids that are gone.
 */
import { isEqual } from '@/schema'
import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import { type VsdxElement, type VsdxPage, withMembers } from '../model'
import type { DrawingBinding } from './drawing-binding'

/** What people have chosen: a page, and elements on it. */
export interface DrawingSelection {
  /** The page on the stage. */
  readonly page: ComputedRef<VsdxPage | undefined>
  /** The page that was on the stage before this one. */
  readonly pageBefore: ComputedRef<number | undefined>
  readonly elementIds: ComputedRef<readonly string[]>
  /** Those that were chosen before these, on the same page. */
  readonly elementIdsBefore: ComputedRef<readonly string[]>
  /** In the page's order. */
  readonly elements: ComputedRef<readonly VsdxElement[]>
  /** The member of the chosen group that is meant, as where a word was found. */
  readonly member: ComputedRef<VsdxElement | undefined>
  openPage(id: number): void
  /** Members of a group bring the whole group, unless `single` asks for them alone. */
  select(ids: readonly string[], options?: { readonly single?: boolean; readonly memberId?: string }): void
  toggle(id: string): void
  selectAll(): void
  clear(): void
}

export interface SelectionRecord {
  readonly pageId?: number
  readonly elementIds: readonly string[]
}

export function useDrawingSelection(
  drawing: DrawingBinding,
  /** Told with every choice, also of what was chosen before. */
  onChange: (selection: SelectionRecord, hasNewPage: boolean) => void,
): DrawingSelection {
  const record = shallowRef<SelectionRecord>({ elementIds: [] })
  const pageBefore = shallowRef<number>()
  const elementIdsBefore = shallowRef<readonly string[]>([])
  const memberId = shallowRef<string>()
  const page = computed(() => drawing.pages.value.find(({ id }) => id === record.value.pageId))

  // What was chosen before has to be read from `record` before the new one replaces it. Equal ids
  // leave `elementIdsBefore` alone; a new page empties it, as it holds ids of the same page only.
  function set(next: SelectionRecord) {
    const hasNewPage = next.pageId !== record.value.pageId
    if (hasNewPage) pageBefore.value = record.value.pageId
    if (hasNewPage) elementIdsBefore.value = []
    else if (!isEqual(next.elementIds, record.value.elementIds)) elementIdsBefore.value = record.value.elementIds
    record.value = next
    memberId.value = undefined
    onChange(next, hasNewPage)
  }

  // A page or element that is gone can't stay chosen.
  watch(
    drawing.pages,
    (pages, before) => {
      const { pageId, elementIds } = record.value
      const current = pages.find(({ id }) => id === pageId)
      if (!current) {
        const place = before.findIndex(({ id }) => id === pageId)
        const foreground = pages.filter(({ isBackground }) => !isBackground)
        // Of pages 1, 2 and 3, losing the last gives place 2, cut to 1, which is page 2; losing
        // the first gives place 0, which is page 2 as well. With only backgrounds left the index
        // is -1, and the first of them is opened.
        const next = foreground[Math.min(Math.max(place, 0), foreground.length - 1)] ?? pages[0]
        set({ ...(next && { pageId: next.id }), elementIds: [] })
      } else if (elementIds.length) {
        const known = new Set(current.elements.map(({ id }) => id))
        const left = elementIds.filter((id) => known.has(id))
        // Only a real loss makes a new record; otherwise an edit elsewhere on the page would
        // forget the member and call `onChange`.
        if (left.length < elementIds.length) set({ pageId: current.id, elementIds: left })
      }
    },
    { flush: 'sync' },
  )

  const chosen = computed(() => new Set(record.value.elementIds))

  // If a, b and c share a group and c is hidden, `[a]` becomes `[a, b]`: the given ids come first,
  // in their order.
  function withGroups(ids: readonly string[]): string[] {
    const all = page.value?.elements ?? []
    const wanted = new Set(ids)
    const groups = new Set(all.flatMap(({ id, groupId }) => (groupId && wanted.has(id) ? [groupId] : [])))
    const members = all.filter(({ id, groupId, hidden }) => !hidden && !wanted.has(id) && groups.has(groupId ?? ''))
    return [...ids, ...members.map(({ id }) => id)]
  }

  const selection: DrawingSelection = {
    page,
    pageBefore: computed(() => pageBefore.value),
    elementIds: computed(() => record.value.elementIds),
    elementIdsBefore: computed(() => elementIdsBefore.value),
    elements: computed(() =>
      chosen.value.size ? (page.value?.elements.filter(({ id }) => chosen.value.has(id)) ?? []) : [],
    ),
    member: computed(() => withMembers(selection.elements.value).find(({ id }) => id === memberId.value)),
    openPage(id) {
      if (drawing.pages.value.some((one) => one.id === id)) set({ pageId: id, elementIds: [] })
    },
    select(ids, { single = false, memberId: member } = {}) {
      const known = new Set(page.value?.elements.map(({ id }) => id))
      // Duplicates and ids that aren't on the open page are dropped silently.
      const there = Array.from(new Set(ids)).filter((id) => known.has(id))
      set({ ...record.value, elementIds: single ? there : withGroups(there) })
      // Has to come after `set`, which clears it.
      memberId.value = member
    },
    toggle(id) {
      const whole = withGroups([id])
      // One chosen member is enough to take the whole group out: with a and x chosen, toggling b
      // of the group a, b leaves x. `single` then keeps `select` from completing the groups of the
      // others.
      const rest = record.value.elementIds.filter((one) => !whole.includes(one))
      const wasChosen = rest.length < record.value.elementIds.length
      selection.select(wasChosen ? rest : [...rest, ...whole], { single: true })
    },
    selectAll() {
      const shown = page.value?.elements.filter(({ hidden }) => !hidden) ?? []
      selection.select(
        shown.map(({ id }) => id),
        { single: true },
      )
    },
    clear: () => set({ ...record.value, elementIds: [] }),
  }
  return selection
}
