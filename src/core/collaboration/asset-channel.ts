import { collaborationAssetId } from '@/core/kernels'
import type { AssetPort } from './adapter'
import { sharedAssets } from './asset-holder'
import { persisting } from './persisting'

const MOST_TRIES = 3

/** A medium that a transaction brings along, outside of its intents. */
export interface AssetUpload {
  readonly assetId: string
  readonly mediaType: string
  readonly fileName: string
  readonly bytes: Uint8Array<ArrayBuffer>
}

/** Where the document keeps the bytes of media that it only names. */
export interface AssetStore {
  hold(assetId: string, mediaType: string, bytes: Uint8Array<ArrayBuffer>): void
  held(assetId: string): Uint8Array<ArrayBuffer> | undefined
}

export interface AssetChannelEvents {
  onResolved?(assetIds: readonly string[]): void
  onError?(error: unknown, assetId: string): void
}

/** Sends and fetches media by the digest of their bytes, and checks it both ways. */
export class AssetChannel {
  /** What the service has. */
  private readonly known = new Set<string>()
  private readonly fetches = new Map<string, Promise<void>>()
  private isOver = false

  constructor(
    private readonly port: AssetPort,
    private readonly store: AssetStore,
    private readonly events: AssetChannelEvents = {},
  ) {}

  /** Whether the service lacks some of these, as far as known. */
  lacks(assetIds: Iterable<string>): boolean {
    return [...assetIds].some((id) => !this.known.has(id))
  }

  /** The service says that it doesn't have them after all. */
  forget(assetIds: Iterable<string>): void {
    for (const id of assetIds) this.known.delete(id)
  }

  /** Brings to the service what it lacks, one after another. `references` gives ids with media types. */
  async upload(references: ReadonlyMap<string, string>, uploads: readonly AssetUpload[]): Promise<void> {
    for (const [assetId, mediaType] of references) {
      if (this.known.has(assetId)) continue
      const upload = uploads.find((one) => one.assetId === assetId)
      const bytes = upload?.bytes ?? this.store.held(assetId)
      if (!bytes) throw new Error(`The bytes of asset ${assetId} are not available to upload again`)
      const type = upload?.mediaType ?? mediaType
      const stored = await persisting(
        () => this.port.upload(new Blob([bytes], { type }), type, upload?.fileName ?? 'media'),
        (failures) => failures < MOST_TRIES && !this.isOver,
      )
      if (stored !== assetId) throw new Error(`The asset channel stored ${stored} for asset ${assetId}`)
      this.known.add(assetId)
    }
  }

  /** Fetches what isn't here yet. Failures go to `onError`. */
  resolve(references: ReadonlyMap<string, string>): void {
    for (const [assetId, mediaType] of references) {
      this.known.add(assetId)
      if (this.fetches.has(assetId) || this.store.held(assetId)) continue
      const fetch = this.fetch(assetId, mediaType).finally(() => this.fetches.delete(assetId))
      this.fetches.set(assetId, fetch)
      // Who draws or saves the document meanwhile waits for it.
      sharedAssets.track(fetch, assetId)
    }
  }

  private async fetch(assetId: string, mediaType: string): Promise<void> {
    try {
      const blob = await persisting(
        () => this.port.resolve(assetId),
        (failures) => failures < MOST_TRIES && !this.isOver,
      )
      const bytes = new Uint8Array(await blob.arrayBuffer())
      if ((await collaborationAssetId(bytes)) !== assetId) {
        throw new Error(`The asset channel served other bytes for ${assetId}`)
      }
      if (this.isOver) return
      this.store.hold(assetId, mediaType, bytes)
      this.events.onResolved?.([assetId])
    } catch (error) {
      if (!this.isOver) this.events.onError?.(error, assetId)
    }
  }

  /** Settles when nothing is being fetched any more. */
  async ready(): Promise<void> {
    while (this.fetches.size > 0) await Promise.all(this.fetches.values())
  }

  end(): void {
    this.isOver = true
  }
}
