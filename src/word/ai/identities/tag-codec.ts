import type { AiSchemaRecord } from '@/core/ai'
import type { ContentControl } from '@/word/model'
import { refusal } from '../errors'
import { tagValuesEqual } from './value-equality'

/** How a host shows the tags of content controls to connected applications, and takes them back. */
export interface ContentControlTagCodec {
  /** Of a tag as it is shown. */
  readonly schema?: AiSchemaRecord
  readonly project: (control: ContentControl) => { readonly hidden?: boolean; readonly tag?: unknown }
  /** The whole tag as the document keeps it. */
  readonly decode: (shown: unknown, stored: string | undefined, control: ContentControl) => unknown
}

/** The complete tag that a shown one stands for; nothing when it says what the control's own does. */
export function mergeProjectedTag(
  codec: ContentControlTagCodec,
  shown: unknown,
  control: ContentControl | undefined,
): { readonly unchanged: true } | { readonly unchanged: false; readonly tag: string } {
  const details = { id: control?.id }
  let tag: unknown
  try {
    if (control) {
      const own = codec.project(control)
      if (!own.hidden && tagValuesEqual(own.tag, shown)) return { unchanged: true }
    }
    tag = codec.decode(shown, control?.tag, control ?? { id: '', blockIds: [] })
  } catch (error) {
    const message = `The content-control tag codec failed to merge a projected tag: ${(error as Error).message}`
    throw Object.assign(refusal('TagCodecFailed', message, details), { cause: error })
  }
  if (typeof tag === 'string') return { unchanged: false, tag }
  throw refusal('TagCodecFailed', 'The content-control tag codec must return the complete tag as a string.', details)
}

export const TAGGED: ReadonlySet<string> = new Set([
  'contentControl.insert',
  'contentControl.update',
  'checkBox.insert',
])
const UPDATED = ['title', 'binding', 'lock', 'placeholder'] as const

interface Tagged {
  readonly type: string
  readonly id?: string
  readonly tag?: unknown
  readonly contentControl?: { readonly tag?: unknown }
}

/** A command with the complete tag in place of the shown one; nothing when no change is left. */
export function withStoredTag<Command extends { readonly type: string }>(
  codec: ContentControlTagCodec,
  command: Command,
  controls: readonly ContentControl[],
): Command | undefined {
  const { type, id, tag: shown, contentControl: nested } = command as Tagged
  if (nested?.tag !== undefined) {
    const merged = mergeProjectedTag(codec, nested.tag, undefined)
    return merged.unchanged ? command : { ...command, contentControl: { ...nested, tag: merged.tag } }
  }
  if (!TAGGED.has(type) || shown === undefined) return command
  const merged = mergeProjectedTag(
    codec,
    shown,
    controls.find((control) => control.id === id),
  )
  if (!merged.unchanged) return { ...command, tag: merged.tag }
  const { tag: _, ...rest } = command as Command & Tagged
  const isEmpty = type === 'contentControl.update' && UPDATED.every((field) => !(field in rest))
  return isEmpty ? undefined : (rest as unknown as Command)
}
