import { aiTransferPreferredRepresentation, assertAiTransferPayloadSize, nothingToCapture } from '@/core/ai'
import type { AiTransferAdapter, TransferInsertResult, TransferPayload } from '@/core/ai'
import { allFormatsOf } from './clipboard-content'
import type { ClipboardContent, ClipboardReadResult } from './clipboard-content'
import type { ClipboardAdapterRegistry, ClipboardContext } from './registry'

/*
 * Connected applications move content between documents as a person would by copy and paste: the same formats go out,
 * and the same paste takes them in.
 */

/** Throws when the content is too large to be transferred. */
export async function transferPayloadFromClipboardContent(content: ClipboardContent): Promise<TransferPayload> {
  const custom = Object.fromEntries(allFormatsOf(content).map(({ mime, payload }) => [mime, payload]))
  const binary = await Promise.all(
    (content.binaryFormats ?? []).map(async ({ mime, data }) => ({ mime, blob: await data })),
  )
  const payload: TransferPayload = {
    plainText: content.plainText,
    ...(content.html && { html: content.html }),
    ...(Object.keys(custom).length > 0 && { custom }),
    ...(binary.length > 0 && { binary }),
  }
  assertAiTransferPayloadSize(payload)
  return payload
}

/** What a paste of the payload sees. */
export const clipboardContentFromTransfer = (payload: TransferPayload): ClipboardReadResult => ({
  plainText: payload.plainText,
  html: payload.html ?? '',
  custom: { ...payload.custom },
  images: (payload.binary ?? []).map(({ mime, blob }) => (blob.type ? blob : new Blob([blob], { type: mime }))),
  readStatus: 'success',
})

export interface RegistryTransferOptions<Target> {
  readonly registry: ClipboardAdapterRegistry
  /** MIME types that the editor can insert, best first. */
  accept(): readonly string[]
  /** What a copy of the selection would use; nothing when nothing is selected. */
  capture(): Promise<
    | { readonly context: ClipboardContext; readonly base: ClipboardContent; readonly summary?: unknown }
    | null
    | undefined
  >
  pasteContext(target: Target): ClipboardContext
}

/** For an editor whose copy and paste go through a clipboard registry. */
export function createRegistryTransferAdapter<Target>({
  registry,
  accept,
  capture,
  pasteContext,
}: RegistryTransferOptions<Target>): AiTransferAdapter<Target> {
  return {
    accept: () => accept(),
    async capture() {
      const selected = await capture()
      if (!selected) throw nothingToCapture()
      const payload = await transferPayloadFromClipboardContent(registry.copy(selected.context, selected.base))
      return selected.summary === undefined ? { payload } : { payload, summary: selected.summary }
    },
    async insert(payload, target) {
      assertAiTransferPayloadSize(payload)
      const accepted = accept()
      const representation = aiTransferPreferredRepresentation(payload, accepted)
      if (!representation) {
        const reason = `The captured content has no representation this editor can consume. It accepts ${accepted.join(', ')}.`
        return { inserted: false, reason }
      }
      const isPasted = await registry.paste(clipboardContentFromTransfer(payload), pasteContext(target))
      return isPasted
        ? { inserted: true, representation }
        : {
            inserted: false,
            representation,
            reason: 'The editor declined the transferred content at this location.',
          }
    },
  }
}

export interface ElementTransferOptions<Target> {
  /** MIME types that the editor can insert, best first. */
  accept(): readonly string[]
  /** The selection as a copy would give it; nothing when nothing is selected. */
  capture():
    | { readonly formats: ClipboardContent | Promise<ClipboardContent>; readonly summary?: unknown }
    | null
    | undefined
  readOnly(): boolean
  /** Answers a test that fails once the editor has moved on from this insertion, as to another page. */
  captureOperation?(target: Target): () => boolean
  /** Where the person is. Answers how to lead them back there, whatever was pasted elsewhere. */
  keepPlace(): () => unknown
  /** Brings the target into view. */
  focus(target: Target): unknown
  /** Ids of the elements that are there now. */
  elementIds(): Iterable<string>
  /** Answers the outcome, the ids it made, or nothing. */
  paste(content: ClipboardReadResult): Promise<unknown>
  /** Why an insertion was refused. */
  readonly messages: { readonly readOnly: string; readonly retired: string; readonly declined: string }
}

/** For an editor that copies and pastes elements of a page. */
export function createElementTransferAdapter<Target>(
  options: ElementTransferOptions<Target>,
): AiTransferAdapter<Target> {
  const { accept, messages } = options
  const refused = (reason: string): TransferInsertResult => ({ inserted: false, reason })
  async function insertHere(payload: TransferPayload, isLive: () => boolean): Promise<TransferInsertResult> {
    if (!isLive()) return refused(messages.retired)
    const before = new Set(options.elementIds())
    let pasted: unknown
    try {
      pasted = await options.paste(clipboardContentFromTransfer(payload))
    } catch (failure) {
      if (!isLive()) return refused(messages.retired)
      throw failure
    }
    if (!isLive()) return refused(messages.retired)
    const representation = aiTransferPreferredRepresentation(payload, accept())
    if (isOutcome(pasted)) return completed(pasted, representation, messages.declined)
    const createdIds = Array.isArray(pasted)
      ? [...(pasted as string[])]
      : [...options.elementIds()].filter((id) => !before.has(id))
    if (!createdIds.length) return refused(messages.declined)
    return { inserted: true, createdIds, ...(representation && { representation }) }
  }
  return {
    accept: () => accept(),
    async capture() {
      const selected = options.capture()
      if (!selected) throw nothingToCapture()
      const payload = await transferPayloadFromClipboardContent(await selected.formats)
      return { payload, summary: selected.summary }
    },
    async insert(payload, target) {
      if (options.readOnly()) return refused(messages.readOnly)
      const isLive = options.captureOperation?.(target) ?? (() => true)
      const goBack = options.keepPlace()
      await options.focus(target)
      try {
        return await insertHere(payload, isLive)
      } finally {
        await goBack()
      }
    },
  }
}

const isOutcome = (value: unknown): value is TransferInsertResult =>
  typeof value === 'object' && value !== null && !Array.isArray(value) && 'inserted' in value

function completed(
  outcome: TransferInsertResult,
  representation: string | undefined,
  declined: string,
): TransferInsertResult {
  const { inserted, createdIds } = outcome
  return {
    ...outcome,
    ...(Array.isArray(createdIds) && { createdIds: [...(createdIds as string[])] }),
    ...(inserted && representation && { representation: outcome.representation ?? representation }),
    ...(!inserted && { reason: outcome.reason ?? declined }),
  }
}
