import { computed, onScopeDispose, ref, shallowRef, toValue, watch } from 'vue'
import type { MaybeRefOrGetter, Ref } from 'vue'
import { fill, useEditorI18n, type TextIn } from '@/ui/base'
import type { FindController, FindLimit, FindResultItem } from '@/ui/shell'
import { toolTexts } from './texts'

/** One place where the query was found. Its other fields belong to the editor that found it. */
export interface FindMatch {
  /** Unique in a search, and the same again when an unchanged document is searched again. */
  readonly id: string
}

export interface FindOptions {
  /** The most matches wanted. */
  readonly limit: number
}

/** How an editor's document is searched, shown and changed. */
export interface EditorFindSource<Match extends FindMatch = FindMatch> {
  search(
    query: string,
    options: FindOptions,
  ): Promise<{
    readonly matches: readonly Match[]
    /** All matches of the document, also those beyond the limit. */
    readonly total: number
  }>
  describe(match: Match): FindResultItem
  capability(): { readonly replace?: boolean }
  /** The first one that doesn't lie before what is read or worked on: from there one goes on. */
  nearest?(matches: readonly Match[]): Match | undefined
  /** Brings the match into view and shows it as the current one. */
  reveal(match: Match): unknown
  /** Paints the matches in the document; an empty list takes all marks away. */
  highlight?(matches: readonly Match[], activeId: string): void
  /** Answers how many were replaced. */
  replaceOne?(match: Match, replacement: string): Promise<number> | number
  replaceAll?(query: string, replacement: string): Promise<number> | number
  /** Changes whenever the document or a limit does. */
  revision?(): unknown
  readonly limits?: readonly FindLimit[]
}

export interface FindLabels {
  readonly noResults: string
  /** With `{current}` and `{count}`. */
  readonly position: string
  /** With `{count}`. */
  readonly replaced: string
  readonly empty: string
}

export interface FindReplaceOptions {
  /** Texts that differ from the catalog's. */
  readonly labels?: Partial<FindLabels> | (() => Partial<FindLabels>)
  /** The most matches listed and marked at once, around the current one; 250 unless given. */
  readonly limit?: number
  readonly readonly?: MaybeRefOrGetter<boolean | undefined>
}

/** The most matches held: a letter that somebody begins with stands in a long document more often than anybody goes on. */
const MOST = 20_000

/** What is searched for in a document, what was found, and which match is current. Feeds the find box of the shell. */
export function useFindReplace<Match extends FindMatch>(
  source: Readonly<Ref<EditorFindSource<Match> | null | undefined>>,
  { labels, limit = 250, readonly }: FindReplaceOptions = {},
): FindController & { refresh(): Promise<void> } {
  const i18n = useEditorI18n(toolTexts)
  const query = ref('')
  const replacement = ref('')
  const activeId = ref('')
  const found = shallowRef<readonly Match[]>([])
  /** How many of them stand before those that are listed and marked. */
  const first = ref(0)
  /** The match from which one goes on reading, and which is named until one has gone to another. */
  const next = ref(0)
  const matches = computed(() => found.value.slice(first.value, first.value + limit))
  const total = ref(0)
  const replacedCount = ref<number | null>(null)
  /** What is found once all is replaced. When it changes, the number is no longer true: it was undone, or refused. */
  let left: string | undefined
  /** What the matches belong to: until a search ends, they are no answer to its query. */
  const answeredQuery = ref('')
  const isSearching = ref(false)

  /** An answer counts only when nothing has been asked since. */
  let latestSearch = 0
  let running: Promise<unknown> = Promise.resolve()
  function refresh() {
    const done = find()
    running = done.catch(() => {})
    return done
  }
  async function find() {
    const search = ++latestSearch
    const asked = query.value
    isSearching.value = true
    try {
      const answer =
        source.value && asked ? await source.value.search(asked, { limit: MOST }) : { matches: [], total: 0 }
      if (search === latestSearch) show(asked, answer)
    } finally {
      if (search === latestSearch) isSearching.value = false
    }
  }
  function show(asked: string, answer: { readonly matches: readonly Match[]; readonly total: number }) {
    answeredQuery.value = asked
    found.value = [...answer.matches]
    total.value = answer.total
    if (activePosition() < 0) activeId.value = ''
    if (!activeId.value) next.value = nearestPosition()
    list(currentPosition())
    if (left !== undefined && left !== foundNow()) replacedCount.value = null
  }
  const refreshUnasked = () => {
    refresh().catch((error: unknown) => console.error('The document could not be searched.', error))
  }

  let isSetting = false
  function assignQuery(text: string) {
    isSetting = true
    query.value = text
    isSetting = false
    replacedCount.value = null
  }
  watch(
    query,
    () => {
      if (isSetting) return
      replacedCount.value = null
      refreshUnasked()
    },
    { flush: 'sync' },
  )

  function list(position: number) {
    const isListed = position >= first.value && position < first.value + limit
    const start = isListed ? first.value : position - Math.floor(limit / 2)
    first.value = Math.max(0, Math.min(start, found.value.length - limit))
  }
  async function activate(match: Match) {
    list(found.value.indexOf(match))
    activeId.value = match.id
    replacedCount.value = null
    await source.value?.reveal(match)
  }
  const activePosition = () => found.value.findIndex(({ id }) => id === activeId.value)
  const currentPosition = () => (activeId.value ? activePosition() : next.value)
  /** After the last one, the first. */
  function nearestPosition() {
    const nearest = source.value?.nearest?.(found.value)
    return nearest ? found.value.indexOf(nearest) : 0
  }

  const items = computed(() => {
    const { value } = source
    return value ? matches.value.map((match) => value.describe(match)) : []
  })
  const foundNow = () =>
    JSON.stringify([total.value, items.value.map(({ label, description }) => [label, description])])
  async function replace(run: () => Promise<number> | number) {
    left = undefined
    replacedCount.value = await run()
    await refresh()
    // The change itself may have asked for a search, too.
    await running
    left = foundNow()
  }

  const canReplace = computed(
    () => !toValue(readonly) && !!source.value?.capability().replace && !!source.value.replaceOne,
  )

  const status = computed(() => {
    const given = typeof labels === 'function' ? labels() : labels
    const label = (name: keyof FindLabels, key: TextIn<'search'>) => given?.[name] ?? i18n.value.t(`search.${key}`)
    if (!query.value) return label('empty', 'enterTerm')
    if (replacedCount.value !== null) {
      return fill(label('replaced', 'replaced'), { count: replacedCount.value })
    }
    if (answeredQuery.value !== query.value) return isSearching.value ? i18n.value.t('search.searching') : ''
    if (total.value === 0) return label('noResults', 'noResults')
    return fill(label('position', 'position'), { current: currentPosition() + 1, count: total.value })
  })

  watch([matches, activeId], () => source.value?.highlight?.(matches.value, activeId.value))
  watch(source, (_, previous) => {
    previous?.highlight?.([], '')
    refreshUnasked()
  })
  watch(
    () => source.value?.revision?.(),
    () => query.value && refreshUnasked(),
  )
  onScopeDispose(() => {
    latestSearch++
    source.value?.highlight?.([], '')
  })

  return {
    query,
    replacement,
    activeId,
    items,
    status,
    canReplace,
    limits: computed(() => source.value?.limits ?? []),
    refresh,
    setQuery(text) {
      assignQuery(text)
      return refresh()
    },
    async select(item) {
      const match = matches.value.find(({ id }) => id === item.id)
      if (match) await activate(match)
    },
    async submit(step) {
      // Enter may come before what it goes to was found.
      await running
      const { length } = found.value
      if (!length) return
      const from = activeId.value ? activePosition() : next.value - Number(step > 0)
      await activate(found.value[(from + step + length) % length]!)
    },
    clear() {
      assignQuery('')
      latestSearch++
      replacement.value = activeId.value = ''
      found.value = []
      total.value = 0
    },
    async replaceCurrent() {
      const position = currentPosition()
      const match = found.value[position]
      if (!canReplace.value || !match) return
      const others = total.value - 1
      await replace(() => source.value!.replaceOne!(match, replacement.value))
      // What came in may hold the query again, and is done with.
      const following = found.value[position + Math.max(0, total.value - others)] ?? found.value[0]
      if (!following) return
      list(found.value.indexOf(following))
      activeId.value = following.id
      await source.value?.reveal(following)
    },
    async replaceAll() {
      const { value } = source
      if (!canReplace.value || !query.value || !value?.replaceAll) return
      await replace(() => value.replaceAll!(query.value, replacement.value))
    },
  }
}
