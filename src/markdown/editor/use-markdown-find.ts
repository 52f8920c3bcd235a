/*
 * Derives a capped list of matches, a status text and the active match from a query and the
 * document. A changed query or text recomputes the list, and a watcher then mends the active id.
 * Moving to a match and editing the text are left to the callbacks goTo and replace.
 */
import { computed, shallowRef, watch, type Ref } from 'vue'
import type { EditorI18nHolder } from '@/ui/base'
import type { FindController, FindResultItem } from '@/ui/shell'
import { findMarkdownText, type MarkdownSnapshot, type SourceRange } from '../model'

export interface MarkdownFindItem extends FindResultItem {
  /** In the source. */
  readonly anchor: SourceRange
}

export interface MarkdownFindOptions {
  readonly document: Readonly<Ref<MarkdownSnapshot>>
  readonly readonly: () => boolean
  readonly i18n: EditorI18nHolder
  replace(ranges: readonly SourceRange[], text: string): void
  goTo(item: MarkdownFindItem, index: number): void
}

const maxListed = 200

/** Finds and replaces in the source; the list follows the text while a query stands. */
export function useMarkdownFind({ document, readonly, i18n, replace, goTo }: MarkdownFindOptions) {
  const query = shallowRef('')
  const replacement = shallowRef('')
  const activeId = shallowRef('')

  const found = computed(() =>
    query.value
      ? findMarkdownText(document.value.content, query.value, { limit: maxListed, preview: true })
      : undefined,
  )
  // Ids are positions, so after an edit the same id can name another match. Each line break in the
  // label becomes exactly one space, which keeps the offsets of labelRange right.
  const items = computed<MarkdownFindItem[]>(() =>
    (found.value?.matches ?? []).map(({ start, end, preview }, index) => ({
      id: `match-${index}`,
      anchor: { start, end },
      label: preview!.text.replaceAll(/[\r\n]/g, ' '),
      labelRange: [preview!.range.start, preview!.range.end],
    })),
  )
  const activeIndex = computed(() => items.value.findIndex(({ id }) => id === activeId.value))
  const status = computed(() => {
    if (!found.value) return ''
    return i18n.value.t('markdown.findStatus', { current: activeIndex.value + 1, count: found.value.total })
  })

  function select(item: FindResultItem) {
    const index = items.value.findIndex(({ id }) => id === item.id)
    if (index < 0) return
    activeId.value = item.id
    goTo(items.value[index]!, index)
  }
  // After a change the current match may be gone.
  watch(items, (list) => {
    // Falls back to the first match without calling goTo, so the view doesn't jump while somebody
    // types a query.
    if (!list.some(({ id }) => id === activeId.value)) activeId.value = list[0]?.id ?? ''
  })

  const controller: FindController = {
    query,
    setQuery: (text) => (query.value = text),
    replacement,
    activeId,
    items,
    status,
    canReplace: computed(() => !readonly()),
    select,
    submit(step) {
      // Wraps at both ends: of 3 matches, step 1 from index 2 gives 3 % 3 = 0, and step -1 from
      // index 0 gives -1, which at() takes as the last. An empty list gives NaN, read as 0, and so
      // no item.
      const next = items.value.at((Math.max(activeIndex.value, 0) + step) % items.value.length)
      if (next) select(next)
    },
    clear: () => (query.value = ''),
    replaceCurrent() {
      const item = items.value[activeIndex.value]
      if (item) replace([item.anchor], replacement.value)
    },
    replaceAll() {
      // All matches, also those beyond the list.
      const ranges: SourceRange[] = []
      // Collects page after page before anything is replaced, because the ranges are offsets into
      // the unchanged text. An empty query skips the loop.
      for (let from = 0, more = true; more && query.value;) {
        const page = findMarkdownText(document.value.content, query.value, { limit: maxListed, from })
        ranges.push(...page.matches)
        from = page.nextFrom ?? 0
        more = page.truncated
      }
      if (ranges.length) replace(ranges, replacement.value)
    },
  }
  return { controller, query, items, activeId }
}
