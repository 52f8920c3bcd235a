import { decodeEot } from './decode'
import type { EotAnswer, EotRequest } from './worker'

/** A font that takes longer was made to. */
const TIME_LIMIT_MS = 15_000

/**
 * The plain font inside an Embedded OpenType file. Embedded fonts come from strangers, so where there are workers one
 * decodes it, and is ended when it takes too long.
 */
export async function eotToTtf(
  bytes: Uint8Array,
  { maxOutputBytes }: { readonly maxOutputBytes: number },
): Promise<Uint8Array> {
  if (typeof Worker !== 'function') return decodeEot(bytes, maxOutputBytes)
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' })
  let timer: ReturnType<typeof setTimeout> | undefined
  try {
    const answer = await new Promise<EotAnswer>((resolve, reject) => {
      worker.addEventListener('message', ({ data }: MessageEvent<EotAnswer>) => resolve(data))
      worker.addEventListener('error', (event) => reject(new Error(event.message)))
      timer = setTimeout(() => reject(new Error('Decoding the font took too long.')), TIME_LIMIT_MS)
      worker.postMessage({ bytes, limit: maxOutputBytes } satisfies EotRequest)
    })
    if ('message' in answer) throw new RangeError(answer.message)
    return answer.font
  } finally {
    clearTimeout(timer)
    worker.terminate()
  }
}
