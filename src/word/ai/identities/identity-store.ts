import type { ContentControl } from '@/word/model'

/** The host's way to keep a key of its own in the tag of a content control. */
export interface TagIdentityCodec {
  /** The key that the tag holds, if any. */
  read(control: ContentControl): unknown
  /** The whole tag with that key; anything but a text when this tag can't carry one. */
  write(control: ContentControl, key: string): unknown
  generate?(control: ContentControl): unknown
}

/** Keys come from the ids of the controls themselves. */
const documentIds = Symbol('document ids')
export type DocumentIdIdentity = { readonly kind: typeof documentIds }
export const createDocumentIdContentControlIdentity = (): DocumentIdIdentity => ({ kind: documentIds })
export const isDocumentIdIdentity = (value: unknown): value is DocumentIdIdentity =>
  (value as Partial<DocumentIdIdentity> | undefined)?.kind === documentIds

export const isIdentityKey = (key: unknown): key is string =>
  typeof key === 'string' && /^[\dA-Za-z][\w.:-]{0,127}$/.test(key)

export function assertTagIdentityCodec(value: unknown): asserts value is TagIdentityCodec {
  const { read, write, generate } = value as Partial<TagIdentityCodec>
  const isCodec =
    typeof read === 'function' &&
    typeof write === 'function' &&
    (generate === undefined || typeof generate === 'function')
  if (isCodec) return
  throw new TypeError(
    'contentControlIdentity must be a tag identity codec (read/write) or createDocumentIdContentControlIdentity().',
  )
}

export type IdentityReason =
  | 'no-identity'
  | 'invalid-key'
  | 'duplicate-id'
  | 'unsupported-tag'
  | 'identity-policy-failed'
  | 'identity-write-failed'

/** What is known of a control's key: where it stands, or why there is none. */
export interface Identity {
  readonly key?: string
  readonly source?: 'persisted' | 'pending'
  readonly reason?: IdentityReason
}

export interface IdentityState {
  readonly pending: Readonly<Record<string, string>>
}

/** Keys of content controls. New ones are remembered here until their tags hold them. */
export class ContentControlIdentityStore {
  private readonly pending = new Map<string, string>()

  constructor(private readonly codec: TagIdentityCodec) {}

  persisted(control: ContentControl): Identity {
    const key = this.codec.read(control)
    if (key === undefined || key === null) return {}
    return isIdentityKey(key) ? { key, source: 'persisted' } : { reason: 'invalid-key' }
  }

  resolve(control: ContentControl): Identity {
    const known = this.persisted(control)
    if (known.key !== undefined || known.reason) return known
    const key = this.pending.get(control.id)
    return key === undefined ? {} : { key, source: 'pending' }
  }

  ensure(control: ContentControl): Identity {
    const known = this.resolve(control)
    return known.key !== undefined || known.reason ? known : { key: this.renew(control), source: 'pending' }
  }

  renew(control: ContentControl): string {
    const own = this.codec.generate?.(control)
    const key = isIdentityKey(own) ? own : `control-${crypto.randomUUID()}`
    this.pending.set(control.id, key)
    return key
  }

  tagFor(control: ContentControl, key: string): string | undefined {
    const tag = this.codec.write(control, key)
    return typeof tag === 'string' ? tag : undefined
  }

  pendingEntries(): readonly (readonly [controlId: string, key: string])[] {
    return [...this.pending]
  }

  settle(controlId: string): void {
    this.pending.delete(controlId)
  }

  clear(): void {
    this.pending.clear()
  }

  serialize(): IdentityState {
    return { pending: Object.fromEntries(this.pending) }
  }

  restore({ pending }: IdentityState): void {
    this.pending.clear()
    for (const [id, key] of Object.entries(pending)) if (isIdentityKey(key)) this.pending.set(id, key)
  }
}
