import { computed, ref } from 'vue'
import { type EntryFilter, findEntries, type RecentEntry } from '../workspace/kept/recent-entries'

/** The part of the recent list that the person looks for, by kind and by name. */
export function useEntrySearch(entries: () => readonly RecentEntry[]) {
  const query = ref('')
  const filter = ref<EntryFilter>('all')
  const isNarrowed = computed(() => filter.value !== 'all' || query.value.trim() !== '')
  const shown = computed(() => findEntries(entries(), filter.value, query.value))
  function showAll() {
    query.value = ''
    filter.value = 'all'
  }
  return { query, filter, isNarrowed, shown, showAll }
}
