import { sharedAssets } from '@/core/collaboration'
import { parseAssetDataUrl } from '@/core/kernels'
import type { WorkbookState } from './model'

/** The assets that drawings on sheets name, with their media types. */
export function referencedDrawingAssets(workbook: Pick<WorkbookState, 'worksheets'>): ReadonlyMap<string, string> {
  const assets = new Map<string, string>()
  for (const { drawings } of workbook.worksheets) {
    for (const { data } of drawings) {
      const asset = parseAssetDataUrl(data)
      if (asset && !assets.has(asset.assetId)) assets.set(asset.assetId, asset.mediaType)
    }
  }
  return assets
}

/** The pictures of the whole application. */
export const drawingAssets = sharedAssets
