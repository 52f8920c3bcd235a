/*
 * Answers each picture sent to this worker with one message under the same id, either a redrawn
 * picture or its pixels. Requests can overlap while they wait, so the id, not the order, tells
 * which answer belongs to which.
 */
import type { PackedPixels } from '../plan'
import { pixelsOf, type Redrawing, redrawn } from '../write/pixels'

export interface PictureWork {
  readonly picture: Blob | ImageBitmap
  /** Of a file; otherwise the pixels are asked for. */
  readonly redrawing?: Redrawing
}
export type PictureRequest = PictureWork & { readonly id: number }

export type PictureAnswer = { readonly id: number } & (
  | { readonly result: PackedPixels | Blob }
  | { readonly failure: string }
)

/** The page's global scope has another `postMessage`. */
const port = globalThis as unknown as {
  onmessage: (event: MessageEvent<PictureRequest>) => void
  postMessage(answer: PictureAnswer, transfer?: Transferable[]): void
}
port.onmessage = async ({ data: { id, picture, redrawing } }) => {
  try {
    if (redrawing) return port.postMessage({ id, result: await redrawn(picture, redrawing) })
    const result = await pixelsOf(picture)
    // The buffers are handed over instead of copied, and can't be used here afterwards. Alpha may
    // be absent.
    const parts = [result.colors, result.alpha].flatMap((part) => (part ? [part.buffer as ArrayBuffer] : []))
    port.postMessage({ id, result }, parts)
  } catch (error) {
    port.postMessage({ id, failure: error instanceof Error ? error.message : String(error) })
  }
}
