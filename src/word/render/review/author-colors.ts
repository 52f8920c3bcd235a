import { computed, type ComputedRef, inject, type InjectionKey, provide } from 'vue'
import { personColors } from '@/ui/base'
import type { WordDocument } from '@/word/model'

/** Names of authors to CSS colours. */
export type AuthorColors = ReadonlyMap<string, string>

const KEY: InjectionKey<ComputedRef<AuthorColors>> = Symbol('author colours')
const NONE = computed((): AuthorColors => new Map())

/** Whoever works in the document now is known by the colour of their caret. Others give it up. */
function withPresent(given: AuthorColors | undefined, present: AuthorColors): AuthorColors | undefined {
  if ([...present].every(([name, color]) => given?.get(name) === color)) return given
  const taken = new Set(present.values())
  const others = [...(given ?? [])].filter(([name, color]) => !present.has(name) && !taken.has(color))
  return new Map([...others, ...present])
}

/**
 * Colours for all who have changed a document or commented on it: no two the same, as long as there are enough. Who has
 * one keeps it, also when nothing of theirs is left. `present`: the colours of those who are there.
 */
export function authorColorsOf(
  { revisions, comments }: Pick<WordDocument, 'revisions' | 'comments'>,
  before?: AuthorColors,
  present: AuthorColors = new Map(),
): AuthorColors {
  const given = withPresent(before, present)
  const first = new Map<string, number>()
  const note = (author: string | undefined, time: number) => {
    if (author) first.set(author, Math.min(first.get(author) ?? Infinity, time || 0))
  }
  for (const { author, date } of revisions) note(author, Date.parse(date ?? ''))
  for (const thread of comments) {
    for (const { author, createdAt = 0 } of [thread, ...(thread.replies ?? [])]) note(author, createdAt)
  }
  if (given && [...first.keys()].every((author) => given.has(author))) return given
  return personColors(
    [...first].map(([id, since]) => ({ id, since })),
    given,
  )
}

/** For all pages that are drawn inside: a person has one colour, in whichever text they are named. */
export const provideAuthorColors = (colors: ComputedRef<AuthorColors>): void => provide(KEY, colors)

export const useAuthorColors = (): ComputedRef<AuthorColors> => inject(KEY, NONE)
