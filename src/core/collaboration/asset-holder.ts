import { parseAssetDataUrl } from '@/core/kernels'

const MISSING_PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1" preserveAspectRatio="none"><path fill="#e5e7eb" d="M0 0h1v1H0z"/></svg>',
)}`

/** The bytes of media that documents only name, shared by all that are open. */
export interface DrawingAssetHolder {
  /** Answers the function that lets go of the bytes again. The first bytes of an id stay. */
  hold(assetId: string, mediaType: string, base64: string): () => void
  held(assetId: string): string | undefined
  /** What an image element can show: a grey square while the bytes are missing. */
  displaySrc(source: string): string
  /** Told of ids whose bytes arrived. */
  subscribe(listener: (assetIds: readonly string[]) => void): () => void
  /** Remembers work on an asset, such as its upload, until it settles. Without an id it concerns all assets. */
  track(operation: Promise<unknown>, assetId?: string): void
  /** Ends when no such work is left, whether it failed or not; undefined when there is none to wait for. */
  settled(assetIds?: readonly string[]): Promise<void> | undefined
}

export function createDrawingAssetHolder(): DrawingAssetHolder {
  const entries = new Map<string, { readonly base64: string; holders: number }>()
  const listeners = new Set<(assetIds: readonly string[]) => void>()
  const operations = new Map<Promise<unknown>, string | undefined>()
  const pending = (assetIds?: readonly string[]) =>
    [...operations].filter(([, id]) => id === undefined || !assetIds || assetIds.includes(id)).map(([one]) => one)
  return {
    hold(assetId, _mediaType, base64) {
      const known = entries.get(assetId)
      if (known) known.holders++
      else {
        entries.set(assetId, { base64, holders: 1 })
        for (const listener of listeners) listener([assetId])
      }
      let isHeld = true
      return () => {
        const entry = entries.get(assetId)
        if (!isHeld || !entry) return
        isHeld = false
        if (--entry.holders === 0) entries.delete(assetId)
      }
    },
    held: (assetId) => entries.get(assetId)?.base64,
    displaySrc(source) {
      const asset = parseAssetDataUrl(source)
      if (!asset) return source
      const entry = entries.get(asset.assetId)
      return entry ? `data:${asset.mediaType};base64,${entry.base64}` : MISSING_PICTURE
    },
    subscribe(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    track(operation, assetId) {
      operations.set(operation, assetId)
      const forget = () => void operations.delete(operation)
      operation.then(forget, forget)
    },
    settled(assetIds) {
      if (!pending(assetIds).length) return undefined
      const wait = async () => {
        for (let left = pending(assetIds); left.length; left = pending(assetIds)) await Promise.allSettled(left)
      }
      return wait()
    },
  }
}

/** Those of the whole application. */
export const sharedAssets = /* @__PURE__ */ createDrawingAssetHolder()
