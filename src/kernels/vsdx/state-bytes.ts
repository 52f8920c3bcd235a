import { VSDX_STATE_CODEC, type VsdxPage } from '@/diagram/model'
import { KernelFailure } from '@/kernels/frame'

export interface HighestIds {
  readonly pageId: number
  readonly shapeId: number
  readonly commentId: number
}

/** What a shared drawing holds beyond its file. */
export interface SharedState {
  readonly pages: readonly VsdxPage[]
  readonly highestIds: HighestIds
  readonly counters: { readonly shape: number; readonly comment: number }
  readonly numbers: readonly (readonly [pageId: number, numbers: readonly (readonly [id: string, number: number])[]])[]
  readonly copies: readonly (readonly [copy: string, source: string])[]
}

export const writeState = (state: SharedState): Uint8Array => new TextEncoder().encode(JSON.stringify(state))

export function readState(bytes: Uint8Array): SharedState {
  try {
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)) as SharedState
  } catch (cause) {
    throw new KernelFailure('MalformedDocument', 'The shared state is damaged.', undefined, { cause })
  }
}

export function checkCodec(codec: string): void {
  if (codec !== VSDX_STATE_CODEC) throw new KernelFailure('CodecMismatch', `Another program wrote this state: ${codec}`)
}
