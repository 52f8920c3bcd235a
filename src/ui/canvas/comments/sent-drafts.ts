import { inject, type InjectionKey, provide, type ShallowRef, shallowRef } from 'vue'
import type { MentionRange } from './rich-text'

/** What stands in a field for comments, with its mentions. */
export interface FieldContent {
  readonly text: string
  readonly ranges: readonly MentionRange[]
  /** Of fields with formats. */
  readonly html?: string
}

/** Something written in a list of comments, and what it was meant to be. */
export interface SentDraft {
  readonly use: 'comment' | 'answer' | 'change'
  /** The thread that is answered, or the comment that is changed. */
  readonly itemId?: string
  /** What a new comment is about, as the list names it. */
  readonly subject?: string | number
  readonly content: FieldContent
}

interface Sharing {
  /** Names the latest edit that was made here. */
  readonly latestEdit?: string
  /** Edits get into the document later. */
  readonly isPreparing?: boolean
}

/** Drafts on their way into a document that others may keep them out of. */
export interface SentDrafts {
  /** Does what writes it into the document. False when that was refused. */
  send(draft: SentDraft, write: () => unknown): Promise<boolean>
  /** An edit that was in the document has been taken out again. */
  takeBack(transactionId: string): void
  /** Those that were taken out again, until a list has them in their fields. */
  readonly returned: Readonly<ShallowRef<readonly SentDraft[]>>
  /** The draft is in its field. */
  claim(draft: SentDraft): void
}

/** Drafts that may still come back. */
const MOST_SENT = 200
const key: InjectionKey<SentDrafts> = Symbol('SentDrafts')

/** For all lists of comments below; `sharing` gives nothing while the document isn't shared. */
export function provideSentDrafts(sharing: () => Sharing | undefined): SentDrafts {
  const drafts = createSentDrafts(sharing)
  provide(key, drafts)
  return drafts
}

export const useSentDrafts = (): SentDrafts => inject(key, () => createSentDrafts(() => undefined), true)

function createSentDrafts(sharing: () => Sharing | undefined): SentDrafts {
  const sent = new Map<string, SentDraft>()
  const returned = shallowRef<readonly SentDraft[]>([])
  /** Edits that were taken out again before it was known what they had written. */
  const early = new Set<string>()
  let writing = 0
  function takeBack(transactionId: string) {
    const draft = sent.get(transactionId)
    if (!draft) return void (writing > 0 && early.add(transactionId))
    sent.delete(transactionId)
    returned.value = [...returned.value, draft]
  }
  return {
    async send(draft, write) {
      const shared = sharing()
      const before = shared?.latestEdit
      writing++
      try {
        await write()
        const edit = shared?.latestEdit
        if (!shared) return true
        if (edit === undefined || edit === before) return shared.isPreparing === true
        sent.set(edit, draft)
        if (sent.size > MOST_SENT) sent.delete(sent.keys().next().value!)
        if (early.has(edit)) takeBack(edit)
        return true
      } finally {
        if (--writing === 0) early.clear()
      }
    },
    takeBack,
    returned,
    claim: (draft) => void (returned.value = returned.value.filter((one) => one !== draft)),
  }
}
