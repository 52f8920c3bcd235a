import { sha256Hex } from '@/ooxml'

/** Names media by its content, so that all who hold the same bytes use the same id. */
export async function collaborationAssetId(media: Uint8Array | Blob): Promise<string> {
  // A copy, so that later changes by the caller can't reach the digest.
  const bytes = media instanceof Blob ? new Uint8Array(await media.arrayBuffer()) : new Uint8Array(media)
  return `sha256-${await sha256Hex(bytes)}`
}

export function isCollaborationAssetId(value: unknown): value is string {
  return typeof value === 'string' && value.length === 71 && /^sha256-[0-9a-f]{64}$/.test(value)
}

/** A medium that is named by its content; its bytes are kept elsewhere. */
export interface AssetReference {
  /** May be empty. */
  readonly mediaType: string
  readonly assetId: string
}

/** The address under which documents and editors name such a medium: `data:image/png;asset=sha256-…,`. */
export function assetDataUrl({ mediaType, assetId }: AssetReference): string {
  if (!isCollaborationAssetId(assetId)) throw new Error(`Invalid asset id ${assetId}`)
  if (!/^[^;,\s]+$/.test(mediaType)) {
    throw new Error(`Invalid media type ${JSON.stringify(mediaType)} for asset ${assetId}`)
  }
  return `data:${mediaType};asset=${assetId},`
}

export function parseAssetDataUrl(value: unknown): AssetReference | undefined {
  const [, mediaType = '', assetId] =
    (typeof value === 'string' && /^data:([^;,\s]*);asset=([^,]*),$/.exec(value)) || []
  return isCollaborationAssetId(assetId) ? { mediaType, assetId } : undefined
}

/** Media that a kernel needs and doesn't have: ask for it again. */
export class KernelAssetUnavailableError extends Error {
  override readonly name = 'KernelAssetUnavailableError'
  readonly code = 'asset-unavailable'

  constructor(
    readonly assetId: string,
    message = `Asset ${assetId} is not available to this kernel.`,
  ) {
    super(message)
  }
}

/**
 * The protocol by which a co-authoring session replays edits of that format, from capabilities such
 * as "docx-replay:2"; nothing when it offers none.
 */
export function replayProtocolVersion(capabilities: readonly string[] | undefined, format: string): number | undefined {
  const prefix = `${format}-replay:`
  for (const capability of capabilities ?? []) {
    if (!capability.startsWith(prefix)) continue
    const version = capability.slice(prefix.length)
    if (/^[1-9][0-9]{0,8}$/.test(version)) return Number(version)
  }
  return undefined
}
