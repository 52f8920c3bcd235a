/*
 * Turns each EOT message into exactly one reply, the decoded font or the error's text, so a sender
 * waiting for an answer gets one even when decoding throws.
 */
import { decodeEot } from './decode'

export interface EotRequest {
  readonly bytes: Uint8Array
  readonly limit: number
}

export type EotAnswer = { readonly font: Uint8Array } | { readonly message: string }

const scope = globalThis as unknown as { postMessage(answer: EotAnswer): void }

addEventListener('message', ({ data }: MessageEvent<EotRequest>) => {
  let answer: EotAnswer
  try {
    answer = { font: decodeEot(data.bytes, data.limit) }
  } catch (error) {
    answer = { message: error instanceof Error ? error.message : String(error) }
  }
  scope.postMessage(answer)
})
