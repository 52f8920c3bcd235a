/*
 * Ties content controls to records of the host's before and after a write. Stamping comes first:
 * new controls get a key in their tags, and changed tags keep the key they had. After the write,
 * resourceEffects compares the earlier document with the present one, reports what happened to the
 * records and writes missing keys into tags in a second transaction. The insertedIds from stamping
 * must be handed to that call. Keys that no tag holds yet wait in the store, whose contents can be
 * serialized and restored.
 */
import type { ContentControl, DocxCommand, WordDocument } from '@/word/model'
import type { TransactionOptions, WordEditorController, WordTransaction } from '../../session'
import { invalid, refusal } from '../errors'
import { unusedControlId } from '../handles/control-ids'
import {
  assertTagIdentityCodec,
  ContentControlIdentityStore,
  type DocumentIdIdentity,
  type IdentityState,
  isDocumentIdIdentity,
  type TagIdentityCodec,
} from './identity-store'
import {
  collectDocumentIdEffects,
  collectIdentityEffects,
  documentIdKey,
  type IdentityWrite,
  type OmittedEffect,
  type ResourceEffect,
} from './resource-effects'
import { type ContentControlTagCodec, withStoredTag } from './tag-codec'

/** How content controls and records of the host's belong together. */
export interface ContentControlPolicy {
  readonly contentControlIdentity?: TagIdentityCodec | DocumentIdIdentity
  readonly tagCodec?: ContentControlTagCodec
}

/**
 * Effects name records by key. A control whose key can't be told or kept is listed under omitted
 * by its own id, with the reason.
 */
export interface ResourceEffectsReport {
  readonly contractVersion: 1
  readonly effects: readonly ResourceEffect[]
  readonly omitted?: readonly OmittedEffect[]
  readonly reportingError?: {
    readonly code: 'collection-failed' | 'identity-policy-failed' | 'identity-write-failed'
    readonly message: string
  }
}

/** The host decides before anything is written; its failure leaves the document as it was. */
function beforeCommit<Result>(ask: () => Result): Result {
  try {
    return ask()
  } catch (error) {
    // An error that already bears a code passes unchanged. Any other is wrapped, with the first
    // error as its cause.
    if ((error as { code?: unknown }).code !== undefined) throw error
    const message = `The content-control identity policy failed; nothing was applied: ${(error as Error).message}`
    throw Object.assign(refusal('IdentityPolicyFailed', message), { cause: error })
  }
}

/** Controls on their way into the document: a command of its own, or what a command wraps its content in. */
const INSERTING: ReadonlySet<string> = new Set(['contentControl.insert', 'checkBox.insert'])

/**
 * Works in one of three modes: keys in tags, with a store; the controls' own ids, without one; or
 * no identity at all, where commands pass unstamped and no report is made.
 */
export class ContentControlIdentities {
  private readonly store: ContentControlIdentityStore | undefined
  private readonly usesDocumentIds: boolean
  private readonly tagCodec: ContentControlTagCodec | undefined

  constructor(
    private readonly controller: WordEditorController,
    { contentControlIdentity, tagCodec }: ContentControlPolicy,
  ) {
    // The kind is tested first, because the identity by ids has neither read nor write and would
    // fail the assertion below.
    this.usesDocumentIds = isDocumentIdIdentity(contentControlIdentity)
    if (contentControlIdentity && !this.usesDocumentIds) {
      assertTagIdentityCodec(contentControlIdentity)
      this.store = new ContentControlIdentityStore(contentControlIdentity)
    }
    this.tagCodec = tagCodec
  }

  /** A control as callers read it: with its key, and the tag that the host shows; nothing when it hides the control. */
  shown<Item extends object>(
    item: Item,
    control: ContentControl,
  ): (Item & { key?: string; tag?: unknown }) | undefined {
    // Without a tag codec nothing is projected, and the item keeps whatever tag it came with.
    const projected = this.tagCodec?.project(control)
    if (projected?.hidden) return undefined
    const key = this.contentControlKey(control)
    return { ...item, ...(key !== undefined && { key }), ...(projected && { tag: projected.tag }) }
  }

  contentControlKey(control: ContentControl): string | undefined {
    if (this.usesDocumentIds) return documentIdKey(control)
    try {
      // Keys that are still pending are found too, but none is made here, so reading leaves the
      // store as it was.
      return this.store?.resolve(control).key
    } catch {
      // Reading goes on without the key; writing tells the failure.
      return undefined
    }
  }

  /** A command with the complete tag in place of the shown one; nothing when no change is left. */
  withStoredTag<Command extends { readonly type: string }>(command: Command): Command | undefined {
    const { contentControls } = this.controller.getDocument()
    return this.tagCodec ? withStoredTag(this.tagCodec, command, contentControls) : command
  }

  /** Commands whose controls bear keys from the beginning. */
  stampContentControlIdentities<Command extends { readonly type: string }>(commands: readonly Command[]) {
    const { store } = this
    // Ids of the controls that were given a key here. After the write they tell a key meant for a
    // new control from one that was copied along with its tag.
    const insertedIds = new Set<string>()
    if (!store) return { commands, insertedIds }
    const { contentControls } = this.controller.getDocument()
    // Grows with each stamped control, so that two insertions in one batch don't get the same id.
    const taken = new Set(contentControls.map(({ id }) => id))
    const stamp = <Made extends object>(made: Made): Made => {
      const { id: given, tag } = made as { readonly id?: string; readonly tag?: string }
      // A blank id counts as none.
      const id = given?.trim() || unusedControlId(taken)
      taken.add(id)
      // The control doesn't exist yet, so the codec sees just its id and tag, with no blocks.
      const control: ContentControl = { id, blockIds: [], ...(tag !== undefined && { tag }) }
      // A new control gets a new key even if its tag names one already. The key is remembered
      // under the id, which is why the id must be put into the command below.
      const stamped = beforeCommit(() => store.tagFor(control, store.renew(control)))
      // The tag can't carry a key. The insertion goes on as it was given, and the control is
      // reported as omitted afterwards.
      if (stamped === undefined) return made
      insertedIds.add(id)
      return { ...made, id, tag: stamped }
    }
    const stamped = commands.map((command): Command => {
      const { type, contentControl, kind, id } = command as Command & {
        readonly contentControl?: object
        readonly kind?: string
        readonly id?: string
      }
      // A check box is stamped just when its kind makes it a content control.
      if (INSERTING.has(type) && (type !== 'checkBox.insert' || kind === 'contentControl')) return stamp(command)
      // The wrapper may be a bare true; an empty object then takes the id and the tag.
      if (contentControl) {
        return { ...command, contentControl: stamp(typeof contentControl === 'object' ? contentControl : {}) }
      }
      // An update whose id isn't found in the document passes unchanged.
      const control = type === 'contentControl.update' ? contentControls.find((one) => one.id === id) : undefined
      return control ? stampUpdatedIdentity(store, control, command) : command
    })
    return { commands: stamped, insertedIds }
  }

  /** What a change did to the host's records. Keys that are new are written into their tags, in a step of their own. */
  resourceEffects(
    before: WordDocument,
    step: WordTransaction | undefined,
    insertedIds: ReadonlySet<string>,
    options: TransactionOptions,
  ): ResourceEffectsReport | undefined {
    // Undefined means that no identity is configured, while an empty list means that nothing
    // happened to the records.
    if (!this.store && !this.usesDocumentIds) return undefined
    if (!step) return { contractVersion: 1, effects: [] }
    // This is the document as it stands now, so the call has to follow its step directly; later
    // changes would be counted as part of it.
    const after = this.controller.getDocument()
    try {
      if (!this.store) {
        const { effects, omitted } = collectDocumentIdEffects(before, after, step)
        return { contractVersion: 1, effects, ...(omitted.length > 0 && { omitted }) }
      }
      const { effects, omitted, backfill, policyError } = collectIdentityEffects(
        before,
        after,
        step,
        this.store,
        insertedIds,
      )
      // Undo and redo write no tags. Their new keys stay pending, and a later change writes them
      // as deferred ones.
      const isHistory = step.commands.some(({ type }) => type === 'history.undo' || type === 'history.redo')
      const writes = isHistory ? [] : [...backfill, ...deferredIdentityWrites(this.store, after, backfill)]
      const failure = writes.length > 0 ? this.writeIdentities(writes, options) : undefined
      // The writes share one transaction and fail together. If the write of key "a" for control
      // "7" fails, the effect on "a" moves to omitted under the id "7".
      const lost = new Map(failure === undefined ? [] : writes.map(({ id, key }) => [key, id]))
      const isKept = ({ resource }: ResourceEffect) => !lost.has(resource.key)
      const allOmitted = [
        ...omitted,
        ...effects
          .filter((effect) => !isKept(effect))
          .map(({ operation, resource: { type, key } }): OmittedEffect => {
            return { resource: { type, id: lost.get(key)! }, operation, reason: 'identity-write-failed' }
          }),
      ]
      // A failure of the policy takes precedence over one in writing, as the report has room for
      // one error.
      const reportingError =
        policyError === undefined
          ? failure !== undefined && ({ code: 'identity-write-failed', message: failure } as const)
          : ({ code: 'identity-policy-failed', message: policyError } as const)
      return {
        contractVersion: 1,
        effects: effects.filter(isKept),
        ...(allOmitted.length > 0 && { omitted: allOmitted }),
        ...(reportingError && { reportingError }),
      }
    } catch (error) {
      // The change has been made by now, so a failure is reported and not thrown.
      const { message } = error as Error
      return { contractVersion: 1, effects: [], reportingError: { code: 'collection-failed', message } }
    }
  }

  /** The failure, if there is one: the change itself stands. */
  private writeIdentities(writes: readonly IdentityWrite[], { actorId }: TransactionOptions): string | undefined {
    const { controller } = this
    const commands = writes.map(({ id, tag }): DocxCommand => ({ type: 'contentControl.update', id, tag }))
    try {
      // Kept out of the undo history, so that undoing takes back the user's change and not the
      // bookkeeping after it.
      controller.transact(commands, {
        source: 'ai',
        ...(actorId !== undefined && { actorId }),
        baseRevision: controller.getRevision(),
        undoable: false,
      })
    } catch (error) {
      return (error as Error).message
    }
    // Reached when the tags hold their keys. After a failure the keys stay pending and can be
    // tried again with a later change.
    for (const { id } of writes) this.store!.settle(id)
    return undefined
  }

  clear(): void {
    this.store?.clear()
  }

  serialize(): IdentityState | undefined {
    return this.store?.serialize()
  }

  restore(state: IdentityState | undefined): void {
    // No state leaves the pending keys alone; a given one replaces them.
    if (state) this.store?.restore(state)
  }
}

/** A control keeps its key, whatever else its new tag says. */
function stampUpdatedIdentity<Command extends object>(
  store: ContentControlIdentityStore,
  control: ContentControl,
  command: Command,
): Command {
  const { id } = control
  const { key, source } = beforeCommit(() => store.ensure(control))
  // Tested by presence, since a tag of null is a change too: it removes the tag, and the key still
  // has to be kept.
  const hasTag = 'tag' in command
  // Nothing to do when the control has no usable key, or when its stored tag holds the key and the
  // command leaves that tag alone.
  if (key === undefined || (!hasTag && source === 'persisted')) return command
  const { tag: own, ...untagged } = control
  const tag = hasTag ? (command as { readonly tag?: string | null }).tag : own
  const next: ContentControl = { ...untagged, ...(typeof tag === 'string' && { tag }) }
  // A new tag may repeat the key or leave it out. With the key "a", a tag that reads as "b" is
  // refused.
  const given = hasTag ? beforeCommit(() => store.persisted(next)).key : undefined
  if (given !== undefined && given !== key) {
    const message = `Content control ${id} keeps its identity; a tag may not set a different key. Omit the key or keep "${key}".`
    throw invalid(message, { id, key })
  }
  const stamped = beforeCommit(() => store.tagFor(next, key))
  if (stamped !== undefined) return { ...command, tag: stamped }
  // A pending key survives in the store although the tag can't carry it. A persisted one stands in
  // the tag alone and would be lost, so that update is refused.
  if (source === 'pending') return command
  throw invalid(`Content control ${id} keeps its identity; the new tag cannot carry its key "${key}".`, { id, key })
}

/** Keys from earlier calls that no tag holds yet. */
function deferredIdentityWrites(
  store: ContentControlIdentityStore,
  { contentControls }: WordDocument,
  others: readonly IdentityWrite[],
): readonly IdentityWrite[] {
  // Left out are controls that are gone and those that the collected writes cover, so no control
  // is written twice.
  return store.pendingEntries().flatMap(([id, key]) => {
    const control = contentControls.find((one) => one.id === id)
    if (!control || others.some((other) => other.id === id)) return []
    try {
      const known = store.persisted(control)
      // A tag that holds a key already, even an invalid one, isn't overwritten.
      const tag = known.key === undefined && !known.reason ? store.tagFor(control, key) : undefined
      return tag === undefined ? [] : [{ id, key, tag }]
    } catch {
      // The host can't read this tag now; its key stays remembered.
      return []
    }
  })
}
