import type { EditHook } from '@/core/documents'
import { assetDataUrl } from '@/core/kernels'
import type { SpreadsheetAction, TransactionResult } from './model'
import type { ApplyOptions, SpreadsheetTransaction } from './transaction'

/** What a co-author did: the same batch on the same workbook gives the same workbook everywhere. */
export interface CollaborationBatch {
  readonly id: string
  readonly participantId?: string
  /** Actions, in which pictures may be named by `assetRef` instead of carrying their bytes. */
  readonly intents: readonly CollaborationIntent[]
  readonly timestamp: number
  readonly actorId?: string
  readonly actorName?: string
}

export type CollaborationIntent =
  | SpreadsheetAction
  | { readonly type: SpreadsheetAction['type']; readonly [field: string]: unknown }

/** Takes the edits of a co-authored session in place of the kernel, and sends them to all. */
export interface CollaborationHook extends EditHook {
  apply(transaction: SpreadsheetTransaction, options: ApplyOptions): TransactionResult
}

/** The clock under which all machines calculate the same and save the same bytes. */
export const SHARED_CLOCK = { now: 0, localNow: 0, randomSeed: 0, deterministicSave: true } as const

/** The form of the state that co-authors exchange. */
export const COLLABORATION_CODEC = 'workbook-state'

const PRIME = 0x100000001b3n

/** From which new ids of a batch are made: FNV-1a over who sent it and its id. */
export function batchToken({ participantId = '', id }: CollaborationBatch): string {
  const text = JSON.stringify([participantId, id])
  let hash = 0xcbf29ce484222325n
  for (let index = 0; index < text.length; index++) {
    hash = BigInt.asUintN(64, (hash ^ BigInt(text.charCodeAt(index))) * PRIME)
  }
  return hash.toString(36)
}

/** The same token always gives the same random numbers. */
export function seedOfToken(token: string): number {
  let seed = 0
  for (const character of token) seed = (Math.imul(seed, 31) + character.charCodeAt(0)) >>> 0
  return seed
}

/** The actions of a batch as the kernel takes them: pictures named by their content become data addresses. */
export function actionsOfBatch({ intents }: CollaborationBatch): unknown[] {
  return intents.map((intent, index) => {
    const action = intent as Readonly<Record<string, unknown>>
    if (intent.type === 'drawing.image.add') {
      const { contentType } = (action.options ?? {}) as { contentType?: unknown }
      return withPicture(action, contentType, `intents[${index}].`)
    }
    if (intent.type === 'drawing.update' && typeof action.patch === 'object' && action.patch) {
      const patch = action.patch as Readonly<Record<string, unknown>>
      return { ...action, patch: withPicture(patch, patch.contentType, `intents[${index}].patch.`) }
    }
    return intent
  })
}

function withPicture(holder: Readonly<Record<string, unknown>>, contentType: unknown, path: string): object {
  const { assetRef, ...rest } = holder
  if (assetRef === undefined) return holder
  if (rest.data !== undefined) throw new TypeError(`${path}assetRef and data cannot both be present`)
  if (typeof contentType !== 'string' || !contentType) throw new TypeError(`${path}assetRef needs its contentType`)
  return { ...rest, data: assetDataUrl({ mediaType: contentType, assetId: String(assetRef) }) }
}
