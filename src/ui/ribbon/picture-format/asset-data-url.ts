import { isCollaborationAssetId } from '@/core/kernels'

/** A medium that is named by its content; its bytes are kept elsewhere. */
export interface AssetReference {
  mediaType: string
  assetId: string
}

/** Reads `data:image/png;asset=sha256-…,`, the address under which editors show such a medium. */
export function parseAssetDataUrl(value: unknown): AssetReference | undefined {
  const match = typeof value === 'string' ? /^data:([^;,]*);asset=([^,]*),$/.exec(value) : null
  const [, mediaType = '', assetId = ''] = match ?? []
  return match && isCollaborationAssetId(assetId) ? { mediaType, assetId } : undefined
}

const placeholder =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1 1" preserveAspectRatio="none"><rect width="1" height="1" fill="#e5e7eb"/></svg>'

/** Shown where the bytes of a picture are not at hand: a grey area that fills any frame. */
export const PICTURE_PLACEHOLDER_DATA_URL = `data:image/svg+xml,${encodeURIComponent(placeholder)}`
