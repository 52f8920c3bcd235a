import type { PackedPixels } from '../plan'
import { pixelsOf } from '../write/pixels'

export interface PictureRequest {
  readonly id: number
  readonly picture: Blob | ImageBitmap
}

export type PictureAnswer = { readonly id: number } & ({ readonly packed: PackedPixels } | { readonly failure: string })

/** The page's global scope has another `postMessage`. */
const port = globalThis as unknown as {
  onmessage: (event: MessageEvent<PictureRequest>) => void
  postMessage(answer: PictureAnswer, transfer: Transferable[]): void
}
port.onmessage = async ({ data: { id, picture } }) => {
  try {
    const packed = await pixelsOf(picture)
    const parts = [packed.colors, packed.alpha].flatMap((part) => (part ? [part.buffer as ArrayBuffer] : []))
    port.postMessage({ id, packed }, parts)
  } catch (error) {
    port.postMessage({ id, failure: error instanceof Error ? error.message : String(error) }, [])
  }
}
