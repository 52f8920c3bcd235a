import { inject, type InjectionKey, provide, type ShallowRef, shallowRef } from 'vue'
import type { MentionRange } from './rich-text'

/** What stands in a field for comments, with its mentions. */
export interface FieldContent {
  readonly text: string
  readonly ranges: readonly MentionRange[]
  /** Of fields with formats. */
  readonly html?: string
}

/** Something written in a list of comments, and what it is meant to be. */
export interface WrittenDraft {
  readonly use: 'comment' | 'answer' | 'change'
  /** The thread that is answered, or the comment that is changed. */
  readonly itemId?: string
  /** What a comment was sent for, as the list names it. */
  readonly subject?: string | number
  readonly content: FieldContent
  /** What was chosen for a new comment, such as its category. */
  readonly fields?: Readonly<Record<string, string>>
  /** Somebody is writing it: where it comes to stand takes the keyboard. */
  readonly isBeingWritten?: true
}

/** Something written about a document that is lost when that is closed now. */
export interface UnsentComment {
  readonly text: string
  /** Puts the caret back into its field, if there is one. */
  resume?(): void
  /** As by the button beside its field, if there is one. */
  send?(): Promise<void>
  /** What is kept of it for after a crash. */
  readonly draft?: WrittenDraft
}

interface Sharing {
  /** Names the latest edit that was made here. */
  readonly latestEdit?: string
  /** What becomes of the latest edit that had to wait for earlier ones. */
  readonly delayedEdit?: Promise<{ readonly status: string }>
}

/** What people have written about a document, until the document has it. */
export interface CommentDrafts {
  /** Does what writes it into the document. False when that was refused. */
  send(draft: WrittenDraft, write: () => unknown): Promise<boolean>
  /** To be told while `send` writes, by editors that know at once that the document didn't take it. */
  refuse(): void
  /** An edit that was in the document has been taken out again. */
  takeBack(transactionId: string): void
  /** The field goes away with what stands in it. An answer to a thread that is gone is a comment from now on. */
  keep(draft: WrittenDraft): void
  /** Those without a field, until a list has them in one. */
  readonly waiting: Readonly<ShallowRef<readonly WrittenDraft[]>>
  /** The draft is in its field. */
  claim(draft: WrittenDraft): void
  /** For fields: `read` gives what stands in them. Ends by the function that it answers. */
  follow(read: () => readonly UnsentComment[]): () => void
  /** For fields, after every change of what stands in them. */
  changed(): void
  unsent(): readonly UnsentComment[]
  /** All that would be lost, as plain values; `restore` offers it in the fields again. */
  written(): readonly WrittenDraft[]
  restore(drafts: readonly WrittenDraft[]): void
  /** Another document has come. */
  forget(): void
}

/** Drafts that may still come back. */
const MOST_SENT = 200
const key: InjectionKey<CommentDrafts> = Symbol('CommentDrafts')

/** For all lists of comments below; `sharing` gives nothing while the document isn't shared. */
export function provideCommentDrafts(
  sharing: () => Sharing | undefined = () => undefined,
  onChange?: () => void,
  hasComment?: (id: string) => boolean,
): CommentDrafts {
  const drafts = createCommentDrafts(sharing, onChange, hasComment)
  provide(key, drafts)
  return drafts
}

export const useCommentDrafts = (): CommentDrafts => inject(key, () => createCommentDrafts(() => undefined), true)

function createCommentDrafts(
  sharing: () => Sharing | undefined,
  onChange = () => {},
  hasComment: (id: string) => boolean = () => true,
): CommentDrafts {
  const sent = new Map<string, WrittenDraft>()
  const waiting = shallowRef<readonly WrittenDraft[]>([])
  /** Edits that were taken out again before it was known what they had written. */
  const early = new Set<string>()
  const fields = new Set<() => readonly UnsentComment[]>()
  /** On their way, and whether their field has gone meanwhile. */
  const leaving = new Map<WrittenDraft, boolean>()
  let isRefused = false
  const add = (draft: WrittenDraft) => void (waiting.value = [...waiting.value, draft])
  function takeBack(transactionId: string) {
    const draft = sent.get(transactionId)
    if (!draft) return void (leaving.size > 0 && early.add(transactionId))
    sent.delete(transactionId)
    add(draft)
  }

  async function write(draft: WrittenDraft, act: () => unknown): Promise<boolean> {
    const shared = sharing()
    const { latestEdit: before, delayedEdit: delayedBefore } = shared ?? {}
    isRefused = false
    try {
      const done = act()
      if (isRefused) throw new Error('The comment was refused')
      await done
    } catch (error) {
      // What gets into the document later looks like a refusal to the editor.
      if (!shared?.delayedEdit || shared.delayedEdit === delayedBefore) throw error
    }
    if (!shared) return true
    const { latestEdit: edit, delayedEdit: delayed } = shared
    if (delayed && delayed !== delayedBefore) {
      void delayed.then(({ status }) => status === 'rejected' && add(draft))
      return true
    }
    if (edit === undefined || edit === before) return false
    sent.set(edit, draft)
    if (sent.size > MOST_SENT) sent.delete(sent.keys().next().value!)
    if (early.has(edit)) takeBack(edit)
    return true
  }

  return {
    async send(draft, act) {
      leaving.set(draft, false)
      let isTaken = false
      try {
        isTaken = await write(draft, act)
        return isTaken
      } catch {
        // The editor tells why.
        return false
      } finally {
        if (!isTaken && leaving.get(draft)) add(draft)
        leaving.delete(draft)
        if (leaving.size === 0) early.clear()
      }
    },
    refuse: () => void (isRefused = true),
    takeBack,
    keep(draft) {
      const own = [...leaving.keys()].find((one) => one.use === draft.use && one.itemId === draft.itemId)
      if (own) return void leaving.set(own, true)
      const { itemId, content, isBeingWritten } = draft
      const isGone = itemId !== undefined && !hasComment(itemId)
      add(isGone ? { use: 'comment', content, ...(isBeingWritten && { isBeingWritten }) } : draft)
    },
    waiting,
    claim: (draft) => void (waiting.value = waiting.value.filter((one) => one !== draft)),
    follow(read) {
      fields.add(read)
      return () => void fields.delete(read)
    },
    changed: onChange,
    unsent: () => [...[...fields].flatMap((read) => read()), ...waiting.value.map(({ content }) => content)],
    written() {
      const inFields = [...fields].flatMap((read) => read()).flatMap(({ draft }) => draft ?? [])
      return JSON.parse(JSON.stringify([...inFields, ...waiting.value])) as readonly WrittenDraft[]
    },
    restore: (drafts) => drafts.forEach(add),
    forget() {
      sent.clear()
      if (waiting.value.length > 0) waiting.value = []
    },
  }
}
