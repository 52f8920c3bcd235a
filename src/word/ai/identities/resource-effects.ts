/*
 * Works out what a transaction did to the host's records by comparing the documents before and
 * after it. Controls are matched by id into changes, a function for the identity mode in use gives
 * each change its key or a reason for having none, and report sorts the results into effects and
 * omitted ones. Where keys live in tags, the store is updated on the way and tags that still need
 * a key are returned as backfill; the document itself isn't written here.
 */
import { isEqual } from '@/schema'
import { commandTypesWith, type ContentControl, findBlock, findInlineNode, type WordDocument } from '@/word/model'
import type { WordTransaction } from '../../session'
import { type ContentControlIdentityStore, type Identity, type IdentityReason, isIdentityKey } from './identity-store'

export type EffectOperation = 'CREATE' | 'UPDATE' | 'DELETE'
const RESOURCE = 'contentControl'

/** What a write did to one of the host's own records. */
export interface ResourceEffect {
  readonly operation: EffectOperation
  readonly resource: { readonly type: typeof RESOURCE; readonly key: string }
  readonly transactionId: string
  readonly occurredAt: string
}

export interface OmittedEffect {
  readonly resource: { readonly type: typeof RESOURCE; readonly id: string }
  readonly operation: EffectOperation
  readonly reason: IdentityReason
}

/** A tag that is to hold its control's key. */
export interface IdentityWrite {
  readonly id: string
  readonly key: string
  readonly tag: string
}

export interface CollectedEffects {
  readonly effects: readonly ResourceEffect[]
  readonly omitted: readonly OmittedEffect[]
  /**
   * For the caller to write after collecting. The effects on these keys are listed already and
   * have to be withdrawn if that write fails.
   */
  readonly backfill: readonly IdentityWrite[]
  /** What the host's policy failed with first. */
  readonly policyError?: string
}

/** Commands whose results may bear the tags of what they were copied from. */
const COPIES = commandTypesWith(({ copies }) => copies)

type Step = Pick<WordTransaction, 'id' | 'timestamp' | 'commands'>

/** What a control holds; its records stay the same as long as nobody changes them. */
function contentOf(document: WordDocument, { inlineNodeId, rootBlockIds, blockIds = [] }: ContentControl) {
  // A control within a line holds a single node. Otherwise the root blocks are taken if there are
  // any, or else all of its blocks.
  if (inlineNodeId !== undefined) return [findInlineNode(document, inlineNodeId)?.node]
  return (rootBlockIds?.length ? rootBlockIds : blockIds).map((id) => findBlock(document, id))
}

function hasNewContent(before: WordDocument, after: WordDocument, old: ContentControl, now: ContentControl): boolean {
  const [was, is] = [contentOf(before, old), contentOf(after, now)]
  if (was.length !== is.length) return true
  // Comparing references is cheap and settles most records; the text comparison catches those that
  // were rebuilt with the same content. Order counts, so swapped blocks are a change.
  return is.some((record, index) => record !== was[index] && JSON.stringify(record) !== JSON.stringify(was[index]))
}

/**
 * The tag comes as an argument, so that callers can bring both tags into the same form first.
 * Blocks are left out, because hasNewContent compares them.
 */
const formOf = ({ title, lock, placeholder, binding, checkBox }: ContentControl, tag: string | undefined) => ({
  title,
  lock,
  placeholder,
  binding,
  checkBox,
  tag,
})

interface Change {
  readonly operation: EffectOperation
  readonly control: ContentControl
  readonly old?: ContentControl
}

/** What came, stayed and went, in the order in which effects are told. */
function changesOf(before: WordDocument, after: WordDocument): readonly Change[] {
  const olds = new Map(before.contentControls.map((control) => [control.id, control]))
  const news = new Map(after.contentControls.map((control) => [control.id, control]))
  // With controls 1 and 2 before and 2 and 3 after, this gives DELETE 1, UPDATE 2, CREATE 3. A
  // control that stayed is listed as an update even if nothing changed; identityOf drops it later.
  return [
    ...before.contentControls
      .filter(({ id }) => !news.has(id))
      .map((control): Change => ({ operation: 'DELETE', control })),
    ...after.contentControls.map((control): Change => {
      const old = olds.get(control.id)
      return old ? { operation: 'UPDATE', control, old } : { operation: 'CREATE', control }
    }),
  ]
}

/**
 * No identity means no effect at all, one without a key goes to omitted, and one with a key
 * becomes an effect.
 */
function report(
  changes: readonly Change[],
  { id: transactionId, timestamp }: Step,
  identityOf: (change: Change) => Identity | undefined,
): Omit<CollectedEffects, 'backfill'> {
  const effects: ResourceEffect[] = []
  const omitted: OmittedEffect[] = []
  let policyError: string | undefined
  const occurredAt = new Date(timestamp).toISOString()
  for (const change of changes) {
    const { operation, control } = change
    let identity: Identity | undefined
    try {
      identity = identityOf(change)
    } catch (error) {
      // A failure costs just this control its effect. The others are still asked, and the first
      // message is kept.
      identity = { reason: 'identity-policy-failed' }
      policyError ??= (error as Error).message
    }
    if (!identity) continue
    const { key, reason = 'no-identity' } = identity
    if (key === undefined) omitted.push({ resource: { type: RESOURCE, id: control.id }, operation, reason })
    else effects.push({ operation, resource: { type: RESOURCE, key }, transactionId, occurredAt })
  }
  return { effects, omitted, ...(policyError !== undefined && { policyError }) }
}

/** The effects of a change where the host keeps its keys in tags. */
export function collectIdentityEffects(
  before: WordDocument,
  after: WordDocument,
  step: Step,
  store: ContentControlIdentityStore,
  insertedIds: ReadonlySet<string>,
): CollectedEffects {
  const backfill: IdentityWrite[] = []
  const isCopy = step.commands.some(({ type }) => COPIES.has(type))
  // Read once for all controls, so that a key that stands in two tags can be recognized below.
  const keys = after.contentControls.map((control) => {
    try {
      return store.persisted(control).key
    } catch {
      // The failure is told where the control's own effect is made.
      return undefined
    }
  })
  // Prepares a key for its tag. If the tag can't carry it, the key is forgotten, so that it isn't
  // tried again with each change.
  const fill = (control: ContentControl, key: string): Identity => {
    const tag = store.tagFor(control, key)
    if (tag === undefined) {
      store.settle(control.id)
      return { reason: 'unsupported-tag' }
    }
    backfill.push({ id: control.id, key, tag })
    return { key, source: 'pending' }
  }
  const settled = report(changesOf(before, after), step, ({ operation, control, old }) => {
    if (operation === 'DELETE') {
      // The key is looked up before settle forgets it, since the control is gone and nothing will
      // be written for it.
      const known = store.ensure(control)
      store.settle(control.id)
      // A key that its tag could never hold was not told to the host, so the removal is omitted
      // like the creation before it.
      const isUnsupported = known.source === 'pending' && store.tagFor(control, known.key!) === undefined
      return isUnsupported ? { reason: 'unsupported-tag' } : known
    }
    if (old) {
      // Most controls stay as they are.
      if (old === control && !hasNewContent(before, after, old, control)) return undefined
      const known = store.ensure(control)
      // Both tags are compared with the key written in, so adding the key is no update by itself:
      // "note" and "note|a" both become "note|a".
      const tagOf = (one: ContentControl) =>
        (known.key === undefined ? undefined : store.tagFor(one, known.key)) ?? one.tag
      const isSame = isEqual(formOf(old, tagOf(old)), formOf(control, tagOf(control)))
      if (isSame && !hasNewContent(before, after, old, control)) return undefined
      return known.source === 'pending' ? fill(control, known.key!) : known
    }
    const { key, reason } = store.persisted(control)
    // A copy bears the tag of its source. If two controls read as "a" after pasting, the new one
    // fails this test and is given a key of its own.
    if (key !== undefined && keys.filter((one) => one === key).length === 1) {
      // In a step that copies, even a key that stands alone is replaced, unless stamping put it
      // there.
      if (insertedIds.has(control.id) || !isCopy) {
        store.settle(control.id)
        return { key, source: 'persisted' }
      }
    }
    // A key remembered for this id is used again when the tag has none; an invalid key in the tag
    // leads to a new one.
    const pending = key === undefined && !reason && !isCopy ? store.resolve(control).key : undefined
    return fill(control, pending ?? store.renew(control))
  })
  return { ...settled, backfill }
}

export const documentIdKey = ({ id }: ContentControl): string | undefined => (id === '' ? undefined : id)

/** The effects of a change where controls are known by their own ids. */
export function collectDocumentIdEffects(
  before: WordDocument,
  after: WordDocument,
  step: Step,
): Omit<CollectedEffects, 'backfill'> {
  return report(changesOf(before, after), step, ({ operation, control, old }) => {
    if (old) {
      // Tags are compared as they stand, because no key is kept in them here.
      const isSame = isEqual(formOf(old, old.tag), formOf(control, control.tag))
      if (isSame && !hasNewContent(before, after, old, control)) return undefined
    }
    const key = documentIdKey(control)
    if (key === undefined) return { reason: 'no-identity' }
    if (!isIdentityKey(key)) return { reason: 'invalid-key' }
    // A deleted control can be found just in the earlier document. An id that several controls
    // share names no single record, so its effect is omitted.
    const { contentControls } = operation === 'DELETE' ? before : after
    return contentControls.filter(({ id }) => id === key).length > 1 ? { reason: 'duplicate-id' } : { key }
  })
}
