import { onBeforeUnmount, shallowRef } from 'vue'
import { findMentionQuery, triggerOf } from './mentions'
import type { MentionCandidate, MentionProvider, MentionQuery } from './mentions'

const MOST_CANDIDATES = 8

/** Where somebody types a mention. */
export interface MentionPlace extends MentionQuery {
  readonly caret: number
  /** In an editable node, the text that holds the caret. */
  readonly node?: Text
}

interface OpenList {
  readonly place: MentionPlace
  readonly candidates: readonly MentionCandidate[]
  readonly activeIndex: number
}

/** The people that are offered while a mention is typed. */
export function useMentionList(provider: () => MentionProvider | null | undefined, threadId: () => string | undefined) {
  const list = shallowRef<OpenList>()
  let search: AbortController | undefined

  function close() {
    search?.abort()
    search = undefined
    list.value = undefined
  }
  onBeforeUnmount(close)

  /** Looks for people when the caret stands behind a trigger and the beginning of a name. */
  function update(text: string, caret: number, node?: Text) {
    const people = provider()
    const query = people && findMentionQuery(text, caret, triggerOf(people))
    if (!people || !query) return close()
    search?.abort()
    const run = new AbortController()
    search = run
    list.value = { place: { ...query, caret, node }, candidates: list.value?.candidates ?? [], activeIndex: 0 }
    const isLatest = () => search === run && !!list.value
    Promise.resolve()
      .then(() => people.search({ query: query.query, threadId: threadId(), signal: run.signal }))
      .then(
        (found) => {
          if (!isLatest()) return
          list.value = { ...list.value!, candidates: found.slice(0, MOST_CANDIDATES), activeIndex: 0 }
        },
        // Without suggestions the text is typed as it is.
        () => isLatest() && close(),
      )
  }

  /** Moves in the list, or takes from it. Answers whether it took the key. */
  function keydown(event: KeyboardEvent, insert: (candidate: MentionCandidate) => void): boolean {
    const open = list.value
    if (!open?.candidates.length || event.isComposing) return false
    const { candidates, activeIndex } = open
    const step = event.key === 'ArrowDown' ? 1 : event.key === 'ArrowUp' ? -1 : 0
    const isPlain = !event.ctrlKey && !event.metaKey && !event.shiftKey
    if (step) {
      list.value = { ...open, activeIndex: (activeIndex + step + candidates.length) % candidates.length }
    } else if ((event.key === 'Enter' || event.key === 'Tab') && isPlain) insert(candidates[activeIndex]!)
    else if (event.key === 'Escape') close()
    else return false
    event.preventDefault()
    event.stopPropagation()
    return true
  }

  return { list, update, close, keydown }
}
