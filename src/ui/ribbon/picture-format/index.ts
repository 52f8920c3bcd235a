export { PICTURE_PLACEHOLDER_DATA_URL } from './picture-placeholder'
export { default as UiImageFormatRibbonGroups } from './UiImageFormatRibbonGroups.vue'
