export { parseAssetDataUrl, PICTURE_PLACEHOLDER_DATA_URL } from './asset-data-url'
export type { AssetReference } from './asset-data-url'
export { default as UiImageFormatRibbonGroups } from './UiImageFormatRibbonGroups.vue'
