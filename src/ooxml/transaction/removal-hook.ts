import type { SourceRelationship } from '../package/relationship-source'
import type { SourceMutationOverlay } from './overlay'

/** What is about to be removed. The overlay is there to be read. */
export type ReferenceRemovalContext = { readonly overlay: SourceMutationOverlay } & (
  | {
      readonly kind: 'relationship'
      readonly partPath: string
      readonly sourcePartPath: string | null
      readonly relationship: SourceRelationship
      /** Null for an external target. */
      readonly resolvedTargetPartPath: string | null
    }
  | {
      readonly kind: 'content-type'
      readonly partPath: '[Content_Types].xml'
      readonly entryKind: 'Default' | 'Override'
      readonly key: string
      readonly contentType: string
    }
  | { readonly kind: 'part'; readonly partPath: string }
)

export type ReferenceRemovalAnswer =
  | boolean
  | { readonly allow: boolean; readonly reason?: string; readonly references?: readonly string[] }

export interface SourceMutationOptions {
  /** Functions that may refuse a removal, by the names that mutations give as `referenceGuard`. */
  readonly referenceRemovalHooks?: Readonly<
    Record<string, (context: ReferenceRemovalContext) => ReferenceRemovalAnswer>
  >
}

/** Fails when the hook refuses. */
export function runReferenceRemovalHook(
  name: string | undefined,
  context: ReferenceRemovalContext,
  options: SourceMutationOptions,
): void {
  if (name === undefined) return
  const hooks = options.referenceRemovalHooks ?? {}
  const hook = Object.hasOwn(hooks, name) ? hooks[name] : undefined
  if (!hook) throw new Error(`OOXML reference-removal hook is not registered: ${name}`)
  const answer = hook(context)
  const { allow, reason = '', references = [] } = typeof answer === 'boolean' ? { allow: answer } : answer
  if (allow) return
  const because = reason ? `: ${reason}` : '.'
  const list = references.length ? ` References: ${references.join(', ')}.` : ''
  throw new Error(`OOXML reference-removal hook rejected ${context.kind} removal${because}${list}`)
}
